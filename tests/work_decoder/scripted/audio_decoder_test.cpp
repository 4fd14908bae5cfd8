/*
 * Sends sound through a decoder made by CreateDecoder, with g_audio_codec behind it and a
 * RecordingStage to catch what comes out. The tests look at the format told for each codec, at
 * sound that the renderer has no room for, and at what is refused. The codec script is global, so
 * the fixture resets it before each test.
 */
#include <gtest/gtest.h>

#include "tests/work_decoder/recording_stage.h"
#include "tests/work_decoder/scripted/ScriptedCodec.h"

namespace {

using Bytes = std::vector<uint8_t>;

class AudioDecoder : public testing::Test {
 protected:
  AudioDecoder() {
    g_audio_codec = {};
    // The stage reads the record behind each output as a _WAVE_INFO_TAG only with this set;
    // otherwise it would take it for a RENDER_PARA.
    stage.sound = true;
  }

  void Make(uint32_t codec) {
    decoder = CreateDecoder(&stage, codec, 1, 0);
    decoder->SetDecodeType(0x3);
  }
  uint32_t Push(AUDIO_DEC_PARA record, size_t length = 320, uint8_t value = 5) {
    Bytes data(length, value);
    return decoder->DecodeFrame(data.data(), static_cast<uint32_t>(length), &record);
  }

  RecordingStage stage;
  std::shared_ptr<IDecoder> decoder;
};

TEST_F(AudioDecoder, DescribesTheSoundOfEachCodec) {
  struct Case {
    uint32_t codec;
    AUDIO_DEC_PARA record;  // channels, bits, samples per second
    uint32_t told_rate;     // by the codec
    uint32_t told_channels;
    uint32_t decoder;
    uint32_t rate;
    uint32_t channels;
    uint32_t bits;
    uint32_t ms;  // of 320 bytes in
  };
  // The codec's own rate and channels win over the record's unless they are 0. The time follows
  // from the sound that comes out: AAC gives 640 bytes at 32000 * 2 * 2 bytes per second, which is
  // 5 ms, and PCM gives its 320 bytes at 16000 per second, which is 20 ms.
  const Case cases[] = {
      {kCodecG722_1012, {1, 8, 8000, 0, 0, 0}, 0, 0, kAdecG722, 16000, 1, 16, 20},
      {kCodecG711A, {1, 8, 0, 0, 0, 0}, 0, 0, kAdecG711A, 8000, 1, 16, 40},
      {kCodecG711U, {1, 8, 16000, 0, 0, 0}, 0, 0, kAdecG711U, 16000, 1, 16, 20},
      {kCodecG711A, {2, 16, 8000, 0, 0, 0}, 0, 0, kAdecG711A, 8000, 2, 16, 20},
      {kCodecG726_7261, {1, 16, 8000, 0, 0, 0}, 0, 0, kAdecG726, 8000, 1, 16, 40},
      {kCodecG726_7262, {1, 16, 8000, 0, 0, 0}, 0, 0, kAdecG726_16, 8000, 1, 16, 40},
      {kCodecAac, {1, 16, 8000, 0, 0, 0}, 32000, 2, kAdecAac, 32000, 2, 16, 5},
      {kCodecMpegAudio, {1, 16, 16000, 0, 0, 0}, 0, 1, kAdecMpegAudio, 16000, 1, 16, 20},
      {kCodecPcm, {1, 16, 8000, 0, 0, 0}, 0, 0, 0, 8000, 1, 16, 20},
      {kCodecPcm7001, {2, 16, 8000, 0, 0, 0}, 0, 0, 0, 8000, 2, 16, 10},
  };
  for (const Case& c : cases) {
    Make(c.codec);
    // Creating a codec overwrites this, so a 0 afterwards proves that PCM went through without
    // one.
    g_audio_codec.codec = 0;
    g_audio_codec.sample_rate = c.told_rate;
    g_audio_codec.channels = c.told_channels;
    ASSERT_EQ(Push(c.record), MP_OK);
    const auto output = stage.Outputs().back();
    EXPECT_EQ(g_audio_codec.codec, c.decoder) << c.codec;
    EXPECT_EQ(output.data, Bytes(c.decoder ? 640 : 320, 5)) << c.codec;
    EXPECT_EQ(output.wave.samples_per_second, c.rate) << c.codec;
    EXPECT_EQ(output.wave.channels, c.channels) << c.codec;
    EXPECT_EQ(output.wave.bits_per_sample, c.bits) << c.codec;
    EXPECT_EQ(output.wave.bytes_per_second, c.rate * c.channels * c.bits / 8) << c.codec;
    uint32_t ms = 0;
    decoder->GetTimePerFrame(&ms);
    EXPECT_EQ(ms, c.ms) << c.codec;
  }
}

TEST_F(AudioDecoder, OffersSoundAgainUntilItIsTaken) {
  Make(kCodecPcm);
  std::vector<uint32_t> called_back;
  decoder->RegisterDecodeCB(
      [](void*, const _MP_FRAME_INFO_* frame, void* user, int) {
        EXPECT_EQ(frame->type, 101u);
        EXPECT_EQ(frame->height, 8000u);
        static_cast<std::vector<uint32_t>*>(user)->push_back(frame->time_stamp);
      },
      &called_back);
  stage.answer = [] { return uint32_t{MP_E_NO_ROOM}; };
  EXPECT_EQ(Push({1, 16, 8000, 0, 77, 40}), MP_E_SOUND_PENDING);
  EXPECT_EQ(decoder->DecodeFrame(nullptr, 0, nullptr), MP_E_SOUND_PENDING);
  stage.answer = [] { return uint32_t{MP_OK}; };
  EXPECT_EQ(decoder->DecodeFrame(nullptr, 0, nullptr), MP_OK);
  EXPECT_EQ(stage.Outputs().size(), 1u);
  // Three calls dealt with this sound, yet the callback heard of it once.
  EXPECT_EQ(called_back, std::vector<uint32_t>{77});

  decoder->SetDecodeType(0x83);  // for the application only
  EXPECT_EQ(Push({1, 16, 8000, 0, 78, 40}), MP_OK);
  // Without bit 0x2 the frame is accepted but reaches neither the stage nor the callback.
  decoder->SetDecodeType(0x1);
  EXPECT_EQ(Push({1, 16, 8000, 0, 79, 40}), MP_OK);
  EXPECT_EQ(stage.Outputs().size(), 1u);
  EXPECT_EQ(called_back, (std::vector<uint32_t>{77, 78}));
}

TEST_F(AudioDecoder, RefusesWhatItCanNotDecode) {
  const AUDIO_DEC_PARA record = {1, 16, 8000, 0, 0, 0};
  Make(kCodec7290);
  // An unknown codec still gets a decoder; it is the first frame that is refused.
  EXPECT_EQ(Push(record), MP_E_PARAMETER);
  Make(kCodecG711A);
  EXPECT_EQ(Push(record, 4096), MP_OK);
  EXPECT_EQ(Push(record, 4097), MP_E_DECODE);
  EXPECT_EQ(Push(record, 320, 0xEE), MP_E_DECODE);
  Make(kCodecAac);  // whose packets hold many frames
  EXPECT_EQ(Push(record, 20000), MP_OK);
  EXPECT_EQ(stage.Outputs().back().data.size(), 40000u);

  Make(kCodecG726);
  g_audio_codec.created = kAdecMemory;
  EXPECT_EQ(Push(record), MP_E_NO_MEMORY);
  g_audio_codec.created = kAdecOk;
  g_audio_codec.initialised = kAdecCodec;
  // Each failed attempt has to destroy the handle it created, or three rounds would leave 3. The
  // decoders that Make replaced must have returned theirs as well.
  for (int i = 0; i < 3; ++i) EXPECT_EQ(Push(record), MP_E_NO_MEMORY);
  EXPECT_EQ(g_audio_codec.handles, 0);
}

}  // namespace
