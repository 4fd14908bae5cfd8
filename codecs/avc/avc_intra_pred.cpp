/*
 * Builds the intra prediction of luma and chroma blocks from the samples to the left and above,
 * and enters the predictors in the kernel table. The 16x16 luma and the chroma predictors read
 * their neighbours directly. Most 4x4 and 8x8 predictors first gather them in a Neighbours, plain
 * for 4x4 and smoothed for 8x8, and then share one template per mode. That template computes a
 * line of means once and copies overlapping pieces of it into the rows. No state is kept between
 * calls.
 */
#include <cstring>

#include "codecs/avc/avc_kernels.h"
#include "codecs/support/lanes.h"

// Intra prediction. Every predictor writes its block and nothing else. Neighbours in other macroblocks come from
// copies that were taken before deblocking; those inside the macroblock are still unfiltered in the picture.

namespace {

// Bits of avail. A predictor that ignores avail relies on its caller to pick the mode only where
// the neighbours it reads exist.
constexpr unsigned kLeft = 1;
constexpr unsigned kTop = 2;
constexpr unsigned kTopRight = 4;
constexpr unsigned kTopLeft = 8;

template <int W>
void fill_row(uint8_t* dst, int value) {
  std::memset(dst, value, W);
}

template <int W, int H>
void fill_block(uint8_t* dst, int stride, int value) {
  // The offset is formed in ptrdiff_t, so it can't overflow int.
  for (int y = 0; y < H; ++y) fill_row<W>(dst + y * ptrdiff_t{stride}, value);
}

template <int W, int H>
void copy_rows(uint8_t* dst, int stride, const uint8_t* row) {
  uint8_t line[W];  // the row may lie in a buffer that the compiler can't tell from the destination
  std::memcpy(line, row, W);
  for (int y = 0; y < H; ++y) std::memcpy(dst + y * ptrdiff_t{stride}, line, W);
}

// A STEP of 2 adds up one component of interleaved chroma.
template <int N, int STEP = 1>
int sum(const uint8_t* from) {
  int total = 0;
  for (int i = 0; i < N; ++i) total += from[i * STEP];
  return total;
}

// 16x16 luma.

void AVCDEC_pred16x16_dc(uint8_t* dst, const uint8_t* left, const uint8_t* top, unsigned avail, int stride) {
  // Mid-grey stands in when neither side is available.
  int value = 128;
  if ((avail & (kLeft | kTop)) == (kLeft | kTop)) {
    // Half the divisor is added to round: with 100 at the left and 51 above, (1600 + 816 + 16) >>
    // 5 = 76 for a mean of 75.5.
    value = (sum<16>(left) + sum<16>(top) + 16) >> 5;
  } else if (avail & kLeft) {
    value = (sum<16>(left) + 8) >> 4;
  } else if (avail & kTop) {
    value = (sum<16>(top) + 8) >> 4;
  }
  fill_block<16, 16>(dst, stride, value);
}

void AVCDEC_pred16x16_horizontal(uint8_t* dst, const uint8_t* left, const uint8_t*, unsigned, int stride) {
  for (int y = 0; y < 16; ++y) fill_row<16>(dst + y * ptrdiff_t{stride}, left[y]);
}

void AVCDEC_pred16x16_vertical(uint8_t* dst, const uint8_t*, const uint8_t* top, unsigned, int stride) {
  copy_rows<16, 16>(dst, stride, top);
}

// Slope of 2 * HALF neighbours that lie STEP bytes apart; corner is the one before the first.
template <int HALF, int STEP>
int slope(const uint8_t* side, int corner) {
  int total = 0;
  // Pairs lie symmetrically around side[HALF - 1] and weigh more the further out they are. With
  // HALF 8 and samples rising by 2, pair i differs by 4 * i.
  for (int i = 1; i < HALF; ++i) total += i * (side[(HALF - 1 + i) * STEP] - side[(HALF - 1 - i) * STEP]);
  // The outermost pair would need side[-1]. The corner is passed in for it because the left column
  // doesn't hold it at that place.
  return total + HALF * (side[(2 * HALF - 1) * STEP] - corner);
}

void AVCDEC_pred16x16_plane(uint8_t* dst, const uint8_t* left, const uint8_t* top, unsigned, int stride) {
  const int corner = top[-1];
  // b and c are the steps per column and per row in 1/32 of a sample. For samples rising by 2,
  // slope is 4 * 204 = 816 and (4080 + 32) >> 6 = 64, which is 2 * 32.
  const int b = (5 * slope<8, 1>(top, corner) + 32) >> 6;
  const int c = (5 * slope<8, 1>(left, corner) + 32) >> 6;
  // The mean of the two far ends belongs to column 7, row 7, so seven steps each way lead back to
  // the first sample. The 16 rounds the later shift by 5. If all neighbours are 100, row is 3216
  // and each sample 100.
  int row = 16 * (left[15] + top[15]) + 16 - 7 * (b + c);
  for (int y = 0; y < 16; ++y, row += c, dst += stride) {
    // The slope can carry the plane beyond 0 to 255, so each sample is clipped.
    for (int x = 0; x < 16; ++x) dst[x] = lanes::clip255((row + b * x) >> 5);
  }
}

// Chroma, Cb and Cr in turn.

void AVCDEC_pred8x8_dc(uint8_t* dst, const uint8_t* left, const uint8_t* top, unsigned avail, int stride) {
  // Each 4x4 block takes the mean of what lies beside it; where it could choose, the corner blocks take both sides, the
  // other two the nearer one.
  uint8_t value[2][2][2];  // block row, block column, component
  for (int c = 0; c < 2; ++c) {
    // Entry 0 covers the left four columns of this component, entry 1 the right four. Both sides
    // are summed before avail is tested, so left and top must be readable even where they don't
    // count.
    const int above[2] = {sum<4, 2>(top + c), sum<4, 2>(top + 8 + c)};
    const int beside[2] = {sum<4, 2>(left + c), sum<4, 2>(left + 8 + c)};
    for (int y = 0; y < 2; ++y) {
      for (int x = 0; x < 2; ++x) {
        int mean = 128;
        // The blocks with x == y are the upper left and the lower right one. If a side is missing,
        // they fall through to the other.
        if (x == y && (avail & (kLeft | kTop)) == (kLeft | kTop)) {
          mean = (above[x] + beside[y] + 4) >> 3;
        } else if ((avail & kTop) && (x >= y || !(avail & kLeft))) {
          // The upper right block comes here whenever the top exists. The lower left one does so
          // only without a left side, which it prefers.
          mean = (above[x] + 2) >> 2;
        } else if (avail & kLeft) {
          mean = (beside[y] + 2) >> 2;
        }
        value[y][x][c] = static_cast<uint8_t>(mean);
      }
    }
  }
  for (int y = 0; y < 2; ++y) {
    uint8_t line[16];
    // Bit 3 of the byte position picks the block column, bit 0 the component.
    for (int i = 0; i < 16; ++i) line[i] = value[y][i >> 3][i & 1];
    copy_rows<16, 4>(dst + 4 * y * ptrdiff_t{stride}, stride, line);
  }
}

void AVCDEC_pred8x8_horizontal(uint8_t* dst, const uint8_t* left, const uint8_t*, unsigned, int stride) {
  for (int y = 0; y < 8; ++y, dst += stride) {
    // The left column is interleaved as well, with Cb of row y at 2 * y and Cr just after it.
    for (int i = 0; i < 16; ++i) dst[i] = left[2 * y + (i & 1)];
  }
}

void AVCDEC_pred8x8_vertical(uint8_t* dst, const uint8_t*, const uint8_t* top, unsigned, int stride) {
  copy_rows<16, 8>(dst, stride, top);
}

void AVCDEC_pred8x8_plane(uint8_t* dst, const uint8_t* left, const uint8_t* top, unsigned, int stride) {
  int row[2], b[2], c[2];
  for (int i = 0; i < 2; ++i) {
    // One sample to the left is two bytes back, so Cb has its corner at top[-2] and Cr at top[-1].
    const int corner = top[i - 2];
    // The same 1/32 units as for luma: samples rising by 2 give a slope of 4 * 30 = 120, and (17 *
    // 120 + 16) >> 5 = 64.
    b[i] = (17 * slope<4, 2>(top + i, corner) + 16) >> 5;
    c[i] = (17 * slope<4, 2>(left + i, corner) + 16) >> 5;
    // Here the mean of the far ends belongs to column 3, row 3, hence three steps back.
    row[i] = 16 * (left[14 + i] + top[14 + i]) + 16 - 3 * (b[i] + c[i]);
  }
  for (int y = 0; y < 8; ++y, dst += stride) {
    for (int i = 0; i < 16; ++i) dst[i] = lanes::clip255((row[i & 1] + b[i & 1] * (i >> 1)) >> 5);
    row[0] += c[0];
    row[1] += c[1];
  }
}

// 4x4 and 8x8 luma follow the same rules, the latter on smoothed neighbours. Each mode's rows are pieces of one or two
// sequences of means along the neighbours, shifted from row to row.

constexpr int mean2(int a, int b) {
  return (a + b + 1) >> 1;
}
// Weights 1, 2, 1, rounded: 10, 20, 40 give 92 >> 2 = 23. Neither mean leaves the range of its
// inputs, so narrowing to uint8_t loses nothing.
constexpr int mean3(int a, int b, int c) {
  return (a + 2 * b + c + 2) >> 2;
}

// What a mode reads of its neighbours, and in which order.
template <int N>
struct Neighbours {
  // The extra entry serves the last mean3, which reaches two past its index. All three arrays
  // start out unset, so a mode may use only what its reader has filled.
  uint8_t top[2 * N + 1];       // above and above right, the last one twice
  uint8_t left[N + N / 2 + 2];  // beside, the last one repeated
  // For N = 4, entries 0 to 3 are left samples 3 to 0, entry 4 is the corner, and 5 to 8 are the
  // samples above.
  uint8_t bend[2 * N + 1];      // from the lowest at the left over the corner to the last one above
};

template <int N>
void read_top(Neighbours<N>& n, const uint8_t* top) {
  std::memcpy(n.top, top, N);
}

template <int N>
void read_top_right(Neighbours<N>& n, const uint8_t* top, unsigned avail) {
  if (avail & kTopRight) {
    std::memcpy(n.top, top, 2 * N);
  } else {
    std::memcpy(n.top, top, N);
    // Without blocks at the upper right, the last sample above stands in for the missing ones.
    std::memset(n.top + N, top[N - 1], N);
  }
  // For N = 4 the final mean becomes mean3(top[6], top[7], top[7]), so the last sample weighs
  // three quarters.
  n.top[2 * N] = n.top[2 * N - 1];
}

template <int N>
void read_left(Neighbours<N>& n, const uint8_t* left, int left_step) {
  for (int i = 0; i < N; ++i) n.left[i] = left[i * ptrdiff_t{left_step}];
}

template <int N>
void read_bend(Neighbours<N>& n, const uint8_t* left, const uint8_t* top, int left_step, int block_row) {
  for (int i = 0; i < N; ++i) n.bend[N - 1 - i] = left[i * ptrdiff_t{left_step}];
  // In the first block row the corner belongs to the row above, so it's read there. Further down
  // it's the left neighbour one row up.
  n.bend[N] = block_row == 0 ? top[-1] : left[-ptrdiff_t{left_step}];
  std::memcpy(n.bend + N + 1, top, N);
}

// The 8x8 modes smooth the neighbours they read first.

int corner8(const uint8_t* left, const uint8_t* top, int left_step, int block_row) {
  return block_row == 0 ? top[-1] : left[-ptrdiff_t{left_step}];
}

// count: samples above to smooth, 8 or 16.
void smooth_top(Neighbours<8>& n, const uint8_t* left, const uint8_t* top, unsigned avail, int left_step, int block_row,
                int count) {
  // raw[0] is the corner, raw[1] to raw[16] the samples above, and raw[17] repeats the last, so
  // each sample has a neighbour on both sides.
  uint8_t raw[18];
  // Without a corner the first sample stands in, which makes the smoothed one (3 * top[0] + top[1]
  // + 2) >> 2.
  raw[0] = static_cast<uint8_t>(avail & kTopLeft ? corner8(left, top, left_step, block_row) : top[0]);
  std::memcpy(raw + 1, top, 8);
  if (count == 16 && (avail & kTopRight)) {
    std::memcpy(raw + 9, top + 8, 8);
  } else {
    // With count 8 only raw[9] matters, as the right neighbour of the eighth sample. The rest is
    // filler that keeps the loop below off unset bytes, so n.top[8] onwards isn't meaningful then.
    std::memset(raw + 9, avail & kTopRight ? top[8] : top[7], 8);
  }
  raw[17] = raw[16];
  for (int i = 0; i < 16; ++i) n.top[i] = static_cast<uint8_t>(mean3(raw[i], raw[i + 1], raw[i + 2]));
  n.top[16] = n.top[15];
}

void smooth_left(Neighbours<8>& n, const uint8_t* left, const uint8_t* top, unsigned avail, int left_step,
                 int block_row) {
  uint8_t raw[10];
  for (int i = 0; i < 8; ++i) raw[i + 1] = left[i * ptrdiff_t{left_step}];
  raw[0] = static_cast<uint8_t>(avail & kTopLeft ? corner8(left, top, left_step, block_row) : raw[1]);
  // The column has no sample below its last, so that one is its own neighbour: (raw[7] + 3 *
  // raw[8] + 2) >> 2.
  raw[9] = raw[8];
  // Only the first 8 entries are set; horizontal_up fills the rest itself.
  for (int i = 0; i < 8; ++i) n.left[i] = static_cast<uint8_t>(mean3(raw[i], raw[i + 1], raw[i + 2]));
}

void smooth_bend(Neighbours<8>& n, const uint8_t* left, const uint8_t* top, unsigned avail, int left_step,
                 int block_row) {
  smooth_left(n, left, top, avail, left_step, block_row);
  smooth_top(n, left, top, avail, left_step, block_row, 8);
  for (int i = 0; i < 8; ++i) n.bend[7 - i] = n.left[i];
  // The corner is smoothed from the raw samples on both sides. avail isn't tested for it, so the
  // modes that use the bend need left, top and corner.
  n.bend[8] = static_cast<uint8_t>(mean3(left[0], corner8(left, top, left_step, block_row), top[0]));
  std::memcpy(n.bend + 9, n.top, 8);
}

template <int N>
void dc(uint8_t* dst, int stride, const Neighbours<N>& n, unsigned avail) {
  // log2 of N. With both sides there are 2 * N samples, hence one more bit of shift.
  constexpr int kShift = N == 4 ? 2 : 3;
  int value = 128;
  if ((avail & (kLeft | kTop)) == (kLeft | kTop)) {
    // For N = 4 with sums of 40 and 46, (86 + 4) >> 3 = 11 for a mean of 10.75. A side that avail
    // rules out may be unset and isn't read.
    value = (sum<N>(n.top) + sum<N>(n.left) + N) >> (kShift + 1);
  } else if (avail & kLeft) {
    value = (sum<N>(n.left) + N / 2) >> kShift;
  } else if (avail & kTop) {
    value = (sum<N>(n.top) + N / 2) >> kShift;
  }
  fill_block<N, N>(dst, stride, value);
}

template <int N>
void horizontal(uint8_t* dst, int stride, const Neighbours<N>& n) {
  for (int y = 0; y < N; ++y) fill_row<N>(dst + y * ptrdiff_t{stride}, n.left[y]);
}

template <int N>
void down_left(uint8_t* dst, int stride, const Neighbours<N>& n) {
  uint8_t line[2 * N - 1];
  for (int i = 0; i < 2 * N - 1; ++i) line[i] = static_cast<uint8_t>(mean3(n.top[i], n.top[i + 1], n.top[i + 2]));
  // The sample at column x, row y is line[x + y], so values stay constant along diagonals running
  // down to the left.
  for (int y = 0; y < N; ++y) std::memcpy(dst + y * ptrdiff_t{stride}, line + y, N);
}

template <int N>
void vertical_left(uint8_t* dst, int stride, const Neighbours<N>& n) {
  // The last row starts N / 2 - 1 entries in and needs N of them: 5 entries for N = 4.
  constexpr int kLength = N + N / 2 - 1;
  uint8_t even[kLength], odd[kLength];
  for (int i = 0; i < kLength; ++i) {
    even[i] = static_cast<uint8_t>(mean2(n.top[i], n.top[i + 1]));
    odd[i] = static_cast<uint8_t>(mean3(n.top[i], n.top[i + 1], n.top[i + 2]));
  }
  // Even rows take the two-sample means, odd rows the three-sample ones, and each pair of rows
  // moves on by one entry.
  for (int y = 0; y < N; ++y) std::memcpy(dst + y * ptrdiff_t{stride}, (y & 1 ? odd : even) + y / 2, N);
}

template <int N>
void down_right(uint8_t* dst, int stride, const Neighbours<N>& n) {
  uint8_t line[2 * N - 1];
  for (int i = 0; i < 2 * N - 1; ++i) line[i] = static_cast<uint8_t>(mean3(n.bend[i], n.bend[i + 1], n.bend[i + 2]));
  // Each row starts one entry earlier than the one above. The diagonal x == y gets line[N - 1],
  // the mean centred on the corner.
  for (int y = 0; y < N; ++y) std::memcpy(dst + y * ptrdiff_t{stride}, line + N - 1 - y, N);
}

template <int N>
void vertical_right(uint8_t* dst, int stride, const Neighbours<N>& n) {
  constexpr int kTail = N / 2 - 1;  // samples of the lowest rows that come from the left column, two rows apart
  uint8_t even[kTail + N], odd[kTail + N];
  for (int i = 0; i < N; ++i) {
    // Entries from kTail on start at the corner and run along the top; rows 0 and 1 use just
    // these.
    even[kTail + i] = static_cast<uint8_t>(mean2(n.bend[N + i], n.bend[N + i + 1]));
    odd[kTail + i] = static_cast<uint8_t>(mean3(n.bend[N + i - 1], n.bend[N + i], n.bend[N + i + 1]));
  }
  for (int i = 1; i <= kTail; ++i) {
    // For N = 4 and i = 1, even[0] is the mean of left 1, left 0 and the corner, the first sample
    // of row 2. odd[0] is the mean of left 2, 1 and 0, the first of row 3.
    even[kTail - i] = static_cast<uint8_t>(mean3(n.bend[N - 2 * i], n.bend[N - 2 * i + 1], n.bend[N - 2 * i + 2]));
    odd[kTail - i] = static_cast<uint8_t>(mean3(n.bend[N - 2 * i - 1], n.bend[N - 2 * i], n.bend[N - 2 * i + 1]));
  }
  for (int y = 0; y < N; ++y) std::memcpy(dst + y * ptrdiff_t{stride}, (y & 1 ? odd : even) + kTail - y / 2, N);
}

template <int N>
void horizontal_down(uint8_t* dst, int stride, const Neighbours<N>& n) {
  uint8_t line[3 * N - 2];
  for (int i = 0; i < N; ++i) {
    line[2 * i] = static_cast<uint8_t>(mean2(n.bend[i], n.bend[i + 1]));
    // Both kinds of mean alternate up the left column, because a step of one row equals two
    // entries of line.
    line[2 * i + 1] = static_cast<uint8_t>(mean3(n.bend[i], n.bend[i + 1], n.bend[i + 2]));
  }
  for (int i = 2 * N; i < 3 * N - 2; ++i) {
    // Past the corner only three-sample means along the top follow. For N = 4 they are line[8] and
    // line[9], the last two samples of row 0.
    line[i] = static_cast<uint8_t>(mean3(n.bend[i - N], n.bend[i - N + 1], n.bend[i - N + 2]));
  }
  // The bottom row starts at line[0], and each row above it two entries further on.
  for (int y = 0; y < N; ++y) std::memcpy(dst + y * ptrdiff_t{stride}, line + 2 * (N - 1 - y), N);
}

template <int N>
void horizontal_up(uint8_t* dst, int stride, Neighbours<N>& n) {
  // The means run past the lowest left sample, so it's repeated to the end. This write is why n
  // isn't const here.
  std::memset(n.left + N, n.left[N - 1], sizeof n.left - N);
  uint8_t line[3 * N - 2];
  for (int i = 0; i < 3 * N / 2 - 1; ++i) {
    line[2 * i] = static_cast<uint8_t>(mean2(n.left[i], n.left[i + 1]));
    line[2 * i + 1] = static_cast<uint8_t>(mean3(n.left[i], n.left[i + 1], n.left[i + 2]));
  }
  // For N = 4, row 3 takes line[6] to line[9], which all equal the lowest left sample.
  for (int y = 0; y < N; ++y) std::memcpy(dst + y * ptrdiff_t{stride}, line + 2 * y, N);
}

void AVCDEC_pred4x4_vertical(uint8_t* dst, const uint8_t*, const uint8_t* top, unsigned, int stride, int, int) {
  copy_rows<4, 4>(dst, stride, top);
}

void AVCDEC_pred4x4_horizontal(uint8_t* dst, const uint8_t* left, const uint8_t*, unsigned, int stride, int left_step,
                               int) {
  Neighbours<4> n;
  read_left(n, left, left_step);
  horizontal(dst, stride, n);
}

void AVCDEC_dc_pred4x4(uint8_t* dst, const uint8_t* left, const uint8_t* top, unsigned avail, int stride, int left_step,
                       int) {
  Neighbours<4> n;
  // Each side is read only if it exists; dc tests the same bits before it uses them.
  if (avail & kTop) read_top(n, top);
  if (avail & kLeft) read_left(n, left, left_step);
  dc(dst, stride, n, avail);
}

void AVCDEC_diag_down_left_pred4x4(uint8_t* dst, const uint8_t*, const uint8_t* top, unsigned avail, int stride, int,
                                   int) {
  Neighbours<4> n;
  read_top_right(n, top, avail);
  down_left(dst, stride, n);
}

// The three modes built on the bend read left, top and corner without asking avail.
void AVCDEC_pred4x4_down_right(uint8_t* dst, const uint8_t* left, const uint8_t* top, unsigned, int stride,
                               int left_step, int block_row) {
  Neighbours<4> n;
  read_bend(n, left, top, left_step, block_row);
  down_right(dst, stride, n);
}

void AVCDEC_pred4x4_vertical_right(uint8_t* dst, const uint8_t* left, const uint8_t* top, unsigned, int stride,
                                   int left_step, int block_row) {
  Neighbours<4> n;
  read_bend(n, left, top, left_step, block_row);
  vertical_right(dst, stride, n);
}

void AVCDEC_pred4x4_horizontal_down(uint8_t* dst, const uint8_t* left, const uint8_t* top, unsigned, int stride,
                                    int left_step, int block_row) {
  Neighbours<4> n;
  read_bend(n, left, top, left_step, block_row);
  horizontal_down(dst, stride, n);
}

void AVCDEC_ver_left_pred4x4(uint8_t* dst, const uint8_t*, const uint8_t* top, unsigned avail, int stride, int, int) {
  Neighbours<4> n;
  read_top_right(n, top, avail);
  vertical_left(dst, stride, n);
}

void AVCDEC_pred4x4_horizontal_up(uint8_t* dst, const uint8_t* left, const uint8_t*, unsigned, int stride,
                                  int left_step, int) {
  Neighbours<4> n;
  read_left(n, left, left_step);
  horizontal_up(dst, stride, n);
}

void pred8x8l_vertical_c(uint8_t* dst, const uint8_t* left, const uint8_t* top, unsigned avail, int stride,
                         int left_step, int block_row) {
  Neighbours<8> n;
  // The corner and the sample at the upper right still count here, as outer neighbours in the
  // smoothing.
  smooth_top(n, left, top, avail, left_step, block_row, 8);
  copy_rows<8, 8>(dst, stride, n.top);
}

void pred8x8l_horizontal_c(uint8_t* dst, const uint8_t* left, const uint8_t* top, unsigned avail, int stride,
                           int left_step, int block_row) {
  Neighbours<8> n;
  smooth_left(n, left, top, avail, left_step, block_row);
  horizontal(dst, stride, n);
}

void pred8x8l_dc_c(uint8_t* dst, const uint8_t* left, const uint8_t* top, unsigned avail, int stride, int left_step,
                   int block_row) {
  Neighbours<8> n;
  if (avail & kTop) smooth_top(n, left, top, avail, left_step, block_row, 8);
  if (avail & kLeft) smooth_left(n, left, top, avail, left_step, block_row);
  dc(dst, stride, n, avail);
}

void pred8x8l_down_left_c(uint8_t* dst, const uint8_t* left, const uint8_t* top, unsigned avail, int stride,
                          int left_step, int block_row) {
  Neighbours<8> n;
  // The diagonals run on to the upper right, so all 16 smoothed samples are needed.
  smooth_top(n, left, top, avail, left_step, block_row, 16);
  down_left(dst, stride, n);
}

void pred8x8l_down_right_c(uint8_t* dst, const uint8_t* left, const uint8_t* top, unsigned avail, int stride,
                           int left_step, int block_row) {
  Neighbours<8> n;
  smooth_bend(n, left, top, avail, left_step, block_row);
  down_right(dst, stride, n);
}

void pred8x8l_vertical_right_c(uint8_t* dst, const uint8_t* left, const uint8_t* top, unsigned avail, int stride,
                               int left_step, int block_row) {
  Neighbours<8> n;
  smooth_bend(n, left, top, avail, left_step, block_row);
  vertical_right(dst, stride, n);
}

void pred8x8l_horizontal_down_c(uint8_t* dst, const uint8_t* left, const uint8_t* top, unsigned avail, int stride,
                                int left_step, int block_row) {
  Neighbours<8> n;
  smooth_bend(n, left, top, avail, left_step, block_row);
  horizontal_down(dst, stride, n);
}

void pred8x8l_vertical_left_c(uint8_t* dst, const uint8_t* left, const uint8_t* top, unsigned avail, int stride,
                              int left_step, int block_row) {
  Neighbours<8> n;
  smooth_top(n, left, top, avail, left_step, block_row, 16);
  vertical_left(dst, stride, n);
}

void pred8x8l_horizontal_up_c(uint8_t* dst, const uint8_t* left, const uint8_t* top, unsigned avail, int stride,
                              int left_step, int block_row) {
  Neighbours<8> n;
  smooth_left(n, left, top, avail, left_step, block_row);
  horizontal_up(dst, stride, n);
}

// Lets an array member be filled from a braced list. A list longer than N doesn't compile; a
// shorter one would leave null entries at the end.
template <class Fn, int N>
void copy(Fn (&to)[N], const Fn (&from)[N]) {
  for (int i = 0; i < N; ++i) to[i] = from[i];
}

}  // namespace

// The features aren't used: every processor gets the same predictors.
void avc_fill_intra_pred(AvcKernels& table, unsigned) {
  // DC comes first, whereas the standard numbers these modes vertical, horizontal, DC, plane. A
  // 16x16 mode number therefore has to be mapped before it can index this table.
  copy<AvcIntraMbFn, 4>(table.intra_luma_pred16x16, {AVCDEC_pred16x16_dc, AVCDEC_pred16x16_horizontal,
                                                     AVCDEC_pred16x16_vertical, AVCDEC_pred16x16_plane});
  copy<AvcIntraMbFn, 4>(table.intra_chroma_pred8x8,
                        {AVCDEC_pred8x8_dc, AVCDEC_pred8x8_horizontal, AVCDEC_pred8x8_vertical, AVCDEC_pred8x8_plane});
  // The position is the mode number, so entries mustn't be reordered; the 8x8 list below follows
  // the same order.
  copy<AvcIntraBlockFn, 9>(table.intra_luma_pred4x4,
                           {AVCDEC_pred4x4_vertical, AVCDEC_pred4x4_horizontal, AVCDEC_dc_pred4x4,
                            AVCDEC_diag_down_left_pred4x4, AVCDEC_pred4x4_down_right, AVCDEC_pred4x4_vertical_right,
                            AVCDEC_pred4x4_horizontal_down, AVCDEC_ver_left_pred4x4, AVCDEC_pred4x4_horizontal_up});
  copy<AvcIntraBlockFn, 9>(
      table.intra_luma_pred8x8,
      {pred8x8l_vertical_c, pred8x8l_horizontal_c, pred8x8l_dc_c, pred8x8l_down_left_c, pred8x8l_down_right_c,
       pred8x8l_vertical_right_c, pred8x8l_horizontal_down_c, pred8x8l_vertical_left_c, pred8x8l_horizontal_up_c});
}
