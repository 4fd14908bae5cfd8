// Live views in real time: cameras whose clocks leap, that were away for a while or are paused, side by side. What a
// day of them does is tried beside the deciding part.
#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <random>
#include <string>
#include <thread>

#include "common/MediaTypes.h"
#include "tests/player/Player.h"
#include "tests/player/Recording.h"
#include "tests/support/Measure.h"
#include "tests/writers/ElementaryStream.h"
#include "tests/writers/MpegSystems.h"
#include "tests/writers/OwnFormat.h"
#include "tests/writers/Rtp.h"

namespace {

using writers::ByteString;
using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

constexpr int kInterval = 40;              // ms, from stamp to stamp
constexpr int kJitter = 60;                // ms
constexpr int kEvent = 6000;               // when something happens to the camera or the player
constexpr int kFound = 2000;               // ms, after which all is well again
constexpr unsigned kSourceBuffer = 60000;  // bytes: some seconds

// What befalls one camera or its player. A field left at 0 or false means that it doesn't happen.
// The camera's gap and its new clock, the pause and the change of source all begin at kEvent; the
// stall lies before it and a late start ends at the time given.
struct Situation {
  const char* name;
  uint32_t format;
  int away = 0;              // ms without a picture
  int leap = 0;              // ms by which its clock is set
  bool begins_anew = false;  // its stamps do
  int pause = 0;             // ms
  int stall = 0;             // ms for which the application keeps a picture, over a second before
  int batch = 0;             // ms: what is taken in so long comes together, until another source follows
  int opened = 0;            // ms that it has sent when it is played
};

// Plans a whole view in advance: when each picture arrives, which stamp it bears and at which time
// the player should report it. Write then makes the bytes of one picture in the format of the
// situation. Nothing here waits; keeping to the times is up to the caller.
class LiveCamera {
 public:
  struct Picture {
    int sent;       // ms
    int64_t stamp;  // ms
    uint32_t time;  // with which it is shown
  };

  LiveCamera(const Situation& is, int length) : is_(is) {
    std::mt19937 random(1);
    int64_t clock = kFirstStamp;
    // What has to be taken off a stamp to get the time shown, so the first picture has time 0.
    int64_t shift = kFirstStamp;
    int arrived = 0;
    for (int time = 0; time < length; time += kInterval) {
      const bool happens = !has_happened_ && time >= kEvent;
      if (happens) {
        has_happened_ = true;
        // The pictures of the gap are never made: after 4000 ms away, the picture due at 6000
        // comes at 10000. The clock has run on meanwhile, unless it begins anew.
        time += is.away;
        clock += is.leap + is.away;
        if (is.begins_anew) {
          clock = 1000;
          // The time shown goes on one interval behind the last picture. With 5960 shown last, the
          // shift becomes 1000 - 5960 - 40 = -5000, and the new stamp 1000 is shown at 6000.
          shift = clock - pictures_.back().time - kInterval;
        }
      }
      // The jitter is larger than the interval, so a picture could overtake the one before. The
      // maximum keeps them in order: if one arrives at 95, the next can't come before 95.
      arrived = std::max(arrived, time + static_cast<int>(random() % (kJitter + 1)));
      // Everything up to the next full batch comes together: with batches of 1000 ms, a picture of
      // 1480 arrives at 2000.
      if (is.batch > 0 && !has_happened_) arrived = (time / is.batch + 1) * is.batch;
      pictures_.push_back({arrived, clock, static_cast<uint32_t>(clock - shift)});
      clock += kInterval;
    }
  }

  const std::vector<Picture>& Pictures() const { return pictures_; }

  std::vector<ByteString> Write(size_t number) {
    // The stored pictures are repeated endlessly. The repetition has to cover whole groups, or a
    // picture would follow others than those it was predicted from.
    const writers::ElementaryFrame& frame = frames_[number % kWholeGroups];
    // From milliseconds to the 90 kHz of MPEG and RTP stamps.
    const auto stamp = static_cast<uint64_t>(pictures_[number].stamp) * 90;
    const auto count = static_cast<uint32_t>(number);
    if (is_.format == kFormatOwn) {
      // The own format counts 64ths of a second, so an interval of 40 ms is 2.56 units and the
      // stamps are rounded. Delay allows for that.
      writers::OwnGroup group{count,
                              static_cast<uint32_t>(pictures_[number].stamp * 64 / 1000),
                              frame.type == 'I' ? 0x1001u : 0x1003u,
                              {{static_cast<uint16_t>(frame.type == 'I' ? 0x1003 : 0x1004), frame.data}}};
      group.width = 352;
      group.height = 288;
      const ByteString bytes = writers::WriteOwnGroup(group);
      // As they come from a socket.
      constexpr size_t kChunk = 1000;
      std::vector<ByteString> chunks;
      for (size_t at = 0; at < bytes.size(); at += kChunk) {
        chunks.emplace_back().Add(std::span(bytes).subspan(at, std::min(kChunk, bytes.size() - at)));
      }
      return chunks;
    }
    const writers::MakerInfo info{.width = 352, .height = 288};
    const ByteString device = writers::DeviceDescriptors(info);
    const ByteString video = writers::VideoDescriptor(info);
    if (is_.format == kFormatTransportStream) {
      writers::TransportStreamWriter writer(device, {{0x1B, 0xE0, 0x101, video}});
      writer.Pes(0x101, writers::WritePes(0xE0, frame.data, {.pts = stamp, .frame_end = true}));
      return {writer.Bytes()};
    }
    if (is_.format == kFormatProgramStream) {
      ByteString out = writers::WritePack(stamp, count);
      // The map goes in front of key frames, where a reader can start to decode.
      if (frame.type == 'I') out.Add(writers::WriteProgramMap(device, {{0x1B, 0xE0, 0, video}}));
      return {out.Add(writers::WritePes(0xE0, frame.data, {.pts = stamp, .frame_end = true}))};
    }
    constexpr uint8_t kCode[] = {0, 0, 1};
    std::vector<ByteString> packets;
    // One packet for each unit between start codes, without the code itself. When no further code
    // is found the search returns an empty range at the end; this sets the marker bit on the last
    // packet and ends the loop.
    for (auto code = std::ranges::search(frame.data, kCode); !code.empty();) {
      const auto unit = code.end();
      code = std::ranges::search(std::ranges::subrange(unit, frame.data.end()), kCode);
      writers::RtpPacket packet{96, static_cast<uint32_t>(stamp), code.empty(), ByteString(unit, code.begin())};
      packets.push_back(PacketsOf(writers::RtpWriter().Add(packet).Bytes())[0]);
      // Each packet comes from a new writer, which can't number them on. Bytes 2 and 3 of the RTP
      // header therefore get a count kept over all calls, so pictures sent as RTP have to be
      // written in order. It wraps at 65536 as the field does.
      ++sequence_;
      packets.back()[2] = static_cast<uint8_t>(sequence_ >> 8);
      packets.back()[3] = static_cast<uint8_t>(sequence_);
    }
    return packets;
  }

 private:
  // Times 90 this is 9000000000, more than 32 bits hold, so an RTP stamp begins with the
  // remainder, 410065408.
  static constexpr int kFirstStamp = 100000000;
  static constexpr size_t kWholeGroups = 48;

  // A copy, because some tests pass a temporary.
  const Situation is_;
  const std::vector<writers::ElementaryFrame> frames_ =
      writers::ReadElementaryStream(TEST_DATA_DIR "/player/plain.264");
  std::vector<Picture> pictures_;
  bool has_happened_ = false;
  uint16_t sequence_ = 0;
};

// One player fed by one camera, in real time. Run sends the pictures on the caller's thread while
// OnPicture notes what is shown and when; Delay compares both afterwards. The player keeps a
// pointer to this object, so it must not be moved.
class Viewer {
 public:
  Viewer(const Situation& is, int length) : is_(is), camera_(is, length), length_(length) {
    ByteString header = writers::WriteMediaHeader({static_cast<uint16_t>(is.format), 0x100});
    EXPECT_TRUE(Zelvo_OpenStream(player_.Port(), header.data(), static_cast<unsigned>(header.size()), kSourceBuffer));
    Zelvo_SetDisplayCallBackEx(player_.Port(), OnPicture, this);
  }

  void Run(Clock::time_point start) {
    start_ = start;
    bool plays = false;
    bool is_paused = false;
    // Without a pause it counts as already done, so the branch below isn't entered.
    bool was_paused = is_.pause == 0;
    const auto& pictures = camera_.Pictures();
    for (size_t i = 0; i < pictures.size(); ++i) {
      // Waits for a point in time and not for a span, so the time spent on sending doesn't add up.
      std::this_thread::sleep_until(start + milliseconds(pictures[i].sent));
      // A late start lets the source buffer fill up first, and pictures are refused until then.
      // Delay forgives that, as it looks at refusals from 2 seconds after kEvent on.
      if (!plays && pictures[i].sent >= is_.opened) plays = Zelvo_Play(player_.Port(), nullptr) == 1;
      if (!was_paused && pictures[i].sent >= kEvent) {
        Zelvo_Pause(player_.Port(), 1);
        is_paused = was_paused = true;
      }
      // The last batch arrives at kEvent at the latest, so this is the one step from the old
      // source to the next. What is left of the old one is thrown away.
      if (is_.batch > 0 && i > 0 && pictures[i - 1].sent <= kEvent && pictures[i].sent > kEvent) {
        Zelvo_ResetSourceBuffer(player_.Port());
      }
      // Pictures are sent throughout the pause. At the end of a long one the player has to cope
      // with a full buffer and with whatever was refused meanwhile.
      if (is_paused && pictures[i].sent >= kEvent + is_.pause) {
        Zelvo_Pause(player_.Port(), 0);
        is_paused = false;
      }
      bool taken = true;
      for (const ByteString& piece : camera_.Write(i)) {
        // All pieces are offered even after a refusal, as a live source would send them. The
        // picture counts as refused if one piece was.
        taken &= Zelvo_InputData(player_.Port(), piece.data(), static_cast<unsigned>(piece.size())) == 1;
      }
      if (!taken) refused_.push_back(pictures[i].sent);
    }
    // Half a second for the last pictures to be shown.
    std::this_thread::sleep_until(start + milliseconds(length_ + 500));
    Zelvo_Stop(player_.Port());
  }

  // The delay of the slowest picture in a hundred, in ms, once all should be well again. Nearly all must be shown then,
  // and none refused.
  double Delay() const {
    const auto counts = [&](int time) {
      // After a pause of 8000 ms this is from 16000 to 19000 ms in a view of 20000, or some 75
      // pictures. The last second is left out because its pictures may not have been shown in
      // time.
      return time >= kEvent + is_.away + is_.pause + kFound && time < length_ - 1000;
    };
    const auto& pictures = camera_.Pictures();
    std::vector<int> delays;
    // Matching goes forwards: a picture before the last match isn't considered again.
    size_t next = 0;
    for (const Seen& seen : shown_) {
      // The own format rounds times. Some come twice, where a clock was set back.
      size_t is = pictures.size();
      int64_t off = kInterval;
      // Pictures sent after the moment of display can't be the one shown.
      for (size_t i = next; i < pictures.size() && pictures[i].sent <= seen.at; ++i) {
        const int64_t distance = std::abs(int64_t{seen.time} - pictures[i].time);
        // Equal distances are let through, so the later of two pictures with the same time wins.
        // After a clock was set back by 5000 ms the times from 1000 to 5960 occur again, and what
        // is shown then belongs to the second run. More than an interval off is no match.
        if (distance > off) continue;
        is = i;
        off = distance;
      }
      if (is == pictures.size()) continue;
      next = is + 1;
      if (counts(pictures[is].sent)) delays.push_back(seen.at - pictures[is].sent);
    }
    const auto wanted = std::ranges::count_if(pictures, counts, &LiveCamera::Picture::sent);
    const bool is_refused = std::ranges::any_of(refused_, [](int time) { return time >= kEvent + kFound; });
    // The whole length as a delay is far above any limit, so the test fails when over 3 in 100 are
    // missing, however quick the others were.
    if (std::ssize(delays) < wanted * 97 / 100 || is_refused) return length_;
    std::ranges::sort(delays);
    // With 75 delays this is index 74, the slowest; with 175 it is index 173, and one outlier is
    // forgiven.
    return delays[delays.size() * 99 / 100];
  }

 private:
  struct Seen {
    uint32_t time;
    int at;
  };

  static void OnPicture(DISPLAY_INFO* picture) {
    Viewer& self = *static_cast<Viewer*>(picture->user);
    const auto at = static_cast<int>((Clock::now() - self.start_) / milliseconds(1));
    // Written without a lock, which requires that Delay isn't called before Run has stopped the
    // player.
    self.shown_.push_back({picture->time_stamp, at});
    constexpr int kBefore = 1500;  // ms
    // The stall ends at 4500 ms. With 4000 ms of it, the first picture shown at 500 or later is
    // held in the callback until then.
    const int until = kEvent - kBefore;
    if (at < until && at >= until - self.is_.stall) std::this_thread::sleep_for(milliseconds(until - at));
  }

  const Situation is_;
  LiveCamera camera_;
  const int length_;
  Clock::time_point start_ = Clock::now();
  std::vector<Seen> shown_;
  std::vector<int> refused_;
  // Declared last and so destroyed first, while the members that its callback uses still exist.
  Player player_;
};

TEST(LiveView, TimedFindsBackWhateverHappens) {
  // Long enough for the longest situation: 6000 + 8000 + 2000 ms pass before pictures count, and
  // the last 1000 don't.
  constexpr int kLength = 20000;
  constexpr Situation kSituations[] = {
      {.name = "away, and begins anew", .format = kFormatOwn, .away = 4000, .begins_anew = true},
      {.name = "away, and begins anew, RTP", .format = kFormatRtp, .away = 4000, .begins_anew = true},
      {.name = "clock set ahead", .format = kFormatTransportStream, .leap = 5000},
      {.name = "clock set back", .format = kFormatRtp, .leap = -5000},
      {.name = "a short pause", .format = kFormatProgramStream, .pause = 2000},
      {.name = "a long pause", .format = kFormatOwn, .pause = 8000},
      {.name = "a long pause, RTP", .format = kFormatRtp, .pause = 8000},
      {.name = "a pause behind a stall", .format = kFormatTransportStream, .pause = 8000, .stall = 4000},
      {.name = "played after its buffer was full", .format = kFormatOwn, .opened = kEvent},
      {.name = "played after its buffer was full, RTP", .format = kFormatRtp, .opened = kEvent},
      {.name = "another source behind one that sends by the second", .format = kFormatProgramStream, .batch = 1000},
  };
  std::string slowest;
  const auto measure = [&](double& ms) {
    // Held by pointers, because each player has the address of its Viewer.
    std::vector<std::unique_ptr<Viewer>> viewers;
    for (const Situation& is : kSituations) viewers.push_back(std::make_unique<Viewer>(is, kLength));
    std::vector<std::thread> threads;
    // One start for all, so the events of the different cameras fall together and load the machine
    // at once.
    const auto start = Clock::now();
    for (auto& viewer : viewers) threads.emplace_back([&viewer, start] { viewer->Run(start); });
    for (std::thread& thread : threads) thread.join();
    ms = 0;
    for (size_t i = 0; i < viewers.size(); ++i) {
      const double delay = viewers[i]->Delay();
      if (delay > ms) slowest = kSituations[i].name;
      ms = std::max(ms, delay);
    }
  };
  EXPECT_TRUE(KeepsBelow(500, measure)) << slowest;
}

// A recorder's fast play. Where no others came before them, key frames are a recording with a picture now and then.
TEST(LiveView, TimedFollowsKeyFramesAloneBehindOthers) {
  // A group has 12 pictures, so every 36th is a key frame, also where the camera repeats its 48
  // stored ones.
  constexpr int kStep = 36;  // pictures from one that is sent to the next
  constexpr int kSent = 40;
  for (const bool is_fast_play : {false, true}) {
    SCOPED_TRACE(is_fast_play);
    // The limit stands for 10 of the 40 pictures, at 36 * 40 = 1440 ms each. In fast play it
    // bounds the pictures that are missing, and otherwise those that are shown.
    EXPECT_TRUE(KeepsBelow(kSent / 4 * kStep * kInterval, [&](double& ms) {
      LiveCamera recorder({.name = "", .format = kFormatProgramStream}, (kSent + 1) * kStep * kInterval);
      const ByteString header = writers::WriteMediaHeader({kFormatProgramStream, 0x100});
      Player player;
      const int port = player.Port();
      ASSERT_TRUE(Zelvo_OpenStream(port, header.data(), static_cast<unsigned>(header.size()), 1 << 20));
      player.Watch();
      ASSERT_TRUE(Zelvo_Play(port, nullptr));
      const auto push = [&](int number, int rest) {
        const ByteString piece = recorder.Write(static_cast<size_t>(number))[0];
        EXPECT_TRUE(Zelvo_InputData(port, piece.data(), static_cast<unsigned>(piece.size())));
        std::this_thread::sleep_for(milliseconds(rest));
      };
      // A stretch of ordinary pictures at their pace comes first in fast play alone. What was
      // shown of it is then discarded.
      for (int i = 0; is_fast_play && i < kStep; ++i) push(i, kInterval);
      player.TakeShown();
      // The key frames come 30 ms apart but are stamped 1440 ms apart: 1.2 seconds of sending
      // cover 57.6 seconds. As a recording at its own pace, hardly any would be shown by the end.
      for (int i = 1; i <= kSent; ++i) push(i * kStep, 30);
      const auto shown = static_cast<double>(player.TakeShown().size());
      ms = (is_fast_play ? kSent - shown : shown) * kStep * kInterval;
    }));
  }
}

// Many applications push recordings as fast as they are taken, and never say that they are none of a camera. How much
// is left out, in ms.
void PushRecording(uint32_t format, double& ms) {
  constexpr int kLength = 8000;
  LiveCamera recorder({.name = "", .format = format}, kLength);
  const ByteString header = writers::WriteMediaHeader({static_cast<uint16_t>(format), 0x100});
  Player player;
  const int port = player.Port();
  ASSERT_TRUE(Zelvo_OpenStream(port, header.data(), static_cast<unsigned>(header.size()), kSourceBuffer));
  player.Watch();
  ASSERT_TRUE(Zelvo_Play(port, nullptr));
  // Pauses after 2 seconds, steps three pictures on by hand and resumes, while the data goes on
  // being pushed. Started after the checks that can leave the function early, as a thread has to
  // be joined before it is destroyed.
  std::thread steps([port] {
    std::this_thread::sleep_for(milliseconds(2000));
    Zelvo_Pause(port, 1);
    for (int i = 0; i < 3; ++i) {
      std::this_thread::sleep_for(milliseconds(300));
      Zelvo_OneByOne(port);
    }
    Zelvo_Play(port, nullptr);
  });
  for (size_t i = 0; i < recorder.Pictures().size(); ++i) {
    for (const ByteString& piece : recorder.Write(i)) {
      // A refused piece is offered again until it is taken, so the full buffer sets the pace and
      // nothing is lost on the way in.
      EXPECT_TRUE(WaitFor([&] { return Zelvo_InputData(port, piece.data(), static_cast<unsigned>(piece.size())); }));
    }
  }
  steps.join();
  Zelvo_InputData(port, nullptr, ZELVO_END_OF_STREAM);
  ASSERT_TRUE(player.WaitForEnd());
  const std::vector<Shown> shown = player.TakeShown();
  // 8000 ms are 200 pictures, and each missing one costs 40.
  ms = kLength - static_cast<double>(shown.size()) * kInterval;
  const auto lasted = std::chrono::duration<double, std::milli>(shown.back().at - shown.front().at).count();
  // All pictures shown but too quickly is a failure as well. The pause makes the play longer and
  // so can't cause one.
  ms = std::max(ms, kLength - lasted);
}

TEST(LiveView, TimedShowsAllOfARecordingAtItsPace) {
  constexpr uint32_t kFormats[] = {kFormatOwn, kFormatProgramStream, kFormatTransportStream, kFormatRtp};
  EXPECT_TRUE(KeepsBelow(300, [&](double& ms) {
    // One element for each thread, so they need no lock.
    double most[std::size(kFormats)] = {};
    std::vector<std::thread> threads;
    for (size_t i = 0; i < std::size(kFormats); ++i) {
      threads.emplace_back([&, i] { PushRecording(kFormats[i], most[i]); });
    }
    for (std::thread& thread : threads) thread.join();
    ms = std::ranges::max(most);
  }));
}

// A client's remote playback: the groups come from the last to the first, and then forwards again. The first time it
// isn't known as a recording yet.
TEST(LiveView, TimedGoesOnAtItsPaceBehindReversePlay) {
  constexpr int kGroup = 12;  // pictures
  // Starts in the middle of the recording, which leaves 100 groups to go back through.
  constexpr int kFirst = 100 * kGroup;
  constexpr int kWaiting = 100000;  // bytes
  constexpr int kBriefly = 300, kBack = 6000, kPlayed = 2000;
  EXPECT_TRUE(KeepsBelow(kPlayed / 2, [&](double& ms) {
    LiveCamera recorder({.name = "", .format = kFormatProgramStream}, 2 * kFirst * kInterval);
    const ByteString header = writers::WriteMediaHeader({kFormatProgramStream, 0x100});
    Player player;
    const int port = player.Port();
    ASSERT_TRUE(Zelvo_OpenStream(port, header.data(), static_cast<unsigned>(header.size()), 1 << 20));
    player.Watch();
    const auto play = [&](int step, int time) {
      // Feeding goes on at the group that holds the picture now played, not where the last feeding
      // ended: 300 ms are 7 pictures, and 1207 goes down to 1200.
      int next = (kFirst + Zelvo_GetPlayedTimeEx(port) / kInterval) / kGroup * kGroup;
      for (const auto end = Clock::now() + milliseconds(time); Clock::now() < end;) {
        // Little is kept waiting, so that a turn doesn't have to play off much of the old
        // direction. A piece that isn't due or is refused is tried again 5 ms later, since the
        // number hasn't moved on.
        const bool is_due = Zelvo_GetSourceBufferRemain(port) < kWaiting;
        const ByteString piece = is_due ? recorder.Write(static_cast<size_t>(next))[0] : ByteString();
        if (!is_due || !Zelvo_InputData(port, piece.data(), static_cast<unsigned>(piece.size()))) {
          std::this_thread::sleep_for(milliseconds(5));
        } else if (++next % kGroup == 0) {
          // Forwards this adds nothing. Backwards it takes off two groups: after 1200 to 1211 the
          // number stands at 1212 and goes to 1188, the start of the group before.
          next += (step - 1) * kGroup;
        }
      }
    };
    ASSERT_TRUE(Zelvo_Play(port, nullptr));
    play(1, kBriefly);
    double most = 0;
    for (int turn = 0; turn < 2; ++turn) {
      ASSERT_TRUE(Zelvo_ReversePlay(port));
      play(-1, kBack);
      ASSERT_TRUE(Zelvo_Play(port, nullptr));
      player.TakeShown();
      play(1, kPlayed);
      // 2000 ms should show 50 pictures. Too many count as much as too few, and the limit of 1000
      // ms allows for fewer than 25 either way.
      most = std::max(most, std::abs(static_cast<double>(player.TakeShown().size()) * kInterval - kPlayed));
    }
    ms = most;
  }));
}

}  // namespace
