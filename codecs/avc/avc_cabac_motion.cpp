/*
 * Reads the motion syntax of a CABAC macroblock. PartitionReader is given a CabacMotion as its
 * source of reference indices, vector differences and sub-macroblock types, and these choose their
 * contexts from the caches and difference rows in the context. Border vectors are saved only when
 * the whole macroblock was read without damage.
 */
#include <cstdlib>

#include "codecs/avc/avc_partition.h"
#include "codecs/support/cabac.h"

namespace {

constexpr int kLongestIndex = 32;
constexpr int kMvdX = 40;
constexpr int kMvdY = 47;

class CabacMotion {
 public:
  explicit CabacMotion(AVCDEC_CONTEXT* ctx) : ctx_(ctx), reader_(ctx->cabac) {}
  bool Damaged() const { return damaged_; }

  int Index(int list, int cell) {
    const int8_t* ref = ctx_->ref_cache[list] + cell;
    bool a = ref[-1] > 0;
    bool b = ref[-8] > 0;
    // With two lists, a neighbour predicted directly counts as index 0. For cell kCacheFirst + 18,
    // row and column are both 1, so its own flag is direct_cache[10], the left one [9] and the
    // upper one [6].
    if (ctx_->num_lists == 2) {
      const int row = (cell - kCacheFirst) / 16;
      const int column = (cell - kCacheFirst) % 8 / 2;
      const uint8_t* direct = ctx_->direct_cache + 5 + 4 * row + column;
      a = a && !direct[-1];
      b = b && !direct[-4];
    }
    if (!reader_.Decision(54 + a + 2u * b)) return 0;
    if (!reader_.Decision(58)) return 1;
    int index = 2;
    while (index < kLongestIndex && reader_.Decision(59)) ++index;
    return index;
  }

  template <int WIDTH, int HEIGHT>
  AVCDEC_MV Difference(int list, int block) {
    const int stride = ctx_->mvd_stride;
    const int x = 4 * ctx_->mb_x + (block & 3);
    const int y = block >> 2;
    AVCDEC_MV* here = ctx_->mvd_row[list] + y * stride + x;
    const AVCDEC_MV a = here[-1];
    // The top row of blocks looks up into row 3 of the macroblock above, which is kept in a
    // separate buffer.
    const AVCDEC_MV b = y > 0 ? here[-stride] : ctx_->mvd_row_above[list][3 * stride + x];
    const int16_t mvd_x = Component(kMvdX, std::abs(a.x) + std::abs(b.x));
    const AVCDEC_MV mvd = {mvd_x, Component(kMvdY, std::abs(a.y) + std::abs(b.y))};
    // Later blocks take their neighbour sums from these cells, so the whole partition is filled,
    // not just its first block.
    avc_fill<WIDTH, HEIGHT>(here, mvd, stride);
    return mvd;
  }

  int SubType() { return ctx_->num_lists == 1 ? SubTypeP() : SubTypeB(); }

  void Direct(unsigned quadrants) {
    uint8_t* direct = ctx_->direct_cache + 5;
    for (int q = 0; q < 4; ++q) direct[4 * (q >> 1) + (q & 1)] = quadrants >> q & 1;
  }

 private:
  // sum: of the neighbours' absolute values.
  [[gnu::noinline]] int16_t Component(unsigned context, int sum) {
    // Neighbour sums of 0 to 2, 3 to 32 and above pick one of three contexts. The bins after it
    // use the four contexts from base + 3 and stay on the last.
    if (!reader_.Decision(context + (sum > 2) + (sum > 32))) return 0;
    constexpr int kLongestPrefix = 9;
    int value = 1;
    context += 3;
    while (value < kLongestPrefix && reader_.Decision(context)) {
      if (value < 4) ++context;
      ++value;
    }
    if (value == kLongestPrefix) {
      const int32_t rest = reader_.Golomb(3);
      // Damage is only noted here; AVCDEC_cabad_motion_vec rejects the macroblock after its
      // partitions have been read.
      damaged_ |= rest < 0;
      value += rest;
    }
    return static_cast<int16_t>(reader_.Signed(value));
  }

  int SubTypeP() {
    if (reader_.Decision(21)) return kMbPart0List0;
    if (!reader_.Decision(22)) return kMbPart0List0 | 1;
    return kMbPart0List0 | (reader_.Decision(23) ? 2 : 3);
  }

  int SubTypeB() {
    constexpr int kList0 = kMbPart0List0;
    constexpr int kList1 = kMbPart0List1;
    constexpr int kBoth = kList0 | kList1;
    // By the last two bins: [0] behind 110, [1] behind 1110.
    constexpr int kTypes[2][4] = {{kBoth, kList0 | 1, kList0 | 2, kList1 | 1},
                                  {kList1 | 2, kBoth | 1, kBoth | 2, kList0 | 3}};
    if (!reader_.Decision(36)) return kMbDirect;
    if (!reader_.Decision(37)) return reader_.Decision(39) ? kList1 : kList0;
    const unsigned long_code = reader_.Decision(38);
    if (long_code && reader_.Decision(39)) return reader_.Decision(39) ? kBoth | 3 : kList1 | 3;
    // Bins 1 1 1 0 0 1 arrive here with long_code 1, then read 0 and 1: kTypes[1][1], kBoth | 1.
    const unsigned high = reader_.Decision(39);
    return kTypes[long_code][2 * high + reader_.Decision(39)];
  }

  AVCDEC_CONTEXT* ctx_;
  CabacReader reader_;
  bool damaged_ = false;
};

}  // namespace

int32_t AVCDEC_cabad_motion_vec(AVCDEC_CONTEXT* ctx) {
  CabacMotion coder(ctx);
  if (!PartitionReader<CabacMotion>(ctx, coder).Read() || coder.Damaged()) return 0;
  AVCDEC_save_border_mv(ctx);
  return 1;
}
