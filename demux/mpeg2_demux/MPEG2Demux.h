#pragma once

#include <cstdint>

#include "demux/payload/MakerDescriptors.h"

// Takes MPEG-2 program and transport streams apart and hands out, in place, the payload of each PES packet, or
// of each transport packet that carries a piece of one, with what the maker's descriptors say about it.
// Allocates nothing: the caller gives the memory and frees it at the end.

constexpr uint32_t kMpeg2ProgramStream = 0x5053;  // "PS"
constexpr uint32_t kMpeg2TransportStream = 0x5453;

constexpr bool IsVideoId(uint32_t stream_id) {
  return stream_id >= 0xE0 && stream_id <= 0xEF;
}

// Every clock is the upper 32 of its 33 bits, 1/45,000 s.
constexpr uint32_t kMpeg2NoTime = 0xFFFFFFFF;

// Recorders keep a broadcast's list of programs, of which they record one.
constexpr uint32_t kMpeg2Programs = 32;

// Bytes of a recording among which its first map is looked for, before anything is passed over.
constexpr uint32_t kMpeg2MostBeforeMap = 2 << 20;

struct MPEG2_PROGRAM_INFO {
  zelvo::MakerInfo maker;
  MPEG2_ES_INFO video;         // by descriptors that stand with the program's, not with a stream
  uint8_t encryption_form[7];  // descriptor 0x40 without a length, from its fifth byte on
};

// What a stream that carries the maker's descriptors adds to its payloads.
struct MPEG2_MAKER_PART {
  bool flag1;
  bool frame_end;  // on the last payload of a frame
  bool flag2;
  uint32_t scrambling;
  bool numbered;  // the pack headers count the frames
  const MPEG2_PROGRAM_INFO* program;
  const MPEG2_ES_INFO* stream;
};

struct _MPEG2_DEMUX_OUTPUT_ {
  uint32_t stream_key;   // program << 16 | stream
  uint32_t stream_type;  // of a private stream that no map names: its stream_id
  uint32_t stream_id;
  uint32_t system_clock;
  uint32_t pts;
  uint32_t dts;  // the same, unless the packet tells another
  bool stamped;  // it begins a PES packet that has them; else they are those of the one before
  uint8_t* data;
  uint32_t length;
  bool completes_frame;           // as far as can be told: more of it would follow at once
  bool has_video;                 // the program's map names a video stream
  const MPEG2_MAKER_PART* maker;  // null without the maker's descriptors
};

struct MPEG2_DEMUX_PARAM {
  uint32_t system;                                             // kMpeg2ProgramStream or kMpeg2TransportStream
  void (*callback)(_MPEG2_DEMUX_OUTPUT_* output, void* user);  // or null
  void* user;
  uint32_t programs;  // 1 to 65,535; a program stream has one
  uint32_t streams;   // of each program, 1 to 65
  void* memory;
  uint32_t memory_size;
};

struct MPEG2_DEMUX_PROCESS_PARAM {
  uint8_t* data;
  uint32_t length;
  uint32_t remaining;            // out: to be given again in front of the next data
  _MPEG2_DEMUX_OUTPUT_* output;  // out: the payload, or null
  bool jumped = false;           // the data aren't those behind what was used last
};

uint32_t MPEG2Demux_GetSDKVerision();
uint32_t MPEG2Demux_GetMemSize(MPEG2_DEMUX_PARAM* param);
uint32_t MPEG2Demux_Create(const MPEG2_DEMUX_PARAM* param, void** handle);
// Without a callback a call ends behind each packet. 1: something in the data was damaged and passed over.
uint32_t MPEG2Demux_Process(MPEG2_DEMUX_PROCESS_PARAM* param, void* handle);
// Learns from the first maps in the data what the streams are, so that nothing in front of those is passed over.
// False when there is none.
bool MPEG2Demux_ReadMaps(uint8_t* data, uint32_t length, void* handle);
