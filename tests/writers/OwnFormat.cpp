/*
 * Writes the recorders' own little-endian format: a 40-byte media header and then groups of
 * blocks. Only Video advances the frame count that numbers and times come from, so sound shares
 * those of the next picture.
 */
#include "tests/writers/OwnFormat.h"

namespace writers {

// Six bits of years since 2000 reach 2063; month, day, hour, minute and second take 4, 5, 5, 6 and
// 6.
uint32_t PackTime(const DeviceTime& t) {
  return (t.year - 2000) << 26 | t.month << 22 | t.day << 17 | t.hour << 12 | t.minute << 6 | t.second;
}

ByteString WriteMediaHeader(const MediaHeader& h) {
  ByteString out{'I', 'M', 'R', 'Z'};
  out.Little(0x0101, 2).Little(0, 2).Little(h.system_format, 2).Little(h.video_codec, 2).Little(h.audio_codec, 2);
  out.Little(h.channels, 1).Little(h.bits, 1).Little(h.sample_rate, 4).Little(h.bit_rate, 4);
  return out.Fill(0, 16);
}

ByteString WriteOwnGroup(const OwnGroup& g) {
  ByteString out;
  // The first block alone decides whether the group counts as sound.
  bool sound = !g.blocks.empty() && g.blocks[0].type <= 0x1002;
  out.Little(1, 4).Little(g.number + 0x1000, 4).Little(g.time, 4).Little(sound ? 0x1001 : 0x1000, 4);
  out.Little(g.blocks.size() + 0x1000, 4).Little(g.width | g.height << 16, 4).Little(g.type, 4);
  out.Little(g.frame_rate + 0x1000, 4).Fill(0, 12).Little(g.device_time, 4);
  for (const OwnBlock& block : g.blocks) {
    if (block.has_header) {
      out.Add(block.data);
      continue;
    }
    out.Little(block.type, 2).Fill(0, 6).Little(block.encryption << 8 | (block.interlaced ? 0x20 : 0), 4);
    out.Fill(0, 4).Little(block.data.size(), 4).Add(block.data);
  }
  return out;
}

void OwnFormatWriter::Video(const ByteString& frame, char type) {
  uint16_t block = type == 'I' ? 0x1003 : type == 'P' ? 0x1004 : 0x1005;
  uint32_t group = type == 'I' ? 0x1001 : 0x1003;
  OwnGroup out{frames_, VideoTime(), group, {{block, frame}}};
  out.device_time = PackTime({2023, 2, 28, 23, 59, 59});
  Group(out);
  // Counted after the group is written, so the first picture has number 0 and time 0.
  ++frames_;
}

void OwnFormatWriter::Audio(const ByteString& frame) {
  Group({frames_, VideoTime(), 0x1003, {{0x1001, frame}}});
}

}  // namespace writers
