/*
 * Hands out aligned pieces of one buffer by advancing a single counter, which grows even when
 * nothing fits, so that the same calls can measure a layout.
 */
#include "codecs/support/carver.h"

#include <memory>

#include "common/Sanitizers.h"

#if ZELVO_ADDRESS_SANITIZER
#include <sanitizer/asan_interface.h>
#endif

namespace {

constexpr size_t kGap = ZELVO_ADDRESS_SANITIZER ? 64 : 0;

void Poison([[maybe_unused]] void* start, [[maybe_unused]] size_t size) {
#if ZELVO_ADDRESS_SANITIZER
  __asan_poison_memory_region(start, size);
#endif
}

}  // namespace

Carver::Carver(void* buffer, size_t size) {
  if (!buffer) return;
  // Must precede std::align, which changes buffer and size.
  Forget(buffer, size);
  if (std::align(kAlign, 1, buffer, size)) {
    base_ = static_cast<uint8_t*>(buffer);
    size_ = size;
  }
}

void Carver::Forget([[maybe_unused]] void* buffer, [[maybe_unused]] size_t size) {
#if ZELVO_ADDRESS_SANITIZER
  __asan_unpoison_memory_region(buffer, size);
#endif
}

void* Carver::TakeBytes(size_t bytes) {
  const size_t at = used_;
  // 100 bytes advance it by 128, or by 192 with the gap.
  used_ += (bytes + kAlign - 1) / kAlign * kAlign + kGap;
  if (!Fits()) return nullptr;
  Poison(base_ + at + bytes, used_ - at - bytes);
  return base_ + at;
}
