#pragma once

#include <optional>

#include "tests/writers/ByteString.h"

namespace writers {

struct RtpPacket {
  uint32_t payload_type;
  uint32_t time_stamp;
  bool marker = true;
  ByteString payload;
  std::optional<uint16_t> profile = {};  // with an extension
  ByteString extension = {};             // whole 32-bit words
  uint32_t ssrc = 4096;
};

// Packets behind their lengths, numbered in their order.
class RtpWriter {
 public:
  RtpWriter& Add(const RtpPacket& packet);
  const ByteString& Bytes() const { return bytes_; }

 private:
  ByteString bytes_;
  uint16_t sequence_ = 0;
};

}  // namespace writers
