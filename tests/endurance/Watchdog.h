#pragma once

#include <chrono>
#include <functional>
#include <string>

// Says what is wrong and aborts, so that a debugger or a core dump shows where every thread was.
[[noreturn]] void Fail(const std::string& what);

// From here on the program fails when a watched call takes longer.
void StartWatchdog(std::chrono::seconds patience);
std::string LongestCall();

// A call, for as long as the object lives.
class Watched {
 public:
  explicit Watched(const char* name);
  ~Watched();
  Watched(const Watched&) = delete;
  Watched& operator=(const Watched&) = delete;

 private:
  size_t slot_ = 0;
};
#define WATCH(call) (Watched(#call), call)

bool WaitUntil(const std::function<bool()>& condition, std::chrono::milliseconds most);
// Whether another thread of the process runs, or waits for a processor.
bool OthersWork();

// What the process holds.
struct Resources {
  static Resources Now();
  // Prints both. Whether all is back that players took since then.
  bool AreBackTo(const Resources& before) const;

  long threads;
  long descriptors;
  long heap_kb;
  long resident_kb;
};
