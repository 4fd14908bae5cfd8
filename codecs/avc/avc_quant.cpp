/*
 * Turns the scaling lists of the parameter sets into dequantization tables and follows the
 * quantizer from macroblock to macroblock. AVCDEC_decode_scaling_mtx stores what a set codes, and
 * AVCDEC_activate_sets settles which lists hold and multiplies them into level_scale4x4 and
 * level_scale8x8. AVCDEC_update_qp then picks rows by the current QP; it reads cur_pps and
 * scaling_on, so the sets must be active first.
 */
#include "codecs/avc/avc_quant.h"

#include <algorithm>
#include <cstring>

#include "codecs/avc/avc_scan.h"
#include "codecs/avc/avc_syntax.h"

namespace {

constexpr int kLists4x4 = 6;
constexpr int kLists = 8;

// Default lists in zig-zag order: intra, inter.
constexpr uint8_t AVCDEC_DEFAULT_SCALING4[2][16] = {
    {6, 13, 13, 20, 20, 20, 28, 28, 28, 28, 32, 32, 32, 37, 37, 42},
    {10, 14, 14, 20, 20, 20, 24, 24, 24, 24, 27, 27, 27, 30, 30, 34},
};
constexpr uint8_t AVCDEC_DEFAULT_SCALING8[2][64] = {
    {6,  10, 10, 13, 11, 13, 16, 16, 16, 16, 18, 18, 18, 18, 18, 23, 23, 23, 23, 23, 23, 25,
     25, 25, 25, 25, 25, 25, 27, 27, 27, 27, 27, 27, 27, 27, 29, 29, 29, 29, 29, 29, 29, 31,
     31, 31, 31, 31, 31, 33, 33, 33, 33, 33, 36, 36, 36, 36, 38, 38, 38, 40, 40, 42},
    {9,  13, 13, 15, 13, 15, 17, 17, 17, 17, 19, 19, 19, 19, 19, 21, 21, 21, 21, 21, 21, 22,
     22, 22, 22, 22, 22, 22, 24, 24, 24, 24, 24, 24, 24, 24, 25, 25, 25, 25, 25, 25, 25, 27,
     27, 27, 27, 27, 27, 28, 28, 28, 28, 28, 30, 30, 30, 30, 32, 32, 32, 33, 33, 35},
};

// The eight lists that hold for a slice, 4x4 lists first, column by column.
struct ScalingLists {
  uint8_t list[kLists][64];

  void Default(int i) {
    if (i < kLists4x4) {
      // The defaults are in scan order and the lists by position, so the scan table places each
      // weight. Lists 0 to 2 get the intra defaults, 3 to 5 the inter ones.
      for (int k = 0; k < 16; ++k) list[i][AVCDEC_ZIGSCAN_TAB[0][k]] = AVCDEC_DEFAULT_SCALING4[i / 3][k];
    } else {
      for (int k = 0; k < 64; ++k) list[i][AVCDEC_ZIGSCAN8_TAB[0][k]] = AVCDEC_DEFAULT_SCALING8[i - kLists4x4][k];
    }
  }

  // Takes a set's coded lists. Of those it leaves out, the first of each kind comes from fallback, or is the default
  // when there is none; the others repeat the list before them.
  template <class Set>
  void Take(const Set& set, const ScalingLists* fallback) {
    // Must go upwards, since a list left out copies the one before it. If only list 0 is coded, 1
    // and 2 repeat it, 3 comes from the fallback and 4 and 5 repeat 3.
    for (int i = 0; i < kLists; ++i) {
      const bool first = i == 0 || i == 3 || i >= kLists4x4;
      if (set.list_coded >> i & 1) {
        if (set.default_list >> i & 1) {
          Default(i);
        } else if (i < kLists4x4) {
          std::memcpy(list[i], set.scaling4x4[i], 16);
        } else {
          std::memcpy(list[i], set.scaling8x8[i - kLists4x4], 64);
        }
      } else if (!first) {
        std::memcpy(list[i], list[i - 1], 16);
      } else if (fallback) {
        std::memcpy(list[i], fallback->list[i], 64);
      } else {
        Default(i);
      }
    }
  }
};

// One table row for each QP % 6. The factors repeat every 8 positions for 4x4 and every 32 for
// 8x8, hence the masks.
void AVCDEC_build_qp_table(AVCDEC_CONTEXT* ctx, const ScalingLists& lists) {
  for (int i = 0; i < kLists4x4; ++i)
    for (int m = 0; m < 6; ++m)
      for (int k = 0; k < 16; ++k)
        ctx->level_scale4x4[i][m][k] = lists.list[i][k] * AVCDEC_DEQUANT4x4_SHIFT_TBL[m][k & 7];
  for (int i = 0; i < kLists - kLists4x4; ++i)
    for (int m = 0; m < 6; ++m)
      for (int k = 0; k < 64; ++k)
        ctx->level_scale8x8[i][m][k] = lists.list[kLists4x4 + i][k] * AVCDEC_DEQUANT8x8_SHIFT_TBL[m][k & 31];
}

}  // namespace

template <class Set>
void AVCDEC_decode_scaling_mtx(zelvo::BitReader& reader, Set& set, int lists) {
  for (int i = 0; i < lists; ++i) {
    if (!reader.Flag()) continue;
    // Bits are only added, so both masks must be zero before the first call for a set.
    set.list_coded |= static_cast<uint8_t>(1 << i);
    const bool small = i < kLists4x4;
    uint8_t* list = small ? set.scaling4x4[i] : set.scaling8x8[i - kLists4x4];
    const uint8_t* scan = small ? AVCDEC_ZIGSCAN_TAB[0] : AVCDEC_ZIGSCAN8_TAB[0];
    uint8_t last = 8;
    uint8_t next = 8;
    for (int k = 0; k < (small ? 16 : 64); ++k) {
      if (next != 0) {
        // Deltas of 2, 3 and -13 give 10, then 13, then 0. Zero ends the reading, and the
        // remaining positions repeat 13.
        next = static_cast<uint8_t>(last + static_cast<uint32_t>(reader.ReadSe()));
        // A zero right at the start asks for the default list; the stored array stays untouched
        // and Take looks at the bit instead.
        if (k == 0 && next == 0) {
          set.default_list |= static_cast<uint8_t>(1 << i);
          break;
        }
      }
      if (next != 0) last = next;
      list[scan[k]] = last;
    }
  }
}
// The body is in this source file, so other files can link only against these two instances.
template void AVCDEC_decode_scaling_mtx(zelvo::BitReader&, AVCDEC_SPS&, int);
template void AVCDEC_decode_scaling_mtx(zelvo::BitReader&, AVCDEC_PPS&, int);

// Keeps both pointers, so the sets must outlive their use through the context. Lists of the
// picture set win over those of the sequence set, which then serve only as fallback.
void AVCDEC_activate_sets(AVCDEC_CONTEXT* ctx, const AVCDEC_SPS* sps, const AVCDEC_PPS* pps) {
  ctx->cur_sps = sps;
  ctx->cur_pps = pps;
  ctx->scaling_on = sps->seq_scaling_matrix_present_flag | pps->pic_scaling_matrix_present_flag;
  if (!ctx->scaling_on) return;
  ScalingLists of_sps, of_pps;
  if (sps->seq_scaling_matrix_present_flag) of_sps.Take(*sps, nullptr);
  if (pps->pic_scaling_matrix_present_flag) of_pps.Take(*pps, sps->seq_scaling_matrix_present_flag ? &of_sps : nullptr);
  AVCDEC_build_qp_table(ctx, pps->pic_scaling_matrix_present_flag ? of_pps : of_sps);
}

void AVCDEC_update_qp(AVCDEC_CONTEXT* ctx, int32_t delta) {
  int64_t qp = int64_t{ctx->slice_qp} + delta;
  // 50 + 5 becomes 3, and -3 becomes 49. The 64-bit sum keeps a huge delta from overflowing before
  // this.
  if (qp < 0 || qp > 51) qp = (qp % 52 + 52) % 52;  // only damaged data go round more than once
  ctx->slice_qp = static_cast<int32_t>(qp);

  const int offset[2] = {ctx->cur_pps->chroma_qp_index_offset, ctx->cur_pps->second_chroma_qp_index_offset};
  // Each chroma plane has its own offset. The clamp keeps the index inside the table: QP 50 with
  // offset 5 looks up entry 51.
  const int all[3] = {ctx->slice_qp, AVCDEC_QP_SCALE_CR_TBL[std::clamp(ctx->slice_qp + offset[0], 0, 51)],
                      AVCDEC_QP_SCALE_CR_TBL[std::clamp(ctx->slice_qp + offset[1], 0, 51)]};
  ctx->chroma_qp[0] = all[1];
  ctx->chroma_qp[1] = all[2];
  for (int i = 0; i < 3; ++i) {
    ctx->qp_mod6[i] = all[i] % 6;
    // With scaling lists the row goes by QP % 6, as in level_scale4x4; without them by the full
    // QP.
    ctx->dequant_rows[i] = AVCDEC_DEQUANT4x4_SHIFT_TBL[ctx->scaling_on ? ctx->qp_mod6[i] : all[i]];
  }
  // Once qp_changed is set, for instance by a PCM macroblock, these cached parameters are no
  // longer renewed.
  if (!ctx->qp_changed)
    for (int i = 0; i < 3; ++i) ctx->deblock_param[i] = avc_edge_param(all[i], ctx->alpha_offset, ctx->beta_offset);
}
