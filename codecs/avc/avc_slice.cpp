#include "codecs/avc/avc_decoder.h"
#include "codecs/avc/avc_memory.h"
#include "codecs/avc/avc_progress.h"
#include "codecs/avc/avc_syntax.h"

namespace {

constexpr auto kFatal = static_cast<int32_t>(kCodecFatal);
constexpr auto kDamaged = static_cast<int32_t>(kCodecDamagedData);

bool gap_before(const AVCDEC_FRAME& frame, const AVCDEC_SLICE_HEADER& header) {
  // A stream may be entered at any intra picture.
  if (header.idr || (frame.poc.prev_frame_num < 0 && header.slice_type == kAvcI)) return false;
  const int32_t max_frame_num = 1 << header.sps->log2_max_frame_num;
  // Without permission for gaps the stream is only held to its last picture, so that it plays on after a loss.
  const int32_t previous =
      header.sps->gaps_in_frame_num_value_allowed_flag ? frame.poc.prev_ref_frame_num : frame.poc.prev_frame_num;
  return header.frame_num != previous && header.frame_num != (previous + 1) % max_frame_num;
}

// A picture that names its only reference needs none of those that are missing in front of it.
bool names_reference(const AVCDEC_SLICE_HEADER& header) {
  return header.slice_type == kAvcP && header.num_ref_idx[0] == 1 && header.change_count[0] > 0;
}

// Takes a picture from the pool. False: the frame numbers don't follow, or no picture is free.
bool start_picture(AVCDEC_CONTEXT* ctx, const AVCDEC_SLICE_HEADER& header) {
  AVCDEC_FRAME& frame = *ctx->frame;
  bool accepted = true;
  if (gap_before(frame, header))
    accepted = header.sps->gaps_in_frame_num_value_allowed_flag ? AVCDEC_fill_frame_num_gap(ctx, header)
                                                                : names_reference(header);
  if (!accepted) {
    // The order count moves on all the same: the next picture follows this one.
    AVCDEC_REF_SLOT unused = {};
    int32_t poc;
    AVCDEC_decode_poc(header, false, &frame.poc, &unused, &poc);
    return false;
  }
  frame.picture = AVCDEC_get_refpic(ctx->handle);
  if (frame.picture < 0) return false;
  frame.refs.slots[frame.picture] = {};
  frame.frame_num = header.frame_num;
  ctx->cur_pic = &ctx->handle->pictures[frame.picture];
  if (!ctx->cur_pic->cleared) avc_clear_picture(*ctx, ctx->cur_pic);
  frame.held = 1u << frame.picture;
  bool same_kind = true;
  for (int i = 0; i < ctx->handle->pic_count; ++i) {
    if (!frame.refs.Listed(i)) continue;
    frame.held |= 1u << i;
    same_kind &= frame.refs.slots[i].fields == (header.structure != kAvcFrame);
  }
  // The rows of a frame say nothing about those of its fields: such references must be complete.
  if (!same_kind && ctx->ctx_threads > 1) AVCDEC_wait_released(ctx);
  return true;
}

// What a frame or field settles for all its slices: its order, and the references after it.
void start_structure(AVCDEC_CONTEXT* ctx, const AVCDEC_SLICE_HEADER& header) {
  AVCDEC_FRAME& frame = *ctx->frame;
  const bool second_field = frame.fields_seen != 0;
  AVCDEC_REF_SLOT slot = frame.refs.slots[frame.picture];
  slot.frame_num = header.frame_num;
  slot.fields = header.structure != kAvcFrame;
  const bool first = frame.poc.prev_frame_num < 0;
  AVCDEC_decode_poc(header, second_field, &frame.poc, &slot, &frame.cur_poc);
  if (first || header.idr) {
    frame.poc.entered = !header.idr;
    frame.poc.entry_poc = slot.poc;
  }
  frame.leading = frame.poc.entered && slot.poc < frame.poc.entry_poc;
  frame.output_poc = slot.poc;
  frame.output_width = ctx->width - 2 * header.sps->frame_crop_right_offset;
  frame.fields_seen |= header.structure;
  frame.ref_idc = header.ref_idc;
  frame.next_mb = 0;
  frame.finished_rows = 0;

  frame.next_refs = frame.refs;
  frame.next_refs.slots[frame.picture] = slot;
  frame.next_poc = frame.poc;
  frame.marking_result = AVCDEC_update_refpic_mmco(header, second_field, frame.picture, header.sps->max_num_ref_frames,
                                                   &frame.next_refs, &frame.next_poc);
  frame.mmco_count = header.mmco_count;
  for (int i = 0; i < header.mmco_count; ++i) frame.mmco_operations[i] = static_cast<uint8_t>(header.mmco[i].operation);

  // To the second field the first one is a reference with the order count of its own.
  if (second_field) slot.poc = header.structure == kAvcBottomField ? slot.top_poc : slot.bottom_poc;
  frame.refs.slots[frame.picture] = slot;
  if (header.structure == kAvcFrame) ctx->cur_pic->progress[1].store(kAvcComplete, std::memory_order_relaxed);

  ctx->structure = header.structure;
  ctx->field_pic = header.structure != kAvcFrame;
  ctx->line_stride = (ctx->width + 2 * kAvcSideBorder) << ctx->field_pic;
  ctx->qp_changed = 0;
  ctx->slice_index = -1;
}

bool same_marking(const AVCDEC_FRAME& frame, const AVCDEC_SLICE_HEADER& header) {
  if (!header.adaptive_marking) return true;
  if (header.mmco_count != frame.mmco_count) return false;
  for (int i = 0; i < header.mmco_count; ++i)
    if (header.mmco[i].operation != frame.mmco_operations[i]) return false;
  return true;
}

// The slice's place in the access unit: begins the picture or its second field where one is due.
int32_t enter_slice(AVCDEC_CONTEXT* ctx, const AVCDEC_SLICE_HEADER& header) {
  AVCDEC_FRAME& frame = *ctx->frame;
  if (frame.picture < 0) {
    if (header.first_mb != 0 || header.structure == kAvcBottomField) return kFatal;
    if (!start_picture(ctx, header)) return kFatal;
    start_structure(ctx, header);
    return kCodecOk;
  }
  if (header.frame_num != frame.frame_num) return kFatal;
  if (header.structure == kAvcBottomField && frame.fields_seen == kAvcTopField) {
    AVCDEC_finish_picture(ctx);
    if (frame.marking_result != kCodecOk) return frame.marking_result;
    AVCDEC_commit_marking(ctx);
    start_structure(ctx, header);
    return kCodecOk;
  }
  // A second picture in the access unit, or another kind of picture than it began with.
  if (header.structure != ctx->structure || (header.first_mb == 0 && frame.fields_seen == kAvcFrame)) return kFatal;
  return same_marking(frame, header) ? int32_t{kCodecOk} : kFatal;
}

void set_up_slice(AVCDEC_CONTEXT* ctx, const AVCDEC_SLICE_HEADER& header) {
  ctx->slice_type = header.slice_type;
  ctx->num_lists = header.slice_type == kAvcI ? 0 : header.slice_type == kAvcP ? 1 : 2;
  ctx->num_ref_idx[0] = header.num_ref_idx[0];
  ctx->num_ref_idx[1] = header.num_ref_idx[1];
  ctx->later_slice = header.first_mb > 0;
  ctx->direct_spatial = header.direct_spatial;
  ctx->cabac_init_idc = header.cabac_init_idc;
  ctx->weighted_pred = header.slice_type == kAvcP   ? header.pps->weighted_pred_flag
                       : header.slice_type == kAvcB ? header.pps->weighted_bipred_idc != 0
                                                    : 0;
  ctx->deblock_idc = header.deblock_idc;
  ctx->alpha_offset = header.alpha_offset;
  ctx->beta_offset = header.beta_offset;
  // B pictures that nothing refers to go undeblocked unless the caller wants otherwise.
  const bool spared = header.slice_type == kAvcB && header.ref_idc == 0 && !ctx->frame->deblock_b;
  ctx->deblock_on = header.deblock_idc != 1 && !spared;

  if (ctx->later_slice && header.qp != ctx->slice_qp) ctx->qp_changed = 1;
  ctx->slice_qp = header.qp;
  ctx->prev_qp_delta = 0;
  AVCDEC_activate_sets(ctx, header.sps, header.pps);
  AVCDEC_update_qp(ctx, 0);
}

}  // namespace

void AVCDEC_init_slice(AVCDEC_CONTEXT* ctx) {
  AVCDEC_SLICE_REFS& ids = ctx->slice_ref_ids[ctx->slice_index];
  for (int list = 0; list < 2; ++list) {
    ids.id[list][0] = 0;
    for (int i = 0; i < ctx->num_ref_idx[list]; ++i) ids.id[list][i + 1] = ctx->ref_lists[list][i].ref_id;
  }

  ctx->skip_run = -1;
  AVCDEC_init_mc_func(ctx);
  AVCDEC_init_get_bs_func(ctx);
}

int32_t AVCDEC_decode_one_slice(AVCDEC_CONTEXT* ctx) {
  AVCDEC_FRAME& frame = *ctx->frame;
  AVCDEC_SLICE_HEADER header;
  if (!AVCDEC_read_slice_header(ctx, &header)) return kFatal;
  if (header.redundant) return kCodecOk;

  if (const int32_t result = enter_slice(ctx, header); result != kCodecOk) return result;
  // Slices come in order; one that goes back would undo what is already deblocked.
  if (header.first_mb < frame.next_mb) return kDamaged;
  if (++ctx->slice_index == kAvcMaxSlices) return kFatal;
  set_up_slice(ctx, header);
  if (!AVCDEC_build_ref_lists(ctx, header)) return kFatal;
  // The next access unit needs no more than this; a top field still waits for its bottom field.
  if (ctx->ctx_threads > 1 && header.structure != kAvcTopField && !frame.hand_over_late)
    AVCDEC_hand_over(ctx, frame.marking_result == kCodecOk);

  AVCDEC_init_slice(ctx);
  ctx->mb_x = header.first_mb % ctx->mb_width;
  ctx->mb_y = header.first_mb / ctx->mb_width;
  return AVCDEC_decode_slice_data(ctx);
}

void AVCDEC_commit_marking(AVCDEC_CONTEXT* ctx) {
  ctx->frame->refs = ctx->frame->next_refs;
  ctx->frame->poc = ctx->frame->next_poc;
}

void AVCDEC_finish_picture(AVCDEC_CONTEXT* ctx) {
  AVCDEC_FRAME& frame = *ctx->frame;
  const int32_t rows = ctx->mb_height >> ctx->field_pic;
  if (frame.finished_rows < rows) {
    AVCDEC_line_mb_padding(ctx, frame.finished_rows, rows);
    AVCDEC_output_rows(ctx, frame.finished_rows, rows);
  }
  frame.finished_rows = rows;
  AVCDEC_frameworker_process_broadcast(ctx->cur_pic, kAvcComplete, ctx->structure == kAvcBottomField);
}
