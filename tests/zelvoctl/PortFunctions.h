#pragma once

#include <vector>

// Every function for a port, with arguments that an application might use.
struct PortFunction {
  const char* name;
  double (*call)(int port);
};
extern const std::vector<PortFunction> kPortFunctions;

// A recording of 50 pictures, 352 x 288, with sound.
extern const char* const kRecording;
