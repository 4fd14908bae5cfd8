/*
 * Tests deinterlacing from single lines up to whole pictures. The line kernels are checked against
 * hand-made cases and the plain kernels against the faster ones. Adapted then restates the motion
 * rule for one sample, and the plane function has to match it everywhere. At the top the
 * Deinterlacer class wraps the ZRDEI calls: size query, creation, then one call for each picture.
 * Its handle remembers earlier pictures, so the order of Process calls matters in those tests.
 */
#include <algorithm>

#include "image/deinterlace.h"

#include <gtest/gtest.h>

#include "common/CpuFeatures.h"
#include "image/field_kernels.h"
#include "image/fields.h"
#include "tests/image/pictures.h"

namespace {

// Samples of one column: the line between above and below, from its own field and from the picture before.
struct LineCase {
  int above, below;
  // The line being rebuilt is the middle one; the outer two are its neighbours within the same
  // field.
  int own[3];
  int previous[3];
  int shift;
  // Expected from the interpolate kernel, which sees no earlier picture.
  int interpolated;
  // Expected from the adapt kernel, which also takes the previous lines and the shift.
  int adapted;
};

TEST(FieldKernels, FollowTheirRules) {
  const LineCase cases[] = {
      {80, 80, {80, 80, 80}, {80, 80, 80}, 0, 80, 80},
      {100, 120, {115, 115, 115}, {115, 115, 115}, 0, 110, 115},  // still
      {100, 120, {200, 200, 200}, {0, 0, 0}, 0, 110, 110},        // moving
      {100, 120, {200, 200, 200}, {0, 0, 0}, 2, 110, 110},
      {100, 120, {90, 130, 90}, {90, 130, 90}, 0, 135, 130},  // a thin line that stays
      {255, 255, {0, 0, 0}, {0, 0, 0}, 0, 255, 255},
      {0, 0, {255, 255, 255}, {255, 255, 255}, 0, 0, 0},
      {0, 0, {255, 0, 255}, {0, 0, 0}, 0, 0, 0},
  };
  // No features, SSE2 alone and whatever this processor has, so that the choice of kernels is
  // exercised too.
  for (const unsigned features : {0u, unsigned{kCpuSse2}, CpuFeatures()}) {
    const FieldKernels kernels = ChooseFieldKernels(features);
    for (const LineCase& c : cases) {
      SCOPED_TRACE(testing::Message() << "features " << features << ", case " << &c - cases);
      // The length of 33 is two 16-byte vectors and one sample over, so a remainder has to be
      // handled as well.
      auto line = [](int value) { return Bytes(33, static_cast<uint8_t>(value)); };
      const Bytes above = line(c.above), below = line(c.below);
      const Bytes own[] = {line(c.own[0]), line(c.own[1]), line(c.own[2])};
      const Bytes previous[] = {line(c.previous[0]), line(c.previous[1]), line(c.previous[2])};
      const uint8_t* const own_lines[] = {own[0].data(), own[1].data(), own[2].data()};
      const uint8_t* const previous_lines[] = {previous[0].data(), previous[1].data(), previous[2].data()};
      Bytes out = line(1);
      kernels.interpolate(out.data(), above.data(), below.data(), own_lines, 33);
      EXPECT_EQ(out, line(c.interpolated));
      kernels.adapt(out.data(), above.data(), below.data(), own_lines, previous_lines, 33, c.shift);
      EXPECT_EQ(out, line(c.adapted));
    }
  }
}

TEST(FieldKernels, Agree) {
  const FieldKernels plain = ChooseFieldKernels(0);
  for (unsigned seed = 0; seed < 800; ++seed) {
    const FieldKernels fast = ChooseFieldKernels(seed % 2 ? unsigned{kCpuSse2} : CpuFeatures());
    // Runs through widths 1 to 67, which covers lines shorter than a vector and many lengths of
    // remainder.
    const int width = 1 + static_cast<int>(seed % 67);
    // With the full spread nearly everything counts as moving. Values of 0 to 12 keep the
    // differences small and reach the finer steps of the rule.
    const int spread = seed % 4 ? 255 : 12;  // little motion, too
    Bytes lines[8];
    for (unsigned i = 0; i < 8; ++i) lines[i] = RandomBytes(size_t(width), 8 * seed + i, 0, spread);
    const uint8_t* const own[] = {lines[2].data(), lines[3].data(), lines[4].data()};
    const uint8_t* const previous[] = {lines[5].data(), lines[6].data(), lines[7].data()};
    Bytes a(lines[0].size()), b(lines[0].size());
    plain.interpolate(a.data(), lines[0].data(), lines[1].data(), own, width);
    fast.interpolate(b.data(), lines[0].data(), lines[1].data(), own, width);
    ASSERT_EQ(a, b);
    plain.adapt(a.data(), lines[0].data(), lines[1].data(), own, previous, width, static_cast<int>(seed % 9));
    fast.adapt(b.data(), lines[0].data(), lines[1].data(), own, previous, width, static_cast<int>(seed % 9));
    ASSERT_EQ(a, b) << "shift " << seed % 9;
  }
}

TEST(Fields, AreWoven) {
  struct Case {
    int height;
    int smooth_first;
    Bytes first, second, rows;
  };
  // smooth_first picks the field that is smoothed; the other one is copied. In the third case rows
  // 3 and 5 of the second field turn from 0 to 255, but its outermost rows 1 and 7 stay 0. The odd
  // height of 5 writes nothing.
  for (const Case& c : {Case{4, 0, {1, 3}, {2, 4}, {1, 2, 3, 4}},
                        {4, 1, {1, 3}, {2, 4}, {1, 2, 3, 4}},
                        {8, 0, {255, 255, 255, 255}, {0, 0, 0, 0}, {255, 0, 255, 255, 255, 255, 255, 0}},
                        {8, 1, {0, 0, 0, 0}, {255, 255, 255, 255}, {0, 255, 255, 255, 255, 255, 0, 255}},
                        {5, 0, {1, 3}, {2, 4}, {9, 9, 9, 9, 9}}}) {
    Bytes rows(size_t(c.height), 9);
    POSTPROC_DeInterlaceYV12(c.first.data(), c.second.data(), rows.data(), 1, c.height, 1, 1, c.smooth_first);
    EXPECT_EQ(rows, c.rows);
  }
}

// The rule for one sample, with no regard to speed. The pointers are to the line above it.
int Adapted(const uint8_t* p, const uint8_t* q, const uint8_t* r, int stride, int level) {
  // Taking the smallest and the largest from the sum leaves the middle value.
  const auto median = [](int a, int b, int c) { return a + b + c - std::min({a, b, c}) - std::max({a, b, c}); };
  const auto moved = [&](int line) { return std::abs(q[line * stride] - p[line * stride]); };
  // The middle line counts as much as the two outer ones together. Differences of 10, 20 and 30
  // give 20, which level 4 shifts down to 5. Levels up to 2 don't shift, and 15 is the most.
  const int motion = std::min((moved(1) + (moved(0) + moved(2) + 1) / 2 + 1) / 2 >> std::max(level - 2, 0), 15);
  // The detail is how far the earlier picture's middle line stands out, times 4 and halved for
  // each step of motion. floor matters below zero: -4 at motion 3 is -0.5 and becomes -1, as an
  // arithmetic shift would give.
  const double detail = std::floor(std::ldexp(4 * (p[stride] - (p[0] + p[2 * stride] + 1) / 2), -motion));
  const int spatial = std::clamp((r[0] + r[stride] + 1) / 2 + static_cast<int>(detail), 0, 255);
  // The inner median limits the earlier sample to the range of the lines above and below. The
  // outer one then lets the current sample through only between that and the spatial value.
  return median(q[stride], spatial, median(r[0], p[stride], r[stride]));
}

TEST(Fields, AreAdaptedToMotionPlaneByPlane) {
  // Strides wider than the picture check that padding is left alone. Levels of -5 and 30 lie
  // outside the usual range, and an empty or negative size must write nothing.
  const struct {
    int width, stride, rows, level, spread;
  } cases[] = {{32, 32, 5, 0, 255}, {360, 367, 4, 2, 12}, {48, 64, 6, 3, 24}, {37, 40, 6, 6, 255}, {64, 64, 9, 9, 255},
               {7, 9, 1, -5, 12},   {50, 50, 3, 30, 255}, {0, 16, 3, 3, 255}, {-4, 16, 3, 3, 255}, {16, 16, 0, 3, 255}};
  for (const auto& [width, stride, rows, level, spread] : cases) {
    const auto plane = [&](int lines, unsigned seed) { return RandomBytes(size_t(lines * stride), seed, 0, spread); };
    // The rule reads three lines of two of the pictures but only two of the third, hence one line
    // less there.
    const Bytes previous = plane(rows + 2, 1), current = plane(rows + 2, 2), other = plane(rows + 1, 3);
    Bytes out = plane(rows + 2, 4), expected = out;
    for (int y = 0; y < rows; ++y) {
      for (int x = 0; x < width; ++x) {
        const auto at = size_t(y * stride + x);
        // Results go one line below the pointers, so the first and last output lines keep their
        // random contents in both buffers.
        expected[at + size_t(stride)] = uint8_t(Adapted(&previous[at], &current[at], &other[at], stride, level));
      }
    }
    POSTPROC_DeInterlace_3D(width, stride, rows, level, previous.data(), current.data(), other.data(), out.data());
    EXPECT_EQ(out, expected) << "width " << width << ", level " << level;
  }
}

// Owns the memory that the handle works in, so the object must live as long as the handle is used.
// The constructor first asks for the size, then supplies the memory and creates the handle.
class Deinterlacer {
 public:
  Deinterlacer(uint32_t width, uint32_t height) : width_(width), height_(height) {
    ZRDEI_PARAM param{width, height, nullptr, 0};
    ZRDEI_GetMemSize(&param);
    memory_.resize(param.memory_size);
    param.memory = memory_.data();
    EXPECT_EQ(ZRDEI_Create(&param, &handle_), 1u);
  }

  // The fields are the even and the odd lines of a frame, which the output replaces, or lie one after the other.
  Bytes Process(const Bytes& frame, uint32_t mode, bool interleaved, uint32_t expected = 1, uint32_t level = 3) {
    // Interleaved pictures are worked on in place in a copy of the frame. Otherwise the output
    // starts out as 1s and the input stays apart.
    Bytes out = interleaved ? frame : Bytes(frame.size(), 1);
    const Bytes& from = interleaved ? out : frame;
    const size_t luma = size_t{width_} * height_;
    const size_t planes[] = {0, luma, luma + luma / 4};
    ZRDEI_PROC_PARAM picture{};
    for (size_t i = 0; i < 3; ++i) {
      const size_t width = i ? width_ / 2 : width_, lines = i ? height_ / 2 : height_;
      picture.first[i] = from.data() + planes[i];
      // The second field begins one line further down, or behind all lines of the first. With 243
      // lines of chroma a separate field has 121.
      picture.second[i] = picture.first[i] + (interleaved ? width : width * (lines / 2));
      picture.output[i] = out.data() + planes[i];
    }
    // In an interleaved picture the next line of the same field is two lines on, hence the doubled
    // input stride. The output is always a full frame.
    picture.luma_stride = width_ * (interleaved ? 2 : 1);
    picture.chroma_stride = picture.luma_stride / 2;
    picture.output_luma_stride = width_;
    picture.output_chroma_stride = width_ / 2;
    picture.mode = mode;
    picture.level = level;
    EXPECT_EQ(ZRDEI_DeInterlaceProcess(handle_, &picture), expected);
    return out;
  }

 private:
  uint32_t width_, height_;
  Bytes memory_;
  void* handle_ = nullptr;
};

TEST(Deinterlacer, MakesFramesOfBothForms) {
  constexpr uint32_t kWidth = 704, kHeight = 486;  // 243 lines of chroma
  constexpr size_t kLuma = size_t{kWidth} * kHeight;
  Bytes frame = RandomBytes(kLuma * 3 / 2, 1);
  const Bytes next = RandomBytes(kLuma * 3 / 2, 2);
  Deinterlacer motion(kWidth, kHeight), spatial(kWidth, kHeight);
  const Bytes first = motion.Process(frame, 0, true);
  const Bytes plain = spatial.Process(frame, 1, true);
  EXPECT_TRUE(std::equal(first.begin(), first.begin() + kLuma, plain.begin()));  // nothing to compare with yet
  auto line = [](const Bytes& picture, size_t start, size_t y, size_t width) {
    return Bytes(picture.begin() + long(start + y * width), picture.begin() + long(start + (y + 1) * width));
  };
  for (size_t y : {0, 1, 2, 4, 484, 485}) EXPECT_EQ(line(first, 0, y, kWidth), line(frame, 0, y, kWidth)) << y;
  EXPECT_NE(line(first, 0, 3, kWidth), line(frame, 0, 3, kWidth));
  for (size_t y : {0, 1, 240, 241}) {
    EXPECT_EQ(line(first, kLuma, y, 352), line(frame, kLuma, y & ~size_t{1}, 352)) << y;
    EXPECT_EQ(line(plain, kLuma, y, 352), line(frame, kLuma, y, 352)) << y;
  }
  EXPECT_EQ(line(first, kLuma, 242, 352), line(frame, kLuma, 240, 352));  // the odd one at the end

  // The second picture looks at the first; the form in which that came makes no difference.
  const Bytes second = motion.Process(next, 0, true);
  EXPECT_FALSE(std::equal(second.begin(), second.begin() + kLuma, spatial.Process(next, 1, true).begin()));
  Bytes apart(frame.size());
  for (size_t y = 0; y < kHeight; ++y) {
    // Odd lines move behind the 243 even ones. The chroma stays 0, so only luma is compared with
    // the interleaved result.
    std::copy_n(frame.begin() + long(y * kWidth), kWidth,
                apart.begin() + long((y / 2 + y % 2 * (kHeight / 2)) * kWidth));
  }
  Deinterlacer other(kWidth, kHeight);
  EXPECT_TRUE(std::equal(first.begin(), first.begin() + kLuma, other.Process(apart, 0, false).begin()));
  // The whole picture is equal although the earlier chroma was 0, so chroma must not depend on the
  // picture before.
  EXPECT_EQ(other.Process(next, 0, true), second);
  // Nor does a picture of the other mode in between.
  other.Process(apart, 0, false);
  // If this one were remembered, the next call would compare the picture with itself and find no
  // motion.
  other.Process(next, 1, true);
  EXPECT_EQ(other.Process(next, 0, true), second);
}

TEST(Deinterlacer, KnowsItsEarlierRule) {
  // A still thin line keeps its detail; where it moves, only the first field counts.
  for (auto [now, expected] : {std::pair{130, 130}, {30, 110}}) {
    // For the still line the rule gives 130. If it drops to 30, the result is 110, the mean of 100
    // and 120 in the first field.
    const Bytes previous{90, 130, 90}, second{90, static_cast<uint8_t>(now), 90}, first{100, 120};
    uint8_t output[] = {1, 1, 1};
    ZRDEI_deinterlace_3d_orign(1, 1, 2, 1, 2, previous.data(), 1, second.data(), first.data(), output);
    EXPECT_EQ(output[2], expected);
    EXPECT_EQ(output[1], 1);
  }
}

TEST(Deinterlacer, RefusesWhatItCannotDo) {
  Bytes memory(1 << 20);
  void* handle = nullptr;
  // The width 704 is a multiple of 16, 712 only of 8. The height has to be even.
  for (auto [width, height, result] :
       {std::tuple{704u, 480u, 1u}, {703u, 480u, 0x80000002u}, {712u, 480u, 0x80000002u}, {704u, 479u, 0x80000002u}}) {
    ZRDEI_PARAM param{width, height, memory.data(), 0};
    EXPECT_EQ(ZRDEI_Create(&param, &handle), result) << width << "x" << height;
  }
  const Bytes frame = RandomBytes(704 * 480 * 3 / 2, 1);
  Deinterlacer deinterlacer(704, 480);
  // Levels 1 and 7 and mode 2 are refused with codes of their own, while the level of 3 used by
  // default passes.
  deinterlacer.Process(frame, 0, true, 0x80000003, 1);
  deinterlacer.Process(frame, 0, true, 0x80000003, 7);
  deinterlacer.Process(frame, 2, true, 0x80000004);
}

}  // namespace
