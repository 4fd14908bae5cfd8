/*
 * Reads the elements of an arithmetic slice, turning bins into modes, patterns, vectors and
 * coefficients, with contexts chosen from neighbouring macroblocks or from what was just read.
 * SvacSliceDecoder drives the reader. The longer loops work on a local copy of the arithmetic
 * state, which must be written back before the next element is read. Codes that run too long set
 * failed_, or make readTranscoef answer false.
 */
#include "codecs/svac/svac_cabac.h"

#include "codecs/svac/svac_mb_layer.h"

namespace {

constexpr int kMaxLevel = 32767;
constexpr int kMaxEscapeOnes = 12;

// Counts on while the bins are 0, to at most one above limit. The context stays in registers meanwhile.
[[gnu::always_inline]] inline int count_on(SVACDEC_ARIDECO_STATE& state, SVACDEC_BIARI_CONTEXT& context, int count,
                                           int limit) {
  SVACDEC_BIARI_CONTEXT own = context;
  while (!state.decode(own) && ++count <= limit) {
  }
  context = own;
  return count;
}

}  // namespace

int SvacCabacReader::readIntraPredMode() {
  for (int i = 0; i < 3; ++i) {
    if (bin(kMode + i)) return i + 1;
  }
  // Bins 1, 01 and 001 give 1, 2 and 3; three 0s give 0.
  return 0;
}

uint32_t SvacCabacReader::readCIPredMode(const SvacPlace& place) {
  int context = kChromaMode + (place.left->cipred_mode != 0) + (place.above->cipred_mode != 0);
  uint32_t mode = 0;
  for (; mode < 3 && bin(context); context = kChromaMode + 3) ++mode;
  return mode;
}

int SvacCabacReader::readCBP(const SvacPlace& place) {
  SVACDEC_ARIDECO_STATE state = state_;
  const int left = place.left->cbp, above = place.above->cbp;
  const auto luma = [&](int beside, int over) -> int {
    return state.decode(contexts_[kLumaPattern + (~beside & 1) + 2 * (~over & 1)]);
  };
  // Bits 0 to 3 are upper left, upper right, lower left and lower right. Each block looks at the
  // one to its left and the one above, so b1 to b3 need bins read just before.
  const int b0 = luma(left >> 1, above >> 2), b1 = luma(b0, above >> 3), b2 = luma(left >> 3, b0), b3 = luma(b2, b1);
  int pattern = b0 | b1 << 1 | b2 << 2 | b3 << 3;
  if (state.decode(contexts_[kChromaPattern + (left > 15) + 2 * (above > 15)])) {
    // The second bin shares its four contexts with the first; only the third has four of its own.
    const int context = kChromaPattern + (left >> 4 == 2) + 2 * (above >> 4 == 2);
    pattern |= state.decode(contexts_[context]) ? 48 : state.decode(contexts_[context + 4]) ? 32 : 16;
  }
  state_ = state;
  return pattern;
}

int SvacCabacReader::readDquant() {
  int ones = 0;
  for (int context = kQpDelta + previous_qp_delta_; bin(context); context = kQpDelta + std::min(ones + 1, 3)) {
    if (++ones > 2 * kSvacMaxQp) return fail();
  }
  previous_qp_delta_ = ones != 0;
  // One to four 1 bins give 1, -1, 2, -2.
  return ones & 1 ? (ones + 1) / 2 : -ones / 2;
}

int SvacCabacReader::readMbReference(const SvacPlace& place, int block) {
  const int left = (block & 1 ? place.mb : place.left)->motion[block ^ 1].ref;
  const int above = (block & 2 ? place.mb : place.above)->motion[block ^ 2].ref;
  if (bin(kReference + (left > 0) + 2 * (above > 0))) return 0;
  // Gives 1 to 3; a third 0 bin here fails the reader.
  return 1 + zeros(kReference + 4, kReference + 5, 2);
}

int SvacCabacReader::readMVD(const SvacPlace& place, int block, int component) {
  const int first = kVector + 6 * component;
  const int left = (block & 1 ? place.mb : place.left)->mvd[component][block ^ 1];
  if (!bin(first + (left >= 2) + (left >= 16))) return 0;
  int magnitude = 1;
  if (bin(first + 3)) {
    // Escapes go on where the short code ends: that one gives 2 to 8, three bits here give 9 to
    // 16, and four give 17 to 32.
    int length = 3;
    while (state_.equiprobable()) {
      if (++length > 3 + kMaxEscapeOnes) return fail();
    }
    while (length--) magnitude = 2 * magnitude + state_.equiprobable();
    ++magnitude;
  } else if (!bin(first + 4)) {
    magnitude = count_on(state_, contexts_[first + 5], 2, 7);
  }
  return state_.equiprobable() ? -magnitude : magnitude;
}

bool SvacCabacReader::readTranscoef(int set, int room, SvacRunLevels& list) {
  SVACDEC_ARIDECO_STATE state = state_;
  // A set has five groups of seven contexts, chosen by the largest level so far, then 32 by
  // position.
  SVACDEC_BIARI_CONTEXT* const first_position = contexts_ + set + 35;
  SVACDEC_BIARI_CONTEXT* by_position = first_position;
  SVACDEC_BIARI_CONTEXT* by_level = contexts_ + set;
  int count = 0, positions = 0, max_level = 0;
  for (;; ++count) {
    // The first coefficient can't be the end of the block.
    int magnitude = 1;
    if (max_level != 0) {
      if (state.decode(by_level[0], *by_position)) break;
    } else if (positions != 0) {
      // Reached when a level such as 256 has left 0 in the byte of max_level. No end bin is read
      // then; a level of 0 ends the block instead.
      magnitude = 0;
    }
    if (!state.decode(by_level[1])) magnitude = count_on(state, by_level[2], magnitude + 1, kMaxLevel);
    if (magnitude == 0) break;
    const int sign = -static_cast<int>(state.equiprobable());
    SVACDEC_BIARI_CONTEXT* by_run = by_level + (magnitude == 1 ? 3 : 5);
    const int advance = state.decode(by_run[0]) ? 1 : count_on(state, by_run[1], 2, 64);
    positions += advance;
    // Checked before anything is stored: each advance is at least 1, so the list never takes more
    // than room entries.
    if (positions > room || magnitude > kMaxLevel || state.exhausted()) return false;
    list.levels[count] = static_cast<int16_t>((magnitude ^ sign) - sign);
    list.advances[count] = static_cast<uint8_t>(advance);
    // A full block still reads its end bin, so 64 positions must stay within the last context, 63
    // >> 1 = 31.
    by_position = first_position + (std::min(positions, room - 1) >> 1);
    if (magnitude <= max_level) continue;
    // The format keeps it in a byte.
    max_level = magnitude & 255;
    // Largest levels 1 and 2 have groups of their own, 3 and 4 share one, and 5 and up take the
    // last.
    by_level = contexts_ + set + 7 * (std::min(max_level, 3) + (max_level > 4));
  }
  list.count = count;
  list.positions = positions;
  state_ = state;
  return true;
}

bool svac_decode_arithmetic_slice(SVACDEC_CONTEXT& ctx, const SvacSlice& slice, const SVACDEC_BITSTREAM& bits) {
  return SvacSliceDecoder<SvacCabacReader>(ctx, slice, bits).decode();
}
