/*
 * Gathers header units up to the first picture and works out which of the stored ones a frame
 * needs in front of it. A frame without the essential header gets all that is kept; one that lacks
 * only the leading part gets just that.
 */
#include "ZR_VDecode/StreamHeaders.h"

#include <new>
#include <utility>

#include "common/StartCode.h"

std::span<const uint8_t> StreamHeaders::Follow(std::span<const uint8_t> frame) try {
  std::vector<uint8_t> leading, own;
  bool complete = false;
  for (const zelvo::Unit unit : zelvo::Units(frame)) {
    const Role role = role_of_(unit[0]);
    if (role == kPicture) break;
    const std::span<const uint8_t> bytes = unit.WithStartCode();
    std::vector<uint8_t>& kind = role == kLeading ? leading : own;
    if (role != kOther) kind.insert(kind.end(), bytes.begin(), bytes.end());
    complete |= role == kEssential;
  }
  if (!complete) return kept_;
  const bool lacks_leading = leading.empty();
  if (lacks_leading) leading.assign(kept_.data(), kept_.data() + leading_size_);
  // All that can run out of memory happens before kept_ is replaced, so a failure leaves the old
  // headers whole.
  own.insert(own.begin(), leading.begin(), leading.end());
  kept_ = std::move(own);
  leading_size_ = leading.size();
  return std::span(kept_).first(lacks_leading ? leading_size_ : 0);
} catch (const std::bad_alloc&) {
  return {};
}

std::span<const uint8_t> StreamHeaders::FindPicture(std::span<const uint8_t> frame) const {
  for (const zelvo::Unit unit : zelvo::Units(frame)) {
    if (role_of_(unit[0]) == kPicture) return unit.Rest();
  }
  return {};
}
