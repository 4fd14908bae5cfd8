/*
 * Does in plain loops what the vector forms do in registers: each row is weighed and scaled down
 * with its own rounder, then each column goes through the shared column_pass, with PlainOps for
 * its operations.
 */
#include "codecs/idct/idct_packed.h"

#include <algorithm>

#include "codecs/idct/idct.h"

namespace idct {
namespace {

int16_t saturate(int value) {
  return static_cast<int16_t>(std::clamp(value, -32768, 32767));
}

struct PlainOps {
  static int16_t add(int16_t a, int16_t b) { return saturate(a + b); }
  static int16_t sub(int16_t a, int16_t b) { return saturate(a - b); }
  static int16_t scale(int16_t a, int16_t factor) { return static_cast<int16_t>(a * factor >> 16); }
  static int16_t shift(int16_t a, int bits) { return static_cast<int16_t>(a >> bits); }
};

void row_pass(int16_t* row, const RowWeights& weights, int32_t rounder) {
  // Gathered apart, because each result needs the row's coefficients unchanged.
  int16_t results[8];
  for (int j = 0; j < 4; ++j) {
    uint32_t even = static_cast<uint32_t>(rounder), odd = 0;  // the sums wrap
    for (int k = 0; k < 8; ++k) (k % 2 ? odd : even) += static_cast<uint32_t>(weights[j][k] * row[k]);
    results[j] = saturate(static_cast<int32_t>(even + odd) >> kRowShift);
    results[7 - j] = saturate(static_cast<int32_t>(even - odd) >> kRowShift);
  }
  std::copy_n(results, 8, row);
}

}  // namespace

void packed_transform(int16_t* block, const Rounders& rounders) {
  // In kMpegRounders, row 0 also carries the rounding of the column pass: 65536 >> 11 is 32, half
  // of 1 << 6. A lone DC of 14 gives (16384 * 14 + 65536) >> 11 = 144 along that row, then 2 in
  // every sample.
  for (int y = 0; y < 8; ++y) row_pass(block + 8 * y, row_weights(y), rounders[y]);
  for (int x = 0; x < 8; ++x) {
    int16_t column[8];
    for (int y = 0; y < 8; ++y) column[y] = block[8 * y + x];
    column_pass<PlainOps>(column);
    for (int y = 0; y < 8; ++y) block[8 * y + x] = column[y];
  }
}

}  // namespace idct
