#pragma once

#include "tests/writers/ByteString.h"

namespace writers {

// Parts of an MP4 file.
ByteString Box(const char* type, const ByteString& payload);
ByteString Table(const char* type, size_t count, const ByteString& entries);
ByteString Track(const char* handler, uint32_t time_scale, uint64_t duration, const ByteString& tables);

struct VideoEntry {
  uint16_t width = 176;
  uint16_t height = 144;
  size_t padding = 0;  // in front of the configuration

  ByteString Write(const char* type, const ByteString& configuration) const;
  ByteString WriteH264(const ByteString& sequence_set, const ByteString& picture_set) const;
};

// A track of H.264 whose samples all lie in the same place.
struct SharedSamples {
  static constexpr uint32_t kData = 72;  // where that is in the file

  uint32_t samples;
  uint32_t sample_size = 16;
  uint32_t time_scale = 1'000'000;
  ByteString descriptions = Table("stsd", 1, VideoEntry().WriteH264({0x67, 66, 0, 30}, {}));
  ByteString durations = Table("stts", 1, ByteString().Big(UINT32_MAX, 4).Big(1, 4));
  ByteString keys = Table("stss", 1, ByteString().Big(1, 4));
  ByteString runs = Table("stsc", 1, ByteString().Big(1, 4).Big(UINT32_MAX, 4).Big(1, 4));
  ByteString chunks = Table("stco", 1, ByteString().Big(kData, 4));
  ByteString other_tracks = {};
  ByteString data = ByteString().Big(12, 4).Add(ByteString{0x41, 0x9A}).Fill(0x9A, 10);

  ByteString Index() const;
  ByteString File() const;
  ByteString Stream() const;
};

}  // namespace writers
