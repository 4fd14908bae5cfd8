/*
 * Turns the bits of one frame into 320 transform coefficients. The envelope is read first, as the
 * power of the 14 regions sets the common shift and, with the number of bits left, how finely each
 * region is coded. That split is computed here and not sent, except for a 4-bit choice, so the
 * integer arithmetic and the tie-breaking have to match the sender's exactly. Regions are then
 * read in order, and noise fills what was left out. Only the noise seeds last from one frame to
 * the next.
 */
#include "codecs/audio/g722_bits.h"

#include <algorithm>
#include <array>

#include "codecs/audio/g722_math.h"
#include "codecs/audio/g722_tables.h"

namespace g722 {

namespace {

constexpr int kCategories = 8;
constexpr int kBalances = 15;
constexpr int expected_bits_table[kCategories] = {52, 47, 43, 37, 29, 22, 16, 0};
constexpr int max_bin[kCategories] = {13, 9, 6, 4, 3, 2, 1, 1};
// 2^15 divided by max_bin + 1 and rounded up, so that a multiplication can stand in for the
// division in DecodeRegion.
constexpr int max_bin_plus_one_inverse[kCategories] = {2341, 3277, 4682, 6554, 8193, 10923, 16385, 16385};
constexpr int vector_dimension[kCategories] = {2, 2, 2, 4, 4, 5, 5, 1};
// Times the dimension this is 20, one region, for each category.
constexpr int number_of_vectors[kCategories] = {10, 10, 10, 5, 5, 4, 4, 20};
// Shares of the deviation, times 2^15. Category 7 sends nothing and consists of noise alone.
constexpr int noise_fill[kCategories] = {0, 0, 0, 0, 0, 5793, 8192, 23170};

using Regions = std::array<int, kRegions>;

class Bits {
 public:
  explicit Bits(std::span<const uint8_t> frame) : frame_(frame), left_(static_cast<int>(frame.size()) * 8) {}
  int Left() const { return left_; }
  int Read(int count) {
    int value = 0;
    for (; count > 0; --count) value = value << 1 | Bit();
    return value;
  }
  // The result of a walk through a tree.
  int Walk(const int16_t (*tree)[2]) {
    int node = 0;
    do {
      node = tree[node][Bit()];
    } while (node > 0);
    return -node;
  }

 private:
  // Past the end the bits are 0 while left_ goes on falling below 0, which is how DecodeRegion
  // notices.
  int Bit() {
    const size_t at = position_++;
    --left_;
    // Bits 0 to 7 thus come from byte 1, and bits 8 to 15 from byte 0.
    const size_t byte = at / 8 ^ 1;  // the high byte of each word comes first
    return byte < frame_.size() ? frame_[byte] >> (7 - at % 8) & 1 : 0;
  }

  std::span<const uint8_t> frame_;
  size_t position_ = 0;
  int left_;
};

// Powers of the root of 2; 0 for what is too quiet, and for what only damaged frames say.
int region_standard_deviation(int index) {
  if (index < 22 || index > 53) return 0;
  constexpr int64_t kRoot = 1518500250;  // of 2, times 2^30
  // Two steps of the index double the result: 24 gives 1, 26 gives 2 and 27 gives 2.83, rounded to
  // 3.
  const int power = index - 24;
  if (power < 0) return 1;
  if (power % 2 == 0) return 1 << power / 2;
  return static_cast<int>(((kRoot << power / 2) + (1 << 29)) >> 30);
}

Regions decode_envelope(Bits& in) {
  Regions power;
  power[0] = in.Read(5) - 7;
  for (size_t r = 1; r < kRegions; ++r) {
    power[r] = static_cast<int16_t>(power[r - 1] + in.Walk(differential_region_power_decoder_tree[r - 1]) - 12);
  }
  return power;
}

// How far the coefficients can be shifted up without leaving 16 bits.
int MagnitudeShift(const Regions& power) {
  int sum = 0, most = 0;
  for (int index : power) {
    sum = add(sum, region_standard_deviation(index + 24));
    most = std::max(most, index + 24);
  }
  int shift = 9;
  // Each step down halves the sum and takes two index steps, a factor of 2, off the loudest
  // region. With all powers 0 the sum is 14 and one step makes it 7, so the shift is 8. Very loud
  // frames end at -1.
  for (; shift >= 0 && (sum >= 8 || most > 28); --shift) {
    sum >>= 1;
    most -= 2;
  }
  return shift;
}

// Louder regions get lower categories, which cost more bits.
int Category(int offset, int power) {
  return std::clamp((offset - power) >> 1, 0, kCategories - 1);
}

int ExpectedBits(const Regions& categories) {
  int bits = 0;
  for (int category : categories) bits += expected_bits_table[category];
  return bits;
}

// Binary search for the largest offset, from -32 to 31, that is still expected to use at least
// budget - 32 bits. A larger offset means higher categories and fewer bits.
int calc_offset(const Regions& power, int budget) {
  int answer = -32;
  for (int delta = 32; delta > 0; delta >>= 1) {
    Regions categories;
    for (size_t r = 0; r < kRegions; ++r) categories[r] = Category(answer + delta, power[r]);
    if (ExpectedBits(categories) >= budget - 32) answer += delta;
  }
  return answer;
}

// Which region uses how many bits. The sender has chosen among 16 ways, each a little smaller than the one before.
Regions categorize(const Regions& power, int budget, int rate_control) {
  // Above 320 only five eighths of the surplus count: 400 bits become 370.
  if (budget > kFrame) budget = kFrame + ((budget - kFrame) * 5 >> 3);
  const int offset = calc_offset(power, budget);
  Regions most;
  for (size_t r = 0; r < kRegions; ++r) most[r] = Category(offset, power[r]);
  Regions least = most;
  int most_bits = ExpectedBits(most), least_bits = most_bits;
  std::array<size_t, 2 * kBalances> balances;
  size_t front = kBalances, back = kBalances;
  // Builds a chain of 15 single steps around the starting point. While the two ends average no
  // more than the budget, the rich end grows, otherwise the poor end shrinks.
  for (int i = 0; i < kBalances; ++i) {
    const bool grow = most_bits + least_bits <= 2 * budget;
    Regions& categories = grow ? most : least;
    int best = 0;
    int region = -1;
    auto consider = [&](int r) {
      const int category = categories[static_cast<size_t>(r)];
      if (category == (grow ? 0 : kCategories - 1)) return;
      // How far the region lies from its ideal category. Ties go to the lowest region when growing
      // and to the highest when shrinking, hence the two directions of the loops below.
      const int value = offset - power[static_cast<size_t>(r)] - 2 * category;
      if (region >= 0 && (grow ? value >= best : value <= best)) return;
      best = value;
      region = r;
    };
    if (grow) {
      for (int r = 0; r < kRegions; ++r) consider(r);
    } else {
      for (int r = kRegions - 1; r >= 0; --r) consider(r);
    }
    const auto chosen = static_cast<size_t>(std::max(region, 0));
    if (region >= 0) categories[chosen] += grow ? -1 : 1;
    // Growth is stored in front and shrinking behind, so from front on the list leads from the
    // richest split to the poorest.
    balances[grow ? --front : back++] = chosen;
    (grow ? most_bits : least_bits) = ExpectedBits(categories);
  }
  // Takes that many steps from the rich end. Four bits give at most 15, exactly the entries
  // written.
  for (int i = 0; i < rate_control; ++i) {
    int& category = most[balances[front + static_cast<size_t>(i)]];
    category = std::min(category + 1, kCategories - 1);
  }
  return most;
}

// False when the bits run out.
bool DecodeRegion(Bits& in, int category, int deviation, int16_t* out) {
  const int dimension = vector_dimension[category];
  for (int vector = 0; vector < number_of_vectors[category]; ++vector, out += dimension) {
    int index = 0;
    do {
      if (in.Left() <= 0) return false;
      index = table_of_decoder_tables[category][index][in.Read(1)];
    } while (index > 0);
    index = -index;
    int digits[5];
    int signs = 0;
    for (int i = dimension; i-- > 0;) {
      // The index is a number in base max_bin + 1 with the last digit lowest. In category 5, base
      // 3, an index of 7 gives 0, 0, 0, 2, 1 and so needs two sign bits.
      const int rest = mult(index, max_bin_plus_one_inverse[category]);
      digits[i] = index - rest * (max_bin[category] + 1);
      index = rest;
      signs += digits[i] != 0;
    }
    if (in.Left() < signs) return false;
    for (int i = 0; i < dimension; ++i) {
      const auto level = static_cast<int16_t>(deviation * mlt_quant_centroid[category][digits[i] & 15] >> 12);
      // A zero digit has no sign bit, so the order of this condition keeps the reader in step. A
      // set bit means positive.
      out[i] = digits[i] == 0 || in.Read(1) ? level : negate(level);
    }
  }
  return true;
}

void FillWithNoise(int category, int deviation, Noise& noise, int16_t* out) {
  const int16_t level = mult(deviation, noise_fill[category]);
  for (int half = 0; half < 2; ++half) {
    int word = noise.get_rand();
    for (int i = 0; i < kRegionSize / 2; ++i, ++out) {
      // Only zeros are replaced, and a random bit is used up only for those.
      if (*out != 0) continue;
      *out = word & 1 ? level : negate(level);
      word >>= 1;
    }
  }
}

}  // namespace

// Adds the newest and the oldest of the last four values, wrapping at 16 bits. From the initial
// seeds come 2, 3, 4, 5, 7.
int16_t Noise::get_rand() {
  int next = static_cast<int16_t>(seeds_[0] + seeds_[3]);
  if (next < 0) ++next;
  std::copy_backward(seeds_, seeds_ + 3, seeds_ + 4);
  return seeds_[0] = static_cast<int16_t>(next);
}

int decoder(std::span<const uint8_t> frame, Noise& noise, int16_t (&coefficients)[kFrame]) {
  Bits in(frame);
  const Regions power = decode_envelope(in);
  const int shift = MagnitudeShift(power);
  const int rate_control = in.Read(4);
  // The budget is what remains after the envelope and the 4-bit choice, so both must be read
  // before this.
  const Regions categories = categorize(power, in.Left(), rate_control);

  std::fill(std::begin(coefficients), std::end(coefficients), int16_t{0});
  bool has_bits = true;
  for (size_t r = 0; r < kRegions; ++r) {
    // Adding twice the shift to the index scales the deviation by 2^shift.
    const int deviation = region_standard_deviation(power[r] + 24 + 2 * shift);
    int16_t* out = coefficients + r * kRegionSize;
    int category = categories[r];
    if (category < kCategories - 1) {
      // Once the bits have run out, this and all later regions become pure noise, as the position
      // in the stream is lost.
      has_bits = has_bits && DecodeRegion(in, category, deviation, out);
      if (!has_bits) {
        category = kCategories - 1;
        std::fill_n(out, kRegionSize, int16_t{0});
      }
    }
    if (noise_fill[category]) FillWithNoise(category, deviation, noise, out);
  }
  return shift;
}

}  // namespace g722
