#include "src/ManageModule/Interleaver.h"

#include <cstring>
#include <new>

#include "ZR_CrossPlatformLib/ZR_Timer.h"
#include "common/Stages.h"

namespace {

constexpr int32_t kClose = 80;                // ms that the shortest queues of the renderers bridge
constexpr int32_t kFarthest = 4000;           // ms; a partner further away has ended, or follows another clock
constexpr int32_t kLongestStandstill = 1000;  // ms of pictures that wait for sound which isn't even pushed yet
constexpr int64_t kPatience = 200;            // ms without a frame from the source
constexpr uint64_t kMostBytes = 16 << 20;

int32_t Ahead(uint32_t time, uint32_t of) {
  return static_cast<int32_t>(time - of);
}

// With its record, so that a flood of tiny frames is bounded too.
uint64_t CostOf(const Interleaver::Frame& frame) {
  return sizeof(frame) + frame.data.size();
}

size_t RecordSize(CodecKind kind) {
  if (kind == CodecKind::kVideo) return sizeof(VIDEO_DEC_PARA);
  return kind == CodecKind::kAudio ? sizeof(AUDIO_DEC_PARA) : sizeof(INTEL_DEC_PARA);
}

}  // namespace

void Interleaver::Switch(bool on) {
  on_ = on;
  holds_all_ = false;
  if (!on) pictures_.read_to = sound_.read_to = std::nullopt;
}

bool Interleaver::Hold(uint32_t channel, uint32_t codec, const uint8_t* data, uint32_t length, const void* record) {
  if (!on_ && !holds_all_ && IsEmpty()) return false;
  const CodecKind kind = KindOfCodec(codec);
  if (kind == CodecKind::kNone) return false;
  last_input_ = ZR_GetTickCount();
  Track& track = kind == CodecKind::kAudio ? sound_ : pictures_;
  if (record && kind == CodecKind::kAudio) {
    sound_.read_to = static_cast<const AUDIO_DEC_PARA*>(record)->time_stamp + sound_start_;
    sound_is_ = Sound::kThere;
  } else if (record && kind == CodecKind::kVideo && channel == kChannelVideo) {
    pictures_.read_to = static_cast<const VIDEO_DEC_PARA*>(record)->frame.time_stamp;
    // The first picture starts the clock, so it waits for the first sound, which has a device to open.
    if (!sound_.read_to && sound_is_ != Sound::kAbsent) sound_.read_to = *pictures_.read_to - kClose - 1;
    if (sound_is_ == Sound::kAnnounced && Ahead(*pictures_.read_to, *sound_.read_to) > kLongestStandstill) {
      sound_is_ = Sound::kAbsent;
    }
  }

  const uint32_t time = track.read_to.value_or(0);
  const std::deque<Frame>& others = PartnerOf(track).frames;
  const bool is_next = track.frames.empty() && (others.empty() || Ahead(others.front().time, time) >= 0);
  if (is_next && !holds_all_ && !MustWait(track, time)) return false;
  try {
    Frame frame = {.channel = channel, .codec = codec, .time = time, .data = {data, data + length}};
    frame.has_record = record != nullptr;
    if (record) std::memcpy(static_cast<void*>(&frame.record), record, RecordSize(kind));
    track.frames.push_back(std::move(frame));
  } catch (const std::bad_alloc&) {
    // A frame is better lost than decoded out of order.
    if (holds_all_ || !track.frames.empty()) throw;
    return false;
  }
  bytes_ += CostOf(track.frames.back());
  ++count_;
  return true;
}

bool Interleaver::MustWait(const Track& track, uint32_t time) const {
  const std::optional<uint32_t>& partner = PartnerOf(track).read_to;
  if (!on_ || !partner || !track.read_to || bytes_ > kMostBytes) return false;
  const int32_t ahead = Ahead(time, *partner);
  return ahead > kClose && ahead <= kFarthest && Ahead(*track.read_to, *partner) <= kFarthest;
}

bool Interleaver::WaitsInVain() const {
  // Sound waits only to let the pictures behind it be read.
  if (!sound_.frames.empty() || !pictures_.read_to || !sound_.read_to) return true;
  return Ahead(*pictures_.read_to, *sound_.read_to) > kLongestStandstill || ZR_GetTickCount() - last_input_ > kPatience;
}

// What is due goes first, then what is earlier.
Interleaver::Frame Interleaver::TakeNext() {
  bool is_sound = pictures_.frames.empty();
  if (!is_sound && !sound_.frames.empty()) {
    is_sound = IsDue(sound_) != IsDue(pictures_) ? IsDue(sound_)
                                                 : Ahead(pictures_.frames.front().time, sound_.frames.front().time) > 0;
  }
  std::deque<Frame>& frames = (is_sound ? sound_ : pictures_).frames;
  Frame frame = std::move(frames.front());
  frames.pop_front();
  bytes_ -= CostOf(frame);
  return frame;
}

void Interleaver::Clear() {
  Switch(false);
  pictures_.frames.clear();
  sound_.frames.clear();
  bytes_ = 0;
  count_ = 0;
}
