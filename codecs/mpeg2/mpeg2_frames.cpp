/*
 * Each decode call points the context's bitstream at its data and repeats step until a picture
 * begins; then the slices are decoded and end_picture notes whether a first field now waits. That
 * note stays in the context between calls, so the two fields of a frame may come in separate
 * calls. The calls differ in what they do with the result: one goes through all pictures and
 * answers for the last, one stops after the first, and one spreads the frames over three sets of
 * planes.
 */
#include <algorithm>

#include "codecs/mpeg2/mpeg2_decoder.h"

// The three decode calls: the walk over the start codes, and which fields make a frame.

using namespace mpeg2;

namespace {

// Must differ from kCodecOk, on which the callers' loops go on to the next unit.
constexpr int32_t kPictureBegun = 0;

void begin_picture(MP2DEC_CTX& ctx) {
  ctx.second_field = ctx.second_field && !ctx.is_frame() && ctx.picture_structure != ctx.first_field.structure &&
                     ctx.temporal_reference == ctx.first_field.temporal_reference &&
                     ctx.is_b() == ctx.first_field.bidirectional;
  if (ctx.second_field) return;
  ctx.first_field = {ctx.picture_structure, ctx.temporal_reference, ctx.is_b()};
  // Only a new frame loses the delivery; a second field keeps the one chosen for its first.
  ctx.delivery = {};
}

bool completes_frame(const MP2DEC_CTX& ctx) {
  return ctx.is_frame() || ctx.second_field;
}

void end_picture(MP2DEC_CTX& ctx) {
  // From here on the flag is true only after a first field. So completes_frame has to be asked
  // before this.
  ctx.second_field = !completes_frame(ctx);
}

// Takes the next unit, which must be there; but at the first slice of a picture it answers kPictureBegun and leaves
// the slices in the stream. That happens once for each picture header.
int32_t step(MP2DEC_CTX& ctx) {
  int32_t result = kCodecOk;
  if (!ctx.bitstream.slice_follows()) {
    result = MP2DEC_parse_header(ctx, *MP2DEC_next_start_code(ctx.bitstream));
    if (result == kCodecOk) return result;
  } else if (ctx.place == Place::kAfterPictureHeader) {
    result = kCodecUnsupported;  // MPEG-1
  } else if (ctx.place != Place::kBeforeSlices) {
    MP2DEC_next_start_code(ctx.bitstream);
  } else if (ctx.picture_structure == 0) {
    result = kCodecDamagedData;
  } else {
    begin_picture(ctx);
    result = kPictureBegun;
  }
  // Reached by all but an accepted header. After a refusal, the slices that follow are thereby
  // passed over, and a picture can't begin twice.
  ctx.place = Place::kBetweenPictures;
  return result;
}

// The planes receive the frame that the picture completes. False: it is damaged, and they hold only some of it.
bool decode_picture(MP2DEC_CTX& ctx, const OutputPlanes* planes) {
  ctx.out_frame = completes_frame(ctx) ? planes : nullptr;
  ctx.lines_out = 0;
  const bool sound = MP2DEC_decode_slices(ctx);
  if (sound) MP2DEC_output_lines(ctx, ctx.height);
  // The planes belong to the caller, so the context doesn't keep them beyond the picture.
  ctx.out_frame = nullptr;
  end_picture(ctx);
  return sound;
}

// The older calls hand out damaged pictures too, and a first field when they have to crop.
void decode_picture_at_any_rate(MP2DEC_CTX& ctx, const OutputPlanes& planes) {
  // Noted first, since decode_picture changes second_field. A sound frame is in the planes
  // already, so only a damaged one is fetched here. A first field is fetched if, for example, 1080
  // lines are shown of 1088 coded.
  const bool complete = completes_frame(ctx), cropped = ctx.width != ctx.coded_width || ctx.height != ctx.coded_height;
  const bool sound = decode_picture(ctx, &planes);
  if (complete ? !sound : cropped) MP2DEC_get_display_frame(ctx, planes);
}

bool usable(const OutputPlanes& planes) {
  return std::ranges::all_of(std::array{planes.y, planes.cb, planes.cr}, [](const uint8_t* plane) {
    return plane && reinterpret_cast<uintptr_t>(plane) % 16 == 0;
  });
}

int32_t MP2DEC_get_hdr(MP2DEC_CTX& ctx) {
  int32_t result = kCodecOk;
  while (result == kCodecOk) {
    // The end of the data and a sequence end are treated alike. The check also ensures that step
    // finds a unit.
    if (ctx.bitstream.next_code().value_or(kSequenceEnd) == kSequenceEnd) return kCodecDamagedData;
    result = step(ctx);
  }
  return result;
}

void MP2DEC_config_output(MP2DEC_CTX& ctx, int mode) {
  // Gives 2 for the first B picture after a reference, 4 for the second. The caller leaves out
  // second fields, so that a pair counts once.
  ctx.b_pic_count = ctx.is_b() ? ctx.b_pic_count + 2 : 0;
  ctx.delivery = GroupDelivery::Of(ctx.is_p(), ctx.is_b(), ctx.b_decode_mask, ctx.b_pic_count, mode);
}

int32_t MP2DEC_decode_rawstream(MP2DEC_CTX& ctx, std::span<const MP2DEC_DATA_UNIT> units, int mode,
                                const OutputPlanes* triplets) {
  int32_t ready = 0;
  for (const MP2DEC_DATA_UNIT& unit : units) {
    ctx.bitstream = {unit.data, unit.length};
    if (!ctx.bitstream.next_code()) return 0;
    const int32_t result = step(ctx);
    if (result == kCodecOk) continue;
    if (result != kPictureBegun) return result;

    if (!ctx.second_field) MP2DEC_config_output(ctx, mode);
    if (ctx.delivery.triplet == GroupDelivery::kSkip) {
      // Still needed for a skipped picture: its second field is then recognised, and skipped with
      // the same delivery.
      end_picture(ctx);
      continue;
    }
    decode_picture_at_any_rate(ctx, triplets[ctx.delivery.triplet]);
    // Now the flag means that half of the frame is missing, so nothing is ready. A whole frame
    // that makes none ready leaves the earlier count as it is.
    if (ctx.second_field) {
      ready = 0;
    } else if (ctx.delivery.ready > 0) {
      ready = ctx.delivery.ready;
    }
  }
  return ready;
}

}  // namespace

int32_t MP2DEC_DecodeOneFrame(void* decoder, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* frame) {
  if (!decoder || !frame) return kCodecNullArgument;
  if (!frame->stream || !usable(frame->picture[0])) return kCodecMemory;
  // A start code alone takes 4 bytes. As the length is read as signed, one of 2^31 or more is
  // refused too.
  if (static_cast<int32_t>(frame->stream_length) < 4) return kCodecDamagedData;
  MP2DEC_CTX& ctx = *static_cast<MP2DEC_CTX*>(decoder);
  frame->width = static_cast<uint32_t>(ctx.width);
  frame->height = static_cast<uint32_t>(ctx.height);
  if (frame->frame_info) frame->frame_info[0] = 0;

  ctx.bitstream = {frame->stream, frame->stream_length};
  bool complete = false, waiting = false;
  while (ctx.bitstream.next_code()) {
    const int32_t result = step(ctx);
    if (result == kCodecOk) continue;
    if (result != kPictureBegun) return result;
    const bool sound = decode_picture(ctx, &frame->picture[0]);
    // Set anew for each picture, so only the last one counts. A whole frame followed by a lone
    // field answers kCodecDamagedData, with waiting set.
    complete = sound && !ctx.second_field;
    waiting = sound && ctx.second_field;
  }
  if (waiting && frame->frame_info) frame->frame_info[0] = kMpeg2FirstFieldWaits;
  return complete ? kCodecOk : kCodecDamagedData;
}

int32_t MP2DEC_DecodeFrame(void* decoder, MP2DEC_FRAME_PARAM* frame) {
  if (!decoder || !frame) return kCodecNullArgument;
  if (frame->stream_length == 0) return kCodecBadParameter;
  frame->cleared = 0;
  if (!frame->stream || !frame->planes || !frame->planes->y || !frame->planes->cb || !frame->planes->cr) {
    return kCodecMemory;
  }
  MP2DEC_CTX& ctx = *static_cast<MP2DEC_CTX*>(decoder);
  ctx.bitstream = {frame->stream, frame->stream_length};
  if (const int32_t result = MP2DEC_get_hdr(ctx); result != kPictureBegun) return result;
  decode_picture_at_any_rate(ctx, *frame->planes);
  frame->picture_coding_type = ctx.picture_coding_type;
  // end_picture has run, so a set flag means that this was a first field.
  return ctx.second_field ? kMpeg2FirstField : kMpeg2FrameComplete;
}

int32_t MP2DEC_Decode(void* decoder, const MP2DEC_DATA_UNIT* units, int32_t count, int32_t mode,
                      const OutputPlanes* triplets) {
  if (!decoder || !units || !triplets || !std::all_of(triplets, triplets + 3, usable)) return kCodecMemory;
  if (mode < 0 || mode > 2 || count < 0) return kCodecBadParameter;
  return MP2DEC_decode_rawstream(*static_cast<MP2DEC_CTX*>(decoder), {units, static_cast<size_t>(count)}, mode,
                                 triplets);
}
