/*
 * Turns a stored H.264 stream into input for decoder tests, together with the results to expect.
 * The constructor cuts the stream at its access unit delimiters, gives each frame a time from the
 * text file beside it and reads its type from the first slice. The checksums from the same text
 * file are compared with what Checksum gives for decoded pictures.
 */
#pragma once

#include <cstdint>
#include <fstream>
#include <iterator>
#include <span>
#include <string>
#include <vector>

#include "common/BitReader.h"
#include "common/MediaTypes.h"
#include "common/StartCode.h"

using Bytes = std::vector<uint8_t>;

// A stream of tests/data/decode: its frames with the records that a splitter would give them, and the checksums of
// its pictures in the order of display.
struct H264File {
  struct Frame {
    Bytes data;
    VIDEO_DEC_PARA record = {};
  };
  std::vector<Frame> frames;
  std::vector<uint32_t> checksums;

  H264File(const std::string& name, uint32_t width, uint32_t height, float frame_rate = 25.0f) {
    const std::string path = TEST_DATA_DIR "/decode/" + name;
    std::ifstream file(path + ".264", std::ios::binary);
    const Bytes stream{std::istreambuf_iterator<char>(file), {}};
    std::ifstream list(path + ".txt");
    std::vector<uint32_t> times;
    // Pairs of a word and a number: "in" brings a frame's time, any other word a checksum. Base 0
    // lets the number be decimal or hexadecimal.
    for (std::string kind, value; list >> kind >> value;) {
      (kind == "in" ? times : checksums).push_back(static_cast<uint32_t>(std::stoul(value, nullptr, 0)));
    }
    // Ends with the stream or with the times, so no frame is left without one.
    for (size_t at = Delimiter(stream, 0); at < stream.size() && frames.size() < times.size();) {
      // Four bytes on is just behind this delimiter's start code, so the search finds the next
      // one.
      const size_t next = Delimiter(stream, at + 4);
      Frame& frame = frames.emplace_back();
      frame.data.assign(stream.begin() + static_cast<ptrdiff_t>(at), stream.begin() + static_cast<ptrdiff_t>(next));
      VIDEO_DEC_PARA& record = frame.record;
      record.frame_interval = 40;
      record.frame_type = record.frame.type = PictureType(frame.data);
      record.frame.width = width;
      record.frame.height = height;
      record.frame.frame_rate = frame_rate;
      record.frame.frame_number = record.frame.container_frame_number = static_cast<uint32_t>(frames.size() - 1);
      record.frame.time_stamp = times[frames.size() - 1];
      at = next;
    }
  }

 private:
  // The access unit delimiter from there on, with its start code.
  static size_t Delimiter(const Bytes& stream, size_t from) {
    size_t at = zelvo::FindStartCode(stream, from);
    while (at + 3 < stream.size() && (stream[at + 3] & 31) != 9) at = zelvo::FindStartCode(stream, at + 3);
    // The search finds the three bytes 0 0 1. One step back takes in the zero before them, as
    // delimiters have the long start code.
    return at + 3 < stream.size() ? at - 1 : stream.size();
  }

  static uint32_t PictureType(const Bytes& frame) {
    for (size_t at = zelvo::FindStartCode(frame); at + 4 < frame.size(); at = zelvo::FindStartCode(frame, at + 3)) {
      const int type = frame[at + 3] & 31;
      if (type != 1 && type != 5) continue;
      zelvo::BitReader bits(frame.data() + at + 4, frame.size() - at - 4);
      bits.ReadUe();
      constexpr uint32_t kTypes[] = {kFrameP, kFrameB, kFrameI};
      return kTypes[bits.ReadUe() % 5];
    }
    return 0;
  }
};

// As ffmpeg's framecrc muxer counts.
inline uint32_t Checksum(std::span<const uint8_t> data) {
  uint32_t a = 0;
  uint32_t b = 0;
  for (const uint8_t byte : data) {
    a = (a + byte) % 65521;
    b = (b + a) % 65521;
  }
  return b << 16 | a;
}
