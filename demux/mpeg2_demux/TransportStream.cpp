#include <algorithm>
#include <cstring>
#include <utility>

#include "common/ByteReader.h"
#include "common/MediaTypes.h"
#include "demux/mpeg2_demux/Context.h"
#include "demux/mpeg2_demux/Sections.h"

namespace zelvo::mpeg2 {

namespace {

constexpr uint32_t kPacket = 188;
constexpr uint8_t kSync = 0x47;
constexpr uint32_t kLastPid = 8190;  // above it only padding

using Section = std::span<const uint8_t>;

// What stands behind the length, of a table that holds already. least: how long it must be.
ByteReader OpenSection(Section section, uint32_t table_id, uint32_t least) {
  constexpr uint32_t kHead = 3, kChecksum = 4;
  if (section.size() < kHead + least || section[0] != table_id || section[1] & 0x40) return {};
  const bool holds_now = section[5] & 1;
  if (!holds_now) return {};
  // Nobody checks the checksum.
  return ByteReader(section.subspan(kHead, section.size() - kHead - kChecksum));
}

void mpeg2_parse_program_association_section(Context& context, Section section) {
  ByteReader in = OpenSection(section, 0, 9);
  in.Skip(4);
  bool shown_has_ended = in.U8() == 0 && in.Ok();  // a table of several sections may list it in another
  while (in.Left() >= 4) {
    uint32_t number = in.U16Be();
    uint32_t pid = in.U16Be() & 0x1FFF;
    if (number == 0) continue;
    if (context.shown && context.shown->number == number) shown_has_ended = false;
    auto find = [&context](uint32_t wanted) {
      return std::find_if(context.programs.begin(), context.programs.end(),
                          [wanted](const Program& program) { return program.number == wanted; });
    };
    auto program = find(number);
    if (program == context.programs.end()) program = find(0);
    if (program == context.programs.end()) continue;
    program->number = number;
    program->map_pid = pid;
  }
  if (shown_has_ended && context.shown) context.ended = std::exchange(context.shown, nullptr);
}

// A stream keeps its record when the map changes: half a frame may have come.
Stream* FindOrTakeStream(Program& program, uint32_t pid) {
  const auto take_first = [&](auto&& fits) -> Stream* {
    const auto found = std::ranges::find_if(program.streams, fits);
    return found == program.streams.end() ? nullptr : &*found;
  };
  if (Stream* known = take_first([=](const Stream& stream) { return stream.pid == pid; })) return known;
  Stream* stream = take_first([](const Stream& free) { return free.pid == 0; });
  if (!stream) stream = take_first([](const Stream& ended) { return !ended.is_listed; });
  if (stream) *stream = {};
  return stream;
}

// The next program may give the same pids to streams of other kinds. Until its map comes they go on as before.
void ForgetEnded(Context& context, const Program& next) {
  const Program* const ended = std::exchange(context.ended, nullptr);
  if (!ended || ended == &next) return;
  std::ranges::fill(ended->streams, Stream{});
  if (context.shown == ended) context.shown = nullptr;
}

void mpeg2_parse_program_map_section(Context& context, Program& program, Section section) {
  ByteReader in = OpenSection(section, 2, 13);
  if (in.U16Be() != program.number) return;
  in.Skip(1);
  uint32_t number = in.U16Be();
  in.Skip(2);
  auto descriptors = in.Take(in.U16Be() & 0xFFF);
  if (!in.Ok() || number != 0 || !mpeg2_parse_descriptor_area(descriptors, program, nullptr)) return;
  for (Stream& stream : program.streams) stream.is_listed = false;
  while (in.Left() >= 5) {
    uint32_t type = in.U8();
    uint32_t pid = in.U16Be() & 0x1FFF;
    descriptors = in.Take(in.U16Be() & 0xFFF);
    if (!in.Ok()) return;
    Stream* const stream = FindOrTakeStream(program, pid);
    if (!stream) break;
    stream->stream_type = type;
    stream->pid = pid;
    stream->is_listed = true;
    mpeg2_parse_descriptor_area(descriptors, program, stream);
  }
  for (Stream& stream : program.streams) {
    if (!stream.is_listed) stream = {};
  }
  mpeg2_note_video(program);
  ForgetEnded(context, program);
}

// Broadcasts have several programs, and sound in several languages, all under the same few stream ids, by which alone
// frames are told apart later. What came first is played.
bool IsRival(const Context& context, const Program& program, const Stream& stream, uint32_t stream_id) {
  if (program.info.maker.present) return false;
  if (context.shown && context.shown != &program) return true;
  const auto kind = [](const Stream& of) { return KindOfCodec(CodecOfStreamType(of.stream_type)); };
  return std::ranges::any_of(program.streams, [&](const Stream& other) {
    return &other != &stream && other.stream_id == stream_id && kind(other) == kind(stream);
  });
}

// The beginning of a PES packet. Where its header is damaged nothing is handed out.
void mpeg2_parse_first_part_of_es_packet(Context& context, Program& program, Stream& stream, Bytes data,
                                         bool completes_frame) {
  if (data.size() < 6 || data[0] != 0 || data[1] != 0 || data[2] != 1 || data[3] < 0xB9) return;
  if (!context.shown && IsVideoCodec(CodecOfStreamType(stream.stream_type))) context.shown = &program;
  stream.stream_id = IsRival(context, program, stream, data[3]) ? 0 : data[3];
  uint32_t header = 6;
  switch (stream.stream_id) {
    case 0:
    case 0xBE:
    case 0xFE:
      return;
    case 0xBF:
    case 0xF0:
    case 0xF1:
    case 0xF2:
    case 0xF8:
      stream.pts = stream.dts = kMpeg2NoTime;
      break;
    default: {
      if (data.size() < 9) return;
      PesHeader pes = mpeg2_parse_pes_header(context, program, stream, data);
      if (pes.fault != Fault::kNone) return;
      header = pes.size;
    }
  }
  mpeg2_output_payload(context, program, stream, data.subspan(header), completes_frame);
}

uint32_t PidOf(Bytes packet) {
  return (packet[1] & 31u) << 8 | packet[2];
}

std::span<Program> Listed(const Context& context) {
  return context.programs.first(
      static_cast<size_t>(std::ranges::find(context.programs, 0u, &Program::number) - context.programs.begin()));
}

inline bool HasTables(const Context& context, uint32_t pid) {
  return pid == 0 || std::ranges::find(Listed(context), pid, &Program::map_pid) != Listed(context).end();
}

Fault TakeTables(Context& context, uint32_t pid, bool unit_start, Bytes payload) {
  const bool is_sound = TakeSections(context.section, pid, unit_start, payload, [&](Section section) {
    if (pid == 0) return mpeg2_parse_program_association_section(context, section);
    for (Program& program : Listed(context)) {
      if (program.map_pid == pid) mpeg2_parse_program_map_section(context, program, section);
    }
  });
  return is_sound ? Fault::kNone : Fault::kDamaged;
}

// Senders may give a packet twice, with the same count and all but its clock. A few of the bytes behind that tell it
// from others: looking at all of them takes as long as the rest of the work.
bool IsRepeated(Stream& stream, Bytes packet) {
  uint64_t mark = packet[3];
  for (const size_t at : {12, 68, 124, 180}) {
    uint64_t word;
    std::memcpy(&word, &packet[at], sizeof word);
    mark = (mark ^ word) * 0x9E3779B97F4A7C15;
  }
  return std::exchange(stream.last_packet, mark) == mark;
}

// The end of a PES packet rarely fills its last transport packet. field: the adaptation field behind its length.
bool IsStuffed(Bytes field) {
  constexpr uint8_t kClock = 0x10, kOriginalClock = 8, kSplice = 4, kPrivate = 2, kExtension = 1;
  ByteReader in(field);
  const uint8_t flags = in.U8();
  if (flags & kClock) in.Skip(6);
  if (flags & kOriginalClock) in.Skip(6);
  if (flags & kSplice) in.Skip(1);
  if (flags & kPrivate) in.Skip(in.U8());
  if (flags & kExtension) in.Skip(in.U8());
  return field.empty() || in.Left() > 0;
}

Fault mpeg2_parse_ts_packet(Context& context, Bytes packet) {
  if (packet[0] != kSync) return Fault::kNoPacket;
  bool unit_start = packet[1] & 0x40;
  uint32_t pid = PidOf(packet);
  Bytes payload = packet.subspan(4);
  uint32_t clock = 0;
  bool has_clock = false;
  bool completes_frame = false;
  if (packet[3] & 0x20) {
    uint32_t length = packet[4];
    if (length > kPacket - 5) return Fault::kDamaged;
    if (length >= 5 && packet[5] & 0x10) {
      ByteReader in(packet.subspan(6));
      clock = in.U32Be();
      has_clock = true;
    }
    completes_frame = IsStuffed(packet.subspan(5, length));
    payload = packet.subspan(5 + length);
  }
  if (!(packet[3] & 0x10)) return Fault::kNone;

  if (pid != 0 && (pid < 16 || pid > kLastPid)) return Fault::kNone;
  if (HasTables(context, pid)) return TakeTables(context, pid, unit_start, payload);
  for (Program& program : Listed(context)) {
    for (Stream& stream : program.streams) {
      if (stream.pid != pid) continue;
      if (has_clock) program.system_clock = clock;
      if (IsRepeated(stream, packet)) return Fault::kNone;
      if (unit_start) {
        mpeg2_parse_first_part_of_es_packet(context, program, stream, payload, completes_frame);
      } else if (!payload.empty() && stream.stream_id != 0) {  // what began before the recording is lost
        mpeg2_output_payload(context, program, stream, payload, completes_frame);
      }
      return Fault::kNone;
    }
  }
  return Fault::kNone;
}

bool BeginsVideo(Bytes packet) {
  constexpr uint8_t kUnitStart = 0x40, kHasField = 0x20;
  const size_t field = packet[3] & kHasField ? packet[4] + 1u : 0u;
  if (packet[0] != kSync || !(packet[1] & kUnitStart) || 4 + field + 4 > kPacket) return false;
  const Bytes unit = packet.subspan(4 + field);
  return unit[0] == 0 && unit[1] == 0 && unit[2] == 1 && IsVideoId(unit[3]);
}

// Where recordings were joined, a jump may lead to video that the latest tables don't name. The next ones do.
void ReadTablesAhead(Context& context, Bytes data) {
  constexpr size_t kMost = 4096;  // packets
  if (data.size() < kPacket || !BeginsVideo(data.first(kPacket))) return;
  const auto is_named = [&context, pid = PidOf(data)] {
    return std::ranges::any_of(Listed(context), [pid](const Program& program) {
      return std::ranges::find(program.streams, pid, &Stream::pid) != program.streams.end();
    });
  };
  for (size_t i = 0; i < kMost && data.size() >= kPacket && !is_named(); ++i, data = data.subspan(kPacket)) {
    if (data[0] == kSync && HasTables(context, PidOf(data))) mpeg2_parse_ts_packet(context, data.first(kPacket));
  }
}

// Offset of the next packet that another one follows, or the size of the data.
size_t FindPacket(Bytes data) {
  for (size_t at = 1; at + kPacket < data.size(); ++at) {
    const void* sync = std::memchr(data.data() + at, kSync, data.size() - kPacket - at);
    if (!sync) break;
    at = static_cast<size_t>(static_cast<const uint8_t*>(sync) - data.data());
    if (data[at + kPacket] == kSync) return at;
  }
  return data.size();
}

}  // namespace

bool mpeg2_read_transport_tables(Context& context, Bytes data) {
  const auto has_map = [](const Program& program) { return program.streams[0].pid != 0; };
  while (data.size() >= kPacket) {
    const std::span<Program> programs = Listed(context);
    if (!programs.empty() && std::ranges::all_of(programs, has_map)) break;
    const uint32_t pid = PidOf(data);
    const bool is_wanted = pid == 0 ? programs.empty() : std::ranges::any_of(programs, [&](const Program& program) {
      return program.map_pid == pid && !has_map(program);
    });
    const bool is_packet =
        data[0] == kSync && (!is_wanted || mpeg2_parse_ts_packet(context, data.first(kPacket)) == Fault::kNone);
    data = data.subspan(is_packet ? kPacket : FindPacket(data));
  }
  return std::ranges::any_of(context.programs, has_map);
}

uint32_t mpeg2_parse_transport_stream(Context& context, MPEG2_DEMUX_PROCESS_PARAM* param) {
  Bytes data(param->data, param->length);
  if (param->jumped) {
    for (Program& program : Listed(context)) {
      for (Stream& stream : program.streams) stream.last_packet = 0;
    }
    ReadTablesAhead(context, data);
  }
  uint32_t result = 0;
  while (data.size() >= kPacket) {
    context.has_output = false;
    if (mpeg2_parse_ts_packet(context, data.first(kPacket)) != Fault::kNone) {
      result = 1;
      size_t next = FindPacket(data);
      if (next == data.size()) {
        data = data.last(kPacket);
        break;
      }
      data = data.subspan(next);
      continue;
    }
    data = data.subspan(kPacket);
    if (context.callback) continue;
    if (context.has_output) param->output = &context.output;
    break;
  }
  param->remaining = static_cast<uint32_t>(data.size());
  return result;
}

}  // namespace zelvo::mpeg2
