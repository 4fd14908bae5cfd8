/*
 * Checks the decoder's C functions themselves: what creation refuses and how much memory it asks
 * for, what the set interpreters and the frame type query report, and how decoding treats bad
 * records, busy threads, resets and destruction. Small cases use sets from Headers, the others the
 * stored streams. Most go through Player, whose callback aborts on a record it doesn't expect, so
 * tests that bypass its bookkeeping must see that no callback comes.
 */
#include <gtest/gtest.h>

#include <future>
#include <utility>

#include "codecs/support/carver.h"
#include "tests/hevc/fixtures.h"
#include "tests/hevc/headers.h"

using namespace hevc_player;

namespace {

constexpr auto kNull = static_cast<int32_t>(kCodecNullArgument);
constexpr auto kMemory = static_cast<int32_t>(kCodecMemory);
constexpr auto kBadParameter = static_cast<int32_t>(kCodecBadParameter);
const Format kSmall = {48, 32, {0, 0, 2, 0, 4}};

TEST(Creation, RefusesWhatIsOutOfRange) {
  const struct {
    // Spoils one field of a creation record that is otherwise valid, so the result can only come
    // from that field.
    void (*change)(Creation&);
    int32_t result;
  } kCases[] = {
      {[](Creation& c) { c.record.threads = 0; }, kBadParameter},
      {[](Creation& c) { c.record.threads = 9; }, kBadParameter},
      {[](Creation& c) { c.record.thread_type = 2; }, kBadParameter},
      {[](Creation& c) { c.words[0] = 33; }, kBadParameter},
      {[](Creation& c) { c.words[2] = 2; }, kBadParameter},
      {[](Creation& c) { c.words[2] = 7; }, kBadParameter},
      {[](Creation& c) { c.record.width = 0; }, kBadParameter},
      {[](Creation& c) { c.record.height = 0x80000000; }, kBadParameter},
      {[](Creation& c) { c.record.width = c.record.height = 8192; }, kBadParameter},
      {[](Creation& c) { c.record.extension = nullptr; }, kNull},
      {[](Creation& c) { c.record.buffer_sizes = nullptr; }, kNull},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(&test - kCases);
    Creation creation(kSmall, {});
    test.change(creation);
    // Starts as some non-null address, so the last check proves that a failed creation clears it.
    void* decoder = &creation;
    EXPECT_EQ(HEVCDEC_GetDecoderMemSize(&creation.record), test.result);
    EXPECT_EQ(HEVCDEC_CreateDecoder(&creation.record, &decoder), test.result);
    EXPECT_EQ(decoder, nullptr);
  }
}

TEST(Creation, NeedsEveryBufferWhole) {
  Creation creation(kSmall, {6, 1});
  ASSERT_TRUE(creation.Allocate());
  void* decoder;
  for (int i = 0; creation.sizes[i]; ++i) {
    // One byte too few must be refused, and so must a null buffer of the right size. Both are put
    // back before the next round, so just one buffer is wrong at a time.
    --creation.sizes[i];
    EXPECT_EQ(HEVCDEC_CreateDecoder(&creation.record, &decoder), kMemory);
    ++creation.sizes[i];
    void* buffer = std::exchange(creation.buffers[i], nullptr);
    EXPECT_EQ(HEVCDEC_CreateDecoder(&creation.record, &decoder), kMemory);
    creation.buffers[i] = buffer;
  }
}

TEST(Creation, AsksForABufferAThreadAndThoseOfThePictures) {
  const auto buffers = [](const Format& format, const Options& options) {
    Creation creation(format, options);
    EXPECT_EQ(HEVCDEC_GetDecoderMemSize(&creation.record), kOk);
    // Unused entries are zero, so the rest are the buffers asked for. The sums below give threads
    // first, then pictures: seven threads come to six buffers and five to four.
    return kCodecBufferCount - std::ranges::count(creation.sizes, 0u);
  };
  EXPECT_EQ(buffers(kSmall, {1}), 1 + 1);
  EXPECT_EQ(buffers(kSmall, {7, 1}), 6 + 1);
  EXPECT_EQ(buffers({1920, 1080, {0, 0, 4, 0, 6}}, {5}), 4 + 1);
  EXPECT_EQ(buffers({8192, 4352, {0, 0, 32, 1, 3}}, {8}), 8 + 41);
}

TEST(Creation, TouchesNoPicture) {
  Creation creation({1920, 1080, {0, 0, 2, 0, 4}}, {});
  ASSERT_TRUE(creation.Allocate());
  void* decoder;
  ASSERT_EQ(HEVCDEC_CreateDecoder(&creation.record, &decoder), kOk);
  HEVCDEC_WaitThreadsAndDestroy(decoder);
  ptrdiff_t touched = 0;
  for (int i = 0; creation.sizes[i]; ++i) {
    Carver::Forget(creation.buffers[i], creation.sizes[i]);
    const std::span buffer(creation.blocks[i].get(), creation.sizes[i]);
    // Allocate() filled the blocks with the pattern, so bytes that no longer hold it were written
    // by creating or destroying the decoder.
    touched += std::ssize(buffer) - std::ranges::count(buffer, kUnwritten);
  }
  // One luma plane of 1920x1080 alone has 2073600 bytes, so clearing even a single picture would
  // go far over this.
  EXPECT_LT(touched, 200000);
}

TEST(Interpreters, TellTheFormat) {
  // Word 0 is the bit depth and word 4 the logarithm of the coding tree size: more_cb 3 gives 6.
  // Margins are sent in chroma units, so 1, 2, 3, 4 come back as 2, 4, 6, 8. Margins wider than
  // the picture leave the window at zero and the result kOk.
  const struct {
    Values values;
    int32_t result;
    std::vector<uint32_t> words = {};
  } kCases[] = {
      {{{"buffering", 0}}, kOk, {8, 0, 2, 0, 4, 0, 0, 0, 0, 1}},
      {{{"buffering", 5}, {"reorder", 3}, {"depth", 1}, {"more_cb", 3}}, kOk, {9, 0, 6, 1, 6, 0, 0, 0, 0, 4}},
      {{{"listed_sets", 2}, {"listed_size", 4}, {"listed_long", 3}}, kOk, {8, 0, 9, 0, 4, 0, 0, 0, 0, 1}},
      {{{"listed_long", 32}, {"sub_layers", 6}, {"sps_id", 9}}, kOk, {8, 0, 32, 0, 4, 0, 0, 0, 0, 1}},
      {{{"crop_left", 1}, {"crop_right", 2}, {"crop_top", 3}, {"crop_bottom", 4}}, kOk, {8, 0, 3, 0, 4, 2, 4, 6, 8, 1}},
      {{{"crop_left", 0x7FFFFFFF}, {"crop_right", 2}}, kOk, {8, 0, 3, 0, 4, 0, 0, 0, 0, 1}},
      {{{"reorder", 3}}, kOk, {8, 0, 4, 0, 4, 0, 0, 0, 0, 4}},
      {{{"chroma_format", 2}}, 0},
      {{{"depth", 4}}, 0},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(&test - kCases);
    const Nal sps = Headers(test.values).Sps();
    Nal given = sps;
    Format format;
    EXPECT_EQ(format.Read(given), test.result);
    // The call must leave its input as it was, which is why a copy is passed.
    EXPECT_EQ(given, sps);
    EXPECT_EQ(format.width, test.result == kOk ? 48u : 0u);
    EXPECT_TRUE(std::equal(test.words.begin(), test.words.end(), format.words));
  }

  // The nines are there to be overwritten, so the zero expected below shows that the word was set.
  uint32_t words[2] = {9, 9};
  _VEK_VIDEO_INFORMATION_STRU info = {0, 0, words};
  const auto interpret = [&](const Nal& pps) {
    return HEVCDEC_InterpretPPS(pps.data(), static_cast<uint32_t>(pps.size()), &info);
  };
  EXPECT_EQ(interpret(Headers({{"wavefronts", 1}}).Pps()), kOk);
  EXPECT_EQ(words[1], 0u);
  EXPECT_EQ(interpret(Headers({{"pps_id", 64}}).Pps()), -11);
  EXPECT_EQ(HEVCDEC_InterpretSPS(nullptr, 0, &info), kMemory);
  EXPECT_EQ(HEVCDEC_InterpretSPS(nullptr, 0, nullptr), kNull);
}

TEST(FrameType, ComesFromBehindTheExtraBits) {
  // The extra bits stand before the slice type, so the type can be found only with the picture
  // set. The key frame brings its own; the lone slice at the end depends on the sets from the unit
  // decoded before.
  Headers headers({{"extra_bits", 3}});
  Player player(kSmall, {2}, {});
  const auto type_of = [&](const AccessUnit& unit) {
    const Bytes bytes = unit.Join();
    uint32_t type;
    const int32_t result =
        HEVCDEC_GetFrameType(player.Decoder(), bytes.data(), static_cast<uint32_t>(bytes.size()), &type);
    return result == kOk ? static_cast<int32_t>(type) : result;
  };
  EXPECT_EQ(type_of({{headers.Vps(), headers.Sps(), headers.Pps()}}), kFatal);
  EXPECT_EQ(type_of(headers.KeyFrame()), 2);
  player.Decode(headers.KeyFrame().Join());
  EXPECT_EQ(type_of({{headers.Slice(1, 1)}}), 1);
}

TEST(Decoding, ChecksTheRecord) {
  int calls = 0;
  Player player(kSmall, {}, [&](Picture&) { ++calls; });
  const auto with = [&](auto change) {
    // A changed copy goes straight to the decoder, past the player's count, so each call prepares
    // the same slot again.
    _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU record = *player.Prepare(Headers().KeyFrame().Join());
    change(record);
    return HEVCDEC_DecodeOneFrame(player.Decoder(), &record);
  };
  EXPECT_EQ(with([](auto& record) { record.frame_info = nullptr; }), kNull);
  EXPECT_EQ(with([](auto& record) { record.stream = nullptr; }), kMemory);
  EXPECT_EQ(with([](auto& record) { record.picture[0].cr += 8; }), kMemory);
  // The record is a copy, on which the player's callback would abort, so the callback is removed
  // before the first unit that gets decoded.
  HEVCDEC_SetPostDecodeCallBack(player.Decoder(), nullptr, nullptr);
  EXPECT_EQ(with([](auto&) {}), kOk);
  // The slice has 4000 bytes of data, so this leaves its header and ten of them.
  EXPECT_EQ(with([](auto& record) { record.stream_length -= 3990; }), kHevcNotAccepted);
  EXPECT_EQ(calls, 0);
}

TEST(Decoding, GivesChromaInPairs) {
  for (const char* name : {"default", "ten_bits"}) {
    const Stream stream = fixture(name);
    const size_t sample = stream.format.words[3] + 1;
    const size_t plane = stream.format.width * stream.format.height * sample / 4;
    std::string md5;
    Player player(stream.format, {.nv12 = true}, [&](Picture& picture) {
      EXPECT_EQ(picture.planes[2][0], kUnwritten);
      // Copied first, because the loop writes the separated samples back into the same plane.
      const Bytes pairs(picture.planes[1].get(), picture.planes[1].get() + 2 * plane);
      // Even samples go to plane 1 and odd ones to plane 2. With two-byte samples, byte 6 belongs
      // to sample 3, so it goes to plane 2 at offset 2.
      for (size_t i = 0; i < pairs.size(); ++i)
        picture.planes[1 + i / sample % 2][i / (2 * sample) * sample + i % sample] = pairs[i];
      md5 = Md5(picture.Cropped(stream.format));
    });
    player.Decode(stream.units[0].Join());
    EXPECT_EQ(md5, judged(name)[0]);
  }
}

TEST(FrameThreads, RefuseWhileAllAreBusy) {
  const Stream stream = fixture("default");
  std::promise<void> go;
  const std::shared_future<void> gone = go.get_future().share();
  int calls = 0;
  // Each callback waits for the promise, which keeps all four threads occupied until the test lets
  // go.
  Player player(stream.format, {4}, [&](Picture&) { gone.wait(), ++calls; });
  for (size_t i = 0; i < 4; ++i) EXPECT_EQ(player.Offer(stream.units[i].Join()), kOk);
  // The player has five records for four threads, so this unit can be prepared without touching
  // one in use.
  EXPECT_EQ(player.Offer(stream.units[4].Join()), kHevcNotAccepted);
  go.set_value();
  player.Flush();
  EXPECT_EQ(calls, 4);
  EXPECT_EQ(player.Offer(stream.units[4].Join()), kOk);
}

class Ending : public testing::TestWithParam<Options> {
 protected:
  const Stream stream_ = fixture("default");
  std::atomic<size_t> calls_ = 0;
};

TEST_P(Ending, AResetFromTheCallbackIsTheLastOne) {
  for (size_t last = 0; last < 6; ++last) {
    calls_ = 0;
    Player player(stream_.format, GetParam(), [&](Picture&) {
      // The reset comes from inside the callback with index last, so exactly last + 1 calls are
      // allowed in the end.
      if (calls_++ == last) HEVCDEC_ResetThreadsAndFinalization(player.Decoder());
    });
    // Uses Offer() because after the reset Decode() would wait forever for a unit to be taken.
    for (size_t next = 0; calls_ <= last; std::this_thread::yield())
      if (next < stream_.units.size() && player.Offer(stream_.units[next].Join()) == kOk) ++next;
    player.Flush();
    EXPECT_EQ(player.Offer(stream_.units[0].Join()), kHevcNotAccepted);
    EXPECT_EQ(calls_, last + 1);
  }
}

TEST_P(Ending, DestructionFinishesWhatWasTakenUnlessReset) {
  for (size_t count = 0; count < 12; ++count) {
    calls_ = 0;
    // Odd counts are reset, which may drop units still waiting, so fewer calls are fine; even
    // counts must get one good picture for each unit.
    const bool reset = count % 2;
    {
      Player player(stream_.format, GetParam(), [&](Picture& picture) { calls_ += picture.result == kOk; });
      for (size_t i = 0; i < count; ++i) player.Decode(stream_.units[i].Join());
      if (reset) HEVCDEC_ResetThreadsAndFinalization(player.Decoder());
    }
    // Checked after the inner scope, once the destructor has waited for the threads.
    EXPECT_TRUE(reset ? calls_ <= count : calls_ == count) << count;
  }
}

INSTANTIATE_TEST_SUITE_P(, Ending, testing::ValuesIn(kThreadModes), testing::PrintToStringParamName());

}  // namespace
