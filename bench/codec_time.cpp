/*
 * Measures the processor time spent in the video codecs by standing between the player and the
 * real functions. TimedInit keeps the player's callback and passes on TimedCallback in its place.
 * TimedDecode times each call and takes off what the callback used meanwhile on the same thread;
 * the rest goes into one sum for all threads, which CodecSeconds reads.
 */
#include "bench/codec_time.h"

#include <atomic>

#include "ZR_VDecode/VDecoder.h"
#include "bench/seconds.h"

// The linker gives the player the timed ones in place of ZR_VDEC_InitDecoder and ZR_VDEC_DecodeOneFrame.
decltype(ZR_VDEC_InitDecoder) PlainInit __asm__("__real_" INIT_SYMBOL);
decltype(ZR_VDEC_InitDecoder) TimedInit __asm__("__wrap_" INIT_SYMBOL);
decltype(ZR_VDEC_DecodeOneFrame) PlainDecode __asm__("__real_" DECODE_SYMBOL);
decltype(ZR_VDEC_DecodeOneFrame) TimedDecode __asm__("__wrap_" DECODE_SYMBOL);

namespace {

std::atomic<double> g_codec_seconds = 0;
std::atomic<ZR_VDEC_CALLBACK> g_callback = nullptr;  // the same for every player
// One for each thread: a callback on another thread adds to that thread's own value and takes
// nothing off here.
thread_local double t_callback_seconds = 0;

void TimedCallback(int32_t output, const _ZR_VDEC_DECODE_OUTPUT_INFO_STR_* info, void* user) {
  const double start = Seconds(CLOCK_THREAD_CPUTIME_ID);
  g_callback.load()(output, info, user);
  t_callback_seconds += Seconds(CLOCK_THREAD_CPUTIME_ID) - start;
}

}  // namespace

int32_t TimedInit(void* handle, const _ZR_VDEC_INIT_INFO_STR_* init, uint32_t threads, ZR_VDEC_CALLBACK callback,
                  void* user) {
  // Stored before the real call, so that TimedCallback finds it from the start.
  g_callback = callback;
  return PlainInit(handle, init, threads, TimedCallback, user);
}

int32_t TimedDecode(void* handle, const _ZR_VDEC_DECODE_PROC_INFO_STR_* frame, _ZR_VDEC_DECODE_OUTPUT_INFO_STR_* output,
                    uint32_t* pictures) {
  t_callback_seconds = 0;
  const double start = Seconds(CLOCK_THREAD_CPUTIME_ID);
  const int32_t result = PlainDecode(handle, frame, output, pictures);
  g_codec_seconds += Seconds(CLOCK_THREAD_CPUTIME_ID) - start - t_callback_seconds;
  return result;
}

double CodecSeconds() {
  return g_codec_seconds;
}
