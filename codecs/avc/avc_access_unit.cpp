/*
 * Decodes the NAL units of one access unit and settles what becomes of its picture. The frame's
 * fields are reset first, then the units are decoded in stream order while the frame collects
 * damage, fields and macroblock counts, from which the final result is drawn. With a single
 * thread, AVCDEC_decode_one_frame runs the whole path: decode, update the references, release
 * pictures, call back, and wake whoever waits. The references have to be updated before the
 * release, which keeps the pictures they list.
 */
#include "codecs/avc/avc_decoder.h"
#include "codecs/avc/avc_progress.h"
#include "codecs/avc/avc_syntax.h"

namespace {

constexpr auto kFatal = static_cast<int32_t>(kCodecFatal);
constexpr auto kDamaged = static_cast<int32_t>(kCodecDamagedData);

enum NalType : uint32_t { kNalSlice = 1, kNalIdrSlice = 5, kNalSps = 7, kNalPps = 8 };

// Parameter sets behind the slices belong to the next access unit, which must not start without them.
bool sets_follow_slices(const uint8_t* data, uint32_t length) {
  bool slices = false;
  uint32_t start;
  uint32_t type;
  while (const uint32_t unit = AVCDEC_get_one_nalu(data, length, &start, &type)) {
    if (type == kNalSlice || type == kNalIdrSlice) slices = true;
    if (slices && (type == kNalSps || type == kNalPps)) return true;
    data += start + unit;
    length -= start + unit;
  }
  return false;
}

int32_t decode_nalu(AVCDEC_CONTEXT* ctx, uint32_t type, uint8_t* unit, uint32_t length) {
  // Other units are passed over and count as success, so they do not disturb the access unit.
  if (type != kNalSlice && type != kNalIdrSlice && type != kNalSps && type != kNalPps) return kCodecOk;
  // The unit still has its start code: 00 00 01 takes three bytes, 00 00 00 01 four.
  const uint32_t code = unit[2] == 1 ? 3 : 4;
  unit += code;
  length -= code;
  // Shortens the unit in place and answers how many bytes went. The bit reader is set up
  // afterwards, so that it sees the final length.
  length -= AVCDEC_ebsp_to_rbsp(unit, length);
  AVCDEC_init_bitstream(&ctx->bits, unit, length);
  ctx->nal_ref_idc = (unit[0] >> 5) & 3;
  if (type == kNalSps || type == kNalPps) {
    type == kNalSps ? AVCDEC_update_handle_sps(ctx) : AVCDEC_update_handle_pps(ctx);
    return kCodecOk;
  }
  ctx->idr_flag = type == kNalIdrSlice;
  return AVCDEC_decode_one_slice(ctx);
}

int32_t decode_all(AVCDEC_CONTEXT* ctx, uint8_t* data, uint32_t length) {
  uint32_t start;
  uint32_t type;
  while (const uint32_t unit = AVCDEC_get_one_nalu(data, length, &start, &type)) {
    const int32_t result = decode_nalu(ctx, type, data + start, unit);
    // A damaged slice is noted and the next units are still decoded; any other failure ends the
    // access unit.
    if (result == kDamaged)
      ctx->frame->damaged = 1;
    else if (result != kCodecOk)
      return result;
    data += start + unit;
    length -= start + unit;
  }
  return kCodecOk;
}

// Whether the access unit brought all it should.
int32_t check_picture(AVCDEC_CONTEXT* ctx, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* record) {
  const AVCDEC_FRAME& frame = *ctx->frame;
  if (frame.picture < 0) return frame.damaged ? kDamaged : 0;
  if (frame.fields_seen != kAvcFrame) {
    // Names the field that is missing, not the one that came: with just the top field seen, the
    // answer is 2 for bottom.
    record->frame_info[1] = frame.fields_seen == kAvcTopField ? 2 : 1;
    return kFatal;
  }
  if (frame.marking_result != kCodecOk) return frame.marking_result;
  if (frame.leading) return 0;
  return frame.damaged || frame.mb_count != ctx->mb_width * ctx->mb_height ? kDamaged : int32_t{kCodecOk};
}

}  // namespace

void AVCDEC_begin_access_unit(AVCDEC_CONTEXT* ctx) {
  AVCDEC_FRAME& frame = *ctx->frame;
  // The settings are read once here, so a change by the caller during decoding takes effect with a
  // later access unit.
  ctx->watermark_on = ctx->handle->watermark_on.load(std::memory_order_relaxed) != 0;
  frame.deblock_b = ctx->handle->b_deblock.load(std::memory_order_relaxed) != 0;
  frame.wm_chroma_count = 0;
  frame.wm_intra_count = 0;
  // -1 means that no slice has opened a picture yet.
  frame.picture = -1;
  frame.held = 0;
  frame.fields_seen = 0;
  frame.damaged = 0;
  frame.mb_count = 0;
  frame.marking_result = kCodecOk;
}

int32_t AVCDEC_decode_nalus(AVCDEC_CONTEXT* ctx, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* record) {
  AVCDEC_FRAME& frame = *ctx->frame;
  record->frame_info[1] = 0;
  frame.record = record;
  // The interface gives this buffer up to us; its emulation prevention bytes go.
  auto* data = const_cast<uint8_t*>(record->stream);
  // Has to be known before decoding starts, as parameter sets behind the slices would otherwise be
  // noticed too late. With one thread nothing can start early, so the scan is spared.
  frame.hand_over_late = ctx->ctx_threads > 1 && sets_follow_slices(data, record->stream_length);
  const int32_t result = decode_all(ctx, data, record->stream_length);

  // A picture that was begun is finished even if decoding failed; the failure is returned further
  // down.
  if (frame.picture >= 0) {
    AVCDEC_finish_picture(ctx);
    if (frame.fields_seen != kAvcFrame) {
      AVCDEC_frameworker_process_broadcast(ctx->cur_pic, kAvcComplete, 1);
      ctx->structure = kAvcBottomField;  // the field that is missing is as its memory was cleared
      AVCDEC_output_rows(ctx, 0, ctx->mb_height / 2);
    }
  }
  if (result != kCodecOk) return result;
  if (frame.picture >= 0 && !frame.leading) AVCDEC_describe_output(ctx);
  return check_picture(ctx, record);
}

void AVCDEC_release_pictures(AVCDEC_CONTEXT* ctx) {
  // Bit i of held stands for picture i: 5 means pictures 0 and 2. Those still listed as references
  // stay in use. The release order makes this thread's writes visible to a thread that acquires
  // the cleared flag.
  for (int i = 0; i < ctx->handle->pic_count; ++i)
    if (ctx->frame->held >> i & 1 && !ctx->frame->refs.Listed(i))
      ctx->handle->pictures[i].in_use.store(0, std::memory_order_release);
}

void AVCDEC_call_back(AVCDEC_CONTEXT* ctx, int32_t result, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* record) {
  AVCDEC_HANDLE* handle = ctx->handle;
  // Stored before the callback, from which the watermark is fetched.
  if (handle->collected.load(std::memory_order_relaxed)) handle->watermark_ctx.store(ctx->thread_index);
  if (handle->callback) handle->callback(result, record, handle, 0, handle->callback_user);
}

int32_t AVCDEC_decode_one_frame(AVCDEC_HANDLE* handle, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* record) {
  AVCDEC_CONTEXT* ctx = handle->ctxs[0];
  AVCDEC_FRAME& frame = *ctx->frame;
  AVCDEC_begin_access_unit(ctx);
  const int32_t result = AVCDEC_decode_nalus(ctx, record);
  // Without a picture there is no marking to commit and nothing to release.
  if (frame.picture >= 0) {
    // A picture that was given up leaves the references as they were.
    if (result == kFatal)
      frame.refs.Remove(frame.picture);
    else
      AVCDEC_commit_marking(ctx);
    AVCDEC_release_pictures(ctx);
  }
  AVCDEC_call_back(ctx, result, record);

  const std::lock_guard lock(handle->handle_lock);
  // Cleared after the callback, so whoever waits for it finds the record already delivered. The
  // lock keeps a waiter from missing the change between its test and its sleep.
  handle->busy = false;
  handle->handle_cond.notify_all();
  return result;
}
