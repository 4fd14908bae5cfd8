/*
 * Builds lists of named cases for the kernels in an MP4DEC_KERNELS table. Each case draws its
 * input from Random and returns a Call of two functions: one runs a kernel out of whichever table
 * it is given, the other reads the resulting buffer. The input is fixed before a table is named,
 * so different tables can be held against each other on the same samples. The sizes of the sources
 * follow what each kernel may read.
 */
#pragma once

#include <algorithm>
#include <array>

#include "codecs/mpeg4/mpeg4_kernels.h"
#include "tests/support/kernel_check.h"

// The inverse DCTs have their cases in tests/idct/.
namespace mpeg4_check {

using namespace kernel_check;
using Call = CallOf<MP4DEC_KERNELS>;
using Cases = std::vector<CaseOf<MP4DEC_KERNELS>>;

// run(table, dst, src, stride) on a source of exactly that size.
template <class Run>
Call between_planes(Random& random, int width, int height, int source_width, int source_height, Run run) {
  // The kernels take one stride for both planes, so the source is laid out with the target's. It
  // can be a column wider than the block, 17 for 16, and the extra column here allows for that.
  const auto target = std::make_shared<Target>(random, width + 1, height);
  const auto source = std::make_shared<Source>(random, source_width, source_height, 0, 0, target->stride);
  // Both functions hold the shared pointers by value, which keeps the planes alive as long as the
  // Call. The whole buffer is handed back, so a write beside the block shows as well.
  return {[=](const MP4DEC_KERNELS& table) { run(table, target->at(), source->at(), target->stride); },
          [=] { return target->buffer; }};
}

inline Cases prediction_cases() {
  using Predictors = MP4DEC_PREDICTORS;
  const struct {
    int width, height;
    MP4DEC_INTERPOLATE Predictors::*kernel;
  } shapes[] = {{16, 16, &Predictors::interpolate16x16_switch},
                {8, 8, &Predictors::interpolate8x8_switch},
                {16, 8, &Predictors::interpolate16x8_switch_field},
                {8, 4, &Predictors::interpolate8x4_switch_chroma}};
  Cases cases;
  // Both members are the same type of predictor table, so one set of cases serves for storing and
  // for blending.
  for (const auto blend : {&MP4DEC_KERNELS::put, &MP4DEC_KERNELS::add}) {
    const std::string way = blend == &MP4DEC_KERNELS::put ? "put " : "add ";
    for (const auto shape : shapes) {
      for (int phase = 0; phase < 4; ++phase) {
        const std::string size = std::to_string(shape.width) + "x" + std::to_string(shape.height);
        cases.push_back({way + size + ", halves " + std::to_string(phase), [=](Random& random) {
                           // Phase 1 is half a sample down, 2 half a sample across and 3 both.
                           // Each half needs one more column or row of source: 16x16 in phase 3
                           // reads 17x17.
                           const int dx = phase / 2, dy = phase % 2, rounding = random.in(0, 1);
                           return between_planes(
                               random, shape.width, shape.height, shape.width + dx, shape.height + dy,
                               [=](const MP4DEC_KERNELS& table, uint8_t* dst, const uint8_t* src, int stride) {
                                 (table.*blend.*shape.kernel)(dst, src, stride, dx, dy, rounding);
                               });
                         }});
      }
    }
    for (size_t slot = 0; slot < 12; ++slot) {
      cases.push_back({way + "quarter-sample pass " + std::to_string(slot), [=](Random& random) {
                         // Slots 0 to 5 are for blocks of 16 and 6 to 11 for blocks of 8; in each
                         // six the last three are vertical. Slot 10 is thus a vertical pass of
                         // size 8.
                         const int size = slot < 6 ? 16 : 8, vertical = slot % 6 >= 3, rounding = random.in(0, 1);
                         // A horizontal pass may run over 17 rows instead of 16, as many as a
                         // vertical pass over 16 rows reads.
                         const int count = vertical ? size : size + random.in(0, 1);
                         return between_planes(
                             random, size, count, size + !vertical, count + vertical,
                             [=](const MP4DEC_KERNELS& table, uint8_t* dst, const uint8_t* src, int stride) {
                               (table.*blend).QP_Funcs[slot](dst, src, count, stride, rounding);
                             });
                       }});
    }
  }
  return cases;
}

inline Cases other_cases() {
  Cases cases;
  cases.push_back({"H.263 dequantisation", [](Random& random) -> Call {
                     // Six blocks make a macroblock. The seventh is there to show a write that
                     // goes too far.
                     const auto blocks = std::make_shared<std::array<int16_t, 7 * 64>>();
                     // The small limits make zeros and low levels frequent; the last one covers
                     // all of int16_t, from -32768 to 32767.
                     const int limit = std::array{2, 40, 1100, 32768}[random.in(0, 3)];
                     for (int16_t& level : *blocks) level = static_cast<int16_t>(random.in(-limit, limit - 1));
                     const auto quant = static_cast<uint32_t>(random.in(1, 31));
                     return {[=](const MP4DEC_KERNELS& table) {
                               // The scalers differ, so that taking one for the other changes the
                               // result. There is no matrix: this form must do without it.
                               const uint32_t scalers[2] = {quant + 8, quant + 7};
                               table.dequant_h263_intra_MB(blocks->data(), quant, scalers, nullptr);
                             },
                             [=] {
                               const auto* bytes = reinterpret_cast<const uint8_t*>(blocks->data());
                               return std::vector<uint8_t>(bytes, bytes + sizeof *blocks);
                             }};
                   }});
  for (const bool vertical : {false, true}) {
    cases.push_back(
        {vertical ? "deblock vertical edge" : "deblock horizontal edge", [=](Random& random) -> Call {
           // The edge starts at row 5 and column 5. That leaves five samples in front of it and
           // eight from there on, enough for five behind it and for the eight lines along it.
           const auto target = std::make_shared<Target>(random, 13, 13);
           // Mostly samples so close that the filter has something to decide.
           const int spread = std::array{2, 3, 6, 30, 256}[random.in(0, 4)], base = random.in(0, 256 - spread);
           // The sum stays within a byte: with a spread of 30 the base is at most 226, and 226 +
           // 29 = 255.
           for (uint8_t& sample : target->buffer) sample = static_cast<uint8_t>(base + sample % spread);
           // The inner draw sets the upper bound of the outer one, so low quantisers come up more
           // often.
           const int quant = random.in(1, random.in(1, 31)), dering = random.in(0, 1);
           return {[=](const MP4DEC_KERNELS& table) {
                     (vertical ? table.deblock8x8_v : table.deblock8x8_h)(target->at() + 5 * target->stride + 5,
                                                                          target->stride, quant, dering);
                   },
                   [=] { return target->buffer; }};
         }});
  }
  cases.push_back({"deinterlace", [](Random& random) {
                     const int width = random.in(1, 70), height = 2 * random.in(2, 6), parity = random.in(0, 1);
                     return between_planes(
                         random, width, height, width, height,
                         [=](const MP4DEC_KERNELS& table, uint8_t* dst, const uint8_t* src, int stride) {
                           // The rows of the source are read as two woven fields, each with twice
                           // the stride, while the target is written row by row. The height is
                           // even so that both fields have the same number of rows.
                           table.deinterlace(src, src + stride, dst, width, height, 2 * stride, stride, parity);
                         });
                   }});
  return cases;
}

}  // namespace mpeg4_check
