/*
 * Takes decoded pictures from the codec's callback into slots of the ring and hands them on, in
 * order of display, to the renderer and the application. WriteFrame completes a slot or gives it
 * up, then runs OutputData itself unless the pictures are pulled or wait in place. OutputData
 * holds output_mutex_, so one thread at a time takes slots out. A slot the renderer has no room
 * for stays the oldest, and its next field remembers which of its pictures comes first when output
 * is tried again.
 */
#include <cstdio>
#include <cstring>

#include "common/CallbackMark.h"
#include "common/DecodeCallbackMutex.h"
#include "common/PictureInfo.h"
#include "src/WorkModule/Decoder/FrameChoice.h"
#include "src/WorkModule/Decoder/ZRVDecoder.h"

// Pictures on their way to the renderer and the application.

void CZRVDecoder::DecodeCallBack(int32_t output, const _ZR_VDEC_DECODE_OUTPUT_INFO_STR_* info, void* user) {
  if (user && info) static_cast<CZRVDecoder*>(user)->WriteFrame(output, *info);
}

// On a thread of the codec, in the order of the stream.
void CZRVDecoder::WriteFrame(int32_t output, const _ZR_VDEC_DECODE_OUTPUT_INFO_STR_& info) {
  const bool failed = output == kVdecStreamError || output == kVdecDamaged;
  if (failed) {
    std::puts("error happened. ");
    debt_.Failed();
  }
  PictureSlot* const slot = ring_.Completing();
  if (failed || state_.broken) {
    // Exchange gives the old value, so the first failure alone asks for a key frame and tells the
    // application. Until broken is cleared, later pictures lose their slots too, even those
    // decoded without an error.
    const bool was_whole = !state_.broken.Exchange(true);
    if (was_whole) {
      state_.need_key = true;
      state_.reinitialise = true;
      TellUndecodable(slot ? slot->description : RENDER_PARA{});
    }
    ring_.GiveUp();
  } else if (slot) {
    if (output == kVdecNoMemory) TellNoMemory(slot->description);
    // Any answer but kVdecPicture completes the slot with no pictures: it still passes through the
    // ring in its turn, but shows nothing.
    CompleteSlot(slot, output == kVdecPicture ? 1 : 0, info);
  }
  if (!state_.pulled && !WaitsInPlace()) OutputData();
  Wake();
}

void CZRVDecoder::CompleteSlot(PictureSlot* slot, uint32_t pictures, const _ZR_VDEC_DECODE_OUTPUT_INFO_STR_& info) {
  RENDER_PARA& description = slot->description;
  if (info.width > 0) description.width = info.width;
  if (info.height > 0) description.height = info.height;
  if (info.size_changed) {
    // YV12 takes 12 bits a pixel: 1920 x 1080 gives 3,110,400 bytes. This is the length of one
    // picture, and OutputSlot steps by it through a slot with several.
    slot->length = static_cast<uint32_t>(uint64_t{description.width} * description.height * 3 / 2);
  }
  description.colours = info.colours;
  CheckWaterMark(slot, info.watermark, info.watermark_length);
  if (pictures > 0) {
    state_.told_undecodable = false;
    debt_.GavePicture();
  }
  // Smart streams leave out so much that their counts say nothing.
  const bool ordered = slot->reordering.possible > 0 && (!state_.smart || slot->reordering.stated > 0);
  if (!ordered) slot->reordering = {};
  slot->order = ordered ? info.order : PictureOrder{.skipped = info.order.skipped};
  // The numbers of the others count a skipped picture.
  slot->pictures = info.order.skipped ? 1 : pictures;
  ring_.Complete();
}

void CZRVDecoder::CheckWaterMark(PictureSlot* slot, const uint8_t* payload, uint32_t length) {
  // Cleared first, so that without a payload, or without memory for it, the slot doesn't show the
  // mark of an earlier picture.
  slot->watermark_length = 0;
  if (!payload || length == 0) return;
  if (!slot->watermark.Reserve(length)) return TellNoMemory(slot->description);
  std::memcpy(slot->watermark.Data(), payload, length);
  slot->watermark_length = length;
}

// MP_OK means that the ring is empty, MP_E_VIDEO_PENDING that something has to wait. A slot is
// placed in the order of display on one pass and handed out on a later one, after OutputReordered
// has had its turn.
uint32_t CZRVDecoder::OutputData() {
  CMPLock lock(output_mutex_);
  while (OutputReordered()) {
    PictureSlot* const slot = ring_.Oldest();
    if (!slot) return MP_OK;
    if (!slot->placed) {
      Reorder(slot);
    } else if (OutputSlot(slot)) {
      ring_.Release();
    } else {
      break;
    }
  }
  return MP_E_VIDEO_PENDING;
}

bool CZRVDecoder::OutputAll() {
  bool done = false;
  // Output is tried before the interruption is looked at, so an emptied ring counts as done even
  // then.
  WaitUntil([&] { return (done = OutputData() == MP_OK) || Interrupted(); });
  return done;
}

// False when the renderer has no room. The index isn't moved on in that case, so the next call
// begins with the refused picture and repeats none before it.
bool CZRVDecoder::OutputSlot(PictureSlot* slot) {
  // With three or more pictures in a frame, the last b_skip are left out: of 3 with a b_skip of 1,
  // those at 0 and 1 are shown.
  const uint32_t skipped = slot->pictures >= 3 ? uint32_t{state_.b_skip} : 0;
  for (; slot->next + skipped < slot->pictures; ++slot->next) {
    const RENDER_PARA description = Describe(*slot, slot->next);
    if (!IsForScreen(*slot, description.time_stamp)) break;
    uint8_t* data = slot->surface ? slot->surface : slot->picture.Data() + size_t{slot->next} * slot->length;
    // The block can be given away only where it holds a single picture; with several, the rest
    // would go with it.
    if (!HandOn(*slot, data, description, !slot->surface && slot->pictures == 1)) return false;
  }
  return true;
}

// False asks the caller to come again with the same picture. The told flag then keeps the
// application from getting it twice.
bool CZRVDecoder::HandOn(DecodedPicture& picture, uint8_t* data, RENDER_PARA description, bool has_own_block) {
  // The application may take its time over a picture, and write to it. So the renderer gets a copy; but where nobody
  // would see that, it gets the picture itself when the application is done.
  if (has_own_block && !picture.told && decode_callback_ && owner_ && !owner_->HasViewer()) {
    picture.told = true;
    DoDecodeCallback(data, picture.length, description, picture.frame_interval);
    if (Interrupted()) return true;  // it is of the old place
  }
  // If the application has yet to see the picture, the renderer mustn't take the block, as the
  // callback below still reads it.
  const bool gives_block = has_own_block && (picture.told || !decode_callback_);
  description.block = gives_block ? &picture.picture : nullptr;
  const uint32_t result = Render(data, picture.length, &description);
  if (result == MP_E_NO_ROOM) return false;
  if (result == MP_E_NO_MEMORY) TellNoMemory(description);
  if (!gives_block) DoDecodeCallback(data, picture.length, description, picture.frame_interval);
  return true;
}

// For 2 pictures at an interval of 40 ms, the frame number grows by 2 and the time stamp by 80.
// The time of day goes by the frame rate instead.
void CZRVDecoder::Advance(uint32_t pictures, uint32_t frame_interval, RENDER_PARA* description) {
  description->frame_number += pictures;
  if (description->container_frame_number != 0) description->container_frame_number += pictures;  // 0: it has none
  description->time_stamp += pictures * frame_interval;
  MakeGlobalTime(int64_t{pictures} * MsPerFrame(description->frame_rate), &description->time);
}

// The pictures of a frame with several follow each other by one frame interval.
RENDER_PARA CZRVDecoder::Describe(const PictureSlot& slot, uint32_t index) const {
  RENDER_PARA description = slot.description;
  const bool smart_reference = state_.smart && description.smart_frame_type == kSmartReferenceP;
  description.type = slot.surface ? kRenderSurface : kRenderYv12;
  description.key_frame = slot.frame_type == kFrameI || smart_reference;
  description.b_picture_count = slot.b_picture_count;
  if (index > 0) Advance(index, slot.frame_interval, &description);
  const bool marked = state_.attach_watermark && slot.watermark_length > 0;
  // Points into the slot, so the description is good only until the slot is released.
  description.watermark = marked ? slot.watermark.Data() : nullptr;
  description.watermark_length = marked ? slot.watermark_length : 0;
  description.watermark_present = marked;
  return description;
}

uint32_t CZRVDecoder::Render(uint8_t* data, uint32_t length, RENDER_PARA* description) {
  // Without an owner a picture counts as taken, so the ring still empties.
  return owner_ ? owner_->DoOutput(static_cast<int>(channel_), data, length, description) : uint32_t{MP_OK};
}

void CZRVDecoder::DoDecodeCallback(uint8_t* data, uint32_t length, const RENDER_PARA& description,
                                   uint32_t frame_interval) {
  if (description.type != kRenderYv12) return;
  if (!decode_callback_) return;
  DecodeCallbackLock port(port_);
  CMPLock lock(callback_mutex_);
  // Read again under the lock, since the callback may have been removed after the first look. Both
  // locks are held during the call, the port's taken first.
  const MP_DecodeCB function = decode_callback_;
  if (!function) return;
  _MP_FRAME_INFO_ frame = DescribePicture(description);
  frame.data_length = length;
  frame.time_per_frame = frame_interval;
  frame.data = data;
  void* const player = owner_ ? owner_->GetPlayHandle() : nullptr;
  CallbackMark mark(CallbackKind::kDecode, player);
  function(player, &frame, decode_user_, static_cast<int>(channel_));
}
