#include "common/MediaTypes.h"

#include <cmath>

namespace {

struct StreamType {
  uint32_t codec;
  uint32_t stream_type;
};

// Where codecs share a stream_type, or a codec has several, the first holds.
constexpr StreamType kStreamTypes[] = {
    {kCodecPrivateH264, 0xB0}, {kCodecMpeg2, 0x02},       {kCodecMpeg4, 0x10},       {kCodecMjpeg, 0xB1},
    {kCodecHevc, 0x24},        {kCodecSvac, 0x80},        {kCodecH264, 0x1B},        {kCodecG7221, 0x92},
    {kCodecG722_1011, 0x92},   {kCodecG722_1012, 0x92},   {kCodecG722_1013, 0x92},   {kCodecMpegAudio, 0x03},
    {kCodecAac, 0x0F},         {kCodecPcm7001, 0x9C},     {kCodecG711U, 0x91},       {kCodecG711A, 0x90},
    {kCodecG726, 0x96},        {kCodecG726_7261, 0x96},   {kCodecG726_7262, 0x98},   {kCodec7231, 0x93},
    {kCodec7290, 0x99},        {kCodecPrivateData, 0xBD}, {kCodecPrivateData, 0xBF}, {kCodecHevc, 0xB2},
    {kCodecMpegAudio, 0x04},   {kCodecPcm7001, 0x9D},
};

int DaysOfMonth(int month, int year) {
  constexpr int kDays[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
  bool leap = (year % 4 == 0 && year % 100 != 0) || year % 400 == 0;
  return kDays[month - 1] + (month == 2 && leap ? 1 : 0);
}

bool IsDate(const _ZR_SYSTEMTIME& time) {
  return time.month >= 1 && time.month <= 12 && time.day >= 1 && time.day <= DaysOfMonth(time.month, time.year);
}

}  // namespace

CodecKind KindOfCodec(uint32_t codec) {
  switch (codec) {
    case kCodecPrivateH264:
    case kCodecMpeg2:
    case kCodecMpeg4:
    case kCodecMjpeg:
    case kCodecHevc:
    case kCodecSvac:
    case kCodecH264:
      return CodecKind::kVideo;
    case kCodecG722_1011:
    case kCodecG722_1012:
    case kCodecG722_1013:
    case kCodecMpegAudio:
    case kCodecAac:
    case kCodec3000:
    case kCodecPcm:
    case kCodecPcm7001:
    case kCodecG711U:
    case kCodecG711A:
    case kCodecG7221:
    case kCodec7231:
    case kCodecG726:
    case kCodecG726_7261:
    case kCodecG726_7262:
    case kCodec7290:
      return CodecKind::kAudio;
    case kCodecPrivateData:
      return CodecKind::kPrivate;
    default:
      return CodecKind::kNone;
  }
}

uint32_t ConvertStreamType(uint32_t codec) {
  for (const auto& entry : kStreamTypes) {
    if (entry.codec == codec) return entry.stream_type;
  }
  return 0;
}

uint32_t CodecOfStreamType(uint32_t stream_type) {
  for (const auto& entry : kStreamTypes) {
    if (entry.stream_type == stream_type) return entry.codec;
  }
  return 0;
}

uint32_t MsPerFrame(float frame_rate) {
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
  if (of_day < 0) {
    of_day += kDay;
    --days;
  }
  time->millisecond = static_cast<uint16_t>(of_day % 1000);
  time->second = static_cast<uint16_t>(of_day / 1000 % 60);
  time->minute = static_cast<uint16_t>(of_day / 60000 % 60);
  time->hour = static_cast<uint16_t>(of_day / 3600000);
  if (days == 0 || !IsDate(*time)) return;

  int year = time->year;
  int month = time->month;
  int64_t day = time->day + days;
  for (; day > DaysOfMonth(month, year); month = month % 12 + 1) {
    day -= DaysOfMonth(month, year);
    if (month == 12) ++year;
  }
  while (day < 1) {
    if (month == 1) --year;
    month = month == 1 ? 12 : month - 1;
    day += DaysOfMonth(month, year);
  }
  time->year = static_cast<uint16_t>(year);
  time->month = static_cast<uint16_t>(month);
  time->day = static_cast<uint16_t>(day);
  time->day_of_week = static_cast<uint16_t>(((time->day_of_week + days) % 7 + 7) % 7);
}
