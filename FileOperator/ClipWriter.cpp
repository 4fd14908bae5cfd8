#include "FileOperator/ClipWriter.h"

#include <utility>

bool ClipWriter::Open(const char* path) {
  file_ = std::fopen(path, "wb");
  return file_;
}

uint32_t ClipWriter::Close() {
  if (file_ && std::fclose(std::exchange(file_, nullptr)) != 0) has_failed_ = true;
  return has_failed_ ? kFileError : kFileOk;
}

void ClipWriter::Write(std::span<const uint8_t> data) {
  has_failed_ |= std::fwrite(data.data(), 1, data.size(), file_) != data.size();
  written_ += data.size();
}

uint32_t ClipWriter::Copy(IFileOpSource& source, const FILE_NODE& part, FrameRebase* rebase) {
  const auto demux = source.CreateDemux();
  if (!demux) return kFileNotSupported;
  const auto first_time = static_cast<uint32_t>(source.Info().video[0]->start_time);
  PACKET_INFO_EX piece = {};
  const auto data = [&] { return std::span<const uint8_t>(piece.data, piece.length); };
  // One header for each file that is written.
  if (written_ == 0 && demux->GetPacket(&piece)) Write(data());
  demux->MoveTo(part.position, part.time);

  // From the first picture that is shown behind the end on: B pictures that follow it may be shown in front of the end.
  // Then the clip goes on up to that picture. One that leaps ahead may have a wrong time: the clip goes on behind it.
  constexpr size_t kLargestTail = 32 << 20, kLargestDoubtfulTail = 4 << 20;
  std::vector<uint8_t> tail;
  int64_t tail_time = 0;                             // 0: none, for what is behind has a later one
  auto last_time = static_cast<int64_t>(part.time);  // in the clip
  FrameRebase before_tail;
  bool leaps = false, needs_tail = false;
  while (!has_failed_ && tail.size() < (leaps ? kLargestDoubtfulTail : kLargestTail) && demux->GetPiece(&piece)) {
    const int64_t time = static_cast<int32_t>(piece.time_stamp - first_time);
    const bool is_behind = time > 0 && static_cast<uint64_t>(time) > part.end;
    bool waits = !tail.empty();
    if (piece.type == kPacketOther) {
      waits |= is_behind && (!needs_tail || time > tail_time);
    } else if (piece.type != kPacketAudio) {
      // A clock that is set back is no B picture's.
      if (tail_time && ((time > tail_time && !leaps) || time < last_time - kMostReordered)) break;
      if (!is_behind) {
        last_time = time;
        if (std::exchange(leaps, false)) tail_time = 0;
        needs_tail = tail_time != 0;
      } else if (!tail_time) {
        tail_time = time;
        leaps = time > last_time + kMostReordered;
      }
      waits = is_behind && !needs_tail;
    }
    if (waits && tail.empty() && rebase) before_tail = *rebase;
    if (rebase) rebase->ModifyFrameInfo(source.Info().system_format, &piece);
    if (waits) {
      tail.insert(tail.end(), piece.data, piece.data + piece.length);
    } else {
      if (!tail.empty()) Write(std::exchange(tail, {}));
      Write(data());
    }
  }
  if (rebase && !tail.empty()) *rebase = before_tail;
  return has_failed_ || demux->HasLost() ? kFileError : kFileOk;
}
