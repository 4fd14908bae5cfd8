/*
 * Pushes frames one by one into a decoder made by CreateDecoder and checks the result of the call,
 * what reaches the stage and what the callbacks hear. g_codec answers behind the decoder, steered
 * by fields such as decode, created and checked; a RecordingStage takes the pictures, steered by
 * answer and viewed. The fixture resets g_codec once for a test, while Make merely puts a new
 * decoder in place. Outputs and codec counters therefore run on from one Make to the next, and
 * loops note the size before or clear a list.
 */
#include <gtest/gtest.h>

#include <chrono>
#include <functional>
#include <limits>
#include <thread>
#include <utility>

#include "ZR_CrossPlatformLib/ZR_Timer.h"
#include "tests/work_decoder/recording_stage.h"
#include "tests/work_decoder/scripted/ScriptedCodec.h"

// What the decode module makes of frames and records, with codecs that do as they are told.

namespace {

using Bytes = std::vector<uint8_t>;

VIDEO_DEC_PARA Record(uint32_t type, uint32_t number = 0) {
  VIDEO_DEC_PARA record = {};
  record.frame_interval = 40;
  record.frame_type = record.frame.type = type;
  record.frame.width = 352;
  record.frame.height = 288;
  record.frame.frame_rate = 25.0f;
  record.frame.frame_number = record.frame.container_frame_number = number;
  record.frame.time_stamp = 40 * number;
  // 50 ms before the year ends, and the same for each number, so that a time two frames on has to
  // carry from the milliseconds up to the year.
  record.frame.time = {2023, 12, 0, 31, 23, 59, 59, 950};
  return record;
}

class ScriptedDecoder : public testing::Test {
 protected:
  ScriptedDecoder() { g_codec = {}; }

  void Make(uint32_t codec) {
    decoder = CreateDecoder(&stage, codec, 0, 3);
    decoder->SetDecodeType(0x3);
  }
  // The record is a copy, so a test can push the same one again whatever the decoder does to it.
  // 64 bytes of 9 hold neither a block header nor a start code.
  uint32_t Push(VIDEO_DEC_PARA record, Bytes data = Bytes(64, 9)) {
    return decoder->DecodeFrame(data.data(), static_cast<uint32_t>(data.size()), &record);
  }

  RecordingStage stage;
  std::shared_ptr<IDecoder> decoder;
};

TEST_F(ScriptedDecoder, TheFieldWordAloneMakesThePrivateProfileInterlaced) {
  // Word 1 makes the private profile interlaced and word 4 doesn't; the same word 1 has no effect
  // on MPEG-4.
  for (const auto& [codec, word, interlaced] :
       {std::tuple{kCodecPrivateH264, 1u, 1u}, {kCodecPrivateH264, 4u, 0u}, {kCodecMpeg4, 1u, 0u}}) {
    Make(codec);
    VIDEO_DEC_PARA record = Record(kFrameI);
    record.frame.stream_flags = word;
    ASSERT_EQ(Push(record), MP_OK);
    EXPECT_EQ(g_codec.interlaced, interlaced);
  }
}

TEST_F(ScriptedDecoder, ThreePicturesOfOneFrameFollowEachOther) {
  g_codec.decode = [](const _ZR_VDEC_DECODE_PROC_INFO_STR_& frame, auto*, uint32_t* pictures) {
    *pictures = frame.frame_type == kFrameTwoB ? 3 : 1;
    // The pictures lie picture_size apart in one buffer, so there must be room for three. The
    // first byte of each, 10 to 12, tells later which one was shown.
    EXPECT_GE(frame.output_size, *pictures * ZR_VDEC_PictureRoom(352, 288));
    for (uint32_t i = 0; i < *pictures; ++i) frame.output[i * frame.picture_size] = static_cast<uint8_t>(10 + i);
    return int32_t{kVdecOk};
  };
  Make(kCodecPrivateH264);
  VIDEO_DEC_PARA record = Record(kFrameTwoB, 1);
  record.b_picture_count = 2;
  ASSERT_EQ(Push(Record(kFrameI)), MP_OK);  // decoding begins at a key frame
  ASSERT_EQ(Push(record), MP_OK);
  const auto outputs = stage.Outputs();
  ASSERT_EQ(outputs.size(), 4u);
  // The record carries number 1 and time 40; the pictures get 1, 2, 3 and 40, 80, 120. Output 0 is
  // the key frame.
  for (uint32_t i = 0; i < 3; ++i) {
    const RENDER_PARA& picture = outputs[1 + i].description;
    EXPECT_EQ(outputs[1 + i].data[0], 10 + i);
    EXPECT_EQ(picture.frame_number, 1 + i);
    EXPECT_EQ(picture.container_frame_number, 1 + i);
    EXPECT_EQ(picture.time_stamp, 40 * (1 + i));
    EXPECT_EQ(picture.b_picture_count, 2u);
  }
  // The third picture is 80 ms after the record's clock: 950 + 80 = 1030, so 30 ms into the new
  // year.
  const _MP_SYSTEM_TIME_ last = outputs[3].description.time;
  EXPECT_EQ(last.year, 2024);
  EXPECT_EQ(last.month, 1);
  EXPECT_EQ(last.day, 1);
  EXPECT_EQ(last.millisecond, 30);
  uint32_t delay = 0;
  decoder->GetReorderDelay(&delay);
  EXPECT_EQ(delay, 80u);  // the first came with the last

  decoder->SetDecodeType(0x3 | 0x18);  // only the first of three
  ASSERT_EQ(Push(record), MP_OK);
  // Four outputs from before and one more, although the codec again made three pictures.
  EXPECT_EQ(stage.Outputs().size(), 5u);
}

// A transport stream numbers no frames, and a seek may come back to the key frame behind a group.
TEST_F(ScriptedDecoder, ThePrivateProfileKeepsTimesAndNumbersThatAreNotItsBusiness) {
  g_codec.decode = [](const _ZR_VDEC_DECODE_PROC_INFO_STR_& frame, auto*, uint32_t* pictures) {
    *pictures = frame.frame_type == kFrameTwoB ? 3 : 1;
    return int32_t{kVdecOk};
  };
  Make(kCodecPrivateH264);
  VIDEO_DEC_PARA group = Record(kFrameTwoB);
  group.b_picture_count = 2;
  group.frame.time_stamp = 40;
  Push(Record(kFrameI));
  Push(group);
  // Number 0 means that the container gave none. The last of the three keeps 0 here, where the
  // test above counts on from 1.
  EXPECT_EQ(stage.Outputs().back().description.container_frame_number, 0u);
  decoder->ResetDecode();
  Push(Record(kFrameI));
  // The group ran up to 120 ms. After the reset the key frame's 0 has to stand, and must not be
  // moved on behind the group.
  EXPECT_EQ(stage.Outputs().back().description.time_stamp, 0u);
}

TEST_F(ScriptedDecoder, TakesTheContainersSizeWhereItFillsTheSameMacroblocks) {
  // 280 lines need 18 rows of 16, just as the header's 288 do, so the container's 280 is used. 304
  // lines need 19 rows, which is another picture size, and the header wins.
  for (const auto& [in_header, made] : {std::pair{288u, 280u}, std::pair{304u, 304u}}) {
    Make(kCodecSvac);
    g_codec.info = {352, in_header, 0, true, {}, {}};
    VIDEO_DEC_PARA record = Record(kFrameI);
    record.frame.height = 280;
    ASSERT_EQ(Push(record), MP_OK);
    EXPECT_EQ(g_codec.height, made);
  }
}

struct Callbacks {
  std::vector<uint32_t> frames;
  static void Add(void*, const _MP_FRAME_INFO_* frame, void* user, int) {
    static_cast<Callbacks*>(user)->frames.push_back(frame->frame_number);
  }
};

// The player comes again for what the renderer had no room for.
TEST_F(ScriptedDecoder, OffersAPictureAgainUntilItIsTaken) {
  // Static, because the lambda has no captures and the pointer it hands out has to stay valid
  // after the call.
  static const uint8_t payload[] = {1, 2, 3};
  g_codec.decode = [](const auto&, _ZR_VDEC_DECODE_OUTPUT_INFO_STR_* output, uint32_t* pictures) {
    output->watermark = payload;
    output->watermark_length = sizeof(payload);
    *pictures = 1;
    return int32_t{kVdecOk};
  };
  Make(kCodecMpeg4);
  decoder->SetDecodeType(0x43);
  Callbacks callbacks;
  decoder->RegisterDecodeCB(Callbacks::Add, &callbacks);
  stage.answer = [] { return uint32_t{MP_E_NO_ROOM}; };
  EXPECT_EQ(Push(Record(kFrameI, 5)), MP_E_VIDEO_PENDING);
  EXPECT_EQ(decoder->DecodeFrame(nullptr, 0, nullptr), MP_E_VIDEO_PENDING);
  int empty = 1;
  // A picture that waits for room counts as data in the decoder.
  decoder->GetDataInDecode(&empty);
  EXPECT_FALSE(empty);
  // While the viewed picture waits, the callback hasn't heard of it either.
  EXPECT_TRUE(callbacks.frames.empty());

  stage.answer = [] { return uint32_t{MP_OK}; };
  EXPECT_EQ(decoder->DecodeFrame(nullptr, 0, nullptr), MP_OK);
  // Nothing is left by now. The call still succeeds and must not give the picture a second time.
  EXPECT_EQ(decoder->DecodeFrame(nullptr, 0, nullptr), MP_OK);
  const auto outputs = stage.Outputs();
  ASSERT_EQ(outputs.size(), 1u);
  EXPECT_EQ(outputs[0].description.key_frame, 1u);
  EXPECT_EQ(outputs[0].description.watermark_length, sizeof(payload));
  EXPECT_EQ(callbacks.frames, std::vector<uint32_t>{5});
}

// What somebody sees is a copy from before the application had the picture.
TEST_F(ScriptedDecoder, OnlyAnUnviewedPictureGoesToTheRendererItself) {
  for (const bool viewed : {true, false}) {
    SCOPED_TRACE(viewed);
    Make(kCodecMpeg4);
    stage.viewed = viewed;
    const size_t before = stage.Outputs().size();
    Callbacks callbacks;
    decoder->RegisterDecodeCB(Callbacks::Add, &callbacks);
    stage.answer = [] { return uint32_t{MP_E_NO_ROOM}; };
    Push(Record(kFrameI, 5));
    decoder->DecodeFrame(nullptr, 0, nullptr);
    // Two offers have failed by now. The viewed picture's callback waits until the renderer has
    // taken it; the unviewed one's has already run, and once only.
    EXPECT_EQ(callbacks.frames.size(), viewed ? 0u : 1u);
    stage.answer = [] { return uint32_t{MP_OK}; };
    decoder->DecodeFrame(nullptr, 0, nullptr);
    Push(Record(kFrameP, 6));
    EXPECT_EQ(callbacks.frames, (std::vector<uint32_t>{5, 6}));
    const auto outputs = stage.Outputs();
    ASSERT_EQ(outputs.size(), before + 2);
    // A viewed picture comes without a block, an unviewed one with it.
    EXPECT_EQ(outputs[before].description.block == nullptr, viewed);
    EXPECT_EQ(outputs[before + 1].description.block == nullptr, viewed);
  }
}

TEST_F(ScriptedDecoder, APictureThatItsCallbackSeeksAwayFromIsNotShown) {
  Make(kCodecMpeg4);
  // Unviewed, the callback runs before the renderer has taken the picture, so a reset from inside
  // it can still hold the picture back.
  stage.viewed = false;
  decoder->RegisterDecodeCB(
      [](void*, const _MP_FRAME_INFO_*, void* user, int) { static_cast<IDecoder*>(user)->ResetDecode(); },
      decoder.get());
  Push(Record(kFrameI, 5));
  EXPECT_TRUE(stage.Outputs().empty());
}

// Any other answer than "full" means that the picture is gone.
TEST_F(ScriptedDecoder, GivesAPictureOnceWhenTheRendererFails) {
  Make(kCodecMpeg4);
  Callbacks callbacks;
  decoder->RegisterDecodeCB(Callbacks::Add, &callbacks);
  stage.answer = [] { return uint32_t{MP_E_ORDER}; };
  Push(Record(kFrameI, 5));
  Push(Record(kFrameP, 6));
  // A call without a frame would offer 5 or 6 again if the decoder had kept either.
  decoder->DecodeFrame(nullptr, 0, nullptr);
  EXPECT_EQ(callbacks.frames, (std::vector<uint32_t>{5, 6}));
}

TEST_F(ScriptedDecoder, RefusesRecordsThatMakeNoSense) {
  struct Case {
    const char* what;
    void (*change)(VIDEO_DEC_PARA& record);
    uint32_t result;
  };
  // 96 by 64 is the smallest size that is taken, and one less in either direction is refused. Two
  // B pictures pass elsewhere, three don't. A frame rate that is not a number is no reason to
  // refuse a frame.
  const Case cases[] = {
      {"smallest", [](VIDEO_DEC_PARA& r) { r.frame.width = 96, r.frame.height = 64; }, MP_OK},
      {"narrow", [](VIDEO_DEC_PARA& r) { r.frame.width = 95; }, MP_E_PARAMETER},
      {"low", [](VIDEO_DEC_PARA& r) { r.frame.height = 63; }, MP_E_PARAMETER},
      {"huge", [](VIDEO_DEC_PARA& r) { r.frame.width = r.frame.height = 0x10001; }, MP_E_PARAMETER},
      {"type", [](VIDEO_DEC_PARA& r) { r.frame.type = 0x1009; }, MP_E_PARAMETER},
      {"pictures", [](VIDEO_DEC_PARA& r) { r.b_picture_count = 3; }, MP_E_PARAMETER},
      {"rate", [](VIDEO_DEC_PARA& r) { r.frame.frame_rate = std::numeric_limits<float>::quiet_NaN(); }, MP_OK},
  };
  for (const Case& c : cases) {
    Make(kCodecMpeg4);
    VIDEO_DEC_PARA record = Record(kFrameI);
    c.change(record);
    EXPECT_EQ(Push(record), c.result) << c.what;
  }
}

// Reverse play shows what lies before a time, and the way back what lies behind it.
TEST_F(ScriptedDecoder, DropsPicturesOnTheOtherSideOfTheAim) {
  struct Case {
    uint32_t kind;
    std::vector<uint32_t> shown;
  };
  // The frames lie at 0, 40, 80 and 120 ms. Kind 2 leaves out what comes too early and kind 4 what
  // comes too late; 80 is shown both ways. Frames whose picture is dropped are still answered with
  // MP_OK, since later ones refer to them.
  for (const Case& c : {Case{2, {80, 120}}, Case{4, {0, 40, 80}}}) {
    Make(kCodecMpeg4);
    const size_t before = stage.Outputs().size();
    EXPECT_EQ(decoder->SetAimFrameTime(c.kind, 50, 30), MP_OK);
    for (uint32_t i = 0; i < 4; ++i) EXPECT_EQ(Push(Record(i == 0 ? kFrameI : kFrameP, i)), MP_OK);
    std::vector<uint32_t> shown;
    for (const auto& output : stage.Outputs()) shown.push_back(output.description.time_stamp);
    shown.erase(shown.begin(), shown.begin() + static_cast<ptrdiff_t>(before));
    EXPECT_EQ(shown, c.shown) << c.kind;
  }
  EXPECT_EQ(decoder->SetAimFrameTime(3, 0, 0), MP_E_NOT_SUPPORTED);
}

// In a smart stream 0x41 begins a P frame that others refer to, 0x21 one that can be left out.
const Bytes kReferenceP = {0, 0, 0, 1, 0x41, 0, 0, 0, 0, 0, 0, 0};
const Bytes kPlainP = {0, 0, 0, 1, 0x21, 0, 0, 0, 0, 0, 0, 0};

TEST_F(ScriptedDecoder, DecodesTheFramesThatAreAskedFor) {
  struct Case {
    const char* what;
    uint32_t type_word;
    int speed;
    bool smart;
    bool large;
    std::vector<uint32_t> results;  // key frame, P that others refer to, P that can be left out
    size_t decoded;
  };
  const uint32_t no = MP_E_DECODE;
  // Results and decoded are both needed, because frames are left out in two ways. With 0x7 the
  // caller gets 0 for a frame that never reaches the codec; with 0x2 or in fast play it gets
  // MP_E_DECODE. At speed 8 a smart stream loses just the P frame that can be left out, an
  // ordinary one both. Bit 0x100 switches that off.
  const Case cases[] = {
      {"all", 0x3, 1, false, false, {0, 0, 0}, 3},
      {"nothing", 0x2, 1, false, false, {no, no, no}, 0},
      {"key frames", 0x7, 1, false, false, {0, 0, 0}, 1},
      {"key frames of a smart stream", 0x7, 1, true, false, {0, 0, 0}, 2},
      {"large pictures at speed 8", 0x3, 8, true, true, {0, 0, no}, 2},
      {"small pictures at speed 8", 0x3, 8, true, false, {0, 0, 0}, 3},
      {"all at any speed", 0x103, 8, true, true, {0, 0, 0}, 3},
      {"large pictures of an ordinary stream at speed 8", 0x3, 8, false, true, {0, no, no}, 1},
  };
  for (const Case& c : cases) {
    Make(kCodecMpeg4);
    // The codec's list is global and would still hold the frames of the case before.
    g_codec.decoded.clear();
    decoder->SetDecodeType(c.type_word);
    decoder->SetPlaySpeed(c.speed);
    std::vector<uint32_t> results;
    for (const uint32_t i : {0u, 1u, 2u}) {
      VIDEO_DEC_PARA record = Record(i == 0 ? kFrameI : kFrameP, i);
      if (c.smart) record.frame.video_flags = 4;
      if (c.large) record.frame.width = 1920, record.frame.height = 1088;
      results.push_back(Push(record, i == 2 ? kPlainP : kReferenceP));
    }
    EXPECT_EQ(results, c.results) << c.what;
    EXPECT_EQ(g_codec.decoded.size(), c.decoded) << c.what;
  }
}

TEST_F(ScriptedDecoder, FastPlayLeavesOutNothingThatOvertakesAPicture) {
  Make(kCodecMpeg4);
  const auto push = [&](uint32_t type, uint32_t number) {
    VIDEO_DEC_PARA record = Record(type, number);
    record.frame.width = 1920, record.frame.height = 1088;
    return Push(record);
  };
  EXPECT_EQ(push(kFrameI, 0), MP_OK);
  EXPECT_EQ(push(kFrameP, 1), MP_OK);
  decoder->SetPlaySpeed(8);
  // P 1 was decoded before the speed changed, and this B frame goes ahead of it on display, so it
  // is still decoded. P 3 is left out, and with it B 4, which would lack a picture to refer to.
  EXPECT_EQ(push(kFrameB, 2), MP_OK);
  EXPECT_EQ(push(kFrameP, 3), MP_E_DECODE);
  EXPECT_EQ(push(kFrameB, 4), MP_E_DECODE);
}

// Frames that refer to what was left out wait for the next key frame.
TEST_F(ScriptedDecoder, BeginsAtAKeyFrame) {
  Make(kCodecMpeg4);
  EXPECT_EQ(Push(Record(kFrameP)), MP_E_DECODE);
  EXPECT_EQ(Push(Record(kFrameI)), MP_OK);
  EXPECT_EQ(Push(Record(kFrameP)), MP_OK);
  // Going to key frames and back is enough to make the next P frame wait, even though no frame was
  // pushed in between.
  decoder->SetDecodeType(0x7);
  decoder->SetDecodeType(0x3);
  EXPECT_EQ(Push(Record(kFrameP)), MP_E_DECODE);

  EXPECT_EQ(Push(Record(kFrameI)), MP_OK);
  decoder->SetDecodeType(0x23);
  g_codec.decode = [](auto&&...) { return int32_t{kVdecCodec}; };
  // With 0x23 the codec's failure is still answered with MP_OK. It shows in the next P frame,
  // which is refused for want of a key frame.
  EXPECT_EQ(Push(Record(kFrameP)), MP_OK);
  EXPECT_EQ(Push(Record(kFrameP)), MP_E_DECODE);
}

// The key frame that some P frames refer to alone may lie minutes back.
TEST_F(ScriptedDecoder, GoesOnWithAPFrameThatRefersToTheKeyFrameAlone) {
  const auto push = [this](uint32_t number, const Bytes& data) {
    VIDEO_DEC_PARA record = Record(number == 0 ? kFrameI : kFrameP, number);
    record.frame.video_flags = 4;
    return Push(record, data);
  };
  // Frame 1 goes missing because the codec fails on it; the former decode function is put back for
  // the frames behind it.
  const auto lose = [&] {
    const auto decode = std::exchange(g_codec.decode, [](auto&&...) { return int32_t{kVdecCodec}; });
    push(1, kPlainP);
    g_codec.decode = decode;
  };
  // Frame 1 goes missing because it isn't wanted: in a smart stream 0x7 leaves out a plain P
  // frame.
  const auto leave_out = [&] {
    decoder->SetDecodeType(0x7);
    push(1, kPlainP);
    decoder->SetDecodeType(0x3);
  };
  for (const std::function<void()>& miss : {std::function<void()>(lose), std::function<void()>(leave_out)}) {
    Make(kCodecMpeg4);
    decoder->SetDecodeType(0x23);
    const size_t before = stage.Outputs().size();
    push(0, Bytes(64, 9));
    miss();
    g_codec.decoded.clear();
    // Frame 2 refers to the missing one and is refused. Frame 3 needs the key frame alone, and
    // frame 4 can then follow it.
    EXPECT_EQ(push(2, kPlainP), MP_E_DECODE);
    EXPECT_EQ(push(3, kReferenceP), MP_OK);
    EXPECT_EQ(push(4, kPlainP), MP_OK);
    // The list was cleared after the key frame had been decoded, so the kFrameI in it is a second
    // decoding of frame 0, done to give frame 3 its reference. It is not shown again: 0 appears
    // once in the outputs.
    EXPECT_EQ(g_codec.decoded, (std::vector<uint32_t>{kFrameI, kFrameP, kFrameP}));
    std::vector<uint32_t> shown;
    for (const auto& output : stage.Outputs()) shown.push_back(output.description.frame_number);
    shown.erase(shown.begin(), shown.begin() + static_cast<ptrdiff_t>(before));
    EXPECT_EQ(shown, (std::vector<uint32_t>{0, 3, 4}));
  }
}

// A recording is read ahead, and goes on at its pace while nobody sees it. A pause doesn't count, nor does the time
// before another speed was chosen count at that speed.
TEST_F(ScriptedDecoder, ShowsTheNextPictureWhenVideoIsWantedAgain) {
  // Frame 31 comes 28 frames or 1120 ms after frame 3, and 70 comes 67 frames or 2680 ms after it,
  // which last 670 ms at speed 4. Both are too far ahead, so the decoder holds the caller up. If
  // the pause of 1300 ms counted, frame 31 would be due already and nothing would wait; 400 ms
  // counted at speed 4 would pass for 1600 ms of video.
  for (const auto& [pause, speed, next] : {std::tuple{0, 1, 31u}, {1300, 1, 31u}, {400, 4, 70u}}) {
    const size_t before = stage.Outputs().size();
    Make(kCodecMpeg4);
    g_codec.decoded.clear();
    Push(Record(kFrameI));
    decoder->SetDecodeType(0x2);
    for (const uint32_t number : {1u, 2u}) EXPECT_EQ(Push(Record(kFrameP, number)), MP_E_DECODE);
    std::this_thread::sleep_for(std::chrono::milliseconds(pause));
    EXPECT_EQ(Push(Record(kFrameP, 3)), MP_E_DECODE);
    // Taken after frame 3, so that only the wait for the two frames read ahead is measured, not
    // the pause.
    const int64_t start = ZR_GetTickCount();
    decoder->SetPlaySpeed(speed);
    for (const uint32_t number : {next, next + 1}) EXPECT_EQ(Push(Record(kFrameP, number)), MP_E_DECODE);
    EXPECT_GE(ZR_GetTickCount() - start, 200) << pause;
    // So far the unwanted frames have only been kept; the codec has had the key frame and no more.
    EXPECT_EQ(g_codec.decoded.size(), 1u);
    decoder->SetDecodeType(0x3);
    EXPECT_EQ(Push(Record(kFrameP, next + 2)), MP_OK);
    // The key frame, 1 to 3, the two read ahead and the new one make seven. Frames 1 to 3 have to
    // be decoded because later ones refer to them, but their time is past and they are not shown.
    EXPECT_EQ(g_codec.decoded.size(), 7u);
    std::vector<uint32_t> shown;
    for (const auto& output : stage.Outputs()) shown.push_back(output.description.frame_number);
    shown.erase(shown.begin(), shown.begin() + static_cast<ptrdiff_t>(before));
    EXPECT_EQ(shown, (std::vector<uint32_t>{0, next, next + 1, next + 2})) << pause;
  }
}

// However much of a group passes meanwhile, nobody waits for its next key frame.
TEST_F(ScriptedDecoder, ShowsTheNextPictureOfALargeGroup) {
  constexpr uint32_t kUnwanted = 6;
  Make(kCodecMpeg4);
  Push(Record(kFrameI));
  decoder->SetDecodeType(0x2);
  // 3 << 20 bytes are 3 MiB, so 18 MiB pass while no video is wanted.
  for (uint32_t i = 1; i <= kUnwanted; ++i) EXPECT_EQ(Push(Record(kFrameP, i), Bytes(3 << 20, 9)), MP_E_DECODE);
  decoder->SetDecodeType(0x3);
  EXPECT_EQ(Push(Record(kFrameP, kUnwanted + 1)), MP_OK);
  // The key frame, the six unwanted ones and the new one: none of the group may be missing, or the
  // last couldn't be decoded.
  EXPECT_EQ(g_codec.decoded.size(), kUnwanted + 2);
  EXPECT_EQ(stage.Outputs().back().description.frame_number, kUnwanted + 1);
}

TEST_F(ScriptedDecoder, MakesANewInstanceWhenTheStreamChanges) {
  Make(kCodecMpeg2);
  EXPECT_EQ(Push(Record(kFrameI)), MP_OK);
  EXPECT_EQ(Push(Record(kFrameP)), MP_OK);
  EXPECT_EQ(g_codec.instances, 1);
  VIDEO_DEC_PARA interlaced = Record(kFrameI);
  interlaced.interlaced = 1;
  EXPECT_EQ(Push(interlaced), MP_OK);
  EXPECT_EQ(g_codec.instances, 2);
  g_codec.checked = 1;  // the parameters in front of the picture ask for it
  EXPECT_EQ(Push(interlaced), MP_OK);
  EXPECT_EQ(g_codec.instances, 3);
  g_codec.checked = kVdecCodec;
  // A failed check refuses this frame alone. The next one goes on with the same instance, so the
  // count is still 3 below.
  EXPECT_EQ(Push(interlaced), MP_E_DECODE);
  g_codec.checked = kVdecOk;
  EXPECT_EQ(Push(interlaced), MP_OK);
  // A new one would have forgotten the matrices.
  g_codec.decode = [](auto&&...) { return int32_t{kVdecCodec}; };
  for (int i = 0; i < 2; ++i) Push(interlaced);
  EXPECT_EQ(g_codec.instances, 3);
  decoder.reset();
  // handles counts creations less destructions, so 0 means that the handles of the replaced
  // instances were given back too.
  EXPECT_EQ(g_codec.handles, 0);
}

// Until the first picture has come each frame could be one of a few hostile bytes, and as many would share the memory.
TEST_F(ScriptedDecoder, OnlyHugePicturesBeginOneAfterTheOther) {
  for (const auto& [width, height, wait] : {std::tuple{3840u, 2160u, 0}, {8192u, 4352u, 1}}) {
    Make(kCodecH264);
    // Set back after Make, so that nothing the decoder before asked for is counted.
    g_codec.flushes = 0;
    VIDEO_DEC_PARA record = Record(kFrameI);
    record.frame.width = width;
    record.frame.height = height;
    EXPECT_EQ(Push(record, Bytes(5000, 9)), MP_OK);
    EXPECT_EQ(g_codec.flushes, wait) << width;
  }
}

TEST_F(ScriptedDecoder, TellsWhyItCanNotDecode) {
  Make(kCodecSvac);
  g_codec.created = kVdecMemory;
  EXPECT_EQ(Push(Record(kFrameI)), MP_E_NO_MEMORY);
  g_codec.created = kVdecOk;

  std::vector<MP_RUNTIME_INFO> notices;
  // Registered only now, so the failed creation above is not among the two notices. They are
  // copied, because only a pointer is passed in.
  decoder->RegisterRunTimeInfoCB([](void*, const MP_RUNTIME_INFO* info, void* user,
                                    int) { static_cast<std::vector<MP_RUNTIME_INFO>*>(user)->push_back(*info); },
                                 &notices);
  g_codec.initialised = kVdecCodec;
  EXPECT_EQ(Push(Record(kFrameI)), MP_E_DECODE);
  g_codec.initialised = kVdecMemory;
  EXPECT_EQ(Push(Record(kFrameI)), MP_E_DECODE);
  ASSERT_EQ(notices.size(), 2u);
  // Both failures to initialise give MP_E_DECODE; it is the reason that tells them apart, 1 for
  // kVdecCodec and 4 for kVdecMemory.
  EXPECT_EQ(notices[0].reason, 1u);
  EXPECT_EQ(notices[1].stage, 2u);
  EXPECT_EQ(notices[1].reason, 4u);
}

// MPEG-4 from an AVI file; the private profile needs its header.
TEST_F(ScriptedDecoder, SkipsTheBlockHeaderOfAviFiles) {
  Bytes frame(64, 9);
  const uint8_t header[] = {3, 0x10, 7, 0};
  std::copy(std::begin(header), std::end(header), frame.begin());
  // The block header takes 20 bytes, so byte 20 is the first that the MPEG-4 codec gets. The
  // private profile's codec gets the frame from its first byte, 3.
  frame[20] = 77;
  for (const auto& [codec, first] : {std::pair{kCodecMpeg4, 77}, std::pair{kCodecPrivateH264, 3}}) {
    Make(codec);
    EXPECT_EQ(Push(Record(kFrameI), frame), MP_OK);
    EXPECT_EQ(g_codec.first_bytes.back(), first);
  }
}

}  // namespace
