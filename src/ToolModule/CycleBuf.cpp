/*
 * Keeps the unread bytes between read_ and write_ in one aligned block, so a reader sees them in
 * one piece. Writers append at write_, the reader advances read_, and the gap in front is regained
 * by moving the unread part to the start. While a reader has borrowed the data, such a move goes
 * to a fresh block and the old one is kept until GiveBack. Public methods lock mutex_ and some
 * call each other under it, so one thread must be able to lock it twice; the private helpers rely
 * on that lock.
 */
#include "src/ToolModule/CycleBuf.h"

#include <algorithm>
#include <new>
#include <utility>

#include "ZR_CrossPlatformLib/ZR_Timer.h"
#include "ZelvoPlayer.h"
#include "common/ByteReader.h"

namespace {

// Room behind the capacity, so that a parser that looks a little too far still reads memory of ours.
constexpr size_t kTail = 1024;
constexpr uint8_t kFill = 0xAC;

// An application that keeps the buffer full would have all of it moved for every chunk. Its data slides on behind the
// capacity instead; for the others those pages are never touched and cost nothing.
uint64_t Reach(uint32_t capacity) {
  // Computed in 64 bits and capped, because read_ and write_ are 32-bit offsets. A capacity of
  // 1000 gives 1500; one of 3000000000 would give 4500000000 and is cut to 4294967295.
  return std::min<uint64_t>(uint64_t{capacity} * 3 / 2, UINT32_MAX);
}

ZR_AlignedPtr<uint8_t> NewBlock(uint32_t capacity) {
  ZR_AlignedPtr<uint8_t> block(static_cast<uint8_t*>(ZR_Aligned_Calloc(Reach(capacity) + kTail, 64)));
  if (block) ZR_MemorySet(block.get(), kFill, capacity + kTail);
  return block;
}

}  // namespace

CCycleBuf::CCycleBuf(uint32_t capacity) : block_(NewBlock(capacity)), capacity_(capacity) {
  if (!block_) throw std::bad_alloc();
}

void CCycleBuf::NeedAddDataLen(int on) {
  CMPLock lock(mutex_);
  prefix_size_ = on ? 4 : 0;
}

uint32_t CCycleBuf::FreeSize() const {
  // Counts the gap before read_ too: capacity 1000, read_ 200 and write_ 900 leave 300, or 296
  // with the length prefix.
  uint32_t free = capacity_ - (write_ - read_);
  return free > prefix_size_ ? free - prefix_size_ : 0;
}

uint32_t CCycleBuf::GetAvailableBufSize() {
  CMPLock lock(mutex_);
  return FreeSize();
}

bool CCycleBuf::MoveToFront() {
  // Shifting in place would change the bytes under the borrowing reader, so the data is copied to
  // another block.
  if (borrowed_) {
    auto block = NewBlock(capacity_);
    if (!block) return false;
    MoveTo(std::move(block), capacity_);
    return true;
  }
  ZR_MemMove(block_.get(), block_.get() + read_, write_ - read_);
  write_ -= read_;
  read_ = 0;
  return true;
}

void CCycleBuf::MoveTo(ZR_AlignedPtr<uint8_t> block, uint32_t capacity) {
  uint32_t unread = write_ - read_;
  if (unread > capacity) {
    unread = 0;
    emptied_ = true;
  }
  ZR_MemoryCopy(block.get(), block_.get() + read_, unread);
  read_ = 0;
  write_ = unread;
  block_.swap(block);
  capacity_ = capacity;
  // Only the first replaced block is the one the reader points into. Blocks replaced later during
  // the same loan are freed on return.
  if (borrowed_ && !borrowed_block_) borrowed_block_ = std::move(block);
}

uint32_t CCycleBuf::InputData(const uint8_t* data, uint32_t length) {
  CMPLock lock(mutex_);
  if (!data) return MP_E_PARAMETER;
  if (uint64_t{prefix_size_} + length > capacity_ - (write_ - read_)) return MP_E_NO_ROOM;
  // Moving pays only when the gap in front is at least as large as the unread part. With capacity
  // 1000, read_ 100 and write_ 950, 60 more bytes end at 1010, below 1500, and nothing moves. With
  // read_ 600 and write_ 1010 the limit is 1000, so 410 bytes move.
  const uint64_t end = write_ - read_ > read_ ? Reach(capacity_) : capacity_;
  if (uint64_t{write_} + prefix_size_ + length > end && !MoveToFront()) return MP_E_NO_ROOM;
  // Must run before write_ advances, as it subtracts the old unread size from the old total.
  NoteArrival(written_ + prefix_size_ + length);
  if (prefix_size_) {
    zelvo::ByteWriter({block_.get() + write_, prefix_size_}).U32Le(length);
    write_ += prefix_size_;
  }
  ZR_MemoryCopy(block_.get() + write_, data, length);
  write_ += length;
  return MP_OK;
}

// Data comes in small pieces, and may wait for long.
void CCycleBuf::NoteArrival(uint64_t end) {
  constexpr int64_t kApart = 5;  // ms
  const int64_t now = ZR_GetTickCount();
  while (arrivals_.size() > 1 && arrivals_.front().end < written_ - (write_ - read_)) arrivals_.pop_front();
  // Pieces less than 5 ms after an entry's time join it: arrivals at 100 and 102 share one entry,
  // and 107 starts another.
  if (arrivals_.empty() || now - arrivals_.back().time >= kApart) arrivals_.push_back({end, now});
  arrivals_.back().end = written_ = end;
}

int64_t CCycleBuf::GetArrival() {
  CMPLock lock(mutex_);
  // With 700 bytes written and 200 unread, 500 are used, so entries ending at 300 and 700 give the
  // second one's time.
  const uint64_t used = written_ - (write_ - read_);
  const auto found = std::ranges::find_if(arrivals_, [=](const Arrival& arrival) { return arrival.end >= used; });
  return found == arrivals_.end() ? 0 : found->time;
}

void CCycleBuf::GetData(uint8_t** data, uint32_t* length) {
  CMPLock lock(mutex_);
  if (!data || !length) return;
  *data = block_.get() + read_;
  *length = write_ - read_;
}

void CCycleBuf::SetSplittedLen(uint32_t size) {
  CMPLock lock(mutex_);
  // A size beyond the unread data is ignored altogether, not cut down.
  if (size <= write_ - read_) read_ += size;
}

void CCycleBuf::Borrow(uint8_t** data, uint32_t* length) {
  CMPLock lock(mutex_);
  GetData(data, length);
  borrowed_ = true;
  emptied_ = false;
}

bool CCycleBuf::GiveBack(uint32_t used) {
  CMPLock lock(mutex_);
  borrowed_ = false;
  borrowed_block_.reset();
  // After a Reset or a shrink that dropped the data, used refers to bytes already gone, and
  // applying it would skip newer ones.
  if (!emptied_) SetSplittedLen(used);
  return !emptied_;
}

void CCycleBuf::Reset() {
  CMPLock lock(mutex_);
  read_ = write_;  // new data goes behind what may be borrowed
  emptied_ = true;
}

void CCycleBuf::GetWriteBufandSize(uint8_t** area, uint32_t* size) {
  CMPLock lock(mutex_);
  if (!area || !size) return;
  *size = FreeSize();
  *area = nullptr;
  if (*size == 0) return;
  // The free size includes the gap in front, so the data must start at 0 for the area to be one
  // piece.
  if (read_ != 0 && !MoveToFront()) {
    *size = 0;
    return;
  }
  *area = block_.get() + write_;
}

uint32_t CCycleBuf::SetWritedSize(uint32_t size) {
  CMPLock lock(mutex_);
  // Data may have slid past the capacity; the minimum keeps the subtraction from wrapping, and
  // then only a size of 0 is accepted.
  if (size > capacity_ - std::min(write_, capacity_)) return MP_E_NO_ROOM;
  write_ += size;
  return MP_OK;
}

uint32_t CCycleBuf::UpdateBufLen(uint32_t capacity) {
  CMPLock lock(mutex_);
  if (capacity == capacity_) return MP_OK;
  auto block = NewBlock(capacity);
  if (!block) return MP_E_NO_MEMORY;
  MoveTo(std::move(block), capacity);
  return MP_OK;
}
