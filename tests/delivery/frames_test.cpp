/*
 * Plays recordings through a Road and compares the frames at its end. Data pushed in chunks must
 * give what the file gives, playing backwards must give whole groups in reverse order, and damage
 * near the start must not harm the last pictures. Most inputs are built in memory by Recording and
 * go to the Road as a temporary file or through Play.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <random>
#include <string>

#include "tests/delivery/Road.h"
#include "tests/writers/ElementaryStream.h"
#include "tests/writers/OwnFormat.h"

namespace {

using writers::ByteString;
const std::string kData = TEST_DATA_DIR "/demux/";
// A recording starts with this many bytes of media header, which Play takes apart from the data.
constexpr size_t kHeader = 40;

// A file that is there for one test.
class TemporaryFile {
 public:
  // The process id keeps test programs that run side by side apart. Within one program the path is
  // the same each time, so only one such file may exist at a time. The stream is a temporary and
  // closes the file before the constructor ends.
  explicit TemporaryFile(const ByteString& bytes) : path(testing::TempDir() + "/delivery." + std::to_string(getpid())) {
    std::ofstream(path, std::ios::binary)
        .write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
  }
  ~TemporaryFile() { std::filesystem::remove(path); }
  const std::string path;
};

// H.264 with a piece of sound behind every picture, the same clip over and over: 24 pictures, 3 of them key frames.
ByteString Recording(int clips) {
  writers::OwnFormatWriter writer({.system_format = 1, .video_codec = 0x100, .audio_codec = 0x7111});
  const auto pictures = writers::ReadElementaryStream(kData + "h264.264");
  for (int clip = 0; clip < clips; ++clip) {
    for (const auto& picture : pictures) {
      writer.Video(picture.data, picture.type);
      // The sound is filled with the low byte of the picture's size, 232 for 1000 bytes, so pieces
      // behind pictures of different sizes can be told apart.
      writer.Audio(ByteString().Fill(static_cast<uint8_t>(picture.data.size()), 320));
    }
  }
  return writer.Bytes();
}

std::vector<Frame> Pictures(const std::vector<Frame>& frames) {
  std::vector<Frame> pictures;
  std::ranges::copy_if(frames, std::back_inserter(pictures), [](const Frame& f) { return f.channel == kChannelVideo; });
  return pictures;
}

TEST(Delivery, AFileAndChunksOfAnySizeGiveTheSameFrames) {
  struct Case {
    std::string name;
    ByteString header;
    ByteString data;
    bool header_in_file;
    size_t pictures;
  };
  const ByteString own = Recording(1);
  const Case cases[] = {
      {"own format", ByteString(own.begin(), own.begin() + kHeader), ByteString(own.begin() + kHeader, own.end()), true,
       24},
      {"transport stream", writers::WriteMediaHeader({.system_format = 3, .video_codec = 0x100}),
       writers::ReadFile(kData + "h264.ts"), false, 15},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    // The recording carries its header in the file. The transport stream has none there, and its
    // header is made only for Play.
    const TemporaryFile file(c.header_in_file ? ByteString(c.header).Add(c.data) : c.data);
    Road by_name;
    ASSERT_TRUE(by_name.OpenFile(file.path));
    const std::vector<Frame> frames = by_name.Rest();
    EXPECT_EQ(Pictures(frames).size(), c.pictures);

    for (const size_t chunk : {size_t{1}, size_t{7}, size_t{40}, size_t{188}, size_t{4096}, c.data.size()}) {
      Road pushed;
      pushed.Play(c.header, c.data, chunk);
      // Compares everything in a frame, sound, numbers and times included, and not only the
      // pictures.
      EXPECT_TRUE(pushed.Rest() == frames) << chunk;
    }
  }
}

TEST(Delivery, ReversePlayGivesEveryGroupOnceFromTheLastToTheFirst) {
  const TemporaryFile file(Recording(7));
  Road road;
  ASSERT_TRUE(road.OpenFile(file.path));
  const std::vector<Frame> forwards = Pictures(road.Rest());
  ASSERT_EQ(forwards.size(), 7 * 24u);
  std::vector<Frame> expected;
  // Builds the expected order from the back: find the last key frame, append its group forwards,
  // go on before it. Pictures 0 to 4 of the types I P P I P become 3 4 0 1 2. The first picture
  // must be a key frame, as the inner loop has no other stop.
  for (auto group_end = forwards.end(); group_end != forwards.begin();) {
    auto key = group_end - 1;
    while (key->type != kFrameI) --key;
    expected.insert(expected.end(), key, group_end);
    group_end = key;
  }
  const auto same = [&](const std::vector<Frame>& frames) {
    // Only the data is compared, not numbers or times.
    return std::ranges::equal(Pictures(frames), expected, {}, &Frame::data, &Frame::data);
  };
  EXPECT_TRUE(same(road.Reverse(MP_POS_TIME, forwards.back().time)));
  EXPECT_TRUE(same(road.Reverse(MP_POS_FRAME, forwards.back().number)));

  // The index works as well when the application brings it along.
  uint32_t size = 0;
  // The first call has no buffer and asks for the size, the second one fills the index.
  road.source.GetRefValue(nullptr, &size, 0);
  ByteString index(size);
  ASSERT_EQ(road.source.GetRefValue(index.data(), &size, 0), MP_OK);
  Road again;
  int channels = 0;
  // Opens the source directly and not through Road::OpenFile, which would wait until the source
  // has built an index of its own.
  ASSERT_EQ(again.source.OpenFile(file.path.c_str(), &channels), MP_OK);
  ASSERT_EQ(again.source.SetRefValue(index.data(), static_cast<int>(size), 0), MP_OK);
  again.Rest();
  EXPECT_TRUE(same(again.Reverse(MP_POS_TIME, forwards.back().time)));
}

// Wherever the damage is, what comes well behind it plays.
TEST(Delivery, DamageIsPassedOver) {
  const ByteString good = Recording(6);
  const ByteString header(good.begin(), good.begin() + kHeader);
  const auto clip = writers::ReadElementaryStream(kData + "h264.264");
  std::mt19937 random(1);
  for (int i = 0; i < 200; ++i) {
    ByteString damaged(good.begin() + kHeader, good.end());
    // With six equal clips, this picks a place in about the first of them. The changed bytes lie
    // within 100 behind it, and every fourth run also takes out up to 1999 bytes.
    const size_t at = random() % (damaged.size() / 6);
    for (uint32_t n = random() % 8 + 1; n > 0; --n) damaged[at + random() % 100] = static_cast<uint8_t>(random());
    if (i % 4 == 0)
      damaged.erase(damaged.begin() + static_cast<ptrdiff_t>(at),
                    damaged.begin() + static_cast<ptrdiff_t>(at + random() % 2000));
    Road road;
    road.Play(header, damaged, 4096);
    const std::vector<Frame> pictures = Pictures(road.Rest());
    // The comparison below runs backwards over a whole clip, so there must be at least that many
    // pictures.
    ASSERT_GE(pictures.size(), clip.size()) << i;
    // Matching from the end needs no knowledge of how many pictures the damage has cost: the last
    // clip has to arrive complete and unchanged.
    EXPECT_TRUE(std::equal(clip.rbegin(), clip.rend(), pictures.rbegin(), [](const auto& sent, const Frame& got) {
      return sent.data == got.data;
    })) << i;
  }
}

}  // namespace
