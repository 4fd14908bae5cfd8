#pragma once

#include <cstdint>

// How the sound of a codec wants to be treated.
struct SoundNature {
  uint32_t decoder = 0;         // AdecCodec, 0: there is none
  bool is_pcm = false;          // it needs none
  bool is_interleaved = false;  // a sample at a time, so the channels take turns
  bool is_packed = false;       // packets hold several frames
  uint32_t only_rate = 0;       // samples a second, whatever the stream says
  uint32_t usual_rate = 0;      // where neither frames nor stream say it
};

// By the codec's number in the media header, a MEDIA_CODEC_ID.
const SoundNature& SoundNatureOf(uint32_t codec);
