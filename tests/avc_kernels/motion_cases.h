/*
 * Builds random cases for luma and chroma motion compensation. A case makes a Call through
 * motion_call, which draws the vector, allocates source and target, and returns one function that
 * runs the kernel from a given table and another that returns the target's bytes. Both functions
 * share ownership of the buffers, so a Call stays usable after the code that prepared it has
 * returned.
 */
#pragma once

#include "tests/avc_kernels/avc_check.h"

namespace avc_check {

struct Shape {
  AvcShape shape;
  int width;
  int height;
  const char* name;
};
constexpr Shape kShapes[] = {{kAvc16x16, 16, 16, "16x16"},
                             {kAvc16x8, 16, 8, "16x8"},
                             {kAvc8x16, 8, 16, "8x16"},
                             {kAvc8x8, 8, 8, "8x8"},
                             {kAvc4x4, 4, 4, "4x4"}};

// One call of motion compensation. The source holds the samples that the vector's fraction asks for and no others.
inline Call motion_call(Random& random, AvcMotionFn (AvcKernels::*slot)[kAvcShapes], AvcShape shape, int columns,
                        int rows, bool luma, int fraction = -1) {
  const int steps = luma ? 4 : 8;
  // A luma fraction of 6 means x = 2 and y = 1. A negative fraction asks for random ones, in
  // quarters for luma and eighths for chroma.
  const int x = fraction < 0 ? random.in(0, steps - 1) : fraction % steps;
  const int y = fraction < 0 ? random.in(0, steps - 1) : fraction / steps;
  const int whole_x = random.in(-3, 3), whole_y = random.in(-3, 3);
  const int sample = luma ? 1 : 2;  // bytes from one sample of a component to the next

  // The six-tap luma filter needs two samples before and three after, but along an axis only if
  // the vector has a fraction there. Chroma gets one more pair of Cb and Cr, 2 bytes, and one more
  // row whatever the fraction.
  const int left = luma && x ? 2 : 0, right = luma ? (x ? 3 : 0) : 2;
  const int above = luma && y ? 2 : 0, below = luma ? (y ? 3 : 0) : 1;
  auto source = std::make_shared<Source>(random, left + columns + right, above + rows + below, left, above);
  auto target = std::make_shared<Target>(random, columns, rows);
  // Steps back by the whole part of the vector, so that adding the vector leads to source->at()
  // again. With whole_x = -1 and x = 3, mv_x is -1, which the kernel has to split by rounding
  // down, not towards zero.
  const uint8_t* from = source->at() - whole_y * source->stride - whole_x * sample;
  const int16_t mv_x = static_cast<int16_t>(whole_x * steps + x), mv_y = static_cast<int16_t>(whole_y * steps + y);
  return {[=](const AvcKernels& table) {
            const int16_t mv[2] = {mv_x, mv_y};
            (table.*slot)[shape](from, target->at(), source->stride, target->stride, mv);
          },
          [=] { return target->buffer; }};
}

inline std::vector<Case> luma_mc_cases() {
  std::vector<Case> cases;
  for (const Shape& s : kShapes) {
    for (int fraction = 0; fraction < 16; ++fraction) {
      // The letters are the standard's names of the sample positions, in the order of fraction: 6
      // is f, half a sample across and a quarter down.
      const std::string name = std::string("luma ") + s.name + " at " + "Gabcdefghijknpqr"[fraction];
      cases.push_back({name + " put", [=](Random& random) {
                         return motion_call(random, &AvcKernels::luma_mc_put, s.shape, s.width, s.height, true,
                                            fraction);
                       }});
      cases.push_back({name + " avg", [=](Random& random) {
                         return motion_call(random, &AvcKernels::luma_mc_avg, s.shape, s.width, s.height, true,
                                            fraction);
                       }});
    }
  }
  return cases;
}

inline std::vector<Case> chroma_mc_cases() {
  std::vector<Case> cases;
  for (const Shape& s : kShapes) {
    for (const bool avg : {false, true}) {
      cases.push_back({std::string("chroma of ") + s.name + (avg ? " avg" : " put"), [=](Random& random) {
                         // Columns count bytes of interleaved Cb and Cr: a 16x16 shape has 8
                         // chroma rows of 8 pairs, so 16 bytes by 8 rows.
                         return motion_call(random, avg ? &AvcKernels::chroma_mc_avg : &AvcKernels::chroma_mc_put,
                                            s.shape, s.width, s.height / 2, false);
                       }});
    }
  }
  return cases;
}

}  // namespace avc_check
