/*
 * Sends the first two video streams to channels of their own, tells the application's callbacks of
 * encryption, watermarks and private data, and keeps the latest key frame for repetition.
 * FillupBigIFrame stores that frame in big_i_ and its record beside it. PushVideo repeats it in
 * reverse play, which takes both reverse_ from SetAimFrameTime and list_path_ from
 * InputDataToList. TakeReference stores one ahead of time and sets reference_due_, which PushVideo
 * or the two-argument SplitData uses up once.
 */
#include "src/WorkModule/Splitter/StandardSplitter.h"

#include <algorithm>
#include <new>
#include <utility>

#include "demux/payload/PrivateFrames.h"
#include "demux/payload/SmartFrame.h"

namespace {

constexpr uint32_t kMaxBigIFrame = 4u << 20;

}  // namespace

uint32_t CStandardSplitter::RegisterPreRecordCallBack(MP_PreRecordCB function, void* user, uint32_t start) {
  // smart_ reflects the frames seen so far, and Register accepts kNoStart only when it is true.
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
  // Not an alternative to the branch above: a watermark is told here as well if its type is the
  // one asked for.
  if (private_.type == Setting(&Settings::addition_data).type) TellAdditionData();
}

// Type 0 tells of every change, the others only of the first encrypted frame.
void CStandardSplitter::ReportEncryption() {
  const auto callback = Setting(&Settings::encrypt_type);
  uint32_t& told = frame_.kind == kIdmxVideo ? told_video_ : told_audio_;
  // For encryption values 0, 2, 2, 0, type 0 tells of the first 2 and of the last 0, other types
  // of the first 2 only.
  const bool news = callback.type == 0 ? frame_.encryption != told : frame_.encryption != 0 && told == 0;
  // Without a callback nothing is noted as told, so one that is registered later still hears of
  // the present state.
  if (!callback.function || !news) return;
  told = frame_.encryption;
  const _MP_ENCRYPT_INFO_ info = {told_video_, told_audio_, Setting(&Settings::key).set};
  Tell(callback, info);
}

bool CStandardSplitter::IsKeptFromDecoder() const {
  // For sound, the record of the latest video frame decides.
  if (frame_.kind == kIdmxAudio) return video_.frame.video_flags & kWithSmartTime;
  const auto callback = Setting(&Settings::addition_data);
  return callback.function && callback.type == private_.type;
}

uint32_t CStandardSplitter::InputDataToList() {
  list_path_ = true;
  // CPreRecord::TakeStart looks at the smart type in the record. IsSmart stands before IsOn so
  // that smart_ is set even while pre-recording is off.
  if (frame_.kind == kIdmxVideo && IsSmart() && pre_record_.IsOn()) {
    CheckSmartFrameType(frame_.data, frame_.length, &video_.frame.smart_frame_type);
  }
  return CFrontEndSplitter::InputDataToList();
}

uint32_t CStandardSplitter::SetAimFrameTime(uint32_t kind, uint32_t value, uint32_t extra) {
  // A refused kind leaves the play direction as it was.
  if (kind != kFromAim && kind != kUpToAim) return MP_E_NOT_SUPPORTED;
  reverse_ = kind == kUpToAim;
  return CFrontEndSplitter::SetAimFrameTime(kind, value, extra);
}

bool CStandardSplitter::IsSmart() {
  if (video_.frame.video_flags & kSmartStream) smart_ = true;
  return smart_;
}

uint32_t CStandardSplitter::PushVideo() {
  // Frames of a third or later stream are dropped, and the caller is told that all went well.
  if (stream_index_ > 1) return MP_OK;
  if (stream_index_ == 1) return PushFrame(kChannelSubVideo, &video_);
  if (std::exchange(reference_due_, false)) RepeatBigIFrame();
  if (reverse_ && list_path_) {
    uint32_t type = 0;
    if (IsSmart()) CheckSmartFrameType(frame_.data, frame_.length, &type);
    if (video_.frame_type == kFrameI) FillupBigIFrame(&video_, frame_.data, frame_.length);
    // Earlier pictures refer to another one.
    const bool is_behind = IsEarlier(big_i_record_.frame.time_stamp, video_.frame.time_stamp);
    // With a key frame of time 1000 kept, a P frame at 1400 that refers to its key frame has it
    // sent first; one at 900 goes alone.
    if (type == kSmartRefersToKey && is_behind) RepeatBigIFrame();
  }
  return PushFrame(kChannelVideo, &video_);
}

void CStandardSplitter::RepeatBigIFrame() {
  if (big_i_.empty()) return;
  // A copy goes out, so the kept record stays as it is for the next repetition.
  VIDEO_DEC_PARA record = big_i_record_;
  Push(kChannelVideo, frame_.codec, big_i_.data(), static_cast<uint32_t>(big_i_.size()), &record);
}

uint32_t CStandardSplitter::TakeReference(uint8_t* data, uint32_t length) {
  uint32_t left = length;
  const auto take = [&] {
    if (left == 0) return TakeFrame(nullptr, kIdmxEndOfData, &left);
    return TakeFrame(data + length - left, left, &left);
  };
  // It may be known to be whole only at the end.
  for (bool ended = false; !ended;) {
    // At most two rounds: the first uses up the data, the second runs with nothing left, which
    // makes take report the end and brings out a frame still being gathered.
    ended = left == 0;
    while (take() == MP_OK) {
      if (frame_.kind != kIdmxVideo || stream_index_ != 0 || video_.frame_type != kFrameI) continue;
      reference_due_ = FillupBigIFrame(&video_, frame_.data, frame_.length) == MP_OK;
      return reference_due_ ? uint32_t{MP_OK} : uint32_t{MP_E_NO_MEMORY};
    }
    left = 0;
  }
  return MP_E_SPLIT;
}

uint32_t CStandardSplitter::SplitData(_MP_DATA_* in, _MP_DATA_* out) {
  // The exchange comes last, so a call with missing arguments doesn't use up the reference.
  if (!in || !out || !in->info || !std::exchange(reference_due_, false)) return CFrontEndSplitter::SplitData(in, out);
  *static_cast<uint32_t*>(in->info) = 0;
  // The output points into big_i_ and video_ themselves, so it holds only until either is changed.
  video_ = big_i_record_;
  *out = {big_i_.data(), static_cast<uint32_t>(big_i_.size()), &video_};
  return MP_OK;
}

uint32_t CStandardSplitter::ResetSplit() {
  reference_due_ = false;
  return CFrontEndSplitter::ResetSplit();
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
  // Of a longer key frame only the first 4 MiB are kept.
  const uint32_t size = std::min(length, kMaxBigIFrame);
  try {
    // Reserving first means that the assignment below needs no new memory, so a failure leaves the
    // former key frame and its record intact.
    big_i_.reserve(size);
  } catch (const std::bad_alloc&) {
    return MP_E_ORDER;
  }
  big_i_.assign(data, data + size);
  big_i_record_ = *record;
  // Marks only the kept copy, so that a repetition can be told from the frame itself.
  big_i_record_.frame.sent_again = 1;
  return MP_OK;
}

uint32_t CStandardSplitter::ResetModual() {
  // ResetSplit clears only reference_due_; the play direction, the smart state and the key frame
  // last until here.
  smart_ = reverse_ = list_path_ = reference_due_ = false;
  big_i_.clear();
  told_video_ = told_audio_ = 0;
  return CFrontEndSplitter::ResetModual();
}
