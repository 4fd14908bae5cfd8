#pragma once

#include <cstddef>
#include <cstring>
#include <memory>

// Null when memory is short or alignment is no power of two. The least alignment is that of a pointer. Blocks of 2 MiB
// and more prefer large pages: far fewer page faults and translations, but a touch may cost 2 MiB.
void* ZR_Aligned_Malloc(size_t size, size_t alignment);
// The same, zeroed. Pages of a large block cost nothing until they are touched.
void* ZR_Aligned_Calloc(size_t size, size_t alignment);
void ZR_Aligned_Free(void* block);

inline void* ZR_MemoryCopy(void* to, const void* from, size_t size) {
  return size ? std::memcpy(to, from, size) : to;
}
inline void* ZR_MemMove(void* to, const void* from, size_t size) {
  return size ? std::memmove(to, from, size) : to;
}
inline void* ZR_MemorySet(void* to, int value, size_t size) {
  return size ? std::memset(to, value, size) : to;
}
inline void ZR_ZeroMemory(void* to, size_t size) {
  ZR_MemorySet(to, 0, size);
}

// An aligned block with an owner.
struct ZR_AlignedDelete {
  void operator()(void* block) const { ZR_Aligned_Free(block); }
};
template <typename T>
using ZR_AlignedPtr = std::unique_ptr<T, ZR_AlignedDelete>;
