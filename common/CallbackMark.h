#pragma once

#include <utility>

// A thread is marked while it is inside a function of the application. Whoever holds a player's locks may be
// waiting for that very function to return, so a marked thread never waits for such a lock without end, and
// never for a thread of the player.

enum class CallbackKind {
  kDecode,  // the decode callback: the decoder can't be reset before it returns
  kOther,
};

namespace zelvo {
inline thread_local int callback_depth = 0;
inline thread_local int decode_callback_depth = 0;
inline thread_local const void* callback_player = nullptr;
}  // namespace zelvo

// Put one around each call of an application's function:
//   CallbackMark mark(CallbackKind::kDecode, player);
//   function(player, &frame, user, channel);
class CallbackMark {
 public:
  // player: whose callback it is. Who doesn't know leaves that to a mark further out.
  explicit CallbackMark(CallbackKind kind, const void* player = zelvo::callback_player)
      : decode_(kind == CallbackKind::kDecode), before_(std::exchange(zelvo::callback_player, player)) {
    ++zelvo::callback_depth;
    if (decode_) ++zelvo::decode_callback_depth;
  }
  ~CallbackMark() {
    zelvo::callback_player = before_;
    --zelvo::callback_depth;
    if (decode_) --zelvo::decode_callback_depth;
  }
  CallbackMark(const CallbackMark&) = delete;
  CallbackMark& operator=(const CallbackMark&) = delete;

 private:
  const bool decode_;
  const void* const before_;
};

inline bool InCallback() {
  return zelvo::callback_depth > 0;
}
inline bool InDecodeCallback() {
  return zelvo::decode_callback_depth > 0;
}
