#include <gtest/gtest.h>

#include <algorithm>

#include "codecs/avc/avc_types.h"
#include "tests/avc_kernels/avc_check.h"

using namespace avc_check;

namespace {

constexpr int kWidth = 64, kHeight = 96;
constexpr int kLine = kWidth + 2 * kAvcSideBorder;

// One plane of a picture with its borders, in lines of the whole frame.
struct Plane {
  int bytes_per_sample;  // of all components
  int rows;              // of the frame
  int border;            // rows above and below
  std::vector<uint8_t> data;

  Plane(Random& random, int bytes, int height, int above)
      : bytes_per_sample(bytes), rows(height), border(above), data(static_cast<size_t>(kLine) * (height + 2 * above)) {
    random.samples(data.data(), data.size());
  }
  // Byte at a place that may lie outside, by the picture's nearest sample in the same structure.
  uint8_t nearest(int x, int y, int first, int step) const {
    const int lines = (rows - first + step - 1) / step;
    const int component = x & (bytes_per_sample - 1);
    const int column = x < 0 ? component : x >= kWidth ? kWidth - bytes_per_sample + component : x;
    return at(column, first + std::clamp(y, 0, lines - 1) * step);
  }
  uint8_t at(int x, int frame_row) const {
    return data[static_cast<size_t>((border + frame_row) * kLine + kAvcSideBorder + x)];
  }
};

}  // namespace

// Whatever motion compensation can reach around a picture is its nearest sample.
TEST(Border, RepeatsTheNearestSamples) {
  AVCDEC_init_simd_funcs();
  auto ctx = std::make_unique<AVCDEC_CONTEXT>();
  AVCDEC_PICTURE picture = {};
  ctx->cur_pic = &picture;
  ctx->width = kWidth;
  ctx->height = kHeight;
  ctx->mb_width = kWidth / 16;
  ctx->mb_height = kHeight / 16;
  Random random(1);
  for (const AvcStructure structure : {kAvcFrame, kAvcTopField, kAvcBottomField}) {
    const int step = structure == kAvcFrame ? 1 : 2, first = structure == kAvcBottomField;
    Plane luma(random, 1, kHeight, kAvcLumaBorder), chroma(random, 2, kHeight / 2, kAvcChromaBorder);
    const Plane luma_before = luma, chroma_before = chroma;
    picture.luma = luma.data.data();
    picture.chroma = chroma.data.data();
    ctx->structure = structure;
    ctx->field_pic = step == 2;
    ctx->line_stride = step * kLine;
    AVCDEC_line_mb_padding(ctx.get(), 0, 1);
    AVCDEC_line_mb_padding(ctx.get(), 1, kHeight / 16 / step);
    for (const auto& [plane, before, reach] :
         {std::tuple(&luma, &luma_before, 20), std::tuple(&chroma, &chroma_before, 10)}) {
      const int lines = plane->rows / step;
      for (int y = -reach; y < lines + reach; ++y) {
        for (int x = -kAvcSideBorder; x < kWidth + kAvcSideBorder; ++x) {
          ASSERT_EQ(plane->at(x, first + y * step), before->nearest(x, y, first, step)) << x << ',' << y << ' ' << step;
          if (step == 2) {  // the other field stays as it was
            ASSERT_EQ(plane->at(x, 1 - first + y * step), before->at(x, 1 - first + y * step));
          }
        }
      }
    }
  }
}
