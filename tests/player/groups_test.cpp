/*
 * Plays three simulated recordings in one group and checks that a minute without pictures in one
 * of them doesn't hold up the other two. A Monitor builds its recording from a repeated clip,
 * opens it as a file or pushes it piece by piece, and joins group 0 before the test starts
 * playback. The test then pauses, resumes and jumps all three, and polls the times of the pictures
 * shown.
 */
#include <gtest/gtest.h>

#include <memory>

#include "tests/player/Camera.h"
#include "tests/player/Player.h"
#include "tests/writers/TemporaryFile.h"

namespace {

// Pictures. The first camera recorded nothing for a minute; key frames come every 12.
constexpr uint32_t kStill = 24, kMoves = 1524, kEnd = 1824;

uint32_t Ms(uint32_t place) {
  return place * 40;
}

class Monitor {
 public:
  Monitor(bool is_still, bool is_pushed) : is_pushed_(is_pushed) {
    const auto part = writers::ReadElementaryStream(TEST_DATA_DIR "/player/plain.264");
    for (uint32_t place = 0; place < kEnd; ++place) {
      // Pictures left out keep their places, so 23 is followed by 1524, which is picture 36 of the
      // 48 in the clip and thus a key frame.
      if (is_still && place >= kStill && place < kMoves) continue;
      camera_.video.push_back(part[place % 48]);
      camera_.video.back().place = place;
    }
    if (is_pushed) {
      EXPECT_TRUE(camera_.Open(player_, ZELVO_STREAM_LIKE_FILE));
      pieces_ = camera_.Pieces();
      Push(0);
    } else {
      file_ = std::make_unique<writers::TemporaryFile>(camera_.File());
      EXPECT_TRUE(player_.OpenIndexed(file_->Path()));
    }
    player_.Watch();
    EXPECT_TRUE(Zelvo_SetSycGroup(Port(), 0));
  }

  int Port() const { return player_.Port(); }

  void GoTo(uint32_t place) {
    if (!is_pushed_) {
      EXPECT_TRUE(Zelvo_SetPlayedTimeEx(Port(), Ms(place)));
      return;
    }
    EXPECT_TRUE(Zelvo_ResetSourceBuffer(Port()));
    Push(place);
  }

  // The time of the picture that came last.
  uint32_t OnScreen() {
    for (const Shown& shown : player_.TakeShown()) time_ = shown.time;
    return time_;
  }

 private:
  void Push(uint32_t from) {
    // 240 pictures last 9.6 s. The window is tested against places, not indexes, because the two
    // part ways behind the gap.
    constexpr uint32_t kMost = 240;
    for (size_t i = 0; i < pieces_.size(); ++i) {
      const uint32_t place = camera_.video[i].place;
      if (place < from || place >= from + kMost) continue;
      EXPECT_TRUE(Zelvo_InputData(Port(), pieces_[i].data(), static_cast<unsigned>(pieces_[i].size())));
    }
  }

  const bool is_pushed_;
  Camera camera_;
  std::vector<writers::ByteString> pieces_;
  // Declared before player_, so the player is destroyed first and its file outlives it.
  std::unique_ptr<writers::TemporaryFile> file_;
  Player player_;
  uint32_t time_ = 0;
};

TEST(Groups, ACameraThatRecordedNothingWaitsWhileTheOthersGoOn) {
  // From picture 60 to 600 takes 21.6 s at normal speed, so merely playing on can't pass for a
  // jump.
  constexpr std::chrono::seconds kSoon(10);  // less than the jump
  for (const bool is_pushed : {false, true}) {
    SCOPED_TRACE(is_pushed ? "pushed" : "files");
    Monitor still(true, is_pushed), other(false, is_pushed), third(false, is_pushed);
    Monitor* const all[] = {&still, &other, &third};
    const auto go_on = [&](uint32_t place) {
      return WaitFor([&] { return other.OnScreen() >= Ms(place) && third.OnScreen() >= Ms(place); }, kSoon);
    };
    for (const Monitor* one : all) ASSERT_TRUE(Zelvo_Play(one->Port(), nullptr));
    ASSERT_TRUE(go_on(kStill + 12));
    for (const unsigned pauses : {1u, 0u}) {
      for (const Monitor* one : all) ASSERT_TRUE(Zelvo_Pause(one->Port(), pauses));
    }
    EXPECT_TRUE(go_on(kStill + 36));
    EXPECT_LT(still.OnScreen(), Ms(kStill));
    for (const uint32_t place : {600u, 1200u}) {
      for (Monitor* one : all) one->GoTo(place);
      EXPECT_TRUE(go_on(place + 12)) << place;
      // Of what is pushed the first picture is shown at once.
      EXPECT_TRUE(is_pushed || still.OnScreen() < Ms(kStill));
    }
  }
}

}  // namespace
