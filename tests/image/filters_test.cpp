// What the display and the snapshots do to whole pictures.
#include <gtest/gtest.h>

#include <algorithm>

#include "image/postproc.h"
#include "image/rotate.h"
#include "image/switches.h"
#include "image/zoom.h"
#include "tests/image/pictures.h"

namespace {

// A YV12 picture in a block of exactly its size, whose ends the sanitizer guards.
struct Yv12 {
  int width;
  int height;
  Bytes samples;
  // The planes lie one after the other, luma first and then two of a quarter its size. Odd sizes
  // leave spare bytes: 5 by 3 allocates 22, and the planes use 15 + 2 + 2.
  Yv12(int w, int h, unsigned seed) : width(w), height(h), samples(RandomBytes(size_t(w * h * 3 / 2), seed)) {}
};

// One half is neutral for each effect, so a case only names what it changes.
struct Effects {
  float brightness = 0.5f;
  float contrast = 0.5f;
  float hue = 0.5f;
  float saturation = 0.5f;
};

// Pairs of samples before and after. The first few samples of each plane are set to the first of
// them, and the rest of the luma is filled with the average.
struct ColourCase {
  const char* name;
  Effects effects;
  int average;  // of the luminance
  std::vector<std::pair<int, int>> luma;
  std::vector<std::array<int, 4>> chroma;  // U and V before and after
};

TEST(Colour, FollowsItsCurves) {
  // Saturation of 63/128 scales chroma around 128 by 63/64: 228 is 100 above and ends 98 above, at
  // 226. That case also limits luma to 16..235, whereas the hue cases leave 3 and 250 as they are.
  // Hue 0 turns the colour by half a circle: 200, which is 72 above the middle, ends at 55.
  const ColourCase cases[] = {
      {"slightly less saturation",
       {.saturation = 63 / 128.0f},
       128,
       {{3, 16}, {90, 90}, {250, 235}},
       {{228, 28, 226, 30}}},
      {"no saturation", {.saturation = 0}, 128, {}, {{0, 255, 128, 128}}},
      {"full saturation", {.saturation = 1}, 128, {}, {{64, 192, 16, 240}}},
      {"no contrast", {.contrast = 0}, 128, {{0, 16}, {200, 16}}, {{10, 240, 128, 128}}},
      {"full brightness", {.brightness = 1}, 128, {{0, 216}, {16, 224}, {64, 235}}, {{10, 240, 128, 128}}},
      {"no brightness", {.brightness = 0}, 128, {{0, 21}, {16, 26}, {64, 30}, {255, 30}}, {{10, 240, 128, 128}}},
      {"quarter hue", {.hue = 0.25f}, 128, {{3, 3}, {250, 250}}, {{200, 128, 127, 199}}},
      {"no hue", {.hue = 0}, 128, {}, {{200, 100, 55, 155}}},
      {"hue out of range", {.hue = 0.625f}, 128, {}, {{250, 250, 255, 128}}},
  };
  for (const ColourCase& c : cases) {
    SCOPED_TRACE(c.name);
    // Large enough that the samples of the case don't move the average.
    Bytes luma(16384, static_cast<uint8_t>(c.average)), u(4096, 128), v(4096, 128);
    for (size_t i = 0; i < c.luma.size(); ++i) luma[i] = static_cast<uint8_t>(c.luma[i].first);
    for (size_t i = 0; i < c.chroma.size(); ++i) {
      u[i] = static_cast<uint8_t>(c.chroma[i][0]);
      v[i] = static_cast<uint8_t>(c.chroma[i][1]);
    }
    // Copied before either call, because both interfaces change their samples in place and must
    // start from the same ones.
    Bytes by_record[] = {luma, u, v};
    ADJ_PARAM record{16384,
                     {by_record[0].data(), by_record[1].data(), by_record[2].data()},
                     c.effects.brightness,
                     c.effects.contrast,
                     c.effects.hue,
                     c.effects.saturation};
    ASSERT_EQ(ADJ_Process(&record), 1u);
    YUV_FRAME planes{luma.data(), u.data(), v.data()};
    ASSERT_EQ(POSTPROC_AdustOneImageYV12(c.effects.brightness, c.effects.contrast, c.effects.hue, c.effects.saturation,
                                         16384, &planes),
              1u);
    for (size_t i = 0; i < c.luma.size(); ++i) EXPECT_EQ(luma[i], c.luma[i].second);
    for (size_t i = 0; i < c.chroma.size(); ++i) {
      EXPECT_EQ(u[i], c.chroma[i][2]);
      EXPECT_EQ(v[i], c.chroma[i][3]);
    }
    // The two interfaces have to agree on all samples, not just on those listed in the case.
    EXPECT_TRUE(by_record[0] == luma && by_record[1] == u && by_record[2] == v);
  }
}

TEST(Colour, LeavesNeutralAndRefusedPicturesAlone) {
  Yv12 picture(176, 144, 1);
  const Bytes before = picture.samples;
  uint8_t* luma = picture.samples.data();
  // YV12 stores V ahead of U, so the pointer to U skips a further quarter of the luma.
  YUV_FRAME planes{luma, luma + 176 * 144 * 5 / 4, luma + 176 * 144};
  EXPECT_EQ(POSTPROC_AdustOneImageYV12(0.5f, 0.5f, 0.5f, 0.5f, 176 * 144, &planes), 1u);
  EXPECT_EQ(POSTPROC_AdustOneImageYV12(1.01f, 0.5f, 0.5f, 0.5f, 176 * 144, &planes), 0u);
  EXPECT_EQ(POSTPROC_AdustOneImageYV12(0.5f, 0.5f, 0.5f, -0.01f, 176 * 144, &planes), 0u);
  // A NaN compares false with everything, so a test for being too small or too large would let it
  // through.
  EXPECT_EQ(POSTPROC_AdustOneImageYV12(0.5f, std::nanf(""), 0.5f, 0.5f, 176 * 144, &planes), 0u);
  EXPECT_EQ(picture.samples, before);
}

// A picture so large and bright that the sum of its samples passes 31 bits.
TEST(Colour, SumsLargePictures) {
  // The sum is 9437184 * 250 = 2359296000, above the 2147483647 that a signed 32-bit integer can
  // hold. A wrapped sum would make the average negative.
  const int samples = 4096 * 2304;
  Bytes luma(size_t{samples}, 250), chroma(size_t{samples} / 4, 128);
  YUV_FRAME planes{luma.data(), chroma.data(), chroma.data()};
  EXPECT_EQ(POSTPROC_AdustOneImageYV12(1, 0.5f, 0.5f, 0.5f, samples, &planes), 1u);
  EXPECT_EQ(luma[0], 235);
}

TEST(Sharpen, UsesTheSamplesAsTheyWere) {
  struct Case {
    int level;
    Bytes before;
    Bytes after;
  };
  // The second difference is shifted right by 6 less the level and then subtracted. At level 6 the
  // peak gets 200 + 200, clipped to 255, and its neighbours 100 - 100 = 0. Had the new peak been
  // used for its right neighbour, the result would differ. Level 9 acts like 6, and level 0
  // changes nothing.
  for (const Case& c : {Case{6, {100, 100, 200, 100, 100}, {100, 0, 255, 0, 100}},
                        {9, {100, 100, 200, 100, 100}, {100, 0, 255, 0, 100}},
                        {1, {10, 10, 9}, {10, 11, 9}},
                        {1, {10, 10, 11}, {10, 10, 12}},
                        {0, {1, 200, 3}, {1, 200, 3}},
                        {6, {77}, {77}}}) {
    Bytes line = c.before;
    POSTPROC_SharpenYV12(line.data(), static_cast<int>(line.size()), 1, c.level);
    EXPECT_EQ(line, c.after);
  }
  // Long lines are worked on in pieces.
  Bytes line = RandomBytes(1921, 3);
  const Bytes before = line;
  POSTPROC_SharpenYV12(line.data(), 1921, 1, 3);
  // Checks the inner samples against the old line, since a piece that read its neighbour's
  // finished samples would go wrong at the seam.
  for (size_t x = 1; x < 1920; ++x) {
    const int value = before[x] - ((before[x - 1] - 2 * before[x] + before[x + 1]) >> 3);
    ASSERT_EQ(line[x], std::clamp(value, 0, 255)) << x;
  }
}

TEST(LevelScaling, ExpandsVideoRange) {
  struct Case {
    uint32_t flag;
    std::vector<std::pair<int, int>> luma;
    std::vector<std::pair<int, int>> chroma;
  };
  // Without the flag luma is stretched by 255/219 from 16 up: 126 becomes 110 * 255 / 219 = 128.
  // With it the slope is steeper, and 231 already reaches 255.
  for (const Case& c :
       {Case{0, {{3, 0}, {16, 0}, {126, 128}, {230, 249}, {235, 255}}, {{16, 0}, {128, 127}, {240, 255}}},
        {1, {{3, 0}, {16, 0}, {200, 218}, {230, 254}, {231, 255}}, {{16, 0}, {128, 127}}}}) {
    Yv12 picture(16, 16, 4);
    for (size_t i = 0; i < c.luma.size(); ++i) picture.samples[i] = static_cast<uint8_t>(c.luma[i].first);
    // Chroma starts behind the 16 * 16 samples of luma.
    for (size_t i = 0; i < c.chroma.size(); ++i) picture.samples[256 + i] = static_cast<uint8_t>(c.chroma[i].first);
    VEK_ISSE2_ENABLE_FLAG = c.flag;
    EXPECT_EQ(POSTPROC_YCScaleYV12(picture.samples.data(), 16, 16), 1);
    // The switch is global, so it must be put back or later tests would run with the other curve.
    VEK_ISSE2_ENABLE_FLAG = 0;
    for (size_t i = 0; i < c.luma.size(); ++i) EXPECT_EQ(picture.samples[i], c.luma[i].second);
    for (size_t i = 0; i < c.chroma.size(); ++i) EXPECT_EQ(picture.samples[256 + i], c.chroma[i].second);
  }
}

TEST(Resample, DoublesTheHeightOfFields) {
  Yv12 field(704, 240, 5);
  Yv12 frame(704, 480, 6);
  // The height passed is that of the frame, twice the lines in the field.
  ASSERT_EQ(POSTPROC_VerInterpolateYV12(field.samples.data(), frame.samples.data(), 704, 480), 1);
  size_t in = 0, out = 0;
  for (auto [width, lines] : {std::pair{704u, 240u}, {352u, 120u}, {352u, 120u}}) {
    for (size_t y = 0; y < lines; ++y) {
      for (size_t x = 0; x < width; ++x) {
        const int here = field.samples[in + y * width + x];
        // The last line has none below it and is averaged with itself, which repeats it.
        const int below = y + 1 < lines ? field.samples[in + (y + 1) * width + x] : here;
        ASSERT_EQ(frame.samples[out + 2 * y * width + x], here);
        ASSERT_EQ(frame.samples[out + (2 * y + 1) * width + x], (here + below + 1) / 2);
      }
    }
    in += size_t{width} * lines;
    out += size_t{width} * lines * 2;
  }
  const Bytes before = frame.samples;
  // A width of 700 is refused with 0, and the frame must come out untouched.
  EXPECT_EQ(POSTPROC_VerInterpolateYV12(field.samples.data(), frame.samples.data(), 700, 480), 0);
  EXPECT_EQ(frame.samples, before);
}

TEST(Resample, DoublesSmoothly) {
  const uint8_t lines[] = {7, 0, 0, 255, 255, 9};
  Bytes in, out(12 * 2 + 2 * 6);
  for (uint8_t line : lines) in.insert(in.end(), 2, line);
  const uint8_t chroma[] = {1, 2, 3};
  const uint8_t* source[] = {in.data(), chroma, chroma};
  uint8_t* destination[] = {out.data(), out.data() + 24, out.data() + 30};
  ZoomYUV_VertDouble(source, destination, 2, 6, 2, 2);
  Bytes column;
  for (size_t i = 0; i < 24; i += 2) column.push_back(out[i]);
  // New lines in the middle are means: 0 and 255 give 128. Next to the first and last line they
  // repeat the line above instead, so 255 stands before 9 where a mean would be 132.
  EXPECT_EQ(column, (Bytes{7, 7, 0, 0, 0, 128, 255, 255, 255, 255, 9, 9}));
  // Chroma lines are simply doubled without any mixing.
  EXPECT_EQ(Bytes(destination[1], destination[1] + 6), (Bytes{1, 1, 2, 2, 3, 3}));
}

TEST(Resample, HalvesPictures) {
  for (int height : {32, 33}) {
    Yv12 picture(32, height, 7);
    // The first block of four holds 0, 1, 0 and 0. Its sum of 1 shows which rounding is at work.
    std::copy_n(Bytes{0, 1}.data(), 2, picture.samples.data());
    std::copy_n(Bytes{0, 0}.data(), 2, picture.samples.data() + 32);
    Yv12 half(16, height / 2, 8);
    ASSERT_EQ(POSTPROC_QuarterDownSizeYV12(picture.samples.data(), half.samples.data(), 32, height), 1);
    EXPECT_EQ(half.samples[0], 0);
    // With 33 lines the last one has no partner, and V still begins after all 33. Column 6 of the
    // third line of V belongs to column 3 of the second line in the half-size plane.
    const size_t v = size_t{32} * size_t(height) + 16 * 2 + 6;  // a sample of the third line of V
    const int sum = picture.samples[v] + picture.samples[v + 1] + picture.samples[v + 16] + picture.samples[v + 17];
    EXPECT_EQ(half.samples[size_t{16} * size_t(height / 2) + 8 + 3], (sum + 2) / 4);
    VEK_ISSE_ENABLE_FLAG = 1;
    POSTPROC_QuarterDownSizeYV12(picture.samples.data(), half.samples.data(), 32, height);
    VEK_ISSE_ENABLE_FLAG = 0;
    // With the switch on the result is 1, as from rounding up twice: 0 and 1 give 1, then 1 and 0
    // give 1. The single rounding of (1 + 2) / 4 gave 0.
    EXPECT_EQ(half.samples[0], 1);
  }
  uint8_t sample = 0;
  // Only one byte stands behind these pointers, so the size must be refused before any sample is
  // touched.
  EXPECT_EQ(POSTPROC_QuarterDownSizeYV12(&sample, &sample, 8, 8), 0);
  EXPECT_EQ(POSTPROC_QuarterDownSizeYV12(nullptr, &sample, 16, 16), 0);
}

TEST(Resample, AveragesBlocks) {
  for (const auto& [columns, rows] : {std::pair{2, 2}, {3, 5}, {7, 1}}) {
    SCOPED_TRACE(testing::Message() << columns << "x" << rows);
    const Yv12 picture(70, 44, 7);
    // Whole blocks are counted in the chroma plane and then doubled, which keeps the size even.
    // For 3 by 5 blocks the result is 2 * 11 by 2 * 4, and the samples left over at the right and
    // bottom are dropped.
    const PictureSize size = {2 * (35 / uint32_t(columns)), 2 * (22 / uint32_t(rows))};
    Bytes reduced(size.width * size.height * 3 / 2);
    const PictureSize answer =
        POSTPROC_ReduceYV12(picture.samples.data(), reduced.data(), {70, 44}, uint32_t(columns), uint32_t(rows));
    ASSERT_EQ(std::pair(answer.width, answer.height), std::pair(size.width, size.height));
    const uint8_t* plane = picture.samples.data();
    size_t at = 0;
    for (const int half : {1, 2, 2}) {
      for (int y = 0; y < int(size.height) / half; ++y) {
        for (int x = 0; x < int(size.width) / half; ++x) {
          double sum = 0;
          for (int i = 0; i < columns * rows; ++i) {
            sum += plane[(y * rows + i / columns) * (70 / half) + x * columns + i % columns];
          }
          // The margin is just over one half, so a mean that ends in .5 may be rounded either way.
          ASSERT_NEAR(reduced[at++], sum / (columns * rows), 0.51);
        }
      }
      // Moves on by the full source plane, including the rows and columns that no block used.
      plane += 70 / half * (44 / half);
    }
  }
}

// Where each sample goes, by the definition of the turn.
TEST(Rotate, TurnsEveryPlane) {
  for (auto [width, height] : {std::pair{2, 2}, {70, 44}, {5, 3}, {1, 4}}) {
    const Yv12 picture(width, height, 9);
    for (uint32_t mode : {0u, 1u, 2u, 3u}) {
      SCOPED_TRACE(testing::Message() << width << "x" << height << " mode " << mode);
      Bytes turned(picture.samples.size());
      VEK_RotateImage(turned.data(), picture.samples.data(), width, height, mode);
      size_t plane = 0;
      for (int i = 0; i < 3; ++i) {
        const int w = i ? width / 2 : width, h = i ? height / 2 : height;
        for (int y = 0; y < h; ++y) {
          for (int x = 0; x < w; ++x) {
            // Modes 0 and 1 are quarter turns, counterclockwise and clockwise, where a row becomes
            // h samples long. Mode 2 is the half turn and mode 3 a plain copy. In mode 0 the top
            // left sample goes to the start of the last row.
            const int to[] = {(w - 1 - x) * h + y, x * h + h - 1 - y, (h - 1 - y) * w + w - 1 - x, y * w + x};
            ASSERT_EQ(turned[plane + size_t(to[mode])], picture.samples[plane + size_t(y * w + x)]);
          }
        }
        // A turn swaps the sides of a plane but not its size, so one offset serves both pictures.
        // A width of 1 has empty chroma planes.
        plane += size_t(w * h);
      }
    }
  }
}

TEST(Zoom, KeepsItsRounding) {
  struct Case {
    int source_width, source_height, width, height;
    Bytes source, result;
  };
  // Means are rounded down: 128 and 255 give 191. The last sample, 64, is never reached on its
  // own, and the final three results stay at its mean with 255, which is 159.
  for (const Case& c : {Case{4, 1, 8, 1, {0, 128, 255, 64}, {0, 64, 128, 191, 255, 159, 159, 159}},
                        {8, 1, 4, 1, {1, 2, 3, 4, 5, 6, 7, 8}, {1, 3, 3, 3}},
                        {3, 2, 3, 4, {0, 0, 0, 100, 100, 100}, {0, 0, 0, 50, 50, 50, 100, 100, 100, 100, 100, 100}},
                        {3, 1, 2, 1, {1, 2, 3}, {0, 0}}}) {
    Bytes source;
    // All four bytes of a pixel get the same value, so the expected pixel is that value times
    // 0x01010101.
    for (uint8_t pixel : c.source) source.insert(source.end(), 4, pixel);
    std::vector<uint32_t> result(size_t(c.width * c.height));
    POSTPROC_ZoomImageRGB32(source.data(), c.source_width, c.source_height, result.data(), c.width, c.height);
    for (size_t i = 0; i < result.size(); ++i) EXPECT_EQ(result[i], c.result[i] * 0x01010101u) << i;

    const std::vector<uint32_t> untouched(result.size());
    // ZoomImage writes only while the flag is set, and otherwise leaves the zeros. Ending with 0
    // also leaves the global flag cleared for the next case.
    for (const uint32_t flag : {1u, 0u}) {
      std::vector<uint32_t> switched = untouched;
      VEK_MMX_ENABLED_FLAG = flag;
      ZoomImage(source.data(), c.source_width, c.source_height, switched.data(), c.width, c.height);
      EXPECT_EQ(switched, flag ? result : untouched);
    }
  }
}

}  // namespace
