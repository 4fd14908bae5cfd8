/*
 * Builds random inputs on which the kernels of different function tables can be compared. Each
 * case has a name and a function that draws its input from a Random and returns two more: one runs
 * a kernel out of the table it is given, the other hands back the buffers to compare. Both hold
 * the buffers by shared pointer, so these live as long as either function does. Prediction writes
 * to a buffer of its own, while deblocking changes its samples in place.
 */
#pragma once

#include <algorithm>
#include <array>

#include "codecs/h264_private/h264_kernels.h"
#include "tests/support/kernel_check.h"

// The kernels that the private profile doesn't take from the standard decoder; those are checked there.
namespace h264_check {

using namespace kernel_check;
using Table = H264DEC_simd_funcs;
using Call = CallOf<Table>;
using Case = CaseOf<Table>;

inline Table current_table() {
  return H264_select_kernels(H264_cpu_id());
}

inline std::vector<Case> prediction_cases() {
  struct Filter {
    const char* name;
    H264Interpolation Table::*slot;
    // Rows and columns that the filter reads in front of the block and behind it. With 1 and 2 a
    // 16x16 block needs 19x19 samples, with 0 and 1 it needs 17x17.
    int before, behind;
  };
  std::vector<Case> cases;
  for (const Filter& filter : {Filter{"2 taps", &Table::H264_luma_prediction_2tap, 0, 1},
                               Filter{"bicubic", &Table::H264_luma_prediction_bicubic, 1, 2}}) {
    for (const bool avg : {false, true}) {
      for (int16_t k = 0; k < 16; ++k) {
        // The low two bits of k are the horizontal quarter, the next two the vertical one, so 16
        // values cover all positions: k = 6 gives {2, 1}.
        const std::array<int16_t, 2> mv = {static_cast<int16_t>(k & 3), static_cast<int16_t>(k >> 2)};
        // The captures must be copies, since filter refers to an element of a temporary list that
        // is gone when the case runs.
        const auto prepare = [=](Random& random) -> Call {
          const int size = 16 + filter.before + filter.behind;
          auto source = std::make_shared<Source>(random, size, size, filter.before, filter.before);
          auto target = std::make_shared<Target>(random, 16, 16);
          return {[=](const Table& table) {
                    const H264Interpolation& kernels = table.*filter.slot;
                    (avg ? kernels.avg : kernels.put)(source->at(), target->at(), source->stride, target->stride,
                                                      mv.data());
                  },
                  [=] { return target->buffer; }};
        };
        cases.push_back({filter.name + std::string(avg ? " avg " : " put ") + std::to_string(k), prepare});
      }
    }
  }
  cases.push_back({"average", [](Random& random) -> Call {
                     const int width = 16 * random.in(1, 7), rows = random.in(1, 16);
                     auto a = std::make_shared<Source>(random, width, rows);
                     auto b = std::make_shared<Source>(random, width, rows);
                     auto target = std::make_shared<Target>(random, width, rows);
                     return {[=](const Table& table) {
                               table.H264_average(target->at(), target->stride, a->at(), a->stride, b->at(), b->stride,
                                                  width, rows);
                             },
                             [=] { return target->buffer; }};
                   }});
  return cases;
}

// Quiet blocks with steps of all sizes between them, so that every branch of a filter is taken.
inline std::vector<uint8_t> blocks(Random& random, int width, int rows) {
  // Noise is mostly faint but sometimes spans the full range, and half of the steps are kept
  // small, near where a filter decides whether to smooth.
  const int noise = random.in(0, 3) ? random.in(0, 8) : 255,
            step = random.in(0, 1) ? random.in(0, 9) : random.in(0, 255);
  const int grey = random.in(-20, 255);
  std::vector<uint8_t> samples;
  for (int i = 0; i < width * rows; ++i) {
    // A chessboard of cells 8 wide and 4 high: the sample at x = 8, y = 0 has the step (1 + 0 is
    // odd), the one at x = 8, y = 4 doesn't (1 + 1 is even).
    const int value = grey + step * ((i % width / 8 + i / width / 4) % 2) + random.in(0, noise);
    samples.push_back(static_cast<uint8_t>(std::clamp(value, 0, 255)));
  }
  return samples;
}

inline std::vector<Case> filter_cases() {
  const auto deblocking = [](H264DeblockFn Table::*slot) {
    return [=](Random& random) -> Call {
      constexpr int kStride = 40;
      // The macroblock begins at row 4, column 8 and its chroma 24 rows further down, so there are
      // samples to the left and above for the filters that cross its outer edges.
      auto samples = std::make_shared<std::vector<uint8_t>>(blocks(random, kStride, 40));
      H264_MB_STRENGTH strength;
      for (auto& edges : strength.edge) {
        for (uint32_t& edge : edges) {
          edge = 0;
          // Four strengths of 0 to 3, one in each byte: 2, 0, 1, 3 become 0x02000103.
          for (int i = 0; i < 4; ++i) edge = edge << 8 | static_cast<uint32_t>(random.in(0, 3));
          if (random.in(0, 5) == 0) edge = 0;
        }
        // Strength 4 comes only on the first edge of a direction, and then in all four bytes, as
        // the standard has it for the borders of macroblocks.
        if (random.in(0, 1)) edges[0] = 0x04040404;
      }
      const H264EdgeParam luma = {avc_edge_param(random.in(16, 51), 0, 0), random.in(0, 9)};
      const H264EdgeParam chroma = {avc_edge_param(random.in(16, 51), 0, 0), random.in(0, 9)};
      const std::array<H264EdgeParam, 3> params = {luma, chroma, chroma};
      return {[=](const Table& table) {
                uint8_t* const at = samples->data() + 4 * kStride + 8;
                (table.*slot)(at, at + 24 * kStride, kStride, strength, params.data());
              },
              [=] { return *samples; }};
    };
  };
  const auto noise = [](Random& random) -> Call {
    constexpr int kStride = 24, kMapStride = 7;
    auto previous = std::make_shared<Source>(random, 16, 16, 0, 0, kStride);
    auto current = std::make_shared<std::vector<uint8_t>>(16 * kStride);
    const int change = random.in(0, 3) ? random.in(0, 20) : 255, n = random.in(1, 90);
    // Ends with the last sample of row 15 and not with its stride, so that nothing is read behind
    // the previous block's last row.
    for (int i = 0; i < 15 * kStride + 16; ++i) {
      const int before = previous->at()[i];
      (*current)[i] =
          static_cast<uint8_t>(change == 255 ? ~before : std::clamp(before + random.in(-change, change), 0, 255));
    }
    // The kernel gets a pointer one row and one entry into the map, so it has neighbours above and
    // to the left.
    auto map = std::make_shared<std::vector<uint16_t>>(6 * kMapStride);
    for (uint16_t& entry : *map) entry = static_cast<uint16_t>(random.in(0, 20) ? random.in(0, 4 * n) : 0xFFFF);
    const H264NoiseLimits limits = {uint16_t(8 * n), uint16_t(16 * n), uint16_t(32 * n)};
    return {[=](const Table& table) {
              table.H264_MacroBlockNoiseReducer(current->data(), previous->at(), kStride, map->data() + kMapStride + 1,
                                                kMapStride, limits);
            },
            [=] {
              // The map is part of the result, each entry as its low and then its high byte, so a
              // difference in what the kernel stores there shows as well as one in the samples.
              std::vector<uint8_t> all = *current;
              for (const uint16_t entry : *map) all.insert(all.end(), {uint8_t(entry), uint8_t(entry >> 8)});
              return all;
            }};
  };
  return {{"deblocking JM2.0", deblocking(&Table::H264_DeblockMb_jm20)},
          {"deblocking JM6.1e", deblocking(&Table::H264_DeblockMb_jm61e)},
          {"noise reducer", noise}};
}

}  // namespace h264_check
