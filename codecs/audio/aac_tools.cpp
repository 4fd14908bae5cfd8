// Stereo, noise substitution and temporal noise shaping.

#include "codecs/audio/aac_tools.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstdlib>

namespace aac {

namespace {

constexpr int32_t kQuarterPowers[] = {0x40000000, 0x4C1BF829, 0x5A82799A, 0x6BA27E65};  // of 2, times 2^30

// Remembers how large the values are that a tool has written.
class GuardBits {
 public:
  // Or-ing the sizes keeps the highest bit of the largest one, which is all that Update looks at.
  void Add(int32_t value) { all_ |= static_cast<uint32_t>(std::abs(value)); }
  // The leading zeros less the sign bit are the room left: a largest value of 0x00FFFFFF gives 8 -
  // 1 = 7. As min can only lower the channel's figure, bands the tool left alone still count.
  void Update(Channel& channel) const { channel.guard_bits = std::min(channel.guard_bits, std::countl_zero(all_) - 1); }

 private:
  uint32_t all_ = 0;
};

// Limits a value to what fits a number of bits with its sign.
int32_t Saturate(int32_t value, int bits) {
  const int32_t most = static_cast<int32_t>((uint32_t{1} << (bits - 1)) - 1);
  return std::clamp(value, -most - 1, most);
}

// The right channel as a share of the left.
void CopyIntensity(const int32_t* left, int32_t* right, uint32_t width, int position, bool inverted, GuardBits& guard) {
  // The gain is 2^(-position/4), split into a quarter power and a whole shift that rounds down.
  // Position 5 gives 2^(3/4) here and -2 below, together 2^(-5/4).
  const int32_t factor = inverted ? -kQuarterPowers[-position & 3] : kQuarterPowers[-position & 3];
  // Adding 2 makes up for mulhi, whose upper half of a product with 2^30 is a quarter of the
  // value. At position 4 the shift is -1 + 2 = 1, so the right channel gets half of the left.
  const int shift = std::min((-position >> 2) + 2, 30);
  for (uint32_t i = 0; i < width; ++i) {
    const int32_t share = mulhi(left[i], factor);
    // Limiting the share to the bits that remain keeps the left shift from overflowing.
    right[i] = shift > 0 ? Saturate(share, 32 - shift) << shift : share >> std::min(-shift, 31);
    guard.Add(right[i]);
  }
}

void AddAndSubtract(int32_t* left, int32_t* right, uint32_t width, GuardBits& left_guard, GuardBits& right_guard) {
  constexpr int32_t kSafe = 1 << 30;
  for (uint32_t i = 0; i < width; ++i) {
    const int32_t l = left[i], r = right[i];
    // Two sizes below 2^30 add up to less than 2^31, so this way is exact. Larger ones are halved,
    // limited to 31 bits and doubled again, which costs the lowest bit.
    if (std::abs(l) < kSafe && std::abs(r) < kSafe) {
      left[i] = l + r;
      right[i] = l - r;
    } else {
      left[i] = Saturate((l >> 1) + (r >> 1), 31) * 2;
      right[i] = Saturate((l >> 1) - (r >> 1), 31) * 2;
    }
    left_guard.Add(left[i]);
    right_guard.Add(right[i]);
  }
}

// The inverse root of an energy, in 2^29.
int32_t InverseRoot(int32_t energy) {
  // Newton's method for an energy e in 2^30, from 1/4 up to 1. The first guess is 3 - 2e; for e =
  // 1/4 that is 2.5, and the rounds bring it to 1.80, 1.97 and on towards 2.
  int32_t x = (mulhi(energy, static_cast<int32_t>(0xC0000000)) << 2) + 0x60000000;
  for (int i = 0; i < 4; ++i) {
    // One round is x = x * (3 - e * x * x) / 2. Here t holds the bracket in 2^26, and the shift by
    // 5 below includes the halving.
    const int32_t t = 0x0C000000 - (mulhi(energy, mulhi(x, x)) << 2);
    x = mulhi(x, t) << 5;
  }
  // The root of 1/4 would be exactly 2^30, one more than the caller's normalisation expects.
  return static_cast<uint32_t>(x) >> 30 ? 0x3FFFFFFF : x;
}

void ScaleNoise(int32_t* values, uint32_t width, int scale, GuardBits& guard) {
  int32_t energy = 0;
  // The noise has 16 bits, so a square shifted by 8 is at most 2^22 and 511 of them fit the sum.
  for (uint32_t i = 0; i < width; ++i) energy += (values[i] * values[i]) >> 8;
  if (energy) {
    // An even shift, because its root is then the whole shift z / 2 that is taken back below.
    const int z = (std::countl_zero(static_cast<uint32_t>(energy)) - 2) & ~1;
    int32_t root = InverseRoot(energy << z);
    const int free_bits = std::countl_zero(static_cast<uint32_t>(root)) - 1;
    root <<= free_bits;
    const int32_t factor = mulhi(kQuarterPowers[scale & 3], root);
    // Undoes both normalisations. The band ends up with a root of its summed squares of
    // 2^(scale/4) times 2^5, whatever the generator gave: about 32 for scale 0.
    const int shift = (scale >> 2) + z / 2 - 9 - free_bits;
    for (uint32_t i = 0; i < width; ++i) {
      values[i] = shift < 0 ? mulhi(values[i], factor) >> std::min(-shift, 31)
                            : mulhi(values[i] << std::min(shift, 16), factor);
    }
  }
  for (uint32_t i = 0; i < width; ++i) guard.Add(values[i]);
}

constexpr int kMostOrder = 12;

// Reflection coefficients as they are sent, with 3 or 4 bits, negated and times 2^31.
int32_t ReflectionCoefficient(int coefficient, int resolution) {
  // Filled once, on the first call. Negative coefficients wrap into the upper half of a row, so -1
  // is at 15; for 3 bits, coefficient 1 gives -sin(pi / 7), about -0.434.
  struct Table {
    std::array<std::array<int32_t, 16>, 2> values;
    Table() {
      for (int bits : {3, 4}) {
        for (int c = -8; c < 8; ++c) {
          const double steps = (1 << (bits - 1)) + (c < 0 ? 0.5 : -0.5);
          const double value = -std::sin(c * M_PI / (2 * steps));
          values[size_t(bits - 3)][size_t(c & 15)] =
              static_cast<int32_t>(std::clamp(std::round(std::ldexp(value, 31)), -2147483648.0, 2147483647.0));
        }
      }
    }
  };
  static const Table table;
  return table.values[static_cast<size_t>(resolution - 3)][static_cast<size_t>(coefficient & 15)];
}

void MakePredictor(const int8_t* coefficients, int order, int resolution, int32_t* a) {
  for (int m = 0; m < order; ++m) {
    const int32_t t = ReflectionCoefficient(coefficients[m], resolution);
    // A second array is needed because each new weight mixes two old ones from opposite ends.
    int32_t b[kMostOrder];
    for (int i = 0; i < m; ++i) b[i] = a[i] - 2 * mulhi(t, a[m - 1 - i]);
    std::copy_n(b, m, a);
    a[m] = t >> 11;
  }
}

// Recursive filter: each output is the input plus the weighted earlier outputs, kept newest first.
// With a single weight of 0.5 the values 8, 0, 0 become 8, 4, 2.
void FilterRegion(int32_t* value, int count, int step, const int32_t* a, int order, GuardBits& guard) {
  int32_t history[kMostOrder] = {};
  for (; count > 0; --count, value += step) {
    int64_t sum = int64_t{*value} << 20;
    // Runs from the oldest down, so that each entry is used and then replaced before its newer
    // neighbour changes.
    for (int j = order - 1; j > 0; --j) {
      sum += int64_t{history[j]} * a[j];
      history[j] = history[j - 1];
    }
    sum += int64_t{history[0]} * a[0];
    *value = history[0] = static_cast<int32_t>(std::clamp<int64_t>(sum >> 20, INT32_MIN, INT32_MAX));
    guard.Add(*value);
  }
}

}  // namespace

void raac_StereoProcess(uint32_t rate_index, Element& element) {
  auto& [left, right] = element.channel;
  // Both tools combine coefficients at the same positions, which needs the windows and bands that
  // only a common window guarantees.
  if (!element.is_pair || !element.common_window || (element.ms_present == 0 && !right.has_intensity)) return;
  GuardBits left_guard, right_guard;
  ForEachBand(left.ics, rate_index, [&](uint32_t band, uint32_t first, uint32_t width) {
    int32_t* l = left.coefficients + first;
    int32_t* r = right.coefficients + first;
    const uint8_t codebook = right.codebook[band];
    if (codebook == kIntensity || codebook == kInPhase) {
      // The codebook gives the sign and the mask flips it, but only when it is sent band by band
      // (ms_present 1).
      const bool inverted = (codebook == kIntensity) != (element.ms_present == 1 && element.HasMs(band));
      CopyIntensity(l, r, width, right.scale[band], inverted, right_guard);
    } else if (codebook != kNoise && element.HasMs(band)) {
      AddAndSubtract(l, r, width, left_guard, right_guard);
    }
  });
  left_guard.Update(left);
  right_guard.Update(right);
}

// For a pair, channel 0 has to come first, as it leaves its noise in channel 1 for the bands where
// both use noise.
void raac_PNS(uint32_t rate_index, Element& element, int number, uint32_t& state) {
  Channel& channel = element.channel[number];
  if (!channel.has_noise) return;
  Channel& other = element.channel[1 - number];
  const bool may_share = element.is_pair && element.common_window;
  GuardBits guard;
  ForEachBand(channel.ics, rate_index, [&](uint32_t band, uint32_t first, uint32_t width) {
    if (channel.codebook[band] != kNoise) return;
    int32_t* values = channel.coefficients + first;
    const bool both = may_share && other.codebook[band] == kNoise;
    // The second channel has the first one's noise where the stereo mask is set.
    if (number == 0 || !both || !element.HasMs(band)) {
      for (uint32_t i = 0; i < width; ++i) {
        state = state * 1664525 + 1013904223;
        // Takes the upper 16 bits, as the low bits of such a generator repeat after short periods.
        values[i] = static_cast<int32_t>(state) >> 16;
      }
    }
    // Copied before scaling, so that the second channel can apply its own scale to the same raw
    // noise.
    if (number == 0 && both) std::copy_n(values, width, other.coefficients + first);
    ScaleNoise(values, width, channel.scale[band], guard);
  });
  guard.Update(channel);
}

void raac_TNSFilter(uint32_t rate_index, Channel& channel) {
  constexpr uint32_t kTopLong[] = {31, 31, 34, 40, 42, 51, 46, 46, 42, 42, 42, 39};
  constexpr uint32_t kTopShort[] = {9, 9, 10, 14, 14, 14, 14, 14, 14, 14, 14, 14};
  const Tns& tns = channel.tns;
  if (!tns.present) return;
  const bool is_short = channel.ics.IsShort();
  const AacBands& bands = channel.ics.Bands(rate_index);
  const uint32_t highest = std::min<uint32_t>((is_short ? kTopShort : kTopLong)[rate_index], channel.ics.max_sfb);
  const int most_order = is_short ? 7 : kMostOrder;
  const TnsFilter* filter = tns.filter;
  GuardBits guard;
  for (int window = 0; window < (is_short ? kWindows : 1); ++window) {
    // Filters are stacked from the highest band downwards, and top carries on from one to the
    // next. Lengths count from the real band count and only the edges are limited: with 49 bands
    // and a limit of 42, a first filter of length 20 covers bands 29 to 41.
    uint32_t top = bands.count;
    // The filters of all windows lie in one row, so the pointer moves on even for those skipped
    // below.
    for (int i = 0; i < tns.filters[window]; ++i, ++filter) {
      const uint32_t bottom = top > filter->length ? top - filter->length : 0;
      const int start = bands.edges[std::min(bottom, highest)];
      const int count = bands.edges[std::min(top, highest)] - start;
      const int order = std::min<int>(filter->order, most_order);
      top = bottom;
      if (order == 0 || count <= 0) continue;
      int32_t predictor[kMostOrder];
      MakePredictor(tns.coefficients + filter->first, order, tns.resolution[window], predictor);
      int32_t* first = channel.coefficients + window * kShort + start;
      if (filter->downward) {
        // Starts at the last coefficient and walks down, so the history comes from the higher
        // frequencies.
        FilterRegion(first + count - 1, count, -1, predictor, order, guard);
      } else {
        FilterRegion(first, count, 1, predictor, order, guard);
      }
    }
  }
  guard.Update(channel);
}

}  // namespace aac
