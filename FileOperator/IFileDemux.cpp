/*
 * Gives out the stored header as the first packet and then whatever the derived class finds next;
 * that class loads its bytes and sets its times with the helpers here.
 */
#include "FileOperator/IFileDemux.h"

bool IFileDemux::GetPacket(PACKET_INFO_EX* packet) {
  if (std::exchange(header_delivered_, true)) return Next(packet);
  packet->type = kPacketHeader;
  packet->data = header_.data();
  packet->length = static_cast<uint32_t>(header_.size());
  return true;
}

bool IFileDemux::Load(uint64_t begin, uint64_t end, PACKET_INFO_EX* packet) {
  constexpr uint64_t kLargest = 4 << 20;
  const bool fits = end - begin <= kLargest;
  if (fits) bytes_.resize(end - begin);
  if (!fits || file_.ReadAt(begin, bytes_) < bytes_.size()) {
    has_lost_ = true;
    return false;
  }
  // The packet only borrows the buffer, which the next Load overwrites, so its bytes must be used
  // or copied before that.
  packet->data = bytes_.data();
  packet->length = static_cast<uint32_t>(bytes_.size());
  return true;
}

void IFileDemux::SetTime(int64_t ms, const MEDIA_SYSTEM_TIME& time, PACKET_INFO_EX* packet) {
  packet->time_stamp = static_cast<uint32_t>(ms);
  packet->time_stamp_high = static_cast<uint32_t>(ms >> 32);
  packet->year = time.year;
  packet->month = time.month;
  packet->day = time.day;
  packet->hour = time.hour;
  packet->minute = time.minute;
  packet->second = time.second;
}
