#include "ZR_CrossPlatformLib/ZR_Memory.h"

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstdlib>

namespace {

// The address of the underlying allocation lies just below the block.
void* AlignedBlock(size_t size, size_t alignment, void* (*allocate)(size_t)) {
  if (alignment != 0 && !std::has_single_bit(alignment)) return nullptr;
  alignment = std::max(alignment, alignof(void*));
  size_t total;
  if (__builtin_add_overflow(size, alignment, &total) || __builtin_add_overflow(total, sizeof(void*), &total)) {
    return nullptr;
  }
  void* allocation = allocate(total);
  if (!allocation) return nullptr;
  uintptr_t end = reinterpret_cast<uintptr_t>(allocation) + sizeof(void*) + alignment;
  void** block = reinterpret_cast<void**>(end & ~(alignment - 1));
  block[-1] = allocation;
  return block;
}

}  // namespace

void* ZR_Aligned_Malloc(size_t size, size_t alignment) {
  return AlignedBlock(size, alignment, std::malloc);
}

void* ZR_Aligned_Calloc(size_t size, size_t alignment) {
  return AlignedBlock(size, alignment, [](size_t total) { return std::calloc(total, 1); });
}

void ZR_Aligned_Free(void* block) {
  if (block) std::free(static_cast<void**>(block)[-1]);
}
