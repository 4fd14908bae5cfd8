#pragma once

#include <cstddef>
#include <cstdint>
#include <iterator>
#include <span>
#include <vector>

namespace zelvo {

// Offset of the next 00 00 01 at or after from, or the size of the data when there is none.
size_t FindStartCode(std::span<const uint8_t> data, size_t from = 0);

// What begins with a start code. Its end is looked for only when asked for: most readers need a unit's first bytes.
class Unit {
 public:
  static constexpr size_t kStartCode = 3;

  // all: from the start code on.
  Unit(std::span<const uint8_t> all, size_t offset) : all_(all), offset_(offset) {}

  size_t Offset() const { return offset_; }
  // Of the bytes behind the start code.
  uint8_t operator[](size_t index) const { return all_[kStartCode + index]; }
  std::span<const uint8_t> WithStartCode() const { return all_.first(FindStartCode(all_, kStartCode)); }
  std::span<const uint8_t> Payload() const { return WithStartCode().subspan(kStartCode); }
  // The payload and all units behind it.
  std::span<const uint8_t> Rest() const { return all_.subspan(kStartCode); }

 private:
  std::span<const uint8_t> all_;
  size_t offset_;
};

// The units of a byte stream: for (const Unit unit : Units(data)). They end where fewer bytes follow a start code than
// the reader needs. The zero in front of a start code of four bytes belongs to the unit before.
class Units {
 public:
  explicit Units(std::span<const uint8_t> data, size_t needed = 1) : data_(data), needed_(needed) {}

  class Iterator {
   public:
    explicit Iterator(const Units& units) : units_(units), at_(FindStartCode(units.data_)) {}
    Unit operator*() const { return {units_.data_.subspan(at_), at_}; }
    Iterator& operator++() {
      at_ = FindStartCode(units_.data_, at_ + Unit::kStartCode);
      return *this;
    }
    bool operator==(std::default_sentinel_t) const {
      return units_.data_.size() - at_ < Unit::kStartCode + units_.needed_;
    }

   private:
    const Units& units_;
    size_t at_;
  };
  Iterator begin() const { return Iterator(*this); }
  std::default_sentinel_t end() const { return {}; }

 private:
  std::span<const uint8_t> data_;
  size_t needed_;
};

// Copies a NAL unit without its emulation prevention bytes; out holds at least nal.size() bytes and may
// be the unit itself. Returns the bytes written.
size_t RemoveEmulation(std::span<const uint8_t> nal, uint8_t* out);
std::vector<uint8_t> RemoveEmulation(std::span<const uint8_t> nal);

}  // namespace zelvo
