/*
 * Plays SVAC video in program streams and compares the decoded pictures with what is expected. The
 * first test takes stored files with lists of checksums, jumps through each one as a recording,
 * then pushes the same bytes into a stream. The second writes its own small streams, a grey key
 * picture and one that repeats it, so that a hash of plain grey in the right size is enough to
 * check both the content and the size shown.
 */
#include <gtest/gtest.h>

#include "common/MediaTypes.h"
#include "tests/player/Camera.h"
#include "tests/player/KnownRecording.h"
#include "tests/svac/Syntax.h"
#include "tests/writers/OwnFormat.h"

namespace {

// Program streams by the SVAC streams' own writer. Without descriptors, size and key frames come from the video alone.
TEST(Svac, PlaysWithAndWithoutDescriptors) {
  for (const std::string name : {"regions.plain.ps", "layers.plain.ps", "still.ps"}) {
    SCOPED_TRACE(name);
    const std::string path = TEST_DATA_DIR "/svac/" + name;
    const writers::ByteString file = writers::ReadFile(path);
    const std::vector<uint32_t> expected = ReadChecksums(path + ".sums");
    KnownRecording recording(name, file, KnownRecording::Clock::kSteady);
    ASSERT_EQ(recording.Checksums(), expected);
    for (int picture = static_cast<int>(expected.size()) - 1; picture >= 0; --picture) {
      EXPECT_TRUE(Zelvo_SetPlayedTimeEx(recording.Port(), recording.TimeOf(picture)));
      // Compares checksums and not numbers, since pictures that look the same have the same
      // checksum and can't be told apart on screen.
      EXPECT_EQ(expected.at(static_cast<size_t>(recording.OnScreen())), expected[static_cast<size_t>(picture)]);
    }

    const writers::ByteString header =
        writers::WriteMediaHeader({.system_format = kFormatProgramStream, .video_codec = kCodecSvac});
    Player player;
    ASSERT_TRUE(Zelvo_OpenStream(player.Port(), header.data(), kMediaHeaderSize, 1 << 20));
    player.Collect(1, false);
    ASSERT_TRUE(Zelvo_Play(player.Port(), nullptr));
    // The stream got its header when it was opened, so the one at the start of still.ps is left
    // out. The two plain files are pushed from their first byte.
    player.Push({file.begin() + (name.ends_with("plain.ps") ? 0 : kMediaHeaderSize), file.end()}, 1);
    EXPECT_TRUE(player.WaitForEnd());
    EXPECT_EQ(player.Checksums(), expected);
  }
}

// Two layers need a multiple of 32 rows, and no header says how many of them are meant.
TEST(Svac, ShowsTheUsualSizesWhateverTheContainerSays) {
  using namespace svac_test;
  const struct {
    uint32_t coded_rows, container_rows;
    bool enhanced;
    uint32_t shown_width, shown_rows;
  } cases[] = {{736, 720, true, 320, 720},
               {736, 736, true, 320, 720},
               {1088, 1080, true, 320, 1080},
               {256, 256, false, 160, 128}};
  for (const auto& c : cases) {
    // The base layer has half the width and height. For 736 coded rows it is 10 by 23 macroblocks,
    // which makes 230, and the enhanced layer has four times as many, 920.
    const int base_mbs = static_cast<int>(10 * c.coded_rows / 32);
    Bits grey = Slice{}();
    for (int mb = 0; mb < base_mbs; ++mb) grey.Ue(5).U(4, 15).Ue(0);
    writers::ByteString key, still;
    key.Add(Bytes(Sequence{.mb_width = 10, .mb_height = c.coded_rows / 32, .scalable = true}))
        .Add(Bytes(ParameterSet{}))
        .Add(Bytes(grey));
    still.Add(Bytes(Slice{kP}().Skip(base_mbs)));
    if (c.enhanced) {
      key.Add(Bytes(Slice{kI, 1}().FromBase(4 * base_mbs)));
      still.Add(Bytes(Slice{kP, 1}().Skip(4 * base_mbs)));
    }
    const Camera camera =
        Camera::Of({{{key, 'I', 0}, {still, 'P', 1}}, 320, c.container_rows, kCodecSvac}, Camera::kProgram);
    Player player;
    ASSERT_TRUE(camera.Open(player, ZELVO_STREAM_LIVE));
    player.Collect(1, false);
    ASSERT_TRUE(Zelvo_Play(player.Port(), nullptr));
    ASSERT_TRUE(camera.Push(player));
    EXPECT_TRUE(player.WaitForEnd());
    const Bytes shown(c.shown_width * c.shown_rows * 3 / 2, 128);
    // Has to stop the test here, because the loop below would pass without a single picture.
    ASSERT_EQ(player.Pictures().size(), 2u) << c.container_rows;
    for (const Picture& picture : player.Pictures())
      EXPECT_EQ(picture.planes, HashOf(shown.data(), shown.size())) << c.container_rows;
  }
}

}  // namespace
