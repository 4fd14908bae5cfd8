#pragma once

#include <pthread.h>

#include <utility>

// Threads.

struct ZR_THREAD_ATTR;  // has no fields: every thread has default attributes
using ZR_THREAD = void*;

// Null when the thread can't be started.
ZR_THREAD ZR_CreateThread(ZR_THREAD_ATTR* attributes, void* (*start)(void*), void* argument);
template <auto run, typename Owner>
ZR_THREAD ZR_StartThread(Owner* owner) {
  const auto start = [](void* of) -> void* {
    (static_cast<Owner*>(of)->*run)();
    return nullptr;
  };
  return ZR_CreateThread(nullptr, start, owner);
}
// 0 when the thread has ended (or there was none). Anything else: it still runs, as when a thread waits for
// itself, and nothing that it uses may be freed.
int ZR_WaitForThreadEnd(ZR_THREAD thread);
// Frees the handle, not the thread. 1 for a null handle.
int ZR_DestroyThread(ZR_THREAD thread);
[[noreturn]] void ZR_EndThread();

// Mutexes. All are recursive: who holds one may enter it again.

using ZR_MUTEX = pthread_mutex_t;

void ZR_InitializeMutex(ZR_MUTEX* mutex);
int ZR_EnterMutex(ZR_MUTEX* mutex);
// 0 when it was entered, else another thread holds it.
int ZR_TryEnterMutex(ZR_MUTEX* mutex);
int ZR_LeaveMutex(ZR_MUTEX* mutex);
int ZR_DeleteMutex(ZR_MUTEX* mutex);

// A mutex that lives as long as the object that it is a member of.
class CMPMutex {
 public:
  CMPMutex() { ZR_InitializeMutex(&mutex_); }
  ~CMPMutex() { ZR_DeleteMutex(&mutex_); }
  CMPMutex(const CMPMutex&) = delete;
  CMPMutex& operator=(const CMPMutex&) = delete;
  operator ZR_MUTEX*() { return &mutex_; }

  // As the standard library's locks want them.
  void lock() { ZR_EnterMutex(&mutex_); }
  bool try_lock() { return ZR_TryEnterMutex(&mutex_) == 0; }
  void unlock() { ZR_LeaveMutex(&mutex_); }

 private:
  ZR_MUTEX mutex_;
};

// Holds a mutex until the end of its scope.
class CMPLock {
 public:
  explicit CMPLock(ZR_MUTEX* mutex) : mutex_(mutex) { ZR_EnterMutex(mutex_); }
  ~CMPLock() { Leave(); }
  CMPLock(const CMPLock&) = delete;
  CMPLock& operator=(const CMPLock&) = delete;

  // Before the end of the scope.
  void Leave() { ZR_LeaveMutex(std::exchange(mutex_, nullptr)); }

 private:
  ZR_MUTEX* mutex_;
};
