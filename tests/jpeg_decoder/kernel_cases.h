/*
 * Supplies the cases with which kernel_check compares sets of inverse transforms. Each case draws
 * random coefficients and targets once and returns two functions: one runs a kernel table on them,
 * the other collects what was written.
 */
#pragma once

#include <array>

#include "codecs/jpeg_decoder/jpeg_kernels.h"
#include "tests/support/kernel_check.h"

namespace jpeg_check {

using namespace kernel_check;

// Without vectors a decoder uses another transform, so here the plain packed one stands in.
inline JpegDecoderKernels packed_table() {
  return CpuFeatures() & kCpuSse2 ? JPGDEC_kernels(JPEG_cpu_id()) : JPGDEC_plain_packed_kernels();
}

inline std::vector<CaseOf<JpegDecoderKernels>> cases() {
  std::vector<CaseOf<JpegDecoderKernels>> all;
  for (const char* name : {"whole", "halved across", "halved down", "halved both ways", "pair"}) {
    all.push_back(
        {name, [slot = all.size()](Random& random) -> CallOf<JpegDecoderKernels> {
           // Shared, because both functions returned below are copies that have to see the same
           // memory.
           auto blocks = std::make_shared<std::vector<int16_t>>(3 * 64);
           // The largest limit covers the whole range of int16_t. The second number thins the
           // block out: 1 fills it, 12 leaves about one value in twelve.
           const int limit = std::array{60, 600, 32768}[random.in(0, 2)], one_in = random.in(1, 12);
           for (int16_t& value : *blocks) {
             if (random.in(1, one_in) == 1) value = static_cast<int16_t>(random.in(-limit, limit - 1));
           }
           auto first = std::make_shared<Target>(random, 8, 8), second = std::make_shared<Target>(random, 8, 8);
           const uint32_t column = random.in(0, 1), row = random.in(0, 1);
           return {[=](const JpegDecoderKernels& table) {
                     if (slot < 4) {
                       table.idct8x8_put[slot](first->at(), first->stride, blocks->data(), column, row);
                     } else {
                       table.idct8x8_pair(first->at(), first->stride, second->at(), second->stride, blocks->data());
                     }
                   },
                   [=] {
                     std::vector<uint8_t> written = first->buffer;
                     written.insert(written.end(), second->buffer.begin(), second->buffer.end());
                     // Coefficients are compared as zero or not, so the sets must clear the same
                     // ones.
                     for (const int16_t value : *blocks) written.push_back(value != 0);
                     return written;
                   }};
         }});
  }
  return all;
}

}  // namespace jpeg_check
