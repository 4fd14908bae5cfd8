#include "src/ManageModule/SyncGroups.h"

#include <algorithm>
#include <utility>

#include "ZR_CrossPlatformLib/ZR_Timer.h"

SyncGroups& SyncGroups::Instance() {
  // Never destroyed: players may outlive the globals at process exit.
  static SyncGroups* const groups = new SyncGroups;
  return *groups;
}

SyncGroups::Member* SyncGroups::Find(uint32_t group, const void* player) {
  for (Member& member : groups_[group].members) {
    if (member.player == player) return &member;
  }
  return nullptr;
}

bool SyncGroups::Join(uint32_t group, const void* player) {
  std::lock_guard lock(mutex_);
  Member* const free = Find(group, nullptr);
  // Until it shows something by the group's clock, nobody waits for it.
  if (free) *free = {player, true};
  return free != nullptr;
}

void SyncGroups::Leave(uint32_t group, const void* player) {
  std::lock_guard lock(mutex_);
  if (Member* const member = Find(group, player)) *member = {};
  groups_[group].restart = true;
}

void SyncGroups::RequestRestart(uint32_t group) {
  std::lock_guard lock(mutex_);
  groups_[group].restart = true;
}

void SyncGroups::SetIdle(uint32_t group, const void* player) {
  std::lock_guard lock(mutex_);
  Member* const member = Find(group, player);
  // The others may have been waiting for its pictures to reach theirs.
  if (member && !std::exchange(member->idle, true)) groups_[group].skip = true;
}

FrameDue SyncGroups::Judge(uint32_t group, const void* player, const _MP_SYSTEM_TIME_& frame, float speed, bool reverse,
                           bool more_waiting) {
  std::lock_guard lock(mutex_);
  Group& shared = groups_[group];
  const int64_t now = ZR_GetTickCount();
  Member* const self = Find(group, player);
  if (!self) return FrameDue::kWait;  // it is leaving
  FrameDue due = FrameDue::kRebase;
  if (!shared.restart) {
    due = CompareSystemTime(shared.reference, now - shared.start, frame, speed, reverse, more_waiting);
  }
  self->idle = due == FrameDue::kFar;
  self->next = frame;
  const auto comes_first = [&](const Member& other) {
    return !other.idle && CompareSystemTime(frame, 0, other.next, 1, reverse, false) == FrameDue::kRebase;
  };
  if (due == FrameDue::kWait && shared.skip && std::ranges::none_of(shared.members, comes_first)) {
    due = FrameDue::kRebase;
  }
  // When everyone waits for a moment that far ahead, nobody comes before it.
  if (due == FrameDue::kFar && std::all_of(shared.members.begin(), shared.members.end(),
                                           [](const Member& other) { return !other.player || other.idle; })) {
    due = FrameDue::kRebase;
  }
  if (due == FrameDue::kNow) shared.skip = false;
  if (due != FrameDue::kRebase) return due;
  shared.reference = frame;
  shared.start = now;
  shared.restart = shared.skip = false;
  self->idle = false;
  return FrameDue::kNow;
}
