// Watermarks that lie in the pictures themselves reach their callback.
#include <gtest/gtest.h>

#include <map>

#include "common/MediaTypes.h"
#include "tests/player/Camera.h"
#include "tests/support/JpegNoise.h"
#include "tests/support/PrivateRecording.h"
#include "tests/writers/TemporaryFile.h"

namespace {

using Marks = std::map<size_t, writers::ByteString>;  // by the number of the picture

// What a player should tell about a video: a picture whose number is missing in marks has no
// watermark.
struct Marked {
  Video video;
  Marks marks;
};

// All pictures of a group have its mark.
Marked OfPrivateProfile(const PrivateFixture& fixture) {
  Marked marked = {ReadPrivateVideo(fixture.Path()), {}};
  for (const auto& [first, payload] : fixture.Watermarks()) {
    // The limit is included, so the picture at first gets the mark too. With first = 4 and two B
    // frames behind it, pictures 4, 5 and 6 are marked.
    for (size_t i = 0; i <= BFramesBehind(marked.video.frames, first); ++i) marked.marks[first + i] = payload;
  }
  return marked;
}

// The first mark stays with all pictures.
Marked OfMpeg4() {
  const std::string payload = "camera 7";
  Marked marked = {{writers::ReadElementaryStream(TEST_DATA_DIR "/mpeg4/watermark.m4v"), 160, 96, kCodecMpeg4}, {}};
  for (size_t i = 0; i < marked.video.frames.size(); ++i) marked.marks[i].assign(payload.begin(), payload.end());
  return marked;
}

// Only its first picture has one.
Marked OfH264(const std::string& name, const std::string& payload) {
  return {{writers::ReadElementaryStream(TEST_DATA_DIR "/avc/" + name), 96, 64, kCodecH264},
          {{0, {payload.begin(), payload.end()}}}};
}

// Each image has its own mark, or none.
Marked OfJpeg() {
  constexpr uint32_t kWidth = 176, kHeight = 144;
  Marked marked = {{{}, kWidth, kHeight, kCodecMjpeg}, {}};
  for (const std::string payload : {"camera 7", "", "and camera 12"}) {
    const auto number = static_cast<uint32_t>(marked.video.frames.size());
    writers::ByteString record;
    // For the empty payload neither a map entry nor a record is made, so image 1 is expected to
    // tell nothing.
    if (!payload.empty()) {
      marked.marks[number].assign(payload.begin(), payload.end());
      // Tag, length in two bytes, then the text. For "camera 7" the length is 8 and the record has
      // 14 bytes.
      record = writers::ByteString{'Z', 'W', 'M', 'I'}.Little(payload.size(), 2).Add(marked.marks[number]);
    }
    marked.video.frames.push_back({EncodeNoise(kWidth, kHeight, 80, record), 'I', number});
  }
  return marked;
}

TEST(Watermarks, ComeWithTheirPictures) {
  const Marked cases[] = {
      OfPrivateProfile({"random/jm20_plain"}), OfPrivateProfile({"random/jm20_b"}),  OfMpeg4(),
      OfH264("watermark_chroma.264", "sign"),  OfH264("watermark_modes.264", "yes"), OfJpeg(),
  };
  for (const auto& [video, marks] : cases) {
    // With no marks expected, a player that never calls back would pass.
    ASSERT_FALSE(marks.empty());
    for (const writers::ByteString& recording : {Record(".own", video), Camera::Of(video, Camera::kProgram).File()}) {
      const writers::TemporaryFile file(recording);
      Marks told;
      Player player;
      const int port = player.Port();
      ASSERT_TRUE(player.OpenIndexed(file.Path()));
      ASSERT_TRUE(Zelvo_SetDisplayMode(port, 0));
      player.Watch();
      const auto on_mark = [](int, WATERMARK_INFO* mark, void* user) {
        // Copies the bytes, so the comparison doesn't need the callback's data later. A mark told
        // twice for one picture leaves one entry.
        if (mark->found) (*static_cast<Marks*>(user))[mark->frame_number].assign(mark->data, mark->data + mark->length);
      };
      ASSERT_TRUE(Zelvo_SetCheckWatermarkCallBack(port, on_mark, &told));
      ASSERT_TRUE(Zelvo_Play(port, nullptr));
      ASSERT_TRUE(player.WaitForEnd());
      // Pausing first keeps play from adding marks of its own to those that the jumps below bring.
      ASSERT_TRUE(Zelvo_Pause(port, 1));
      EXPECT_EQ(told, marks) << "codec " << video.codec;
      for (const auto& mark : marks) {
        const auto number = static_cast<unsigned>(mark.first);
        if (number + 1 == video.frames.size()) continue;  // some formats' times are rounded down
        told.clear();
        ASSERT_TRUE(Zelvo_SetCurrentFrameNum(port, number));
        // Compared as soon as the call is back, so the mark must have been told by then, and no
        // other picture's with it.
        EXPECT_EQ(told, Marks{mark}) << "codec " << video.codec;
        told.clear();
        // Pictures are 40 ms apart, and 10 ms more lies well inside one: number 3 is asked for at
        // 130 ms, between 120 and 160.
        ASSERT_TRUE(Zelvo_SetPlayedTimeEx(port, number * 40 + 10));
        EXPECT_EQ(told, Marks{mark}) << "codec " << video.codec;
      }
    }
  }
}

}  // namespace
