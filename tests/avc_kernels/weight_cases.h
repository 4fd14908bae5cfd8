/*
 * Builds cases for weighted prediction from one source and from two, for luma and chroma in each
 * shape. A case draws its sources, a target and a set of Weights, then keeps them in a Call whose
 * second function returns the target. Weights has room for two lists and two components; luma uses
 * component 0, while chroma takes both as arrays for Cb and Cr.
 */
#pragma once

#include "tests/avc_kernels/motion_cases.h"

namespace avc_check {

// Weights and offsets as slices carry them: anything that fits a signed byte, the default weight of the denominator, or
// a pair that implicit weighting derives from distances.
struct Weights {
  int16_t weight[2][2];
  int16_t offset[2];
  int log_wd;

  explicit Weights(Random& random) {
    const bool implicit = random.in(0, 3) == 0;
    // Implicit weighting has a fixed denominator of 2^5. Its weights add up to 64, which the shift
    // of log_wd + 1 = 6 in the two-source kernels divides out again.
    log_wd = implicit ? 5 : random.in(0, 7);
    for (int c = 0; c < 2; ++c) {
      // The first index is the list, the second the component. A draw of 0 gives the default
      // weight, which is 128 for log_wd 7 and so doesn't fit a signed byte; the fields are 16 bits
      // wide for that reason.
      for (auto& list : weight) list[c] = static_cast<int16_t>(random.in(0, 3) ? random.in(-128, 127) : 1 << log_wd);
      offset[c] = static_cast<int16_t>(implicit ? 0 : random.in(-128, 127));
      if (implicit) {
        // Replaces the weights drawn above. The ends of the range are -64 with 128 and 128 with
        // -64, so either source may count negatively.
        weight[1][c] = static_cast<int16_t>(random.in(-64, 128));
        weight[0][c] = static_cast<int16_t>(64 - weight[1][c]);
      }
    }
  }
};

inline std::vector<Case> weight_cases() {
  std::vector<Case> cases;
  for (const Shape& s : kShapes) {
    for (const bool chroma : {false, true}) {
      // Chroma has half the rows but as many bytes in each, as Cb and Cr alternate.
      const int rows = chroma ? s.height / 2 : s.height;
      const std::string name = std::string(chroma ? "chroma of " : "luma ") + s.name;
      // The calls below pass a stride for the target alone, so the sources must have the layout
      // that the kernels take for granted.
      const auto source = [=](Random& random) { return std::make_shared<Source>(random, s.width, rows, 0, 0, 16); };

      cases.push_back({name + " weighted", [=](Random& random) -> Call {
                         auto from = source(random);
                         auto target = std::make_shared<Target>(random, s.width, rows);
                         const Weights w(random);
                         return {[=](const AvcKernels& table) {
                                   if (chroma) {
                                     // Prediction from one source uses the weights of list 0.
                                     // Implicit pairs turn up here too, as plain numbers between
                                     // -64 and 128.
                                     table.chroma_weighted_mc_pred[s.shape](target->at(), from->at(), target->stride,
                                                                            w.weight[0], w.offset, w.log_wd);
                                   } else {
                                     table.luma_weighted_mc_pred[s.shape](target->at(), from->at(), target->stride,
                                                                          w.weight[0][0], w.offset[0], w.log_wd);
                                   }
                                 },
                                 [=] { return target->buffer; }};
                       }});
      cases.push_back({name + " weighted from two", [=](Random& random) -> Call {
                         auto from0 = source(random), from1 = source(random);
                         auto target = std::make_shared<Target>(random, s.width, rows);
                         const Weights w(random);
                         return {[=](const AvcKernels& table) {
                                   if (chroma) {
                                     // Two sources double the sum, so the shift is one more than
                                     // the denominator's: default weights of 32 and 32 for log_wd
                                     // 5 add up to 64 = 2^6. One offset per component serves both
                                     // sources.
                                     table.chroma_bi_weighted_mc_pred[s.shape](target->at(), from0->at(), from1->at(),
                                                                               target->stride, w.weight[0], w.weight[1],
                                                                               w.offset, w.log_wd + 1);
                                   } else {
                                     table.luma_bi_weighted_mc_pred[s.shape](target->at(), from0->at(), from1->at(),
                                                                             target->stride, w.weight[0][0],
                                                                             w.weight[1][0], w.offset[0], w.log_wd + 1);
                                   }
                                 },
                                 [=] { return target->buffer; }};
                       }});
    }
  }
  return cases;
}

}  // namespace avc_check
