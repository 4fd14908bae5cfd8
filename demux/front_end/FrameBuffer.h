#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "demux/IDemux.h"

namespace zelvo {

// The bytes of the frame that is being gathered.
class FrameBuffer {
 public:
  // False leaves what is held: no memory, or more than a frame may have.
  bool Append(std::span<const uint8_t> bytes);
  // Room for count bytes behind what is held, to be filled by the caller; null as above.
  uint8_t* Extend(size_t count);

  std::span<uint8_t> Bytes() { return {data_.get(), size_}; }
  size_t Size() const { return size_; }
  void Clear() { size_ = 0; }
  void Erase(size_t from, size_t count);
  void Swap(FrameBuffer& other);
  void Free();

 private:
  bool Reserve(size_t size);

  std::unique_ptr<uint8_t[]> data_;
  size_t size_ = 0;
  size_t capacity_ = 0;
};

}  // namespace zelvo
