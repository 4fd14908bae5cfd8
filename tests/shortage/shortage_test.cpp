// Short plays in which each allocation fails in its turn.
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <string_view>

#include "common/MediaTypes.h"
#include "tests/player/Camera.h"
#include "tests/player/Clips.h"
#include "tests/shortage/FailingMemory.h"
#include "tests/writers/TemporaryFile.h"

namespace {

using writers::ByteString;

struct Case {
  // Files but the last kind are hurried, and have no sound then.
  enum Way { kFile, kShownFile, kHeardFile, kStream };

  const char* name;  // a file of the test data, or a clip
  Way way;
  unsigned container = 0;  // for a clip
  // The failing range then has no end, so each call from the chosen one on fails until Relieve.
  bool lasting = false;    // memory doesn't come back
};

// GoogleTest finds this by its name and prints the parameter with it.
void PrintTo(const Case& c, std::ostream* out) {
  *out << c.name << " " << c.way << " " << c.container << " " << c.lasting;
}

// An application that allocates nothing itself.
class Play {
 public:
  // The data is read and written to the file here, before the test calls Fail, so these
  // allocations are neither numbered nor made to fail.
  explicit Play(const Case& c) : way_(c.way), pieces_(PiecesOf(c)), file_(pieces_[0]) {}

  // What the application knows afterwards.
  struct Outcome {
    // The library's error code where the play didn't start, else 0.
    unsigned refusal = 0;
    bool ended = false;
    bool told = false;
    size_t pictures = 0;  // hashes
    size_t sound = 0;
  };

  // One Play serves for many runs, so what the callbacks wrote in the last one is reset first.
  Outcome Run() {
    ended_ = told_ = false;
    pictures_ = sound_ = 0;
    int port;
    // Without a port there is none to ask for an error, so this counts as a lack of memory.
    if (!Zelvo_GetPort(&port)) return {.refusal = ZELVO_MEMORY_ERROR};
    const bool started = Start(port);
    // Asked while the port still exists.
    const unsigned refusal = started ? 0 : Zelvo_GetLastError(port);
    if (started) WaitFor([this] { return ended_.load(); });
    // The test compares Blocks() around Run, so the port has to be given back in here.
    Zelvo_FreePort(port);
    return {refusal, ended_, told_, pictures_, sound_};
  }

 private:
  static std::vector<ByteString> PiecesOf(const Case& c) {
    if (c.container == 0) return {writers::ReadFile(std::string(TEST_DATA_DIR "/") + c.name)};
    Video video = std::ranges::find(Clips(), std::string_view(c.name), &Clip::name)->Read();
    // The test plays once for each allocation, so fewer frames also mean fewer runs.
    video.frames.resize(7);
    if (c.container == Clip::kOwn) return {Record(".own", video)};
    if (c.container == Clip::kProgram) return {HeaderFor("video.aac.ps").Add(Record("video.aac.ps", video))};
    const Camera camera = Camera::Of(video, c.container == Clip::kRtp ? Camera::kRtp : Camera::kTransport);
    if (c.container != Clip::kRtp) return {camera.File()};
    // Only the first piece goes into file_, here the header alone, so a case with kRtp has to be a
    // kStream.
    std::vector<ByteString> pieces = camera.Pieces();
    pieces.insert(pieces.begin(), camera.Header());
    return pieces;
  }

  static void Take(std::atomic<size_t>& hash, const void* data, size_t size) {
    // The order counts: parts with hashes 2 and 3 give 31 * 2 + 3 = 65, the other way round 31 * 3
    // + 2 = 95.
    hash = 31 * hash + std::hash<std::string_view>()({static_cast<const char*>(data), size});
  }

  bool IsHurried() const { return way_ == Case::kFile || way_ == Case::kShownFile; }

  // Where there is any.
  bool SwitchSoundOn(int port) const {
    // An order error is taken to mean that there is no sound. Any other one, such as a lack of
    // memory, makes Start fail.
    return IsHurried() || Zelvo_PlaySoundShare(port) || Zelvo_GetLastError(port) == ZELVO_ORDER_ERROR;
  }

  bool Open(int port) {
    if (way_ != Case::kStream) {
      return Zelvo_SetFileRefCallBack(
                 port, [](int, void*) {}, nullptr) &&
             Zelvo_OpenFile(port, file_.Path());
    }
    // Only the header is handed over here. Start feeds what follows it once Zelvo_Play has
    // succeeded.
    return Zelvo_SetStreamOpenMode(port, ZELVO_STREAM_LIVE) &&
           Zelvo_OpenStream(port, pieces_[0].data(), kMediaHeaderSize, 1 << 20) && Zelvo_SetDisplayBuf(port, 1);
  }

  bool Start(int port) {
    const auto on_frame = [](int, char* data, int size, FRAME_INFO* frame, void* user, int) {
      constexpr uint32_t kSound = 101;
      Play& play = *static_cast<Play*>(user);
      Take(frame->type == kSound ? play.sound_ : play.pictures_, data, static_cast<size_t>(size));
    };
    const auto on_trouble = [](int, RunTimeInfo* info, void* user) {
      if (info->reason == ZELVO_REASON_NO_MEMORY) static_cast<Play*>(user)->told_ = true;
    };
    const auto on_end = [](int, void* user) { static_cast<Play*>(user)->ended_ = true; };
    // The chain ends at the first call that fails, so the error that Run reads belongs to that
    // call. The callbacks are set before Zelvo_Play, so that they miss nothing of the play.
    if (!Open(port) || !Zelvo_SetFileEndCallback(port, on_end, this) ||
        !Zelvo_SetRunTimeInfoCallBackEx(port, ZELVO_STAGE_DECODER, on_trouble, this) ||

        !(way_ == Case::kShownFile ? Zelvo_SetDecCallBackExMend(port, on_frame, nullptr, 0, this)
                                   : Zelvo_SetDecCallBackMend(port, on_frame, this)) ||
        !SwitchSoundOn(port) || !Zelvo_Play(port, nullptr)) {
      return false;
    }
    if (IsHurried()) return Zelvo_Fast(port) && Zelvo_Fast(port) && Zelvo_Fast(port) && Zelvo_Fast(port);
    if (way_ == Case::kHeardFile) return true;
    for (const ByteString& piece : pieces_) {
      // Open has already passed the header at the start of the first piece. A piece that holds
      // nothing else is skipped.
      const auto data = std::span(piece).subspan(&piece == &pieces_[0] ? kMediaHeaderSize : 0);
      if (!data.empty() && !Zelvo_InputData(port, data.data(), static_cast<unsigned>(data.size()))) return false;
    }
    return Zelvo_InputData(port, nullptr, 0xFFFFFFFF);
  }

  const Case::Way way_;
  // Has to stay before file_, which is initialized from its first piece.
  const std::vector<ByteString> pieces_;
  const writers::TemporaryFile file_;
  std::atomic<bool> ended_;
  std::atomic<bool> told_;
  std::atomic<size_t> pictures_;
  std::atomic<size_t> sound_;
};

class Shortage : public testing::TestWithParam<Case> {};

// An undisturbed run gives the hashes to compare with. Then run n lets allocation n fail, and must
// either be refused for lack of memory, report that lack while playing, or deliver the same
// pictures and sound as the undisturbed one.
TEST_P(Shortage, NothingAbortsHangsLeaksOrIsLostUntold) {
  Play play(GetParam());
  const Play::Outcome whole = play.Run();
  ASSERT_TRUE(whole.ended && !whole.told && whole.pictures != 0) << whole.refusal;
  ASSERT_TRUE(whole.sound != 0 || GetParam().way != Case::kHeardFile);

  int refused = 0;
  int told = 0;
  int64_t call = 0;
  // If a play makes 500 allocations, calls 0 to 499 fail in turn. Call 500 is never reached, so
  // Relieve returns false and that run is the last.
  for (bool reached = true; reached; ++call) {
    // Taken after the undisturbed run, so blocks that the library keeps from its first use don't
    // count as leaks.
    const int64_t blocks = failing_memory::Blocks();
    failing_memory::Fail(call, GetParam().lasting ? INT64_MAX : call);
    const Play::Outcome outcome = play.Run();
    // Has to come before the checks: their messages allocate too, and would fail in a lasting
    // shortage.
    reached = failing_memory::Relieve();
    EXPECT_EQ(failing_memory::Blocks(), blocks) << "call " << call;
    if (outcome.refusal != 0) {
      EXPECT_EQ(outcome.refusal, unsigned{ZELVO_MEMORY_ERROR}) << "call " << call;
      ++refused;
      continue;
    }
    ASSERT_TRUE(outcome.ended) << "call " << call;
    told += outcome.told;
    // Pictures or sound may be missing after a reported shortage, so there is nothing to compare.
    if (outcome.told) continue;
    EXPECT_EQ(outcome.pictures, whole.pictures) << "call " << call;
    EXPECT_EQ(outcome.sound, whole.sound) << "call " << call;
  }
  // Shows that the failures struck both the start and the running play. Otherwise the loop could
  // pass without having tested one of them.
  EXPECT_GT(refused, 0);
  EXPECT_GT(told, 0);
}

using enum Case::Way;

const Case kCases[] = {
    {"iso/mpeg4.mp4", kFile},
    {"iso/mpeg4.mp4", kFile, 0, true},
    {"iso/h265.mp4", kShownFile},
    {"avi/gaps.avi", kFile},
    {"hostile/threads_h264.mp4", kHeardFile},
    {"hostile/threads_h265.mp4", kFile},
    {"open.264", kShownFile, Clip::kProgram},
    {"open.264", kStream, Clip::kProgram, true},
    {"open.264", kStream, Clip::kProgram},
    {"groups.rec", kFile, Clip::kOwn},
    {"flat.mjpeg", kStream, Clip::kOwn},
    {"fields.m2v", kFile, Clip::kTransport},
    {"plain.svac", kStream, Clip::kTransport},
    {"open.265", kStream, Clip::kRtp},
};
INSTANTIATE_TEST_SUITE_P(, Shortage, testing::ValuesIn(kCases));

}  // namespace
