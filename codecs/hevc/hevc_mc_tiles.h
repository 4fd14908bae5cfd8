#pragma once

#include "codecs/hevc/hevc_kernels_lanes.h"

// Inter prediction walks down a block in tiles of two rows, so that narrow blocks fill their registers too. A shape
// says how a tile lies in registers:
//   words          loads 16-bit values
//   bytes_widened  loads bytes as 16-bit values
//   window         loads, for each run of kRun lanes, the bytes from its first column on
//   between        the lower row of one tile and the upper row of the next
//   store_words    stores 16-bit values
//   store_bytes    stores them clipped to bytes

namespace {

// Both rows in 128 bits. A strip may be only two columns wide.
struct Tile4 {
  using V = Xmm;
  static constexpr int kColumns = 4, kRun = 4;

  HEVC_INLINE static V words(const uint8_t* from, ptrdiff_t stride) {
    return zip_low64(load<8>(from), load<8>(from + stride));
  }
  HEVC_INLINE static V bytes_widened(const uint8_t* from, ptrdiff_t stride) {
    return _mm_cvtepu8_epi16(zip_low32(load<4>(from), load<4>(from + stride)));
  }
  HEVC_INLINE static V window(const uint8_t* from, ptrdiff_t stride) { return words(from, stride); }
  HEVC_INLINE static V between(V upper, V lower) { return _mm_alignr_epi8(lower, upper, 8); }
  HEVC_INLINE static void store_words(uint8_t* to, ptrdiff_t stride, V tile, int columns) {
    columns == 2 ? store_halves<4>(to, to + stride, tile) : store_halves<8>(to, to + stride, tile);
  }
  HEVC_INLINE static void store_bytes(uint8_t* to, ptrdiff_t stride, V tile, int columns) {
    const Xmm upper = pack_bytes(tile, tile), lower = _mm_srli_epi64(upper, 32);
    if (columns == 2) {
      store<2>(to, upper);
      store<2>(to + stride, lower);
    } else {
      store<4>(to, upper);
      store<4>(to + stride, lower);
    }
  }
};

// A register for each row.
template <class Row>
struct TileOfRows {
  using V = Two<Row>;
  static constexpr int kColumns = sizeof(Row) / 2, kRun = 8;

  HEVC_INLINE static V words(const uint8_t* from, ptrdiff_t stride) {
    return {load<sizeof(Row)>(from), load<sizeof(Row)>(from + stride)};
  }
  HEVC_INLINE static V bytes_widened(const uint8_t* from, ptrdiff_t stride) {
    return {load_samples<8, kColumns>(from), load_samples<8, kColumns>(from + stride)};
  }
  HEVC_INLINE static V window(const uint8_t* from, ptrdiff_t stride) {
    if constexpr (kColumns == 8) {
      return words(from, stride);
    } else {
      constexpr int kHalf = kColumns;
      return {join(load<kHalf>(from), load<kHalf>(from + 8)),
              join(load<kHalf>(from + stride), load<kHalf>(from + stride + 8))};
    }
  }
  HEVC_INLINE static V between(V upper, V lower) { return {upper.second, lower.first}; }
  HEVC_INLINE static void store_words(uint8_t* to, ptrdiff_t stride, V tile, int) {
    store<sizeof(Row)>(to, tile.first);
    store<sizeof(Row)>(to + stride, tile.second);
  }
  HEVC_INLINE static void store_bytes(uint8_t* to, ptrdiff_t stride, V tile, int) {
    const Row bytes = straighten(pack_bytes(tile.first, tile.second));
    if constexpr (kColumns == 8) {
      store_halves<8>(to, to + stride, bytes);
    } else {
      store<16>(to, low_half(bytes));
      store<16>(to + stride, high_half(bytes));
    }
  }
};

#if defined(__AVX2__)
// A row in each half of 256 bits.
struct Tile8 {
  using V = Ymm;
  static constexpr int kColumns = 8, kRun = 8;

  HEVC_INLINE static V words(const uint8_t* from, ptrdiff_t stride) {
    return join(load<16>(from), load<16>(from + stride));
  }
  HEVC_INLINE static V bytes_widened(const uint8_t* from, ptrdiff_t stride) {
    return _mm256_cvtepu8_epi16(Tile4::words(from, stride));
  }
  HEVC_INLINE static V window(const uint8_t* from, ptrdiff_t stride) { return words(from, stride); }
  HEVC_INLINE static V between(V upper, V lower) { return _mm256_permute2x128_si256(upper, lower, 0x21); }
  HEVC_INLINE static void store_words(uint8_t* to, ptrdiff_t stride, V tile, int) {
    store<16>(to, low_half(tile));
    store<16>(to + stride, high_half(tile));
  }
  HEVC_INLINE static void store_bytes(uint8_t* to, ptrdiff_t stride, V tile, int) {
    store_halves<8>(to, to + stride, pack_bytes(low_half(tile), high_half(tile)));
  }
};

// For 8 bits and the horizontal filter alone; a vertical one would run out of registers. A row's first register has
// columns 0 to 7 and 16 to 23, its second the others: so they lie after an interleave, and so a pack wants them.
struct Tile32 {
  using Row = Two<Ymm>;
  using V = Two<Row>;
  static constexpr int kColumns = 32;

  HEVC_INLINE static V words(const uint8_t* from, ptrdiff_t stride) {
    return {Row{Tile8::words(from, 32), Tile8::words(from + 16, 32)},
            Row{Tile8::words(from + stride, 32), Tile8::words(from + stride + 16, 32)}};
  }
  HEVC_INLINE static void store_words(uint8_t* to, ptrdiff_t stride, V tile, int columns) {
    Tile8::store_words(to, 32, tile.first.first, columns);
    Tile8::store_words(to + 16, 32, tile.first.second, columns);
    Tile8::store_words(to + stride, 32, tile.second.first, columns);
    Tile8::store_words(to + stride + 16, 32, tile.second.second, columns);
  }
  HEVC_INLINE static void store_bytes(uint8_t* to, ptrdiff_t stride, V tile, int) {
    store<32>(to, pack_bytes(tile.first.first, tile.first.second));
    store<32>(to + stride, pack_bytes(tile.second.first, tile.second.second));
  }
};
#endif

}  // namespace
