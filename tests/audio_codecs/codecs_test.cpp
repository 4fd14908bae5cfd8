// The decoders, judged by others: ffmpeg's, and libspandsp's for G.726.
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <random>
#include <string>
#include <vector>

#include "ZR_ADecode/ADecoder.h"
#include "codecs/audio/audio_codecs.h"
#include "codecs/audio/g722_bits.h"
#include "tests/writers/ElementaryStream.h"

namespace {

using Bytes = std::vector<uint8_t>;
using Samples = std::vector<int16_t>;

Bytes ReadData(const std::string& name) {
  return writers::ReadFile(TEST_DATA_DIR "/audio/" + name);
}
// Low byte first, whatever the order of the machine. An odd last byte is dropped.
Samples ToSamples(const Bytes& bytes) {
  Samples samples(bytes.size() / 2);
  for (size_t i = 0; i < samples.size(); ++i) samples[i] = static_cast<int16_t>(bytes[2 * i] | bytes[2 * i + 1] << 8);
  return samples;
}

// The sound of a whole stream. Rate and channels are those of the last successful call and stay 0
// if there was none.
struct Sound {
  Bytes pcm;
  uint32_t sample_rate = 0;
  uint32_t channels = 0;
};

// Through the manager, in pieces of any size.
Sound Decode(uint32_t codec, int32_t bit_rate, const Bytes& data, size_t piece) {
  void* decoder = nullptr;
  EXPECT_EQ(ZR_ADEC_CreateHandle(codec, &decoder), 0u);
  EXPECT_EQ(ZR_ADEC_InitDecoder(decoder, bit_rate), 0u);
  Sound sound;
  // The last input is empty: no more will come.
  for (size_t at = 0; at < data.size() + piece; at += piece) {
    const size_t from = std::min(at, data.size());
    const _ZR_ADEC_DECODE_INPUT_INFO_STR_ in{data.data() + from,
                                             static_cast<uint32_t>(std::min(piece, data.size() - from))};
    _ZR_ADEC_DECODE_OUTPUT_INFO_STR_ out{};
    // An error only means that this piece gave no sound, for example because it holds no whole
    // frame. The next pieces still have to be fed.
    if (ZR_ADEC_DecodeOneFrame(decoder, &in, &out) != 0) continue;
    sound.pcm.insert(sound.pcm.end(), out.pcm, out.pcm + out.length);
    sound.sample_rate = out.sample_rate;
    sound.channels = out.channels;
  }
  ZR_ADEC_DestroyHandle(decoder);
  return sound;
}

// The sound must be the same however the stream is cut, so each file is decoded whole and in three
// sizes of piece, and compared sample by sample.
TEST(AudioCodecs, AgreeWithOthers) {
  struct Case {
    const char* name;
    uint32_t codec;
    uint32_t sample_rate;
    uint32_t channels;
    int tolerance;
  };
  // MPEG audio is dithered.
  const Case cases[] = {{"mono8.aac", 0x2001, 8000, 1, 1},     {"mono16.aac", 0x2001, 16000, 1, 1},
                        {"stereo44.aac", 0x2001, 44100, 2, 1}, {"stereo48.aac", 0x2001, 48000, 2, 1},
                        {"stereo96.aac", 0x2001, 96000, 2, 1}, {"stereo32.aac", 0x2001, 32000, 2, 1},
                        {"mono.mp2", 0x2000, 16000, 1, 2},     {"mono_dense.mp2", 0x2000, 48000, 1, 2},
                        {"stereo.mp2", 0x2000, 48000, 2, 2},   {"mono.mp3", 0x2000, 22050, 1, 2},
                        {"stereo.mp3", 0x2000, 44100, 2, 2}};
  for (const Case& c : cases) {
    const Bytes data = ReadData(c.name);
    const Samples expected = ToSamples(ReadData(std::string(c.name) + ".pcm"));
    for (size_t piece : {data.size(), size_t{100}, size_t{333}, size_t{2048}}) {
      SCOPED_TRACE(testing::Message() << c.name << " in pieces of " << piece);
      const Sound sound = Decode(c.codec, 0, data, piece);
      const Samples samples = ToSamples(sound.pcm);
      EXPECT_EQ(sound.sample_rate, c.sample_rate);
      EXPECT_EQ(sound.channels, c.channels);
      // Must stop the test when it fails, since the loop below reads both by the same index.
      ASSERT_EQ(samples.size(), expected.size());
      int worst = 0;
      // The difference is computed as int, so even 32767 against -32768 doesn't overflow.
      for (size_t i = 0; i < samples.size(); ++i) worst = std::max(worst, std::abs(samples[i] - expected[i]));
      EXPECT_LE(worst, c.tolerance);
    }
  }
}

// The root of the mean square. It is summed as double, because the squares of a few full-scale
// samples would already overflow an int.
double Loudness(const Samples& samples) {
  double energy = 0;
  for (const int16_t sample : samples) energy += static_cast<double>(sample) * sample;
  return std::sqrt(energy / static_cast<double>(samples.size()));
}

// Each decoder makes a noise of its own, but no louder than another's.
TEST(Aac, NoiseIsAsLoudAsItWas) {
  const Bytes data = ReadData("noise.aac");
  const double expected = Loudness(ToSamples(ReadData("noise.aac.pcm")));
  // The samples can't be compared one by one, so only the loudness must agree, within 5 percent.
  EXPECT_NEAR(Loudness(ToSamples(Decode(0x2001, 0, data, data.size()).pcm)), expected, expected / 20);
}

TEST(G711, KnowsEveryCode) {
  Bytes codes(256);
  // Each code once, in order, so the result is the whole decoding table and can be compared with
  // the stored one byte by byte.
  for (size_t i = 0; i < 256; ++i) codes[i] = static_cast<uint8_t>(i);
  EXPECT_EQ(Decode(0x7110, 0, codes, 256).pcm, ReadData("mulaw.pcm"));
  EXPECT_EQ(Decode(0x7111, 0, codes, 256).pcm, ReadData("alaw.pcm"));
}

TEST(G711, EncodesToTheNearestCode) {
  struct Case {
    uint32_t law;
    int16_t sample;
    uint8_t code;
  };
  // Law 1 is A-law, 0 is mu-law. A-law has no code for zero itself, so 0 and -1 get codes that
  // differ only in the sign bit.
  for (const Case& c : {Case{1, 0, 0xD5}, Case{1, -1, 0x55}, Case{1, 32767, 0xAA}, Case{1, -32768, 0x2A},
                        Case{0, 0, 0xFF}, Case{0, 32767, 0x80}, Case{0, -32768, 0x00}}) {
    uint8_t code = 1;
    _AUDIO_ENCODER_PROCESS_PARAM_STRU frame{&c.sample, &code, 0, 0, c.law, 1};
    EXPECT_EQ(VEK_G711ENC_Encode(&frame), 1u);
    EXPECT_EQ(code, c.code) << c.law << " " << c.sample;
  }
  // What was encoded comes back from each code.
  for (uint32_t law : {0u, 1u}) {
    const Samples levels = ToSamples(ReadData(law ? "alaw.pcm" : "mulaw.pcm"));
    for (size_t i = 0; i < 256; ++i) {
      uint8_t code = 1;
      _AUDIO_ENCODER_PROCESS_PARAM_STRU frame{&levels[i], &code, 0, 0, law, 1};
      VEK_G711ENC_Encode(&frame);
      // Compares levels and not codes, because mu-law has two codes for zero, 0x7F and 0xFF, and
      // the encoder can return only one of them.
      EXPECT_EQ(levels[code], levels[i]) << law << " " << i;
    }
  }
}

TEST(G726, IsExact) {
  // The number of bits per sample sets the rate: at 8000 samples a second, 2 to 5 bits are 16000
  // to 40000 bit/s.
  for (int bits = 2; bits <= 5; ++bits) {
    const std::string name = "g726_" + std::to_string(bits);
    const Bytes codes = ReadData(name + ".bin");
    const Samples expected = ToSamples(ReadData(name + ".pcm"));
    const Samples samples = ToSamples(Decode(0x7260, bits * 8000, codes, codes.size()).pcm);
    // The stored samples are twice as large as ours. Doubling ours loses nothing, so the
    // comparison can still be exact.
    ASSERT_EQ(samples.size(), expected.size());
    // Half as loud, for headroom.
    for (size_t i = 0; i < samples.size(); ++i) ASSERT_EQ(samples[i] * 2, expected[i]) << name << " " << i;
  }
}

TEST(G726, EncodesWhatItDecodes) {
  // The codec's state lives in this block, so it has to outlast the encoder.
  alignas(128) uint8_t memory[512];
  _AUDIO_DECODER_MEM_TAB_STRU table{memory, sizeof(memory), 128, {}};
  const _AUDIO_ENCODER_CREATE_PARAM_STRU create{8000, 1, 16000};
  void* encoder = nullptr;
  ASSERT_EQ(VEK_G726ENC_Create(&create, &table, &encoder), 1u);
  Samples in(320 * 5);
  for (size_t i = 0; i < in.size(); ++i) in[i] = static_cast<int16_t>(8000 * std::sin(double(i) * 0.08));
  Bytes codes;
  for (size_t at = 0; at < in.size(); at += 320) {
    uint8_t out[80];
    // The flag is set for the first frame only. The coder adapts to the signal as it goes, and a
    // new start in each frame would no longer match a decoder that runs on.
    _AUDIO_ENCODER_PROCESS_PARAM_STRU frame{&in[at], out, 0, at == 0, 0, 0};
    ASSERT_EQ(VEK_G726ENC_Encode(encoder, &frame), 1u);
    // 320 samples of 2 bits are 640 bits, or 80 bytes.
    ASSERT_EQ(frame.output_length, 80u);
    codes.insert(codes.end(), out, out + 80);
  }
  const Samples out = ToSamples(Decode(0x7260, 16000, codes, codes.size()).pcm);
  double signal = 0, noise = 0;
  // The first 400 samples are left out, while the coder is still adapting to the tone.
  for (size_t i = 400; i < in.size(); ++i) {
    // The decoder gives half the loudness, so its samples are doubled before they are compared.
    const double error = out[i] * 2.0 - in[i];
    signal += double(in[i]) * in[i];
    noise += error * error;
  }
  // 12 dB means that the energy of the error is less than about a fifteenth of the signal's.
  EXPECT_GT(10 * std::log10(signal / noise), 12);
}

// Another decoder's sound of the same frame has every phase turned by a quarter, so that one is compared with what the
// formula makes of our coefficients, and ours with the formula itself.
TEST(G722, FollowsTheTransform) {
  const Bytes frame = ReadData("g722_16.bin");
  const Samples judge = ToSamples(ReadData("g722_16.pcm"));
  g722::Noise noise;
  int16_t coefficients[g722::kFrame];
  // Only unpacks the frame into coefficients. The test then does the transform itself, straight
  // from the formula, and the complete decoder below has to agree with it.
  g722::decoder(frame, noise, coefficients);

  alignas(128) uint8_t memory[4328];
  _AUDIO_DECODER_CREATE_PARAM_STRU create{};
  create.rate = 16000;
  create.option = 1;
  const _AUDIO_DECODER_MEM_TAB_STRU table{memory, sizeof(memory), 128, {}};
  void* decoder = nullptr;
  ASSERT_EQ(VEK_G722DEC_Create(&create, &table, &decoder), 1u);
  // 320 samples of two bytes.
  Bytes pcm(640);
  _AUDIO_DECODER_PROCESS_PARAM_STRU record{};
  record.input = frame.data();
  record.input_length = static_cast<uint32_t>(frame.size());
  record.output = pcm.data();
  ASSERT_EQ(VEK_G722DEC_Decode(decoder, &record), 1u);
  const Samples ours = ToSamples(pcm);

  // Gives 1 for two signals of the same shape, whatever their loudness, so the headroom of either
  // decoder doesn't matter.
  auto correlation = [&](const Samples& samples, double phase, bool alternates) {
    double product = 0, power = 0, their_power = 0;
    for (int n = 0; n < g722::kFrame; ++n) {
      double value = 0;
      for (int m = 0; m < g722::kFrame; ++m) {
        value += coefficients[m] * std::cos(M_PI / 320 * (n + phase) * (m + 0.5)) * (alternates && m % 2 ? -1 : 1);
      }
      // The rising half of a sine window of 640. No frame comes before this one, so there is
      // nothing to overlap with it.
      value *= std::sin(M_PI / 640 * (n + 0.5));
      product += value * samples[size_t(n)];
      power += value * value;
      their_power += double(samples[size_t(n)]) * samples[size_t(n)];
    }
    return product / std::sqrt(power * their_power);
  };
  EXPECT_GT(correlation(ours, -159.5, false), 0.999);
  // 160.5 lies 320 behind -159.5, which turns the cosine of coefficient m by m + 0.5 half turns.
  // Changing the sign of the odd coefficients takes back the m half turns, and the same quarter
  // turn is left for each.
  EXPECT_GT(correlation(judge, 160.5, true), 0.99);
}

// Whatever arrives, nothing breaks, and good sound is heard again afterwards.
TEST(AudioCodecs, SurviveDamage) {
  std::mt19937 random(1);
  for (const char* name : {"stereo48.aac", "mono8.aac", "stereo.mp3", "stereo.mp2", "g726_4.bin", "g722_16.bin"}) {
    SCOPED_TRACE(name);
    const Bytes good = ReadData(name);
    // ".mp" stands for both MP2 and MP3, which share one decoder.
    const uint32_t codec = std::strstr(name, ".aac")   ? 0x2001
                           : std::strstr(name, ".mp")  ? 0x2000
                           : std::strstr(name, "g726") ? 0x7260
                                                       : 0x7220;
    void* decoder = nullptr;
    ZR_ADEC_CreateHandle(codec, &decoder);
    // 32000 is the rate of the G.726 file, which has 4 bits per sample.
    ZR_ADEC_InitDecoder(decoder, 32000);
    _ZR_ADEC_DECODE_OUTPUT_INFO_STR_ out{};
    for (int round = 0; round < 300; ++round) {
      Bytes bad = good;
      // Changes 1 to 20 bytes. Then the data is cut at any length, but at least one byte remains.
      for (int i = 0; i < 1 + round % 20; ++i) bad[random() % bad.size()] = static_cast<uint8_t>(random());
      bad.resize(1 + random() % bad.size());
      const _ZR_ADEC_DECODE_INPUT_INFO_STR_ in{bad.data(), static_cast<uint32_t>(bad.size())};
      ZR_ADEC_DecodeOneFrame(decoder, &in, &out);
    }
    // A short file is repeated until there are at least 320 bytes. Whole copies are added, so this
    // doesn't cut a frame.
    Bytes whole = good;
    while (whole.size() < 320) whole.insert(whole.end(), good.begin(), good.end());
    const _ZR_ADEC_DECODE_INPUT_INFO_STR_ in{whole.data(), static_cast<uint32_t>(whole.size())};
    // Cleared, so that a length left from a damaged round can't pass for good sound.
    out = {};
    EXPECT_EQ(ZR_ADEC_DecodeOneFrame(decoder, &in, &out), 0u);
    EXPECT_GT(out.length, 0u);
    ZR_ADEC_DestroyHandle(decoder);
  }
}

TEST(Aac, RefusedHeaderLeavesNoTrace) {
  const Bytes header = writers::ReadFile(TEST_DATA_DIR "/hostile/adif_rate_15.aac"), data = ReadData("mono16.aac");
  void* decoder = nullptr;
  ASSERT_EQ(ZR_ADEC_CreateHandle(kAdecAac, &decoder), kAdecOk);
  ASSERT_EQ(ZR_ADEC_InitDecoder(decoder, 0), kAdecOk);
  _ZR_ADEC_DECODE_OUTPUT_INFO_STR_ out = {};
  const auto decode = [&](const Bytes& bytes) {
    const _ZR_ADEC_DECODE_INPUT_INFO_STR_ in = {bytes.data(), static_cast<uint32_t>(bytes.size())};
    return ZR_ADEC_DecodeOneFrame(decoder, &in, &out);
  };
  EXPECT_NE(decode(header), kAdecOk);
  // The second time shows that the first refusal has left nothing behind that would let the same
  // header through.
  EXPECT_NE(decode(header), kAdecOk);
  EXPECT_EQ(decode(data), kAdecOk);
  // Must equal the sound of a fresh decoder byte for byte, so not even a setting taken from the
  // refused header may remain.
  EXPECT_EQ(Bytes(out.pcm, out.pcm + out.length), Decode(0x2001, 0, data, data.size()).pcm);
  ZR_ADEC_DestroyHandle(decoder);
}

TEST(Aac, DecodesBlocksWithoutTheirHeaders) {
  const Bytes data = ReadData("stereo44.aac"), expected = Decode(0x2001, 0, data, data.size()).pcm;
  const _AUDIO_DECODER_CREATE_PARAM_STRU create = {};
  _AUDIO_DECODER_MEM_TAB_STRU table = {};
  // Size first, then memory, then Create: the decoder is placed in the block whose size was asked
  // for here.
  ASSERT_EQ(VEK_AACDEC_GetMemSize(&create, &table), 1u);
  alignas(128) static uint8_t memory[32768];
  ASSERT_LE(table.size, sizeof memory);
  table.memory = memory;
  void* decoder = nullptr;
  ASSERT_EQ(VEK_AACDEC_Create(&create, &table, &decoder), 1u);
  // AAC knows no rate of 44000, and the last argument must not be 2. After both refusals, valid
  // parameters still have to be accepted.
  EXPECT_EQ(raac_SetRawBlockParams(decoder, 0, 2, 44000, 1), 0x81000004u);
  EXPECT_EQ(raac_SetRawBlockParams(decoder, 0, 2, 44100, 2), 0x81000016u);
  ASSERT_EQ(raac_SetRawBlockParams(decoder, 0, 2, 44100, 1), 1u);

  Bytes pcm;
  for (size_t at = 0; at < data.size();) {
    ASSERT_EQ(AACFindSyncWord(&data[at], static_cast<int32_t>(data.size() - at)), 0);
    // The length in an ADTS header counts the header itself, so it leads directly to the next
    // frame.
    const size_t length = size_t{data[at + 3] & 3u} << 11 | size_t{data[at + 4]} << 3 | data[at + 5] >> 5;
    const uint8_t* block = &data[at];
    int32_t offset = 0, bits = static_cast<int32_t>(length * 8);
    // Moves the pointer behind the seven bytes of the header. What is left in bits then gives the
    // length of the bare block.
    ASSERT_EQ(ParseADTSHeader(decoder, &block, &offset, &bits), 1u);
    ASSERT_EQ(block, &data[at + 7]);
    // 1024 samples for each of two channels, two bytes each.
    Bytes sound(4096);
    _AUDIO_DECODER_PROCESS_PARAM_STRU frame = {};
    frame.input = block;
    frame.input_length = static_cast<uint32_t>(bits / 8);
    frame.output = sound.data();
    ASSERT_EQ(VEK_AACDEC_Decode(decoder, &frame), 1u) << at;
    pcm.insert(pcm.end(), sound.begin(), sound.end());
    at += length;
  }
  // Bare blocks with their parameters set by hand must sound exactly like the stream with its
  // headers.
  EXPECT_EQ(pcm, expected);
  AacFrameInfo info;
  AACGetLastFrameInfo(decoder, &info);
  EXPECT_EQ(info.channels, 2u);
  EXPECT_EQ(info.sample_rate, 44100u);
}

TEST(MpegAudio, ReadsTheFirstHeader) {
  struct Case {
    Bytes data;
    uint32_t bit_rate, sample_rate, channels;
  };
  // The second case has one foreign byte in front. In the third the first 0xFF bytes look like a
  // sync word, so the search has to go on byte by byte until it reaches 0xFF, 0xFD.
  for (const Case& c : {Case{{0xFF, 0xFB, 0x90, 0x64}, 128, 44100, 2}, Case{{9, 0xFF, 0xE3, 0x18, 0xC0}, 8, 8000, 1},
                        Case{{0xFF, 0xFF, 0xFF, 0xFD, 0x14, 0xC0}, 32, 48000, 1}}) {
    MPAUDDEC_PARAM param = {};
    EXPECT_EQ(MPAUDDEC_GetParam(&param, c.data.data(), static_cast<uint32_t>(c.data.size())), 1u);
    EXPECT_EQ(param.bit_rate, c.bit_rate);
    EXPECT_EQ(param.sample_rate, c.sample_rate);
    EXPECT_EQ(param.channels, c.channels);
  }
  MPAUDDEC_PARAM param;
  // The sync bits are there, but the bit rate and sample rate fields are all ones, which is no
  // valid header.
  const uint8_t none[] = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF};
  EXPECT_EQ(MPAUDDEC_GetParam(&param, none, 5), 0u);
}

TEST(MpegAudio, PacedDecoderGivesAFrameForEachInput) {
  const Bytes data = ReadData("stereo.mp2"), expected = Decode(0x2000, 0, data, data.size()).pcm;
  // A layer II frame of 128 kbit/s at 48 kHz: 144 * 128000 / 48000.
  constexpr size_t kFrame = 384;
  Bytes pcm;
  void* handle = nullptr;
  ASSERT_EQ(ZR_ADEC_CreateHandle(0x2002, &handle), 0u);
  ASSERT_EQ(ZR_ADEC_InitDecoder(handle, 0), 0u);
  size_t at = 0;
  for (int input = 0; at + kFrame <= data.size(); ++input, at += kFrame) {
    const _ZR_ADEC_DECODE_INPUT_INFO_STR_ in = {&data[at], kFrame};
    // Starts empty each time, so an input that gives no sound adds nothing below.
    _ZR_ADEC_DECODE_OUTPUT_INFO_STR_ out = {};
    const uint32_t result = ZR_ADEC_DecodeOneFrame(handle, &in, &out);
    // The first two inputs only fill the decoder; from the third on, each one gives a frame.
    EXPECT_EQ(result, input < 2 ? 0x80000007u : 0u) << input;
    pcm.insert(pcm.end(), out.pcm, out.pcm + out.length);
  }
  // Seven frames of 1152 samples, with two channels of two bytes. The decoder stays two frames
  // behind, so the full sound is longer and only its beginning is compared.
  ASSERT_EQ(pcm.size(), 7u * 1152 * 4);
  EXPECT_TRUE(std::equal(pcm.begin(), pcm.end(), expected.begin()));
  ZR_ADEC_DestroyHandle(handle);
}

}  // namespace
