// Measures when a player shows its pictures. The status is 1 when a limit is missed.
//   bench_clock FILE [SECONDS]    each run lasts that long (10), or to the end of the file
#include <Zelvoctl.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

namespace {

using std::chrono::milliseconds;

constexpr double kOnTime = 15;  // ms
constexpr double kShareOnTime = 0.95;
// Milliseconds too, like the next one.
constexpr double kMostDrift = 20;
constexpr double kMostApart = 20;

double Now() {
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

// The copy is sorted, so the caller's order stays. The position is rounded down: of 5 values, a
// share of 0.95 gives 3.8 and so the fourth smallest, and 1 gives the largest. There must be at
// least one value, or size() - 1 wraps.
double Quantile(std::vector<double> values, double share) {
  std::sort(values.begin(), values.end());
  return values[static_cast<size_t>(share * static_cast<double>(values.size() - 1))];
}

struct Shown {
  double time_stamp;
  double at;
};

class Player {
 public:
  explicit Player(const char* path) {
    // The chain ends at the first call that fails; opened_ then stays false and Play refuses.
    opened_ = Zelvo_GetPort(&port_) && Zelvo_OpenFile(port_, path) && Zelvo_SetDisplayCallBackEx(port_, Show, this) &&
              Zelvo_SetFileEndCallback(port_, End, this);
  }
  // The body runs before the members are destroyed, so the port goes while mutex_ and shown_,
  // which Show reaches through the user pointer, still exist.
  ~Player() { Zelvo_FreePort(port_); }

  int Port() const { return port_; }
  bool Play() { return opened_ && Zelvo_Play(port_, nullptr); }
  // Looks every 20 ms, so the end of the file cuts the wait short, and a wait may last a little
  // longer than asked.
  void Wait(double ms) const {
    for (const double end = Now() + ms; !ended_ && Now() < end;) std::this_thread::sleep_for(milliseconds(20));
  }
  // Leaves an empty list behind: a call whose result is dropped discards what was shown so far.
  std::vector<Shown> TakeShown() {
    std::lock_guard lock(mutex_);
    return std::exchange(shown_, {});
  }

 private:
  static void Show(DISPLAY_INFO* picture) {
    // The time is taken before the lock, so that waiting for the mutex doesn't make a picture look
    // late.
    const Shown shown = {static_cast<double>(picture->time_stamp), Now()};
    Player& player = *static_cast<Player*>(picture->user);
    std::lock_guard lock(player.mutex_);
    player.shown_.push_back(shown);
  }
  static void End(int, void* user) { static_cast<Player*>(user)->ended_ = true; }

  int port_ = -1;
  bool opened_ = false;
  std::atomic<bool> ended_ = false;
  std::mutex mutex_;
  std::vector<Shown> shown_;
};

// The first picture that counts says when all others are due.
bool MeasureSpeed(const char* path, double speed, double ms) {
  Player player(path);
  bool plays = player.Play();
  player.Wait(300);
  // Each call is counted as a factor of 2: speed 4 takes two calls of Zelvo_Fast, 0.25 two of
  // Zelvo_Slow, and 1 none.
  for (double at = 1; at < speed; at *= 2) plays = plays && Zelvo_Fast(player.Port());
  for (double at = 1; at > speed; at /= 2) plays = plays && Zelvo_Slow(player.Port());
  // One picture may still be on its way at the speed before.
  player.Wait(20);
  player.TakeShown();
  player.Wait(ms);
  const std::vector<Shown> shown = player.TakeShown();
  if (!plays || shown.size() < 4) {
    std::printf("speed %4g: too few pictures\n", speed);
    return false;
  }

  std::vector<double> late, off, steps;
  for (size_t i = 0; i < shown.size(); ++i) {
    // Positive when late, negative when early. At speed 2 a picture stamped 80 ms after the first
    // is due 40 ms after it; shown after 43 ms, it is 3 ms late.
    late.push_back(shown[i].at - shown[0].at - (shown[i].time_stamp - shown[0].time_stamp) / speed);
    off.push_back(std::abs(late.back()));
    if (i > 0) steps.push_back(shown[i].time_stamp - shown[i - 1].time_stamp);
  }
  // A picture that was left out isn't on time.
  const double step = std::max(Quantile(steps, 0.5), 1.0);
  double left_out = 0;
  // With steps of 40, 40 and 120 the median is 40, and the last one counts 120 / 40 - 1 = 2
  // pictures left out. A step of zero or backwards counts none.
  for (const double by : steps) left_out += std::max(std::round(by / step) - 1, 0.0);
  const auto on_time = std::count_if(off.begin(), off.end(), [](double by) { return by <= kOnTime; });
  // With 90 on time among 95 shown and 5 left out, the share is 90 / 100, which misses the limit.
  const double share = static_cast<double>(on_time) / (static_cast<double>(shown.size()) + left_out);
  const auto tenth = std::ssize(late) / 10 + 1;
  // Compares the median lateness of the last tenth with that of the first, so single late pictures
  // hardly matter. The + 1 keeps both parts from being empty: 4 pictures give one at each end.
  const double drift =
      Quantile({late.end() - tenth, late.end()}, 0.5) - Quantile({late.begin(), late.begin() + tenth}, 0.5);
  const bool good = share >= kShareOnTime && std::abs(drift) < kMostDrift;
  std::printf(
      "speed %4g: %4zu pictures in %4.1f s, %.0f left out; %5.1f %% within %g ms (worst %.1f); drift %+.1f ms%s\n",
      speed, shown.size(), (shown.back().at - shown[0].at) / 1000, left_out, share * 100, kOnTime, Quantile(off, 1),
      drift, good ? "" : "  MISSED");
  return good;
}

// The second one starts later, so that only the group can bring them together.
bool MeasureGroup(const char* path, double ms) {
  Player first(path), second(path);
  // Both join before either plays. A refusal isn't a missed limit, hence true.
  if (!Zelvo_SetSycGroup(first.Port(), 0) || !Zelvo_SetSycGroup(second.Port(), 0)) {
    std::printf("group: not for this file\n");
    return true;
  }
  bool plays = first.Play();
  first.Wait(150);
  plays = plays && second.Play();
  first.Wait(1000);
  // Only the first player's early pictures are dropped. The second's may stay, because only time
  // stamps found in both lists are compared.
  first.TakeShown();
  first.Wait(ms);
  std::map<double, double> shown_at;
  for (const Shown& picture : second.TakeShown()) shown_at[picture.time_stamp] = picture.at;
  std::vector<double> apart;
  for (const Shown& picture : first.TakeShown()) {
    const auto same = shown_at.find(picture.time_stamp);
    if (same != shown_at.end()) apart.push_back(std::abs(same->second - picture.at));
  }
  if (!plays || apart.empty()) {
    std::printf("group: too few pictures\n");
    return false;
  }
  ZELVO_SYSTEM_TIME time = {};
  // Without a recording time the distances aren't judged, and the run doesn't count as missed.
  if (!Zelvo_GetSystemTime(first.Port(), &time) || time.month == 0) {
    std::printf("group: the file doesn't say when it was recorded\n");
    return true;
  }
  const bool good = Quantile(apart, kShareOnTime) <= kMostApart;
  std::printf("group:      %4zu pictures; apart by %.1f ms in the median, 95 %% within %.1f, worst %.1f%s\n",
              apart.size(), Quantile(apart, 0.5), Quantile(apart, kShareOnTime), Quantile(apart, 1),
              good ? "" : "  MISSED");
  return good;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 2) {
    std::fprintf(stderr, "usage: bench_clock FILE [SECONDS]\n");
    return 2;
  }
  const double ms = 1000 * (argc > 2 ? std::atof(argv[2]) : 10);
  bool good = true;
  // &= still calls the function after a miss, so every speed gets its line of output.
  for (const double speed : {0.25, 1.0, 2.0, 4.0}) good &= MeasureSpeed(argv[1], speed, ms);
  good &= MeasureGroup(argv[1], ms);
  return good ? 0 : 1;
}
