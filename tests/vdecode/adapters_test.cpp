#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "ZR_VDecode/AVC264Decoder.h"
#include "ZR_VDecode/HEVCDecoder.h"
#include "ZR_VDecode/SynchronousDecoder.h"
#include "common/MediaTypes.h"

// The adapters over codec libraries that paint a test pattern. What comes out must be one packed picture: whatever the
// codec's rows, its crop and the order of its fields, sample (x, y) of plane p is Sample(p, x, y).

namespace {

using Bytes = std::vector<uint8_t>;

uint8_t Sample(int plane, uint32_t x, uint32_t y) {
  return static_cast<uint8_t>(7 * plane + 3 * x + 5 * y + (x >> 6) + (y >> 5));
}

// How the codec of a test writes.
struct Painter {
  uint32_t row = 0;  // samples from one row to the next
  uint32_t rows = 0;
  uint32_t left = 0;  // of the picture in the rows
  uint32_t top = 0;
  bool fields = false;       // one below the other
  uint32_t sample_bits = 8;  // more: in 16-bit words
  uint32_t reported_row = 0;

  void Paint(uint8_t* to, int plane) const {
    const uint32_t half = plane == 0 ? 1 : 2;
    const uint32_t lines = rows / half;
    for (uint32_t line = 0; line < lines; ++line) {
      const uint32_t shown = fields ? (line < lines / 2 ? 2 * line : 2 * (line - lines / 2) + 1) : line;
      for (uint32_t x = 0; x < row / half; ++x) {
        const uint8_t sample = Sample(plane, x - left / half, shown - top / half);
        if (sample_bits == 8) {
          *to++ = sample;
        } else {
          const auto wide = static_cast<uint16_t>(sample << (sample_bits - 8));
          std::memcpy(to, &wide, 2);
          to += 2;
        }
      }
    }
  }
  void Paint(_VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* record, int picture = 0) const {
    const _VEK_VIDEO_DECODER_PICTURE_PLANES& planes = record->picture[picture];
    for (const uint8_t* plane : {planes.y, planes.cb, planes.cr}) {
      ASSERT_EQ(reinterpret_cast<uintptr_t>(plane) % 16, 0u);
    }
    Paint(planes.y, 0);
    Paint(planes.cr, 1);
    Paint(planes.cb, 2);
    record->width = sample_bits == 8 ? row : 2 * row;
    record->height = rows;
  }
};
Painter g_painter;

void ExpectPicture(const uint8_t* picture, uint32_t width, uint32_t height) {
  for (int plane = 0; plane < 3; ++plane) {
    const uint32_t half = plane == 0 ? 1 : 2;
    for (uint32_t y = 0; y < height / half; ++y) {
      for (uint32_t x = 0; x < width / half; ++x, ++picture) {
        ASSERT_EQ(*picture, Sample(plane, x, y)) << "plane " << plane << " at " << x << ", " << y;
      }
    }
  }
}

// --- Codecs that decode within the call

int32_t GetMemorySize(_VIDEO_DECODER_CREATE_PARAM_STRU* create) {
  create->memory_size = 64;
  return kCodecOk;
}
int32_t Create(_VIDEO_DECODER_CREATE_PARAM_STRU* create, void** decoder) {
  *decoder = create->memory;
  return kCodecOk;
}
int32_t Decode(void*, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* record) {
  g_painter.Paint(record);
  return kCodecOk;
}
int32_t Accept(void*, uint32_t) {
  return kCodecOk;
}
int32_t GetPayload(void*, const uint8_t** payload) {
  static const uint8_t data[] = {1, 2, 3};
  *payload = data;
  return sizeof(data);
}
int32_t GetRecord(void*, uint8_t** record) {
  static uint8_t data[20] = {'U', 'W', 'M', 'I', 14, 0, 42};
  *record = data;
  return sizeof(data);
}

// Frames as a codec takes them, with room for the pictures.
class Frame {
 public:
  Frame(uint32_t width, uint32_t height, uint32_t type = kFrameI, uint32_t bytes_per_sample = 1)
      : size_(3 * ZR_VDEC_PictureRoom(width, height) * bytes_per_sample),
        room_(static_cast<uint8_t*>(ZR_Aligned_Malloc(size_, 64))) {
    info = {type, 2, stream, room_.get(), sizeof(stream), width * height * 3 / 2, size_};
  }
  const uint8_t* Picture(uint32_t index = 0) const { return room_.get() + index * info.picture_size; }

  _ZR_VDEC_DECODE_PROC_INFO_STR_ info;
  uint8_t stream[64] = {0, 0, 1, 0xB3};

 private:
  const uint64_t size_;
  ZR_AlignedPtr<uint8_t> room_;
};

void ExpectDecoded(IVBaseDecoder& decoder, _ZR_VDEC_INIT_INFO_STR_ init, uint32_t width, uint32_t height) {
  ASSERT_EQ(decoder.InitDecoder(&init, 1, nullptr, nullptr), kVdecOk);
  Frame frame(init.width, init.height);
  _ZR_VDEC_DECODE_OUTPUT_INFO_STR_ output;
  uint32_t pictures;
  ASSERT_EQ(decoder.DecodeOneFrame(&frame.info, &output, &pictures), kVdecOk);
  EXPECT_EQ(pictures, 1u);
  EXPECT_EQ(output.width, width);
  EXPECT_EQ(output.height, height);
  EXPECT_EQ(output.size_changed, width != init.width || height != init.height);
  ExpectPicture(frame.Picture(), width, height);
}

TEST(Mpeg2, ClosesUpTheRowsOfWholeMacroblocks) {
  static constexpr Mpeg2Library library = {{GetMemorySize, Create}, Decode};
  CMPEG2Decoder decoder(library);
  g_painter = {368, 286};
  ExpectDecoded(decoder, {360, 286, 0, 0}, 360, 286);
  EXPECT_EQ(decoder.OperateDecodeThreads(kVdecFlush), kVdecNotSupported);
  EXPECT_EQ(decoder.OperateDecodeThreads(kVdecDestroy), kVdecNotSupported);
}

TEST(Jpeg, GivesTheWatermarkOfTheImage) {
  static constexpr JpegLibrary library = {{GetMemorySize, Create},
                                          Decode,
                                          Accept,
                                          GetRecord,
                                          [](const uint8_t*, uint32_t, _VEK_VIDEO_INFORMATION_STRU* info) {
                                            info->width = 641;
                                            info->height = 481;
                                            return int32_t{kCodecOk};
                                          }};
  CMJPEGDecoder decoder(library);
  Frame frame(641, 481);
  _ZR_VDEC_VIDEO_INFO_STR_ info = {};
  EXPECT_EQ(decoder.CheckSpecData(frame.stream, sizeof(frame.stream), &info), 0);
  EXPECT_EQ(info.width, 641u);
  g_painter = {640, 480};
  ExpectDecoded(decoder, {info.width, info.height, 0, 0}, 640, 480);
  _ZR_VDEC_DECODE_OUTPUT_INFO_STR_ output;
  uint32_t pictures;
  ASSERT_EQ(decoder.DecodeOneFrame(&frame.info, &output, &pictures), kVdecOk);
  ASSERT_EQ(output.watermark_length, 14u);
  EXPECT_EQ(output.watermark[0], 42);
}

// Fields that can't be deinterlaced are woven, whatever the codec says of their number the planes hold three.
TEST(PrivateH264, GivesUpToThreePicturesOfTwoFields) {
  static constexpr PrivateH264Library library = {{GetMemorySize, Create},
                                                 [](void*, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* record) {
                                                   EXPECT_EQ(record->frame_info[0], kFrameTwoB);
                                                   for (int i = 0; i < 3; ++i) g_painter.Paint(record, i);
                                                   record->frame_info[1] = 200;
                                                   return int32_t{kCodecOk};
                                                 },
                                                 Accept,
                                                 Accept,
                                                 GetPayload};
  CVEK264Decoder decoder(library);
  g_painter = {360, 360};
  g_painter.fields = true;
  const _ZR_VDEC_INIT_INFO_STR_ init = {360, 360, 1, 0};
  ASSERT_EQ(decoder.InitDecoder(&init, 1, nullptr, nullptr), kVdecOk);
  Frame frame(360, 360, kFrameTwoB);
  _ZR_VDEC_DECODE_OUTPUT_INFO_STR_ output;
  uint32_t pictures;
  ASSERT_EQ(decoder.DecodeOneFrame(&frame.info, &output, &pictures), kVdecOk);
  ASSERT_EQ(pictures, 3u);
  for (uint32_t i = 0; i < 3; ++i) ExpectPicture(frame.Picture(i), 360, 360);
  EXPECT_EQ(output.watermark_length, 3u);

  frame.info.stream_length = 0;
  EXPECT_EQ(decoder.DecodeOneFrame(&frame.info, &output, &pictures), kVdecParameter);
  frame.info.stream_length = 64;
  frame.info.output_size = 2 * ZR_VDEC_PictureRoom(360, 360);
  EXPECT_EQ(decoder.DecodeOneFrame(&frame.info, &output, &pictures), kVdecParameter);
}

TEST(Svac, LeavesOutTheRowsThatFillTheLastMacroblocks) {
  static uint32_t header_length;
  static constexpr SvacLibrary library = {{GetMemorySize, Create},
                                          [](void* decoder, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* record,
                                             SVAC_SURVEILLANCE_INFO*) { return Decode(decoder, record); },
                                          [](const uint8_t*, uint32_t length, _VEK_VIDEO_INFORMATION_STRU* info) {
                                            header_length = length;
                                            info->width = 128;
                                            info->height = 1088;
                                            return int32_t{kCodecOk};
                                          }};
  CSVACDecoder decoder(library);
  g_painter = {128, 1088};
  const Bytes key_frame = {0, 0, 1, 0x1C, 1, 2, 3, 0, 0, 1, 8};
  _ZR_VDEC_VIDEO_INFO_STR_ info = {};
  EXPECT_EQ(decoder.CheckSpecData(key_frame.data(), 11, &info), 0);
  EXPECT_EQ(header_length, 3u);
  ExpectDecoded(decoder, {128, 1088, 0, 0}, 128, 1080);
  EXPECT_EQ(decoder.CheckSpecData(key_frame.data(), 7, &info), 0);
  EXPECT_EQ(header_length, 3u);
  g_painter = {128, 1080};
  ExpectDecoded(decoder, {128, 1080, 0, 0}, 128, 1080);
}

TEST(Mpeg4, TakesTheFieldsAsTheStreamHasThem) {
  static bool interlaced;
  static constexpr Mpeg4Library library = {{GetMemorySize, Create},
                                           Decode,
                                           Accept,
                                           GetPayload,
                                           [](const uint8_t* data, uint32_t length, _VEK_VIDEO_INFORMATION_STRU* info) {
                                             EXPECT_EQ(data[3], 0x20);
                                             EXPECT_EQ(length, 6u);
                                             info->extension[0] = interlaced;
                                             return int32_t{kCodecOk};
                                           }};
  const Bytes key_frame = {0, 0, 1, 0, 0, 0, 1, 0x20, 5, 5, 0, 0, 1, 0xB6};
  CMPEG4Decoder decoder(library);
  _ZR_VDEC_VIDEO_INFO_STR_ info = {};
  interlaced = true;  // line by line: small pictures stay as they are
  EXPECT_EQ(decoder.CheckSpecData(key_frame.data(), 14, &info), 0);
  g_painter = {352, 288};
  ExpectDecoded(decoder, {352, 288, 0, 0}, 352, 288);
  interlaced = false;  // only the container says so: field by field
  EXPECT_EQ(decoder.CheckSpecData(key_frame.data(), 14, &info), 0);
  g_painter.fields = true;
  ExpectDecoded(decoder, {352, 288, 1, 0}, 352, 288);
}

// --- Codecs with threads

struct ThreadedFake {
  POST_DECODE_CALLBACK callback = nullptr;
  void* user = nullptr;
  int32_t result = kCodecOk;
  int alive = 0;
  int resets = 0;
  std::vector<uint32_t> extension;
  uint32_t words[11] = {};
  uint32_t width = 0;
  uint32_t height = 0;
};
ThreadedFake g_fake;

constexpr ThreadedCodecLibrary kThreaded = {
    [](_VIDEO_DECODER_CREATE_PARAM_STRU* create) {
      create->buffer_sizes[3] = 100;
      return int32_t{kCodecOk};
    },
    [](_VIDEO_DECODER_CREATE_PARAM_STRU* create, void** decoder) {
      EXPECT_TRUE(create->buffers[3]);
      g_fake.extension.assign(create->extension, create->extension + 1);
      ++g_fake.alive;
      *decoder = &g_fake;
      return int32_t{kCodecOk};
    },
    [](void*, POST_DECODE_CALLBACK callback, void* user) {
      g_fake.callback = callback;
      g_fake.user = user;
      return int32_t{kCodecOk};
    },
    [](void* decoder, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* record) {
      if (g_fake.result == int32_t{kCodecOk}) g_painter.Paint(record);
      record->frame_info[0] = g_painter.fields;
      g_fake.callback(g_fake.result, record, decoder, 0, g_fake.user);
      return g_fake.result;
    },
    [](void*) { return int32_t{kCodecOk}; },
    [](void*) {
      --g_fake.alive;
      return int32_t{kCodecOk};
    },
    [](const uint8_t*, uint32_t, _VEK_VIDEO_INFORMATION_STRU* info) {
      info->width = g_fake.width;
      info->height = g_fake.height;
      std::memcpy(info->extension, g_fake.words, 10 * sizeof(uint32_t));
      return int32_t{kCodecOk};
    },
};

struct Answer {
  int32_t output = -1;
  _ZR_VDEC_DECODE_OUTPUT_INFO_STR_ info = {};
  static void Keep(int32_t output, const _ZR_VDEC_DECODE_OUTPUT_INFO_STR_* info, void* user) {
    *static_cast<Answer*>(user) = {output, *info};
  }
};

TEST(Hevc, GivesEightBitsAndTheCroppedPicture) {
  static constexpr HevcLibrary library = {kThreaded,
                                          [](const uint8_t*, uint32_t, _VEK_VIDEO_INFORMATION_STRU* info) {
                                            info->extension[1] = 0;
                                            return int32_t{kCodecOk};
                                          },
                                          [](void*) {
                                            ++g_fake.resets;
                                            return int32_t{kCodecOk};
                                          }};
  g_fake = {};
  g_fake.width = 200;
  g_fake.height = 136;
  g_fake.words[0] = 10;
  g_fake.words[2] = 4;
  g_fake.words[3] = 1;
  g_fake.words[5] = 2;
  g_fake.words[6] = 6;
  g_fake.words[7] = 4;
  g_fake.words[8] = 4;
  g_painter = {200, 136, 2, 4};
  g_painter.sample_bits = 10;
  Bytes key_frame = {0, 0, 0, 1, 0x42, 1, 5, 0, 0, 0, 1, 0x44, 1, 5, 0, 0, 0, 1, 0x26, 1};
  ROZAR265Udiruvu decoder(library);
  _ZR_VDEC_VIDEO_INFO_STR_ info = {};
  EXPECT_EQ(decoder.CheckSpecData(key_frame.data(), 20, &info), 0);
  EXPECT_EQ(info.high_bit_depth, 1u);
  Answer answer;
  const _ZR_VDEC_INIT_INFO_STR_ init = {200, 136, 0, 0};
  ASSERT_EQ(decoder.InitDecoder(&init, 1, Answer::Keep, &answer), kVdecOk);
  EXPECT_EQ(g_fake.extension[0], 4u);
  Frame frame(200, 136, kFrameI, 2);
  _ZR_VDEC_DECODE_OUTPUT_INFO_STR_ output;
  uint32_t pictures;
  EXPECT_EQ(decoder.DecodeOneFrame(&frame.info, &output, &pictures), kVdecOk);
  EXPECT_EQ(answer.output, kVdecPicture);
  EXPECT_EQ(answer.info.width, 192u);
  EXPECT_EQ(answer.info.height, 128u);
  ExpectPicture(frame.Picture(), 192, 128);

  // Without a crop too the picture is smaller than the samples that the codec wrote.
  std::fill(g_fake.words + 5, g_fake.words + 9, 0);
  EXPECT_EQ(decoder.CheckSpecData(key_frame.data(), 20, &info), 0);
  EXPECT_EQ(decoder.DecodeOneFrame(&frame.info, &output, &pictures), kVdecOk);
  EXPECT_EQ(answer.info.width, 200u);
  EXPECT_TRUE(answer.info.size_changed);

  // A key frame without parameter sets changes nothing, another bit depth asks for a new instance.
  EXPECT_EQ(decoder.CheckSpecData(key_frame.data() + 14, 6, &info), 0);
  EXPECT_EQ(info.high_bit_depth, 1u);
  g_fake.words[0] = 8;
  g_fake.words[3] = 0;
  EXPECT_EQ(decoder.CheckSpecData(key_frame.data(), 20, &info), 1);

  g_fake.result = static_cast<int32_t>(kCodecFatal);
  EXPECT_EQ(decoder.DecodeOneFrame(&frame.info, &output, &pictures), kVdecOk);
  EXPECT_EQ(answer.output, kVdecStreamError);
  EXPECT_EQ(g_fake.resets, 1);
}

TEST(H264, AnswersForEveryFrameThatTheCodecTook) {
  static constexpr AvcLibrary library = {kThreaded, Accept,
                                         [](void*, int32_t, uint8_t** record) { return GetRecord(nullptr, record); }};
  g_fake = {};
  g_fake.width = 720;
  g_fake.height = 576;
  g_fake.words[4] = 1;
  g_painter = {720, 576};
  const Bytes key_frame = {0, 0, 0, 1, 0x67, 5, 5, 0, 0, 1, 0x65, 1, 1};
  _ZR_VDEC_VIDEO_INFO_STR_ info = {};
  Answer answer;
  {
    CAVC264Decoder decoder(library);
    EXPECT_EQ(decoder.CheckSpecData(key_frame.data() + 7, 6, &info), kVdecCodec);
    EXPECT_EQ(decoder.CheckSpecData(key_frame.data(), 13, &info), 1);
    EXPECT_EQ(decoder.CheckSpecData(key_frame.data(), 13, &info), 0);
    EXPECT_EQ(decoder.CheckSpecData(key_frame.data() + 7, 6, &info), 0);
    EXPECT_EQ(info.width, 720u);
    const _ZR_VDEC_INIT_INFO_STR_ init = {720, 576, 0, 0};
    Frame frame(720, 576);
    _ZR_VDEC_DECODE_OUTPUT_INFO_STR_ output;
    uint32_t pictures;
    EXPECT_EQ(decoder.DecodeOneFrame(&frame.info, &output, &pictures), kVdecNoInstance);
    ASSERT_EQ(decoder.InitDecoder(&init, 1, Answer::Keep, &answer), kVdecOk);
    ASSERT_EQ(decoder.InitDecoder(&init, 1, Answer::Keep, &answer), kVdecOk);
    EXPECT_EQ(g_fake.alive, 1);

    struct Case {
      uint32_t result;
      int32_t output;
    };
    for (const Case& c : {Case{kCodecOk, kVdecPicture}, Case{0, kVdecNothing}, Case{kCodecDamagedData, kVdecDamaged},
                          Case{kCodecFatal, kVdecStreamError}}) {
      g_fake.result = static_cast<int32_t>(c.result);
      EXPECT_EQ(decoder.DecodeOneFrame(&frame.info, &output, &pictures), kVdecOk);
      EXPECT_EQ(answer.output, c.output);
      EXPECT_EQ(answer.info.watermark_length, c.result == kCodecOk ? 14u : 0u);
    }
    g_fake.words[4] = 4;  // more references than the instance has room for
    EXPECT_EQ(decoder.CheckSpecData(key_frame.data(), 13, &info), 1);
  }
  EXPECT_EQ(g_fake.alive, 0);
}

TEST(H264, MakesOnePictureOfTwoFields) {
  static constexpr AvcLibrary library = {kThreaded, Accept, [](void*, int32_t, uint8_t**) { return 0; }};
  for (const uint32_t width : {352u, 704u}) {
    const uint32_t height = width == 352 ? 288 : 576;
    g_fake = {};
    g_painter = {width, height};
    g_painter.fields = true;
    CAVC264Decoder decoder(library);
    Answer answer;
    const _ZR_VDEC_INIT_INFO_STR_ init = {width, height, 0, 0};
    ASSERT_EQ(decoder.InitDecoder(&init, 1, Answer::Keep, &answer), kVdecOk);
    Frame frame(width, height);
    _ZR_VDEC_DECODE_OUTPUT_INFO_STR_ output;
    uint32_t pictures;
    ASSERT_EQ(decoder.DecodeOneFrame(&frame.info, &output, &pictures), kVdecOk);
    ASSERT_EQ(answer.output, kVdecPicture);
    if (width == 352) {
      ExpectPicture(frame.Picture(), width, height);
      continue;
    }
    // The deinterlacer keeps the lines of the first field and makes those of the second.
    bool made = false;
    for (uint32_t y = 0; y < height; ++y) {
      for (uint32_t x = 0; x < width; ++x) {
        const bool same = frame.Picture()[y * width + x] == Sample(0, x, y);
        if (y % 2 == 0) {
          ASSERT_TRUE(same) << x << ", " << y;
        }
        made = made || !same;
      }
    }
    EXPECT_TRUE(made);
  }
}

TEST(VideoDecoderManager, KnowsItsCodecs) {
  void* handle = nullptr;
  for (const uint32_t codec : {0u, 7u, 0x101u}) EXPECT_EQ(ZR_VDEC_CreateHandle(codec, &handle), kVdecParameter);
  EXPECT_FALSE(handle);
  EXPECT_EQ(ZR_VDEC_DestroyHandle(nullptr), kVdecNoHandle);
  ASSERT_EQ(ZR_VDEC_CreateHandle(kCodecH264, &handle), kVdecOk);
  EXPECT_EQ(ZR_VDEC_OperateDecodeThreads(handle, kVdecFlush), kVdecNoInstance);
  EXPECT_EQ(ZR_VDEC_DestroyHandle(handle), kVdecOk);
}

}  // namespace
