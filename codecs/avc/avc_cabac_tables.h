#pragma once

#include <cstdint>

constexpr int kAvcContexts = 460;

extern const int8_t cabac_context_init_I[kAvcContexts][2];
extern const int8_t cabac_context_init_PB[3][kAvcContexts][2];  // by cabac_init_idc

// What a bin needs, addressed by the context's state byte (pStateIdx << 1 | valMPS) as it stands.
struct AvcCabacTables {
  uint8_t lps_range[4 * 128];  // row: the two bits of the range below its highest
  uint8_t next_state[256];     // 128 + state after the likely value, 127 - state after the other
  uint8_t shift[512];          // by range: places up to the highest bit of nine
};
extern const AvcCabacTables h264_cabac_tables;
