#pragma once

#include <cstdint>

// Takes MP4 and QuickTime files apart and hands out one frame a call, as the decoders read it: start codes in
// place of length fields, parameter sets in front of key frames, a header in front of each AAC frame. The
// caller gives the memory and frees it after ISODemux_Destroy; only what sample descriptions tell is kept beside it.

enum IsoMode : uint32_t {
  kIsoFile = 0,    // opened by path; frames go into the caller's buffer
  kIsoStream = 1,  // pushed in order; frames lie in the demultiplexer's memory until the next call
};

enum IsoLocate : uint32_t { kIsoNextFrame = 0, kIsoByNumber = 1, kIsoByTime = 2 };

// codec of _ISO_DEMUX_OUTPUT_
enum IsoCodec : uint32_t {
  kIsoH264 = 0x48323634,
  kIsoH265 = 0x48323635,
  kIsoMpeg4 = 0x4D503456,
  kIsoAac = 0x41414300,
  kIsoG711A = 0x37313141,
  kIsoG711U = 0x37313155,
  kIsoText = 0x74657874,
  kIsoVehicleData = 0x76656869,
  kIsoOther = 0x554E44E6,
};

// The MEDIA_CODEC_ID of an IsoCodec, 0 when no decoder takes it.
uint32_t IsoMediaCodec(uint32_t codec);

enum IsoResult : uint32_t {
  kIsoOk = 0,
  kIsoMoreInput = 2,             // stream
  kIsoEndOfFragment = 3,         // stream: the next call starts the next one
  kIsoParameter = 0x80000001,    // or a table that contradicts itself
  kIsoFileFailure = 0x80000002,  // or boxes that can't be followed
  kIsoNotSupported = 0x80000003,
  kIsoSmallBuffer = 0x80000004,
  kIsoNoKeyFrames = 0x80000005,  // the file doesn't list any, so there is no finding one by time
  kIsoEndOfVideo = 0x80000006,
  kIsoBadSize = 0x80000007,
};

// The largest frame in stream mode.
constexpr uint32_t kIsoMaxFrame = 8 << 20;

struct ISO_DEMUX_PARAM {
  uint32_t mode;         // IsoMode
  const char* path;      // of a file, at most 255 characters
  uint64_t moov_size;    // out, of a file
  void* memory;          // for ISODemux_Create, aligned as malloc does
  uint64_t memory_size;  // out of ISODemux_GetMemSize
  uint32_t frame_size;   // out of ISODemux_Create, of a file: what the buffer must hold for its frames
};

struct _ISO_DEMUX_OUTPUT_ {
  uint32_t codec = 0;  // IsoCodec
  uint32_t reserved2 = 0xFFFFFFFF;
  uint32_t time = 0;  // ms, at which the frame is shown
  uint32_t reserved4 = 0xFFFFFFFF;
  uint8_t* data = nullptr;
  uint32_t length = 0;
  uint32_t reserved7[3] = {1, 1, 1};
  uint32_t last_frame = 0;  // 1 with the last video frame; in a stream with the sound that lies behind it
  uint32_t reserved11 = 0;
  uint32_t has_b_frames = 0;
  uint64_t file_offset = 0;  // stream: from which to push after locating
  uint32_t channels = 0;
  uint32_t bits_per_sample = 0;
  uint32_t sample_rate = 0;
  uint32_t reserved17 = 0;
  float frame_rate = 0;
  uint16_t width = 0;
  uint16_t height = 0;
  uint32_t frame_number = 0;  // video, from 0, of the latest video frame
};

struct ISO_DEMUX_PROCESS_PARAM {
  uint8_t* data;  // stream: what was pushed; file: the buffer for the frame
  uint32_t length;
  uint32_t remaining;          // out, stream: to be given again in front of the next data
  uint32_t frame_number;       // video, from 0, for kIsoByNumber
  uint32_t locate;             // IsoLocate
  uint32_t time;               // ms, for kIsoByTime
  _ISO_DEMUX_OUTPUT_* output;  // out
  uint32_t sound_time;         // ms, for kIsoByNumber: where sound goes on, when before the frame; 0: beside it
  bool begins;                 // file: a search or a run of its own; each may read so much and no more
};

// All answer an IsoResult.
uint32_t ISODemux_GetMemSize(ISO_DEMUX_PARAM* param);
uint32_t ISODemux_Create(ISO_DEMUX_PARAM* param, void** handle);
uint32_t ISODemux_Process(ISO_DEMUX_PROCESS_PARAM* param, void* handle);
uint32_t ISODemux_Destroy(void* handle);
// Of a stream: other data follow, a movie from its first byte on or one with fragments from any of these on.
uint32_t ISODemux_Restart(void* handle);
// Of a stream: no more data follow. The next calls give what has come of a fragment.
uint32_t ISODemux_End(void* handle);
// Whether the movie has video of a kind that can't be restored, or says too little of it.
bool ISODemux_HasUnknownVideo(void* handle);
