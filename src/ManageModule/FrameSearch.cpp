#include "src/ManageModule/FrameSearch.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "src/ManageModule/Decoder.h"
#include "src/ManageModule/Renderer.h"
#include "src/ManageModule/Source.h"
#include "src/ManageModule/Splitter.h"

namespace {

constexpr uint32_t kNoMoreData = 0xFFFFFFFF;
constexpr uint32_t kFruitlessSplits = 100000;

}  // namespace

FrameSearch::FrameSearch(CSource& source, CSplitter& splitter, CDecoder& decoder, CRenderer& renderer, Aim aim,
                         Options options, std::function<void()> show)
    : source_(source),
      splitter_(splitter),
      decoder_(decoder),
      renderer_(renderer),
      aim_(aim),
      options_(options),
      show_(std::move(show)),
      kept_(options.kept ? *options.kept : own_) {}

uint32_t FrameSearch::Run() {
  if (const uint32_t result = source_.SendBigIFrame()) return result;
  for (KeptPictures::AnalysisFrame& frame : options_.earlier) TakeAnalysis(frame.Data());
  while (!IsComplete() && failure_ == MP_OK) {
    const uint32_t read = Read();
    if (found_ && read != MP_OK) break;
    if (read == MP_E_END_OF_DATA) {
      Finish();
      break;
    }
    if (read != MP_OK) return read;
    while (!IsComplete() && failure_ == MP_OK && SplitAndDecode()) {
    }
  }
  ShowFound();
  if (options_.read_by_splitter) splitter_.ResetSPFirstIFrameNum();
  return found_ ? uint32_t{MP_OK} : failure_;
}

void FrameSearch::ReadBeginning() {
  constexpr uint32_t kMostFrames = 50;  // a file may have no sound
  uint32_t frames = 0;
  bool heard = options_.read_by_splitter;  // its header tells of the sound
  const auto goes_on = [&] { return frames < (heard ? 1 : kMostFrames); };
  while (goes_on() && Read() == MP_OK) {
    for (_MP_DATA_ frame = {}; goes_on() && Split(&frame) == MP_OK; frame = {}) {
      const uint32_t channel = splitter_.PulledChannel(kChannelVideo);
      heard |= channel == kChannelAudio;
      if (channel != kChannelVideo || !frame.data || frames++ > 0) continue;
      ChooseDecoder();
      RENDER_PARA description = {};
      _MP_DATA_ decoded = {nullptr, 0, &description};
      decoder_.DecodeData(&frame, &decoded, kChannelVideo);
    }
  }
}

std::optional<uint32_t> FrameSearch::FirstKeyTime() {
  while (Read() == MP_OK) {
    for (_MP_DATA_ frame = {}; Split(&frame) == MP_OK; frame = {}) {
      const auto* const record = static_cast<const VIDEO_DEC_PARA*>(frame.info);
      if (!frame.data || !record || splitter_.PulledChannel(kChannelVideo) != kChannelVideo) continue;
      // Of smart-coded video the source goes to such a picture itself.
      if (record->frame_type == kFrameI || options_.smart) return record->frame.time_stamp;
    }
  }
  return std::nullopt;
}

std::deque<KeptPictures::AnalysisFrame> FrameSearch::ReadAnalysis(uint32_t end, uint64_t most) {
  for (uint64_t taken = 0; taken < most && Read() == MP_OK; taken += consumed_) {
    for (_MP_DATA_ frame = {}; Split(&frame) == MP_OK; frame = {}) {
      if (!frame.data || !frame.info) continue;
      const StageChannel channel = splitter_.PulledChannel(kChannelVideo);
      if (channel == kChannelPrivate) own_.AddAnalysis(frame);
      const bool is_picture = channel == kChannelVideo;
      if (is_picture && !IsEarlier(static_cast<const VIDEO_DEC_PARA*>(frame.info)->frame.time_stamp, end)) {
        return std::move(own_.Analysis());
      }
    }
  }
  return std::move(own_.Analysis());
}

// The first end of the data lets the splitter hand out what it still holds, the second one ends the search.
uint32_t FrameSearch::Read() {
  if (ended_ || (options_.read_by_splitter && reads_ > 0)) return MP_E_END_OF_DATA;
  PullRequest request = {PullRequest::kRead, consumed_};
  _MP_DATA_ data = {nullptr, 0, &request};
  const uint32_t result = source_.ReadData(&data, kChannelVideo);
  const bool stuck = result == MP_OK && reads_ > 1 && consumed_ == 0 && data.length == data_length_;
  if (result == MP_E_END_OF_DATA || stuck) {
    ended_ = true;
    consumed_ = 0;
    data_ = {nullptr, kNoMoreData, nullptr};
    return reads_ == 0 ? MP_E_END_OF_DATA : MP_OK;
  }
  if (result != MP_OK) return result;
  ++reads_;
  consumed_ = 0;
  data_ = data;
  data_length_ = data.length;
  return MP_OK;
}

// False when the data gives no more frames.
bool FrameSearch::SplitAndDecode() {
  _MP_DATA_ frame = {};
  if (Split(&frame) != MP_OK) return false;
  const StageChannel channel = splitter_.PulledChannel(kChannelVideo);
  if (found_ && channel != kChannelPrivate) {
    decoder_.GetInterleaver().HoldAll();
    splitter_.OutputFrameData();
    next_is_read_ = frame.data && channel == kChannelVideo;
    return true;
  }
  if (!frame.data) {
    // Some files call pictures key frames that none can begin with.
    const bool is_false_key = options_.read_by_splitter && splits_ == 1 && !options_.may_be_later;
    if (is_false_key) failure_ = MP_E_NOT_FOUND;
    return true;
  }
  switch (channel) {
    case kChannelVideo:
      ChooseDecoder();
      Decode(frame);
      break;
    case kChannelPrivate:
      TakeAnalysis(frame);
      break;
    default:
      break;
  }
  return true;
}

uint32_t FrameSearch::Split(_MP_DATA_* frame) {
  uint32_t taken = 0;
  _MP_DATA_ in = {data_.data, data_.length, &taken};
  if (options_.read_by_splitter) {
    // The frame that the source named first, then those that follow it.
    frame->length = splits_++ == 0;
    return splitter_.SplitData(&in, frame, kChannelVideo);
  }
  const uint32_t result = splitter_.SplitData(&in, frame, kChannelVideo);
  if (ended_) return result;
  taken = std::min(taken, data_.length);
  data_.data += taken;
  data_.length -= taken;
  consumed_ += taken;
  splits_ = taken > 0 || frame->data ? 0 : splits_ + 1;
  // The rest of a frame, or a damaged one: more lie behind it, also when the source has read its last.
  if (result == MP_E_SPLIT && splits_ <= 1) return MP_OK;
  return splits_ > kFruitlessSplits ? MP_E_SPLIT : result;
}

void FrameSearch::TakeAnalysis(const _MP_DATA_& frame) {
  if (kept_.Most() > 1) kept_.AddAnalysis(frame);
  ShowAnalysis(frame);
}

// The renderer finds the picture of each record and each watermark by its time.
void FrameSearch::ShowAnalysis(_MP_DATA_ frame) {
  const uint32_t time = frame.info ? static_cast<const INTEL_DEC_PARA*>(frame.info)->time_stamp : 0;
  // Up to the picture on screen everything was told.
  if (aim_.on_screen && !IsEarlier(aim_.value, time)) return;
  decoder_.GetProxy(kCodecPrivateData, kChannelPrivate);
  decoder_.DecodeInputData(&frame, kChannelPrivate);
  _MP_DATA_ analysis = {};
  if (decoder_.DecodeOutputData(&analysis, kChannelPrivate) != MP_OK) return;
  renderer_.InputAnalysis(analysis.data, analysis.length, time, kChannelVideo);
}

// The header of a file may name another codec than its frames have.
void FrameSearch::ChooseDecoder() {
  const uint32_t codec = splitter_.PulledCodec(kChannelVideo);
  if (codec != kCodecNone) decoder_.GetProxy(codec, kChannelVideo);
}

void FrameSearch::Decode(_MP_DATA_& frame) {
  auto* const record = static_cast<VIDEO_DEC_PARA*>(frame.info);
  const uint32_t frame_type = record ? record->frame_type : 0;
  if (record) record->approach = ApproachOf(record->frame);

  RENDER_PARA description = {};
  _MP_DATA_ decoded = {nullptr, 0, &description};
  uint32_t result = decoder_.DecodeData(&frame, &decoded, kChannelVideo);
  // Where a second field has a number of its own, that stands for the picture which began with the number before.
  if (result == MP_E_NEED_MORE_DATA && record && aim_.type == MP_POS_FRAME && DistanceTo(record->frame) == 1) {
    aim_.or_before = true;
  }
  if (result == MP_E_NO_PICTURE) Pass(record->frame);
  if (result == MP_OK || result == MP_E_MORE_OUTPUT) TakeOutput(decoded, frame_type);
  while (result == MP_E_MORE_OUTPUT && !found_ && failure_ == MP_OK) {
    decoded = {nullptr, 0, &description};
    result = decoder_.DecodeOutputData(&decoded, kChannelVideo);
    if (result == MP_E_MORE_OUTPUT) TakeOutput(decoded, frame_type);
  }
}

// The decoder's output is up to three pictures, one behind the other, with the description of the first.
void FrameSearch::TakeOutput(const _MP_DATA_& decoded, uint32_t frame_type) {
  RENDER_PARA description = *static_cast<const RENDER_PARA*>(decoded.info);
  if (!decoded.data || description.sent_again) return;
  const bool surface = description.type == kRenderSurface;
  const uint64_t size = surface ? decoded.length : uint64_t{description.width} * description.height * 3 / 2;
  if (size == 0 && !surface) {
    failure_ = MP_E_DECODE;
    return;
  }
  const uint64_t count =
      surface ? 1 : std::min<uint64_t>(description.b_picture_count + uint64_t{1}, decoded.length / size);
  const uint32_t frame_ms = MsPerFrame(description.frame_rate);
  if (!(description.frame_rate > 0)) description.frame_rate = 25.0f;

  std::vector<Picture> pictures;
  for (uint32_t i = 0; i < count; ++i) {
    Picture& picture = pictures.emplace_back();
    picture.data = decoded.data + i * size;
    picture.size = static_cast<uint32_t>(size);
    picture.description = description;
    picture.description.frame_number += i;
    if (description.container_frame_number != 0) picture.description.container_frame_number += i;
    picture.description.time_stamp += i * frame_ms;
  }
  if (TakeByDecodeType(pictures, frame_type)) return;
  for (const Picture& picture : pictures) Take(picture);
}

// Decoding that leaves pictures out never gives some numbers; what stands for them is shown. False when the
// ordinary rules hold.
bool FrameSearch::TakeByDecodeType(const std::vector<Picture>& pictures, uint32_t frame_type) {
  if (aim_.type == MP_POS_RATIO || pictures.empty()) return false;
  const RENDER_PARA& first = pictures[0].description;
  const int32_t distance = DistanceTo(first);
  const int32_t frame = aim_.type == MP_POS_FRAME ? 1 : static_cast<int32_t>(MsPerFrame(first.frame_rate));
  if (options_.decode_type == kTypeKeyFrames) {
    bool shown = true;
    if (options_.smart) {
      shown = aim_.type != MP_POS_FRAME || distance <= 0;
    } else if (options_.reverse && !options_.read_by_splitter) {
      shown = first.key_frame && distance < frame;
    }
    if (shown) {
      for (const Picture& picture : pictures) Show(picture);
    }
    return true;
  }
  if (frame_type != kFrameTwoB) return false;
  if (options_.decode_type == kTypeSkipTwoB && pictures.size() == 1 && distance >= 0 && distance <= 2 * frame) {
    Show(pictures[0]);
    return true;
  }
  if (options_.decode_type == kTypeSkipOneB && pictures.size() == 2 && distance == 2 * frame) {
    Show(pictures[1]);
    return true;
  }
  return false;
}

VIDEO_DEC_PARA::Approach FrameSearch::ApproachOf(const RENDER_PARA& frame) const {
  if (aim_.type == MP_POS_RATIO || options_.decode_type != kTypeAll) return VIDEO_DEC_PARA::kArrived;
  const int32_t distance = DistanceTo(frame);
  if (distance <= 0) return VIDEO_DEC_PARA::kArrived;
  // Pictures give others their numbers and times when they overtake them.
  constexpr int32_t kMostOvertaken = 17;
  const int32_t near = kMostOvertaken + static_cast<int32_t>(kept_.Most());
  const auto unit = aim_.type == MP_POS_FRAME ? 1 : static_cast<int32_t>(MsPerFrame(frame.frame_rate));
  return distance > near * unit && !options_.decodes_all ? VIDEO_DEC_PARA::kFar : VIDEO_DEC_PARA::kNear;
}

// Should the next picture lie behind the aim, this one is searched for. What was kept before it isn't the last any
// more.
void FrameSearch::Pass(const RENDER_PARA& frame) {
  const int32_t distance = DistanceTo(frame);
  if (distance >= passed_distance_) return;
  passed_distance_ = distance;
  passed_ = {aim_.type, aim_.value - static_cast<uint32_t>(distance), aim_.or_before};
  if (options_.read_by_splitter) passed_ = {MP_POS_FRAME, frame.frame_number, true};
  kept_.Clear();
}

int32_t FrameSearch::DistanceTo(const RENDER_PARA& description) const {
  const uint32_t at = aim_.type == MP_POS_FRAME ? description.frame_number : description.time_stamp;
  return static_cast<int32_t>(aim_.value - at);
}

void FrameSearch::Take(const Picture& picture) {
  if (failure_ != MP_OK) return;
  if (found_) return following_.push_back(picture);
  const int32_t distance = aim_.type == MP_POS_RATIO ? 0 : DistanceTo(picture.description);
  if (!first_time_) {
    first_time_ = picture.description.time_stamp;
    if (distance < 0 && !options_.may_be_later) {
      failure_ = MP_E_NOT_FOUND;
      return;
    }
  }
  if (distance == 0) {
    Show(picture);
  } else if (distance < 0) {
    const bool wants_before = aim_.type == MP_POS_TIME || aim_.or_before;
    if (wants_before && !kept_.IsEmpty()) {
      ShowKept();
      Take(picture);
    } else if (wants_before && passed_) {
      failure_ = MP_E_NOT_FOUND;
    } else {
      Show(picture);
    }
  } else if (picture.description.type == kRenderSurface) {
    Pass(picture.description);
  } else if (distance < passed_distance_) {
    kept_.Add(picture.description, picture.data, picture.size);
  }
}

void FrameSearch::Show(const Picture& picture) {
  found_ = true;
  if (aim_.on_screen) {
    if (DistanceTo(picture.description) < 0) Take(picture);
    return;
  }
  shown_.push_back(picture);
}

// What belongs to a picture may follow it in the file, up to the next picture. Files that their splitters read have no
// such data.
bool FrameSearch::IsComplete() const {
  return found_ && (next_is_read_ || options_.read_by_splitter);
}

void FrameSearch::ShowFound() {
  for (Picture& picture : shown_) {
    picture.description.block = nullptr;
    renderer_.DirectPlay(picture.data, picture.size, &picture.description, kChannelVideo);
    show_();
  }
  for (Picture& picture : following_) {
    renderer_.InputData(picture.data, picture.size, &picture.description, kChannelVideo);
  }
  if (was_kept_) kept_.Recycle(*std::exchange(was_kept_, std::nullopt));
}

void FrameSearch::ShowKept() {
  was_kept_ = kept_.TakeLast();
  Show({was_kept_->data.Data(), was_kept_->size, was_kept_->description});
}

void FrameSearch::ShowLastKept() {
  ShowKept();
  const RENDER_PARA& picture = was_kept_->description;
  const uint32_t end = picture.time_stamp + MsPerFrame(picture.frame_rate) / 2;
  for (KeptPictures::AnalysisFrame& frame : kept_.Analysis()) {
    if (IsEarlier(end, frame.record.time_stamp)) continue;
    ShowAnalysis(frame.Data());
  }
  ShowFound();
}

// No more data: the decoder gives what it held back for its order, and if the aim lies behind that too, the
// last picture is shown.
void FrameSearch::Finish() {
  for (int i = 0; i < 32 && !found_ && failure_ == MP_OK; ++i) {
    RENDER_PARA description = {};
    _MP_DATA_ decoded = {nullptr, kNoMoreData, &description};
    const uint32_t result = decoder_.DecodeOutputData(&decoded, kChannelVideo);
    if (result != MP_OK && result != MP_E_MORE_OUTPUT) break;
    TakeOutput(decoded, 0);
  }
  if (!found_ && !aim_.or_none && !kept_.IsEmpty()) ShowKept();
  if (!found_ && failure_ == MP_OK && !aim_.or_none && passed_) failure_ = MP_E_NOT_FOUND;
  if (!found_ && failure_ == MP_OK) failure_ = MP_E_END_OF_DATA;
}
