// What only the private H.264 profile has, through the whole player.
#include <gtest/gtest.h>

#include "tests/player/Camera.h"
#include "tests/support/Md5.h"
#include "tests/support/PrivateRecording.h"
#include "tests/writers/TemporaryFile.h"

namespace {

using writers::ByteString;

// The hashes of the pictures, with Cb before Cr.
std::vector<std::string> Play(const ByteString& recording, bool pushed, unsigned left_out = 0) {
  const writers::TemporaryFile file(recording);
  // The file and the hashes are declared before the player and so outlive it, as the player reads
  // the one and its callback writes to the other.
  std::vector<std::string> hashes;
  Player player;
  const int port = player.Port();
  if (pushed) {
    EXPECT_TRUE(Zelvo_SetStreamOpenMode(port, ZELVO_STREAM_LIKE_FILE));
    // Only the header goes in here; the bytes behind it are pushed once the player runs.
    EXPECT_TRUE(Zelvo_OpenStream(port, recording.data(), kMediaHeaderSize, 1 << 20));
  } else {
    EXPECT_TRUE(Zelvo_OpenFile(port, file.Path()));
  }
  player.Collect(1, false);
  // The callback is a plain function pointer, so the lambda captures nothing and finds the hashes
  // through its user pointer.
  const auto on_picture = [](int, char* buffer, int size, FRAME_INFO*, void* user, int) {
    ByteString planes(buffer, buffer + size);
    // The last third of the buffer holds the two colour planes, a sixth each, and the rotation
    // swaps them: of 6 bytes YYYYVU it makes YYYYUV.
    std::rotate(planes.end() - size / 3, planes.end() - size / 6, planes.end());
    static_cast<std::vector<std::string>*>(user)->push_back(Md5(planes));
  };
  EXPECT_TRUE(Zelvo_SetDecCallBackMend(port, on_picture, &hashes));
  EXPECT_TRUE(Zelvo_SetDecodeFrameType(port, ZELVO_DECODE_ALL_AT_ANY_SPEED));
  EXPECT_TRUE(Zelvo_Play(port, nullptr));
  // With nothing left out, the loop below raises the speed until the player refuses; otherwise it
  // stays at normal speed.
  EXPECT_TRUE(Zelvo_ThrowBFrameNum(port, left_out));
  while (!left_out && Zelvo_Fast(port)) continue;
  if (pushed) player.Push({recording.begin() + kMediaHeaderSize, recording.end()}, 1);
  EXPECT_TRUE(player.WaitForEnd());
  EXPECT_TRUE(Zelvo_Stop(port));
  return hashes;
}

class PrivateProfile : public testing::TestWithParam<PrivateFixture> {};

TEST_P(PrivateProfile, PlaysFromEveryContainer) {
  const Video video = ReadPrivateVideo(GetParam().Path());
  const ByteString files[] = {writers::ReadFile(GetParam().Path()), Camera::Of(video, Camera::kProgram).File(),
                              Camera::Of(video, Camera::kTransport).File()};
  // Taken by reference, because the message gets the container's number from the address: 0 is the
  // fixture as it is, 1 the program stream, 2 the transport stream.
  for (const ByteString& file : files) {
    for (const bool pushed : {false, true}) {
      EXPECT_EQ(Play(file, pushed), GetParam().Hashes()) << "container " << &file - files << (pushed ? ", pushed" : "");
    }
  }
}

INSTANTIATE_TEST_SUITE_P(, PrivateProfile, testing::ValuesIn(PrivateFixture::All()), testing::PrintToStringParamName());

TEST(PrivateProfileHeaders, MayBeOldOrMissing) {
  const PrivateFixture fixture = {"written/fields_360"};
  const ByteString file = writers::ReadFile(fixture.Path());
  const ByteString bare(file.begin() + kMediaHeaderSize, file.end());
  ByteString old = {'4', 'H', 'R', 'Z'};
  // These fields must add up to kMediaHeaderSize, since Play cuts a pushed recording there: 4 for
  // the mark, 24 on this line and 12 on the next make 40 bytes.
  old.Fill(0, 4).Little(0x20040309, 4).Fill(0, 6).Little(0x1001, 2).Little(0x1001, 2).Little(16, 2).Little(16000, 4);
  old.Little(96, 2).Little(360, 2).Little(0x1011, 4).Fill(0, 4).Add(bare);
  EXPECT_EQ(Play(old, false), fixture.Hashes());
  EXPECT_EQ(Play(old, true), fixture.Hashes());
  // Only as a file: when pushed, Play would hand over the first bytes of the stream as the header.
  EXPECT_EQ(Play(bare, false), fixture.Hashes());
}

TEST(PrivateProfileOptions, BPicturesMayBeLeftOut) {
  const PrivateFixture fixture = {"x264/cropped"};
  const std::vector<std::string> all = fixture.Hashes();
  std::vector<std::string> anchors;
  for (const auto& frame : ReadPrivateVideo(fixture.Path()).frames) {
    // The place is the picture's index among the hashes. Frames stored as I0 P3 B1 B2 add all[0]
    // and all[3], which is also the order on screen, as anchors keep their order among themselves.
    if (frame.type != 'B') anchors.push_back(all[frame.place]);
  }
  EXPECT_EQ(Play(writers::ReadFile(fixture.Path()), true, 2), anchors);
}

}  // namespace
