/*
 * Fills a scaling list's matrices, first with defaults and then, if the bitstream brings its own,
 * in place over them. The reader depends on what is already there: a delta of zero leaves a matrix
 * as it is, and any other delta copies an earlier matrix of the same size. So defaults must be set
 * before reading, and ids must be taken in ascending order.
 */
#include <cstring>

#include "codecs/hevc/hevc_scan.h"
#include "codecs/hevc/hevc_syntax.h"

namespace {

constexpr uint8_t default_scaling_list_intra[64] = {
    16, 16, 16, 16, 17, 18, 21, 24,   //
    16, 16, 16, 16, 17, 19, 22, 25,   //
    16, 16, 17, 18, 20, 22, 25, 29,   //
    16, 16, 18, 21, 24, 27, 31, 36,   //
    17, 17, 20, 24, 30, 35, 41, 47,   //
    18, 19, 22, 27, 35, 44, 54, 65,   //
    21, 22, 25, 31, 41, 54, 70, 88,   //
    24, 25, 29, 36, 47, 65, 88, 115,  //
};

constexpr uint8_t default_scaling_list_inter[64] = {
    16, 16, 16, 16, 17, 18, 20, 24,  //
    16, 16, 16, 17, 18, 20, 24, 25,  //
    16, 16, 17, 18, 20, 24, 25, 28,  //
    16, 17, 18, 20, 24, 25, 28, 33,  //
    17, 18, 20, 24, 25, 28, 33, 41,  //
    18, 20, 24, 25, 28, 33, 41, 54,  //
    20, 24, 25, 28, 33, 41, 54, 71,  //
    24, 25, 28, 33, 41, 54, 71, 91,  //
};

constexpr uint8_t kFlat = 16;

int matrix_count(int size_id) {
  return size_id == 3 ? 2 : 6;
}

bool read_coefficients(zelvo::BitReader& bits, HEVCDEC_SCALING_LIST* list, int size_id, int matrix_id) {
  // The larger sizes code their DC value as a difference to 8, which gives 1 to 255, and that DC
  // also seeds the first coefficient. A coded 8 gives DC 16, and a first delta of 0 then gives 16
  // again.
  int next = 8;
  if (size_id >= 2) {
    if (!hevc_read_se(bits, &next, -7, 247)) return false;
    next += 8;
    list->dc_coef[size_id - 2][matrix_id] = static_cast<uint8_t>(next);
  }
  const int side = size_id == 0 ? 4 : 8;
  const auto scan = hevc_scan_order(kHevcDiagonalScan, side);
  for (const HevcScanPosition at : std::span(scan).first(static_cast<size_t>(side * side))) {
    int delta;
    if (!hevc_read_se(bits, &delta, -128, 127)) return false;
    // Sums wrap modulo 256 in both directions: 250 + 10 becomes 4, and 3 - 5 becomes 254.
    next = (next + delta) & 255;
    list->coef[size_id][matrix_id][at.y * side + at.x] = static_cast<uint8_t>(next);
  }
  return true;
}

}  // namespace

void HEVCDEC_set_default_scaling_list_data(HEVCDEC_SCALING_LIST* list) {
  // This also sets the DC values to 16 and leaves the 4 x 4 matrices flat, as the loop below
  // starts at size 1.
  std::memset(list, kFlat, sizeof(*list));
  for (int size_id = 1; size_id < 4; ++size_id) {
    const int count = matrix_count(size_id);
    for (int id = 0; id < count; ++id)
      std::memcpy(list->coef[size_id][id], id < count / 2 ? default_scaling_list_intra : default_scaling_list_inter,
                  64);
  }
}

HevcStatus HEVCDEC_read_scaling_list_data(zelvo::BitReader& bits, HEVCDEC_SCALING_LIST* list) {
  for (int size_id = 0; size_id < 4; ++size_id) {
    for (int id = 0; id < matrix_count(size_id); ++id) {
      if (bits.Flag()) {
        if (!read_coefficients(bits, list, size_id, id)) return kHevcInvalid;
        continue;
      }
      int delta;
      // The limit of id keeps id - delta from going below the first matrix.
      if (!hevc_read_ue(bits, &delta, id)) return kHevcInvalid;
      if (delta == 0) continue;
      std::memcpy(list->coef[size_id][id], list->coef[size_id][id - delta], 64);
      if (size_id >= 2) list->dc_coef[size_id - 2][id] = list->dc_coef[size_id - 2][id - delta];
    }
  }
  return kHevcFine;
}
