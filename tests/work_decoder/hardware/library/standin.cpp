/*
 * Answers the HWD_ calls of a hardware decoder library from a script, without decoding anything.
 * The script is one global shared by all handles: a test gets it from GetScript, queues the
 * answers for frames and reads back the calls in their order. A surface is merely an address in a
 * static array, and its index there is its number.
 */
#include "tests/work_decoder/hardware/library/standin.h"

#include <mutex>

#define EXPORTED extern "C" __attribute__((visibility("default")))

static HardwareScript g_script;
static char g_decoder;
static char g_surfaces[64];
static std::mutex g_mutex;  // a player gives surfaces back on another thread

EXPORTED HardwareScript* GetScript() {
  return &g_script;
}

static int32_t Note(const char* call, int32_t answer = 1) {
  std::lock_guard lock(g_mutex);
  g_script.calls.emplace_back(call);
  return answer;
}

EXPORTED int32_t HWD_CreateHandle(void** decoder, const uint32_t* param) {
  *decoder = &g_decoder;
  g_script.calls.push_back("create " + std::to_string(param[0]) + " " + std::to_string(param[1]) + " " +
                           std::to_string(param[2]));
  return 1;
}
EXPORTED int32_t HWD_DestroyHandle(void*) {
  return Note("destroy");
}
EXPORTED int32_t HWD_DecodeFrame(void*, const uint8_t*, uint32_t, void** surface) {
  int32_t answer = 1;
  if (!g_script.answers.empty()) {
    answer = g_script.answers.front();
    g_script.answers.erase(g_script.answers.begin());
  }
  // Surfaces are lent in turn, and after 64 the first comes again. Any answer but 1 lends none and
  // leaves *surface as it was.
  if (answer == 1) *surface = &g_surfaces[g_script.lent++ % 64];
  return Note("decode", answer);
}
EXPORTED int32_t HWD_ReturnSurface(void*, void* surface) {
  g_script.returned.push_back(static_cast<int>(static_cast<char*>(surface) - g_surfaces));
  return Note("return", surface == &g_surfaces[0] ? 1 : 0);
}
EXPORTED int32_t HWD_Reset(void*) {
  return Note("reset");
}
EXPORTED int32_t HWD_SetWnd(void*, void*) {
  return Note("window");
}
EXPORTED int32_t HWD_GetCapability(const uint32_t*) {
  return Note("capability", g_script.capable);
}
#ifndef WITHOUT_SET_CONFIG
// With WITHOUT_SET_CONFIG defined the library lacks this symbol.
EXPORTED int32_t HWD_SetConfig(void*, uint32_t, void*) {
  return 1;
}
#endif
