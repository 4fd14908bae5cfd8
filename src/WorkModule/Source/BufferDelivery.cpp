/*
 * Lends the unread bytes of a ring buffer to the splitter, takes back what it used, and gets past
 * data that it can't finish.
 */
#include "src/WorkModule/Source/BufferDelivery.h"

#include <algorithm>

Delivery Deliver(std::unique_lock<CMPMutex>& lock, IModule& stage, int channel, CCycleBuf& buffer) {
  uint8_t* data = nullptr;
  uint32_t length = 0;
  buffer.Borrow(&data, &length);
  uint32_t left = length;
  lock.unlock();
  Delivery done;
  done.result = stage.DoOutput(channel, data, length, &left);
  lock.lock();
  // The splitter's answer is limited to what it was given, or used would wrap below zero.
  done.left = std::min(left, length);
  done.used = length - done.left;
  done.emptied = !buffer.GiveBack(done.used);
  return done;
}

Delivery DeliverLast(std::unique_lock<CMPMutex>& lock, IModule& stage, int channel, CCycleBuf& buffer) {
  constexpr int kAttempts = 64;
  for (int i = 1;; ++i) {
    const Delivery done = Deliver(lock, stage, channel, buffer);
    if (done.emptied || !done.WantsMore() || done.left == 0) return done;
    // After 63 skips of a single byte the whole rest goes, so that the loop ends.
    buffer.SetSplittedLen(i < kAttempts ? 1 : done.left);
  }
}

void MakeRoom(CCycleBuf& buffer) {
  const uint32_t capacity = buffer.GetCapacity();
  const uint32_t larger = capacity < kMaxSourceBuffer / 2 ? capacity * 2 : kMaxSourceBuffer;
  if (capacity >= kMaxSourceBuffer || buffer.UpdateBufLen(larger) != MP_OK) buffer.SetSplittedLen(1);
}
