// Pictures that the application holds, as BMP and JPEG.
#include <Zelvoctl.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <climits>
#include <random>
#include <vector>

#include "common/ByteReader.h"
#include "tests/writers/ElementaryStream.h"
#include "tests/writers/TemporaryFile.h"

namespace {

using Bytes = std::vector<uint8_t>;
using ToMemory = decltype(&Zelvo_ConvertToBmp);
using ToFile = decltype(&Zelvo_ConvertToBmpFile);

// Makes pictures in memory, turns them into BMP or JPEG, and compares the result byte by byte with
// what the pixels must give. Plain pictures have a colour that can be calculated; noise brings out
// samples taken from the wrong place. A picture goes through a converter to memory or to a file by
// function pointer, so that the same checks serve all of them. The memory result is also the
// measure for what the file functions write.
constexpr int kUyvy = 1;
constexpr int kYv12 = 3;
constexpr int kUnconverted = 7;
// A BMP file header of 14 bytes and an info header of 40; the pixels begin behind them.
constexpr int kHeader = 54;

// Samples with the description that the converters get beside them. Nothing here checks that the
// two agree, so a test can describe a picture wrongly on purpose.
struct Picture {
  int type;
  int width;
  int height;
  Bytes samples;

  // Empty when it is refused.
  Bytes Convert(ToMemory convert, int capacity = 4 << 20) {
    // The buffer has the full capacity during the call and is cut to the reported length
    // afterwards. The default of 4 MiB is ample for 704 x 480 pixels of 4 bytes, which take
    // 1351680.
    Bytes out(static_cast<size_t>(capacity));
    int length = 0;
    const int done =
        convert(Data(), Size(), width, height, type, reinterpret_cast<char*>(out.data()), capacity, &length);
    out.resize(done ? static_cast<size_t>(length) : 0);
    return out;
  }
  int Save(ToFile save, std::string path) { return save(Data(), Size(), width, height, type, path.data()); }

  char* Data() { return reinterpret_cast<char*>(samples.data()); }
  int Size() const { return static_cast<int>(samples.size()); }
};

// Bytes behind the planes of an odd size are of another colour.
Picture Plain(int width, int height, uint8_t y, uint8_t u, uint8_t v) {
  const auto luma = static_cast<size_t>(width * height);
  const auto chroma = static_cast<size_t>(width / 2 * (height / 2));
  Bytes samples(luma * 3 / 2, static_cast<uint8_t>(~u));
  // Each fill starts where the inner one ended: luma, then V, then U, the order of YV12. For 101 x
  // 51 that is 5151 + 1250 + 1250 = 7651 of 7726 bytes, and the last 75 keep the foreign value.
  std::fill_n(std::fill_n(std::fill_n(samples.begin(), luma, y), chroma, v), chroma, u);
  return {kYv12, width, height, samples};
}

Picture Noise(int type, int width, int height) {
  // UYVY has 2 bytes for a pixel, the planar type 1.5. The seed is fixed, so equal arguments give
  // equal pictures.
  Bytes samples(static_cast<size_t>(width * height * (type == kUyvy ? 4 : 3) / 2));
  std::mt19937 random(1);
  for (uint8_t& sample : samples) sample = random() % 2 ? 255 : 0;
  return {type, width, height, samples};
}

// Pixels are blue, green, red, alpha. In the second case blue is 0 + 1.772 * (255 - 128) = 225,
// while green falls below 0 and is cut off. The picture of 704 x 240 counts as a field and comes
// out with 480 rows.
TEST(Converters, BitmapsHaveTheirSizeAndTheirColourToTheLastPixel) {
  const struct {
    Picture picture;
    int height;
    Bytes pixel;
  } cases[] = {{Plain(100, 50, 128, 128, 128), 50, {128, 128, 128, 255}},
               {Plain(101, 51, 0, 255, 128), 51, {225, 0, 0, 255}},
               {Plain(101, 51, 100, 128, 0), 51, {100, 192, 0, 255}},
               {Plain(704, 240, 100, 128, 0), 480, {100, 192, 0, 255}}};
  for (auto [picture, height, pixel] : cases) {
    Bytes pixels;
    for (int i = 0; i < picture.width * height; ++i) pixels.insert(pixels.end(), pixel.begin(), pixel.end());
    const int size = kHeader + static_cast<int>(pixels.size());
    // One byte too few must be refused, not filled as far as it goes.
    EXPECT_TRUE(picture.Convert(Zelvo_ConvertToBmp, size - 1).empty());
    const Bytes bitmap = picture.Convert(Zelvo_ConvertToBmp, size);
    ASSERT_EQ(bitmap.size(), static_cast<size_t>(size));
    // Width and height stand at byte 18 of a BMP. A negative height means that the top row comes
    // first, so the pixels can be compared in the order of the picture.
    zelvo::ByteReader sides{std::span(bitmap).subspan(18)};
    EXPECT_EQ(static_cast<int>(sides.U32Le()), picture.width);
    EXPECT_EQ(static_cast<int>(sides.U32Le()), -height);
    EXPECT_TRUE(std::equal(pixels.begin(), pixels.end(), bitmap.begin() + kHeader)) << picture.width;
  }
}

TEST(Converters, UyvyTakesItsColourFromEvenRowsAndIsNeverAField) {
  Picture packed = Noise(kUyvy, 96, 64);
  Picture planar = Plain(96, 64, 0, 0, 0);
  for (size_t i = 0; i < 96 * 64; ++i) {
    // Packed bytes run U, Y, V, Y, so luma is at the odd ones. Chroma is copied from even rows
    // alone, V plane first. Pixel 193, in row 2 and column 1, is odd: its byte 386 goes to V at
    // 193 / 192 * 48 + 0 = 48.
    planar.samples[i] = packed.samples[2 * i + 1];
    // U at even pixels, V at odd ones
    if (i / 96 % 2 == 0)
      planar.samples[96 * 64 + (i % 2 ? 0 : 48 * 32) + i / 192 * 48 + i % 96 / 2] = packed.samples[2 * i];
  }
  EXPECT_EQ(packed.Convert(Zelvo_ConvertToBmp), planar.Convert(Zelvo_ConvertToBmp));
  // The width that made a field of the planar picture does nothing here: 288 rows stay 288.
  EXPECT_EQ(Noise(kUyvy, 704, 288).Convert(Zelvo_ConvertToBmp).size(), size_t{kHeader + 704 * 288 * 4});
}

// Nothing foreign gets into the blocks at the edges.
TEST(Converters, APlainJpegOfAnySizeHasTheBlocksOfAWholeOne) {
  // 112 x 64 is what 100 x 50 and 101 x 51 become when filled up to blocks of 16 pixels.
  const Bytes whole = Plain(112, 64, 90, 60, 200).Convert(Zelvo_ConvertToJpeg);
  ASSERT_FALSE(whole.empty());
  const Bytes frame_header = {0xFF, 0xC0, 0, 17, 8};
  // Behind the marker, the length 17 and the precision 8 come two bytes of height and two of
  // width, high byte first. All sides are below 256, so changing the low bytes at 1 and 3 is
  // enough.
  const auto sides = static_cast<size_t>(std::ranges::search(whole, frame_header).end() - whole.begin());
  for (const auto& [width, height] : {std::pair<uint8_t, uint8_t>{100, 50}, {101, 51}}) {
    Bytes expected = whole;
    expected.at(sides + 1) = height;
    expected.at(sides + 3) = width;
    EXPECT_EQ(Plain(width, height, 90, 60, 200).Convert(Zelvo_ConvertToJpeg), expected);
  }
}

const std::pair<ToMemory, ToFile> kConverters[] = {{Zelvo_ConvertToBmp, Zelvo_ConvertToBmpFile},
                                                   {Zelvo_ConvertToBmp, ZElvo_ConvertToBmpFile},
                                                   {Zelvo_ConvertToJpeg, Zelvo_ConvertToJpegFile}};

TEST(Converters, FilesAreWrittenWholeOrNotCalledWritten) {
  const writers::TemporaryFile file(writers::ByteString{});
  // The small JPEG meets the full disk only when its file is closed.
  for (Picture picture : {Noise(kYv12, 33, 33), Noise(kYv12, 704, 288)}) {
    for (const auto& [convert, save] : kConverters) {
      ASSERT_TRUE(picture.Save(save, file.Path()));
      // All saves go to one path, so the files are equal only if nothing of an earlier, longer one
      // remains.
      EXPECT_TRUE(std::ranges::equal(writers::ReadFile(file.Path()), picture.Convert(convert)));
      EXPECT_FALSE(picture.Save(save, "/dev/full"));
    }
  }
}

TEST(Converters, AFileWithoutPixelsHoldsNothingOfTheHeap) {
  const writers::TemporaryFile file(writers::ByteString{});
  Picture picture = Noise(kYv12, 32, 32);
  // Leaves noise in memory that the next call may get again. A buffer that is written out without
  // being cleared would then show bytes other than 0.
  ASSERT_TRUE(picture.Save(Zelvo_ConvertToBmpFile, file.Path()));
  picture.type = kUnconverted;
  ASSERT_TRUE(picture.Save(Zelvo_ConvertToBmpFile, file.Path()));
  const writers::ByteString saved = writers::ReadFile(file.Path());
  ASSERT_EQ(saved.size(), size_t{kHeader + 32 * 32 * 4});
  EXPECT_EQ(std::count(saved.begin() + kHeader, saved.end(), 0), 32 * 32 * 4);
}

TEST(Converters, RefuseWhatIsNoPicture) {
  const writers::TemporaryFile file(writers::ByteString{});
  Picture refused[] = {{kYv12, 704, 288, Bytes(1000)},
                       {kYv12, 65536, 65536 + 2, Bytes(65536 * 3)},  // its size, counted in 32 bits
                       {kYv12, INT_MAX, INT_MAX, Bytes(1)},
                       {kYv12, -64, -64, Bytes(64 * 64 * 3 / 2)},
                       Noise(kYv12, 30, 64),
                       Noise(kUyvy, 64, 64),
                       Noise(2, 64, 64)};
  for (const auto& [convert, save] : kConverters) {
    for (Picture& picture : refused) {
      EXPECT_TRUE(picture.Convert(convert).empty()) << picture.width;
      EXPECT_FALSE(picture.Save(save, file.Path())) << picture.width;
    }
    Picture good = Noise(kYv12, 64, 64);
    int length = 0;
    EXPECT_FALSE(convert(good.Data(), good.Size(), 64, 64, kYv12, nullptr, 1 << 20, &length));
    EXPECT_FALSE(convert(good.Data(), good.Size(), 64, 64, kYv12, good.Data(), good.Size(), nullptr));
  }
}

}  // namespace
