// The unary codes of arithmetic slices at their limits, which no stream of pictures reaches.
#include <gtest/gtest.h>

#include "tests/svac/Decoder.h"
#include "tests/svac/Syntax.h"

namespace svac_test {
namespace {

// The counterpart of the decoder's arithmetic decoding. low_ holds the lower end of the current
// interval as single bits, range_ its width, which is between 256 and 511 whenever Put() returns.
class Encoder {
 public:
  // A bin that isn't the expected one makes size grow, and at 1024 the expectation flips. In a
  // fresh context a first true bin gives 1023 + 197 = 1220, so size becomes 827 and true is
  // expected from then on; a second one lowers it to 827 - 103 - 25 = 699.
  void Bins(int context, bool bin, int count = 1) {
    for (Context& c = contexts_[context]; count > 0; --count) {
      Put(c.size, bin != c.mps);
      const int speed = std::max(c.seen, 1) + 2;
      if (bin == c.mps) {
        c.size -= (c.size >> speed) + (c.size >> (speed + 2));
        c.seen = std::max(c.seen, 1);
        continue;
      }
      c.size += speed == 3 ? 197 : speed == 4 ? 95 : 46;
      c.seen = std::min(c.seen + 1, 3);
      if (c.size >= 1024) c = {2047 - c.size, !c.mps, c.seen};
    }
  }
  // Each bin takes the next context up to last.
  void Unary(int first, int last, int zeros) {
    // With first 3, last 7 and two zeros, this codes 0, 0, 1 in contexts 3, 4 and 5.
    for (int i = 0; i <= zeros; ++i) Bins(std::min(first + i, last), i == zeros);
  }
  // Halves the range as nearly as possible and adapts nothing: 511 splits into 256 and 255.
  void Even(bool bin, int count = 1) {
    while (count--) Put(1023, bin);
  }
  Bytes EndSlice(Bits header) {
    // The improbable bin leaves a range of 1, which Put() doubles eight times, so that low_ is
    // complete. Its bits must start at a byte boundary, hence the alignment of the header.
    Put(4, true);
    header.Align();
    for (const int bit : low_) header.U(1, bit);
    return header;
  }

 private:
  struct Context {
    int size = 1023;
    bool mps = false;
    int seen = 0;
  };

  void Double() {
    low_.push_back(0);
    range_ *= 2;
  }
  void Put(int size, bool less_probable) {
    int more = range_ - size / 4;
    if (more < 256) {
      Double();
      more += 256;
    }
    range_ = less_probable ? range_ - more : more;
    if (!less_probable) return;
    // Adds more to low_ from the last bit on, with more as the carry: 1 added to 011 gives 100.
    // The interval stays within the first nine bits' reach, so no carry leaves the front.
    for (auto bit = low_.rbegin(); more != 0; ++bit, more >>= 1) *bit = (more += *bit) & 1;
    while (range_ < 256) Double();
  }

  Context contexts_[331];
  std::vector<int> low_ = std::vector<int>(9);
  int range_ = 511;
};

// The only macroblock of a P picture, with one coefficient unless it is skipped.
struct Macroblock {
  int skip_bins = 1;
  int type_bins = 2;  // 2: one vector; from 6 on: intra in 4x4 blocks
  int reference = 0;
  int escape_ones = 0;
  int level = 2;
  int run = 0;

  void Write(Encoder& out) const {
    out.Unary(0, 1, skip_bins - 1);
    if (skip_bins > 1) return;
    out.Unary(3, 7, type_bins - 1);
    if (type_bins >= 6) {
      out.Bins(20, true, 16);
      for (const int context : {327, 28, 29, 30, 31, 32}) out.Bins(context, false);
      return;
    }
    out.Bins(52, reference == 0);
    if (reference > 0) out.Unary(56, 57, reference - 1);
    for (const int context : {40, 43}) out.Bins(context, true);
    out.Even(true, escape_ones);
    // The zero that ends the ones, a suffix three bins longer than their number, and one bin more:
    // 17 zeros after 12 ones.
    out.Even(false, 1 + escape_ones + 3 + 1);
    out.Bins(46, false);

    out.Bins(28, true);
    for (const int context : {28, 28, 31, 32}) out.Bins(context, false);
    out.Unary(59, 60, level - 1);
    out.Even(false);
    out.Unary(63, 64, run);
    // The block's end comes from two unused contexts, unless the level wrapped to 0.
    level % 256 ? out.Even(true) : out.Bins(59, true);
  }
};

TEST(Arithmetic, CodesAreGoodUpToTheirLimits) {
  const std::tuple<const char*, Macroblock, Macroblock> cases[] = {
      {"skip", {.skip_bins = 64}, {.skip_bins = 65}},
      {"type", {.type_bins = 64}, {.type_bins = 65}},
      {"reference", {.reference = 1}, {.reference = 2}},
      {"vector", {.escape_ones = 12}, {.escape_ones = 13}},
      {"level", {.level = 32767}, {.level = 32768}},
      {"run", {.run = 63}, {.run = 64}},
      {"run that a byte wraps", {.level = 256, .run = 63}, {.run = 255}}};
  // Each call takes a fresh decoder and gives it an intra picture to refer to. The arithmetic
  // parameter set then replaces the first under the same id 0.
  const auto decode = [](const Macroblock& mb) {
    Decoder decoder({16, 16});
    EXPECT_EQ(decoder.Decode(Join({Sequence{.mb_width = 1, .mb_height = 1}, ParameterSet{}, Slice{}().Intra(1)})),
              kCodecOk);
    Encoder encoder;
    mb.Write(encoder);
    return decoder.Decode(Join({ParameterSet{.arithmetic = true}, encoder.EndSlice(Slice{kP}())}));
  };
  for (const auto& [name, longest, too_long] : cases) {
    EXPECT_EQ(decode(longest), kCodecOk) << name;
    EXPECT_EQ(decode(too_long), kCodecDamagedData) << name;
  }
}

}  // namespace
}  // namespace svac_test
