/*
 * Builds random cases for kernels that move samples without changing them. Each case holds its
 * buffers in shared pointers, which its two lambdas capture: the first runs a table's kernel on
 * them, the second returns what was written for comparison.
 */
#pragma once

#include "codecs/avc/avc_types.h"
#include "tests/avc_kernels/avc_check.h"

namespace avc_check {

// Kernels that bring samples to another place.
inline std::vector<Case> copy_cases() {
  return {
      {"split of Cb and Cr",
       [](Random& random) -> Call {
         const int width = random.in(1, 90), height = random.in(1, 5);
         auto source = std::make_shared<Source>(random, 2 * width, height);
         // The 16 spare bytes are compared too, so the forms must also agree on what they leave
         // behind the last sample.
         auto cb = std::make_shared<std::vector<uint8_t>>(width * height + 16),
              cr = std::make_shared<std::vector<uint8_t>>(*cb);
         return {[=](const AvcKernels& table) {
                   table.nv12toyv12_cr(source->at(), cb->data(), cr->data(), width, height, source->stride);
                 },
                 [=] {
                   std::vector<uint8_t> both = *cb;
                   both.insert(both.end(), cr->begin(), cr->end());
                   return both;
                 }};
       }},
      {"borders for intra prediction",
       [](Random& random) -> Call {
         constexpr int kColumns = 3;
         auto luma = std::make_shared<Source>(random, 16, 16);
         // The context has a single line_stride, so chroma has to take over luma's.
         auto chroma = std::make_shared<Source>(random, 16, 8, 0, 0, luma->stride);
         auto ctx = std::make_shared<AVCDEC_CONTEXT>();
         auto lines = std::make_shared<std::vector<uint8_t>>(2 * 16 * kColumns);
         ctx->line_stride = luma->stride;
         ctx->mb_x = random.in(0, kColumns - 1);
         ctx->intra_next_luma = lines->data();
         // Luma's 48 bytes come first, then chroma's. All columns are compared, so a write at the
         // wrong mb_x shows.
         ctx->intra_next_chroma = lines->data() + 16 * kColumns;
         return {[=](const AvcKernels& table) { table.backup_intra_border(ctx.get(), luma->at(), chroma->at()); },
                 [=] {
                   std::vector<uint8_t> all = *lines;
                   all.insert(all.end(), ctx->intra_left, ctx->intra_left + sizeof ctx->intra_left);
                   return all;
                 }};
       }},
  };
}

}  // namespace avc_check
