#include "src/InterfaceModule/SafeHandleManager.h"

#include <algorithm>
#include <utility>

#include "common/CallbackMark.h"

// Never destroyed: players may run until the process ends.
CSafeHandleManager& CSafeHandleManager::GetInstance() {
  static auto& manager = *new CSafeHandleManager;
  return manager;
}

void CSafeHandleManager::Add(const HandleNode& node) {
  std::lock_guard lock(mutex_);
  players_.emplace(node->player.GetPlayHandle(), node);
}

HandleNode CSafeHandleManager::Find(const void* handle) const {
  std::shared_lock lock(mutex_);
  const auto found = players_.find(handle);
  return found == players_.end() ? nullptr : found->second;
}

HandleNode CSafeHandleManager::Remove(const void* handle) {
  std::lock_guard lock(mutex_);
  auto node = players_.extract(handle);
  return node ? std::move(node.mapped()) : nullptr;
}

void CSafeHandleManager::PrepareDestroyHandle(const void* handle) {
  if (const HandleNode node = Find(handle)) node->to_destroy = true;
}

void CSafeHandleManager::DoDestroyHandle() {
  // A player can't end while it waits for a callback to return.
  if (InCallback()) return;
  while (const HandleNode node = RemoveToDestroy()) node->End();
}

HandleNode CSafeHandleManager::RemoveToDestroy() {
  std::lock_guard lock(mutex_);
  const auto found =
      std::ranges::find_if(players_, [](const auto& player) { return player.second->to_destroy.load(); });
  return found == players_.end() ? nullptr : std::move(players_.extract(found).mapped());
}

// Ends the player's threads here and now: the last reference may be dropped on one of them.
void HANDLE_NODE::End() {
  if (!mutex) {
    player.Close();
    return;
  }
  ++mutex->ending;
  CMPLock lock(mutex->mutex);
  player.Close();
}
