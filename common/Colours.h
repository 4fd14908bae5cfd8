#pragma once

#include <cstdint>

#include "common/BitReader.h"

// How a stream says that its samples stand for colours. Where it says nothing, they are in video range, by BT.601.
struct Colours {
  bool full_range;  // black is 0 and white 255
  uint8_t matrix;   // its number, which is the same in all video standards; 0 for none
};

namespace zelvo {

inline uint8_t ReadColourDescription(BitReader& bits) {
  if (!bits.Flag()) return 0;
  bits.Skip(16);  // primaries, transfer
  return static_cast<uint8_t>(bits.Read(8));
}

// The video signal type as H.264, H.265 and MPEG-4 have it.
inline Colours ReadSignalType(BitReader& bits) {
  if (!bits.Flag()) return {};
  bits.Skip(3);  // video_format
  const bool full_range = bits.Flag();
  return {full_range, ReadColourDescription(bits)};
}

// The VUI of H.264 and H.265 up to there.
inline Colours ReadVuiColours(BitReader& bits) {
  constexpr uint32_t kExtendedSar = 255;
  if (bits.Flag() && bits.Read(8) == kExtendedSar) bits.Skip(32);  // aspect ratio
  if (bits.Flag()) bits.Skip(1);                                   // overscan
  return ReadSignalType(bits);
}

}  // namespace zelvo
