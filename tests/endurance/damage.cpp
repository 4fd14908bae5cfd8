// Plays recordings that were damaged at random, as files and as streams.
//   damage COUNT SEED FILE...
// Says which seed and number a crash came from; COUNT 1 with that seed plays only it.
#include <Zelvoctl.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <random>
#include <string>
#include <vector>

#include "tests/endurance/Watchdog.h"

namespace {

using Bytes = std::vector<unsigned char>;

Bytes Damage(const Bytes& whole, std::minstd_rand& random) {
  Bytes data = whole;
  const auto at = [&] { return data.begin() + static_cast<long>(random() % data.size()); };
  for (unsigned count = random() % 8 + 1; count > 0 && data.size() > 64; --count) {
    // Headers decide most.
    const auto place =
        random() % 3 ? at() : data.begin() + static_cast<long>(random() % std::min<size_t>(data.size(), 512));
    const auto length = std::min<long>(static_cast<long>(random() % 300), data.end() - place);
    switch (random() % 7) {
      case 0:
        *place ^= static_cast<unsigned char>(1 << random() % 8);
        break;
      case 1:
        std::fill_n(place, std::min(length, 4L), random() % 2 ? 0xFF : 0);
        break;
      case 2:
        std::generate_n(place, length, [&] { return static_cast<unsigned char>(random()); });
        break;
      case 3:
        data.erase(place, place + length);
        break;
      case 4: {
        const Bytes copy(place, place + length);
        data.insert(at(), copy.begin(), copy.end());
        break;
      }
      case 5:
        data.erase(at(), data.end());
        break;
      default:
        *place = static_cast<unsigned char>(random());
    }
  }
  return data;
}

struct Ended {
  std::atomic<bool> end = false;
  std::atomic<long> frames = 0;
};

// Until its end, or until it stands still.
void WaitFor(Ended& ended) {
  long seen = -1;
  for (int idle = 0; idle < 10 && !ended.end; ++idle) {
    if (ended.frames != seen) idle = 0;
    seen = ended.frames;
    std::this_thread::sleep_for(std::chrono::milliseconds(2));
  }
}

void Play(const Bytes& data, const std::string& path, bool stream, Watchdog& watchdog) {
  Ended ended;
  int port = 0;
  watchdog.Call("GetPort", [&] { return Zelvo_GetPort(&port); });
  bool open;
  if (stream) {
    Zelvo_SetStreamOpenMode(port, 0);
    open = data.size() >= 40 &&
           watchdog.Call("OpenStream", [&] { return Zelvo_OpenStream(port, data.data(), 40, 1 << 20); });
  } else {
    std::ofstream(path, std::ios::binary)
        .write(reinterpret_cast<const char*>(data.data()), static_cast<long>(data.size()));
    open = watchdog.Call("OpenFile", [&] { return Zelvo_OpenFile(port, path.c_str()); });
  }
  if (open) {
    Zelvo_SetDecCBStream(port, 3);
    Zelvo_SetDecCallBackMend(
        port, [](int, char*, int, FRAME_INFO*, void* user, int) { ++static_cast<Ended*>(user)->frames; }, &ended);
    Zelvo_SetFileEndCallback(
        port, [](int, void* user) { static_cast<Ended*>(user)->end = true; }, &ended);
    watchdog.Call("Play", [&] { return Zelvo_Play(port, nullptr); });
    for (int i = 0; i < 4; ++i) Zelvo_Fast(port);
    for (size_t at = 0; stream && at < data.size();) {
      const size_t size = std::min<size_t>(16 << 10, data.size() - at);
      for (int i = 0; i < 50; ++i) {
        if (watchdog.Call("InputData", [&] { return Zelvo_InputData(port, &data[at], static_cast<unsigned>(size)); }))
          break;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
      }
      at += size;
    }
    if (stream) Zelvo_InputData(port, nullptr, 0xFFFFFFFF);
    WaitFor(ended);
  }
  watchdog.Call("FreePort", [&] { return Zelvo_FreePort(port); });
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 4) {
    std::fprintf(stderr, "usage: damage COUNT SEED FILE...\n");
    return 2;
  }
  const int count = std::atoi(argv[1]);
  const auto first_seed = static_cast<unsigned>(std::atoi(argv[2]));
  std::vector<Bytes> files;
  for (int i = 3; i < argc; ++i) {
    std::ifstream file(argv[i], std::ios::binary);
    files.emplace_back(std::istreambuf_iterator<char>(file), std::istreambuf_iterator<char>());
  }
  const auto folder = std::filesystem::temp_directory_path() / ("damage." + std::to_string(getpid()));
  std::filesystem::create_directory(folder);
  Watchdog watchdog(std::chrono::seconds(5));
  for (int i = 0; i < count; ++i) {
    const unsigned seed = first_seed + static_cast<unsigned>(i);
    // So that a crash tells what caused it.
    std::ofstream(folder / "seed") << seed;
    std::minstd_rand random(seed);
    random.discard(3);
    const Bytes& whole = files[random() % files.size()];
    const bool stream = random() % 2;
    Play(Damage(whole, random), folder / "recording", stream, watchdog);
  }
  std::filesystem::remove_all(folder);
  std::printf("%d recordings, longest call %ld ms\n", count, watchdog.LongestMs());
}
