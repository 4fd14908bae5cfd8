/*
 * Decodes the macroblocks of a P-VOP until the walk is done or the data proves damaged. Each turn
 * looks for a video packet, then either passes over a run of uncoded macroblocks or reads a header
 * and goes on to intra or inter decoding. For inter ones, read_motion starts from the median that
 * Candidates forms of neighbouring vectors and stores the final vectors in dec.mvs, where later
 * macroblocks find them. Prediction comes before the residual is decoded.
 */
#include <algorithm>
#include <bit>

#include "codecs/mpeg4/mpeg4_macroblock.h"
#include "codecs/mpeg4/mpeg4_prediction.h"

namespace {

int16_t median(int a, int b, int c) {
  return static_cast<int16_t>(std::max(std::min(a, b), std::min(std::max(a, b), c)));
}

MP4DEC_VECTOR median(MP4DEC_VECTOR a, MP4DEC_VECTOR b, MP4DEC_VECTOR c) {
  return {median(a.x, b.x, c.x), median(a.y, b.y, c.y)};
}

// The macroblocks from which vectors are predicted: those of the same packet.
class Candidates {
 public:
  // With 10 macroblocks in a row and a packet from 15 on, macroblock 24 can use 23 and 15 but not
  // 14. In the first row above_ is negative, and above_ + 1 gets to 0 only in the last column,
  // where left_in_row() rules it out.
  explicit Candidates(const MP4DEC_WALK& walk)
      : dec_(walk.dec),
        left_(walk.number - 1),
        above_(walk.number - dec_.mb_width),
        has_left_(walk.x > 0 && left_ >= walk.packet_start),
        has_above_(above_ >= walk.packet_start),
        has_right_(walk.left_in_row() > 1 && above_ + 1 >= walk.packet_start) {}

  // own: the vectors of the blocks before this one. A missing candidate counts as zero, unless only one is left.
  [[gnu::always_inline]] MP4DEC_VECTOR predictor(int block, const MP4DEC_VECTORS& own) const {
    // Blocks 0 and 1 are there by now, so the rule for a lone candidate can't apply to the two
    // lower blocks.
    if (block == 3) return median(own[2], own[0], own[1]);
    if (block == 2) return median(candidate(has_left_, left_, 3), own[0], own[1]);
    const MP4DEC_VECTOR left = block == 1 ? own[0] : candidate(has_left_, left_, 1);
    const MP4DEC_VECTOR above = candidate(has_above_, above_, 2 + block), right = candidate(has_right_, above_ + 1, 2);
    const bool has_left = block == 1 || has_left_;
    if (has_left + has_above_ + has_right_ == 1) return has_left ? left : has_above_ ? above : right;
    return median(left, above, right);
  }

 private:
  [[gnu::always_inline]] MP4DEC_VECTOR candidate(bool available, int number, int block) const {
    if (!available) return {};
    const MP4DEC_VECTORS& vectors = dec_.mvs[number];
    if (!dec_.interlaced || !dec_.mb_info[number].field_pred) return vectors[block];
    // The mean of an odd sum goes to the odd neighbour: 3 gives 1 and 5 gives 3.
    const auto mean = [](int sum) { return static_cast<int16_t>(sum >> 1 | (sum & 1)); };
    return {mean(vectors[0].x + vectors[2].x), mean(vectors[0].y + vectors[2].y)};
  }

  const MP4DEC_DECODER& dec_;
  const int left_, above_;
  const bool has_left_, has_above_, has_right_;
};

bool read_motion(MP4DEC_WALK& walk, MP4DEC_MB_INFO& mb, MP4DEC_MOTION& motion) {
  const int fcode = walk.dec.fcode_forward;
  const Candidates candidates(walk);
  MP4DEC_VECTORS& vectors = walk.dec.mvs[walk.number];
  if (mb.mode == kMpeg4Inter4V) {
    motion.kind = MP4DEC_MOTION::kFourVectors;
    for (int block = 0; block < 4; ++block) {
      // The predictor becomes the full vector in place, because the medians of the following
      // blocks read it from vectors.
      vectors[block] = candidates.predictor(block, vectors);
      if (!MP4DEC_get_mv(walk.bits, fcode, vectors[block])) return false;
    }
    motion.vectors = vectors;
    // The standard only counts a candidate outside the packet as zero. ffmpeg, which most streams with packets, four
    // vectors and B-VOPs come from, clears it for good, and its direct mode goes by that.
    if (walk.number == walk.packet_start && walk.x > 0 && walk.dec.mb_info[walk.number - 1].mode == kMpeg4Inter4V) {
      // No vector of this packet changes by this, as Candidates passes over numbers before
      // packet_start.
      walk.dec.mvs[walk.number - 1][3] = {};
    }
    return true;
  }
  MP4DEC_VECTOR top = candidates.predictor(0, vectors), bottom = top;
  if (walk.dec.interlaced && walk.bits.Flag()) {
    motion.kind = MP4DEC_MOTION::kFields;
    mb.field_pred = true;
    for (int parity = 0; parity < 2; ++parity) mb.field_ref[parity] = motion.field_ref[parity] = walk.bits.Flag();
    if (!MP4DEC_get_field_mv(walk.bits, fcode, top) || !MP4DEC_get_field_mv(walk.bits, fcode, bottom)) return false;
  } else {
    if (!MP4DEC_get_mv(walk.bits, fcode, top)) return false;
    bottom = top;
  }
  // One vector or two fields are stored as four blocks too, so that candidate() can read whichever
  // block it needs, and 0 and 2 for fields.
  vectors[0] = vectors[1] = motion.vectors[0] = top;
  vectors[2] = vectors[3] = motion.vectors[2] = bottom;
  return true;
}

bool decode_inter(MP4DEC_WALK& walk, MP4DEC_MB_INFO& mb) {
  MP4DEC_DECODER& dec = walk.dec;
  MP4DEC_MOTION motion;
  if (!read_motion(walk, mb, motion)) return false;

  // Motion by fields is predicted even with zero vectors, since a field may come from the other
  // parity.
  if (!motion.still()) MP4DEC_inter_mc(walk, motion, dec.last_ref, dec.kernels.put);
  return MP4DEC_mb_decode(walk, mb.cbp, mb.field_dct);
}

}  // namespace

bool MP4DEC_pframe(MP4DEC_WALK& walk) {
  BitWindow& bits = walk.bits;
  while (!walk.done()) {
    if (!walk.look_for_packet()) return false;
    // A 1 for each macroblock that isn't coded. No packet begins among them: its stuffing would begin with a 0.
    if (const int ones = std::countl_one(bits.Peek(32)); ones > 0) {
      // advance() mustn't cross the end of a row: with 5 macroblocks left and 12 ones, 5 are taken
      // now and 7 stay in the bits for the next row.
      const int count = std::min(ones, walk.left_in_row());
      bits.Skip(static_cast<unsigned>(count));
      walk.advance(count);
      continue;
    }
    bits.Skip(1);
    const int mcbpc = vlc::Table<MP4DEC_MCBPC_INTER, 9>::Read(bits);
    if (mcbpc == kMpeg4Stuffing) continue;
    MP4DEC_MB_INFO& mb = walk.dec.mb_info[walk.number] = {};
    MP4DEC_INTRA_HEADER intra;
    if (!MP4DEC_read_mb_header(walk, mcbpc, mb, intra)) return false;
    if (!(mb.intra() ? MP4DEC_mb_intra(walk, mb, intra) : decode_inter(walk, mb))) return false;
    walk.advance();
  }
  return true;
}
