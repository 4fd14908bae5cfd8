#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "common/MediaTypes.h"

// What the 40 bytes in front of a stream or file say, in the current kind and in the older ones, which keep their
// fields elsewhere.
struct StreamHeader {
  std::array<uint8_t, 40> bytes = {};
  uint32_t system_format = 0;
  uint32_t video_codec = 0;
  _MP_AUDIO_DESC_ audio = {};
  bool is_older = false;
  // Formats and codecs are among those that exist.
  bool is_plausible = false;
};

// False when the data is too short or begins with no media header.
bool ReadStreamHeader(std::span<const uint8_t> data, StreamHeader* header);
