/*
 * Joins a P picture and its announced B pictures into one frame. Add collects them in held_ and
 * swaps the whole into the caller's frame with the last one; other pictures pass through and end
 * an open group.
 */
#include "demux/front_end/PictureGroup.h"

#include "demux/vek_demux/VekFormat.h"

namespace zelvo {

PictureGroup::Result PictureGroup::Add(FrameBuffer* frame, uint32_t extra, _IDMX_VIDEO_INFO* video) {
  constexpr uint32_t kMaxExtra = 2;
  BLOCK_HEADER block;
  auto picture = frame->Bytes();
  if (!ReadBlockHeader(picture, &block) || block.type < kVekVideoI || block.type > kVekVideoB ||
      block.length > picture.size() - BLOCK_HEADER::kSize) {
    Drop();
    return Result::kDamaged;
  }
  video->extra_pictures = 0;
  if (video->frame_type != kFrameB) {
    Drop();
    if (video->frame_type != kFrameP || extra == 0 || extra > kMaxExtra) return Result::kComplete;
  } else if (count_ == 0 || extra > kMaxExtra) {
    Drop();
    return Result::kDropped;
  }
  if (!held_.Append(picture)) {
    Drop();
    return Result::kNoMemory;
  }
  ++count_;
  // With extra at 2, the P picture and the first B picture are held at counts 1 and 2; the third
  // completes kFrameTwoB with 2 extra pictures.
  if (count_ <= extra) return Result::kHeld;

  frame->Swap(held_);
  video->frame_type = count_ == 2 ? kFrameOneB : kFrameTwoB;
  video->extra_pictures = static_cast<uint16_t>(count_ - 1);
  Drop();
  return Result::kComplete;
}

void PictureGroup::Drop() {
  held_.Clear();
  count_ = 0;
}

void PictureGroup::Free() {
  held_.Free();
  count_ = 0;
}

}  // namespace zelvo
