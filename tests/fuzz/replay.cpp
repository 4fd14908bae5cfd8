// In place of libFuzzer: gives a target the files of a folder, once each.

#include <cstdio>
#include <filesystem>

#include "tests/writers/ElementaryStream.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size);

int main(int argc, char** argv) {
  if (argc != 2 || std::filesystem::is_empty(argv[1])) return 1;
  for (const auto& file : std::filesystem::directory_iterator(argv[1])) {
    std::fprintf(stderr, "%s\n", file.path().c_str());
    const writers::ByteString input = writers::ReadFile(file.path());
    LLVMFuzzerTestOneInput(input.data(), input.size());
  }
}
