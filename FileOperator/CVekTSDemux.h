#pragma once

#include "FileOperator/IFileDemux.h"
#include "FileOperator/MpegPackets.h"
#include "common/MediaTypes.h"

// Transport streams. A packet is the part of the file from where a frame begins to where the next one does.
class CVekTSDemux final : public IFileDemux {
 public:
  // first_time: ms, of the file's first key frame.
  CVekTSDemux(const zelvo::InputFile& file, Header& header, int64_t first_time);
  void MoveTo(uint64_t position, uint64_t time) override;
  // The first one has the stream's tables in front, without which nothing plays.
  bool GetPiece(PACKET_INFO_EX* piece) override;

 private:
  struct Frame {
    uint64_t position = UINT64_MAX;
    uint32_t codec = kCodecNone;  // of a frame that has begun
    uint32_t pts = 0;
    std::vector<uint8_t> video = {};
    MPEG2_ES_INFO described = {};  // by the maker's descriptors
  };

  bool Next(PACKET_INFO_EX* packet) override;
  void LearnTables();
  // False for a picture of which nothing can be told.
  bool Finish(const Frame& frame, uint64_t end, PACKET_INFO_EX* packet);
  bool LookAt(const Frame& frame);

  const int64_t first_time_;
  MpegPackets packets_;
  zelvo::StampClock clock_;
  Frame frame_;
  uint64_t ahead_ = UINT64_MAX;  // where what belongs to the next one begins
  std::vector<uint8_t> tables_;
  bool tables_copied_ = false;
  uint64_t end_ = 0;  // of what was read

  uint32_t counted_ = 0;
  bool is_known_ = false;  // what the pictures are like
  uint32_t type_ = kPacketP;
  uint32_t width_ = 0;
  uint32_t height_ = 0;
  uint32_t frame_rate_ = 25;
  MEDIA_SYSTEM_TIME device_time_ = {};
};
