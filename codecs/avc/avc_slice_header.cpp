/*
 * Parses an H.264 slice header from the context's bit reader into a header record that is cleared
 * first. AVCDEC_read_slice_header calls the helpers in the order of the bitstream, and each must
 * consume exactly the bits of its own fields or all later ones are misread. The structure,
 * max_pic_num and curr_pic_num found early bound the reference counts, list changes and marking
 * operations that follow. A field that isn't coded keeps the zero from clearing unless a helper
 * sets a default. Prediction weights go to ctx->weights instead of the header.
 */
#include "codecs/avc/avc_decoder.h"
#include "codecs/avc/avc_syntax.h"

namespace {

using zelvo::BitReader;

bool read_picture_structure(const AVCDEC_CONTEXT* ctx, BitReader& bits, AVCDEC_SLICE_HEADER* header) {
  const AVCDEC_SPS& sps = *header->sps;
  const int32_t max_frame_num = 1 << sps.log2_max_frame_num;
  header->frame_num = static_cast<int32_t>(bits.Read(sps.log2_max_frame_num));
  if (sps.frame_mbs_only_flag) {
    header->structure = kAvcFrame;
    header->max_pic_num = max_frame_num;
    header->curr_pic_num = header->frame_num;
  } else {
    // Frames of an interlaced sequence may switch between frame and field macroblocks, which nothing here decodes.
    const bool field_pic = bits.Flag();
    if (!field_pic) return false;
    header->structure = bits.Flag() ? kAvcBottomField : kAvcTopField;
    // A frame counts as two fields here, and those of the current parity have the odd numbers.
    // With log2_max_frame_num 4 and frame_num 5, max_pic_num is 32 and curr_pic_num 11.
    header->max_pic_num = 2 * max_frame_num;
    header->curr_pic_num = 2 * header->frame_num + 1;
  }
  // mb_height is that of the frame, so a field has half the rows: of 68 rows a field slice may
  // start only in the first 34.
  const int32_t rows = header->structure == kAvcFrame ? ctx->mb_height : ctx->mb_height / 2;
  return header->first_mb < rows * ctx->mb_width;
}

void read_order_count(BitReader& bits, AVCDEC_SLICE_HEADER* header) {
  const AVCDEC_SPS& sps = *header->sps;
  // A field has just one order count, so the second delta is coded for frames only.
  const bool both = header->pps->bottom_field_pic_order_in_frame_present_flag && header->structure == kAvcFrame;
  if (sps.pic_order_cnt_type == 0) {
    header->poc_lsb = static_cast<int32_t>(bits.Read(sps.log2_max_pic_order_cnt_lsb));
    if (both) header->delta_poc_bottom = bits.ReadSe();
  } else if (sps.pic_order_cnt_type == 1 && !sps.delta_pic_order_always_zero_flag) {
    header->delta_poc[0] = bits.ReadSe();
    if (both) header->delta_poc[1] = bits.ReadSe();
  }
}

bool read_active_counts(BitReader& bits, AVCDEC_SLICE_HEADER* header) {
  const int lists = header->slice_type == kAvcI ? 0 : header->slice_type == kAvcP ? 1 : 2;
  const uint32_t limit = header->structure == kAvcFrame ? 16 : 32;
  const bool override_flag = lists && bits.Flag();
  for (int list = 0; list < lists; ++list) {
    // Both sources give the count minus 1. A default of 32 becomes 31, which passes for a field
    // but is refused for a frame.
    const uint32_t count = override_flag ? bits.ReadUe() : header->pps->num_ref_idx_default_active[list] - 1u;
    if (count >= limit) return false;
    header->num_ref_idx[list] = static_cast<int32_t>(count) + 1;
  }
  return true;
}

bool read_list_changes(BitReader& bits, AVCDEC_SLICE_HEADER* header) {
  // Needs the counts of read_active_counts: a list with no entries ends the loop before its flag
  // is read.
  for (int list = 0; list < 2 && header->num_ref_idx[list]; ++list) {
    if (!bits.Flag()) continue;
    for (;;) {
      const uint32_t idc = bits.ReadUe();
      if (idc == 3) break;
      // A list takes at most as many changes as it has active entries; after the last of them only
      // the closing 3 is accepted.
      if (idc > 2 || header->change_count[list] == header->num_ref_idx[list]) return false;
      uint32_t value = bits.ReadUe();
      // Codes 0 and 1 carry a difference minus 1, raised here after the test: with max_pic_num 16,
      // a coded 15 is stored as 16 and a coded 16 is refused. Code 2 carries a long-term number,
      // stored as read.
      if (idc < 2 && value++ >= static_cast<uint32_t>(header->max_pic_num)) return false;
      header->changes[list][header->change_count[list]++] = {static_cast<uint8_t>(idc), value};
    }
  }
  return true;
}

// Weight and offset of one component, or what stands for their absence.
bool read_weight(BitReader& bits, bool present, int log2_wd, int16_t* weight, int16_t* offset) {
  const int32_t coded_weight = present ? bits.ReadSe() : 1 << log2_wd;
  const int32_t coded_offset = present ? bits.ReadSe() : 0;
  // Only coded values are tested, because the default weight for a log2_wd of 7 is 128 and would
  // fail.
  if (present && (coded_weight < -128 || coded_weight > 127 || coded_offset < -128 || coded_offset > 127)) return false;
  *weight = static_cast<int16_t>(coded_weight);
  *offset = static_cast<int16_t>(coded_offset);
  return true;
}

bool read_weight_table(BitReader& bits, const AVCDEC_SLICE_HEADER& header, AVCDEC_WEIGHTS* weights) {
  const uint32_t luma_wd = bits.ReadUe();
  const uint32_t chroma_wd = bits.ReadUe();
  // Must precede the loops, since read_weight shifts by these values.
  if (luma_wd > 7 || chroma_wd > 7) return false;
  weights->luma_log2_wd = static_cast<int32_t>(luma_wd);
  weights->chroma_log2_wd = static_cast<int32_t>(chroma_wd);
  for (int list = 0; list < 2; ++list) {
    // Only active entries are written; in a P slice list 1 has none.
    for (int i = 0; i < header.num_ref_idx[list]; ++i) {
      int16_t* weight = weights->weight[list][i];
      int16_t* offset = weights->offset[list][i];
      const bool luma = bits.Flag();
      if (!read_weight(bits, luma, weights->luma_log2_wd, &weight[0], &offset[0])) return false;
      // One flag speaks for both Cb and Cr, but each has its own weight and offset.
      const bool chroma = bits.Flag();
      for (int c = 1; c < 3; ++c)
        if (!read_weight(bits, chroma, weights->chroma_log2_wd, &weight[c], &offset[c])) return false;
    }
  }
  return true;
}

bool read_marking(BitReader& bits, AVCDEC_SLICE_HEADER* header) {
  if (header->ref_idc == 0) return true;
  if (header->idr) {
    bits.Skip(1);  // no_output_of_prior_pics_flag: every picture has left by now
    header->long_term_idr = bits.Flag();
    return true;
  }
  header->adaptive_marking = bits.Flag();
  if (!header->adaptive_marking) return true;
  const uint32_t indices = header->structure == kAvcFrame ? 16 : 32;
  for (;;) {
    const uint32_t operation = bits.ReadUe();
    if (operation == 0) return true;
    // The closing 0 is taken before this test, so a completely filled array can still end
    // properly.
    if (operation > 6 || header->mmco_count == kAvcMaxMmco) return false;
    AVCDEC_MMCO& mmco = header->mmco[header->mmco_count++];
    mmco = {static_cast<int32_t>(operation), 0, 0};
    if (operation == 1 || operation == 3) {
      // The unsigned subtraction may wrap, and the mask brings it back into range because
      // max_pic_num is a power of two. With curr_pic_num 2, max_pic_num 16 and a coded 4, -3
      // becomes 13.
      const uint32_t number = static_cast<uint32_t>(header->curr_pic_num) - bits.ReadUe() - 1;
      mmco.pic_num = static_cast<int32_t>(number & (static_cast<uint32_t>(header->max_pic_num) - 1));
    }
    // Operation 3 has both a picture number and an argument, 1 only the number, 5 neither.
    if (operation != 1 && operation != 5) {
      const uint32_t argument = bits.ReadUe();
      // Operation 4 codes the highest long-term index plus 1, so kAvcMaxRefs itself is valid
      // there; for 3 and 6 the argument is an index and must stay below it.
      const uint32_t limit = operation == 2 ? indices : operation == 4 ? kAvcMaxRefs + 1 : kAvcMaxRefs;
      if (argument >= limit) return false;
      mmco.argument = static_cast<int32_t>(argument);
    }
  }
}

bool read_deblocking(BitReader& bits, AVCDEC_SLICE_HEADER* header) {
  if (!header->pps->deblocking_filter_control_present_flag) return true;
  const uint32_t idc = bits.ReadUe();
  // An unknown value counts as 0, filtering everywhere, and its offsets are still read.
  header->deblock_idc = idc > 2 ? 0 : static_cast<uint8_t>(idc);
  if (idc == 1) return true;
  const int32_t alpha = bits.ReadSe();
  const int32_t beta = bits.ReadSe();
  if (alpha < -6 || alpha > 6 || beta < -6 || beta > 6) return false;
  header->alpha_offset = static_cast<int8_t>(2 * alpha);
  header->beta_offset = static_cast<int8_t>(2 * beta);
  return true;
}

}  // namespace

bool AVCDEC_read_slice_header(AVCDEC_CONTEXT* ctx, AVCDEC_SLICE_HEADER* header) {
  BitReader& bits = ctx->bits.reader;
  *header = {};
  header->idr = ctx->idr_flag;
  header->ref_idc = ctx->nal_ref_idc;

  const uint32_t first_mb = bits.ReadUe();
  const uint32_t type = bits.ReadUe();
  if (first_mb > INT32_MAX || type > 9 || type % 5 > kAvcI) return false;
  header->first_mb = static_cast<int32_t>(first_mb);
  header->slice_type = static_cast<int32_t>(type % 5);
  if (header->idr && header->slice_type != kAvcI) {
    // Old MP4 writers left out the first byte of a unit of text, which then looks like this.
    header->redundant = 1;
    return true;
  }
  header->pps = AVCDEC_find_pps(&ctx->params, bits.ReadUe());
  header->sps = header->pps ? AVCDEC_find_sps(&ctx->params, header->pps->sps_id) : nullptr;
  if (!header->sps || header->sps->is_refused || header->pps->is_refused) return false;

  if (!read_picture_structure(ctx, bits, header)) return false;
  if (header->idr) {
    if (header->frame_num != 0) return false;
    bits.ReadUe();  // idr_pic_id
  }
  read_order_count(bits, header);
  // The rest of a redundant slice's header stays unread. The caller must look at redundant before
  // it uses the later fields; on the IDR path above even sps and pps are null.
  if (header->pps->redundant_pic_cnt_present_flag && bits.ReadUe() > 0) {
    header->redundant = 1;
    return true;
  }

  if (header->slice_type == kAvcB) header->direct_spatial = bits.Flag();
  if (!read_active_counts(bits, header) || !read_list_changes(bits, header)) return false;
  const bool explicit_weights = (header->slice_type == kAvcP && header->pps->weighted_pred_flag) ||
                                (header->slice_type == kAvcB && header->pps->weighted_bipred_idc == 1);
  if (explicit_weights && !read_weight_table(bits, *header, &ctx->weights)) return false;
  if (!read_marking(bits, header)) return false;

  if (header->pps->entropy_coding_mode_flag && header->slice_type != kAvcI) {
    const uint32_t idc = bits.ReadUe();
    if (idc > 2) return false;
    header->cabac_init_idc = static_cast<uint8_t>(idc);
  }
  // Added in 64 bits, so that an extreme coded delta can't overflow before the range test.
  const int64_t qp = int64_t{header->pps->pic_init_qp} + bits.ReadSe();
  if (qp < 0 || qp > 51) return false;
  header->qp = static_cast<int32_t>(qp);
  // The reader's state is asked only here, so values read before may come from a reader that has
  // already failed.
  return read_deblocking(bits, header) && bits.Ok();
}
