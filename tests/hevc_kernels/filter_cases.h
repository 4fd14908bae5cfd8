/*
 * Makes the random cases for the deblocking and sample adaptive offset kernels of one bit depth. A
 * deblocking case builds an edge with its thresholds, filters it in place and compares the whole
 * plane. An offset case draws a destination, a source and parameters, and compares the destination
 * with its margin. All drawing is done when the call is made, so running it with another table
 * repeats nothing but the kernel.
 */
#pragma once

#include "tests/hevc_kernels/hevc_check.h"

// Deblocking and sample adaptive offset.
namespace hevc_check {

// An edge with no more samples around it than its filter may touch. Noise would hardly ever be filtered, so most
// segments are two flat sides with a step between them.
struct Edge {
  bool luma, vertical;
  // A segment is four lines along the edge; reach is the number of samples on each side. The plane
  // is built from both, so they have to be declared before it.
  int segments, reach;
  Plane plane;
  // One beta for two segments, one tc for each.
  std::vector<uint8_t> beta, tc;

  Edge(Random& random, int depth, bool is_luma, bool is_vertical, int count)
      : luma(is_luma),
        vertical(is_vertical),
        segments(count),
        reach(luma ? 4 : 2),
        plane(vertical ? Plane(random, depth, reach, 4 * count, {.left = reach})
                       : Plane(random, depth, 4 * count, reach, {.above = reach})) {
    for (int i = 0; i < segments; ++i) {
      // Pushed at even segments only, so four segments get two values. Both lists are filled
      // before the continue below, or they would be too short for the kernel.
      if (i % 2 == 0) beta.push_back(static_cast<uint8_t>(random.in(0, 64)));
      // Zero for about one segment in five.
      tc.push_back(static_cast<uint8_t>(random.in(0, 4) ? random.in(1, 24) : 0));
      // One segment in eight keeps the noise the plane was made with.
      if (random.in(0, 7) == 0) continue;
      const int scale = 1 << (depth - 8), noise = random.in(0, 3 * scale);
      // A third of the levels are black or nearly white: 255 * 4 = 1020 at 10 bits.
      const int level = (random.in(0, 2) ? random.in(0, 255) : 255 * random.in(0, 1)) * scale;
      // The power of two makes small and large steps about equally frequent. At 8 bits the step
      // stays within 136 either way, 128 + 8.
      const int step = random.in(-scale, scale) * (1 << random.in(0, 7)) + random.in(-8, 8);
      for (int line = 4 * i; line < 4 * i + 4; ++line) {
        // The step is added on the q side only; set() clamps what leaves the range.
        for (int k = -reach; k < reach; ++k) set(line, k, level + (k < 0 ? 0 : step) + random.in(-noise, noise));
      }
    }
  }
  // k: 0 is q0, -1 is p0.
  int get(int line, int k) { return vertical ? plane.get(k, line) : plane.get(line, k); }
  void set(int line, int k, int value) { vertical ? plane.set(k, line, value) : plane.set(line, k, value); }

  // The plane's origin is q0 of the first line, so the kernels reach back into the margin for the
  // p side. The length is given in segments, not in samples.
  void filter(const HEVCDEC_dsp_table& t) {
    if (luma) {
      (vertical ? t.hevc_v_loop_filter_luma : t.hevc_h_loop_filter_luma)(plane.at(), plane.stride, beta.data(),
                                                                         tc.data(), segments);
    } else {
      (vertical ? t.hevc_v_loop_filter_chroma : t.hevc_h_loop_filter_chroma)(plane.at(), plane.stride, tc.data(),
                                                                             segments);
    }
  }
};

inline Cases deblock_cases(int depth) {
  Cases cases;
  for (const bool luma : {true, false}) {
    for (const bool vertical : {false, true}) {
      for (const int segments : {1, 2, 3, 4, 6, 16}) {
        // Luma shares a beta between two segments, so its count has to be even.
        if (luma && segments % 2) continue;
        const auto name = std::string("deblock ") + (luma ? "luma" : "chroma") + (vertical ? " v" : " h");
        cases.push_back(
            {sized(name, 4 * segments), [=](Random& random) {
               const auto edge = std::make_shared<Edge>(random, depth, luma, vertical, segments);
               // Both functions hold the same edge, so the second returns what the first has
               // filtered.
               return Call{[=](const HevcKernels& k) { edge->filter(k.dsp); }, [=] { return edge->plane.bytes; }};
             }});
      }
    }
  }
  return cases;
}

// Entry 0 stays zero. The others reach 7 either way at 8 bits and 31 at 10.
inline std::array<int16_t, 5> any_sao_offsets(Random& random, int depth) {
  const int most = (1 << (depth - 5)) - 1;
  std::array<int16_t, 5> offsets{};
  for (size_t i = 1; i < 5; ++i) offsets[i] = static_cast<int16_t>(random.in(-most, most));
  return offsets;
}

inline Cases sao_cases(int depth) {
  Cases cases;
  for (const bool band : {true, false}) {
    for (const int width : {4, 8, 16, 32, 60, 64}) {
      cases.push_back({sized(band ? "sao band" : "sao edge", width), [=](Random& random) {
                         const auto offsets = any_sao_offsets(random, depth);
                         // The height is the width rounded up to a multiple of 8: 4 gives 8 and 60
                         // gives 64.
                         const int position = random.in(0, 31), eo_class = position % 4, height = (width + 7) / 8 * 8;
                         // The first factor makes it zero in at least half of the cases; otherwise
                         // it is any mask of eight bits.
                         const auto closed = static_cast<unsigned>(random.in(0, 1) * random.in(0, 255));
                         const auto dst = make_plane(random, depth, width, height);
                         // The band filter may work in place, so half of its cases use one plane
                         // for both. The edge filter compares each sample with its neighbours, so
                         // it gets a source of its own with one more sample on every side.
                         const auto src = band && random.in(0, 1) ? dst
                                                                  : make_plane(random, depth, width, height,
                                                                               band ? Margin{} : Margin{1, 1, 1, 1});
                         return call_on(dst, [=](const HevcKernels& k) {
                           if (band) {
                             k.dsp.sao_band_filter(dst->at(), dst->stride, src->at(), src->stride, offsets.data(),
                                                   position, width, height);
                           } else {
                             k.dsp.sao_edge_filter(dst->at(), dst->stride, src->at(), src->stride, offsets.data(),
                                                   eo_class, width, height, closed);
                           }
                         });
                       }});
    }
  }
  return cases;
}

}  // namespace hevc_check
