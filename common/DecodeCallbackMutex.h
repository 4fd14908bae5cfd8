#pragma once

#include <array>
#include <mutex>

constexpr int kPortCount = 500;

// The video and the audio decode module of a port share its mutex, so that an application's decode callback
// never runs twice at once. Taken around that call only, and before the module's own callback mutex, which the
// callback that runs may want in order to register another. Never destroyed: players may outlive the globals at
// process exit.
inline constinit std::array<std::recursive_mutex, kPortCount> g_csDecodeCBMutex;

// For the scope of one call. Players made by handle with a port number outside the table go unlocked.
class DecodeCallbackLock {
 public:
  explicit DecodeCallbackLock(int port)
      : mutex_(port >= 0 && port < kPortCount ? &g_csDecodeCBMutex[static_cast<size_t>(port)] : nullptr) {
    if (mutex_) mutex_->lock();
  }
  ~DecodeCallbackLock() {
    if (mutex_) mutex_->unlock();
  }
  DecodeCallbackLock(const DecodeCallbackLock&) = delete;
  DecodeCallbackLock& operator=(const DecodeCallbackLock&) = delete;

 private:
  std::recursive_mutex* const mutex_;
};
