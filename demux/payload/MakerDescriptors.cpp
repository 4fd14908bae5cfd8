/*
 * Unpacks the maker's descriptors into records that build up over several calls.
 * ReadMakerDescriptor matches tag and length together, which is what keeps the fixed offsets in
 * the helpers inside the data. A descriptor 0x40 or 0x41 has to come before those for video and
 * audio, and the mark and version that 0x40 leaves in MakerInfo decide whether the video flags are
 * read.
 */
#include "demux/payload/MakerDescriptors.h"

#include <algorithm>
#include <cstring>

namespace zelvo {

namespace {

uint16_t Pair(std::span<const uint8_t> d, size_t at) {
  return static_cast<uint16_t>(d[at] << 8 | d[at + 1]);
}

// 22 bits of a rate in three bytes.
uint32_t Rate(std::span<const uint8_t> d, size_t at) {
  // The bytes 00 7D 00 give 125 * 64 = 8000.
  return static_cast<uint32_t>(d[at] << 14 | d[at + 1] << 6 | d[at + 2] >> 2);
}

void ReadDeviceTime(std::span<const uint8_t> d, MakerInfo* maker) {
  maker->present = true;
  maker->company_mark = Pair(d, 2);
  maker->stream_version = Pair(d, 4);
  RTP_DEVICE_INFO& device = maker->device;
  device.time.year = static_cast<uint16_t>(2000 + d[6]);
  device.time.month = d[7] >> 4;
  // The fields are packed without regard to bytes: 0xC7 0xD6 holds month 12, day 15 and hour 21,
  // and its last two bits begin the minute.
  device.time.day = (d[7] << 1 | d[8] >> 7) & 31;
  device.time.hour = d[8] >> 2 & 31;
  device.time.minute = (d[8] << 4 | d[9] >> 4) & 63;
  device.time.second = (d[9] << 2 | d[10] >> 6) & 63;
  device.time.millisecond = (d[10] << 5 | d[11] >> 3) & 0x3FF;
  device.encryption = d[11] & 7;
  device.time_attribute = d[12];
  // Hours and quarters of an hour: 0x2A is 5 * 60 + 2 * 15 = 330 minutes.
  device.time_zone = (d[13] >> 3 & 15) * 60 + (d[13] & 7) * 15;
}

float FrameRate(uint32_t ticks) {
  constexpr uint32_t kNone = 0x7FFFFE;
  constexpr uint32_t kUsual = 3600;
  // Tested first, since these values would otherwise count as out of range and become 25 frames
  // per second. They give a rate close to zero instead.
  if (ticks >= kNone) {
    ticks = 0x7FFFFF;
  } else if (ticks < 1350 || ticks > 1530000) {
    ticks = kUsual;
  }
  // The duration is in units of a 90 kHz clock, so 3600 means 25 frames per second.
  return 90000.0f / static_cast<float>(ticks);
}

void ReadVideo(std::span<const uint8_t> d, MakerInfo* maker, MPEG2_ES_INFO* video) {
  uint32_t flags = 0;
  if (maker->company_mark == kCompanyMark && maker->stream_version > 1) {
    if (!(d[10] & 0x10)) flags |= kLayeredStream;
    if ((d[11] & 3) == 1) flags |= kWithSmartTime;
    if (d[10] & 8) flags |= kSmartStream;
  }
  maker->device.video_flags = flags;
  video->width = Pair(d, 6);
  video->height = Pair(d, 8);
  video->interlaced = d[10] >> 7;
  video->extra_pictures = d[10] >> 5 & 3;
  video->reserved = d[11] >> 5;
  float rate = FrameRate(static_cast<uint32_t>(d[13] << 15 | d[14] << 7 | d[15] >> 1));
  // The layers of a stream come with a descriptor each; the fastest gives the rate.
  video->frame_rate = flags & 2 ? std::max(video->frame_rate, rate) : rate;
}

}  // namespace

void ReadMakerDescriptor(std::span<const uint8_t> d, MakerInfo* maker, MPEG2_ES_INFO* video, MPEG2_ES_INFO* audio) {
  if (d.size() < 2 || d.size() != d[1] + 2u) return;
  switch (d[0] << 8 | d[1]) {
    case 0x400E:
      ReadDeviceTime(d, maker);
      break;
    case 0x4112:
      if (Pair(d, 2) != kCompanyMark) break;
      maker->present = true;
      // The 18 bytes behind tag and length are the mark and the 16 of the identifier.
      std::memcpy(maker->device.device_id, &d[4], sizeof maker->device.device_id);
      break;
    case 0x420E:
      if (maker->present && video) ReadVideo(d, maker, video);
      break;
    case 0x430A:
      if (!maker->present || !audio) break;
      audio->channels = (d[4] & 1) + 1;
      audio->bits_per_sample = 16;
      audio->sample_rate = Rate(d, 5);
      audio->bit_rate = Rate(d, 8);
      break;
    case 0x440A:
      if (!maker->present || !video) break;
      video->flags |= 4;
      video->extended[0] = Pair(d, 2);
      // Fourteen bits, seven from either byte; the lowest bit of d[5] is left out.
      video->extended[1] = static_cast<uint32_t>((d[4] & 127) << 7 | d[5] >> 1);
      video->extended[2] = Pair(d, 6);
      video->extended[3] = Pair(d, 8);
      break;
  }
}

}  // namespace zelvo
