// The encoder, judged by libjpeg: it reads every file without a warning, and its own encoder makes no better ones.
#include <gtest/gtest.h>
#include <jpeglib.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <memory>

#include "common/CpuFeatures.h"
#include "image/jpeg_encoder.h"
#include "image/jpeg_kernels.h"
#include "image/jpeg_watermark.h"
#include "tests/image/pictures.h"

namespace {

// Planes whose sides are rounded up to whole macroblocks.
struct Picture {
  uint32_t width;
  uint32_t height;
  std::array<Bytes, 3> planes;

  uint32_t Stride() const { return (width + 15) & ~15u; }
  uint32_t Rows() const { return (height + 15) & ~15u; }
};

// The chroma planes are halved both ways. The rounded sides are multiples of 16, so the halves are
// exact: 40 by 24 becomes 48 by 32 of luma and 24 by 16 of chroma.
Picture MakePicture(uint32_t width, uint32_t height) {
  Picture picture{width, height, {}};
  picture.planes[0] = SmoothPlane(picture.Stride(), picture.Rows(), 0.05);
  for (int i : {1, 2}) picture.planes[size_t(i)] = SmoothPlane(picture.Stride() / 2, picture.Rows() / 2, 0.03 * i);
  return picture;
}

class Encoder {
 public:
  // The encoder is created in memory_, so that buffer must stay in place for as long as encoder_
  // is used. The checks are EXPECTs because an ASSERT returns and can't stand in a constructor.
  explicit Encoder(uint32_t quality) {
    JPGENC_CREATE_PARAM param{0, 0, nullptr, 0, &quality};
    EXPECT_EQ(JPGENC_GetMemSize(&param), kJpegOk);
    memory_.resize(param.memory_size);
    param.memory = memory_.data();
    EXPECT_EQ(JPGENC_Create(&param, &encoder_), kJpegOk);
  }

  // The size of out goes in as the room there is. On success out shrinks to the bytes written, so
  // it must be enlarged before it serves again; on failure it keeps its size.
  uint32_t Compress(const Picture& picture, Bytes& out) {
    const uint8_t* planes[] = {picture.planes[0].data(), picture.planes[1].data(), picture.planes[2].data()};
    JPGENC_IMAGE_INFO info{picture.width, picture.height, nullptr, 0};
    JPGENC_COMPRESS_PARAM param{planes, out.data(), static_cast<uint32_t>(out.size()), 77, &info};
    const uint32_t result = JPGENC_Compress(encoder_, &param);
    if (result == kJpegOk) out.resize(param.written);
    // A refusal for lack of room must report that nothing was written, but only for buffers over
    // 1024 bytes; below that any count passes.
    EXPECT_TRUE(result != kJpegNoRoom || out.size() <= 1024 || param.written == 0);
    return result;
  }

 private:
  Bytes memory_;
  void* encoder_ = nullptr;
};

struct Decoded {
  std::array<Bytes, 3> planes;
  long warnings = 0;
  UINT16 luma_quantiser[64] = {};
};

// Pointers for one macroblock row from line y, in three groups of 16: luma at 0, chroma at 16 and
// 32, the last 8 of each chroma group left null. With y 16 and stride 48, the second chroma row
// starts at 9 * 48 / 2 = 216. They point into planes, which must outlive them and have all 16
// rows, hence the rounded sides.
std::array<JSAMPROW, 3 * 16> Rows(std::array<Bytes, 3>& planes, uint32_t stride, uint32_t y) {
  std::array<JSAMPROW, 3 * 16> rows{};
  for (uint32_t i = 0; i < 16; ++i) rows[i] = &planes[0][size_t{y + i} * stride];
  for (uint32_t i = 0; i < 8; ++i) {
    rows[16 + i] = &planes[1][size_t{y / 2 + i} * stride / 2];
    rows[32 + i] = &planes[2][size_t{y / 2 + i} * stride / 2];
  }
  return rows;
}

Decoded Decode(const Picture& picture, const Bytes& file) {
  Decoded result;
  for (size_t i = 0; i < 3; ++i) result.planes[i].resize(picture.planes[i].size());
  jpeg_decompress_struct jpeg{};
  jpeg_error_mgr errors{};
  jpeg.err = jpeg_std_error(&errors);
  // The default error_exit ends the whole process. This one must not return either, so it throws,
  // and only the running test fails.
  errors.error_exit = [](j_common_ptr common) {
    common->err->output_message(common);
    throw std::runtime_error("libjpeg refused the file");
  };
  jpeg_create_decompress(&jpeg);
  jpeg_mem_src(&jpeg, file.data(), file.size());
  jpeg_read_header(&jpeg, TRUE);
  EXPECT_EQ(jpeg.image_width, picture.width);
  EXPECT_EQ(jpeg.image_height, picture.height);
  // The tables are known once the header is read. They belong to libjpeg, so they are copied out
  // before it is destroyed.
  std::copy_n(jpeg.quant_tbl_ptrs[0]->quantval, 64, result.luma_quantiser);
  // Raw output skips upsampling and colour conversion, so the planes can be compared with the
  // input sample by sample. It has to be set before decompression starts.
  jpeg.raw_data_out = TRUE;
  jpeg_start_decompress(&jpeg);
  // Each call gives a whole macroblock row and moves output_scanline on by 16, so a height of 24
  // takes two calls.
  while (jpeg.output_scanline < jpeg.output_height) {
    auto rows = Rows(result.planes, picture.Stride(), jpeg.output_scanline);
    JSAMPARRAY planes[] = {&rows[0], &rows[16], &rows[32]};
    jpeg_read_raw_data(&jpeg, planes, 16);
  }
  jpeg_finish_decompress(&jpeg);
  result.warnings = errors.num_warnings;
  jpeg_destroy_decompress(&jpeg);
  return result;
}

Bytes EncodeWithLibjpeg(Picture& picture, int quality) {
  jpeg_compress_struct jpeg{};
  jpeg_error_mgr errors{};
  jpeg.err = jpeg_std_error(&errors);
  jpeg_create_compress(&jpeg);
  unsigned char* buffer = nullptr;
  unsigned long size = 0;
  jpeg_mem_dest(&jpeg, &buffer, &size);
  jpeg.image_width = picture.width;
  jpeg.image_height = picture.height;
  jpeg.input_components = 3;
  // jpeg_set_defaults derives the sampling from the colour space, so this comes first. For YCbCr
  // it halves chroma both ways, just as the planes are laid out.
  jpeg.in_color_space = JCS_YCbCr;
  jpeg_set_defaults(&jpeg);
  // TRUE limits the quantiser steps to 255 for baseline files. That matters at quality 1, where
  // the tables are scaled by 50 and a step of 16 would become 800.
  jpeg_set_quality(&jpeg, quality, TRUE);
  jpeg.raw_data_in = TRUE;
  jpeg_start_compress(&jpeg, TRUE);
  while (jpeg.next_scanline < jpeg.image_height) {
    auto rows = Rows(picture.planes, picture.Stride(), jpeg.next_scanline);
    JSAMPARRAY planes[] = {&rows[0], &rows[16], &rows[32]};
    jpeg_write_raw_data(&jpeg, planes, 16);
  }
  jpeg_finish_compress(&jpeg);
  jpeg_destroy_compress(&jpeg);
  // The buffer and its size are final only after jpeg_finish_compress. Destroying the compressor
  // doesn't free the buffer, so that is done here after the copy.
  Bytes file(buffer, buffer + size);
  free(buffer);
  return file;
}

// Of the luminance that is seen.
double Psnr(const Picture& picture, const Decoded& decoded) {
  double error = 0;
  for (uint32_t y = 0; y < picture.height; ++y) {
    for (uint32_t x = 0; x < picture.width; ++x) {
      const size_t at = size_t{y} * picture.Stride() + x;
      const double difference = picture.planes[0][at] - decoded.planes[0][at];
      error += difference * difference;
    }
  }
  // This is 255 squared over the mean squared difference, in decibels: a mean of 1 gives 48.13.
  // The small addend avoids a division by zero when the planes are identical.
  return 10 * std::log10(255.0 * 255 * picture.width * picture.height / (error + 1e-9));
}

TEST(Jpeg, IsAsGoodAsLibjpegsOwn) {
  for (auto [width, height] : {std::pair{1u, 1u}, {40u, 24u}, {704u, 576u}, {1920u, 1080u}}) {
    Picture picture = MakePicture(width, height);
    for (int quality : {1, 50, 80, 100}) {
      SCOPED_TRACE(testing::Message() << width << "x" << height << " quality " << quality);
      Bytes file(size_t{picture.Stride()} * picture.Rows() * 3 + 4096);
      ASSERT_EQ(Encoder(static_cast<uint32_t>(quality)).Compress(picture, file), kJpegOk);
      const Bytes other_file = EncodeWithLibjpeg(picture, quality);
      const Decoded ours = Decode(picture, file);
      const Decoded theirs = Decode(picture, other_file);
      EXPECT_EQ(ours.warnings, 0);
      EXPECT_TRUE(std::equal(ours.luma_quantiser, ours.luma_quantiser + 64, theirs.luma_quantiser));
      if (width < 704) continue;
      // The two limits belong together: the quality may fall at most 0.2 dB behind, and the file
      // must be within 2% in size, so neither can be bought with the other.
      EXPECT_GT(Psnr(picture, ours), Psnr(picture, theirs) - 0.2);
      EXPECT_NEAR(double(file.size()), double(other_file.size()), 0.02 * double(other_file.size()));
    }
  }
}

TEST(Jpeg, NeverWritesPastTheBuffer) {
  // The sides are whole macroblocks already, so the planes need no padding. Noise at quality 100
  // compresses badly, which gives a long file and many capacities to try.
  Picture noise{64, 48, {}};
  noise.planes[0] = RandomBytes(64 * 48, 1);
  for (size_t i : {1, 2}) noise.planes[i] = RandomBytes(32 * 24, unsigned(i));
  Encoder encoder(100);
  Bytes whole(1 << 20);
  ASSERT_EQ(encoder.Compress(noise, whole), kJpegOk);
  int refused = 0;
  // Steps of 61 within a margin of 64 make sure that at least one capacity is no smaller than the
  // whole file.
  for (size_t capacity = 0; capacity <= whole.size() + 64; capacity += 61) {
    Bytes out(capacity);  // the sanitizer guards its end
    // The same encoder serves every round, so a refused call must leave nothing behind that
    // changes a later file.
    if (encoder.Compress(noise, out) == kJpegOk) {
      EXPECT_EQ(out, whole);
    } else {
      ++refused;
    }
  }
  EXPECT_GT(refused, 10);
  Bytes out(1 << 20);
  noise.width = 0;
  EXPECT_EQ(encoder.Compress(noise, out), kJpegNoPicture);
}

TEST(Jpeg, RefusesSmallMemory) {
  const uint32_t quality = 80;
  alignas(16) uint8_t memory[7064];
  void* encoder = nullptr;
  // The encoder needs 6024 bytes past the alignment. An aligned start loses a full 16, so 6040 is
  // the least that works and 6039 leaves 6023; at offset 15 only one byte is lost, and 6025 is
  // enough.
  for (auto [offset, size, result] : {std::tuple{0u, 6023u, kJpegNoRoom},
                                      {0u, 6039u, kJpegNoRoom},  // 16 go to the alignment
                                      {0u, 6040u, kJpegOk},
                                      {15u, 6025u, kJpegOk}}) {
    JPGENC_CREATE_PARAM param{0, 0, memory + offset, size, &quality};
    EXPECT_EQ(JPGENC_Create(&param, &encoder), result) << offset << " " << size;
  }
}

TEST(Jpeg, KernelsAgree) {
  const JpegKernels plain = ChooseJpegKernels(0);
  for (unsigned features : {unsigned{kCpuSse2}, unsigned{kCpuSse2 | kCpuSsse3}}) {
    const JpegKernels fast = ChooseJpegKernels(features);
    for (unsigned seed = 0; seed < 500; ++seed) {
      // A stride of 11 rather than 8 exposes a kernel that ignores it, and puts the rows at
      // unaligned addresses.
      Bytes samples = RandomBytes(8 * 11, seed);
      // Every third block holds only 0 and 255, which drives the sums towards the limits of 16-bit
      // arithmetic.
      if (seed % 3 == 0) {
        for (uint8_t& sample : samples) sample = sample & 1 ? 255 : 0;
      }
      alignas(16) int16_t coefficients[2][64], quantised[2][64];
      plain.fdct8x8(samples.data(), coefficients[0], 11);
      fast.fdct8x8(samples.data(), coefficients[1], 11);
      for (int i = 0; i < 64; ++i) {
        // The transform straight from its definition, with column frequency i % 8 and row
        // frequency i / 8. A flat block of 255 gives 127 * 64 / 8 = 1016 at i = 0.
        double exact = 0;
        for (int at = 0; at < 64; ++at) {
          const int x = at % 8, y = at / 8;
          exact += (samples[size_t(y * 11 + x)] - 128) * std::cos((2 * x + 1) * (i % 8) * M_PI / 16) *
                   std::cos((2 * y + 1) * (i / 8) * M_PI / 16);
        }
        exact *= 0.25 * (i % 8 ? 1 : M_SQRT1_2) * (i / 8 ? 1 : M_SQRT1_2);
        EXPECT_NEAR(coefficients[0][i], exact, 0.9);
        EXPECT_NEAR(coefficients[1][i], exact, 0.9);
      }
      alignas(16) uint16_t divisors[64], biases[64];
      for (unsigned i = 0; i < 64; ++i) {
        const uint32_t step = 1 + (seed + i) % 255;
        // A reciprocal in 1/65536: for step 10 it is 6554, and (47 + 5) * 6554 >> 16 is 5, which
        // is 4.7 rounded. Step 1 would need 65537, which doesn't fit; 65535 with a bias of 1 does,
        // as (c + 1) * 65535 >> 16 gives c again.
        divisors[i] = static_cast<uint16_t>(step == 1 ? 65535 : 65536 / step + 1);
        biases[i] = static_cast<uint16_t>(step == 1 ? 1 : step / 2);
      }
      // Both get the plain coefficients, because the two transforms may differ by a rounding and
      // only the quantisers have to match exactly.
      plain.quant(coefficients[0], divisors, biases, quantised[0]);
      fast.quant(coefficients[0], divisors, biases, quantised[1]);
      EXPECT_TRUE(std::equal(quantised[0], quantised[0] + 64, quantised[1]));
      EXPECT_EQ(plain.get_mask(quantised[0]), fast.get_mask(quantised[0]));
    }
  }
}

// Whoever reads the watermark takes the parity of 15 coefficients as a Hamming code.
TEST(Jpeg, WatermarkCanBeRead) {
  for (unsigned value = 0; value < 256; ++value) {
    int16_t blocks[4][64];
    const Bytes noise = RandomBytes(256, value, 0, 6);
    for (size_t i = 0; i < 256; ++i) blocks[i / 64][i % 64] = static_cast<int16_t>(noise[i] - 3);
    JPGENC_embed_watermarker(static_cast<uint8_t>(value), blocks);
    int changed = 0;
    for (size_t i = 0; i < 256; ++i) changed += blocks[i / 64][i % 64] != noise[i] - 3;
    // One change in each half is enough: flipping the parity of carrier c turns the syndrome s
    // into s ^ c, and some c leads to any wanted value.
    EXPECT_LE(changed, 2);
    unsigned read = 0;
    for (unsigned half : {0u, 1u}) {
      unsigned syndrome = 0;
      for (unsigned carrier = 1; carrier <= 15; ++carrier) {
        // Carriers 1 to 8 are in the first block of the half, 9 to 15 at 1 to 7 in the second;
        // coefficient 0 is never used. If only 3 and 9 are odd the syndrome is 10, and to read 6
        // carrier 12 must change, which is coefficient 4 of the second block.
        const int16_t coefficient = carrier <= 8 ? blocks[2 * half][carrier] : blocks[2 * half + 1][carrier - 8];
        if (coefficient & 1) syndrome ^= carrier;
      }
      read |= syndrome << (4 * half);
    }
    EXPECT_EQ(read, value);
  }
}

}  // namespace
