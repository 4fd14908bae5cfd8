#pragma once

#include <array>
#include <cstdint>

#include "codecs/hevc/hevc_syntax.h"
#include "codecs/support/cabac.h"

// The first context of each syntax element.
enum HevcContext : unsigned {
  kHevcSaoMergeFlag = 0,
  kHevcSaoTypeIdx = 1,
  kHevcSplitCuFlag = 2,
  kHevcCuTransquantBypassFlag = 5,
  kHevcCuSkipFlag = 6,
  kHevcCuQpDeltaAbs = 9,
  kHevcPredModeFlag = 11,
  kHevcPartMode = 12,
  kHevcPrevIntraLumaPredFlag = 16,
  kHevcIntraChromaPredMode = 17,
  kHevcMergeFlag = 18,
  kHevcMergeIdx = 19,
  kHevcInterPredIdc = 20,
  kHevcRefIdx = 25,
  kHevcAbsMvdGreater0Flag = 27,
  kHevcAbsMvdGreater1Flag = 28,
  kHevcMvpFlag = 29,
  kHevcRqtRootCbf = 30,
  kHevcSplitTransformFlag = 31,
  kHevcCbfLuma = 34,
  kHevcCbfCbCr = 36,
  kHevcTransformSkipFlag = 40,
  kHevcLastSigCoeffXPrefix = 42,
  kHevcLastSigCoeffYPrefix = 60,
  kHevcCodedSubBlockFlag = 78,
  kHevcSigCoeffFlag = 82,
  kHevcCoeffAbsLevelGreater1Flag = 124,
  kHevcCoeffAbsLevelGreater2Flag = 148,
  kHevcContextCount = 154,
};

struct HEVCDEC_CABAC : CabacEngine {
  CabacState states[kHevcContextCount];
};

void HEVCDEC_init_cabac_decoder(HEVCDEC_CABAC* cabac, std::span<const uint8_t> substream);
void cabac_init_contexts(HEVCDEC_CABAC* cabac, const HevcSliceFields& slice);

// No encoder begins with an offset beyond the range, and bypass bins would come out beyond theirs. The reader is then
// put past the end of its data, which fails the CTU.
inline void hevc_restart(CabacReader& reader, int64_t past_end) {
  reader.Restart(past_end);
  if (reader.Offset() >= 510) reader.Restart(0);
}

// Counts bypass bins of 1, up to most.
inline int hevc_bypass_unary(CabacReader& reader, int most) {
  int count = 0;
  while (count < most && reader.Bypass()) ++count;
  return count;
}

// Exp-Golomb code of order k in bypass bins. One longer than any in a sound stream gives some value.
inline uint32_t hevc_bypass_golomb(CabacReader& reader, unsigned k) {
  uint32_t value = 0;
  while (k < 32 && reader.Bypass()) value += 1u << k++;
  if (k <= CabacReader::kMostBins) return value + reader.Bypass(k);
  value += reader.Bypass(k - 16) << 16;
  return value + reader.Bypass(16);
}
