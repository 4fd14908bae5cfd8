#pragma once

#include <array>
#include <vector>

#include "FileOperator/FileDescription.h"
#include "common/InputFile.h"
#include "common/MediaHeader.h"

enum PacketType : uint32_t {
  kPacketHeader = 0,
  kPacketI = 0x1000,
  kPacketB = 0x1001,
  kPacketP = 0x1002,
  kPacketAudio = 0x2000,
  kPacketOther = 0x3000,
};

// Reads an analysed file packet by packet. Has its own position, so that the file may be indexed meanwhile.
class IFileDemux {
 public:
  using Header = std::array<uint8_t, _VEK_MEDIAINFO_::kSize>;

  virtual ~IFileDemux() = default;
  IFileDemux(const IFileDemux&) = delete;
  IFileDemux& operator=(const IFileDemux&) = delete;

  // The media header first. False behind the last packet.
  bool GetPacket(PACKET_INFO_EX* packet);
  // What a copy of the file takes next, filled in as a packet: a picture or sound, with the data that go with it.
  virtual bool GetPiece(PACKET_INFO_EX* piece) = 0;
  // Goes on with the key frame there. time: its own, in ms since the file's first one.
  virtual void MoveTo(uint64_t position, uint64_t time) = 0;

  // Something of the file couldn't be read, or was larger than any packet is.
  bool HasLost() const { return has_lost_; }

 protected:
  // The file and the header outlast the object.
  IFileDemux(const zelvo::InputFile& file, Header& header) : file_(file), header_(header) {}

  virtual bool Next(PACKET_INFO_EX* packet) = 0;
  // Puts a part of the file into a packet.
  bool Load(uint64_t begin, uint64_t end, PACKET_INFO_EX* packet);
  static void SetTime(int64_t ms, const MEDIA_SYSTEM_TIME& time, PACKET_INFO_EX* packet);

  const zelvo::InputFile& file_;
  std::vector<uint8_t> bytes_;  // of the packet

 private:
  Header& header_;
  bool header_delivered_ = false;
  bool has_lost_ = false;
};
