// The readers of containers take buffers of many megabytes. Mapping those anew for each input, and the sanitizer's
// shadow of them, would be most of a search's time: here they are kept for the next input, poisoned while nobody has
// them. The linker sends malloc and free this way.

#include <sanitizer/asan_interface.h>

#include <cstdlib>
#include <mutex>
#include <new>

extern "C" void* __real_malloc(size_t size);
extern "C" void __real_free(void* block);

namespace {

constexpr size_t kLarge = 256 << 10;

struct Kept {
  void* block;
  size_t size;
  bool is_lent;
};
Kept g_kept[32];
std::mutex g_mutex;

}  // namespace

extern "C" void* __wrap_malloc(size_t size) {
  if (size < kLarge) return __real_malloc(size);
  const std::lock_guard lock(g_mutex);
  for (Kept& kept : g_kept) {
    if (!kept.block) kept = {__real_malloc(size), size, false};
    if (kept.size != size || kept.is_lent) continue;
    kept.is_lent = true;
    __asan_unpoison_memory_region(kept.block, size);
    return kept.block;
  }
  return __real_malloc(size);
}

extern "C" void __wrap_free(void* block) {
  const std::lock_guard lock(g_mutex);
  for (Kept& kept : g_kept) {
    if (!block || kept.block != block) continue;
    if (!kept.is_lent) std::abort();  // freed twice
    kept.is_lent = false;
    return __asan_poison_memory_region(block, kept.size);
  }
  __real_free(block);
}

void* operator new(size_t size) {
  void* const block = __wrap_malloc(size);
  return block ? block : throw std::bad_alloc();
}
void* operator new[](size_t size) {
  return operator new(size);
}
void* operator new(size_t size, const std::nothrow_t&) noexcept {
  return __wrap_malloc(size);
}
void* operator new[](size_t size, const std::nothrow_t&) noexcept {
  return __wrap_malloc(size);
}
void operator delete(void* block) noexcept {
  __wrap_free(block);
}
void operator delete[](void* block) noexcept {
  __wrap_free(block);
}
void operator delete(void* block, size_t) noexcept {
  __wrap_free(block);
}
void operator delete[](void* block, size_t) noexcept {
  __wrap_free(block);
}
