// Watermarks that lie in the pictures themselves reach their callback.
#include <gtest/gtest.h>

#include <map>

#include "tests/player/Camera.h"
#include "tests/support/PrivateRecording.h"
#include "tests/writers/TemporaryFile.h"

namespace {

using Marks = std::map<size_t, writers::ByteString>;  // by the number of the picture

struct Marked {
  Video video;
  Marks marks;
};

// All pictures of a group have its mark.
Marked OfPrivateProfile(const PrivateFixture& fixture) {
  Marked marked = {ReadPrivateVideo(fixture.Path()), {}};
  for (const auto& [first, payload] : fixture.Watermarks()) {
    for (size_t i = 0; i <= BFramesBehind(marked.video.frames, first); ++i) marked.marks[first + i] = payload;
  }
  return marked;
}

TEST(Watermarks, ComeWithTheirPictures) {
  const Marked cases[] = {
      OfPrivateProfile({"random/jm20_plain"}),
      OfPrivateProfile({"random/jm20_b"}),
  };
  for (const auto& [video, marks] : cases) {
    ASSERT_FALSE(marks.empty());
    for (const writers::ByteString& recording : {Record(".own", video), Camera::Of(video, Camera::kProgram).File()}) {
      const writers::TemporaryFile file(recording);
      Marks told;
      Player player;
      const int port = player.Port();
      ASSERT_TRUE(Zelvo_OpenFile(port, file.Path()));
      ASSERT_TRUE(Zelvo_SetDisplayMode(port, 0));
      player.Watch();
      const auto on_mark = [](int, WATERMARK_INFO* mark, void* user) {
        if (mark->found) (*static_cast<Marks*>(user))[mark->frame_number].assign(mark->data, mark->data + mark->length);
      };
      ASSERT_TRUE(Zelvo_SetCheckWatermarkCallBack(port, on_mark, &told));
      ASSERT_TRUE(Zelvo_Play(port, nullptr));
      ASSERT_TRUE(player.WaitForEnd());
      ASSERT_TRUE(Zelvo_Stop(port));
      EXPECT_EQ(told, marks) << "codec " << video.codec;
    }
  }
}

}  // namespace
