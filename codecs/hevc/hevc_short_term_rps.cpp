/*
 * Decodes a short-term reference picture set, either spelled out or predicted from an earlier set.
 * Both ways feed append, which limits the number of entries and their distance, and both deliver
 * the negative deltas first and the nearest first on each side.
 */
#include <algorithm>
#include <cstdlib>

#include "codecs/hevc/hevc_syntax.h"

namespace {

constexpr int kFarthest = 1 << 15;

bool append(HEVCDEC_ST_RPS* rps, int32_t delta, bool used) {
  if (rps->num_delta_pocs == kHevcMaxRefs || std::abs(delta) > kFarthest) return false;
  rps->delta_poc[rps->num_delta_pocs] = delta;
  rps->used[rps->num_delta_pocs++] = used;
  rps->num_negative_pics += delta < 0;
  return true;
}

bool read_predicted(zelvo::BitReader& bits, HEVCDEC_ST_RPS* rps, const HEVCDEC_ST_RPS& from) {
  const bool negative = bits.Flag();
  int32_t delta_rps;
  if (!hevc_read_ue(bits, &delta_rps, kFarthest, 1)) return false;
  if (negative) delta_rps = -delta_rps;

  struct Entry {
    int32_t delta;
    bool used;
  } entries[kHevcMaxRefs + 1];
  Entry* end = entries;
  // The round past the last entry stands for the earlier set's own picture, at distance 0. From
  // {-1, -3} and delta_rps -1 come -2, -4 and -1, sorted below to -1, -2, -4.
  for (int j = 0; j <= from.num_delta_pocs; ++j) {
    const bool used = bits.Flag();
    const int32_t delta = delta_rps + (j < from.num_delta_pocs ? from.delta_poc[j] : 0);
    // The second flag is present only if the first is clear. Delta 0 would be the current picture
    // itself; it is tested last so that its flags are still consumed.
    if ((used || bits.Flag()) && delta != 0) *end++ = {delta, used};
  }
  const auto rank = [](const Entry& entry) { return std::pair(entry.delta > 0, std::abs(entry.delta)); };
  for (Entry* next = entries; next != end; ++next) {
    std::iter_swap(next, std::ranges::min_element(next, end, {}, rank));
    if (!append(rps, next->delta, next->used)) return false;
  }
  return true;
}

bool read_explicit(zelvo::BitReader& bits, HEVCDEC_ST_RPS* rps) {
  int count[2];
  for (int& n : count)
    if (!hevc_read_ue(bits, &n, kHevcMaxRefs - 1)) return false;
  for (int side = 0; side < 2; ++side) {
    int32_t distance = 0;
    for (int i = 0; i < count[side]; ++i) {
      int32_t step;
      if (!hevc_read_ue(bits, &step, kFarthest, 1)) return false;
      // Steps add up along a side: 1 and 2 give the distances 1 and 3.
      distance += step;
      if (!append(rps, side ? distance : -distance, bits.Flag())) return false;
    }
  }
  return true;
}

}  // namespace

HevcStatus HEVC_decode_short_term_rps(zelvo::BitReader& bits, HEVCDEC_ST_RPS* rps,
                                      std::span<const HEVCDEC_ST_RPS> before, bool in_slice_header) {
  *rps = {};
  if (before.empty() || !bits.Flag()) return read_explicit(bits, rps) ? kHevcFine : kHevcInvalid;
  // A set in an SPS is predicted from the one directly before it, while a slice header may reach
  // further back.
  size_t delta_idx = 1;
  if (in_slice_header && !hevc_read_ue(bits, &delta_idx, std::ssize(before), 1)) return kHevcInvalid;
  return read_predicted(bits, rps, before[before.size() - delta_idx]) ? kHevcFine : kHevcInvalid;
}
