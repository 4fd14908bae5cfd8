/*
 * Fills the motion compensation slots with SSE2 forms that match the portable ones. interpolate
 * picks a way for each pair of phases at compile time, and slide leads it down the block with a
 * window of rows already filtered across, so that each row is loaded and filtered once. Row holds
 * samples widened to 16 bits, each applies an operation to its one or two registers, and put
 * stores the clipped bytes or averages them with the destination.
 */
#include "codecs/support/lanes.h"
#include "codecs/svac/svac_mc.h"

// Interpolation in 16-bit lanes throughout. A quarter filter's sum doesn't fit them, so it is kept in two parts,
// 32 * coarse + fine, which both do even after a half filter on top.

#if ZELVO_LANES
namespace {

using namespace lanes;

// A row of a block, N samples wide.
template <int N>
struct Row {
  Words8 part[N / 8];

  [[gnu::always_inline]] static Row at(const uint8_t* from) {
    const __m128i bytes = load<N>(from);
    if constexpr (N == 16) {
      return {{Words8(widen(bytes)), Words8(widen_high(bytes))}};
    } else {
      return {{Words8(widen(bytes))}};
    }
  }
  [[gnu::always_inline]] __m128i clipped() const {
    // With N = 8 both arguments are the same part, and put stores only the low 8 bytes.
    return _mm_packus_epi16(__m128i(part[0]), __m128i(part[N / 8 - 1]));
  }
};

// operation on each part of the rows.
template <class Operation, int N, class... Rows>
[[gnu::always_inline]] inline Row<N> each(Operation operation, Row<N> first, Rows... others) {
  if constexpr (N == 16) {
    return {{operation(first.part[0], others.part[0]...), operation(first.part[1], others.part[1]...)}};
  } else {
    return {{operation(first.part[0], others.part[0]...)}};
  }
}

// Saturates only where the result is clipped anyway.
[[gnu::always_inline]] inline Words8 add_bright(Words8 a, Words8 b) {
  return Words8(_mm_adds_epi16(__m128i(a), __m128i(b)));
}

// Samples give -510 to 2550. A second pass over such sums stays within -10200 and 25500 + 1020 =
// 26520, so it still fits.
constexpr auto kHalf = [](Words8 a, Words8 b, Words8 c, Words8 d) { return (b + c) * 5 - (a + d); };

// Samples in the order of the taps -1, -2, 96, 42, -7.
constexpr auto kCoarse = [](Words8 near, Words8 far) { return near + near + near + far; };
// On samples followed by a half filter, or on half sums directly, this stays within 30600 either
// way, which leaves room for the 512 in kJoin.
constexpr auto kFine = [](Words8 a, Words8 b, Words8 far, Words8 e) {
  return (far - e) * 7 + (far + far + far) - (a + b + b);
};
// With near and far at 255 and the rest 0 the sum is 24544 + 10710 = 35254. It saturates to 32767,
// and >> 7 gives 255, just what clipping 275 would give.
constexpr auto kQuarterSample = [](Words8 a, Words8 b, Words8 near, Words8 far, Words8 e) {
  return add_bright(near * 96 - (a + b + b) + 64, (far * 6 - e) * 7) >> 7;
};
// Equals (32 * coarse + fine + 512) >> 10, since the bits dropped by the inner shift can't change
// the result of the outer one.
constexpr auto kJoin = [](Words8 coarse, Words8 fine) { return (coarse + ((fine + 512) >> 5)) >> 5; };

// Where tap 0 to 4 of a quarter filter lies; phase 3 is the mirror image of phase 1.
constexpr int place(int phase, int tap) {
  // Tap 2, the one with 96, lies at 0 for phase 1 and at 1 for phase 3, each time the nearer whole
  // sample.
  return phase == 1 ? tap - 2 : 3 - tap;
}

template <int N, bool AVG>
[[gnu::always_inline]] inline void put(uint8_t* dst, __m128i bytes) {
  store<N>(dst, AVG ? _mm_avg_epu8(bytes, load<N>(dst)) : bytes);
}

// Goes down a block of HEIGHT rows: finish(y, window) gets what take() made of the TAPS rows from y - ABOVE on.
template <int HEIGHT, int TAPS, int ABOVE, class Take, class Finish>
[[gnu::always_inline]] inline void slide(const uint8_t* src, ptrdiff_t stride, Take take, Finish finish) {
  decltype(take(src)) window[TAPS];
  src -= ABOVE * stride;
#pragma GCC unroll 4
  // Fills all but the first place, as the loop below moves the window up before it takes a row.
  // With one tap nothing is loaded ahead.
  for (int i = 1; i < TAPS; ++i, src += stride) window[i] = take(src);
#pragma GCC unroll 4
  for (ptrdiff_t y = 0; y < HEIGHT; ++y, src += stride) {
#pragma GCC unroll 4
    for (int i = 1; i < TAPS; ++i) window[i - 1] = window[i];
    window[TAPS - 1] = take(src);
    // window[i] now belongs to row y - ABOVE + i.
    finish(y, window);
  }
}

template <int N, int HEIGHT, int X, int Y, bool AVG>
[[gnu::always_inline]] inline void interpolate(uint8_t* dst, const uint8_t* src, ptrdiff_t stride) {
  using R = Row<N>;
  const auto out = [&](ptrdiff_t y, R row) { put<N, AVG>(dst + y * stride, row.clipped()); };
  const auto whole = [](const uint8_t* at) { return R::at(at); };
  const auto half = [](const uint8_t* at) {
    return each(kHalf, R::at(at - 1), R::at(at), R::at(at + 1), R::at(at + 2));
  };
  const auto half_down = [](const R* w) { return each(kHalf, w[0], w[1], w[2], w[3]); };
  const auto across = [](const uint8_t* at, int tap) { return R::at(at + place(X, tap)); };
  // Phase 1 reaches two rows up and two down, phase 3 one up and three down. Either way down()
  // stays within the five rows of the window.
  constexpr int kAbove = Y == 1 ? 2 : 1;
  const auto down = [](const R* w, int tap) { return w[kAbove + place(Y, tap)]; };
  const auto eighth = [](Words8 sum) { return (sum + 4) >> 3; };

  if constexpr (X == 0 && Y == 0) {
    for (ptrdiff_t y = 0; y < HEIGHT; ++y) put<N, AVG>(dst + y * stride, load<N>(src + y * stride));
  } else if constexpr (X == 2 && Y == 0) {
    slide<HEIGHT, 1, 0>(src, stride, half, [&](ptrdiff_t y, const R* w) { out(y, each(eighth, w[0])); });
  } else if constexpr (Y == 0) {
    const auto quarter = [&](const uint8_t* at) {
      return each(kQuarterSample, across(at, 0), across(at, 1), across(at, 2), across(at, 3), across(at, 4));
    };
    slide<HEIGHT, 1, 0>(src, stride, quarter, [&](ptrdiff_t y, const R* w) { out(y, w[0]); });
  } else if constexpr (X == 0 && Y == 2) {
    slide<HEIGHT, 4, 1>(src, stride, whole, [&](ptrdiff_t y, const R* w) { out(y, each(eighth, half_down(w))); });
  } else if constexpr (X == 0) {
    slide<HEIGHT, 5, kAbove>(src, stride, whole, [&](ptrdiff_t y, const R* w) {
      out(y, each(kQuarterSample, down(w, 0), down(w, 1), down(w, 2), down(w, 3), down(w, 4)));
    });
  } else if constexpr (X == 2 && Y == 2) {
    slide<HEIGHT, 4, 1>(src, stride, half, [&](ptrdiff_t y, const R* w) {
      out(y, each([](Words8 sum) { return (sum + 32) >> 6; }, half_down(w)));
    });
  } else if constexpr (X == 2) {
    // Filters across by halves first, then down by quarters on these sums, which only fit when
    // split into coarse and fine.
    slide<HEIGHT, 5, kAbove>(src, stride, half, [&](ptrdiff_t y, const R* w) {
      out(y, each(kJoin, each(kCoarse, down(w, 2), down(w, 3)),
                  each(kFine, down(w, 0), down(w, 1), down(w, 3), down(w, 4))));
    });
  } else if constexpr (Y == 2) {
    struct Parts {
      R coarse, fine;
    };
    const auto parts = [&](const uint8_t* at) {
      const R far = across(at, 3);
      return Parts{each(kCoarse, across(at, 2), far), each(kFine, across(at, 0), across(at, 1), far, across(at, 4))};
    };
    // The half filter is linear, so both parts can go through it separately and be joined
    // afterwards.
    slide<HEIGHT, 4, 1>(src, stride, parts, [&](ptrdiff_t y, const Parts* w) {
      out(y, each(kJoin, each(kHalf, w[0].coarse, w[1].coarse, w[2].coarse, w[3].coarse),
                  each(kHalf, w[0].fine, w[1].fine, w[2].fine, w[3].fine)));
    });
  } else {
    // Phase 3 takes the next column or row: X = 3, Y = 1 gives src + 1.
    const uint8_t* nearest = src + Y / 2 * stride + X / 2;
    slide<HEIGHT, 4, 1>(src, stride, half, [&](ptrdiff_t y, const R* w) {
      // Dropping the six bits first gives the same as (centre + 64 * sample + 64) >> 7, because
      // sample is whole.
      const auto mean = [](Words8 centre, Words8 sample) { return ((centre >> 6) + sample + 1) >> 1; };
      out(y, each(mean, half_down(w), R::at(nearest + y * stride)));
    });
  }
}

struct Sse2 {
  template <int N, int X, int Y, bool AVG>
  [[gnu::flatten]] static void luma(uint8_t* dst, const uint8_t* src, ptrdiff_t stride) {
    // Two windows of whole rows are more than the registers hold.
    if constexpr (N == 16 && X % 2 == 1 && Y == 2) {
#pragma GCC unroll 1
      // Two columns of 8 samples, each over the full height, so that a window has one register for
      // each part of a row.
      for (int x = 0; x < N; x += 8) interpolate<8, N, X, Y, AVG>(dst + x, src + x, stride);
    } else {
      interpolate<N, N, X, Y, AVG>(dst, src, stride);
    }
  }

  template <int N, bool AVG>
  [[gnu::flatten]] static void chroma(const uint8_t* src, uint8_t* dst, ptrdiff_t stride, SvacVector mv) {
    using R = Row<2 * N>;
    // Without fractions this is a plain copy or average, which needs neither the extra pair nor
    // the extra row.
    if (((mv.x | mv.y) & 7) == 0) return interpolate<2 * N, N, 0, 0, AVG>(dst, src, stride);
    const auto fx = Words8(_mm_set1_epi16(mv.x & 7)), fy = Words8(_mm_set1_epi16(mv.y & 7));
    const Words8 gx = 8 - fx, gy = 8 - fy;
    const auto across = [&](const uint8_t* at) {
      // The 4 is multiplied by gy + fy = 8 in the next step and becomes the 32 that rounds the
      // shift by 6.
      return each([&](Words8 a, Words8 b) { return a * gx + b * fx + 4; }, R::at(at), R::at(at + 2));
    };
    slide<N, 2, 0>(src, stride, across, [&](ptrdiff_t y, const R* w) {
      // At most 8 * 2044 = 16352, so 16 bits are enough.
      const R row = each([&](Words8 a, Words8 b) { return (a * gy + b * fy) >> 6; }, w[0], w[1]);
      put<2 * N, AVG>(dst + y * stride, row.clipped());
    });
  }
};

}  // namespace

void svac_fill_mc_lanes(SVACDEC_simd_funcs& table) {
  svac_fill_mc_from<Sse2>(table);
}
#endif
