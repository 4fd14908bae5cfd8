/*
 * Tests CCycleBuf as a queue of bytes, chiefly by running random operations on it and on a plain
 * string and comparing the two after each step. Smaller tests cover what the string can't show:
 * how much data gets moved, a reset while data is borrowed, arrival times and chunks without a
 * length. Contents are read without being used up, so a check doesn't disturb the operations after
 * it.
 */
#include <gtest/gtest.h>

#include <random>
#include <string>

#include "ZR_CrossPlatformLib/ZR_Timer.h"
#include "ZelvoPlayer.h"
#include "src/ToolModule/CycleBuf.h"

namespace {

const uint8_t* Bytes(const std::string& text) {
  return reinterpret_cast<const uint8_t*>(text.data());
}

std::string Unread(CCycleBuf& buffer) {
  uint8_t* data = nullptr;
  uint32_t length = 0;
  buffer.GetData(&data, &length);
  return {reinterpret_cast<char*>(data), length};
}

TEST(CycleBuf, AgreesWithAStringOverAMillionOperations) {
  // The fixed seed repeats the same operations in each run, so a reported operation number can be
  // reproduced.
  std::mt19937 random(1);
  auto below = [&](uint32_t limit) { return static_cast<uint32_t>(random() % limit); };
  uint32_t capacity = 100;
  CCycleBuf buffer(capacity);
  std::string model;
  uint32_t prefix = 0;
  // The room left for data after its prefix, if one is switched on. With a capacity of 100 and 90
  // bytes stored, a prefix of 4 leaves 6. With 97 stored it leaves 0 instead of wrapping below
  // zero.
  auto room = [&] {
    uint32_t free = capacity - static_cast<uint32_t>(model.size());
    return free > prefix ? free - prefix : 0;
  };
  auto text = [&](uint32_t length) {
    std::string bytes(length, ' ');
    for (char& c : bytes) c = static_cast<char>(random());
    return bytes;
  };
  for (int i = 0; i < 1'000'000; ++i) {
    switch (below(20)) {
      default: {
        std::string data = text(below(40) + 1);
        bool fits = data.size() <= room();
        ASSERT_EQ(buffer.InputData(Bytes(data), static_cast<uint32_t>(data.size())), fits ? MP_OK : MP_E_NO_ROOM);
        if (!fits) break;
        // The prefix is the length in four bytes, lowest first. Chunks have at most 40 bytes, so
        // the other three are zero.
        if (prefix) model += {static_cast<char>(data.size()), 0, 0, 0};
        model += data;
        break;
      }
      case 10:
      case 11:
      case 12:
      case 13:
      case 14: {
        uint32_t used = below(60);
        buffer.SetSplittedLen(used);
        // Using up more than is stored changes nothing, not even partly.
        if (used <= model.size()) model.erase(0, used);
        break;
      }
      case 15:
      case 16: {
        uint8_t* area = nullptr;
        uint32_t size = 0;
        buffer.GetWriteBufandSize(&area, &size);
        ASSERT_EQ(size, room());
        ASSERT_EQ(area != nullptr, size != 0);
        std::string data = text(below(size + 1));
        std::copy(data.begin(), data.end(), area);
        // Data written in place gets no prefix, though the size offered above has already been
        // reduced by one. The oversized call after it must fail and leave the contents alone.
        ASSERT_EQ(buffer.SetWritedSize(static_cast<uint32_t>(data.size())), MP_OK);
        ASSERT_EQ(buffer.SetWritedSize(capacity + 1), MP_E_NO_ROOM);
        model += data;
        break;
      }
      case 17:
        prefix = below(2) * 4;
        buffer.NeedAddDataLen(prefix != 0);
        break;
      case 18:
        if (below(10) == 0) {
          buffer.Reset();
          model.clear();
        }
        break;
      case 19:
        if (below(10) != 0) break;
        capacity = 50 + below(100);
        ASSERT_EQ(buffer.UpdateBufLen(capacity), MP_OK);
        // Unread data survives a new capacity if it fits and is dropped altogether if it doesn't.
        if (model.size() > capacity) model.clear();
        break;
    }
    ASSERT_EQ(buffer.GetAvailableBufSize(), room());
    ASSERT_EQ(Unread(buffer), model) << "after operation " << i;
  }
}

TEST(CycleBuf, IsNotMovedForEveryChunkWhenKeptFull) {
  constexpr uint32_t kCapacity = 10'000;
  constexpr uint32_t kChunk = 10;
  const std::string text(kCapacity, 'x');
  CCycleBuf buffer(kCapacity);
  ASSERT_EQ(buffer.InputData(Bytes(text), kCapacity), MP_OK);
  uint32_t moved = 0;
  for (uint32_t pushed = 0; pushed < 10 * kCapacity; pushed += kChunk) {
    buffer.SetSplittedLen(kChunk);
    uint8_t *before, *after;
    uint32_t unread, all;
    buffer.GetData(&before, &unread);
    ASSERT_EQ(buffer.InputData(Bytes(text), kChunk), MP_OK);
    buffer.GetData(&after, &all);
    // The start of the data only changes here if the input moved the unread bytes. Moving them for
    // each of the 10,000 chunks would add up to 99.9 million bytes, against the 300,000 allowed
    // below.
    if (after != before) moved += unread;
  }
  EXPECT_LE(moved, 30 * kCapacity);
}

// What the reader used was of the old data.
TEST(CycleBuf, ResetUnderTheReaderKeepsAllNewData) {
  CCycleBuf buffer(100);
  ASSERT_EQ(buffer.InputData(Bytes("old data"), 8), MP_OK);
  uint8_t* data;
  uint32_t length;
  buffer.Borrow(&data, &length);
  buffer.Reset();
  ASSERT_EQ(buffer.InputData(Bytes("123456"), 6), MP_OK);
  EXPECT_FALSE(buffer.GiveBack(4));
  EXPECT_EQ(Unread(buffer), "123456");
}

TEST(CycleBuf, TellsWhenTheDataCameThatWasUsedLast) {
  CCycleBuf buffer(20);
  EXPECT_EQ(buffer.GetArrival(), 0);
  // The third chunk moves the others to the front.
  int64_t between[3];
  for (int64_t& time : between) {
    ASSERT_EQ(buffer.InputData(Bytes("12345678"), 8), MP_OK);
    // The mark lies 3 ticks after this chunk and at least 3 before the next, so the strict
    // comparisons below can't meet a tie.
    time = ZR_GetTickCount() + 3;
    while (ZR_GetTickCount() < time + 3) continue;
    // Leaves one byte of the first chunk. The third chunk then finds only 4 bytes behind the 16
    // written, but 11 free in all.
    if (&time == between) buffer.SetSplittedLen(7);
  }
  buffer.SetSplittedLen(1);
  EXPECT_LT(buffer.GetArrival(), between[0]);
  buffer.SetSplittedLen(1);
  EXPECT_GT(buffer.GetArrival(), between[0]);
  EXPECT_LT(buffer.GetArrival(), between[1]);
  // Uses the last 7 bytes of the second chunk and all 8 of the third, so the third one's arrival
  // counts.
  buffer.SetSplittedLen(15);
  EXPECT_GT(buffer.GetArrival(), between[1]);
}

TEST(CycleBuf, ChunkOfNoLengthNeedsRoomForItsPrefix) {
  CCycleBuf buffer(10);
  buffer.NeedAddDataLen(1);
  ASSERT_EQ(buffer.InputData(Bytes("123456"), 6), MP_OK);
  // Prefix and data already fill all 10 bytes, so even the bare prefix of an empty chunk doesn't
  // fit.
  EXPECT_EQ(buffer.InputData(Bytes(""), 0), MP_E_NO_ROOM);
  EXPECT_EQ(buffer.InputData(nullptr, 1), MP_E_PARAMETER);
  EXPECT_EQ(Unread(buffer), std::string("\6\0\0\0", 4) + "123456");
}

}  // namespace
