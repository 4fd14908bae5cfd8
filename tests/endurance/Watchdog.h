#pragma once

#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <thread>

// Ends the program when a call of the library takes longer than it may. One for each thread that calls.
class Watchdog {
 public:
  explicit Watchdog(std::chrono::seconds patience)
      : patience_(patience), thread_([this](std::stop_token stop) { Run(stop); }) {}

  template <typename Function>
  auto Call(const char* name, Function function) {
    name_ = name;
    started_ = Now();
    struct Done {
      Watchdog& watchdog;
      ~Done() {
        watchdog.longest_ = std::max<long>(watchdog.longest_, Now() - watchdog.started_);
        watchdog.name_ = nullptr;
      }
    } done{*this};
    return function();
  }
  long LongestMs() const { return longest_; }

 private:
  static long Now() {
    using namespace std::chrono;
    return duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
  }
  void Run(const std::stop_token& stop) {
    while (!stop.stop_requested()) {
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
      const char* const name = name_;
      if (!name || Now() - started_ < std::chrono::milliseconds(patience_).count()) continue;
      std::fprintf(stderr, "%s takes over %ld s\n", name, static_cast<long>(patience_.count()));
      std::abort();
    }
  }

  const std::chrono::seconds patience_;
  std::atomic<const char*> name_ = nullptr;
  std::atomic<long> started_ = 0;
  std::atomic<long> longest_ = 0;
  std::jthread thread_;
};
