#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "common/Fields.h"

namespace zelvo {

// What a unit of a video stream means for the question where frames begin.
enum class UnitRole {
  kNone,         // goes with what is in front of it
  kHeader,       // leads a picture, unless the rest of one follows
  kDelimiter,    // leads a picture or a field
  kPicture,      // the first part of one
  kSecondField,  // its first part
  kRest,         // any other part
};

// Tells the roles of the units of H.264, HEVC, MPEG-2 and MPEG-4, which it is given in their order.
class UnitRoles {
 public:
  // data: from the unit's start code to the end of what is there. Nothing when that is too little.
  std::optional<UnitRole> Take(uint32_t codec, std::span<const uint8_t> data);
  bool AwaitsSecondField() const { return first_field_.IsHalf(); }
  // The next unit may be any of the same video.
  void Jump() { first_field_ = {}; }

 private:
  std::optional<UnitRole> OfH264(std::span<const uint8_t> data);
  std::optional<UnitRole> OfMpeg2(std::span<const uint8_t> data);
  UnitRole OfPicture(const Fields& fields);

  Fields first_field_;
  uint32_t frame_number_bits_ = 0;  // of H.264 that may have fields
};

}  // namespace zelvo
