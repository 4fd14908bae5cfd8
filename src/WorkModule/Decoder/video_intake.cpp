#include <new>

#include "src/WorkModule/Decoder/FrameChoice.h"
#include "src/WorkModule/Decoder/ZRVDecoder.h"

// Which frames are decoded, and with what.

namespace {

constexpr uint32_t kLongestSide = 16384;
constexpr uint64_t kLargePicture = 2000001;  // samples

}  // namespace

uint32_t CZRVDecoder::DecodeFrame(uint8_t* data, uint32_t length, void* info) {
  if (!data || length == 0 || !info) return OutputData();
  if (hardware_failed_ && engine_ == kHardware) return MP_E_DECODE;
  if (HasBlockHeader(codec_, data, length)) {
    data += kBlockHeaderSize;
    length -= kBlockHeaderSize;
  }
  auto* record = static_cast<VIDEO_DEC_PARA*>(info);
  ChangeSmartFrameType(data, length, record);
  if (aim_mode_ == kDropBehind) {
    CMPLock codec(codec_mutex_);
    if (Starts(record->frame)) DecodeLeadingFrames();
  }
  return TakeFrame(data, length, record, false);
}

uint32_t CZRVDecoder::TakeFrame(uint8_t* data, uint32_t length, VIDEO_DEC_PARA* record, bool again) {
  if (!WaitForRoom()) return MP_E_DECODE;

  CMPLock codec(codec_mutex_);
  if (const uint32_t result = Prepare(data, length, record); result != MP_OK) return result;
  if (again) {
    stream_.hidden = IsKeyFrame();
  } else if (aim_mode_ == kDropBehind && codec_ == kCodecH264) {
    stream_.leading.Follow({data, length}, *record, stream_.starts);
  }
  // B frames may lie before the aim when their anchor doesn't, but not those of the next one.
  if (stream_.anchors_behind_aim > 1) return MP_OK;
  if (IsWanted(data, &length)) {
    if (const uint32_t result = PrepareEngine(); result != MP_OK) return result;
    const uint32_t pictures = VDecodeFrame(data, length);
    if (pictures == 0 && engine_ == kHardware) OutputDataHardError();
  } else if (mode_ != kDecodeKeyFrames) {
    return MP_E_DECODE;
  }
  codec.Leave();
  return IsThreaded() ? uint32_t{MP_OK} : OutputData();
}

// Reverse play has come to the end of a group of pictures.
void CZRVDecoder::DecodeLeadingFrames() {
  CMPLock codec(codec_mutex_);
  std::vector<LeadingFrames::Frame> frames = stream_.leading.EndGroup();
  has_leading_ = stream_.leading.IsWaiting();
  if (!IsReordering()) return;
  for (LeadingFrames::Frame& frame : frames) {
    if (need_key_ || Interrupted()) return;
    TakeFrame(frame.data.data(), static_cast<uint32_t>(frame.data.size()), &frame.record, true);
  }
}

// For the caller, who places the picture himself: it goes to out instead of the renderer.
uint32_t CZRVDecoder::DecodeFrame(_MP_DATA_* in, _MP_DATA_* out) {
  if (!in || !out || !in->data || in->length == 0 || !in->info || !out->info) return MP_E_PARAMETER;
  if (codec_ == kCodecPrivateH264 && engine_ == kHardware) return MP_E_NOT_SUPPORTED;
  uint8_t* data = in->data;
  uint32_t length = in->length;
  if (HasBlockHeader(codec_, data, length)) {
    data += kBlockHeaderSize;
    length -= kBlockHeaderSize;
  }
  auto* record = static_cast<VIDEO_DEC_PARA*>(in->info);
  ChangeSmartFrameType(data, length, record);

  CMPLock codec(codec_mutex_);
  if (const uint32_t result = Prepare(data, length, record); result != MP_OK) return result;
  const bool skippable = !IsKeyFrame() && (need_key_ || mode_ == kDecodeKeyFrames);
  if (mode_ == kDecodeNothing || (skippable && !ChecFrameDecode(data, length))) return MP_E_DECODE;
  if (const uint32_t result = PrepareEngine(); result != MP_OK) return result;

  pulled_ = true;
  // Whatever play has left behind is from another place in the stream.
  if (IsThreaded()) ZR_VDEC_OperateDecodeThreads(decoder_, kVdecFlush);
  {
    CMPLock output(output_mutex_);
    ring_.Drop();
  }
  const uint32_t decoded = VDecodeFrame(data, length);
  if (IsThreaded()) ZR_VDEC_OperateDecodeThreads(decoder_, kVdecFlush);
  pulled_ = false;

  CMPLock output(output_mutex_);
  PictureSlot* slot = ring_.Oldest();
  if (!slot || slot->pictures == 0 || (slot->hidden && !IsReordering())) {
    if (decoded == 0 && engine_ == kHardware) OutputDataHardError();
    ring_.Drop();
    return MP_E_DECODE;
  }
  const RENDER_PARA description = Describe(*slot, 0);
  if (IsReordering()) {
    slot->description = description;
    b_frames_.InputData(*slot);
    ring_.Release();
    return GiveReordered(false, out);
  }
  *static_cast<RENDER_PARA*>(out->info) = description;
  out->data = slot->surface ? slot->surface : slot->picture.Data();
  out->length = slot->pictures * slot->length;
  ring_.Release();
  return MP_OK;
}

// Pictures that the renderer has no room for hold up those behind them.
bool CZRVDecoder::WaitForRoom() {
  if (!IsThreaded()) return true;
  const auto has_room = [this] { return ring_.Pending() <= threads_ || reinitialise_; };
  WaitUntil([&] {
    if (has_room() || Interrupted()) return true;
    OutputData();
    return has_room();
  });
  return has_room();
}

uint32_t CZRVDecoder::Prepare(uint8_t*& data, uint32_t& length, VIDEO_DEC_PARA* record) {
  if (const uint32_t result = CreateHandle(); result != MP_OK) return result;
  RENDER_PARA& frame = record->frame;
  if (codec_ == kCodecMjpeg && (frame.width == 0 || frame.height == 0)) {
    _ZR_VDEC_VIDEO_INFO_STR_ info = {};
    if (ZR_VDEC_CheckSpecData(decoder_, data, length, &info) < 0) return MP_E_DECODE;
    frame.width = info.width;
    frame.height = info.height;
  }
  if (const uint32_t result = CheckDecPara(record); result != MP_OK) return result;
  if (engine_ != kSoftware) return MP_OK;
  // The player may just have left the hardware.
  if (const uint32_t result = CreateHandle(); result != MP_OK) return result;
  if (!IsKeyFrame()) return MP_OK;
  if (codec_ == kCodecH264 && stream_.starts && !ForgetsReferences(data, length)) reinitialise_ = true;
  if (codec_ == kCodecH264) SupplyParameterSets(data, length);
  const uint32_t result = CheckSpecPara(data, length);
  if (result != MP_OK) need_key_ = true;
  return result;
}

// Key frames of open groups often come without them, and a new codec instance knows none.
void CZRVDecoder::SupplyParameterSets(uint8_t*& data, uint32_t& length) try {
  if (std::vector<uint8_t> sets = ParameterSetsOf(data, length); !sets.empty()) {
    stream_.parameter_sets = std::move(sets);
  } else if (stream_.starts || reinitialise_) {
    stream_.completed = stream_.parameter_sets;
    stream_.completed.insert(stream_.completed.end(), data, data + length);
    data = stream_.completed.data();
    length = static_cast<uint32_t>(stream_.completed.size());
  }
} catch (const std::bad_alloc&) {
  // The frame goes to the codec as it came.
}

uint32_t CZRVDecoder::CreateHandle() {
  // An image tells its size only through the codec.
  if (decoder_ || (engine_ == kHardware && codec_ != kCodecMjpeg)) return MP_OK;
  switch (ZR_VDEC_CreateHandle(codec_, &decoder_)) {
    case kVdecOk:
      return MP_OK;
    case kVdecNotSupported:
      return MP_E_NOT_SUPPORTED;
    default:
      return MP_E_NO_MEMORY;
  }
}

uint32_t CZRVDecoder::CheckDecPara(VIDEO_DEC_PARA* record) {
  if (!record || record->b_picture_count > 2) return MP_E_PARAMETER;
  RENDER_PARA& frame = record->frame;
  if (frame.type < kFrameI || frame.type > kFrameB) return MP_E_PARAMETER;
  if (frame.width < 96 || frame.height < 64) return MP_E_PARAMETER;
  if (frame.width > kLongestSide || frame.height > kLongestSide) return MP_E_PARAMETER;
  if (codec_ == kCodecH264) frame.height = (frame.height + 15) & ~15u;

  const Size size = {frame.width, frame.height, record->interlaced};
  if (size != stream_.size) {
    stream_.capability_pending = true;
    reinitialise_ = true;
  }
  if (engine_ == kHardware) {
    if (stream_.capability_pending) CheckCapability(size.width, size.height);
    if (codec_ == kCodecH264 && frame.type == kFrameB) SwitchDecodeEngine(kSoftware);
  }
  if (codec_ == kCodecH264 && frame.type == kFrameB && engine_ == kSoftware) reorder_ = true;
  if (size != stream_.size) {
    stream_.size = size;
    SetCodedSize(size);
  }

  VIDEO_DEC_PARA& kept = stream_.record;
  if (codec_ == kCodecPrivateH264 && kept.frame.type == kFrameTwoB && frame.type == kFrameI &&
      frame.frame_number == kept.frame.frame_number && frame.time_stamp < kept.frame.time_stamp &&
      kept.frame.time_stamp < (kept.b_picture_count + 1) * kept.frame_interval + frame.time_stamp) {
    frame.time_stamp = kept.frame.time_stamp;
  }
  FollowStart(frame);
  kept = *record;
  frame_type_ = frame.type;
  if (frame.video_flags & kSmartStream) smart_ = true;
  stream_.layered = (frame.video_flags & kLayeredStream) != 0;
  return MP_OK;
}

// Decoding begins after a reset, behind frames that were left out, and in reverse play with every group of pictures.
bool CZRVDecoder::Starts(const RENDER_PARA& frame) const {
  const bool went_back = IsEarlier(frame.time_stamp, stream_.record.frame.time_stamp);
  const bool left_out = need_key_ || mode_ == kDecodeKeyFrames;
  return frame.type == kFrameI && (frame_type_ == kNoFrame || left_out || went_back);
}

void CZRVDecoder::FollowStart(const RENDER_PARA& frame) {
  stream_.starts = Starts(frame);
  if (frame.type != kFrameB) stream_.start_time = stream_.starts ? std::optional(frame.time_stamp) : std::nullopt;
  // Pictures that are shown before the first key frame refer to what came before that.
  stream_.hidden = codec_ == kCodecH264 && stream_.start_time && IsEarlier(frame.time_stamp, *stream_.start_time);
  if (stream_.starts) stream_.anchors_behind_aim = 0;
  // A P frame is shown after its anchor, also when the clock was set back between them.
  const bool behind = aim_mode_ == kDropBehind &&
                      (IsPastAim(frame.time_stamp) || (frame.type != kFrameI && stream_.anchors_behind_aim > 0));
  if (frame.type != kFrameB) stream_.anchors_behind_aim = behind ? stream_.anchors_behind_aim + 1 : 0;
}

void CZRVDecoder::SetCodedSize(const Size& size) {
  if (size == stream_.coded) return;
  stream_.coded = size;
  reinitialise_ = true;
}

// The parameters in front of a key frame's picture hold, whatever the container says.
uint32_t CZRVDecoder::CheckSpecPara(const uint8_t* data, uint32_t length) {
  _ZR_VDEC_VIDEO_INFO_STR_ info = {};
  const int32_t result = ZR_VDEC_CheckSpecData(decoder_, data, length, &info);
  if (result < 0) return MP_E_DECODE;
  if (result == 1) reinitialise_ = true;
  if (info.width > kLongestSide || info.height > kLongestSide) return MP_E_DECODE;
  if (info.width > 0 && info.height > 0) SetCodedSize({info.width, info.height, stream_.size.interlaced});
  stream_.high_bit_depth = info.high_bit_depth != 0;
  if (codec_ == kCodecH264 && info.reorder > 1) reorder_ = true;
  return MP_OK;
}

bool CZRVDecoder::IsWanted(uint8_t* data, uint32_t* length) {
  const Mode mode = mode_;
  if (mode == kDecodeNothing) return false;
  if (IsKeyFrame()) return true;
  if ((need_key_ || mode == kDecodeKeyFrames) && !ChecFrameDecode(data, *length)) return false;

  const bool by_layers = mode == kDropFirstLayers || mode == kDropMoreLayers || mode == kDropMoreLayers5;
  if (stream_.layered && codec_ == kCodecH264 && by_layers) {
    return DoSkipping(data, length, mode == kDropFirstLayers ? 1 : 2) && *length > 0;
  }
  if (by_layers || mode == kDecodeAllAtAnySpeed) return true;
  const float speed = speed_;
  const float rate = stream_.record.frame.frame_rate;
  const bool too_fast = (speed > 4.0f && rate >= 20.0f) || (speed > 7.0f && rate > 10.0f && rate < 20.0f);
  if (!too_fast || stream_.size.Samples() < kLargePicture) return true;
  if (ChecFrameDecode(data, *length)) return true;
  // In an ordinary stream later frames refer to this one.
  if (!smart_) need_key_ = true;
  return false;
}

// A smart stream decodes without the P frames that nothing refers to.
bool CZRVDecoder::ChecFrameDecode(const uint8_t* data, uint32_t length) const {
  if (!smart_) return false;
  uint32_t type = kSmartReferenceP;
  return ChecSmartFrameType(data, length, &type) != MP_OK || type != kSmartPlainP;
}
