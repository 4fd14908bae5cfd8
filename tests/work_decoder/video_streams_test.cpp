/*
 * Sends short clips through a decoder from CreateDecoder and compares the checksum of each picture
 * that comes out with the list that belongs to the clip. Pictures leave either to the
 * RecordingStage, whose answer lets a test refuse them, or back to the caller that pulls them. The
 * usual path is to load a clip, push its frames in the order of the file, call Finish so that
 * nothing is still held back, and only then read the outputs. Many tests run at frame rates 25 and
 * 60, so that the codec works with one thread and with two.
 */
#include <gtest/gtest.h>

#include <chrono>
#include <thread>

#include "tests/support/WaitFor.h"
#include "tests/work_decoder/h264_file.h"
#include "tests/work_decoder/recording_stage.h"
#include "tests/writers/ElementaryStream.h"

// Real H.264 streams through the decode module and the codec.

namespace {

using namespace std::chrono_literals;

// Keeps the order of the outputs, so a comparison with a clip's list finds lost, doubled and
// swapped pictures as well as wrong ones.
std::vector<uint32_t> Checksums(const std::vector<RecordingStage::Output>& outputs) {
  std::vector<uint32_t> sums;
  for (const auto& output : outputs) sums.push_back(Checksum(output.data));
  return sums;
}

// PushRemainData is called again until it returns MP_OK, since the stage may refuse a picture or
// the codec may not be done at the first call. Then the decoder has to report itself empty. Both
// are EXPECTs, so a test goes on to compare its pictures even after a failure here.
void Finish(IDecoder& decoder) {
  EXPECT_TRUE(WaitFor([&] { return decoder.PushRemainData() == MP_OK; }));
  int empty = 0;
  EXPECT_EQ(decoder.GetDataInDecode(&empty), MP_OK);
  EXPECT_TRUE(empty);
}

struct StreamCase {
  const char* name;
  uint32_t width;  // as the container gives it
  uint32_t height;
  // What the description of each output has to say. It differs from the container's size where
  // that includes the cropped edge: 192x128 there, 180x120 shown.
  uint32_t shown_width;
  uint32_t shown_height;
  float frame_rate;  // from 55 on the codec works with two threads
};

class VideoStreams : public testing::TestWithParam<StreamCase> {};

TEST_P(VideoStreams, GiveEachPictureOnceInOrderOfDisplay) {
  const StreamCase& c = GetParam();
  H264File file(c.name, c.width, c.height, c.frame_rate);
  // Without this a clip that failed to load would pass, because two empty lists are equal.
  ASSERT_FALSE(file.checksums.empty());
  ASSERT_EQ(file.frames.size(), file.checksums.size());
  RecordingStage stage;
  // Every third picture has to be offered again.
  stage.answer = [n = 0]() mutable -> uint32_t { return ++n % 3 == 0 ? MP_E_NO_ROOM : MP_OK; };
  const auto decoder = CreateDecoder(&stage, kCodecH264, 0, 7);
  ASSERT_TRUE(decoder);
  std::vector<uint32_t> called_back;
  decoder->RegisterDecodeCB(
      [](void*, const _MP_FRAME_INFO_* frame, void* user, int) {
        // The list travels through the user pointer, because only a lambda without captures turns
        // into a plain function pointer.
        static_cast<std::vector<uint32_t>*>(user)->push_back(Checksum({frame->data, frame->data_length}));
      },
      &called_back);
  for (auto& frame : file.frames) {
    // A push has to return MP_OK although every third offer is refused: the decoder itself offers
    // the picture again, and the caller doesn't push the frame twice.
    ASSERT_EQ(decoder->DecodeFrame(frame.data.data(), static_cast<uint32_t>(frame.data.size()), &frame.record), MP_OK);
  }
  Finish(*decoder);

  const auto outputs = stage.Outputs();
  EXPECT_EQ(Checksums(outputs), file.checksums);
  // A refused picture is offered more than once but may be called back only once, so this list
  // must not be longer than that of the clip.
  EXPECT_EQ(called_back, file.checksums);
  for (uint32_t i = 0; i < outputs.size(); ++i) {
    const RENDER_PARA& description = outputs[i].description;
    EXPECT_EQ(description.type, kRenderYv12);
    EXPECT_EQ(description.width, c.shown_width);
    EXPECT_EQ(description.height, c.shown_height);
    EXPECT_EQ(description.frame_number, i);
    // Picture 3 has to come at 120, also in the cases with frame rate 60: the record's time stamps
    // count, not the rate. As frames go in by order of decoding, this also shows that each stamp
    // stayed with its picture.
    EXPECT_EQ(description.time_stamp, 40 * i);
  }
  // One entry for the whole stream, however many pictures went through.
  EXPECT_EQ(stage.pins, std::vector<uint32_t>{kPinVideo});
}

INSTANTIATE_TEST_SUITE_P(, VideoStreams,
                         testing::Values(StreamCase{"reordered", 176, 144, 176, 144, 25},
                                         StreamCase{"reordered", 176, 144, 176, 144, 60},
                                         StreamCase{"cropped", 180, 120, 180, 120, 25},
                                         StreamCase{"cropped", 192, 128, 180, 120, 60}),
                         [](const auto& test) {
                           // Gives names such as cropped192TwoThreads. They have to differ within
                           // the suite and may hold only letters, digits and underscores; the rate
                           // tells the two "reordered" cases apart.
                           return std::string(test.param.name) + std::to_string(test.param.width) +
                                  (test.param.frame_rate > 50 ? "TwoThreads" : "OneThread");
                         });

// The frame comes by reference that isn't const, so what the decoder writes through these pointers
// would stay in the caller's frame. Where a frame has to be the same at each push, the caller
// hands in a copy.
uint32_t Push(IDecoder& decoder, H264File::Frame& frame) {
  return decoder.DecodeFrame(frame.data.data(), static_cast<uint32_t>(frame.data.size()), &frame.record);
}

TEST(VideoDecoder, GivesPulledPicturesToTheCaller) {
  struct Case {
    float frame_rate;
    VIDEO_DEC_PARA::Approach approach;
  };
  // Both approaches have to give the same pictures in the same order, with one thread as with two.
  for (const Case c : {Case{25.0f, VIDEO_DEC_PARA::kArrived},
                       {25.0f, VIDEO_DEC_PARA::kNear},
                       {60.0f, VIDEO_DEC_PARA::kArrived},
                       {60.0f, VIDEO_DEC_PARA::kNear}}) {
    H264File file("reordered", 176, 144, c.frame_rate);
    RecordingStage stage;
    const auto decoder = CreateDecoder(&stage, kCodecH264, 0, 7);
    std::vector<uint32_t> sums;
    std::vector<uint32_t> numbers;
    // Keeps a checksum and a number instead of pointers, since the one description is handed in
    // again for the next picture.
    const auto take = [&](const _MP_DATA_& out) {
      sums.push_back(Checksum({out.data, out.length}));
      numbers.push_back(static_cast<const RENDER_PARA*>(out.info)->frame_number);
    };
    RENDER_PARA description;
    for (auto& frame : file.frames) {
      frame.record.approach = c.approach;
      _MP_DATA_ in = {frame.data.data(), static_cast<uint32_t>(frame.data.size()), &frame.record};
      _MP_DATA_ out = {nullptr, 0, &description};
      // MP_E_MORE_OUTPUT means that out holds a picture and that another may follow, so the loop
      // asks until it gets a different answer. A frame that brings no picture yet skips the body.
      // An error would also end the loop, and is then noticed by the missing checksum below.
      for (uint32_t result = decoder->DecodeFrame(&in, &out); result == MP_E_MORE_OUTPUT;) {
        take(out);
        out = {nullptr, 0, &description};
        result = decoder->DecodeOutputFrame(&out);
      }
    }
    // Length 0xFFFFFFFF instead of 0 asks for the pictures that are still held back after the last
    // frame. Without this loop the end of a clip with reordered pictures would be missing.
    for (_MP_DATA_ out = {nullptr, 0xFFFFFFFF, &description}; decoder->DecodeOutputFrame(&out) == MP_E_MORE_OUTPUT;) {
      take(out);
      out = {nullptr, 0xFFFFFFFF, &description};
    }
    EXPECT_EQ(sums, file.checksums);
    for (uint32_t i = 0; i < numbers.size(); ++i) EXPECT_EQ(numbers[i], i);
    // Pictures that the caller pulls must not go to the stage as well.
    EXPECT_EQ(stage.offered, 0);
  }
}

// A bare stream of tests/data/clips, as a splitter gives it.
struct BareClip {
  std::vector<H264File::Frame> frames;
  std::vector<uint32_t> checksums;

  BareClip(const std::string& name, uint32_t width, uint32_t height) {
    const std::string path = TEST_DATA_DIR "/clips/" + name;
    for (const writers::ElementaryFrame& frame : writers::ReadElementaryStream(path)) {
      // The reference holds only until the next emplace_back, which may move the vector, so it's
      // used within one turn of the loop.
      VIDEO_DEC_PARA& record = frames.emplace_back(H264File::Frame{frame.data}).record;
      record.frame_interval = 40;
      record.frame.type = frame.type == 'I' ? kFrameI : frame.type == 'P' ? kFrameP : kFrameB;
      record.frame.width = width;
      record.frame.height = height;
      // The frames stand in the order of the stream, but place counts the order of display: place
      // 3 gives 120. Dividing a time stamp by 40 thus leads back to the checksum of that picture.
      record.frame.time_stamp = 40 * frame.place;
    }
    std::ifstream sums(path + ".sums");
    // Reads hexadecimal numbers up to the end or to the first word that isn't one. If the file is
    // missing the list stays empty, and the comparison with the outputs fails.
    checksums.assign(std::istream_iterator<uint32_t>(sums >> std::hex), {});
  }
};

// Its headers leave open whether B pictures come, so a recording of it holds pictures back: also across the place
// where its order counts begin anew.
TEST(VideoDecoder, ShowsALivePictureAtOnceWhileNothingTellsOfBPictures) {
  for (const bool live : {true, false}) {
    BareClip clip("resets.264", 96, 64);
    RecordingStage stage;
    stage.live = live;
    const auto decoder = CreateDecoder(&stage, kCodecH264, 0, 7);
    for (size_t i = 0; i < clip.frames.size(); ++i) {
      ASSERT_EQ(Push(*decoder, clip.frames[i]), MP_OK);
      // Live, the third push must leave exactly three pictures on the stage. For a recording the
      // two counts must differ after every push, so at least one picture always waits until
      // Finish.
      EXPECT_EQ(stage.Outputs().size() == i + 1, live) << i;
    }
    Finish(*decoder);
    EXPECT_EQ(Checksums(stage.Outputs()), clip.checksums);
  }
}

// The group that is passed over ends with a reference of the pictures that lead the next key frame.
TEST(VideoDecoder, ShowsOnlyRightPicturesWhenVideoIsWantedAgain) {
  constexpr size_t kUnwanted = 4;
  const std::pair<const char*, uint32_t> clips[] = {
      {"open.264", kCodecH264}, {"open.265", kCodecHevc}, {"open.m2v", kCodecMpeg2}, {"open.m4v", kCodecMpeg4}};
  for (const auto& [name, codec] : clips) {
    SCOPED_TRACE(name);
    BareClip clip(name, 176, 144);
    const auto is_key = [](const auto& frame) { return frame.record.frame.type == kFrameI; };
    // The search starts behind the first frame, which would otherwise be found itself.
    const auto key = std::find_if(clip.frames.begin() + 1, clip.frames.end(), is_key);
    // Video is wanted again either right at the key frame or one frame too late for it. In the
    // second case the frames that follow refer to a picture that was passed over.
    for (const auto wanted : {key, key + 1}) {
      RecordingStage stage;
      const auto decoder = CreateDecoder(&stage, codec, 0, 7);
      for (auto frame = clip.frames.begin(); frame != clip.frames.end(); ++frame) {
        // 0x2 lacks the lowest bit of 0x3, and without that bit video is not wanted. The type
        // changes before the push, so it already holds for this frame.
        if (frame == clip.frames.begin() + kUnwanted) decoder->SetDecodeType(0x2);
        if (frame == wanted) decoder->SetDecodeType(0x3);
        // The clip is pushed once for each value of wanted, so the decoder gets a copy. The result
        // isn't checked, as only the pictures that are shown count here.
        H264File::Frame pushed = *frame;
        Push(*decoder, pushed);
      }
      Finish(*decoder);
      const auto outputs = stage.Outputs();
      for (const auto& output : outputs) {
        // Pictures may be missing, so the index in outputs says nothing; the time stamp does. One
        // of 480 is compared with checksum 12.
        const uint32_t picture = output.description.time_stamp / 40;
        EXPECT_EQ(Checksum(output.data), clip.checksums[picture]) << picture;
      }
      // The loop above would also pass if nothing came after the gap. The last picture proves that
      // play went on to the end.
      EXPECT_EQ(Checksum(outputs.back().data), clip.checksums.back());
    }
  }
}

// Pictures of the old size that still wait come first, then those of the new size.
TEST(VideoDecoder, GoesOnWithAnotherPictureSize) {
  for (const float frame_rate : {25.0f, 60.0f}) {
    H264File first("reordered", 176, 144, frame_rate);
    H264File second("cropped", 180, 120, frame_rate);
    RecordingStage stage;
    const auto decoder = CreateDecoder(&stage, kCodecH264, 0, 7);
    for (auto& frame : first.frames) ASSERT_EQ(Push(*decoder, frame), MP_OK);
    for (auto& frame : second.frames) {
      // Moves the second clip by 50 places of 40 ms, so its time stamps don't begin at 0 again.
      frame.record.frame.time_stamp += 2000;
      ASSERT_EQ(Push(*decoder, frame), MP_OK);
    }
    Finish(*decoder);
    auto expected = first.checksums;
    expected.insert(expected.end(), second.checksums.begin(), second.checksums.end());
    EXPECT_EQ(Checksums(stage.Outputs()), expected);
  }
}

// Encoders may code any picture without prediction. Its type is all that the module sees of that.
TEST(VideoDecoder, DoesNotBeginAnewAtAnIPictureThatIsShownEarly) {
  H264File file("reordered", 176, 144);
  RecordingStage stage;
  const auto decoder = CreateDecoder(&stage, kCodecH264, 0, 7);
  for (auto& frame : file.frames) {
    if (frame.record.frame_type == kFrameB) frame.record.frame_type = frame.record.frame.type = kFrameI;
    ASSERT_EQ(Push(*decoder, frame), MP_OK);
  }
  Finish(*decoder);
  EXPECT_EQ(Checksums(stage.Outputs()), file.checksums);
}

// As a sample description holds them: all in front of the first picture.
TEST(VideoDecoder, TakesCropAndOrderFromTheSetThatIsUsed) {
  H264File files[] = {{"other_sets", 176, 144}, {"reordered", 176, 144}};
  Bytes sets;
  std::vector<uint32_t> expected;
  for (H264File& file : files) {
    for (auto& frame : file.frames) {
      // Shifts each file by the pictures in front of it: nothing for the first, and 40 ms for each
      // of its pictures for the second.
      frame.record.frame.time_stamp += 40 * static_cast<uint32_t>(expected.size());
      Bytes rest;
      // Walks from start code to start code. The search for the next one begins three bytes
      // further on, or it would find the same code again and never move. Behind the last unit next
      // is the size of the data, which ends the loop.
      for (size_t at = zelvo::FindStartCode(frame.data), next; at < frame.data.size(); at = next) {
        next = zelvo::FindStartCode(frame.data, at + 3);
        // The low five bits of the byte behind the start code are the type of the unit. 7 is a
        // sequence and 8 a picture parameter set: 0x67 & 31 = 7.
        const int type = frame.data[at + 3] & 31;
        Bytes& to = type == 7 || type == 8 ? sets : rest;
        to.insert(to.end(), frame.data.data() + at, frame.data.data() + next);
      }
      frame.data = rest;
    }
    expected.insert(expected.end(), file.checksums.begin(), file.checksums.end());
  }
  Bytes& first = files[0].frames[0].data;
  // The sets of both files now come before the first slice. A decoder that goes by the set that
  // came last would play the first file with the crop and order of the second.
  first.insert(first.begin(), sets.begin(), sets.end());
  RecordingStage stage;
  const auto decoder = CreateDecoder(&stage, kCodecH264, 0, 7);
  for (H264File& file : files) {
    for (auto& frame : file.frames) ASSERT_EQ(Push(*decoder, frame), MP_OK);
  }
  Finish(*decoder);
  EXPECT_EQ(Checksums(stage.Outputs()), expected);
}

// What refers to a damaged frame isn't shown; the next key frame plays again.
TEST(VideoDecoder, GoesOnAtTheNextKeyFrameAfterDamage) {
  for (const float frame_rate : {25.0f, 60.0f}) {
    H264File file("cropped", 180, 120, frame_rate);
    RecordingStage stage;
    const auto decoder = CreateDecoder(&stage, kCodecH264, 0, 7);
    constexpr size_t kDamaged = 3;
    constexpr size_t kNextKey = 10;
    Bytes& data = file.frames[kDamaged].data;
    // The first half stays, so the frame still begins like a good one and the damage shows only
    // while its picture is decoded.
    std::fill(data.begin() + static_cast<ptrdiff_t>(data.size() / 2), data.end(), uint8_t{0});
    for (size_t i = 0; i < file.frames.size(); ++i) {
      const uint32_t result = Push(*decoder, file.frames[i]);
      // Frame 3 itself has to be taken; only pushes of frames 4 to 9 may fail. From frame 10, the
      // next key frame, each one must succeed again.
      EXPECT_TRUE(result == MP_OK || (i > kDamaged && i < kNextKey)) << i;
    }
    Finish(*decoder);
    const auto sums = Checksums(stage.Outputs());
    ASSERT_GE(sums.size(), file.checksums.size() - kNextKey);
    // The 15 is what a clip of 25 pictures has from picture 10 on, so it has to change along with
    // the clip.
    EXPECT_TRUE(std::equal(file.checksums.begin() + kNextKey, file.checksums.end(), sums.end() - 15));
    // With two threads the damage may show before the pictures in front of it are out.
    const size_t before = sums.size() - (file.checksums.size() - kNextKey);
    ASSERT_LE(before, kDamaged);
    // What came before the key frame has to be the start of the clip without a gap. With 18
    // outputs, 18 - 15 = 3 are left, which must be pictures 0 to 2.
    EXPECT_TRUE(std::equal(sums.begin(), sums.begin() + static_cast<ptrdiff_t>(before), file.checksums.begin()));
  }
}

// A seek resets the decoder while the thread that pushes frames waits for a full renderer.
TEST(VideoDecoder, ResetFreesAThreadThatWaitsForTheRenderer) {
  for (const char* name : {"reordered", "cropped"}) {
    for (const float frame_rate : {25.0f, 60.0f}) {
      H264File file(name, name[0] == 'r' ? 176 : 180, name[0] == 'r' ? 144 : 120, frame_rate);
      RecordingStage stage;
      std::atomic<bool> full = true;
      // While full is set every offer is refused, so the pushing thread gets stuck inside Push.
      // The flag is atomic because the test thread clears it later.
      stage.answer = [&]() -> uint32_t { return full ? MP_E_NO_ROOM : MP_OK; };
      const auto decoder = CreateDecoder(&stage, kCodecH264, 0, 7);
      std::atomic<bool> pushing = true;
      std::thread pusher([&] {
        while (pushing) {
          // pushing is looked at before each frame, so a thread that a reset has freed leaves at
          // once. Results are ignored, since a push that is cut short may fail.
          for (size_t i = 0; i < file.frames.size() && pushing; ++i) Push(*decoder, file.frames[i]);
        }
      });
      while (stage.offered == 0) std::this_thread::sleep_for(1ms);
      const auto start = std::chrono::steady_clock::now();
      pushing = false;
      // The thread may have begun to wait again behind the first reset.
      std::atomic<bool> joined = false;
      std::thread resetter([&] {
        while (!joined) {
          decoder->ResetDecode();
          std::this_thread::sleep_for(1ms);
        }
      });
      pusher.join();
      // Only after the join: if the resets stopped sooner, the pusher could be left waiting for a
      // renderer that stays full.
      joined = true;
      resetter.join();
      // The last push may have left data behind the last reset of the other thread. Now nobody
      // else calls, so the decoder has to be empty afterwards.
      decoder->ResetDecode();
      EXPECT_LT(std::chrono::steady_clock::now() - start, 20s);

      int empty = 0;
      decoder->GetDataInDecode(&empty);
      EXPECT_TRUE(empty);
      full = false;
      for (auto& frame : file.frames) ASSERT_EQ(Push(*decoder, frame), MP_OK);
      Finish(*decoder);
      // A full play from the first frame shows that the resets left nothing behind that disturbs
      // the next one.
      EXPECT_EQ(Checksums(stage.Outputs()), file.checksums);
    }
  }
}

// Lost packets can leave parameter sets alone in a frame.
TEST(VideoDecoder, PassesOverFramesWithoutAPicture) {
  for (const float frame_rate : {25.0f, 60.0f}) {
    H264File file("cropped", 180, 120, frame_rate);
    H264File::Frame sets = file.frames[0];
    sets.record.frame_type = sets.record.frame.type = kFrameP;
    size_t slice = 0;
    // Goes from one start code to the next until the byte behind it has type 5, a slice of a key
    // frame. Byte 0 belongs to a start code and is 0, so the first half already holds there and
    // data[slice - 1] isn't read.
    while ((sets.data[slice] & 31) != 5 || sets.data[slice - 1] != 1)
      slice = zelvo::FindStartCode(sets.data, slice) + 3;
    // slice is the place behind the three bytes of the start code, so these go too and only whole
    // units in front of the slice stay.
    sets.data.resize(slice - 3);
    RecordingStage stage;
    const auto decoder = CreateDecoder(&stage, kCodecH264, 0, 7);
    for (auto& frame : file.frames) {
      ASSERT_EQ(Push(*decoder, frame), MP_OK);
      H264File::Frame copy = sets;
      ASSERT_EQ(Push(*decoder, copy), MP_OK);
    }
    Finish(*decoder);
    EXPECT_EQ(Checksums(stage.Outputs()), file.checksums);
  }
}

// The application and the player's other threads call while frames are pushed; the thread sanitizer has the last word.
TEST(VideoDecoder, TakesCallsFromOtherThreads) {
  for (const float frame_rate : {25.0f, 60.0f}) {
    H264File file("reordered", 176, 144, frame_rate);
    RecordingStage stage;
    std::atomic<uint32_t> random = 1;
    // Both the stage's answers and the test thread draw numbers here, hence the atomic. The upper
    // half is taken, because the low bits of such a generator repeat after a few steps.
    const auto next = [&] { return (random = random * 1664525 + 1013904223) >> 16; };
    stage.answer = [&]() -> uint32_t { return next() % 4 == 0 ? MP_E_NO_ROOM : MP_OK; };
    const auto decoder = CreateDecoder(&stage, kCodecH264, 0, 7);
    std::atomic<bool> pushing = true;
    std::thread pusher([&] {
      for (int round = 0; round < 6; ++round) {
        for (auto& frame : file.frames) Push(*decoder, frame);
        decoder->PushRemainData();
      }
      pushing = false;
    });
    int called_back = 0;
    const auto count = [](void*, const _MP_FRAME_INFO_*, void* user, int) { ++*static_cast<int*>(user); };
    while (pushing) {
      int empty;
      // Five of eight numbers call something that interferes; the other three ask for the fill
      // level and sleep, which gives the pusher time to get on.
      switch (next() % 8) {
        case 0:
          decoder->ResetDecode();
          break;
        case 1:
          // Both values contain the lowest bit, so video stays wanted.
          decoder->SetDecodeType(next() % 2 ? 0x3 : 0x7);
          break;
        case 2:
          // The plus turns the lambda into a function pointer; without it the two branches would
          // have no common type.
          decoder->RegisterDecodeCB(next() % 2 ? +count : nullptr, &called_back);
          break;
        case 3:
          decoder->StopFlag(1);
          decoder->StopFlag(0);
          break;
        case 4:
          decoder->SetPlaySpeed(8);
          break;
        default:
          decoder->GetDataInDecode(&empty);
          std::this_thread::sleep_for(1ms);
      }
    }
    pusher.join();
    // Takes back what the random calls left set. The answer is replaced only after the join and
    // this reset, when no frame is being pushed.
    decoder->ResetModual();
    stage.answer = [] { return uint32_t{MP_OK}; };
    // How many pictures the random part let through depends on timing, so only those that come
    // after it are counted.
    const size_t before = stage.Outputs().size();
    for (auto& frame : file.frames) Push(*decoder, frame);
    Finish(*decoder);
    EXPECT_EQ(stage.Outputs().size() - before, file.frames.size());
  }
}

}  // namespace
