#pragma once

#include <atomic>

// A value that several threads of a player read and write. Unlike std::atomic it can be copied, so that a
// record of them returns to its initial state in one assignment.
template <class T>
class Shared {
 public:
  Shared(T value = {}) : value_(value) {}
  Shared(const Shared& other) : value_(other.value_.load()) {}
  Shared& operator=(const Shared& other) { return *this = other.value_.load(); }
  Shared& operator=(T value) {
    value_ = value;
    return *this;
  }
  operator T() const { return value_; }
  T Exchange(T value) { return value_.exchange(value); }

 private:
  std::atomic<T> value_;
};
