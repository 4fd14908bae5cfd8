/*
 * Wraps POSIX threads and recursive mutexes. A thread handle is a small heap record: it is created
 * with the thread, may be waited for, and must be destroyed separately.
 */
#include "ZR_CrossPlatformLib/ZR_Thread.h"

#include <cstdio>
#include <new>

namespace {
struct Thread {
  pthread_t id;
  // Joining a thread twice is undefined, so this makes a second wait return 0 at once and keeps
  // ZR_DestroyThread from detaching what was joined.
  bool joined;
};
}  // namespace

ZR_THREAD ZR_CreateThread(ZR_THREAD_ATTR*, void* (*start)(void*), void* argument) {
  auto* thread = new (std::nothrow) Thread{};
  if (!thread) return nullptr;
  if (pthread_create(&thread->id, nullptr, start, argument) != 0) {
    std::puts("*******************pthread_create fail ");
    delete thread;
    return nullptr;
  }
  return thread;
}

int ZR_WaitForThreadEnd(ZR_THREAD handle) {
  auto* thread = static_cast<Thread*>(handle);
  if (!thread || thread->joined) return 0;
  if (pthread_join(thread->id, nullptr) != 0) {
    std::puts("*******************thread join fail ");
    return 1;
  }
  thread->joined = true;
  return 0;
}

int ZR_DestroyThread(ZR_THREAD handle) {
  auto* thread = static_cast<Thread*>(handle);
  if (!thread) return 1;
  // A thread that was never joined would keep its resources after its end unless detached.
  if (!thread->joined) pthread_detach(thread->id);
  delete thread;
  return 0;
}

void ZR_EndThread() {
  pthread_exit(nullptr);
}

void ZR_InitializeMutex(ZR_MUTEX* mutex) {
  if (!mutex) return;
  pthread_mutexattr_t attributes;
  pthread_mutexattr_init(&attributes);
  pthread_mutexattr_settype(&attributes, PTHREAD_MUTEX_RECURSIVE);
  pthread_mutex_init(mutex, &attributes);
  pthread_mutexattr_destroy(&attributes);
}

int ZR_EnterMutex(ZR_MUTEX* mutex) {
  return mutex ? pthread_mutex_lock(mutex) : 0;
}
int ZR_TryEnterMutex(ZR_MUTEX* mutex) {
  return mutex ? pthread_mutex_trylock(mutex) : 0;
}
int ZR_LeaveMutex(ZR_MUTEX* mutex) {
  // Null does nothing, which CMPLock relies on: after Leave its destructor comes here with null.
  return mutex ? pthread_mutex_unlock(mutex) : 0;
}
int ZR_DeleteMutex(ZR_MUTEX* mutex) {
  return mutex ? pthread_mutex_destroy(mutex) : 0;
}
