#include "bench/codec_time.h"

#include <atomic>

#include "ZR_VDecode/CodecLibraries.h"

// The linker gives the player the second in place of GetAvcLibrary.
const AvcLibrary* PlainLibrary() __asm__("__real__Z13GetAvcLibraryv");
const AvcLibrary* TimedLibrary() __asm__("__wrap__Z13GetAvcLibraryv");

namespace {

std::atomic<double> g_codec_seconds = 0;
std::atomic<POST_DECODE_CALLBACK> g_callback = nullptr;  // the same for every player
thread_local double t_callback_seconds = 0;

void TimedCallback(int32_t result, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* frame, void* decoder, int32_t slot,
                   void* user) {
  const double start = Seconds(CLOCK_THREAD_CPUTIME_ID);
  g_callback.load()(result, frame, decoder, slot, user);
  t_callback_seconds += Seconds(CLOCK_THREAD_CPUTIME_ID) - start;
}

int32_t SetCallback(void* decoder, POST_DECODE_CALLBACK callback, void* user) {
  g_callback = callback;
  return PlainLibrary()->set_callback(decoder, TimedCallback, user);
}

int32_t Decode(void* decoder, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* frame) {
  t_callback_seconds = 0;
  const double start = Seconds(CLOCK_THREAD_CPUTIME_ID);
  const int32_t result = PlainLibrary()->decode(decoder, frame);
  g_codec_seconds += Seconds(CLOCK_THREAD_CPUTIME_ID) - start - t_callback_seconds;
  return result;
}

}  // namespace

const AvcLibrary* TimedLibrary() {
  static const AvcLibrary library = [] {
    AvcLibrary timed = *PlainLibrary();
    timed.set_callback = SetCallback;
    timed.decode = Decode;
    return timed;
  }();
  return &library;
}

double Seconds(clockid_t clock) {
  timespec now;
  clock_gettime(clock, &now);
  return static_cast<double>(now.tv_sec) + static_cast<double>(now.tv_nsec) / 1e9;
}

double CodecSeconds() {
  return g_codec_seconds;
}
