#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <unordered_map>

#include "ZR_CrossPlatformLib/ZR_Thread.h"
#include "src/ManageModule/MPManager.h"

// The lock of a player that serialises its calls itself.
class CHandleMutex {
 public:
  CMPMutex mutex;
  std::atomic<int> ending = 0;  // calls that end the player
};

// A player behind a handle. Whoever works with it holds a reference, so that it outlives the call.
struct HANDLE_NODE {
  HANDLE_NODE(bool safe, int port)
      : mutex(safe ? std::make_unique<CHandleMutex>() : nullptr), player(mutex.get(), port) {}

  void End();

  const std::unique_ptr<CHandleMutex> mutex;  // null when the caller serialises
  CMPManager player;
  // Marks the player and not its address, which a new one may get.
  std::atomic<bool> to_destroy = false;
};
using HandleNode = std::shared_ptr<HANDLE_NODE>;

// All live players. One that serialises its own calls is not destroyed when it is asked for, as other threads may
// be about to call it, but when the next of its kind is made.
class CSafeHandleManager {
 public:
  static CSafeHandleManager& GetInstance();

  void Add(const HandleNode& node);
  // Null when the handle names no live player.
  HandleNode Find(const void* handle) const;
  // The handle is dead from here on. Null when it was.
  HandleNode Remove(const void* handle);

  void PrepareDestroyHandle(const void* handle);
  void DoDestroyHandle();

 private:
  HandleNode RemoveToDestroy();

  mutable std::shared_mutex mutex_;  // a leaf: no player is made, called or destroyed under it
  std::unordered_map<const void*, HandleNode> players_;
};
