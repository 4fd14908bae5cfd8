/*
 * Keeps a bounds-checked cursor over a span of bytes, one class for reading and one for writing,
 * so that integers are taken apart and put together in a byte order of the caller's choice,
 * whatever the host's is. The methods named by width all go through one big-endian and one
 * little-endian loop, which check the room for the whole value before they touch a byte. Neither
 * class owns the bytes, so the memory must outlive it. A failure is never taken back in either
 * class.
 */
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace zelvo {

// Reads foreign bytes. Reading past the end gives 0 and leaves the reader failed, so a parser may read a
// whole record and ask Ok() once, before it uses any of the values.
class ByteReader {
 public:
  ByteReader() = default;
  explicit ByteReader(std::span<const uint8_t> data) : data_(data) {}
  // A null pointer counts as an empty span whatever the size says, so the first read fails instead
  // of following it.
  ByteReader(const void* data, size_t size) : data_(static_cast<const uint8_t*>(data), data ? size : 0) {}

  bool Ok() const { return ok_; }
  size_t Position() const { return position_; }
  size_t Left() const { return data_.size() - position_; }
  std::span<const uint8_t> Rest() const { return data_.subspan(position_); }

  uint8_t U8() { return static_cast<uint8_t>(Big(1)); }
  uint16_t U16Le() { return static_cast<uint16_t>(Little(2)); }
  uint16_t U16Be() { return static_cast<uint16_t>(Big(2)); }
  uint32_t U24Be() { return static_cast<uint32_t>(Big(3)); }
  uint32_t U32Le() { return static_cast<uint32_t>(Little(4)); }
  uint32_t U32Be() { return static_cast<uint32_t>(Big(4)); }
  uint64_t U64Le() { return Little(8); }
  uint64_t U64Be() { return Big(8); }

  void Skip(uint64_t count) {
    // Compared with what is left rather than added to the position, since a 64-bit count from
    // foreign data could wrap the sum. After the check the cast to size_t loses nothing.
    if (count > Left()) {
      Fail();
    } else {
      position_ += static_cast<size_t>(count);
    }
  }
  // The end itself is a valid position. Seeking back after a failure makes reads give real bytes
  // again, but Ok() stays false.
  void Seek(uint64_t position) {
    if (position > data_.size()) {
      Fail();
    } else {
      position_ = static_cast<size_t>(position);
    }
  }
  // The next count bytes, empty and failed when there are fewer.
  std::span<const uint8_t> Take(uint64_t count) {
    if (count > Left()) {
      Fail();
      return {};
    }
    auto taken = data_.subspan(position_, static_cast<size_t>(count));
    position_ += static_cast<size_t>(count);
    return taken;
  }

 private:
  // Going to the end makes later reads give 0 too: with three bytes left, U32Le() fails and a
  // following U8() doesn't pick up the first of the three.
  void Fail() {
    ok_ = false;
    position_ = data_.size();
  }
  uint64_t Big(size_t count) {
    if (count > Left()) {
      Fail();
      return 0;
    }
    uint64_t value = 0;
    // The first byte ends up highest: 12 34 gives 0x1234.
    for (size_t i = 0; i < count; ++i) value = value << 8 | data_[position_ + i];
    position_ += count;
    return value;
  }
  uint64_t Little(size_t count) {
    if (count > Left()) {
      Fail();
      return 0;
    }
    uint64_t value = 0;
    // Runs from the last byte to the first, so that 34 12 gives 0x1234.
    for (size_t i = count; i-- > 0;) value = value << 8 | data_[position_ + i];
    position_ += count;
    return value;
  }

  std::span<const uint8_t> data_;
  size_t position_ = 0;
  bool ok_ = true;
};

// Writes a record of known size byte by byte; what does not fit is dropped and leaves the writer failed.
class ByteWriter {
 public:
  explicit ByteWriter(std::span<uint8_t> out) : out_(out) {}

  bool Ok() const { return ok_; }
  size_t Position() const { return position_; }
  void Seek(size_t position) {
    // A failed writer stays where it is. After seeking back, Position() is the place of the cursor
    // and not the length written so far.
    ok_ = ok_ && position <= out_.size();
    if (ok_) position_ = position;
  }

  void U8(uint8_t v) { Little(v, 1); }
  void U16Le(uint16_t v) { Little(v, 2); }
  void U16Be(uint16_t v) { Big(v, 2); }
  void U32Le(uint32_t v) { Little(v, 4); }
  void U32Be(uint32_t v) { Big(v, 4); }
  void U64Le(uint64_t v) { Little(v, 8); }
  void U64Be(uint64_t v) { Big(v, 8); }
  void Bytes(std::span<const uint8_t> bytes) {
    if (!Room(bytes.size())) return;
    for (uint8_t b : bytes) out_[position_++] = b;
  }

 private:
  // All or nothing: a value that fits only in part isn't begun. The subtraction can't wrap,
  // because position_ never passes the end.
  bool Room(size_t count) {
    ok_ = ok_ && count <= out_.size() - position_;
    return ok_;
  }
  void Little(uint64_t v, size_t count) {
    if (!Room(count)) return;
    for (size_t i = 0; i < count; ++i) out_[position_++] = static_cast<uint8_t>(v >> (8 * i));
  }
  void Big(uint64_t v, size_t count) {
    if (!Room(count)) return;
    for (size_t i = count; i-- > 0;) out_[position_++] = static_cast<uint8_t>(v >> (8 * i));
  }

  std::span<uint8_t> out_;
  size_t position_ = 0;
  bool ok_ = true;
};

}  // namespace zelvo
