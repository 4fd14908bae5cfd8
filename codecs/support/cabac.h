#pragma once

#include <bit>
#include <cstdint>
#include <cstring>

// The binary arithmetic decoder that H.264 and H.265 have in common.

// A context. It holds all that its next bin needs, which then waits for a single load.
struct alignas(16) CabacState {
  // Range of the unlikely value and, 8 bits above, the places by which it is scaled up afterwards: 16 bits for each
  // value of the two bits below the range's highest.
  uint64_t unlikely;
  int64_t state;  // pStateIdx << 1 | valMPS
};

struct CabacTables {
  CabacState by_state[128];
  CabacState next[256];  // [128 + state] after the likely value, [127 - state] after the other
};
extern const CabacTables cabac_tables;

// A context at the start of a slice.
inline CabacState cabac_initial_state(int slope, int offset, int qp) {
  int state = 2 * (((slope * qp) >> 4) + offset) - 127;
  state ^= state >> 31;
  return cabac_tables.by_state[state > 124 ? 124 + (state & 1) : state];
}

// Of the bits read ahead behind an offset: a single one marks their end, and zeros follow. This puts 32 more in its
// place, once the lower half is empty. Past the data, zeros are taken.
uint32_t cabac_last_bytes(const uint8_t* end, int64_t past_end);
[[gnu::always_inline]] inline void cabac_refill(uint64_t& offset, int64_t& past_end, const uint8_t* end) {
  const int mark = std::countr_zero(offset);
  uint32_t word;
  if (past_end <= -4) [[likely]] {
    std::memcpy(&word, end + past_end, 4);
    word = __builtin_bswap32(word);
  } else {
    word = cabac_last_bytes(end, past_end);
  }
  past_end += 4;
  offset += ((uint64_t{word} * 2 + 1) << (mark - 32)) - (uint64_t{1} << mark);
}

// The decoder between two readers. A codec derives from it and adds the state bytes of its contexts as `states`.
struct CabacEngine {
  uint64_t low;
  uint64_t range;
  int64_t past_end;    // next byte to take, counted from the end. Above 0: zeros were taken instead of data; more than
                       // 8 of them mean damaged data
  const uint8_t* end;  // of the slice's data
};

// The arithmetic decoder while it reads: a function that decodes bins makes one, which keeps the engine in registers
// and puts it back at the end. Only one may live at a time.
//
// The offset of the standard stands in bits 54 to 62 of low. Below it follow bits read ahead, then a single one that
// marks their end, then zeros. So low never equals a scaled range, and an empty lower half means it is time to read on.
class CabacReader {
 public:
  template <class Cabac>
  explicit CabacReader(Cabac& cabac)
      : low_(cabac.low),
        range_(static_cast<uint32_t>(cabac.range)),
        past_end_(cabac.past_end),
        end_(cabac.end),
        states_(cabac.states),
        cabac_(cabac) {}
  ~CabacReader() { Store(); }
  CabacReader(const CabacReader&) = delete;
  CabacReader& operator=(const CabacReader&) = delete;

  // Between these two, another reader may live.
  void Store() {
    cabac_.low = low_;
    cabac_.range = range_;
    cabac_.past_end = past_end_;
  }
  void Load() {
    low_ = cabac_.low;
    range_ = static_cast<uint32_t>(cabac_.range);
    past_end_ = cabac_.past_end;
  }

  CabacState* States() const { return states_; }

  // Starts on the byte that past_end names.
  void Start() {
    low_ = uint64_t{1} << 62;
    range_ = 510;
    Refill();
  }
  uint32_t Offset() const { return static_cast<uint32_t>(low_ >> kShift); }

  unsigned Decision(unsigned context) { return Decision(states_ + context); }
  [[gnu::always_inline]] unsigned Decision(CabacState* state) { return Decision(state, state->unlikely); }
  // unlikely_ranges: the state's, for who can fetch them before it is known which state comes next.
  [[gnu::always_inline]] unsigned Decision(CabacState* state, uint64_t unlikely_ranges) {
    const uint64_t lps = unlikely_ranges >> (range_ >> 2 & 0x30);
    const uint32_t lps_range = static_cast<uint8_t>(lps), lps_places = static_cast<uint8_t>(lps >> 8);
    const uint32_t mps_range = range_ - lps_range, mps_places = mps_range >> 8 ^ 1;
    const uint64_t scaled = uint64_t{mps_range} << kShift;
    // All ones when the unlikely value was coded.
    const int64_t unlikely = static_cast<int64_t>(scaled - low_) >> 63;
    const auto mask = static_cast<uint32_t>(unlikely);
    const int64_t outcome = unlikely ^ state->state;
    low_ -= scaled & static_cast<uint64_t>(unlikely);
    // Both outcomes are scaled up before the choice is known: the next bin waits for the range.
    const uint32_t mps_next = mps_range < 256 ? 2 * mps_range : mps_range;
    range_ = mps_next ^ ((mps_next ^ lps_range << lps_places) & mask);
    *state = cabac_tables.next[128 + outcome];
    low_ <<= mps_places + ((lps_places - mps_places) & mask);
    if (static_cast<uint32_t>(low_) == 0) Refill();
    return outcome & 1;
  }

  unsigned Bypass() { return static_cast<unsigned>(-BypassMask()); }
  // value, or -value when the next bin is 1.
  int32_t Signed(int32_t value) {
    const int32_t mask = BypassMask();
    return (value ^ mask) - mask;
  }

  // Bypass bins are the digits of the offset divided by the range, so that up to kMostBins come at once.
  static constexpr unsigned kMostBins = 22;
  uint32_t PeekBypass(unsigned count) const { return static_cast<uint32_t>(low_ >> (kShift - count)) / range_; }
  // bins: the first count of those peeked.
  void TakeBypass(uint32_t bins, unsigned count) {
    low_ = (low_ << count) - (uint64_t{bins * range_} << kShift);
    if (static_cast<uint32_t>(low_) == 0) Refill();
  }
  uint32_t Bypass(unsigned count) {
    const uint32_t bins = PeekBypass(count);
    TakeBypass(bins, count);
    return bins;
  }

  unsigned Terminal() {
    range_ -= 2;
    if (low_ > uint64_t{range_} << kShift) return 1;
    if (range_ < 256) Shift(1);
    return 0;
  }

  // Exp-Golomb code of order k; -1 when it is too long for any value that a stream may hold.
  int32_t Golomb(unsigned k) {
    int32_t value = 0;
    while (Bypass()) {
      value += 1 << k;
      if (++k > kLongestGolomb) return -1;
    }
    while (k-- > 0) value += static_cast<int32_t>(Bypass() << k);
    return value;
  }

  // After a terminating bin of 1: the next whole byte, counted from the end; and going on at another one.
  int64_t NextByte() const { return past_end_ - (kShift - 1 - std::countr_zero(low_)) / 8; }
  const uint8_t* End() const { return end_; }
  void Restart(int64_t past_end) {
    past_end_ = past_end;
    Start();
  }

 private:
  static constexpr int kShift = 54;
  static constexpr unsigned kLongestGolomb = 16;

  void Shift(unsigned places) {
    range_ <<= places;
    low_ <<= places;
    if (static_cast<uint32_t>(low_) == 0) Refill();
  }

  int32_t BypassMask() {
    low_ <<= 1;
    if (static_cast<uint32_t>(low_) == 0) Refill();
    const uint64_t scaled = uint64_t{range_} << kShift;
    const int64_t one = static_cast<int64_t>(scaled - low_) >> 63;
    low_ -= scaled & static_cast<uint64_t>(one);
    return static_cast<int32_t>(one);
  }

  void Refill() { cabac_refill(low_, past_end_, end_); }

  uint64_t low_;
  uint32_t range_;
  int64_t past_end_;
  const uint8_t* end_;
  CabacState* states_;
  CabacEngine& cabac_;
};
