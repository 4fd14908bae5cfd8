#include "FileOperator/ClipWriter.h"

bool ClipWriter::Open(const char* path) {
  file_ = std::fopen(path, "wb");
  return file_;
}

uint32_t ClipWriter::Close() {
  if (file_ && std::fclose(std::exchange(file_, nullptr)) != 0) has_failed_ = true;
  return has_failed_ ? kFileError : kFileOk;
}

void ClipWriter::Write(const PACKET_INFO_EX& packet) {
  has_failed_ |= std::fwrite(packet.data, 1, packet.length, file_) != packet.length;
  written_ += packet.length;
}

uint32_t ClipWriter::Copy(IFileOpSource& source, const FILE_NODE& part, FrameRebase* rebase) {
  const auto demux = source.CreateDemux();
  if (!demux) return kFileNotSupported;
  const auto first_time = static_cast<uint32_t>(source.Info().video[0]->start_time);
  PACKET_INFO_EX piece = {};
  // One header for each file that is written.
  if (written_ == 0 && demux->GetPacket(&piece)) Write(piece);
  demux->MoveTo(part.position, part.time);
  while (!has_failed_ && demux->GetPiece(&piece)) {
    const bool is_reference = piece.type == kPacketI || piece.type == kPacketP;
    const auto time = static_cast<int32_t>(piece.time_stamp - first_time);
    if (is_reference && time > 0 && static_cast<uint64_t>(time) > part.end) break;
    if (rebase) rebase->ModifyFrameInfo(source.Info().system_format, &piece);
    Write(piece);
  }
  return has_failed_ || demux->HasLost() ? kFileError : kFileOk;
}
