/*
 * Measures the time between calendar times and decides from it what to do with a frame. MsFrom
 * gives the signed distance that MillisecondsBetween and CompareSystemTime both build on. All
 * results come from the arguments alone.
 */
#include "src/ManageModule/CalendarTime.h"

#include <cstdlib>

namespace {

constexpr int64_t kDay = 24 * 60 * 60 * 1000;

int DaysOfYear(int year) {
  return (year % 4 == 0 && year % 100 != 0) || year % 400 == 0 ? 366 : 365;
}

int DayOf(const _MP_SYSTEM_TIME_& time) {
  return DayInYear(time.year, time.month, time.day);
}

int64_t OfDay(const _MP_SYSTEM_TIME_& time) {
  return int64_t{time.hour} * 3600000 + time.minute * 60000 + time.second * 1000 + time.millisecond;
}

}  // namespace

// The leap day is added only after February: 1 March 2024 is 1 + 31 + 28 + 1 = 61.
int DayInYear(int year, int month, int day) {
  constexpr int kDays[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
  if (month < 1 || month > 12 || day < 1) return 0;
  const int leap_day = DaysOfYear(year) - 365;
  if (day > kDays[month - 1] + (month == 2 ? leap_day : 0)) return 0;
  for (int i = 0; i < month - 1; ++i) day += kDays[i];
  return day + (month > 2 ? leap_day : 0);
}

int64_t MsFrom(const _MP_SYSTEM_TIME_& start, const _MP_SYSTEM_TIME_& time) {
  // Swapped so that the loop over the years can count upwards.
  if (time.year < start.year) return -MsFrom(time, start);
  int64_t days = DayOf(time) - DayOf(start);
  // From 31 December 2023 to 1 January 2024 this gives 1 - 365 + 365 = 1 day.
  for (int year = start.year; year < time.year; ++year) days += DaysOfYear(year);
  return days * kDay + OfDay(time) - OfDay(start);
}

uint32_t MillisecondsBetween(const _MP_SYSTEM_TIME_& start, const _MP_SYSTEM_TIME_& time) {
  const int64_t ms = MsFrom(start, time);
  const bool same_second = time.year == start.year && time.month == start.month && time.day == start.day &&
                           time.hour == start.hour && time.minute == start.minute && time.second == start.second;
  return ms < 0 || same_second ? 0 : static_cast<uint32_t>(ms);
}

FrameDue CompareSystemTime(const _MP_SYSTEM_TIME_& reference, int64_t elapsed, const _MP_SYSTEM_TIME_& frame,
                           float speed, bool reverse, bool more_waiting) {
  constexpr int64_t kTolerance = 16;
  constexpr int64_t kFarAhead = 30000;
  int64_t ms = MsFrom(reference, frame);
  // The frame lies behind the reference in the direction of play.
  if (reverse ? ms > 0 : ms < 0) return FrameDue::kRebase;
  // Double: a float loses milliseconds after some hours.
  ms = std::llabs(static_cast<int64_t>(static_cast<double>(ms) / static_cast<double>(speed)));
  // At double speed a frame 1000 ms on is due after 500; with 490 elapsed the 10 left are within
  // tolerance.
  if (std::llabs(ms - elapsed) < kTolerance) return FrameDue::kNow;
  if (ms > elapsed) return ms - elapsed > kFarAhead ? FrameDue::kFar : FrameDue::kWait;
  return speed >= 2.0f && more_waiting ? FrameDue::kDrop : FrameDue::kRebase;
}
