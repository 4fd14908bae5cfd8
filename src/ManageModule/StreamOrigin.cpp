#include "src/ManageModule/StreamOrigin.h"

#include <algorithm>
#include <functional>
#include <string_view>
#include <utility>

namespace {

constexpr int64_t kCatchUp = 1000;  // ms

// Null packets, which fill up transport streams, are all alike.
bool IsStuffing(std::span<const uint8_t> piece) {
  return piece.size() > 2 && piece[0] == 0x47 && (piece[1] & 0x1F) == 0x1F && piece[2] == 0xFF;
}

}  // namespace

void StreamOrigin::Pushed(const Push& push, int64_t now) {
  constexpr int64_t kRetries = 1000;   // ms; some push a camera's data again, too, but soon there is room for that
  constexpr int64_t kDelivery = 5000;  // ms that it may take to push what was held back
  constexpr size_t kBeginning = 1000;  // bytes that tell a piece
  pushed_by_ = push.by;
  pushed_ = now;
  waiting_ = 0;
  const bool was_called = std::exchange(wants_call_, false);
  if (std::exchange(is_due_, false) || was_called) recording_until_ = now + kDelivery;
  if (push.is_refused || refused_ != 0) {
    const auto* const bytes = reinterpret_cast<const char*>(push.data.data());
    const size_t piece = std::hash<std::string_view>()({bytes, std::min(push.data.size(), kBeginning)});
    if (piece == refused_ && !IsStuffing(push.data)) recording_until_ = std::max(recording_until_, now + kRetries);
    refused_ = push.is_refused ? piece : 0;
  }
  if (push.is_backwards) {
    if (is_recording_) recording_until_ = now + kDelivery;
  } else if (push.is_playing) {
    is_recording_ = now < recording_until_;
    stands_since_ = 0;
  } else {
    if (stands_since_ == 0 || is_recording_) stands_since_ = now;
    catches_up_until_ = now + kCatchUp + (now - stands_since_) / 4;
  }
}

// Only the thread that pushes counts: others ask for a display. Of a camera little waits, and not for long, except just
// after its view stood still. But a camera keeps sending.
void StreamOrigin::Asked(uint32_t waiting, int64_t came, std::thread::id by, int64_t now) {
  constexpr int64_t kLate = 500;  // ms
  const bool catches_up = now < catches_up_until_ && now - pushed_ < kCatchUp;
  if (by != pushed_by_ || (!is_recording_ && catches_up)) return;
  is_due_ = waiting > 0 && now - came > kLate && (is_due_ || waiting < waiting_);
  waiting_ = waiting;
}
