#include <new>

#include "src/WorkModule/Decoder/ZRVDecoder.h"

// Pictures on their way through the list that puts them into the order of display. All under the output mutex.

void CZRVDecoder::Reorder(PictureSlot* slot) {
  slot->placed = true;
  if (slot->pictures == 0) return;
  if (slot->pictures > 1 || slot->surface) {
    // The first picture of several was held back until the last one came.
    b_frames_.Delayed(int64_t{slot->b_picture_count} * slot->frame_interval);
    return b_frames_.Finish();
  }
  slot->description = Describe(*slot, 0);
  b_frames_.SetLive(owner_ && owner_->IsLive());
  const bool skipped = slot->order.skipped;
  try {
    if (b_frames_.InputData(*slot, !state_.pulled) || skipped) slot->pictures = 0;
  } catch (const std::bad_alloc&) {
    slot->pictures = 0;  // it would be shown out of its turn
    TellNoMemory(slot->description);
  }
}

bool CZRVDecoder::OutputReordered() {
  while (DecodedPicture* picture = b_frames_.Next()) {
    const bool shown = !picture->order.skipped && IsForScreen(*picture, picture->description.time_stamp);
    if (shown && !HandOn(*picture, picture->picture.Data(), picture->description, true)) return false;
    // The application may have emptied the list meanwhile.
    if (DecodedPicture* gone = b_frames_.OutputData()) ring_.Recycle(gone->picture);
  }
  return true;
}

bool CZRVDecoder::IsForScreen(const DecodedPicture& picture, uint32_t time_stamp) {
  if (picture.description.sent_again) return false;
  const AimMode aim = state_.aim_mode;
  // A stream that is played backwards counts from where it turned, so its times are negative.
  const auto time = static_cast<int32_t>(time_stamp);
  const auto aim_time = static_cast<int32_t>(state_.aim_time);
  if (aim != kDropBehind) return aim == kNoAim || time >= aim_time;

  if (picture.run != reverse_.run) reverse_ = {picture.run, time_stamp, reverse_.begin};
  // What follows is behind the aim too, also when the clock was set back.
  if (time > aim_time) state_.run_behind_aim = picture.run;
  if (picture.run == state_.run_behind_aim) return false;
  return !picture.again || IsEarlier(time_stamp, reverse_.shown_from);
}

uint32_t CZRVDecoder::GetReorderDelay(uint32_t* ms) {
  *ms = b_frames_.Delay();
  return MP_OK;
}

// At the end of the stream: what is still held back, as far as the renderer has room.
uint32_t CZRVDecoder::PushRemainData() {
  DecodeLeadingFrames();
  if (state_.mode != kDecodeNothing) DecodePostponed();
  if (state_.has_sequel && OutputData() == MP_OK) DecodeSequel();
  CMPLock lock(output_mutex_);
  if (OutputData() != MP_OK || ring_.Pending() > 0) return MP_E_END_OF_DATA;
  b_frames_.Finish();
  state_.ended = true;
  if (!OutputReordered()) return MP_E_END_OF_DATA;
  if (state_.aim_mode == kDropBefore) state_.aim_mode = kNoAim;  // another recording may follow
  return MP_OK;
}

uint32_t CZRVDecoder::DecodeOutputFrame(_MP_DATA_* out) {
  constexpr uint32_t kNoMoreFrames = 0xFFFFFFFF;
  if (!out || !out->info) return MP_E_PARAMETER;
  const bool ends = out->length == kNoMoreFrames;
  if (ends && IsThreaded()) {
    CMPLock codec(codec_mutex_);
    ZR_VDEC_OperateDecodeThreads(decoder_, kVdecFlush);
  }
  CMPLock lock(output_mutex_);
  const uint32_t result = GivePulled(out);
  if (result == MP_E_MORE_OUTPUT || !ends) return result;
  b_frames_.Finish();
  return GivePulled(out);
}

// The next picture, as far as frames are finished. The caller may take its block.
uint32_t CZRVDecoder::GivePulled(_MP_DATA_* out) {
  auto& description = *static_cast<RENDER_PARA*>(out->info);
  for (;;) {
    while (DecodedPicture* const picture = b_frames_.OutputData()) {
      if (picture->order.skipped) continue;
      description = picture->description;
      description.block = &picture->picture;
      out->data = picture->picture.Data();
      out->length = picture->length;
      return MP_E_MORE_OUTPUT;
    }
    PictureSlot* const slot = ring_.Oldest();
    if (!slot) return MP_E_DECODE;
    Reorder(slot);
    const uint32_t pictures = slot->pictures;
    if (pictures > 0) {
      description = Describe(*slot, 0);
      out->data = slot->surface ? slot->surface : slot->picture.Data();
      out->length = pictures * slot->length;
    }
    ring_.Release();
    if (pictures > 0) return MP_E_MORE_OUTPUT;
  }
}
