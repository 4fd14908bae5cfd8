// MPEG audio, layers I to III, through libmad.

#include <mad.h>

#include <algorithm>
#include <new>

#include "codecs/audio/audio_codecs.h"

namespace {

constexpr uint32_t kVersion = 0x08401C2D;  // 2.2.0 of 2014-01-13
constexpr uint32_t kMemory = 30112;
constexpr uint32_t kAlignment = 128;

struct Decoder {
  mad_stream stream;
  mad_frame frame;
  mad_synth synth;
};
static_assert(sizeof(Decoder) <= kMemory);

// Turns libmad's samples into 16 bits, with a little noise that hides the rounding.
class Dither {
 public:
  int Scale(mad_fixed_t sample) {
    constexpr int kOne = 1 << MAD_F_FRACBITS;
    constexpr int kDropped = MAD_F_FRACBITS + 1 - 16;
    constexpr uint32_t kMask = (1u << kDropped) - 1;
    const uint32_t next = state_ * 1664525 + 1013904223;
    const int64_t value = int64_t{sample} + (next & kMask) - (state_ & kMask) + (1 << (kDropped - 1));
    state_ = next;
    return static_cast<int>(std::clamp<int64_t>(value, -kOne, kOne - 1) >> kDropped);
  }

 private:
  uint32_t state_ = 0xA8B9FF7E;
};

}  // namespace

uint32_t VEK_MPAUDDEC_GetMemSize(const _AUDIO_DECODER_CREATE_PARAM_STRU*, _AUDIO_DECODER_MEM_TAB_STRU* memory) {
  if (!memory) return kAudioNull;
  *memory = {nullptr, kMemory, kAlignment, {}};
  return kAudioOk;
}

uint32_t VEK_MPAUDDEC_Create(const _AUDIO_DECODER_CREATE_PARAM_STRU* create, const _AUDIO_DECODER_MEM_TAB_STRU* memory,
                             void** decoder) {
  if (!create || !memory || !memory->memory || !decoder) return kAudioNull;
  if (memory->size < kMemory) return kAudioNoInput;
  auto* is = new (memory->memory) Decoder;
  mad_stream_init(&is->stream);
  mad_frame_init(&is->frame);
  mad_synth_init(&is->synth);
  *decoder = is;
  return kAudioOk;
}

void VEK_MPAUDDEC_Destroy(void* decoder) {
  if (!decoder) return;
  auto* is = static_cast<Decoder*>(decoder);
  mad_synth_finish(&is->synth);
  mad_frame_finish(&is->frame);
  mad_stream_finish(&is->stream);
}

uint32_t VEK_MPAUDDEC_Decode(void* decoder, _AUDIO_DECODER_PROCESS_PARAM_STRU* frame) {
  constexpr uint32_t kNoHandle = 0x80000001;
  if (!decoder) return kNoHandle;
  if (!frame || !frame->input || !frame->output) return kAudioNull;
  auto& [stream, decoded, synth] = *static_cast<Decoder*>(decoder);
  mad_stream_buffer(&stream, frame->input, frame->input_length);
  stream.error = MAD_ERROR_NONE;
  auto passed = [&] {
    return stream.next_frame ? static_cast<uint32_t>(stream.next_frame - frame->input) : frame->input_length;
  };
  while (mad_frame_decode(&decoded, &stream) != 0) {
    frame->consumed = passed();
    if (MAD_RECOVERABLE(stream.error)) continue;
    return stream.error == MAD_ERROR_BUFLEN ? uint32_t{kAudioShortInput} : 0u;
  }
  mad_synth_frame(&synth, &decoded);
  const mad_pcm& pcm = synth.pcm;
  Dither dither;
  uint8_t* out = frame->output;
  for (unsigned i = 0; i < pcm.length; ++i) {
    for (unsigned channel = 0; channel < pcm.channels; ++channel) {
      const int sample = dither.Scale(pcm.samples[channel][i]);
      *out++ = static_cast<uint8_t>(sample);
      *out++ = static_cast<uint8_t>(sample >> 8);
    }
  }
  frame->channels = pcm.channels;
  frame->sample_rate = decoded.header.samplerate;
  frame->output_length = static_cast<uint32_t>(out - frame->output);
  frame->consumed = passed();
  return kAudioOk;
}

uint32_t VEK_MPAUDDEC_GetVision() {
  return kVersion;
}
