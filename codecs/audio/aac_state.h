#pragma once

#include <cstdint>

#include "codecs/audio/aac_tables.h"

namespace aac {

constexpr int kFrame = 1024;
constexpr int kShort = 128;
constexpr int kWindows = 8;
constexpr int kChannels = 2;

enum Result : uint32_t {
  kDone = 1,
  kNoHandle = 0x80000001,
  kNoMemory = 0x80000002,
  kEnd = 0x81000000,  // the input ends before its time
  kAdtsRefused = 0x81000002,
  kAdifRefused = 0x81000003,
  kNoChannels = 0x81000006,
  kChannelCount = 0x8100000E,
  kInconsistent = 0x81000017,
};

enum Codebook : uint8_t { kZero = 0, kEscape = 11, kReserved = 12, kNoise = 13, kIntensity = 14, kInPhase = 15 };

struct IcsInfo {
  enum Sequence : uint8_t { kOnlyLong, kLongStart, kEightShort, kLongStop };
  uint8_t sequence;
  uint8_t shape;  // of the window: 0 sine, 1 Kaiser-Bessel-derived
  uint8_t max_sfb;
  uint8_t groups;
  uint8_t group_length[kWindows];  // in windows

  bool IsShort() const { return sequence == kEightShort; }
  const AacBands& Bands(uint32_t rate_index) const {
    return IsShort() ? aac_short_bands[rate_index] : aac_long_bands[rate_index];
  }
};

struct Pulse {
  uint8_t count;
  uint8_t start_sfb;
  uint8_t offset[4];
  uint8_t amplitude[4];
};

struct TnsFilter {
  uint8_t length;  // in bands
  uint8_t order;
  uint8_t downward;
  uint8_t first;  // of its coefficients
};
struct Tns {
  bool present;
  uint8_t filters[kWindows];
  uint8_t resolution[kWindows];  // 3 or 4 bits
  TnsFilter filter[kWindows];
  int8_t coefficients[96];
};

// One channel of the element that is being decoded.
struct Channel {
  static constexpr int kMostBands = 120;  // in all groups

  IcsInfo ics;
  uint8_t codebook[kMostBands];
  int16_t scale[kMostBands];
  Pulse pulse;
  Tns tns;
  bool has_noise;
  bool has_intensity;
  int guard_bits;                // how far every coefficient could be shifted up
  int32_t coefficients[kFrame];  // 32 times the standard's; eight short windows one after another
};

struct Element {
  bool is_pair;
  bool common_window;  // the second channel's ICS info is the first's
  uint8_t ms_present;  // 0 none, 1 as the mask says, 2 everywhere
  uint8_t ms_mask[16];
  Channel channel[kChannels];

  bool HasMs(uint32_t band) const {
    return ms_present == 2 || (ms_present == 1 && (ms_mask[band / 8] >> band % 8 & 1));
  }
};

// What a channel of the output keeps from frame to frame.
struct Overlap {
  int32_t samples[kFrame];
  uint8_t shape;
};

constexpr int32_t mulhi(int32_t a, int32_t b) {
  return static_cast<int32_t>(int64_t{a} * b >> 32);
}

// Calls visit(band, window, group band, first coefficient, width) for every band that is sent, in stored order.
template <typename Visit>
void ForEachBand(const IcsInfo& ics, uint32_t rate_index, Visit visit) {
  const AacBands& bands = ics.Bands(rate_index);
  uint32_t window = 0;
  for (uint32_t group = 0; group < ics.groups; ++group) {
    for (uint32_t i = 0; i < ics.group_length[group]; ++i, ++window) {
      for (uint32_t band = 0; band < ics.max_sfb; ++band) {
        const uint32_t start = bands.edges[band];
        visit(group * ics.max_sfb + band, window * kShort + start, bands.edges[band + 1] - start);
      }
    }
  }
}

}  // namespace aac
