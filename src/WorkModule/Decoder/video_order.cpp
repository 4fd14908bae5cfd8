#include "src/WorkModule/Decoder/ZRVDecoder.h"

// Pictures of streams with B pictures, put into the order of display. All under the output mutex.

void CZRVDecoder::Reorder(PictureSlot* slot) {
  WaitForReordered();
  // Reverse play goes back by one group of pictures at a time.
  if (slot->frame_type != kFrameB && b_frames_.IsBehind(slot->description.time_stamp)) FlushReordered();
  b_frames_.InputData(*slot);
  while ((reordered_ = b_frames_.OutputData())) WaitForReordered();
}

bool CZRVDecoder::TryReordered() {
  DecodedPicture* picture = reordered_;
  if (!picture) return true;
  const bool wanted = !Interrupted() && !picture->hidden && !IsPastAim(picture->description.time_stamp);
  if (wanted && !HandOn(*picture, picture->picture.Data(), picture->description, true)) return false;
  reordered_ = nullptr;
  return true;
}

void CZRVDecoder::WaitForReordered() {
  WaitUntil([this] { return TryReordered(); });
}

void CZRVDecoder::FlushReordered() {
  WaitForReordered();
  while ((reordered_ = b_frames_.OutputDataEx())) WaitForReordered();
}

uint32_t CZRVDecoder::GetReorderDelay(uint32_t* ms) {
  *ms = b_frames_.Delay();
  return MP_OK;
}

// At the end of the stream: what is still held back, one picture at a time.
uint32_t CZRVDecoder::PushRemainData() {
  DecodeLeadingFrames();
  CMPLock lock(output_mutex_);
  OutputData();
  if (ring_.Pending() > 0 || !TryReordered()) return MP_E_END_OF_DATA;
  reordered_ = b_frames_.OutputDataEx();
  return TryReordered() && b_frames_.IsEmpty() ? MP_OK : MP_E_END_OF_DATA;
}

uint32_t CZRVDecoder::DecodeOutputFrame(_MP_DATA_* out) {
  constexpr uint32_t kNoMoreFrames = 0xFFFFFFFF;
  if (!out || !out->info) return MP_E_PARAMETER;
  if (codec_ != kCodecH264 || !reorder_) return MP_E_DECODE;
  CMPLock lock(output_mutex_);
  return GiveReordered(out->length == kNoMoreFrames, out);
}

uint32_t CZRVDecoder::GiveReordered(bool no_more_frames, _MP_DATA_* out) {
  DecodedPicture* picture;
  do {
    picture = no_more_frames ? b_frames_.OutputDataEx() : b_frames_.OutputData();
  } while (picture && picture->hidden);
  if (!picture) return MP_E_DECODE;
  *static_cast<RENDER_PARA*>(out->info) = picture->description;
  out->data = picture->picture.Data();
  out->length = picture->length;
  return MP_E_MORE_OUTPUT;
}
