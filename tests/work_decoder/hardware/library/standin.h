#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

// What the stand-in does and what was asked of it.
struct HardwareScript {
  int32_t capable = 1;
  std::vector<int32_t> answers;  // of the next frames; then 1
  std::vector<std::string> calls;
  std::vector<int> returned;  // surfaces, numbered as they were lent
  int lent = 0;
};
