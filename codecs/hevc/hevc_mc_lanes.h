/*
 * Fills the motion compensation table with functions that mostly walk a block in strips one tile
 * wide, two rows at a time, each pairing a source with a sink. interpolate() loads tiles, filters
 * them along rows, down columns, both or neither, and hands them to a sink that stores a
 * prediction, rounds to samples or averages with an earlier prediction; Weighting starts from
 * stored predictions instead. Stored predictions are lowered by kHevcPredBias, which has to be
 * added back on the way to samples. fill_mc() recurses over the block widths and picks a tile
 * shape for each.
 */
#pragma once

#include <utility>

#include "codecs/hevc/hevc_kernels_tables.h"
#include "codecs/hevc/hevc_mc_tiles.h"

// Interpolation and weighting in vector form: a source yields tiles on the 14-bit scale, a sink takes them.

namespace {

// Tiles take strides in bytes, while kHevcPredStride counts 16-bit values.
constexpr ptrdiff_t kPredBytes = kHevcPredStride * sizeof(int16_t);

// ---- Sinks: take(x, y, tile, columns left), with all values lowered by kBias ----

template <class Tile>
HEVC_INLINE typename Tile::V prediction_at(const int16_t* block, ptrdiff_t x, ptrdiff_t y) {
  return Tile::words(reinterpret_cast<const uint8_t*>(block + y * kHevcPredStride + x), kPredBytes);
}

template <class Tile>
struct ToPrediction {
  static constexpr int kBias = kHevcPredBias;
  int16_t* block;

  // The columns left are ignored and a whole tile is stored, so a block 2 wide still writes 4
  // columns with Tile4. The rows of the prediction block must have room for that.
  HEVC_INLINE void take(ptrdiff_t x, ptrdiff_t y, typename Tile::V tile, int) const {
    Tile::store_words(reinterpret_cast<uint8_t*>(block + y * kHevcPredStride + x), kPredBytes, tile, Tile::kColumns);
  }
};

template <int DEPTH, class Tile>
struct ToPlane {
  static constexpr int kBias = 0;
  uint8_t* plane;
  ptrdiff_t stride;

  // Samples arrive at their final scale but not yet clipped. Unlike a prediction block, the plane
  // has neighbours to the right that must survive, hence the column count for the narrow shape.
  HEVC_INLINE void write(ptrdiff_t x, ptrdiff_t y, typename Tile::V samples, int columns) const {
    uint8_t* to = plane + y * stride + x * kHevcSampleBytes<DEPTH>;
    if constexpr (DEPTH == 8) {
      Tile::store_bytes(to, stride, samples, columns);
    } else {
      // Storing words doesn't clip, whereas storing bytes does, so only this branch needs a clip
      // of its own.
      Tile::store_words(to, stride, clip_words<DEPTH>(samples), columns);
    }
  }
  // A value that has saturated is white anyway.
  HEVC_INLINE void take(ptrdiff_t x, ptrdiff_t y, typename Tile::V tile, int columns) const {
    write(x, y, round_off<14 - DEPTH>(tile), columns);
  }
};

template <int DEPTH, class Tile>
struct ToAverage {
  using V = typename Tile::V;
  static constexpr int kBias = kHevcPredBias;
  ToPlane<DEPTH, Tile> plane;
  const int16_t* other;

  // A sum that saturates is black or white anyway.
  HEVC_INLINE void take(ptrdiff_t x, ptrdiff_t y, V tile, int columns) const {
    const V mean = round_off<15 - DEPTH>(add_saturated(tile, prediction_at<Tile>(other, x, y)));
    // Both inputs are lowered, so their sum lacks twice the bias. Halving takes care of the
    // factor: at 8 bits the sum is shifted by 7, and 2 * kBias >> 7 is the kBias >> 6 added here.
    plane.write(x, y, add(mean, splat<V>(kBias >> (14 - DEPTH))), columns);
  }
};

// It has no kBias because only pour() feeds it, with tiles that were stored lowered; the offset
// carries the correction for both lists.
template <int DEPTH, class Tile>
struct ToWeightedSum {
  using V = typename Tile::V;
  ToPlane<DEPTH, Tile> plane;
  const int16_t* other;
  V weights, offset;
  int shift;

  HEVC_INLINE void take(ptrdiff_t x, ptrdiff_t y, V tile, int columns) const {
    const V second = prediction_at<Tile>(other, x, y);
    // Interleaving puts the two predictions of a column side by side, so that one multiplication
    // by the weight pair gives their weighted sum in 32 bits. Low and high halves are packed in
    // the same order in which they were split.
    const V low = shift_right32(add32(dot_pairs(zip_low(tile, second), weights), offset), shift);
    const V high = shift_right32(add32(dot_pairs(zip_high(tile, second), weights), offset), shift);
    plane.write(x, y, pack_words(low, high), columns);
  }
};

// ---- Filters ----

// The taps of each fraction in pairs, as the multiplications by bytes and by words want them in every 32 bits.
template <int TAPS>
struct TapPairs {
  int32_t bytes[8][TAPS / 2], words[8][TAPS / 2];
};
template <int TAPS>
constexpr TapPairs<TAPS> kTapPairs = [] {
  TapPairs<TAPS> pairs{};
  // Eight taps have 4 fractions and four taps have 8. Fraction 0 keeps its zeros, so a filter must
  // not be applied with it: the result would be 0 and not the sample.
  for (int fraction = 1; fraction < 32 / TAPS; ++fraction) {
    const int8_t* taps = hevc_filter_taps<TAPS>(fraction);
    for (int k = 0; k < TAPS / 2; ++k) {
      // The casts stop a negative tap from spreading its sign over its neighbour. Taps -1 and 4
      // give 0x04FF, which is then repeated in both halves of the 32 bits.
      const int bytes = static_cast<uint8_t>(taps[2 * k]) | static_cast<uint8_t>(taps[2 * k + 1]) << 8;
      pairs.bytes[fraction][k] = word_pair(bytes, bytes);
      pairs.words[fraction][k] = word_pair(taps[2 * k], taps[2 * k + 1]);
    }
  }
  return pairs;
}();

template <class V, int TAPS, bool BYTES>
struct Taps {
  V pair[TAPS / 2];

  HEVC_INLINE explicit Taps(int fraction) {
    for (int k = 0; k < TAPS / 2; ++k) {
      pair[k] = splat32<V>(BYTES ? kTapPairs<TAPS>.bytes[fraction][k] : kTapPairs<TAPS>.words[fraction][k]);
    }
  }
  // values(k): what lies under taps 2k and 2k + 1.
  template <class Values>
  HEVC_INLINE V apply(Values values) const {
    // Byte products add up in 16 bits, which is enough for 8-bit samples and taps that sum to 64;
    // word products need 32 bits, and the caller then has to shift and pack them.
    V sum = BYTES ? dot_pairs8(values(0), pair[0]) : dot_pairs(values(0), pair[0]);
    for (int k = 1; k < TAPS / 2; ++k) {
      sum = BYTES ? add(sum, dot_pairs8(values(k), pair[k])) : add32(sum, dot_pairs(values(k), pair[k]));
    }
    return sum;
  }
};

template <int DEPTH, class Tile>
struct Unfiltered {
  // The fraction is accepted and dropped so that interpolate() can construct either row source in
  // the same way.
  HEVC_INLINE explicit Unfiltered(int) {}
  HEVC_INLINE typename Tile::V operator()(const uint8_t* from, ptrdiff_t stride) const {
    return DEPTH == 8 ? Tile::bytes_widened(from, stride) : Tile::words(from, stride);
  }
};

template <int DEPTH, class Tile, int TAPS>
struct AlongRows {
  using V = typename Tile::V;
  Taps<V, TAPS, DEPTH == 8> taps;

  HEVC_INLINE explicit AlongRows(int fraction) : taps(fraction) {}
  HEVC_INLINE V operator()(const uint8_t* from, ptrdiff_t stride) const {
    // The first tap lies 3 samples to the left of the column with eight taps, 1 with four.
    from -= (TAPS / 2 - 1) * kHevcSampleBytes<DEPTH>;
    if constexpr (DEPTH == 8) {
      const Xmm neighbours = Tile::kRun == 8 ? _mm_setr_epi8(0, 1, 1, 2, 2, 3, 3, 4, 4, 5, 5, 6, 6, 7, 7, 8)
                                             : _mm_setr_epi8(0, 1, 1, 2, 2, 3, 3, 4, 8, 9, 9, 10, 10, 11, 11, 12);
      return taps.apply([&](int k) HEVC_INLINE_LAMBDA {
        // A run of 8 has 16 bytes of its row, enough for all taps from one start. Tile4 has only 8
        // bytes for each row: taps 6 and 7 would need indices up to 10 and reach into the other
        // row, so start moves on to 4 and the indices end at 6.
        const int start = 2 * k / Tile::kRun * Tile::kRun;
        return shuffle8(Tile::window(from + start, stride), repeat<V>(add8(neighbours, splat8<Xmm>(2 * k - start))));
      });
    } else {
      // Neighbours lie in pairs already: for the even columns as they are, for the odd ones a sample further on.
      const V even = taps.apply([&](int k) HEVC_INLINE_LAMBDA { return Tile::words(from + 4 * k, stride); });
      const V odd = taps.apply([&](int k) HEVC_INLINE_LAMBDA { return Tile::words(from + 4 * k + 2, stride); });
      // Both halves drop DEPTH - 8 bits. The odd sums are shifted left instead, which leaves their
      // result in the upper word: at 10 bits, a shift by 14 moves bits 2 to 17 up to bits 16 to
      // 31, ready to be merged with the even ones.
      return alternate(shift_right32(even, DEPTH - 8), shift_left32(odd, 24 - DEPTH));
    }
  }
};

#if defined(__AVX2__)
// Whole registers of bytes need no shuffles either, with even and odd columns filtered apart.
template <int TAPS>
struct AlongRows<8, Tile32, TAPS> {
  Taps<Ymm, TAPS, true> taps;

  HEVC_INLINE explicit AlongRows(int fraction) : taps(fraction) {}
  HEVC_INLINE Tile32::Row row(const uint8_t* from) const {
    // Each 16-bit lane sums a pair of adjacent bytes, so a load at the first tap serves columns 0,
    // 2, 4 and so on; the load one byte further serves columns 1, 3, 5. Interleaving the two
    // restores the order.
    const Ymm even = taps.apply([&](int k) HEVC_INLINE_LAMBDA { return load<32>(from + 2 * k); });
    const Ymm odd = taps.apply([&](int k) HEVC_INLINE_LAMBDA { return load<32>(from + 2 * k + 1); });
    return {zip_low(even, odd), zip_high(even, odd)};
  }
  HEVC_INLINE Tile32::V operator()(const uint8_t* from, ptrdiff_t stride) const {
    from -= TAPS / 2 - 1;
    return {row(from), row(from + stride)};
  }
};
#endif

// Each value of a tile beside the one above it, as bytes in one register or as words in two.
template <class V, bool BYTES>
struct Stacked {
  V low, high;
  HEVC_INLINE static Stacked of(V upper, V lower) { return {zip_low(upper, lower), zip_high(upper, lower)}; }
};
template <class V>
struct Stacked<V, true> {
  V low;
  // The upper sample takes the low byte, where the first tap of a pair lies: 0x12 above 0x34
  // becomes 0x3412. This needs values that fit in 8 bits, so rows that were already filtered can't
  // use it.
  HEVC_INLINE static Stacked of(V upper, V lower) { return {add(upper, shift_left(lower, 8))}; }
};

template <class Sink, class V>
HEVC_INLINE V lowered(V tile) {
  return sub(tile, splat<V>(Sink::kBias));
}

// A window slides down each strip, so that every row is loaded and filtered once.
template <int DEPTH, class Tile, int TAPS, bool ALONG, class Rows, class Sink>
HEVC_INLINE void down_columns(const Rows& rows, const uint8_t* src, ptrdiff_t stride, int width, int height, int my,
                              const Sink& sink) {
  using V = typename Tile::V;
  // After a first filter the values are on the 14-bit scale, and taps that sum to 64 are undone by
  // a shift of 6. Plain samples only have to come down to that scale, by 2 bits at 10-bit depth.
  constexpr int kLast = TAPS / 2 - 1, kShift = ALONG ? 6 : DEPTH - 8;
  constexpr bool kBytes = DEPTH == 8 && !ALONG;
  const Taps<V, TAPS, kBytes> taps(my);
  // Rows that were filtered are lowered at once: the second filter keeps that, and its peaks need it.
  const auto take_rows = [&](const uint8_t* at, ptrdiff_t step)
                             HEVC_INLINE_LAMBDA { return ALONG ? lowered<Sink>(rows(at, step)) : rows(at, step); };
  for (int x = 0; x < width; x += Tile::kColumns) {
    const uint8_t* from = src + x * kHevcSampleBytes<DEPTH> - kLast * stride;
    // With a step of 0 both rows of this tile are the topmost row, -3 for eight taps. Only its
    // lower row is used, as the upper neighbour of the next tile.
    V previous = take_rows(from, 0);
    const auto next = [&]() HEVC_INLINE_LAMBDA {
      const V tile = take_rows(from + stride, stride);
      from += 2 * stride;
      // The pairs are staggered by one row to serve two output rows at once. With eight taps, the
      // first tile holds rows -2 and -1, and the result pairs -3 with -2 for output row 0 and -2
      // with -1 for row 1.
      return Stacked<V, kBytes>::of(Tile::between(std::exchange(previous, tile), tile), tile);
    };
    // A window that doesn't fit the registers moves on through memory; shifting it there would cost more.
    constexpr bool kMoves = TAPS == 8 && !kBytes && kIsTwo<V>;
    // A moving window advances one entry for every two rows, so 32 spare entries allow heights up
    // to 64: the last write is then at 31 + 3 = 34, the end of the 35 entries. Taller blocks would
    // overrun it.
    Stacked<V, kBytes> room[kLast + (kMoves ? 32 : 1)];
    Stacked<V, kBytes>* window = room;
    for (int k = 0; k < kLast; ++k) window[k] = next();
    for (ptrdiff_t y = 0; y < height; y += 2) {
      window[kLast] = next();
      V tile = taps.apply([&](int k) HEVC_INLINE_LAMBDA { return window[k].low; });
      if constexpr (!kBytes) {
        const V high = taps.apply([&](int k) HEVC_INLINE_LAMBDA { return window[k].high; });
        tile = pack_words(shift_right32(tile, kShift), shift_right32(high, kShift));
      }
      // With ALONG the rows were lowered before this filter; lowering them again would subtract
      // the bias twice.
      sink.take(x, y, ALONG ? tile : lowered<Sink>(tile), width - x);
      if constexpr (kMoves) {
        ++window;
      } else {
        for (int k = 0; k < kLast; ++k) window[k] = window[k + 1];
      }
    }
  }
}

template <class Tile, class Source, class Sink>
HEVC_INLINE void for_tiles(int width, int height, const Sink& sink, Source source) {
  for (int x = 0; x < width; x += Tile::kColumns) {
    // Rows are handled in pairs, so an odd height would process one row too many.
    for (ptrdiff_t y = 0; y < height; y += 2) sink.take(x, y, source(x, y), width - x);
  }
}

template <int DEPTH, class Tile, int TAPS, bool DOWN, bool ALONG, class Sink>
HEVC_INLINE void interpolate(const uint8_t* src, ptrdiff_t stride, int width, int height, int mx, int my,
                             const Sink& sink) {
  const std::conditional_t<ALONG, AlongRows<DEPTH, Tile, TAPS>, Unfiltered<DEPTH, Tile>> rows(mx);
  if constexpr (DOWN) {
    down_columns<DEPTH, Tile, TAPS, ALONG>(rows, src, stride, width, height, my, sink);
  } else {
    for_tiles<Tile>(width, height, sink, [&](ptrdiff_t x, ptrdiff_t y) HEVC_INLINE_LAMBDA {
      const auto tile = rows(src + y * stride + x * kHevcSampleBytes<DEPTH>, stride);
      // A filter along the row already leaves its result at 14 bits. Plain samples are raised to
      // match: at 8 bits, 255 << 6 is 16320, the same as 255 times a tap sum of 64.
      return lowered<Sink>(ALONG ? tile : shift_left(tile, 14 - DEPTH));
    });
  }
}

// ---- The slots ----

template <int DEPTH, class Tile, int TAPS, bool DOWN, bool ALONG>
struct Interpolation {
  static void put(int16_t* dst, const uint8_t* src, ptrdiff_t src_stride, int width, int height, int mx, int my) {
    interpolate<DEPTH, Tile, TAPS, DOWN, ALONG>(src, src_stride, width, height, mx, my, ToPrediction<Tile>{dst});
  }
  static void uni(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src, ptrdiff_t src_stride, int width, int height,
                  int mx, int my) {
    interpolate<DEPTH, Tile, TAPS, DOWN, ALONG>(src, src_stride, width, height, mx, my,
                                                ToPlane<DEPTH, Tile>{dst, dst_stride});
  }
  static void bi(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src, ptrdiff_t src_stride, int width, int height,
                 int mx, int my, const int16_t* other) {
    interpolate<DEPTH, Tile, TAPS, DOWN, ALONG>(src, src_stride, width, height, mx, my,
                                                ToAverage<DEPTH, Tile>{{dst, dst_stride}, other});
  }
};

template <int DEPTH, class Tile>
struct Weighting {
  using V = typename Tile::V;

  template <class Sink>
  HEVC_INLINE static void pour(const int16_t* src, int width, int height, const Sink& sink) {
    for_tiles<Tile>(width, height, sink,
                    [&](ptrdiff_t x, ptrdiff_t y) HEVC_INLINE_LAMBDA { return prediction_at<Tile>(src, x, y); });
  }
  static void put_unweighted_pred(uint8_t* dst, ptrdiff_t dst_stride, const int16_t* src, int width, int height) {
    // The bias is restored before the sink, since ToPlane expects values that aren't lowered.
    for_tiles<Tile>(width, height, ToPlane<DEPTH, Tile>{dst, dst_stride},
                    [&](ptrdiff_t x, ptrdiff_t y) HEVC_INLINE_LAMBDA {
                      return add_saturated(prediction_at<Tile>(src, x, y), splat<V>(kHevcPredBias));
                    });
  }
  static void put_weighted_pred_avg(uint8_t* dst, ptrdiff_t dst_stride, const int16_t* src0, const int16_t* src1,
                                    int width, int height) {
    pour(src0, width, height, ToAverage<DEPTH, Tile>{{dst, dst_stride}, src1});
  }
  static void weighted_pred_avg(int denom, int weight0, int weight1, int offset0, int offset1, uint8_t* dst,
                                ptrdiff_t dst_stride, const int16_t* src0, const int16_t* src1, int width, int height) {
    const int shift = denom + 14 - DEPTH;
    // The 1 << shift is half of the final divisor, 1 << (shift + 1), and rounds. The last term
    // restores what lowering took from each prediction times its weight. Example at 8 bits with
    // denom 0, weights 1 and offsets 0: values of 6400 before lowering give (12800 + 64) >> 7 =
    // 100.
    const int offset = ((((offset0 + offset1) << (DEPTH - 8)) + 1) << shift) + kHevcPredBias * (weight0 + weight1);
    pour(src0, width, height,
         ToWeightedSum<DEPTH, Tile>{
             {dst, dst_stride}, src1, splat32<V>(word_pair(weight0, weight1)), splat32<V>(offset), shift + 1});
  }
  // The weighted mean of a prediction and itself is the formula for one list, doubled above and below the line.
  static void weighted_pred(int denom, int weight, int offset, uint8_t* dst, ptrdiff_t dst_stride, const int16_t* src,
                            int width, int height) {
    // Example at 8 bits with denom 0, weight 1, offset 3 and a value of 6400: (12800 + (7 << 6))
    // >> 7 is 103, as is ((6400 + 32) >> 6) + 3.
    weighted_pred_avg(denom, weight, weight, offset, offset, dst, dst_stride, src, src, width, height);
  }
};

// The width is fixed by ROW_BYTES, and the fractions are ignored because this serves whole-sample
// positions only. Rows go in pairs here too, so the height has to be even.
template <int ROW_BYTES>
void copy_pixels(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src, ptrdiff_t src_stride, int, int height, int,
                 int) {
  for (ptrdiff_t y = 0; y < height; y += 2) {
    for (ptrdiff_t row = y; row < y + 2; ++row) {
      for_pieces<ROW_BYTES>([&]<int BYTES>(int x) HEVC_INLINE_LAMBDA {
        store<BYTES>(dst + row * dst_stride + x, load<BYTES>(src + row * src_stride + x));
      });
    }
  }
}

// Averages samples directly, without the way through 14 bits. There, 10 and 13 would give (640 +
// 832 + 64) >> 7 = 12, which is also (10 + 13 + 1) >> 1.
template <int DEPTH, int WIDTH>
void put_pixels_avg(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src0, ptrdiff_t src0_stride, const uint8_t* src1,
                    ptrdiff_t src1_stride, int, int height) {
  for (ptrdiff_t y = 0; y < height; ++y) {
    for_pieces<WIDTH * kHevcSampleBytes<DEPTH>>([&]<int BYTES>(int x) HEVC_INLINE_LAMBDA {
      const auto first = load<BYTES>(src0 + y * src0_stride + x), second = load<BYTES>(src1 + y * src1_stride + x);
      store<BYTES>(dst + y * dst_stride + x, DEPTH == 8 ? average8(first, second) : average(first, second));
    });
  }
}

template <int DEPTH, class Tile, bool DOWN, bool ALONG>
void fill_direction(HEVCDEC_dsp_table& table, int w) {
  using Luma = Interpolation<DEPTH, Tile, 8, DOWN, ALONG>;
  using Chroma = Interpolation<DEPTH, Tile, DOWN || ALONG ? 4 : 8, DOWN, ALONG>;
  // Without a filter the number of taps has no effect, so chroma then uses the eight-tap instance
  // and shares the luma functions.
  table.put_hevc_qpel[w][DOWN][ALONG] = Luma::put;
  table.put_hevc_epel[w][DOWN][ALONG] = Chroma::put;
  table.put_hevc_qpel_bi[w][DOWN][ALONG] = Luma::bi;
  table.put_hevc_epel_bi[w][DOWN][ALONG] = Chroma::bi;
  // The whole-sample uni slots are left out because they are plain copies, which fill_mc() sets.
  if constexpr (DOWN || ALONG) {
    table.put_hevc_qpel_uni[w][DOWN][ALONG] = Luma::uni;
    table.put_hevc_epel_uni[w][DOWN][ALONG] = Chroma::uni;
  }
}

template <int DEPTH, class Tile>
void fill_tiled(HEVCDEC_dsp_table& table, int w) {
  fill_direction<DEPTH, Tile, false, false>(table, w);
  fill_direction<DEPTH, Tile, false, true>(table, w);
  fill_direction<DEPTH, Tile, true, false>(table, w);
  fill_direction<DEPTH, Tile, true, true>(table, w);
  table.put_unweighted_pred[w] = Weighting<DEPTH, Tile>::put_unweighted_pred;
  table.put_weighted_pred_avg[w] = Weighting<DEPTH, Tile>::put_weighted_pred_avg;
  table.weighted_pred[w] = Weighting<DEPTH, Tile>::weighted_pred;
  table.weighted_pred_avg[w] = Weighting<DEPTH, Tile>::weighted_pred_avg;
}

template <int DEPTH, int W = 0>
void fill_mc(HEVCDEC_dsp_table& table) {
  constexpr int kWidth = kHevcWidths[W];
#if defined(__AVX2__)
  // Widths that aren't multiples of 8 keep the entries the table already has. A width of 24 takes
  // Tile8, one of 48 takes rows of 16 columns.
  if constexpr (kWidth % 8 == 0)
    fill_tiled<DEPTH, std::conditional_t<kWidth % 16 == 0, TileOfRows<Ymm>, Tile8>>(table, W);
  // This must follow fill_tiled(), whose horizontal entries it replaces for widths 32 and 64.
  if constexpr (DEPTH == 8 && kWidth % 32 == 0) fill_direction<DEPTH, Tile32, false, true>(table, W);
#else
  fill_tiled<DEPTH, std::conditional_t<kWidth % 8 == 0, TileOfRows<Xmm>, Tile4>>(table, W);
#endif
  constexpr int kRowBytes = kWidth * kHevcSampleBytes<DEPTH>;
  // With 32-byte registers, only rows of at least 32 bytes are taken over: 24 samples qualify at
  // 10 bits with 48 bytes, but not at 8 bits.
  if constexpr (sizeof(Widest) == 16 || kRowBytes >= 32) {
    table.put_hevc_qpel_uni[W][0][0] = table.put_hevc_epel_uni[W][0][0] = copy_pixels<kRowBytes>;
    table.put_pixels_avg[W] = put_pixels_avg<DEPTH, kWidth>;
  }
  if constexpr (W + 1 < kHevcWidthCount) fill_mc<DEPTH, W + 1>(table);
}

}  // namespace
