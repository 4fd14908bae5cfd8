/*
 * Replaces the global operator new and delete and wraps the ZR_Aligned functions, so that
 * allocations through either pass Try, which numbers the call, lets it fail or not and counts the
 * block it hands out. The deletes and the wrapped free take one off that count. Fail sets the
 * range of failing numbers and Relieve lifts it, through atomics that all threads share.
 */
#include "tests/shortage/FailingMemory.h"

#include <atomic>
#include <cstdlib>
#include <new>

namespace {

std::atomic<int64_t> calls = 0;
// With this and the 0 below no call number is in the range, so nothing fails before the first
// Fail.
std::atomic<int64_t> first_failure = INT64_MAX;
std::atomic<int64_t> last_failure = 0;
std::atomic<int64_t> blocks = 0;

template <class Allocate>
void* Try(Allocate allocate) {
  // The old value is this call's number: Fail(3, 3) fails the fourth call alone.
  const int64_t call = calls++;
  void* const block = call >= first_failure && call <= last_failure ? nullptr : allocate();
  if (block) ++blocks;
  return block;
}

}  // namespace

void failing_memory::Fail(int64_t first, int64_t last) {
  calls = 0;
  last_failure = last;
  // Stored last: while it is INT64_MAX, as Relieve leaves it, no other thread can meet a half-set
  // range.
  first_failure = first;
}

bool failing_memory::Relieve() {
  const int64_t first = first_failure.exchange(INT64_MAX);
  return calls > first;
}

int64_t failing_memory::Blocks() {
  return blocks;
}

// Every form, since the sanitizers bring their own of each.
void* operator new(size_t size, const std::nothrow_t&) noexcept {
  // malloc(0) may return null, which would look like a failure.
  return Try([=] { return std::malloc(size ? size : 1); });
}
void* operator new[](size_t size, const std::nothrow_t&) noexcept {
  return operator new(size, std::nothrow);
}
void* operator new(size_t size) {
  void* const block = operator new(size, std::nothrow);
  return block ? block : throw std::bad_alloc();
}
void* operator new[](size_t size) {
  return operator new(size);
}
[[gnu::noinline]] void operator delete(void* block) noexcept {
  if (block) --blocks;
  std::free(block);
}
void operator delete[](void* block) noexcept {
  operator delete(block);
}
void operator delete(void* block, size_t) noexcept {
  operator delete(block);
}
void operator delete[](void* block, size_t) noexcept {
  operator delete(block);
}

// The linker leads the calls of ZR_Aligned_Malloc, ZR_Aligned_Calloc and ZR_Aligned_Free here.
extern "C" {
void* __real__Z17ZR_Aligned_Mallocmm(size_t size, size_t alignment);
void* __real__Z17ZR_Aligned_Callocmm(size_t size, size_t alignment);
void __real__Z15ZR_Aligned_FreePv(void* block);

void* __wrap__Z17ZR_Aligned_Mallocmm(size_t size, size_t alignment) {
  return Try([=] { return __real__Z17ZR_Aligned_Mallocmm(size, alignment); });
}
void* __wrap__Z17ZR_Aligned_Callocmm(size_t size, size_t alignment) {
  return Try([=] { return __real__Z17ZR_Aligned_Callocmm(size, alignment); });
}
void __wrap__Z15ZR_Aligned_FreePv(void* block) {
  if (block) --blocks;
  __real__Z15ZR_Aligned_FreePv(block);
}
}
