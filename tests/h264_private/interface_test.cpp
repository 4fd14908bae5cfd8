/*
 * Tests the C interface of the private H.264 decoder around the decoding itself: which sizes and
 * frame records are refused and with what code, how much memory is really touched, what is told
 * about the processor, and whether a saved reference picture can be carried into another decoder.
 * The expected values are spelled out in tables or reckoned from the recording's size, so a change
 * to the layouts or limits has to be made here too.
 */
#include <sys/mman.h>
#include <unistd.h>

#include <array>
#include <bit>

#include "codecs/h264_private/h264_kernels.h"
#include "codecs/support/carver.h"
#include "common/CpuFeatures.h"
#include "tests/h264_private/Decoder.h"

namespace {

// The codes are compared as unsigned numbers, while the interface returns signed ones.
uint32_t Code(int32_t result) {
  return static_cast<uint32_t>(result);
}

TEST(Interface, SizesAreCheckedAndCostNothingUntilTheyAreUsed) {
  // The query and the creation are judged apart: 704x288 with fields passes the query and is
  // refused only at creation.
  const struct {
    uint32_t width, height, interlaced, query, creation;
  } cases[] = {
      {720, 1, 0, kCodecOk, kCodecOk},
      {704, 350, 1, kCodecOk, kCodecOk},
      {16384, 4096, 0, kCodecOk, kCodecOk},
      {704, 288, 1, kCodecOk, kCodecBadParameter},
      {700, 576, 0, kCodecBadParameter, kCodecBadParameter},
      {0, 576, 0, kCodecBadParameter, kCodecBadParameter},
      {704, 0, 0, kCodecBadParameter, kCodecBadParameter},
      {16400, 16, 0, kCodecBadParameter, kCodecBadParameter},
      {704, 0xFFFFFFF0, 0, kCodecBadParameter, kCodecBadParameter},
      {16384, 16384, 0, kCodecMemory, kCodecMemory},
  };
  for (auto c : cases) {
    SCOPED_TRACE(testing::Message() << c.width << "x" << c.height);
    _VIDEO_DECODER_CREATE_PARAM_STRU create = {};
    create.width = c.width;
    create.height = c.height;
    create.extension = &c.interlaced;
    EXPECT_EQ(Code(H264_GetDecoderMemSize(&create)), c.query);
    // The page on top makes room for the odd start address below.
    const size_t page = static_cast<size_t>(getpagesize()), size = create.memory_size + page;
    void* const block = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    // With huge pages one touched byte could make hundreds of small pages resident and spoil the
    // count.
    madvise(block, size, MADV_NOHUGEPAGE);
    // An odd address, as the caller's memory need not be aligned.
    create.memory = static_cast<uint8_t*>(block) + 1;
    void* decoder = nullptr;
    EXPECT_EQ(Code(H264_CreateDecoder(&create, &decoder)), c.creation);
    if (decoder && !c.interlaced) {
      // A key frame that ends behind its first macroblock.
      const ByteString scrap = ByteString().Little(0x1003, 2).Fill(0, 14).Little(1, 4).Big(0x44, 1);
      uint32_t info[3] = {kFrameI};
      // There is room for 16 bytes only, so decoding has to end before a picture is put out.
      alignas(16) uint8_t unused[16];
      _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU frame = {};
      frame.picture[0] = {unused, unused, unused};
      frame.stream = scrap.data();
      frame.stream_length = static_cast<uint32_t>(scrap.size());
      frame.frame_info = info;
      EXPECT_EQ(Code(H264_Decode(decoder, &frame)), kCodecDamagedData);
    }
    std::vector<unsigned char> resident(size / page + 1);
    mincore(block, size, resident.data());
    // With pages of 4 KiB this is less than 1.2 MiB, while the luma of one 16384x4096 picture
    // alone would take 64 MiB.
    EXPECT_LT(std::ranges::count(resident, 1), 300);
    if (decoder) {
      // The size asked for has to be really needed: 128 bytes less are refused.
      create.memory_size -= 128;
      EXPECT_EQ(Code(H264_CreateDecoder(&create, &decoder)), kCodecMemory);
    }
    Carver::Forget(block, size);
    munmap(block, size);
  }
}

TEST(Interface, RecordsAreCheckedBeforeAnythingIsDecoded) {
  using Frame = _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU;
  // Each row spoils one thing in a good record. The first spoils nothing and gets as far as the
  // stream, whose zeros count as damaged, so the other codes must come from the checks.
  const std::pair<void (*)(Frame&), uint32_t> cases[] = {
      {[](Frame&) {}, kCodecDamagedData},
      {[](Frame& frame) { frame.frame_info = nullptr; }, kCodecNullArgument},
      {[](Frame& frame) { frame.stream = nullptr; }, kCodecMemory},
      {[](Frame& frame) { frame.frame_info[kH264InfoGroupType] = kFrame1002; }, kCodecUnsupported},
      {[](Frame& frame) { frame.picture[2].cr = nullptr; }, kCodecMemory},
      {[](Frame& frame) { frame.picture[1].y += 8; }, kCodecMemory},
  };
  const Decoder decoder(16, 16, false);
  H264_SetBDecodeNum(decoder.Handle(), 0);
  for (const auto& [change, result] : cases) {
    // Aligned to 16, so that moving a plane by 8 in the last case breaks the alignment.
    alignas(16) uint8_t plane[256] = {};
    // A group of this type gives three pictures, so the second and third are checked as well.
    uint32_t info[3] = {kFrameTwoB};
    Frame frame = {};
    for (auto& picture : frame.picture) picture = {plane, plane, plane};
    frame.stream = plane;
    frame.frame_info = info;
    change(frame);
    EXPECT_EQ(Code(H264_Decode(decoder.Handle(), &frame)), result);
  }
}

TEST(Interface, TheProcessorIsDescribedInTheLastSixWordsOfItsRecord) {
  std::array<uint32_t, 17> expected;
  // The pattern shows that the first 11 of the 17 words stay untouched.
  expected.fill(0xA5A5A5A5);
  auto record = std::bit_cast<H264ProcessorRecord>(expected);
  const NarrowedCpu narrowed(kCpuMmx | kCpuSse2 | kCpuAvx2);
  const uint32_t mask = CpuFeatures() ? 5 : 0, eax = CpuidLeaf(1, 0)[0];
  EXPECT_EQ(H264_GetCPUID(nullptr), mask);
  EXPECT_EQ(H264_GetCPUID(&record), mask);
  // Family, model and stepping are cut from the CPUID value: 0x906EA gives 6, 14 and 10.
  std::ranges::copy(std::array{eax / 256 % 16, eax / 16 % 16, eax % 16, mask, mask, 7u}, expected.begin() + 11);
  EXPECT_EQ(std::bit_cast<decltype(expected)>(record), expected);
}

TEST(Interface, AnotherDecoderGoesOnFromASavedReference) {
  for (const char* name : {"random/jm20_plain", "random/jm20_fields"}) {
    const PrivateRecording recording(PrivateFixture{name}.Path());
    Decoder first(recording), second(recording);
    const Planes key = first.Decode(recording.groups[0]).at(0);
    // A border of 32 samples on each side adds 64 to the width, and to the height of each field.
    const size_t fields = recording.interlaced ? 2 : 1, width = recording.width + 64;
    const size_t luma = width * (recording.height / fields + 64);
    uint32_t size = 0;
    ASSERT_EQ(H264_GetRefImageSize(first.Handle(), &size), 1);
    // Without fields, 352x288 gives 416 * 352 luma bytes, half as many again for chroma, and 64 at
    // the end: 219712.
    ASSERT_EQ(size, luma * 3 / 2 * fields + 64);
    std::vector<uint8_t> image(size);
    ASSERT_EQ(H264_SaveRefImage(first.Handle(), image.data()), 1);
    // Borders repeat the corners of the planes, which come one after the other.
    EXPECT_EQ(image[0], key[0].front());
    // Behind 32 rows and 32 columns of border lies the first sample; this is the second.
    EXPECT_EQ(image[32 * width + 33], key[0][1]);
    EXPECT_EQ(image[luma], key[1].front());
    EXPECT_EQ(image[size - 65], key[2].back());
    // The first of the 64 bytes at the end. Changing it shows that they too are taken over and
    // saved again.
    image[size - 64] = 77;
    ASSERT_EQ(H264_UpdateRefImage(second.Handle(), image.data()), 1);
    std::vector<uint8_t> again(size);
    H264_SaveRefImage(second.Handle(), again.data());
    EXPECT_EQ(again, image);
    // The second decoder never saw the key frame, so equal pictures prove that the loaded
    // reference is enough.
    EXPECT_EQ(second.Decode(recording.groups[1]).back(), first.Decode(recording.groups[1]).back());
  }
}

}  // namespace
