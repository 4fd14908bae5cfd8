/*
 * Gathers a frame in one block of memory that grows as needed and is kept between frames. Append
 * and Extend make room through Reserve, which moves the held bytes, so pointers from Bytes or
 * Extend hold only until the next growth.
 */
#include "demux/front_end/FrameBuffer.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

namespace zelvo {

namespace {

constexpr size_t kFirstSize = 512 * 1024;
// Decoders read some bytes past the end of a frame.
constexpr size_t kSpare = 1024;
constexpr uint8_t kFill = 0xAC;

}  // namespace

bool FrameBuffer::Reserve(size_t size) {
  if (size <= capacity_) return true;
  if (size > kIdmxMaxFrame) return false;
  // By half, as transport streams append 184 bytes at a time.
  size_t wanted = std::min<size_t>(std::max({size, kFirstSize, capacity_ + capacity_ / 2}), kIdmxMaxFrame);
  // The spare bytes aren't counted in capacity_, so they stay behind even a full buffer.
  std::unique_ptr<uint8_t[]> grown(new (std::nothrow) uint8_t[wanted + kSpare]);
  if (!grown) return false;
  if (size_ != 0) std::memcpy(grown.get(), data_.get(), size_);
  std::memset(grown.get() + size_, kFill, wanted + kSpare - size_);
  data_ = std::move(grown);
  capacity_ = wanted;
  return true;
}

bool FrameBuffer::Append(std::span<const uint8_t> bytes) {
  if (bytes.empty()) return true;
  uint8_t* to = Extend(bytes.size());
  if (!to) return false;
  std::memcpy(to, bytes.data(), bytes.size());
  return true;
}

uint8_t* FrameBuffer::Extend(size_t count) {
  // The count is checked first, so that the sum can't wrap around.
  if (count > kIdmxMaxFrame || !Reserve(size_ + count)) return nullptr;
  uint8_t* to = data_.get() + size_;
  size_ += count;
  return to;
}

void FrameBuffer::Erase(size_t from, size_t count) {
  // A range past the end is cut: of 10 bytes, erasing 5 from 8 on removes 2.
  from = std::min(from, size_);
  count = std::min(count, size_ - from);
  if (count == 0) return;
  std::memmove(data_.get() + from, data_.get() + from + count, size_ - from - count);
  size_ -= count;
}

void FrameBuffer::Swap(FrameBuffer& other) {
  std::swap(data_, other.data_);
  std::swap(size_, other.size_);
  std::swap(capacity_, other.capacity_);
}

void FrameBuffer::Free() {
  data_.reset();
  size_ = 0;
  capacity_ = 0;
}

}  // namespace zelvo
