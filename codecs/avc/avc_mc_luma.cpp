/*
 * Interpolates luma blocks at quarter-sample positions and fills the kernel table with put and
 * averaging forms. The C path looks the fraction up in a table of one or two operands, forms each
 * as a block of samples and takes their mean. Vector forms are built from strip types by a shared
 * template and overwrite the C entries where the feature bits allow, the widest last.
 */
#include <array>

#include "codecs/avc/avc_kernels.h"
#include "codecs/avc/avc_mc_avx2.h"
#include "codecs/avc/avc_mc_luma_lanes.h"

namespace {

// The samples that predictions are made of, by the standard's letters: full samples, horizontal, vertical and centre
// half samples.
enum Sample { kFull, kHorizontal, kVertical, kCentre };

// A kind of sample plus a shift in whole samples, which lets one formula reach the neighbour to
// the right or below.
struct Operand {
  Sample sample;
  int dx;
  int dy;
};

// The one or two samples whose mean a position is; index: horizontal + 4 * vertical fraction.
struct Position {
  Operand first;
  Operand second;
};
// Horizontal fraction 3 with vertical fraction 1 is entry 7, the mean of b and m. Entries 0, 2, 8
// and 10 name one sample twice, and luma_mc_c then forms only the first.
constexpr auto kPositions = [] {
  constexpr Operand G = {kFull, 0, 0}, H = {kFull, 1, 0}, M = {kFull, 0, 1};
  constexpr Operand b = {kHorizontal, 0, 0}, s = {kHorizontal, 0, 1};
  constexpr Operand h = {kVertical, 0, 0}, m = {kVertical, 1, 0};
  constexpr Operand j = {kCentre, 0, 0};
  return std::array<Position, 16>{{
      {G, G},
      {G, b},
      {b, b},
      {H, b},  //
      {G, h},
      {b, h},
      {b, j},
      {b, m},  //
      {h, h},
      {h, j},
      {j, j},
      {m, j},  //
      {M, h},
      {s, h},
      {s, j},
      {s, m},
  }};
}();

inline int six_taps(int v0, int v1, int v2, int v3, int v4, int v5) {
  return v0 - 5 * v1 + 20 * v2 + 20 * v3 - 5 * v4 + v5;
}

// The half sample lies between at[0] and at[step], so two samples before and three behind are
// read. A step of 1 filters along the row, the stride down the column.
template <class T>
inline int six_taps(const T* at, ptrdiff_t step) {
  return six_taps(at[-2 * step], at[-step], at[0], at[step], at[2 * step], at[3 * step]);
}

template <int COLUMNS, int ROWS>
void form_samples(const Operand& operand, const uint8_t* src, ptrdiff_t stride, uint8_t (&out)[ROWS][COLUMNS]) {
  src += operand.dy * stride + operand.dx;
  switch (operand.sample) {
    case kFull:
      for (int y = 0; y < ROWS; ++y, src += stride) {
        for (int x = 0; x < COLUMNS; ++x) out[y][x] = src[x];
      }
      break;
    case kHorizontal:
      for (int y = 0; y < ROWS; ++y, src += stride) {
        // The taps add up to 32, hence the shift by 5. Negative taps let the rounded value run
        // from -80 to 335, so it has to be clipped.
        for (int x = 0; x < COLUMNS; ++x) out[y][x] = lanes::clip255((six_taps(src + x, 1) + 16) >> 5);
      }
      break;
    case kVertical:
      for (int y = 0; y < ROWS; ++y, src += stride) {
        for (int x = 0; x < COLUMNS; ++x) out[y][x] = lanes::clip255((six_taps(src + x, stride) + 16) >> 5);
      }
      break;
    case kCentre: {
      // The first pass keeps unrounded sums, from -2550 to 10710, which fit 16 bits. Five more
      // rows are needed: two above the block and three below.
      int16_t sums[ROWS + 5][COLUMNS];
      src -= 2 * stride;
      for (int y = 0; y < ROWS + 5; ++y, src += stride) {
        for (int x = 0; x < COLUMNS; ++x) sums[y][x] = static_cast<int16_t>(six_taps(src + x, 1));
      }
      for (int y = 0; y < ROWS; ++y) {
        for (int x = 0; x < COLUMNS; ++x) {
          // Both passes together scale by 32 * 32 = 1024, so rounding happens once, here. Row y of
          // the block is row y + 2 of the sums, and rows lie COLUMNS apart.
          out[y][x] = lanes::clip255((six_taps(sums[y + 2] + x, COLUMNS) + 512) >> 10);
        }
      }
      break;
    }
  }
}

template <int COLUMNS, int ROWS, bool AVG>
void luma_mc_c(const uint8_t* src, uint8_t* dst, int src_stride, int dst_stride, const int16_t* mv) {
  // The shift rounds down, which suits the mask below: -3 gives whole step -1 and fraction 1, and
  // -4 + 1 = -3.
  src += (mv[1] >> 2) * static_cast<ptrdiff_t>(src_stride) + (mv[0] >> 2);
  const int fraction = (mv[0] & 3) + 4 * (mv[1] & 3);
  const Position& position = kPositions[fraction];

  uint8_t first[ROWS][COLUMNS];
  uint8_t second[ROWS][COLUMNS];
  form_samples(position.first, src, src_stride, first);
  // Bits 0 and 2 are set when the horizontal or the vertical fraction is odd. Fraction 9 (1
  // across, 2 down) needs a second sample; fraction 10 (2 and 2) is the centre sample alone.
  const bool quarter = fraction & 5;
  if (quarter) form_samples(position.second, src, src_stride, second);

  for (int y = 0; y < ROWS; ++y, dst += dst_stride) {
    for (int x = 0; x < COLUMNS; ++x) {
      int sample = first[y][x];
      // The mean of the two operands is rounded up first; averaging with the destination is a
      // second, separate rounding.
      if (quarter) sample = (sample + second[y][x] + 1) >> 1;
      dst[x] = static_cast<uint8_t>(AVG ? (dst[x] + sample + 1) >> 1 : sample);
    }
  }
}

template <int COLUMNS, int ROWS>
void set_luma_mc_c(AvcKernels& table, AvcShape shape) {
  table.luma_mc_put[shape] = luma_mc_c<COLUMNS, ROWS, false>;
  table.luma_mc_avg[shape] = luma_mc_c<COLUMNS, ROWS, true>;
}

#if ZELVO_LANES
template <int COLUMNS>
struct Sse2Strip {
  static constexpr int kColumns = COLUMNS;
  using Lanes = lanes::Words8;

  static Lanes load(const uint8_t* at) { return Lanes(lanes::load_wide<COLUMNS>(at)); }
  static Lanes horizontal(const uint8_t* at) {
    // Each tap has its own load, unlike the byte multiply-adds of the AVX2 strips.
    return six_tap(load(at - 2), load(at - 1), load(at), load(at + 1), load(at + 2), load(at + 3));
  }
  static Lanes round_half(Lanes sums) { return (sums + 16) >> 5; }
  // Packing saturates, which does the clipping to 0 to 255.
  static __m128i bytes(Lanes samples) { return _mm_packus_epi16(__m128i(samples), __m128i(samples)); }
  static Lanes add_saturated(Lanes x, Lanes y) { return Lanes(_mm_adds_epi16(__m128i(x), __m128i(y))); }
};
#endif

}  // namespace

void avc_fill_luma_mc(AvcKernels& table, unsigned features) {
  set_luma_mc_c<16, 16>(table, kAvc16x16);
  set_luma_mc_c<16, 8>(table, kAvc16x8);
  set_luma_mc_c<8, 16>(table, kAvc8x16);
  set_luma_mc_c<8, 8>(table, kAvc8x8);
  set_luma_mc_c<4, 4>(table, kAvc4x4);
#if ZELVO_LANES
  if (features & kAvcMmx) {
    set_luma_mc<Sse2Strip<4>, 16, 16>(table, kAvc16x16);
    set_luma_mc<Sse2Strip<4>, 16, 8>(table, kAvc16x8);
    set_luma_mc<Sse2Strip<4>, 8, 16>(table, kAvc8x16);
    set_luma_mc<Sse2Strip<4>, 8, 8>(table, kAvc8x8);
    set_luma_mc<Sse2Strip<4>, 4, 4>(table, kAvc4x4);
  }
  // The 4x4 entry stays with the 4-column strip, since 8 columns would write past the block.
  if (features & kAvcSse2) {
    set_luma_mc<Sse2Strip<8>, 16, 16>(table, kAvc16x16);
    set_luma_mc<Sse2Strip<8>, 16, 8>(table, kAvc16x8);
    set_luma_mc<Sse2Strip<8>, 8, 16>(table, kAvc8x16);
    set_luma_mc<Sse2Strip<8>, 8, 8>(table, kAvc8x8);
  }
  // Comes last so that its entries win; it too leaves 4x4 alone.
  if (features & kAvcAvx2) avc_fill_luma_mc_avx2(table);
#else
  static_cast<void>(features);
#endif
}
