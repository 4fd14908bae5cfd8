#pragma once

#include <cstdint>
#include <span>

#include "common/BitReader.h"

// One analysis record of a stream, as its parsers get it.
struct INTEL_RECORD {
  const uint8_t* data;
  uint32_t length;
};

// What the parsers answer.
enum IntelParseResult : uint32_t {
  kIntelParsed = 1,
  kIntelRefused = 0,
  kIntelNoData = 0x80000000,
  kIntelOutOfRange = 0x80000001,  // a count that can't be, or fields past the end
};

// Reads the fields of analysis records. Past the end there are zeros.
class IntelReader {
 public:
  // length: of the whole record, of which data may be the rest.
  IntelReader(std::span<const uint8_t> data, size_t length) : bits_(data), most_(uint64_t{length} * 8 + 7) {}

  uint32_t Bits(unsigned count) { return bits_.Read(count); }
  void SkipBits(unsigned count) { bits_.Skip(count); }
  void SkipBytes(unsigned count) { bits_.Skip(uint64_t{count} * 8); }
  void Align() { bits_.Align(); }
  // Cameras leave out up to as many bytes at the end as the record's headers are long.
  uint32_t Result() const { return bits_.Position() > most_ ? kIntelOutOfRange : kIntelParsed; }

 private:
  zelvo::BitReader bits_;
  uint64_t most_;
};
