#include "demux/vek_demux/VekFormat.h"

#include <cstring>

#include "common/ByteReader.h"

using zelvo::ByteReader;

namespace {

// Counts are stored plus 0x1000; a smaller value is the count 0.
uint32_t Count(uint32_t stored) {
  return stored < 0x1000 ? 0 : stored - 0x1000;
}

}  // namespace

bool ReadGroupHeader(std::span<const uint8_t> data, GROUP_HEADER* header) {
  ByteReader in(data);
  header->sync = in.U32Le();
  header->number = in.U32Le() - 0x1000;
  header->time = in.U32Le();
  header->kind = in.U32Le();
  header->block_count = in.U32Le() - 0x1000;
  header->resolution = in.U32Le();
  header->type = in.U32Le();
  header->frame_rate = Count(in.U32Le());
  in.Skip(12);
  header->packed_time = in.U32Le();
  return in.Ok();
}

bool ReadBlockHeader(std::span<const uint8_t> data, BLOCK_HEADER* header) {
  ByteReader in(data);
  header->type = in.U16Le();
  in.Skip(6);
  header->flags = in.U32Le();
  in.Skip(4);
  header->length = in.U32Le();
  return in.Ok();
}

bool ReadFileHeader(std::span<const uint8_t> data, QUINTAVEL_MEDIA_FILE_HEADER* header) {
  ByteReader in(data);
  in.Skip(8);
  header->version = in.U32Le();
  in.Skip(6);
  header->video_standard = in.U16Le();
  header->channels = static_cast<uint16_t>(in.U16Le() - 0x1000);
  header->bits_per_sample = in.U16Le();
  header->sample_rate = in.U32Le();
  header->resolution = in.U32Le();
  header->audio_format = in.U32Le();
  return in.Ok();
}

size_t VekFindSync(std::span<const uint8_t> data, size_t from) {
  constexpr uint8_t kSync[] = {1, 0, 0, 0};
  while (from + sizeof kSync <= data.size()) {
    const void* one = std::memchr(data.data() + from, 1, data.size() - from - (sizeof kSync - 1));
    if (!one) break;
    from = static_cast<size_t>(static_cast<const uint8_t*>(one) - data.data());
    if (std::memcmp(one, kSync, sizeof kSync) == 0) return from;
    ++from;
  }
  return data.size();
}

VekSize vek_parse_video_resolution(uint32_t code, uint32_t video_standard) {
  bool pal = video_standard == QUINTAVEL_MEDIA_FILE_HEADER::kPal;
  switch (code) {
    case 0x1001:
      return {352, pal ? 288u : 240u};
    case 0x1002:
      return {176, pal ? 144u : 128u};
    case 0x1003:
      return {704, pal ? 576u : 480u};
    case 0x1004:
      return {704, pal ? 288u : 240u};
    case 0x1005:
      return {96, pal ? 80u : 64u};
    case 0x1006:
      return {320, 240};
    case 0x1007:
      return {160, 128};
    case 0x1008:
      return {528, pal ? 384u : 320u};
    default:
      return {code & 0xFFFF, code >> 16};
  }
}

_ZR_SYSTEMTIME VekUnpackTime(uint32_t packed) {
  return {.year = static_cast<uint16_t>((packed >> 26) + 2000),
          .month = static_cast<uint16_t>(packed >> 22 & 15),
          .day_of_week = 0,
          .day = static_cast<uint16_t>(packed >> 17 & 31),
          .hour = static_cast<uint16_t>(packed >> 12 & 31),
          .minute = static_cast<uint16_t>(packed >> 6 & 63),
          .second = static_cast<uint16_t>(packed & 63),
          .millisecond = 0};
}
