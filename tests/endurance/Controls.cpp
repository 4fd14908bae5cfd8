/*
 * Drives a player port with randomly chosen calls and counts what comes of them. UseAControl draws
 * one entry of a table and counts it when its call returns non-zero; the registered callbacks read
 * the end of the data they pass on, count their kind and then call g_on_callback. Decoded and
 * displayed pictures also go through Recognise, which looks up their checksum among the expected
 * ones and counts the codec. ReportReach and ReportCodecs print the counters and return false when
 * a required one is still zero. The counters are atomic, and those by codec lie in memory shared
 * with child processes.
 */
#include "tests/endurance/Controls.h"

#include <Zelvoctl.h>
#include <sys/mman.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdio>
#include <map>

#include "tests/endurance/Watchdog.h"
#include "tests/writers/PacketList.h"

namespace {

constexpr unsigned kNoGroup = 0xFFFFFFFF;

// In a buffer of just the size that is asked for.
int Snapshot(int port, bool jpeg, bool whole) {
  int width = 0, height = 0;
  Zelvo_GetPictureSize(port, &width, &height);
  // The product is formed in 64 bits and the result capped at 16 MiB, so an odd picture size can't
  // ask for a huge buffer. For 352 by 288 there are 101376 samples: 152064 bytes for JPEG, 405558
  // for BMP with its 54 bytes of headers.
  const uint64_t samples = uint64_t{static_cast<unsigned>(width)} * static_cast<unsigned>(height);
  const auto size = static_cast<unsigned>(std::min<uint64_t>(jpeg ? samples * 3 / 2 : samples * 4 + 54, 16 << 20));
  std::vector<uint8_t> buffer(size);
  unsigned written = 0;
  if (whole) return (jpeg ? Zelvo_GetJPEG : Zelvo_GetBMP)(port, buffer.data(), size, &written);
  const _MP_RECT_ rect{16, 16, 143, 111};
  CROP_PIC_INFO part{buffer.data(), 0, size, 0, 0, 0, &rect};
  return (jpeg ? Zelvo_GetCropJPEG : Zelvo_GetCropBMP)(port, &part);
}

// Only the last answer decides the result; the values of the other calls are dropped. Frame number
// 0 still counts as obeyed, a negative one does not.
int Ask(int port) {
  ZELVO_SYSTEM_TIME time;
  FRAME_POS key;
  Zelvo_GetSystemTime(port, &time);
  Zelvo_GetNextKeyFramePos(port, 5, 1, &key);
  Zelvo_GetFileTime(port);
  Zelvo_GetSourceBufferRemain(port);
  Zelvo_GetPlayPos(port);
  return Zelvo_GetCurrentFrameNum(port) >= 0;
}

int TakeIndex(int port) {
  std::vector<uint8_t> index(1 << 14);
  // Passed by address, and holds the room in the buffer, 16384 bytes, when the call begins.
  auto size = static_cast<unsigned>(index.size());
  return Zelvo_GetRefValue(port, index.data(), &size);
}

struct Control {
  const char* name;
  int (*use)(int port, Random& random);
  std::atomic<long> obeyed = 0;
};
// The lambda captures nothing, so it converts to the plain function pointer in Control. The call
// can therefore use only port, random and globals, and a comma in it must stand inside
// parentheses, or the macro would see a third argument.
#define CONTROL(name, call)                                                     \
  {                                                                             \
    name, [](int port, [[maybe_unused]] Random& random) -> int { return call; } \
  }
// In "stop" the order of the conditions matters: nothing is stopped unless the first draw says so,
// and playing starts again only after a stop that worked, unless the last draw leaves the port
// stopped. Each entry needs a real chance to return non-zero, because ReportReach fails on one
// that never did.
Control g_controls[] = {
    CONTROL("play", Zelvo_Play(port, nullptr)),
    CONTROL("stop", random.OneIn(3) && Zelvo_Stop(port) && (random.OneIn(4) || Zelvo_Play(port, nullptr))),
    CONTROL("pause", Zelvo_Pause(port, random.Below(2))),
    CONTROL("faster", Zelvo_Fast(port)),
    CONTROL("slower", Zelvo_Slow(port)),
    CONTROL("normal speed", Zelvo_SpeedNormal(port)),
    CONTROL("seek by ratio", Zelvo_SetPlayPos(port, static_cast<float>(random.Below(21)) / 20)),
    CONTROL("seek by time", Zelvo_SetPlayedTimeEx(port, random.Below(random.OneIn(2) ? 600 : 2100))),
    CONTROL("seek by number", Zelvo_SetCurrentFrameNum(port, random.Below(random.OneIn(2) ? 15 : 52))),
    CONTROL("step", Zelvo_OneByOne(port)),
    CONTROL("step back", Zelvo_OneByOneBack(port)),
    CONTROL("reverse", Zelvo_ReversePlay(port)),
    CONTROL("refresh", Zelvo_RefreshPlay(port)),
    CONTROL("reset", Zelvo_ResetBuffer(port, 1 + random.Below(4))),
    CONTROL("snapshot", Snapshot(port, random.OneIn(2), random.OneIn(2))),
    CONTROL("sound", (random.OneIn(2) ? Zelvo_PlaySound : Zelvo_PlaySoundShare)(port)),
    CONTROL("silence", random.OneIn(2) ? Zelvo_StopSound() : Zelvo_StopSoundShare(port)),
    CONTROL("group", Zelvo_SetSycGroup(port, random.OneIn(3) ? kNoGroup : random.Below(2))),
    CONTROL("frame type", Zelvo_SetDecodeFrameType(port, random.OneIn(2) ? 0 : random.Below(7))),
    CONTROL("leave out", Zelvo_ThrowBFrameNum(port, random.Below(3))),
    CONTROL("ask", Ask(port)),
    CONTROL("index", TakeIndex(port)),
};

// The values index both g_came and kKindNames, so a new kind goes before kKinds and its name at
// the same place in the list. kDecode, kDisplay and kData each gather more than one callback.
// kThreaded is no callback: Recognise counts it for pictures of large material.
enum Kind {
  kIndex,
  kEnd,
  kDecode,
  kDisplay,
  kLowBuffer,
  kEncryption,
  kSize,
  kData,
  kTrouble,
  kDraw,
  kThreaded,
  kKinds
};
constexpr const char* kKindNames[] = {"index", "end",  "decode",  "display", "low buffer",        "encryption",
                                      "size",  "data", "trouble", "draw",    "H.265 from threads"};
std::atomic<long> g_came[kKinds];

void Came(Kind kind, int port, const void* data = nullptr, size_t size = 0) {
  // The read is volatile so that it can't be optimised away: a size that reaches into unmapped
  // memory then crashes here. Null or empty data is counted without being touched.
  if (data && size > 0) static_cast<void>(static_cast<const volatile char*>(data)[size - 1]);
  g_came[kind].fetch_add(1, std::memory_order_relaxed);
  g_on_callback(port);
}

using RightPictures = std::array<std::atomic<long>, std::size(kCodecs)>;
// A shared anonymous mapping stays common to a process and the children it forks, where an
// ordinary global would be copied and the children's counts lost. It is made during static
// initialisation, before main can fork.
RightPictures& g_right = *new (
    mmap(nullptr, sizeof(RightPictures), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0)) RightPictures;

// Both decode registrations use this function and so share one count.
void OnFrame(int port, char* data, int size, FRAME_INFO*, void*, int) {
  Recognise(data, static_cast<size_t>(size));
  Came(kDecode, port, data, static_cast<size_t>(size));
}

}  // namespace

void UseAControl(int port, Random& random) {
  Control& control = random.Pick(g_controls);
  const Watched watched(control.name);
  // A refusal is no error here, it just stays uncounted. The watch lasts to the end of the
  // function and so spans the call.
  if (control.use(port, random)) control.obeyed.fetch_add(1, std::memory_order_relaxed);
}

void ChooseOptions(int port, Random& random) {
  const Watched watched("options");
  // Each setting has its own draw, so a port may get none, some or all of them.
  if (random.OneIn(3)) Zelvo_SetDisplayBuf(port, random.OneIn(2) ? 1 : 15);
  if (random.OneIn(4)) Zelvo_SetDisplayMode(port, 0);
  if (random.OneIn(4)) Zelvo_SkipErrorData(port, static_cast<int>(random.Below(2)));
  if (random.OneIn(4)) Zelvo_CheckDiscontinuousFrameNum(port, static_cast<int>(random.Below(2)));
  if (random.OneIn(2)) Zelvo_PlaySoundShare(port);
}

void RegisterIndexCallback(int port) {
  WATCH(Zelvo_SetFileRefCallBack(
      port, [](int called, void*) { Came(kIndex, called); }, nullptr));
}

void RegisterDecodeCallback(int port) {
  WATCH(Zelvo_SetDecCallBackEx(port, OnFrame, nullptr, 0));
}

void RegisterSomeCallbacks(int port, Random& random) {
  // None of these lambdas captures anything, so they become plain function pointers that stay
  // valid after this function returns. The port comes from the callback's own arguments.
  const auto end = [](int called, void*) { Came(kEnd, called); };
  const auto display = [](DISPLAY_INFO* picture) {
    Recognise(picture->buffer, picture->size);
    Came(kDisplay, picture->port, picture->buffer, picture->size);
  };
  // Counts as kDisplay too, but touches only the extra data and recognises no picture.
  const auto inner = [](DISPLAY_INFOEX* picture) {
    Came(kDisplay, picture->port, picture->extra, picture->extra_length);
  };
  const auto low = [](int called, unsigned, void*, void*) { Came(kLowBuffer, called); };
  const auto encryption = [](int called, ENCRYPT_INFO*, void*, int) { Came(kEncryption, called); };
  const auto size = [](int called, void*) { Came(kSize, called); };
  const auto data = [](int called, AdditionDataInfo* info, void*) { Came(kData, called, info->data, info->length); };
  const auto mark = [](int called, WATERMARK_INFO* info, void*) { Came(kData, called, info->data, info->length); };
  const auto trouble = [](int called, RunTimeInfo*, void*) { Came(kTrouble, called); };
  const auto draw = [](int called, void*, void*) { Came(kDraw, called); };

  const Watched watched("registering");
  if (random.OneIn(2)) Zelvo_SetFileEndCallback(port, end, nullptr);
  if (random.OneIn(2)) RegisterDecodeCallback(port);
  if (random.OneIn(8)) Zelvo_SetDecCallBack(port, OnFrame);
  if (random.OneIn(2)) Zelvo_SetDisplayCallBackEx(port, display, nullptr);
  if (random.OneIn(4)) Zelvo_SetDisplayInnerCB(port, inner, nullptr);
  if (random.OneIn(2)) Zelvo_SetSourceBufCallBack(port, 5000, low, nullptr, nullptr);
  if (!random.OneIn(4)) Zelvo_SetEncryptTypeCallBack(port, random.Below(2), encryption, nullptr);
  if (random.OneIn(2)) Zelvo_SetEncTypeChangeCallBack(port, size, nullptr);
  if (random.OneIn(2)) Zelvo_SetCheckWatermarkCallBack(port, mark, nullptr);
  if (random.OneIn(2)) Zelvo_RegisterDrawFun(port, draw, nullptr);
  // Each type is drawn separately, though all share one function and one count. The same numbers
  // occur among the record kinds that Analysis writes into the streams.
  for (const unsigned type : {6, 7, 9, 16, 17, 257, 259, 2049}) {
    if (random.OneIn(2)) Zelvo_SetAdditionDataCallBack(port, type, data, nullptr);
  }
  for (int stage = 0; stage < 4; ++stage) {
    if (!random.OneIn(4)) Zelvo_SetRunTimeInfoCallBackEx(port, stage, trouble, nullptr);
  }
}

bool ReportReach() {
  bool is_reached = true;
  std::printf("obeyed:");
  for (const Control& control : g_controls) {
    std::printf(" %s %ld;", control.name, control.obeyed.load());
    // Only noted, without leaving the loop, so that the report is printed in full even after a
    // failure.
    is_reached &= control.obeyed > 0;
  }
  std::printf("\ncallbacks:");
  for (int kind = 0; kind < kKinds; ++kind) {
    std::printf(" %s %ld;", kKindNames[kind], g_came[kind].load());
    is_reached &= g_came[kind] > 0 || kind == kDraw;  // only in windows
  }
  std::printf(is_reached ? "\n" : "\none of them was never reached: too short a run, or a fault\n");
  return is_reached;
}

// By what it holds: a port may still be giving pictures of the recording before.
void Recognise(const void* picture, size_t size) {
  // Built once, on the first call, even when several threads arrive together. The pointers stay
  // valid because AllMaterial keeps its list in a static. Where materials share a checksum, the
  // last in the list wins and its codec gets the count.
  static const auto known = [] {
    std::map<uint32_t, const Material*> by_checksum;
    for (const Material& material : AllMaterial()) {
      for (const uint32_t checksum : material.pictures) by_checksum[checksum] = &material;
    }
    return by_checksum;
  }();
  // Anything above 3110400 bytes, a 1920 by 1080 picture at 12 bits a pixel, is passed over
  // without a checksum.
  if (!picture || size > 1920 * 1080 * 3 / 2) return;
  const auto found = known.find(writers::SumOf({static_cast<const uint8_t*>(picture), size}).checksum);
  // An unknown picture is not reported as wrong; it only adds nothing.
  if (found == known.end()) return;
  const Material& material = *found->second;
  // The position in kCodecs is also the index into g_right. A material's codec must be listed
  // there, or the index would lie one past the end.
  const auto codec = std::ranges::find(kCodecs, material.codec, &NamedCodec::number) - kCodecs;
  g_right[static_cast<size_t>(codec)].fetch_add(1, std::memory_order_relaxed);
  if (material.is_large) g_came[kThreaded].fetch_add(1, std::memory_order_relaxed);
}

// What a child process adds after this call is missing from the report.
bool ReportCodecs() {
  std::printf("right pictures:");
  for (size_t i = 0; i < g_right.size(); ++i) std::printf(" %s %ld;", kCodecs[i].name, g_right[i].load());
  const bool is_reached = std::ranges::all_of(g_right, [](const auto& count) { return count > 0; });
  std::printf(is_reached ? "\n" : "\na codec gave none: too short a run, or a fault\n");
  return is_reached;
}
