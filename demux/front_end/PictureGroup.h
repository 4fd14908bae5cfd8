#pragma once

#include <cstdint>

#include "demux/IDemux.h"
#include "demux/front_end/FrameBuffer.h"

namespace zelvo {

// Pictures of the private H.264 profile: a P picture and the B pictures that it announces travel as one frame.
class PictureGroup {
 public:
  enum class Result {
    kComplete,  // the frame is whole, with all its pictures
    kHeld,      // more pictures belong to it
    kDropped,   // a B picture with nothing that it could follow
    kDamaged,
    kNoMemory,
  };
  // frame: one picture behind its block header; extra: the B pictures that its group announces. A frame of
  // several pictures gets a type and a count of its own.
  Result Add(FrameBuffer* frame, uint32_t extra, _IDMX_VIDEO_INFO* video);
  // Whether the picture added last is the first of a group that is held.
  bool IsOpened() const { return count_ == 1; }
  void Drop();
  void Free();

 private:
  FrameBuffer held_;
  uint32_t count_ = 0;
};

}  // namespace zelvo
