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
    // libmad has 28 fractional bits, so 13 are dropped and 1.0 corresponds to 32768, one more than
    // the clamp lets through.
    constexpr int kDropped = MAD_F_FRACBITS + 1 - 16;
    constexpr uint32_t kMask = (1u << kDropped) - 1;
    const uint32_t next = state_ * 1664525 + 1013904223;
    // The noise is the difference of two successive random values, so it largely cancels from
    // sample to sample. It stays below one output step either way, and the last term adds half a
    // step for rounding. The sum needs 64 bits, as a sample near the limits of 32 could overflow.
    const int64_t value = int64_t{sample} + (next & kMask) - (state_ & kMask) + (1 << (kDropped - 1));
    state_ = next;
    return static_cast<int>(std::clamp<int64_t>(value, -kOne, kOne - 1) >> kDropped);
  }

 private:
  uint32_t state_ = 0xA8B9FF7E;
};

// Whether a frame header begins at data.
bool check_header(const uint8_t* data, MPAUDDEC_PARAM* param) {
  constexpr uint16_t kBitRates[5][15] = {{0, 32, 64, 96, 128, 160, 192, 224, 256, 288, 320, 352, 384, 416, 448},
                                         {0, 32, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320, 384},
                                         {0, 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320},
                                         {0, 32, 48, 56, 64, 80, 96, 112, 128, 144, 160, 176, 192, 224, 256},
                                         {0, 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160}};
  constexpr uint32_t kSampleRates[] = {44100, 48000, 32000};
  if (data[0] != 0xFF || (data[1] & 0xE0) != 0xE0) return false;
  const bool is_quarter_rate = !(data[1] & 0x10), is_full_rate = data[1] & 0x08;
  const uint32_t layer = 4 - (data[1] >> 1 & 3), bit_rate = data[2] >> 4, sample_rate = data[2] >> 2 & 3;
  // Turns away the reserved values of version, layer and sample rate and the forbidden bit rate
  // index 15, which weeds out many chance matches of the sync bits.
  if ((is_full_rate && is_quarter_rate) || layer == 4 || bit_rate == 15 || sample_rate == 3) return false;
  // The bytes FF FB 90 00 mean full rate, layer III and index 9, so row 2 gives 128 kbit/s, with
  // 44,100 Hz and two channels.
  const uint32_t row = is_full_rate ? layer - 1 : layer == 1 ? 3 : 4;
  *param = {kBitRates[row][bit_rate],
            kSampleRates[sample_rate] >> (is_full_rate      ? 0
                                          : is_quarter_rate ? 2
                                                            : 1),
            data[3] >> 6 == 3 ? 1u : 2u};
  return true;
}

// Common encoders give a single channel of layer II more than the 192 kbit/s that the standard has for it, which libmad
// refuses. Above that the rate changes nothing but the length, and that is known with the header.
bool DecodeFrame(mad_frame* frame, mad_stream* stream) {
  constexpr unsigned long kMostForOne = 192000;
  mad_header& header = frame->header;
  // Decoding the header separately leaves room to change it: mad_frame_decode goes on with a
  // header that is already decoded and does not parse it again. The start of the next frame is
  // settled here, from the true bit rate.
  if (mad_header_decode(&header, stream) != 0) return false;
  if (header.layer == MAD_LAYER_II && header.mode == MAD_MODE_SINGLE_CHANNEL) {
    header.bitrate = std::min(header.bitrate, kMostForOne);
  }
  return mad_frame_decode(frame, stream) == 0;
}

}  // namespace

uint32_t MPAUDDEC_GetParam(MPAUDDEC_PARAM* param, const uint8_t* data, uint32_t length) {
  if (!param || !data) return 0;
  // Tries every byte position that still has four bytes behind it. Input shorter than a header
  // gives 0, and param is written just when a header is found.
  for (uint32_t at = 0; at + 4 <= length; ++at) {
    if (check_header(data + at, param)) return 1;
  }
  return 0;
}

uint32_t VEK_MPAUDDEC_GetMemSize(const _AUDIO_DECODER_CREATE_PARAM_STRU*, _AUDIO_DECODER_MEM_TAB_STRU* memory) {
  if (!memory) return kAudioNull;
  *memory = {nullptr, kMemory, kAlignment, {}};
  return kAudioOk;
}

uint32_t VEK_MPAUDDEC_Create(const _AUDIO_DECODER_CREATE_PARAM_STRU* create, const _AUDIO_DECODER_MEM_TAB_STRU* memory,
                             void** decoder) {
  if (!create || !memory || !memory->memory || !decoder) return kAudioNull;
  if (memory->size < kMemory) return kAudioNoInput;
  // Built in the caller's memory, which has to outlive the decoder.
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
  // Releases what libmad allocated by itself while decoding; the block that holds the Decoder
  // remains the caller's.
  mad_synth_finish(&is->synth);
  mad_frame_finish(&is->frame);
  mad_stream_finish(&is->stream);
}

uint32_t VEK_MPAUDDEC_Decode(void* decoder, _AUDIO_DECODER_PROCESS_PARAM_STRU* frame) {
  constexpr uint32_t kNoHandle = 0x80000001;
  if (!decoder) return kNoHandle;
  if (!frame || !frame->input || !frame->output) return kAudioNull;
  auto& [stream, decoded, synth] = *static_cast<Decoder*>(decoder);
  // Each call starts at the beginning of its input, so the caller moves on by consumed. What layer
  // III carries over from earlier frames stays in the stream object, which is why a stream needs
  // one decoder throughout.
  mad_stream_buffer(&stream, frame->input, frame->input_length);
  stream.error = MAD_ERROR_NONE;
  auto passed = [&] {
    return stream.next_frame ? static_cast<uint32_t>(stream.next_frame - frame->input) : frame->input_length;
  };
  // Recoverable errors, such as lost sync, lead on to the next frame within the same input. Input
  // that runs out ends the loop with kAudioShortInput; libmad also wants MAD_BUFFER_GUARD bytes
  // behind a frame, so one that ends flush with the input counts as incomplete.
  while (!DecodeFrame(&decoded, &stream)) {
    // Set on failure as well, so the caller can drop what was skipped and keep the start of an
    // incomplete frame.
    frame->consumed = passed();
    if (MAD_RECOVERABLE(stream.error)) continue;
    return stream.error == MAD_ERROR_BUFLEN ? uint32_t{kAudioShortInput} : 0u;
  }
  mad_synth_frame(&synth, &decoded);
  const mad_pcm& pcm = synth.pcm;
  // Starts from the same state in each call, so equal samples give equal output.
  Dither dither;
  uint8_t* out = frame->output;
  for (unsigned i = 0; i < pcm.length; ++i) {
    // The channels are interleaved, low byte first: 1152 samples in stereo fill 4608 bytes.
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
