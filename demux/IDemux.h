#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "common/MediaTypes.h"

// Turns pushed bytes of the own format, of MPEG-2 program and transport streams and of RTP into whole frames,
// one a call: IDMX_InputData until it answers 0, then IDMX_OutputData. A handle serves one thread at a time.

// What the functions answer besides 0.
enum IdmxResult : uint32_t {
  kIdmxNothingHeld = 0x80000000,
  kIdmxBadData = 0x80000001,
  kIdmxMoreData = 0x80000002,  // all used up, no frame finished
  kIdmxNoMemory = 0x80000003,  // or a frame beyond kIdmxMaxFrame; it is dropped
  kIdmxRefused = 0x80000005,
  kIdmxUnreadable = 0x80000006,  // a frame whose codec parameters can't be read; it is dropped
  kIdmxNoHandle = 0x80000007,
};

// No frame of any camera comes near; a stream that never ends one must not take all memory.
constexpr uint32_t kIdmxMaxFrame = 64u << 20;
constexpr uint32_t kIdmxMaxTracks = 20;
// As a length, with null data: finish the frame that is held (MPEG-2).
constexpr uint32_t kIdmxEndOfData = 0xFFFFFFFF;
// In an encryption type: the frame is encrypted and there is no key.
constexpr uint32_t kIdmxNoKey = 0x80000000;

struct IDMX_PARAM {
  uint32_t system_format;  // MEDIA_SYSTEM_FORMAT
  uint32_t is_recording;   // MPEG-2: what comes before the first map is kept until that is there
  uint32_t output_type;    // MPEG-2: 1 gives the container's bytes of each frame
  uint32_t video_tracks;   // RTP; 0 means 1
  uint32_t audio_tracks;
  uint32_t private_tracks;
  uint32_t ssrc[kIdmxMaxTracks];  // one a track, video first, then audio, then private
};
static_assert(sizeof(IDMX_PARAM) == 104);

// What the description of an RTP session adds to the media header.
struct IDMX_SESSION {
  // They hold beside the types that the maker's devices give each codec.
  std::optional<uint32_t> video_payload_type;
  std::optional<uint32_t> audio_payload_type;
  std::span<const uint8_t> parameter_sets;  // with start codes, for a video that doesn't carry them; copied
};

struct IDMX_INPUT {
  uint8_t* data;  // RTP rebuilds unit headers in place
  uint32_t length;
  uint32_t remaining;  // out: bytes at the end to be given again in front of the next data
};

using _IDMX_SYSTEMTIME = _ZR_SYSTEMTIME;

struct _IDMX_VIDEO_INFO {
  uint32_t frame_type;             // MEDIA_FRAME_TYPE
  uint32_t relative_frame_number;  // since the first frame
  uint32_t frame_number;           // as the stream counts
  float frame_rate;
  uint16_t extra_pictures;  // behind the first one in the frame
  uint16_t video_flags;     // VideoFlags
  uint16_t width;
  uint16_t height;
  uint16_t interlaced;
  uint16_t stream_flags;  // 4: extended holds
  uint16_t extended[4];
  uint32_t relative_time;  // ms since the stream's first frame
  uint32_t absolute_time;  // ms
  uint32_t frame_interval;
  uint32_t smart_time;
  uint32_t stream_id;  // PES stream_id or SSRC
  uint32_t time_attribute;
};
static_assert(sizeof(_IDMX_VIDEO_INFO) == 60);

struct _IDMX_AUDIO_INFO {
  uint32_t reserved;
  uint16_t channels;
  uint16_t bits_per_sample;
  uint32_t sample_rate;
  uint32_t bit_rate;
  uint32_t duration;  // 40
  uint32_t reserved2;
  uint32_t relative_time;
};
static_assert(sizeof(_IDMX_AUDIO_INFO) == 28);

struct _IDMX_PRIVATE_INFO {
  uint32_t type;
  uint32_t sub_type;
  uint32_t value;  // 0xFFFFFFFF for kinds that have none
  uint32_t reserved;
  uint32_t relative_time;
};
static_assert(sizeof(_IDMX_PRIVATE_INFO) == 20);

enum IdmxKind : uint32_t { kIdmxVideo = 0, kIdmxAudio = 1, kIdmxPrivate = 2 };

struct _IDMX_FRMAE_INFO {
  uint32_t kind;
  uint8_t* data;  // valid until the next call on the handle
  uint32_t length;
  uint32_t picture_count;
  uint32_t time_stamp;    // in the container's unit
  uint32_t maker_info;    // 1: the stream carries the maker's descriptors
  uint32_t encryption;    // 0 clear, 2 ten rounds, others three; plus kIdmxNoKey
  uint32_t codec;         // MEDIA_CODEC_ID
  _IDMX_SYSTEMTIME time;  // of the device
  int32_t sound_start;    // with sound: ms from the first picture to the first sound; 0 without a common clock
  union {                 // by kind
    _IDMX_VIDEO_INFO video;
    _IDMX_AUDIO_INFO audio;
    _IDMX_PRIVATE_INFO private_data;
  };
};

uint32_t IDMX_GetSDKVersion();
// Null for a format that has no parser here.
void* IDMX_CreateHandle(const IDMX_PARAM* param);
// RTP only, and before the first data.
uint32_t IDMX_SetSession(void* handle, const IDMX_SESSION& session);
uint32_t IDMX_InputData(void* handle, IDMX_INPUT* input);
uint32_t IDMX_OutputData(void* handle, _IDMX_FRMAE_INFO* frame);
// type 1 with 128 bits sets the key, type 0 clears it.
uint32_t IDMX_SetDecrptKey(void* handle, const uint8_t* key, uint32_t bits, uint32_t type);
// mode 0 drops the frame being gathered, any other restarts times and frame numbers.
uint32_t IDMX_Reset(void* handle, uint32_t mode);
// After a reset: about when, in ms since the first frame, the next one is shown. Clocks start over in long recordings.
uint32_t IDMX_SetNextTime(void* handle, uint32_t time);
uint32_t IDMX_DestroyHandle(void* handle);

// A format's parser behind a handle.
class IDMXBaseInterface {
 public:
  virtual ~IDMXBaseInterface() = default;
  virtual uint32_t CreateHandle(const IDMX_PARAM* param) = 0;
  virtual uint32_t SetSession(const IDMX_SESSION&) { return kIdmxRefused; }
  virtual uint32_t InputData(uint8_t* data, uint32_t length, uint32_t* remaining) = 0;
  virtual uint32_t OutputData(_IDMX_FRMAE_INFO* frame) = 0;
  virtual uint32_t SetOutputType(uint32_t type) = 0;
  virtual uint32_t DestroyHandle() = 0;
  virtual uint32_t SetDecrptKey(const uint8_t* key, uint32_t bits, uint32_t type) = 0;
  virtual uint32_t ResetSplit() = 0;
  virtual uint32_t ResetBaseTimeNum() = 0;
  virtual uint32_t SetNextTime(uint32_t /*time*/) { return 0; }
};
