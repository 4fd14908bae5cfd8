#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <span>
#include <utility>

namespace zelvo {

// A file read at 64-bit positions. Only regular files open: a directory has no bytes, and a pipe would keep the
// caller waiting.
class InputFile {
 public:
  InputFile() = default;
  ~InputFile() { Close(); }
  InputFile(InputFile&& other) noexcept
      : descriptor_(std::exchange(other.descriptor_, -1)), size_(std::exchange(other.size_, 0)) {}
  InputFile& operator=(InputFile&& other) noexcept {
    std::swap(descriptor_, other.descriptor_);
    std::swap(size_, other.size_);
    return *this;
  }

  bool Open(const char* path);
  void Close();
  // As it was when the file was opened.
  uint64_t Size() const { return size_; }
  // For a file of which only the beginning counts. What lies behind can still be read.
  void EndAt(uint64_t size) { size_ = size; }
  // Bytes read, fewer than out holds at the end of the file and after a failure.
  size_t ReadAt(uint64_t position, std::span<uint8_t> out) const;
  // For who reads on another thread: it finds the end of the file from now on.
  void Abandon() { is_abandoned_ = true; }

 private:
  std::atomic<bool> is_abandoned_ = false;
  int descriptor_ = -1;
  uint64_t size_ = 0;
};

// Frames may share their bytes, as those of a still picture do. But frames that make up for so many readings of the
// whole file are there to keep the reader busy, and aren't handed out.
constexpr uint64_t kMostReadings = 64;

}  // namespace zelvo
