/*
 * Supplies the constant tables and the lookups into them; the cosine bases are worked out at
 * compile time from a short list of magnitudes. Several tables start at the first index that has
 * an entry, so callers must handle lower values, such as a fraction of 0, before they look
 * anything up.
 */
#pragma once

#include <cstdint>

// The standard's numbers for interpolation, transforms and intra prediction.

// [fraction - 1]
inline constexpr int8_t HEVCDEC_qpel_filters[3][8] = {
    {-1, 4, -10, 58, 17, -5, 1, 0}, {-1, 4, -11, 40, 40, -11, 4, -1}, {0, 1, -5, 17, 58, -10, 4, -1}};
// The taps of each luma and chroma filter sum to 64, so a flat area comes out as 64 times its
// value.
inline constexpr int8_t HEVCDEC_epel_filters[7][4] = {{-2, 58, 10, -2}, {-4, 54, 16, -2}, {-6, 46, 28, -4},
                                                      {-4, 36, 36, -4}, {-4, 28, 46, -6}, {-2, 16, 54, -4},
                                                      {-2, 10, 58, -2}};

template <int TAPS>
[[gnu::always_inline]] constexpr const int8_t* hevc_filter_taps(int fraction) {
  // A fraction of 0 would read before the table.
  return TAPS == 8 ? HEVCDEC_qpel_filters[fraction - 1] : HEVCDEC_epel_filters[fraction - 1];
}

// [frequency][position]
template <int N>
struct HevcBasis {
  int8_t at[N][N];
};

// Every entry of the cosine transforms is one of 32 magnitudes, picked by its angle in 64ths of a half turn.
template <int N>
inline constexpr HevcBasis<N> kHevcCosines = [] {
  constexpr int8_t kMagnitudes[33] = {64, 90, 90, 90, 89, 88, 87, 85, 83, 82, 80, 78, 75, 73, 70, 67, 64,
                                      61, 57, 54, 50, 46, 43, 38, 36, 31, 25, 22, 18, 13, 9,  4,  0};
  HevcBasis<N> basis{};
  for (int frequency = 0; frequency < N; ++frequency) {
    for (int position = 0; position < N; ++position) {
      // 128 is a full turn. For N = 4, frequency 1 and position 3 the angle is 56: past the
      // quarter turn at 32, so the entry is -kMagnitudes[8], or -83.
      int angle = frequency * (32 / N) * (2 * position + 1) % 128;
      // A cosine is symmetric about the half turn, so 72 becomes 56.
      if (angle > 64) angle = 128 - angle;
      basis.at[frequency][position] = static_cast<int8_t>(angle > 32 ? -kMagnitudes[64 - angle] : kMagnitudes[angle]);
    }
  }
  return basis;
}();

inline constexpr HevcBasis<4> kHevcSines = {
    {{29, 55, 74, 84}, {74, 74, 0, -74}, {84, -29, -74, 55}, {55, -84, 74, -29}}};

// [mode - 2]
inline constexpr int8_t intra_pred_angle[33] = {32, 26,  21,  17,  13,  9,   5,   2,   0,   -2,  -5,
                                                -9, -13, -17, -21, -26, -32, -26, -21, -17, -13, -9,
                                                -5, -2,  0,   2,   5,   9,   13,  17,  21,  26,  32};
// [mode - 11]
inline constexpr int16_t inv_angle[15] = {-4096, -1638, -910, -630, -482, -390,  -315, -256,
                                          -315,  -390,  -482, -630, -910, -1638, -4096};
