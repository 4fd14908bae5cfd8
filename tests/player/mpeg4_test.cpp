// MPEG-4 Part 2 where its layer header doesn't come with the pictures, or other programs have stored them.
#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>

#include "common/MediaTypes.h"
#include "tests/player/Camera.h"
#include "tests/player/Clips.h"
#include "tests/player/KnownRecording.h"
#include "tests/writers/MpegSystems.h"

namespace {

TEST(Mpeg4, PlaysFromAviAndMp4) {
  // Being a std::string, clip can be joined to the container with +, which two plain character
  // pointers would not allow.
  for (const std::string clip : {"plain", "open"}) {
    for (const char* container : {".avi", ".mp4"}) {
      const std::string name = clip + container;
      const KnownRecording recording(name, writers::ReadFile(TEST_DATA_DIR "/mpeg4/" + name),
                                     KnownRecording::Clock::kSteady);
      // Both containers of a clip are held against the same sums: plain.avi and plain.mp4 must
      // each give what plain.m4v.sums lists.
      EXPECT_EQ(recording.Checksums(), ReadChecksums(TEST_DATA_DIR "/clips/" + clip + ".m4v.sums")) << name;
    }
  }
}

TEST(Mpeg4, TinyPicturesOfAStillSceneCount) {
  Player player;
  ASSERT_TRUE(Zelvo_OpenFile(player.Port(), TEST_DATA_DIR "/mpeg4/still.mp4"));
  player.Collect(1, false);
  ASSERT_TRUE(Zelvo_Play(player.Port(), nullptr));
  ASSERT_TRUE(player.WaitForEnd());
  // Only the count is checked, so a picture that is passed over for its size shows as fewer than
  // 9.
  EXPECT_EQ(player.Pictures().size(), 9u);
}

// In an MPEG stream each picture is a frame, also the one that only keeps the place of its packed anchor.
TEST(Mpeg4, PackedPicturesThatWerePartedComeOnce) {
  const std::string path = TEST_DATA_DIR "/mpeg4/packed.m4v";
  // The whole file goes in as one frame marked 'I', so the borders of the pictures inside it have
  // to be found on reading.
  const auto file = writers::WriteLoosely(kFormatTransportStream, kCodecMpeg4, {{writers::ReadFile(path), 'I'}},
                                          [](size_t) { return false; });
  EXPECT_EQ(KnownRecording(path, file, KnownRecording::Clock::kSteady).Checksums(), ReadChecksums(path + ".sums"));
}

TEST(Mpeg4, PackedPicturesThatWerePartedRunBackwards) {
  KnownRecording recording("parted.avi", writers::ReadFile(TEST_DATA_DIR "/mpeg4/parted.avi"),
                           KnownRecording::Clock::kSteady);
  // Playing forwards has to be right first, as the numbers further down are places in this list.
  ASSERT_EQ(recording.Checksums(), ReadChecksums(TEST_DATA_DIR "/mpeg4/packed.m4v.sums"));
  const int port = recording.Port(), last = static_cast<int>(recording.Checksums().size()) - 1;
  ASSERT_TRUE(Zelvo_SetPlayPos(port, 1));
  ASSERT_EQ(recording.OnScreen(), last);
  // Drops what the jump to the end has shown, so that the last line sees only the pictures of the
  // way back.
  recording.TakeShown();
  // Playing forwards has already ended, so the count is read before turning round and the wait is
  // for one end more.
  const int ends = recording.GetPlayer().Ends();
  ASSERT_TRUE(Zelvo_ReversePlay(port));
  ASSERT_TRUE(recording.GetPlayer().WaitForEnd(ends + 1));
  // The last picture is on screen already and isn't expected again. With 5 pictures last is 4, and
  // filling from the back gives 3, 2, 1, 0.
  std::vector<int> backwards(static_cast<size_t>(last));
  std::iota(backwards.rbegin(), backwards.rend(), 0);
  EXPECT_EQ(recording.TakeShown(), backwards);
}

TEST(Mpeg4, TakesItsLayerFromTheSessionText) {
  const Clip clip = {"plain.m4v", kCodecMpeg4, Clip::kRtp};
  Video video = clip.Read();
  std::string config;
  for (writers::ElementaryFrame& frame : video.frames) {
    if (frame.type != 'I') continue;
    // 00 00 01 B3 starts a group of pictures, and the layer header lies in front of it. Each 'I'
    // frame must have one: otherwise the search gives the end, and the whole frame would move into
    // the configuration.
    const auto group = std::ranges::search(frame.data, writers::ByteString{0, 0, 1, 0xB3}).begin();
    // The header comes again with each key frame; only the last one is kept, not all of them in a
    // row.
    config.clear();
    for (auto byte = frame.data.begin(); byte != group; ++byte) {
      config += {"0123456789ABCDEF"[*byte >> 4], "0123456789ABCDEF"[*byte & 15]};
    }
    // From here on the pictures carry no layer header, so the session text is the only place to
    // learn it from.
    frame.data.erase(frame.data.begin(), group);
  }
  const std::string text =
      "v=0\r\nm=video 5678 RTP/AVP 96\r\na=rtpmap:96 MP4V-ES/90000\r\na=fmtp:96 profile-level-id=1; config=" + config +
      "\r\n";
  _ZELVO_SESSION_INFO_ session{1, static_cast<uint32_t>(text.size()), text.c_str()};
  Player player;
  ASSERT_TRUE(Zelvo_SetStreamOpenMode(player.Port(), ZELVO_STREAM_LIVE));
  ASSERT_TRUE(Zelvo_OpenStreamAdvanced(player.Port(), 1, &session, 1 << 20));
  ASSERT_TRUE(Zelvo_SetDisplayBuf(player.Port(), 1));
  player.Collect(1, false);
  ASSERT_TRUE(Zelvo_Play(player.Port(), nullptr));
  ASSERT_TRUE(Camera::Of(video, Camera::kRtp).Push(player));
  EXPECT_TRUE(player.WaitForEnd());
  EXPECT_EQ(player.Checksums(), clip.Pictures());
}

}  // namespace
