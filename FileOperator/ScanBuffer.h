#pragma once

#include <algorithm>
#include <cstring>
#include <memory>

#include "FileOperator/BlankRoom.h"
#include "common/InputFile.h"

// Reads a file from some position to its end in blocks. What a parser leaves stays in front of the next one.
class ScanBuffer {
 public:
  static constexpr size_t kSize = 8 << 20;     // the largest frame that is found
  static constexpr size_t kBlock = 256 << 10;  // stays in the cache until it is parsed

  ScanBuffer(const zelvo::InputFile& file, uint64_t start)
      : file_(file), block_(std::make_unique_for_overwrite<uint8_t[]>(2 * kSize)), position_(start) {}

  std::span<uint8_t> Data() const { return {block_.get() + begin_, end_ - begin_}; }
  // Of the first byte of the data, in the file.
  uint64_t Position() const { return position_; }
  void Skip(size_t count) {
    begin_ += count;
    position_ += count;
  }
  void MoveTo(uint64_t position) {
    if (position < position_) fruitless_ = 0;  // something was found there
    begin_ = end_ = 0;
    position_ = position;
    blank_ = {};
  }
  bool IsFull() const { return end_ - begin_ == kSize; }
  // The data make sense.
  void Found() { fruitless_ = 0; }

  // Reads on behind the data. False when the file has no more, or the buffer no room, or nothing was found for long.
  bool Refill() {
    if (fruitless_ > kLongestSearch) return false;
    const size_t rest = end_ - begin_;
    // What was used up pays for moving what is left.
    if (rest <= begin_) {
      std::memmove(block_.get(), block_.get() + begin_, rest);
      begin_ = 0;
      end_ = rest;
    }
    uint8_t* const next = block_.get() + end_;
    const size_t read = file_.ReadAt(position_ + rest, {next, std::min(kSize - rest, kBlock)});
    if (blank_.Begins({next, read})) return false;
    end_ += read;
    fruitless_ += read;
    return read != 0;
  }

 private:
  static constexpr uint64_t kLongestSearch = 256 << 20;

  const zelvo::InputFile& file_;
  const std::unique_ptr<uint8_t[]> block_;
  uint64_t position_;
  size_t begin_ = 0;
  size_t end_ = 0;
  BlankRoom blank_;
  uint64_t fruitless_ = 0;  // bytes read since something was found
};
