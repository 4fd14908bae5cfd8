/*
 * Keeps copies of the frames needed to resume decoding, starting over at each key frame and
 * dropping P frames that a later reference P makes needless.
 */
#include "src/WorkModule/Decoder/PostponedFrames.h"

#include <new>
#include <utility>

#include "src/WorkModule/Decoder/FrameChoice.h"

bool PostponedFrames::Add(std::span<const uint8_t> data, const VIDEO_DEC_PARA& record) try {
  bool goes_on = true;
  if (record.frame.type == kFrameI) {
    // Take also sets is_complete_ again, so a key frame ends an earlier failure. Frames dropped
    // here make the result false.
    goes_on = Take().empty();
  } else if (record.frame.smart_frame_type == kSmartReferenceP) {
    // It needs the key frame alone, which the codec has unless it waits here.
    const bool has_key = !frames_.empty() && frames_[0].record.frame.type == kFrameI;
    frames_.resize(has_key ? 1 : 0);
    size_ = has_key ? frames_[0].data.size() : 0;
  }
  if (!is_complete_) return false;
  size_ += data.size();
  frames_.push_back({{data.begin(), data.end()}, record});
  return goes_on;
} catch (const std::bad_alloc&) {
  frames_ = {};
  // Further frames are refused until a key frame or Take.
  return is_complete_ = false;
}

std::vector<LeadingFrames::Frame> PostponedFrames::Take() {
  size_ = 0;
  is_complete_ = true;
  return std::exchange(frames_, {});
}
