// The adapters over the codec libraries. What comes out must be one packed picture, whatever the codec's rows, its crop
// and the order of its fields. Where a test replaces a function of a library, it still calls the real one.
#include <gtest/gtest.h>

#include "ZR_VDecode/AVC264Decoder.h"
#include "ZR_VDecode/HEVCDecoder.h"
#include "ZR_VDecode/MJPEGDecoder.h"
#include "ZR_VDecode/MPEG2Decoder.h"
#include "ZR_VDecode/MPEG4Decoder.h"
#include "ZR_VDecode/SVACDecoder.h"
#include "ZR_VDecode/VEK264Decoder.h"
#include "common/MediaTypes.h"
#include "common/StartCode.h"
#include "tests/support/JpegNoise.h"
#include "tests/support/Md5.h"
#include "tests/support/PrivateRecording.h"
#include "tests/svac/Syntax.h"

namespace {

using writers::ByteString;

ByteString KeyFrame(const std::string& name) {
  return writers::ReadFile(TEST_DATA_DIR "/vdecode/" + name);
}

std::string Judged(const std::string& name) {
  // The file holds the hash and one more character, which is cut off. It must not be empty, or
  // there would be no last character to leave out.
  const ByteString line = KeyFrame(name + ".md5");
  return {line.begin(), line.end() - 1};
}

// Each with its start code.
std::vector<ByteString> UnitsOf(const ByteString& frame) {
  std::vector<ByteString> units;
  // A unit runs up to the next start code or to the end of the frame. The loop relies on
  // FindStartCode giving the size of the frame when no code is left. The step of 3 leads past the
  // code at hand, and bytes before the first code are dropped.
  for (size_t at = zelvo::FindStartCode(frame), next; at < frame.size(); at = next) {
    next = zelvo::FindStartCode(frame, at + 3);
    units.emplace_back(frame.data() + at, frame.data() + next);
  }
  return units;
}

ByteString Joined(std::initializer_list<std::span<const uint8_t>> parts) {
  ByteString whole;
  for (const auto part : parts) whole.Add(part);
  return whole;
}

ByteString FirstHalf(const ByteString& frame) {
  return {frame.data(), frame.data() + frame.size() / 2};
}

// An adapter as the decode module drives it, on one thread.
template <class Decoder>
class Driven {
 public:
  explicit Driven(const auto& library) : decoder(library) {}

  int32_t Check(const ByteString& key) {
    // info starts empty, so what a test finds in it was filled in by this call, if need be from
    // what the adapter remembers.
    info = {};
    return decoder.CheckSpecData(key.data(), static_cast<uint32_t>(key.size()), &info);
  }
  int32_t Init(uint32_t width, uint32_t height, bool interlaced = false) {
    init_ = {width, height, interlaced, 0};
    // Codecs with threads answer through this function. It gets the object itself as user, so a
    // Driven must stay at its address after Init.
    const auto keep = [](int32_t result, const _ZR_VDEC_DECODE_OUTPUT_INFO_STR_* told, void* user) {
      static_cast<Driven*>(user)->answer = result;
      static_cast<Driven*>(user)->Keep(*told);
    };
    return decoder.InitDecoder(&init_, 1, keep, this);
  }
  // rooms: how many pictures of 8 bits the output holds.
  int32_t Decode(ByteString frame, uint32_t type = kFrameI, uint32_t rooms = 3) {
    // New zeros for each call, so that an earlier picture can't pass for this one.
    const uint64_t size = rooms * ZR_VDEC_PictureRoom(init_.width, init_.height);
    room_.reset(static_cast<uint8_t*>(ZR_Aligned_Calloc(size, 64)));
    const auto length = static_cast<uint32_t>(frame.size());
    // The zeros are added after the length was taken. They lie behind the frame for a parser that
    // reads ahead, but don't count as part of it. The frame is a copy, so the caller's stays as it
    // was.
    frame.Fill(0, 64);
    const _ZR_VDEC_DECODE_PROC_INFO_STR_ call = {type, 2, frame.data(), room_.get(), length, PictureSize(), size};
    answer = -1;
    _ZR_VDEC_DECODE_OUTPUT_INFO_STR_ told;
    const int32_t result = decoder.DecodeOneFrame(&call, &told, &pictures);
    // Any other answer means that the function given to Init was called and has kept its own
    // record. If it is still -1, the outcome is in told.
    if (answer == -1) Keep(told);
    return result;
  }
  ByteString Picture(uint32_t index = 0) const {
    // Pictures begin at distances of the size given to Init, but each is packed by its own size.
    // After Init with 128 x 1088, a picture of 128 x 1080 fills the first 207360 of its 208896
    // bytes.
    const uint8_t* const first = room_.get() + index * PictureSize();
    return {first, first + output.width * output.height * 3 / 2};
  }
  void ExpectPicture(const ByteString& frame, uint32_t width, uint32_t height, const std::string& hash) {
    ASSERT_EQ(Decode(frame), kVdecOk);
    // A codec that decodes within the call counts its pictures, one with threads gives an answer.
    // Either will do.
    EXPECT_TRUE(pictures == 1 || answer == kVdecPicture);
    EXPECT_EQ(output.width, width);
    EXPECT_EQ(output.height, height);
    // High bit depth counts as a change even at the size given to Init. info is that of the last
    // Check, so for such a stream Check has to come first.
    EXPECT_EQ(output.size_changed, width != init_.width || height != init_.height || info.high_bit_depth);
    EXPECT_EQ(Md5(Picture()), hash);
  }

  Decoder decoder;
  _ZR_VDEC_VIDEO_INFO_STR_ info = {};
  _ZR_VDEC_DECODE_OUTPUT_INFO_STR_ output = {};
  uint32_t pictures = 0;  // of a codec that decodes within the call
  int32_t answer = -1;    // of one with threads
  ByteString watermark;

 private:
  uint32_t PictureSize() const { return init_.width * init_.height * 3 / 2; }
  void Keep(const _ZR_VDEC_DECODE_OUTPUT_INFO_STR_& told) {
    output = told;
    // The record has a mere pointer to the watermark, so the bytes are copied while it is at hand.
    watermark.assign(told.watermark, told.watermark + told.watermark_length);
  }

  // Gives Decode a size to make room for when a test calls it before Init.
  _ZR_VDEC_INIT_INFO_STR_ init_ = {16, 16, 0, 0};
  ZR_AlignedPtr<uint8_t> room_;
};

// --- Codecs that decode within the call

TEST(Mpeg2, ClosesUpTheRowsOfWholeMacroblocks) {
  Driven<CMPEG2Decoder> mpeg2(GetMpeg2Library());
  // 120 x 70 takes 8 x 5 macroblocks, which are 128 x 80 samples, so 8 columns and 10 rows have to
  // go.
  ASSERT_EQ(mpeg2.Init(120, 70), kVdecOk);
  mpeg2.ExpectPicture(KeyFrame("narrow.m2v"), 120, 70, Judged("narrow.m2v"));
  // A chroma sample covers two columns and two rows, so the odd ones are dropped. 118 x 70 is not
  // what Init was given, and size_changed has to say so.
  ASSERT_EQ(mpeg2.Init(119, 71), kVdecOk);
  mpeg2.ExpectPicture(KeyFrame("odd.m2v"), 118, 70, Judged("odd.m2v"));
  // Its second chroma plane couldn't begin right behind the first.
  ASSERT_EQ(mpeg2.Init(112, 70), kVdecOk);
  // Luma takes 7840 bytes and the first chroma plane 56 x 35 = 1960. The second then begins at
  // byte 9800, which 8 divides but 16 doesn't.
  mpeg2.ExpectPicture(KeyFrame("unaligned.m2v"), 112, 70, Judged("unaligned.m2v"));
  EXPECT_EQ(mpeg2.decoder.OperateDecodeThreads(kVdecFlush), kVdecNotSupported);
  EXPECT_EQ(mpeg2.decoder.OperateDecodeThreads(kVdecDestroy), kVdecNotSupported);
}

TEST(Jpeg, DropsAnOddColumnAndRow) {
  Driven<CMJPEGDecoder> jpeg(GetJpegLibrary());
  EXPECT_EQ(jpeg.Check(KeyFrame("odd.mjpeg")), 0);
  EXPECT_EQ(jpeg.info.width, 97u);
  // Init gets the odd width as Check found it, so the 96 columns that come out count as a changed
  // size.
  ASSERT_EQ(jpeg.Init(jpeg.info.width, jpeg.info.height), kVdecOk);
  jpeg.ExpectPicture(KeyFrame("odd.mjpeg"), 96, 64, Judged("odd.mjpeg"));
}

TEST(Jpeg, GivesTheWatermarkOfTheImage) {
  // Four letters and a count of three come first. They are not part of the watermark that the
  // adapter gives.
  const ByteString image = EncodeNoise(176, 144, 80, {'U', 'W', 'M', 'I', 3, 0, 42, 43, 44});
  Driven<CMJPEGDecoder> jpeg(GetJpegLibrary());
  EXPECT_EQ(jpeg.Check(image), 0);
  ASSERT_EQ(jpeg.Init(176, 144), kVdecOk);
  ASSERT_EQ(jpeg.Decode(image), kVdecOk);
  EXPECT_EQ(jpeg.watermark, (ByteString{42, 43, 44}));
}

// Fields that can't be deinterlaced are woven. Whatever the codec says of their number, the planes hold three.
TEST(PrivateH264, GivesUpToThreePicturesOfTwoFields) {
  PrivateH264Library boastful = GetPrivateH264Library();
  // The number is raised after the real call, so the pictures themselves are good. Where the codec
  // says 200, the adapter must still tell three.
  boastful.decode = [](void* decoder, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* record) {
    const int32_t result = GetPrivateH264Library().decode(decoder, record);
    if (record->frame_info[1] == 3) record->frame_info[1] = 200;
    return result;
  };
  const PrivateFixture fixture = {"written/fields_360"};
  const PrivateRecording recording(fixture.Path());
  Driven<CVEK264Decoder> h264(boastful);
  ASSERT_EQ(h264.Init(recording.width, recording.height, true), kVdecOk);
  std::vector<std::string> hashes;
  for (const auto& group : recording.groups) {
    ASSERT_EQ(h264.Decode(group.Chain(), group.type), kVdecOk);
    ASSERT_EQ(h264.pictures, group.pictures.size());
    for (uint32_t i = 0; i < h264.pictures; ++i) {
      ByteString planes = h264.Picture(i);
      // Each chroma plane is a sixth of the picture. The hashes of the fixture have the two in the
      // other order, so they change places: of 12 bytes, the last four go from 1 1 2 2 to 2 2 1 1.
      const auto chroma = std::ssize(planes) / 6;
      std::rotate(planes.end() - 2 * chroma, planes.end() - chroma, planes.end());
      hashes.push_back(Md5(planes));
    }
  }
  EXPECT_EQ(hashes, fixture.Hashes());

  const auto three = std::ranges::find(recording.groups, kFrameTwoB, &PrivateRecording::Group::type);
  ASSERT_NE(three, recording.groups.end());
  // Neither an empty frame is taken nor an output with room for two pictures where the group has
  // three.
  EXPECT_EQ(h264.Decode({}, kFrameTwoB), kVdecParameter);
  EXPECT_EQ(h264.Decode(three->Chain(), kFrameTwoB, 2), kVdecParameter);
}

TEST(PrivateH264, TakesFieldsAndFramesForWhatTheyAre) {
  Driven<CVEK264Decoder> h264(GetPrivateH264Library());
  // One adapter goes through both recordings, and their order matters: fields after frames need a
  // new instance, and the same key frame again doesn't.
  for (const auto& [name, new_instance] : {std::pair{"written/frames_72", 0}, {"written/fields_360", 1}}) {
    const PrivateRecording recording(PrivateFixture{name}.Path());
    const ByteString key = recording.groups[0].Chain();
    EXPECT_EQ(h264.Check(key), new_instance) << name;
    // The flag is wrong on purpose. The adapter has to go by what the stream itself says of its
    // fields.
    ASSERT_EQ(h264.Init(recording.width, recording.height, !recording.interlaced), kVdecOk) << name;
    EXPECT_EQ(h264.Decode(key), kVdecOk) << name;
    EXPECT_EQ(h264.Check(key), 0) << name;
  }
}

TEST(PrivateH264, GivesTheWatermarkOfTheGroup) {
  const PrivateFixture fixture = {"random/jm20_plain"};
  const PrivateRecording recording(fixture.Path());
  Driven<CVEK264Decoder> h264(GetPrivateH264Library());
  ASSERT_EQ(h264.Init(recording.width, recording.height), kVdecOk);
  ASSERT_EQ(h264.Decode(recording.groups[0].Chain()), kVdecOk);
  EXPECT_EQ(h264.watermark, fixture.Watermarks().at(0));
}

TEST(Svac, LeavesOutTheRowsThatFillTheLastMacroblocks) {
  using namespace svac_test;
  constexpr size_t kLuma = 128 * 1088, kShown = 128 * 1080;
  // 68 rows of macroblocks make 1088 lines, 8 more than are shown.
  const Bytes sequence = Sequence{.mb_width = 8, .mb_height = 68};
  const ByteString key = Joined({sequence, Bytes(ParameterSet{}), Bytes(Slice{}().Intra(8 * 68))});
  Driven<CSVACDecoder> svac(GetSvacLibrary());
  // Until it has seen the sequence header it leaves nothing out.
  ASSERT_EQ(svac.Init(128, 1088), kVdecOk);
  ASSERT_EQ(svac.Decode(key), kVdecOk);
  ByteString shown = svac.Picture();
  ASSERT_EQ(shown.size(), kLuma * 3 / 2);
  // The expected picture is made of the first 1080 rows of luma and of chroma that is 128
  // throughout. The rows left out must differ from 128, or chroma taken from right behind the
  // shown rows would go unnoticed.
  ASSERT_NE(shown[kLuma - 1], 128);
  shown.resize(kShown);
  shown.Fill(128, kShown / 2);

  for (const uint32_t rows : {1088u, 1080u}) {
    // The sequence header alone tells the adapter what to leave out. Check gives the full 1088
    // both times, and whichever height Init gets, 1080 rows come out.
    EXPECT_EQ(svac.Check(rows == 1088 ? key : Joined({sequence})), 0);
    EXPECT_EQ(svac.info.height, 1088u);
    ASSERT_EQ(svac.Init(128, rows), kVdecOk);
    svac.ExpectPicture(key, 128, 1080, Md5(shown));
  }

  // The byte behind the header of a signed unit is not the library's to read.
  ByteString signed_unit = Joined({sequence});
  // The lowest bit behind the start code marks the unit as signed, and a zero is put in after that
  // byte. Read as part of the header, it would shift the fields by eight bits.
  signed_unit[3] |= 1;
  signed_unit.insert(signed_unit.begin() + 4, 0);
  EXPECT_EQ(svac.Check(signed_unit), 0);
  EXPECT_EQ(svac.info.height, 1088u);
  // Nor is the next unit, where this one ends early.
  EXPECT_EQ(svac.Check(Joined({std::span(sequence).first(8), {ByteString{0, 0, 1}.Fill(0x24, 9)}})), 0);
  // The eight bytes that are left don't reach the height, and none may be made up from the bytes
  // of 0x24 that follow.
  EXPECT_EQ(svac.info.height, 0u);
}

TEST(Mpeg4, TakesTheFieldsAsTheStreamHasThem) {
  // Static, so that the function below can reach it without a capture.
  static size_t layer_length;
  Mpeg4Library watched = GetMpeg4Library();
  watched.interpret_vol = [](const uint8_t* data, uint32_t length, _VEK_VIDEO_INFORMATION_STRU* info) {
    layer_length = length;
    return GetMpeg4Library().interpret_vol(data, length, info);
  };
  Driven<CMPEG4Decoder> mpeg4(watched);
  // Line by line, small pictures stay as they are. Where only the container tells of fields, they come one by one.
  for (const std::string name : {"interlaced.m4v", "stacked.m4v"}) {
    SCOPED_TRACE(name);
    EXPECT_EQ(mpeg4.Check(KeyFrame(name)), 0);
    // The library is given the fourth unit by itself, without what comes behind it.
    EXPECT_EQ(layer_length, UnitsOf(KeyFrame(name)).at(3).size());
    // For interlaced.m4v the container says no and then yes, and the picture must be the same. The
    // other needs the yes, so it runs with it twice, the second time after a Check without the
    // header.
    for (const bool by_container : {name == "stacked.m4v", true}) {
      ASSERT_EQ(mpeg4.Init(96, 64, by_container), kVdecOk);
      mpeg4.ExpectPicture(KeyFrame(name), 96, 64, Judged(name));
      EXPECT_EQ(mpeg4.Check(UnitsOf(KeyFrame(name)).back()), 0);  // without the header it stays so
    }
  }
}

// --- Codecs with threads

TEST(Hevc, GivesEightBitsAndTheCroppedPicture) {
  Driven<ROZAR265Udiruvu> hevc(GetHevcLibrary());
  EXPECT_EQ(hevc.Check(KeyFrame("cropped.265")), 0);
  EXPECT_EQ(hevc.info.high_bit_depth, 1u);
  ASSERT_EQ(hevc.Init(200, 136), kVdecOk);
  hevc.ExpectPicture(KeyFrame("cropped.265"), 192, 128, Judged("cropped.265"));

  // Without a crop too the picture is smaller than the samples that the codec wrote.
  EXPECT_EQ(hevc.Check(KeyFrame("ten_bits.265")), 0);
  // There is no new Init, since Check gave 0 and the instance made for the other stream serves
  // this one too. The size is that of Init, so here size_changed comes from the depth alone.
  hevc.ExpectPicture(KeyFrame("ten_bits.265"), 200, 136, Judged("ten_bits.265"));

  // A key frame without parameter sets changes nothing, another bit depth asks for a new instance.
  EXPECT_EQ(hevc.Check(UnitsOf(KeyFrame("ten_bits.265")).back()), 0);
  // Check has emptied info, so this depth is what the adapter remembers from the sets before.
  EXPECT_EQ(hevc.info.high_bit_depth, 1u);
  EXPECT_EQ(hevc.Check(KeyFrame("eight_bits.265")), 1);
}

// Recorders that change the size may send the sets of both, and cameras with two lenses those of the second view.
TEST(Hevc, IsMadeForTheParameterSetThatThePictureRefersTo) {
  Driven<ROZAR265Udiruvu> hevc(GetHevcLibrary());
  const ByteString other = {
      0,    0,    1,    0x42, 1,    1,    1,    0x60, 0,    0,    3,    0,    0x90, 0,    0,
      3,    0,    0,    3,    0,    0x3C, 0x48, 2,    0x82, 2,    0xC5, 0x96, 0x56, 0x69, 0x24,
      0xCA, 0xF0, 0x16, 0x80, 0x80, 0,    0,    3,    0,    0x80, 0,    0,    0x0C, 0x84};  // number 1, of 320 x 176
  const auto units = UnitsOf(KeyFrame("eight_bits.265"));
  ASSERT_EQ(units.size(), 4u);  // three sets and a picture
  const ByteString& own = units[1];
  ByteString second_view = UnitsOf(KeyFrame("ten_bits.265"))[1];
  // In the two bytes of an HEVC unit header, the layer number begins at this bit, so the set now
  // belongs to layer 1. Were it taken all the same, its ten bits would show in info.
  second_view[4] |= 1 << 3;
  // The picture's own set comes second in one key frame and first in the others, so to take simply
  // the first or the last would fail.
  for (const auto& [first, second] : {std::pair{other, own}, {own, other}, {own, second_view}}) {
    const ByteString key = Joined({units[0], first, second, units[2], units[3]});
    EXPECT_EQ(hevc.Check(key), 0);
    EXPECT_EQ(hevc.info.width, 200u);
    EXPECT_EQ(hevc.info.height, 136u);
    EXPECT_EQ(hevc.info.high_bit_depth, 0u);
    ASSERT_EQ(hevc.Init(200, 136), kVdecOk);
    EXPECT_EQ(hevc.Decode(key), kVdecOk);
    EXPECT_EQ(hevc.answer, kVdecPicture);
  }
}

// A search leaves them out.
TEST(Hevc, TellsWhichPicturesNoOtherRefersTo) {
  // Of 320 x 176, with one temporal layer and with two.
  const ByteString head = {0, 0, 1, 0x42, 1}, format = {1, 0x60, 0, 0, 3, 0, 0x90, 0, 0, 3, 0, 0, 3, 0, 0x3C},
                   rest = {0x48, 2,    0x82, 2, 0xC5, 0x94, 0x56, 0x69, 0x24, 0xCA, 0xF0, 0x16,
                           0x80, 0x80, 0,    0, 3,    0,    0x80, 0,    0,    0x0C, 0x84};
  const ByteString one_layer = Joined({head, ByteString{1}, format, rest});
  // The byte behind head has the number of temporal layers less one above its lowest bit: 1 stands
  // for one layer, 3 for two. With two, a pair of bytes with flags follows the level, here zeros.
  const ByteString two_layers = Joined({head, ByteString{3}, format, ByteString{0, 0}, rest});
  enum Unit : uint8_t { kPlain = 0, kReferred = 1, kLeading = 8, kKey = 19 };
  // kPlain and kLeading are types that no picture of the same temporal layer refers to, but one of
  // a higher layer may. So with two layers kPlain is disposable in layer 1 and not in layer 0.
  const struct {
    const ByteString& set;
    uint8_t unit, layer;
    bool is_disposable;
  } cases[] = {{one_layer, kPlain, 0, true},     {one_layer, kReferred, 0, false}, {one_layer, kLeading, 0, true},
               {one_layer, kKey, 0, false},      {two_layers, kPlain, 0, false},   {two_layers, kPlain, 1, true},
               {two_layers, kReferred, 1, false}};
  for (const auto& c : cases) {
    Driven<ROZAR265Udiruvu> hevc(GetHevcLibrary());
    ASSERT_EQ(hevc.Check(c.set), 0);
    // The type stands above the lowest bit of the first header byte, and the second holds the
    // temporal layer plus one: kKey becomes 38, layer 1 becomes 2. What follows is mere filling.
    const uint8_t slice[] = {0, 0, 1, static_cast<uint8_t>(c.unit << 1), static_cast<uint8_t>(c.layer + 1), 0xFF, 0xFF};
    EXPECT_EQ(hevc.decoder.InspectFrame(slice).is_disposable, c.is_disposable) << int{c.unit} << " " << int{c.layer};
  }
}

TEST(Hevc, GivesUpWhatRefersToAFailedPicture) {
  static int resets;
  // Set back in case the test runs more than once in a process.
  resets = 0;
  HevcLibrary watched = GetHevcLibrary();
  watched.reset = [](void* decoder) { return ++resets, GetHevcLibrary().reset(decoder); };
  Driven<ROZAR265Udiruvu> hevc(watched);
  const ByteString key = KeyFrame("eight_bits.265");
  EXPECT_EQ(hevc.Check(key), 0);
  ASSERT_EQ(hevc.Init(200, 136), kVdecOk);
  // The call succeeds because the codec took the data. That the picture failed is told by the
  // answer, and the adapter resets the codec once.
  EXPECT_EQ(hevc.Decode(FirstHalf(key)), kVdecOk);
  EXPECT_EQ(hevc.answer, kVdecStreamError);
  EXPECT_EQ(resets, 1);
}

// The video parameter set comes once. An outdated sequence parameter set might not fit a new instance.
TEST(Hevc, TellsWhichParameterSetsAKeyFrameLacks) {
  Driven<ROZAR265Udiruvu> hevc(GetHevcLibrary());
  // Each call builds on what the adapter learnt from those before, so the three expectations below
  // depend on their order.
  const auto lacks = [&](const ByteString& key) {
    hevc.Check(key);
    return Joined({hevc.info.headers});
  };
  const auto first = UnitsOf(KeyFrame("ten_bits.265"));
  const ByteString &video_set = first[0], &slice = first.back();
  const ByteString next_sequence = UnitsOf(KeyFrame("cropped.265"))[1];
  EXPECT_EQ(lacks(Joined({video_set, first[1], slice})), ByteString());
  EXPECT_EQ(lacks(Joined({next_sequence, slice})), video_set);
  // The sequence parameter set is the one seen last, that of cropped.265, and not the one from the
  // first key frame.
  EXPECT_EQ(lacks(slice), Joined({video_set, next_sequence}));
}

TEST(H264, AnswersForEveryFrameThatTheCodecTook) {
  static int alive;
  AvcLibrary watched = GetAvcLibrary();
  watched.create = [](_VIDEO_DECODER_CREATE_PARAM_STRU* create, void** decoder) {
    return ++alive, GetAvcLibrary().create(create, decoder);
  };
  watched.wait_and_destroy = [](void* decoder) { return --alive, GetAvcLibrary().wait_and_destroy(decoder); };
  const ByteString key = writers::ReadElementaryStream(TEST_DATA_DIR "/avc/watermark_chroma.264")[0].data;
  const auto units = UnitsOf(key);
  const auto fields = UnitsOf(KeyFrame("small_fields.264"));
  {
    // The block around it ends the adapter before alive is looked at for the last time.
    Driven<CAVC264Decoder> h264(watched);
    // No parameter sets are known yet, so the picture can't be judged. After the key frame has
    // brought them, the same unit passes and the width is known without them.
    EXPECT_EQ(h264.Check(units.back()), kVdecCodec);
    EXPECT_EQ(h264.Check(key), 1);
    EXPECT_EQ(h264.Check(key), 0);
    EXPECT_EQ(h264.Check(units.back()), 0);
    EXPECT_EQ(h264.info.width, 96u);
    EXPECT_EQ(h264.Decode(key), kVdecNoInstance);
    ASSERT_EQ(h264.Init(96, 64), kVdecOk);
    ASSERT_EQ(h264.Init(96, 64), kVdecOk);
    // The second Init has destroyed the instance of the first.
    EXPECT_EQ(alive, 1);

    // Decode returns kVdecOk for all four, and the answer alone tells them apart. Those without a
    // watermark must give an empty one, so that of the first may not linger.
    const struct {
      ByteString frame;
      int32_t answer;
      ByteString watermark = {};
    } cases[] = {{key, kVdecPicture, {'s', 'i', 'g', 'n'}},
                 {Joined({units[0], units[1]}), kVdecNothing},
                 {FirstHalf(key), kVdecDamaged},
                 {Joined({fields[0], fields[1], fields[2]}), kVdecStreamError}};
    for (const auto& c : cases) {
      EXPECT_EQ(h264.Decode(c.frame), kVdecOk);
      EXPECT_EQ(h264.answer, c.answer);
      EXPECT_EQ(h264.watermark, c.watermark);
    }
    EXPECT_EQ(h264.Check(KeyFrame("many_references.264")), 1);
  }
  EXPECT_EQ(alive, 0);
}

// Where it can, the codec writes them in their place.
TEST(H264, GivesTheCroppedPicture) {
  const struct {
    const char* name;
    uint32_t width, height;
  } cases[] = {{"low.264", 176, 132}, {"tall.264", 170, 132}, {"uneven.264", 100, 66}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Driven<CAVC264Decoder> h264(GetAvcLibrary());
    // Called for the size in info, which Init needs. The size that comes out is compared with the
    // table instead.
    h264.Check(KeyFrame(c.name));
    ASSERT_EQ(h264.Init(h264.info.width, h264.info.height), kVdecOk);
    h264.ExpectPicture(KeyFrame(c.name), c.width, c.height, Judged(c.name));
  }
}

TEST(H264, MakesOnePictureOfTwoFields) {
  Driven<CAVC264Decoder> h264(GetAvcLibrary());
  h264.Check(KeyFrame("small_fields.264"));
  ASSERT_EQ(h264.Init(96, 64), kVdecOk);
  h264.ExpectPicture(KeyFrame("small_fields.264"), 96, 64, Judged("small_fields.264"));

  // The deinterlacer keeps the lines of the first field and makes those of the second.
  h264.Check(KeyFrame("large_fields.264"));
  ASSERT_EQ(h264.Init(704, 480), kVdecOk);
  ASSERT_EQ(h264.Decode(KeyFrame("large_fields.264")), kVdecOk);
  ASSERT_EQ(h264.answer, kVdecPicture);
  const ByteString picture = h264.Picture();
  // Were the hashes the same, the deinterlacer would have left the picture as it was.
  EXPECT_NE(Md5(picture), Judged("large_fields.264"));
  ByteString first_field;
  // Luma alone, and of it the even rows: 240 of 704 samples each.
  for (size_t row = 0; row < 480; row += 2) first_field.Add(std::span(picture).subspan(row * 704, 704));
  EXPECT_EQ(Md5(first_field), Judged("large_fields.264.top"));
}

TEST(VideoDecoderManager, KnowsItsCodecs) {
  void* handle = nullptr;
  for (const CodecTraits& traits : kCodecTraits) {
    if (traits.kind != CodecKind::kVideo) continue;
    EXPECT_EQ(ZR_VDEC_CreateHandle(traits.codec, &handle), kVdecOk) << "no adapter for " << traits.codec;
    // The handle is null again before the next call, so after the refused codecs a null shows that
    // they didn't set it.
    ZR_VDEC_DestroyHandle(std::exchange(handle, nullptr));
  }
  for (const uint32_t codec : {kCodecNone, kCodecAac, kCodecUnknown}) {
    EXPECT_EQ(ZR_VDEC_CreateHandle(codec, &handle), kVdecParameter);
  }
  EXPECT_FALSE(handle);
  EXPECT_EQ(ZR_VDEC_DestroyHandle(nullptr), kVdecNoHandle);
  ASSERT_EQ(ZR_VDEC_CreateHandle(kCodecH264, &handle), kVdecOk);
  // A handle alone has no instance of the codec yet. Init makes that.
  EXPECT_EQ(ZR_VDEC_OperateDecodeThreads(handle, kVdecFlush), kVdecNoInstance);
  EXPECT_EQ(ZR_VDEC_DestroyHandle(handle), kVdecOk);
}

}  // namespace
