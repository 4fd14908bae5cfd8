#pragma once

#include <array>
#include <cstdint>

// What the plain and the vector forms of the packed transform have in common.
namespace idct {

// [j][k]: the weight of a row's coefficient k in its result j. In result 7 - j the odd ones change their sign.
using RowWeights = std::array<std::array<int, 8>, 4>;

constexpr RowWeights row_weights(int row) {
  // Cosines of k * pi / 16 for k = 1 to 7, with the factor that the column pass leaves out for that row.
  constexpr int kCosines[4][7] = {{22725, 21407, 19266, 16384, 12873, 8867, 4520},
                                  {31521, 29692, 26722, 22725, 17855, 12299, 6270},
                                  {29692, 27969, 25172, 21407, 16819, 11585, 5906},
                                  {26722, 25172, 22654, 19266, 15137, 10426, 5315}};
  const auto& [c1, c2, c3, c4, c5, c6, c7] = kCosines[row <= 4 ? row % 4 : 8 - row];
  return {{{c4, c1, c2, c3, c4, c5, c6, c7},
           {c4, c3, c6, -c7, -c4, -c1, -c2, -c5},
           {c4, c5, -c6, -c1, -c4, c7, c2, c3},
           {c4, c7, -c2, -c5, c4, c3, -c6, -c1}}};
}

inline constexpr int kRowShift = 11;
inline constexpr int kColumnShift = 6;

// In 65536ths: tangents of k * pi / 16, the third less one so that it fits, and half the cosine of pi / 4.
inline constexpr int16_t kTan1 = 13036;
inline constexpr int16_t kTan2 = 27146;
inline constexpr int16_t kTan3LessOne = -21746;
inline constexpr int16_t kHalfCos4 = 23170;

// Ops has add and sub that saturate, scale for the upper half of a product, and an arithmetic shift.
template <class Ops, class Value>
[[gnu::always_inline]] inline void column_pass(Value (&x)[8]) {
  const Value tp17 = Ops::add(Ops::scale(x[7], kTan1), x[1]);
  const Value tm17 = Ops::sub(Ops::scale(x[1], kTan1), x[7]);
  const Value tp35 = Ops::add(Ops::add(Ops::scale(x[5], kTan3LessOne), x[5]), x[3]);
  const Value tm35 = Ops::sub(Ops::add(Ops::scale(x[3], kTan3LessOne), x[3]), x[5]);
  const Value t1 = Ops::sub(tp17, tp35), t2 = Ops::add(tm17, tm35);
  const Value half1 = Ops::scale(Ops::add(t1, t2), kHalfCos4), half2 = Ops::scale(Ops::sub(t1, t2), kHalfCos4);
  const Value odd[4] = {Ops::add(tp17, tp35), Ops::add(half1, half1), Ops::add(half2, half2), Ops::sub(tm17, tm35)};

  const Value tp26 = Ops::add(Ops::scale(x[6], kTan2), x[2]);
  const Value tm26 = Ops::sub(Ops::scale(x[2], kTan2), x[6]);
  const Value tp04 = Ops::add(x[0], x[4]), tm04 = Ops::sub(x[0], x[4]);
  const Value even[4] = {Ops::add(tp04, tp26), Ops::add(tm04, tm26), Ops::sub(tm04, tm26), Ops::sub(tp04, tp26)};

#pragma GCC unroll 4
  for (int j = 0; j < 4; ++j) {
    x[j] = Ops::shift(Ops::add(even[j], odd[j]), kColumnShift);
    x[7 - j] = Ops::shift(Ops::sub(even[j], odd[j]), kColumnShift);
  }
}

}  // namespace idct
