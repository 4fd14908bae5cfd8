/*
 * Builds random cases for the deblocking filter and for the kernels that work out its edge
 * strengths. For the filter, a macroblock with samples around it is drawn together with strengths,
 * quantizers and offsets, and a context is set up with just enough neighbours to run a table's
 * kernel. The strength cases draw motion or coefficient counts instead. A case can be run with one
 * table after another, and its result is returned as bytes to be compared.
 */
#pragma once

#include <algorithm>

#include "codecs/avc/avc_types.h"
#include "tests/avc_kernels/avc_check.h"

namespace avc_check {

// A macroblock with its neighbours, ready to be deblocked.
struct EdgeSamples {
  // 16 samples on either side of a 16 wide block make 48. Four rows above and below make 24 for
  // luma and 4 + 8 + 4 = 16 for chroma, so both planes start at row 4, column 16.
  static constexpr int kStride = 48;
  std::vector<uint8_t> luma = std::vector<uint8_t>(kStride * 24);
  std::vector<uint8_t> chroma = std::vector<uint8_t>(kStride * 16);
  uint8_t strength[32];
  int qp[3];  // of the macroblock, the left and the upper one
  int8_t chroma_offset[2];
  int8_t alpha_offset;
  int8_t beta_offset;
  bool one_qp;

  explicit EdgeSamples(Random& random) {
    // Steps of all sizes between quiet blocks, so that every branch of the filters is taken.
    const int noise = random.in(0, 3) ? random.in(0, 6) : 255;
    const int step = random.in(0, 60);
    const int grey = random.in(0, 255);
    for (auto* plane : {&luma, &chroma}) {
      for (size_t i = 0; i < plane->size(); ++i) {
        // Blocks of 4x4 alternate like a chessboard, so a step lies on every edge that can be
        // filtered: sample 100 is in row 2, column 4, which is block 1, 0 and gets the step.
        const size_t column = i % kStride / 4, row = i / kStride / 4;
        const int value = grey + step * static_cast<int>((column + row) % 2) + random.in(0, noise);
        (*plane)[i] = static_cast<uint8_t>(std::clamp(value, 0, 255));
      }
    }
    for (uint8_t& s : strength) s = static_cast<uint8_t>(random.in(0, 3));
    // Strength 4 is only drawn for the first edge of each direction, the macroblock's border, and
    // then for all four of its parts.
    for (int edge : {0, 16}) {
      if (random.in(0, 1)) std::fill_n(strength + edge, 4, uint8_t{4});
    }
    for (int edge : {4, 24}) {
      if (random.in(0, 1)) std::fill_n(strength + edge, 4, uint8_t{0});
    }
    one_qp = random.in(0, 1);
    for (int& q : qp) q = random.in(0, 51);
    if (one_qp) qp[1] = qp[2] = qp[0];
    for (int8_t& offset : chroma_offset) offset = static_cast<int8_t>(random.in(-12, 12));
    // The stream codes these offsets halved, so they are even, from -12 to 12.
    alpha_offset = static_cast<int8_t>(2 * random.in(-6, 6));
    beta_offset = static_cast<int8_t>(2 * random.in(-6, 6));
  }
  uint8_t* luma_at() { return luma.data() + 4 * kStride + 16; }
  uint8_t* chroma_at() { return chroma.data() + 4 * kStride + 16; }

  static int component_qp(int luma_qp, int offset) {
    // The sum may leave the table, so it is clamped first: 50 + 12 is looked up as 51.
    return AVCDEC_QP_SCALE_CR_TBL[std::clamp(luma_qp + offset, 0, 51)];
  }

  void deblock(const AvcKernels& table) {
    // The context stays between calls and keeps pointers to the locals of the last one, so
    // cur_pps, cur_mb and top_records must be set anew each time.
    static AVCDEC_CONTEXT ctx;
    AVCDEC_PPS pps = {};
    AVCDEC_MB_RECORD row[2] = {}, above[2] = {};
    pps.chroma_qp_index_offset = chroma_offset[0];
    pps.second_chroma_qp_index_offset = chroma_offset[1];
    row[1].mb_qp = static_cast<int16_t>(qp[0]);
    row[0].mb_qp = static_cast<int16_t>(qp[1]);
    above[1].mb_qp = static_cast<int16_t>(qp[2]);
    ctx.cur_pps = &pps;
    // The current macroblock is the second of its row, so that cur_mb[-1] is the left one. With
    // mb_x and mb_y at 1 it has a neighbour on both sides.
    ctx.cur_mb = row + 1;
    ctx.top_records = above;
    ctx.mb_x = ctx.mb_y = 1;
    ctx.line_stride = kStride;
    ctx.alpha_offset = alpha_offset;
    ctx.beta_offset = beta_offset;
    ctx.qp_changed = !one_qp;
    for (int i = 0; i < 3; ++i) {
      const int component = i == 0 ? qp[0] : component_qp(qp[0], chroma_offset[i - 1]);
      ctx.deblock_param[i] = avc_edge_param(component, alpha_offset, beta_offset);
    }
    table.deblock_one_mb(&ctx, luma_at(), chroma_at(), strength);
  }
};

inline std::vector<Case> deblock_cases() {
  return {{"deblocking", [](Random& random) -> Call {
             const auto before = std::make_shared<const EdgeSamples>(random);
             const auto after = std::make_shared<EdgeSamples>(*before);
             return {[=](const AvcKernels& table) {
                       *after = *before;
                       // The filter works in place. Without the fresh copy made just before, the
                       // next table would get samples that are already filtered.
                       after->deblock(table);
                     },
                     [=] {
                       std::vector<uint8_t> all = after->luma;
                       all.insert(all.end(), after->chroma.begin(), after->chroma.end());
                       return all;
                     }};
           }}};
}

// Motion that is alike often enough for every strength to occur.
inline std::vector<Case> strength_cases() {
  std::vector<Case> cases;
  for (const int lists : {1, 2}) {
    cases.push_back(
        {"strengths by motion, " + std::to_string(lists) + " lists", [=](Random& random) -> Call {
           struct Cells {
             AVCDEC_MV mv[80];
             uint8_t ref[2][40];
             AvcMotionCells all;
             uint8_t strength[32];
           };
           auto cells = std::make_shared<Cells>();
           // Two times in three the vectors stay within 5 of zero, so that differences fall on
           // both sides of the limit. Otherwise they use nearly the whole range, where a
           // difference such as 32767 - (-32767) no longer fits 16 bits.
           const int spread = random.in(0, 2) ? random.in(0, 5) : 32767;
           for (AVCDEC_MV& mv : cells->mv) {
             mv = {static_cast<int16_t>(random.in(-spread, spread)), static_cast<int16_t>(random.in(-spread, spread))};
           }
           const int pictures = random.in(1, 2);
           for (auto& list : cells->ref) {
             for (uint8_t& ref : list) ref = static_cast<uint8_t>(random.in(0, pictures));
           }
           cells->all = {cells->mv, random.in(0, 1) ? 3 : 1, {cells->ref[0], cells->ref[1]}};
           return {[=](const AvcKernels& table) { table.motion_strength[lists - 1](cells->all, cells->strength); },
                   [=] { return std::vector<uint8_t>(cells->strength, cells->strength + 32); }};
         }});
  }
  constexpr std::pair<const char*, AvcCountStrengthFn AvcKernels::*> kEdges[] = {
      {"left border", &AvcKernels::veredge_strng_nnz},
      {"upper border", &AvcKernels::horedge_strng_nnz},
      {"inner edges", &AvcKernels::nonedge_strng_nnz}};
  for (const auto& [name, slot] : kEdges) {
    cases.push_back({std::string("strengths by coefficients, ") + name, [slot](Random& random) -> Call {
                       auto strength = std::make_shared<std::vector<uint8_t>>(40);
                       for (uint8_t& s : *strength) s = static_cast<uint8_t>(random.in(0, 4));
                       // The higher this number, the more counts stay: at 0 all are cleared, at 8
                       // about one in nine.
                       const int coded = random.in(0, 8);
                       auto counts = std::make_shared<Source>(random, 8, 5, 0, 0, 8);
                       for (int i = 0; i < 40; ++i) {
                         if (random.in(0, 8) >= coded) counts->block[i] = 0;
                       }
                       // The kernel gets the middle 32 of 40 strengths, and all 40 are compared,
                       // so a write up to four bytes outside is seen. 12 is one row of 8 and 4
                       // more, which leaves counts above and to the left as the neighbours'.
                       return {[=](const AvcKernels& table) { (table.*slot)(strength->data() + 4, counts->at() + 12); },
                               [=] { return *strength; }};
                     }});
  }
  return cases;
}

}  // namespace avc_check
