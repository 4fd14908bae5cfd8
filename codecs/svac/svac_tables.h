#pragma once

#include <array>
#include <cstdint>

constexpr int kSvacMaxQp = 55;
constexpr uint32_t kSvacCodes = 59;  // of a run-level table; higher code numbers are escapes

// One of a family of tables for coefficients in variable-length slices. A level above the threshold moves on to the
// family's next table.
struct SvacRunLevelTable {
  struct Code {
    int8_t level;     // 0: end of block
    uint8_t advance;  // run + 1
    uint8_t onward;   // tables to move on by
    uint8_t order;    // of the table moved to, so that the next code needn't wait for it
  };
  Code codes[kSvacCodes];
  uint8_t ref_abs_level[64];  // by run: the lowest magnitude that has no code
  uint8_t order;              // of the Exp-Golomb code
  uint32_t threshold;
};

extern const std::array<SvacRunLevelTable, 7> SVACDEC_INTRA_DEC;
extern const std::array<SvacRunLevelTable, 5> SVACDEC_CHROMA_DEC;
extern const std::array<SvacRunLevelTable, 7> SVACDEC_INTER_DEC;

// Scans of frames and of fields: a position's place in the block, row by row.
extern const uint8_t SVACDEC_SACNINDEX_TBL[2][64];
extern const uint8_t SVACDEC_SACNINDEX_4x4TBL[2][16];

// Scales by QP mod 7 and by 4 * (y mod 4) + x mod 4.
extern const uint8_t SVACDEC_IQCOFF8_TBL[7][16];
extern const uint8_t SVACDEC_IQCOFF4_TBL[7][16];

// Coded block patterns of intra and of inter macroblocks by code number. The short intra table also gives the 4x4
// blocks of an 8x8 block.
extern const uint8_t SVACDEC_CBP_TAB_420[2][64];
extern const uint8_t SVACDEC_CBP_TAB_400_422[2][16];

extern const uint8_t SVACDEC_ALPHA_TAB[kSvacMaxQp + 1];
extern const uint8_t SVACDEC_BETA_TAB[kSvacMaxQp + 1];
extern const uint8_t SVACDEC_CHROMA_QP[kSvacMaxQp + 1];
extern const uint8_t SVACDEC_TC_TAB[kSvacMaxQp + 1];
