#pragma once

#include "FileOperator/IFileDemux.h"
#include "FileOperator/ProgramFrames.h"

// Program streams. A packet is the part of the file that carries a frame, with what belongs in front of it.
class CVekPSDemux final : public IFileDemux {
 public:
  // first_time: ms, of the file's first key frame.
  CVekPSDemux(const zelvo::InputFile& file, Header& header, int64_t first_time);
  void MoveTo(uint64_t position, uint64_t time) override;
  bool GetPiece(PACKET_INFO_EX* piece) override {
    frames_.JoinOthers();
    return IFileDemux::GetPiece(piece);
  }

 private:
  bool Next(PACKET_INFO_EX* packet) override;
  uint32_t FrameNumber(const ProgramFrames::Frame& frame);

  const int64_t first_time_;
  ProgramFrames frames_;
  uint32_t run_ = 0;  // of B pictures: the next one's place, 0 when none are expected
};
