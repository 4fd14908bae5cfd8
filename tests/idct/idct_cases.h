/*
 * Builds randomized cases that compare the IDCT block kernels of one table with those of another.
 * Each case owns its coefficients and six 8x8 targets, runs one kernel on the first count of them,
 * and then returns blocks and targets as one byte string. Because unused blocks and targets are in
 * that string too, a kernel that goes past its count is noticed.
 */
#pragma once

#include <array>

#include "codecs/idct/idct.h"
#include "tests/support/kernel_check.h"

namespace idct_check {

using namespace kernel_check;

// Without vectors a decoder uses the other transform, so here the plain packed one stands in.
inline idct::BlockKernels packed_table() {
  return CpuFeatures() & kCpuSse2 ? idct::block_kernels(CpuFeatures()) : idct::plain_packed_kernels();
}

inline CaseOf<idct::BlockKernels> block_case(const char* name, idct::BlockKernel* idct::BlockKernels::*kernel,
                                             int count) {
  return {name + (", " + std::to_string(count)) + " blocks", [=](Random& random) -> CallOf<idct::BlockKernels> {
            struct Data {
              // One block more than the largest count of 6, so that clearing too much shows up in
              // the result.
              std::vector<int16_t> blocks = std::vector<int16_t>(7 * 64);
              std::vector<Target> targets;
              std::array<uint8_t*, 6> at;
              std::array<uint32_t, 6> strides;
            };
            // Shared by the two closures returned below: the first changes the data and the second
            // reads it afterwards, when this function has long returned.
            auto data = std::make_shared<Data>();
            // From what pictures hold up to what saturates every step.
            const int limit = std::array{8, 60, 2048, 32768}[random.in(0, 3)], one_in = random.in(1, 12);
            for (int16_t& value : data->blocks) {
              if (random.in(1, one_in) == 1) value = static_cast<int16_t>(random.in(-limit, limit - 1));
            }
            for (int i = 0; i < 6; ++i) {
              Target& target = data->targets.emplace_back(random, 8, 8);
              data->at[i] = target.at();
              data->strides[i] = target.stride;
            }
            return {[=](const idct::BlockKernels& table) {
                      (table.*kernel)(data->blocks.data(), data->at.data(), data->strides.data(), count);
                    },
                    [=] {
                      std::vector<uint8_t> all(data->blocks.size() * sizeof(int16_t));
                      // The coefficients are part of the result, so kernels must also agree on
                      // what they leave in the blocks.
                      std::memcpy(all.data(), data->blocks.data(), all.size());
                      for (const Target& target : data->targets) {
                        all.insert(all.end(), target.buffer.begin(), target.buffer.end());
                      }
                      return all;
                    }};
          }};
}

inline std::vector<CaseOf<idct::BlockKernels>> block_cases() {
  std::vector<CaseOf<idct::BlockKernels>> cases;
  // Zero must behave alike everywhere too, and 6 fills all the targets.
  for (int count : {0, 1, 3, 6}) {
    cases.push_back(block_case("store", &idct::BlockKernels::store, count));
    cases.push_back(block_case("store above grey", &idct::BlockKernels::store_above_grey, count));
    cases.push_back(block_case("add", &idct::BlockKernels::add, count));
  }
  return cases;
}

}  // namespace idct_check
