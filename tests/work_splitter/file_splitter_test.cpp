/*
 * Tests the splitters for MP4 and AVI that read a file themselves: SplitData gets the path of the
 * file in place of stream data. Ask reads a frame, which OutputFrameData then pushes into the
 * stage, while Pull has a frame handed back directly. The results are compared with the packet
 * list beside the file, where stream 0 holds the pictures and stream 1 the sound. AviSplitter
 * works on a file changed to lack its first key frame, and the last tests feed MP4 as bytes and
 * try a file that is no container.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "tests/work_splitter/SplitterStage.h"
#include "tests/writers/ElementaryStream.h"
#include "tests/writers/PacketList.h"
#include "tests/writers/TemporaryFile.h"

namespace {

using writers::PacketList;
using writers::Sum;
using writers::SumOf;

constexpr uint32_t kAdtsHeader = 7;

struct File {
  const char* name;
  uint32_t format;
  uint32_t video;
  uint32_t audio;
};
void PrintTo(const File& file, std::ostream* out) {
  *out << file.name;
}

class FileSplitter : public testing::TestWithParam<File> {
 protected:
  // word picks the frame: 0 goes on with the next one, and n asks for frame n - 1, so Ask(11)
  // gives frame 10. It is a copy, so whatever the splitter writes there is dropped.
  uint32_t Ask(uint32_t word = 0) {
    return stage_.splitter->SplitData(reinterpret_cast<uint8_t*>(path_.data()), static_cast<uint32_t>(path_.size()),
                                      &word);
  }
  // As the reading thread of a player does it.
  void ReadToEnd() {
    // A failed ASSERT leaves only this method; the calling test runs on with the frames pushed so
    // far.
    for (;;) {
      const uint32_t result = Ask();
      if (result == MP_E_END_OF_DATA) break;
      ASSERT_EQ(result, MP_OK);
      stage_.splitter->OutputFrameData();
    }
    stage_.splitter->OutPutLastFrame();
  }
  // The number travels as four bytes in the input, and locate in the length field of the output.
  // With locate 1 the splitter searches for that number; with 0 it gives the next frame, whatever
  // the number says.
  uint32_t Pull(uint32_t number, uint32_t locate, _MP_DATA_* frame) {
    _MP_DATA_ in = {reinterpret_cast<uint8_t*>(&number), sizeof number, nullptr};
    *frame = {nullptr, locate, nullptr};
    return stage_.splitter->SplitData(&in, frame);
  }

  // The order of these members matters: list_ is read by way of path_ when the fixture is built. A
  // test that changes path_ later still compares with the list of the original file.
  std::string path_ = std::string(TEST_DATA_DIR "/") + GetParam().name;
  const PacketList list_{path_ + ".txt"};
  SplitterStage stage_{GetParam().format};
};

TEST_P(FileSplitter, EveryFrameReachesItsPin) {
  const File& file = GetParam();
  ReadToEnd();
  uint32_t number = 0;
  size_t sounds = 0;
  // Pictures and sounds come mixed, so each kind counts its own way through its packets.
  for (const auto& frame : stage_.frames) {
    if (frame.pin == kChannelAudio) {
      EXPECT_EQ(frame.codec, file.audio);
      const double time = list_.streams[1][sounds++].time - list_.streams[1][0].time;
      EXPECT_NEAR(frame.audio.time_stamp, time, 1);
      continue;
    }
    EXPECT_EQ(frame.codec, file.video);
    const auto& packet = list_.streams[0].at(number);
    // The picture is the tail of the pushed data, since for AVI a header lies in front of it.
    const Sum picture = SumOf(std::span(frame.data).last(packet.data.size));
    EXPECT_EQ(picture, packet.data) << number;
    const RENDER_PARA& description = frame.video.frame;
    EXPECT_EQ(description.type == kFrameI, packet.key);
    EXPECT_NEAR(description.time_stamp, packet.time - list_.streams[0][0].time, 1);
    // Only MP4 is held to the number of the packet; for AVI this line checks nothing.
    EXPECT_EQ(description.frame_number, file.format == kFormatMp4 ? number : description.frame_number);
    EXPECT_EQ(description.width, 176u);
    EXPECT_EQ(description.height, 144u);
    EXPECT_EQ(frame.video.frame_interval, 40u);
    // An AVI picture has 20 bytes in front of it, numbers in little-endian order, with the size of
    // the picture in the last four. Only the first two bytes depend on whether it is a key frame.
    if (file.format == kFormatAvi) {
      writers::ByteString header;
      header.Little(packet.key ? 0x1003 : 0x1004, 2)
          .Little(7, 2)
          .Little(0, 4)
          .Little(21, 4)
          .Add(writers::ByteString{0x0F, 2, 0, 0});
      header.Little(packet.data.size, 4);
      EXPECT_EQ(writers::ByteString(frame.data.begin(), frame.data.end() - packet.data.size), header);
    }
    ++number;
  }
  EXPECT_EQ(number, list_.streams[0].size());
  EXPECT_EQ(sounds > 0, file.audio != 0);
  // ReadToEnd has already called this once, so there is no frame left to give.
  EXPECT_EQ(stage_.splitter->OutPutLastFrame(), MP_E_SPLIT);
}

// A search pulls frames, and play goes on behind them; reverse play asks for one frame after another.
TEST_P(FileSplitter, FramesCanBeAskedFor) {
  // Pull counts frames from 1 in MP4 and from 0 in AVI, while frame_number starts at 0 in both.
  const uint32_t first = GetParam().format == kFormatMp4 ? 1 : 0;
  ASSERT_EQ(Ask(), MP_OK);
  _MP_DATA_ frame;
  ASSERT_EQ(Pull(first + 10, 1, &frame), MP_OK);
  // The pointer is taken once and read again after later pulls, which relies on the splitter
  // filling the same record each time.
  const auto* record = static_cast<const VIDEO_DEC_PARA*>(frame.info);
  EXPECT_EQ(record->frame.frame_number, 10u);
  for (uint32_t number = 11; number < 14;) {
    ASSERT_EQ(Pull(first + 10, 0, &frame), MP_OK);
    if (!frame.data) continue;  // sound
    EXPECT_EQ(record->frame.frame_number, number++);
  }
  stage_.frames.clear();
  // The pulls stopped behind frame 13, so going on gives 14. The frames asked for by number come
  // after it, in just the order asked.
  ASSERT_EQ(Ask(), MP_OK);
  stage_.splitter->OutputFrameData();
  for (const uint32_t number : {10, 11, 0, 5}) {
    ASSERT_EQ(Ask(number + 1), MP_OK);
    stage_.splitter->OutputFrameData();
  }
  std::vector<uint32_t> numbers;
  for (const auto& pushed : stage_.frames) numbers.push_back(pushed.video.frame.frame_number);
  EXPECT_EQ(numbers, (std::vector<uint32_t>{14, 10, 11, 0, 5}));
}

// An audio codec of 0 means that no sound may come out of that file.
INSTANTIATE_TEST_SUITE_P(Files, FileSplitter,
                         testing::Values(File{"iso/h264.mp4", kFormatMp4, kCodecH264, kCodecAac},
                                         File{"iso/alaw.mov", kFormatMp4, kCodecH264, kCodecG711A},
                                         File{"avi/alaw.avi", kFormatAvi, kCodecH264, 0},
                                         File{"avi/h264.avi", kFormatAvi, kCodecH264, kCodecAac}));

// After a reset nothing comes before the next key frame.
TEST_P(FileSplitter, AResetWaitsForAKeyFrame) {
  // Reads a first frame without pushing it. If it outlived the reset, it would be pushed ahead of
  // the next key frame, and the sum at the end would not match.
  ASSERT_EQ(Ask(), MP_OK);
  stage_.splitter->SetSkipType(MP_SKIP_AUDIO, 1);
  stage_.splitter->ResetSplit();
  stage_.splitter->OutputFrameData();
  ReadToEnd();
  ASSERT_FALSE(stage_.frames.empty());
  for (const auto& frame : stage_.frames) EXPECT_EQ(frame.pin, kChannelVideo);
  EXPECT_EQ(stage_.frames[0].video.frame.type, kFrameI);
  const auto& packets = list_.streams[0];
  const auto key = std::find_if(packets.begin() + 1, packets.end(), [](const auto& packet) { return packet.key; });
  EXPECT_EQ(SumOf(std::span(stage_.frames[0].data).last(key->data.size)), key->data);
}

// Sound that lies in front of the first key frame is left out.
class AviSplitter : public FileSplitter {
 protected:
  // Turns the first key slice (0x65 & 31 = 5) into an ordinary one (0x41 & 31 = 1). The fifth byte
  // replaces the start of the slice header: its bits 1 and 00110 read as macroblock 0 and slice
  // type 5, a P slice. No byte is added or removed, so the offsets in the file still hold. The
  // file must contain a key slice.
  static writers::ByteString WithoutFirstKeyFrame(writers::ByteString file) {
    constexpr uint8_t kKeySlice[] = {0, 0, 1, 0x65};
    constexpr uint8_t kOtherSlice[] = {0, 0, 1, 0x41, 0x9A};
    std::ranges::copy(kOtherSlice, std::ranges::search(file, kKeySlice).begin());
    return file;
  }
};
INSTANTIATE_TEST_SUITE_P(Files, AviSplitter, testing::Values(File{"avi/h264.avi", kFormatAvi, kCodecH264, kCodecAac}));

TEST_P(AviSplitter, SoundKeepsItsPlaceBesideThePictures) {
  const writers::ByteString whole = writers::ReadFile(path_);
  // 480 ms are 12 pictures of 40 ms: in the changed file, picture 12 is the first key frame and
  // time counts from there.
  const std::pair<writers::ByteString, double> cases[] = {{whole, 0}, {WithoutFirstKeyFrame(whole), 480}};
  for (const auto& [bytes, first_key] : cases) {
    const writers::TemporaryFile file(bytes);
    path_ = file.Path();
    // One stage serves both files, so the splitter and the collected frames are reset before each.
    stage_.splitter->ResetModual();
    stage_.frames.clear();
    ReadToEnd();
    const auto sound = std::ranges::find_if(stage_.frames, [](const auto& is) { return is.pin == kChannelAudio; });
    ASSERT_NE(sound, stage_.frames.end());
    // The list holds bare AAC packets, so the ADTS header in front is left out of the sum. The sum
    // then finds the packet, whose place is not known beforehand because sounds may have been
    // dropped.
    const Sum sum = SumOf(std::span(sound->data).subspan(kAdtsHeader));
    const auto packet = std::ranges::find(list_.streams[1], sum, &writers::Packet::data);
    ASSERT_NE(packet, list_.streams[1].end());
    // The stamp is read as signed, so that one below zero does not become a huge number. Together
    // with SoundStart it must give the time of the packet since the first key frame.
    EXPECT_NEAR(static_cast<int32_t>(sound->audio.time_stamp) + stage_.splitter->SoundStart(), packet->time - first_key,
                1);
  }
}

TEST_P(AviSplitter, TimeCountsFromTheFirstKeyFrameThoughASearchComesBeforeIt) {
  const writers::TemporaryFile file(WithoutFirstKeyFrame(writers::ReadFile(path_)));
  path_ = file.Path();
  ASSERT_EQ(Ask(), MP_OK);
  _MP_DATA_ frame;
  ASSERT_EQ(Pull(22, 1, &frame), MP_OK);
  ASSERT_TRUE(frame.info);
  // Picture 22 lies at 400 ms, not at 880, because the 12 pictures before the first key frame do
  // not count.
  EXPECT_EQ(static_cast<const VIDEO_DEC_PARA*>(frame.info)->frame.time_stamp, (22u - 12) * 40);
}

TEST(PushedMp4, GivesTheFramesOfTheFile) {
  for (const char* name : {"start.mp4", "fragments.mp4"}) {
    const std::string path = std::string(TEST_DATA_DIR "/iso/") + name;
    SplitterStage stage(kFormatMp4);
    ASSERT_EQ(stage.splitter->SetStreamMode(1), MP_OK);
    writers::ByteString bytes = writers::ReadFile(path);
    // The last fragment is all there before its frames are asked for.
    constexpr char kIndex[] = "mfra";
    const auto index = std::search(bytes.begin(), bytes.end(), kIndex, kIndex + 4);
    // A box has its four-byte size in front of its type, so the cut begins four bytes before the
    // name that was found.
    if (index != bytes.end()) bytes.erase(index - 4, bytes.end());
    // Each round hands over all the bytes not used yet; the first result other than MP_OK ends the
    // loop.
    for (uint32_t result = MP_OK; result == MP_OK;) {
      uint32_t left = 0;
      result = stage.splitter->SplitData(bytes.data(), static_cast<uint32_t>(bytes.size()), &left);
      bytes.erase(bytes.begin(), bytes.end() - static_cast<ptrdiff_t>(left));
      stage.splitter->OutputFrameData();
    }
    const PacketList list(path + ".txt");
    EXPECT_EQ(stage.Count(kChannelVideo), list.streams[0].size());
    // Up to three sounds may be missing.
    EXPECT_GT(stage.Count(kChannelAudio) + 4, list.streams[1].size());
  }
}

TEST(UnplayableFile, IsAtItsEndAtOnce) {
  // A script is neither of the two formats, so the very first call has to report the end.
  std::string path = TEST_DATA_DIR "/iso/make.sh";
  for (const uint32_t format : {kFormatMp4, kFormatAvi}) {
    uint32_t word = 0;
    EXPECT_EQ(SplitterStage(format).splitter->SplitData(reinterpret_cast<uint8_t*>(path.data()),
                                                        static_cast<uint32_t>(path.size()), &word),
              MP_E_END_OF_DATA);
  }
}

}  // namespace
