/*
 * Checks in which order an Interleaver lets pictures, sound and analysis data go on, and when it
 * stops holding them back. Reader writes each frame's kind and time into its bytes, offers it to
 * Hold, and appends what isn't held or is released later to one string, so that a test compares
 * plain text. Holding is switched on before the first frame, and again after Clear.
 */
#include "src/ManageModule/Interleaver.h"

#include <gtest/gtest.h>

#include <sstream>
#include <string>

#include "common/Stages.h"

namespace {

// Feeds an interleaver as the reading thread does.
struct Reader {
  Reader() { held.Switch(true); }

  // kind: p a picture, s sound, a analysis data
  void Read(char kind, uint32_t time, size_t size = 0) {
    std::string bytes = kind + std::to_string(time) + " ";
    // The padding is zeros and c_str() stops at the first of them, so a frame of 1 MiB still adds
    // just "p0 " to decoded.
    bytes.resize(std::max(size, bytes.size()));
    const auto hold = [&](uint32_t channel, uint32_t codec, const auto& record) {
      const auto* data = reinterpret_cast<const uint8_t*>(bytes.data());
      if (!held.Hold(channel, codec, data, static_cast<uint32_t>(bytes.size()), &record)) decoded += bytes.c_str();
    };
    VIDEO_DEC_PARA picture = {};
    AUDIO_DEC_PARA sound = {};
    picture.frame.time_stamp = sound.time_stamp = time;
    if (kind == 'p') hold(kChannelVideo, kCodecH264, picture);
    if (kind == 's') hold(kChannelAudio, kCodecAac, sound);
    if (kind == 'a') hold(kChannelPrivate, kCodecPrivateData, INTEL_DEC_PARA{});
    while (held.HasDueFrame()) {
      held.Release([&](Interleaver::Frame& frame) {
        decoded += std::string(frame.data.begin(), frame.data.end()).c_str();
        return 0u;
      });
    }
  }

  Interleaver held;
  std::string decoded;
};

TEST(Interleaver, FramesMeetTheirPartnersAndKeepTheirOwnOrder) {
  // Frames that are still held at the end are missing from the expected text: in the second case
  // p600 is read but not yet released.
  const std::pair<const char*, const char*> cases[] = {
      {"p0 s0 p40 s40 p80 s80", "s0 p0 p40 s40 p80 s80 "},
      {"p0 a0 p200 a200 p400 p600 s0 s400", "s0 p0 a0 p200 a200 p400 s400 "},
      {"p0 s0 s200 s400 s600 p200 p400", "s0 p0 p200 s200 p400 s400 "},
      {"s0 s1000 s2000", "s0 s1000 s2000 "},
      // The sound has ended.
      {"p0 s0 p2000 p4000 p6000 p8000", "s0 p0 p2000 p4000 p6000 p8000 "},
      // Another recording follows.
      {"p9000 s9000 p9200 p0 s0 p40", "s9000 p9000 s0 p9200 p0 p40 "},
  };
  for (const auto& [read, decoded] : cases) {
    Reader reader;
    std::istringstream frames(read);
    char kind;
    for (uint32_t time; frames >> kind >> time;) reader.Read(kind, time);
    EXPECT_EQ(reader.decoded, decoded) << read;
  }
}

TEST(Interleaver, ASourceThatRunsDryHoldsUpNoSoundAndFewPictures) {
  Reader reader;
  reader.Read('p', 0);
  reader.Read('p', 1500);
  EXPECT_TRUE(reader.held.WaitsInVain());
  reader.Read('s', 1500);
  reader.Read('s', 1700);
  ASSERT_FALSE(reader.held.IsEmpty());
  EXPECT_TRUE(reader.held.WaitsInVain());
}

TEST(Interleaver, SoundThatNeverCameIsNotWaitedForAgainAfterASeek) {
  for (const bool came : {false, true}) {
    Reader reader;
    reader.Read('p', 0);
    reader.Read('p', 1500);
    if (came) reader.Read('s', 0);
    reader.held.Clear();
    reader.held.Switch(true);
    reader.Read('p', 9000);
    // The picture at 9000 is held only if sound had come before the seek; otherwise it goes
    // through at once.
    EXPECT_EQ(reader.held.IsEmpty(), !came);
  }
}

TEST(Interleaver, HoldsLittleWhenTimeStandsStill) {
  Reader reader;
  for (int i = 0; i < 20; ++i) reader.Read('p', 0, 1 << 20);
  // Twenty pictures of 1 MiB share one time stamp, so no progress of time can release them: five
  // have come out, the other fifteen haven't.
  EXPECT_EQ(reader.decoded, "p0 p0 p0 p0 p0 ");
}

}  // namespace
