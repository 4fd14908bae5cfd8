/*
 * Makes the random cases for the motion compensation kernels of one bit depth: interpolation,
 * weighting and the average of two blocks. Each case fixes a kernel by its place in the table and
 * draws the height, samples and parameters when its call is made. Kernels that write samples are
 * compared by the destination and its margin; those that write a prediction block are compared by
 * its rows. The height has to be the first number drawn in every case, since the square blocks of
 * the measurement depend on it.
 */
#pragma once

#include "tests/hevc_kernels/hevc_check.h"

namespace hevc_check {

// Square in the measurement, whose seed draws the same first number for all cases.
inline int any_height(Random& random, int width) {
  // A generator with seed 1 gives the same first number on both sides, hence a square. Other seeds
  // match about one time in three and otherwise get an even height from 2 to 64.
  return random.in(0, 2) == Random(1).in(0, 2) ? width : 2 * random.in(1, 32);
}

// Ordinary values, or any at all, or the ends of the range.
inline std::shared_ptr<HevcPredBlock> make_prediction(Random& random, int height) {
  // Fills whole rows up to the stride, whatever the width of the block in use.
  auto block = std::make_shared<HevcPredBlock>();
  // Kind 2 takes only the two ends, -32768 and -32768 + 65535 = 32767.
  const int kind = random.in(0, 2);
  for (int i = 0; i < height * kHevcPredStride; ++i) {
    block->values[i] = static_cast<int16_t>(kind == 0   ? random.in(-500, 17000) - kHevcPredBias
                                            : kind == 1 ? random.in(INT16_MIN, INT16_MAX)
                                                        : INT16_MIN + 65535 * random.in(0, 1));
  }
  return block;
}

// White under the positive taps of the half-sample luma filter and black under the others, or the reverse.
inline void paint_against_taps(Plane& plane, int width, int height, int first, bool reverse) {
  // The 3 makes up for the filter starting three samples early, so position -3 meets the first
  // tap; first must not be below that or the index would be negative. A sample is white where the
  // signs of its column and row tap agree, as their product is then positive. That drives the sum
  // of both passes to its extreme. At 8 bits set() turns 1023 into 255.
  constexpr bool kPositive[8] = {false, true, false, true, true, false, true, false};
  plane.paint(
      width, height,
      [&](int x, int y) { return (kPositive[(x + 3) % 8] == kPositive[(y + 3) % 8]) != reverse ? 1023 : 0; }, first);
}

// The order matters: the values index the output names in interpolation_cases.
enum class Output { kPut, kUni, kBi };

// w is an index into the widths; v and h are 0 or 1 and choose the directions to filter.
inline Call interpolation_call(Random& random, int depth, bool luma, Output output, int w, int v, int h) {
  const int width = kHevcWidths[w], height = any_height(random, width);
  // Without filtering in a direction its fraction is 0; with it, never 0. Luma has quarters of a
  // sample, chroma eighths.
  const int mx = h * random.in(1, luma ? 3 : 7), my = v * random.in(1, luma ? 3 : 7);
  // Eight taps for luma, 3 before and 4 behind the sample; four for chroma, 1 and 2.
  const int before = luma ? 3 : 1, behind = before + 1;
  // Just what a kernel may read. The overread is in bytes, so it is halved for samples of two
  // bytes. Any read behind the end of the last row leaves the heap block.
  const Margin margin = {h * before, v * before, h * behind + kHevcOverread / (depth > 8 ? 2 : 1), v * behind};
  const auto src = make_plane(random, depth, width, height, margin);
  // Only the pass in both directions has two taps to multiply, and half of its cases stay random.
  if (v && h && random.in(0, 1)) paint_against_taps(*src, width + behind, height + behind, -before, random.in(0, 1));

  if (output == Output::kPut) {
    const auto block = std::make_shared<HevcPredBlock>();
    return {[=](const HevcKernels& k) {
              (luma ? k.dsp.put_hevc_qpel : k.dsp.put_hevc_epel)[w][v][h](block->values, src->at(), src->stride, width,
                                                                          height, mx, my);
            },
            [=] {
              std::vector<uint8_t> written;
              // All 64 rows are taken, so writes below the height show. Of each row only the width
              // counts, at two bytes a value, so kernels may differ to the right of it.
              for (int y = 0; y < 64; ++y) {
                const auto* row = reinterpret_cast<const uint8_t*>(block->values + y * kHevcPredStride);
                written.insert(written.end(), row, row + 2 * width);
              }
              return written;
            }};
  }
  const auto dst = make_plane(random, depth, width, height);
  if (output == Output::kUni) {
    return call_on(dst, [=](const HevcKernels& k) {
      (luma ? k.dsp.put_hevc_qpel_uni : k.dsp.put_hevc_epel_uni)[w][v][h](dst->at(), dst->stride, src->at(),
                                                                          src->stride, width, height, mx, my);
    });
  }
  // The first prediction, which the kernel combines with the one it interpolates itself.
  const auto other = make_prediction(random, height);
  return call_on(dst, [=](const HevcKernels& k) {
    (luma ? k.dsp.put_hevc_qpel_bi : k.dsp.put_hevc_epel_bi)[w][v][h](dst->at(), dst->stride, src->at(), src->stride,
                                                                      width, height, mx, my, other->values);
  });
}

inline Cases interpolation_cases(int depth) {
  constexpr const char* kOutputs[] = {"put ", "uni ", "bi "};
  constexpr const char* kDirections[] = {"whole", "h", "v", "hv"};
  Cases cases;
  for (const bool luma : {true, false}) {
    for (const Output output : {Output::kPut, Output::kUni, Output::kBi}) {
      for (int direction = 0; direction < 4; ++direction) {
        const auto name =
            std::string(luma ? "qpel " : "epel ") + kOutputs[static_cast<int>(output)] + kDirections[direction];
        for (int w = 0; w < kHevcWidthCount; ++w) {
          cases.push_back({sized(name, kHevcWidths[w]), [=](Random& random) {
                             // The upper bit of direction is v, the lower h, in step with
                             // kDirections: 2 gives v = 1 and h = 0.
                             return interpolation_call(random, depth, luma, output, w, direction / 2, direction % 2);
                           }});
        }
      }
    }
  }
  return cases;
}

// All parameters are drawn for every kind, even those its kernel does not take. Kinds 0 to 3
// follow the order of kNames in weight_cases.
inline Call weight_call(Random& random, int depth, int kind, int w) {
  const int width = kHevcWidths[w], height = any_height(random, width);
  const auto dst = make_plane(random, depth, width, height);
  const auto a = make_prediction(random, height), b = make_prediction(random, height);
  const int denom = random.in(0, 7);
  // Two draws in three fall anywhere in the range, and the rest are split between its two ends,
  // where overflow is likeliest.
  const auto pick = [&](int low, int high) {
    return random.in(0, 2) ? random.in(low, high) : random.in(0, 1) ? low : high;
  };
  const int w0 = pick(-128, 255), w1 = pick(-128, 255), o0 = pick(-128, 127), o1 = pick(-128, 127);
  return call_on(dst, [=](const HevcKernels& k) {
    if (kind == 0) k.dsp.put_unweighted_pred[w](dst->at(), dst->stride, a->values, width, height);
    if (kind == 1) k.dsp.put_weighted_pred_avg[w](dst->at(), dst->stride, a->values, b->values, width, height);
    if (kind == 2) k.dsp.weighted_pred[w](denom, w0, o0, dst->at(), dst->stride, a->values, width, height);
    if (kind == 3) {
      k.dsp.weighted_pred_avg[w](denom, w0, w1, o0, o1, dst->at(), dst->stride, a->values, b->values, width, height);
    }
  });
}

inline Call pixels_avg_call(Random& random, int depth, int w) {
  const int width = kHevcWidths[w], height = any_height(random, width);
  const auto dst = make_plane(random, depth, width, height);
  // Without a margin the first sample starts the heap block and the last one ends it, so these
  // sources allow no overread there.
  const auto a = make_plane(random, depth, width, height, Margin{}),
             b = make_plane(random, depth, width, height, Margin{});
  return call_on(dst, [=](const HevcKernels& k) {
    k.dsp.put_pixels_avg[w](dst->at(), dst->stride, a->at(), a->stride, b->at(), b->stride, width, height);
  });
}

inline Cases weight_cases(int depth) {
  constexpr const char* kNames[] = {"put_unweighted_pred", "put_weighted_pred_avg", "weighted_pred",
                                    "weighted_pred_avg", "put_pixels_avg"};
  Cases cases;
  for (int kind = 0; kind < 5; ++kind) {
    for (int w = 0; w < kHevcWidthCount; ++w) {
      cases.push_back({sized(kNames[kind], kHevcWidths[w]), [=](Random& random) {
                         // Kind 4 averages two blocks of samples instead of predictions, so it has
                         // a function of its own.
                         return kind < 4 ? weight_call(random, depth, kind, w) : pixels_avg_call(random, depth, w);
                       }});
    }
  }
  return cases;
}

}  // namespace hevc_check
