/*
 * Predicts a macroblock's luma and chroma from a reference picture, by vectors in half or quarter
 * samples. MP4DEC_inter_mc picks the Predictor for the stream's precision, which splits the motion
 * into blocks; for each block a Window finds the source samples and a kernel interpolates them
 * into the walk's current band. Blocks that reach past the borders are first rebuilt in scratch
 * rows of dec.post. Those rows are used again and again, so one block must be finished before the
 * next is fetched.
 */
#include "codecs/mpeg4/mpeg4_prediction.h"

#include "codecs/support/edge_emulation.h"

namespace {

// Quarters of a chroma sample go to the half between them.
int chroma_of_one(int half_samples) {
  // The odd bit is kept after halving: 4 gives 2, while 1, 2 and 3 all give 1, and -1 stays -1.
  return half_samples >> 1 | (half_samples & 1);
}

int chroma_of_four(int sum) {
  constexpr int8_t MP4DEC_ROUNDING_76[16] = {0, 0, 0, 1, 1, 1, 1, 1, 0, 0, 0, 0, 0, 0, 1, 1};
  // The sum of four half-sample vectors counts sixteenths of a chroma sample. Sums of 0 to 2 give
  // 0, 3 to 13 give one half, and 14 or 15 a whole sample: 14 >> 3 is 1, and the table adds 1.
  return (sum >> 3) + MP4DEC_ROUNDING_76[sum & 15];
}

// The first band of post may be that of a B-picture. Below it there are 17 rows of at least 48 bytes.
uint8_t* gathering_place(const MP4DEC_DECODER& dec) {
  return dec.post.y + 16 * dec.edged_width - kMpeg4Border;
}
uint8_t* filtering_place(const MP4DEC_DECODER& dec) {
  // A gathered block is at most 17 bytes wide, so what the filter writes 32 bytes further on
  // doesn't overwrite the source it reads.
  return gathering_place(dec) + 32;
}

// A block of the reference, with the further column and row that interpolation needs. STEP 2 takes every other line.
template <int WIDTH, int HEIGHT, int STEP, bool CHROMA>
struct Window {
  const MP4DEC_DECODER& dec;
  int x, y;

  [[gnu::always_inline]] const uint8_t* in(const uint8_t* plane) const {
    constexpr int kBorder = kMpeg4Border >> CHROMA;
    const auto stride = static_cast<int>(dec.edged_width) >> CHROMA;
    // A negative sum turns into a huge unsigned number, so one comparison checks both ends. It is
    // strict, which leaves room for the further column and row: at the limit they lie on the last
    // ones of the bordered plane.
    const bool inside =
        static_cast<unsigned>(x + kBorder) < static_cast<unsigned>(stride - WIDTH) &&
        static_cast<unsigned>(y + kBorder) < static_cast<unsigned>((dec.edged_height >> CHROMA) - STEP * HEIGHT);
    return inside ? plane + ptrdiff_t{y} * stride + x : gathered(dec, plane, x, y);
  }

  [[gnu::noinline]] static const uint8_t* gathered(const MP4DEC_DECODER& dec, const uint8_t* plane, int x, int y) {
    const ptrdiff_t stride = dec.edged_width >> CHROMA;
    uint8_t* const block = gathering_place(dec);
    // The other field's lines too: beyond the picture a field repeats the frame's last line, not its own.
    emulate_edges(block, stride, plane, stride, WIDTH + 1, STEP * HEIGHT + 1, x, y, dec.aligned_width >> CHROMA,
                  dec.aligned_height >> CHROMA);
    return block;
  }
};

template <bool QUARTER>
class Predictor {
 public:
  Predictor(const MP4DEC_WALK& walk, const MP4DEC_IMAGE& reference, const MP4DEC_PREDICTORS& kernels)
      : dec_(walk.dec),
        kernels_(kernels),
        reference_(reference),
        to_(walk.target()),
        x_(16 * walk.x),
        y_(16 * walk.y) {}

  void one_vector(MP4DEC_VECTOR v) const {
    luma<16, 16, 1>(kernels_.interpolate16x16_switch, 0, 0, 0, v.x, v.y);
    chroma<1>(kernels_.interpolate8x8_switch, 0, 0, chroma_of_one(halves(v.x)), chroma_of_one(halves(v.y)));
  }

  void four_vectors(const MP4DEC_VECTORS& vectors) const {
    int sum_x = 0, sum_y = 0;
    for (int i = 0; i < 4; ++i) {
      const MP4DEC_VECTOR v = vectors[i];
      luma<8, 8, 1>(kernels_.interpolate8x8_switch, 8 * (i % 2), 8 * (i / 2), 8 * (i / 2), v.x, v.y);
      // Each vector is brought to half samples before it is added, so four quarter-sample
      // components of 1 sum to 0, not 2.
      sum_x += halves(v.x);
      sum_y += halves(v.y);
    }
    chroma<1>(kernels_.interpolate8x8_switch, 0, 0, chroma_of_four(sum_x), chroma_of_four(sum_y));
  }

  void field(int parity, int source, MP4DEC_VECTOR v) const {
    // v.y is twice the vector within the field. In half samples 6 becomes 3: one line of the
    // field, which is two of the frame, and a half.
    const int dy = v.y >> 1;
    if constexpr (QUARTER) {
      // The filter mirrors at the ends of a block, so two blocks aren't the same as a wide one.
      for (const int left : {0, 8}) luma<8, 8, 2>(nullptr, left, parity, source, v.x, dy);
    } else {
      luma<16, 8, 2>(kernels_.interpolate16x8_switch_field, 0, parity, source, v.x, dy);
    }
    // Quarter samples are halved towards zero horizontally but rounded down vertically: -1 becomes
    // 0 in the one and stays -1 in the other.
    chroma<2>(kernels_.interpolate8x4_switch_chroma, parity, source, chroma_of_one(halves(v.x)),
              chroma_of_one(dy >> QUARTER));
  }

 private:
  static int halves(int component) { return QUARTER ? component / 2 : component; }

  // left, to_line and from_line count from the macroblock's corner.
  template <int WIDTH, int HEIGHT, int STEP>
  [[gnu::always_inline]] void luma(MP4DEC_INTERPOLATE half_samples, int left, int to_line, int from_line, int dx,
                                   int dy) const {
    constexpr int kShift = QUARTER ? 2 : 1;
    // The shift rounds down, so the fraction left over is never negative: in half samples -3 is -2
    // whole samples and one half.
    const Window<WIDTH, HEIGHT, STEP, false> window = {dec_, x_ + left + (dx >> kShift),
                                                       y_ + from_line + STEP * (dy >> kShift)};
    const uint8_t* const src = window.in(reference_.y);
    uint8_t* const dst = to_.y + to_line * dec_.edged_width + left;
    const ptrdiff_t stride = STEP * dec_.edged_width;
    if constexpr (QUARTER) {
      MP4DEC_interpolate_quarterpel<WIDTH>(dec_.kernels, kernels_, dst, src, filtering_place(dec_), stride, dx, dy,
                                           dec_.rounding_type);
    } else {
      half_samples(dst, src, stride, dx, dy, dec_.rounding_type);
    }
  }

  template <int STEP>
  [[gnu::always_inline]] void chroma(MP4DEC_INTERPOLATE kernel, int to_line, int from_line, int dx, int dy) const {
    const Window<8, 8 / STEP, STEP, true> window = {dec_, x_ / 2 + (dx >> 1), y_ / 2 + from_line + STEP * (dy >> 1)};
    const ptrdiff_t stride = dec_.edged_width >> 1;
    kernel(to_.u + to_line * stride, window.in(reference_.u), STEP * stride, dx, dy, dec_.rounding_type);
    kernel(to_.v + to_line * stride, window.in(reference_.v), STEP * stride, dx, dy, dec_.rounding_type);
  }

  const MP4DEC_DECODER& dec_;
  const MP4DEC_PREDICTORS& kernels_;
  const MP4DEC_IMAGE& reference_;
  const MP4DEC_IMAGE to_;
  const int x_, y_;
};

template <bool QUARTER>
void predict(const MP4DEC_WALK& walk, const MP4DEC_MOTION& motion, const MP4DEC_IMAGE& reference,
             const MP4DEC_PREDICTORS& kernels) {
  const Predictor<QUARTER> predictor(walk, reference, kernels);
  if (motion.kind == MP4DEC_MOTION::kOneVector) {
    predictor.one_vector(motion.vectors[0]);
  } else if (motion.kind == MP4DEC_MOTION::kFourVectors) {
    predictor.four_vectors(motion.vectors);
  } else {
    // The fields' vectors stand at 0 and 2. Each prediction goes to the lines of its own parity,
    // whichever field it comes from.
    for (int parity = 0; parity < 2; ++parity)
      predictor.field(parity, motion.field_ref[parity], motion.vectors[2 * parity]);
  }
}

}  // namespace

void MP4DEC_inter_mc(const MP4DEC_WALK& walk, const MP4DEC_MOTION& motion, const MP4DEC_IMAGE& reference,
                     const MP4DEC_PREDICTORS& predictors) {
  (walk.dec.quarter_sample ? predict<true> : predict<false>)(walk, motion, reference, predictors);
}
