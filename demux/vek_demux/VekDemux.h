#pragma once

#include <cstdint>

#include "demux/payload/MakerDescriptors.h"

// Walks the own stream format and hands out one block's payload at a time, in place. Damage is passed over up
// to the next group. Allocates nothing: the caller gives the memory and frees it at the end.

using VEK_DEVICE_INFO = RTP_DEVICE_INFO;

struct VEK_STREAM_INFO {
  uint32_t codec;
  uint32_t time;  // ms
  MPEG2_ES_INFO info;
};

struct _VEK_DEMUX_OUTPUT_ {
  uint32_t kind;  // 0 video, 1 audio, 2 private data
  uint32_t codec;
  uint32_t group_type;
  uint32_t time;  // ms
  uint8_t* data;
  uint32_t length;
  const VEK_DEVICE_INFO* device;
  const MPEG2_ES_INFO* stream;
};

struct VEK_DEMUX_PARAM {
  const uint8_t* header;  // the 40-byte media header or one of the older file headers
  void (*callback)(_VEK_DEMUX_OUTPUT_* output, void* user);  // or null
  void* user;
  void* memory;
  uint32_t memory_size;
};

struct VEK_DEMUX_PROCESS_PARAM {
  uint8_t* data;
  uint32_t length;
  uint32_t remaining;          // out: to be given again in front of the next data
  _VEK_DEMUX_OUTPUT_* output;  // out: the payload, or null
};

uint32_t VEKDemux_GetMemSize(VEK_DEMUX_PARAM* param);
uint32_t VEKDemux_Create(const VEK_DEMUX_PARAM* param, void** handle);
// Without a callback a call ends behind each group header and each block.
uint32_t VEKDemux_Process(VEK_DEMUX_PROCESS_PARAM* param, void* handle);
