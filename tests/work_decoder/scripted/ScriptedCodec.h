#pragma once

#include <functional>
#include <vector>

#include "ZR_ADecode/ADecoder.h"
#include "ZR_VDecode/VDecoder.h"

// The video codecs, as a test wants them. Decodes within the call.
struct ScriptedCodec {
  int32_t created = kVdecOk;
  int32_t initialised = kVdecOk;
  int32_t checked = kVdecOk;
  _ZR_VDEC_VIDEO_INFO_STR_ info = {};
  std::function<int32_t(const _ZR_VDEC_DECODE_PROC_INFO_STR_&, _ZR_VDEC_DECODE_OUTPUT_INFO_STR_*, uint32_t* pictures)>
      decode = [](const auto&, auto*, uint32_t* pictures) {
        *pictures = 1;
        return int32_t{kVdecOk};
      };

  int handles = 0;
  int instances = 0;
  int flushes = 0;
  uint32_t height = 0;            // of the last one
  uint32_t interlaced = 0;        // of the last instance
  std::vector<uint32_t> decoded;  // frame types
  std::vector<uint8_t> first_bytes;
};
extern ScriptedCodec g_codec;

// The audio codecs: two bytes of sound for each byte of a frame.
struct ScriptedAudioCodec {
  uint32_t created = kAdecOk;
  uint32_t initialised = kAdecOk;
  uint32_t sample_rate = 0;
  uint32_t channels = 0;

  int handles = 0;
  uint32_t codec = 0;
  std::vector<uint8_t> pcm;
};
extern ScriptedAudioCodec g_audio_codec;
