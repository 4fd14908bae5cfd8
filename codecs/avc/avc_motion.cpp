#include "codecs/avc/avc_motion.h"

#include <cstring>

namespace {

// Calls in the reference samples that this macroblock and, if they move alike, the next ones need, while the rest of it
// is still being read.
void prefetch_references(const AVCDEC_CONTEXT* ctx) {
  constexpr int kAhead = 40;
  constexpr int kLumaLines = 20, kChromaLines = 10;
  const AvcKernels& kernels = AVCDEC_simd_funcs;
  const int stride = ctx->line_stride;
  for (int list = 0; list < ctx->num_lists; ++list) {
    const int index = ctx->ref_cache[list][kCacheFirst];
    if (index < 0) continue;
    const AVCDEC_REF_ENTRY& ref = ctx->ref_lists[list][index];
    const AVCDEC_MV mv = ctx->mv_cache[list][kCacheFirst];
    const ptrdiff_t column = (mv.x >> 2) + kAhead;
    const uint8_t* luma = ref.luma + ctx->luma_offset + (mv.y >> 2) * ptrdiff_t{stride} + column;
    const uint8_t* chroma = ref.chroma + ctx->chroma_offset + (mv.y >> 3) * ptrdiff_t{stride} + column;
    for (int y = 0; y < kLumaLines; y += 4) kernels.prefetch_luma(luma + y * ptrdiff_t{stride}, stride);
    for (int y = 0; y < kChromaLines; y += 2) kernels.prefetch_chroma(chroma + y * ptrdiff_t{stride}, stride);
  }
}

}  // namespace

void AVCDEC_save_border_mv(AVCDEC_CONTEXT* ctx) {
  constexpr int kBottom = kCacheFirst + 3 * 8;
  AVCDEC_MB_RECORD* mb = ctx->cur_mb;
  for (int list = 0; list < 2; ++list) {
    std::memcpy(mb->ref_bottom[list], ctx->ref_cache[list] + kBottom, sizeof mb->ref_bottom[list]);
    std::memcpy(mb->mv_bottom[list], ctx->mv_cache[list] + kBottom, sizeof mb->mv_bottom[list]);
  }
  // The processor foresees the one steady motion of most P pictures by itself.
  if (ctx->num_lists == 2) prefetch_references(ctx);
}

void AVCDEC_skip_mv(AVCDEC_CONTEXT* ctx) {
  int8_t* ref = ctx->ref_cache[0] + kCacheFirst;
  AVCDEC_MV* mv = ctx->mv_cache[0] + kCacheFirst;
  constexpr AVCDEC_MV kStill = {0, 0};
  avc_fill<4, 4>(ref, int8_t{0});
  const bool still = (ctx->mb_avail & (kAvcLeft | kAvcTop)) != (kAvcLeft | kAvcTop) ||
                     (ref[-1] == 0 && mv[-1] == kStill) || (ref[-8] == 0 && mv[-8] == kStill);
  avc_fill<4, 4>(mv, still ? kStill : AVCDEC_pred_mv(ref, mv, ctx->mb_avail, 4));
  AVCDEC_save_border_mv(ctx);
}
