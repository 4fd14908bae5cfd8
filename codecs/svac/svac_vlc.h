/*
 * Supplies the elements of a variable-length slice to the slice decoder from its own copy of the
 * bitstream. Failures gather in one flag that is never reset, so the decoder can go on reading and
 * ask good() afterwards. Skipped macroblocks are counted down from a run that readMbSkipFlag and
 * readSliceEndFlag share.
 */
#pragma once

#include "codecs/svac/svac_context.h"
#include "codecs/svac/svac_residual.h"

// The elements of a variable-length slice. One that is out of range reads as something harmless and fails the reader.
class SvacVlcReader {
 public:
  SvacVlcReader(const SvacSlice& slice, const SVACDEC_BITSTREAM& bits)
      : bits_(bits),
        reference_bits_(slice.type == kSvacP && slice.field_picture ? 2 : 1),
        chroma_patterns_(slice.sequence->chroma_format == 1) {}

  bool good() const { return !failed_ && bits_.left() >= -kSvacOverrunBits; }
  // A run may cover macroblocks after the last bit, so the slice isn't over while one is pending.
  bool readSliceEndFlag() const { return skip_run_ <= 0 && bits_.left() <= 0; }
  bool was_cut() const { return false; }  // zeros are no codes

  bool readMbSkipFlag() {
    if (skip_run_ < 0) {
      skip_run_ = bits_.get_ue();
      failed_ |= skip_run_ == SVACDEC_BITSTREAM::kNoCode;
    }
    // A run of 2 answers true, true, false and ends at -1: the coded macroblock after a run reads
    // no run of its own.
    return skip_run_-- > 0;
  }
  uint32_t readMB_typeInfo() { return bits_.get_ue(); }
  bool readSvcFlag() { return bits_.get_flag(); }
  bool readPredModeFlag() { return bits_.get_flag(); }
  int readIntraPredMode() { return static_cast<int>(bits_.get_bits(2)); }
  uint32_t readCIPredMode(const SvacPlace&) { return bits_.get_ue(); }

  // The type of an 8x8 macroblock holds its pattern.
  int intra_pattern(const SvacPlace&, uint32_t type) {
    // Type 0 is followed by a code for the pattern; any other type contains it, so type 5 means
    // code 4.
    return pattern(type ? type - 1 : bits_.get_ue(), 0, chroma_patterns_);
  }
  int inter_pattern(const SvacPlace&) { return pattern(bits_.get_ue(), 1, chroma_patterns_); }
  int sub_block_pattern(const SvacPlace&) { return pattern(bits_.get_ue(), 0, false); }
  int64_t readDquant() { return bits_.get_se(); }

  int readMbReference(const SvacPlace&, int) { return static_cast<int>(bits_.get_bits(reference_bits_)); }
  int64_t readMVD(const SvacPlace&, int, int) {
    const int64_t difference = bits_.get_se();
    failed_ |= difference == kSvacNoSignedCode;
    return difference;
  }

  template <SvacBlockKind KIND>
  bool block(SvacRunLevels& list) {
    const SvacRunLevelTable* table = KIND == kSvacInterBlock    ? SVACDEC_INTER_DEC.data()
                                     : KIND == kSvacChromaBlock ? SVACDEC_CHROMA_DEC.data()
                                                                : SVACDEC_INTRA_DEC.data();
    // The comparison doubles as the order of escape magnitudes: 1 for intra blocks of either size,
    // 0 for the rest.
    return read_block(table, KIND == kSvacIntraBlock || KIND == kSvacIntraBlock4x4, svac_positions(KIND), list);
  }

 private:
  int pattern(uint32_t code, int column, bool with_chroma) {
    // The bound is the size of the table, 64 or 16, so a bad code never becomes an index.
    if (code < (with_chroma ? 64u : 16u)) [[likely]] {
      return with_chroma ? SVACDEC_CBP_TAB_420[column][code] : SVACDEC_CBP_TAB_400_422[column][code];
    }
    failed_ = true;
    return 0;
  }

  bool read_block(const SvacRunLevelTable* table, unsigned escape_order, int room, SvacRunLevels& list);

  SVACDEC_BITSTREAM bits_;
  int64_t skip_run_ = -1;  // -1: the next macroblock reads one
  unsigned reference_bits_;
  bool chroma_patterns_;
  bool failed_ = false;
};
