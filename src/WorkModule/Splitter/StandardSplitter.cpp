#include "src/WorkModule/Splitter/StandardSplitter.h"

#include <algorithm>
#include <new>

#include "demux/payload/PrivateFrames.h"
#include "demux/payload/SmartFrame.h"

namespace {

enum VideoFlags : uint32_t { kWithoutSound = 2, kSmartStream = 4 };
enum AimKind : uint32_t { kAimForward = 2, kAimReverse = 4 };
constexpr uint32_t kMaxBigIFrame = 4u << 20;

}  // namespace

uint32_t CStandardSplitter::RegisterPreRecordCallBack(MP_PreRecordCB function, void* user, uint32_t start) {
  return pre_record_.Register(function, user, start, smart_);
}

uint32_t CStandardSplitter::RegisterRunTimeInfoCB(MP_RunTimeInfoCB function, void* user) {
  Set([=](Settings& settings) { settings.run_time_info = {function, user}; });
  return MP_OK;
}

uint32_t CStandardSplitter::GetChanIndex(uint32_t* index) {
  *index = stream_index_;
  return MP_OK;
}

void CStandardSplitter::Report() {
  if (unreadable_ && frame_.encryption != 0) {
    constexpr MP_RUNTIME_INFO kUnreadable = {1, 1, 0, 0, 5};
    Tell(Setting(&Settings::run_time_info), kUnreadable);
  }
  if (frame_.kind != kIdmxPrivate) {
    if (frame_.codec != 0 && (!unreadable_ || frame_.encryption != 0)) ReportEncryption();
    return;
  }
  if (frame_.length == 0) return;
  if (private_.type == kPrivateWatermark) {
    _MP_FRAME_INFO_ watermark = {};
    watermark.watermark = frame_.data;
    watermark.watermark_length = frame_.length;
    Tell(Setting(&Settings::watermark), watermark);
  }
  if (private_.type == Setting(&Settings::addition_data).type) TellAdditionData();
}

// Type 0 tells of every change, the others only of the first encrypted frame.
void CStandardSplitter::ReportEncryption() {
  const auto callback = Setting(&Settings::encrypt_type);
  uint32_t& told = frame_.kind == kIdmxVideo ? told_video_ : told_audio_;
  const bool news = callback.type == 0 ? frame_.encryption != told : frame_.encryption != 0 && told == 0;
  if (!callback.function || !news) return;
  told = frame_.encryption;
  const _MP_ENCRYPT_INFO_ info = {told_video_, told_audio_, Setting(&Settings::key).set};
  Tell(callback, info);
}

bool CStandardSplitter::IsKeptFromDecoder() const {
  if (frame_.kind == kIdmxAudio) return video_.frame.video_flags & kWithoutSound;
  const auto callback = Setting(&Settings::addition_data);
  return callback.function && callback.type == private_.type;
}

uint32_t CStandardSplitter::InputDataToList() {
  list_path_ = true;
  if (frame_.kind == kIdmxVideo && IsSmart() && pre_record_.IsOn()) {
    CheckSmartFrameType(frame_.data, frame_.length, &video_.frame.smart_frame_type);
  }
  return CFrontEndSplitter::InputDataToList();
}

uint32_t CStandardSplitter::SetAimFrameTime(uint32_t kind, uint32_t value, uint32_t extra) {
  if (kind != kAimForward && kind != kAimReverse) return MP_E_NOT_SUPPORTED;
  reverse_ = kind == kAimReverse;
  big_i_sent_ = false;
  return CFrontEndSplitter::SetAimFrameTime(kind, value, extra);
}

bool CStandardSplitter::IsSmart() {
  if (video_.frame.video_flags & kSmartStream) smart_ = true;
  return smart_;
}

uint32_t CStandardSplitter::PushVideo() {
  if (stream_index_ > 1) return MP_OK;
  if (stream_index_ == 1) return PushFrame(kChannelSubVideo, &video_);
  if (IsSmart() && reverse_ && list_path_) {
    if (video_.frame_type == kFrameI) {
      FillupBigIFrame(&video_, frame_.data, frame_.length);
      big_i_sent_ = true;
    } else {
      uint32_t type = 0;
      if (big_i_sent_) CheckSmartFrameType(frame_.data, frame_.length, &type);
      if (!big_i_sent_ || type == kSmartRefersToKey) RepeatBigIFrame();
    }
  }
  return PushFrame(kChannelVideo, &video_);
}

void CStandardSplitter::RepeatBigIFrame() {
  if (big_i_.empty()) return;
  VIDEO_DEC_PARA record = big_i_record_;
  Push(kChannelVideo, frame_.codec, big_i_.data(), static_cast<uint32_t>(big_i_.size()), &record);
  big_i_sent_ = true;
}

uint32_t CStandardSplitter::CheckSmartFrameType(const uint8_t* data, uint32_t length, uint32_t* type) {
  if (!data || length == 0 || !type) return MP_E_PARAMETER;
  const SmartFrame found = zelvo::SmartFrameType({data, length}, zelvo::StartCodes::kFourBytes);
  if (found == kSmartNone) return MP_E_PARAMETER;
  *type = found;
  return MP_OK;
}

uint32_t CStandardSplitter::FillupBigIFrame(const VIDEO_DEC_PARA* record, const uint8_t* data, uint32_t length) {
  if (!record || !data || length == 0) return MP_E_PARAMETER;
  const uint32_t size = std::min(length, kMaxBigIFrame);
  try {
    big_i_.reserve(size);
  } catch (const std::bad_alloc&) {
    return MP_E_ORDER;
  }
  big_i_.assign(data, data + size);
  big_i_record_ = *record;
  return MP_OK;
}

uint32_t CStandardSplitter::ResetModual() {
  smart_ = reverse_ = list_path_ = big_i_sent_ = false;
  big_i_.clear();
  told_video_ = told_audio_ = 0;
  return CFrontEndSplitter::ResetModual();
}
