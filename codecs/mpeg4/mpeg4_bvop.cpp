/*
 * Decodes the macroblocks of one B-VOP, predicting each from the past reference (prev_ref), the
 * future one (last_ref) or both, and adding the coded differences. MP4DEC_bframe makes sure that
 * there are co-located records and hands the walk to BVop, which goes through packets, skipped
 * runs and coded macroblocks. The modes and vectors kept from the future reference decide which
 * macroblocks have no bits and supply the vectors of direct mode, so they must stay unchanged
 * until the B-VOPs that lie in front of it are done.
 */
#include <algorithm>
#include <bit>

#include "codecs/mpeg4/mpeg4_macroblock.h"
#include "codecs/mpeg4/mpeg4_prediction.h"

namespace {

// The zeros in front of the 1 of mb_type.
enum Mode { kDirect, kInterpolate, kBackward, kForward };

// Times from the past reference, in ticks or in fields; scaling uses just their ratio, so both
// must have the same unit.
struct Distances {
  int32_t references;  // TRD
  int32_t forward;     // TRB
};

struct DirectVectors {
  MP4DEC_VECTOR forward, backward;
};

// Splits the co-located vector in the ratio of the times and adds the delta. With a component of
// 6, TRD 3 and TRB 1, forward is 2 and backward -4; a delta of 1 makes them 3 and 3 - 6 = -3. The
// delta is tested for each component by itself. The distance between the references must not be 0,
// which the callers check. 64 bits keep the products from overflowing.
DirectVectors scale_direct(MP4DEC_VECTOR colocated, MP4DEC_VECTOR delta, Distances distances) {
  const int64_t trd = distances.references, trb = distances.forward;
  const auto scale = [&](int64_t component, int change, int16_t& forward, int16_t& backward) {
    forward = static_cast<int16_t>(component * trb / trd + change);
    backward = static_cast<int16_t>(change != 0 ? forward - component : component * (trb - trd) / trd);
  };
  DirectVectors vectors = {delta, delta};
  // Only a shortcut: for a zero vector the formulas would give the delta for both directions too.
  if (colocated == MP4DEC_VECTOR{}) return vectors;
  scale(colocated.x, delta.x, vectors.forward.x, vectors.backward.x);
  scale(colocated.y, delta.y, vectors.forward.y, vectors.backward.y);
  return vectors;
}

// In fields, for the field of that parity whose co-located vector points into field source.
Distances field_distances(const MP4DEC_DECODER& dec, int parity, int source) {
  const int64_t frame = std::max(dec.frame_ticks, 1);
  const auto frames = [&](uint64_t time) {
    return static_cast<uint64_t>(static_cast<int64_t>(time + static_cast<uint64_t>(frame / 2)) / frame);
  };
  // Times are rounded to whole frames before they are doubled into fields. The differences are
  // unsigned and may wrap, but come out right, even with a shift of -1, once they are cut to 32
  // bits.
  const uint64_t start = frames(dec.times.last_ip_time - static_cast<uint64_t>(dec.times.time_pp));
  // The second field of a frame is shown one field later. With the top field first and the
  // references two frames apart, a bottom field that points to a top field has a distance of 4 + 1
  // = 5, the reverse 4 - 1 = 3.
  const auto shift = static_cast<uint64_t>(dec.top_field_first ? parity - source : source - parity);
  const auto until = [&](uint64_t time) { return static_cast<int32_t>(2 * (frames(time) - start) + shift); };
  return {until(dec.times.last_ip_time), until(dec.times.time)};
}

class BVop {
 public:
  explicit BVop(MP4DEC_WALK& walk) : walk_(walk), dec_(walk.dec), bits_(walk.bits) {}

  bool decode() {
    while (!walk_.done()) {
      if (walk_.x == 0) forward_predictors_ = backward_predictors_ = {};
      // Skipped macroblocks have no bits, so those that end a packet lie behind the next one's header.
      const int packet = walk_.packet_ahead();
      // A header for a later macroblock waits while the current one is skipped. If it names 12 and
      // the walk is at 10, with 10 and 11 skipped, these two are passed first and the packet is
      // entered at 12.
      if (packet >= 0 && (packet <= walk_.number || !skipped(walk_.number))) {
        if (!walk_.enter_packet(packet)) return false;
        // Those of the bottom field carry over, against the standard: ffmpeg encodes and decodes them so.
        if (packet > 0) forward_predictors_[0] = backward_predictors_[0] = {};
      } else if (skipped(walk_.number)) {
        // The run stops at the row's end, where the predictors must be reset, and at the packet's
        // first macroblock, where its header has to be read.
        const int row_end = walk_.number + walk_.left_in_row(), end = packet < 0 ? row_end : std::min(packet, row_end);
        int next = walk_.number + 1;
        while (next < end && skipped(next)) ++next;
        walk_.advance(next - walk_.number);
      } else {
        if (!decode_macroblock()) return false;
        walk_.advance();
      }
    }
    return true;
  }

 private:
  // For the top and the bottom field; a frame vector follows the first and sets both.
  using Predictors = std::array<MP4DEC_VECTOR, 2>;

  bool skipped(int number) const { return dec_.prev_mb_info[number].mode == kMpeg4NotCoded; }

  bool decode_macroblock() {
    if (bits_.Flag()) return predict_direct({});  // modb: nothing more is said
    const bool has_cbp = !bits_.Flag();
    // One to four bits: 1 is direct, 01 interpolated, 001 backward and 0001 forward. Four zeros or
    // more are no mode.
    const int mode = std::countl_zero(bits_.Window());
    if (mode > kForward) return false;
    bits_.Skip(static_cast<unsigned>(mode + 1));
    const uint32_t cbp = has_cbp ? bits_.Read(6) : 0;
    if (mode != kDirect && cbp != 0 && bits_.Flag())
      walk_.quant = std::clamp(walk_.quant + (bits_.Flag() ? 2 : -2), 1, 31);
    const bool field_dct = dec_.interlaced && cbp != 0 && bits_.Flag();

    if (mode == kDirect) {
      MP4DEC_VECTOR delta = {};
      if (!MP4DEC_get_mv(bits_, 1, delta) || !predict_direct(delta)) return false;
    } else if (!predict_as_coded(mode != kBackward, mode != kForward)) {
      return false;
    }
    return MP4DEC_mb_decode(walk_, cbp, field_dct);
  }

  // Takes the bits in their fixed order, field references and then vectors, forward before
  // backward, and predicts afterwards. The forward prediction must come first, since with two
  // directions the backward one is added onto it.
  bool predict_as_coded(bool has_forward, bool has_backward) {
    MP4DEC_MOTION forward, backward;
    if (dec_.interlaced && bits_.Flag()) {
      if (has_forward) read_field_references(forward);
      if (has_backward) read_field_references(backward);
    }
    if (has_forward && !read_vectors(dec_.fcode_forward, forward_predictors_, forward)) return false;
    if (has_backward && !read_vectors(dec_.fcode_backward, backward_predictors_, backward)) return false;
    if (has_forward) predict_forward(forward);
    if (has_backward)
      MP4DEC_inter_mc(walk_, backward, dec_.last_ref, has_forward ? dec_.kernels.add : dec_.kernels.put);
    return true;
  }

  void read_field_references(MP4DEC_MOTION& motion) {
    motion.kind = MP4DEC_MOTION::kFields;
    for (uint8_t& source : motion.field_ref) source = bits_.Flag();
  }

  bool read_vectors(int fcode, Predictors& predictors, MP4DEC_MOTION& motion) {
    auto& [top, bottom] = predictors;
    if (motion.kind == MP4DEC_MOTION::kFields) {
      if (!MP4DEC_get_field_mv(bits_, fcode, top) || !MP4DEC_get_field_mv(bits_, fcode, bottom)) return false;
    } else {
      if (!MP4DEC_get_mv(bits_, fcode, top)) return false;
      bottom = top;
    }
    // By block: the upper two follow the top field, the lower two the bottom. Field vectors are
    // thus found at 0 and 2, where predict_direct puts them as well.
    motion.vectors = {top, top, bottom, bottom};
    return true;
  }

  // Derives both vectors from the co-located macroblock, in its own manner: by field, by block or
  // as one. The predictors of the other modes stay as they are.
  bool predict_direct(MP4DEC_VECTOR delta) {
    const Distances distances = {dec_.times.time_pp, dec_.times.time_bp};
    if (distances.references == 0) return false;
    const MP4DEC_MB_INFO& colocated = dec_.prev_mb_info[walk_.number];
    const MP4DEC_VECTORS& vectors = dec_.prev_mvs[walk_.number];
    MP4DEC_MOTION forward, backward;
    const auto set = [&](int block, DirectVectors scaled) {
      forward.vectors[block] = scaled.forward;
      backward.vectors[block] = scaled.backward;
    };
    if (colocated.field_pred) {
      forward.kind = backward.kind = MP4DEC_MOTION::kFields;
      for (uint8_t parity = 0; parity < 2; ++parity) {
        forward.field_ref[parity] = colocated.field_ref[parity];
        backward.field_ref[parity] = parity;
        const Distances in_fields = field_distances(dec_, parity, colocated.field_ref[parity]);
        if (in_fields.references == 0) return false;
        MP4DEC_VECTOR vector = vectors[2 * parity];
        // Field vectors are kept with y in frame rows, but are scaled, and take the delta, in
        // field rows. A y of 6 becomes 3; with TRD 4 and TRB 2 that gives 1 and -1, which are
        // stored as 2 and -2.
        vector.y /= 2;
        DirectVectors scaled = scale_direct(vector, delta, in_fields);
        scaled.forward.y *= 2;
        scaled.backward.y *= 2;
        set(2 * parity, scaled);
      }
    } else if (colocated.mode == kMpeg4Inter4V) {
      forward.kind = backward.kind = MP4DEC_MOTION::kFourVectors;
      for (int block = 0; block < 4; ++block) set(block, scale_direct(vectors[block], delta, distances));
    } else {
      const DirectVectors scaled = scale_direct(vectors[0], delta, distances);
      forward = four_times(scaled.forward);
      backward = four_times(scaled.backward);
    }
    predict_forward(forward);
    MP4DEC_inter_mc(walk_, backward, dec_.last_ref, dec_.kernels.add);
    return true;
  }

  // Four blocks with the same vector are one, except to the quarter-sample filter, which mirrors at their ends.
  MP4DEC_MOTION four_times(MP4DEC_VECTOR v) const {
    const bool filtered = dec_.quarter_sample && (v.x | v.y) & 3;
    return {{v, v, v, v}, filtered ? MP4DEC_MOTION::kFourVectors : MP4DEC_MOTION::kOneVector};
  }

  void predict_forward(const MP4DEC_MOTION& motion) {
    // Nothing is copied for a still vector, which relies on the picture already holding the past
    // reference's samples there.
    if (!motion.still()) MP4DEC_inter_mc(walk_, motion, dec_.prev_ref, dec_.kernels.put);
  }

  MP4DEC_WALK& walk_;
  const MP4DEC_DECODER& dec_;
  BitWindow& bits_;
  Predictors forward_predictors_ = {}, backward_predictors_ = {};
};

}  // namespace

bool MP4DEC_bframe(MP4DEC_WALK& walk) {
  MP4DEC_DECODER& dec = walk.dec;
  // Without records from a reference, direct mode works from zero vectors. The flag keeps the next
  // B-VOP from clearing them again.
  if (!dec.has_colocated) {
    std::fill_n(dec.prev_mb_info, dec.macroblocks(), MP4DEC_MB_INFO{});
    std::fill_n(dec.prev_mvs, dec.macroblocks(), MP4DEC_VECTORS{});
    dec.has_colocated = true;
  }
  return BVop(walk).decode();
}
