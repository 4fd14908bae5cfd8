#pragma once

#include <cstdint>

#include "ZelvoTypes.h"

// 1 to 366; 0 for a day that there is none.
int DayInYear(int year, int month, int day);

// Milliseconds from one calendar time to a later one, 0 when it is not later. Two times of the same second
// count as equal.
uint32_t MillisecondsBetween(const _MP_SYSTEM_TIME_& start, const _MP_SYSTEM_TIME_& time);

// Also of times within the same second. Negative when time is the earlier one.
int64_t MsFrom(const _MP_SYSTEM_TIME_& start, const _MP_SYSTEM_TIME_& time);

// What a member of a synchronisation group does with its next frame.
enum class FrameDue {
  kNow,
  kWait,
  kRebase,  // the group's clock has to start again from this frame
  kFar,     // more than half a minute ahead
  kDrop,    // late at high speed, and there are more
};

// Compares a frame's time with the clock of its group, which showed reference elapsed ms ago.
FrameDue CompareSystemTime(const _MP_SYSTEM_TIME_& reference, int64_t elapsed, const _MP_SYSTEM_TIME_& frame,
                           float speed, bool reverse, bool more_waiting);
