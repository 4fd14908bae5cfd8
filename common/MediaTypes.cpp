/*
 * Translates between codec numbers and stream types by way of kCodecTraits, turns frame rates into
 * durations, and does calendar arithmetic on _ZR_SYSTEMTIME.
 */
#include "common/MediaTypes.h"

#include <cmath>

namespace {

// The month must be 1 to 12, as it indexes the table; IsDate checks it before it calls this.
int DaysOfMonth(int month, int year) {
  constexpr int kDays[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
  bool leap = (year % 4 == 0 && year % 100 != 0) || year % 400 == 0;
  return kDays[month - 1] + (month == 2 && leap ? 1 : 0);
}

bool IsDate(const _ZR_SYSTEMTIME& time) {
  return time.month >= 1 && time.month <= 12 && time.day >= 1 && time.day <= DaysOfMonth(time.month, time.year);
}

}  // namespace

uint32_t ConvertStreamType(uint32_t codec) {
  return TraitsOfCodec(codec).stream_type;
}

uint32_t CodecOfStreamType(uint32_t stream_type) {
  // Turned away before the search, so that an entry with 0 in either column can't match.
  if (stream_type == 0) return kCodecNone;
  for (const CodecTraits& traits : kCodecTraits) {
    if (traits.stream_type == stream_type || traits.other_type == stream_type) return traits.codec;
  }
  return kCodecNone;
}

uint32_t MsPerFrame(float frame_rate) {
  // Zero, negative, infinite and NaN rates count as 25 frames a second. Fractions are cut off: 30
  // gives 33.
  return std::isfinite(frame_rate) && frame_rate >= 0.0001f ? static_cast<uint32_t>(1000.0f / frame_rate) : 40;
}

bool IsLastDayOfMonth(const _ZR_SYSTEMTIME& time) {
  return IsDate(time) && time.day == DaysOfMonth(time.month, time.year);
}

void MakeGlobalTime(int64_t ms, _ZR_SYSTEMTIME* time) {
  constexpr int64_t kDay = 24 * 60 * 60 * 1000;
  int64_t of_day = ((time->hour * 60 + time->minute) * 60 + time->second) * int64_t{1000} + time->millisecond + ms;
  int64_t days = of_day / kDay;
  of_day %= kDay;
  // The remainder takes the sign of the dividend. One second past midnight less 2000 ms gives
  // -1000, which becomes 23:59:59 of the day before.
  if (of_day < 0) {
    of_day += kDay;
    --days;
  }
  time->millisecond = static_cast<uint16_t>(of_day % 1000);
  time->second = static_cast<uint16_t>(of_day / 1000 % 60);
  time->minute = static_cast<uint16_t>(of_day / 60000 % 60);
  time->hour = static_cast<uint16_t>(of_day / 3600000);
  // An invalid date stays as it is, though the time of day has already been moved.
  if (days == 0 || !IsDate(*time)) return;

  int year = time->year;
  int month = time->month;
  int64_t day = time->day + days;
  // The year changes in the body, while month is still 12; the step then wraps it to 1.
  for (; day > DaysOfMonth(month, year); month = month % 12 + 1) {
    day -= DaysOfMonth(month, year);
    if (month == 12) ++year;
  }
  while (day < 1) {
    if (month == 1) --year;
    month = month == 1 ? 12 : month - 1;
    // Adds the length of the month just entered: 1 March 2024 less a day is day 0, then 29
    // February.
    day += DaysOfMonth(month, year);
  }
  time->year = static_cast<uint16_t>(year);
  time->month = static_cast<uint16_t>(month);
  time->day = static_cast<uint16_t>(day);
  // The second + 7 is for negative days: 0 less 1 gives 6.
  time->day_of_week = static_cast<uint16_t>(((time->day_of_week + days) % 7 + 7) % 7);
}
