#pragma once

#include <cstdint>

#include "ZR_ADecode/ADecoder.h"
#include "common/MediaTypes.h"

// The last bytes of each target's input. The inputs in tests/data/fuzz/ rely on them: tables grow at their end.
namespace fuzz {

struct VideoCodec {
  const char* name;
  uint32_t id;
};
constexpr VideoCodec kVideoCodecs[] = {
    {"avc", kCodecH264},   {"hevc", kCodecHevc},   {"h264_private", kCodecPrivateH264},
    {"svac", kCodecSvac},  {"mpeg2", kCodecMpeg2}, {"mpeg4", kCodecMpeg4},
    {"jpeg", kCodecMjpeg},
};

// In front of them the frames, each a piece that begins with a FrameOptions.
struct VideoOptions {
  uint16_t width;  // as the container says
  uint16_t height;
  uint8_t interlaced;
  uint8_t codec;
  uint8_t threads;
  uint8_t features;
};

enum FrameOptions : uint8_t {
  kPlainFrame = 0,
  kKeyFrame = 1,
  kWithOneB = 2,
  kWithTwoB = 3,
  kFrameKind = 3,
  kAfterSeek = 4,
  kOneBSpared = 8,
  kTwoBSpared = 16,
};

constexpr uint32_t kAudioCodecs[] = {kAdecAac,   kAdecMpegAudio, kAdecMpegAudioPaced, kAdecG711U,
                                     kAdecG711A, kAdecG722,      kAdecG726,           kAdecG726_16};

// In front of them a piece for each call.
struct AudioOptions {
  uint8_t codec;
  uint8_t kilobits;  // a second
};

constexpr uint32_t kStreamFormats[] = {kFormatOwn, kFormatProgramStream, kFormatTransportStream, kFormatRtp,
                                       kFormatMp4};

// In front of them the stream. That of RTP is in pieces: the session text, which may be empty, and the packets.
struct SplitterOptions {
  enum Flags : uint8_t { kWithKey = 1, kAsFile = 2, kPulled = 4, kBackwards = 8, kWithDamaged = 16, kNewBase = 32 };

  uint8_t format;
  uint8_t flags;
  uint8_t push_size;     // in steps of 7 bytes; 0: all at once
  uint8_t reset_behind;  // that many frames; 0: never
  uint16_t addition_type;
};

// That of the enciphered test data.
constexpr uint8_t kKey[16] = {0x00, 0x11, 0x22, 0x33, 0x44, 0x55, 0x66, 0x00,
                              0x88, 0x99, 0xAA, 0xBB, 0xCC, 0xDD, 0xEE, 0xFF};

// In front of them the file.
struct FileOptions {
  enum Use : uint8_t { kInspect, kIndex, kRead, kClip, kMerge, kUses };

  uint8_t use;
  uint8_t frame;  // to go to, or where a clip begins
};

struct AnalysisKind {
  uint32_t type;
  uint32_t sub_type;
};
constexpr AnalysisKind kAnalysisKinds[] = {
    {2, 0},  {3, 1},  {3, 2},  {3, 3},     {3, 5},     {3, 0x8000}, {4, 1},     {4, 2},
    {4, 3},  {4, 5},  {5, 1},  {7, 0},     {8, 0},     {11, 1},     {12, 0},    {13, 0},
    {14, 0}, {15, 0}, {6, 99}, {0x102, 0}, {0x104, 0}, {0x200, 0},  {0x801, 0},
};

// In front of them the records, each a piece that begins with its kind and with the picture times since the last.
struct AnalysisOptions {
  uint8_t angle;
  uint8_t zoom;
  uint8_t pulled;
};

}  // namespace fuzz
