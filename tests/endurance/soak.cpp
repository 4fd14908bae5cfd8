// Players that open, play, seek, change speed, stop and close at random, while their callbacks call back and other
// threads and callbacks meddle with them.
//   soak SECONDS PLAYERS [windows]
// Ends with 0 when every call returned in time, the players still played afterwards, every codec gave right pictures,
// every control and callback was reached, and threads, descriptors and memory went back to where they began.
#include <ZelvoPlayer.h>
#include <Zelvoctl.h>

#include <array>
#include <atomic>
#include <deque>
#include <map>
#include <thread>

#include "tests/endurance/Controls.h"
#include "tests/endurance/Watchdog.h"
#include "tests/support/VirtualScreen.h"
#include "tests/writers/TemporaryFile.h"
#include "tests/zelvoctl/PortFunctions.h"

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// All players may share one processor, and a call waits for callbacks that wait their time for the port.
constexpr auto kPatience = 60s;
// Anything stronger would order the threads, and hide their races from the thread sanitizer.
constexpr auto kRelaxed = std::memory_order_relaxed;

// Player n has port n.
struct Port {
  std::atomic<int> guests;  // calls in progress; far below 0 while none are let in
  std::atomic<int> shown;
  void* window;
};
std::array<Port, 500> g_ports;
unsigned g_players;
std::map<std::string, writers::TemporaryFile> g_files;
std::atomic<long> g_calls, g_sessions, g_proofs, g_doubled;

// Every second port gets any function at all, and so is in no state that could be foretold.
bool IsWild(int port) {
  return port % 2 != 0;
}

Random& Chance() {
  thread_local Random random(std::random_device{}());
  return random;
}

void Meddle(int own_port) {
  Random& random = Chance();
  const int port = random.OneIn(4) ? static_cast<int>(random.Below(g_players)) : own_port;
  std::atomic<int>& guests = g_ports[static_cast<size_t>(port)].guests;
  if (guests.fetch_add(1, kRelaxed) >= 0) {
    g_calls.fetch_add(1, kRelaxed);
    if (IsWild(port) && random.OneIn(2)) {
      const PortFunction& function = random.Pick(kPortFunctions);
      const Watched watched(function.name);
      function.call(port);
    } else if (random.OneIn(20)) {
      RegisterSomeCallbacks(port, random);
    } else {
      UseAControl(port, random);
    }
  }
  guests.fetch_sub(1, kRelaxed);
}

void Nap(Random& random) {
  std::this_thread::sleep_for(std::chrono::milliseconds(random.Below(random.OneIn(10) ? 300 : 20)));
}

// Whatever was done to it, a file that is left in peace plays.
void ProvePlaying(int port, const Material& material) {
  constexpr int kClosed = 1 << 20;
  Port& state = g_ports[static_cast<size_t>(port)];
  state.guests -= kClosed;
  WaitUntil([&] { return state.guests == -kClosed; }, kPatience);
  {
    const Watched watched("starting anew");
    Zelvo_SetDisplayInnerCB(port, nullptr, nullptr);
    Zelvo_SetDisplayCallBackEx(
        port, [](DISPLAY_INFO* picture) { ++g_ports[static_cast<size_t>(picture->port)].shown; }, nullptr);
    Zelvo_SetDecodeFrameType(port, 0);
    if (!Zelvo_Play(port, nullptr)) Fail(material.name + " refuses to play");
    Zelvo_SetSycGroup(port, 0xFFFFFFFF);
    if (!Zelvo_SetPlayPos(port, 0)) Zelvo_Stop(port), Zelvo_Play(port, nullptr);
  }
  state.shown = 0;
  if (!WaitUntil([&] { return state.shown >= 2; }, kPatience)) Fail(material.name + " plays no more");
  ++g_proofs;
  state.guests += kClosed;
}

void PlayFile(int port, const Material& material, Random& random) {
  if (!random.OneIn(5)) RegisterIndexCallback(port);
  if (!WATCH(Zelvo_OpenFile(port, g_files.at(material.name).Path()))) return;
  WATCH(Zelvo_SetSecretKey(port, 1, kKey, 128));
  ChooseOptions(port, random);
  RegisterSomeCallbacks(port, random);
  WATCH(Zelvo_Play(port, g_ports[static_cast<size_t>(port)].window));
  for (unsigned steps = random.Below(60); steps > 0; --steps) random.OneIn(3) ? Nap(random) : Meddle(port);
  if (!IsWild(port) && !material.pictures.empty()) ProvePlaying(port, material);
}

void PlayStream(int port, const Material& first, Random& random) {
  WATCH(Zelvo_SetStreamOpenMode(port, random.Below(2)));
  if (!OpenStream(port, first, Opening::kAnyWay, random)) return;
  if (random.OneIn(2)) WATCH(Zelvo_SetSecretKey(port, 1, kKey, 128));
  ChooseOptions(port, random);
  RegisterSomeCallbacks(port, random);
  WATCH(Zelvo_Play(port, g_ports[static_cast<size_t>(port)].window));
  for (const Material* material = &first;;) {
    for (const writers::ByteString& piece : Pieces(*material, random)) {
      WATCH(Zelvo_InputData(port, piece.data(), static_cast<unsigned>(piece.size())));
      if (random.OneIn(4)) random.OneIn(2) ? Nap(random) : Meddle(port);
    }
    if (random.OneIn(2)) WATCH(Zelvo_InputData(port, nullptr, 0xFFFFFFFF));
    for (unsigned steps = random.Below(30); steps > 0; --steps) random.OneIn(2) ? Nap(random) : Meddle(port);
    // The camera is set to another coding.
    material = &PickMaterial(random, 10);
    if (!material->IsStream() || random.OneIn(2)) return;
    WATCH(Zelvo_InputData(port, material->header.data(), static_cast<unsigned>(material->header.size())));
    RegisterSomeCallbacks(port, random);
  }
}

void UseAControlByHandle(void* player) {
  Random& random = Chance();
  const std::function<unsigned()> controls[] = {
      [&] { return MP_MotionFlow(player, random.Below(3)); },
      [&] { return MP_Play(player); },
      [&] { return MP_Stop(player); },
      [&] { return MP_Pause(player, static_cast<int>(random.Below(2))); },
      [&] { return MP_SetPlaySpeed(player, 1 << random.Below(2)); },
      [&] { return MP_SetPlayPosition(player, MP_POS_FRAME, {.number = random.Below(24)}); },
      [&] { return MP_FrameForward(player); },
      [&] { return MP_FrameBackward(player); },
      [&] { return MP_BackPlay(player); },
      [&] { return MP_ResetBuffer(player, MP_BUFFER_VIDEO, 0); },
  };
  const Watched watched("a call by handle");
  random.Pick(controls)();
}

// Frame doubling is to be had by handle only.
void PlayDoubled(int port, Random& random) {
  const auto display = [](void* player, const _MP_FRAME_INFO_* frame, void*, int, int) {
    if (frame->time_per_frame == 20) g_doubled.fetch_add(1, kRelaxed);
    if (Chance().OneIn(4)) UseAControlByHandle(player);
  };
  void* player = nullptr;
  if (WATCH(MP_CreateHandle(&player, 0, port)) != MP_OK) Fail("no player by handle");
  MP_RegisterFileIndexCB(
      player, [](void*, int, void*) {}, nullptr);
  if (WATCH(MP_OpenFile(player, g_files.at("wide").Path())) != MP_OK) Fail("no file by handle");
  MP_SetVideoWindow(player, nullptr, 0, 0);  // without one no picture is shown
  MP_RegisterDisplayCB(player, display, nullptr, 0, 0);
  WATCH(MP_Play(player));
  WaitUntil([&] { return WATCH(MP_MotionFlow(player, 1)) == MP_OK; }, 2s);  // from the first picture on
  for (unsigned steps = random.Below(40); steps > 0; --steps) Nap(random), UseAControlByHandle(player);
  WATCH(MP_Close(player));
  WATCH(MP_DestroyHandle(player));
}

void RunPlayer(int port, Clock::time_point end) {
  for (Random& random = Chance(); Clock::now() < end; g_sessions.fetch_add(1, kRelaxed)) {
    const Material& material = PickMaterial(random, 6);
    const bool is_stream = !material.IsFile() || (material.IsStream() && random.OneIn(3));
    is_stream ? PlayStream(port, material, random) : PlayFile(port, material, random);
    if (random.OneIn(2)) WATCH(Zelvo_Stop(port));
    if (random.OneIn(2)) WATCH(Zelvo_FreePort(port));
    if (!random.OneIn(4)) is_stream ? WATCH(Zelvo_CloseStream(port)) : WATCH(Zelvo_CloseFile(port));
    if (random.OneIn(10)) PlayDoubled(port, random);
  }
}

Resources Run(Clock::duration duration) {
  std::vector<std::jthread> threads;
  for (unsigned port = 0; port < g_players; ++port) threads.emplace_back(RunPlayer, port, Clock::now() + duration);
  threads.clear();
  // The callbacks of a port that still plays make players for those that were freed.
  for (int round = 0; round < 2; ++round) {
    for (unsigned port = 0; port < g_players; ++port) WATCH(Zelvo_FreePort(static_cast<int>(port)));
  }
  // Players by handle go when the next is made.
  void* player = nullptr;
  MP_CreateHandle(&player, 0, 0);
  MP_DestroyHandle(player);
  return Resources::Now();
}

}  // namespace

int main(int argc, char** argv) {
  if (argc > 2) g_players = static_cast<unsigned>(std::atoi(argv[2]));
  if (g_players < 1 || g_players > g_ports.size()) {
    std::fprintf(stderr, "usage: soak SECONDS PLAYERS [windows]\n");
    return 2;
  }
  const std::chrono::seconds duration(std::atoi(argv[1]));
  setenv("ALSOFT_DRIVERS", "null", 1);  // takes sound at its pace, and nobody hears it
  for (unsigned i = 0; argc > 3 && i < g_players; ++i) {
    g_ports[i].window =
        VirtualScreen::Shared().Open(static_cast<int>(i % 8 * 160), static_cast<int>(i / 8 * 120), 160, 120);
  }
  for (const Material& material : AllMaterial()) g_files.try_emplace(material.name, material.bytes);
  g_on_callback = [](int port) {
    if (Chance().OneIn(4)) Meddle(port);
  };
  StartWatchdog(kPatience);
  // What is made once and kept, such as the threads of the graphics driver, is made before the count.
  WATCH(Zelvo_OpenFile(0, kRecording) && Zelvo_Play(0, g_ports[0].window) && Zelvo_FEC_Enable(0));
  const Resources before = Run(std::max<Clock::duration>(duration / 10, 3s));
  bool is_clean = Run(duration).AreBackTo(before) && g_proofs > 0 && g_doubled > 0;
  is_clean &= ReportReach();
  is_clean &= ReportCodecs();
  std::printf("%s: %ld recordings, %ld controls, %ld proofs of playing, %ld doubled pictures, longest call %s\n",
              is_clean ? "passed" : "FAILED", g_sessions.load(), g_calls.load(), g_proofs.load(), g_doubled.load(),
              LongestCall().c_str());
  return is_clean ? 0 : 1;
}
