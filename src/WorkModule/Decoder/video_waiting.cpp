#include <algorithm>
#include <cstdlib>
#include <utility>

#include "ZR_CrossPlatformLib/ZR_Timer.h"
#include "src/WorkModule/Decoder/ZRVDecoder.h"

// Frames that are decoded later than they come, or once more.

uint32_t CZRVDecoder::UnseenClock::Look(float speed) {
  constexpr int64_t kShortestPause = 500;  // ms; sound that waits for room takes less
  const int64_t now = ZR_GetTickCount();
  // Nobody reads while play is paused.
  const int64_t pause = now - read_on > kShortestPause ? now - read_on : 0;
  time += static_cast<double>(now - pause - std::exchange(seen, now)) * speed;
  return static_cast<uint32_t>(static_cast<int64_t>(time));
}

// Reverse play has come to the end of a group of pictures.
void CZRVDecoder::DecodeLeadingFrames() {
  CMPLock codec(codec_mutex_);
  std::vector<LeadingFrames::Frame> frames = stream_.leading.EndGroup();
  state_.has_leading = stream_.leading.IsWaiting();
  if (state_.mode == kDecodeKeyFrames) return;
  for (LeadingFrames::Frame& frame : frames) {
    if (state_.need_key || Interrupted()) return;
    TakeFrame(frame.data.data(), static_cast<uint32_t>(frame.data.size()), &frame.record, true);
    if (!IsThreaded()) OutputAll();
  }
}

// The stream has ended without the frame that calls up its last picture.
void CZRVDecoder::DecodeSequel() {
  CMPLock codec(codec_mutex_);
  if (!state_.has_sequel) return;
  VIDEO_DEC_PARA record = stream_.record;
  record.frame_type = record.frame.type = kFrameP;
  Advance(1, record.frame_interval, &record.frame);
  TakeFrame(stream_.sequel.data(), static_cast<uint32_t>(stream_.sequel.size()), &record, false);
  state_.has_sequel = false;
}

// Some P frames of a smart stream refer to the key frame alone, which may lie minutes back. So decoding can begin with
// each of them.
void CZRVDecoder::DecodeKeyAgain() {
  CMPLock codec(codec_mutex_);
  if (stream_.key.data.empty()) return;
  stream_.key.record.frame.sent_again = 1;
  DecodeWaiting(std::exchange(stream_.key, {}));
}

// Nobody decodes the frame, so nobody holds up the thread that reads a recording: it has to keep the time by itself.
uint32_t CZRVDecoder::PassOver(std::span<const uint8_t> data, const VIDEO_DEC_PARA& record) {
  constexpr int32_t kAhead = 1000;      // ms; sound is read with the pictures
  constexpr int32_t kFarthest = 17000;  // ms; beyond a longer gap play goes on at once
  const uint32_t time = record.frame.time_stamp;
  int64_t due = ZR_GetTickCount();
  {
    CMPLock codec(codec_mutex_);
    // After a reset decoding begins with a key frame, whenever video is wanted again.
    if (state_.frame_type.Exchange(record.frame.type) == kNoFrame) state_.need_key = true;
    if (!stream_.postponed.Add(data, record)) state_.need_key = true;
    if (stream_.postponed.IsFull()) DecodeUnseen();
    std::optional<UnseenClock>& clock = stream_.unseen;
    if (!clock) clock = {due, static_cast<double>(time), due};
    const bool is_live = owner_ && owner_->IsLive();
    const int64_t ahead = static_cast<int32_t>(time - clock->Look(state_.speed));
    if (std::abs(ahead) > kFarthest) {
      clock = {due, static_cast<double>(time), due};
    } else if (ahead > kAhead && !is_live) {
      due += static_cast<int64_t>(static_cast<float>(ahead - kAhead) / std::max<float>(state_.speed, 1.0f / 16));
    }
    clock->read_on = is_live ? INT64_MAX : due;  // a live stream has no pauses
  }
  WaitUntil([&] { return state_.mode != kDecodeNothing || Interrupted() || ZR_GetTickCount() >= due; });
  return MP_E_DECODE;
}

// A long group is decoded by and by, though nobody sees it: later pictures refer to it.
void CZRVDecoder::DecodeUnseen() {
  for (LeadingFrames::Frame& frame : stream_.postponed.Take()) {
    if (state_.stop || resets_ > 0) return;
    frame.record.frame.sent_again = 1;
    DecodeWaiting(std::move(frame));
  }
}

// Video is wanted again. What would have been seen by now stays off the screen.
void CZRVDecoder::DecodePostponed() {
  CMPLock codec(codec_mutex_);
  std::optional<UnseenClock> clock = std::exchange(stream_.unseen, {});
  if (!clock) return;
  const uint32_t now = clock->Look(state_.speed);
  const bool is_live = owner_ && owner_->IsLive();
  constexpr uint32_t kNewest = 500;  // ms
  std::vector<LeadingFrames::Frame> frames = stream_.postponed.Take();
  const uint32_t last = frames.empty() ? 0 : frames.back().record.frame.time_stamp;
  for (LeadingFrames::Frame& frame : frames) {
    if (state_.stop || resets_ > 0) return;
    // No more may come behind the newest, of which the order of display holds some back.
    const uint32_t time = frame.record.frame.time_stamp;
    frame.record.frame.sent_again = (is_live || IsEarlier(time, now)) && IsEarlier(time + kNewest, last);
    DecodeWaiting(std::move(frame));
  }
}

void CZRVDecoder::DecodeWaiting(LeadingFrames::Frame frame) {
  TakeFrame(frame.data.data(), static_cast<uint32_t>(frame.data.size()), &frame.record, false);
  if (!IsThreaded()) OutputAll();
}
