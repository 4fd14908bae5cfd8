#include "ZR_CrossPlatformLib/ZR_Memory.h"

#include <sys/mman.h>

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstdlib>
#include <memory>

#include "common/Sanitizers.h"

namespace {

constexpr size_t kLargePage = 2 << 20;

// Lies just below the block.
struct Prefix {
  void* allocation;
  size_t mapped;  // 0: from the heap
};

// Large blocks are mappings of their own, so that the memory of players that have gone returns to the system. A
// heap keeps most of it, in the gaps between what still lives.
void* Map([[maybe_unused]] size_t size) {
#if ZELVO_ADDRESS_SANITIZER
  return nullptr;  // it watches over the heap only
#else
  constexpr size_t kLarge = 64 << 10;
  if (size < kLarge) return nullptr;
  void* mapping = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  return mapping == MAP_FAILED ? nullptr : mapping;
#endif
}

void* AlignedBlock(size_t size, size_t alignment, void* (*allocate)(size_t)) {
  if (alignment != 0 && !std::has_single_bit(alignment)) return nullptr;
  alignment = std::max(alignment, size < kLargePage ? alignof(Prefix) : kLargePage);
  size_t total;
  if (__builtin_add_overflow(size, alignment, &total) || __builtin_add_overflow(total, sizeof(Prefix), &total)) {
    return nullptr;
  }
  Prefix prefix{Map(total), total};
  if (!prefix.allocation) prefix = {allocate(total), 0};
  if (!prefix.allocation) return nullptr;
  uintptr_t end = reinterpret_cast<uintptr_t>(prefix.allocation) + sizeof(Prefix) + alignment;
  auto* block = reinterpret_cast<Prefix*>(end & ~(alignment - 1));
  block[-1] = prefix;
  if (prefix.mapped && size >= kLargePage) madvise(block, size / kLargePage * kLargePage, MADV_HUGEPAGE);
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
  if (!block) return;
  const Prefix prefix = static_cast<Prefix*>(block)[-1];
  if (prefix.mapped) {
    munmap(prefix.allocation, prefix.mapped);
  } else {
    std::free(prefix.allocation);
  }
}
