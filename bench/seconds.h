/*
 * Reads a POSIX clock as seconds: 1 s and 500000000 ns give 1.5.
 */
#pragma once

#include <ctime>

inline double Seconds(clockid_t clock) {
  timespec now;
  clock_gettime(clock, &now);
  return static_cast<double>(now.tv_sec) + static_cast<double>(now.tv_nsec) / 1e9;
}
