/*
 * Builds one case that splits interleaved chroma of random size into two planes and returns both
 * planes, joined, for comparison.
 */
#pragma once

#include "tests/avc_kernels/kernel_check.h"

namespace kernel_check {

inline std::vector<Case> output_cases() {
  return {{"split of Cb and Cr", [](Random& random) -> Call {
             const int width = random.in(1, 90), height = random.in(1, 5);
             auto source = std::make_shared<Source>(random, 2 * width, height);
             // The planes are packed, with no gap between rows. The 16 spare bytes after each are
             // compared too, so a write just past the end shows as a difference.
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
           }}};
}

}  // namespace kernel_check
