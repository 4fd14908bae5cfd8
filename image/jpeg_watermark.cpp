/*
 * Writes a byte into the lowest bits of quantised coefficients, its low half into the first two
 * blocks and its high half into the other two.
 */
#include "image/jpeg_watermark.h"

namespace {

// Two blocks carry four bits: coefficients 1 to 8 of the first, 1 to 7 of the second.
void EmbedHalf(uint8_t value, int16_t (*blocks)[64]) {
  // Carriers 9 to 15 are coefficients 1 to 7 of the second block; coefficient 0 of either block is
  // left alone.
  auto coefficient = [&](int carrier) -> int16_t& {
    return carrier <= 8 ? blocks[0][carrier] : blocks[1][carrier - 8];
  };
  uint8_t bits[15];
  for (int i = 0; i < 15; ++i) bits[i] = coefficient(i + 1) & 1;
  int changed = JPGENC_watermarker_4_15(bits, value);
  if (changed != kNoCarrier) coefficient(changed) ^= 1;
}

}  // namespace

// The value is the exclusive or of the numbers of all set bits. With bits 1 and 4 set it is 5; to
// store 7, 5 ^ 7 = 2, so bit 2 is flipped.
int JPGENC_watermarker_4_15(uint8_t* bits, uint8_t value) {
  int syndrome = 0;
  for (int i = 1; i <= 15; ++i) {
    if (bits[i - 1]) syndrome ^= i;
  }
  int wrong = syndrome ^ (value & 15);
  if (wrong) bits[wrong - 1] ^= 1;
  return wrong;
}

void JPGENC_embed_watermarker(uint8_t byte, int16_t (*blocks)[64]) {
  EmbedHalf(byte & 15, blocks);
  EmbedHalf(byte >> 4, blocks + 2);
}
