#pragma once

#include <new>
#include <utility>

#include "common/PatientLock.h"
#include "common/Visit.h"
#include "src/InterfaceModule/SafeHandleManager.h"

// One call of a player's function: finds the player behind the handle and holds its lock, when it has one.
class CLockHandle {
 public:
  // ends: the call ends threads of the player, which may be inside a callback.
  explicit CLockHandle(const void* handle, bool ends = false)
      : node_(CSafeHandleManager::GetInstance().Find(handle)), ends_(ends) {
    if (!node_) {
      refusal_ = MP_E_HANDLE;
      return;
    }
    CHandleMutex* const mutex = node_->mutex.get();
    if (mutex && ends_) ++mutex->ending;
    entered_ = visit_.Begin(handle) && (!mutex || EnterPatiently(mutex->mutex, mutex->ending));
    if (!entered_) refusal_ = MP_E_ORDER;
  }
  ~CLockHandle() {
    if (!node_ || !node_->mutex) return;
    if (ends_) --node_->mutex->ending;
    if (entered_) node_->mutex->mutex.unlock();
  }
  CLockHandle(const CLockHandle&) = delete;
  CLockHandle& operator=(const CLockHandle&) = delete;

  uint32_t Refusal() const { return refusal_; }
  CMPManager* operator->() const { return &node_->player; }

  // The caller is a C program: no exception may reach it.
  template <class Operation, class... Arguments>
  uint32_t Call(Operation operation, Arguments&&... arguments) const {
    if (refusal_) return refusal_;
    try {
      return (node_->player.*operation)(std::forward<Arguments>(arguments)...);
    } catch (const std::bad_alloc&) {
      return MP_E_NO_MEMORY;
    }
  }

 private:
  const HandleNode node_;
  const bool ends_;
  Visit visit_;
  bool entered_ = false;
  uint32_t refusal_ = MP_OK;
};

template <class Operation, class... Arguments>
uint32_t CallPlayer(void* handle, Operation operation, Arguments&&... arguments) {
  return CLockHandle(handle).Call(operation, std::forward<Arguments>(arguments)...);
}
// For what waits for the player's threads.
template <class Operation, class... Arguments>
uint32_t EndPlayer(void* handle, Operation operation, Arguments&&... arguments) {
  return CLockHandle(handle, true).Call(operation, std::forward<Arguments>(arguments)...);
}
