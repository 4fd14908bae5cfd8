// avc_hashes FILE: prints the CRC-32 of every picture of a bare H.264 stream, in the order of display, all deblocked.

#include <cstdio>

#include "tests/avc/avc_player.h"

int main(int argc, char** argv) {
  if (argc != 2) return 2;
  avc_player::Options options;
  options.deblock_b = true;
  for (const uint32_t hash : hashes(avc_player::split(avc_player::read_file(argv[1])), options)) {
    std::printf("%08x\n", hash);
  }
}
