/*
 * Feeds whole audio files to the decoder in pieces of 500 bytes, empties it at the end and
 * compares the amount of sound with a stored decoding of the same file.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <iterator>

#include "tests/work_decoder/recording_stage.h"

namespace {

std::vector<uint8_t> Read(const std::string& name) {
  std::ifstream file(TEST_DATA_DIR "/audio/" + name, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

// Of MPEG layer III a frame is decoded when the next one comes, and behind the last there is none.
TEST(AudioDecoder, TheLastFrameIsPlayedToo) {
  for (const char* name : {"mono.mp3", "mono.mp2", "mono16.aac"}) {
    SCOPED_TRACE(name);
    RecordingStage stage;
    stage.sound = true;
    const bool is_aac = std::string(name).ends_with("aac");
    const auto decoder = CreateDecoder(&stage, is_aac ? kCodecAac : kCodecMpegAudio, 1, 0);
    decoder->SetDecodeType(0x3);
    std::vector<uint8_t> stream = Read(name);
    AUDIO_DEC_PARA record = {1, 16, 22050, 0, 0, 0};
    // The pieces don't follow the frames' borders, so the decoder has to join them itself. The
    // last piece is shorter.
    for (size_t at = 0; at < stream.size(); at += 500) {
      decoder->DecodeFrame(stream.data() + at, static_cast<uint32_t>(std::min<size_t>(500, stream.size() - at)),
                           &record);
    }
    // Asked three times: the first call may bring the held frame, and the others must succeed
    // without adding sound, or the sizes below would differ.
    for (int i = 0; i < 3; ++i) EXPECT_EQ(decoder->PushRemainData(), MP_OK);
    size_t samples = 0;
    for (const auto& output : stage.Outputs()) samples += output.data.size();
    EXPECT_EQ(samples, Read(std::string(name) + ".pcm").size());
  }
}

}  // namespace
