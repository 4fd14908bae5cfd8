#include <algorithm>

#include "common/CallbackMark.h"
#include "src/ManageModule/CalendarTime.h"
#include "src/ManageModule/FrameSearch.h"
#include "src/ManageModule/Renderer.h"
#include "src/ManageModule/Source.h"
#include "src/ManageModule/Splitter.h"
#include "src/ManageModule/player_extent.h"
#include "src/ManageModule/player_locks.h"

namespace {

_MP_POS_INFO_ Number(uint32_t number) {
  _MP_POS_INFO_ position;
  position.number = number;
  return position;
}

}  // namespace

// Not from a callback of work that would have to end first, or that moves the position itself.
bool CMPManager::MayMove() const {
  return !InDecodeCallback() && !WorkMark::IsAt(this, WorkMark::kPushing) && !(InCallback() && push_holds_ > 0);
}

uint32_t CMPManager::GetTotalFrameNum(int64_t* total) {
  _MP_MEDIA_INFO_ info = {};
  if (const uint32_t result = GetMediaInfo(&info)) return result;
  if (!info.video[0]) return MP_E_NOT_READY;
  *total = std::max<int64_t>(static_cast<int64_t>(info.video[0]->last_frame - info.video[0]->first_frame) + 1, 1);
  return MP_OK;
}

uint32_t CMPManager::GetTotalFrameTime(int64_t* total) {
  _MP_MEDIA_INFO_ info = {};
  if (const uint32_t result = GetMediaInfo(&info)) return result;
  const _MP_VIDEO_DESC_* const video = info.video[0];
  if (!video) return MP_E_NOT_READY;
  *total = static_cast<int64_t>(video->end_time - video->start_time);
  if (*total < 0) {
    const uint32_t ms = CalculateFiletimeByGolbeTime(video->absolute_start, video->absolute_end);
    *total = ms == 0 ? -1 : int64_t{ms};
  }
  return MP_OK;
}

uint32_t CMPManager::GetExtent(Extent* extent) {
  if (const uint32_t result = GetTotalFrameNum(&extent->frames)) return result;
  if (const uint32_t result = GetTotalFrameTime(&extent->time)) return result;
  if (source_->HasNumbers() || extent->time < 1) return MP_OK;
  extent->source = source_.get();
  // Nobody has counted the frames yet.
  _MP_FRAME_INFO_ frame = {};
  constexpr uint32_t kUsual = 40;
  const bool is_timed = renderer_->GetCurrentFrameInfo(&frame, kChannelVideo) == MP_OK && frame.time_per_frame > 0;
  if (extent->frames == 1) extent->frames = extent->time / (is_timed ? frame.time_per_frame : kUsual) + 1;
  return MP_OK;
}

// When so many more have been shown.
uint32_t CMPManager::TimeBehind(const _MP_FRAME_INFO_& frame, uint32_t frames) {
  Extent extent;
  const bool is_even = GetExtent(&extent) != MP_OK || extent.IsNumbered();
  return is_even ? frame.time_stamp + frames * frame.time_per_frame : extent.TimeOf(extent.NumberOf(frame) + frames);
}

bool CMPManager::IsFirstFrame(const _MP_FRAME_INFO_& frame) {
  Extent extent;
  return GetExtent(&extent) == MP_OK && extent.IsFirst(frame);
}

bool CMPManager::IsLastFrame(const _MP_FRAME_INFO_& frame) {
  Extent extent;
  // Where the clock is set back, earlier pictures have later times than the last.
  return !source_->IsClockSetBack() && GetExtent(&extent) == MP_OK && extent.IsLast(frame);
}

uint32_t CMPManager::SetPlayPosition(_MP_POS_TYPE_ type, _MP_POS_INFO_ position) {
  if (!renderer_) return MP_E_NOT_READY;
  FinishStop();
  if (!IsShowing()) return MP_E_ORDER;
  if (state_.decode_type == kTypeNothing) return MP_E_NOT_SUPPORTED;
  if (!MayMove()) return MP_E_ORDER;
  if (state_.is_file) return SetFilePosition(type, position);
  if (type == MP_POS_RATIO || !IsFileLike()) return MP_E_NOT_SUPPORTED;

  // The application pushes the data of the new position next.
  const Still still(*this);
  if (!still.IsHeld()) return MP_E_ORDER;
  if (const uint32_t result = PrePosition(type, position)) return result;
  state_.moved = true;
  return IsReverse() ? AimBackwards() : uint32_t{MP_OK};
}

uint32_t CMPManager::SetFilePosition(_MP_POS_TYPE_ type, _MP_POS_INFO_ position) {
  Extent extent;
  if (const uint32_t result = GetExtent(&extent)) return result;
  const bool by_splitter = IsReadBySplitter();
  const bool has_index = source_->HasFileIndex();
  if (!has_index && by_splitter) return MP_E_NOT_SUPPORTED;

  const uint32_t number = position.number;
  const int64_t last = extent.frames - 1;
  double ratio = 0.0;  // where in the file that is
  FrameSearch::Aim aim;
  switch (type) {
    case MP_POS_RATIO:
      ratio = position.ratio;
      if (!(ratio >= 0.0 && ratio <= 1.0)) return MP_E_PARAMETER;  // as is what is no number
      aim = {MP_POS_FRAME, static_cast<uint32_t>(position.ratio * static_cast<float>(last))};
      break;
    case MP_POS_TIME:
      // The time of files that their splitters read is only about right.
      if (number > 0 && (extent.time < 1 || (number > extent.LongestTold() && !by_splitter))) return MP_E_PARAMETER;
      ratio = std::min(number / static_cast<double>(std::max<int64_t>(extent.time, 1)), 1.0);
      aim = {MP_POS_TIME, std::min<uint32_t>(number, INT32_MAX)};  // distances to it are signed
      break;
    case MP_POS_FRAME:
      if (number > last) return MP_E_PARAMETER;
      ratio = number / static_cast<double>(std::max<int64_t>(last, 1));
      aim = {MP_POS_FRAME, number};
      break;
    default:
      return MP_E_PARAMETER;
  }
  aim.or_before = TraitsOfContainer(SystemFormat()).has_gaps;
  const bool needs_time = aim.type == MP_POS_TIME || !source_->HasNumbers();
  const bool is_lost = needs_time && source_->IsClockSetBack();
  if (is_lost && type != MP_POS_RATIO && number > 0) return MP_E_NOT_SUPPORTED;
  if (!has_index || is_lost) {
    _MP_POS_INFO_ place;
    place.ratio = static_cast<float>(ratio);
    return MoveTo(MP_POS_RATIO, place, {});
  }
  if (aim.type == MP_POS_FRAME && !extent.IsNumbered()) aim = {MP_POS_TIME, extent.TimeOf(aim.value)};
  if (!IsIndexReady()) return MP_E_END_OF_DATA;
  const uint32_t result = MoveTo(aim.type, Number(aim.value), aim);
  if (result != MP_OK && result != MP_E_ORDER) GoOnFromScreen(false);
  return result;
}

// Sends the source to a position and shows the picture at aim.
uint32_t CMPManager::MoveTo(_MP_POS_TYPE_ type, _MP_POS_INFO_ position, FrameSearch::Aim aim) {
  const Still still(*this);
  if (!still.IsHeld()) return MP_E_ORDER;
  ReadBeginning();
  if (const uint32_t result = PrePosition(type, position)) return result;
  const uint32_t shown = ProcessSetPosition(aim, type == MP_POS_FRAME ? FrameSearch::Aim{type, position.number} : aim);
  if (shown == MP_OK) RestartClock(ClockStart::kPictureOnScreen);
  const uint32_t result = PostPosition();
  return shown != MP_OK ? shown : result;
}

uint32_t CMPManager::PrePosition(_MP_POS_TYPE_ type, _MP_POS_INFO_ position) {
  if (const uint32_t result = PositionSource(type, position)) return result;
  state_.is_ahead = false;
  kept_.Clear();
  kept_.ClearAnalysis();
  LeaveEnd();
  for (const uint32_t channel : {kChannelVideo, kChannelSubVideo}) {
    decoder_->ResetDecode(channel);
    decoder_->WaitForKeyFrame(channel);
  }
  ClearBuffer();
  if (state_.is_file) splitter_->SetNextTime(TimeNear(type, position));
  return MP_OK;
}

// About when the pictures are shown that follow a position.
uint32_t CMPManager::TimeNear(_MP_POS_TYPE_ type, _MP_POS_INFO_ position) {
  if (type == MP_POS_TIME) return position.number;
  MP_FRAME_POS key = {};
  if (type == MP_POS_FRAME) {
    return source_->GetKeyFramePos(type, position.number, &key, kChannelVideo) == MP_OK ? key.time_stamp : 0;
  }
  int64_t total = 0;
  if (GetTotalFrameTime(&total) != MP_OK || total < 0) return 0;
  return static_cast<uint32_t>(position.ratio * static_cast<double>(total));
}

uint32_t CMPManager::PositionSource(_MP_POS_TYPE_ type, _MP_POS_INFO_ position) {
  if (type == MP_POS_FRAME) position.number = IndexedFrame(position.number);
  return source_->SetPosition(type, position);
}

// The number of a frame in the file's index.
uint32_t CMPManager::IndexedFrame(uint32_t frame) {
  return frame + TraitsOfContainer(SystemFormat()).first_frame;
}

// To be asked before the player is made still: that costs the pictures on their way, also when nothing follows.
bool CMPManager::IsIndexReady() {
  FILEINDEX_INFO key = {};
  return source_->GetFileIndexInfo(MP_POS_TIME, 0, &key, kChannelVideo) == 1;
}

// Splitter and decoder are made by the first frame that is pushed; a search may come before it.
void CMPManager::PreparePull() {
  _MP_MEDIA_INFO_ info = {};
  int empty = 0;
  if (source_->GetMediaInfo(&info) != MP_OK) return;
  splitter_->GetProxy(info.system_format, kChannelVideo);
  const bool has_decoder = decoder_->GetDataInDecode(&empty, kChannelVideo) == MP_OK;
  if (info.video[0] && !has_decoder) decoder_->GetProxy(info.video[0]->format, kChannelVideo);
}

// Times and numbers count from the first frame that the splitter sees, and only the beginning of a file is sure to
// tell what its streams are. A seek may come before play has read it.
void CMPManager::ReadBeginning() {
  _MP_FRAME_INFO_ frame = {};
  if (renderer_->GetCurrentFrameInfo(&frame, kChannelVideo) == MP_OK) return;
  if (PrePosition(MP_POS_FRAME, Number(0)) != MP_OK) return;
  PreparePull();
  // A splitter that reads the file opens it with the first frame.
  if (IsReadBySplitter()) source_->OutputData(kChannelVideo);
  FrameSearch(*source_, *splitter_, *decoder_, *renderer_, {}, {.read_by_splitter = IsReadBySplitter()}, {})
      .ReadBeginning();
}

// Moves start into the group of pictures before its own. False when there is none.
bool CMPManager::GoBeforeKeyFrame(FrameSearch::Aim* start) {
  if (!source_->HasFileIndex() && start->type == MP_POS_FRAME && start->value > 0) {
    --start->value;  // whoever reads the file tells whether that is one
    return true;
  }
  const uint32_t indexed = start->type == MP_POS_FRAME ? IndexedFrame(start->value) : start->value;
  FILEINDEX_INFO key = {};
  if (source_->GetFileIndexInfo(start->type, indexed, &key, kChannelVideo) != 1) return false;
  if (key.key_value > indexed || indexed - key.key_value >= start->value) return false;
  start->value -= indexed - key.key_value + 1;
  return true;
}

// An alarm is shown for a while, and rules until others come: what tells of them may lie groups before the picture that
// shows them. The source goes back to start.
std::deque<KeptPictures::AnalysisFrame> CMPManager::ReadAnalysisBefore(FrameSearch::Aim start) {
  constexpr uint32_t kAlarmTime = 3000;  // ms
  if (start.type == MP_POS_RATIO || IsReadBySplitter() || !source_->HasFileIndex()) return {};
  const uint32_t indexed = start.type == MP_POS_FRAME ? IndexedFrame(start.value) : start.value;
  MP_FRAME_POS key = {}, earlier = {};
  if (source_->GetKeyFramePos(start.type, indexed, &key, kChannelVideo) != MP_OK) return {};
  const uint32_t shown = start.type == MP_POS_TIME ? start.value : key.time_stamp;
  const uint32_t from = std::max(shown, kAlarmTime) - kAlarmTime;
  if (source_->GetKeyFramePos(MP_POS_TIME, from, &earlier, kChannelVideo) != MP_OK) return {};
  if (earlier.file_position >= key.file_position) return {};
  if (!source_->MayHaveAnalysis(earlier.file_position, key.file_position)) return {};

  // The index may have other times than the file.
  constexpr uint64_t kBeyond = 1 << 20;
  const uint64_t most = key.file_position - earlier.file_position + kBeyond;
  std::deque<KeptPictures::AnalysisFrame> analysis;
  if (PrePosition(MP_POS_TIME, Number(from)) == MP_OK) {
    analysis = FrameSearch(*source_, *splitter_, *decoder_, *renderer_, {}, {}, {}).ReadAnalysis(key.time_stamp, most);
  }
  PrePosition(start.type, Number(start.value));
  return analysis;
}

// start: where the source was sent. kept: so many pictures in front of the one sought, for steps back; the search
// itself needs one.
uint32_t CMPManager::ProcessSetPosition(FrameSearch::Aim aim, FrameSearch::Aim start, size_t kept) {
  PreparePull();
  FrameSearch::Options options;
  options.kept = &kept_;
  kept_.SetMost(kept);
  options.decode_type = state_.decode_type;
  options.reverse = IsReverse();
  options.smart = source_->GetSmartH264orH265Flag(kChannelVideo) == 1;
  options.read_by_splitter = IsReadBySplitter();
  if (!aim.on_screen) options.earlier = ReadAnalysisBefore(start);
  // A file may list nothing but key frames that are none, or that are shown far behind the time in its index.
  constexpr uint32_t kMostFalseKeys = 50'000, kMostGroups = 16;
  uint32_t false_keys = 0, groups = 0;
  for (uint32_t first = UINT32_MAX;;) {
    FrameSearch search(*source_, *splitter_, *decoder_, *renderer_, aim, options, [this] { ShowFrame(); });
    const uint32_t result = search.Run();
    if (kept == 1) kept_.Clear();
    consumed_ = search.Consumed();
    if (result == MP_E_NOT_FOUND && search.Passed()) {
      start = aim = *search.Passed();
      first = UINT32_MAX;
      options.decodes_all = true;  // should it be damaged, one before it is shown
    } else if (result == MP_E_NOT_FOUND) {
      const std::optional<uint32_t> time = search.FirstTime();
      // In an open group pictures that follow the key frame are shown before it, and need the group before. When
      // nothing decodes there, the key frame has to do.
      const bool goes_back = time ? *time < first && ++groups < kMostGroups : ++false_keys < kMostFalseKeys;
      options.may_be_later = !goes_back || !GoBeforeKeyFrame(&start);
      first = time.value_or(first);
    } else {
      return result;
    }
    if (PrePosition(start.type, Number(start.value)) != MP_OK) return result;
  }
}

// The picture on screen stays, and is what play or steps go on from. again: it is shown once more.
void CMPManager::GoOnFromScreen(bool again) {
  _MP_FRAME_INFO_ frame = {};
  if (renderer_->GetCurrentFrameInfo(&frame, kChannelVideo) != MP_OK && !again) return;
  // Its number may be that of a picture which was left out.
  const uint32_t time = frame.time_stamp;
  const FrameSearch::Aim aim = {.type = MP_POS_TIME, .value = time, .on_screen = !again};
  if (source_->HasFileIndex()) {
    MoveTo(MP_POS_TIME, Number(time), aim);
  } else if (IsReadBySplitter()) {
    MoveTo(MP_POS_FRAME, Number(frame.frame_number), aim);
  } else {
    MoveTo(MP_POS_RATIO, FindPlace(time), aim);
  }
}

// In a file without an index: from where on the picture of that time soon comes. Their own times lead there from place
// to place, for no more than a group of pictures each.
_MP_POS_INFO_ CMPManager::FindPlace(uint32_t time) {
  struct Mark {
    double place;  // 0 to 1
    double time;
  };
  constexpr int kMostReads = 24;
  constexpr double kNear = 500;  // ms
  const bool is_smart = source_->GetSmartH264orH265Flag(kChannelVideo) == 1;
  int64_t total = 0;
  GetTotalFrameTime(&total);
  Mark before = {0, 0};
  Mark behind = {1, std::max(static_cast<double>(total), time + 1.0)};
  _MP_POS_INFO_ position;
  for (int i = 0; i < kMostReads && time - before.time > kNear; ++i) {
    // Where little moves a picture takes less room: in turns by its share of the time, and in the middle.
    const double share = i % 2 ? 0.5 : (time - before.time) / (behind.time - before.time);
    const double place = before.place + share * (behind.place - before.place);
    position.ratio = static_cast<float>(place);
    if (PrePosition(MP_POS_RATIO, position) != MP_OK) break;
    const std::optional<uint32_t> key =
        FrameSearch(*source_, *splitter_, *decoder_, *renderer_, {}, {.smart = is_smart}, {}).FirstKeyTime();
    if (key && *key <= time) {
      before = {place, static_cast<double>(*key)};
    } else {
      behind = {place, key ? static_cast<double>(*key) : behind.time};
    }
  }
  position.ratio = static_cast<float>(before.place);
  return position;
}

// What is kept was decoded on the way to a later picture, where the pipeline still is.
void CMPManager::GoOnFromKept() {
  if (state_.is_ahead && MayMove()) GoOnFromScreen(false);
  state_.is_ahead = false;
}

bool CMPManager::IsThinnedOut(const _MP_FRAME_INFO_& frame, float speed) const {
  const float frame_rate = 1000.0f / static_cast<float>(frame.time_per_frame);
  return state_.decode_type < kTypeAllAtAnySpeed &&
         OnlyKeysKeepUp(speed, frame_rate, uint64_t{frame.width} * frame.height);
}

// At high speed pictures are left out. Whoever steps or slows down wants to see those that follow the one on screen.
void CMPManager::DecodeAt(int speed) {
  const auto before = static_cast<float>(decoder_->GetPlaySpeed(kChannelVideo));
  decoder_->SetPlaySpeed(speed, kChannelVideo);
  _MP_FRAME_INFO_ frame = {};
  if (renderer_->GetCurrentFrameInfo(&frame, kChannelVideo) != MP_OK) return;
  if (IsThinnedOut(frame, before) && !IsThinnedOut(frame, static_cast<float>(speed))) LeaveKeyFrames();
}

// Key frames from far ahead may wait for the screen.
void CMPManager::LeaveKeyFrames() {
  if (!state_.is_file || !IsShowing() || !MayMove()) return;
  if (source_->HasFileIndex() && (!IsIndexReady() || source_->IsClockSetBack())) return;
  const Still still(*this);
  if (!still.IsHeld()) return;
  if (!IsReverse()) return GoOnFromScreen(false);
  LeaveEnd();
  AimBackwards();
}

// The push goes on behind what the search has used.
uint32_t CMPManager::PostPosition() {
  PullRequest request = {PullRequest::kUse, consumed_};
  _MP_DATA_ data = {nullptr, 0, &request};
  if (const uint32_t result = source_->ReadData(&data, kChannelVideo)) return result;
  if (IsReverse()) return AimBackwards();
  _MP_FRAME_INFO_ frame = {};
  if (IsReadBySplitter() && renderer_->GetCurrentFrameInfo(&frame, kChannelVideo) == MP_OK) {
    // The search has read further than what it shows.
    splitter_->SetAimFrameTime(kFromAim, frame.time_stamp, 0, kChannelVideo);
  }
  return MP_OK;
}

uint32_t CMPManager::GetPlayPosition(_MP_POS_TYPE_ type, _MP_POS_INFO_* position) {
  if (!renderer_) return MP_E_NOT_READY;
  if (!position) return MP_E_PARAMETER;
  if (type > MP_POS_FRAME) return MP_E_NOT_SUPPORTED;
  if (type == MP_POS_RATIO && !state_.is_file) {
    position->ratio = -1.0f;
    return MP_E_NOT_SUPPORTED;
  }
  if (type == MP_POS_RATIO && at_end_) {
    position->ratio = IsReverse() ? 0.0f : 1.0f;
    return MP_OK;
  }
  _MP_FRAME_INFO_ frame = {};
  if (const uint32_t result = GetCurrentFrameInfo(&frame, kChannelVideo)) return result;
  if (type == MP_POS_TIME) {
    position->number = frame.time_stamp;
    return MP_OK;
  }
  Extent extent;
  if (state_.is_file) {
    if (const uint32_t result = GetExtent(&extent)) return result;
  }
  const int64_t number = extent.NumberOf(frame);
  if (type == MP_POS_FRAME) {
    position->number = static_cast<uint32_t>(number);
    return MP_OK;
  }
  if (extent.frames == 1) return source_->GetPosition(MP_POS_RATIO, *position);
  position->ratio = static_cast<float>(std::min<int64_t>((number * 100 + 100) / extent.frames, 100)) / 100.0f;
  return MP_OK;
}

uint32_t CMPManager::GetKeyFramePos(_MP_POS_TYPE_ type, uint32_t value, MP_FRAME_POS* position, int channel) {
  if (!source_) return MP_E_NOT_READY;
  if (!source_->HasFileIndex()) return MP_E_ORDER;
  return source_->GetKeyFramePos(type, value, position, static_cast<uint32_t>(channel));
}

uint32_t CMPManager::GetNextKeyFramePos(_MP_POS_TYPE_ type, uint32_t value, MP_FRAME_POS* position, int channel) {
  if (!source_) return MP_E_NOT_READY;
  if (!source_->HasFileIndex()) return MP_E_ORDER;
  return source_->GetNextKeyFramePos(type, value, position, static_cast<uint32_t>(channel));
}
