#include "common/StartCode.h"

#include <cstring>

namespace zelvo {

size_t FindStartCode(std::span<const uint8_t> data, size_t from) {
  // Every start code ends in a 1, and ones are rarer than zeros in padding.
  for (size_t at = from + 2; at < data.size();) {
    const void* one = std::memchr(data.data() + at, 1, data.size() - at);
    if (!one) break;
    at = static_cast<size_t>(static_cast<const uint8_t*>(one) - data.data());
    if (data[at - 1] == 0 && data[at - 2] == 0) return at - 2;
    at += 3;  // two zeros come before the next
  }
  return data.size();
}

size_t RemoveEmulation(std::span<const uint8_t> nal, uint8_t* out) {
  if (nal.empty()) return 0;
  uint8_t* to = out;
  size_t copied = 0;
  size_t at = 2;
  while (at < nal.size()) {
    const void* three = std::memchr(nal.data() + at, 3, nal.size() - at);
    if (!three) break;
    at = static_cast<size_t>(static_cast<const uint8_t*>(three) - nal.data());
    if (nal[at - 1] == 0 && nal[at - 2] == 0) {
      std::memmove(to, nal.data() + copied, at - copied);
      to += at - copied;
      copied = at + 1;
      // The zeros before the removed byte don't count for the next one.
      at += 3;
    } else {
      ++at;
    }
  }
  std::memmove(to, nal.data() + copied, nal.size() - copied);
  return static_cast<size_t>(to - out) + nal.size() - copied;
}

std::vector<uint8_t> RemoveEmulation(std::span<const uint8_t> nal) {
  std::vector<uint8_t> out(nal.size());
  out.resize(RemoveEmulation(nal, out.data()));
  return out;
}

}  // namespace zelvo
