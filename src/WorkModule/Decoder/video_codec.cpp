#include <algorithm>
#include <atomic>
#include <cstring>
#include <thread>

#include "common/CallbackMark.h"
#include "src/WorkModule/Decoder/ZRVDecoder.h"

// The codec instance, and frames on their way into it.

namespace {

// Samples. What the highest levels of H.264 and H.265 allow; the headers of the other formats can claim far more.
constexpr uint64_t kLargestPicture = 8192 * 4352;

// Of all players' decoders the one whose searches have the most threads.
std::atomic<const CZRVDecoder*> widest_search = nullptr;

}  // namespace

uint32_t CZRVDecoder::PrepareEngine(std::span<const uint8_t> frame) {
  if (!debt_.Pay(frame, stream_.coded.Samples())) {
    state_.need_key = true;
    TellUndecodable(stream_.record.frame);
    return MP_E_DECODE;
  }
  if (engine_ == kHardware) return PrepareHardware();
  // The threads of a search, and their memory, stay no longer than to a key frame that needs no other.
  const uint32_t threads = GetDecThreadNum();
  const bool needs_no_other = IsKeyFrame() && (stream_.starts || !stream_.frame.keeps_references);
  const bool is_searched = state_.until_searched > 0;
  if (needs_no_other && (state_.pulled ? threads > state_.threads : threads < state_.threads && !is_searched)) {
    state_.reinitialise = true;
  }
  return state_.reinitialise ? InitCodec() : uint32_t{MP_OK};
}

uint32_t CZRVDecoder::InitCodec() {
  EndCodec();
  const Size& size = stream_.coded;
  state_.threads = GetDecThreadNum();
  const _ZR_VDEC_INIT_INFO_STR_ init = {size.width, size.height, stream_.record.interlaced, 0};
  const int32_t result = size.Samples() > kLargestPicture
                             ? int32_t{kVdecNotSupported}
                             : ZR_VDEC_InitDecoder(decoder_, &init, state_.threads, DecodeCallBack, this);
  if (result != kVdecOk) {
    if (result == kVdecMemory) {
      state_.need_key = true;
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
  ring_.Reset(!IsThreaded() || WaitsInPlace() ? 1 : state_.threads + 2);
  stream_.starts = true;
  state_.broken = false;
  state_.reinitialise = false;
  return MP_OK;
}

// The pictures that are finished still come out.
void CZRVDecoder::EndCodec() {
  if (IsThreaded()) ZR_VDEC_OperateDecodeThreads(decoder_, kVdecDestroy);
  if (!state_.pulled) OutputAll();
  CMPLock output(output_mutex_);
  while (PictureSlot* const slot = state_.pulled ? ring_.Oldest() : nullptr) {
    Reorder(slot);
    ring_.Release();
  }
  ring_.Drop();
  if (stream_.made != stream_.coded) ring_.ReleaseBuffers();
}

void CZRVDecoder::Drain() {
  CMPLock codec(codec_mutex_);
  if (state_.has_sequel && OutputAll()) DecodeSequel();
  EndCodec();
  state_.reinitialise = true;
  b_frames_.Finish();
  OutputAll();
}

uint32_t CZRVDecoder::GetDecThreadNum() const {
  const uint64_t samples = stream_.coded.Samples();
  const uint32_t threads = nature_.ThreadsFor(samples, stream_.record.frame.frame_rate);
  // Somebody waits for a search. But each thread costs the memory of two pictures, and new ones pay only where pictures
  // are large. Those beyond the first four save little time: where many players are sought, one has them.
  constexpr uint64_t kMostThreads = 8, kMostOfOthers = 4;
  constexpr uint64_t kLargePicture = 2000000, kMostSamples = 50000000;
  const bool takes_more = nature_.ThreadsFor(kMostSamples, 0) > 1 && samples > kLargePicture;
  if (!state_.pulled || !takes_more) return threads;
  static const uint64_t cores = std::thread::hardware_concurrency();
  const CZRVDecoder* widest = nullptr;
  const bool is_widest = widest_search.compare_exchange_strong(widest, this) || widest == this;
  const uint64_t wanted = std::min({cores, is_widest ? kMostThreads : kMostOfOthers, kMostSamples / samples});
  return std::max(threads, static_cast<uint32_t>(wanted));
}

void CZRVDecoder::LeaveWidestSearch() const {
  const CZRVDecoder* widest = this;
  widest_search.compare_exchange_strong(widest, nullptr);
}

uint32_t CZRVDecoder::VDecodeFrame(uint8_t* data, uint32_t length) {
  if (!stream_.pin_connected && owner_) {
    const _PIN_PROP_ property = {kPinVideo};
    owner_->ConnectPin(static_cast<int>(channel_), &property);
    stream_.pin_connected = true;
  }
  stream_.record.frame.play_speed = state_.speed;
  uint64_t ticket;
  PictureSlot* slot = AllocDecFrameBuf(length, &ticket);
  if (!slot) return 0;
  const VIDEO_DEC_PARA& record = stream_.record;
  slot->description = record.frame;
  slot->frame_type = record.frame.type;
  slot->frame_interval = record.frame_interval;
  if (stream_.starts) {
    ++stream_.run;
    stream_.from_zero = record.frame.time_stamp == 0 && state_.aim_mode != kDropBehind;
  }
  // Time counts from the first key frame, and pictures that lead it are shown before that.
  stream_.from_zero &= stream_.starts || IsEarlier(record.frame.time_stamp, 0);
  if (stream_.from_zero) slot->description.time_stamp = 0;
  slot->run = stream_.run;
  slot->again = stream_.again;
  // Nothing overtakes key frames that come alone.
  slot->reordering = state_.mode == kDecodeKeyFrames ? Reordering{} : stream_.reordering;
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
  state_.need_key = true;  // later pictures refer to this one
  TellNoMemory(stream_.record.frame);
  return nullptr;
}

uint32_t CZRVDecoder::DecodeNow(PictureSlot* slot, uint8_t* data, uint32_t length, uint64_t ticket) {
  const _ZR_VDEC_DECODE_PROC_INFO_STR_ frame = {
      slot->frame_type, 2 - state_.b_skip,        data,          slot->picture.Data(), length,
      slot->length,     slot->picture.Capacity(), stream_.starts};
  _ZR_VDEC_DECODE_OUTPUT_INFO_STR_ output = {};
  uint32_t pictures = 0;
  const int32_t result = ZR_VDEC_DecodeOneFrame(decoder_, &frame, &output, &pictures);
  stream_.sequel = output.sequel;
  state_.has_sequel = !output.sequel.empty() && state_.aim_mode != kDropBehind;
  if (result == kVdecOk && (pictures > 0 || output.order.skipped)) {
    CompleteSlot(slot, pictures, output);
    if (IsKeyFrame()) state_.need_key = false;
    return pictures;
  }
  ring_.TakeBack(ticket);
  if (result == kVdecMemory) {
    TellNoMemory(stream_.record.frame);
    return 0;
  }
  debt_.Failed();
  TellUndecodable(stream_.record.frame);
  if (nature_.is_spoilt_by_damage) state_.reinitialise = true;
  if (state_.need_key_after_failure) state_.need_key = true;
  return 0;
}

uint32_t CZRVDecoder::Submit(PictureSlot* slot, uint32_t length, uint64_t ticket) {
  if (IsKeyFrame()) state_.need_key = false;
  const _ZR_VDEC_DECODE_PROC_INFO_STR_ frame = {
      slot->frame_type, 2 - state_.b_skip, slot->stream.Data(),     slot->picture.Data(),
      length,           slot->length,      slot->picture.Capacity()};
  for (uint64_t seen = wakeup_.Changes(); !state_.reinitialise && !Interrupted(); seen = wakeup_.Changes()) {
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
  if (!state_.told_undecodable.Exchange(true)) SendRunTimeInfo(kUndecodable, frame.time_stamp, frame.frame_number);
}

void CZRVDecoder::SendRunTimeInfo(uint32_t reason, uint32_t time_stamp, uint32_t frame_number) {
  const MP_RUNTIME_INFO info = {kDecoderStage, 1, time_stamp, frame_number, reason};
  CMPLock lock(callback_mutex_);
  if (!run_time_callback_) return;
  void* const player = owner_ ? owner_->GetPlayHandle() : nullptr;
  CallbackMark mark(CallbackKind::kDecode, player);
  run_time_callback_(player, &info, run_time_user_, static_cast<int>(channel_));
}
