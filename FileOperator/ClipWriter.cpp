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
  // Then the clip goes on up to that picture.
  constexpr size_t kLargestTail = 32 << 20, kMostWithWrongTimes = 4 << 20;
  std::vector<uint8_t> tail;
  int64_t tail_time = 0;  // of its first picture; 0: none, for what is behind has a later one
  auto last_time = static_cast<int64_t>(part.time);  // in the clip
  FrameRebase before_tail;
  bool needs_tail = false;
  while (!has_failed_ && tail.size() < kLargestTail && demux->GetPiece(&piece)) {
    bool waits = !tail.empty();
    if (piece.type != kPacketAudio) {
      const int64_t time = static_cast<int32_t>(piece.time_stamp - first_time);
      // Behind a gap, or with a wrong time: then the clip goes on where it was.
      const bool leaps = tail_time && tail_time > last_time + kMostReordered;
      if (leaps && tail.size() > kMostWithWrongTimes) break;
      // Other data may have times of their own.
      const bool is_picture = piece.type != kPacketOther;
      // A clock that is set back is no B picture's.
      const bool is_past = tail_time && !leaps && (time > tail_time || time < tail_time - kMostReordered);
      if (is_past && is_picture) break;
      const bool is_behind = time > 0 && static_cast<uint64_t>(time) > part.end;
      const bool belongs = !is_behind && !is_past && (!leaps || (is_picture && time >= last_time - kMostReordered));
      if (belongs) {
        if (is_picture) last_time = time;
        needs_tail = tail_time && time >= tail_time - kMostReordered;
        if (!needs_tail) tail_time = 0;
      } else if (is_behind && is_picture && !tail_time) {
        tail_time = time;
      }
      waits = is_past || (!belongs && !needs_tail);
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
