#pragma once

#include <cstdint>

// How a codec wants to be treated. Each adapter says it of its own.
struct CodecNature {
  // It decodes on threads of its own, and answers through the callback.
  bool is_threaded = false;
  // With a single thread it decodes within the call, and a frame can wait there for room on the screen.
  bool waits_in_place = false;
  // From so many samples, or pictures a second, on.
  uint64_t two_threads_from = UINT64_MAX;
  uint64_t four_threads_from = UINT64_MAX;
  float two_threads_from_rate = 1e9f;

  uint32_t height_step = 1;          // containers may tell less than it decodes
  bool tells_size = false;           // containers may tell none
  bool is_spoilt_by_damage = false;  // it needs a new instance after a frame that it couldn't decode
  bool has_layers = false;           // that can be left out
  bool has_groups = false;           // frames of up to three pictures, which containers may mark as coded in fields
  bool has_block_header = false;     // in front of frames from AVI files

  uint32_t hardware_kind = 0;  // as graphics cards number it, 0: they don't decode it
  bool hardware_takes_b_pictures = true;

  uint32_t ThreadsFor(uint64_t samples, float rate) const {
    if (samples >= four_threads_from) return 4;
    return samples >= two_threads_from || rate >= two_threads_from_rate ? 2 : 1;
  }
};

const CodecNature& NatureOf(uint32_t codec);
