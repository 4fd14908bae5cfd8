#include "FileOperator/GroupTimes.h"

#include <algorithm>
#include <cstdlib>

#include "FileOperator/ProgramFrames.h"
#include "FileOperator/TransportFrames.h"

namespace {

struct Picture {
  bool is_key;
  int64_t time;
  uint64_t position;
};

bool NextPicture(TransportFrames& frames, Picture* picture) {
  TransportFrames::Frame frame;
  if (!frames.Next(&frame)) return false;
  *picture = {frame.type == kFrameI, frame.ShownMs(), frame.position};
  return true;
}

bool NextPicture(ProgramFrames& frames, Picture* picture) {
  ProgramFrames::Frame frame;
  do {
    if (!frames.Next(&frame)) return false;
  } while (!frame.IsVideo());
  *picture = {frame.type == ProgramFrames::kI, MsOf(frame.time), frame.position};
  return true;
}

// Frames without a stamp are timed by those before them, which may be others than when the index was made.
bool IsThat(const Picture& picture, const GroupTimes::Key& key) {
  constexpr int64_t kRounding = 2;
  return picture.is_key && std::abs(picture.time - key.time) <= kRounding;
}

template <class Frames>
std::optional<GroupTimes> Read(const zelvo::InputFile& file, uint64_t begin, const GroupTimes::Key& key,
                               const GroupTimes::Key* next) {
  Frames frames(file, begin);
  frames.MoveTo(key.position, key.time);
  Picture picture;
  do {
    if (!NextPicture(frames, &picture) || picture.time > key.time + kMostReordered) return std::nullopt;
  } while (!IsThat(picture, key));

  GroupTimes group;
  group.shown.push_back(key.time);
  // Pictures of this group may also follow the next key frame. When the index has its time wrong, none is that one, and
  // the rest of the file would be read in vain.
  constexpr int kMostBehind = 64;
  int behind = 0;
  for (bool behind_next = false; behind < kMostBehind && NextPicture(frames, &picture);) {
    if (next && picture.position > next->position) ++behind;
    if (next && IsThat(picture, *next)) {
      behind_next = true;
    } else if (picture.time < key.time) {
      ++group.leading;
    } else if (!next || picture.time < next->time) {
      group.shown.push_back(picture.time);
    } else if (behind_next) {
      break;
    }
  }
  std::ranges::sort(group.shown);
  return group;
}

}  // namespace

std::optional<GroupTimes> ReadGroupTimes(const zelvo::InputFile& file, uint32_t system_format, uint64_t begin,
                                         const GroupTimes::Key& key, const GroupTimes::Key* next) {
  return system_format == kFormatTransportStream ? Read<TransportFrames>(file, begin, key, next)
                                                 : Read<ProgramFrames>(file, begin, key, next);
}
