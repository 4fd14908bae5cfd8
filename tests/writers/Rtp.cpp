/*
 * Writes each RTP packet behind its length in four little-endian bytes; sequence numbers begin at
 * 1 and wrap to 0 after 65535.
 */
#include "tests/writers/Rtp.h"

namespace writers {

RtpWriter& RtpWriter::Add(const RtpPacket& p) {
  ByteString packet;
  packet.Big(p.profile ? 0x90 : 0x80, 1).Big((p.marker ? 0x80 : 0) | p.payload_type, 1).Big(++sequence_, 2);
  packet.Big(p.time_stamp, 4).Big(p.ssrc, 4);
  if (p.profile) packet.Big(*p.profile, 2).Big(p.extension.size() / 4, 2).Add(p.extension);
  packet.Add(p.payload);
  bytes_.Little(packet.size(), 4).Add(packet);
  return *this;
}

}  // namespace writers
