/*
 * Plays sample AVI files through AviDemuxer and compares the chunks with packet lists stored
 * beside the files. Seeking is checked against a plain read from start to end. The Changed tests
 * patch bytes of one good file in memory, write the copy to a temporary file and check that it is
 * refused, or that it still plays as the good one does. Patch positions come from searching for
 * the four-letter chunk names, so they follow the layout of the file.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>

#include "common/ByteReader.h"
#include "common/MediaTypes.h"
#include "tests/avi_demux/Demuxer.h"
#include "tests/writers/ElementaryStream.h"
#include "tests/writers/PacketList.h"
#include "tests/writers/TemporaryFile.h"

namespace {

using writers::ByteString;
using writers::PacketList;
using writers::SumOf;
using writers::TemporaryFile;

const std::string kData = TEST_DATA_DIR "/avi/";

struct File {
  const char* name;
  uint32_t video;
  uint32_t frame_rate;
  uint32_t audio = 0;
  uint32_t channels = 0;
  uint32_t sample_rate = 0;
};
void PrintTo(const File& file, std::ostream* out) {
  *out << file.name;
}

// Walks the chunks of one codec in step with the packets of the list, where stream 0 is the video
// and stream 1 the sound. The final count matters: without it, chunks missing at the end would go
// unnoticed.
void ExpectChunks(const std::vector<AviChunk>& chunks, const File& file, uint32_t codec) {
  const PacketList list(kData + file.name + ".txt");
  const auto& packets = list.streams[codec == file.video ? 0 : 1];
  size_t next = 0;
  for (const AviChunk& chunk : chunks) {
    // An empty chunk repeats the picture.
    if (chunk.info.codec != codec || chunk.data.empty()) continue;
    SCOPED_TRACE(next);
    ASSERT_LT(next, packets.size());
    std::span<const uint8_t> data = chunk.data;
    if (codec == kCodecAac) {
      // The 13 bits of the ADTS frame length include the 7 header bytes. For 300 bytes the three
      // parts are 0, 37 and 4, and 37 << 3 | 4 = 300. The list has packets without this header, so
      // it is cut off before the sum is taken.
      EXPECT_EQ(((data[3] & 3u) << 11 | data[4] << 3 | data[5] >> 5), data.size());
      EXPECT_EQ(data[3] >> 6, static_cast<int>(file.channels));
      // These are ADTS indices of the sample rate: 3 stands for 48000 and 8 for 16000.
      EXPECT_EQ(data[2] >> 2 & 15, file.sample_rate == 48000 ? 3 : 8);
      data = data.subspan(7);
    }
    EXPECT_EQ(SumOf(data), packets[next].data);
    // Chunks of G.711 don't tell how long they are.
    if (codec != kCodecG711A) {
      // The tolerance of 1 lets the two sides round a time differently.
      EXPECT_NEAR(chunk.info.time, packets[next].time, 1);
    }
    ++next;
  }
  EXPECT_EQ(next, packets.size());
}

class Files : public testing::TestWithParam<File> {};

TEST_P(Files, GiveThePacketsThatFfmpegSees) {
  const File& file = GetParam();
  AviDemuxer demuxer((kData + file.name).c_str());
  const auto& chunks = demuxer.ReadAll();
  ASSERT_FALSE(chunks.empty());
  ExpectChunks(chunks, file, file.video);
  if (file.audio) ExpectChunks(chunks, file, file.audio);
  // The addresses tell which chunk is the last one, so the loop must go by reference. The end flag
  // has to be set on that chunk and on no other.
  for (const AviChunk& chunk : chunks) EXPECT_EQ(chunk.info.end, &chunk == &chunks.back() ? 1u : 0u);
  EXPECT_EQ(demuxer.Result(), kAviNoFrame);
  const _AVIDEMUX_PARAM_& info = demuxer.Info();
  EXPECT_EQ(info.width, 176u);
  EXPECT_EQ(info.height, 144u);
  EXPECT_EQ(info.frame_rate, file.frame_rate);
  EXPECT_EQ(info.channels, file.channels);
  EXPECT_EQ(info.sample_rate, file.sample_rate);
}

// A file without sound leaves the last three fields at 0: the sound check is skipped, and the
// demultiplexer must report 0 channels and a sample rate of 0.
INSTANTIATE_TEST_SUITE_P(Muxer, Files,
                         testing::Values(File{"h264.avi", kAviH264, 25, kCodecAac, 1, 16000},
                                         File{"xvid.avi", kAviMpeg4, 29, kCodecAac, 2, 48000},
                                         File{"alaw.avi", kAviH264, 25, kCodecG711A, 1, 8000},
                                         File{"gaps.avi", kAviH264, 25},
                                         File{"mjpeg.avi", kAviMjpeg, 25, kAviMp3, 1, 44100}));

TEST(Seek, GivesTheFrameAskedForAndWhatFollowsIt) {
  AviDemuxer demuxer((kData + "xvid.avi").c_str());
  // This has to be a copy: each Read below appends to the demuxer's own vector, which may move its
  // elements.
  const std::vector<AviChunk> all = demuxer.ReadAll();
  for (const AviChunk& chunk : all) {
    if (chunk.info.codec != kAviMpeg4) continue;
    const uint32_t number = chunk.info.video_frame_number;
    // Every picture is sought twice, by its number and by its time, and both must lead to the same
    // chunk.
    for (const auto& [locate, target] : {std::pair{kAviByNumber, number}, {kAviByTime, chunk.info.time}}) {
      ASSERT_TRUE(demuxer.Read(locate, target));
      EXPECT_EQ(demuxer.Chunks().back().data, chunk.data) << number;
      EXPECT_EQ(demuxer.Info().time, chunk.info.time);
      // Nothing follows the last chunk, so the step to the next one is left out there. Elsewhere
      // the plain Read proves that a seek also moves the position for reading on.
      if (&chunk == &all.back()) continue;
      ASSERT_TRUE(demuxer.Read());
      EXPECT_EQ(demuxer.Chunks().back().data, (&chunk)[1].data);
      EXPECT_EQ(demuxer.Info().time, (&chunk)[1].info.time);
    }
  }
  // A number behind the last picture counts as no frame, while an unknown way of locating is a
  // wrong parameter.
  EXPECT_FALSE(demuxer.Read(kAviByNumber, 10000));
  EXPECT_EQ(demuxer.Result(), kAviNoFrame);
  EXPECT_FALSE(demuxer.Read(3));
  EXPECT_EQ(demuxer.Result(), kAviParameter);
}

class Changed : public testing::Test {
 protected:
  // Where the number-th text of that kind stands.
  size_t Find(const char* text, int number = 0) const {
    auto at = good_.begin();
    for (;; ++at) {
      // Compares exactly four characters. After a hit that isn't the wanted one the loop steps one
      // byte on, so the same place isn't found again. Counting starts at 0, and the text must
      // occur more than number times.
      at = std::search(at, good_.end(), text, text + 4);
      if (number-- == 0) return static_cast<size_t>(at - good_.begin());
    }
  }
  // Overwrites bytes in a copy and keeps the length, so all other offsets stay valid. The bytes
  // must fit between at and the end.
  ByteString With(size_t at, const ByteString& bytes) const {
    ByteString file = good_;
    std::copy(bytes.begin(), bytes.end(), &file[at]);
    return file;
  }

  const ByteString good_ = writers::ReadFile(kData + "h264.avi");
};

TEST_F(Changed, FilesThatCannotPlayAreRefused) {
  // Chunk data starts 8 bytes behind the name, after name and size: strf + 8 is the format tag of
  // the sound, and avih + 32 is the stream count at offset 24 of that header. The last case
  // stretches the movi list to the end of the file, so that it swallows the index.
  const struct {
    ByteString file;
    uint32_t result;
  } cases[] = {
      {ByteString(good_.begin(), good_.end() - 2), kAviFileFailure},  // cut short
      {With(Find("H264"), {'x', 'v', 'i', 'd'}), kAviNotSupported},
      {With(Find("strf", 1) + 8, {1, 0}), kAviNotSupported},  // PCM
      {With(Find("idx1"), {'i', 'd', 'x', '2'}), kAviFileFailure},
      {With(Find("avih") + 32, {7}), kAviFileFailure},  // streams
      {With(Find("movi") - 4, ByteString().Little(good_.size() - Find("movi") - 4 + 4, 4)), kAviNoIndex},
  };
  for (const auto& c : cases) {
    const TemporaryFile file(c.file);
    EXPECT_EQ(AviDemuxer(file.Path()).Result(), c.result) << &c - cases;
  }
  EXPECT_EQ(AviDemuxer("/").Result(), kAviFileFailure);
  // The constructor copies no more than the path field holds, and a path of 256 characters must be
  // refused as a parameter.
  EXPECT_EQ(AviDemuxer(std::string(256, 'a').c_str()).Result(), kAviParameter);
}

// A chunk of subtitles, and one that no buffer could take.
TEST_F(Changed, ForeignAndOversizeChunksArePassedOver) {
  // The result is a reference into a temporary demuxer, so it must be copied before this statement
  // ends.
  const std::vector<AviChunk> all = AviDemuxer((kData + "h264.avi").c_str()).ReadAll();
  // An index entry takes 16 bytes: name, flags, offset and size, 4 each. So entry + 2 is the kind
  // within the name, and entry + 12 is the size.
  const size_t entries = Find("idx1") + 8;
  const size_t last = entries + 16 * (all.size() - 1);
  for (const size_t entry : {entries + 16 * 4, last}) {
    for (const ByteString& file : {With(entry + 2, {'t', 'x'}), With(entry + 12, ByteString().Little(3 << 20, 4))}) {
      const TemporaryFile on_disk(file);
      AviDemuxer demuxer(on_disk.Path());
      const auto& chunks = demuxer.ReadAll();
      ASSERT_EQ(chunks.size(), all.size() - 1);
      // When the last entry is the one passed over, the end flag must move to the chunk before it,
      // and all.size() - 2 is then the final one.
      EXPECT_EQ(chunks.back().info.end, 1u);
      EXPECT_EQ(chunks.back().data, all[all.size() - (entry == last ? 2 : 1)].data);
    }
  }
}

TEST_F(Changed, TheIndexMayCountFromTheStartOfTheFile) {
  const std::vector<AviChunk> all = AviDemuxer((kData + "h264.avi").c_str()).ReadAll();
  ByteString file = good_;
  for (size_t i = 0; i < all.size(); ++i) {
    const size_t at = Find("idx1") + 8 + 16 * i + 8;
    // The offset in the good file counts from the text movi. An offset of 4, right behind that
    // text, becomes Find("movi") + 4 when counted from the start of the file.
    const uint32_t offset = zelvo::ByteReader(std::span(good_).subspan(at)).U32Le();
    const ByteString moved = ByteString().Little(offset + Find("movi"), 4);
    std::copy(moved.begin(), moved.end(), &file[at]);
  }
  const TemporaryFile on_disk(file);
  AviDemuxer demuxer(on_disk.Path());
  ASSERT_EQ(demuxer.ReadAll().size(), all.size());
  for (size_t i = 0; i < all.size(); ++i) EXPECT_TRUE(demuxer.Chunks()[i].data == all[i].data);
}

TEST_F(Changed, TheHeadersMayCountTooFewChunks) {
  const size_t all = AviDemuxer((kData + "h264.avi").c_str()).ReadAll().size();
  // avih + 24 is the total of frames, and strh + 40 the length of each stream. With 1 and 0 in
  // them, the chunks can still be counted by the index.
  ByteString file = With(Find("avih") + 24, {1, 0, 0, 0});
  for (const int stream : {0, 1}) std::fill_n(&file[Find("strh", stream) + 40], 4, uint8_t{0});
  const TemporaryFile on_disk(file);
  EXPECT_EQ(AviDemuxer(on_disk.Path()).ReadAll().size(), all);
}

// Key frames of large pictures: here the first chunk, of sound with a header, runs over all the others.
TEST_F(Changed, TheBufferHoldsTheLargestChunk) {
  constexpr uint32_t kSize = 5 << 20;
  const size_t entry = Find("idx1") + 8;
  // The entry is patched before the insertion, which shifts the index by kSize. The zeros in front
  // of the index give the enlarged chunk real bytes to cover.
  ByteString file = With(entry + 12, ByteString().Little(kSize, 4));
  file.insert(file.begin() + static_cast<ptrdiff_t>(Find("idx1")), kSize, 0);
  // Both enclosing sizes, of the whole file and of the movi list, must grow by the same amount to
  // include the new bytes. Both lie before the insertion, so positions found in good_ still hold.
  for (const size_t at : {size_t{4}, Find("movi") - 4}) {
    const ByteString size = ByteString().Little(zelvo::ByteReader(std::span(good_).subspan(at)).U32Le() + kSize, 4);
    std::copy(size.begin(), size.end(), &file[at]);
  }
  const TemporaryFile on_disk(file);
  AviDemuxer demuxer(on_disk.Path());
  ASSERT_TRUE(demuxer.Read());
  // The 7 bytes are the header put before the sound, for which the buffer needs room as well.
  EXPECT_EQ(demuxer.Chunks().back().data.size(), kSize + 7);
}

// Other data may lie on both sides of it.
TEST_F(Changed, OnlyTheIndexIsKeptInMemory) {
  const std::vector<AviChunk> all = AviDemuxer((kData + "h264.avi").c_str()).ReadAll();
  const size_t index = Find("idx1");
  for (const size_t before : {0, 16382, 50000}) {
    constexpr size_t kBehind = 1 << 20;
    ByteString file = good_;
    file.insert(file.begin() + static_cast<ptrdiff_t>(index), before, 0);
    file.Fill(0, kBehind);
    // Only the size of the whole file is corrected. The list of media stays as it was, so the
    // inserted zeros lie between it and the index.
    const ByteString size = ByteString().Little(file.size() - 8, 4);
    std::copy(size.begin(), size.end(), &file[4]);
    const TemporaryFile on_disk(file);
    AviDemuxer demuxer(on_disk.Path());
    EXPECT_EQ(demuxer.ReadAll().size(), all.size()) << before;
    // The file has grown by more than a megabyte, but the memory asked for may exceed the rest of
    // the good file from idx1 on by less than 1000 bytes.
    EXPECT_LT(demuxer.Info().index_memory_size, good_.size() - index + 1000);
  }
}

TEST_F(Changed, AnyNumberOfTheFileMayBeWrong) {
  // Expects no particular result: it is enough that reading comes to an end and returns. The seek
  // runs only after a chunk was read, which also means that there is a handle.
  const auto play = [](const ByteString& bytes) {
    const TemporaryFile file(bytes);
    AviDemuxer demuxer(file.Path());
    if (!demuxer.ReadAll().empty()) demuxer.Read(kAviByTime, 500);
  };
  const size_t media = Find("movi");
  const size_t index = Find("idx1");
  // Goes through the headers and the first bytes of the media in steps of 4, then jumps to the
  // index. The jump needs a step that lands exactly on media + 24.
  for (size_t at = 8; at < good_.size(); at = at == media + 24 ? index : at + 4) {
    for (const uint32_t value : {0u, 1u, 0x7FFFFFFFu, 0xFFFFFFFFu}) play(With(at, ByteString().Little(value, 4)));
  }
  std::mt19937 random(1);
  for (int run = 0; run < 300; ++run) {
    // As long as it says that it is.
    ByteString cut(good_.begin(), good_.begin() + 12 + random() % (good_.size() - 12));
    // At least 12 bytes are left, so the size field at 4 exists in every cut file. The fixed seed
    // repeats the same cuts in every run.
    const ByteString size = ByteString().Little(cut.size() - 8, 4);
    std::copy(size.begin(), size.end(), &cut[4]);
    play(cut);
  }
}

}  // namespace
