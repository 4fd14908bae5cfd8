/*
 * Splits groups into packets, one for each block. Next takes blocks through FillPacket and lets
 * NextGroup fetch another group when they are used up; GetPiece hands out a group as a whole.
 * group_, block_ and offset_ form one cursor and must change together. A packet's data lie in
 * bytes_, which the next packet overwrites.
 */
#include "FileOperator/CVekDefDemux.h"

#include <algorithm>

namespace {

constexpr VekSize kSmallestPicture = {96, 64};
constexpr int64_t kAudioInterval = 40;  // ms

uint32_t TypeOf(const BLOCK_HEADER& block) {
  switch (block.type) {
    case kVekAudio:
    case kVekAudio2:
      return kPacketAudio;
    case kVekVideoI:
      return kPacketI;
    case kVekVideoP:
      return kPacketP;
    case kVekVideoB:
      return kPacketB;
    default:
      return kPacketOther;
  }
}

}  // namespace

CVekDefDemux::CVekDefDemux(const zelvo::InputFile& file, Header& header)
    : IFileDemux(file, header), groups_(file, header, 0, kSmallestPicture) {}

// The emptied group has no blocks left, so the next call fetches one from the new place. Clearing
// has_key_ makes NextGroup drop groups until a key group comes. The time is not needed, as groups
// carry their own.
void CVekDefDemux::MoveTo(uint64_t position, uint64_t) {
  groups_.MoveTo(position);
  group_ = {};
  block_ = 0;
  has_key_ = false;
}

bool CVekDefDemux::NextGroup() {
  do {
    if (!groups_.Next(&group_)) return false;
    has_key_ |= group_.IsKey();
  } while (!has_key_);
  block_ = 0;
  offset_ = GROUP_HEADER::kSize;
  return true;
}

bool CVekDefDemux::Next(PACKET_INFO_EX* packet) {
  while (!FillPacket(packet)) {
    if (!NextGroup()) return false;
  }
  return true;
}

bool CVekDefDemux::FillPacket(PACKET_INFO_EX* packet) {
  const GROUP_HEADER& group = group_.header;
  if (block_ == group.block_count) return false;
  BLOCK_HEADER block;
  ReadBlockHeader(group_.data.subspan(offset_), &block);
  const size_t end = offset_ + BLOCK_HEADER::kSize + block.length;
  const size_t begin = block_ ? offset_ : 0;
  bytes_.assign(group_.data.begin() + static_cast<ptrdiff_t>(begin), group_.data.begin() + static_cast<ptrdiff_t>(end));

  *packet = {};
  packet->type = TypeOf(block);
  packet->data = bytes_.data();
  packet->length = static_cast<uint32_t>(bytes_.size());
  packet->frame_number = group.number + block_;
  packet->width = static_cast<uint16_t>(groups_.PictureSize().width);
  packet->height = static_cast<uint16_t>(groups_.PictureSize().height);

  // A group's time is that of its first B picture, where it has some; the P picture in front of them is shown last.
  const double rate = group.frame_rate ? group.frame_rate : 25;
  const bool is_picture = packet->type != kPacketAudio && packet->type != kPacketOther;
  packet->frame_rate = is_picture ? static_cast<float>(rate) : packet->type == kPacketAudio ? 25.0f : -1.0f;
  // Group times count 64ths of a second: 160 gives 2500 ms.
  int64_t ms = int64_t{group.time} * 1000 / 64;
  if (packet->type == kPacketP) {
    // With 3 pictures at 25 a second, the P picture in block 0 comes 80 ms after the group's time,
    // the B pictures in blocks 1 and 2 after 0 and 40 ms.
    ms += static_cast<int64_t>((group_.pictures - 1) * (1000 / rate));
  } else if (packet->type == kPacketB) {
    ms += static_cast<int64_t>((int64_t{block_} - 1) * (1000 / rate));
  } else if (packet->type != kPacketI) {
    ms += block_ * kAudioInterval;
  }
  // A B picture in block 0 of a group at time 0 would come to -40 ms, hence the floor.
  SetTime(std::max<int64_t>(ms, 0), VekUnpackTime(group.packed_time), packet);
  ++block_;
  offset_ = end;
  return true;
}

// Starts with a fresh group each time; blocks of the current one that are still unread are passed
// over, and so are groups without blocks.
bool CVekDefDemux::GetPiece(PACKET_INFO_EX* piece) {
  do {
    if (!NextGroup()) return false;
  } while (!FillPacket(piece));
  // A group with B pictures is shown from the first of them on.
  if (PACKET_INFO_EX second; FillPacket(&second) && second.type == kPacketB) piece->time_stamp = second.time_stamp;
  // Must stand behind the look at the second block, because each FillPacket overwrites bytes_.
  bytes_.assign(group_.data.begin(), group_.data.end());
  piece->data = bytes_.data();
  piece->length = static_cast<uint32_t>(bytes_.size());
  return true;
}
