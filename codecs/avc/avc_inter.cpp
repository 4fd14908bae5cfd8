/*
 * Predicts the samples of an inter macroblock from its reference pictures and writes them into the
 * current one. AVCDEC_init_mc_func puts a driver for each macroblock shape into ctx->mc_func,
 * plain or weighted, so the weights and list sizes have to be set before it runs. A driver walks
 * the partitions; block_at locates one, find_motion reads its reference and vector from the
 * caches, and kernels from AVCDEC_simd_funcs fetch, average or weight the samples. The caches must
 * hold the macroblock's final motion by then.
 */
#include <algorithm>

#include "codecs/avc/avc_progress.h"
#include "codecs/avc/avc_types.h"

// Inter prediction of a macroblock, straight into the picture.

namespace {

constexpr int kWidth[kAvcShapes] = {16, 16, 8, 8, 4};
constexpr int kHeight[kAvcShapes] = {16, 8, 16, 8, 4};

// How far outside the picture a block's samples can lie. Farther out all are copies of the edge, and with the reach of
// the luma filter this is what the borders hold.
constexpr int kReachX = 29;
constexpr int kReachY = 17;

// What one list contributes to a block.
struct Motion {
  const uint8_t* luma;
  const uint8_t* chroma;
  int16_t luma_mv[2];
  int16_t chroma_mv[2];
  int ref;
};

// A block by its place in the macroblock.
struct Block {
  int x;
  int y;
  int cell;
  int luma_at;  // from the first byte of a plane
  int chroma_at;
};

inline Block block_at(const AVCDEC_CONTEXT* ctx, int x, int y) {
  // Chroma has half the lines, but Cb and Cr share a line, so x counts the same bytes as in luma.
  // Block (8, 4) has cell kCacheFirst + 10 and its chroma 2 lines down, 8 bytes in.
  return {x, y, kCacheFirst + 8 * (y / 4) + x / 4, ctx->luma_offset + y * ctx->line_stride + x,
          ctx->chroma_offset + y / 2 * ctx->line_stride + x};
}

// False: the block doesn't use the list. Waits until the reference is decoded as far as the block reaches.
template <AvcShape SHAPE>
inline bool find_motion(const AVCDEC_CONTEXT* ctx, const Block& block, int list, Motion& motion) {
  motion.ref = ctx->ref_cache[list][block.cell];
  if (motion.ref < 0) return false;
  const AVCDEC_REF_ENTRY& ref = ctx->ref_lists[list][motion.ref];

  const int x = 16 * ctx->mb_x + block.x;
  const int y = 16 * ctx->mb_y + block.y;
  const int height = ctx->height >> ctx->field_pic;
  const AVCDEC_MV mv = ctx->mv_cache[list][block.cell];
  // Vectors are in quarter samples, the limits in whole ones. A 16x16 block at x = 0 in a picture
  // 1920 wide may move from -116 to 4 * (1920 + 29 - 16) = 7732: it starts at most 29 samples left
  // of the picture or ends 29 right of it.
  const int mv_x = std::clamp<int>(mv.x, -4 * (x + kReachX), 4 * (ctx->width - x + kReachX - kWidth[SHAPE]));
  const int mv_y = std::clamp<int>(mv.y, -4 * (y + kReachY), 4 * (height - y + kReachY - kHeight[SHAPE]));
  // Gets the limited vector, so that one pointing far below the picture doesn't ask for more than
  // the borders hold.
  AVCDEC_Check_MC_Available(ctx, mv_y, &ref);

  motion.luma = ref.luma + block.luma_at;
  motion.chroma = ref.chroma + block.chroma_at;
  // The same number serves both planes: chroma is half as wide, but its vectors count eighths of a
  // sample where luma counts quarters.
  motion.luma_mv[0] = motion.chroma_mv[0] = static_cast<int16_t>(mv_x);
  motion.luma_mv[1] = static_cast<int16_t>(mv_y);
  // The chroma lines of a top and a bottom field lie a quarter of a line apart from where the luma vector assumes them.
  // In very high pictures the sum may leave 16 bits, and would then point to the other end.
  motion.chroma_mv[1] =
      static_cast<int16_t>(std::clamp(mv_y + 2 * (ctx->structure - ref.parity), INT16_MIN, INT16_MAX));
  return true;
}

template <AvcShape SHAPE>
void predict(const AVCDEC_CONTEXT* ctx, int x, int y) {
  const Block block = block_at(ctx, x, y);
  uint8_t* const luma = ctx->cur_pic->luma + block.luma_at;
  uint8_t* const chroma = ctx->cur_pic->chroma + block.chroma_at;
  const int stride = ctx->line_stride;
  AvcMotionFn luma_mc = AVCDEC_simd_funcs.luma_mc_put[SHAPE];
  AvcMotionFn chroma_mc = AVCDEC_simd_funcs.chroma_mc_put[SHAPE];
  for (int list = 0; list < ctx->num_lists; ++list) {
    Motion motion;
    if (!find_motion<SHAPE>(ctx, block, list, motion)) continue;
    luma_mc(motion.luma, luma, stride, stride, motion.luma_mv);
    chroma_mc(motion.chroma, chroma, stride, stride, motion.chroma_mv);
    // Switched once a list has written the block, so the second list is averaged into it. A block
    // that uses list 1 alone still writes with put.
    luma_mc = AVCDEC_simd_funcs.luma_mc_avg[SHAPE];
    chroma_mc = AVCDEC_simd_funcs.chroma_mc_avg[SHAPE];
  }
}

constexpr int kPitch = 16;  // of the blocks that weighting reads
struct alignas(32) Prediction {
  // Room for 16x16 luma samples; chroma, up to 8 lines of 16 bytes, uses the same buffer after the
  // luma is finished.
  uint8_t samples[16 * kPitch];
};

template <AvcShape SHAPE>
void predict_from_one(const AVCDEC_CONTEXT* ctx, const Block& block, int list, const Motion& motion) {
  const AvcKernels& table = AVCDEC_simd_funcs;
  const AVCDEC_WEIGHTS& weights = ctx->weights;
  const int16_t* const weight = weights.weight[list][motion.ref];
  const int16_t* const offset = weights.offset[list][motion.ref];
  uint8_t* const luma = ctx->cur_pic->luma + block.luma_at;
  uint8_t* const chroma = ctx->cur_pic->chroma + block.chroma_at;
  const int stride = ctx->line_stride;
  Prediction prediction;

  // A weight of 1 << luma_log2_wd multiplies by one: 32 with a shift of 5. The block can then go
  // straight into the picture without the buffer.
  if (weight[0] == 1 << weights.luma_log2_wd && offset[0] == 0) {
    table.luma_mc_put[SHAPE](motion.luma, luma, stride, stride, motion.luma_mv);
  } else {
    table.luma_mc_put[SHAPE](motion.luma, prediction.samples, stride, kPitch, motion.luma_mv);
    table.luma_weighted_mc_pred[SHAPE](luma, prediction.samples, stride, weight[0], offset[0], weights.luma_log2_wd);
  }

  const int same = 1 << weights.chroma_log2_wd;
  // The kernel handles Cb and Cr together, so both must be neutral to take the short way.
  if (weight[1] == same && weight[2] == same && offset[1] == 0 && offset[2] == 0) {
    table.chroma_mc_put[SHAPE](motion.chroma, chroma, stride, stride, motion.chroma_mv);
  } else {
    table.chroma_mc_put[SHAPE](motion.chroma, prediction.samples, stride, kPitch, motion.chroma_mv);
    table.chroma_weighted_mc_pred[SHAPE](chroma, prediction.samples, stride, weight + 1, offset + 1,
                                         weights.chroma_log2_wd);
  }
}

template <AvcShape SHAPE>
void predict_from_both(const AVCDEC_CONTEXT* ctx, const Block& block, const Motion& motion0, const Motion& motion1) {
  const AvcKernels& table = AVCDEC_simd_funcs;
  const AVCDEC_WEIGHTS& weights = ctx->weights;
  const int16_t* const weight0 = weights.bi_weight[0][motion0.ref][motion1.ref];
  const int16_t* const weight1 = weights.bi_weight[1][motion0.ref][motion1.ref];
  int16_t offset[3];
  for (int c = 0; c < 3; ++c) {
    // Rounded mean of both offsets: 3 and 4 give 4, -3 and 0 give -1.
    offset[c] = static_cast<int16_t>((weights.offset[0][motion0.ref][c] + weights.offset[1][motion1.ref][c] + 1) >> 1);
  }
  // Equal shares without an offset are the plain mean.
  const auto is_mean = [&](int c, int log_wd) {
    return weight0[c] == 1 << log_wd && weight1[c] == 1 << log_wd && offset[c] == 0;
  };
  uint8_t* const luma = ctx->cur_pic->luma + block.luma_at;
  uint8_t* const chroma = ctx->cur_pic->chroma + block.chroma_at;
  const int stride = ctx->line_stride;
  Prediction prediction0, prediction1;

  if (is_mean(0, weights.luma_log2_wd)) {
    table.luma_mc_put[SHAPE](motion0.luma, luma, stride, stride, motion0.luma_mv);
    table.luma_mc_avg[SHAPE](motion1.luma, luma, stride, stride, motion1.luma_mv);
  } else {
    table.luma_mc_put[SHAPE](motion0.luma, prediction0.samples, stride, kPitch, motion0.luma_mv);
    table.luma_mc_put[SHAPE](motion1.luma, prediction1.samples, stride, kPitch, motion1.luma_mv);
    // The shift is one more because the weights of both lists add up: for a luma_log2_wd of 5,
    // neutral 32 and 32 make 64, which is 1 << 6.
    table.luma_bi_weighted_mc_pred[SHAPE](luma, prediction0.samples, prediction1.samples, stride, weight0[0],
                                          weight1[0], offset[0], weights.luma_log2_wd + 1);
  }

  if (is_mean(1, weights.chroma_log2_wd) && is_mean(2, weights.chroma_log2_wd)) {
    table.chroma_mc_put[SHAPE](motion0.chroma, chroma, stride, stride, motion0.chroma_mv);
    table.chroma_mc_avg[SHAPE](motion1.chroma, chroma, stride, stride, motion1.chroma_mv);
  } else {
    table.chroma_mc_put[SHAPE](motion0.chroma, prediction0.samples, stride, kPitch, motion0.chroma_mv);
    table.chroma_mc_put[SHAPE](motion1.chroma, prediction1.samples, stride, kPitch, motion1.chroma_mv);
    table.chroma_bi_weighted_mc_pred[SHAPE](chroma, prediction0.samples, prediction1.samples, stride, weight0 + 1,
                                            weight1 + 1, offset + 1, weights.chroma_log2_wd + 1);
  }
}

template <AvcShape SHAPE>
void predict_weighted(const AVCDEC_CONTEXT* ctx, int x, int y) {
  const Block block = block_at(ctx, x, y);
  Motion motion[2];
  const bool used0 = find_motion<SHAPE>(ctx, block, 0, motion[0]);
  // num_lists is tested first, so list 1 isn't touched where there is a single list.
  const bool used1 = ctx->num_lists > 1 && find_motion<SHAPE>(ctx, block, 1, motion[1]);
  if (used0 && used1) {
    predict_from_both<SHAPE>(ctx, block, motion[0], motion[1]);
  } else if (used0 || used1) {
    // used1 serves as the list number: 0 if list 0 is the used one, 1 otherwise. A block without
    // any reference is left unwritten.
    predict_from_one<SHAPE>(ctx, block, used1, motion[used1]);
  }
}

template <AvcShape SHAPE, bool WEIGHTED>
inline void predict_block(const AVCDEC_CONTEXT* ctx, int x, int y) {
  if constexpr (WEIGHTED) {
    predict_weighted<SHAPE>(ctx, x, y);
  } else {
    predict<SHAPE>(ctx, x, y);
  }
}

// A macroblock whose partitions all have the shape.
template <AvcShape SHAPE, bool WEIGHTED>
void predict_macroblock(AVCDEC_CONTEXT* ctx) {
  for (int y = 0; y < 16; y += kHeight[SHAPE]) {
    for (int x = 0; x < 16; x += kWidth[SHAPE]) predict_block<SHAPE, WEIGHTED>(ctx, x, y);
  }
}

bool moves_as_one(const AVCDEC_CONTEXT* ctx, int cell) {
  for (int list = 0; list < ctx->num_lists; ++list) {
    const AVCDEC_MV* const mv = ctx->mv_cache[list] + cell;
    const int8_t* const ref = ctx->ref_cache[list] + cell;
    // The cells to the right, below and diagonal complete the 8x8 quarter. Vectors of an unused
    // list are compared too; a difference there costs a split but doesn't alter the samples.
    for (int other : {1, 8, 9}) {
      if (ref[other] != ref[0] || !(mv[other] == mv[0])) return false;
    }
  }
  return true;
}

// A macroblock with motion finer than 8x8, often in some of its quarters only.
template <bool WEIGHTED>
void predict_fine_macroblock(AVCDEC_CONTEXT* ctx) {
  for (int y = 0; y < 16; y += 8) {
    for (int x = 0; x < 16; x += 8) {
      if (moves_as_one(ctx, kCacheFirst + 2 * y + x / 4)) {
        predict_block<kAvc8x8, WEIGHTED>(ctx, x, y);
        continue;
      }
      // There is no shape for 8x4 or 4x8, so such parts are done as 4x4 blocks too.
      for (int block = 0; block < 4; ++block) {
        predict_block<kAvc4x4, WEIGHTED>(ctx, x + 4 * (block & 1), y + 4 * (block >> 1));
      }
    }
  }
}

// Encoders that send weights with every P slice seldom change anything by them.
bool weights_change_samples(const AVCDEC_CONTEXT* ctx) {
  // With two lists the weighted drivers are kept, and is_mean finds the neutral pairs block by
  // block.
  if (ctx->num_lists != 1) return true;
  const AVCDEC_WEIGHTS& weights = ctx->weights;
  for (int ref = 0; ref < ctx->num_ref_idx[0]; ++ref) {
    for (int c = 0; c < 3; ++c) {
      const int same = 1 << (c == 0 ? weights.luma_log2_wd : weights.chroma_log2_wd);
      if (weights.weight[0][ref][c] != same || weights.offset[0][ref][c] != 0) return true;
    }
  }
  return false;
}

template <bool WEIGHTED>
void set_drivers(AVCDEC_CONTEXT* ctx) {
  ctx->mc_func[0] = predict_macroblock<kAvc16x16, WEIGHTED>;
  ctx->mc_func[1] = predict_macroblock<kAvc16x8, WEIGHTED>;
  ctx->mc_func[2] = predict_macroblock<kAvc8x16, WEIGHTED>;
  ctx->mc_func[3] = predict_macroblock<kAvc8x8, WEIGHTED>;
  ctx->mc_func[4] = predict_fine_macroblock<WEIGHTED>;
}

}  // namespace

void AVCDEC_init_mc_func(AVCDEC_CONTEXT* ctx) {
  // Weights are looked at just when weighted_pred is set. One list with neutral weights gives the
  // same samples by the plain drivers, without the tests for each block.
  if (ctx->weighted_pred && weights_change_samples(ctx)) {
    set_drivers<true>(ctx);
  } else {
    set_drivers<false>(ctx);
  }
}
