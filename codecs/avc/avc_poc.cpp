/*
 * Works out the order counts of a picture's fields and stands in for reference frames that the
 * stream skipped. AVCDEC_decode_poc picks one of three methods by pic_order_cnt_type and moves
 * AVCDEC_POC_STATE on, so it has to see pictures in decoding order, once each.
 * AVCDEC_fill_frame_num_gap runs the same state through the missing frame numbers and enters
 * made-up frames at the front of the short-term list.
 */
#include <algorithm>

#include "codecs/avc/avc_decoder.h"

namespace {

// Order counts of damaged streams may leave 32 bits; they wrap.
int32_t sum(int32_t a, int32_t b) {
  return static_cast<int32_t>(static_cast<uint32_t>(a) + static_cast<uint32_t>(b));
}

struct Counts {
  int32_t top;
  int32_t bottom;
};

// Only the low bits of the count are coded; the high part follows from the nearest way round. With
// max_lsb 16, going from 14 to 2 is a drop of 12, at least 8, so msb grows by 16 and the count is
// 18. Going from 2 to 14 gives -2 instead.
Counts from_lsb(const AVCDEC_SLICE_HEADER& header, AVCDEC_POC_STATE* state) {
  const int32_t max_lsb = 1 << header.sps->log2_max_pic_order_cnt_lsb;
  int32_t msb = header.idr ? 0 : state->prev_poc_msb;
  const int32_t prev_lsb = header.idr ? 0 : state->prev_poc_lsb;
  if (header.poc_lsb < prev_lsb && prev_lsb - header.poc_lsb >= max_lsb / 2)
    msb = sum(msb, max_lsb);
  else if (header.poc_lsb > prev_lsb && header.poc_lsb - prev_lsb > max_lsb / 2)
    msb = sum(msb, -max_lsb);
  // Only reference pictures become the base of the next count, so losing a non-reference picture
  // does no harm to later ones.
  if (header.ref_idc) {
    state->prev_poc_msb = msb;
    state->prev_poc_lsb = header.poc_lsb;
  }
  const int32_t count = sum(msb, header.poc_lsb);
  return {count, sum(count, header.delta_poc_bottom)};
}

int32_t frame_num_offset(const AVCDEC_SLICE_HEADER& header, const AVCDEC_POC_STATE& state) {
  if (header.idr) return 0;
  const int32_t max_frame_num = 1 << header.sps->log2_max_frame_num;
  // A smaller number than the last means that frame_num wrapped: with 16 numbers, 15 followed by 0
  // raises the offset by 16.
  return header.frame_num < state.prev_frame_num ? sum(state.prev_frame_num_offset, max_frame_num)
                                                 : state.prev_frame_num_offset;
}

Counts from_cycle(const AVCDEC_SLICE_HEADER& header, int32_t offset) {
  const AVCDEC_SPS& sps = *header.sps;
  const int32_t length = sps.num_ref_frames_in_pic_order_cnt_cycle;
  // An empty cycle gives 0 frames, which also keeps the divisions by length below from running.
  int32_t frames = length ? sum(offset, header.frame_num) : 0;
  if (header.ref_idc == 0 && frames > 0) --frames;
  int32_t expected = 0;
  if (frames > 0) {
    int32_t cycle = 0;
    for (int i = 0; i < length; ++i) cycle = sum(cycle, sps.offset_for_ref_frame[i]);
    // With offsets 4 and 6 and frames 5, two full cycles give 20 and one more entry gives 4, so
    // expected is 24.
    const int32_t cycles = (frames - 1) / length;
    expected = static_cast<int32_t>(static_cast<uint32_t>(cycles) * static_cast<uint32_t>(cycle));
    for (int i = 0; i <= (frames - 1) % length; ++i) expected = sum(expected, sps.offset_for_ref_frame[i]);
  }
  if (header.ref_idc == 0) expected = sum(expected, sps.offset_for_non_ref_pic);
  const int32_t top = sum(expected, header.idr ? 0 : header.delta_poc[0]);
  return {top, sum(sum(top, sps.offset_for_top_to_bottom_field), header.delta_poc[1])};
}

}  // namespace

void AVCDEC_decode_poc(const AVCDEC_SLICE_HEADER& header, bool second_field, AVCDEC_POC_STATE* state,
                       AVCDEC_REF_SLOT* slot, int32_t* cur_poc) {
  Counts counts;
  if (header.sps->pic_order_cnt_type == 0) {
    counts = from_lsb(header, state);
  } else {
    const int32_t offset = frame_num_offset(header, *state);
    state->prev_frame_num_offset = offset;
    if (header.sps->pic_order_cnt_type == 1) {
      counts = from_cycle(header, offset);
    } else {
      const int32_t frames = sum(offset, header.frame_num);
      // Output follows decoding order: reference frame 3 counts 6, a non-reference frame 3 counts
      // 5.
      counts.top = counts.bottom = header.idr ? 0 : sum(sum(frames, frames), header.ref_idc ? 0 : -1);
    }
  }
  state->prev_frame_num = header.frame_num;
  if (header.ref_idc) state->prev_ref_frame_num = header.frame_num;

  // Only the fields in this picture are written, so a second field leaves the first one's count in
  // the slot.
  if (header.structure & kAvcTopField) slot->top_poc = counts.top;
  if (header.structure & kAvcBottomField) slot->bottom_poc = counts.bottom;
  const int32_t own = header.structure == kAvcTopField ? counts.top : counts.bottom;
  const bool both = header.structure == kAvcFrame || second_field;
  // A first field alone has just its own count. Once both are there, the smaller one stands for
  // the frame.
  slot->poc = both ? std::min(slot->top_poc, slot->bottom_poc) : own;
  *cur_poc = header.structure == kAvcFrame ? slot->poc : own;
}

// Returns false when no picture is free or only made-up frames are left to predict from. An equal
// frame_num would come out as a gap of max_frame_num - 1, so callers must rule that out first.
bool AVCDEC_fill_frame_num_gap(AVCDEC_CONTEXT* ctx, const AVCDEC_SLICE_HEADER& header) {
  AVCDEC_FRAME& frame = *ctx->frame;
  AVCDEC_REFS& refs = frame.refs;
  AVCDEC_PICTURE* pictures = ctx->handle->pictures;
  const int32_t limit = header.sps->max_num_ref_frames;
  const int32_t max_frame_num = 1 << header.sps->log2_max_frame_num;

  // Pictures return to the pool at once here, so nobody may still read them.
  if (ctx->ctx_threads > 1) AVCDEC_wait_released(ctx);

  AVCDEC_SLICE_HEADER missing = header;
  missing.structure = kAvcFrame;
  missing.delta_poc[0] = missing.delta_poc[1] = 0;
  // Of a long gap only the last ones can remain, and the count that wraps needs no more to go on.
  const int32_t gap = (header.frame_num - frame.poc.prev_ref_frame_num - 1) & (max_frame_num - 1);
  int32_t made = 0;
  for (int32_t left = std::min(gap, std::max(limit, 1)); left > 0; --left) {
    const int32_t number = (header.frame_num - left) & (max_frame_num - 1);
    missing.frame_num = number;
    AVCDEC_REF_SLOT slot = {number, -1, -1, -1, kAvcFrame, 0, 1, header.structure != kAvcFrame};
    // Type 0 needs coded low bits, which a missing frame does not have, so its counts stay -1.
    if (header.sps->pic_order_cnt_type != 0) {
      int32_t unused;
      AVCDEC_decode_poc(missing, false, &frame.poc, &slot, &unused);
    }
    // Set here as well because AVCDEC_decode_poc is skipped for type 0 and leaves
    // prev_ref_frame_num alone when ref_idc is 0.
    frame.poc.prev_frame_num = frame.poc.prev_ref_frame_num = number;
    if (limit == 0) continue;

    if (refs.num_short + refs.LongCount() >= limit) {
      int oldest = -1;
      if (refs.num_short) {
        // New frames enter at the front, so the last entry is the oldest. Its picture must be free
        // before the next one is asked for.
        oldest = refs.short_refs[refs.num_short - 1];
      } else {
        for (int8_t picture : refs.long_refs)
          if (oldest < 0) oldest = picture;
      }
      refs.Remove(oldest);
      pictures[oldest].in_use.store(0, std::memory_order_release);
    }
    const int picture = AVCDEC_get_refpic(ctx->handle);
    if (picture < 0) return false;
    // Nobody will decode this picture, so a thread waiting for its rows would otherwise never
    // wake.
    pictures[picture].progress[0].store(kAvcComplete, std::memory_order_release);
    pictures[picture].progress[1].store(kAvcComplete, std::memory_order_release);
    refs.slots[picture] = slot;
    std::copy_backward(refs.short_refs, refs.short_refs + refs.num_short, refs.short_refs + refs.num_short + 1);
    refs.short_refs[0] = static_cast<int8_t>(picture);
    ++refs.num_short;
    ++made;
  }
  // Nothing that was ever decoded is left to predict from.
  return made < limit || limit == 0 || header.slice_type == kAvcI || refs.LongCount() > 0;
}
