/*
 * Rebuilds one line of a field, either from a single picture or with the picture before as a
 * guide. The C loops define the result; the SSE2 versions compute the same samples sixteen at a
 * time and leave the end of the line to them. With AVX2, adapt runs as a chain of wide blocks,
 * then SSE2, then C. ChooseFieldKernels picks the functions by processor features, and
 * GetFieldKernels does so once for the process. A change to the arithmetic has to be made in each
 * version, or the picture would depend on the processor.
 */
#include "image/field_kernels.h"

#include <algorithm>
#include <cstdlib>

#include "common/CpuFeatures.h"

#if defined(__x86_64__)
#include <emmintrin.h>
#endif

namespace {

uint8_t Clamp(int value) {
  return static_cast<uint8_t>(std::clamp(value, 0, 255));
}

// The weights 10, 8, 8, -5 and -5 add up to 16, so a flat area of 100 stays (1000 + 1600 - 1000)
// >> 4 = 100. Sums can leave the byte range: a line of 0 with 0 above and below but 255 on both
// sides in its own field gives -2550 >> 4 = -160, stored as 0.
void interpolate_c(uint8_t* out, const uint8_t* above, const uint8_t* below, const uint8_t* const own[3], int width) {
  for (int x = 0; x < width; ++x) {
    out[x] = Clamp((10 * own[1][x] + 8 * (above[x] + below[x]) - 5 * (own[0][x] + own[2][x])) >> 4);
  }
}

void adapt_c(uint8_t* out, const uint8_t* above, const uint8_t* below, const uint8_t* const own[3],
             const uint8_t* const previous[3], int width, int shift) {
  for (int x = 0; x < width; ++x) {
    auto moved = [&](int i) { return std::abs(own[i][x] - previous[i][x]); };
    // Both averages round up as the SSE2 byte average does, which keeps the versions equal.
    // Differences of 2, 6 and 3 give (2 + 3 + 1) >> 1 = 3, then (6 + 3 + 1) >> 1 = 5, and with a
    // shift of 1 a motion of 2.
    const int motion = std::min(((moved(1) + ((moved(0) + moved(2) + 1) >> 1) + 1) >> 1) >> shift, 15);
    const int was = previous[1][x];
    const int detail = 4 * (was - ((previous[0][x] + previous[2][x] + 1) >> 1));
    const int estimate = Clamp(((above[x] + below[x] + 1) >> 1) + (detail >> motion));
    // The line's own sample survives only if it lies between the estimate and the inner median.
    // With 100 above, 110 below, 104 before and an estimate of 105, a stray 200 becomes 105.
    out[x] = static_cast<uint8_t>(Median<int>(own[1][x], estimate, Median<int>(above[x], was, below[x])));
  }
}

#if defined(__x86_64__)

__m128i Load(const uint8_t* from) {
  return _mm_loadu_si128(reinterpret_cast<const __m128i*>(from));
}
void Store(uint8_t* to, __m128i value) {
  _mm_storeu_si128(reinterpret_cast<__m128i*>(to), value);
}
struct Words {
  __m128i low;
  __m128i high;
};
Words Widen(__m128i bytes) {
  const __m128i zero = _mm_setzero_si128();
  return {_mm_unpacklo_epi8(bytes, zero), _mm_unpackhi_epi8(bytes, zero)};
}
__m128i Median16(__m128i a, __m128i b, __m128i c) {
  return _mm_max_epu8(_mm_min_epu8(a, b), _mm_min_epu8(_mm_max_epu8(a, b), c));
}

void interpolate_sse2(uint8_t* out, const uint8_t* above, const uint8_t* below, const uint8_t* const own[3],
                      int width) {
  const __m128i five = _mm_set1_epi16(5);
  int x = 0;
  for (; x + 16 <= width; x += 16) {
    const Words a = Widen(Load(above + x)), b = Widen(Load(below + x));
    const Words l0 = Widen(Load(own[0] + x)), l1 = Widen(Load(own[1] + x)), l2 = Widen(Load(own[2] + x));
    auto filter = [&](__m128i up, __m128i down, __m128i before, __m128i line, __m128i after) {
      // 8 x (up + down) + 5 x (2 x line - before - after)
      const __m128i curve = _mm_sub_epi16(_mm_add_epi16(line, line), _mm_add_epi16(before, after));
      const __m128i sum = _mm_add_epi16(_mm_slli_epi16(_mm_add_epi16(up, down), 3), _mm_mullo_epi16(curve, five));
      return _mm_srai_epi16(sum, 4);
    };
    // The sums lie between -2550 and 6630 and so fit signed words; packing with unsigned
    // saturation then does the work of Clamp.
    Store(out + x, _mm_packus_epi16(filter(a.low, b.low, l0.low, l1.low, l2.low),
                                    filter(a.high, b.high, l0.high, l1.high, l2.high)));
  }
  const uint8_t* const rest[3] = {own[0] + x, own[1] + x, own[2] + x};
  interpolate_c(out + x, above + x, below + x, rest, width - x);
}

// Shifts each word right by its own distance, 0 to 15, with sign.
__m128i ShiftRight(__m128i value, __m128i distance) {
  // SSE2 shifts all words by one common count, so each distance is put together from its bits: for
  // 5 the steps of 1 and 4 are taken, and those of 2 and 8 leave the word as it was.
  auto step = [&](int bit, __m128i shifted) {
    const __m128i mask = _mm_set1_epi16(static_cast<int16_t>(bit));
    const __m128i taken = _mm_cmpeq_epi16(_mm_and_si128(distance, mask), mask);
    value = _mm_or_si128(_mm_and_si128(taken, shifted), _mm_andnot_si128(taken, value));
  };
  step(1, _mm_srai_epi16(value, 1));
  step(2, _mm_srai_epi16(value, 2));
  step(4, _mm_srai_epi16(value, 4));
  step(8, _mm_srai_epi16(value, 8));
  return value;
}

void adapt_sse2(uint8_t* out, const uint8_t* above, const uint8_t* below, const uint8_t* const own[3],
                const uint8_t* const previous[3], int width, int shift) {
  const __m128i distance = _mm_cvtsi32_si128(shift);
  // SSE2 can't shift single bytes, so words are shifted and this mask removes the bits that slide
  // in from the upper byte. For 11 and 7 in one word, 0x0B07 >> 2 = 0x02C1, and the mask 0x3F
  // leaves 2 and 1.
  const __m128i kept_bits = _mm_set1_epi8(static_cast<char>(0xFF >> shift));
  const __m128i most = _mm_set1_epi8(15);
  int x = 0;
  for (; x + 16 <= width; x += 16) {
    __m128i moved[3];
    for (int i = 0; i < 3; ++i) {
      const __m128i now = Load(own[i] + x), then = Load(previous[i] + x);
      moved[i] = _mm_sub_epi8(_mm_max_epu8(now, then), _mm_min_epu8(now, then));
    }
    __m128i motion = _mm_avg_epu8(moved[1], _mm_avg_epu8(moved[0], moved[2]));
    motion = _mm_min_epu8(_mm_and_si128(_mm_srl_epi16(motion, distance), kept_bits), most);

    const __m128i up = Load(above + x), down = Load(below + x), was = Load(previous[1] + x);
    const Words motions = Widen(motion), middle = Widen(_mm_avg_epu8(up, down)), line = Widen(was);
    const Words around = Widen(_mm_avg_epu8(Load(previous[0] + x), Load(previous[2] + x)));
    auto estimate = [](__m128i average, __m128i detail_of, __m128i beside, __m128i move) {
      const __m128i detail = _mm_slli_epi16(_mm_sub_epi16(detail_of, beside), 2);
      return _mm_add_epi16(average, ShiftRight(detail, move));
    };
    const __m128i guess = _mm_packus_epi16(estimate(middle.low, line.low, around.low, motions.low),
                                           estimate(middle.high, line.high, around.high, motions.high));
    Store(out + x, Median16(Load(own[1] + x), guess, Median16(up, was, down)));
  }
  const uint8_t* const rest[3] = {own[0] + x, own[1] + x, own[2] + x};
  const uint8_t* const previous_rest[3] = {previous[0] + x, previous[1] + x, previous[2] + x};
  adapt_c(out + x, above + x, below + x, rest, previous_rest, width - x, shift);
}

void adapt_avx2(uint8_t* out, const uint8_t* above, const uint8_t* below, const uint8_t* const own[3],
                const uint8_t* const previous[3], int width, int shift) {
  const int x = AdaptAvx2(out, above, below, own, previous, width, shift);
  const uint8_t* const rest[3] = {own[0] + x, own[1] + x, own[2] + x};
  const uint8_t* const previous_rest[3] = {previous[0] + x, previous[1] + x, previous[2] + x};
  adapt_sse2(out + x, above + x, below + x, rest, previous_rest, width - x, shift);
}

#endif

}  // namespace

FieldKernels ChooseFieldKernels([[maybe_unused]] unsigned features) {
#if defined(__x86_64__)
  // Tested before SSE2, since processors with AVX2 report both. Only adapt has a wider version.
  if (features & kCpuAvx2) return {interpolate_sse2, adapt_avx2};
  if (features & kCpuSse2) return {interpolate_sse2, adapt_sse2};
#endif
  return {interpolate_c, adapt_c};
}

const FieldKernels& GetFieldKernels() {
  static const FieldKernels kernels = ChooseFieldKernels(CpuFeatures());
  return kernels;
}
