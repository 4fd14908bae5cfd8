// Measures whole players, who get a recording pushed and hand out pictures without showing them.
//   bench_player FILE             as fast as one player decodes
//   bench_player FILE PLAYERS     the processor time of that many at 25 pictures a second
#include <Zelvoctl.h>
#include <sys/resource.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <memory>
#include <thread>
#include <vector>

namespace {

using Clock = std::chrono::steady_clock;
constexpr unsigned kSourceBuffer = 4 << 20;
constexpr unsigned kChunk = 64 << 10;
constexpr size_t kMediaHeader = 40;

double ProcessorSeconds() {
  rusage usage;
  getrusage(RUSAGE_SELF, &usage);
  const auto seconds = [](const timeval& time) {
    return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_usec) / 1e6;
  };
  return seconds(usage.ru_utime) + seconds(usage.ru_stime);
}

class Player {
 public:
  Player(const std::vector<unsigned char>& data, bool paced) : data_(data) {
    opened_ = Zelvo_GetPort(&port_) && Zelvo_SetStreamOpenMode(port_, paced ? 1 : 0) &&
              Zelvo_OpenStream(port_, data.data(), kMediaHeader, kSourceBuffer) &&
              (paced || Zelvo_SetDisplayBuf(port_, 1)) && Zelvo_SetDecCBStream(port_, 1) &&
              Zelvo_SetDecCallBackMend(port_, Count, this) && Zelvo_SetFileEndCallback(port_, End, this) &&
              Zelvo_Play(port_, nullptr);
  }
  ~Player() { Zelvo_FreePort(port_); }

  bool IsOpen() const { return opened_; }
  bool HasEnded() const { return ended_; }
  int Pictures() const { return pictures_; }

  // False when there was no room.
  bool Push() {
    if (at_ == data_.size()) return !told_end_ && (told_end_ = Zelvo_InputData(port_, nullptr, 0xFFFFFFFF));
    const auto size = static_cast<unsigned>(std::min<size_t>(kChunk, data_.size() - at_));
    if (!Zelvo_InputData(port_, const_cast<unsigned char*>(&data_[at_]), size)) return false;
    at_ += size;
    return true;
  }

 private:
  static void Count(int, char*, int, FRAME_INFO*, void* user, int) { ++static_cast<Player*>(user)->pictures_; }
  static void End(int, void* user) { static_cast<Player*>(user)->ended_ = true; }

  const std::vector<unsigned char>& data_;
  size_t at_ = 0;
  int port_ = 0;
  bool opened_ = false;
  bool told_end_ = false;
  std::atomic<int> pictures_ = 0;
  std::atomic<bool> ended_ = false;
};

}  // namespace

int main(int argc, char** argv) {
  if (argc < 2) {
    std::fprintf(stderr, "usage: bench_player FILE [PLAYERS]\n");
    return 2;
  }
  std::ifstream file(argv[1], std::ios::binary);
  const std::vector<unsigned char> data{std::istreambuf_iterator<char>(file), {}};
  const int count = argc > 2 ? std::atoi(argv[2]) : 1;
  std::vector<std::unique_ptr<Player>> players;
  const auto start = Clock::now();
  for (int i = 0; i < count; ++i) players.push_back(std::make_unique<Player>(data, argc > 2));
  if (std::any_of(players.begin(), players.end(), [](const auto& player) { return !player->IsOpen(); })) {
    std::fprintf(stderr, "cannot play %s\n", argv[1]);
    return 1;
  }
  while (std::any_of(players.begin(), players.end(), [](const auto& player) { return !player->HasEnded(); })) {
    bool pushed = false;
    for (const auto& player : players) pushed |= player->Push();
    if (!pushed) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  const double seconds = std::chrono::duration<double>(Clock::now() - start).count();
  int pictures = 0;
  for (const auto& player : players) pictures += player->Pictures();
  std::printf("%d pictures in %.2f s, %.0f in a second; processor time %.2f s, %.2f ms a picture\n", pictures, seconds,
              pictures / seconds, ProcessorSeconds(), ProcessorSeconds() * 1000 / pictures);
}
