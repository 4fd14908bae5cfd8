/*
 * Feeds CAudioPlay frames of constant sample values and reads back, through Played(), what was
 * heard. The value of a frame, its level, is its fingerprint: it shows which frame a recorded
 * sample came from, so lost, repeated or reordered frames become visible. The recording outlives a
 * single test, so a test must use levels of its own or look only behind the length found at its
 * start. Sound arrives there with a delay, which is why the tests poll before they compare. The
 * last tests check result codes and the order of calls instead of sound.
 */
#include "src/WorkModule/Renderer/AudioPlay.h"

#include <AL/al.h>
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <span>
#include <thread>
#include <utility>
#include <vector>

#include "AudioRender/AR_Render.h"
#include "tests/support/SoundFile.h"
#include "tests/support/WaitFor.h"

namespace {

using std::chrono::milliseconds;

// Set by a test and put back to zero by the next alBufferData call, so a single hand-over is
// delayed.
milliseconds g_stall;

}  // namespace

// Lets the thread lose its processor in the midst of handing a frame over.
void alBufferData(ALuint buffer, ALenum format, const ALvoid* data, ALsizei size,
                  ALsizei rate) noexcept(noexcept(alGetError())) {
  std::this_thread::sleep_for(std::exchange(g_stall, {}));
  // RTLD_NEXT finds the definition behind this one in the search order, the library's own. Calling
  // alBufferData by name here would recurse without end.
  reinterpret_cast<decltype(&alBufferData)>(dlsym(RTLD_NEXT, "alBufferData"))(buffer, format, data, size, rate);
}

namespace {

constexpr uint32_t kFrameSamples = 160;
// Levels must stay within 81 either way: 81 * 400 = 32400 still fits 16 bits, 82 * 400 = 32800
// does not.
constexpr int kLevelStep = 400;
constexpr int kEdge = 20;  // samples that fade in where a sound begins, or that resampling rounds off

class AudioPlay : public SoundFile {
 protected:
  static _WAVE_INFO_TAG Format(uint32_t rate, uint32_t time) {
    return {1, 1, rate, rate * 2, 2, 16, kFrameSamples * 2, time, 0};
  }

  uint32_t Input(int level, uint32_t rate = kRate) {
    std::vector<int16_t> samples(kFrameSamples, static_cast<int16_t>(level * kLevelStep));
    // The time stamp follows from the level, so level 53 carries 53 * 20 = 1060.
    _WAVE_INFO_TAG format = Format(rate, static_cast<uint32_t>(level) * 20);
    return play_.InputData(reinterpret_cast<uint8_t*>(samples.data()), kFrameSamples * 2, &format);
  }

  // The number of samples heard at each level, in order; silence is left out.
  static std::vector<std::pair<int, int>> Heard() {
    std::vector<std::pair<int, int>> heard;
    for (const int16_t sample : Played()) {
      // Rounds to the nearest level: 790 / 400 = 1.975 counts as level 2, and anything weaker than
      // 200 as silence.
      const int level = static_cast<int>(std::lround(sample / double{kLevelStep}));
      if (level == 0) continue;
      // Silence was skipped without ending the run, so a frame interrupted by a pause still counts
      // as one run. A frame played twice in a row gives one run of 320.
      if (heard.empty() || heard.back().first != level) heard.emplace_back(level, 0);
      ++heard.back().second;
    }
    // Newer sound systems fade out within 64 samples when they run dry: the last level holds a little longer, those
    // below follow, or all that is added to the next level.
    constexpr int kFrame = kFrameSamples;
    constexpr int kFading = 66;
    std::erase_if(heard, [](const auto& run) { return run.second <= kFading; });
    for (auto& run : heard) {
      // Runs of 94 to 226 samples count as exactly one frame. A doubled one, with 320, stays as it
      // is and fails the comparison.
      if (std::abs(run.second - kFrame) <= kFading) run.second = kFrame;
    }
    return heard;
  }

  CAudioPlay play_{nullptr};
};

TEST_F(AudioPlay, PlaysEveryFrameOnceAlsoWhenFeedingStopsForAWhile) {
  constexpr int kFrames = 50;
  ASSERT_EQ(Input(1), MP_OK);
  ASSERT_EQ(play_.SetVolume(0xFFFF), MP_OK);
  // The level advances only when its frame was taken. After MP_E_NO_ROOM the same frame is offered
  // again, once RenderData has had a chance to make room.
  for (int level = 2; level <= kFrames;) {
    const uint32_t result = Input(level);
    if (result == MP_OK) ++level;
    ASSERT_TRUE(result == MP_OK || result == MP_E_NO_ROOM);
    // The level has already been advanced, so this follows the acceptance of frame 9.
    if (result == MP_OK && level == 10) g_stall = milliseconds(500);
    play_.RenderData(0);
    std::this_thread::sleep_for(milliseconds(level == 25 ? 700 : 5));
  }
  // Starts at one so that the loop asks at least once; rendering must go on until the queue is
  // empty, or the last frames would never be heard.
  uint32_t queued = 1;
  for (uint32_t free; queued != 0;) {
    play_.RenderData(0);
    ASSERT_EQ(play_.GetNodeCount(&queued, &free), MP_OK);
    std::this_thread::sleep_for(milliseconds(5));
  }
  std::vector<std::pair<int, int>> expected;
  for (int level = 1; level <= kFrames; ++level) expected.emplace_back(level, kFrameSamples);
  // Other tests have other levels.
  const auto heard = [] {
    auto runs = Heard();
    std::erase_if(runs, [](const auto& run) { return run.first < 1 || run.first > kFrames; });
    return runs;
  };
  // Running out of tries, after about a minute, is no failure in itself; the comparison below then
  // shows what differs.
  for (int i = 0; i < 600 && heard() != expected; ++i) std::this_thread::sleep_for(milliseconds(100));
  std::this_thread::sleep_for(milliseconds(200));  // nothing comes again
  EXPECT_EQ(heard(), expected);
}

TEST_F(AudioPlay, FramesThatWaitKeepTheirRateWhenAnotherOneComes) {
  ASSERT_EQ(Input(60), MP_OK);
  ASSERT_EQ(play_.SetVolume(0xFFFF), MP_OK);
  // Comes in at twice the rate while the first frame still waits, so a rate kept for the whole
  // queue instead of by frame would spoil the first one.
  ASSERT_EQ(Input(70, 2 * kRate), MP_OK);
  const auto play = [&](int level) {
    const auto count = [&] {
      // Four levels of tolerance keep the two frames apart: 56 to 64 for the first, 66 to 74 for
      // the second. The levels up to 55 of other tests stay outside too.
      return std::ranges::count_if(
          Played(), [&](int16_t sample) { return std::abs(sample - level * kLevelStep) <= 4 * kLevelStep; });
    };
    play_.RenderData(0);
    for (int i = 0; i < 600 && count() == 0; ++i) std::this_thread::sleep_for(milliseconds(100));
    // The file is written in blocks.
    const auto written = std::filesystem::file_size(folder_ / "played");
    while (std::filesystem::file_size(folder_ / "played") == written) std::this_thread::sleep_for(milliseconds(20));
    return count();
  };
  EXPECT_NEAR(play(60), kFrameSamples, kEdge);
  // At twice the rate the 160 samples last half as long, which makes 80 in the recording.
  EXPECT_NEAR(play(70), kFrameSamples / 2, kEdge);
}

TEST_F(AudioPlay, FadesInWhereASoundBeginsAndNowhereElse) {
  constexpr uint32_t kSamples = kRate / 2;  // the second frame comes long before the first one ends
  constexpr int kLevel = 52 * kLevelStep;
  std::vector<int16_t> samples(kSamples, int16_t{kLevel});
  _WAVE_INFO_TAG format = Format(kRate, 0);
  play_.SetVolume(0xFFFF);
  play_.SyncToAudio(0);
  // What earlier tests left in the recording is skipped by its length.
  const auto before = static_cast<std::ptrdiff_t>(Played().size());
  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(play_.InputData(reinterpret_cast<uint8_t*>(samples.data()), kSamples * 2, &format), MP_OK);
  }
  const auto is_full = [](int16_t sample) { return std::abs(sample - kLevel) <= 4; };
  std::vector<int16_t> played;
  std::vector<int16_t>::iterator full;
  ASSERT_TRUE(WaitFor([&] {
    played = Played();
    full = std::find_if(played.begin() + before, played.end(), is_full);
    return played.end() - full >= int{2 * kSamples};
  }));
  constexpr int kFading = kRate / 500;
  ASSERT_GE(full - played.begin(), kFading);
  // A step may be at most 20800 / 8 = 2600, whereas a sound that begins without a fade would jump
  // by 20800 at once. The last step checked leads onto the first full sample.
  for (auto sample = full - kFading; sample != full; ++sample) EXPECT_LE(sample[1] - sample[0], kLevel / 8);
  // Spans the seam between the two frames: a second fade there would leave the narrow range of
  // is_full.
  EXPECT_TRUE(std::all_of(full, full + 2 * kSamples - kFading, is_full));
}

// The file has one channel, into which both are mixed. Taken for mono, every other sample would be silent.
TEST_F(AudioPlay, BothChannelsOfStereoAreHeard) {
  std::vector<int16_t> samples;
  // Only the first channel sounds in the first half and only the second in the other, at half the
  // strength. That makes 320 pairs of 4 bytes, the 1280 bytes given below.
  for (uint32_t i = 0; i < kFrameSamples; ++i) samples.insert(samples.end(), {-80 * kLevelStep, 0});
  for (uint32_t i = 0; i < kFrameSamples; ++i) samples.insert(samples.end(), {0, -40 * kLevelStep});
  _WAVE_INFO_TAG format = {1, 2, kRate, kRate * 4, 4, 16, kFrameSamples * 8, 0, 0};
  ASSERT_EQ(play_.InputData(reinterpret_cast<uint8_t*>(samples.data()), kFrameSamples * 8, &format), MP_OK);
  ASSERT_EQ(play_.SetVolume(0xFFFF), MP_OK);
  play_.RenderData(0);
  // No other test has levels below zero.
  const auto is_ours = [](int16_t sample) { return sample < -10 * kLevelStep; };
  for (int i = 0; i < 600 && std::ranges::count_if(Played(), is_ours) < 2 * kFrameSamples - kEdge; ++i) {
    std::this_thread::sleep_for(milliseconds(100));
  }
  const std::vector<int16_t> played = Played();
  const std::span heard(std::ranges::find_if(played, is_ours), played.end());
  ASSERT_GE(heard.size(), 2 * kFrameSamples - kEdge);
  // The strength after mixing isn't presumed: a sample from the middle of the first half is the
  // measure, and the second half must reach half of it, as 40 is to 80.
  const int left = heard[kFrameSamples / 2];
  for (size_t i = kEdge; i < kFrameSamples - kEdge; ++i) {
    ASSERT_NEAR(heard[i], left, kLevelStep) << i;
    ASSERT_NEAR(heard[kFrameSamples + i], left / 2, kLevelStep) << i;
  }
}

TEST_F(AudioPlay, WaitsToBeAskedUnlessSoundRunsFree) {
  uint32_t queued = 0, free = 0, time = 0;
  EXPECT_EQ(play_.RenderData(0), MP_E_ORDER);
  EXPECT_EQ(play_.GetNodeCount(&queued, &free), MP_E_NOT_READY);
  EXPECT_EQ(Input(53), MP_OK);
  EXPECT_EQ(play_.GetNodeCount(&queued, &free), MP_OK);
  EXPECT_EQ(queued, 1u);
  EXPECT_EQ(free, 14u);
  EXPECT_EQ(play_.GetTimeStamp(time), MP_OK);
  EXPECT_EQ(time, 1060u);
  EXPECT_EQ(play_.PushRemainData(), MP_E_END_OF_DATA);
  EXPECT_EQ(play_.PushRemainData(), MP_OK);

  // From here on a frame goes out without RenderData, so the queue is empty right after Input.
  play_.SyncToAudio(0);
  EXPECT_EQ(Input(54), MP_OK);
  EXPECT_EQ(play_.GetNodeCount(&queued, &free), MP_OK);
  EXPECT_EQ(queued, 0u);

  play_.CloseSound();
  play_.SyncToAudio(1);
  EXPECT_EQ(Input(55), MP_OK);
  EXPECT_EQ(play_.GetTimeStamp(time), MP_E_NO_ROOM) << "a closed sound queues nothing";
}

TEST_F(AudioPlay, AnOutputThatIsNotOpenHasNoData) {
  void* output = nullptr;
  uint32_t size = 0;
  EXPECT_EQ(AR_GetBufferDataSize(output, &size), kSoundNoHandle);
  ASSERT_EQ(AR_CreateHandle(&output, nullptr, 2), kSoundOk);
  // The missing size is reported although the output isn't open either, so the argument takes
  // precedence over the state.
  EXPECT_EQ(AR_GetBufferDataSize(output, nullptr), kSoundParameter);
  EXPECT_EQ(AR_GetBufferDataSize(output, &size), kSoundNotOpen);
  AR_DestroyHandle(&output);
}

TEST_F(AudioPlay, RefusesEnginesWithoutAnOutput) {
  // Engine 3 must come last: its Input creates an output, after which SetAudioEngine is refused.
  // The failing ones leave none behind, so the next engine can be set.
  const std::pair<uint32_t, uint32_t> engines[] = {
      {1, MP_E_NO_MEMORY}, {2, MP_E_NO_MEMORY}, {4, MP_E_NO_MEMORY}, {5, MP_E_PARAMETER}, {3, MP_OK}};
  for (const auto& [engine, result] : engines) {
    EXPECT_EQ(play_.SetAudioEngine(engine), MP_OK);
    EXPECT_EQ(Input(1), result) << engine;
  }
  EXPECT_EQ(play_.SetAudioEngine(1), MP_E_ORDER) << "while an output exists";
}

}  // namespace
