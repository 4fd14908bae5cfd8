#pragma once

#include <atomic>
#include <cstdint>
#include <list>

#include "ZR_CrossPlatformLib/GrowingBuffer.h"
#include "ZR_CrossPlatformLib/ZR_Thread.h"
#include "common/MediaTypes.h"

// A decoded picture with all that belongs to it.
struct DecodedPicture {
  GrowingBuffer picture;
  uint32_t length = 0;
  GrowingBuffer watermark;
  RENDER_PARA description = {};
  uint32_t frame_type = 0;  // MEDIA_FRAME_TYPE
  uint32_t frame_interval = 0;
  bool hidden = false;  // counts among the others, but is not for the screen
};

// Puts the pictures of a stream with B pictures into the order in which they are seen. The pictures between two
// anchors (key and P pictures) are all there once the second of them is decoded, so one interval is held back.
class CBFrameList {
 public:
  CBFrameList();  // throws std::bad_alloc

  // Takes the picture and leaves another block in its place. False: a B picture whose anchors are missing, or no room.
  bool InputData(DecodedPicture& picture);
  // The next picture, with its number in the order of display; null when later ones may still come before it and there
  // is room for them. It stays valid until another is put in.
  DecodedPicture* OutputData();
  // The earliest picture, for when no more will come.
  DecodedPicture* OutputDataEx();

  bool IsEmpty();
  // Whether time has gone back: an anchor of that time belongs before what is queued.
  bool IsBehind(uint32_t time_stamp);
  // The furthest that a B picture has been in front of its anchor, in ms: so much later than a key frame it comes out.
  uint32_t Delay() const { return delay_; }
  void ClearList();

 private:
  // Anchors in the list, and the numbers that come next.
  struct Anchors {
    uint32_t count = 0;
    uint32_t number = 0;
  };

  Anchors& AnchorsOf(const DecodedPicture& anchor) { return anchor.frame_type == kFrameI ? key_ : p_; }

  CMPMutex mutex_;
  std::list<DecodedPicture> free_;
  std::list<DecodedPicture> queued_;  // earliest first
  Anchors p_;
  Anchors key_;
  std::atomic<uint32_t> delay_ = 0;
};
