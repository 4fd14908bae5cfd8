#pragma once

#include <span>

#include "ZelvoFile.h"

// Changes the numbers and times of files that are joined, so that each goes on where the one before it ended.
class FrameRebase {
 public:
  void BeginFile() {
    video_.time.known = video_.number.known = audio_.time.known = audio_.number.known = packs_.known = false;
  }
  // Of a piece of a file in that system format.
  void ModifyFrameInfo(uint32_t system_format, PACKET_INFO_EX* piece);

 private:
  struct Count {
    bool known = false;  // for this file
    int64_t offset = 0;
    int64_t next = 0;

    // The offset comes from the first value of a file.
    int64_t Take(int64_t value) {
      if (!known) offset = value - next;
      known = true;
      return value - offset;
    }
  };
  struct Track {
    Count time;  // in the units of the format
    Count number;
  };

  void ModifyVekFrameInfo(PACKET_INFO_EX* piece);
  void ModifyMPEG2PSFrameInfo(PACKET_INFO_EX* piece);
  void ModifyPSH(std::span<uint8_t> header);
  void ModifyESPES(std::span<uint8_t> packet, const PACKET_INFO_EX& piece);
  int64_t Time(Track& track, int64_t time);

  Track video_;
  Track audio_;
  Count packs_;
};
