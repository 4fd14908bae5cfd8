#pragma once

#include <cstdint>
#include <deque>

#include "ZR_CrossPlatformLib/ZR_Memory.h"
#include "ZR_CrossPlatformLib/ZR_Thread.h"

// The bytes between a source and its splitter. Unread bytes always lie in one piece, so that a splitter
// parses them in place; they move to the front when the tail has no room for new data.
//
// Each operation is atomic. What GetData and GetWriteBufandSize give stays valid while the caller keeps
// others from writing or resizing, with a lock of its own.
class CCycleBuf {
 public:
  explicit CCycleBuf(uint32_t capacity);  // throws std::bad_alloc

  // Whether InputData writes the length (32 bits, little-endian) in front of the data.
  void NeedAddDataLen(int on);
  uint32_t GetCapacity() {
    CMPLock lock(mutex_);
    return capacity_;
  }
  // What InputData or a direct write can take now.
  uint32_t GetAvailableBufSize();
  // 0, MP_E_NO_ROOM or MP_E_PARAMETER.
  uint32_t InputData(const uint8_t* data, uint32_t length);
  void GetData(uint8_t** data, uint32_t* length);
  void GetRemainBufandSize(uint8_t** data, uint32_t* length) { GetData(data, length); }
  // The first size bytes of the data are used up.
  void SetSplittedLen(uint32_t size);
  // When InputData was given the byte that was used up last, by ZR_GetTickCount; 0 before there is one.
  int64_t GetArrival();

  // For one reader that parses without a lock: the unread data stays where it is, whatever others do to the
  // buffer, until it is given back with the number of bytes that were used. False when the buffer was emptied
  // meanwhile.
  void Borrow(uint8_t** data, uint32_t* length);
  bool GiveBack(uint32_t used);
  void Reset();

  // A direct write: fill up to *size bytes of *area, then say how many.
  void GetWriteBufandSize(uint8_t** area, uint32_t* size);
  uint32_t SetWritedSize(uint32_t size);

  // Keeps the unread data when the new capacity holds it. 0, or MP_E_NO_MEMORY and nothing has changed.
  uint32_t UpdateBufLen(uint32_t capacity);

 private:
  struct Arrival {
    uint64_t end;  // of the bytes that came until the next one, counted from the first of all
    int64_t time;
  };

  uint32_t FreeSize() const;
  void NoteArrival(uint64_t end);
  bool MoveToFront();
  void MoveTo(ZR_AlignedPtr<uint8_t> block, uint32_t capacity);

  ZR_AlignedPtr<uint8_t> block_;
  ZR_AlignedPtr<uint8_t> borrowed_block_;  // when it was replaced under the reader
  bool borrowed_ = false;
  bool emptied_ = false;
  uint32_t capacity_ = 0;
  uint32_t read_ = 0;
  uint32_t write_ = 0;
  uint32_t prefix_size_ = 0;
  uint64_t written_ = 0;  // bytes, in all
  std::deque<Arrival> arrivals_;
  CMPMutex mutex_;
};
