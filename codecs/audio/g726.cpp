// ITU-T G.726 between code words and 16-bit samples.

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <new>

#include "codecs/audio/audio_codecs.h"
#include "codecs/audio/g726_state.h"
#include "common/BitReader.h"

namespace {

constexpr uint32_t kVersion = 0x04011C63;  // 1.0.1 of 2014-03-03
constexpr uint32_t kDecoderMemory = 248;
constexpr uint32_t kEncoderMemory = 260;
constexpr uint32_t kAlignment = 128;
constexpr uint32_t kUsualSamples = 320;
constexpr uint32_t kMostSamples = 2560;

struct Decoder {
  G726State state;
  uint32_t bits;
  uint32_t samples;
  // Rounded up to whole bytes: 320 samples of 2 bits take 80 bytes, 3 samples of 3 bits take 2.
  uint32_t FrameBytes() const { return (samples * bits + 7) / 8; }
};
static_assert(sizeof(Decoder) <= kDecoderMemory && sizeof(G726State) <= kEncoderMemory);

// At 16,000 bits a second: a sign, and whether the difference is large.
int Quantise(int difference, int scale) {
  // Works on a base 2 logarithm with 7 fractional bits, so subtracting the scale amounts to
  // dividing by the step size. Magnitude 100 has exponent 6 and fraction 72, together 840; at the
  // initial scale of 544 that leaves 840 - 136 = 704, a large difference. Magnitudes 0 and 1 both
  // have the logarithm 0.
  constexpr int kLarge = 261;
  const int magnitude = std::abs(difference);
  const int exponent = magnitude > 1 ? std::bit_width(static_cast<uint32_t>(magnitude)) - 1 : 0;
  const int log = exponent << 7 | ((magnitude << 7 >> exponent) & 127);
  const int code = log - (scale >> 2) >= kLarge ? 1 : 0;
  // Negative codes are mirrored: 3 is a small negative difference and 2 a large one. Decode undoes
  // this with the same subtraction.
  return difference < 0 ? 3 - code : code;
}

}  // namespace

uint32_t VEK_G726DEC_GetMemSize(const _AUDIO_DECODER_CREATE_PARAM_STRU*, _AUDIO_DECODER_MEM_TAB_STRU* memory) {
  if (!memory) return kAudioNull;
  *memory = {nullptr, kDecoderMemory, kAlignment, {}};
  return kAudioOk;
}

uint32_t VEK_G726DEC_Create(const _AUDIO_DECODER_CREATE_PARAM_STRU* create, const _AUDIO_DECODER_MEM_TAB_STRU* memory,
                            void** decoder) {
  if (!memory || !memory->memory || !decoder) return kAudioNull;
  if (memory->size < sizeof(Decoder)) return kAudioSmallMemory;
  if (!create) return kAudioNull;
  // At 8,000 samples a second, 16,000 to 40,000 bits a second make 2 to 5 bits a sample; rates in
  // between are refused.
  const uint32_t bits = create->rate / 8000;
  if (create->rate % 8000 || bits < 2 || bits > 5) return kAudioBitRate;
  // A count of 0 or above INT32_MAX, as a negative number gives in an unsigned field, means the
  // usual 320 and is no error.
  const bool usual = create->samples == 0 || create->samples > INT32_MAX;
  if (!usual && create->samples > kMostSamples) return kAudioCount;
  *decoder =
      new (memory->memory) Decoder{G726State(static_cast<int>(bits)), bits, usual ? kUsualSamples : create->samples};
  return kAudioOk;
}

uint32_t VEK_G726DEC_Decode(void* decoder, _AUDIO_DECODER_PROCESS_PARAM_STRU* frame) {
  if (!decoder || !frame || !frame->input || !frame->output) return kAudioNull;
  Decoder& is = *static_cast<Decoder*>(decoder);
  if (frame->input_length < is.FrameBytes()) return kAudioShortInput;
  if (frame->reset & 1) is.state.Reset();
  zelvo::BitReader in(frame->input, is.FrameBytes());
  uint8_t* out = frame->output;
  for (uint32_t i = 0; i < is.samples; ++i) {
    // Has to come before Decode, which uses the estimate and the scale factor that this call
    // leaves in the state.
    is.state.Estimate();
    // Doubling can leave the range of 16 bits, so the result saturates: 20,000 would become 40,000
    // and is held at 32,767.
    const int sample = std::clamp(2 * is.state.Decode(static_cast<int>(in.Read(is.bits))), -32768, 32767);
    *out++ = static_cast<uint8_t>(sample);
    *out++ = static_cast<uint8_t>(sample >> 8);
  }
  frame->consumed = is.FrameBytes();
  frame->output_length = is.samples * 2;
  return kAudioOk;
}

uint32_t VEK_G726ENC_GetMemSize(_AUDIO_DECODER_MEM_TAB_STRU* memory) {
  if (!memory) return kAudioNull;
  *memory = {nullptr, kEncoderMemory, kAlignment, {}};
  return kAudioOk;
}

uint32_t VEK_G726ENC_Create(const _AUDIO_ENCODER_CREATE_PARAM_STRU* create, const _AUDIO_DECODER_MEM_TAB_STRU* memory,
                            void** encoder) {
  if (!create || !memory || !memory->memory || !encoder) return kAudioNull;
  if (memory->size < sizeof(G726State)) return kAudioSmallMemory;
  if (create->bit_rate != 16000) return kAudioBitRate;
  if (create->sample_rate != 8000) return kAudioSampleRate;
  if (create->channels != 1) return kAudioChannels;
  *encoder = new (memory->memory) G726State(2);
  return kAudioOk;
}

uint32_t VEK_G726ENC_Encode(void* encoder, _AUDIO_ENCODER_PROCESS_PARAM_STRU* frame) {
  if (!encoder || !frame) return kAudioNull;
  // Zero or a negative count means 320, which is also the most that one call takes.
  const uint32_t samples = frame->samples > 0 ? static_cast<uint32_t>(frame->samples) : kUsualSamples;
  if (samples > kUsualSamples) return kAudioCount;
  if (!frame->input || !frame->output) return kAudioNull;
  G726State& state = *static_cast<G726State*>(encoder);
  if (frame->reset & 1) state.Reset();
  frame->output_length = (samples * 2 + 7) / 8;
  // The codes are ORed in below, so bits from an earlier use of the buffer must go first.
  std::fill_n(frame->output, frame->output_length, uint8_t{0});
  for (uint32_t i = 0; i < samples; ++i) {
    const int difference = (frame->input[i] >> 2) - state.Estimate();
    // The scale is read after Estimate, which has just refreshed it for this sample.
    const int code = Quantise(difference, state.Scale());
    // The encoder decodes its own code, so that its state moves exactly as that of a decoder fed
    // with the same codes. The returned signal is not needed.
    state.Decode(code);
    // The first of four samples takes the top two bits: the shifts are 6, 4, 2 and 0.
    frame->output[i / 4] |= static_cast<uint8_t>(code << (6 - 2 * (i % 4)));
  }
  return kAudioOk;
}

uint32_t G726CODEC_GetVersion() {
  return kVersion;
}
