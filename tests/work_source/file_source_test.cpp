/*
 * Drives the source made by CreateFileSource over files written to a temporary path and checks
 * what reaches the stage behind it. The fixture writes the bytes, fills the fake analysis, opens
 * the file and, where an index is wanted, delivers the notice that it is done. After that
 * OutputData, ReadData and BackPlayReadData move the data on. Units in grouped files are named
 * after their group and place, so a wrong order or a gap shows directly in the list that FakeStage
 * collects.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <thread>

#include "common/MediaHeader.h"
#include "tests/support/Position.h"
#include "tests/work_source/FakeAnalysis.h"
#include "tests/work_source/FakeStage.h"

namespace {

// Marks frame numbers that nobody has counted yet. The media info is expected to show it until the
// index is done.
constexpr uint64_t kNotCounted = 0xFFFFFFFF;

class FileSource : public testing::Test {
 protected:
  FileSource() {
    g_analysis = &analysis;
    analysis.info.system_format = kFormatProgramStream;
    analysis.info.video_count = 1;
    analysis.info.video[0] = &video;
    video.codec = kCodecH264;
    video.first_frame = video.last_frame = kNotCounted;
  }
  // The source has to go first: it releases its handle through g_analysis, which points at a
  // member of this fixture, and the count of open handles means something only after that.
  ~FileSource() override {
    source.reset();
    std::filesystem::remove(path);
    EXPECT_EQ(analysis.open_handles, 0);
  }

  void Write(const std::string& bytes) { std::ofstream(path, std::ios::binary) << bytes; }
  // Groups of units, each unit named after its group and its place in it, with an index: 40 ms a frame.
  void WriteGroups(const std::vector<int>& sizes) {
    // The units follow 40 filler bytes. A unit such as "#3:0.0" takes 6 bytes, so with sizes {2,
    // 2} the second key frame lies at 40 + 12 = 52, with frame number 2 and time 80. Keys are
    // appended to those already there, so a test that writes groups twice clears them in between.
    std::string bytes(40, '.');
    analysis.info.data_start = 40;
    uint32_t frame = 0;
    for (size_t group = 0; group < sizes.size(); ++group) {
      analysis.AddKey(bytes.size(), frame * 40, frame);
      for (int i = 0; i < sizes[group]; ++i, ++frame) bytes += Name(group, i);
    }
    Write(bytes);
  }
  static std::string Name(size_t group, int i) {
    return FakeStage::Unit(std::to_string(group) + "." + std::to_string(i));
  }
  // The callback is registered before OpenFile, and the notice is sent only after a success,
  // because a refused file may have left no callback to notify.
  uint32_t Open(bool with_index = true) {
    if (with_index) source->RegisterFileIndexCB([](void*, int, void*) {}, nullptr);
    int channels = 0;
    const uint32_t result = source->OpenFile(path.c_str(), &channels);
    if (result == MP_OK && with_index) analysis.Notify("Index createdone!!");
    return result;
  }
  // Clears the collected units and the source's buffer, so that the result holds this run alone.
  // The start frame has to be set beforehand, and only MP_E_END_OF_DATA ends the loop.
  std::vector<std::string> PlayBackwards() {
    stage.units.clear();
    source->ClearBuffer(0);
    while (source->BackPlayReadData() != MP_E_END_OF_DATA) {
    }
    return stage.units;
  }

  const std::string path = testing::TempDir() + "/file_source_test." + std::to_string(getpid());
  FakeAnalysis analysis;
  FILEANA_VIDEO_INFO video = {};
  FakeStage stage;
  // Declared last and so destroyed before the stage, whose address it was given.
  std::shared_ptr<ISource> source = CreateFileSource(&stage, 0, 0);
};

TEST_F(FileSource, GivesAHeaderThenTheFileToItsEnd) {
  // The block in the middle is larger than the buffer, the one behind it has a damaged length.
  const std::string large(400000, 'x');
  // This text is exactly 40 bytes long, so the first unit begins at the data_start set below.
  const std::string start = "no media header, but 40 bytes or more...";
  // The damaged unit claims 99 bytes where 10 follow, so the splitter can only ask for more. The
  // source has to get past it at the end of the file, or "last" would never appear.
  Write(start + FakeStage::Unit("first") + FakeStage::Unit(large) + "#99:cut" + FakeStage::Unit("last"));
  analysis.info.data_start = 40;
  FILEANA_AUDIO_INFO audio = {kCodecAac, 2, 16, 48000, 64000, 0, nullptr, nullptr};
  analysis.info.audio_count = 1;
  analysis.info.audio[0] = &audio;
  ASSERT_EQ(Open(false), MP_OK);
  EXPECT_EQ(stage.format, kFormatProgramStream);

  // MP_E_NEED_MORE_DATA is no failure here: the unit of 400000 bytes can't be whole in a buffer of
  // 100000, so the splitter may ask again before the source has made room.
  uint32_t result;
  while ((result = source->OutputData(0)) != MP_E_END_OF_DATA) ASSERT_TRUE(!result || result == MP_E_NEED_MORE_DATA);
  EXPECT_TRUE(stage.units == (std::vector<std::string>{"first", large, "last"}));

  // What the splitter saw first has to be a header made from the analysis, as the file's own first
  // 40 bytes are plain text.
  const std::string seen = stage.first_data.substr(0, 40);
  _VEK_MEDIAINFO_ header;
  ASSERT_TRUE(ReadMediaHeader({reinterpret_cast<const uint8_t*>(seen.data()), seen.size()}, &header));
  EXPECT_TRUE(header.Is("IMRZ"));
  EXPECT_EQ(header.system_format, kFormatProgramStream);
  EXPECT_EQ(header.video_codec, kCodecH264);
  EXPECT_EQ(header.audio_codec, kCodecAac);
  EXPECT_EQ(header.sample_rate, 48000u);
  // A start code of the file's that was left in it would swallow the first key frame.
  EXPECT_EQ(seen.substr(24, 16), std::string(16, '\0'));
}

TEST_F(FileSource, RefusesWhatCantBePlayed) {
  // Nothing has been written to the path yet, and a file that is missing gives another result than
  // one that can't be played.
  EXPECT_EQ(Open(), MP_E_END_OF_DATA);
  Write("short");
  EXPECT_EQ(Open(), MP_E_NOT_SUPPORTED);
  Write(std::string(40, 'x'));
  // With format 0 the fake analysis itself reports a failure.
  analysis.info.system_format = 0;
  EXPECT_EQ(Open(), MP_E_NOT_SUPPORTED);
  // An AVI file without sound is opened in another test, so here the audio track makes the
  // difference.
  analysis.info.system_format = kFormatAvi;
  FILEANA_AUDIO_INFO audio = {kCodecMpegAudio, 1, 16, 8000, 0, 0, nullptr, nullptr};
  analysis.info.audio_count = 1;
  analysis.info.audio[0] = &audio;
  EXPECT_EQ(Open(), MP_E_NOT_SUPPORTED);
  EXPECT_EQ(source->OutputData(0), MP_E_PARAMETER);
}

TEST_F(FileSource, FindsKeyFrames) {
  WriteGroups({50, 50, 50});
  ASSERT_EQ(Open(), MP_OK);
  MP_FRAME_POS key = {};
  // The key frames are 0, 50 and 100, at 0, 2000 and 4000 ms. Time 3999 therefore belongs to the
  // key at 2000 and has the one at 4000 next. The next key is sought strictly behind the position,
  // so 4000 itself finds none.
  EXPECT_EQ(source->GetKeyFramePos(MP_POS_TIME, 3999, &key), MP_OK);
  EXPECT_EQ(key.time_stamp, 2000u);
  EXPECT_EQ(source->GetNextKeyFramePos(MP_POS_TIME, 3999, &key), MP_OK);
  EXPECT_EQ(key.frame_number, 100u);
  EXPECT_EQ(source->GetNextKeyFramePos(MP_POS_TIME, 4000, &key), MP_E_NO_KEY_FRAME);
  uint32_t frame = 0;
  EXPECT_EQ(source->GetPreviousKeyFrameNum(99, &frame), MP_OK);
  EXPECT_EQ(frame, 50u);
  FILEINDEX_INFO info = {};
  // Frame 70 belongs to the key frame 50, which leaves a distance of 20.
  EXPECT_EQ(source->GetFileIndexInfo(MP_POS_FRAME, 70, &info), 1u);
  EXPECT_EQ(info.key_value, 50u);
  EXPECT_EQ(info.distance, 20u);
}

TEST_F(FileSource, ReadsOnWhereItWasSent) {
  WriteGroups({2, 2, 2});
  ASSERT_EQ(Open(), MP_OK);
  const uint32_t size = static_cast<uint32_t>(std::filesystem::file_size(path));
  struct Case {
    _MP_POS_TYPE_ type;
    _MP_POS_INFO_ position;
    std::string next;
  };
  // Frames and times go back to the key frame of their group: frame 3 to the one at 2, and 160 ms,
  // which is frame 4, to itself. A time behind the end gives the last key frame, and a negative
  // ratio the start. The file has 40 + 6 * 6 = 76 bytes, so the last ratio points at byte 70,
  // where the last unit begins, without going back to a key frame.
  const Case cases[] = {
      {MP_POS_FRAME, Number(3), "1.0"},
      {MP_POS_TIME, Number(80 * 2), "2.0"},
      {MP_POS_RATIO, Ratio(0), "0.0"},
      {MP_POS_RATIO, Ratio(-3), "0.0"},
      {MP_POS_TIME, Number(1u << 31), "2.0"},
      {MP_POS_RATIO, Ratio(static_cast<float>(size - 6) / static_cast<float>(size)), "2.1"},
  };
  for (const Case& c : cases) {
    // Leaves data in the buffer that was read ahead. The seek has to drop it, or the next unit
    // would still come from the old place.
    source->OutputData(0);
    stage.units.clear();
    ASSERT_EQ(source->SetPosition(c.type, c.position), MP_OK);
    source->OutputData(0);
    EXPECT_EQ(stage.units, std::vector{c.next});
  }
  EXPECT_EQ(source->SetPosition(MP_POS_RATIO, Ratio(NAN)), MP_E_PARAMETER);
  EXPECT_EQ(source->SetPosition(3, Number(0)), MP_E_PARAMETER);
}

// There may be gigabytes of it.
TEST_F(FileSource, RoomThatWasReservedIsTheEnd) {
  WriteGroups({2});
  // Growing the file fills it with zeros behind the first group. The unit appended after them must
  // not be played.
  std::filesystem::resize_file(path, 65 << 20);
  std::ofstream(path, std::ios::binary | std::ios::app) << Name(1, 0);
  ASSERT_EQ(Open(), MP_OK);
  while (source->OutputData(0) != MP_E_END_OF_DATA) continue;
  EXPECT_EQ(stage.units, (std::vector<std::string>{"0.0", "0.1"}));
}

// The header never comes in the middle of the file's data.
TEST_F(FileSource, ASearchBeforeTheFirstPushGetsTheHeader) {
  WriteGroups({2, 2});
  ASSERT_EQ(Open(), MP_OK);
  ASSERT_EQ(source->SetPosition(MP_POS_FRAME, Number(2)), MP_OK);
  uint32_t request[2] = {0, 0};
  _MP_DATA_ data = {nullptr, 0, request};
  ASSERT_EQ(source->ReadData(&data, 0), MP_OK);
  const std::string read(reinterpret_cast<const char*>(data.data), data.length);
  _VEK_MEDIAINFO_ header;
  EXPECT_TRUE(ReadMediaHeader({data.data, 40}, &header));
  EXPECT_EQ(read.substr(40), Name(1, 0) + Name(1, 1));

  // The push goes on behind what the search has used.
  uint32_t used[2] = {1, static_cast<uint32_t>(40 + Name(1, 0).size())};
  // The read gave 40 bytes of header and two units of 6 bytes. Reporting 46 of these 52 as used
  // leaves "1.1" for the push.
  data = {nullptr, 0, used};
  ASSERT_EQ(source->ReadData(&data, 0), MP_OK);
  source->OutputData(0);
  EXPECT_EQ(stage.units, std::vector<std::string>{"1.1"});
}

TEST_F(FileSource, WithoutAnIndexOnlyRatiosAndTheStartAreFound) {
  WriteGroups({2, 2});
  ASSERT_EQ(Open(false), MP_OK);
  MP_FRAME_POS key;
  EXPECT_EQ(source->GetKeyFramePos(MP_POS_TIME, 0, &key), MP_E_NOT_SUPPORTED);
  EXPECT_EQ(source->SetPosition(MP_POS_TIME, Number(80)), MP_E_ORDER);
  EXPECT_EQ(source->BackPlayReadData(), MP_E_ORDER);
  source->OutputData(0);
  source->OutputData(0);
  // Time 0 is accepted where 80 was refused, because the start of the data is known without an
  // index. The third unit is therefore "0.0" again.
  EXPECT_EQ(source->SetPosition(MP_POS_TIME, Number(0)), MP_OK);
  source->OutputData(0);
  EXPECT_EQ(stage.units, (std::vector<std::string>{"0.0", "0.1", "0.0"}));
}

// Key frames without a time stamp of their own are read from the last frame that has one.
TEST_F(FileSource, KeyFramesThatShareAPlaceComeBackwardsOnce) {
  WriteGroups({2});
  // Now the frames 0, 2 and 4 are key frames that all point at byte 40. Whether it starts at 5 or
  // at 3, the stretch they share has to come whole and once, not once for every key.
  for (const uint32_t frame : {2, 4}) analysis.AddKey(40, frame * 40, frame);
  std::string rest;
  for (int i = 2; i < 6; ++i) rest += Name(0, i);
  std::ofstream(path, std::ios::binary | std::ios::app) << rest;
  ASSERT_EQ(Open(), MP_OK);
  for (const uint32_t from : {5, 3}) {
    ASSERT_EQ(source->SetBackPlayStartFrame(MP_POS_FRAME, from), MP_OK);
    EXPECT_EQ(PlayBackwards(), (std::vector<std::string>{"0.0", "0.1", "0.2", "0.3", "0.4", "0.5"})) << from;
  }
}

TEST_F(FileSource, PlaysGroupsBackwards) {
  struct Case {
    std::vector<int> sizes;
    uint32_t from;
    std::vector<size_t> groups;
  };
  // The groups come in falling order, but the frames inside a group in rising order, as they are
  // decoded. With sizes {3, 2, 4} the groups begin at 0, 3 and 5, so frame 7 starts with the whole
  // of group 2, its frame 8 included. From frame 0 there is nothing to go back to.
  const Case cases[] = {
      {{3, 2, 4}, 7, {2, 1, 0}}, {{3, 2, 4}, 4, {1, 0}},    {{3}, 2, {0}},
      {{2, 2}, 3, {1, 0}},       {{1, 1, 1}, 2, {2, 1, 0}},  // every frame a key frame
      {{3, 2}, 0, {}},
  };
  for (const Case& c : cases) {
    analysis.keys.clear();
    WriteGroups(c.sizes);
    ASSERT_EQ(Open(), MP_OK);
    std::vector<std::string> expected;
    for (size_t group : c.groups) {
      for (int i = 0; i < c.sizes[group]; ++i) expected.push_back(std::to_string(group) + "." + std::to_string(i));
    }
    source->SetBackPlayStartFrame(MP_POS_FRAME, c.from);
    EXPECT_EQ(PlayBackwards(), expected);
    source->SetBackPlayStartFrame(MP_POS_TIME, c.from * 40);
    EXPECT_EQ(PlayBackwards(), expected);
    source->Close();
    source->RegisterFileIndexCB(nullptr, nullptr);
  }
}

TEST_F(FileSource, AsksTheSplitterOfAFileThatItReadsItself) {
  Write(std::string(40, 'x'));
  std::vector<uint32_t> asked;
  // For these formats the splitter gets the path of the file and a frame number in place of bytes
  // and a rest.
  stage.output = [&](std::string_view data, uint32_t* frame) {
    EXPECT_EQ(data, path);
    asked.push_back(*frame);
    return MP_OK;
  };
  // The index of an MP4 file begins with frame 1, that of an AVI file with 0.
  for (const uint32_t first : {0u, 1u}) {
    analysis.info.system_format = first ? kFormatMp4 : kFormatAvi;
    analysis.keys.clear();
    for (uint32_t key : {0u, 3u, 5u}) analysis.AddKey(0, 0, key + first);
    int ready = -1;
    source->RegisterFileIndexCB([](void*, int result, void* user) { *static_cast<int*>(user) = result; }, &ready);
    int channels;
    ASSERT_EQ(source->OpenFile(path.c_str(), &channels), MP_OK);
    // The key frames of an AVI file take time to find, and who is told will ask for them.
    EXPECT_EQ(ready, first ? 0 : -1);
    analysis.callback(&analysis, "Index createdone!!", analysis.user);
    EXPECT_EQ(ready, 0);
    asked.clear();
    source->OutputData(0);
    source->SetBackPlayStartFrame(MP_POS_FRAME, 7 + first);
    PlayBackwards();
    // The leading 0 comes from OutputData. The others count from 1 in both formats and leave out
    // the start frame: the MP4 keys 1, 4 and 6 with start 8 give 6 to 7, 4 to 5 and 1 to 3, and
    // the AVI keys 0, 3 and 5 with start 7 give the same numbers after adding one.
    EXPECT_EQ(asked, (std::vector<uint32_t>{0, 6, 7, 4, 5, 1, 2, 3}));

    EXPECT_EQ(source->SetPosition(MP_POS_FRAME, Number(4 + first)), MP_OK);
    _MP_DATA_ data = {};
    ASSERT_EQ(source->ReadData(&data, 0), MP_OK);
    // After a seek the data are one number, that of the key frame, in the counting of the index:
    // frame 4 of the AVI file gives 3, and frame 5 of the MP4 file gives 4.
    uint32_t sought;
    ASSERT_EQ(data.length, sizeof(sought));
    std::memcpy(&sought, data.data, sizeof(sought));
    EXPECT_EQ(sought, 3 + first);
    source->Close();
    source->RegisterFileIndexCB(nullptr, nullptr);
  }
}

TEST_F(FileSource, TakesBackAnIndexThatItGave) {
  WriteGroups({2, 2, 2});
  ASSERT_EQ(Open(), MP_OK);
  uint32_t size = 0;
  // Without a buffer the call fails but still tells the size, 44 bytes for every key frame.
  EXPECT_EQ(source->GetRefValue(nullptr, &size), MP_E_PARAMETER);
  ASSERT_EQ(size, 3 * 44u);
  std::vector<uint8_t> stored(size);
  ASSERT_EQ(source->GetRefValue(stored.data(), &size), MP_OK);
  EXPECT_EQ(source->SetRefValue(stored.data(), static_cast<int>(size)), MP_E_ORDER);
  source->Close();
  source->RegisterFileIndexCB(nullptr, nullptr);

  const auto import = [&](const std::vector<uint8_t>& index) {
    EXPECT_EQ(Open(false), MP_OK);
    return source->SetRefValue(index.data(), static_cast<int>(index.size()));
  };
  std::vector<uint8_t> falling = stored;
  // 200 is more than the position, time or number of the later keys, which are at most 64, 160 and
  // 4, so the index no longer rises.
  falling[0] = 200;
  EXPECT_EQ(import(falling), MP_E_PARAMETER);
  std::vector<uint8_t> outside = stored;
  // Damage in the last record has to be enough to refuse the whole index.
  outside[2 * 44 + 4] = 1;
  EXPECT_EQ(import(outside), MP_E_PARAMETER);
  EXPECT_FALSE(source->HasFileIndex());
  ASSERT_EQ(import(stored), MP_OK);
  EXPECT_TRUE(source->HasFileIndex());
  source->SetBackPlayStartFrame(MP_POS_FRAME, 3);
  EXPECT_EQ(PlayBackwards(), (std::vector<std::string>{"1.0", "1.1", "0.0", "0.1"}));
}

// The first key frame may lie at 0, which tells of no data as well.
TEST_F(FileSource, ReadsNoAnalysisDataWhereThereAreNone) {
  WriteGroups({2, 2, 2});
  // The key frames lie at 40, 52 and 64. Only the third has analysis data, at 53, so the answer
  // for 52 is no and that for 64 is yes.
  analysis.keys[2].analysis_position = analysis.keys[1].file_position + 1;
  ASSERT_EQ(Open(), MP_OK);
  EXPECT_FALSE(source->MayHaveAnalysis(0, analysis.keys[1].file_position));
  EXPECT_TRUE(source->MayHaveAnalysis(0, analysis.keys[2].file_position));
}

TEST_F(FileSource, ApplicationMayAskForTheIndexWhenItIsToldOfIt) {
  WriteGroups({2, 2});
  struct Application {
    std::shared_ptr<ISource> source;
    std::vector<int> told;
    uint32_t size = 0;
  } application = {source, {}, 0};
  source->RegisterFileIndexCB(
      [](void*, int result, void* user) {
        auto* is = static_cast<Application*>(user);
        is->told.push_back(result);
        // Calls back into the source from its own notice, so the source must not hold a lock here
        // that GetRefValue needs.
        is->source->GetRefValue(nullptr, &is->size);
      },
      &application);
  int channels;
  ASSERT_EQ(source->OpenFile(path.c_str(), &channels), MP_OK);
  _MP_MEDIA_INFO_ before = {};
  source->GetMediaInfo(&before);
  analysis.Notify("Index revise!!");
  EXPECT_FALSE(source->HasFileIndex());
  EXPECT_EQ(source->SetPosition(MP_POS_RATIO, Ratio(0.5f)), MP_OK);  // and the index may still come
  analysis.Notify("Index createdone!!");
  _MP_MEDIA_INFO_ after = {};
  source->GetMediaInfo(&after);
  // The fake counts 500 frames. What was handed out before has to keep its old value, as the
  // application may still be reading it.
  EXPECT_EQ(after.video[0]->last_frame, 500u);
  EXPECT_EQ(before.video[0]->last_frame, kNotCounted);
  EXPECT_EQ(application.told, (std::vector<int>{static_cast<int>(MP_E_END_OF_DATA), 0}));
  EXPECT_EQ(application.size, 2 * 44u);

  // Closing waits for a notice that is on its way.
  std::thread index([&] { analysis.Notify("Index createdone!!"); });
  // Joins in the middle of Close, before the callback is forgotten. If Close held a lock that the
  // notice needs, this would never return.
  analysis.on_release = [&] { index.join(); };
  source->Close();
  application.source.reset();
}

TEST_F(FileSource, SendsTheFrameThatASmartKeyFrameNeeds) {
  video.flags = 4;
  const std::string reference = FakeStage::Unit("reference");
  Write(std::string(40, '.') + reference + FakeStage::Unit("a") + FakeStage::Unit("b"));
  // "#9:reference" takes 12 bytes, so the second key frame lies at 52, and its distance of 12
  // leads back to the reference at 40.
  const uint32_t at = 40 + static_cast<uint32_t>(reference.size());
  analysis.AddKey(40, 0, 0);
  // It announces more than the file holds.
  analysis.AddKey(at, 40, 1, 0x600000 << 8 | 1, static_cast<uint32_t>(reference.size()));
  ASSERT_EQ(Open(), MP_OK);
  ASSERT_EQ(source->SetPosition(MP_POS_FRAME, Number(1)), MP_OK);
  ASSERT_EQ(source->SendBigIFrame(), MP_OK);
  EXPECT_EQ(stage.units.at(0), "reference");
  // One that needs none has nothing to send.
  stage.units.clear();
  ASSERT_EQ(source->SetPosition(MP_POS_FRAME, Number(0)), MP_OK);
  EXPECT_EQ(source->SendBigIFrame(), MP_OK);
  EXPECT_TRUE(stage.units.empty());
}

}  // namespace
