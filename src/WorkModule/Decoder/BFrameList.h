#pragma once

#include <atomic>
#include <cstdint>
#include <list>
#include <optional>

#include "ZR_CrossPlatformLib/GrowingBuffer.h"
#include "ZR_CrossPlatformLib/ZR_Thread.h"
#include "ZR_VDecode/VDecoder.h"
#include "common/MediaTypes.h"

// A decoded picture with all that belongs to it.
struct DecodedPicture {
  GrowingBuffer picture;
  uint32_t length = 0;
  GrowingBuffer watermark;
  RENDER_PARA description = {};
  uint32_t frame_type = 0;  // MEDIA_FRAME_TYPE
  uint32_t frame_interval = 0;
  PictureOrder order;
  Reordering reordering;  // of its stream
  uint32_t run = 0;       // changes wherever decoding begins anew
  bool again = false;     // its frame was decoded before, in reverse play
  bool told = false;      // the application has had it, the renderer hasn't
};

// Puts pictures into the order in which they are seen, by their order counts. It holds back as many as may still be
// overtaken, and drops none. Where a picture overtakes another, the earlier time and the lower number are its own: so
// stamps that are right stay, and those that only count frames become right.
class CBFrameList {
 public:
  // A recording can afford to wait for whatever may come, a live stream only for what it shows signs of.
  void SetLive(bool live) { live_ = live; }

  // Takes the picture and leaves another block in its place. False: it needn't wait, and stays with the caller, where
  // it may. Throws std::bad_alloc.
  bool InputData(DecodedPicture& picture, bool may_stay = true);
  // The next picture; null while later ones may come before it.
  DecodedPicture* Next();
  // Takes that one out. It stays valid until another is put in.
  DecodedPicture* OutputData();
  // None will come before those that wait.
  void Finish();

  bool IsEmpty();
  // The longest that a picture had to wait for others, in ms.
  uint32_t Delay() const { return delay_; }
  void Delayed(int64_t ms);
  // What was learnt of the stream stays.
  void ClearList();

 private:
  // In front of a picture: a sign that others are to come. The weaker one first.
  enum class Gap { kNone, kInTime, kInCounts };
  // What the stream has shown of itself, whatever its headers say.
  struct Learnt {
    Reordering announced;
    uint32_t depth = 0;
    Gap misleading = Gap::kNone;  // it had such a gap, and no picture came to fill it
  };

  bool Restarts(const DecodedPicture& picture) const;
  void Sort();
  uint32_t Depth() const;
  Gap GapBefore(const DecodedPicture& next) const;
  uint32_t DepthFor(const DecodedPicture& next) const;
  void Leave(const DecodedPicture& next);

  CMPMutex mutex_;
  std::list<DecodedPicture> free_;
  std::list<DecodedPicture> waiting_;  // earliest first
  std::list<DecodedPicture> ready_;
  // Of the last one that stopped waiting.
  std::optional<uint32_t> last_count_;
  std::optional<uint32_t> last_time_;
  uint32_t run_ = 0;
  Learnt learnt_;
  std::atomic<bool> live_ = false;
  std::atomic<uint32_t> delay_ = 0;
};
