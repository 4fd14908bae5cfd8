/*
 * Builds recordings in memory by wrapping raw video from the test data, picture by picture, in a
 * recorder's container. OwnFormat puts filler sound before each picture and ProgramStream behind
 * it; the writers do the framing, and the caller chooses header, stream types and descriptors.
 */
#pragma once

#include <string>

#include "tests/writers/ElementaryStream.h"
#include "tests/writers/MpegSystems.h"
#include "tests/writers/OwnFormat.h"

// What recorders write and no other program does.

namespace samples {

using writers::ByteString;
const std::string kData = TEST_DATA_DIR "/";

inline ByteString OwnFormat(const char* raw, const writers::MediaHeader& header, size_t sound) {
  writers::OwnFormatWriter writer(header);
  for (const auto& picture : writers::ReadElementaryStream(kData + "demux/" + raw)) {
    writer.Audio(ByteString().Fill(0xD5, sound));
    writer.Video(picture.data, picture.type);
  }
  return writer.Bytes();
}

// recorder: for the descriptors that only the maker's recorders write, or null.
inline ByteString ProgramStream(const char* raw, uint8_t type, uint8_t sound_type, const writers::MakerInfo* recorder) {
  ByteString device, video, audio, out;
  if (recorder) {
    device = writers::DeviceDescriptors(*recorder);
    video = writers::VideoDescriptor(*recorder);
    audio = writers::AudioDescriptor(*recorder);
  }
  const ByteString map = writers::WriteProgramMap(device, {{type, 0xE0, 0, video}, {sound_type, 0xC0, 0, audio}});
  uint32_t number = 0;
  for (const auto& picture : writers::ReadElementaryStream(kData + "demux/" + raw)) {
    // 3600 ticks of the 90 kHz clock are 40 ms, or 25 pictures a second.
    const uint64_t pts = 3600 * number;
    out.Add(writers::WritePack(pts, number++));
    if (picture.type == 'I') out.Add(map);
    out.Add(writers::WritePes(0xE0, picture.data, {.pts = pts, .frame_end = true}));
    out.Add(writers::WritePes(0xC0, ByteString().Fill(0xD5, 320), {.pts = pts, .frame_end = true}));
  }
  return out;
}

}  // namespace samples
