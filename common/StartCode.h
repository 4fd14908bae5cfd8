#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace zelvo {

// Offset of the next 00 00 01 at or after from, or the size of the data when there is none.
size_t FindStartCode(std::span<const uint8_t> data, size_t from = 0);

// Copies a NAL unit without its emulation prevention bytes; out holds at least nal.size() bytes and may
// be the unit itself. Returns the bytes written.
size_t RemoveEmulation(std::span<const uint8_t> nal, uint8_t* out);
std::vector<uint8_t> RemoveEmulation(std::span<const uint8_t> nal);

}  // namespace zelvo
