/*
 * Finds calls that hang and resources that aren't given back. A watched call holds one entry of a
 * shared table, with its name and its start; a detached thread scans the table and aborts the
 * process once an entry is older than the patience. When the call ends, the entry is freed and its
 * time competes for the longest one. Separately, threads, descriptors and memory are counted at
 * two moments and compared.
 */
#include "tests/endurance/Watchdog.h"

#include <malloc.h>

#include <array>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <thread>

// There under the address and the thread sanitizer, which have a heap of their own.
extern "C" [[gnu::weak]] size_t __sanitizer_get_current_allocated_bytes();

namespace {

using namespace std::chrono;

// Anything stronger would order the threads that call, and hide their races from the thread sanitizer.
constexpr auto kRelaxed = std::memory_order_relaxed;

struct Slot {
  std::atomic<long> since;  // 0: free
  std::atomic<const char*> name;
};
std::array<Slot, 2000> g_slots;
std::atomic<long> g_longest;
std::atomic<const char*> g_longest_name = "";

// Left to itself, each of the heap's many arenas learns to keep tens of megabytes that are free.
[[maybe_unused]] const int g_heap_gives_back = mallopt(M_TRIM_THRESHOLD, 128 << 10);

long NowMs() {
  return duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
}

long Entries(const char* folder) {
  return std::distance(std::filesystem::directory_iterator(folder), {});
}

}  // namespace

void Fail(const std::string& what) {
  std::fprintf(stderr, "FAILED: %s\n", what.c_str());
  std::abort();
}

void StartWatchdog(seconds patience) {
  // Patience is captured by value, since the thread outlives this call and runs until the process
  // ends.
  std::thread([patience] {
    for (;; std::this_thread::sleep_for(100ms)) {
      for (const Slot& slot : g_slots) {
        const long now = NowMs();
        const long since = slot.since.load(kRelaxed);
        if (since == 0 || milliseconds(now - since) <= patience) continue;
        Fail(slot.name.load(kRelaxed) + (" takes over " + std::to_string(patience.count()) + " s"));
      }
    }
  }).detach();
}

std::string LongestCall() {
  return std::to_string(g_longest) + " ms (" + g_longest_name.load() + ")";
}

Watched::Watched(const char* name) {
  // A failed exchange writes the slot's start into free, so it has to be 0 again before the next
  // slot is tried. With all 2000 taken, at() throws.
  for (long free = 0; !g_slots.at(slot_).since.compare_exchange_strong(free, NowMs(), kRelaxed); free = 0) ++slot_;
  g_slots[slot_].name.store(name, kRelaxed);
}

Watched::~Watched() {
  const char* const name = g_slots[slot_].name.load(kRelaxed);
  const long took = NowMs() - g_slots[slot_].since.exchange(0, kRelaxed);
  // A failed exchange reloads longest, so the loop ends without a change when another thread has
  // meanwhile recorded a longer call.
  for (long longest = g_longest.load(kRelaxed); took > longest;) {
    if (!g_longest.compare_exchange_weak(longest, took, kRelaxed)) continue;
    g_longest_name.store(name, kRelaxed);
    break;
  }
}

bool WaitUntil(const std::function<bool()>& condition, milliseconds most) {
  // The condition is tried before the clock is read, so it gets one try even when most is 0.
  for (const auto end = steady_clock::now() + most; !condition(); std::this_thread::sleep_for(1ms)) {
    if (steady_clock::now() > end) return false;
  }
  return true;
}

bool OthersWork() {
  int running = 0;
  for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
    std::string state;
    std::getline(std::ifstream(thread.path() / "stat"), state);
    // The state follows the thread's name in parentheses. The calling thread finds itself running
    // too, hence more than 1.
    running += state.find(") R ") != std::string::npos;
  }
  return running > 1;
}

Resources Resources::Now() {
  // A thread that was waited for is still listed for a moment.
  std::this_thread::sleep_for(200ms);
  // Hands free heap pages back, or they would count as resident.
  malloc_trim(0);
  const size_t heap = __sanitizer_get_current_allocated_bytes ? __sanitizer_get_current_allocated_bytes()
                                                              : mallinfo2().uordblks + mallinfo2().hblkhd;
  long size = 0, resident_pages = 0;
  std::ifstream("/proc/self/statm") >> size >> resident_pages;
  return {Entries("/proc/self/task"), Entries("/proc/self/fd"), static_cast<long>(heap >> 10), resident_pages * 4};
}

bool Resources::AreBackTo(const Resources& before) const {
  // Both slacks are in KB: 1 MB of heap and 32 MB resident. From 5000 KB of heap, 6023 passes and
  // 6024 fails.
  constexpr long kHeapSlack = 1 << 10;
  constexpr long kResidentSlack = 32 << 10;
  std::printf("threads %ld, then %ld; descriptors %ld, then %ld; heap %ld KB, then %ld; resident %ld MB, then %ld\n",
              before.threads, threads, before.descriptors, descriptors, before.heap_kb, heap_kb,
              before.resident_kb >> 10, resident_kb >> 10);
  // Large blocks lie outside the heap. Sanitizers keep what is freed.
  const bool is_unmapped = __sanitizer_get_current_allocated_bytes || resident_kb < before.resident_kb + kResidentSlack;
  return threads <= before.threads && descriptors <= before.descriptors && heap_kb < before.heap_kb + kHeapSlack &&
         is_unmapped;
}
