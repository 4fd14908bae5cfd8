#include <algorithm>
#include <new>
#include <utility>

#include "src/WorkModule/Decoder/FrameChoice.h"
#include "src/WorkModule/Decoder/ZRVDecoder.h"

// Which frames are decoded, and with what.

namespace {

constexpr uint32_t kLongestSide = 16384;

}  // namespace

uint32_t CZRVDecoder::DecodeFrame(uint8_t* data, uint32_t length, void* info) {
  if (!data || length == 0 || !info) {
    if (state_.mode != kDecodeNothing) DecodePostponed();
    return OutputData();
  }
  if (state_.hardware_failed && engine_ == kHardware) return MP_E_DECODE;
  if (nature_.has_block_header && HasBlockHeader(data, length)) {
    data += kBlockHeaderSize;
    length -= kBlockHeaderSize;
  }
  auto* record = static_cast<VIDEO_DEC_PARA*>(info);
  ChangeSmartFrameType(data, length, record);
  if (state_.aim_mode == kDropBehind) {
    CMPLock codec(codec_mutex_);
    if (!stream_.awaits_field && Starts(record->frame)) DecodeLeadingFrames();
  }
  if (state_.mode == kDecodeNothing) return PassOver({data, length}, *record);
  DecodePostponed();
  return TakeFrame(data, length, record, false);
}

uint32_t CZRVDecoder::TakeFrame(uint8_t* data, uint32_t length, VIDEO_DEC_PARA* record, bool again) {
  state_.pulled = false;
  if (const uint32_t frames = state_.until_searched; frames > 0) {
    state_.until_searched = frames - 1;
    if (frames == 1) {
      ring_.ReleaseSpares();
      LeaveWidestSearch();
    }
  }
  if (state_.need_key && record->frame.smart_frame_type == kSmartReferenceP) DecodeKeyAgain();
  if (!WaitForRoom()) return MP_E_DECODE;

  CMPLock codec(codec_mutex_);
  if (const uint32_t result = Prepare(data, length, record); result != MP_OK) {
    return result == MP_E_NEED_MORE_DATA ? uint32_t{MP_OK} : result;
  }
  stream_.again = again;
  if (state_.aim_mode == kDropBehind) {
    if (!again) stream_.leading.Follow({data, length}, stream_.record, stream_.starts, stream_.frame.may_lead);
    if (!stream_.starts && stream_.run == state_.run_behind_aim) return MP_OK;
  }
  if (IsWanted(data, &length)) {
    if (const uint32_t result = PrepareEngine({data, length}); result != MP_OK) return result;
    const uint32_t pictures = VDecodeFrame(data, length);
    if (pictures == 0 && engine_ == kHardware) OutputDataHardError();
  } else if (state_.mode != kDecodeKeyFrames) {
    return MP_E_DECODE;
  }
  codec.Leave();
  if (!IsThreaded()) return OutputData();
  if (WaitsInPlace() && !OutputAll()) {
    CMPLock output(output_mutex_);
    ring_.Drop();
  }
  return MP_OK;
}

// For the caller, who places the picture himself: it goes to out instead of the renderer.
uint32_t CZRVDecoder::DecodeFrame(_MP_DATA_* in, _MP_DATA_* out) {
  if (!in || !out || !in->data || in->length == 0 || !in->info || !out->info) return MP_E_PARAMETER;
  uint8_t* data = in->data;
  uint32_t length = in->length;
  if (nature_.has_block_header && HasBlockHeader(data, length)) {
    data += kBlockHeaderSize;
    length -= kBlockHeaderSize;
  }
  auto* record = static_cast<VIDEO_DEC_PARA*>(in->info);
  ChangeSmartFrameType(data, length, record);

  CMPLock codec(codec_mutex_);
  if (const uint32_t result = Prepare(data, length, record); result != MP_OK) return result;
  stream_.again = false;
  const bool skippable = !IsKeyFrame() && (state_.need_key || state_.mode == kDecodeKeyFrames);
  if (state_.mode == kDecodeNothing || (skippable && !ChecFrameDecode(data, length))) return MP_E_DECODE;
  if (record->approach == VIDEO_DEC_PARA::kFar && stream_.frame.is_disposable) return MP_E_NO_PICTURE;
  // Whoever seeks or steps back soon does it again. Until then play reads on by no more than the screen's queue.
  constexpr uint32_t kUntilSearched = 50;
  state_.until_searched = kUntilSearched;
  if (!state_.pulled.Exchange(true)) {
    // Whatever play has left behind is from another place in the stream.
    if (IsThreaded()) ZR_VDEC_OperateDecodeThreads(decoder_, kVdecFlush);
    CMPLock output(output_mutex_);
    ring_.Drop();
  }
  if (const uint32_t result = PrepareEngine({data, length}); result != MP_OK) return result;
  if (VDecodeFrame(data, length) == 0 && engine_ == kHardware) OutputDataHardError();
  if (IsThreaded()) {
    // The codec's threads work side by side while the picture that is sought is still to come.
    if (record->approach == VIDEO_DEC_PARA::kArrived || WaitsInPlace()) {
      ZR_VDEC_OperateDecodeThreads(decoder_, kVdecFlush);
    } else if (ring_.Pending() <= state_.threads) {
      return MP_E_DECODE;
    } else {
      WaitUntil([this] { return ring_.Oldest() || Interrupted(); });
    }
  }
  CMPLock output(output_mutex_);
  return GivePulled(out);
}

// Pictures that the renderer has no room for hold up those behind them.
bool CZRVDecoder::WaitForRoom() {
  if (!IsThreaded()) return true;
  // A frame more would only wait for a thread, with a picture's memory. A single thread is worth that.
  const auto has_room = [this] {
    return ring_.Pending() < std::max<uint32_t>(state_.threads, 2) || state_.reinitialise;
  };
  WaitUntil([&] {
    if (has_room() || Interrupted()) return true;
    OutputData();
    return has_room();
  });
  return has_room();
}

uint32_t CZRVDecoder::Prepare(uint8_t*& data, uint32_t& length, VIDEO_DEC_PARA* record) try {
  if (std::exchange(stream_.awaits_field, false) && JoinFields(data, length)) return MP_OK;
  stream_.completed.clear();
  stream_.frame = {};
  if (const uint32_t result = ReadFrame(data, length, record); result != MP_OK) {
    if (record->frame.type == kFrameI && result != MP_E_NO_MEMORY) TellUndecodable(record->frame);
    return result;
  }
  if (!stream_.frame.fields.IsHalf()) return MP_OK;
  if (stream_.completed.empty()) Append(data, length);
  stream_.awaits_field = true;
  return MP_E_NEED_MORE_DATA;
} catch (const std::bad_alloc&) {
  state_.need_key = true;
  return MP_E_NO_MEMORY;
}

// The picture has the time and the type of its first field. A field that stays alone gives none.
bool CZRVDecoder::JoinFields(uint8_t*& data, uint32_t& length) {
  _ZR_VDEC_FRAME_INFO_STR_ second = {};
  ZR_VDEC_InspectFrame(decoder_, data, length, &second);
  if (second.fields.Completes(stream_.frame.fields)) {
    Append(data, length);
    return true;
  }
  // Later pictures would refer to the field that is lost.
  const bool was_wanted = stream_.frame.is_disposable ? !state_.need_key : !state_.need_key.Exchange(true);
  if (was_wanted) TellUndecodable(stream_.record.frame);
  return false;
}

void CZRVDecoder::Append(uint8_t*& data, uint32_t& length) {
  stream_.completed.insert(stream_.completed.end(), data, data + length);
  data = stream_.completed.data();
  length = static_cast<uint32_t>(stream_.completed.size());
}

uint32_t CZRVDecoder::ReadFrame(uint8_t*& data, uint32_t& length, VIDEO_DEC_PARA* record) {
  if (const uint32_t result = CreateHandle(); result != MP_OK) return result;
  RENDER_PARA& frame = record->frame;
  if (nature_.tells_size && (frame.width == 0 || frame.height == 0)) {
    _ZR_VDEC_VIDEO_INFO_STR_ info = {};
    if (ZR_VDEC_CheckSpecData(decoder_, data, length, &info) < 0) return MP_E_DECODE;
    frame.width = info.width;
    frame.height = info.height;
  }
  if (const uint32_t result = CheckDecPara(record); result != MP_OK) return result;
  if (engine_ != kSoftware) return MP_OK;
  // The player may just have left the hardware.
  if (const uint32_t result = CreateHandle(); result != MP_OK) return result;
  if (const uint32_t result = IsKeyFrame() ? CheckSpecPara(data, length) : uint32_t{MP_OK}; result != MP_OK) {
    state_.need_key = true;
    return result;
  }
  ZR_VDEC_InspectFrame(decoder_, data, length, &stream_.frame);
  if (stream_.starts && stream_.frame.keeps_references) state_.reinitialise = true;
  if (state_.smart && IsKeyFrame()) stream_.key = {{data, data + length}, *record};
  return MP_OK;
}

uint32_t CZRVDecoder::CreateHandle() {
  // An image tells its size only through the codec.
  if (decoder_ || (engine_ == kHardware && !nature_.tells_size)) return MP_OK;
  if (ZR_VDEC_CreateHandle(codec_, &decoder_) == kVdecOk) return MP_OK;
  state_.need_key = true;
  return MP_E_NO_MEMORY;
}

uint32_t CZRVDecoder::CheckDecPara(VIDEO_DEC_PARA* record) {
  if (!record || record->b_picture_count > 2) return MP_E_PARAMETER;
  RENDER_PARA& frame = record->frame;
  if (frame.type < kFrameI || frame.type > kFrameB) return MP_E_PARAMETER;
  if (frame.width < 96 || frame.height < 64) return MP_E_PARAMETER;
  if (frame.width > kLongestSide || frame.height > kLongestSide) return MP_E_PARAMETER;
  const uint32_t step = nature_.height_step;
  frame.height = (frame.height + step - 1) / step * step;

  const bool field_coded = nature_.has_groups && frame.stream_flags == 1;
  const Size size = {frame.width, frame.height, record->interlaced == 0 && field_coded ? 1 : record->interlaced};
  if (size != stream_.size) {
    stream_.capability_pending = true;
    state_.reinitialise = true;
  }
  if (engine_ == kHardware) {
    if (stream_.capability_pending) CheckCapability(size.width, size.height);
    if (!nature_.hardware_takes_b_pictures && frame.type == kFrameB) SwitchDecodeEngine(kSoftware);
  }
  if (size != stream_.size) {
    stream_.size = size;
    SetCodedSize(size);
  }

  VIDEO_DEC_PARA& kept = stream_.record;
  if (nature_.has_groups && state_.frame_type == kFrameTwoB && frame.type == kFrameI &&
      frame.frame_number == kept.frame.frame_number && frame.time_stamp < kept.frame.time_stamp &&
      kept.frame.time_stamp < (kept.b_picture_count + 1) * kept.frame_interval + frame.time_stamp) {
    frame.time_stamp = kept.frame.time_stamp;
  }
  stream_.starts = Starts(frame);
  if (stream_.starts) stream_.start_time = frame.time_stamp;
  kept = *record;
  kept.interlaced = size.interlaced;
  state_.frame_type = frame.type;
  state_.ended = false;
  if (frame.video_flags & kSmartStream) state_.smart = true;
  stream_.layered = (frame.video_flags & kLayeredStream) != 0;
  return MP_OK;
}

// Decoding begins after a reset, behind frames that were left out, and in reverse play with every group of pictures.
bool CZRVDecoder::Starts(const RENDER_PARA& frame) const {
  // An I picture in the midst of a group may be shown before the picture that it follows, too.
  const uint32_t time = frame.time_stamp, before = stream_.record.frame.time_stamp;
  const bool went_back =
      IsEarlier(time, before) && (!IsEarlier(stream_.start_time, time) || IsEarlier(time + kMostReordered, before));
  const bool left_out = state_.need_key || state_.mode == kDecodeKeyFrames;
  // Of a live stream, or behind the end of another, the pictures between may be missing, and those in front of the key
  // frame refer to them. A recording has gaps where nothing was recorded.
  const uint32_t longest_step = std::max<uint32_t>(kMostReordered, 2 * stream_.record.frame_interval);
  const bool has_gap = (state_.ended || (owner_ && owner_->IsLive())) && IsEarlier(before + longest_step, time);
  return frame.type == kFrameI && (state_.frame_type == kNoFrame || left_out || went_back || has_gap);
}

void CZRVDecoder::SetCodedSize(const Size& size) {
  if (size == stream_.coded) return;
  stream_.coded = size;
  state_.reinitialise = true;
}

// The parameters in front of a key frame's picture hold, whatever the container says.
uint32_t CZRVDecoder::CheckSpecPara(uint8_t*& data, uint32_t& length) {
  _ZR_VDEC_VIDEO_INFO_STR_ info = {};
  const int32_t result = ZR_VDEC_CheckSpecData(decoder_, data, length, &info);
  if (result < 0) return MP_E_DECODE;
  if (result == 1) state_.reinitialise = true;
  if (info.width > kLongestSide || info.height > kLongestSide) return MP_E_DECODE;
  const Size& said = stream_.size;
  const bool agrees =
      info.padded && info.width == ((said.width + 15) & ~15u) && info.height == ((said.height + 15) & ~15u);
  if (info.width > 0 && info.height > 0) SetCodedSize(agrees ? said : Size{info.width, info.height, said.interlaced});
  stream_.high_bit_depth = info.high_bit_depth != 0;
  stream_.reordering = info.reordering;
  if (!info.headers.empty() && (stream_.starts || state_.reinitialise)) {
    stream_.completed.assign(info.headers.begin(), info.headers.end());
    Append(data, length);
  }
  return MP_OK;
}

bool CZRVDecoder::IsWanted(uint8_t* data, uint32_t* length) {
  const Mode mode = state_.mode;
  if (mode == kDecodeNothing && !stream_.record.frame.sent_again) return false;
  if (IsKeyFrame()) return true;
  if ((state_.need_key || mode == kDecodeKeyFrames) && !ChecFrameDecode(data, *length)) return false;

  const bool by_layers = mode == kDropFirstLayers || mode == kDropMoreLayers || mode == kDropMoreLayers5;
  if (stream_.layered && nature_.has_layers && by_layers) {
    return DoSkipping(data, length, mode == kDropFirstLayers ? 1 : 2) && *length > 0;
  }
  if (by_layers || mode == kDecodeAllAtAnySpeed) return true;
  if (!OnlyKeysKeepUp(state_.speed, stream_.record.frame.frame_rate, stream_.size.Samples())) return true;
  if (ChecFrameDecode(data, *length)) return true;
  // Those that overtake a picture give it its number and, in some containers, its time.
  const bool overtakes = !stream_.reordering.is_stated || stream_.reordering.stated > 0;
  if (stream_.record.frame.type == kFrameB && overtakes) return true;
  // In an ordinary stream later frames refer to this one.
  if (!state_.smart) state_.need_key = true;
  return false;
}

// A smart stream decodes without the P frames that nothing refers to.
bool CZRVDecoder::ChecFrameDecode(const uint8_t* data, uint32_t length) const {
  if (!state_.smart) return false;
  uint32_t type = kSmartReferenceP;
  return ChecSmartFrameType(data, length, &type) != MP_OK || type != kSmartPlainP;
}
