#pragma once

#include "codecs/hevc/hevc_kernels_lanes.h"

// Blocks of samples taken and given column by column, a column to a register: for vertical edges and for the
// horizontal modes of intra prediction.

namespace {

// Three rounds of interleaving the first four registers with the last four turn an 8x8 block over.
template <class V>
HEVC_INLINE void transpose(V (&v)[8]) {
  for (int round = 0; round < 3; ++round) {
    const V in[8] = {v[0], v[1], v[2], v[3], v[4], v[5], v[6], v[7]};
    for (int i = 0; i < 4; ++i) {
      v[2 * i] = zip_low(in[i], in[i + 4]);
      v[2 * i + 1] = zip_high(in[i], in[i + 4]);
    }
  }
}

// The same for bytes, two lines to a register. Takes lines 0 and 4, 1 and 5, ... interleaved; gives 0 and 1, 2 and 3,
// ... one after the other.
template <class V>
HEVC_INLINE void transpose8(V (&v)[4]) {
  for (int round = 0; round < 2; ++round) {
    const V in[4] = {v[0], v[1], v[2], v[3]};
    for (int i = 0; i < 2; ++i) {
      v[2 * i] = zip_low8(in[i], in[i + 2]);
      v[2 * i + 1] = zip_high8(in[i], in[i + 2]);
    }
  }
}

// Eight columns, as high as V has lanes.
template <int DEPTH, class V>
HEVC_INLINE void load_columns(V (&columns)[8], const uint8_t* from, ptrdiff_t stride) {
  const auto row = [&](int y) HEVC_INLINE_LAMBDA -> V {
    constexpr int kBytes = 8 * kHevcSampleBytes<DEPTH>;
    if constexpr (sizeof(V) == 16) {
      return load<kBytes>(from + y * stride);
    } else {
      return join(load<kBytes>(from + y * stride), load<kBytes>(from + (y + 8) * stride));
    }
  };
  if constexpr (DEPTH > 8) {
    for (int y = 0; y < 8; ++y) columns[y] = row(y);
    transpose(columns);
  } else {
    V bytes[4];
    for (int y = 0; y < 4; ++y) bytes[y] = zip_low8(row(y), row(y + 4));
    transpose8(bytes);
    for (int i = 0; i < 4; ++i) {
      columns[2 * i] = zip_low8(bytes[i], V{});
      columns[2 * i + 1] = zip_high8(bytes[i], V{});
    }
  }
}

template <int DEPTH, class V>
HEVC_INLINE void store_columns(uint8_t* to, ptrdiff_t stride, const V (&columns)[8]) {
  const auto give = [&](int y, V rows) HEVC_INLINE_LAMBDA {
    const auto give_half = [&](uint8_t* at, Xmm half) HEVC_INLINE_LAMBDA {
      DEPTH > 8 ? store<16>(at, half) : store_halves<8>(at, at + stride, half);
    };
    if constexpr (sizeof(V) == 16) {
      give_half(to + y * stride, rows);
    } else {
      give_half(to + y * stride, low_half(rows));
      give_half(to + (y + 8) * stride, high_half(rows));
    }
  };
  if constexpr (DEPTH > 8) {
    V rows[8];
    for (int x = 0; x < 8; ++x) rows[x] = clip_words<DEPTH>(columns[x]);
    transpose(rows);
    for (int y = 0; y < 8; ++y) give(y, rows[y]);
  } else {
    const V zip = repeat<V>(_mm_setr_epi8(0, 8, 1, 9, 2, 10, 3, 11, 4, 12, 5, 13, 6, 14, 7, 15));
    V bytes[4];
    for (int x = 0; x < 4; ++x) bytes[x] = shuffle8(pack_bytes(columns[x], columns[x + 4]), zip);
    transpose8(bytes);
    for (int i = 0; i < 4; ++i) give(2 * i, bytes[i]);
  }
}

// Four lines of four in the low halves of the registers.
HEVC_INLINE void transpose(Xmm (&v)[4]) {
  const Xmm even = zip_low(v[0], v[2]), odd = zip_low(v[1], v[3]);
  v[0] = zip_low(even, odd);
  v[1] = zip_high64(v[0], v[0]);
  v[2] = zip_high(even, odd);
  v[3] = zip_high64(v[2], v[2]);
}

}  // namespace
