/*
 * Transforms the eight rows and then the eight columns in place, with one butterfly routine for
 * both. The row pass leaves its results scaled up by 8, and the column pass divides by 64. A block
 * with only a DC of 80 gets 640 all along its first row, then (640 * 256 + 8192) >> 14 = 10 in
 * every sample.
 */
#include <algorithm>

#include "codecs/idct/idct.h"

namespace idct {
namespace {

// Extreme blocks overflow the sums, which then wrap.
using Sum = uint32_t;

// 2048 * sqrt(2) * cos(k * pi / 16)
constexpr Sum kW1 = 2841, kW2 = 2676, kW3 = 2408, kW5 = 1609, kW6 = 1108, kW7 = 565;
constexpr Sum kHalfRoot2 = 181;  // in 256ths

// The cast makes the shift arithmetic; on the unsigned Sum it would fill negative values with
// zeros.
Sum shift(Sum value, int bits) {
  return static_cast<Sum>(static_cast<int32_t>(value) >> bits);
}

// Eight values STEP apart. The products lose DROP bits, the results SHIFT.
template <int STEP, int DROP, int SHIFT, class Narrow>
void pass(int16_t* values, Narrow narrow) {
  constexpr Sum kOne = 2048 >> DROP, kHalfDrop = (1 << DROP) / 2;
  Sum x[8];
  for (int i = 0; i < 8; ++i) x[i] = static_cast<Sum>(values[i * STEP]);
  const auto put = [&](int i, Sum sum) { values[i * STEP] = narrow(static_cast<int32_t>(sum) >> SHIFT); };

  const Sum e0 = x[0] * kOne + (1 << (SHIFT - 1)), e4 = x[4] * kOne;
  // The full path would give e0 everywhere too, so this saves time without changing a result.
  if ((x[1] | x[2] | x[3] | x[4] | x[5] | x[6] | x[7]) == 0) {
    for (int i = 0; i < 8; ++i) put(i, e0);
    return;
  }
  // Each rotation takes three products instead of four: a17 + (kW1 - kW7) * x[1] comes to kW1 *
  // x[1] + kW7 * x[7], with the rounding half already in it.
  const Sum a17 = kW7 * (x[1] + x[7]) + kHalfDrop, a53 = kW3 * (x[5] + x[3]) + kHalfDrop;
  const Sum b1 = shift(a17 + (kW1 - kW7) * x[1], DROP), b7 = shift(a17 - (kW1 + kW7) * x[7], DROP);
  const Sum b5 = shift(a53 - (kW3 - kW5) * x[5], DROP), b3 = shift(a53 - (kW3 + kW5) * x[3], DROP);
  const Sum a26 = kW6 * (x[2] + x[6]) + kHalfDrop;
  const Sum g6 = shift(a26 - (kW2 + kW6) * x[6], DROP), g2 = shift(a26 + (kW2 - kW6) * x[2], DROP);

  const Sum o4 = b1 - b5, o5 = b7 - b3;
  const Sum even[4] = {e0 + e4 + g2, e0 - e4 + g6, e0 - e4 - g6, e0 + e4 - g2};
  const Sum odd[4] = {b1 + b5, shift(kHalfRoot2 * (o4 + o5) + 128, 8), shift(kHalfRoot2 * (o4 - o5) + 128, 8), b7 + b3};
  for (int j = 0; j < 4; ++j) {
    put(j, even[j] + odd[j]);
    put(7 - j, even[j] - odd[j]);
  }
}

}  // namespace

void idct_int32(int16_t* block) {
  for (int y = 0; y < 8; ++y) pass<1, 0, 8>(block + 8 * y, [](int value) { return static_cast<int16_t>(value); });
  for (int x = 0; x < 8; ++x) {
    pass<8, 3, 14>(block + x, [](int value) { return static_cast<int16_t>(std::clamp(value, -256, 255)); });
  }
}

}  // namespace idct
