#pragma once

#include <string>
#include <vector>

#include "tests/writers/ByteString.h"

namespace writers {

struct ElementaryFrame {
  ByteString data;
  char type;           // I, P or B
  uint32_t place = 0;  // in the order of display
};

// The frames of a raw stream whose list lies beside it: a line "size type" each, or "size type place".
std::vector<ElementaryFrame> ReadElementaryStream(const std::string& path);
ByteString ReadFile(const std::string& path);

}  // namespace writers
