#include "src/WorkModule/Source/SmartStarts.h"

#include <algorithm>

namespace {

zelvo::InputFile Open(const std::string& path) {
  zelvo::InputFile file;
  file.Open(path.c_str());
  return file;
}

uint32_t LengthOf(const ProgramFrames::Frame& frame) {
  constexpr uint64_t kLongest = 0xFFFFFF;  // that an entry can tell
  return static_cast<uint32_t>(std::min(frame.end - frame.position, kLongest));
}

}  // namespace

SmartStarts::SmartStarts(const std::string& path, std::shared_ptr<const KeyFrames> keys)
    : keys_(std::move(keys)), file_(Open(path)), frames_(file_) {}

bool SmartStarts::ReadFrame(uint64_t position) {
  constexpr uint64_t kLeast = 64 << 10;
  frames_.MoveTo(position);
  for (read_from_ = position; NextFrame();) {
    if (!frame_.IsVideo()) continue;
    // Even a tiny frame costs 64 KB here, so one question gets through some 8192 jumps before it
    // reaches the limit.
    read_ += kLeast;
    return true;
  }
  return false;
}

bool SmartStarts::NextFrame() {
  constexpr uint64_t kMost = 512 << 20;
  if (read_ > kMost || !frames_.Next(&frame_)) return false;
  read_ += frame_.end - std::min(read_from_, frame_.end);
  read_from_ = frame_.end;
  return true;
}

KeyFrame SmartStarts::Find(size_t* i) {
  read_ = 0;
  const auto read = [this](size_t key) { return ReadFrame((*keys_)[key].position); };
  KeyFrame start = (*keys_)[*i];
  // From key_ to key_holds_to_ the key frame is known and the walk back is spared. Beyond that a
  // newer one may lie in between. The initial SIZE_MAX forces the first walk.
  if (*i < key_ || *i > key_holds_to_) {
    size_t key = *i;
    while (key > 0 && read(key) && frames_.IsMakers() && frame_.type != ProgramFrames::kI) --key;
    // Its parameters tell what the pictures behind it refer to.
    if (!read(key) || frame_.type != ProgramFrames::kI) return start;
    key_ = key;
    key_holds_to_ = *i;
    key_length_ = LengthOf(frame_);
  }
  while (*i > key_ && !(read(*i) && frame_.type == ProgramFrames::kSmartP)) --*i;
  start = (*keys_)[*i];
  if (*i != key_) SetReference((*keys_)[key_].position, key_length_, &start);
  return start;
}

std::optional<KeyFrame> SmartStarts::FindBehind(uint64_t place) {
  constexpr uint64_t kNear = 1 << 20, kFar = 256 << 20;
  read_ = 0;
  ReadFrame(0);  // for the parameters
  KeyFrame start;
  for (bool found = ReadFrame(place);; found = NextFrame()) {
    if (!found) return {};
    start.position = frame_.position;
    if (frame_.type == ProgramFrames::kI) return start;
    if (frame_.type == ProgramFrames::kSmartP) break;
  }
  for (uint64_t distance = kNear; distance <= kFar; distance *= 4) {
    const uint64_t from = start.position - std::min(distance, start.position);
    for (bool found = ReadFrame(from); found && frame_.position < start.position; found = NextFrame()) {
      if (frame_.type == ProgramFrames::kI) SetReference(frame_.position, LengthOf(frame_), &start);
    }
    if (start.reference) return start;
    if (from == 0) break;
  }
  return {};
}

void SmartStarts::SetReference(uint64_t position, uint32_t length, KeyFrame* start) {
  // A length of 0x1234 gives 0x123401. LengthOf stays within 24 bits so that the shift loses
  // nothing, and the low bit makes reference nonzero, which FindBehind tests.
  start->reference = length << 8 | 1;
  start->reference_distance = static_cast<uint32_t>(start->position - position);
}
