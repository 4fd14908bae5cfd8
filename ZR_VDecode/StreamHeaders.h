#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

#include "common/BitReader.h"
#include "common/StartCode.h"

// Keeps the headers of the last key frame that had some. Others come without, and a new codec instance knows none.
class StreamHeaders {
 public:
  // kLeading stands in front of the essential header, and may come less often.
  enum Role { kOther, kLeading, kEssential, kFurther, kPicture };
  using RoleOf = Role (*)(uint8_t behind_start_code);

  explicit StreamHeaders(RoleOf role_of) : role_of_(role_of) {}

  // What a key frame lacks in front of it; valid until the next one.
  std::span<const uint8_t> Follow(std::span<const uint8_t> frame);
  std::span<const uint8_t> Kept() const { return kept_; }
  // The rest of any frame from behind the start code of its picture; empty when it has none.
  std::span<const uint8_t> FindPicture(std::span<const uint8_t> frame) const;

 private:
  const RoleOf role_of_;
  std::vector<uint8_t> kept_;
  size_t leading_size_ = 0;  // of kept_
};

// The rest of the data from the start code of the first unit that fits; empty when there is none.
template <class Fits>
std::span<const uint8_t> FindUnit(std::span<const uint8_t> data, Fits fits) {
  for (size_t at = zelvo::FindStartCode(data); at + 4 < data.size(); at = zelvo::FindStartCode(data, at + 3)) {
    if (fits(data[at + 3], data[at + 4])) return data.subspan(at);
  }
  return {};
}

inline zelvo::BitReader BitsOf(std::span<const uint8_t> unit) {
  return zelvo::BitReader(unit.subspan(std::min<size_t>(unit.size(), 4)));
}
