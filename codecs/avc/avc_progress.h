#pragma once

#include "codecs/avc/avc_types.h"

// A thread that decodes a picture hands on its rows as they become final; those that predict from it wait for them
// here.

// Waits until the counter of a picture's frame or top field (0) or bottom field (1) has reached the row.
void AVCDEC_wait_progress(AVCDEC_PICTURE* picture, int32_t row, int field);
// Stores the counter and wakes who waits.
void AVCDEC_frameworker_process_broadcast(AVCDEC_PICTURE* picture, int32_t value, int field);

// Waits until the rows of macroblocks below the given one are final in the reference.
inline void AVCDEC_frameworker_process_wait(const AVCDEC_REF_ENTRY* ref, int32_t row) {
  if (ref->picture->progress[ref->wait_field].load(std::memory_order_acquire) < row)
    AVCDEC_wait_progress(ref->picture, row, ref->wait_field);
}

// For the samples of a block of the current macroblock; mv_y: the clipped vertical displacement.
inline void AVCDEC_Check_MC_Available(const AVCDEC_CONTEXT* ctx, int mv_y, const AVCDEC_REF_ENTRY* ref) {
  if (ctx->ctx_threads > 1) AVCDEC_frameworker_process_wait(ref, ctx->mb_y + ((mv_y > 0 ? mv_y : 0) >> 6) + 3);
}

// For the motion data that belongs to the current macroblock's place.
inline void AVCDEC_Check_REFIDX_Available(const AVCDEC_CONTEXT* ctx, const AVCDEC_REF_ENTRY* ref) {
  if (ctx->ctx_threads > 1) AVCDEC_frameworker_process_wait(ref, ctx->mb_y + 1);
}
