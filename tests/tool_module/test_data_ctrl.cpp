/*
 * Drives CDataCtrl beside a model of plain containers and compares the two at each step, then goes
 * through short scenarios: its size, its search by time, commits after a clear, a change of engine
 * and two threads. Frames makes numbered frames and turns a node back into its number, or into 0
 * if something in it is off, so the tests can compare numbers alone. The numbers start at 1 to
 * keep 0 free. In surface mode a Frames object owns the bytes that the nodes point to, so it has
 * to live as long as they are looked at.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <deque>
#include <random>
#include <thread>
#include <utility>
#include <vector>

#include "src/ToolModule/DataCtrl.h"

namespace {

// A frame of the tests says who it is in its time stamp and in its bytes; a surface is known by its address.
struct Frames {
  explicit Frames(bool as_surfaces) : surfaces(as_surfaces) {}

  uint32_t Put(CDataCtrl& queue, uint32_t id) {
    // These bytes die with the call, so a queue that kept the pointer instead of a copy would fail
    // in Id. Sizes run from 1 to 200.
    std::vector<uint8_t> bytes(id % 200 + 1, static_cast<uint8_t>(id));
    RENDER_PARA frame{};
    frame.type = surfaces ? kRenderSurface : kRenderYv12;
    frame.time_stamp = id;
    frame.watermark = bytes.data();
    frame.watermark_length = id % 300;
    // A length beyond the bytes at hand is marked as not present. Number 100 has 101 bytes and a
    // watermark of 100; number 250 has 51 bytes and a length of 250, which must not be read.
    frame.watermark_present = frame.watermark_length != 0 && frame.watermark_length <= bytes.size();
    auto length = static_cast<uint32_t>(bytes.size());
    return queue.InputMainData(surfaces ? Surface(id) : bytes.data(), length, nullptr, 0, kDataVideo, &frame);
  }

  // 0 for no frame, and for one that isn't what was put.
  uint32_t Id(const DATA_NODE* node) {
    if (!node) return 0;
    uint32_t id = node->frame.time_stamp;
    bool whole = surfaces ? node->data == Surface(id)
                          : node->data_length == id % 200 + 1 &&
                                std::all_of(node->data, node->data + node->data_length,
                                            [&](uint8_t byte) { return byte == static_cast<uint8_t>(id); });
    if (node->frame.watermark_present) {
      // The pointer in the frame must lead to the node's own copy. Put marks no empty watermark as
      // present, so the index below doesn't fall under 0.
      whole = whole && node->frame.watermark == node->watermark && node->watermark_length == id % 300 &&
              node->watermark[id % 300 - 1] == static_cast<uint8_t>(id);
    }
    return whole ? id : 0;
  }

  // Numbers 1000 apart share an address, which is far more than a queue holds here at once.
  uint8_t* Surface(uint32_t id) { return &decoder[id % decoder.size()]; }

  bool surfaces;
  std::vector<uint8_t> decoder = std::vector<uint8_t>(1000);
};

class DataCtrl : public testing::TestWithParam<std::tuple<int, uint32_t>> {};

INSTANTIATE_TEST_SUITE_P(Modes, DataCtrl, testing::Combine(testing::Values(0, 1), testing::Values(0u, 1u)));

TEST_P(DataCtrl, AgreesWithDequesOverRandomOperations) {
  constexpr uint32_t kCount = 9;
  const auto [mode, engine] = GetParam();
  Frames frames(engine == 1);
  CDataCtrl queue(kCount, 64, mode, engine, 0);
  ASSERT_EQ(queue.Init(), MP_OK);

  std::deque<uint32_t> readable;
  std::deque<uint32_t> collected;  // for reverse play, not readable yet
  uint32_t just_read = 0;
  uint32_t held = 0;
  bool read_any = false;
  // A frame that was read becomes the held one when it is asked for. Until another is read, the
  // same one is given again.
  auto hold = [&] {
    if (just_read) held = std::exchange(just_read, 0);
    return held;
  };

  // A fixed seed, so that a failure can be repeated.
  std::mt19937 random(engine + 10);
  uint32_t next_id = 1;
  for (int i = 0; i < 250'000; ++i) {
    uint32_t queued = static_cast<uint32_t>(readable.size() + collected.size());
    ASSERT_EQ(queue.GetDataNodeCount(), queued);
    ASSERT_EQ(queue.GetSpareNodeCount(), kCount - queued);
    ASSERT_EQ(frames.Id(queue.GetDataNode()), readable.empty() ? 0 : readable.front()) << "after operation " << i;
    switch (random() % 32) {
      default:
        // Half of the draws put and 10 of 32 read, so the queue often runs full. A refused number
        // isn't used again, so a frame stored in spite of the refusal would stand out.
        ASSERT_EQ(frames.Put(queue, next_id), queued == kCount ? MP_E_NO_ROOM : MP_OK);
        if (queued < kCount) (mode ? collected : readable).push_back(next_id);
        ++next_id;
        break;
      case 16 ... 25:
        ASSERT_EQ(queue.CommitRead(), readable.empty() ? 0 : 1);
        if (readable.empty()) break;
        just_read = readable.front();
        read_any = true;
        readable.pop_front();
        break;
      case 26:
      case 27:
        ASSERT_EQ(frames.Id(queue.GetHangDataNode()), read_any ? hold() : 0);
        break;
      case 28:
        ASSERT_EQ(queue.SwitchHT(), mode);
        // What was collected becomes readable backwards, behind what is there already: 1 readable
        // and 2, 3, 4 collected give 1, 4, 3, 2. In mode 0 nothing is collected and nothing
        // changes.
        readable.insert(readable.end(), collected.rbegin(), collected.rend());
        collected.clear();
        break;
      case 29:
        queue.ThrowHalfData();
        // Readable frames are spared. Of fewer than four collected ones the first stays, otherwise
        // the first of each full pair: 1 to 5 leave 1 and 3.
        if (collected.size() < 4) {
          collected.resize(std::min<size_t>(collected.size(), 1));
        } else {
          for (size_t k = 0; k < collected.size() / 2; ++k) collected[k] = collected[2 * k];
          collected.resize(collected.size() / 2);
        }
        break;
      case 30:
        if (random() % 8 == 0) {
          queue.ClearBufferList();
          // A clear doesn't take the frame that was read last. If nobody has asked for it yet, it
          // becomes the held one now.
          hold();
          readable.clear();
          collected.clear();
        } else {
          std::vector<uint32_t> walk;
          for (auto* node = queue.GetHeadDataNode(); node; node = queue.GetNextDataNode())
            walk.push_back(frames.Id(node));
          std::vector<uint32_t> expected(readable.begin(), readable.end());
          // The walk gives collected frames in the order of their arrival, not in that of their
          // later play.
          expected.insert(expected.end(), collected.begin(), collected.end());
          ASSERT_EQ(walk, expected);
        }
        break;
      case 31:
        queue.ClearHandNode();
        // just_read stays: a frame that was read but not yet asked for outlives this call, and the
        // next question gives it.
        held = 0;
        break;
    }
  }
}

TEST(DataCtrlSize, FollowsTheCount) {
  // A count of 400 is taken, while 0 and 401 fall back to 9.
  for (auto [count, fits] : {std::pair{3u, 3u}, {0u, 9u}, {400u, 400u}, {401u, 9u}}) {
    CDataCtrl queue(count, 1, 0, 0, 0);
    EXPECT_EQ(queue.GetEleCount(), 0xFFFFFFFF);
    ASSERT_EQ(queue.Init(), MP_OK);
    EXPECT_EQ(queue.GetEleCount(), fits);
  }
  EXPECT_EQ(CDataCtrl(3, 0, 0, 0, 0).Init(), MP_E_PARAMETER);
}

TEST(DataCtrlSearch, FindsTheNearestFrame) {
  Frames frames(false);
  CDataCtrl queue(5, 64, 0, 0, 0);
  DATA_NODE* found = nullptr;
  EXPECT_EQ(queue.FindDataNodeByTime(1, &found, 0), MP_E_NOT_READY);
  for (uint32_t time : {100, 200, 300}) ASSERT_EQ(frames.Put(queue, time), MP_OK);
  // A time before the first frame gives the last one, so 50 finds 300 and not 100. Behind the last
  // frame the distance counts: 1300 is 1000 away and still finds 300, 1400 finds nothing.
  struct {
    uint32_t time, nearest, same;
  } cases[] = {{190, 200, 0}, {300, 300, 300}, {100, 100, 100}, {50, 300, 0}, {1300, 300, 0}, {1400, 0, 0}};
  for (auto [time, nearest, same] : cases) {
    found = nullptr;
    EXPECT_EQ(queue.FindDataNodeByTime(time, &found, 0), nearest ? MP_OK : MP_E_NOT_FOUND);
    EXPECT_EQ(frames.Id(found), nearest) << time;
    found = nullptr;
    EXPECT_EQ(queue.FindDataNodeBySameTime(time, &found), same ? MP_OK : MP_E_NOT_FOUND);
    EXPECT_EQ(frames.Id(found), same) << time;
  }
}

// Between taking a node and committing it, another thread may clear the queue.
TEST(DataCtrl, CommitsAfterAClearChangeNothing) {
  Frames frames(false);
  CDataCtrl queue(2, 64, 0, 0, 0);
  ASSERT_EQ(frames.Put(queue, 1), MP_OK);
  ASSERT_TRUE(queue.GetDataNode());
  DATA_NODE* writing = queue.GetSpareNode();
  writing->data_length = 5;
  queue.ClearBufferList();
  // Both nodes were taken before the clear, so neither commit may count. The two puts that follow
  // fill the queue of two, which shows that no slot was lost.
  EXPECT_EQ(queue.CommitRead(), 0);
  EXPECT_EQ(queue.CommitWrite(), 0);
  for (uint32_t id : {2, 3}) ASSERT_EQ(frames.Put(queue, id), MP_OK);
  EXPECT_EQ(frames.Id(queue.GetDataNode()), 2u);
  ASSERT_EQ(queue.CommitRead(), 1);
  ASSERT_EQ(frames.Put(queue, 4), MP_OK);
  EXPECT_EQ(queue.CommitWrite(), 0) << "a full queue, the frame read last in its free slot";
  EXPECT_EQ(frames.Id(queue.GetDataNode()), 3u);
}

TEST(DataCtrl, ChangesItsDecodeEngineWhileFilled) {
  Frames copies(false), surfaces(true);
  CDataCtrl queue(4, 64, 0, 0, 0);
  for (uint32_t round = 0; round < 3; ++round) {
    for (Frames* frames : {&copies, &surfaces}) {
      // From the second pass on the queue still holds frames 2 to 4 of the other kind, and the
      // change must drop them.
      queue.SetDecodeEngine(frames->surfaces);
      EXPECT_EQ(queue.GetDataNode(), nullptr);
      for (uint32_t id = 1; id <= 4; ++id) ASSERT_EQ(frames->Put(queue, id), MP_OK);
      ASSERT_EQ(queue.CommitRead(), 1);
      EXPECT_EQ(frames->Id(queue.GetHangDataNode()), 1u);
      EXPECT_EQ(frames->Id(queue.GetDataNode()), 2u);
    }
  }
}

TEST(DataCtrl, PassesFramesFromThreadToThread) {
  constexpr uint32_t kFrames = 20'000;
  Frames frames(false);
  CDataCtrl queue(5, 64, 0, 0, 0);
  std::thread writer([&] {
    for (uint32_t id = 1; id <= kFrames;) {
      if (frames.Put(queue, id) == MP_OK) {
        ++id;
      } else {
        std::this_thread::yield();
      }
    }
  });
  uint32_t expected = 1;
  while (expected <= kFrames) {
    DATA_NODE* node = queue.GetDataNode();
    if (!node) {
      std::this_thread::yield();
      continue;
    }
    // EXPECT and not ASSERT: to return from here would destroy a thread that is not joined, which
    // ends the process. The node is looked at before CommitRead gives it up.
    EXPECT_EQ(frames.Id(node), expected++);
    queue.CommitRead();
  }
  writer.join();
}

}  // namespace
