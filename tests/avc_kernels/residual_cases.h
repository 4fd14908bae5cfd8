/*
 * Builds cases for the kernels that dequantise levels, transform them back and add the result to a
 * picture. Random differences between samples go through a forward transform and are divided by
 * the quantiser's steps, so that most cases carry levels of a size that an encoder could produce.
 * Levels lays them out as the kernels expect, and residual_call wraps a kernel so that the picture
 * and the state of the levels afterwards are both compared. The portable and the other forms can
 * then be held against each other for flat weights and for scaling lists.
 */
#pragma once

#include <algorithm>
#include <array>
#include <cmath>

#include "tests/avc_kernels/avc_check.h"

namespace avc_check {

// The inverse transforms without their roundings, to find the levels that an encoder would send.
template <int N>
std::array<double, N> inverse(const std::array<double, N>& d) {
  // Fractions stand where the integer transform shifts, which keeps the function linear.
  // differences() depends on that when it reads the basis vectors from unit inputs.
  if constexpr (N == 4) {
    const double e0 = d[0] + d[2], e1 = d[0] - d[2], e2 = d[1] / 2 - d[3], e3 = d[1] + d[3] / 2;
    return {e0 + e3, e1 + e2, e1 - e2, e0 - e3};
  } else {
    const double e0 = d[0] + d[4], e1 = d[5] - d[3] - d[7] * 1.5, e2 = d[0] - d[4], e3 = d[1] + d[7] - d[3] * 1.5;
    const double e4 = d[2] / 2 - d[6], e5 = d[7] - d[1] + d[5] * 1.5, e6 = d[2] + d[6] / 2;
    const double e7 = d[3] + d[5] + d[1] * 1.5;
    const double f0 = e0 + e6, f1 = e1 + e7 / 4, f2 = e2 + e4, f3 = e3 + e5 / 4, f4 = e2 - e4, f5 = e3 / 4 - e5;
    const double f6 = e0 - e6, f7 = e7 - e1 / 4;
    return {f0 + f7, f2 + f5, f4 + f3, f6 + f1, f6 - f1, f4 - f3, f2 - f5, f0 - f7};
  }
}

// Coefficients, column by column, of a block of differences between -255 and 255 that lies somewhere between one level
// of grey and noise.
template <int N>
std::array<double, N * N> differences(Random& random) {
  const int mean = random.in(-255, 255);
  // A draw of 0 gives full noise, which the clamp below cuts off at the ends of the range; the
  // other draws give noise of at most 64 around the mean.
  const int noise = random.in(0, 2) ? random.in(0, 64) : 255;
  double x[N][N];
  for (auto& row : x) {
    for (double& sample : row) sample = std::clamp(mean + random.in(-noise, noise), -255, 255);
  }
  std::array<double, N> basis[N];
  // Transforming a unit vector yields the samples that one coefficient contributes, so basis[i] is
  // the pattern of frequency i.
  for (int i = 0; i < N; ++i) {
    std::array<double, N> unit{};
    unit[i] = 1;
    basis[i] = inverse<N>(unit);
  }
  std::array<double, N * N> coefficients;
  for (int u = 0; u < N; ++u) {
    for (int v = 0; v < N; ++v) {
      double sum = 0, norm_u = 0, norm_v = 0;
      for (int i = 0; i < N; ++i) {
        norm_u += basis[u][i] * basis[u][i];
        norm_v += basis[v][i] * basis[v][i];
        // x is indexed by row, then column, so v is the vertical frequency and u the horizontal
        // one.
        for (int j = 0; j < N; ++j) sum += x[i][j] * basis[v][i] * basis[u][j];
      }
      // The patterns are orthogonal but not of unit length, so each projection is divided by both
      // squared norms. The factor 64 cancels the final shift by 6 in the kernels: a flat 4x4 block
      // of 10 has a sum of 160, norms of 4 and 4, and so a first coefficient of 640, which comes
      // back as 10.
      coefficients[N * u + v] = 64 * sum / (norm_u * norm_v);
    }
  }
  return coefficients;
}

// A quantiser with flat weights or a scaling list, as the kernels of either kind take it.
struct Quantiser {
  int qp;
  int32_t scale4x4[16];
  int32_t scale8x8[64];

  explicit Quantiser(Random& random, int highest = 51) : qp(random.in(0, highest)) {
    // The weights run from 6 to 42, around the flat weight of 16. A table row has 8 entries that
    // serve both halves of the block, hence k & 7; the 8x8 table does the same with 32.
    for (int k = 0; k < 16; ++k) scale4x4[k] = random.in(6, 42) * AVCDEC_DEQUANT4x4_SHIFT_TBL[qp % 6][k & 7];
    for (int k = 0; k < 64; ++k) scale8x8[k] = random.in(6, 42) * AVCDEC_DEQUANT8x8_SHIFT_TBL[qp % 6][k & 31];
  }
  double step4x4(int k, bool scaled) const {
    // A weight of 16 gives the flat step. At qp 28 the power is 2^(4 - 4) = 1, so the step is 16
    // times the entry for qp % 6 = 4, just what the shift by 28 / 6 = 4 gives in the flat table.
    return scaled ? scale4x4[k] * std::pow(2, qp / 6 - 4) : AVCDEC_DEQUANT4x4_SHIFT_TBL[qp][k & 7];
  }
  double step8x8(int k, bool scaled) const {
    // The 8x8 transform carries two more bits of scale than the 4x4 one, hence 6 in place of 4 and
    // the division by 4 in the flat case.
    return scaled ? scale8x8[k] * std::pow(2, qp / 6 - 6) : AVCDEC_DEQUANT8x8_SHIFT_TBL[qp][k & 31] / 4.0;
  }
};

// Levels of one macroblock in the kernels' layout: 16 per 4x4 block or 64 per 8x8 block in ac, and
// the separate means of an intra 16x16 macroblock in dc. Everything starts at zero, so blocks that
// a case doesn't fill stay empty.
struct Levels {
  alignas(16) int16_t ac[384] = {};
  alignas(16) int16_t dc[16] = {};

  void quantise(int16_t* to, double coefficient, double step) {
    *to = static_cast<int16_t>(std::lround(coefficient / step));
  }
  // Returns the coefficients before quantisation, because intra16x16 and chroma transform the
  // means again and must not start from rounded values.
  std::array<double, 16> block4x4(Random& random, int at, const Quantiser& q, bool scaled) {
    const auto d = differences<4>(random);
    for (int k = 0; k < 16; ++k) quantise(ac + at + k, d[k], q.step4x4(k, scaled));
    return d;
  }
  void block8x8(Random& random, int at, const Quantiser& q, bool scaled) {
    const auto d = differences<8>(random);
    for (int k = 0; k < 64; ++k) quantise(ac + at + k, d[k], q.step8x8(k, scaled));
  }
  void intra16x16(Random& random, const Quantiser& q, bool scaled, int cbp) {
    double mean[4][4];  // block row and column
    for (int b = 0; b < 16; ++b) {
      // Blocks are in raster order here: b = 6 is row 1, column 2.
      mean[b / 4][b % 4] = block4x4(random, 16 * b, q, scaled)[0];
      // The mean travels in dc, so its place in ac stays empty.
      ac[16 * b] = 0;
      // One bit of cbp covers a quadrant. Block 6 gives 0 * 2 + 2 / 2 = 1, the upper right one,
      // and block 13 gives 1 * 2 + 1 / 2 = 2, the lower left one. Clearing a block leaves its mean
      // in dc untouched.
      if (!(cbp >> (b / 8 * 2 + b % 4 / 2) & 1)) std::fill_n(ac + 16 * b, 16, int16_t{0});
    }
    // The matrix is symmetric and its square is 4 times the identity. Applied along both axes it
    // therefore needs a division by 16 to be undone by the same signs in the kernel.
    constexpr int kSigns[4][4] = {{1, 1, 1, 1}, {1, 1, -1, -1}, {1, -1, -1, 1}, {1, -1, 1, -1}};
    for (int y = 0; y < 4; ++y) {
      for (int x = 0; x < 4; ++x) {
        double sum = 0;
        for (int i = 0; i < 4; ++i) {
          for (int j = 0; j < 4; ++j) sum += mean[i][j] * kSigns[y][i] * kSigns[x][j];
        }
        // Means are stored column by column like the other levels. The kernel divides by 4 after
        // scaling them, so one level is worth a quarter of the usual step.
        quantise(dc + 4 * x + y, sum / 16, q.step4x4(0, scaled) / 4);
      }
    }
  }
  void chroma(Random& random, int at, const Quantiser& q, bool scaled, bool has_ac) {
    double mean[4];
    for (int b = 0; b < 4; ++b) {
      mean[b] = block4x4(random, at + 16 * b, q, scaled)[0];
      // Clearing has to come before the second loop, which writes the transformed means into the
      // first place of each block.
      if (!has_ac) std::fill_n(ac + at + 16 * b, 16, int16_t{0});
    }
    for (int b = 0; b < 4; ++b) {
      const int right = b & 1 ? -1 : 1, lower = b & 2 ? -1 : 1;
      // The 2x2 transform of the means: b = 3 takes (mean[0] - mean[1] - mean[2] + mean[3]) / 4.
      // The kernel halves the scaled means, hence half a step.
      quantise(ac + at + 16 * b, (mean[0] + right * mean[1] + lower * (mean[2] + right * mean[3])) / 4,
               q.step4x4(0, scaled) / 2);
    }
  }
};

// A call of run(table, destination, stride, levels), which gets fresh levels each time.
template <class Run>
Call residual_call(Random& random, int width, int height, const Levels& levels, Run run) {
  auto target = std::make_shared<Target>(random, width, height);
  // Shared between the two functions: the first fills it and lets the kernel change it, the second
  // reports what the kernel left behind.
  auto left = std::make_shared<Levels>();
  return {[=](const AvcKernels& table) {
            *left = levels;
            run(table, target->at(), target->stride, *left);
          },
          [=] {
            std::vector<uint8_t> all = target->buffer;
            // One flag for each of the 384 levels follows the picture, so two forms must also
            // agree on which levels they clear. LevelsAreZeroAfterwards in the residual test
            // relies on these flags being last.
            for (int16_t level : left->ac) all.push_back(level != 0);
            return all;
          }};
}

inline std::vector<Case> residual_cases() {
  std::vector<Case> cases;
  for (const bool has_ac : {false, true}) {
    cases.push_back({has_ac ? "scaled levels" : "a scaled mean", [=](Random& random) {
                       Levels levels;
                       const auto d = differences<4>(random);
                       // A step of 1 makes the levels plain coefficients, since idct4x4 doesn't
                       // dequantise. Without has_ac the mean alone is set, which is what that flag
                       // promises the kernel.
                       for (int k = 0; k < (has_ac ? 16 : 1); ++k) levels.quantise(levels.ac + k, d[k], 1);
                       return residual_call(random, 4, 4, levels,
                                            [=](const AvcKernels& table, uint8_t* dst, int stride, Levels& l) {
                                              table.idct4x4(dst, l.ac, stride, has_ac);
                                            });
                     }});
  }
  for (const bool scaled : {false, true}) {
    const std::string kind = scaled ? " scaled" : "";
    cases.push_back({"luma 4x4" + kind, [=](Random& random) {
                       const Quantiser q(random);
                       Levels levels;
                       levels.block4x4(random, 0, q, scaled);
                       // The inner lambda holds its own copy of q, so the pointer to its scales
                       // stays valid as long as the Call does.
                       return residual_call(
                           random, 4, 4, levels, [=](const AvcKernels& table, uint8_t* dst, int stride, Levels& l) {
                             if (scaled) {
                               table.luma4x4_scal_dequant_idct4x4(dst, l.ac, stride, q.scale4x4, q.qp);
                             } else {
                               table.luma4x4_dequant_idct4x4(dst, l.ac, AVCDEC_DEQUANT4x4_SHIFT_TBL[q.qp], stride);
                             }
                           });
                     }});
    cases.push_back({"luma quadrant" + kind, [=](Random& random) {
                       const Quantiser q(random);
                       Levels levels;
                       // Blocks 0, 1, 4 and 5 in raster order form the upper left quadrant of a
                       // macroblock. A draw of 0 leaves a block empty, so full and empty blocks
                       // get mixed.
                       for (int at : {0, 16, 64, 80}) {
                         if (random.in(0, 2)) levels.block4x4(random, at, q, scaled);
                       }
                       return residual_call(
                           random, 8, 8, levels, [=](const AvcKernels& table, uint8_t* dst, int stride, Levels& l) {
                             if (scaled) {
                               table.luma8x8_scal_dequant_idct4x4(dst, l.ac, stride, q.scale4x4, q.qp);
                             } else {
                               table.luma8x8_dequant_idct4x4(dst, l.ac, AVCDEC_DEQUANT4x4_SHIFT_TBL[q.qp], stride);
                             }
                           });
                     }});
    cases.push_back({"luma 8x8" + kind, [=](Random& random) {
                       const Quantiser q(random);
                       Levels levels;
                       if (random.in(0, 3)) {
                         levels.block8x8(random, 0, q, scaled);
                       } else {  // what only a damaged stream brings
                         for (int k = 0; k < 64; ++k) levels.ac[k] = static_cast<int16_t>(random.in(-32768, 32767));
                       }
                       return residual_call(
                           random, 8, 8, levels, [=](const AvcKernels& table, uint8_t* dst, int stride, Levels& l) {
                             if (scaled) {
                               table.luma8x8_scal_dequant_idct8x8(dst, l.ac, stride, q.scale8x8, q.qp);
                             } else {
                               table.luma8x8_dequant_idct8x8(dst, l.ac, AVCDEC_DEQUANT8x8_SHIFT_TBL[q.qp], stride);
                             }
                           });
                     }});
    cases.push_back({"luma 16x16" + kind, [=](Random& random) {
                       const Quantiser q(random);
                       // The same cbp shapes the levels and goes to the kernel, so a quadrant
                       // whose bit is clear really has no levels in ac.
                       const int cbp = random.in(0, 15);
                       Levels levels;
                       levels.intra16x16(random, q, scaled, cbp);
                       return residual_call(
                           random, 16, 16, levels, [=](const AvcKernels& table, uint8_t* dst, int stride, Levels& l) {
                             if (scaled) {
                               table.luma16x16_scal_dequant_idct4x4(dst, l.dc, l.ac, q.qp, q.scale4x4, stride, cbp);
                             } else {
                               table.luma16x16_dequant_idct4x4(dst, l.dc, l.ac, AVCDEC_DEQUANT4x4_SHIFT_TBL[q.qp],
                                                               stride, cbp);
                             }
                           });
                     }});
    cases.push_back({"chroma" + kind, [=](Random& random) {
                       // Cb and Cr draw separate quantisers, so a kernel that used one for both
                       // would differ. Their qp ends at 39, the highest that the standard maps
                       // chroma to.
                       const Quantiser cb(random, 39), cr(random, 39);
                       const bool has_ac = random.in(0, 1);
                       Levels levels;
                       levels.chroma(random, 0, cb, scaled, has_ac);
                       // The four Cr blocks follow the four Cb blocks, 4 * 16 = 64 levels further
                       // on.
                       levels.chroma(random, 64, cr, scaled, has_ac);
                       return residual_call(
                           random, 16, 8, levels, [=](const AvcKernels& table, uint8_t* dst, int stride, Levels& l) {
                             if (scaled) {
                               const int32_t* scale[2] = {cb.scale4x4, cr.scale4x4};
                               const int qp[2] = {cb.qp, cr.qp};
                               table.cr8x8_scal_dequant_idct4x4(dst, l.ac, stride, scale, qp);
                             } else {
                               table.cr8x8_dequant_idct4x4(dst, l.ac, AVCDEC_DEQUANT4x4_SHIFT_TBL[cb.qp],
                                                           AVCDEC_DEQUANT4x4_SHIFT_TBL[cr.qp], stride);
                             }
                           });
                     }});
  }
  return cases;
}

}  // namespace avc_check
