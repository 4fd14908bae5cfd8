#pragma once

#include <string>
#include <vector>

#include "tests/player/Recording.h"

// A short bare stream of some codec in tests/data/clips/, with the list of its frames (NAME.txt) and the checksums of
// the pictures that its judge gives (NAME.sums). No two of those are alike. One of the private H.264 profile is a
// recording in the own format, and needs no list.
struct Clip {
  enum Container : unsigned { kOwn = 1, kProgram = 2, kTransport = 4, kPushedTransport = 8, kRtp = 16 };

  const char* name;
  uint16_t codec;
  unsigned containers;  // that carry it
  uint32_t width = 176;
  uint32_t height = 144;

  Video Read() const;
  std::vector<uint32_t> Pictures() const;
  // With its media header. Not for RTP, whose packets a Camera gives.
  writers::ByteString In(Container container) const;
  // By another multiplexer, whose packets begin in the midst of each frame; with sound.
  writers::ByteString LooselyIn(Container container) const;
};

const std::vector<Clip>& Clips();
writers::ByteString RecordedIn(Clip::Container container, const Video& video);
