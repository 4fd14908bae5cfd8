#pragma once

#include <string>
#include <vector>

#include "tests/writers/ByteString.h"

namespace writers {

struct ElementaryFrame {
  ByteString data;
  char type;  // I, P or B
};

// The frames of a raw stream whose list lies beside it: a line "size type" each.
std::vector<ElementaryFrame> ReadElementaryStream(const std::string& path);
ByteString ReadFile(const std::string& path);

}  // namespace writers
