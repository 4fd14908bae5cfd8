// Time per picture of 1920x1080 for everything that the display and the snapshots do.
#include <chrono>
#include <cstdio>
#include <random>
#include <vector>

#include "image/deinterlace.h"
#include "image/jpeg_encoder.h"
#include "image/postproc.h"
#include "image/rotate.h"

namespace {

// 1080 rows rounded up to whole macroblocks: 68 x 16 = 1088.
constexpr uint32_t kWidth = 1920, kHeight = 1088;
constexpr size_t kLuma = size_t{kWidth} * kHeight;
using Picture = std::vector<uint8_t>;

template <typename Work>
void Time(const char* name, Work work) {
  // The call before the clock starts isn't counted, so first-use costs stay out of the mean of the
  // 50 that follow.
  constexpr int kTimes = 50;
  work();
  const auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < kTimes; ++i) work();
  const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
  std::printf("%-24s %6.2f ms\n", name, time.count() / kTimes);
}

}  // namespace

int main() {
  Picture picture(kLuma * 3 / 2), out(kLuma * 3);
  std::mt19937 random(1);
  // A slope with a little noise, which gives the encoder and the filters something to do. Luma
  // runs from 100 to at most 100 + 95 + 36 + 7 = 238. The fixed seed makes the same picture each
  // time.
  for (size_t i = 0; i < picture.size(); ++i) {
    picture[i] = static_cast<uint8_t>(100 + (i % kWidth) / 20 + (i / kWidth) / 30 + random() % 8);
  }
  uint8_t* const y = picture.data();
  // YV12 puts V before U, each a quarter of the luma's size.
  uint8_t* const v = y + kLuma;
  uint8_t* const u = v + kLuma / 4;

  const uint32_t quality = 80;
  JPGENC_CREATE_PARAM create{kWidth, kHeight, nullptr, 0, &quality};
  // The size is asked for first; the memory is then the caller's and has to outlive the encoder.
  // The deinterlacer below is set up the same way.
  JPGENC_GetMemSize(&create);
  std::vector<uint8_t> memory(create.memory_size);
  create.memory = memory.data();
  void* encoder = nullptr;
  JPGENC_Create(&create, &encoder);
  const uint8_t* planes[] = {y, u, v};
  JPGENC_IMAGE_INFO info{kWidth, kHeight, nullptr, 0};
  JPGENC_COMPRESS_PARAM compress{planes, out.data(), static_cast<uint32_t>(out.size()), 0, &info};
  Time("JPEG", [&] { JPGENC_Compress(encoder, &compress); });

  ZRDEI_PARAM param{kWidth, kHeight, nullptr, 0};
  ZRDEI_GetMemSize(&param);
  std::vector<uint8_t> store(param.memory_size);
  param.memory = store.data();
  void* deinterlacer = nullptr;
  ZRDEI_Create(&param, &deinterlacer);
  // Both fields lie interleaved in one picture: the second starts a row further down, and doubled
  // strides make each skip the other's rows. The output has plain strides, with its chroma planes
  // at kLuma and kLuma * 5 / 4.
  ZRDEI_PROC_PARAM fields{{y, v, u},
                          {y + kWidth, v + kWidth / 2, u + kWidth / 2},
                          {out.data(), out.data() + kLuma, out.data() + kLuma * 5 / 4},
                          kWidth * 2,
                          kWidth,
                          kWidth,
                          kWidth / 2,
                          0,
                          3};
  Time("deinterlacing", [&] { ZRDEI_DeInterlaceProcess(deinterlacer, &fields); });
  Time("quarter turn", [&] { VEK_RotateImage(out.data(), y, kWidth, kHeight, 0); });
  Time("half size", [&] { POSTPROC_QuarterDownSizeYV12(y, out.data(), kWidth, kHeight); });
  // From here on the calls get no output buffer and work on the picture itself, each on what the
  // one before left. The work that needs the picture as made comes earlier.
  YUV_FRAME frame{y, u, v};
  Time("brightness", [&] { POSTPROC_AdustOneImageYV12(0.6f, 0.5f, 0.5f, 0.5f, kLuma, &frame); });
  Time("hue", [&] { POSTPROC_AdustOneImageYV12(0.5f, 0.5f, 0.6f, 0.5f, kLuma, &frame); });
  Time("sharpening", [&] { POSTPROC_SharpenYV12(y, kWidth, kHeight, 3); });
  Time("level scaling", [&] { POSTPROC_YCScaleYV12(y, kWidth, kHeight); });
}
