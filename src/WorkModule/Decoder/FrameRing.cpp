/*
 * Hands out slots by three counters that only grow between resets, with released_ <= completed_ <=
 * submitted_ and at most length_ between the outer two. With length 4 and counters 3, 5 and 6,
 * three slots are in use and the next Reserve gets slot 6 % 4 = 2. Release and Reset call other
 * methods that lock again, so the mutex has to be recursive.
 */
#include "src/WorkModule/Decoder/FrameRing.h"

#include <utility>

PictureSlot* FrameRing::Reserve(uint64_t* ticket) {
  CMPLock lock(mutex_);
  if (submitted_ - released_ >= length_) return nullptr;
  *ticket = generation_;
  PictureSlot& slot = At(submitted_++);
  if (!slot.picture.Data() && spare_count_ > 0) std::swap(slot.picture, spare_blocks_[--spare_count_]);
  slot.pictures = slot.next = slot.watermark_length = 0;
  slot.placed = slot.told = false;
  slot.surface = nullptr;
  return &slot;
}

void FrameRing::TakeBack(uint64_t ticket) {
  CMPLock lock(mutex_);
  // After Drop or Reset the generation differs, and the count must not go back for a frame that
  // was already forgotten.
  if (ticket == generation_ && submitted_ > completed_) --submitted_;
}

PictureSlot* FrameRing::Completing() {
  CMPLock lock(mutex_);
  return completed_ < submitted_ ? &At(completed_) : nullptr;
}

void FrameRing::Complete() {
  CMPLock lock(mutex_);
  if (completed_ < submitted_) ++completed_;
}

void FrameRing::GiveUp() {
  CMPLock lock(mutex_);
  // These slots count as finished with the zero pictures that Reserve gave them.
  given_up_ = completed_ = submitted_;
}

PictureSlot* FrameRing::Oldest() {
  CMPLock lock(mutex_);
  return released_ < completed_ ? &At(released_) : nullptr;
}

void FrameRing::Release() {
  CMPLock lock(mutex_);
  if (released_ == completed_) return;
  // A given-up slot keeps its block, as another frame must not get memory that the codec may still
  // write to.
  if (released_ >= given_up_) Recycle(At(released_).picture);
  ++released_;
}

void FrameRing::Recycle(GrowingBuffer& block) {
  CMPLock lock(mutex_);
  if (block.Data() && spare_count_ < kSlots) std::swap(block, spare_blocks_[spare_count_++]);
}

uint32_t FrameRing::Pending() {
  CMPLock lock(mutex_);
  return static_cast<uint32_t>(submitted_ - released_);
}

void FrameRing::Drop() {
  CMPLock lock(mutex_);
  // Forwards, away from the slots that the codec may still be working in.
  completed_ = released_ = submitted_;
  ++generation_;
}

void FrameRing::Reset(uint32_t length) {
  CMPLock lock(mutex_);
  submitted_ = completed_ = released_ = given_up_ = 0;
  if (length < length_) ReleaseBuffers();  // a search has needed more than play does
  length_ = length;
  ++generation_;
}

void FrameRing::ReleaseBuffers() {
  CMPLock lock(mutex_);
  for (PictureSlot& slot : slots_) slot = {};
  ReleaseSpares();
}

void FrameRing::ReleaseSpares() {
  CMPLock lock(mutex_);
  spare_blocks_ = {};
  spare_count_ = 0;
}
