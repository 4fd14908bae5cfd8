/*
 * Builds lists of named cases that run one kernel of a SVACDEC_simd_funcs table on random input. A
 * case is given a Random, draws its whole input from it and returns a Call. The table comes only
 * when that Call runs, so several tables can be run on the same drawn samples, coefficients and
 * parameters. The Call's second half hands out the target's buffer, in which differences between
 * kernels show up.
 */
#pragma once

#include <algorithm>
#include <array>

#include "codecs/svac/svac_kernels.h"
#include "tests/support/kernel_check.h"

namespace svac_check {

using namespace kernel_check;
using Call = CallOf<SVACDEC_simd_funcs>;
using Case = CaseOf<SVACDEC_simd_funcs>;

// call(table, target) may write the target, and whatever it captures.
template <class Run>
Call writing(Target target, Run call) {
  // Both functions of the Call hold the same Target, so the second one sees what the first wrote.
  // It returns the buffer by value, so a later run doesn't change a result already taken.
  const auto shared = std::make_shared<Target>(std::move(target));
  return {[=](const SVACDEC_simd_funcs& table) { call(table, *shared); }, [=] { return shared->buffer; }};
}

inline std::vector<Case> intra_cases() {
  std::vector<Case> cases;
  const auto add = [&](const std::string& name, int modes, int bytes, int rows, int line, auto slots) {
    for (int mode = 0; mode < modes; ++mode) {
      // Everything is captured by value because the case outlives this loop and the lambda's
      // parameters. The edges are shared pointers, so copies of the inner function read the same
      // samples.
      cases.push_back({name + " " + std::to_string(mode), [=](Random& random) {
                         const auto top = std::make_shared<Source>(random, line, 1),
                                    left = std::make_shared<Source>(random, line, 1);
                         return writing(Target(random, bytes, rows), [=](const SVACDEC_simd_funcs& table, Target& to) {
                           (table.*slots)[mode](to.at(), top->at(), left->at(), to.stride);
                         });
                       }});
    }
  };
  add("intra 8x8", 8, 8, 8, 18, &SVACDEC_simd_funcs::intra_pred_l);
  add("intra 4x4", 8, 4, 4, 10, &SVACDEC_simd_funcs::intra_pred_l4x4);
  add("intra chroma", 7, 16, 8, 20, &SVACDEC_simd_funcs::intra_pred_c);
  return cases;
}

inline std::vector<Case> motion_cases() {
  std::vector<Case> cases;
  const auto luma = [&](const std::string& name, int size, auto slots) {
    for (int phase = 0; phase < 16; ++phase) {
      cases.push_back({name + " mc" + std::to_string(phase % 4) + std::to_string(phase / 4), [=](Random& random) {
                         // The kernel takes a single stride for both pointers, so the source is
                         // laid out with the target's. The target is therefore size + 5 wide like
                         // the source, although the block has only size columns.
                         Target target(random, size + 5, size);
                         const auto source = std::make_shared<Source>(random, size + 5, size + 5, 2, 2, target.stride);
                         return writing(target, [=](const SVACDEC_simd_funcs& table, Target& to) {
                           (table.*slots)[phase](to.at(), source->at(), to.stride);
                         });
                       }});
    }
  };
  luma("put 16x16", 16, &SVACDEC_simd_funcs::put_qpel_pixels_tab16);
  luma("put 8x8", 8, &SVACDEC_simd_funcs::put_qpel_pixels_tab8);
  luma("avg 16x16", 16, &SVACDEC_simd_funcs::avg_qpel_pixels_tab16);
  luma("avg 8x8", 8, &SVACDEC_simd_funcs::avg_qpel_pixels_tab8);
  const auto chroma = [&](const std::string& name, int size, auto slot) {
    cases.push_back(
        {name, [=](Random& random) {
           // Samples of two components alternate, so a block has 2 * size bytes in a row. The
           // extra two bytes and the extra row are the right and lower neighbours that a
           // fractional vector blends in.
           Target target(random, 2 * size + 2, size);
           const auto source = std::make_shared<Source>(random, 2 * size + 2, size + 1, 0, 0, target.stride);
           const SvacVector mv = {static_cast<int16_t>(random.in(-16, 16)), static_cast<int16_t>(random.in(-16, 16))};
           return writing(target, [=](const SVACDEC_simd_funcs& table, Target& to) {
             (table.*slot)(source->at(), to.at(), to.stride, mv);
           });
         }});
  };
  chroma("put chroma 8x8", 8, &SVACDEC_simd_funcs::inter_pred_put_chroma8x8);
  chroma("put chroma 4x4", 4, &SVACDEC_simd_funcs::inter_pred_put_chroma4x4);
  chroma("avg chroma 8x8", 8, &SVACDEC_simd_funcs::inter_pred_avg_chroma8x8);
  chroma("avg chroma 4x4", 4, &SVACDEC_simd_funcs::inter_pred_avg_chroma4x4);
  return cases;
}

// From a few small ones up to those whose sums wrap.
inline std::array<int32_t, 64> coefficients(Random& random, int count) {
  std::array<int32_t, 64> block = {};
  // Only entries 0 to reach can be set, so a reach of 0 leaves a lone first coefficient. Draws may
  // hit an entry twice, and then the later value stays. With a count of 16 the last 48 entries
  // remain zero.
  const int most = 1 << random.in(6, 29), reach = random.in(0, count - 1);
  for (int i = random.in(0, 1) ? random.in(1, 4) : 64; i > 0; --i) block[random.in(0, reach)] = random.in(-most, most);
  return block;
}

// Whether a kernel left its block zero goes into the first guard byte.
template <class Block>
void note_cleared(const Block& block, Target& to) {
  // Must run after the kernel. The byte becomes 1 for a zero block and 0 otherwise, so comparing
  // buffers also compares the clearing.
  to.buffer[0] = block == Block{};
}

inline std::vector<Case> transform_cases() {
  const auto luma = [](int size, auto slot) {
    return [=](Random& random) {
      const auto coded = coefficients(random, size * size);
      return writing(Target(random, size, size), [=](const SVACDEC_simd_funcs& table, Target& to) {
        // Copied anew in each run, since the kernel clears its block and the next table needs the
        // same coefficients.
        auto block = coded;
        (table.*slot)(to.at(), block.data(), to.stride);
        note_cleared(block, to);
      });
    };
  };
  return {{"transform 8x8", luma(8, &SVACDEC_simd_funcs::idct8x8_add_lum)},
          {"transform 4x4", luma(4, &SVACDEC_simd_funcs::idct4x4_add_lum)},
          {"transform and add chroma", [](Random& random) {
             const std::array coded = {coefficients(random, 64), coefficients(random, 64)};
             const auto prediction = std::make_shared<Source>(random, 16, 8);
             return writing(Target(random, 16, 8), [=](const SVACDEC_simd_funcs& table, Target& to) {
               auto blocks = coded;
               std::array<int16_t, 128> residual;
               // Each component gets 64 values in rows of 8, the second starting at 64. The
               // residual is checked for zero together with both blocks below, so one value left
               // over in any of them changes the guard byte.
               for (int c = 0; c < 2; ++c) table.idct8x8_cr(residual.data() + 64 * c, blocks[c].data(), 8);
               table.rec_cr_nv12(residual.data(), prediction->at(), to.at(), to.stride, prediction->stride);
               note_cleared(std::pair(blocks, residual), to);
             });
           }}};
}

inline std::vector<Case> edge_cases() {
  std::vector<Case> cases;
  const auto add = [&](const std::string& name, auto slot) {
    for (const bool strong : {false, true}) {
      cases.push_back({name + (strong ? ", strong" : ""), [=](Random& random) {
                         Target target(random, 24, 20);
                         // Mostly smooth enough to be filtered, also next to black and white.
                         const int level = random.in(-8, 263), noise = 1 << random.in(0, 8);
                         for (uint8_t& sample : target.buffer)
                           sample = static_cast<uint8_t>(std::clamp(level + random.in(-noise, noise), 0, 255));
                         const int depth = random.in(0, 2) ? 8 : random.in(9, 15);
                         const SvacEdgeThresholds limits =
                             svac_edge_thresholds(random.in(12, 58), random.in(12, 58), depth);
                         // The strong case pins the first value to 3, while the second still
                         // varies from 0 to 3, so mixed pairs occur too. The filter starts at
                         // column 8 of row 4, which leaves 16 columns and 16 rows from there on.
                         const int first = strong ? 3 : random.in(0, 2), second = random.in(0, 3);
                         return writing(target, [=](const SVACDEC_simd_funcs& table, Target& to) {
                           (table.*slot)(to.at() + 4 * to.stride + 8, to.stride, limits, first, second);
                         });
                       }});
    }
  };
  add("edge luma vertical", &SVACDEC_simd_funcs::filter_lv);
  add("edge luma horizontal", &SVACDEC_simd_funcs::filter_lh);
  add("edge chroma vertical", &SVACDEC_simd_funcs::filter_cv);
  add("edge chroma horizontal", &SVACDEC_simd_funcs::filter_ch);
  return cases;
}

}  // namespace svac_check
