#pragma once

#include "codecs/svac/svac_context.h"
#include "codecs/svac/svac_tables.h"

// The loop filter of a slice. It never crosses into another slice.
class SvacDeblocker {
 public:
  SvacDeblocker(const SVACDEC_simd_funcs& kernels, const SvacSlice& slice);

  // Filters those macroblocks from first_x to before end_x that have the stamp.
  void filter_row(const SvacMacroblock* row, const SvacMacroblock* row_above, uint64_t stamp, int mb_y, int first_x,
                  int end_x);

 private:
  // The thresholds of one plane. Each is worked out when it is first asked for: a slice may be one macroblock.
  class Thresholds {
   public:
    Thresholds(const SvacSlice& slice, uint32_t extra_bits);
    const SvacEdgeThresholds& between(int qp, int other_qp);

   private:
    int extra_bits_, alpha_offset_, beta_offset_;
    // Chroma's quantisers grow with its depth.
    static constexpr int kQuantisers = kSvacMaxQp + 1 + 7 * kSvacMaxExtraBits;
    bool known_[kQuantisers] = {};
    SvacEdgeThresholds kept_[kQuantisers];
  };

  void filter_mb(const SvacMacroblock& mb, const SvacMacroblock* left, const SvacMacroblock* above, uint8_t* luma,
                 uint8_t* chroma);

  const SVACDEC_simd_funcs& kernels_;
  const SvacView& view_;
  Thresholds luma_, chroma_;
};
