#pragma once

#include <array>
#include <cstdint>

#include "ZR_CrossPlatformLib/ZR_Thread.h"
#include "src/WorkModule/Decoder/BFrameList.h"

// A frame on its way through the codec, and then its pictures on their way to the renderer.
struct PictureSlot : DecodedPicture {
  GrowingBuffer stream;
  uint32_t b_picture_count = 0;
  uint32_t pictures = 0;  // that the codec gave
  uint32_t next = 0;      // the first that the renderer hasn't taken
  uint32_t watermark_length = 0;
  bool placed = false;         // in the order of display
  uint8_t* surface = nullptr;  // of the hardware decoder, instead of a picture
};

// The slots in the order of the stream. Between Reserve and Complete a slot belongs to whoever decodes it, between
// Complete and Release to whoever hands its pictures on.
class FrameRing {
 public:
  static constexpr uint32_t kSlots = 10;

  // The next free slot, null when there is none. The ticket is for TakeBack.
  PictureSlot* Reserve(uint64_t* ticket);
  // The codec did not take the frame. Changes nothing when the ring was emptied since.
  void TakeBack(uint64_t ticket);

  // The slot that the codec finishes next, null when the ring was emptied.
  PictureSlot* Completing();
  void Complete();
  // The frames that are still in the codec give no pictures.
  void GiveUp();

  // The oldest finished slot, or null.
  PictureSlot* Oldest();
  void Release();
  // Takes the block of a picture that is gone, for the next frame.
  void Recycle(GrowingBuffer& block);

  // Slots in use.
  uint32_t Pending();
  // Forgets the frames in the codec and the finished ones.
  void Drop();
  // The same, when the codec is idle.
  void Reset(uint32_t length);
  void ReleaseBuffers();
  // The blocks that no frame uses: a search has needed more than play does.
  void ReleaseSpares();

 private:
  PictureSlot& At(uint64_t index) { return slots_[index % length_]; }

  CMPMutex mutex_;
  std::array<PictureSlot, kSlots> slots_;
  // If each slot kept its own, all would be resident, however few are in use at a time.
  std::array<GrowingBuffer, kSlots> spare_blocks_;
  uint32_t spare_count_ = 0;
  uint32_t length_ = kSlots;
  // Counted since the last reset.
  uint64_t submitted_ = 0;
  uint64_t completed_ = 0;
  uint64_t released_ = 0;
  uint64_t given_up_ = 0;  // the codec may still be writing to the slots before it
  uint64_t generation_ = 0;
};
