#pragma once

#include <cstdint>

// Places of the scan positions in blocks that are stored column by column: [0] frame (zig-zag), [1] field.
extern const uint8_t AVCDEC_ZIGSCAN_TAB[2][16];
extern const uint8_t AVCDEC_ZIGSCAN8_TAB[2][64];
// CAVLC codes an 8x8 block as four blocks that take its scan positions in turn.
extern const uint8_t AVCDEC_ZIGZAG_8x8[2][4][16];
