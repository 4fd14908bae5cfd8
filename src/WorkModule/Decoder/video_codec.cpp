#include <cstring>

#include "common/CallbackMark.h"
#include "src/WorkModule/Decoder/ZRVDecoder.h"

// The codec instance, and frames on their way into it.

namespace {

// Samples. What the highest levels of H.264 and H.265 allow; the headers of the other formats can claim far more.
constexpr uint64_t kLargestPicture = 8192 * 4352;

}  // namespace

uint32_t CZRVDecoder::PrepareEngine() {
  if (engine_ == kHardware) return PrepareHardware();
  return reinitialise_ ? InitCodec() : uint32_t{MP_OK};
}

uint32_t CZRVDecoder::InitCodec() {
  EndCodec();
  threads_ = GetDecThreadNum();
  const Size& size = stream_.coded;
  const _ZR_VDEC_INIT_INFO_STR_ init = {size.width, size.height, stream_.record.interlaced, 0};
  const int32_t result = size.Samples() > kLargestPicture
                             ? int32_t{kVdecNotSupported}
                             : ZR_VDEC_InitDecoder(decoder_, &init, threads_, DecodeCallBack, this);
  if (result != kVdecOk) {
    if (result == kVdecMemory) {
      need_key_ = true;
      SendRunTimeInfo(kOutOfMemory, 0, 0);
    } else {
      TellUndecodable(stream_.record.frame);
    }
    return MP_E_DECODE;
  }
  debt_.Begin(size.Samples());
  stream_.made = size;
  stream_.made_high_bit_depth = stream_.high_bit_depth;
  // What decodes within the call needs no ring.
  ring_.Reset(!IsThreaded() || WaitsInPlace() ? 1 : threads_ + 2);
  stream_.starts = true;
  broken_ = false;
  reinitialise_ = false;
  return MP_OK;
}

// The pictures that are finished still come out.
void CZRVDecoder::EndCodec() {
  if (IsThreaded()) ZR_VDEC_OperateDecodeThreads(decoder_, kVdecDestroy);
  OutputAll();
  CMPLock output(output_mutex_);
  ring_.Drop();
  if (stream_.made != stream_.coded) ring_.ReleaseBuffers();
}

void CZRVDecoder::Drain() {
  CMPLock codec(codec_mutex_);
  if (has_sequel_ && OutputAll()) DecodeSequel();
  EndCodec();
  reinitialise_ = true;
  b_frames_.Finish();
  OutputAll();
}

uint32_t CZRVDecoder::GetDecThreadNum() const {
  const uint64_t samples = stream_.coded.Samples();
  if (codec_ == kCodecHevc) return samples > 4900000 ? 4 : samples > 2000000 ? 2 : 1;
  if (codec_ != kCodecH264) return 1;
  if (samples > 4900000) return 4;
  return samples > 2100000 || stream_.record.frame.frame_rate >= 55.0f ? 2 : 1;
}

uint32_t CZRVDecoder::VDecodeFrame(uint8_t* data, uint32_t length) {
  if (!stream_.pin_connected && owner_) {
    const _PIN_PROP_ property = {kPinVideo};
    owner_->ConnectPin(static_cast<int>(channel_), &property);
    stream_.pin_connected = true;
  }
  stream_.record.frame.play_speed = speed_;
  if (!debt_.Pay(length)) {
    need_key_ = true;
    TellUndecodable(stream_.record.frame);
    return 0;
  }
  uint64_t ticket;
  PictureSlot* slot = AllocDecFrameBuf(length, &ticket);
  if (!slot) return 0;
  const VIDEO_DEC_PARA& record = stream_.record;
  slot->description = record.frame;
  slot->frame_type = record.frame.type;
  slot->frame_interval = record.frame_interval;
  if (stream_.starts) {
    ++stream_.run;
    stream_.from_zero = record.frame.time_stamp == 0 && aim_mode_ != kDropBehind;
  }
  // Time counts from the first key frame, and pictures that lead it are shown before that.
  stream_.from_zero &= stream_.starts || IsEarlier(record.frame.time_stamp, 0);
  if (stream_.from_zero) slot->description.time_stamp = 0;
  slot->run = stream_.run;
  slot->again = stream_.again;
  // Nothing overtakes key frames that come alone.
  slot->reordering = mode_ == kDecodeKeyFrames ? Reordering{} : stream_.reordering;
  slot->b_picture_count = record.b_picture_count;
  if (engine_ == kSoftware && !IsThreaded()) return DecodeNow(slot, data, length, ticket);
  // The codec changes the stream, and reads it when the caller's is long gone.
  std::memcpy(slot->stream.Data(), data, length);
  return engine_ == kHardware ? DecodeInHardware(slot, length, ticket) : Submit(slot, length, ticket);
}

PictureSlot* CZRVDecoder::AllocDecFrameBuf(uint32_t length, uint64_t* ticket) {
  PictureSlot* slot = ring_.Reserve(ticket);
  if (!slot && !IsThreaded()) {
    // Nobody came for the pictures of the frame before.
    CMPLock output(output_mutex_);
    ring_.Drop();
    slot = ring_.Reserve(ticket);
  }
  if (!slot) return nullptr;
  constexpr uint64_t kSlack = 256;
  const Size& size = stream_.coded;
  const uint32_t type = stream_.record.frame.type;
  const uint64_t pictures = type == kFrameOneB || type == kFrameTwoB ? 3 : 1;
  const uint64_t room = ZR_VDEC_PictureRoom(size.width, size.height) << stream_.made_high_bit_depth;
  slot->length = static_cast<uint32_t>((size.Samples() * 3 / 2) << stream_.made_high_bit_depth);
  const bool hardware = engine_ == kHardware;
  const bool enough = (hardware || slot->picture.Reserve(room * pictures)) &&
                      ((!hardware && !IsThreaded()) || slot->stream.Reserve(length + kSlack));
  if (enough) return slot;
  ring_.TakeBack(*ticket);
  need_key_ = true;  // later pictures refer to this one
  TellNoMemory(stream_.record.frame);
  return nullptr;
}

uint32_t CZRVDecoder::DecodeNow(PictureSlot* slot, uint8_t* data, uint32_t length, uint64_t ticket) {
  const _ZR_VDEC_DECODE_PROC_INFO_STR_ frame = {slot->frame_type,         2 - b_skip_,   data,
                                                slot->picture.Data(),     length,        slot->length,
                                                slot->picture.Capacity(), stream_.starts};
  _ZR_VDEC_DECODE_OUTPUT_INFO_STR_ output = {};
  uint32_t pictures = 0;
  const int32_t result = ZR_VDEC_DecodeOneFrame(decoder_, &frame, &output, &pictures);
  stream_.sequel = output.sequel;
  has_sequel_ = !output.sequel.empty() && aim_mode_ != kDropBehind;
  if (result == kVdecOk && (pictures > 0 || output.order.skipped)) {
    CompleteSlot(slot, pictures, output);
    if (IsKeyFrame()) need_key_ = false;
    return pictures;
  }
  ring_.TakeBack(ticket);
  if (result == kVdecMemory) {
    TellNoMemory(stream_.record.frame);
    return 0;
  }
  debt_.Failed();
  TellUndecodable(stream_.record.frame);
  if (codec_ == kCodecSvac) reinitialise_ = true;
  if (need_key_after_failure_) need_key_ = true;
  return 0;
}

uint32_t CZRVDecoder::Submit(PictureSlot* slot, uint32_t length, uint64_t ticket) {
  if (IsKeyFrame()) need_key_ = false;
  const _ZR_VDEC_DECODE_PROC_INFO_STR_ frame = {slot->frame_type,        2 - b_skip_, slot->stream.Data(),
                                                slot->picture.Data(),    length,      slot->length,
                                                slot->picture.Capacity()};
  for (uint64_t seen = wakeup_.Changes(); !reinitialise_ && !Interrupted(); seen = wakeup_.Changes()) {
    _ZR_VDEC_DECODE_OUTPUT_INFO_STR_ output;
    uint32_t pictures;
    const int32_t result = ZR_VDEC_DecodeOneFrame(decoder_, &frame, &output, &pictures);
    if (result == kVdecOk) {
      if (debt_.IsSuspect(length)) ZR_VDEC_OperateDecodeThreads(decoder_, kVdecFlush);
      return 1;
    }
    // With one thread nothing would change by waiting.
    if (result != kVdecNotTaken || WaitsInPlace()) break;
    wakeup_.Sleep(2, seen);
  }
  ring_.TakeBack(ticket);
  return 0;
}

void CZRVDecoder::TellUndecodable(const RENDER_PARA& frame) {
  if (!told_undecodable_.exchange(true)) SendRunTimeInfo(kUndecodable, frame.time_stamp, frame.frame_number);
}

void CZRVDecoder::SendRunTimeInfo(uint32_t reason, uint32_t time_stamp, uint32_t frame_number) {
  const MP_RUNTIME_INFO info = {kDecoderStage, 1, time_stamp, frame_number, reason};
  CMPLock lock(callback_mutex_);
  if (!run_time_callback_) return;
  void* const player = owner_ ? owner_->GetPlayHandle() : nullptr;
  CallbackMark mark(CallbackKind::kDecode, player);
  run_time_callback_(player, &info, run_time_user_, static_cast<int>(channel_));
}
