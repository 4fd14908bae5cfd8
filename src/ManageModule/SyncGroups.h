#pragma once

#include <array>
#include <cstdint>
#include <mutex>
#include <optional>

#include "src/ManageModule/CalendarTime.h"

// The groups of players whose pictures of the same moment appear together. Each group has a reference time and
// a clock that started when the frame of that time was shown; whichever member needs it starts both again. It is told
// the time.
//
// Whenever a member pauses, goes on, moves or changes its speed, the clock starts again. Who has the next picture of
// all then sets it: a camera may have recorded nothing for a while, and its next picture lies in the future. So each
// member gives the others a moment to come, unless it goes on where the group was.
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
  // The member goes on, at another speed or place, or is about to rest.
  void RequestRestart(uint32_t group, const void* player, bool has_moved);

  enum class Rest {
    kNone,
    kPaused,  // the application may be about to let it go on, as the others
    kOver     // it was stopped, or is at its end: nobody waits for it
  };
  // The member shows nothing at present. May be told again and again.
  void SetIdle(uint32_t group, const void* player, Rest rest);

  struct Next {
    _MP_SYSTEM_TIME_ recorded;
    float speed = 1;
    bool reverse = false;
    bool more_waiting = false;
  };
  // What the member does with its next frame. kNow also when the frame starts the clock again. now: ms.
  FrameDue Judge(uint32_t group, const void* player, const Next& next, int64_t now);

 private:
  struct Member {
    const void* player = nullptr;  // null: free
    Rest rest = Rest::kOver;
    bool has_moved = false;                     // and shown nothing there; the others may be about to follow
    std::optional<_MP_SYSTEM_TIME_> next = {};  // when its next frame was recorded; none: it hasn't come yet
  };
  struct Group {
    std::array<Member, kMembers> members;
    _MP_SYSTEM_TIME_ reference = {};
    int64_t start = 0;
    _MP_SYSTEM_TIME_ shown = {};  // the frame that was due last
    bool restart = true;
    std::optional<int64_t> restart_since = {};  // when the first frame came behind the latest

    void Restart();
    bool GoesOn(const Next& next) const;
    bool IsFirst(const Member& self, bool reverse, int64_t waited) const;
    bool HaveAllMoved();
  };
  Member* Find(uint32_t group, const void* player);

  std::mutex mutex_;
  std::array<Group, kGroups> groups_;
};
