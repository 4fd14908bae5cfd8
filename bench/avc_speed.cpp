// Decodes an H.264 file with one and with four threads and prints the pictures decoded in a second, beside those of
// ffmpeg where it is installed.
//   bench_avc_speed FILE [rounds]
//   bench_avc_speed -c FILE         prints the CRC-32 of every picture instead, in the order of display
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <cstring>

#include "tests/avc/avc_player.h"

using namespace avc_player;

namespace {

double seconds(const std::function<bool()>& work) {
  const auto start = std::chrono::steady_clock::now();
  if (!work()) return 0;
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

bool decode(const Stream& stream, uint32_t threads) {
  bool whole = true;
  Options options;
  options.threads = threads;
  Player player(stream.format, options, [&](Picture& picture) { whole &= picture.result == kCodecOk; });
  for (const Bytes& unit : stream.units) player.Decode(unit);
  player.Flush();
  return whole;
}

// Spares the deblocking of unused pictures, as our decoder does.
bool decode_with_ffmpeg(const char* file, uint32_t threads) {
  const pid_t child = fork();
  if (child == 0) {
    const std::string count = std::to_string(threads);
    execlp("ffmpeg", "ffmpeg", "-v", "quiet", "-nostdin", "-threads", count.c_str(), "-skip_loop_filter", "noref", "-i",
           file, "-f", "null", "-", nullptr);
    _exit(1);
  }
  int status = 1;
  return child > 0 && waitpid(child, &status, 0) == child && status == 0;
}

}  // namespace

int main(int argc, char** argv) {
  const bool compare = argc > 2 && !std::strcmp(argv[1], "-c");
  if (argc < 2) {
    std::fprintf(stderr, "usage: %s [-c] FILE [rounds]\n", argv[0]);
    return 2;
  }
  const char* file = argv[1 + compare];
  const Stream stream = split(read_file(file));
  if (compare) {
    Options options;
    options.deblock_b = true;
    for (const uint32_t hash : hashes(stream, options)) std::printf("%08x\n", hash);
    return 0;
  }

  const int rounds = argc > 2 ? std::atoi(argv[2]) : 5;
  const auto pictures = static_cast<double>(stream.units.size());
  double one[2] = {};  // pictures in a second with one thread
  std::printf("threads     ours   ffmpeg  ratio\n");
  for (const uint32_t threads : {1, 4}) {
    // In turn, so that both meet the same machine; the best round counts.
    double best[2] = {};
    for (int round = 0; round < rounds; ++round) {
      const double time[2] = {seconds([&] { return decode(stream, threads); }),
                              seconds([&] { return decode_with_ffmpeg(file, threads); })};
      for (int i = 0; i < 2; ++i)
        if (time[i] > 0) best[i] = std::max(best[i], pictures / time[i]);
    }
    std::printf("%7u %8.1f %8.1f %6.2f\n", threads, best[0], best[1], best[1] > 0 ? best[0] / best[1] : 0);
    if (threads == 1)
      std::copy(best, best + 2, one);
    else if (one[0] > 0 && one[1] > 0)
      std::printf("speed-up %7.2f %8.2f %6.2f\n", best[0] / one[0], best[1] / one[1],
                  best[0] / one[0] / (best[1] / one[1]));
  }
  return 0;
}
