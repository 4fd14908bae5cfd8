#include "codecs/avc/avc_motion.h"

#include <cstring>

void AVCDEC_save_border_mv(AVCDEC_CONTEXT* ctx) {
  constexpr int kBottom = kCacheFirst + 3 * 8;
  AVCDEC_MB_RECORD* mb = ctx->cur_mb;
  for (int list = 0; list < 2; ++list) {
    std::memcpy(mb->ref_bottom[list], ctx->ref_cache[list] + kBottom, sizeof mb->ref_bottom[list]);
    std::memcpy(mb->mv_bottom[list], ctx->mv_cache[list] + kBottom, sizeof mb->mv_bottom[list]);
  }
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
