#pragma once

#include <cstdint>
#include <span>

#include "demux/mpeg2_demux/MPEG2Demux.h"
#include "demux/mpeg2_demux/Sections.h"

namespace zelvo::mpeg2 {

using Bytes = std::span<uint8_t>;

// Why there is no packet at a position.
enum class Fault { kNone, kIncomplete, kNoPacket, kDamaged };

struct Parsed {
  Fault fault;
  uint32_t bytes = 0;  // that the packet occupies
};

struct Stream {
  uint32_t pid;
  uint32_t stream_type;
  uint32_t stream_id;  // 0: the record is free
  uint32_t scrambling;
  uint32_t pts;
  uint32_t dts;
  bool stamped;          // by the header that was read last, until its payload is handed out
  uint8_t flags;         // private, from the end of the PES header
  bool is_listed;        // in the map that is being read, or was last
  uint64_t last_packet;  // a mark of its payload and count
  MPEG2_ES_INFO info;
};

struct Program {
  uint32_t number;
  uint32_t map_pid;
  uint32_t system_clock;
  uint32_t frame_number;  // from the pack headers
  bool numbered;
  bool has_video;
  std::span<Stream> streams;
  MPEG2_PROGRAM_INFO info;
};

struct Context {
  uint32_t system;
  void (*callback)(_MPEG2_DEMUX_OUTPUT_*, void*);
  void* user;
  std::span<Program> programs;
  const Program* shown;  // of a transport stream: the one whose video came first
  const Program* ended;  // was shown, and the list has it no more
  uint32_t last_pts;     // of any stream
  BegunSection section;
  MPEG2_MAKER_PART maker;
  _MPEG2_DEMUX_OUTPUT_ output;
  bool has_output;
};

// Where the payload of a PES packet begins, and what its header says.
struct PesHeader {
  Fault fault;
  uint32_t size = 0;
};
// data: the packet from its start code on, as far as it is there; at least 9 bytes.
PesHeader mpeg2_parse_pes_header(const Context& context, Program& program, Stream& stream, Bytes data);

// Reads the descriptors of a program (no stream) or of one of its streams; false when one runs out of the area.
bool mpeg2_parse_descriptor_area(std::span<const uint8_t> area, Program& program, Stream* stream);

// After a map has been read.
void mpeg2_note_video(Program& program);

void mpeg2_output_payload(Context& context, Program& program, Stream& stream, Bytes payload, bool completes_frame);

// Up to the first map of each program. False when there is none.
bool mpeg2_read_program_map(Context& context, Bytes data);
bool mpeg2_read_transport_tables(Context& context, Bytes data);

// Both return the call's result.
uint32_t mpeg2_parse_program_stream(Context& context, MPEG2_DEMUX_PROCESS_PARAM* param);
uint32_t mpeg2_parse_transport_stream(Context& context, MPEG2_DEMUX_PROCESS_PARAM* param);

}  // namespace zelvo::mpeg2
