#pragma once

#include <cstdint>

// Trees: a value above 0 is the next node, any other the negated result. Which of the two branches is taken is the
// next bit.
extern const int16_t (*const differential_region_power_decoder_tree[13])[2];  // regions 1 to 13
extern const int16_t (*const table_of_decoder_tables[7])[2];                  // by category

extern const int16_t mlt_quant_centroid[8][16];
extern const int16_t rmlt_to_samples_window[320];
extern const int16_t dct_core_s[10][10];
extern const int16_t syn_bias_7khz[320];
extern const int16_t dither[320];
extern const int16_t (*const s_cos_msin_table[5])[2];  // cosine and minus sine
