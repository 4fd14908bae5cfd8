#pragma once

#include <cstdint>

// Counts the calls of operator new and of the platform's allocator, on all threads, and makes some of them fail.
namespace failing_memory {

// Those from first to last, counted from 0 and from now on.
void Fail(int64_t first, int64_t last);
// Ends the shortage. False: no call came so far that it failed.
bool Relieve();
// Blocks that were not given back yet.
int64_t Blocks();

}  // namespace failing_memory
