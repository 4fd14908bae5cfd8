#pragma once

#include "FileOperator/IFileDemux.h"
#include "FileOperator/ProgramFrames.h"

// Program streams. A packet is the part of the file that carries a frame, with what belongs in front of it.
class CVekPSDemux final : public IFileDemux {
 public:
  // first_time: ms, of the file's first key frame.
  CVekPSDemux(const zelvo::InputFile& file, Header& header, int64_t first_time);
  void MoveTo(uint64_t position, uint64_t time) override;
  // Analysis data go with the picture of their time, whether they stand in front of it or behind.
  bool GetPiece(PACKET_INFO_EX* piece) override;

 private:
  bool Next(PACKET_INFO_EX* packet) override;
  uint32_t FrameNumber(const ProgramFrames::Frame& frame);

  const int64_t first_time_;
  ProgramFrames frames_;
  uint32_t run_ = 0;           // of B pictures: the next one's place, 0 when none are expected
  int64_t begin_ = INT64_MIN;  // ms: what is older belongs to pictures in front of it

  // Of a copy.
  int64_t latest_ = INT64_MIN;  // ms: up to there, data belong to pictures that it has
  std::vector<uint8_t> piece_;
  std::vector<uint8_t> ahead_;  // data of a picture to come
  std::optional<PACKET_INFO_EX> next_;
};
