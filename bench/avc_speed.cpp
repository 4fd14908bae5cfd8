// Decodes an H.264 file and prints the pictures decoded in a second.
//   bench_avc_speed FILE [threads] [-o OUT] [-f FEATURES]
// -o writes the pictures in decoding order, -f keeps to the kernels for these features (a sum of AvcFeature values).
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "codecs/avc/avc_kernels.h"
#include "tests/avc/avc_player.h"

int main(int argc, char** argv) {
  using namespace avc_player;
  if (argc < 2) {
    std::fprintf(stderr, "usage: %s FILE [threads] [-o OUT] [-f FEATURES]\n", argv[0]);
    return 2;
  }
  Options options;
  std::FILE* out = nullptr;
  for (int i = 2; i < argc; ++i) {
    if (!std::strcmp(argv[i], "-o") && i + 1 < argc)
      out = std::fopen(argv[++i], "wb");
    else if (!std::strcmp(argv[i], "-f") && i + 1 < argc)
      avc_use_features(static_cast<unsigned>(std::atoi(argv[++i])));
    else
      options.threads = static_cast<uint32_t>(std::atoi(argv[i]));
  }

  const Stream stream = split(read_file(argv[1]));
  size_t pictures = 0;
  size_t failed = 0;
  const auto start = std::chrono::steady_clock::now();
  {
    Player player(stream.format, options, [&](Picture& picture) {
      ++(picture.result == kCodecOk ? pictures : failed);
      if (!out) return;
      const Bytes samples = planes(picture);
      std::fwrite(samples.data(), 1, samples.size(), out);
    });
    if (!player.Ok()) {
      std::fprintf(stderr, "no decoder for %ux%u\n", stream.format.width, stream.format.height);
      return 1;
    }
    for (const Bytes& unit : stream.units)
      if (player.Decode(unit) != kCodecOk) ++failed;
    player.Flush();
  }
  const double seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  std::printf("%zu pictures, %zu failed, %.1f in a second\n", pictures, failed,
              static_cast<double>(pictures) / seconds);
  if (out) std::fclose(out);
  return failed != 0;
}
