// ITU-T G.722.1: 16,000 samples a second in frames of 20 ms.

#include <new>

#include "codecs/audio/audio_codecs.h"
#include "codecs/audio/g722_synthesis.h"

namespace {

constexpr uint32_t kVersion = 0x08211C63;  // 2.1.1 of 2014-03-03
constexpr uint32_t kMemory = 4328;
constexpr uint32_t kAlignment = 128;

// Lives in the caller's memory. The noise seeds and the synthesis state carry over from frame to
// frame, so each stream needs a Decoder of its own.
struct Decoder {
  uint32_t frame_bytes;
  uint32_t frames;  // in each call
  g722::Noise noise = {};
  g722::Synthesis synthesis = {};
};
// Callers reserve kMemory bytes, so a larger Decoder would be built past the end of their block.
static_assert(sizeof(Decoder) <= kMemory);

}  // namespace

uint32_t VEK_G722DEC_GetMemSize(const _AUDIO_DECODER_CREATE_PARAM_STRU*, _AUDIO_DECODER_MEM_TAB_STRU* memory) {
  if (!memory) return kAudioNull;
  *memory = {nullptr, kMemory, kAlignment, {}};
  return kAudioOk;
}

uint32_t VEK_G722DEC_Create(const _AUDIO_DECODER_CREATE_PARAM_STRU* create, const _AUDIO_DECODER_MEM_TAB_STRU* memory,
                            void** decoder) {
  if (!create || !memory || !decoder) return kAudioNull;
  if (memory->size < kMemory) return kAudioSmallMemory;
  // The rate divided by 400 is the size of a 20 ms frame in bytes: 24000 gives 60, which is 480
  // bits.
  if (create->rate != 16000 && create->rate != 24000 && create->rate != 32000) return kAudioBitRate;
  if (!memory->memory) return 0;
  *decoder = new (memory->memory) Decoder{create->rate / 400, create->option == 1 ? 1u : 2u};
  return kAudioOk;
}

uint32_t VEK_G722DEC_Decode(void* decoder, _AUDIO_DECODER_PROCESS_PARAM_STRU* frame) {
  if (!decoder || !frame || !frame->input || !frame->output) return kAudioNull;
  Decoder& is = *static_cast<Decoder*>(decoder);
  // Checked for all frames together before any is decoded, so short input leaves the state as it
  // was.
  if (frame->input_length < is.frame_bytes * is.frames) return kAudioShortInput;
  uint8_t* out = frame->output;
  for (uint32_t i = 0; i < is.frames; ++i) {
    int16_t coefficients[g722::kFrame], samples[g722::kFrame];
    // The coefficients come scaled up by shift, which the synthesis needs to bring the samples
    // back to their level.
    const int shift = g722::decoder({frame->input + i * is.frame_bytes, is.frame_bytes}, is.noise, coefficients);
    is.synthesis.rmlt_coefs_to_samples(coefficients, shift, samples);
    // The mask clears the two lowest bits, leaving 14 significant ones. Each frame writes 640
    // bytes, low byte first.
    for (const int16_t sample : samples) {
      *out++ = static_cast<uint8_t>(sample & 0xFC);
      *out++ = static_cast<uint8_t>(sample >> 8);
    }
  }
  frame->output_length = static_cast<uint32_t>(out - frame->output);
  frame->consumed = is.frame_bytes * is.frames;
  return kAudioOk;
}

uint32_t G722CODEC_GetVersion() {
  return kVersion;
}
