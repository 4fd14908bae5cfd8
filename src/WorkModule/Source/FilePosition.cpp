// Where a file source reads: seeking, reverse play, and the questions that its index answers.

#include <algorithm>
#include <cstdlib>
#include <new>

#include "src/WorkModule/Source/FileSource.h"

namespace {
// Limits the memory that an index entry can claim. Its size field of 24 bits could ask for nearly
// 16 MiB; this allows 4.
constexpr uint32_t kLargestReference = 0x400000;
}

// True also when the analysis is complete but its index hasn't been copied yet. The copying can
// still fail, so callers check GetFileIndexByFP as well.
int CFileSource::HasFileIndex() {
  std::lock_guard lock(index_mutex_);
  return index_ || index_state_ == IndexState::kComplete;
}

// Looks for a key frame that is earlier than the one before it. Times are then out of order and
// can't be searched. False also when there is no index to tell by.
bool CFileSource::IsClockSetBack() {
  Index index;
  if (IsReadBySplitter() || GetFileIndexByFP(&index) != MP_OK) return false;
  const auto goes_back = [](const KeyFrame& key, const KeyFrame& next) {
    return IsEarlier(next.time_stamp, key.time_stamp);
  };
  return std::ranges::adjacent_find(*index, goes_back) != index->end();
}

bool CFileSource::MayHaveAnalysis(uint64_t begin, uint64_t end) {
  Index index;
  // Without an index nothing can be ruled out, so the answer is yes.
  if (GetFileIndexByFP(&index) != MP_OK) return true;
  // The first key frame at or behind the end tells where analysis data was last seen. For 1000 to
  // 5000, a key frame at 6000 that names 1800 means yes, and one that names 700 means no. Behind
  // the last key frame nothing is known, which again means yes.
  const auto key = std::ranges::lower_bound(*index, end, {}, &KeyFrame::position);
  return key == index->end() || key->analysis_position >= std::max<uint64_t>(begin, 1);  // 0: none
}

// The copy is taken by who asks first, and never changes. File analysis keeps its own until the file is closed:
// it may be calling the very application that asks.
uint32_t CFileSource::GetFileIndexByFP(Index* index) {
  std::lock_guard lock(index_mutex_);
  if (!index_) {
    if (!analysis_ || index_state_ != IndexState::kComplete) return MP_E_ORDER;
    FILEANA_KEYFRAME_NODE first = {};
    uint32_t count = 0;
    if (FILEOP_GetFileIndex(analysis_, &first, &count) != MP_OK) return MP_E_END_OF_DATA;
    // A file that could list its key frames and lists none has no others.
    const ContainerTraits container = TraitsOfContainer(system_format_);
    // The frames are then listed from the container's first number to the last one of the video.
    const bool only_keys = count == 0 && container.has_index;
    if (count == 0 && !only_keys) return MP_E_END_OF_DATA;
    try {
      index_ = std::make_shared<const KeyFrames>(
          only_keys ? EveryFrame(container.first_frame, CurrentVideo().last_frame, CurrentVideo().end_time)
                    : CopyIndex(first, count));
    } catch (const std::bad_alloc&) {
      // index_ is still empty, so a later call tries again.
      return MP_E_NO_MEMORY;
    }
  }
  *index = index_;
  return MP_OK;
}

// A first frame with all bits set stands for a file whose pictures have no numbers.
bool CFileSource::HasNumbers() {
  constexpr uint32_t kNone = 0xFFFFFFFF;
  std::lock_guard lock(index_mutex_);
  return static_cast<uint32_t>(description_.video.first_frame) != kNone;
}

// counted: how many there are, or 0. Where there is no memory for them, they are numbered roughly by their time.
void CFileSource::NumberPictures(const Index& index, uint32_t counted) try {
  _MP_VIDEO_DESC_ video;
  {
    std::lock_guard lock(index_mutex_);
    if (description_.is_counted) return;
    video = description_.video;
  }
  // HasNumbers and IsClockSetBack take index_mutex_ themselves, so the block above has given it
  // back.
  if (HasNumbers()) return;
  std::shared_ptr<PictureNumbers> numbers;
  // Numbers are worked out from times, which must not run backwards. Otherwise only the count that
  // was passed in can help.
  if (!IsClockSetBack()) {
    const PictureNumbers::Extent known = {counted, static_cast<uint32_t>(video.end_time - video.start_time)};
    numbers = std::make_shared<PictureNumbers>(index, path_, system_format_, video.start_time, known);
    const PictureNumbers::Extent whole = numbers->Whole();
    // The count and the end time now come from the numbering itself, so that the record agrees
    // with what NumberAt and TimeOf go by.
    counted = whole.pictures;
    video.end_time = video.start_time + whole.time;
  }
  if (counted == 0) return;
  video.first_frame = 1;
  video.last_frame = counted;
  std::lock_guard lock(index_mutex_);
  // The numbering ran without the lock. Comparing the pointers shows whether the result still
  // belongs to the index in use.
  if (index_ != index) return;  // closed meanwhile
  numbers_ = numbers;
  // Who asked before still reads the first record.
  description_.counted_video = video;
  description_.is_counted = true;
} catch (const std::bad_alloc&) {
}

// Hands out a share, so that the numbers outlive the lock and even a change of numbers_ while the
// caller works with them.
std::shared_ptr<PictureNumbers> CFileSource::Numbers() {
  std::lock_guard lock(index_mutex_);
  return numbers_;
}

uint32_t CFileSource::GetNumberAt(uint32_t time, uint32_t* number) {
  const auto numbers = Numbers();
  if (!numbers) return MP_E_NOT_READY;
  *number = numbers->NumberAt(time);
  return MP_OK;
}

uint32_t CFileSource::GetTimeOf(uint32_t number, uint32_t* time) {
  const auto numbers = Numbers();
  if (!numbers) return MP_E_NOT_READY;
  *time = numbers->TimeOf(number);
  return MP_OK;
}

// SetPosition and StartGroup call this with mutex_ held, so the mutex has to let the same thread
// in again. When the file can't be moved, the buffer and the flags stay as they were.
uint32_t CFileSource::SeekTo(uint64_t position) {
  CMPLock lock(mutex_);
  if (ZR_Seek(file_, static_cast<int64_t>(position), kSeekStart) != static_cast<int64_t>(position)) {
    return MP_E_END_OF_DATA;
  }
  // What is buffered comes from the old place and must not be joined to bytes from the new one.
  if (buffer_) buffer_->Reset();
  end_of_file_ = false;
  blank_ = {};
  need_read_ = true;
  return MP_OK;
}

uint32_t CFileSource::SetPosition(_MP_POS_TYPE_ type, _MP_POS_INFO_ position) {
  CMPLock lock(mutex_);
  if (!file_) return MP_E_PARAMETER;
  if (type == MP_POS_RATIO) {
    const double ratio = position.ratio;
    // Only NaN differs from itself. The clamp would let it through, and it can't be converted to a
    // place.
    if (ratio != ratio) return MP_E_PARAMETER;
    // A ratio of 0.25 in a file of 1000000 bytes gives 250000. Ratios outside of 0 to 1 go to the
    // nearer end, and the next line keeps the place out of what precedes the data.
    auto place = static_cast<uint64_t>(std::clamp(ratio, 0.0, 1.0) * static_cast<double>(file_size_));
    place = std::max(place, data_start_);
    // May change the place and load the key frame that the pictures there refer to, so it has to
    // come before SeekTo.
    if (const uint32_t result = MoveToStart(&place)) return result;
    return SeekTo(place);
  }
  if (!HasFileIndex()) {
    // Without an index the file can only be read from its start: either the splitter is left to
    // find the frame, or the caller asked for number 0.
    const bool by_splitter = type == MP_POS_FRAME && IsReadBySplitter();  // which finds the frame itself
    if (by_splitter) sought_frame_ = position.number;
    return by_splitter || (type <= MP_POS_FRAME && position.number == 0) ? SeekTo(data_start_) : uint32_t{MP_E_ORDER};
  }
  Index index;
  if (const uint32_t result = GetFileIndexByFP(&index)) return result;
  if (type > MP_POS_FRAME) return MP_E_PARAMETER;
  // With times out of order, a search by time would find the wrong group. Only time 0 is still
  // accepted, as the first entry.
  const bool is_lost = type == MP_POS_TIME && IsClockSetBack();
  if (is_lost && position.number != 0) return MP_E_NOT_SUPPORTED;
  size_t i = is_lost ? 0 : FindKeyFrame(*index, type, position.number);
  // May step back to an earlier entry, so what follows goes by key and not by the position asked
  // for.
  const KeyFrame key = StartAt(index, &i);
  sought_frame_ = key.frame_number;
  // Reverse play, if it comes next, sets out from the same place.
  SetBackPlayStartFrame(type, key.Value(type));
  // Reads elsewhere in the file, so SeekTo has to follow.
  if (const uint32_t result = LoadReference(key)) return result;
  return SeekTo(key.position);
}

uint32_t CFileSource::GetPosition(_MP_POS_TYPE_ type, _MP_POS_INFO_& position) {
  CMPLock lock(mutex_);
  if (!file_) return MP_E_ORDER;
  if (type == MP_POS_TIME || type == MP_POS_FRAME) return MP_E_NOT_SUPPORTED;
  if (type != MP_POS_RATIO) return MP_E_PARAMETER;
  // Moving by nothing only tells the place. It is that of reading, ahead of what the splitter has
  // used by the bytes still buffered.
  const auto at = static_cast<double>(ZR_Seek(file_, 0, kSeekCurrent));
  position.ratio = file_size_ ? static_cast<float>(std::min(at / static_cast<double>(file_size_), 1.0)) : 0.0f;
  return MP_OK;
}

uint32_t CFileSource::SetBackPlayStartFrame(_MP_POS_TYPE_ type, uint32_t value) {
  CMPLock lock(mutex_);
  reverse_.type = type;
  reverse_.value = value;
  // Makes the next read in reverse work out its group anew from the type and value.
  reverse_.started = false;
  return MP_OK;
}

uint32_t CFileSource::BackPlayReadData() {
  if (!HasFileIndex()) return MP_E_ORDER;
  Index index;
  if (const uint32_t result = GetFileIndexByFP(&index)) return result;
  if (IsReadBySplitter()) return MPEG4BackPlayReadData(*index);

  std::unique_lock lock(mutex_);
  if (!file_) return MP_E_ORDER;
  CCycleBuf* const buffer = Buffer();
  if (!buffer) return MP_E_NO_MEMORY;
  // The last group is through: choose the one before it, and send the key frame that it refers to
  // ahead of its own bytes.
  if (reverse_.group_done) {
    if (const uint32_t result = StartGroup(index)) return result;
    // SendBigIFrame calls the next stage, which must not run under the lock.
    lock.unlock();
    SendBigIFrame();
    lock.lock();
  }
  const Delivery done = ReadOn(lock, *buffer);
  // The buffer was emptied while the lock was open, so the bytes used no longer count towards the
  // present group.
  if (done.emptied) return done.result;
  // More can be used than the group has left, as the buffer doesn't end with it. The limit keeps
  // the difference from wrapping.
  reverse_.group_left -= std::min<uint64_t>(done.used, reverse_.group_left);
  // At the end of the file an incomplete rest ends the group, too, or it would wait for bytes that
  // never come.
  reverse_.group_done = reverse_.group_left == 0 || (done.WantsMore() && end_of_file_);
  return done.result;
}

// Groups are played forwards, each before the one that was played last. The renderer turns them around.
uint32_t CFileSource::StartGroup(const Index& index) {
  const KeyFrames& keys = *index;
  if (!reverse_.started) {
    // From the first picture on there is nothing before.
    const auto first = static_cast<int32_t>(keys.front().Value(reverse_.type));
    if (static_cast<int32_t>(reverse_.value) <= first) return MP_E_END_OF_DATA;
    // One more than the index found, because the count is lowered before a group is taken.
    reverse_.groups_left = FindKeyFrame(keys, reverse_.type, reverse_.value) + 1;
    reverse_.started = true;
  }
  if (reverse_.groups_left == 0) return MP_E_END_OF_DATA;
  const size_t i = --reverse_.groups_left;
  // Entries with the same position are one group. If 4 and 5 share theirs, 5 is played and the
  // next one is 3.
  while (reverse_.groups_left > 0 && keys[reverse_.groups_left - 1].position == keys[i].position) {
    --reverse_.groups_left;
  }
  size_t first = i;
  const KeyFrame start = StartAt(index, &first);
  // Groups from the earlier start on are read along with this one and must not be played again.
  reverse_.groups_left = std::min(reverse_.groups_left, first);
  // If this or the seek fails, group_done stays set and the next call goes on with the group
  // before.
  if (const uint32_t result = LoadReference(start)) return result;
  if (const uint32_t result = SeekTo(start.position)) return result;
  // The length of the group and the way to it from the start. A group of 2000 bytes at 5000,
  // decoded from 1000 on, makes 6000.
  reverse_.group_left = GroupLength(keys, i, file_size_) + keys[i].position - start.position;
  reverse_.group_done = false;
  return MP_OK;
}

uint32_t CFileSource::LastFrame() {
  std::lock_guard lock(index_mutex_);
  return static_cast<uint32_t>(CurrentVideo().last_frame);
}

// Frame by frame, for the splitter finds them itself.
uint32_t CFileSource::MPEG4BackPlayReadData(const KeyFrames& keys) {
  std::unique_lock lock(mutex_);
  if (!reverse_.started) {
    // With key frames 1, 26 and 51 and the value 60, the frames asked for are 51 to 59, then 26 to
    // 50, then 1 to 25. The end frame itself doesn't belong to the group.
    const size_t i = FindKeyFrame(keys, reverse_.type, reverse_.value);
    reverse_.groups_left = i;
    reverse_.next_frame = keys[i].frame_number;
    // A time says no number: the group that it lies in is played whole.
    if (reverse_.type == MP_POS_FRAME) {
      reverse_.end_frame = reverse_.value;
    } else {
      // Behind the last key frame the group reaches to the end of the video, hence the one added.
      reverse_.end_frame = i + 1 < keys.size() ? keys[i + 1].frame_number : LastFrame() + 1;
    }
    reverse_.started = true;
  }
  // A loop, since a group may be empty: a value that is itself a key frame leads straight to the
  // group before.
  while (reverse_.next_frame >= reverse_.end_frame) {
    if (reverse_.groups_left == 0) return MP_E_END_OF_DATA;
    reverse_.end_frame = keys[reverse_.groups_left].frame_number;
    reverse_.next_frame = keys[--reverse_.groups_left].frame_number;
  }
  // A file may list nothing but such: whoever stops play waits for this to end.
  constexpr int kMostFalseKeys = 64;
  for (int i = 0; i < kMostFalseKeys; ++i) {
    const bool begins_group = reverse_.next_frame == keys[reverse_.groups_left].frame_number;
    // The splitter counts from 1.
    uint32_t frame = reverse_.next_frame++ + 1 - TraitsOfContainer(system_format_).first_frame;
    lock.unlock();
    // Runs without the lock and writes to frame. A 0 for the first frame of a group marks a false
    // key frame.
    const uint32_t result = AskSplitter(&frame);
    if (result == MP_E_ORDER) return result;
    const bool is_false_key = begins_group && frame == 0;
    if (!is_false_key) return MP_OK;
    lock.lock();
    // None can begin with it: its group belongs to the one before.
    if (!reverse_.started || reverse_.groups_left == 0) return MP_OK;
    // end_frame stays, so the group before now reaches to the end of the false one.
    reverse_.next_frame = keys[--reverse_.groups_left].frame_number;
  }
  return MP_E_NEED_MORE_DATA;
}

// The last place up to that of an entry from which the file can be decoded.
KeyFrame CFileSource::StartAt(const Index& index, size_t* i) {
  {
    std::lock_guard lock(index_mutex_);
    // Only an index that SetRefValue took over, for a program stream, needs the search. Elsewhere
    // the entry itself will do.
    if (!index_was_kept_ || system_format_ != kFormatProgramStream) return (*index)[*i];
  }
  // Made once and used again for later searches. SetPosition and StartGroup come here with mutex_
  // held, as index_mutex_ is free by now.
  if (!starts_) starts_ = std::make_unique<SmartStarts>(path_, index);
  return starts_->Find(i);
}

// Smart-coded video: the key frame may need one from long before.
uint32_t CFileSource::LoadReference(const KeyFrame& key) {
  reference_.clear();
  // The low byte says whether there is a reference, the rest how long it is: 0x12C01 stands for
  // one of 300 bytes.
  if ((key.reference & 0xFF) == 0) return MP_OK;
  // A distance that would lead to before the file's start is ignored, for the subtraction would
  // wrap.
  const uint64_t position = key.position - (key.reference_distance <= key.position ? key.reference_distance : 0);
  try {
    reference_.resize(std::min(key.reference >> 8, kLargestReference));
  } catch (const std::bad_alloc&) {
    return MP_E_ORDER;
  }
  if (ZR_Seek(file_, static_cast<int64_t>(position), kSeekStart) != static_cast<int64_t>(position)) {
    reference_.clear();
    return MP_E_END_OF_DATA;
  }
  // Shortened to what could be read, as the file may end earlier.
  reference_.resize(ZR_ReadFile(file_, static_cast<uint32_t>(reference_.size()), reference_.data()));
  ZR_Seek(file_, static_cast<int64_t>(key.position), kSeekStart);
  return MP_OK;
}

// Smart-coded video can be decoded from few places on, and mostly only with a key frame from in front of them.
uint32_t CFileSource::MoveToStart(uint64_t* place) {
  reference_.clear();
  if (!is_smart_) return MP_OK;
  std::optional<KeyFrame> start;
  Index index;
  // Without an index the file itself is searched from the place on. Otherwise the first entry at
  // or behind it counts, and StartAt may go back from there.
  if (GetFileIndexByFP(&index) != MP_OK) {
    start = SmartStarts(path_, nullptr).FindBehind(*place);
  } else if (auto next = std::ranges::lower_bound(*index, *place, {}, &KeyFrame::position); next != index->end()) {
    size_t i = static_cast<size_t>(next - index->begin());
    start = StartAt(index, &i);
  }
  // No start was found, so the place stays as it is.
  if (!start) return MP_OK;
  *place = start->position;
  return LoadReference(*start);
}

uint32_t CFileSource::SendBigIFrame() {
  std::vector<uint8_t> reference;
  {
    CMPLock lock(mutex_);
    // Taking it out sends it just once, and lets the stage work on it without the lock.
    reference.swap(reference_);
  }
  if (reference.empty()) return MP_OK;
  uint32_t use = kReferenceOnly;
  return stage_->DoOutput(channel_, reference.data(), static_cast<uint32_t>(reference.size()), &use);
}

// What the questions below share: an open file, an index, and the key frame at or before a value.
uint32_t CFileSource::FindForQuestion(_MP_POS_TYPE_ type, uint32_t value, const void* result, Index* index,
                                      size_t* key) {
  {
    CMPLock lock(mutex_);
    if (!file_ || !result) return MP_E_PARAMETER;
  }
  // From here on mutex_ is free: the index is a share of its own that doesn't change.
  if (!HasFileIndex()) return MP_E_NOT_SUPPORTED;
  if (const uint32_t failure = GetFileIndexByFP(index)) return failure;
  if (type != MP_POS_TIME && type != MP_POS_FRAME) return MP_E_PARAMETER;
  *key = FindKeyFrame(**index, type, value);
  return MP_OK;
}

uint32_t CFileSource::GetKeyFramePos(_MP_POS_TYPE_ type, uint32_t value, MP_FRAME_POS* position) {
  Index index;
  size_t i;
  if (const uint32_t result = FindForQuestion(type, value, position, &index, &i)) return result;
  const KeyFrame& key = (*index)[i];
  *position = {key.position, key.frame_number, key.time_stamp};
  return MP_OK;
}

uint32_t CFileSource::GetNextKeyFramePos(_MP_POS_TYPE_ type, uint32_t value, MP_FRAME_POS* position) {
  Index index;
  size_t i;
  if (const uint32_t result = FindForQuestion(type, value, position, &index, &i)) return result;
  // The last key frame has none behind it. An index has at least one entry, so i is valid.
  if (i + 1 == index->size()) return MP_E_NO_KEY_FRAME;
  const KeyFrame& key = (*index)[i + 1];
  *position = {key.position, key.frame_number, key.time_stamp};
  return MP_OK;
}

uint32_t CFileSource::GetPreviousKeyFrameNum(uint32_t frame, uint32_t* key_frame) {
  // As a signed number, so that 0 and everything from 0x80000000 on is refused.
  if (static_cast<int32_t>(frame) < 1) return MP_E_PARAMETER;
  Index index;
  size_t i;
  if (const uint32_t result = FindForQuestion(MP_POS_FRAME, frame, key_frame, &index, &i)) return result;
  *key_frame = (*index)[i].frame_number;
  return MP_OK;
}

// 1 when found, else 0.
uint32_t CFileSource::GetFileIndexInfo(_MP_POS_TYPE_ type, uint32_t value, FILEINDEX_INFO* info) {
  Index index;
  if (!info || (type != MP_POS_TIME && type != MP_POS_FRAME) || GetFileIndexByFP(&index) != MP_OK) return 0;
  // The distance below is taken from the wrapped difference, so it holds across an overflow of the
  // time: from 4 back to 4294967290 it is 10.
  const uint32_t found = (*index)[FindKeyFrame(*index, type, value)].Value(type);
  *info = {type, found, static_cast<uint32_t>(std::abs(int64_t{static_cast<int32_t>(found - value)}))};
  return 1;
}

// Also tells the size needed: a null or short buffer leaves it in size and gives MP_E_PARAMETER.
// Otherwise size ends as the number of bytes stored.
uint32_t CFileSource::ExportIndex(uint32_t record_size, uint8_t* buffer, uint32_t* size) {
  if (!size) return MP_E_PARAMETER;
  Index index;
  if (const uint32_t result = GetFileIndexByFP(&index)) return result;
  const uint32_t capacity = *size;
  *size = static_cast<uint32_t>(index->size()) * record_size;
  if (!buffer || capacity < *size) return MP_E_PARAMETER;
  StoreIndex(*index, record_size, {buffer, *size});
  return MP_OK;
}

uint32_t CFileSource::GetRefValue(uint8_t* buffer, uint32_t* size) {
  return ExportIndex(kStoredKeyFrame, buffer, size);
}

uint32_t CFileSource::GetRefValueEx(uint8_t* buffer, uint32_t* size) {
  return ExportIndex(kStoredKeyFrameEx, buffer, size);
}

uint32_t CFileSource::SetRefValue(const uint8_t* data, int length) {
  if (!data || length < static_cast<int>(kStoredKeyFrame)) return MP_E_PARAMETER;
  Index index;
  {
    std::lock_guard lock(index_mutex_);
    // An index that exists is in use and can't be replaced.
    if (index_ || index_state_ == IndexState::kComplete) return MP_E_ORDER;
    try {
      auto keys = std::make_shared<KeyFrames>();
      // The keys are filled apart from index_, so data that is refused leaves no trace.
      if (!LoadIndex({data, static_cast<size_t>(length)}, file_size_, keys.get())) return MP_E_PARAMETER;
      if (system_format_ == kFormatProgramStream) DropReordered(keys.get());
      index = index_ = std::move(keys);
      index_was_kept_ = true;
    } catch (const std::bad_alloc&) {
      return MP_E_NO_MEMORY;
    }
    index_state_ = IndexState::kComplete;
  }
  // Outside of the lock, which NumberPictures takes itself. The 0 says that nobody has counted the
  // pictures.
  NumberPictures(index, 0);
  return MP_OK;
}
