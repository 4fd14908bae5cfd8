/*
 * Drives the exported MP4DEC calls directly and checks the codes they return, what they leave in
 * their output arguments and which pictures come out. Decoder, Play and ReadFrames do the routine
 * work, and records are filled in by hand where an argument has to be wrong. The pictures of an
 * undisturbed decoder are the measure for exported references, groups and filters.
 */
#include <gtest/gtest.h>

#include "tests/mpeg4/mpeg4_player.h"

namespace mpeg4_test {
namespace {

uint32_t Code(int32_t result) {
  return static_cast<uint32_t>(result);
}

TEST(Interface, AsksForTheKnownSizesAndMakesDoWithThem) {
  // A size of 0 marks dimensions that are refused: no width, a height of 8192, a width of all
  // ones.
  const uint32_t sizes[][3] = {{176, 144, 291796}, {352, 288, 963023}, {1920, 1080, 16982532},
                               {0, 16, 0},         {16, 8192, 0},      {~0u, 16, 0}};
  for (const auto& [width, height, size] : sizes) {
    _VIDEO_DECODER_CREATE_PARAM_STRU create = {};
    create.width = width;
    create.height = height;
    EXPECT_EQ(Code(MP4DEC_GetMemSize(&create)), size ? kCodecOk : kCodecBadParameter);
    EXPECT_EQ(create.memory_size, size);
    void* decoder;
    create.memory = &decoder;
    // For refused dimensions this wraps to the largest number, so the refusal can't be for want of
    // memory. For the others it is one byte short, and Create has to stop before it fills the
    // memory, which is just the pointer itself.
    create.memory_size = size - 1;
    EXPECT_EQ(Code(MP4DEC_Create(&create, &decoder)), size ? kCodecMemory : kCodecBadParameter);
    EXPECT_TRUE(size == 0 || create.memory_size == size);
  }
  // 8191 is taken where 8192 was refused. The constructor ignores failures, so a null handle is
  // the sign of one.
  for (const auto& [width, height] : {std::pair{1, 1}, {8191, 1}, {1, 8191}}) {
    EXPECT_TRUE(Decoder(width, height).handle) << width << 'x' << height;
  }
}

TEST(Interface, RefusesBadArguments) {
  const Bytes frame = ReadFrames("cut_macroblocks")[0];
  Decoder decoder = Decoder::For(frame);
  _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU record = {};
  EXPECT_EQ(Code(MP4DEC_DecodeOneFrame(nullptr, &record)), kCodecNullArgument);
  EXPECT_EQ(Code(MP4DEC_DecodeOneFrame(decoder.handle, &record)), kCodecMemory);
  record.stream = frame.data();
  record.stream_length = 3;
  EXPECT_EQ(Code(MP4DEC_DecodeOneFrame(decoder.handle, &record)), kCodecBadParameter);
  record.stream_length = static_cast<uint32_t>(frame.size());
  // The planes may overlap, since nothing but the result and the reported size is looked at.
  record.picture[0] = {decoder.picture.data(), decoder.picture.data(), nullptr};
  EXPECT_EQ(Code(MP4DEC_DecodeOneFrame(decoder.handle, &record)), kCodecMemory);
  record.picture[0].cr = decoder.picture.data();
  EXPECT_EQ(Code(MP4DEC_DecodeOneFrame(decoder.handle, &record)), kCodecOk);
  // The layer says 90 by 54, as the next test reads it, but the record reports whole macroblocks:
  // 90 goes up to 96 and 54 to 64.
  EXPECT_EQ(std::pair(record.width, record.height), std::pair(96u, 64u));
  EXPECT_EQ(Code(MP4DEC_SetDeblock(nullptr, 1)), kCodecNullArgument);
  EXPECT_EQ(Code(MP4DEC_SetBDecodeMask(nullptr, 1)), kCodecMemory);
}

TEST(Interface, TellsFormatAndTypeWithoutADecoder) {
  uint32_t word = 9;
  _VEK_VIDEO_INFORMATION_STRU info = {0, 0, &word};
  const auto interpret = [&](const Bytes& data) {
    return Code(MP4DEC_InterpretVOL(data.data(), static_cast<uint32_t>(data.size()), &info));
  };
  EXPECT_EQ(interpret(ReadFrames("cut_macroblocks")[0]), kCodecOk);
  EXPECT_EQ(std::tuple(info.width, info.height, word), std::tuple(90u, 54u, 0u));
  EXPECT_EQ(interpret(ReadFrames("top_field_first")[0]), kCodecOk);
  EXPECT_EQ(word, 1u);
  EXPECT_EQ(interpret(ReadFrames("top_field_first")[1]), kCodecUnsupported);

  // Five bytes end with the start code, so there is no type to read and the word keeps its 1. The
  // sixth begins with the bits 11, and type 3 is written although the call reports damage.
  const uint8_t sprite[] = {9, 0, 0, 1, 0xB6, 0xC0};
  EXPECT_EQ(Code(MP4DEC_GetFrameType(sprite, 5, &word)), kCodecDamagedData);
  EXPECT_EQ(word, 1u);
  EXPECT_EQ(Code(MP4DEC_GetFrameType(sprite, 6, &word)), kCodecDamagedData);
  EXPECT_EQ(word, 3u);
}

TEST(Interface, AnotherDecoderGoesOnFromAnExportedReference) {
  const std::vector<Bytes> frames = ReadFrames("four_vectors");  // I P B B P B B
  Decoder first(96, 64), second(96, 64);
  Play(first, {frames.begin(), frames.begin() + 4});
  // This decoder gets the layer and the key frame but not the P-VOP, so without the import it
  // would predict from the wrong picture.
  second.Decode(frames[0]);
  uint32_t size = 0;
  ASSERT_EQ(Code(MP4DEC_GetRefImageSize(first.handle, &size)), kCodecOk);
  // 12416 + 6144 + 304 = 18864 bytes. SaveRefImage isn't told a length, so the buffer has to be
  // big enough beforehand.
  ASSERT_EQ(size, (64 + 33) * 128 + 2 * 64 * 48 + 304u);
  Bytes exported(size - 64);
  ASSERT_EQ(Code(MP4DEC_SaveRefImage(first.handle, exported.data())), kCodecOk);
  ASSERT_EQ(Code(MP4DEC_UpdateRefImage(second.handle, exported.data())), kCodecOk);
  EXPECT_EQ(Play(second, {frames.begin() + 4, frames.begin() + 7}),
            Play(first, {frames.begin() + 4, frames.begin() + 7}));
}

TEST(Interface, GroupsComeInTheOrderOfDisplay) {
  const std::vector<Bytes> frames = ReadFrames("four_vectors"), shown = Play(frames);
  // The group is P B B, which are pictures 3, 1 and 2 in display order. Mode n hands over the
  // P-VOP and n B-VOPs. Bit 0 of the mask lets the first B-VOP out and bit 1 the second, while the
  // P-VOP comes out regardless, so mode 2 with mask 2 gives 2 and 3.
  const struct {
    int mode;
    uint32_t mask;
    std::vector<size_t> pictures;
  } cases[] = {{0, 3, {3}},    {1, 0, {3}},    {1, 1, {1, 3}},   {2, 0, {3}},
               {2, 1, {1, 3}}, {2, 2, {2, 3}}, {2, 7, {1, 2, 3}}};
  MP4DEC_DATA group[3];
  for (size_t i = 0; i < 3; ++i) group[i] = {frames[1 + i].data(), static_cast<uint32_t>(frames[1 + i].size())};
  for (const auto& [mode, mask, pictures] : cases) {
    for (const bool by_units : {false, true}) {
      SCOPED_TRACE(testing::Message() << "mode " << mode << ", mask " << mask << ", by units " << by_units);
      Decoder decoder(96, 64);
      decoder.Decode(frames[0]);
      MP4DEC_SetBDecodeMask(decoder.handle, mask);
      std::vector<Bytes> slots(3, decoder.picture);
      uint8_t* planes[9];
      // Three planes for each slot: luma at 0, then chroma at 6144 and at 7680, as Decoder::Decode
      // lays them out for 96 by 64.
      for (size_t i = 0; i < 9; ++i) planes[i] = slots[i / 3].data() + std::array{0, 96 * 64, 96 * 80}[i % 3];
      const int32_t ready = by_units ? MP4DEC_Decode(decoder.handle, group, mode + 1, mode, planes)
                                     : MP4DEC_Decode_frames(decoder.handle, group, mode, planes);
      ASSERT_EQ(ready, std::ssize(pictures));
      for (size_t i = 0; i < pictures.size(); ++i) EXPECT_EQ(slots[i], shown[pictures[i]]);
      EXPECT_EQ(MP4DEC_Decode(decoder.handle, group, 0, mode, planes), 0);
      EXPECT_EQ(Code(MP4DEC_Decode_frames(decoder.handle, group, 3, planes)), kCodecBadParameter);
      // This plane belongs to the third slot, yet its address is refused even in mode 0, which
      // fills one slot.
      ++planes[8];
      EXPECT_EQ(Code(MP4DEC_Decode_frames(decoder.handle, group, mode, planes)), kCodecMemory);
    }
  }
}

TEST(Interface, FiltersChangeTheOutputButNoReference) {
  const std::vector<Bytes> frames = ReadFrames("quarter_samples");
  Decoder plain(96, 64), deblocked(96, 64), deringed(96, 64);
  MP4DEC_SetDering(deringed.handle, 1);
  for (size_t i = 0; i < frames.size(); ++i) {
    // From the sixth frame on the filters are off and the pictures must equal the plain ones
    // again. They couldn't if filtered samples had got into the references. Deringing has no
    // effect by itself: with deblocking off it changes nothing.
    const bool on = i < 5;
    for (Decoder* decoder : {&deblocked, &deringed}) MP4DEC_SetDeblock(decoder->handle, on);
    for (Decoder* decoder : {&plain, &deblocked, &deringed}) ASSERT_EQ(decoder->Decode(frames[i]), kCodecOk);
    EXPECT_EQ(deblocked.picture != plain.picture, on) << i;
    EXPECT_EQ(deringed.picture != deblocked.picture, on) << i;
    EXPECT_TRUE(
        std::ranges::equal(deblocked.picture, plain.picture, [](int a, int b) { return std::abs(a - b) < 32; }));
  }
}

}  // namespace
}  // namespace mpeg4_test
