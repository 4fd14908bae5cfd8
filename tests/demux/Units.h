#pragma once

#include <span>
#include <vector>

#include "common/StartCode.h"
#include "tests/writers/ByteString.h"

// The units of a frame behind their start codes, whose lengths senders and containers don't keep.
inline std::vector<writers::ByteString> Units(std::span<const uint8_t> frame) {
  std::vector<writers::ByteString> units;
  for (const zelvo::Unit found : zelvo::Units(frame)) {
    writers::ByteString unit = writers::ByteString().Add(found.Payload());
    while (!unit.empty() && unit.back() == 0) unit.pop_back();
    units.push_back(unit);
  }
  return units;
}
