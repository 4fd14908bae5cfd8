#pragma once

#include <cstdint>

// Hides a byte in the parity of 30 luminance coefficients of one macroblock, four bits in each 15 of them, by
// changing at most two.

constexpr int kNoCarrier = 0;
// Changes at most one of 15 bits so that they stand for value, 0 to 15. The number of that bit, from 1.
int JPGENC_watermarker_4_15(uint8_t* bits, uint8_t value);
// blocks: the four luminance blocks in zigzag order.
void JPGENC_embed_watermarker(uint8_t byte, int16_t (*blocks)[64]);
