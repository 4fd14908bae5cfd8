#pragma once

#include <cstdint>
#include <utility>

#include "ZR_CrossPlatformLib/ZR_Memory.h"

// An aligned block that is kept from frame to frame and replaced only by a larger one.
class GrowingBuffer {
 public:
  // False when memory is short, and then the block is as it was. What it held is lost when it grows.
  bool Reserve(uint64_t size) {
    if (size <= capacity_) return true;
    void* block = ZR_Aligned_Malloc(size, 64);
    if (!block) return false;
    data_.reset(static_cast<uint8_t*>(block));
    capacity_ = size;
    return true;
  }
  void Release() {
    data_.reset();
    capacity_ = 0;
  }
  // With another block from ZR_Aligned_Malloc or ZR_Aligned_Calloc. Both are below 4 GiB.
  void Exchange(uint8_t*& block, uint32_t& capacity) {
    data_.reset(std::exchange(block, data_.release()));
    capacity_ = std::exchange(capacity, static_cast<uint32_t>(capacity_));
  }
  uint8_t* Data() const { return data_.get(); }
  uint64_t Capacity() const { return capacity_; }

 private:
  ZR_AlignedPtr<uint8_t> data_;
  uint64_t capacity_ = 0;
};
