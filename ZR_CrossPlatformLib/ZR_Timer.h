#pragma once

#include <cstdint>

// Stopwatches, and timers that call a function periodically. Both follow the monotonic clock, so that setting
// the time of day neither freezes nor races a picture. All functions but ZR_CreateTimer answer 0, or 1 for a
// null handle or one of the other kind.

enum TIMER_PRECISION : uint32_t { kTimerPeriodic = 1, kTimerStopwatch = 2 };
using ZR_TIMER_CALLBACK = void (*)(void* user);
using ZR_TIMER = void*;

// A periodic timer runs at once: it calls back every interval ms, start to start, on a thread of its own.
// Null when the thread can't be started.
ZR_TIMER ZR_CreateTimer(TIMER_PRECISION precision, uint32_t interval, ZR_TIMER_CALLBACK callback, void* user);
// Stopwatch: starts it (again) now.
int ZR_StartTimer(ZR_TIMER timer);
int ZR_ResetTimer(ZR_TIMER timer);
// Stopwatch: ms since its start.
int ZR_GetTimerWalked(ZR_TIMER timer, uint32_t* ms);
// Periodic timer: holds as soon as the callback in progress has returned.
int ZR_ChangeInterval(ZR_TIMER timer, uint32_t interval);
// Returns when the last callback has. From within the timer's own callback it returns at once, and the timer
// ends with that callback.
int ZR_DestroyTimer(ZR_TIMER timer);

// Milliseconds of the monotonic clock, for whoever needs no timer of his own.
int64_t ZR_GetTickCount();
