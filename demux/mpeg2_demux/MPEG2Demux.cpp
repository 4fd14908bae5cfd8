/*
 * Sets up the demuxer in memory that the caller gives, and does the work that program and
 * transport streams share. A caller asks for the size, creates the context, may read maps ahead,
 * then processes data through the parser that the context's system selects. Both parsers come back
 * here: PES headers and descriptor areas fill the records of a stream and its program, and the
 * output step joins these with the payload. The context holds a single output, so each payload
 * overwrites the one before.
 */
#include "demux/mpeg2_demux/MPEG2Demux.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <type_traits>
#include <utility>

#include "common/ByteReader.h"
#include "common/MediaTypes.h"
#include "demux/mpeg2_demux/Context.h"

namespace zelvo::mpeg2 {

namespace {

// The upper 32 bits of a time stamp in a PES header.
uint32_t TimeStamp(std::span<const uint8_t> d) {
  // Marker bits between the parts are masked or shifted out, and so is the lowest of the 33 bits.
  // The bytes 21 00 05 BF 21 hold 90,000: 32,768 + 12,224 + 8 gives 45,000, one second.
  return (d[0] & 0x0Eu) << 28 | static_cast<uint32_t>(d[1]) << 21 | (d[2] & 0xFEu) << 13 |
         static_cast<uint32_t>(d[3]) << 6 | d[4] >> 2;
}

void ReadProgramVideo(std::span<const uint8_t> descriptor, MPEG2_PROGRAM_INFO& info) {
  constexpr uint8_t kVideo = 0x42;
  // A clip counts only behind the picture that it is of. How the video is coded only a stream's own descriptor says.
  if (descriptor[0] == kVideo) info.video = {};
  // The caller has already read this descriptor into info.maker, so the second reading gets a copy
  // and changes only the video.
  MakerInfo maker = info.maker;
  ReadMakerDescriptor(descriptor, &maker, &info.video, nullptr);
}

}  // namespace

// Needs at least nine bytes, which the callers check: with fewer the subtraction below would wrap
// around. The size returned reaches from the start code to the first payload byte.
PesHeader mpeg2_parse_pes_header(const Context& context, Program& program, Stream& stream, Bytes data) {
  constexpr uint32_t kFixed = 9;
  constexpr uint32_t kStamp = 5;
  if ((data[6] & 0xC0) != 0x80) return {Fault::kDamaged};
  uint32_t length = data[8];
  if (length > data.size() - kFixed) return {Fault::kIncomplete};
  stream.scrambling = data[6] >> 4 & 3;
  if (stream.stream_id == 0xBF) {
    stream.pts = context.last_pts;
    stream.dts = kMpeg2NoTime;
  } else {
    // Without a stamp pts and dts keep the values of an earlier packet. With one, dts equals pts
    // unless both flags are set and ten bytes are there: pts at 9, dts at 14.
    stream.stamped = data[7] & 0x80 && length >= kStamp;
    if (stream.stamped) stream.pts = stream.dts = TimeStamp(data.subspan(kFixed));
    if ((data[7] & 0xC0) == 0xC0 && length >= 2 * kStamp) stream.dts = TimeStamp(data.subspan(kFixed + kStamp));
  }
  // The recorders write their flags, inverted, over the last stuffing byte.
  if (program.info.maker.present) stream.flags = length > 0 ? static_cast<uint8_t>(~data[8 + length]) : 0;
  return {Fault::kNone, kFixed + length};
}

bool mpeg2_parse_descriptor_area(std::span<const uint8_t> area, Program& program, Stream* stream) {
  MPEG2_ES_INFO* info = stream ? &stream->info : nullptr;
  while (area.size() >= 2) {
    size_t size = area[1] + 2u;
    if (area[0] == 0x40 && area[1] == 0) {
      // Announces encryption, and is longer than it says.
      constexpr size_t kForm = 11;
      if (area.size() < kForm) return false;
      std::copy_n(&area[4], sizeof program.info.encryption_form, program.info.encryption_form);
      // The seven bytes are kept whatever this check says. It decides only how far to step: 11
      // bytes, or the 2 that the descriptor claims.
      bool valid = area[4] == 0x80 && area[5] == 6 && area[6] == 0 && area[7] == 1 && area[8] <= 1 &&
                   (area[9] & 15) < 2 && area[10] < 3;
      size = valid ? kForm : size;
    }
    if (size > area.size()) return false;
    ReadMakerDescriptor(area.first(size), &program.info.maker, info, info);
    if (!stream) ReadProgramVideo(area.first(size), program.info);
    area = area.subspan(size);
  }
  // A single byte left over makes the area damaged, but what was read before it stays in the
  // records.
  return area.empty();
}

void mpeg2_note_video(Program& program) {
  program.has_video = std::any_of(program.streams.begin(), program.streams.end(), [](const Stream& stream) {
    return IsVideoCodec(CodecOfStreamType(stream.stream_type));
  });
}

void mpeg2_output_payload(Context& context, Program& program, Stream& stream, Bytes payload, bool completes_frame) {
  bool unnamed = stream.stream_type == 0 && (stream.stream_id == 0xBD || stream.stream_id == 0xBF);
  // Both references must be elements of the context's own arrays, since the key is made of their
  // positions: stream 3 of program 2 gives 0x20003.
  context.output = {.stream_key = static_cast<uint32_t>((&program - context.programs.data()) << 16 |
                                                        (&stream - program.streams.data())),
                    .stream_type = unnamed ? stream.stream_id : stream.stream_type,
                    .stream_id = stream.stream_id,
                    .system_clock = program.system_clock,
                    .pts = stream.pts,
                    .dts = stream.dts,
                    .stamped = std::exchange(stream.stamped, false),
                    .data = payload.data(),
                    .length = static_cast<uint32_t>(payload.size()),
                    .completes_frame = completes_frame,
                    .has_video = program.has_video,
                    .maker = nullptr};
  if (program.info.maker.present) {
    if (IsVideoId(stream.stream_id)) stream.info.frame_number = program.frame_number;
    // The flags were inverted when the header was read: 0xFC there is 3 here, which sets flag1 and
    // frame_end.
    context.maker = {.flag1 = (stream.flags & 2) != 0,
                     .frame_end = (stream.flags & 1) != 0,
                     .flag2 = (stream.flags & 4) != 0,
                     .scrambling = stream.scrambling,
                     .numbered = program.numbered,
                     .program = &program.info,
                     .stream = &stream.info};
    context.output.maker = &context.maker;
  }
  context.has_output = true;
  if (context.callback) context.callback(&context.output, context.user);
}

}  // namespace zelvo::mpeg2

using zelvo::mpeg2::Context;
using zelvo::mpeg2::Program;
using zelvo::mpeg2::Stream;
// The caller just frees the memory, so no destructor may be needed. The two checks below let the
// arrays follow one another without gaps.
static_assert(std::is_trivially_destructible_v<Context> && std::is_trivially_destructible_v<Program>);
static_assert(alignof(Program) <= alignof(Context) && alignof(Stream) <= alignof(Program));
static_assert(sizeof(Context) % alignof(Program) == 0 && sizeof(Program) % alignof(Stream) == 0);

namespace {

constexpr uint32_t kNull = 0x80000000;
constexpr uint32_t kParameter = 0x80000001;

bool IsValid(const MPEG2_DEMUX_PARAM& param) {
  return (param.system == kMpeg2ProgramStream || param.system == kMpeg2TransportStream) && param.programs >= 1 &&
         param.programs <= 65535 && param.streams >= 1 && param.streams <= 65;
}

uint32_t ProgramCount(const MPEG2_DEMUX_PARAM& param) {
  return param.system == kMpeg2ProgramStream ? 1 : param.programs;
}

size_t MemorySize(const MPEG2_DEMUX_PARAM& param) {
  return sizeof(Context) + size_t{ProgramCount(param)} * (sizeof(Program) + param.streams * sizeof(Stream));
}

}  // namespace

uint32_t MPEG2Demux_GetSDKVerision() {
  return 0x5E651102;
}

uint32_t MPEG2Demux_GetMemSize(MPEG2_DEMUX_PARAM* param) {
  if (!param || !IsValid(*param)) return kParameter;
  // Becomes 1 for a program stream, whatever was asked for.
  param->programs = ProgramCount(*param);
  param->memory_size = static_cast<uint32_t>(MemorySize(*param));
  return 0;
}

uint32_t MPEG2Demux_Create(const MPEG2_DEMUX_PARAM* param, void** handle) {
  if (!param || !handle || !param->memory || !IsValid(*param) || param->memory_size < MemorySize(*param)) {
    return kParameter;
  }
  auto* at = static_cast<uint8_t*>(param->memory);
  auto* context = new (at) Context{};
  at += sizeof(Context);
  uint32_t programs = ProgramCount(*param);
  auto* first_program = reinterpret_cast<Program*>(at);
  for (uint32_t i = 0; i < programs; ++i, at += sizeof(Program)) new (at) Program{};
  // The streams of all programs lie in one array behind the programs. With 2 programs of 3
  // streams, the second program gets records 3 to 5.
  auto* first_stream = reinterpret_cast<Stream*>(at);
  for (uint32_t i = 0; i < programs * param->streams; ++i, at += sizeof(Stream)) new (at) Stream{};

  context->system = param->system;
  context->callback = param->callback;
  context->user = param->user;
  context->programs = {first_program, programs};
  for (uint32_t i = 0; i < programs; ++i)
    first_program[i].streams = {first_stream + i * param->streams, param->streams};
  *handle = context;
  return 0;
}

uint32_t MPEG2Demux_Process(MPEG2_DEMUX_PROCESS_PARAM* param, void* handle) {
  if (!param || !handle) return kNull;
  auto& context = *static_cast<Context*>(handle);
  // Cleared first, so that a call that meets no payload doesn't leave an old one standing.
  param->output = nullptr;
  return context.system == kMpeg2ProgramStream ? mpeg2_parse_program_stream(context, param)
                                               : mpeg2_parse_transport_stream(context, param);
}

bool MPEG2Demux_ReadMaps(uint8_t* data, uint32_t length, void* handle) {
  // Uses nothing up: the same data must still be processed to give payloads.
  auto& context = *static_cast<Context*>(handle);
  return context.system == kMpeg2ProgramStream ? zelvo::mpeg2::mpeg2_read_program_map(context, {data, length})
                                               : zelvo::mpeg2::mpeg2_read_transport_tables(context, {data, length});
}
