#include "src/ManageModule/SyncGroups.h"

#include <algorithm>
#include <cmath>

namespace {
constexpr int64_t kPatience = 200;  // ms
}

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
  if (free) *free = {player};
  return free != nullptr;
}

void SyncGroups::Leave(uint32_t group, const void* player) {
  std::lock_guard lock(mutex_);
  if (Member* const member = Find(group, player)) *member = {};
  groups_[group].Restart();
}

void SyncGroups::RequestRestart(uint32_t group, const void* player, bool has_moved) {
  std::lock_guard lock(mutex_);
  if (Member* const member = Find(group, player)) {
    member->rest = Rest::kNone;
    member->has_moved |= has_moved;
  }
  groups_[group].Restart();
}

void SyncGroups::SetIdle(uint32_t group, const void* player, Rest rest) {
  std::lock_guard lock(mutex_);
  Member* const member = Find(group, player);
  if (!member || (!member->next && member->rest == rest)) return;
  member->rest = rest;
  // The others may have been waiting for its pictures to reach theirs.
  groups_[group].Restart();
}

void SyncGroups::Group::Restart() {
  for (Member& member : members) member.next.reset();
  restart = true;
  restart_since.reset();
}

// Whether the frame would wait for less than a second behind the one shown last.
bool SyncGroups::Group::GoesOn(const Next& next) const {
  constexpr double kSoon = 1000;
  return std::abs(static_cast<double>(MsFrom(shown, next.recorded))) < kSoon * static_cast<double>(next.speed);
}

// waited: for those that haven't come yet. Who plays may still have to decode.
bool SyncGroups::Group::IsFirst(const Member& self, bool reverse, int64_t waited) const {
  constexpr int64_t kDecoded = 500;
  return std::ranges::none_of(members, [&](const Member& other) {
    if (!other.player || &other == &self || other.rest == Rest::kOver) return false;
    if (!other.next) return waited < (other.rest == Rest::kNone ? kDecoded : kPatience);
    const int64_t ms = MsFrom(*self.next, *other.next);
    return reverse ? ms > 0 : ms < 0;
  });
}

// An application sends one after the other to the new place. Until all are there, the clock may be that of the old one.
bool SyncGroups::Group::HaveAllMoved() {
  const auto stays = [](const Member& member) {
    return member.player && member.rest != Rest::kOver && !member.has_moved;
  };
  if (std::ranges::any_of(members, stays)) return false;
  for (Member& member : members) member.has_moved = false;
  shown = {};  // nobody goes on there
  return true;
}

FrameDue SyncGroups::Judge(uint32_t group, const void* player, const Next& next, int64_t now) {
  std::lock_guard lock(mutex_);
  Group& shared = groups_[group];
  Member* const self = Find(group, player);
  if (!self) return FrameDue::kWait;  // it is leaving
  self->rest = Rest::kNone;
  self->next = next.recorded;
  if (!shared.restart_since) shared.restart_since = now;
  const int64_t waited = now - *shared.restart_since;
  if (self->has_moved && !shared.HaveAllMoved() && waited < kPatience) return FrameDue::kWait;

  FrameDue due;
  if (shared.restart) {
    const bool goes_on = !self->has_moved && shared.GoesOn(next);
    due = goes_on || shared.IsFirst(*self, next.reverse, waited) ? FrameDue::kRebase : FrameDue::kWait;
  } else {
    due = CompareSystemTime(shared.reference, now - shared.start, next.recorded, next.speed, next.reverse,
                            next.more_waiting);
    if (due == FrameDue::kFar && shared.IsFirst(*self, next.reverse, waited)) due = FrameDue::kRebase;
  }
  if (due == FrameDue::kRebase) {
    shared.reference = next.recorded;
    shared.start = now;
    shared.restart = false;
    due = FrameDue::kNow;
  }
  if (due == FrameDue::kNow) {
    self->has_moved = false;
    shared.shown = next.recorded;
  }
  return due;
}
