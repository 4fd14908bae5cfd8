/*
 * Judges whether unread bytes begin with a complete unit, by a separate check for each of three
 * container formats. The checks read headers and lengths, keep no state and consume nothing. Other
 * formats count as waiting without a look at the data.
 */
#include "src/WorkModule/Source/WaitingData.h"

#include "common/ByteReader.h"
#include "common/MediaTypes.h"

namespace {

// The demultiplexer of the own format accepts fewer types.
bool IsFrameType(uint32_t type) {
  return (type >= 0x1001 && type <= 0x1008) || type == 0x2001 || type == 0x3001 || type == 0x4001 || type == 0x5001 ||
         type == 0x6001;
}

bool IsBlockType(uint32_t type) {
  return (type >= 0x1001 && type <= 0x1005) || type == 0x2001 || type == 0x2002 || (type >= 0x3001 && type <= 0x3005);
}

bool IsGroupWaiting(std::span<const uint8_t> data) {
  constexpr size_t kGroupHeader = 48;
  constexpr size_t kBlockHeader = 20;
  constexpr uint32_t kBias = 0x1000;
  if (data.size() < kGroupHeader) return false;
  zelvo::ByteReader in(data);
  const uint32_t start = in.U32Le();
  in.Seek(12);
  const uint32_t group_type = in.U32Le();
  // The count is stored with 0x1000 added: 0x1003 means three blocks. A smaller value wraps to a
  // huge count, and the loop then ends when the data does or at an unknown type.
  const uint32_t blocks = in.U32Le() - kBias;
  in.Seek(24);
  if (start != 1 || (group_type != 0x1000 && group_type != 0x1001) || !IsFrameType(in.U32Le())) return true;
  in.Seek(kGroupHeader);
  for (uint32_t i = 0; i < blocks; ++i) {
    if (in.Left() < kBlockHeader) return false;
    // An unknown type is left to the splitter, so the data counts as waiting.
    if (!IsBlockType(in.U16Le())) return true;
    in.Skip(14);
    in.Skip(in.U32Le());
    // The block's length leads past the end of the data, so its payload isn't all there yet.
    if (!in.Ok()) return false;
  }
  return true;
}

bool IsPacketWaiting(std::span<const uint8_t> data) {
  constexpr uint8_t kPackHeader = 0xBA;
  if (data.size() < 6 || data[0] != 0 || data[1] != 0 || data[2] != 1 || data[3] < kPackHeader) return false;
  // A pack header has 14 bytes, and the low three bits of the last one count the stuffing behind
  // it: 0xFB means 3, so 17 bytes are needed.
  if (data[3] == kPackHeader) return data.size() >= 14 && data.size() >= 14u + (data[13] & 7);
  // The length counts from behind its own field: 00 0A needs 6 + 10 = 16 bytes.
  return data.size() >= 6u + zelvo::ByteReader(data.subspan(4)).U16Be();
}

}  // namespace

bool IsDataWaiting(uint32_t system_format, std::span<const uint8_t> data) {
  constexpr size_t kTransportPacket = 188;
  switch (system_format) {
    case kFormatOwn:
      return IsGroupWaiting(data);
    case kFormatProgramStream:
      return IsPacketWaiting(data);
    case kFormatTransportStream:
      return data.size() >= kTransportPacket && data[0] == 0x47;
    default:
      return true;
  }
}
