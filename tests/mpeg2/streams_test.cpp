// Whole streams against another decoder's pictures, through each of the three decode calls.
#include <gtest/gtest.h>

#include "tests/mpeg2/mpeg2_player.h"
#include "tests/support/kernel_check.h"

namespace {

using namespace mpeg2_test;

// A unit for each header, and one for all slices.
int32_t DecodeUnits(Decoder& decoder, const Bytes& picture, int mode, std::vector<Frame>& frames) {
  // Codes 00 B5 01 02 become three units: 00, B5, and 01 with 02. The units only point into
  // pieces, which must last until MP2DEC_Decode returns. The result is the number of frames ready,
  // or a negative error.
  const std::vector<Bytes> pieces =
      Cut(picture, [](int code, int before) { return !IsSlice(code) || !IsSlice(before); });
  std::vector<MP2DEC_DATA_UNIT> units;
  for (const Bytes& piece : pieces) units.push_back({piece.data(), static_cast<int32_t>(piece.size())});
  // frames must hold at least three, as one call may fill more than one of them.
  const _VEK_VIDEO_DECODER_PICTURE_PLANES triplets[] = {frames[0].Triplet(), frames[1].Triplet(), frames[2].Triplet()};
  return MP2DEC_Decode(decoder.handle, units.data(), static_cast<int32_t>(units.size()), mode, triplets);
}

class Streams : public testing::TestWithParam<const char*> {
 protected:
  // A missing list of sums would otherwise leave nothing to compare with; a failure here keeps the
  // test body from running.
  void SetUp() override { ASSERT_FALSE(stream_.sums.empty()); }
  const Stream stream_{GetParam()};
};

TEST_P(Streams, AreExactOnEveryProcessorWithSse2) {
  for (const kernel_check::FeatureSet& set : kernel_check::feature_sets()) {
    // Sets without SSE2 are left out because the portable kernels may differ slightly, which
    // PortableKernels below allows for.
    if (!(set.features & kCpuSse2)) continue;
    // Must stand before the Decoder is made, so that both its creation and its decoding see the
    // narrowed features.
    const NarrowedCpu cpu(set.features);
    EXPECT_EQ(Decoder(stream_).Play(stream_.pictures).ToSums(), stream_.sums) << set.name;
  }
}

// Feeds the same pictures to two decoders side by side, one through MP2DEC_DecodeFrame and one
// through MP2DEC_Decode, so that their results can be compared picture by picture as well as in
// the final sums.
TEST_P(Streams, AreTheSameThroughTheOlderCalls) {
  Decoder by_picture(stream_), by_units(stream_);
  DisplayOrder from_pictures, from_units;
  std::vector<Frame> frames(3, by_units.frame);
  for (const Bytes& picture : stream_.pictures) {
    const _VEK_VIDEO_DECODER_PICTURE_PLANES planes = by_picture.frame.Triplet();
    MP2DEC_FRAME_PARAM param = {picture.data(), static_cast<uint32_t>(picture.size()), 0, &planes, 0, 7};
    const int32_t result = MP2DEC_DecodeFrame(by_picture.handle, &param);
    EXPECT_EQ(param.cleared, 0u);
    // In mode 0 a completed frame counts as 1 and a first field as 0, which matches the comparison
    // as a number.
    EXPECT_EQ(DecodeUnits(by_units, picture, 0, frames), result == kMpeg2FrameComplete);
    if (result == kMpeg2FirstField) continue;
    ASSERT_EQ(result, kMpeg2FrameComplete);
    // This field holds the type as in the picture header, where B is 3; IsB asks a call that
    // counts from 0.
    from_pictures.Add(by_picture.frame.Samples(), param.picture_coding_type == 3);
    from_units.Add(frames[0].Samples(), IsB(picture));
  }
  EXPECT_EQ(from_pictures.ToSums(), stream_.sums);
  EXPECT_EQ(from_units.ToSums(), stream_.sums);
}

INSTANTIATE_TEST_SUITE_P(, Streams,
                         testing::Values("cropped", "tools", "interlaced", "still", "dual_prime", "random0", "random1",
                                         "random2", "random3", "fields", "wide"),
                         [](const auto& stream) { return stream.param; });

TEST(PortableKernels, StayCloseToTheVectorOnes) {
  const Stream stream("interlaced");
  const Bytes exact = Join(Decoder(stream).Play(stream.pictures).Frames());
  // Comes after the first decoding, which thus ran with the full features. With none left, the
  // second runs on the portable kernels.
  const NarrowedCpu cpu(0);
  const Bytes portable = Join(Decoder(stream).Play(stream.pictures).Frames());
  // Taking the samples as int keeps a - b from wrapping. Samples may differ by up to 2, but the
  // numbers of samples must be equal.
  EXPECT_TRUE(std::ranges::equal(portable, exact, [](int a, int b) { return std::abs(a - b) <= 2; }));
}

TEST(Fields, ComeInOneCallOrInTwo) {
  const Stream stream("fields");
  Decoder apart(stream), together(stream);
  for (size_t i = 0; i < stream.pictures.size(); i += 2) {
    const Bytes before = apart.frame.Samples();
    // A first field alone gives kDamaged, and frame_info tells it from real damage. The planes
    // stay as they were until the second field completes the frame. The loop takes pictures in
    // pairs, so the stream must have an even number of them.
    EXPECT_EQ(apart.Decode(stream.pictures[i]), kDamaged);
    EXPECT_EQ(apart.frame_info, kMpeg2FirstFieldWaits);
    EXPECT_EQ(apart.frame.Samples(), before);
    EXPECT_EQ(apart.Decode(stream.pictures[i + 1]), kCodecOk);
    EXPECT_EQ(apart.frame_info, 0u);
    EXPECT_EQ(together.Decode(Join({stream.pictures[i], stream.pictures[i + 1]})), kCodecOk);
    EXPECT_EQ(together.frame.Samples(), apart.frame.Samples());
  }
}

// random0 and random2 have two B frames between references, some of them as fields of either order. Their tenth frame
// is an I picture, which is never held back.
TEST(RawStreamDecode, ShowsTheBPicturesOfTheMaskInTheirOrder) {
  // shown holds places in the order of display. Mode 0 gives frames as they are decoded, 0 3 1 2,
  // and ignores the mask. In mode 1 a mask of 1 gives each B frame with its reference after it, 1
  // 3 2 3. In mode 2 each bit stands for one B frame between references: 1 shows 1 and 4, 6 shows
  // 2 and 5, and 3 shows them all.
  const struct {
    int mode;
    uint32_t mask;
    std::vector<int> shown;
  } kCases[] = {
      {0, 0, {0, 3, 1, 2, 6, 4, 5}},
      {1, 0, {0, 3, 6}},
      {1, 2, {0, 3, 6}},
      {1, 1, {0, 1, 3, 2, 3, 4, 6, 5, 6}},
      {2, 0, {0, 3, 6}},
      {2, 1, {0, 1, 3, 4, 6}},
      {2, 6, {0, 2, 3, 5, 6}},
      {2, 3, {0, 1, 2, 3, 4, 5, 6}},
  };
  for (const char* name : {"random0", "random2", "fields"}) {
    const Stream stream(name);
    for (const auto& c : kCases) {
      Decoder decoder(stream);
      ASSERT_EQ(MP2DEC_SetBDecodeMask(decoder.handle, c.mask), kCodecOk);
      std::vector<Frame> frames(3, decoder.frame);
      std::vector<int> shown;
      // Stops once enough frames have come, so nothing is said of later ones.
      for (size_t i = 0; shown.size() < c.shown.size() && i < stream.pictures.size(); ++i) {
        const int32_t ready = DecodeUnits(decoder, stream.pictures[i], c.mode, frames);
        // An error is negative, so the loop then adds nothing and the lists differ at the end.
        for (int k = 0; k < ready; ++k) {
          // Finds a frame's number by its sum. A frame that matches none gets the number behind
          // the last, which no case expects.
          shown.push_back(static_cast<int>(std::ranges::find(stream.sums, frames[k].Sum()) - stream.sums.begin()));
        }
      }
      EXPECT_EQ(shown, c.shown) << name << ", mode " << c.mode << ", mask " << c.mask;
    }
  }
}

TEST(ReferenceImage, LetsAnotherDecoderGoOn) {
  const Stream stream("tools");
  Decoder first(stream), second(stream);
  uint32_t size = 0;
  ASSERT_EQ(MP2DEC_GetRefImageSize(first.handle, &size), kCodecOk);
  // 96 * 64 * 3 / 2 is 9216 bytes of samples; with the 192 more, the image has 9408.
  ASSERT_EQ(size, 96u * 64 * 3 / 2 + 192);
  Bytes image(size, 1);
  ASSERT_EQ(MP2DEC_SaveRefImage(first.handle, image.data()), kCodecOk);
  // The image was filled with ones, so zeros throughout show that saving writes all of it even
  // before a first picture.
  EXPECT_EQ(image, Bytes(size, 0));

  ASSERT_EQ(first.Decode(stream.pictures[0]), kCodecOk);
  ASSERT_EQ(MP2DEC_SaveRefImage(first.handle, image.data()), kCodecOk);
  // The second plane starts 64 bytes behind the end of the luma, at 6144 + 64 = 6208, and takes 48
  // * 32 bytes.
  EXPECT_TRUE(std::ranges::equal(std::span(image).subspan(96 * 64 + 64, 48 * 32), first.frame.planes[1]));
  ASSERT_EQ(MP2DEC_UpdateRefImage(second.handle, image.data()), kCodecOk);
  // The second decoder was never given picture 0, so it can match the remaining sums only by
  // predicting from the image.
  EXPECT_EQ(second.Play({stream.pictures.begin() + 1, stream.pictures.end()}).ToSums(),
            Sums(stream.sums.begin() + 1, stream.sums.end()));
}

}  // namespace
