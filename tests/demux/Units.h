#pragma once

#include <span>
#include <vector>

#include "common/StartCode.h"
#include "tests/writers/ByteString.h"

// The units of a frame behind their start codes, whose lengths senders and containers don't keep.
inline std::vector<writers::ByteString> Units(std::span<const uint8_t> frame) {
  std::vector<writers::ByteString> units;
  for (size_t at = zelvo::FindStartCode(frame) + 3; at < frame.size();) {
    const size_t next = zelvo::FindStartCode(frame, at);
    writers::ByteString unit(frame.begin() + static_cast<ptrdiff_t>(at), frame.begin() + static_cast<ptrdiff_t>(next));
    while (!unit.empty() && unit.back() == 0) unit.pop_back();
    units.push_back(unit);
    at = next + 3;
  }
  return units;
}
