/*
 * Maps the 16 luma positions and the chroma sizes to the instances of a set of kernels, so that
 * portable and lane forms fill the same slots in the same way.
 */
#pragma once

#include <utility>

#include "codecs/svac/svac_kernels.h"

// Fills the slots of motion compensation from Forms::luma<size, x phase, y phase, avg> and Forms::chroma<size, avg>.
template <class Forms>
void svac_fill_mc_from(SVACDEC_simd_funcs& table) {
  // The index unfolds at compile time: slot 6 gets x phase 2 and y phase 1.
  [&]<int... I>(std::integer_sequence<int, I...>) {
    ((table.put_qpel_pixels_tab16[I] = Forms::template luma<16, I % 4, I / 4, false>), ...);
    ((table.put_qpel_pixels_tab8[I] = Forms::template luma<8, I % 4, I / 4, false>), ...);
    ((table.avg_qpel_pixels_tab16[I] = Forms::template luma<16, I % 4, I / 4, true>), ...);
    ((table.avg_qpel_pixels_tab8[I] = Forms::template luma<8, I % 4, I / 4, true>), ...);
  }
  (std::make_integer_sequence<int, 16>());
  // The size counts pairs, so 8 means 16 bytes a row.
  table.inter_pred_put_chroma8x8 = Forms::template chroma<8, false>;
  table.inter_pred_put_chroma4x4 = Forms::template chroma<4, false>;
  table.inter_pred_avg_chroma8x8 = Forms::template chroma<8, true>;
  table.inter_pred_avg_chroma4x4 = Forms::template chroma<4, true>;
}
