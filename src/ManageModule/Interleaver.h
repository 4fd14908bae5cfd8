#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <optional>
#include <vector>

#include "common/MediaTypes.h"

// Brings pictures and sound that lie far apart in a recording together again, before they are decoded.
//
// One thread reads both, and it waits while either renderer is full. The renderers hold only a few frames, so what
// lies half a second behind its partner would come too late. Here a frame waits, still compressed, until the other
// kind has been read up to its time. Frames that lie close to their partners pass without a copy.
//
// All but IsEmpty is for whoever holds the player's source lock.
class Interleaver {
 public:
  struct Frame {
    uint32_t channel = 0;
    uint32_t codec = 0;
    uint32_t time = 0;  // ms
    std::vector<uint8_t> data;
    union {
      VIDEO_DEC_PARA video;
      AUDIO_DEC_PARA audio;
      INTEL_DEC_PARA analysis;
    } record = {};
    bool has_record = false;
  };

  // While it is off no frame waits for another, and those that are left are due.
  void Switch(bool on);
  // Until then all frames wait that are input, for play to go on with.
  void HoldAll() { holds_all_ = true; }
  // The time of the pictures at which the sound's time stamps are 0.
  void SetSoundStart(int32_t ms) { sound_start_ = static_cast<uint32_t>(ms); }
  // Keeps a copy of a frame that has to wait. False: it goes to its decoder at once. With std::bad_alloc it is lost.
  bool Hold(uint32_t channel, uint32_t codec, const uint8_t* data, uint32_t length, const void* record);

  bool HasDueFrame() const { return IsDue(pictures_) || IsDue(sound_); }
  // When the source has run dry: whether the next frame had better go without its partner.
  bool WaitsInVain() const;
  // Hands the next frame, due or not, to decode(Frame&) and gives its answer. Not when empty.
  template <class Decode>
  uint32_t Release(Decode decode) {
    Frame frame = TakeNext();
    const uint32_t result = decode(frame);
    count_ = pictures_.frames.size() + sound_.frames.size();
    return result;
  }

  // A frame counts until its decoder has it.
  bool IsEmpty() const { return count_ == 0; }
  // Drops all frames and switches off.
  void Clear();
  // Another recording follows, which may have sound where this one had none.
  void ExpectSound() { sound_is_ = Sound::kAnnounced; }

 private:
  // Recorders announce sound also without a microphone. It is waited for once, and not again after each seek.
  enum class Sound { kAnnounced, kAbsent, kThere };

  struct Track {
    std::deque<Frame> frames;
    std::optional<uint32_t> read_to;  // the time of the frame read last
  };

  const Track& PartnerOf(const Track& track) const { return &track == &sound_ ? pictures_ : sound_; }
  bool MustWait(const Track& track, uint32_t time) const;
  bool IsDue(const Track& track) const { return !track.frames.empty() && !MustWait(track, track.frames.front().time); }
  Frame TakeNext();

  bool on_ = false;
  bool holds_all_ = false;
  Sound sound_is_ = Sound::kAnnounced;
  uint32_t sound_start_ = 0;
  Track pictures_;  // and, in their order, all that belongs to them: analysis data and the second video
  Track sound_;
  uint64_t bytes_ = 0;
  int64_t last_input_ = 0;
  std::atomic<size_t> count_ = 0;
};
