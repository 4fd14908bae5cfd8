// Prints the time of each kernel in nanoseconds: the portable form, then the forms for more and more features of the
// processor.
//   bench_kernels [CODEC [WORD]]      keeps to one codec, and to the kernels whose name contains the word
#include "bench/kernels.h"

#include <map>

namespace {

auto& Codecs() {
  static std::map<std::string_view, void (*)(std::string_view)> codecs;
  return codecs;
}

}  // namespace

KernelBench::KernelBench(const char* codec, void (*print)(std::string_view)) {
  Codecs()[codec] = print;
}

int main(int argc, char** argv) {
  if (argc > 1 && !Codecs().contains(argv[1])) {
    std::fprintf(stderr, "usage: bench_kernels [CODEC [WORD]], where CODEC is one of:");
    for (const auto& codec : Codecs()) std::fprintf(stderr, " %s", codec.first.data());
    std::fprintf(stderr, "\n");
    return 2;
  }
  for (const auto& [codec, print] : Codecs()) {
    if (argc > 1 && codec != argv[1]) continue;
    std::printf("%s\n", codec.data());
    print(argc > 2 ? argv[2] : "");
  }
}
