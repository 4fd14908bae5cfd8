/*
 * Predicts a macroblock from the reference frames straight into the current picture.
 * MP2DEC_form_predictions serves coded macroblocks and MP2DEC_skip_mc skipped ones; both run
 * through for_each_direction, which has the first direction written and the second averaged onto
 * it, so their order matters. The paths for frames, fields and dual prime settle source field,
 * block and vector. They meet in MP2DEC_form_prediction, which checks the bounds and calls the
 * kernels.
 */
#include <algorithm>

#include "codecs/mpeg2/mpeg2_macroblock.h"
#include "codecs/mpeg2/mpeg2_tables.h"

// References have no borders, since no lawful vector leaves the picture. The others are pulled back, or their blocks
// aren't predicted.

using namespace mpeg2;

namespace {

// 16 luma samples wide, in lines of a frame or of one field.
struct Block {
  int x, y;
  int rows;
  // Doubles the stride, so that steps go from line to line of one field.
  bool of_field;
  // Moves the target down a line for the bottom field of a frame picture. In a field picture it
  // stays 0, because cur_frame already starts at the right parity.
  int target_field;
};

[[gnu::always_inline]] inline void MP2DEC_form_prediction(const MP2DEC_CTX& ctx, const FrameStore& source,
                                                          int source_field, Block block, Vector vector, bool average) {
  // Predicts from offset in each plane from first to last; false if that would read outside them.
  const auto predict = [&](int first, int last, Mpeg2Predict* kernel, Vector by) __attribute__((always_inline)) {
    // The first plane doubles as the scale: 0 for luma, 1 for chroma, which has half of each size.
    const int scale = first, width = ctx.coded_width >> scale, rows = block.rows >> scale;
    const ptrdiff_t stride = width << block.of_field;
    const ptrdiff_t corner = (block.y >> scale) * stride + (block.x >> scale);
    // The shift rounds down and the low bit asks for the half: -3 becomes -2 and a half to the
    // right, that is -1.5.
    const ptrdiff_t from = corner + (by.y >> 1) * stride + (by.x >> 1) + source_field * width;
    // One past the last sample read. Half-sample positions need one more row or column.
    const ptrdiff_t end = from + (rows - 1 + (by.y & 1)) * stride + (16 >> scale) + (by.x & 1);
    if (from < 0 || end > width * ctx.mb_height * (16 >> scale)) return false;
    for (int plane = first; plane <= last; ++plane) {
      kernel(source.planes[plane] + from, ctx.cur_frame[plane] + corner + block.target_field * width,
             static_cast<int>(stride), rows, by.x & 1, by.y & 1);
    }
    return true;
  };
  const MP2DEC_simd_funcs& kernels = ctx.simd_funcs;
  // When luma would read outside, chroma is left out as well.
  if (!predict(0, 0, average ? kernels.mc_add_w16 : kernels.mc_copy_w16, vector)) return;
  // The chroma vector is halved towards zero, so -3 becomes -1, in half samples of the smaller
  // plane.
  predict(1, 2, average ? kernels.mc_add_w8 : kernels.mc_copy_w8, {vector.x / 2, vector.y / 2});
}

// The vector that predicts a field from the other parity, which lies so many field periods back.
Vector MP2DEC_Dual_Prime_Arithmetic(Vector vector, Vector dmvector, int periods, int target_field) {
  // Halves round away from zero: over 3 periods, 3 gives (9 + 1) >> 1 = 5 and -3 gives -9 >> 1 =
  // -5. The final 1 up or down makes up for the half line between the parities.
  const auto scaled = [&](int value) { return (periods * value + (value > 0)) >> 1; };
  return {scaled(vector.x) + dmvector.x, scaled(vector.y) + dmvector.y + (target_field ? 1 : -1)};
}

Vector limited(const MP2DEC_CTX& ctx, Vector vector, int x, int y, int lowest_y) {
  // At the right edge of a 720 wide picture, x is 704 and the range is -1408 to 0, so such a block
  // can't move further right.
  return {std::clamp(vector.x, -2 * x, 2 * (ctx.coded_width - 16 - x)),
          std::clamp(vector.y, -2 * y, 2 * (lowest_y - y))};
}

const FrameStore& reference(const MP2DEC_CTX& ctx, int s) {
  return s ? ctx.bwd_ref_frame : ctx.fwd_ref_frame;
}

Vector limited_in_frame(const MP2DEC_CTX& ctx, const MP2DEC_MB_INFO& mb, int r, int s) {
  return limited(ctx, mb.PMV[r][s], mb.x, mb.y, 16 * ctx.mb_height);
}

void predict_fields_of_frame(const MP2DEC_CTX& ctx, const MP2DEC_MB_INFO& mb, int s, bool average) {
  const bool dual_prime = mb.motion_type == kDualPrime;
  if (s ? dual_prime : mb.motion_type == 0) return;
  for (int field = 0; field < 2; ++field) {
    const Block block = {mb.x, mb.y / 2, 8, true, field};
    Vector vector = limited_in_frame(ctx, mb, field, s);
    // The vectors are kept in frame lines, while the block counts lines of a field.
    vector.y >>= 1;
    const int source_field = dual_prime ? field : mb.motion_vertical_field_select[field][s];
    MP2DEC_form_prediction(ctx, reference(ctx, s), source_field, block, vector, average);
    if (!dual_prime) continue;
    // With the top field first, the bottom field lies three periods after the top field of the
    // reference, and the top field one after its bottom field.
    const int periods = field == ctx.top_field_first ? 3 : 1;
    MP2DEC_form_prediction(ctx, ctx.fwd_ref_frame, !field, block,
                           MP2DEC_Dual_Prime_Arithmetic(vector, mb.dmvector, periods, field), true);
  }
}

void predict_in_field(const MP2DEC_CTX& ctx, const MP2DEC_MB_INFO& mb, int s, bool average) {
  const bool dual_prime = mb.motion_type == kDualPrime;
  if (mb.motion_type == 0 || (s && dual_prime)) return;
  const int rows = mb.motion_type == k16x8 ? 8 : 16;
  // Two rounds for the halves of a 16x8 macroblock, one otherwise.
  for (int r = 0; r * rows < 16; ++r) {
    const Block block = {mb.x, mb.y + r * rows, rows, true, 0};
    const Vector vector = limited(ctx, mb.PMV[r][s], block.x, block.y, 8 * ctx.mb_height - rows);
    const int field = dual_prime ? ctx.parity() : mb.motion_vertical_field_select[r][s];
    // For a second field, the other parity is the first field of its own frame.
    const bool own_frame = ctx.second_field && ctx.is_p() && field != ctx.parity();
    // The backward store is also the frame being decoded, since set_up_picture swapped the stores
    // before its first field.
    MP2DEC_form_prediction(ctx, reference(ctx, s || own_frame), field, block, vector, average);
    if (!dual_prime) continue;
    // The other parity is in the older frame for a first field and in the frame's own first field
    // for a second.
    MP2DEC_form_prediction(ctx, reference(ctx, ctx.second_field), !field, block,
                           MP2DEC_Dual_Prime_Arithmetic(vector, mb.dmvector, 1, field), true);
  }
}

// Calls predict(s, average) for the directions of the macroblock.
template <class Predict>
[[gnu::always_inline]] inline void for_each_direction(const MP2DEC_CTX& ctx, const MP2DEC_MB_INFO& mb,
                                                      Predict predict) {
  // A macroblock of a P picture without the forward flag is still predicted, with the zero vector
  // from assume_plain_motion.
  const bool forward = (mb.macroblock_type & kForward) || ctx.is_p();
  if (forward) predict(0, false);
  if (mb.macroblock_type & kBackward) predict(1, forward);
}

}  // namespace

void MP2DEC_form_predictions(const MP2DEC_CTX& ctx, const MP2DEC_MB_INFO& mb) {
  for_each_direction(
      ctx, mb, [&](int s, bool average) __attribute__((always_inline)) {
        if (!ctx.is_frame()) {
          predict_in_field(ctx, mb, s, average);
        } else if (mb.motion_type != kFrameBased) {
          predict_fields_of_frame(ctx, mb, s, average);
        } else {
          MP2DEC_form_prediction(ctx, reference(ctx, s), 0, {mb.x, mb.y, 16, false, 0}, limited_in_frame(ctx, mb, 0, s),
                                 average);
        }
      });
}

void MP2DEC_skip_mc(const MP2DEC_CTX& ctx, const MP2DEC_MB_INFO& mb) {
  for_each_direction(
      ctx, mb, [&](int s, bool average) __attribute__((always_inline)) {
        // The vector isn't limited here; MP2DEC_form_prediction leaves out a block that would read
        // outside.
        MP2DEC_form_prediction(ctx, reference(ctx, s), ctx.parity(), {mb.x, mb.y, 16, !ctx.is_frame(), 0}, mb.PMV[0][s],
                               average);
      });
}
