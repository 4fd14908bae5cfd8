#pragma once

#include <cstdint>

#include "codecs/support/bit_window.h"

// The coefficients of blocks, stored in raster order into blocks that are zero. False: damaged.

// The difference of an intra DC level to its prediction, where it has a code of its own.
bool MP4DEC_get_dc_difference(BitWindow& bits, bool luma, int16_t& difference);

// Levels, from place start of the scan on.
bool MP4DEC_intra_block_vld(BitWindow& bits, int16_t* block, int scan, int start);

// Dequantised coefficients of count blocks that follow each other.
bool MP4DEC_inter_block_h263_vld(BitWindow& bits, int16_t* blocks, int count, int scan, int quant, const uint16_t*);
bool MP4DEC_inter_block_mpeg_vld(BitWindow& bits, int16_t* blocks, int count, int scan, int quant,
                                 const uint16_t* matrix);
