/*
 * Prepares arithmetic decoding of a slice by deriving the context states from its type and QP and
 * handing over the data from the next whole byte. A starting offset of 510 or more gives 0, a
 * failure.
 */
#include "codecs/avc/avc_cabac_tables.h"
#include "codecs/avc/avc_syntax.h"
#include "codecs/support/cabac.h"

int32_t AVCDEC_init_cabad_context(AVCDEC_CONTEXT* ctx) {
  AVCDEC_CABAC& cabac = ctx->cabac;
  const auto* init = ctx->slice_type == kAvcI ? cabac_context_init_I : cabac_context_init_PB[ctx->cabac_init_idc];
  for (int i = 0; i < kAvcContexts; ++i) cabac.states[i] = cabac_initial_state(init[i][0], init[i][1], ctx->slice_qp);

  ctx->bits.reader.Align();
  cabac.end = ctx->bits.end;
  // Counted from the end, so negative while bytes remain: byte 10 of 100 gives -90.
  cabac.past_end = static_cast<int64_t>(ctx->bits.reader.Position() / 8) - (ctx->bits.end - ctx->bits.data);
  CabacReader reader(cabac);
  reader.Start();
  return reader.Offset() < 510;
}

int32_t AVCDEC_cabad_decode_terminal(AVCDEC_CABAC* cabac) {
  return static_cast<int32_t>(CabacReader(*cabac).Terminal());
}
