#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>
#include <span>

#include "codecs/support/cabac.h"
#include "codecs/svac/svac_bitstream.h"

// The binary arithmetic decoder. A context holds the share of the less probable bin on a logarithmic scale, so that
// splitting the range is a subtraction.

struct alignas(8) SVACDEC_BIARI_CONTEXT {
  // No bytes: a store to one would make the compiler reload the decoder's state.
  uint16_t lps_size = kFresh;
  uint16_t mps = 0;
  uint16_t speed = kFastest;

  [[gnu::always_inline]] void after_mps(unsigned size) {
    const unsigned step = size >> speed;
    lps_size = static_cast<uint16_t>(size - step - (step >> 2));
  }
  [[gnu::always_inline]] void after_lps(unsigned size) {
    const unsigned now = speed, grown = size + kGrowth[now], swapped = grown >> 10;
    lps_size = static_cast<uint16_t>(swapped ? 2047 - grown : grown);
    mps = static_cast<uint16_t>(mps ^ swapped);
    // Only a context's first bin finds that size at that speed, and doesn't slow it down.
    if (size == kFresh && now == kFastest) [[unlikely]]
      return;
    speed = static_cast<uint16_t>(now + (now < kFastest + 2));
  }
  [[gnu::always_inline]] void after(unsigned bin) { bin == mps ? after_mps(lps_size) : after_lps(lps_size); }

 private:
  static constexpr uint16_t kFresh = 1023;
  static constexpr int kFastest = 3;
  static constexpr uint8_t kGrowth[6] = {0, 0, 0, 197, 95, 46};
};

// Small enough for a loop to keep a copy in registers. Past the data there are zeros.
class SVACDEC_ARIDECO_STATE {
 public:
  explicit SVACDEC_ARIDECO_STATE(std::span<const uint8_t> data) {
    while (!data.empty() && data.back() == 0) data = data.first(data.size() - 1);
    end_ = data.data() + data.size();
    next_ = -static_cast<ptrdiff_t>(data.size());
    cabac_refill(offset_, next_, end_);
  }

  // No encoder begins outside the range, goes on far beyond its data, or leaves a rest from which no end bin can come.
  bool began_well() const { return offset_ >> kPoint < range_; }
  bool overran(int allowed = kSvacOverrunBits) const {
    return 8 * next_ - (kPoint - 1 - std::countr_zero(offset_)) > allowed;
  }
  // The same, late but cheap, for loops that damage would keep going.
  bool exhausted() const { return next_ > 2 * kSvacOverrunBits / 8; }
  bool drained() const { return next_ >= 0 && std::has_single_bit(offset_); }

  [[gnu::always_inline]] unsigned decode(SVACDEC_BIARI_CONTEXT& context) {
    const unsigned size = context.lps_size, mps = context.mps;
    if (less_probable(size)) {
      context.after_lps(size);
      return mps ^ 1;
    }
    context.after_mps(size);
    return mps;
  }

  // With the mean of two contexts.
  [[gnu::always_inline]] unsigned decode(SVACDEC_BIARI_CONTEXT& first, SVACDEC_BIARI_CONTEXT& second) {
    const unsigned opposed = first.mps ^ second.mps, sum = first.lps_size + (second.lps_size ^ (-opposed & 2047));
    const unsigned beyond = sum >= 2047;
    const unsigned bin = first.mps ^ beyond ^ less_probable((beyond ? 4094 - sum : sum) >> 1);
    first.after(bin);
    second.after(bin);
    return bin;
  }

  // Nobody can predict these, so there is no branch. Doubled, all but two ranges fall into parts that differ by 2.
  [[gnu::always_inline]] unsigned equiprobable() {
    if (range_ == 256 || range_ == 511) [[unlikely]]
      return less_probable(1023);
    if (static_cast<uint32_t>(offset_) == 0) [[unlikely]]
      cabac_refill(offset_, next_, end_);
    offset_ <<= 1;
    const uint64_t more = (range_ + 1) << kPoint;
    const bool bin = offset_ >= more;
    offset_ -= more & -uint64_t{bin};
    range_ += 1 - 2 * uint64_t{bin};
    return bin;
  }

  [[gnu::always_inline]] bool end_of_slice() { return less_probable(4); }

 private:
  // offset_ has that many bits below the unit of range_.
  static constexpr int kPoint = 54;

  [[gnu::always_inline]] bool less_probable(unsigned lps_size) {
    if (static_cast<uint32_t>(offset_) == 0) [[unlikely]]
      cabac_refill(offset_, next_, end_);
    // Where the range of the more probable bin would fall below 256, everything doubles first.
    const uint64_t rest = range_ - (lps_size >> 2), more = rest | 256;
    const int borrow = rest < 256;
    offset_ <<= borrow;
    if (offset_ < more << kPoint) {
      range_ = more;
      return false;
    }
    const uint64_t less = (range_ << borrow) - more;
    const int places = 8 - (63 ^ __builtin_clzll(less));
    range_ = less << places;
    offset_ = (offset_ - (more << kPoint)) << places;
    return true;
  }

  uint64_t offset_ = uint64_t{1} << 62;
  uint64_t range_ = 511;
  const uint8_t* end_;
  int64_t next_;  // the first byte not yet taken, from the end
};
