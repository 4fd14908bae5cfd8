// Whole players in real time: what reaches the screen and the sound device.
#include <algorithm>
#include <thread>

#include "tests/player/Player.h"
#include "tests/player/Recording.h"
#include "tests/support/Measure.h"
#include "tests/support/SoundFile.h"
#include "tests/writers/ElementaryStream.h"
#include "tests/writers/MpegSystems.h"
#include "tests/writers/OwnFormat.h"

namespace {

using std::chrono::milliseconds;
using writers::ByteString;

// Pictures at 40 ms each last as long as the sound, 50 * 40 = 2000 ms, so by default a player that
// loses nothing shows 50 pictures and plays 2000 ms.
constexpr int kPictures = 50;
constexpr int kLength = 2000;  // ms

// Describes how the sound lies against the pictures. The defaults give 40 ms packets that each
// share a piece with the picture of their time, and a test names just what differs.
struct Layout {
  int packet = 40;    // ms of sound
  int behind = 0;     // ms by which a packet lies behind the picture of its time
  int interval = 40;  // ms from picture to picture
  int begin = 0;      // ms from the first picture to the first sound
  int loud = 0;       // until then the sound is silence
  int lost = 0;       // ms of packets that are missing after the first 200
  int clock = 0;      // ms by which the sound's clock is ahead
};

// A program stream with a steady level as its sound, in pieces that each begin with a picture.
std::vector<ByteString> Write(const Layout& layout) {
  constexpr uint8_t kLevel = 0xB5;
  constexpr uint8_t kSilence = 0xD5;
  // Stamps count 90 per millisecond and start at 90000, a full second, so that a sound that begins
  // before the first picture still gets a positive stamp: -490 ms becomes 45900.
  const auto stamp = [](int ms) { return static_cast<uint64_t>(90000 + ms * 90); };
  writers::MakerInfo info;
  info.width = 352;
  info.height = 288;
  info.frame_ticks = static_cast<uint32_t>(layout.interval * 90);
  std::vector<ByteString> pieces;
  int sound = layout.begin;
  for (const auto& frame : writers::ReadElementaryStream(TEST_DATA_DIR "/player/plain.264")) {
    const int time = static_cast<int>(frame.place) * layout.interval;
    // The reference stays valid for this round, since the vector grows again only with the next
    // picture.
    ByteString& out = pieces.emplace_back(writers::WritePack(stamp(time), frame.place));
    if (frame.type == 'I') {
      out.Add(writers::WriteProgramMap(
          writers::DeviceDescriptors(info),
          {{0x1B, 0xE0, 0, writers::VideoDescriptor(info)}, {0x90, 0xC0, 0, writers::AudioDescriptor(info)}}));
    }
    out.Add(writers::WritePes(0xE0, frame.data, {.pts = stamp(time), .frame_end = true}));
    // Adds the packets that are due by this picture; the fiftieth takes all that remain. With
    // behind = 1200 the packet of time 0 comes with the picture of 1200 ms, and with behind =
    // -1200 and 20 ms packets the first picture already brings those of 0 to 1200 ms.
    for (; sound < kLength && (sound + layout.behind <= time || pieces.size() == kPictures); sound += layout.packet) {
      // The loop still advances the time, so the later packets keep their stamps and a real gap is
      // left. With lost = 100 and 20 ms packets, the five from 200 to 280 are missing.
      if (sound >= 200 && sound < 200 + layout.lost) continue;
      constexpr int kPerMs = SoundFile::kRate / 1000;
      std::vector<uint8_t> samples(static_cast<size_t>(layout.packet * kPerMs), kLevel);
      // Silence may end inside a packet. With loud = 800, a 400 ms packet at 710 gets 90 ms of
      // silence and then 310 ms of the level.
      std::fill_n(samples.begin(), std::clamp(layout.loud - sound, 0, layout.packet) * kPerMs, kSilence);
      // The clock's lead goes into the sound's stamps alone. Where the packet lies in the stream
      // doesn't change.
      out.Add(writers::WritePes(0xC0, samples, {.pts = stamp(sound + layout.clock), .frame_end = true}));
    }
  }
  return pieces;
}

// How a player gets its data. kFile opens a finished recording by path, the others push pieces:
// kDownload without a wait, kSlowDownload and kLive one each 40 ms. Only kLive turns the stream
// open mode off.
enum class Feed { kFile, kDownload, kSlowDownload, kLive };

// The sound file keeps growing while players come and go, so each measurement notes the size of
// Played() at its start and looks at what follows.
class Pace : public SoundFile {
 protected:
  // Readies the player but doesn't start it. A stream gets the header alone here and its pieces
  // later through Push(), while a file gets the header and all pieces at once.
  static void Open(Player& player, Feed feed, const std::vector<ByteString>& pieces) {
    ByteString bytes = HeaderFor(".ps");
    if (feed != Feed::kFile) {
      ASSERT_TRUE(Zelvo_SetStreamOpenMode(player.Port(), feed != Feed::kLive));
      // So small that two seconds of a pause leave data behind.
      const unsigned buffer = feed == Feed::kLive ? 51200 : 1 << 20;
      ASSERT_TRUE(Zelvo_OpenStream(player.Port(), bytes.data(), kMediaHeaderSize, buffer));
      return;
    }
    for (const ByteString& piece : pieces) bytes.Add(piece);
    const std::string path = (folder_ / "recording").string();
    // The stream is a temporary, so it is flushed and closed at the end of this statement, before
    // the player opens the file.
    std::ofstream(path, std::ios::binary).write(reinterpret_cast<const char*>(bytes.data()), std::ssize(bytes));
    ASSERT_TRUE(player.OpenIndexed(path.c_str()));
  }

  static void Push(Player& player, Feed feed, const std::vector<ByteString>& pieces) {
    // The due time advances by fixed steps instead of being taken anew after each call, so the
    // time spent in Zelvo_InputData doesn't add up and slow the feed.
    auto due = std::chrono::steady_clock::now();
    for (const ByteString& piece : pieces) {
      ASSERT_TRUE(Zelvo_InputData(player.Port(), piece.data(), static_cast<unsigned>(piece.size())));
      if (feed != Feed::kDownload) std::this_thread::sleep_until(due += milliseconds(40));
    }
  }

  // The file is written in blocks.
  static std::vector<int16_t> PlayedByNow() {
    // Another quarter of a second has to arrive, so that what sounded at the time of the call has
    // left its block and is in the file. If it doesn't come in time, what there is gets returned.
    const size_t end = Played().size() + kRate / 4;
    WaitFor([&] { return Played().size() > end; }, milliseconds(2000));
    return Played();
  }

  // The time of the pictures and of the sound that are missing, and of the gaps in the sound beyond those allowed.
  static void Play(const Layout& layout, Feed feed, double allowed, double& ms) {
    const std::vector<ByteString> pieces = Write(layout);
    Player player;
    Open(player, feed, pieces);
    const size_t before = Played().size();
    // Watching starts before playing, or the first pictures could be missed and counted as lost.
    player.Watch();
    ASSERT_TRUE(Zelvo_PlaySound(player.Port()));
    ASSERT_TRUE(Zelvo_Play(player.Port(), nullptr));
    if (feed != Feed::kFile) {
      Push(player, feed, pieces);
      // A null buffer with this size marks the end of the stream, for which WaitForEnd() waits
      // below. A file needs no such mark.
      Zelvo_InputData(player.Port(), nullptr, 0xFFFFFFFF);
    }
    ASSERT_TRUE(player.WaitForEnd());
    EXPECT_EQ(Zelvo_GetDisplayBuf(player.Port()), 6);

    // Two milliseconds of samples. A quiet run up to this length counts as part of the sound
    // around it, a longer one as a gap.
    constexpr size_t kZeroCrossing = kRate / 500;
    const std::vector<int16_t> played = PlayedByNow();
    size_t heard = 0, gaps = 0, quiet = 0;
    for (size_t i = before; i < played.size(); ++i) {
      if (std::abs(played[i]) < 200) {
        ++quiet;
        continue;
      }
      // A quiet run is counted once a loud sample follows it. So the silence before the first
      // sound and after the last one is neither sound nor gap.
      if (heard > 0) (quiet > kZeroCrossing ? gaps : heard) += quiet;
      quiet = 0;
      ++heard;
    }
    const auto to_ms = [](size_t samples) { return static_cast<double>(samples) * 1000 / kRate; };
    // For example, 1980 ms heard, 30 ms of gaps with none allowed and one picture missing make 20
    // + 30 + 40 = 90. Sound beyond 2000 ms counts against the player just like missing sound.
    ms = std::abs(kLength - to_ms(heard)) + std::max(to_ms(gaps) - allowed, 0.0) +
         40 * (kPictures - static_cast<double>(player.TakeShown().size()));
  }
};

TEST_F(Pace, TimedSoundIsWholeWhereverItLies) {
  // A packet that lies behind by its own length, such as 500 and 500, comes with the picture at
  // which its last sample ends, as a recorder would write it. The allowance of 400 ms for the slow
  // download equals one packet.
  const struct {
    const char* name;
    Layout layout;
    Feed feed;
    double gaps = 0;
  } cases[] = {
      {"long packets", {.packet = 500, .behind = 500}, Feed::kFile},
      {"far behind", {.behind = 1200}, Feed::kDownload},
      {"far ahead", {.packet = 20, .behind = -1200}, Feed::kFile},
      // It stops once, to gather what bridges a packet.
      {"long packets as they are recorded", {.packet = 400, .behind = 400}, Feed::kSlowDownload, 400},
      {"long packets, live", {.packet = 400, .behind = 360}, Feed::kLive},
  };
  // Told at the end, since nothing is measured once a test has failed.
  std::string faults;
  for (const auto& is : cases) {
    const auto whole = KeepsBelow(100, [&](double& ms) { Play(is.layout, is.feed, is.gaps, ms); });
    if (!whole) faults += std::string(is.name) + ": " + whole.message() + "\n";
  }
  EXPECT_EQ(faults, "");
}

// A pause at a known picture ends the sound, and what was heard until then tells where the sound was.
TEST_F(Pace, TimedSoundIsInStepWithThePictures) {
  // The sound is silent up to 800 ms and loud from there on, so a pause at 1200 should leave 400
  // ms of loud sound. More means that the sound ran ahead, less that it was late.
  constexpr int kLoud = 800;
  constexpr uint32_t kPause = 1200;
  // Each case would show as an offset if the stamps were ignored. Closing up the gap of 100 ms,
  // for instance, would bring the loud part 100 ms early, twice the limit.
  const std::pair<const char*, Layout> cases[] = {
      {"begins late", {.begin = 500}},
      {"begins early, in the midst of a packet", {.packet = 400, .begin = -490}},
      {"has a gap", {.packet = 20, .lost = 100}},
      {"has a clock of its own", {.clock = 60000}},
  };
  std::string faults;
  // The case is copied, since its layout gets the loud part while the table is const.
  for (auto [name, layout] : cases) {
    layout.loud = kLoud;
    const auto in_step = KeepsBelow(50, [layout](double& ms) {
      Player player;
      Open(player, Feed::kFile, Write(layout));
      const auto before = std::ssize(Played());
      // Pausing from the display callback stops the player right at the picture, without the delay
      // of a waiting thread. The lambda captures nothing, as it has to convert to a plain function
      // pointer.
      const auto pause = [](DISPLAY_INFO* shown) {
        if (shown->time_stamp >= kPause) Zelvo_Pause(shown->port, 1);
      };
      ASSERT_TRUE(Zelvo_SetDisplayCallBackEx(player.Port(), pause, nullptr));
      ASSERT_TRUE(Zelvo_PlaySound(player.Port()));
      ASSERT_TRUE(Zelvo_Play(player.Port(), nullptr));
      ASSERT_TRUE(WaitFor([&] { return Zelvo_GetPlayedTimeEx(player.Port()) >= int{kPause}; }));
      const std::vector<int16_t> played = PlayedByNow();
      const auto heard = std::count_if(played.begin() + before, played.end(), [](int s) { return std::abs(s) >= 200; });
      // 410 ms of loud sound put the sound at 800 + 410 = 1210; with the pictures at 1200 the
      // result is 10.
      ms = std::abs(kLoud + static_cast<double>(heard) * 1000 / kRate - Zelvo_GetPlayedTimeEx(player.Port()));
    });
    if (!in_step) faults += std::string(name) + ": " + in_step.message() + "\n";
  }
  EXPECT_EQ(faults, "");
}

// An interval of 20 ms differs from the 40 of the other tests, so a fixed rate would show. The
// second run uses the same player after Zelvo_Stop, without opening the file again.
TEST_F(Pace, TimedTicksFollowTheRateOfAFileEachTimeItPlays) {
  constexpr int kInterval = 20;
  Player player;
  Open(player, Feed::kFile, Write({.interval = kInterval}));
  ASSERT_TRUE(Zelvo_SetDisplayMode(player.Port(), 0));
  player.Watch();
  for (const char* run : {"first", "again"}) {
    EXPECT_TRUE(KeepsBelow(5, [&](double& ms) {
      // Ends are counted over the player's life, so the wait has to be for one more than before
      // this run.
      const int ends = player.Ends();
      ASSERT_TRUE(Zelvo_Play(player.Port(), nullptr));
      ASSERT_TRUE(player.WaitForEnd(ends + 1));
      ASSERT_TRUE(Zelvo_Stop(player.Port()));
      const std::vector<Shown> shown = player.TakeShown();
      ASSERT_EQ(std::ssize(shown), kPictures);
      const std::chrono::duration<double, std::milli> took = shown.back().at - shown.front().at;
      // Fifty pictures have 49 intervals between them: 980 ms from the first to the last give
      // exactly 20.
      ms = std::abs(took.count() / (kPictures - 1) - kInterval);
    })) << run;
  }
}

TEST_F(Pace, TimedLiveStreamsWithBPicturesAreShownWhole) {
  const auto frames = writers::ReadElementaryStream(TEST_DATA_DIR "/player/reordered.264");
  std::vector<ByteString> pieces;
  for (const auto& frame : frames) {
    const auto number = static_cast<uint32_t>(pieces.size());
    // Packs are stamped in the order of sending and pictures by their place in the display, 3600
    // ticks or 40 ms apart. With B pictures the two orders differ.
    ByteString& out = pieces.emplace_back(writers::WritePack(90000 + number * 3600, number));
    if (frame.type == 'I') out.Add(writers::WriteProgramMap({}, {{0x1B, 0xE0, 0, {}}}));
    out.Add(writers::WritePes(0xE0, frame.data, {.pts = 90000 + frame.place * 3600, .frame_end = true}));
  }
  EXPECT_TRUE(KeepsBelow(40, [&](double& ms) {
    Player player;
    Open(player, Feed::kLive, pieces);
    player.Watch();
    ASSERT_TRUE(Zelvo_Play(player.Port(), nullptr));
    Push(player, Feed::kLive, pieces);
    Zelvo_InputData(player.Port(), nullptr, 0xFFFFFFFF);
    ASSERT_TRUE(player.WaitForEnd());
    // A single missing picture already makes 40, which is the limit.
    ms = 40 * (kPictures - static_cast<double>(player.TakeShown().size()));
  }));
}

// Its camera sounds a horn with some of its pictures.
TEST_F(Pace, TimedLiveSoundStaysWithItsPictures) {
  constexpr int kInterval = 40;
  // One horn lies in each stretch: before the pause, after it, after the leap of the stamps and
  // after the restart. Each thus tells whether sound and pictures found together again.
  constexpr int kPauseAt = 70, kPauseEnd = 120, kLeapAt = 200, kRestartAt = 300, kEnd = 400;  // pictures
  constexpr int kHorns[] = {40, 150, 250, 350};
  const auto frames = writers::ReadElementaryStream(TEST_DATA_DIR "/player/plain.264");
  const writers::MakerInfo info{.width = 352, .height = 288};
  const ByteString maps = writers::WriteProgramMap(
      writers::DeviceDescriptors(info),
      {{0x1B, 0xE0, 0, writers::VideoDescriptor(info)}, {0x90, 0xC0, 0, writers::AudioDescriptor(info)}});
  EXPECT_TRUE(KeepsBelow(150, [&](double& ms) {
    Player player;
    Open(player, Feed::kLive, {});
    player.Watch();
    ASSERT_TRUE(Zelvo_PlaySound(player.Port()));
    ASSERT_TRUE(Zelvo_Play(player.Port(), nullptr));
    const size_t before = Played().size();
    int stamp = 100000;  // ms
    // The expected time follows the leap of 5000 ms but not the fall of the stamps at the restart,
    // where it goes on by 40. So the horn at picture 250 belongs to 15000 and the one at 350 to
    // 19000.
    uint32_t time = 0;   // as the player counts
    std::vector<uint32_t> horns;
    auto due = std::chrono::steady_clock::now();
    for (int i = 0; i < kEnd; ++i, stamp += kInterval, time += kInterval) {
      // The feed goes on during the pause, as a camera's would, so 50 pictures or two seconds
      // arrive while the player stands still.
      if (i == kPauseAt || i == kPauseEnd) Zelvo_Pause(player.Port(), i == kPauseAt);
      if (i == kLeapAt) {
        stamp += 5000;
        time += 5000;
      }
      // The source is away for two seconds and then counts from a low stamp again.
      if (i == kRestartAt) {
        due += milliseconds(2000);
        stamp = 1000;
      }
      const bool sounds = std::ranges::count(kHorns, i) > 0;
      if (sounds) horns.push_back(time);
      const auto& frame = frames[static_cast<size_t>(i) % 48];
      const auto pts = static_cast<uint64_t>(stamp) * 90;
      ByteString piece = writers::WritePack(pts, static_cast<uint32_t>(i));
      if (frame.type == 'I') piece.Add(maps);
      piece.Add(writers::WritePes(0xE0, frame.data, {.pts = pts, .frame_end = true}));
      const std::vector<uint8_t> samples(kInterval * kRate / 1000, sounds ? 0xB5 : 0xD5);
      piece.Add(writers::WritePes(0xC0, samples, {.pts = pts, .frame_end = true}));
      std::this_thread::sleep_until(due += milliseconds(kInterval));
      if (!Zelvo_InputData(player.Port(), piece.data(), static_cast<unsigned>(piece.size()))) return;
    }

    std::vector<double> heard, shown;
    const std::vector<int16_t> played = PlayedByNow();
    // Loud samples less than half a second apart belong to one horn, of which the first sample
    // gives the time. The horns themselves lie four seconds or more apart.
    for (size_t i = before, last = 0; i < played.size(); ++i) {
      if (std::abs(played[i]) < 200) continue;
      if (last == 0 || i - last > kRate / 2) heard.push_back(static_cast<double>(i) * 1000 / kRate);
      last = i;
    }
    for (const Shown& picture : player.TakeShown()) {
      // The time has to match exactly, so a player that counts differently after the leap or
      // restart yields too few pictures here.
      if (!std::ranges::count(horns, picture.time)) continue;
      shown.push_back(std::chrono::duration<double, std::milli>(picture.at.time_since_epoch()).count());
    }
    // Without a full set of pairs nothing can be compared, and ms is left as it was.
    if (shown.size() != horns.size() || heard.size() != horns.size()) return;
    // What lies between the device's clock and ours is the same each time.
    ms = 0;
    // Distances from the first horn are compared, which cancels the offset of the clocks. Heard at
    // 1700 and 8100 but shown at 1650 and 8000, the second horn is off by 6400 - 6350 = 50.
    for (size_t i = 1; i < horns.size(); ++i) {
      ms = std::max(ms, std::abs(heard[i] - heard[0] - (shown[i] - shown[0])));
    }
  }));
}

// There are no pictures to follow here, so the sound has to catch up with the feed by itself. If
// it resumed where the pause began, the second horn would come about two seconds late.
TEST_F(Pace, TimedLiveSoundWithoutPicturesLeavesAPauseBehind) {
  constexpr uint32_t kFrame = 40, kPauseAt = 60, kPauseEnd = 110, kEnd = 200;
  constexpr uint32_t kHorns[] = {50, 170};
  EXPECT_TRUE(KeepsBelow(250, [&](double& ms) {
    Player player;
    const ByteString header = writers::WriteMediaHeader({.system_format = 1, .video_codec = 0, .audio_codec = 0x7111});
    ASSERT_TRUE(Zelvo_OpenStream(player.Port(), header.data(), kMediaHeaderSize, 1 << 20));
    ASSERT_TRUE(Zelvo_PlaySound(player.Port()));
    ASSERT_TRUE(Zelvo_Play(player.Port(), nullptr));
    const size_t before = Played().size();
    auto due = std::chrono::steady_clock::now();
    for (uint32_t i = 0; i < kEnd; ++i) {
      if (i == kPauseAt || i == kPauseEnd) Zelvo_Pause(player.Port(), i == kPauseAt);
      const std::vector<uint8_t> samples(kFrame * kRate / 1000, std::ranges::count(kHorns, i) ? 0xB5 : 0xD5);
      // The group's time counts 64 to the second, rounded down: packet 1 gets 2 and packet 25, at
      // 1000 ms, gets 64.
      const ByteString piece =
          writers::WriteOwnGroup({i, i * kFrame * 64 / 1000, 0x1001, {{0x1001, ByteString().Add(samples)}}});
      std::this_thread::sleep_until(due += milliseconds(kFrame));
      ASSERT_TRUE(Zelvo_InputData(player.Port(), piece.data(), static_cast<unsigned>(piece.size())));
    }
    const std::vector<int16_t> played = PlayedByNow();
    const auto is_loud = [](int16_t sample) { return std::abs(sample) >= 200; };
    const auto first = std::find_if(played.begin() + static_cast<ptrdiff_t>(before), played.end(), is_loud);
    // The base of the reverse iterator lies just past the last loud sample, so the distance
    // includes the second horn itself.
    const auto last = std::find_if(played.rbegin(), played.rend(), is_loud).base();
    const auto apart = static_cast<double>(last - first) * 1000 / kRate;
    // From the start of packet 50 to the end of packet 170 there are 121 packets, or 4840 ms.
    ms = std::abs(apart - (kHorns[1] - kHorns[0] + 1) * kFrame);
  }));
}

TEST_F(Pace, PicturesDoNotWaitForSoundThatNeverComes) {
  for (const Feed feed : {Feed::kDownload, Feed::kLive}) {
    // Lying 2000 ms behind, all sound falls into the last piece, which the cut below removes. The
    // program map still announces a sound stream.
    std::vector<ByteString> pieces = Write({.behind = kLength});
    pieces.resize(11);  // the last one only ends the picture before it
    Player player;
    Open(player, feed, pieces);
    player.Watch();
    ASSERT_TRUE(Zelvo_PlaySound(player.Port()));
    ASSERT_TRUE(Zelvo_Play(player.Port(), nullptr));
    Push(player, feed, pieces);
    // Eleven pieces reach 400 ms; the tenth picture, at 360, is the last that is complete. No end
    // is signalled, so the player must get there without that help.
    EXPECT_TRUE(WaitFor([&] { return Zelvo_GetPlayedTimeEx(player.Port()) == 360; }));
  }
}

// The sound lies 1200 ms behind in the file, so pictures are read long before their sound and are
// still waiting when the seek comes.
TEST_F(Pace, PicturesThatWaitForSoundDoNotOutliveASeek) {
  Player player;
  Open(player, Feed::kFile, Write({.behind = 1200}));
  player.Watch();
  ASSERT_TRUE(Zelvo_PlaySound(player.Port()));
  ASSERT_TRUE(Zelvo_Play(player.Port(), nullptr));
  ASSERT_TRUE(WaitFor([&] { return !player.TakeShown().empty(); }));
  ASSERT_TRUE(Zelvo_Pause(player.Port(), 1));
  ASSERT_TRUE(Zelvo_SetPlayedTimeEx(player.Port(), 1600));
  // Drops what was shown up to here, so the check below sees just the pictures after the seek.
  player.TakeShown();
  const int ends = player.Ends();
  ASSERT_TRUE(Zelvo_Pause(player.Port(), 0));
  ASSERT_TRUE(player.WaitForEnd(ends + 1));
  const std::vector<Shown> shown = player.TakeShown();
  ASSERT_FALSE(shown.empty());
  // Takes the earliest time and not the first picture, so a leftover is found wherever it turns
  // up.
  EXPECT_GT(std::ranges::min(shown, {}, &Shown::time).time, 1600u);
}

}  // namespace
