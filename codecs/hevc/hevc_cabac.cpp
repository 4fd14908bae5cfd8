/*
 * Prepares the arithmetic decoder in two parts: one puts the engine at the first byte of a
 * substream, the other computes the starting state of each context from the table, the slice type
 * and the slice's QP. Each row of the table follows the order of HevcContext, so the two have to
 * change together. An entry out of place would raise no error here; the bins would just be decoded
 * with wrong probabilities.
 */
#include "codecs/hevc/hevc_cabac.h"

#include <algorithm>

namespace {

// By initType; 0 where that kind of slice never reads the context.
// clang-format off
constexpr uint8_t init_values[3][kHevcContextCount] = {
    {
        // sao_merge_flag
        153,
        // sao_type_idx
        200,
        // split_cu_flag
        139, 141, 157,
        // cu_transquant_bypass_flag
        154,
        // cu_skip_flag
        0, 0, 0,
        // cu_qp_delta_abs
        154, 154,
        // pred_mode_flag
        0,
        // part_mode
        184, 0, 0, 0,
        // prev_intra_luma_pred_flag
        184,
        // intra_chroma_pred_mode
        63,
        // merge_flag
        0,
        // merge_idx
        0,
        // inter_pred_idc
        0, 0, 0, 0, 0,
        // ref_idx
        0, 0,
        // abs_mvd_greater0_flag
        0,
        // abs_mvd_greater1_flag
        0,
        // mvp_flag
        0,
        // rqt_root_cbf
        0,
        // split_transform_flag
        153, 138, 138,
        // cbf_luma
        111, 141,
        // cbf_cb_cr
        94, 138, 182, 154,
        // transform_skip_flag
        139, 139,
        // last_sig_coeff_x_prefix
        110, 110, 124, 125, 140, 153, 125, 127, 140, 109, 111, 143, 127, 111, 79, 108, 123, 63,
        // last_sig_coeff_y_prefix
        110, 110, 124, 125, 140, 153, 125, 127, 140, 109, 111, 143, 127, 111, 79, 108, 123, 63,
        // coded_sub_block_flag
        91, 171, 134, 141,
        // sig_coeff_flag
        111, 111, 125, 110, 110, 94, 124, 108, 124, 107, 125, 141, 179, 153, 125, 107, 125, 141, 179, 153, 125,
        107, 125, 141, 179, 153, 125, 140, 139, 182, 182, 152, 136, 152, 136, 153, 136, 139, 111, 136, 139, 111,
        // coeff_abs_level_greater1_flag
        140, 92, 137, 138, 140, 152, 138, 139, 153, 74, 149, 92, 139, 107, 122, 152, 140, 179, 166, 182, 140,
        227, 122, 197,
        // coeff_abs_level_greater2_flag
        138, 153, 136, 167, 152, 152,
    },
    {
        // sao_merge_flag
        153,
        // sao_type_idx
        185,
        // split_cu_flag
        107, 139, 126,
        // cu_transquant_bypass_flag
        154,
        // cu_skip_flag
        197, 185, 201,
        // cu_qp_delta_abs
        154, 154,
        // pred_mode_flag
        149,
        // part_mode
        154, 139, 154, 154,
        // prev_intra_luma_pred_flag
        154,
        // intra_chroma_pred_mode
        152,
        // merge_flag
        110,
        // merge_idx
        122,
        // inter_pred_idc
        95, 79, 63, 31, 31,
        // ref_idx
        153, 153,
        // abs_mvd_greater0_flag
        140,
        // abs_mvd_greater1_flag
        198,
        // mvp_flag
        168,
        // rqt_root_cbf
        79,
        // split_transform_flag
        124, 138, 94,
        // cbf_luma
        153, 111,
        // cbf_cb_cr
        149, 107, 167, 154,
        // transform_skip_flag
        139, 139,
        // last_sig_coeff_x_prefix
        125, 110, 94, 110, 95, 79, 125, 111, 110, 78, 110, 111, 111, 95, 94, 108, 123, 108,
        // last_sig_coeff_y_prefix
        125, 110, 94, 110, 95, 79, 125, 111, 110, 78, 110, 111, 111, 95, 94, 108, 123, 108,
        // coded_sub_block_flag
        121, 140, 61, 154,
        // sig_coeff_flag
        155, 154, 139, 153, 139, 123, 123, 63, 153, 166, 183, 140, 136, 153, 154, 166, 183, 140, 136, 153, 154,
        166, 183, 140, 136, 153, 154, 170, 153, 123, 123, 107, 121, 107, 121, 167, 151, 183, 140, 151, 183, 140,
        // coeff_abs_level_greater1_flag
        154, 196, 196, 167, 154, 152, 167, 182, 182, 134, 149, 136, 153, 121, 136, 137, 169, 194, 166, 167, 154,
        167, 137, 182,
        // coeff_abs_level_greater2_flag
        107, 167, 91, 122, 107, 167,
    },
    {
        // sao_merge_flag
        153,
        // sao_type_idx
        160,
        // split_cu_flag
        107, 139, 126,
        // cu_transquant_bypass_flag
        154,
        // cu_skip_flag
        197, 185, 201,
        // cu_qp_delta_abs
        154, 154,
        // pred_mode_flag
        134,
        // part_mode
        154, 139, 154, 154,
        // prev_intra_luma_pred_flag
        183,
        // intra_chroma_pred_mode
        152,
        // merge_flag
        154,
        // merge_idx
        137,
        // inter_pred_idc
        95, 79, 63, 31, 31,
        // ref_idx
        153, 153,
        // abs_mvd_greater0_flag
        169,
        // abs_mvd_greater1_flag
        198,
        // mvp_flag
        168,
        // rqt_root_cbf
        79,
        // split_transform_flag
        224, 167, 122,
        // cbf_luma
        153, 111,
        // cbf_cb_cr
        149, 92, 167, 154,
        // transform_skip_flag
        139, 139,
        // last_sig_coeff_x_prefix
        125, 110, 124, 110, 95, 94, 125, 111, 111, 79, 125, 126, 111, 111, 79, 108, 123, 93,
        // last_sig_coeff_y_prefix
        125, 110, 124, 110, 95, 94, 125, 111, 111, 79, 125, 126, 111, 111, 79, 108, 123, 93,
        // coded_sub_block_flag
        121, 140, 61, 154,
        // sig_coeff_flag
        170, 154, 139, 153, 139, 123, 123, 63, 124, 166, 183, 140, 136, 153, 154, 166, 183, 140, 136, 153, 154,
        166, 183, 140, 136, 153, 154, 170, 153, 138, 138, 122, 121, 122, 121, 167, 151, 183, 140, 151, 183, 140,
        // coeff_abs_level_greater1_flag
        154, 196, 167, 167, 154, 152, 167, 182, 182, 134, 149, 136, 153, 121, 136, 122, 169, 208, 166, 167, 154,
        152, 167, 182,
        // coeff_abs_level_greater2_flag
        107, 167, 91, 107, 107, 167,
    },
};
// clang-format on

}  // namespace

// Sets only the place to read from. The context states are not assigned here, so a caller can
// start a substream with fresh states or with ones carried over.
void HEVCDEC_init_cabac_decoder(HEVCDEC_CABAC* cabac, std::span<const uint8_t> substream) {
  // Positions are counted back from this pointer, so it has to be set before the reader starts.
  cabac->end = substream.data() + substream.size();
  CabacReader reader(*cabac);
  // A position is the negative distance to the end: a substream of 100 bytes starts at -100, and
  // an empty one at 0, where nothing is left. The size is unsigned, hence the cast before the
  // minus sign takes effect on it.
  hevc_restart(reader, -static_cast<int64_t>(substream.size()));
}

// Overwrites every state, so nothing that an earlier slice adapted survives the call. The engine's
// position stays as it is.
void cabac_init_contexts(HEVCDEC_CABAC* cabac, const HevcSliceFields& slice) {
  int init_type = kHevcI - slice.slice_type;
  if (slice.cabac_init_flag) init_type ^= 3;
  // With more than 8 bits a slice's QP may be negative, down to -12 at 10 bits, but the standard
  // derives the states from 0 upwards.
  const int qp = std::max(slice.slice_qp, 0);
  for (unsigned i = 0; i < kHevcContextCount; ++i) {
    const int value = init_values[init_type][i];
    // The high four bits tell how the state moves with QP, from -45 to 30 in steps of 5. For 154
    // that is 9 * 5 - 45 = 0, so such a context starts the same at every QP.
    const int slope = (value >> 4) * 5 - 45;
    // The low four bits tell where the state lies at QP 0, from -16 to 104 in steps of 8. For 154
    // that is 10 * 8 - 16 = 64, the middle, where both bins are about equally likely.
    const int offset = ((value & 15) << 3) - 16;
    // The standard's formula is slope * qp / 16 + offset, rounded down and kept within 1 to 126.
    // For 110 at QP 32 that is -15 * 32 / 16 + 96 = 66, and from 64 on the likelier bin is 1.
    cabac->states[i] = cabac_initial_state(slope, offset, qp);
  }
}
