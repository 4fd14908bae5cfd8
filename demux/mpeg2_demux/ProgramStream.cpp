/*
 * Takes a program stream apart, each packet told by the id behind its start code. Pack headers set
 * the clock, maps give streams their records and types, and other packets find their record by id
 * and go on to the shared output. The parsers only report a size or a fault; the loop at the end
 * moves through the data, searches on after damage and says how many bytes to give again.
 * Everything belongs to the context's first program.
 */
#include <algorithm>

#include "common/ByteReader.h"
#include "common/StartCode.h"
#include "demux/mpeg2_demux/Context.h"

namespace zelvo::mpeg2 {

namespace {

// Start codes below the lowest one here occur inside the video itself, so neither the search nor
// the parser takes them for packets.
enum StreamId : uint32_t {
  kLowest = 0xB9,
  kEnd = 0xB9,
  kPack = 0xBA,
  kSystemHeader = 0xBB,
  kMap = 0xBC,
  kPrivate1 = 0xBD,
  kPadding = 0xBE,
  kPrivate2 = 0xBF,
  kDirectory = 0xFF,
};

// Offset of the next packet, or the size of the data.
size_t mpeg2_search_start_code(Bytes data, size_t from) {
  for (const Unit unit : Units(data.subspan(from))) {
    if (unit[0] >= kLowest) return from + unit.Offset();
  }
  return data.size();
}

// A packet that is passed over, or whose length says how far it reaches.
Parsed Whole(Bytes data) {
  ByteReader in(data);
  in.Skip(4);
  // The length counts only what follows it, hence 6 more for the start code and the length itself:
  // 10 gives 16 bytes.
  uint32_t size = in.U16Be() + 6u;
  if (!in.Ok() || size > data.size()) return {Fault::kIncomplete};
  return {Fault::kNone, size};
}

Parsed mpeg2_parse_pack_header(Program& program, Bytes data) {
  constexpr uint32_t kFixed = 14;
  constexpr uint32_t kNumbered = 6;  // stuffing bytes of a pack that counts the frames
  if (data.size() < kFixed) return {Fault::kIncomplete};
  if ((data[4] & 0xC0) != 0x40) return {Fault::kDamaged};
  uint32_t stuffing = data[13] & 7;
  if (stuffing > data.size() - kFixed) return {Fault::kIncomplete};
  // The upper 32 of 33 bits again, with marker bits in other places: 44 00 16 FC 84 gives 32,768 +
  // 8,192 + 4,032 + 8 = 45,000.
  program.system_clock = (data[4] & 0x38u) << 26 | (data[4] & 3u) << 27 | static_cast<uint32_t>(data[5]) << 19 |
                         (data[6] & 0xF8u) << 11 | (data[6] & 3u) << 12 | static_cast<uint32_t>(data[7]) << 4 |
                         data[8] >> 4;
  // The number is in the last four of the six bytes, at offsets 16 to 19, and holds until another
  // such pack comes.
  if (stuffing == kNumbered) {
    ByteReader number(data.subspan(kFixed + 2));
    program.frame_number = number.U32Be();
    program.numbered = true;
  }
  return {Fault::kNone, kFixed + stuffing};
}

Stream* FindStream(Program& program, uint32_t stream_id) {
  for (Stream& stream : program.streams) {
    if (stream.stream_id == stream_id) return &stream;
  }
  return nullptr;
}

// An id of 0 marks a free record, so looking for 0 finds the first of them. Null means that all
// are taken.
Stream* FindOrTakeStream(Program& program, uint32_t stream_id) {
  Stream* stream = FindStream(program, stream_id);
  if (!stream) stream = FindStream(program, 0);
  if (stream) stream->stream_id = stream_id;
  return stream;
}

Parsed mpeg2_parse_map(Program& program, Bytes data) {
  Parsed packet = Whole(data);
  if (packet.fault != Fault::kNone) return packet;
  ByteReader in(data.subspan(6, packet.bytes - 6));
  uint32_t length = packet.bytes - 6;
  // Ten bytes are fixed: flags, two lengths and the checksum, which stays unread. A length of 18
  // leaves 8, enough for two streams without descriptors.
  if (length < 10 || length > 1018) return {Fault::kDamaged};
  in.Skip(1);
  if (!(in.U8() & 1)) return {Fault::kDamaged};
  uint32_t info_length = in.U16Be();
  if (info_length > length - 10) return {Fault::kDamaged};
  if (!mpeg2_parse_descriptor_area(in.Take(info_length), program, nullptr)) return {Fault::kDamaged};
  ByteReader entries(in.Take(in.U16Be()));
  if (!in.Ok()) return {Fault::kDamaged};
  while (entries.Left() >= 4) {
    uint32_t type = entries.U8();
    uint32_t stream_id = entries.U8();
    auto descriptors = entries.Take(entries.U16Be());
    if (!entries.Ok()) return {Fault::kDamaged};
    Stream* stream = FindOrTakeStream(program, stream_id);
    // With no record free the further streams stay unknown, but the map still counts as read.
    if (!stream) break;
    stream->stream_type = type;
    if (!mpeg2_parse_descriptor_area(descriptors, program, stream)) return {Fault::kDamaged};
  }
  mpeg2_note_video(program);
  return packet;
}

Parsed mpeg2_parse_es_packet(Context& context, Program& program, Stream& stream, Bytes data) {
  Parsed packet = Whole(data);
  if (packet.fault != Fault::kNone) return packet;
  data = data.first(packet.bytes);
  uint32_t header = 6;
  switch (stream.stream_id) {
    case kPadding:
    case 0xFE:
      return packet;
    case 0xF0:
    case 0xF1:
    case 0xF2:
    case 0xF8:
      stream.pts = stream.dts = kMpeg2NoTime;
      break;
    default: {
      if (data.size() < 9) return {Fault::kDamaged};
      PesHeader pes = mpeg2_parse_pes_header(context, program, stream, data);
      // The packet is here in full, so a header that wants more is damaged. Called incomplete, it
      // would make the loop wait for data that can't help.
      if (pes.fault != Fault::kNone) return {Fault::kDamaged};
      if (stream.stream_id != kPrivate2 && data[7] & 0x80) context.last_pts = stream.pts;
      header = pes.size;
    }
  }
  // Recorders write each frame in one go. Others put sound between the packets of a large picture.
  const bool completes_frame = program.info.maker.present || !IsVideoId(stream.stream_id);
  mpeg2_output_payload(context, program, stream, data.subspan(header), completes_frame);
  return packet;
}

Parsed mpeg2_parse_ps_packet(Context& context, Bytes data) {
  if (data.size() < 4) return {Fault::kIncomplete};
  if (data[0] != 0 || data[1] != 0 || data[2] != 1 || data[3] < kLowest) return {Fault::kNoPacket};
  Program& program = context.programs[0];
  uint32_t stream_id = data[3];
  switch (stream_id) {
    case kEnd:
      return {Fault::kNone, 4};
    case kPack:
      return mpeg2_parse_pack_header(program, data);
    case kSystemHeader:
    case kDirectory:
      return Whole(data);
    case kMap:
      return mpeg2_parse_map(program, data);
  }
  // Private streams need no map.
  bool own = stream_id == kPrivate1 || stream_id == kPrivate2;
  // Other ids are passed over until a map has named them.
  Stream* stream = own ? FindOrTakeStream(program, stream_id) : FindStream(program, stream_id);
  return stream ? mpeg2_parse_es_packet(context, program, *stream, data) : Whole(data);
}

}  // namespace

bool mpeg2_read_program_map(Context& context, Bytes data) {
  if (context.programs[0].has_video) return true;  // the next one tells of later pictures
  for (size_t at = 0; (at = mpeg2_search_start_code(data, at)) < data.size(); at += 4) {
    if (data[at + 3] == kMap && mpeg2_parse_map(context.programs[0], data.subspan(at)).fault == Fault::kNone)
      return true;
  }
  return false;
}

uint32_t mpeg2_parse_program_stream(Context& context, MPEG2_DEMUX_PROCESS_PARAM* param) {
  Bytes data(param->data, param->length);
  uint32_t result = 0;
  for (;;) {
    context.has_output = false;
    Parsed packet = mpeg2_parse_ps_packet(context, data);
    if (packet.fault == Fault::kNone) {
      data = data.subspan(packet.bytes);
      // Without a callback one packet ends the call, even a pack header or a map, so a null output
      // doesn't mean that the data are used up.
      if (context.callback) continue;
      if (context.has_output) param->output = &context.output;
      break;
    }
    if (packet.fault == Fault::kIncomplete) break;
    if (packet.fault == Fault::kDamaged) result = 1;
    // Starts at 1, or it would find the same start code again.
    size_t next = mpeg2_search_start_code(data, 1);
    if (next == data.size()) {
      // The end of the data may cut a start code: 00 00 01 can stand here with its id still to
      // come.
      data = data.last(std::min<size_t>(data.size(), 3));
      break;
    }
    data = data.subspan(next);
  }
  param->remaining = static_cast<uint32_t>(data.size());
  return result;
}

}  // namespace zelvo::mpeg2
