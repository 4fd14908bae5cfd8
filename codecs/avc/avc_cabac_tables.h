/*
 * Declares the value pairs from which AVCDEC_init_cabad_context computes the starting states.
 */
#pragma once

#include <cstdint>

constexpr int kAvcContexts = 460;

extern const int8_t cabac_context_init_I[kAvcContexts][2];
extern const int8_t cabac_context_init_PB[3][kAvcContexts][2];  // by cabac_init_idc
