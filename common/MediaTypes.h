#pragma once

#include <cstdint>

#include "ZelvoPlayer.h"
#include "common/Colours.h"

// The container of a stream: in the media header, and the property of a source's output pin. Recordings carry these
// numbers, and so do those of codecs: each keeps its meaning for good.
enum MEDIA_SYSTEM_FORMAT : uint32_t {
  kFormatNone = 0,
  kFormatOwn = 1,
  kFormatProgramStream = 2,
  kFormatTransportStream = 3,
  kFormatRtp = 4,
  kFormatMp4 = 5,
  kFormatAvi = 7,
  kFormatJpeg = 8,  // files are recognised as this, but not played; so are MP3 and ASF
  kFormatMp3 = 9,
  kFormatProgramStream10 = 10,  // recorders write this number, too
  kFormatAsf = 11,
};

// What differs between containers. What a row doesn't say is as in a stream.
struct ContainerTraits {
  MEDIA_SYSTEM_FORMAT format = kFormatNone;
  bool read_by_splitter = false;  // which gets a file's path in place of its data
  bool can_be_pushed = true;
  bool has_calendar = true;  // frames tell when they were recorded
  bool has_index = false;    // a file lists its key frames
  bool has_gaps = false;     // an empty frame repeats the one before
  uint32_t first_frame = 0;  // its number in a file's index

  constexpr bool IsStream() const { return format != kFormatNone && !read_by_splitter; }
};

constexpr ContainerTraits kContainerTraits[] = {
    {.format = kFormatOwn},
    {.format = kFormatProgramStream},
    {.format = kFormatTransportStream},
    {.format = kFormatRtp},
    {.format = kFormatMp4, .read_by_splitter = true, .has_calendar = false, .has_index = true, .first_frame = 1},
    {.format = kFormatAvi, .read_by_splitter = true, .can_be_pushed = false, .has_calendar = false, .has_gaps = true},
};

constexpr ContainerTraits TraitsOfContainer(uint32_t format) {
  for (const ContainerTraits& traits : kContainerTraits) {
    if (traits.format == format) return traits;
  }
  return {};
}

// The codec of an elementary stream: the property of a splitter's output pin.
enum MEDIA_CODEC_ID : uint32_t {
  kCodecNone = 0,
  kCodecPrivateH264 = 1,
  kCodecMpeg2 = 2,
  kCodecMpeg4 = 3,
  kCodecMjpeg = 4,
  kCodecHevc = 5,
  kCodecSvac = 6,
  kCodecH264 = 0x100,
  kCodecWmv = 0x200,        // files are said to hold it; it isn't played
  kCodecPlainPcm = 0x1000,  // as is this
  kCodecG722_1011 = 0x1011,
  kCodecG722_1012 = 0x1012,
  kCodecG722_1013 = 0x1013,
  kCodecG7221 = 0x7221,
  kCodecMpegAudio = 0x2000,
  kCodecAac = 0x2001,
  kCodecPcm = 0x7000,
  kCodecPcm7001 = 0x7001,
  kCodecG711U = 0x7110,
  kCodecG711A = 0x7111,
  kCodecG726 = 0x7260,
  kCodecG726_7261 = 0x7261,
  kCodecG726_7262 = 0x7262,
  kCodec7231 = 0x7231,  // carried but not decoded, as are the next two
  kCodec7290 = 0x7290,
  kCodecAmr = 0x3000,
  kCodecPrivateData = 0xBDBF,
  kCodecUnknown = 0xFFFF,  // video that no decoder is for
};

// Which kind of decoder a codec asks for.
enum class CodecKind { kNone, kVideo, kAudio, kPrivate };

// What differs between codecs outside their adapters.
struct CodecTraits {
  MEDIA_CODEC_ID codec = kCodecNone;
  CodecKind kind = CodecKind::kNone;
  uint32_t stream_type = 0;                  // in program and transport streams; 0 for one that has none
  uint32_t other_type = 0;                   // another one that stands for it
  MEDIA_CODEC_ID announced_as = kCodecNone;  // in the media header that is made for data without one
  bool has_units = false;                    // frames are made of NAL units, or of something like them
};

// Where codecs share a stream type, the first holds.
constexpr CodecTraits kCodecTraits[] = {
    {kCodecPrivateH264, CodecKind::kVideo, 0xB0, 0, kCodecPrivateH264},
    {kCodecMpeg2, CodecKind::kVideo, 0x02, 0, kCodecNone},
    {kCodecMpeg4, CodecKind::kVideo, 0x10, 0, kCodecMpeg4},
    {kCodecMjpeg, CodecKind::kVideo, 0xB1, 0, kCodecNone},
    {kCodecHevc, CodecKind::kVideo, 0x24, 0xB2, kCodecHevc, true},
    {kCodecSvac, CodecKind::kVideo, 0x80, 0, kCodecNone, true},
    {kCodecH264, CodecKind::kVideo, 0x1B, 0, kCodecH264, true},
    {kCodecPlainPcm, CodecKind::kAudio, 0, 0, kCodecNone},
    {kCodecG7221, CodecKind::kAudio, 0x92, 0, kCodecG7221},
    {kCodecG722_1011, CodecKind::kAudio, 0x92, 0, kCodecG7221},
    {kCodecG722_1012, CodecKind::kAudio, 0x92, 0, kCodecG7221},
    {kCodecG722_1013, CodecKind::kAudio, 0x92, 0, kCodecG7221},
    {kCodecMpegAudio, CodecKind::kAudio, 0x03, 0x04, kCodecMpegAudio},
    {kCodecAac, CodecKind::kAudio, 0x0F, 0, kCodecAac},
    {kCodecPcm, CodecKind::kAudio, 0, 0, kCodecNone},
    {kCodecPcm7001, CodecKind::kAudio, 0x9C, 0x9D, kCodecNone},
    {kCodecG711U, CodecKind::kAudio, 0x91, 0, kCodecG711U},
    {kCodecG711A, CodecKind::kAudio, 0x90, 0, kCodecG711A},
    {kCodecG726, CodecKind::kAudio, 0x96, 0, kCodecG726},
    {kCodecG726_7261, CodecKind::kAudio, 0x96, 0, kCodecNone},
    {kCodecG726_7262, CodecKind::kAudio, 0x98, 0, kCodecNone},
    {kCodec7231, CodecKind::kAudio, 0x93, 0, kCodecNone},
    {kCodec7290, CodecKind::kAudio, 0x99, 0, kCodecNone},
    {kCodecAmr, CodecKind::kAudio, 0, 0, kCodecNone},
    {kCodecPrivateData, CodecKind::kPrivate, 0xBD, 0xBF, kCodecNone},
};

constexpr CodecTraits TraitsOfCodec(uint32_t codec) {
  for (const CodecTraits& traits : kCodecTraits) {
    if (traits.codec == codec) return traits;
  }
  return {};
}
constexpr CodecKind KindOfCodec(uint32_t codec) {
  return TraitsOfCodec(codec).kind;
}
constexpr bool IsVideoCodec(uint32_t codec) {
  return KindOfCodec(codec) == CodecKind::kVideo;
}

enum MEDIA_FRAME_TYPE : uint32_t {
  kFrameI = 0x1001,
  kFrame1002 = 0x1002,
  kFrameP = 0x1003,
  kFrameOneB = 0x1004,  // a picture followed by a B picture
  kFrameTwoB = 0x1005,  // a picture followed by two B pictures
  kFrame1006 = 0x1006,
  kFrame1007 = 0x1007,
  kFrameB = 0x1008,
};

// MPEG-2 stream_type of a codec id, 0 for one that has none, and back.
uint32_t ConvertStreamType(uint32_t codec);
uint32_t CodecOfStreamType(uint32_t stream_type);

using _ZR_SYSTEMTIME = _MP_SYSTEM_TIME_;

// Moves a calendar time on by ms (or back); an impossible date keeps its day, and only the time of day moves.
void MakeGlobalTime(int64_t ms, _ZR_SYSTEMTIME* time);
bool IsLastDayOfMonth(const _ZR_SYSTEMTIME& time);

// How long a frame lasts, in ms; 40 for a rate that is none.
uint32_t MsPerFrame(float frame_rate);

// Time stamps count from the first frame of a stream, and wrap for what is shown before it.
constexpr bool IsEarlier(uint32_t time_stamp, uint32_t than) {
  return static_cast<int32_t>(time_stamp - than) < 0;
}

// ms by which a B picture may be shown before a frame that came earlier. A longer way back is a clock that was set.
constexpr int kMostReordered = 2000;

// What a frame handed to the renderer is.
enum RenderType : uint32_t { kRenderPrivate = 0, kRenderUyvy = 1, kRenderYv12 = 3, kRenderSurface = 10 };

// What a stream says of itself.
enum VideoFlags : uint32_t {
  kLayeredStream = 1,
  kWithSmartTime = 2,  // its pictures have a smart_time, and its sound is left out
  kSmartStream = 4,    // only some of its P frames are references
};

class GrowingBuffer;

// One video frame on its way from a splitter to the screen. The splitter fills it, the decode module
// completes it, every queue node keeps a copy.
struct RENDER_PARA {
  uint32_t type;  // MEDIA_FRAME_TYPE up to the decoder, RenderType behind it
  uint32_t smart_frame_type;
  uint32_t width;
  uint32_t height;
  uint32_t time_stamp;  // ms since the first frame of the stream
  uint32_t absolute_time_stamp;
  uint32_t container_time_stamp;  // in the container's own units
  uint32_t smart_time;            // ms
  uint32_t video_flags;           // VideoFlags
  uint32_t frame_number;          // since the first frame of the stream
  uint32_t stream_flags;          // 1 field-coded private-profile stream, 4 the extended information is there
  float frame_rate;
  _ZR_SYSTEMTIME time;
  uint32_t key_frame;
  uint32_t sent_again;  // 1: a key frame for those that refer to it, not for the screen
  uint32_t container_frame_number;
  uint32_t b_picture_count;
  const uint8_t* watermark;
  uint32_t watermark_length;
  uint32_t watermark_present;
  double additional[3];  // of the stream, passed through
  float play_speed;
  uint32_t stream_index;    // 1: the second video stream
  uint32_t time_attribute;  // travels with the stream's device time
  int64_t arrived;          // by ZR_GetTickCount: when the player was given the last byte of a pushed picture
  Colours colours;          // known behind the decoder
  // Null, or during the call that hands a picture to the renderer the block that holds it from its first byte. The
  // caller needs it no more: the renderer may keep it instead of a copy, and leave another in its place.
  GrowingBuffer* block;
};
using VIDEO_DIS = RENDER_PARA;

// The records that travel with a split frame. A splitter overwrites its record with the next frame, so a
// receiver that needs the values later copies them.
struct VIDEO_DEC_PARA {
  uint32_t frame_interval;   // ms
  uint32_t b_picture_count;  // 0 to 2
  uint32_t interlaced;
  uint32_t frame_type;  // MEDIA_FRAME_TYPE, as it stays while frame.type changes
  uint32_t extended[4];
  RENDER_PARA frame;
  // In a search, where the frame lies. Far in front of the picture that is sought nobody needs it for itself.
  enum Approach : uint32_t { kArrived, kNear, kFar } approach;
};

struct AUDIO_DEC_PARA {
  uint32_t channels;
  uint32_t bits_per_sample;
  uint32_t sample_rate;
  uint32_t bit_rate;
  uint32_t time_stamp;  // ms since the first audio frame
  uint32_t frame_interval;
};
static_assert(sizeof(AUDIO_DEC_PARA) == 24);

struct INTEL_DEC_PARA {
  uint32_t type;
  uint32_t sub_type;
  uint32_t value;  // 0xFFFFFFFF for kinds that carry none
  uint32_t time_stamp;
};
static_assert(sizeof(INTEL_DEC_PARA) == 16);

// Decoded sound; the first six fields are those of a PCM wave header.
struct _WAVE_INFO_TAG {
  uint16_t format_tag;  // 1
  uint16_t channels;
  uint32_t samples_per_second;
  uint32_t bytes_per_second;
  uint16_t block_align;
  uint16_t bits_per_sample;
  uint32_t length;
  uint32_t time_stamp;
  int64_t arrived;  // as in RENDER_PARA
};

// The record that travels with analysis data; kind is the kind of the section that changed.
struct PRIVATE_DIS {
  uint32_t type;  // kRenderPrivate
  uint32_t kind;
  uint32_t time_stamp;
};

// The accumulated analysis record of one frame time; common/IntelInfo.h has its fields.
struct _INTEL_INFO;
constexpr uint32_t kIntelInfoSize = 95944;
constexpr uint32_t kPictureData = 0x801;  // additional data that belongs to the picture on screen

// Data that goes from stage to stage when the player pulls. info is a record of the stage that hands it on: of the
// frame or of the picture; analysis data have none.
struct _MP_DATA_ {
  uint8_t* data;
  uint32_t length;
  void* info;
};

// The info of _MP_DATA_ when the player pulls from a source: how many bytes of the last data it has used, and
// whether it wants more.
struct PullRequest {
  enum Action : uint32_t { kRead = 0, kUse = 1 };
  uint32_t action;
  uint32_t used;
};
