#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>
#include <span>

#include "codecs/svac/svac_bitstream.h"

// The binary arithmetic decoder. A context holds the share of the less probable bin on a logarithmic scale, so that
// splitting the range is a subtraction.

struct SVACDEC_BIARI_CONTEXT {
  // No bytes: a store to one would make the compiler reload the decoder's state.
  uint16_t lps_size = 1023;
  uint16_t mps = 0;
  uint16_t adapt_count = 0;
  uint16_t speed = 3;  // follows from adapt_count

  [[gnu::always_inline]] void after_mps() {
    const unsigned step = lps_size >> speed;
    lps_size = static_cast<uint16_t>(lps_size - step - (step >> 2));
    adapt_count = std::max<uint16_t>(adapt_count, 1);
  }
  [[gnu::always_inline]] void after_lps() {
    constexpr uint8_t kGrowth[4] = {197, 197, 95, 46};
    const unsigned size = lps_size + kGrowth[adapt_count], swapped = size >> 10;
    lps_size = static_cast<uint16_t>(swapped ? 2047 - size : size);
    mps = static_cast<uint16_t>(mps ^ swapped);
    adapt_count = static_cast<uint16_t>(std::min(adapt_count + 1, 3));
    speed = static_cast<uint16_t>(adapt_count + 2);
  }
  [[gnu::always_inline]] void after(bool bin) { bin == mps ? after_mps() : after_lps(); }
};

// Small enough for a loop to keep a copy in registers. Past the data there are zeros.
class SVACDEC_ARIDECO_STATE {
 public:
  explicit SVACDEC_ARIDECO_STATE(std::span<const uint8_t> data) {
    while (!data.empty() && data.back() == 0) data = data.first(data.size() - 1);
    end_ = data.data() + data.size();
    next_ = -static_cast<ptrdiff_t>(data.size());
    refill();
  }

  // No encoder begins outside the range, goes on far beyond its data, or leaves a rest from which no end bin can come.
  bool began_well() const { return value_ >> kPoint < range_; }
  bool overran(int allowed = kSvacOverrunBits) const { return 8 * next_ - spare_ > allowed; }
  bool drained() const { return next_ >= 0 && value_ == 0; }

  [[gnu::always_inline]] bool decode(SVACDEC_BIARI_CONTEXT& context) {
    const bool mps = context.mps;
    if (less_probable(context.lps_size)) {
      context.after_lps();
      return !mps;
    }
    context.after_mps();
    return mps;
  }

  // With the mean of two contexts.
  [[gnu::always_inline]] bool decode(SVACDEC_BIARI_CONTEXT& first, SVACDEC_BIARI_CONTEXT& second) {
    const int a = first.lps_size, b = second.lps_size;
    const int size = first.mps == second.mps ? (a + b) >> 1 : 1023 - (std::abs(a - b) >> 1);
    const bool mps = a >= b ? second.mps : first.mps;
    const bool bin = mps != less_probable(static_cast<unsigned>(size));
    first.after(bin);
    second.after(bin);
    return bin;
  }

  // Nobody can predict these, so there is no branch.
  [[gnu::always_inline]] bool equiprobable() {
    const uint64_t more = split(1023);
    const bool bin = value_ >> kPoint >= more;
    const uint64_t mask = -uint64_t{bin};
    value_ -= more << kPoint & mask;
    range_ = more ^ ((more ^ (range_ - more)) & mask);
    renormalise();
    return bin;
  }

  [[gnu::always_inline]] bool end_of_slice() { return less_probable(4); }

 private:
  // value_ has that many bits below the unit of range_, of which spare_ are filled.
  static constexpr int kPoint = 54;

  // The range of the more probable bin. Where it would fall below 256, everything doubles first.
  [[gnu::always_inline]] uint64_t split(unsigned lps_size) {
    if (spare_ < 9) [[unlikely]]
      refill();
    const uint64_t rest = range_ - (lps_size >> 2);
    const int borrow = rest < 256;
    value_ <<= borrow;
    range_ <<= borrow;
    spare_ -= borrow;
    return rest | 256;
  }

  [[gnu::always_inline]] bool less_probable(unsigned lps_size) {
    const uint64_t more = split(lps_size);
    if (value_ < more << kPoint) {
      range_ = more;
      return false;
    }
    value_ -= more << kPoint;
    range_ -= more;
    renormalise();
    return true;
  }

  [[gnu::always_inline]] void renormalise() {
    const int shift = __builtin_clzll(range_) - 55;
    range_ <<= shift;
    value_ <<= shift;
    spare_ -= shift;
  }

  [[gnu::always_inline]] void refill() {
    uint32_t word = 0;
    if (next_ <= -4) [[likely]] {
      std::memcpy(&word, end_ + next_, 4);
      word = __builtin_bswap32(word);
    } else {
#pragma GCC unroll 1
      for (ptrdiff_t i = 0; next_ + i < 0; ++i) word |= uint32_t{end_[next_ + i]} << (24 - 8 * i);
    }
    next_ += 4;
    spare_ += 32;
    value_ |= uint64_t{word} << (kPoint - spare_);
  }

  uint64_t value_ = 0;
  uint64_t range_ = 511;
  int spare_ = -9;
  const uint8_t* end_;
  ptrdiff_t next_;  // the first byte not yet taken, from the end
};
