/*
 * Converts between the player's time and the public one, and packs a time into 32 bits.
 */
#pragma once

#include "Zelvoctl.h"

inline ZELVO_SYSTEM_TIME ToPublicTime(const _MP_SYSTEM_TIME_& time) {
  return {time.year, time.month, time.day, time.hour, time.minute, time.second, time.millisecond};
}

inline _MP_SYSTEM_TIME_ ToPlayerTime(const ZELVO_SYSTEM_TIME& time) {
  // Values are cut to 16 bits.
  auto field = [](uint32_t value) { return static_cast<uint16_t>(value); };
  return {field(time.year),   field(time.month),      0, field(time.day), field(time.hour), field(time.minute),
          field(time.second), field(time.millisecond)};
}

// 6 bits year since 2000, 4 month, 5 day, 5 hour, 6 minute, 6 second.
inline uint32_t PackTime(const _MP_SYSTEM_TIME_& time) {
  // 2024-03-05 01:02:03 gives 0x60CA1083. The year wraps after 2063, and milliseconds are dropped.
  return ((time.year - 2000u) & 0x3F) << 26 | (time.month & 0xFu) << 22 | (time.day & 0x1Fu) << 17 |
         (time.hour & 0x1Fu) << 12 | (time.minute & 0x3Fu) << 6 | (time.second & 0x3Fu);
}
