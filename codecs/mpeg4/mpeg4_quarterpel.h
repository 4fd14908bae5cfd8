#pragma once

#include <utility>

#include "codecs/mpeg4/mpeg4_kernels.h"

// What the forms of the quarter-sample passes share.
namespace mpeg4_quarterpel {

// The filter sees no further than the size + 1 samples of its line, which is mirrored at both ends.
constexpr int mirrored(int index, int size) {
  return index < 0 ? -1 - index : index > size ? 2 * size + 1 - index : index;
}

// Of samples k - 3 to k + 4 in output k.
inline constexpr int kTaps[8] = {-1, 3, -6, 20, 20, -6, 3, -1};

enum Neighbour { kNone, kBefore, kBehind };

// Pass<SIZE, VERTICAL, NEIGHBOUR, ADD>::run in the order of the table.
template <template <int, bool, Neighbour, bool> class Pass, bool ADD>
constexpr MP4DEC_QP_FUNCS passes() {
  return []<int... SLOT>(std::integer_sequence<int, SLOT...>) {
    return MP4DEC_QP_FUNCS{Pass<(SLOT < 6 ? 16 : 8), (SLOT % 6 >= 3), static_cast<Neighbour>(SLOT % 3), ADD>::run...};
  }
  (std::make_integer_sequence<int, 12>());
}

}  // namespace mpeg4_quarterpel

// Every sample times the weights with which it enters four outputs in a row, for forms that look products up.
using MP4DEC_PRODUCTS = std::array<std::array<int16_t, 4>, 256>;
extern const MP4DEC_PRODUCTS MP4DEC_Expand_mmx, MP4DEC_FIR_1_0_0_0, MP4DEC_FIR_3_1_0_0, MP4DEC_FIR_6_3_1_0,
    MP4DEC_FIR_14_3_2_1, MP4DEC_FIR_20_6_3_1, MP4DEC_FIR_20_20_6_3, MP4DEC_FIR_23_19_6_3, MP4DEC_FIR_7_20_20_6,
    MP4DEC_FIR_6_20_20_6, MP4DEC_FIR_6_20_20_7, MP4DEC_FIR_3_6_20_20, MP4DEC_FIR_3_6_19_23, MP4DEC_FIR_1_3_6_20,
    MP4DEC_FIR_1_2_3_14, MP4DEC_FIR_0_1_3_6, MP4DEC_FIR_0_0_1_3, MP4DEC_FIR_0_0_0_1;
