#pragma once

#include "codecs/svac/svac_arithmetic.h"
#include "codecs/svac/svac_context.h"
#include "codecs/svac/svac_residual.h"

// The elements of an arithmetic slice. A code that is too long reads as something harmless and fails the reader.
class SvacCabacReader {
 public:
  SvacCabacReader(const SvacSlice& slice, const SVACDEC_BITSTREAM& bits)
      : state_(bits.aligned_rest()), field_(slice.field_picture), failed_(!state_.began_well()) {}

  bool good() const { return !failed_ && !state_.overran() && !state_.drained(); }
  bool readSliceEndFlag() { return state_.end_of_slice(); }
  // For a slice that reached the picture's end without its end bin. The decoder reads less than two bytes ahead, and
  // zeros can pass for many cheap macroblocks.
  bool was_cut() const { return state_.overran(16); }

  bool readMbSkipFlag() {
    if (state_.decode(contexts_[kSkip])) return false;
    zeros(kSkip + 1, kSkip + 1, kLongestCode - 2);
    previous_qp_delta_ = false;
    return true;
  }
  uint32_t readMB_typeInfo() {
    constexpr uint8_t DMapNonSkip[] = {5, 0, 1, 2, 3, 4};
    return DMapNonSkip[std::min(zeros(kType, kType + 4, kLongestCode - 1), 5)];
  }
  // A long code runs on through the contexts of other elements.
  bool readSvcFlag() { return zeros(kLayer, kLayer + kLongestCode, kLongestCode - 1) != 0; }
  bool readPredModeFlag() { return bin(kModeFlag); }
  int readIntraPredMode();
  uint32_t readCIPredMode(const SvacPlace& place);

  int intra_pattern(const SvacPlace& place, uint32_t) { return inter_pattern(place); }
  int inter_pattern(const SvacPlace& place) {
    const int pattern = readCBP(place);
    if (pattern == 0) previous_qp_delta_ = false;
    return pattern;
  }
  // Coded like a macroblock's, chroma bins and all.
  int sub_block_pattern(const SvacPlace& place) { return readCBP(place) & 15; }
  int readDquant();

  // These two look at what the macroblock's earlier blocks have put into its record.
  int readMbReference(const SvacPlace& place, int block);
  int readMVD(const SvacPlace& place, int block, int component);

  template <SvacBlockKind KIND>
  bool block(SvacRunLevels& list) {
    return readTranscoef(kCoefficients + kCoefficientSet * (2 * field_ + (KIND == kSvacChromaBlock)),
                         svac_positions(KIND), list);
  }

 private:
  // The first context of each element.
  enum : int {
    kSkip = 0,
    kType = 3,
    kLayer = 18,
    kModeFlag = 20,
    kMode = 21,
    kQpDelta = 24,
    kLumaPattern = 28,
    kChromaPattern = 32,
    kVector = 40,
    kReference = 52,
    kCoefficients = 58,
    kChromaMode = 327,
    kContexts = 331,
  };
  static constexpr int kCoefficientSet = 67;
  static constexpr int kLongestCode = 64;

  bool bin(int context) { return state_.decode(contexts_[context]); }
  // The 0 bins before a 1, at most limit; each bin takes the next context up to last.
  int zeros(int context, int last, int limit) {
    for (int count = 0; count <= limit; ++count, context += context < last) {
      if (bin(context)) return count;
    }
    return fail();
  }
  int fail() {
    failed_ = true;
    return 0;
  }
  int readCBP(const SvacPlace& place);
  bool readTranscoef(int set, int room, SvacRunLevels& list);

  SVACDEC_ARIDECO_STATE state_;
  bool field_;
  bool failed_;
  bool previous_qp_delta_ = false;  // wasn't 0
  SVACDEC_BIARI_CONTEXT contexts_[kContexts];
};
