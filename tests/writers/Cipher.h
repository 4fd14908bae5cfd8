#pragma once

#include <string>

#include "tests/writers/ByteString.h"

namespace writers {

// With a zero inside, as no text key has.
constexpr uint8_t kKey[16] = {0x00, 0x11, 0x22, 0x33, 0x44, 0x55, 0x66, 0x00,
                              0x88, 0x99, 0xAA, 0xBB, 0xCC, 0xDD, 0xEE, 0xFF};

enum Encryption : uint32_t { kThreeRounds = 1, kTenRounds = 2 };

// AES under that key, as the recorders use it: block by block, and only the whole ones of the first 4096 bytes.
void Encipher(std::span<uint8_t> bytes, Encryption encryption);
// Those parts of a frame that the recorders encipher in that codec.
void EncipherPicture(uint16_t codec, std::span<uint8_t> frame, Encryption encryption);

// What recorders send behind an H.264 picture to prove it: under the system's key "watermarkkey" and a sum over the
// picture, so that it fits no other. With the text it fills whole blocks.
ByteString WriteWatermark(std::span<const uint8_t> picture, const std::string& text);

}  // namespace writers
