/*
 * Checks motion compensation in whole decoder contexts against prediction worked out sample by
 * sample. Macroblock builds a random context with references, weights and motion, then Difference
 * fills the expected planes through Sample, luma_sample and chroma_sample, runs the decoder's
 * function and compares whole planes. Planes holds real borders for the decoder, while Structure
 * reaches the same edge samples by clamping coordinates. A separate test uses a very tall picture
 * to try the extreme vertical vectors. Both tests call AVCDEC_init_simd_funcs before any context
 * chooses its functions.
 */
#include <gtest/gtest.h>

#include <memory>

#include "codecs/avc/avc_types.h"
#include "tests/avc_kernels/interpolation.h"
#include "tests/avc_kernels/motion_cases.h"

using namespace avc_check;

namespace {

constexpr int kPictureWidth = 64;
constexpr int kPictureHeight = 64;
// Luma and chroma share this line length in bytes, since a chroma row holds half as many samples
// of two interleaved components.
constexpr int kLine = kPictureWidth + 2 * kAvcSideBorder;

// The planes of a frame with borders that continue each field's or the frame's edge samples.
struct Planes {
  std::vector<uint8_t> luma, chroma;

  // The random fill covers the borders too; Extend then replaces them, so it has to come after.
  explicit Planes(Random& random, bool fields)
      : luma(kLine * (kPictureHeight + 2 * kAvcLumaBorder)), chroma(luma.size() / 2) {
    random.samples(luma.data(), luma.size());
    random.samples(chroma.data(), chroma.size());
    Extend(luma, kPictureHeight, kAvcLumaBorder, 1, 1 + fields);
    Extend(chroma, kPictureHeight / 2, kAvcChromaBorder, 2, 1 + fields);
  }

  // Works in place because samples inside the picture map to themselves and border samples are
  // copied only from inside. With fields = 2 row -1 takes row 1 and row 64 of 64 takes row 62, so
  // each border row continues its own parity. A step of 2 likewise keeps the two chroma components
  // apart.
  static void Extend(std::vector<uint8_t>& plane, int height, int border, int step, int fields) {
    for (int y = 0; y < height + 2 * border; ++y) {
      int row = y - border;
      while (row < 0) row += fields;
      while (row >= height) row -= fields;
      for (int x = 0; x < kLine; ++x) {
        int column = x;
        while (column < kAvcSideBorder) column += step;
        while (column >= kLine - kAvcSideBorder) column -= step;
        plane[y * kLine + x] = plane[(row + border) * kLine + column];
      }
    }
  }
};

// A frame or field as the standard addresses it: coordinates beyond the picture mean its edge.
struct Structure {
  const Planes& planes;
  int parity;

  int height() const { return parity == kAvcFrame ? kPictureHeight : kPictureHeight / 2; }
  // Row y of a field lies in frame row 2 * y, or 2 * y + 1 for the bottom field. Callers clamp y
  // within the field first, so the edge is the field's own last row and not the frame's.
  int line(int y) const { return parity == kAvcFrame ? y : 2 * y + (parity == kAvcBottomField); }
  int Luma(int x, int y) const {
    x = std::clamp(x, 0, kPictureWidth - 1);
    y = std::clamp(y, 0, height() - 1);
    return planes.luma[(line(y) + kAvcLumaBorder) * kLine + kAvcSideBorder + x];
  }
  int Chroma(int component, int x, int y) const {
    x = std::clamp(x, 0, kPictureWidth / 2 - 1);
    y = std::clamp(y, 0, height() / 2 - 1);
    return planes.chroma[(line(y) + kAvcChromaBorder) * kLine + kAvcSideBorder + 2 * x + component];
  }
};

enum Mode { kPlain, kExplicit, kImplicit };

// One macroblock with motion of every kind, predicted by the decoder and sample by sample.
class Macroblock {
 public:
  // The order matters: the structure and num_lists must be set before MakeReferences and
  // MakeMotion read them, and each draw from random shifts all later ones, so a new draw changes
  // what every seed tests.
  Macroblock(Random& random, Mode mode) : random_(random), mode_(mode), ctx_(std::make_unique<AVCDEC_CONTEXT>()) {
    fields_ = random.in(0, 1);
    ctx_->structure = static_cast<uint8_t>(fields_ ? random.in(kAvcTopField, kAvcBottomField) : int{kAvcFrame});
    ctx_->field_pic = fields_;
    ctx_->width = kPictureWidth;
    ctx_->height = kPictureHeight;
    // Rows of a field are two buffer lines apart, and a bottom field starts one line further down,
    // which the offsets below include.
    ctx_->line_stride = kLine << fields_;
    ctx_->mb_x = random.in(0, kPictureWidth / 16 - 1);
    ctx_->mb_y = random.in(0, (kPictureHeight >> fields_) / 16 - 1);
    const int below = ctx_->structure == kAvcBottomField ? kLine : 0;
    ctx_->luma_offset = kAvcLumaBorder * kLine + kAvcSideBorder + 16 * (ctx_->mb_y * ctx_->line_stride + ctx_->mb_x);
    ctx_->chroma_offset =
        kAvcChromaBorder * kLine + kAvcSideBorder + 8 * ctx_->mb_y * ctx_->line_stride + 16 * ctx_->mb_x;
    ctx_->luma_offset += below;
    ctx_->chroma_offset += below;
    ctx_->num_lists = static_cast<uint8_t>(mode == kImplicit ? 2 : random.in(1, 2));
    ctx_->num_ref_idx[0] = ctx_->num_ref_idx[1] = 2;
    ctx_->weighted_pred = mode != kPlain;
    picture_ = std::make_unique<Planes>(random, fields_);
    current_ = std::make_unique<AVCDEC_PICTURE>();
    current_->luma = picture_->luma.data();
    current_->chroma = picture_->chroma.data();
    ctx_->cur_pic = current_.get();
    ctx_->ctx_threads = 1;
    MakeReferences();
    MakeWeights();
    MakeMotion();
  }

  // The first sample that differs from the standard's, or nothing.
  std::string Difference() {
    // Both copies are taken before the decoder writes. Comparing whole planes afterwards also
    // shows writes outside the macroblock.
    const Planes before = *picture_;
    Planes expected = before;
    for (int y = 0; y < 16; ++y) {
      for (int x = 0; x < 16; ++x) {
        // The motion caches have rows of eight entries, of which four belong to the macroblock:
        // sample (9, 6) uses kCacheFirst + 8 + 2.
        const int cell = kCacheFirst + 8 * (y / 4) + x / 4;
        uint8_t* luma = &expected.luma[ctx_->luma_offset + y * ctx_->line_stride + x];
        *luma = Sample(0, *luma, cell, [&](const Structure& from, AVCDEC_MV mv, int) {
          return luma_sample([&](int column, int row) { return from.Luma(column, row); },
                             4 * (16 * ctx_->mb_x + x) + mv.x, 4 * (16 * ctx_->mb_y + y) + mv.y);
        });
        if (y % 2) continue;
        // x counts bytes here, so its lowest bit selects the component and x / 2 the chroma
        // column. A 4x4 luma cell thus covers 2x2 samples of each component.
        const int component = x % 2;
        uint8_t* chroma = &expected.chroma[ctx_->chroma_offset + y / 2 * ctx_->line_stride + x];
        *chroma = Sample(1 + component, *chroma, cell, [&](const Structure& from, AVCDEC_MV mv, int parity_shift) {
          // The vector is not rescaled: a quarter of a luma sample is an eighth of a chroma
          // sample.
          return chroma_sample([&](int column, int row) { return from.Chroma(component, column, row); },
                               8 * (8 * ctx_->mb_x + x / 2) + mv.x, 8 * (8 * ctx_->mb_y + y / 2) + mv.y + parity_shift);
        });
      }
    }
    AVCDEC_init_mc_func(ctx_.get());
    ctx_->mc_func[shape_](ctx_.get());
    if (picture_->luma == expected.luma && picture_->chroma == expected.chroma) return {};
    return std::string(picture_->luma == expected.luma ? "chroma" : "luma") + ", shape " + std::to_string(shape_) +
           (fields_ ? ", field" : ", frame");
  }

 private:
  void MakeReferences() {
    for (int list = 0; list < 2; ++list) {
      for (int i = 0; i < 2; ++i) {
        references_[list][i] = std::make_unique<Planes>(random_, fields_);
        AVCDEC_REF_ENTRY& entry = ctx_->ref_lists[list][i];
        entry.parity = static_cast<uint8_t>(fields_ ? 1 + i : int{kAvcFrame});
        // The decoder adds the current picture's offset to these pointers, and that offset holds
        // one extra line for a bottom field. When the parities differ, the shift cancels or adds
        // this line so that reading starts in the reference field.
        const int shift = entry.parity == ctx_->structure ? 0 : entry.parity == kAvcTopField ? -kLine : kLine;
        entry.luma = references_[list][i]->luma.data() + shift;
        entry.chroma = references_[list][i]->chroma.data() + shift;
      }
    }
  }

  void MakeWeights() {
    AVCDEC_WEIGHTS& w = ctx_->weights;
    w.luma_log2_wd = mode_ == kImplicit ? 5 : random_.in(0, 7);
    w.chroma_log2_wd = mode_ == kImplicit ? 5 : random_.in(0, 7);
    for (int c = 0; c < 3; ++c) {
      // This weight leaves a sample as it is: with a log of 3 it is 8, and (100 * 8 + 4) >> 3 =
      // 100. Lists without coded weights depend on that.
      const int same = 1 << (c ? w.chroma_log2_wd : w.luma_log2_wd);
      for (int list = 0; list < 2; ++list) {
        for (int i = 0; i < 2; ++i) {
          const bool coded = mode_ == kExplicit && random_.in(0, 1);
          w.weight[list][i][c] = static_cast<int16_t>(coded ? random_.in(-128, 127) : same);
          w.offset[list][i][c] = static_cast<int16_t>(coded ? random_.in(-128, 127) : 0);
        }
      }
      for (int i = 0; i < 2; ++i) {
        for (int j = 0; j < 2; ++j) {
          // Implicit pairs add up to 64. Half the draws give the even pair 32 and 32, the others
          // reach from 128 and -64 to -64 and 128.
          const int later = random_.in(0, 1) ? 32 : random_.in(-64, 128);
          // Explicit weights depend on their own list's reference only, so they repeat along the
          // other index.
          w.bi_weight[0][i][j][c] = mode_ == kImplicit ? static_cast<int16_t>(64 - later) : w.weight[0][i][c];
          w.bi_weight[1][i][j][c] = mode_ == kImplicit ? static_cast<int16_t>(later) : w.weight[1][j][c];
        }
      }
    }
  }

  void MakeMotion() {
    shape_ = random_.in(0, 4);
    const Shape& s = kShapes[shape_];
    for (int y = 0; y < 4; ++y) {
      for (int x = 0; x < 4; ++x) {
        // Blocks take the motion of their partition's first one; finer blocks now and then that of their quarter.
        const bool first = 4 * x % s.width == 0 && 4 * y % s.height == 0;
        const int own = kCacheFirst + 8 * y + x;
        // Rounds down to the partition's first cell: with a width of 8, x = 3 gives 12 / 8 * 8 / 4
        // = 2. Cells are visited row by row, so the origin and the quarter's first cell are filled
        // before others copy from them.
        const int origin = kCacheFirst + 8 * (4 * y / s.height * s.height / 4) + 4 * x / s.width * s.width / 4;
        const int quarter = kCacheFirst + 8 * (y & 2) + (x & 2);
        const bool as_quarter = shape_ == 4 && random_.in(0, 2);
        for (int list = 0; list < 2; ++list) {
          AVCDEC_MV& mv = ctx_->mv_cache[list][own];
          int8_t& ref = ctx_->ref_cache[list][own];
          if (!first || as_quarter) {
            mv = ctx_->mv_cache[list][first ? quarter : origin];
            ref = ctx_->ref_cache[list][first ? quarter : origin];
          }
          // The first cell of a quarter always draws its own motion, even when as_quarter is set,
          // because it has nothing earlier to copy.
          if (first && (!as_quarter || own == quarter)) {
            // In quarter samples these reach 10 samples, 100 samples, which is more than the
            // picture's width, or nearly the whole 16-bit range.
            const int reach = random_.in(0, 1) ? 40 : random_.in(0, 1) ? 400 : 32767;
            // An index of -1 means no prediction from this list. Both lists may get it, and then
            // the picture has to stay unchanged.
            ref = static_cast<int8_t>(list < ctx_->num_lists ? random_.in(-1, 1) : -1);
            mv = {static_cast<int16_t>(random_.in(-reach, reach)), static_cast<int16_t>(random_.in(-reach, reach))};
          }
        }
      }
    }
  }

  // Combines the predictions of both lists for one sample. c picks the weights: 0 for luma, 1 and
  // 2 for the chroma components. predict gets the reference structure, the vector and the vertical
  // chroma shift, and runs only for lists in use.
  template <class Predict>
  uint8_t Sample(int c, uint8_t untouched, int cell, Predict predict) const {
    const AVCDEC_WEIGHTS& w = ctx_->weights;
    const int log_wd = c ? w.chroma_log2_wd : w.luma_log2_wd;
    int ref[2], sample[2];
    for (int list = 0; list < 2; ++list) {
      ref[list] = ctx_->ref_cache[list][cell];
      if (ref[list] < 0) continue;
      const int parity = ctx_->ref_lists[list][ref[list]].parity;
      // Fields of opposite parity lie half a frame line apart, so chroma vectors between them move
      // by 2 eighths, up into a bottom field and down into a top one.
      const int shift = parity == ctx_->structure ? 0 : parity == kAvcBottomField ? -2 : 2;
      sample[list] = predict({*references_[list][ref[list]], parity}, ctx_->mv_cache[list][cell], shift);
    }
    if (ref[0] < 0 && ref[1] < 0) return untouched;
    int value;
    if (ref[0] >= 0 && ref[1] >= 0) {
      if (mode_ == kPlain) return static_cast<uint8_t>((sample[0] + sample[1] + 1) >> 1);
      // The extra shift by one makes up for two weights being summed. Implicit weights 16 and 48
      // on samples 100 and 200 give (1600 + 9600 + 32) >> 6 = 175.
      value = ((sample[0] * w.bi_weight[0][ref[0]][ref[1]][c] + sample[1] * w.bi_weight[1][ref[0]][ref[1]][c] +
                (1 << log_wd)) >>
               (log_wd + 1)) +
              ((w.offset[0][ref[0]][c] + w.offset[1][ref[1]][c] + 1) >> 1);
    } else {
      // Exactly one list is in use here, so this test yields its number.
      const int list = ref[1] >= 0;
      if (mode_ == kPlain) return static_cast<uint8_t>(sample[list]);
      const int product = sample[list] * w.weight[list][ref[list]][c];
      // A log of 0 has no rounding term and would shift by -1, hence its own branch. With log 2,
      // weight 5 and offset -3, a sample of 100 gives (500 + 2 >> 2) - 3 = 122.
      value = (log_wd ? (product + (1 << (log_wd - 1))) >> log_wd : product) + w.offset[list][ref[list]][c];
    }
    return static_cast<uint8_t>(std::clamp(value, 0, 255));
  }

  Random& random_;
  Mode mode_;
  int shape_ = 0;
  bool fields_;
  std::unique_ptr<AVCDEC_CONTEXT> ctx_;
  std::unique_ptr<AVCDEC_PICTURE> current_;
  std::unique_ptr<Planes> picture_;
  std::unique_ptr<Planes> references_[2][2];
};

}  // namespace

// The longest vectors lead from one end to the middle, and not around.
TEST(InterPrediction, StaysInsidePicturesOfAnyHeight) {
  // A field has 4216 chroma rows. From row 4208, the first of the last macroblock row, INT16_MIN
  // leads 4096 rows up to about row 112, in the upper half; INT16_MAX from row 0 leads to about
  // row 4096, in the lower half.
  constexpr int kHeight = 16864;
  constexpr int kLastRow = kHeight / 32 - 1;
  constexpr uint8_t kUpper = 50, kLower = 200;
  std::vector<uint8_t> luma(kLine * (kHeight + 2 * kAvcLumaBorder)), chroma(luma.size() / 2);
  std::fill_n(chroma.begin(), chroma.size() / 2, kUpper);
  std::fill(chroma.begin() + static_cast<ptrdiff_t>(chroma.size() / 2), chroma.end(), kLower);
  struct {
    uint8_t structure, reference;
    int mb_y;
    int16_t mv_y;
    // The parity shift takes the vectors to -32770 and 32769. Wrapped to 16 bits they would change
    // sign and fetch the other half's value.
    uint8_t expected;
  } cases[] = {{kAvcTopField, kAvcBottomField, kLastRow, INT16_MIN, kUpper},
               {kAvcBottomField, kAvcTopField, 0, INT16_MAX, kLower}};
  AVCDEC_init_simd_funcs();
  for (const auto& c : cases) {
    std::vector<uint8_t> current_luma(luma.size()), current_chroma(chroma.size());
    AVCDEC_PICTURE current = {};
    current.luma = current_luma.data();
    current.chroma = current_chroma.data();
    const auto ctx = std::make_unique<AVCDEC_CONTEXT>();
    ctx->structure = c.structure;
    ctx->field_pic = 1;
    ctx->width = kPictureWidth;
    ctx->height = kHeight;
    ctx->line_stride = 2 * kLine;
    ctx->mb_y = c.mb_y;
    const int parity = c.structure == kAvcBottomField ? kLine : 0;
    // One macroblock row of a field spans 32 lines of the frame buffer, or 16 in chroma.
    ctx->luma_offset = (kAvcLumaBorder + 32 * c.mb_y) * kLine + kAvcSideBorder + parity;
    ctx->chroma_offset = (kAvcChromaBorder + 16 * c.mb_y) * kLine + kAvcSideBorder + parity;
    ctx->num_lists = 1;
    ctx->ctx_threads = 1;
    ctx->cur_pic = &current;
    AVCDEC_REF_ENTRY& entry = ctx->ref_lists[0][0];
    entry.parity = c.reference;
    entry.luma = luma.data() + (c.reference - c.structure) * kLine;
    entry.chroma = chroma.data() + (c.reference - c.structure) * kLine;
    std::fill(std::begin(ctx->mv_cache[0]), std::end(ctx->mv_cache[0]), AVCDEC_MV{0, c.mv_y});
    AVCDEC_init_mc_func(ctx.get());
    ctx->mc_func[kAvc16x16](ctx.get());
    EXPECT_EQ(current_chroma[ctx->chroma_offset], c.expected);
  }
}

TEST(InterPrediction, FollowsTheStandardWhereverVectorsPoint) {
  AVCDEC_init_simd_funcs();
  for (unsigned seed = 0; seed < 3000; ++seed) {
    Random random(seed);
    // The modes take turns, so each gets 1000 seeds. The macroblock keeps a reference to random,
    // which must outlive it.
    Macroblock macroblock(random, static_cast<Mode>(seed % 3));
    ASSERT_EQ(macroblock.Difference(), "") << "seed " << seed;
  }
}
