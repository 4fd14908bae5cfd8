#pragma once

#include <cstddef>
#include <cstdint>

// Cuts a caller's buffer into pieces on 64-byte boundaries, without touching it. Without a buffer it only counts, so
// that one function can describe a layout for both the size query and the creation.
//
// Under the address sanitizer a poisoned gap follows each piece, so sizes are larger there.
class Carver {
 public:
  Carver() = default;
  Carver(void* buffer, size_t size);

  // Null when counting, or when the buffer is used up.
  template <class T>
  T* Take(size_t count) {
    static_assert(alignof(T) <= kAlign);
    return static_cast<T*>(TakeBytes(count * sizeof(T)));
  }
  // Bytes that a buffer of any alignment needs to hold what was taken.
  size_t Needed() const { return used_ + kAlign; }
  bool Fits() const { return base_ && used_ <= size_; }

  // Lifts the gaps of an earlier layout, for whoever uses a buffer as a whole again.
  static void Forget(void* buffer, size_t size);

 private:
  static constexpr size_t kAlign = 64;

  void* TakeBytes(size_t bytes);

  uint8_t* base_ = nullptr;
  size_t size_ = 0;
  size_t used_ = 0;
};
