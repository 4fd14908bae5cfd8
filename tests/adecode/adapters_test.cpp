/*
 * Drives the audio decoder adapters with small tables of codec functions in place of real
 * libraries. A test builds frames with AdtsFrame or MpegFrame, passes them through Decode and
 * compares the collected bytes with Sound. As each frame sounds as its own number, a lost, doubled
 * or damaged frame shows up as a wrong value. The codec functions get input, output and the
 * consumed length in one record, so they also check how the adapter cuts its input.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <vector>

#include "ZR_ADecode/IABaseDecoder.h"

// The adapters over codecs that give a few bytes of sound for each frame: its number.

namespace {

using Bytes = std::vector<uint8_t>;

// Create writes only the four bytes of the rate into this block, so 64 bytes are plenty.
uint32_t GetMemorySize(const _AUDIO_DECODER_CREATE_PARAM_STRU*, _AUDIO_DECODER_MEM_TAB_STRU* memory) {
  memory->size = 64;
  memory->alignment = 128;
  return kAudioOk;
}
// The handle is the caller's memory itself, with the rate at its start. The decode function of
// kWholeFrames reads it back from there, and nothing has to be freed.
uint32_t Create(const _AUDIO_DECODER_CREATE_PARAM_STRU* create, const _AUDIO_DECODER_MEM_TAB_STRU* memory,
                void** decoder) {
  *decoder = memory->memory;
  *static_cast<uint32_t*>(memory->memory) = create->rate;
  return kAudioOk;
}

// The output must have room for four bytes, whatever the length of the frame.
void Answer(_AUDIO_DECODER_PROCESS_PARAM_STRU* record, size_t consumed, uint8_t number) {
  record->consumed = static_cast<uint32_t>(consumed);
  record->output_length = 4;
  std::fill_n(record->output, 4, number);
}

Bytes Sound(const std::vector<uint8_t>& numbers) {
  Bytes sound;
  for (const uint8_t number : numbers) sound.insert(sound.end(), 4, number);
  return sound;
}

// Adds to the sound only on success, so a test can push many packets into one sound and ignore
// those that complete no frame.
uint32_t Decode(ZSDK_IABaseDecoder& decoder, const Bytes& data, Bytes* sound) {
  _ZR_ADEC_DECODE_OUTPUT_INFO_STR_ out = {};
  const _ZR_ADEC_DECODE_INPUT_INFO_STR_ in = {data.data(), static_cast<uint32_t>(data.size())};
  const uint32_t result = decoder.DecodeOneFrame(&in, &out);
  if (result == kAdecOk) sound->insert(sound->end(), out.pcm, out.pcm + out.length);
  return result;
}

// An ADTS frame whose payload is its number.
Bytes AdtsFrame(uint8_t number, size_t length) {
  // The header overwrites the first seven bytes, so the length must be at least 8 for the last
  // byte to keep the number. The 13 bits of the length are spread over bytes 3 to 5: for 37 they
  // are 0x80, 4 and 0xBF, and 4 << 3 | 0xBF >> 5 gives 37 again.
  Bytes frame(length, number);
  const uint8_t header[] = {0xFF,
                            0xF1,
                            0x50,
                            static_cast<uint8_t>(0x80 | length >> 11),
                            static_cast<uint8_t>(length >> 3),
                            static_cast<uint8_t>(length << 5 | 0x1F),
                            0xFC};
  std::copy(std::begin(header), std::end(header), frame.begin());
  return frame;
}
// A layer II frame of 32 kbit/s at 48 kHz: 96 bytes.
Bytes MpegFrame(uint8_t number, size_t) {
  // The length is ignored; the parameter is there so that both frame makers fit one function
  // pointer. 144 * 32000 / 48000 gives the 96 bytes.
  Bytes frame(96, number);
  const uint8_t header[] = {0xFF, 0xFD, 0x14, 0xC0};
  std::copy(std::begin(header), std::end(header), frame.begin());
  return frame;
}

constexpr AudioLibrary kAac = {GetMemorySize, Create, [](void*, _AUDIO_DECODER_PROCESS_PARAM_STRU* record) {
                                 const uint8_t* data = record->input;
                                 const size_t length = (data[3] & 3) << 11 | data[4] << 3 | data[5] >> 5;
                                 // Half a frame would damage the sound of the next one.
                                 if (data[0] != 0xFF || length > record->input_length) return 0x81000000u;
                                 // The last byte of the payload is the number, so a frame put
                                 // together wrongly gives a wrong sound.
                                 Answer(record, length, data[length - 1]);
                                 return uint32_t{kAudioOk};
                               }};
constexpr AudioLibrary kMpeg = {GetMemorySize, Create, [](void*, _AUDIO_DECODER_PROCESS_PARAM_STRU* record) {
                                  size_t at = 0;
                                  while (at + 1 < record->input_length && record->input[at] != 0xFF) ++at;
                                  // Asks for 8 bytes behind the frame too. The tests expect sound
                                  // from a lone frame of 96 bytes, so the adapter itself has to
                                  // supply something behind it.
                                  if (at + 96 + 8 > record->input_length) {
                                    // Gives up only the bytes before the sync byte; a frame that
                                    // has begun is not counted as consumed.
                                    record->consumed = static_cast<uint32_t>(at);
                                    return uint32_t{kAudioShortInput};
                                  }
                                  Answer(record, at + 96, record->input[at + 95]);
                                  return uint32_t{kAudioOk};
                                }};

// Containers cut the stream anywhere.
template <class Decoder>
void ExpectWholeSound(const AudioLibrary& library, Bytes (*make_frame)(uint8_t, size_t)) {
  Bytes stream(3, 1);  // a rest of something else
  std::vector<uint8_t> numbers(40);
  std::iota(numbers.begin(), numbers.end(), uint8_t{1});
  for (const uint8_t number : numbers) {
    // The ADTS frames grow from 37 to 310 bytes, so the cuts fall at ever different places in
    // them.
    const Bytes frame = make_frame(number, 30 + 7 * number);
    stream.insert(stream.end(), frame.begin(), frame.end());
  }
  // 5 bytes are less than an ADTS header, 97 are one more than a layer II frame, and 100000 hold
  // the whole stream.
  for (const size_t packet : {5u, 64u, 97u, 1000u, 100000u}) {
    Decoder decoder(library);
    ASSERT_EQ(decoder.InitDecoder(0), kAdecOk);
    Bytes sound;
    for (size_t at = 0; at < stream.size(); at += packet) {
      const auto from = stream.begin() + static_cast<ptrdiff_t>(at);
      // The result isn't looked at, since a packet of 5 bytes mostly completes no frame.
      Decode(decoder, Bytes(from, from + static_cast<ptrdiff_t>(std::min(packet, stream.size() - at))), &sound);
    }
    EXPECT_EQ(sound, Sound(numbers)) << packet;
  }
}

TEST(AudioAdapters, DecodeFramesThatPacketsCut) {
  ExpectWholeSound<ZSDK_CAACDecoder>(kAac, AdtsFrame);
  ExpectWholeSound<ZSDK_CMP2L2Decoder>(kMpeg, MpegFrame);
}

// What was lost behind half a frame must not be made up from the next packet.
TEST(AudioAdapters, DropHalfAFrameBeforeANewOne) {
  ZSDK_CAACDecoder aac(kAac);
  ZSDK_CMP2L2Decoder mpeg(kMpeg);
  for (const auto& [decoder, make_frame] :
       {std::pair<ZSDK_IABaseDecoder*, Bytes (*)(uint8_t, size_t)>{&aac, AdtsFrame},
        std::pair<ZSDK_IABaseDecoder*, Bytes (*)(uint8_t, size_t)>{&mpeg, MpegFrame}}) {
    decoder->InitDecoder(0);
    // Both kinds of frame are 96 bytes long here, so 50 bytes are a header and part of the payload
    // for either.
    Bytes cut = make_frame(1, 96);
    cut.resize(50);
    Bytes sound;
    EXPECT_EQ(Decode(*decoder, cut, &sound), kAdecCodec);
    EXPECT_EQ(Decode(*decoder, make_frame(2, 96), &sound), kAdecOk);
    EXPECT_EQ(sound, Sound({2}));
  }
}

// Frames of 20 bytes; G.726 starts anew with the first one only.
constexpr AudioLibrary kWholeFrames = {GetMemorySize, Create,
                                       [](void* decoder, _AUDIO_DECODER_PROCESS_PARAM_STRU* record) {
                                         if (record->input_length < 20) return uint32_t{kAudioShortInput};
                                         const uint32_t rate = *static_cast<uint32_t*>(decoder);
                                         // Puts the rate and the reset flag into one number: 24000
                                         // with a reset gives 124, without one 24.
                                         Answer(record, 20, static_cast<uint8_t>(rate / 1000 + 100 * record->reset));
                                         return uint32_t{kAudioOk};
                                       }};

TEST(AudioAdapters, DecodeWholeFramesOnly) {
  struct Case {
    uint32_t codec;
    int32_t bit_rate;
    uint8_t rate;
  };
  // Without a bit rate the decoder takes 16000, and kAdecG726_16 stays at 16000 even when 24000 is
  // asked for.
  for (const Case& c : {Case{kAdecG726, 24000, 24}, Case{kAdecG726, 0, 16}, Case{kAdecG726_16, 24000, 16}}) {
    ZSDK_CG726Decoder decoder(kWholeFrames, c.codec);
    EXPECT_EQ(decoder.InitDecoder(c.bit_rate), kAdecOk);
    Bytes sound;
    EXPECT_EQ(Decode(decoder, Bytes(60), &sound), kAdecOk);
    EXPECT_EQ(sound, Sound({static_cast<uint8_t>(100 + c.rate), c.rate, c.rate}));
    // Three frames and one byte over: the packet is refused.
    EXPECT_EQ(Decode(decoder, Bytes(61), &sound), kAdecCodec);
  }
}

}  // namespace
