/*
 * Checks BitWindow against BitReader on random data, and a code table on a short stream made by
 * hand.
 */
#include "codecs/support/vlc.h"

#include <gtest/gtest.h>

#include "codecs/support/bit_window.h"
#include "common/BitReader.h"
#include "tests/support/kernel_check.h"

namespace {

TEST(BitWindow, ReadsWhatTheBitReaderReadsUpToTheEndAndBeyond) {
  kernel_check::Random random(1);
  for (size_t size = 0; size < 40; ++size) {
    std::vector<uint8_t> data(size);
    random.samples(data.data(), size);
    zelvo::BitReader reader(data);
    reader.Skip(random.in(0, 20));
    // Both start at the same bit, which for short data may already lie behind the end.
    BitWindow window(data, reader.Position());
    while (reader.Position() < 8 * size + 200) {
      window.Refill();
      // One Refill is good for kBits bits. left counts them down, and the first count that doesn't
      // fit ends the round and leads to the next Refill.
      for (unsigned left = BitWindow::kBits, count; (count = random.in(0, 32)) <= left; left -= count) {
        ASSERT_EQ(window.Read(count), reader.Read(count));
        ASSERT_EQ(window.Position(), reader.Position());
        ASSERT_EQ(window.Ok(), reader.Ok());
      }
    }
  }
}

constexpr vlc::Code kCodes[] = {{"1", 7}, {"011", -2}, {"0100", 3}, {"0101 01", 4}, {"0000 0001", 5}};

TEST(Vlc, ReadsShortAndLongCodesAndLeavesWhatIsNone) {
  const uint8_t data[] = {0b1'011'0100, 0b010101'00, 0b000001'01, 0b0100'0000};
  BitWindow bits(data);
  for (int value : {7, -2, 3, 4, 5, vlc::kInvalid}) EXPECT_EQ((vlc::Table<kCodes, 3>::Read(bits)), value);
  // The five codes take 1 + 3 + 4 + 6 + 8 = 22 bits. The rest starts with 010100, which is no
  // code, and the failed read must not move the position.
  EXPECT_EQ(bits.Position(), 22u);
}

}  // namespace
