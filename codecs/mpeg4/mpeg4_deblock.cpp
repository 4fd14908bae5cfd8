/*
 * Smooths the block edges of a decoded picture in place, in segments of eight lines that cross an
 * edge. A nearly flat line gets a wide average; another gets either dering or a small correction
 * of the two samples at the edge, as the flags choose. MP4DEC_image_postproc runs this over the
 * planes through the kernel table, which mpeg4_fill_deblock has to fill first. The SSE2 kernels do
 * the arithmetic of the plain ones on eight lines at once.
 */
#include <algorithm>
#include <cstdlib>

#include "codecs/mpeg4/mpeg4_decoder.h"
#include "codecs/support/lanes.h"
#include "common/CpuFeatures.h"

// The optional filter of the output. A line is ten samples with the block edge in their middle; the outer two are only
// read.

namespace {

// Of samples n - 4 to n + 4 where the line is flat.
constexpr int16_t kFlatWeights[9] = {1, 1, 2, 2, 4, 2, 2, 1, 1};

void smooth_flat_line(const int p[10], int out[10], int quant) {
  const auto [low, high] = std::minmax_element(p + 1, p + 9);
  if (*high - *low >= 2 * quant) return;
  // Stands for the places before sample 1. The outer sample serves only if it is within quant of
  // its neighbour, so a strong step there stays out of the average.
  const int first = std::abs(p[1] - p[0]) < quant ? p[0] : p[1];
  const int last = std::abs(p[8] - p[9]) < quant ? p[9] : p[8];
  for (int n = 1; n <= 8; ++n) {
    int sum = 8;
    for (int m = n - 4; m <= n + 4; ++m) sum += kFlatWeights[m - n + 4] * (m < 1 ? first : m > 8 ? last : p[m]);
    out[n] = sum >> 4;
  }
}

template <class Samples>
Samples ripple(const Samples* p) {
  return 2 * (p[0] - p[3]) + 5 * (p[2] - p[1]);
}

// For 2 4 6 8 10 | 20 22 24 26 28 and quant 12, across is 22 and both inner ripples are -2, so
// least is 2. Then (5 * (2 - 22) + 32) >> 6 is -2, and 10 | 20 becomes 12 | 18.
void correct_edge(const int p[10], int out[10], int quant) {
  if (std::abs(p[4] - p[5]) >= quant) return;
  const int across = ripple(p + 3);
  const int least = std::min({std::abs(across), std::abs(ripple(p + 1)), std::abs(ripple(p + 5))});
  const int half_step = (p[4] - p[5]) / 2;
  // Clamped between 0 and half the step, so that the two samples approach but don't pass each
  // other.
  const int change = std::clamp((5 * ((across < 0 ? -least : least) - across) + 32) >> 6, std::min(half_step, 0),
                                std::max(half_step, 0));
  out[4] -= change;
  out[5] += change;
}

// Up to the first large step.
void dering_line(const int p[10], int out[10], int quant) {
  int step = 0;
  while (step < 9 && std::abs(p[step] - p[step + 1]) <= quant + 2) ++step;
  // With the large step between samples 4 and 5, step is 4: samples 1 and 2 get three taps, sample
  // 3 the mean of 2 and 3, and the rest stay.
  for (int n = 1; n < step; ++n) {
    out[n] = n + 1 == step && n < 8 ? (p[n - 1] + p[n]) >> 1 : (p[n - 1] + 2 * p[n] + p[n + 1]) >> 2;
  }
}

void apply_filter_core_c(uint8_t* line, ptrdiff_t step, int quant, int dering) {
  int p[10], out[10], alike = 0;
  // The filters write only what they change, so out has to start as a copy.
  for (int i = 0; i < 10; ++i) p[i] = out[i] = line[i * step];
  for (int k = 0; k < 8; ++k) alike += std::abs(p[k] - p[k + 1]) < 2;
  (alike >= 6 ? smooth_flat_line : dering ? dering_line : correct_edge)(p, out, quant);
  for (int i = 1; i <= 8; ++i) line[i * step] = static_cast<uint8_t>(out[i]);
}

template <bool VERTICAL_EDGE>
void MP4DEC_deblock8x8_c(uint8_t* edge, ptrdiff_t stride, int quant, int dering) {
  const ptrdiff_t across = VERTICAL_EDGE ? 1 : stride, along = VERTICAL_EDGE ? stride : 1;
  // Five samples back, so that p[4] and p[5] lie on either side of the edge.
  for (int i = 0; i < 8; ++i) apply_filter_core_c(edge + i * along - 5 * across, across, quant, dering);
}

#if ZELVO_LANES
using lanes::Words8;

Words8 lower(Words8 a, Words8 b) {
  return a < b ? a : b;
}
Words8 higher(Words8 a, Words8 b) {
  return a > b ? a : b;
}
Words8 magnitude(Words8 a) {
  return higher(a, -a);
}

void correct_edges(const Words8 p[10], Words8 out[10], int16_t quant) {
  const Words8 zero = {}, across = ripple(p + 3), step = p[4] - p[5];
  const Words8 least = lower(magnitude(across), lower(magnitude(ripple(p + 1)), magnitude(ripple(p + 5))));
  // A lane whose step reaches quant gets 0 here, which makes both bounds of the clamp 0. This
  // replaces the early return of correct_edge.
  const Words8 half_step = magnitude(step) < quant ? step / 2 : zero;
  Words8 change = (5 * ((across < 0 ? -least : least) - across) + 32) >> 6;
  change = lower(higher(change, lower(half_step, zero)), higher(half_step, zero));
  out[4] -= change;
  out[5] += change;
}

void dering_lines(const Words8 p[10], Words8 out[10], int16_t quant) {
  // A lane of stepped[k] is set once a large step lies at pair k or before it. stepped[9] stays
  // zero, which gives sample 8 its three taps.
  Words8 stepped[10] = {}, so_far = {};
  for (int k = 0; k < 9; ++k) stepped[k] = so_far |= magnitude(p[k] - p[k + 1]) - 2 > quant;
  for (int n = 1; n <= 8; ++n) {
    out[n] = stepped[n] ? p[n] : stepped[n + 1] ? (p[n - 1] + p[n]) >> 1 : (p[n - 1] + 2 * p[n] + p[n + 1]) >> 2;
  }
}

// A line in each lane.
void filter_lines(const Words8 p[10], Words8 out[10], int16_t quant, int dering) {
  std::copy(p, p + 10, out);
  (dering ? dering_lines : correct_edges)(p, out, quant);

  Words8 alike = {}, low = p[1], high = p[1];
  for (int k = 0; k < 8; ++k) {
    // A true comparison is -1 in its lane, so subtracting it counts up.
    alike -= magnitude(p[k] - p[k + 1]) < 2;
    low = lower(low, p[k + 1]);
    high = higher(high, p[k + 1]);
  }
  // The same as high - low < 2 * quant: with quant 5, a range of 9 halves to 4 and passes, 10
  // halves to 5 and fails.
  const Words8 flat = alike >= 6, smooth = (high - low) >> 1 < quant;
  const Words8 first = magnitude(p[1] - p[0]) < quant ? p[0] : p[1];
  const Words8 last = magnitude(p[8] - p[9]) < quant ? p[9] : p[8];
  for (int n = 1; n <= 8; ++n) {
    Words8 sum = {};
    for (int m = n - 4; m <= n + 4; ++m) sum += kFlatWeights[m - n + 4] * (m < 1 ? first : m > 8 ? last : p[m]);
    // A flat lane that isn't smooth takes p, because out already holds the result of the other
    // filter.
    out[n] = flat ? (smooth ? (sum + 8) >> 4 : p[n]) : out[n];
  }
}

// Each round rotates the six-bit index 8 * row + column by one bit, so three rounds swap row and
// column. Row 1, column 2 goes from 10 to 20, 40 and 17, which is row 2, column 1.
void transpose(Words8 rows[8]) {
  for (int round = 0; round < 3; ++round) {
    Words8 mixed[8];
    for (int i = 0; i < 4; ++i) {
      mixed[2 * i] = Words8(_mm_unpacklo_epi16(__m128i(rows[i]), __m128i(rows[i + 4])));
      mixed[2 * i + 1] = Words8(_mm_unpackhi_epi16(__m128i(rows[i]), __m128i(rows[i + 4])));
    }
    std::copy(mixed, mixed + 8, rows);
  }
}

template <bool VERTICAL_EDGE>
void MP4DEC_deblock8x8_sse2(uint8_t* edge, ptrdiff_t stride, int quant, int dering) {
  uint8_t* const block = edge - 4 * (VERTICAL_EDGE ? 1 : stride);
  Words8 p[10] = {}, out[10];
  for (int i = 0; i < 8; ++i) p[i + 1] = Words8(lanes::load_wide<8>(block + i * stride));
  if constexpr (VERTICAL_EDGE) {
    transpose(p + 1);
    for (int i = 0; i < 8; ++i) p[0][i] = block[i * stride - 1], p[9][i] = block[i * stride + 8];
  } else {
    p[0] = Words8(lanes::load_wide<8>(block - stride));
    p[9] = Words8(lanes::load_wide<8>(block + 8 * stride));
  }
  filter_lines(p, out, static_cast<int16_t>(quant), dering);
  if constexpr (VERTICAL_EDGE) transpose(out + 1);
  for (int i = 0; i < 8; ++i) lanes::store_clipped<8>(block + i * stride, __m128i(out[i + 1]));
}
#endif

// Segments read what those before them wrote, so the order is part of the result.
void filter_plane(const MP4DEC_KERNELS& kernels, uint8_t* plane, ptrdiff_t stride, int columns, int rows, int quant,
                  int dering) {
  // Starts at 1 because the picture's own border has no block in front of it. The edge at row 8
  // writes rows 4 to 11, and the one at row 16 reads from row 11 on.
  for (int r = 1; r < rows; ++r) {
    for (int c = 0; c < columns; ++c) kernels.deblock8x8_h(plane + 8 * (r * stride + c), stride, quant, dering);
  }
  for (int r = 0; r < rows; ++r) {
    for (int c = 1; c < columns; ++c) kernels.deblock8x8_v(plane + 8 * (r * stride + c), stride, quant, dering);
  }
}

}  // namespace

void mpeg4_fill_deblock(MP4DEC_KERNELS& table, [[maybe_unused]] unsigned features) {
  table.deblock8x8_h = MP4DEC_deblock8x8_c<false>;
  table.deblock8x8_v = MP4DEC_deblock8x8_c<true>;
#if ZELVO_LANES
  if (features & kCpuSse2) {
    table.deblock8x8_h = MP4DEC_deblock8x8_sse2<false>;
    table.deblock8x8_v = MP4DEC_deblock8x8_sse2<true>;
  }
#endif
}

void MP4DEC_image_postproc(const MP4DEC_KERNELS& kernels, const MP4DEC_IMAGE& picture, ptrdiff_t stride, int mb_width,
                           int mb_height, uint32_t flags, int quant) {
  // Only chooses the filter for lines that aren't flat; without a deblocking flag it has no
  // effect.
  const int dering = (flags & kMpeg4Dering) != 0;
  if (flags & kMpeg4DeblockLuma) filter_plane(kernels, picture.y, stride, 2 * mb_width, 2 * mb_height, quant, dering);
  if (flags & kMpeg4DeblockChroma) {
    for (uint8_t* plane : {picture.u, picture.v}) {
      filter_plane(kernels, plane, stride / 2, mb_width, mb_height, quant, dering);
    }
  }
}
