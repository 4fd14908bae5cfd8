#pragma once

#include "FileOperator/IFileDemux.h"
#include "FileOperator/VekGroups.h"

// Recordings in the maker's own format. A packet is a block of a group; the first one has the group's header in front.
class CVekDefDemux final : public IFileDemux {
 public:
  CVekDefDemux(const zelvo::InputFile& file, Header& header);
  void MoveTo(uint64_t position, uint64_t time) override;
  // Whole groups.
  bool GetPiece(PACKET_INFO_EX* piece) override;

 private:
  bool Next(PACKET_INFO_EX* packet) override;
  bool NextGroup();
  // The next block of the group, false behind the last.
  bool FillPacket(PACKET_INFO_EX* packet);

  VekGroups groups_;
  VekGroups::Group group_ = {};
  uint32_t block_ = 0;
  size_t offset_ = 0;
  bool has_key_ = false;  // before it, nothing can be decoded
};
