/*
 * Builds recordings in memory for the file tests, in the own format, as program streams and as
 * transport streams. A writer function turns one picture with its index and a start into bytes,
 * and Record strings these together for a range of pictures, so a test changes the format by
 * passing another function. Numbers and times follow from start plus index. Tests can therefore
 * get the expected bytes of a clip or a merged file by calling Record again with another range or
 * start.
 */
#pragma once

#include <algorithm>

#include "common/StartCode.h"
#include "tests/writers/ElementaryStream.h"
#include "tests/writers/MpegSystems.h"
#include "tests/writers/OwnFormat.h"

// 24 pictures with a key frame every eight, as recorders write them.

using writers::ByteString;
const std::string kData = TEST_DATA_DIR "/";

struct Start {
  uint32_t number;
  uint64_t time;  // 1/64 s in the own format, else 1/90,000 s
};
// The part of a recording that carries one picture. index: since the start.
using WritePicture = ByteString (*)(const writers::ElementaryFrame& picture, uint32_t index, Start start);

// Times count 64 ticks a second at 25 pictures a second, rounded down: picture 1 lies 2 ticks
// after the start, picture 8 lies 20 and picture 23 lies 58. The division takes the index alone,
// so another start shifts the times without changing their rounding.
inline ByteString OwnPicture(const writers::ElementaryFrame& picture, uint32_t index, Start start) {
  const bool key = picture.type == 'I';
  return writers::WriteOwnGroup({.number = start.number + index,
                                 .time = uint32_t(start.time) + index * 64 / 25,
                                 .type = key ? 0x1001u : 0x1003u,
                                 .blocks = {{uint16_t(key ? 0x1003 : 0x1004), picture.data}},
                                 .device_time = writers::PackTime({2023, 1, 1, 0, 0, index})});
}

// The same with other data behind the picture.
inline ByteString OwnPictureAndData(const writers::ElementaryFrame& picture, uint32_t index, Start start) {
  const bool key = picture.type == 'I';
  return writers::WriteOwnGroup(
      {.number = start.number + index,
       .time = uint32_t(start.time) + index * 64 / 25,
       .type = key ? 0x1001u : 0x1003u,
       .blocks = {{uint16_t(key ? 0x1003 : 0x1004), picture.data}, {0x2001, ByteString().Fill(0x77, 100)}},
       .device_time = writers::PackTime({2023, 1, 1, 0, 0, index})});
}

// In a group of their own.
inline ByteString OwnPictureThenData(const writers::ElementaryFrame& picture, uint32_t index, Start start) {
  return OwnPicture(picture, index, start)
      .Add(writers::WriteOwnGroup({.number = start.number + index,
                                   .time = uint32_t(start.time) + index * 64 / 25,
                                   .type = 0x1003,
                                   .blocks = {{0x2001, ByteString().Fill(0x77, 100)}}}));
}

inline ByteString Pack(const writers::ElementaryFrame& picture, uint32_t index, Start start, const ByteString& map) {
  // 3600 ticks of 1/90,000 s are 40 ms. The product needs 64 bits: RecordDays passes indexes such
  // as 1,260,000, and 1,260,000 * 3600 is more than 32 bits hold.
  const uint64_t pts = start.time + uint64_t{index} * 3600;
  ByteString out = writers::WritePack(pts, start.number + index);
  if (picture.type == 'I') out.Add(map);
  return out.Add(writers::WritePes(0xE0, picture.data, {.pts = pts, .frame_end = true}));
}
inline ByteString RecorderPicture(const writers::ElementaryFrame& picture, uint32_t index, Start start) {
  const writers::MakerInfo info;
  return Pack(
      picture, index, start,
      writers::WriteProgramMap(writers::DeviceDescriptors(info), {{0x1B, 0xE0, 0, writers::VideoDescriptor(info)}}));
}
// Analysis data that name their picture.
enum class Records { kInFront, kBehind, kInPacksInFront, kInPacksBehind };
template <Records where>
ByteString RecorderPictureAndRecord(const writers::ElementaryFrame& picture, uint32_t index, Start start) {
  const uint64_t pts = start.time + uint64_t{index} * 3600;
  const ByteString record = writers::WritePes(0xBD, ByteString().Big(index, 4), {.pts = pts, .frame_end = true});
  const ByteString pack = writers::WritePack(pts, start.number + index);
  ByteString out = RecorderPicture(picture, index, start);
  if (where == Records::kInPacksInFront) return ByteString(pack).Add(record).Add(out);
  // Falls through to the insertion below: the record then goes behind this added pack, at the new
  // end.
  if (where == Records::kInPacksBehind) out.Add(pack);
  // The packet of the picture is the last one.
  const size_t at = where == Records::kInFront ? out.size() - 6 - 9 - picture.data.size() : out.size();
  // For kInFront, at leaves the 6 + 9 bytes of the packet's header and the picture's data behind
  // it, so the record lands between the pack, or the map of a key frame, and the picture's packet.
  out.insert(out.begin() + static_cast<ptrdiff_t>(at), record.begin(), record.end());
  return out;
}
// Each unit in a packet of its own.
inline ByteString RecorderUnits(const writers::ElementaryFrame& picture, uint32_t index, Start start) {
  const std::span<const uint8_t> data(picture.data);
  const auto next_unit = [&](size_t at) {
    // A start code may have a fourth byte, a zero in front of the other three. It belongs to the
    // unit that follows, so the cut then moves back by one.
    const size_t code = zelvo::FindStartCode(data, at);
    return code > 0 && code < data.size() && data[code - 1] == 0 ? code - 1 : code;
  };
  ByteString out;
  for (size_t at = 0, end; at < data.size(); at = end) {
    // Four bytes on, the search is past the start code of the unit itself; from at it would find
    // that one again and not advance.
    end = next_unit(at + 4);
    const ByteString unit(data.begin() + static_cast<ptrdiff_t>(at), data.begin() + static_cast<ptrdiff_t>(end));
    // Later units go as 'P', so that the map of a key frame is written once, in front of its first
    // unit.
    out.Add(RecorderPicture({unit, at == 0 ? picture.type : 'P'}, index, start));
  }
  return out;
}
inline ByteString OtherPicture(const writers::ElementaryFrame& picture, uint32_t index, Start start) {
  return Pack(picture, index, start, writers::WriteProgramMap({}, {{0x1B, 0xE0, 0, {}}}));
}

inline ByteString OwnHeader() {
  return writers::WriteMediaHeader({.system_format = 1, .video_codec = 0x100, .audio_codec = 0x7111});
}

// The pictures from first on, before last.
inline ByteString Record(WritePicture write, Start start, uint32_t first = 0, uint32_t last = 24) {
  const auto pictures = writers::ReadElementaryStream(kData + "demux/h264.264");
  ByteString out;
  for (uint32_t i = first; i < last; ++i) out.Add(write(pictures[i], i, start));
  return out;
}

// A program (2) or transport stream (3) of others, with a picture every two hours.
inline ByteString RecordDays(uint32_t format) {
  constexpr uint32_t kTwoHours = 2 * 3600 * 25;
  auto pictures = writers::ReadElementaryStream(kData + "demux/h264.264");
  std::vector<size_t> starts = {0};
  ByteString program;
  for (auto& picture : pictures) {
    // Place 1 becomes place 180,000, which is two hours in at 25 pictures a second.
    picture.place *= kTwoHours;
    program.Add(OtherPicture(picture, picture.place, {0, 90000}));
    // Running ends of the pictures, in ascending order as the binary search below needs them.
    starts.push_back(starts.back() + picture.data.size());
  }
  if (format == 2) return program;
  return writers::WriteLoosely(format, 0x100, pictures,
                               [&](size_t offset) { return std::ranges::binary_search(starts, offset); });
}
