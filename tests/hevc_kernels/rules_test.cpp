/*
 * Runs the HEVC sample kernels of each table and compares them with expected values that are
 * computed here in plain loops or written out by hand. for_all_forms walks the depths and the
 * tables and passes each check a table, its depth and a newly seeded Random. A typical check
 * copies a Plane of random samples, lets the kernel work on one copy and puts the rule's result
 * into the other. Where whole byte buffers are compared, a stray write inside the buffer fails as
 * well as a wrong sample. The step test stands apart: its numbers hold for 8 bits only, so it
 * walks the tables itself.
 */
#include <gtest/gtest.h>

#include "common/BitReader.h"
#include "tests/hevc_kernels/block_cases.h"
#include "tests/hevc_kernels/filter_cases.h"
#include "tests/hevc_kernels/inter_cases.h"

// What streams of ordinary encoders seldom or never reach, against the standard's rules, in every form and depth.

using namespace hevc_check;

namespace {

// check(kernels, depth, random)
template <class Check>
void for_all_forms(Check check) {
  for (const int depth : {8, 9, 10}) {
    kernel_check::for_each_table(table_of(depth), [&](const kernel_check::FeatureSet& set, const HevcKernels& kernels) {
      SCOPED_TRACE(sized(set.name, depth));
      // Seeded anew for each table, so every table and depth starts from the same sequence and a
      // failure can be repeated.
      Random random(7);
      check(kernels, depth, random);
    });
  }
}

TEST(HevcRules, PcmSamplesAreScaledToTheDepth) {
  for_all_forms([](const HevcKernels& k, int depth, Random& random) {
    // 11111 00001 10000, then zeros.
    const uint8_t data[10] = {0b11111000, 0b01100000};
    // Sixteen samples of 5 bits take exactly these 10 bytes, which is why the reader must stand at
    // bit 80 afterwards.
    zelvo::BitReader bits(data, sizeof data);
    Plane plane(random, depth, 4, 4), expected = plane;
    // Only the first row is not zero. The shift brings 5 bits up to the depth: 31, 1 and 16 become
    // 248, 8 and 128 at 8 bits, and 992, 32 and 512 at 10.
    expected.paint(4, 4, [&](int x, int y) { return y ? 0 : std::array{31, 1, 16, 0}[x] << (depth - 5); });
    k.dsp.put_pcm(plane.at(), plane.stride, 4, bits, 5);
    EXPECT_EQ(plane.bytes, expected.bytes);
    EXPECT_EQ(bits.Position(), 80u);
  });
}

TEST(HevcRules, ATightExtentGivesTheSameSamplesAndLeavesNoCoefficient) {
  for_all_forms([](const HevcKernels& k, int depth, Random& random) {
    for (int round = 0; round < 200; ++round) {
      const int i = round % 4, size = 4 << i;
      // The last two arguments of the transform bound the coefficients that may be nonzero. The
      // first 100 rounds have the first coefficient alone, the others put one anywhere in the
      // block.
      const int x = round < 100 ? 0 : random.in(0, size - 1), y = round < 100 ? 0 : random.in(0, size - 1);
      // The random shift makes small values as common as large ones, so that both rounding and
      // saturation get their share.
      const auto value = static_cast<int16_t>(random.in(-32768, 32767) >> random.in(0, 8));
      Plane tight(random, depth, size, size), loose = tight;
      std::vector<int16_t> coeffs(size * size);
      coeffs[y * size + x] = value;
      k.dsp.idct[i](tight.at(), coeffs.data(), tight.stride, x, y);
      // The kernel has to hand the coefficients back as zeros. That is also why the value must be
      // stored again before the second call.
      ASSERT_EQ(std::ranges::count(coeffs, 0), size * size);
      coeffs[y * size + x] = value;
      k.dsp.idct[i](loose.at(), coeffs.data(), loose.stride, size - 1, size - 1);
      ASSERT_EQ(tight.bytes, loose.bytes) << size << ": " << value << " at " << x << ", " << y;
    }
  });
}

// Writes into the plane what the standard substitutes, sample by sample.
void substitute(Plane& plane, int depth, int size, HevcNeighbours usable) {
  struct Place {
    int x, y;
    bool usable;
  };
  std::vector<Place> scan;
  // The scan starts at the lowest left neighbour, climbs to the corner and then runs right along
  // the top. Each mask bit stands for four samples, so the 64 neighbours on one side of a 32
  // sample block need 16 bits.
  for (int y = 2 * size - 1; y >= 0; --y) scan.push_back({-1, y, (usable.left >> y / 4 & 1) != 0});
  scan.push_back({-1, -1, usable.corner});
  for (int x = 0; x < 2 * size; ++x) scan.push_back({x, -1, (usable.top >> x / 4 & 1) != 0});
  const auto first = std::ranges::find_if(scan, &Place::usable);
  // Places ahead of the first usable one take its value. With none usable, all take the middle of
  // the range, 128 at 8 bits.
  int value = first == scan.end() ? 1 << (depth - 1) : plane.get(first->x, first->y);
  for (const Place& place : scan) {
    // A usable sample becomes the value to carry on and is written back unchanged; an unusable one
    // receives the last value carried.
    if (place.usable) value = plane.get(place.x, place.y);
    plane.set(place.x, place.y, value);
  }
}

TEST(HevcRules, MissingIntraNeighboursTakeTheValueBeforeThem) {
  for_all_forms([](const HevcKernels& k, int depth, Random& random) {
    for (int round = 0; round < 800; ++round) {
      // Sizes repeat every 4 rounds and modes every 5, so 20 rounds pair each size with each mode
      // entry.
      const int i = round % 4, size = 4 << i, mode = std::array{0, 2, 18, 34, random.in(0, 34)}[round % 5];
      // The first four rounds offer no neighbour at all, once for each block size.
      const HevcNeighbours usable = round < 4 ? HevcNeighbours{} : any_neighbours(random, size);
      Plane plane = *make_intra_plane(random, depth, size), complete = plane;
      substitute(complete, depth, size, usable);
      k.pred.intra_pred[i](plane.at(), plane.stride, mode, usable, kHevcIntraLuma);
      k.pred.intra_pred[i](complete.at(), complete.stride, mode, {0xFFFF, 0xFFFF, true}, kHevcIntraLuma);
      // Only the block itself is compared, because the borders differ: one plane had them filled
      // in by substitute, the other kept what lay there.
      for (int at = 0; at < size * size; ++at) {
        ASSERT_EQ(plane.get(at % size, at / size), complete.get(at % size, at / size)) << "round " << round;
      }
    }
  });
}

// One of them needs more than 15 bits. The other is so dark that their mean shows it.
TEST(HevcRules, PeaksOfTheHalfSampleFilterAreExact) {
  for_all_forms([](const HevcKernels& k, int depth, Random& random) {
    const int white = (1 << depth) - 1, scale = depth - 8, shift = 14 - depth, w = hevc_pel_weight[8];
    // The taps above 0 add up to 88, the others to -24.
    const int bright_row = 88 * white >> scale, dark_row = -24 * white >> scale;
    // At 8 bits the rows give 22440 and -6120, and the peaks are 33150 and -16830. The first is
    // beyond the 32767 of a signed 16-bit value.
    const int peaks[2] = {(88 * bright_row - 24 * dark_row) >> 6, (88 * dark_row - 24 * bright_row) >> 6};
    const auto clip = [&](int value) { return std::clamp(value, 0, white); };
    // An 8-tap filter reads three samples before and four after each position, so the margins must
    // hold at least that many.
    Plane src[2] = {{random, depth, 8, 8, {3, 3, 4 + kHevcOverread, 4}},
                    {random, depth, 8, 8, {3, 3, 4 + kHevcOverread, 4}}};
    HevcPredBlock pred[2];
    // Both predictions must exist before the checks below, since each two-way kernel combines one
    // with the other.
    for (int i = 0; i < 2; ++i) {
      paint_against_taps(src[i], 12, 12, -3, i);
      k.dsp.put_hevc_qpel[w][1][1](pred[i].values, src[i].at(), src[i].stride, 8, 8, 2, 2);
    }
    Plane dst(random, depth, 8, 8);
    for (int i = 0; i < 2; ++i) {
      const int peak = peaks[i], other = peaks[1 - i];
      k.dsp.put_hevc_qpel_uni[w][1][1](dst.at(), dst.stride, src[i].at(), src[i].stride, 8, 8, 2, 2);
      // One peak alone cannot reveal saturation, as 33150 and 32767 both end up clipped to white.
      EXPECT_EQ(dst.get(0, 0), clip((peak + (1 << shift >> 1)) >> shift));
      k.dsp.put_unweighted_pred[w](dst.at(), dst.stride, pred[i].values, 8, 8);
      EXPECT_EQ(dst.get(0, 0), clip((peak + (1 << shift >> 1)) >> shift));
      k.dsp.put_hevc_qpel_bi[w][1][1](dst.at(), dst.stride, src[i].at(), src[i].stride, 8, 8, 2, 2, pred[1 - i].values);
      // Here it shows. At 8 bits (33150 - 16830 + 64) >> 7 is 128, while a peak held at 32767
      // would give 125.
      EXPECT_EQ(dst.get(0, 0), clip((peak + other + (1 << shift)) >> (shift + 1)));
      k.dsp.put_weighted_pred_avg[w](dst.at(), dst.stride, pred[i].values, pred[1 - i].values, 8, 8);
      EXPECT_EQ(dst.get(0, 0), clip((peak + other + (1 << shift)) >> (shift + 1)));
      k.dsp.weighted_pred[w](3, 3, 5, dst.at(), dst.stride, pred[i].values, 8, 8);
      // Denominator 3, weight 3 and offset 5 turn 33150 into (99450 + 256) >> 9 = 194, plus 5 is
      // 199 at 8 bits. The offset is scaled up with the depth.
      EXPECT_EQ(dst.get(0, 0), clip(((peak * 3 + (4 << shift)) >> (shift + 3)) + (5 << scale)));
      k.dsp.weighted_pred_avg[w](3, 7, 5, 1, -4, dst.at(), dst.stride, pred[i].values, pred[1 - i].values, 8, 8);
      // The offsets 1 and -4 are summed and share the final shift with the rounding 1. At 8 bits
      // the bright peak gives (232050 - 84150 - 1024) >> 10 = 143.
      EXPECT_EQ(dst.get(0, 0), clip((peak * 7 + other * 5 + ((-3 * (1 << scale) + 1) << (shift + 3))) >> (shift + 4)));
    }
  });
}

TEST(HevcRules, EdgesRepeatWithoutEnd) {
  for_all_forms([](const HevcKernels& k, int depth, Random& random) {
    for (int round = 0; round < 100; ++round) {
      const int width = random.in(4, 90), height = random.in(4, 90), block_w = random.in(1, 71),
                block_h = random.in(1, 71);
      // Every fourth round may lie thousands of samples away, where the whole block is a repeated
      // edge or corner. The others stay near enough to overlap the picture often.
      const int far = round % 4 ? 80 : 9000, left = random.in(-far, far), top = random.in(-far, far);
      Plane picture(random, depth, width, height, {}), block(random, depth, block_w, block_h), expected = block;
      expected.paint(block_w, block_h, [&](int x, int y) {
        return picture.get(std::clamp(left + x, 0, width - 1), std::clamp(top + y, 0, height - 1));
      });
      // The kernel gets the origin of the picture, not of the block. The block's place is told by
      // left and top alone, which may be negative.
      k.videodsp.emulated_edge_mc(block.at(), block.stride, picture.at(), picture.stride, block_w, block_h, left, top,
                                  width, height);
      ASSERT_EQ(block.bytes, expected.bytes) << "round " << round;
    }
  });
}

TEST(HevcRules, AStepIsFilteredAsTcAllows) {
  // The samples after filtering run across the edge, with the last one before it at index 3 and
  // the first one behind it at index 4.
  struct Line {
    bool luma;
    uint8_t tc;
    int after[8];
  };
  // With tc 10 the strong filter acts: the sample before the edge is (100 + 2 * 100 + 2 * 100 + 2
  // * 110 + 110 + 4) >> 3 = 104. With tc 2 the step is too high for it, and the normal filter's
  // change of 4 is cut to 2. Chroma's change of 4 is cut to 3.
  constexpr Line kLines[] = {{true, 10, {100, 101, 103, 104, 106, 108, 109, 110}},
                             {true, 2, {100, 100, 101, 102, 108, 109, 110, 110}},
                             {true, 0, {100, 100, 100, 100, 110, 110, 110, 110}},
                             {false, 3, {100, 100, 100, 103, 107, 110, 110, 110}}};
  kernel_check::for_each_table(table_of(8), [&](const kernel_check::FeatureSet& set, const HevcKernels& k) {
    Random random(7);
    for (const Line& line : kLines) {
      for (const bool vertical : {false, true}) {
        Edge edge(random, 8, line.luma, vertical, 2);
        edge.beta = {64};
        edge.tc = {0, line.tc};
        for (int y = 0; y < 8; ++y) {
          for (int at = -edge.reach; at < edge.reach; ++at) edge.set(y, at, at < 0 ? 100 : 110);
        }
        edge.filter(k.dsp);
        for (int at = -edge.reach; at < edge.reach; ++at) {
          EXPECT_EQ(edge.get(3, at), at < 0 ? 100 : 110) << set.name;
          EXPECT_EQ(edge.get(4, at), line.after[4 + at]) << set.name << ", tc " << int{line.tc};
        }
      }
    }
  });
}

TEST(HevcRules, AGuardedSideStaysAndTheOtherIsFilteredAsUsual) {
  for_all_forms([](const HevcKernels& k, int depth, Random& random) {
    int kept = 0;
    for (int round = 0; round < 80; ++round) {
      Edge edge(random, depth, round & 1, round & 2, 4), expected = edge;
      expected.filter(k.dsp);
      // The four segments cover the four combinations: no side guarded, only the first, only the
      // second, and both.
      const uint8_t no_p[4] = {0, 1, 0, 1}, no_q[4] = {0, 0, 1, 1};
      for (int line = 0; line < 16; ++line) {
        for (int at = -edge.reach; at < edge.reach; ++at) {
          if (!(at < 0 ? no_p : no_q)[line / 4]) continue;
          // Counts guarded samples that the ordinary filter would have changed. Without a fair
          // number of them the comparison would prove nothing about guarding.
          kept += expected.get(line, at) != edge.get(line, at);
          expected.set(line, at, edge.get(line, at));
        }
      }
      if (edge.luma) {
        (edge.vertical ? k.dsp.hevc_v_loop_filter_luma_c : k.dsp.hevc_h_loop_filter_luma_c)(
            edge.plane.at(), edge.plane.stride, edge.beta.data(), edge.tc.data(), 4, no_p, no_q);
      } else {
        (edge.vertical ? k.dsp.hevc_v_loop_filter_chroma_c : k.dsp.hevc_h_loop_filter_chroma_c)(
            edge.plane.at(), edge.plane.stride, edge.tc.data(), 4, no_p, no_q);
      }
      ASSERT_EQ(edge.plane.bytes, expected.plane.bytes) << "round " << round;
    }
    EXPECT_GT(kept, 100);
  });
}

TEST(HevcRules, EdgeOffsetLeavesSamplesThatLookIntoAClosedNeighbour) {
  for_all_forms([](const HevcKernels& k, int depth, Random& random) {
    // The steps to the neighbours of each class: along the row, down the column and along the two
    // diagonals. The opposite neighbour is reached by negating them.
    constexpr int kWidth = 12, kHeight = 4, kDx[4] = {1, 0, 1, -1}, kDy[4] = {0, 1, 1, 1};
    constexpr unsigned kAround[3][3] = {{kHevcSaoAboveLeft, kHevcSaoAbove, kHevcSaoAboveRight},
                                        {kHevcSaoLeft, 0, kHevcSaoRight},
                                        {kHevcSaoBelowLeft, kHevcSaoBelow, kHevcSaoBelowRight}};
    const int16_t offsets[5] = {0, 7, 3, -2, -6};
    for (unsigned closed = 0; closed < 256; ++closed) {
      for (int eo_class = 0; eo_class < 4; ++eo_class) {
        Plane src(random, depth, kWidth, kHeight, {1, 1, 1, 1}), dst(random, depth, kWidth, kHeight), expected = dst;
        expected.paint(kWidth, kHeight, [&](int x, int y) {
          const int own = src.get(x, y);
          int above_neighbours = 0;
          for (const int way : {-1, 1}) {
            const int nx = x + way * kDx[eo_class], ny = y + way * kDy[eo_class];
            // Each index is 0 before the block, 1 within it and 2 behind it. The middle entry is
            // 0, so a neighbour inside the block never closes anything.
            if (closed & kAround[(ny >= 0) + (ny >= kHeight)][(nx >= 0) + (nx >= kWidth)]) return own;
            above_neighbours += (own > src.get(nx, ny)) - (own < src.get(nx, ny));
          }
          // The sum of signs runs from -2, a local minimum, to 2, a peak. A sample of 50 between
          // 60 and 50 has sum -1 and becomes 53.
          return own + std::array{7, 3, 0, -2, -6}[above_neighbours + 2];
        });
        k.dsp.sao_edge_filter(dst.at(), dst.stride, src.at(), src.stride, offsets, eo_class, kWidth, kHeight, closed);
        ASSERT_EQ(dst.bytes, expected.bytes) << "class " << eo_class << ", closed " << closed;
      }
    }
  });
}

TEST(HevcRules, BandsWrapAndSamplesBeyondTheDepthDoNoHarm) {
  for_all_forms([](const HevcKernels& k, int depth, Random& random) {
    const int16_t offsets[5] = {0, 1, 7, -7, 4};
    // A band is 1/32 of the range. The four offsets start at band 30 and go on through 31, 0 and
    // 1, so at 8 bits 240 becomes 241, 253 is clipped to 255, 3 to 0, and 8 becomes 12.
    const int band = 1 << (depth - 5), white = 32 * band - 1;
    const int before[8] = {30 * band - 1, 30 * band, white - 2, 3, band, 2 * band, 0, 0};
    const int after[6] = {30 * band - 1, 30 * band + 1, white, 0, band + 4, 2 * band};
    Plane plane(random, depth, 8, 4);
    plane.paint(8, 4, [&](int x, int) { return before[x]; });
    // Above 8 bits these two bytes are one sample of 0x7F7F, far beyond white. The kernel must
    // still bring it back into range.
    std::memset(plane.at(6, 0), 0x7F, 2);
    k.dsp.sao_band_filter(plane.at(), plane.stride, plane.at(), plane.stride, offsets, 30, 8, 4);
    for (int x = 0; x < 6; ++x) EXPECT_EQ(plane.get(x, 0), after[x]) << x;
    EXPECT_LE(plane.get(6, 0), white);
  });
}

}  // namespace
