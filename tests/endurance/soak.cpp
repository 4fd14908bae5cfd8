// Players that open, play, seek, change speed, stop and close at random, while their callbacks call back.
//   soak SECONDS PLAYERS FILE...
// Ends with 0 when every call returned in time, and threads and memory went back to where they began.
#include <Zelvoctl.h>

#include <algorithm>
#include <atomic>
#include <fstream>
#include <iterator>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "tests/endurance/Watchdog.h"

namespace {

using Clock = std::chrono::steady_clock;

std::atomic<long> g_calls = 0, g_pictures = 0, g_opened = 0;

long Status(const char* field) {
  std::ifstream status("/proc/self/status");
  for (std::string line; std::getline(status, line);) {
    if (line.starts_with(field)) return std::atol(line.c_str() + line.find_first_of("0123456789"));
  }
  return 0;
}

// What an application does from inside callbacks: ask, and now and then control.
void CallBack(int port) {
  static thread_local std::minstd_rand random(std::random_device{}());
  switch (random() % 12) {
    case 0:
      Zelvo_GetPlayedTimeEx(port);
      break;
    case 1:
      Zelvo_GetCurrentFrameNum(port);
      break;
    case 2:
      Zelvo_SetPlayPos(port, 0.3f);
      break;
    case 3:
      Zelvo_Fast(port);
      break;
    case 4:
      Zelvo_Stop(port);
      break;
    case 5:
      Zelvo_CloseFile(port);
      break;
    case 6:
      Zelvo_Pause(port, 1);
      break;
    default:
      break;
  }
}

class Player {
 public:
  Player(const std::vector<std::string>& files, unsigned seed) : files_(files), random_(seed) {}

  void Run(Clock::time_point end) {
    while (Clock::now() < end) {
      int port = 0;
      if (!Watch("GetPort", [&] { return Zelvo_GetPort(&port); })) continue;
      const bool stream = random_() % 3 == 0;
      const std::string& file = files_[random_() % files_.size()];
      if (stream ? OpenStream(port, file) : Watch("OpenFile", [&] { return Zelvo_OpenFile(port, file.c_str()); })) {
        ++g_opened;
        Register(port);
        Watch("Play", [&] { return Zelvo_Play(port, nullptr); });
        for (unsigned steps = random_() % 60; steps > 0 && Clock::now() < end; --steps) Step(port);
        if (random_() % 2) Watch("Stop", [&] { return Zelvo_Stop(port); });
        if (random_() % 2) Watch("Close", [&] { return stream ? Zelvo_CloseStream(port) : Zelvo_CloseFile(port); });
      }
      Watch("FreePort", [&] { return Zelvo_FreePort(port); });
    }
  }
  long LongestMs() const { return watchdog_.LongestMs(); }

 private:
  template <typename Function>
  int Watch(const char* name, Function function) {
    ++g_calls;
    return watchdog_.Call(name, function);
  }

  bool OpenStream(int port, const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    data_.assign(std::istreambuf_iterator<char>(file), {});
    at_ = 0;
    Watch("SetStreamOpenMode", [&] { return Zelvo_SetStreamOpenMode(port, random_() % 2); });
    return data_.size() > 40 && Watch("OpenStream", [&] {
             return Zelvo_OpenStream(port, reinterpret_cast<unsigned char*>(data_.data()), 40, 1 << 20);
           });
  }

  void Register(int port) {
    if (random_() % 2) {
      Zelvo_SetDecCallBackExMend(
          port,
          [](int called, char*, int, FRAME_INFO*, void*, int) {
            ++g_pictures;
            CallBack(called);
          },
          nullptr, 0, nullptr);
    }
    if (random_() % 2)
      Zelvo_SetFileEndCallback(
          port, [](int called, void*) { CallBack(called); }, nullptr);
    if (random_() % 2)
      Zelvo_SetFileRefCallBack(
          port, [](int called, void*) { CallBack(called); }, nullptr);
    if (random_() % 2)
      Zelvo_SetDisplayCallBackEx(
          port, [](DISPLAY_INFO* picture) { CallBack(picture->port); }, nullptr);
  }

  void Step(int port) {
    if (!data_.empty() && random_() % 2) {
      const auto size = std::min<size_t>(random_() % 20000 + 1, data_.size() - at_);
      const auto* const next = reinterpret_cast<const unsigned char*>(data_.data()) + at_;
      if (size && Watch("InputData", [&] { return Zelvo_InputData(port, next, static_cast<unsigned>(size)); })) {
        at_ += size;
      }
      return;
    }
    const unsigned value = static_cast<unsigned>(random_());
    switch (value % 20) {
      case 0:
        Watch("SetPlayPos", [&] { return Zelvo_SetPlayPos(port, static_cast<float>(value % 1000) / 999); });
        break;
      case 1:
        Watch("SetPlayedTimeEx", [&] { return Zelvo_SetPlayedTimeEx(port, value % 5000); });
        break;
      case 2:
        Watch("SetCurrentFrameNum", [&] { return Zelvo_SetCurrentFrameNum(port, value % 120); });
        break;
      case 3:
        Watch("Fast", [&] { return Zelvo_Fast(port); });
        break;
      case 4:
        Watch("Slow", [&] { return Zelvo_Slow(port); });
        break;
      case 5:
        Watch("Pause", [&] { return Zelvo_Pause(port, value / 20 % 2); });
        break;
      case 6:
        Watch("OneByOne", [&] { return Zelvo_OneByOne(port); });
        break;
      case 7:
        Watch("OneByOneBack", [&] { return Zelvo_OneByOneBack(port); });
        break;
      case 8:
        Watch("ReversePlay", [&] { return Zelvo_ReversePlay(port); });
        break;
      case 9:
        Watch("Play", [&] { return Zelvo_Play(port, nullptr); });
        break;
      case 10: {
        std::vector<unsigned char> picture(1 << 20);
        unsigned size = 0;
        Watch("GetJPEG",
              [&] { return Zelvo_GetJPEG(port, picture.data(), static_cast<unsigned>(picture.size()), &size); });
        break;
      }
      case 11:
        Watch("PlaySoundShare", [&] { return Zelvo_PlaySoundShare(port); });
        break;
      case 12:
        Watch("SetSycGroup", [&] { return Zelvo_SetSycGroup(port, value / 20 % 4); });
        break;
      case 13:
        Watch("ResetBuffer", [&] { return Zelvo_ResetBuffer(port, 1 + value / 20 % 4); });
        break;
      case 14:
        Watch("SetDecodeFrameType", [&] { return Zelvo_SetDecodeFrameType(port, value / 20 % 2); });
        break;
      case 15:
        Watch("Stop", [&] { return Zelvo_Stop(port); });
        break;
      default:
        std::this_thread::sleep_for(std::chrono::milliseconds(value % 30));
    }
  }

  const std::vector<std::string>& files_;
  std::minstd_rand random_;
  std::vector<char> data_;
  size_t at_ = 0;
  Watchdog watchdog_{std::chrono::seconds(20)};
};

long Run(const std::vector<std::string>& files, int players, std::chrono::seconds duration) {
  std::vector<std::unique_ptr<Player>> all;
  std::vector<std::jthread> threads;
  const auto end = Clock::now() + duration;
  for (int i = 0; i < players; ++i) all.push_back(std::make_unique<Player>(files, std::random_device{}()));
  for (auto& player : all) threads.emplace_back([&] { player->Run(end); });
  threads.clear();
  long longest = 0;
  for (auto& player : all) longest = std::max(longest, player->LongestMs());
  return longest;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 4) {
    std::fprintf(stderr, "usage: soak SECONDS PLAYERS FILE...\n");
    return 2;
  }
  const std::chrono::seconds duration(std::atoi(argv[1]));
  const int players = std::atoi(argv[2]);
  const std::vector<std::string> files(argv + 3, argv + argc);
  // What is made once and kept is made in the first tenth.
  Run(files, players, std::max(duration / 10, std::chrono::seconds(1)));
  const long threads = Status("Threads"), memory = Status("VmRSS");
  const long longest = Run(files, players, duration);
  std::printf(
      "%ld calls, %ld opened, %ld pictures, longest call %ld ms; threads %ld, then %ld; memory %ld MB, then %ld MB\n",
      g_calls.load(), g_opened.load(), g_pictures.load(), longest, threads, Status("Threads"), memory / 1024,
      Status("VmRSS") / 1024);
  return Status("Threads") > threads || Status("VmRSS") > memory * 3 / 2 + (64 << 10);
}
