// ITU-T G.711

#include <algorithm>
#include <bit>

#include "codecs/audio/audio_codecs.h"

namespace {

constexpr uint32_t kVersion = 0x0C20174F;  // 3.1.0 of 2011-10-15
constexpr int kMostSamples = 320;

// The exclusive or restores the alternate bits that A-law sends inverted; the sign bit isn't among
// them. The 8 puts the result in the middle of its step, so 0xD5 gives 8 and 0xAA the largest
// value, 32256.
int16_t alaw_expand(uint8_t code) {
  const int bits = code ^ 0x55;
  const int exponent = bits >> 4 & 7;
  int value = (bits & 15) * 16 + 8;
  if (exponent) value = (value + 256) << (exponent - 1);
  return static_cast<int16_t>(code & 0x80 ? value : -value);
}

// All bits are sent inverted. Taking off 132 removes the bias and centres the step: 0xFF gives 128
// + 4 - 132 = 0, and 0x80 gives 32124.
int16_t ulaw_expand(uint8_t code) {
  const int bits = ~code;
  const int exponent = bits >> 4 & 7;
  const int step = 4 << (exponent + 1);
  const int value = (128 << exponent) + step * (bits & 15) + step / 2 - 132;
  return static_cast<int16_t>(code & 0x80 ? value : -value);
}

uint8_t alaw_compress(int16_t sample) {
  // The complement maps -32768 to 32767, so both signs share one range.
  int value = (sample < 0 ? ~sample : sample) >> 4;
  if (value > 15) {
    int exponent = 1;
    // Halves the value until its leading bit is 16, which the exponent then replaces. A sample of
    // 1000 gives 62, then 31 with exponent 2, so 0x2F and finally 0xFA, which expands to 1008.
    for (; value > 31; value >>= 1) ++exponent;
    value += (exponent << 4) - 16;
  }
  return static_cast<uint8_t>((sample >= 0 ? value | 0x80 : value) ^ 0x55);
}

uint8_t ulaw_compress(int16_t sample) {
  // The bias of 33 means that a leading bit is found even for silence; the limit keeps the segment
  // at 8 or less.
  const int value = std::min(((sample < 0 ? ~sample : sample) >> 2) + 33, 0x1FFF);
  // A sample of 1000 gives 250 + 33 = 283, segment 4 and step 1, so the code is 0x4E, or 0xCE with
  // the sign. It expands to 988.
  const int segment = 1 + std::bit_width(static_cast<uint32_t>(value >> 6));
  const int code = (8 - segment) << 4 | (15 - (value >> segment & 15));
  return static_cast<uint8_t>(sample >= 0 ? code | 0x80 : code);
}

// Low byte first, whatever the byte order of the machine.
void PutSample(uint8_t* out, int16_t sample) {
  out[0] = static_cast<uint8_t>(sample);
  out[1] = static_cast<uint8_t>(sample >> 8);
}

}  // namespace

uint32_t VEK_G711DEC_GetMemSize(const _AUDIO_DECODER_CREATE_PARAM_STRU*, _AUDIO_DECODER_MEM_TAB_STRU* memory) {
  if (memory) *memory = {};
  return kAudioOk;
}

uint32_t VEK_G711DEC_Create(const _AUDIO_DECODER_CREATE_PARAM_STRU*, const _AUDIO_DECODER_MEM_TAB_STRU*, void**) {
  return kAudioOk;
}

uint32_t VEK_G711DEC_Decode(void*, _AUDIO_DECODER_PROCESS_PARAM_STRU* frame) {
  if (!frame || !frame->output || !frame->input) return kAudioNull;
  if (frame->input_length == 0) return kAudioNoInput;
  const auto expand = frame->law ? alaw_expand : ulaw_expand;
  // The output needs room for two bytes per input byte, as no size is checked here.
  for (uint32_t i = 0; i < frame->input_length; ++i) PutSample(frame->output + 2 * size_t{i}, expand(frame->input[i]));
  frame->consumed = frame->input_length;
  frame->output_length = frame->input_length * 2;
  return kAudioOk;
}

uint32_t VEK_G711ENC_Create(const _AUDIO_ENCODER_CREATE_PARAM_STRU* create) {
  if (!create) return kAudioNull;
  if (create->channels != 1) return kAudioChannels;
  return create->sample_rate == 8000 ? uint32_t{kAudioOk} : uint32_t{kAudioSampleRate};
}

uint32_t VEK_G711ENC_Encode(_AUDIO_ENCODER_PROCESS_PARAM_STRU* frame) {
  if (!frame) return kAudioNull;
  if (frame->samples > kMostSamples) return kAudioCount;
  if (!frame->input || !frame->output) return kAudioNull;
  // Zero and negative counts both stand for a full block.
  const int samples = frame->samples > 0 ? frame->samples : kMostSamples;
  std::transform(frame->input, frame->input + samples, frame->output, frame->law ? alaw_compress : ulaw_compress);
  frame->output_length = static_cast<uint32_t>(samples);
  return kAudioOk;
}

uint32_t VEK_G711CODEC_GetVersion() {
  return kVersion;
}
