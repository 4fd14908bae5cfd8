// Every codec through the whole player, in every container that a recorder puts it in.
#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>

#include "common/MediaTypes.h"
#include "tests/player/Camera.h"
#include "tests/player/Clips.h"
#include "tests/player/KnownRecording.h"

void PrintTo(const Clip& clip, std::ostream* out) {
  *out << clip.name;
}

namespace {

using enum Clip::Container;

class Codecs : public testing::TestWithParam<Clip> {
 protected:
  // Those of the containers that carry the clip.
  std::vector<Clip::Container> Carrying(std::vector<Clip::Container> containers) const {
    std::erase_if(containers, [](Clip::Container container) { return !(GetParam().containers & container); });
    return containers;
  }
};

TEST_P(Codecs, StreamsGiveEveryPictureInItsOrder) {
  const Clip& clip = GetParam();
  for (const Clip::Container container : Carrying({kOwn, kProgram, kPushedTransport, kRtp})) {
    SCOPED_TRACE(container);
    const Camera camera = Camera::Of(clip.Read(), Camera::kRtp);
    const writers::ByteString stream = container == kRtp ? camera.Header() : clip.In(container);
    Player player;
    ASSERT_TRUE(Zelvo_SetStreamOpenMode(player.Port(), ZELVO_STREAM_LIVE));
    ASSERT_TRUE(Zelvo_OpenStream(player.Port(), stream.data(), kMediaHeaderSize, 1 << 20));
    ASSERT_TRUE(Zelvo_SetDisplayBuf(player.Port(), 1));
    player.Collect(1, false);
    ASSERT_TRUE(Zelvo_Play(player.Port(), nullptr));
    if (container == kRtp) {
      ASSERT_TRUE(camera.Push(player));
    } else {
      player.Push({stream.begin() + kMediaHeaderSize, stream.end()}, container);
    }
    EXPECT_TRUE(player.WaitForEnd());
    EXPECT_EQ(player.Checksums(), clip.Pictures());
    EXPECT_TRUE(std::ranges::is_sorted(player.Pictures(), {}, &Picture::time));
  }
}

TEST_P(Codecs, FilesPlaySeekStepAndRunBackwards) {
  const Clip& clip = GetParam();
  const std::vector<uint32_t> expected = clip.Pictures();
  const int last = static_cast<int>(expected.size()) - 1;
  std::vector<writers::ByteString> files;
  for (const Clip::Container container : Carrying({kOwn, kProgram, kTransport})) files.push_back(clip.In(container));
  // The private profile is the recorders' alone.
  if (clip.codec != kCodecPrivateH264) {
    for (const Clip::Container container : Carrying({kProgram, kTransport})) files.push_back(clip.LooselyIn(container));
  }
  for (unsigned file = 0; file < files.size(); ++file) {
    SCOPED_TRACE(file);
    KnownRecording recording(clip.name, files[file], KnownRecording::Clock::kSteady);
    const int port = recording.Port();
    ASSERT_EQ(recording.Checksums(), expected);
    EXPECT_EQ(Zelvo_GetFileTotalFrames(port), last + 1);

    std::vector<int> pictures(expected.size());
    std::iota(pictures.begin(), pictures.end(), 0);
    std::ranges::shuffle(pictures, std::mt19937(file));
    for (const int picture : pictures) {
      EXPECT_TRUE(Zelvo_SetCurrentFrameNum(port, recording.NumberOf(picture)));
      EXPECT_EQ(recording.OnScreen(), picture) << "by number";
      EXPECT_TRUE(Zelvo_SetPlayedTimeEx(port, recording.TimeOf(last - picture)));
      EXPECT_EQ(recording.OnScreen(), last - picture) << "by time";
    }

    ASSERT_TRUE(Zelvo_SetCurrentFrameNum(port, recording.NumberOf(last)));
    for (int picture = last - 1; picture >= 0; --picture) {
      EXPECT_TRUE(Zelvo_OneByOneBack(port));
      EXPECT_EQ(recording.OnScreen(), picture) << "a step back";
    }
    for (int picture = 1; picture <= last; ++picture) {
      EXPECT_TRUE(Zelvo_OneByOne(port));
      EXPECT_EQ(recording.OnScreen(), picture) << "a step";
    }

    recording.TakeShown();
    const int ends = recording.GetPlayer().Ends();
    ASSERT_TRUE(Zelvo_ReversePlay(port));
    ASSERT_TRUE(Zelvo_Fast(port));
    ASSERT_TRUE(recording.GetPlayer().WaitForEnd(ends + 1));
    std::vector<int> backwards(expected.size() - 1);
    std::iota(backwards.rbegin(), backwards.rend(), 0);
    EXPECT_EQ(recording.TakeShown(), backwards);
  }
}

INSTANTIATE_TEST_SUITE_P(, Codecs, testing::ValuesIn(Clips()), [](const testing::TestParamInfo<Clip>& clip) {
  std::string name = clip.param.name;
  std::ranges::replace(name, '.', '_');
  return name;
});

}  // namespace
