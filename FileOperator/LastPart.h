#pragma once

#include "FileOperator/MpegPackets.h"

// Where the last frames of a recording are looked for.
inline uint64_t LastPart(const zelvo::InputFile& file) {
  constexpr uint64_t kSize = 8 << 20;
  return file.Size() - std::min(file.Size(), kSize);
}

struct FirstKey {
  uint64_t position;
  int64_t time;  // ms
};

// Who reads only the beginning and the end of a file can't see how often its clock has started over between them: the
// ms that this adds to the times in the last part, which reach from begin to end.
template <class Frames>
int64_t MissedRounds(const zelvo::InputFile& file, FirstKey first, int64_t begin, int64_t end) {
  constexpr uint64_t kRound = (uint64_t{1} << 32) / kTicksPerMs;
  constexpr uint64_t kDenser = 4;  // than the recording on the whole the last part may be
  constexpr uint64_t kSteps = 32;
  const uint64_t last = LastPart(file);
  if (last <= first.position || end <= begin) return 0;
  if (static_cast<uint64_t>(end - begin) * (last / (file.Size() - last)) < kRound / kDenser) return 0;
  Frames frames(file, first.position);
  frames.MoveTo(first.position, first.time);
  typename Frames::Frame frame = {};
  for (uint64_t i = 1; i <= kSteps; ++i) {
    const uint64_t place = first.position + (last - first.position) * i / kSteps;
    if (place <= frame.position) continue;  // there is none in between
    frames.MoveOn(place);
    frames.Next(&frame);
  }
  return MsOf(frame.time) - begin;
}
