/*
 * Drives the source made by CreateStreamSource with pushed records and checks what reaches the
 * splitter in FakeStage. A header opens the stream, InputData fills the buffer and OutputData lets
 * the splitter take from it, on one thread or on several. MP_E_NEED_MORE_DATA says that more may
 * come, MP_E_DATA_USED_UP that the end was pushed and no whole unit is left. The last test asks
 * IsDataWaiting directly, with the bytes of several formats.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <random>
#include <thread>

#include "common/MediaHeader.h"
#include "src/WorkModule/Source/WaitingData.h"
#include "tests/work_source/FakeStage.h"

namespace {

// Zeros but for the magic, the format in byte 8 and the video codec in bytes 10 and 11, low byte
// first. Only the low byte of the format is written.
std::string Header(uint16_t system_format, const char* magic = "IMRZ", uint16_t video = kCodecH264) {
  std::string header(40, '\0');
  header.replace(0, 4, magic);
  header[8] = static_cast<char>(system_format);
  header[10] = static_cast<char>(video);
  header[11] = static_cast<char>(video >> 8);
  return header;
}

// The record points into the string and copies nothing, so the string has to live until the call
// is over. A header goes in with kind 0, data with kind 1.
_MP_STREAM_DATA_ Record(const std::string& bytes, uint32_t kind = 1) {
  return {kind, static_cast<uint32_t>(bytes.size()), reinterpret_cast<uint8_t*>(const_cast<char*>(bytes.data()))};
}

class StreamSource : public testing::Test {
 public:
  uint32_t Open(const std::string& header) {
    const _MP_STREAM_DATA_ record = Record(header, 0);
    int channels = 0;
    return source->OpenStream(&record, &channels);
  }
  uint32_t Push(const std::string& bytes) {
    const _MP_STREAM_DATA_ record = Record(bytes);
    return source->InputData(&record, 0);
  }
  uint32_t End() {
    // This length without any data marks the end of the stream.
    const _MP_STREAM_DATA_ end = {1, 0xFFFFFFFF, nullptr};
    return source->InputData(&end, 0);
  }

  FakeStage stage{60000};
  std::shared_ptr<ISource> source = CreateStreamSource(&stage, 0, 0);
};

TEST_F(StreamSource, SaysWhichHeadersItPlays) {
  // Static, because a lambda that captures something wouldn't convert to the plain function
  // pointer of the callback.
  static int reports;
  reports = 0;
  source->RegisterRunTimeInfoCB(
      [](void*, const MP_RUNTIME_INFO* info, void*, int) { reports += info->flag == 1 && info->reason == 2; }, nullptr);
  struct Case {
    std::string header;
    uint32_t result;
    uint32_t format;
    int reported;
  };
  // A report is not the same as a refusal: MP4 and the video codec 7 are reported and still open,
  // while a header of 39 bytes is refused without a report. With "4MRZ" the format becomes
  // kFormatOwn, whatever the header has in byte 8.
  const Case cases[] = {
      {Header(kFormatOwn), MP_OK, kFormatOwn, 0},
      {Header(kFormatMp4), MP_OK, kFormatMp4, 1},
      {Header(kFormatOwn, "IMRZ", 7), MP_OK, kFormatOwn, 1},
      {Header(kFormatTransportStream, "4MRZ"), MP_OK, kFormatOwn, 0},
      {Header(kFormatOwn, "JUNK"), MP_E_NOT_SUPPORTED, 0, 1},
      // Its splitter would open what is pushed as a path.
      {Header(kFormatAvi), MP_E_NOT_SUPPORTED, 0, 1},
      {Header(kFormatOwn).substr(1), MP_E_PARAMETER, 0, 0},
  };
  for (const Case& c : cases) {
    stage.format = 0;
    reports = 0;
    EXPECT_EQ(Open(c.header), c.result) << c.header;
    EXPECT_EQ(stage.format, c.format) << c.header;
    EXPECT_EQ(reports, c.reported) << c.header;
  }
}

TEST_F(StreamSource, DescribesTheOlderHeadersToo) {
  std::string header = Header(kFormatOwn, "4MRZ");
  // Numbers have their low byte first: 0x40 and 0x1F make 0x1F40, which is 8000 Hz. The video is
  // expected to be kCodecMpeg4 although Header wrote kCodecH264, so an older header's bytes 10 and
  // 11 don't decide it.
  header[20] = 2;
  header[22] = 16;
  header[24] = 0x40;
  header[25] = 0x1F;
  header[32] = 0x11;
  header[33] = 0x71;
  ASSERT_EQ(Open(header), MP_OK);
  _MP_MEDIA_INFO_ info = {};
  ASSERT_EQ(source->GetMediaInfo(&info), MP_OK);
  EXPECT_EQ(info.video[0]->format, kCodecMpeg4);
  const _MP_AUDIO_DESC_& audio = *info.audio[0];
  EXPECT_EQ(audio.format, kCodecG711A);
  EXPECT_EQ(audio.channels, 2);
  EXPECT_EQ(audio.bits_per_sample, 16);
  EXPECT_EQ(audio.sample_rate, 8000u);
}

TEST_F(StreamSource, SplitterGetsTheHeaderThenAllThatWasPushed) {
  const std::string header = Header(kFormatRtp);
  ASSERT_EQ(Open(header), MP_OK);
  ASSERT_EQ(Push("packet"), MP_OK);
  std::vector<std::string> got;
  stage.output = [&](std::string_view data, uint32_t* left) {
    got.emplace_back(data);
    *left = 0;
    return MP_OK;
  };
  EXPECT_EQ(source->OutputData(0), MP_OK);
  // Every record is preceded by its length in four bytes, low byte first: 0x28 for the 40 bytes of
  // the header, 6 for "packet". One call of OutputData shows the splitter the header alone and
  // then both together.
  const std::string framed = std::string("\x28\0\0\0", 4) + header;
  EXPECT_EQ(got, (std::vector{framed, framed + std::string("\6\0\0\0packet", 10)}));
  // A stream that is opened again begins again.
  ASSERT_EQ(Open(header), MP_OK);
  source->OutputData(0);
  EXPECT_EQ(got.at(2), framed);
}

TEST_F(StreamSource, GrowsForAUnitThatIsLargerThanItsBuffer) {
  ASSERT_EQ(Open(Header(kFormatOwn)), MP_OK);
  const std::string large(500000, 'x');
  const std::string bytes = FakeStage::Unit("small") + FakeStage::Unit(large) + FakeStage::Unit("last");
  for (size_t at = 0; at < bytes.size();) {
    const std::string chunk = bytes.substr(at, 4000);
    // A refused chunk is not lost: the position stays, and the same bytes are pushed again once
    // OutputData has taken something or made the buffer larger.
    if (Push(chunk) == MP_OK) {
      at += chunk.size();
    } else {
      ASSERT_NE(source->OutputData(0), MP_E_ORDER);
    }
  }
  while (source->OutputData(0) == MP_OK) {
  }
  EXPECT_EQ(stage.units, (std::vector<std::string>{"small", large, "last"}));
}

// After a seek nothing is in the way of what was refused before it.
TEST_F(StreamSource, DoesNotGrowForWhatWasDropped) {
  ASSERT_EQ(Open(Header(kFormatOwn)), MP_OK);
  while (Push(FakeStage::Unit("old")) == MP_OK) continue;
  // The last push was refused for want of room. Clearing has to forget that too, or the next
  // OutputData would enlarge an empty buffer.
  ASSERT_EQ(source->ClearBuffer(0), MP_OK);
  EXPECT_EQ(source->OutputData(0), MP_E_NEED_MORE_DATA);
  uint32_t capacity = 0;
  ASSERT_EQ(source->GetBufferValue(MP_BUFFER_SOURCE, &capacity), MP_OK);
  EXPECT_EQ(capacity, 60000u);
}

TEST_F(StreamSource, EndsWhenAllThatIsWholeWasTaken) {
  ASSERT_EQ(Open(Header(kFormatOwn)), MP_OK);
  // The length of the second unit is damaged, the third one plays.
  ASSERT_EQ(Push(FakeStage::Unit("one") + "#999:two" + FakeStage::Unit("three") + "#7:cut"), MP_OK);
  ASSERT_EQ(End(), MP_OK);
  // The first call takes "one". The second gets past the unit that claims 999 bytes, as no more
  // can come, and takes "three". The cut unit at the end yields nothing, however often it is asked
  // for.
  EXPECT_EQ(source->OutputData(0), MP_OK);
  EXPECT_EQ(source->OutputData(0), MP_OK);
  EXPECT_EQ(source->OutputData(0), MP_E_DATA_USED_UP);
  EXPECT_EQ(source->OutputData(0), MP_E_DATA_USED_UP);
  EXPECT_EQ(stage.units, (std::vector<std::string>{"one", "three"}));
  // It was the end of what a seek drops.
  ASSERT_EQ(source->ClearBuffer(0), MP_OK);
  EXPECT_EQ(source->OutputData(0), MP_E_NEED_MORE_DATA);
}

TEST_F(StreamSource, GoesOnWhenMoreComesAfterItsEnd) {
  ASSERT_EQ(Open(Header(kFormatOwn)), MP_OK);
  ASSERT_EQ(End(), MP_OK);
  EXPECT_EQ(source->OutputData(0), MP_E_DATA_USED_UP);
  const std::string unit = FakeStage::Unit("more");
  // New data take back the end, so half a unit makes the source wait again instead of reporting
  // that all is used up.
  ASSERT_EQ(Push(unit.substr(0, 4)), MP_OK);
  EXPECT_EQ(source->OutputData(0), MP_E_NEED_MORE_DATA);
  ASSERT_EQ(Push(unit.substr(4)), MP_OK);
  EXPECT_EQ(source->OutputData(0), MP_OK);
  EXPECT_EQ(stage.units, std::vector<std::string>{"more"});
}

TEST_F(StreamSource, AsksForMoreDataOnceWhenLittleIsLeft) {
  ASSERT_EQ(Open(Header(kFormatOwn)), MP_OK);
  struct Application {
    StreamSource* test;
    int calls = 0;
    unsigned long waiting = 0;
  } application = {this};
  // The application may push from another thread and wait for it.
  source->RegisterSourceBufCB(
      1000,
      [](void*, unsigned long waiting, void* user) {
        auto* asked = static_cast<Application*>(user);
        ++asked->calls;
        asked->waiting = waiting;
        std::thread([=] { asked->test->Push(FakeStage::Unit("more")); }).join();
      },
      &application);
  // The buffer is empty, so the source asks first, and the unit pushed during the callback is
  // taken in the same call.
  EXPECT_EQ(source->OutputData(0), MP_OK);
  EXPECT_EQ(stage.units, (std::vector<std::string>{"more"}));
  source->OutputData(0);
  EXPECT_EQ(application.calls, 1);
  // Without this the source stays silent, as the call before has shown.
  source->ResetSourceBufFlag(0);
  source->OutputData(0);
  EXPECT_EQ(application.calls, 2);
  // The beginning of a unit counts for nothing, however long it is: its rest wouldn't come.
  source->ResetSourceBufFlag(0);
  ASSERT_EQ(Push("#5000:" + std::string(2000, 'x')), MP_OK);
  // 2006 bytes are waiting, more than the limit of 1000, so this call doesn't ask yet. It takes
  // the splitter's failure to show that they hold no whole unit, and the next call asks.
  source->OutputData(0);
  EXPECT_EQ(application.calls, 2);
  source->OutputData(0);
  EXPECT_EQ(application.calls, 3);
  EXPECT_GT(application.waiting, 2000u);
}

TEST_F(StreamSource, TakesDataWhileTheSplitterWorks) {
  ASSERT_EQ(Open(Header(kFormatOwn)), MP_OK);
  std::vector<std::string> sent;
  std::string bytes;
  std::mt19937 random(1);
  for (int i = 0; i < 3000; ++i) {
    sent.push_back(std::string(random() % 3000, static_cast<char>('a' + i % 26)));
    bytes += FakeStage::Unit(sent.back());
  }
  std::atomic<bool> pushed = false;
  // The generator was used by the main thread before and is used only here from now on, so it
  // needs no lock. Chunks of 1 to 8000 bytes cut the units anywhere, even inside their length.
  std::thread application([&] {
    for (size_t at = 0; at < bytes.size();) {
      const std::string chunk = bytes.substr(at, random() % 8000 + 1);
      if (Push(chunk) == MP_OK) at += chunk.size();
    }
    End();
    pushed = true;
  });
  // Changes the capacity while the two other threads push and take, which must neither lose nor
  // reorder a byte.
  std::thread settings([&] {
    for (uint32_t i = 0; !pushed; ++i) {
      source->SetBufferValue(MP_BUFFER_SOURCE, 60000 + i * 1000);  // a smaller one may lose data
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
  });
  while (source->OutputData(0) != MP_E_DATA_USED_UP) {
  }
  application.join();
  settings.join();
  EXPECT_TRUE(stage.units == sent);
}

// A group header of 48 bytes, a block header of 20 and the data. The announced length is separate
// from the real size, so that a case can promise more than it holds. The number of blocks and the
// length are written as one byte.
std::string Group(uint32_t blocks, uint16_t block_type, uint32_t length, size_t data) {
  std::string group(48 + 20 + data, '\0');
  group[0] = 1;
  group[13] = 0x10;
  group[16] = static_cast<char>(blocks);
  group[17] = 0x10;
  group[24] = 1;
  group[25] = 0x10;
  group[48] = static_cast<char>(block_type);
  group[49] = static_cast<char>(block_type >> 8);
  group[64] = static_cast<char>(length);
  return group;
}

TEST(WaitingData, CountsOnlyWholeUnits) {
  struct Case {
    uint32_t format;
    std::string data;
    bool waiting;
  };
  // The first packet announces 3 bytes behind its 6, so it is whole at 9. The low three bits of
  // 0xF9 announce one stuffing byte, so the pack header is whole at 15 and not at 14. The sizes
  // are given because the strings contain zeros.
  const std::string pes("\0\0\1\xE0\0\3abc", 9);
  const std::string pack("\0\0\1\xBA\x44\0\4\0\4\1\0\0\3\xF9x", 15);
  const std::string packet = "\x47" + std::string(187, '\0');
  // One block of 5 bytes is whole at 48 + 20 + 5 = 73. It isn't when 6 are announced, or a second
  // block that is missing.
  const Case cases[] = {
      {kFormatOwn, Group(1, 0x1003, 5, 5), true},
      {kFormatOwn, Group(1, 0x1003, 6, 5), false},
      {kFormatOwn, Group(2, 0x1003, 5, 5), false},
      {kFormatOwn, Group(1, 0x1009, 99, 5), true},  // the splitter's business
      {kFormatOwn, std::string(47, '\0'), false},
      {kFormatOwn, std::string(48, '\0'), true},
      {kFormatProgramStream, pes, true},
      {kFormatProgramStream, pes.substr(0, 8), false},
      {kFormatProgramStream, pack, true},
      {kFormatProgramStream, pack.substr(0, 14), false},
      {kFormatProgramStream, std::string("\0\0\1\xB9\0\0", 6), false},
      {kFormatTransportStream, packet, true},
      {kFormatTransportStream, packet.substr(0, 187), false},
      {kFormatRtp, "x", true},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(IsDataWaiting(c.format, {reinterpret_cast<const uint8_t*>(c.data.data()), c.data.size()}), c.waiting)
        << c.format << ' ' << c.data.size();
  }
}

}  // namespace
