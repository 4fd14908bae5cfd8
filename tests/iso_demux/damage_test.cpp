/*
 * Feeds damaged copies of real files to both ways of demuxing, from a file and by pushing. Nothing
 * is compared: a test passes if Play comes back. Two of the tests alter bytes from the index on,
 * the third cuts the file.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>

#include "tests/iso_demux/Demuxer.h"
#include "tests/iso_demux/IsoWriter.h"
#include "tests/writers/ElementaryStream.h"

// Under the sanitizers these find whatever trusts a number of the file.

namespace {

using writers::ByteString;
using writers::TemporaryFile;

void Play(const ByteString& bytes) {
  const TemporaryFile file(bytes);
  IsoDemuxer from_file(file.Path());
  from_file.ReadAll();
  if (from_file.Read(kIsoByTime, 300)) from_file.Read();
  IsoDemuxer().Push(bytes);
}

class Damage : public testing::TestWithParam<const char*> {
 protected:
  const ByteString good_ = writers::ReadFile(std::string(TEST_DATA_DIR "/iso/") + GetParam());
  // Most of the numbers lie behind it.
  const size_t index_ = std::string_view(reinterpret_cast<const char*>(good_.data()), good_.size()).find("moov") - 4;
};

TEST_P(Damage, AnyBoxMayLieAboutItsSize) {
  const auto is_letter = [](uint8_t byte) { return byte >= 'a' && byte <= 'z'; };
  // Four lower-case letters pass for a box type, and the 4 bytes in front of them for its size.
  // There 0 means up to the end of the file, 1 a 64-bit size behind the type, and 8 an empty box.
  for (size_t at = index_; at + 8 <= std::min(good_.size(), index_ + 3000); ++at) {
    if (!std::all_of(&good_[at + 4], &good_[at + 8], is_letter)) continue;
    for (const uint32_t size : {0u, 1u, 8u, 20u, 0xFFFFFFFFu}) {
      const ByteString lie = ByteString().Big(size, 4);
      ByteString bytes = good_;
      std::copy(lie.begin(), lie.end(), &bytes[at]);
      Play(bytes);
    }
  }
}

TEST_P(Damage, AFileMayEndAnywhere) {
  for (size_t size = 0; size < good_.size(); size += 61) Play(ByteString(good_.begin(), good_.begin() + size));
}

TEST_P(Damage, AnyBytesMayBeWrong) {
  // The fixed seed gives the same damage each time, so that a failure can be repeated.
  std::mt19937 random(1);
  for (int run = 0; run < 500; ++run) {
    ByteString bytes = good_;
    for (int i = 0; i < 3; ++i) {
      bytes[index_ + random() % std::min<size_t>(good_.size() - index_, 3000)] = static_cast<uint8_t>(random());
    }
    Play(bytes);
  }
}

INSTANTIATE_TEST_SUITE_P(Files, Damage,
                         testing::Values("h264.mp4", "start.mp4", "h265.mp4", "mpeg4.mp4", "alaw.mov",
                                         "fragments.mp4"));

}  // namespace
