#pragma once

#include <bit>
#include <cstdint>

// For the calls that decode a P picture and the B pictures in front of it into three triplets of planes, in the order
// of display: where a picture goes, and how many triplets are then ready (0: as many as before).
struct GroupDelivery {
  static constexpr int kSkip = -1;
  int triplet = 0;
  int ready = 1;

  // mode: the B pictures of a group, 0 to 2. mask: a bit for each that is wanted. b_count: twice those since the newest
  // reference, this one included.
  static GroupDelivery Of(bool is_p, bool is_b, uint32_t mask, uint32_t b_count, int mode) {
    if (mode == 0 || !(is_p || is_b)) return {};
    // The wanted B pictures fill the triplets from the first on, and the P picture waits behind them.
    const uint32_t wanted = mode == 1 ? mask & 1 : mask;
    const int count = std::popcount(wanted);
    if (is_p) return {count, count == 0};
    const uint32_t own = mode == 2 && b_count >= 3 ? 2 : 1;
    if (!(wanted & own)) return {kSkip, 0};
    const int place = std::popcount(wanted & (own - 1));
    return {place, place == count - 1 ? count + 1 : 0};
  }
};
