// Measures whole players, who hand out the pictures of a recording without showing them.
//   bench_player FILE [--twin FILE] [speed] [many [PLAYERS]] [engine] [input]      without a name: all of them
// FILE is in a container that can be pushed; 10 s of 1080p25 are a good measure. Pictures and processor time are put
// beside those of ffmpeg where it is installed; the twin holds the same pictures in a form that ffmpeg can read.
#include <Zelvoctl.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <functional>
#include <iterator>
#include <numeric>
#include <optional>
#include <ranges>
#include <string_view>
#include <thread>
#include <tuple>
#include <utility>
#include <vector>

#include "bench/codec_time.h"
#include "bench/ffmpeg.h"
#include "bench/seconds.h"

namespace {

using namespace std::chrono_literals;
using Bytes = std::vector<unsigned char>;

constexpr unsigned kSourceBuffer = 2 << 20;
constexpr unsigned kChunk = 16 << 10;
// The first 40 bytes go to Zelvo_OpenStream as the header, so main refuses a recording that is
// shorter.
constexpr size_t kMediaHeader = 40;

// Players keep a reference to data, so a recording has to outlive them. The twin is the file
// itself unless --twin names another; its default reads path, which therefore has to stay declared
// before it.
struct Recording {
  const char* path;
  Bytes data;
  const char* twin = path;
  size_t players = 16;  // that play it at once
};

// Seconds: since some moment, or between two.
struct Times {
  double clock = 0;
  // Of the whole process with all its threads, so two players that run at once can't be told apart
  // by it.
  double processor = 0;
  double codec = 0;

  static Times Now() { return {Seconds(CLOCK_MONOTONIC), Seconds(CLOCK_PROCESS_CPUTIME_ID), CodecSeconds()}; }
  Times Elapsed() const {
    const Times now = Now();
    return {now.clock - clock, now.processor - processor, now.codec - codec};
  }
  // What is left of the processor time without the codec, as a share of one core: 0.5 s of which
  // the codec took 0.4 s, within 2 s by the clock, are 5 percent.
  double EnginePercent() const { return 100 * (processor - codec) / clock; }
};

class Player {
 public:
  // kFile lets the player read the path itself. The others are fed by Push: kPushed in stream mode
  // 1, kLive in mode 0 at the pace of the recording, and kWithoutClock in mode 0 as fast as data
  // is taken.
  enum class Way { kFile, kPushed, kLive, kWithoutClock };
  // Where the pictures are counted.
  enum class Callback { kDisplay, kDecode };

  // Opens the source, sets the callbacks and only then starts to play, so that no picture or end
  // is missed. A file counts as pushed from the start, which turns Push into a no-op. A failure
  // ends the whole program, so there is no half-open player to deal with.
  Player(const Recording& recording, Way way, Callback callback = Callback::kDisplay, unsigned buffer = kSourceBuffer)
      : data_(recording.data), rate_(way == Way::kLive ? BytesASecond(recording) : 0), is_pushed_(way == Way::kFile) {
    const bool paced = way != Way::kWithoutClock;
    const bool opened =
        Zelvo_GetPort(&port_) && (way == Way::kFile ? Zelvo_OpenFile(port_, recording.path)
                                                    : Zelvo_SetStreamOpenMode(port_, way == Way::kPushed ? 1 : 0) &&
                                                          Zelvo_OpenStream(port_, data_.data(), kMediaHeader, buffer));
    const bool counts = callback == Callback::kDisplay
                            ? Zelvo_SetDisplayCallBackEx(port_, Shown, this)
                            : Zelvo_SetDecCBStream(port_, 1) && Zelvo_SetDecCallBackMend(port_, Decoded, this);
    if (!opened || !counts || !(paced || Zelvo_SetDisplayBuf(port_, 1)) ||
        !Zelvo_SetFileEndCallback(port_, End, this) || !Zelvo_Play(port_, nullptr)) {
      std::fprintf(stderr, "cannot play %s\n", recording.path);
      std::exit(1);
    }
  }
  ~Player() { Zelvo_FreePort(port_); }

  int Port() const { return port_; }
  bool HasEnded() const { return ended_; }
  int Pictures() const { return pictures_; }
  double ShownSeconds() const { return shown_ms_ / 1000.0; }

  // As much as there is room for; of a live stream what a camera would have sent by now.
  void Push() {
    // With 500000 bytes a second, 50000 are due after 0.1 s. Chunks of 16384 go out as long as at_
    // is below that, so four of them bring it to 65536. A rate of 0 sets no limit.
    const double due = rate_ * (Seconds(CLOCK_MONOTONIC) - start_);
    while (!is_pushed_ && (rate_ == 0 || static_cast<double>(at_) < due)) {
      const auto size = static_cast<unsigned>(std::min<size_t>(kChunk, data_.size() - at_));
      // A refused chunk ends the turn with at_ where it was, so the next Push offers the same
      // bytes again.
      if (!Zelvo_InputData(port_, &data_[at_], size)) return;
      at_ += size;
      if (at_ == data_.size()) is_pushed_ = Zelvo_InputData(port_, nullptr, 0xFFFFFFFF);
    }
  }
  // Pushes before each look at the condition, so data is on its way before the first nap. The end
  // of the recording stops the loop too, even where enough never comes true.
  void PlayUntil(const std::function<bool()>& enough, std::chrono::milliseconds nap) {
    for (Push(); !ended_ && !enough(); Push()) std::this_thread::sleep_for(nap);
  }

 private:
  static double BytesASecond(const Recording& recording) {
    // Opens the recording as a file just to ask for its length. The temporary player lives until
    // the end of this statement, so its port is still valid in the call. As a kFile player it has
    // a rate of 0 and doesn't come back here. A length of 0 s counts as 1, against a division by
    // zero.
    const int seconds = Zelvo_GetFileTime(Player(recording, Way::kFile).Port());
    return static_cast<double>(recording.data.size()) / std::max(seconds, 1);
  }
  static void Shown(DISPLAY_INFO* picture) {
    auto* self = static_cast<Player*>(picture->user);
    // The time is stored before the picture is counted, so whoever sees a count above 0 also finds
    // the time of a picture. Many relies on that.
    self->shown_ms_ = picture->time_stamp;
    ++self->pictures_;
  }
  static void Decoded(int, char*, int, FRAME_INFO*, void* user, int) { ++static_cast<Player*>(user)->pictures_; }
  static void End(int, void* user) { static_cast<Player*>(user)->ended_ = true; }

  const Bytes& data_;
  const double rate_;
  // Initialized after rate_, in the order of declaration. The time that BytesASecond takes to open
  // its player is thus not counted as time in which a camera has sent.
  const double start_ = Seconds(CLOCK_MONOTONIC);
  size_t at_ = 0;
  int port_ = 0;
  bool is_pushed_;
  // Atomic because the callbacks may come on threads of the player while the benchmark reads
  // these.
  std::atomic<int> pictures_ = 0;
  std::atomic<uint32_t> shown_ms_ = 0;
  std::atomic<bool> ended_ = false;
};

// For PlayUntil, to play on to the end of the recording.
bool Never() {
  return false;
}

// Decodes the whole recording three times, with ffmpeg in between. Both rates are worked out from
// the player's own count of pictures, so the twin has to hold just as many.
void Speed(const Recording& recording) {
  constexpr int kRounds = 3;
  std::optional<Times> ours, theirs;
  const auto keep_best = [](std::optional<Times>& best, const std::optional<Times>& round) {
    // Clock and processor time are each the least of all rounds, and may come from different ones.
    // The first round is taken over as it is, and a round without a result changes nothing.
    if (best && round) best = {std::min(best->clock, round->clock), std::min(best->processor, round->processor)};
    if (!best) best = round;
  };
  int pictures = 0;
  // In turn, so that both meet the same machine.
  for (int round = 0; round < kRounds; ++round) {
    {
      // Taken before the player exists, so opening counts in the time. Elapsed is read while the
      // player still lives, so freeing the port doesn't.
      const Times start = Times::Now();
      Player player(recording, Player::Way::kWithoutClock, Player::Callback::kDecode);
      player.PlayUntil(Never, 5ms);
      keep_best(ours, start.Elapsed());
      pictures = player.Pictures();
    }
    if (const auto took = TimeFfmpeg(recording.twin, 1)) keep_best(theirs, Times{took->clock, took->processor});
  }
  std::printf("%d pictures without a clock, best of %d rounds\n", pictures, kRounds);
  const auto print = [&](const char* name, const Times& took) {
    std::printf("  %-8s %6.1f in a second, %5.2f ms of processor time each\n", name, pictures / took.clock,
                took.processor * 1000 / pictures);
  };
  print("player", *ours);
  // Empty when no round of ffmpeg gave a time; then there is nothing to compare.
  if (!theirs) return;
  print("ffmpeg", *theirs);
  // Times are divided the other way round than rates: 3 s of ffmpeg against 2 s of the player make
  // it 1.50 times as fast.
  std::printf("  the player is %.2f times as fast by processor time, %.2f by the clock\n",
              theirs->processor / ours->processor, theirs->clock / ours->clock);
}

double ResidentMiB() {
  size_t mapped = 0, resident = 0;
  // The first two numbers in statm are the mapped and the resident size in pages. With pages of
  // 4096 bytes, 25600 resident ones are 100 MiB.
  std::ifstream("/proc/self/statm") >> mapped >> resident;
  return static_cast<double>(resident) * getpagesize() / (1 << 20);
}

// A player keeps its pace while the time of the picture on its screen follows the clock.
void Many(const Recording& recording) {
  constexpr double kMostLag = 0.2;  // seconds
  struct Watched {
    std::optional<Player> player;
    std::optional<double> origin;  // of its stream, by the clock
    double lag = 0;
  };
  // The recording is in memory already, so its bytes don't count for the players.
  const double before = ResidentMiB();
  double resident = before;
  const Times start = Times::Now();
  // Made at its full size at once and filled in place: a player can't be moved, since its
  // callbacks hold its address.
  std::vector<Watched> all(recording.players);
  for (Watched& one : all) one.player.emplace(recording, Player::Way::kPushed);
  // Each pass clears the flag, and a player that hasn't ended sets it again. The loop is over
  // after a pass that found them all at their end.
  for (bool playing = true; std::exchange(playing, false); std::this_thread::sleep_for(40ms)) {
    for (auto& [player, origin, lag] : all) {
      if (player->HasEnded()) continue;
      playing = true;
      player->Push();
      if (player->Pictures() == 0) continue;
      // The moment by the clock at which the stream would have been at 0. A picture of 0.00 s seen
      // at 100.00 gives 100.00, one of 1.00 s seen at 101.15 gives 100.15, which is a lag of 0.15
      // s. The smallest value so far is the origin, so a slow start alone is no lag.
      const double now = Seconds(CLOCK_MONOTONIC) - player->ShownSeconds();
      origin = std::min(origin.value_or(now), now);
      lag = std::max(lag, now - *origin);
    }
    // Sampled once in a pass, so a peak between two passes can go unseen.
    resident = std::max(resident, ResidentMiB());
  }
  const Times took = start.Elapsed();
  const auto pictures = std::views::transform(all, [](const Watched& one) { return one.player->Pictures(); });
  const auto lags = std::views::transform(all, &Watched::lag);
  const auto players = static_cast<double>(all.size());
  std::printf("%zu players: %.1f pictures shown in a second each, %.2f s of processor time, %.2f cores\n", all.size(),
              std::accumulate(pictures.begin(), pictures.end(), 0) / took.clock / players, took.processor,
              took.processor / took.clock);
  std::printf("  %.1f MiB resident each at the most, with %u of them for the pushed stream\n",
              (resident - before) / players, kSourceBuffer >> 20);
  // A small lag isn't enough: a player that shows nothing keeps a lag of 0. So all must also have
  // shown equally many pictures, and more than none.
  const auto [fewest, most] = std::ranges::minmax(pictures);
  const auto kept = std::ranges::count_if(lags, [](double lag) { return lag <= kMostLag; });
  std::printf("  %s: %td were never more than %.1f s behind, the worst %.2f s; %d to %d pictures each\n",
              kept == std::ssize(all) && fewest == most && most > 0 ? "all kept their pace" : "NOT all kept their pace",
              kept, kMostLag, std::ranges::max(lags), fewest, most);
}

// Takes 2.5 s and measures the whole process, so there should be one player only, and nobody
// pushes to it meanwhile.
double IdlePercent() {
  std::this_thread::sleep_for(500ms);  // until the queues are full
  const Times start = Times::Now();
  std::this_thread::sleep_for(2s);
  return start.Elapsed().EnginePercent();
}

void Engine(const Recording& recording) {
  constexpr int kWarm = 25;  // pictures, until every buffer has been used
  int port = 0;
  // Tried here first because a Player that can't open its file would end the program. A recording
  // that can't be opened by its path just leaves this measure out.
  const bool opens = Zelvo_GetPort(&port) && Zelvo_OpenFile(port, recording.path);
  Zelvo_FreePort(port);
  if (!opens) return;
  std::printf("one player without its codec, in %% of a core\n");
  using enum Player::Way;
  using enum Player::Callback;
  const std::tuple<const char*, Player::Way, Player::Callback> ways[] = {{"file", kFile, kDisplay},
                                                                         {"pushed", kPushed, kDisplay},
                                                                         {"live", kLive, kDisplay},
                                                                         {"live, decode callback", kLive, kDecode}};
  for (const auto& [name, way, callback] : ways) {
    const auto warm_up = [](Player& player) { player.PlayUntil([&] { return player.Pictures() >= kWarm; }, 40ms); };
    double paused;
    {
      Player player(recording, way, callback);
      warm_up(player);
      Zelvo_Pause(player.Port(), 1);
      paused = IdlePercent();
    }
    Player player(recording, way, callback);
    warm_up(player);
    const Times start = Times::Now();
    player.PlayUntil(Never, 40ms);
    // Fixed before the line is printed, since IdlePercent among the arguments sleeps for 2.5 s.
    // The player is still there then, at its end.
    const Times took = start.Elapsed();
    std::printf("  %-22s playing %.2f (the codec %.1f), paused %.2f, at the end %.2f\n", name, took.EnginePercent(),
                100 * took.codec / took.clock, paused, IdlePercent());
  }
}

// Into a paused player with room for all of it, and into plain memory of that size.
void Input(const Recording& recording) {
  constexpr size_t kAll = 64 << 20;
  // Whole chunks only; what is left at the end of the recording isn't used, and less than 16 KiB
  // leaves nothing to measure.
  const size_t chunks = recording.data.size() / kChunk;
  if (chunks == 0) return;
  // Time of this thread alone, so neither the player's threads nor waiting count. One refused
  // chunk makes the rate 0, as a partial run would say nothing.
  const auto rate = [&](const std::function<bool(const unsigned char*, size_t)>& take) {
    const double start = Seconds(CLOCK_THREAD_CPUTIME_ID);
    for (size_t at = 0; at < kAll; at += kChunk) {
      // Goes round the recording until 64 MiB are through, in 4096 calls: with 100 chunks, call
      // 150 takes chunk 50 again.
      if (!take(&recording.data[at / kChunk % chunks * kChunk], at)) return 0.0;
    }
    return kAll / (Seconds(CLOCK_THREAD_CPUTIME_ID) - start) / 1e9;
  };
  const auto pushed = [&](Player::Way way) {
    // Room for the 64 MiB and for the chunks pushed beforehand, which are no more than the
    // recording or 2 MiB. The sum stays within 96 MiB and fits an unsigned.
    Player player(recording, way, Player::Callback::kDisplay,
                  static_cast<unsigned>(kAll + std::min<size_t>(recording.data.size(), kAll / 2)));
    const int port = player.Port();
    // A stream without a header has to show its format first.
    for (size_t i = 0; i < std::min<size_t>(chunks, kSourceBuffer / kChunk); ++i) {
      Zelvo_InputData(port, &recording.data[i * kChunk], kChunk);
    }
    Zelvo_Pause(port, 1);
    return rate([&](const unsigned char* chunk, size_t) { return Zelvo_InputData(port, chunk, kChunk) == 1; });
  };
  // Filling the memory touches its pages, so memcpy isn't charged for the faults of a first use.
  Bytes memory(kAll, 1);
  const double copied = rate([&](const unsigned char* chunk, size_t at) {
    std::memcpy(&memory[at], chunk, kChunk);
    return memory[at] == *chunk;
  });
  // kWithoutClock opens the stream in the same mode as kLive, but needs no length of the recording
  // for a pace.
  std::printf("chunks of %u KiB, in GB/s: Zelvo_InputData %.1f, of a live stream %.1f, memcpy %.1f\n", kChunk >> 10,
              pushed(Player::Way::kPushed), pushed(Player::Way::kWithoutClock), copied);
}

}  // namespace

int main(int argc, char** argv) {
  // Without a name, or with one that can't be opened, the data stays empty and the usage is
  // printed.
  std::ifstream file(argc > 1 ? argv[1] : "", std::ios::binary);
  Recording recording{argv[1], {std::istreambuf_iterator<char>(file), {}}};
  if (recording.data.size() < kMediaHeader) {
    std::fprintf(stderr, "usage: bench_player FILE [--twin FILE] [speed] [many [PLAYERS]] [engine] [input]\n");
    return 2;
  }
  char** names = argv + 2;
  // More than three arguments make sure that a name follows --twin.
  if (argc > 3 && names[0] == std::string_view("--twin")) {
    recording.twin = names[1];
    names += 2;
  }
  char** const many = std::find(names, argv + argc, std::string_view("many"));
  // Only a positive number behind the word is taken as PLAYERS; in "many engine" atoi gives 0, and
  // the 16 stay.
  if (argv + argc - many > 1 && std::atoi(many[1]) > 0) recording.players = std::strtoul(many[1], nullptr, 10);
  const std::pair<std::string_view, void (*)(const Recording&)> measures[] = {
      {"speed", Speed}, {"many", Many}, {"engine", Engine}, {"input", Input}};
  // They run in the order of this table, whatever the order on the command line.
  for (const auto& [name, measure] : measures) {
    if (names == argv + argc || std::find(names, argv + argc, name) != argv + argc) measure(recording);
  }
}
