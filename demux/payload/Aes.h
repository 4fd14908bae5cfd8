#pragma once

#include <cstdint>

// AES with a 128-bit key, block by block, with ten rounds or with the first three. At most the first
// kAesMaxBytes are enciphered, so that a large key frame costs no more than a small one.

constexpr uint32_t kAesBlock = 16;
constexpr uint32_t kAesMaxBytes = 4096;
constexpr uint32_t kAesMaxRounds = 10;
constexpr uint32_t kAesScheduleWords = 4 * (kAesMaxRounds + 1);

void AESLIB_expand_key(const uint8_t* key, uint32_t* schedule, uint32_t rounds);
void AESLIB_decrypt(uint8_t* data, uint32_t length, const uint32_t* schedule, uint32_t rounds);
