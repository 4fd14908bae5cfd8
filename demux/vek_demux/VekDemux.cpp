#include "demux/vek_demux/VekDemux.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <span>
#include <type_traits>

#include "common/ByteReader.h"
#include "common/MediaHeader.h"
#include "demux/IDemux.h"
#include "demux/vek_demux/VekFormat.h"

namespace {

using Bytes = std::span<uint8_t>;

enum Status : uint32_t {
  kNull = 0x80000000,
  kParameter = 0x80000001,
  kForeignFormat = 0x80000002,
};

struct Context {
  uint32_t version;
  uint32_t video_standard;
  GROUP_HEADER group;
  uint32_t next_block;
  void (*callback)(_VEK_DEMUX_OUTPUT_*, void*);
  void* user;
  VEK_DEVICE_INFO device;
  uint32_t kind;
  _VEK_DEMUX_OUTPUT_ output;
  VEK_STREAM_INFO stream[3];  // by kind
};
static_assert(std::is_trivially_destructible_v<Context>);

uint32_t AudioCodec(uint32_t format) {
  switch (format) {
    case 0x1001:
      return kCodecPlainPcm;
    case 0x1002:
      return kCodec7290;
    case 0x1011:
    case 0x1012:
    case 0x1013:
      return kCodecG7221;
    case 0x1014:
      return kCodecMpegAudio;
    default:
      return format;
  }
}

void vek_parse_file_header(Context& context, std::span<const uint8_t> data, uint32_t video_codec) {
  QUINTAVEL_MEDIA_FILE_HEADER header;
  ReadFileHeader(data, &header);
  context.version = header.version;
  context.video_standard = header.video_standard;
  VekSize size = vek_parse_video_resolution(header.resolution, header.video_standard);
  context.stream[kIdmxVideo].codec = video_codec;
  context.stream[kIdmxVideo].info.width = size.width;
  context.stream[kIdmxVideo].info.height = size.height;
  VEK_STREAM_INFO& audio = context.stream[kIdmxAudio];
  audio.codec = AudioCodec(header.audio_format);
  audio.info.channels = header.channels;
  audio.info.bits_per_sample = header.bits_per_sample;
  audio.info.sample_rate = header.sample_rate;
}

uint32_t vek_parse_head(Context& context, const uint8_t* data) {
  std::span<const uint8_t> bytes(data, _VEK_MEDIAINFO_::kSize);
  _VEK_MEDIAINFO_ header;
  ReadMediaHeader(bytes, &header);
  context.stream[kIdmxPrivate].codec = kCodecPrivateData;
  if (header.Is("IMRZ")) {
    if (header.system_format != kFormatOwn) return kForeignFormat;
    context.stream[kIdmxVideo].codec = header.video_codec;
    VEK_STREAM_INFO& audio = context.stream[kIdmxAudio];
    audio.codec = header.audio_codec;
    audio.info.channels = header.audio_channels;
    audio.info.bits_per_sample = header.bits_per_sample;
    audio.info.sample_rate = header.sample_rate;
    audio.info.bit_rate = header.audio_bit_rate;
  } else if (header.Is("4HRZ")) {
    vek_parse_file_header(context, bytes, kCodecPrivateH264);
  } else if (header.Is("2MSZ")) {
    vek_parse_file_header(context, bytes, kCodecMpeg2);
  } else if (header.Is("4MSZ") || header.Is("4MRZ")) {
    vek_parse_file_header(context, bytes, kCodecMpeg4);
  } else {
    return kParameter;
  }
  return 0;
}

bool IsGroupType(uint32_t type) {
  return (type >= 0x1001 && type <= 0x1007) || type == 0x2001 || type == 0x3001;
}

// What was found at a position: so many bytes of a unit, or why there is none.
enum class Unit { kTaken, kIncomplete, kDamaged };
struct Parsed {
  Unit unit;
  uint32_t bytes = 0;
  bool payload = false;
};

bool TakeGroup(Context& context, Bytes data) {
  GROUP_HEADER group;
  ReadGroupHeader(data, &group);
  if (group.sync != GROUP_HEADER::kSync || (group.kind != 0x1000 && group.kind != 0x1001) ||
      group.block_count > GROUP_HEADER::kMaxBlocks || !IsGroupType(group.type)) {
    return false;
  }
  group.frame_rate = std::max(group.frame_rate, 1u);
  context.group = group;
  context.next_block = 0;
  return true;
}

// The most that a block of this description may hold; without one only the ceiling counts.
bool IsTooLong(uint32_t length, uint64_t limit) {
  constexpr uint32_t kCeiling = kIdmxMaxFrame - BLOCK_HEADER::kSize;
  return length > (limit == 0 ? kCeiling : std::min<uint64_t>(limit, kCeiling));
}

bool DescribeVideo(Context& context, const BLOCK_HEADER& block) {
  const GROUP_HEADER& group = context.group;
  context.kind = kIdmxVideo;
  context.device.time = VekUnpackTime(group.packed_time);
  context.device.encryption = block.flags >> 8;
  VEK_STREAM_INFO& video = context.stream[kIdmxVideo];
  video.time = context.next_block * 1000 / group.frame_rate + VekMilliseconds(group.time);
  MPEG2_ES_INFO& info = video.info;
  info.frame_number = group.number + context.next_block;
  info.extra_pictures = group.block_count - 1;
  info.frame_rate = static_cast<float>(group.frame_rate);
  info.interlaced = block.flags & BLOCK_HEADER::kInterlaced ? 1 : 0;
  if (context.version != QUINTAVEL_MEDIA_FILE_HEADER::kHeaderSized) {
    VekSize size = vek_parse_video_resolution(group.resolution, context.video_standard);
    info.width = size.width;
    info.height = size.height;
    bool full_height = size.width == 704 && (size.height == 576 || size.height == 480);
    info.flags = context.version == QUINTAVEL_MEDIA_FILE_HEADER::kFieldMarked && full_height ? 1 : 0;
  }
  return !IsTooLong(block.length, uint64_t{info.width} * info.height * 3 / 2);
}

bool DescribeAudio(Context& context, const BLOCK_HEADER& block) {
  context.kind = kIdmxAudio;
  VEK_STREAM_INFO& audio = context.stream[kIdmxAudio];
  audio.time = VekMilliseconds(uint64_t{context.next_block} * 2 + context.group.time);
  return !IsTooLong(block.length, uint64_t{audio.info.bits_per_sample} * audio.info.sample_rate / 80);
}

bool DescribePrivate(Context& context, const BLOCK_HEADER& block) {
  constexpr uint32_t kMaxPrivate = 4096;
  context.kind = kIdmxPrivate;
  context.stream[kIdmxPrivate].time = VekMilliseconds(context.group.time);
  return block.length <= kMaxPrivate;
}

bool vek_parse_block_header(Context& context, const BLOCK_HEADER& block) {
  switch (block.type) {
    case kVekVideoI:
    case kVekVideoP:
    case kVekVideoB:
      return DescribeVideo(context, block);
    case kVekAudio:
    case kVekAudio2:
      return DescribeAudio(context, block);
    case kVekPrivate:
    case kVekMotionStatistics:
    case kVekPrivate3001:
    case kVekPrivate3001 + 1:
    case kVekPrivate3001 + 2:
      return DescribePrivate(context, block);
    default:
      return false;
  }
}

void vek_output_payload_data(Context& context, Bytes block) {
  constexpr uint8_t kStartCode[] = {0, 0, 0, 1};
  VEK_STREAM_INFO& stream = context.stream[context.kind];
  Bytes data = block.subspan(BLOCK_HEADER::kSize);
  if (context.kind == kIdmxVideo && stream.codec == kCodecPrivateH264 && data.size() >= sizeof kStartCode &&
      std::memcmp(data.data(), kStartCode, sizeof kStartCode) == 0) {
    stream.codec = kCodecH264;
  }
  bool with_header = stream.codec == kCodecPrivateH264 || context.kind == kIdmxPrivate;
  Bytes payload = with_header ? block : data;
  context.output = {.kind = context.kind,
                    .codec = stream.codec,
                    .group_type = context.group.type,
                    .time = stream.time,
                    .data = payload.data(),
                    .length = static_cast<uint32_t>(payload.size()),
                    .device = &context.device,
                    .stream = &stream.info};
  if (context.callback) context.callback(&context.output, context.user);
}

Parsed vek_parse_group(Context& context, Bytes data) {
  bool block_expected = context.next_block < context.group.block_count;
  if (block_expected) {
    // A new key frame's group ends an unfinished one.
    zelvo::ByteReader in(data);
    if (in.U32Le() == GROUP_HEADER::kSync) {
      in.Skip(20);
      uint32_t type = in.U32Le();
      if (!in.Ok()) return {Unit::kIncomplete};
      block_expected = type != GROUP_HEADER::kKeyFrame;
    }
  }
  if (!block_expected) {
    if (data.size() < GROUP_HEADER::kSize) return {Unit::kIncomplete};
    if (!TakeGroup(context, data)) return {Unit::kDamaged};
    return {Unit::kTaken, GROUP_HEADER::kSize};
  }

  BLOCK_HEADER block;
  if (!ReadBlockHeader(data, &block)) return {Unit::kIncomplete};
  if (!vek_parse_block_header(context, block)) return {Unit::kDamaged};
  if (block.length > data.size() - BLOCK_HEADER::kSize) return {Unit::kIncomplete};
  uint32_t bytes = block.length + BLOCK_HEADER::kSize;
  vek_output_payload_data(context, data.first(bytes));
  ++context.next_block;
  return {Unit::kTaken, bytes, true};
}

void vek_parse_stream(Context& context, VEK_DEMUX_PROCESS_PARAM* param) {
  Bytes data(param->data, param->length);
  param->output = nullptr;
  for (;;) {
    Parsed parsed = vek_parse_group(context, data);
    if (parsed.unit == Unit::kTaken) {
      data = data.subspan(parsed.bytes);
      if (context.callback) continue;
      if (parsed.payload) param->output = &context.output;
      break;
    }
    if (parsed.unit == Unit::kIncomplete) break;
    context.next_block = context.group.block_count;
    size_t sync = VekFindSync(data, 1);
    if (sync == data.size()) {
      // The sync word may begin in the last bytes.
      data = data.last(std::min<size_t>(data.size(), 3));
      break;
    }
    data = data.subspan(sync);
  }
  param->remaining = static_cast<uint32_t>(data.size());
}

}  // namespace

uint32_t VEKDemux_GetMemSize(VEK_DEMUX_PARAM* param) {
  if (!param) return kParameter;
  param->memory_size = sizeof(Context);
  return 0;
}

uint32_t VEKDemux_Create(const VEK_DEMUX_PARAM* param, void** handle) {
  if (!param || !param->header || !param->memory || !handle || param->memory_size < sizeof(Context)) return kParameter;
  auto* context = new (param->memory) Context{};
  context->callback = param->callback;
  context->user = param->user;
  uint32_t result = vek_parse_head(*context, param->header);
  if (result == 0) *handle = context;
  return result;
}

uint32_t VEKDemux_Process(VEK_DEMUX_PROCESS_PARAM* param, void* handle) {
  if (!param || !handle) return kNull;
  vek_parse_stream(*static_cast<Context*>(handle), param);
  return 0;
}
