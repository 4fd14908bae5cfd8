#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>

#include "codecs/avc/avc_cavlc_mb.h"
#include "codecs/avc/avc_cavlc_tables.h"
#include "codecs/avc/avc_scan.h"

namespace {

enum TokenTable : uint8_t { kToken0, kToken2, kToken4, kToken8, kTokenDc };

// The code table for a block by the sum of its neighbours' counts; unavailable ones count kNzUnavailable.
struct TokenTables {
  TokenTable by_sum[2 * kNzUnavailable + 1];
  constexpr TokenTables() : by_sum() {
    for (int sum = 0; sum <= 2 * kNzUnavailable; ++sum) {
      const int count = sum < kNzUnavailable ? (sum + 1) / 2 : sum % kNzUnavailable;
      by_sum[sum] = count < 2 ? kToken0 : count < 4 ? kToken2 : count < 8 ? kToken4 : kToken8;
    }
  }
};
constexpr TokenTables kTokenTables;

// The stream's next bits in a register.
class Window {
 public:
  explicit Window(zelvo::BitReader& reader) : reader_(reader), bits_(reader.Window()) {}
  ~Window() { reader_.Skip(taken_); }
  Window(const Window&) = delete;
  Window& operator=(const Window&) = delete;

  // Makes sure of so many bits, 57 at most.
  void Need(unsigned count) {
    if (taken_ + count <= 57) return;
    reader_.Skip(taken_);
    taken_ = 0;
    bits_ = reader_.Window();
  }
  unsigned Zeros() const { return static_cast<unsigned>(std::countl_zero(bits_)); }
  unsigned Peek(unsigned count) const { return static_cast<unsigned>(bits_ >> (64 - count)); }
  void Skip(unsigned count) {
    bits_ <<= count;
    taken_ += count;
  }
  unsigned Read(unsigned count) {
    // In two steps, so that no bits at all can be read too.
    const auto value = static_cast<unsigned>(bits_ >> 1 >> (63 - count));
    Skip(count);
    return value;
  }

 private:
  zelvo::BitReader& reader_;
  uint64_t bits_;
  unsigned taken_ = 0;
};

// Zeros before a level's first 1 in any stream whose levels fit 16 bits.
constexpr unsigned kLongestPrefix = 18;
constexpr unsigned kLongestLevel = 2 * kLongestPrefix - 2;

// suffix_length grows with the levels. first: the level behind fewer than three trailing ones, whose size is above 1.
// False: no such level.
[[gnu::always_inline]] inline bool read_level(Window& window, unsigned& suffix_length, bool first, int16_t& level) {
  const unsigned prefix = window.Zeros();
  unsigned code;
  if (prefix < 14 || (prefix == 14 && suffix_length > 0)) [[likely]] {
    window.Skip(prefix + 1);
    code = (prefix << suffix_length) + window.Read(suffix_length);
  } else if (prefix == 14) {
    window.Skip(prefix + 1);
    code = prefix + window.Read(4);
  } else if (prefix <= kLongestPrefix) {
    window.Skip(prefix + 1);
    code = (15u << suffix_length) + window.Read(prefix - 3);
    if (suffix_length == 0) code += 15;
    if (prefix > 15) code += (1u << (prefix - 3)) - 4096;
  } else {
    return false;
  }
  if (first) code += 2;
  const int size = static_cast<int>(code / 2 + 1);
  const int negative = -static_cast<int>(code & 1);
  level = static_cast<int16_t>((size ^ negative) - negative);
  if (suffix_length == 0) suffix_length = 1;
  if (size > 3 << (suffix_length - 1) && suffix_length < 6) ++suffix_length;
  return true;
}

// One block of at most MAX levels into the places that scan names. Answers how many there are, -1 for a damaged one.
template <int MAX>
[[gnu::always_inline]] inline int AVCDEC_cavld_cof4x4(zelvo::BitReader& reader, TokenTable table, const uint8_t* scan,
                                                      int16_t* levels) {
  Window window(reader);
  unsigned total, ones;
  if (MAX > 4 && table == kToken8) {
    const unsigned code = window.Read(6);
    total = code == 3 ? 0 : (code >> 2) + 1;
    ones = code == 3 ? 0 : code & 3;
    if (ones > total) return -1;
  } else {
    unsigned token;
    if constexpr (MAX == 4) {
      token = kAvcCavlc.coeff_token_dc[window.Peek(8)];
    } else {
      const unsigned zeros = window.Zeros();
      if (zeros > 15) return -1;
      token = kAvcCavlc.coeff_token[table][zeros][window.Peek(zeros + 4) & 7];
    }
    if (token == 0) return -1;
    window.Skip(token >> 8);
    total = token >> 2 & 63;
    ones = token & 3;
  }
  if (total == 0) return 0;
  if (total > MAX) return -1;

  int16_t level[16];
  for (unsigned i = 0; i < 3; ++i) level[i] = static_cast<int16_t>(1 - 2 * static_cast<int>(window.Peek(i + 1) & 1));
  window.Skip(ones);
  if (total > ones) {
    unsigned suffix_length = total > 10 && ones < 3;
    for (unsigned i = ones; i < total; ++i) {
      window.Need(kLongestLevel);
      if (!read_level(window, suffix_length, i == ones && ones < 3, level[i])) return -1;
    }
  }

  // total_zeros has up to 9 bits, and all run_before together up to 31.
  window.Need(40);
  unsigned left = 0;
  if (total < MAX) {
    unsigned zeros;
    if constexpr (MAX == 4) {
      zeros = kAvcCavlc.total_zeros_dc[total - 1][window.Peek(3)];
    } else {
      // A code of zeros alone may be followed by more of them.
      const unsigned row = std::min(window.Zeros(), 8u);
      zeros = kAvcCavlc.total_zeros[total - 1][row][window.Peek(row + 3) & 3];
    }
    if (zeros == 0) return -1;
    window.Skip(zeros & 15);
    left = zeros >> 4;
    if (total + left > MAX) return -1;
  }
  const uint8_t* place = scan + total + left - 1;
  levels[*place] = level[0];
  unsigned i = 1;
  for (; i < total && left > 0; ++i) {
    const unsigned entry = kAvcCavlc.run_before[left < 7 ? left - 1 : 6][window.Peek(3)];
    const unsigned run = entry != 0 ? entry >> 4 : window.Zeros() + 4;
    if (run > left) return -1;
    window.Skip(entry != 0 ? entry & 15 : run - 3);
    left -= run;
    place -= run + 1;
    levels[*place] = level[i];
  }
  for (; i < total; ++i) levels[*--place] = level[i];
  return static_cast<int>(total);
}

// The block at a cell of nz_cache, with its count.
template <int MAX>
[[gnu::always_inline]] inline bool read_block(zelvo::BitReader& reader, uint8_t* cell, const uint8_t* scan,
                                              int16_t* levels) {
  const TokenTable table = kTokenTables.by_sum[cell[-1] + cell[-8]];
  const int count = AVCDEC_cavld_cof4x4<MAX>(reader, table, scan, levels);
  *cell = static_cast<uint8_t>(count);
  return count >= 0;
}

constexpr int kQuadrantCell[4] = {kCacheFirst, kCacheFirst + 2, kCacheFirst + 16, kCacheFirst + 18};

template <int MAX>
[[gnu::noinline]] bool AVCDEC_cavld_luma_ac(AVCDEC_CONTEXT* ctx) {
  zelvo::BitReader reader = ctx->bits.reader;
  const uint8_t* scan = AVCDEC_ZIGSCAN_TAB[ctx->field_pic] + 16 - MAX;
  for (int q = 0; q < 4; ++q) {
    if (!(ctx->cur_mb->cbp_flags >> q & 1)) continue;
    int16_t* levels = ctx->coef_buf + 128 * (q >> 1) + 32 * (q & 1);
    for (int i = 0; i < 4; ++i) {
      const int cell = kQuadrantCell[q] + 8 * (i >> 1) + (i & 1);
      if (!read_block<MAX>(reader, ctx->nz_cache + cell, scan, levels + 64 * (i >> 1) + 16 * (i & 1))) return false;
    }
  }
  ctx->bits.reader = reader;
  return true;
}

// A quadrant's levels come as four blocks that take its scan positions in turn.
[[gnu::noinline]] bool AVCDEC_cavld_luma_idct8x8(AVCDEC_CONTEXT* ctx) {
  zelvo::BitReader reader = ctx->bits.reader;
  for (int q = 0; q < 4; ++q) {
    if (!(ctx->cur_mb->cbp_flags >> q & 1)) continue;
    uint8_t* cell = ctx->nz_cache + kQuadrantCell[q];
    for (int i = 0; i < 4; ++i)
      if (!read_block<16>(reader, cell + 8 * (i >> 1) + (i & 1), AVCDEC_ZIGZAG_8x8[ctx->field_pic][i],
                          ctx->coef_buf + 64 * q))
        return false;
    if ((cell[0] | cell[1] | cell[8] | cell[9]) == 0) ctx->cur_mb->cbp_flags &= static_cast<uint16_t>(~(1u << q));
  }
  ctx->bits.reader = reader;
  return true;
}

[[gnu::noinline]] bool AVCDEC_cavld_chroma_ac(AVCDEC_CONTEXT* ctx) {
  zelvo::BitReader reader = ctx->bits.reader;
  const uint8_t* scan = AVCDEC_ZIGSCAN_TAB[ctx->field_pic] + 1;
  for (int i = 0; i < 8; ++i) {
    uint8_t* cell = ctx->nz_cache + (i < 4 ? kCacheCb : kCacheCr) + 8 * (i >> 1 & 1) + (i & 1);
    if (!read_block<15>(reader, cell, scan, ctx->coef_buf + 256 + 16 * i)) return false;
  }
  ctx->bits.reader = reader;
  return true;
}

[[gnu::noinline]] bool read_luma_dc(AVCDEC_CONTEXT* ctx) {
  const uint8_t* cell = ctx->nz_cache + kCacheFirst;
  std::memset(ctx->dc_buf, 0, sizeof ctx->dc_buf);
  return AVCDEC_cavld_cof4x4<16>(ctx->bits.reader, kTokenTables.by_sum[cell[-1] + cell[-8]],
                                 AVCDEC_ZIGSCAN_TAB[ctx->field_pic], ctx->dc_buf) >= 0;
}

[[gnu::noinline]] bool AVCDEC_cavld_chroma_dc2x2(AVCDEC_CONTEXT* ctx, int16_t* levels) {
  static constexpr uint8_t kPlaces[4] = {0, 16, 32, 48};
  return AVCDEC_cavld_cof4x4<4>(ctx->bits.reader, kTokenDc, kPlaces, levels) >= 0;
}

}  // namespace

int32_t AVCDEC_cavld_block_residual(AVCDEC_CONTEXT* ctx) {
  const unsigned flags = ctx->cur_mb->mb_flags;
  const unsigned cbp = ctx->cur_mb->cbp_flags;
  if (flags & kMbIntra16x16) {
    if (!read_luma_dc(ctx)) return 0;
    if ((cbp & kCbpLuma) && !AVCDEC_cavld_luma_ac<15>(ctx)) return 0;
  } else if (cbp & kCbpLuma) {
    if (!(flags & kMbTransform8x8 ? AVCDEC_cavld_luma_idct8x8(ctx) : AVCDEC_cavld_luma_ac<16>(ctx))) return 0;
  }
  if (cbp & kCbpChroma) {
    if (!AVCDEC_cavld_chroma_dc2x2(ctx, ctx->coef_buf + 256)) return 0;
    if (!AVCDEC_cavld_chroma_dc2x2(ctx, ctx->coef_buf + 320)) return 0;
    if ((cbp & kCbpChroma) == 0x20 && !AVCDEC_cavld_chroma_ac(ctx)) return 0;
  }
  return 1;
}
