#pragma once

#include <cstdint>
#include <span>

namespace zelvo {

// The fields of an interlaced picture that a frame of a stream holds. Some senders make a frame of each.
struct Fields {
  static constexpr uint32_t kTop = 1;
  static constexpr uint32_t kBottom = 2;

  uint32_t parities = 0;  // both for a picture that is coded as a whole, none for a frame without a picture
  uint32_t picture = 0;   // a number that the fields of one picture share

  bool IsHalf() const { return parities == kTop || parities == kBottom; }
  bool Completes(const Fields& first) const {
    return IsHalf() && (parities ^ first.parities) == (kTop | kBottom) && picture == first.picture;
  }
};

// Only for sequences that may have fields. frame_num_bits: as their parameter set says.
Fields H264Fields(std::span<const uint8_t> frame, uint32_t frame_num_bits);
Fields Mpeg2Fields(std::span<const uint8_t> frame);

}  // namespace zelvo
