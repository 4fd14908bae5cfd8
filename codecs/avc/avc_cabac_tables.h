#pragma once

#include <cstdint>

constexpr int kAvcContexts = 460;

extern const int8_t cabac_context_init_I[kAvcContexts][2];
extern const int8_t cabac_context_init_PB[3][kAvcContexts][2];  // by cabac_init_idc

// What a bin needs, addressed by the context's state byte (pStateIdx << 1 | valMPS) as it stands.
struct AvcCabacTables {
  // Range of the unlikely value and, 8 bits above, the places by which it is scaled up afterwards: 16 bits for each
  // value of the two bits below the range's highest. So the state, known early, is all that a load waits for.
  uint64_t unlikely[128];
  uint8_t next_state[256];  // 128 + state after the likely value, 127 - state after the other
};
extern const AvcCabacTables h264_cabac_tables;
