#pragma once

#include <array>
#include <cstdint>
#include <mutex>

#include "src/ManageModule/CalendarTime.h"

// The groups of players whose pictures of the same moment appear together. Each group has a reference time and
// a clock that started when the frame of that time was shown; whichever member needs it starts both again.
//
// One set for the process. The mutex is a leaf: held only to read or change what stands here.
class SyncGroups {
 public:
  static constexpr uint32_t kGroups = 4;
  static constexpr uint32_t kMembers = 16;

  static SyncGroups& Instance();

  // False when the group is full.
  bool Join(uint32_t group, const void* player);
  // The others go on at once: they may have been waiting for its pictures to reach theirs.
  void Leave(uint32_t group, const void* player);
  // The next frame of any member starts the clock again.
  void RequestRestart(uint32_t group);
  // The member shows nothing at present: it was paused, or is at its end. Nobody waits for its pictures any longer.
  void SetIdle(uint32_t group, const void* player);

  // What the member does with its next frame. kNow also when the frame starts the clock again.
  FrameDue Judge(uint32_t group, const void* player, const _MP_SYSTEM_TIME_& frame, float speed, bool reverse,
                 bool more_waiting);

 private:
  struct Member {
    const void* player = nullptr;  // null: free
    bool idle = true;
    _MP_SYSTEM_TIME_ next = {};  // when its next frame was recorded
  };
  struct Group {
    std::array<Member, kMembers> members;
    _MP_SYSTEM_TIME_ reference = {};
    bool restart = true;
    bool skip = false;  // the clock goes on to the next frame of all
    int64_t start = 0;
  };
  Member* Find(uint32_t group, const void* player);

  std::mutex mutex_;
  std::array<Group, kGroups> groups_;
};
