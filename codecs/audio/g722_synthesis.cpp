/*
 * Turns one frame of coefficients into 320 samples. The transform splits the frame into blocks of
 * ten by sums and differences, multiplies each block by a small matrix and joins the blocks again
 * by rotations. A windowed sum then blends the first half of the result with the second half kept
 * from the frame before. That half, in old_, is the state between frames, so the frames of a
 * stream must pass through one object in order.
 */
#include "codecs/audio/g722_synthesis.h"

#include <algorithm>

#include "codecs/audio/g722_math.h"
#include "codecs/audio/g722_tables.h"

namespace g722 {

namespace {

constexpr int kCore = 10;
constexpr int kStages = 5;  // from 320 down to twice the core

void dct_type_iv_s(const int16_t (&in)[kFrame], int16_t (&out)[kFrame]) {
  int16_t buffers[2][kFrame];
  const int16_t* from = in;
  for (int stage = 0; stage < kStages; ++stage) {
    // The two buffers take turns, so no stage overwrites what it still reads. The fifth stage ends
    // in buffers[0], which leaves buffers[1] for the core.
    int16_t* to = buffers[stage % 2];
    const int size = kFrame >> stage;
    for (int start = 0; start < kFrame; start += size) {
      for (int i = 0; i < size / 2; ++i) {
        const int low = from[start + 2 * i], high = from[start + 2 * i + 1];
        int16_t& sum = to[start + i];
        int16_t& difference = to[start + size - 1 - i];
        // The first stage adds dither and halves its results, which leaves headroom for the sums
        // of the later stages.
        if (stage == 0) {
          sum = static_cast<int16_t>((add(low, dither[2 * i]) + high) >> 1);
          difference = static_cast<int16_t>((add(low, dither[2 * i + 1]) - high) >> 1);
        } else {
          sum = add(low, high);
          difference = add(low, negate(high));
        }
      }
    }
    from = to;
  }

  int16_t* core = buffers[kStages % 2];
  for (int start = 0; start < kFrame; start += kCore) {
    for (int k = 0; k < kCore; ++k) {
      int32_t sum = 0;
      for (int i = 0; i < kCore; ++i) sum = L_mac(sum, from[start + i], dct_core_s[i][k]);
      core[start + k] = round(sum);
    }
  }

  from = core;
  for (int stage = 0; stage < kStages; ++stage) {
    // Starts with buffers[0], because the core lies in buffers[1]; the last stage writes straight
    // to out.
    int16_t* to = stage == kStages - 1 ? out : buffers[(kStages + stage + 1) % 2];
    const int size = 2 * kCore << stage;
    auto turn = [](int a, int x, int b, int y) { return round(L_shl(L_mac(L_mac(0, a, x), b, y), 1)); };
    for (int start = 0; start < kFrame; start += size) {
      for (int i = 0; i < size / 2; ++i) {
        const int low = from[start + i], high = from[start + size / 2 + i];
        const auto [cosine, minus_sine] = s_cos_msin_table[stage][i];
        const int sign = i % 2 ? 1 : -1;
        to[start + i] = turn(cosine, low, sign < 0 ? negate(minus_sine) : minus_sine, high);
        to[start + size - 1 - i] = turn(minus_sine, low, sign < 0 ? cosine : negate(cosine), high);
      }
    }
    from = to;
  }
  for (int i = 0; i < kFrame; ++i) out[i] = add(out[i], syn_bias_7khz[i]);
}

}  // namespace

void Synthesis::rmlt_coefs_to_samples(const int16_t (&coefficients)[kFrame], int shift, int16_t (&samples)[kFrame]) {
  constexpr int kHalf = kFrame / 2;
  int16_t fresh[kFrame];
  dct_type_iv_s(coefficients, fresh);
  for (int16_t& sample : fresh) sample = shr(sample, shift);
  const int16_t* window = rmlt_to_samples_window;
  auto overlap = [](int a, int x, int b, int y) { return round(L_shl(L_mac(L_mac(0, a, x), b, y), 2)); };
  for (int i = 0; i < kHalf; ++i) {
    samples[i] = overlap(window[i], fresh[kHalf - 1 - i], window[kFrame - 1 - i], old_[i]);
    samples[kHalf + i] = overlap(window[kHalf + i], fresh[i], negate(window[kHalf - 1 - i]), old_[kHalf - 1 - i]);
  }
  // Has to follow the loop, which still reads the half of the previous frame.
  std::copy_n(fresh + kHalf, kHalf, old_);
}

}  // namespace g722
