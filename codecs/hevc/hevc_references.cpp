/*
 * Derives a picture's order count, gathers the references it may use and arranges them in lists
 * for each slice. HEVCDEC_frame_rps must run before HEVCDEC_slice_rpl, which takes its entries
 * from the set left in the context. A picture buffer is held by the number of the last submission
 * that needs it and becomes free once that many have finished.
 */
#include <algorithm>

#include "codecs/hevc/hevc_decoder.h"

// Order counts wrap as unsigned numbers: a sound stream never gets there, and a damaged one may.

namespace {

HEVCDEC_PICTURE* find_reference(const HevcStreamState& stream, uint32_t poc, uint32_t mask) {
  for (HEVCDEC_PICTURE* picture : std::span(stream.references, static_cast<size_t>(stream.reference_count)))
    if ((static_cast<uint32_t>(picture->poc) & mask) == poc) return picture;
  return nullptr;
}

// The lowest, so that pictures beyond the stream's need are never touched.
HEVCDEC_PICTURE* free_picture(const HEVCDEC_HANDLE& handle) {
  const uint64_t finished = handle.finished;
  for (HEVCDEC_PICTURE* picture : std::span(handle.dpb, static_cast<size_t>(handle.dpb_size)))
    if (picture->busy_until <= finished) return picture;
  return nullptr;
}

HevcStatus HEVCDEC_set_new_ref(HEVCDEC_CONTEXT* ctx) {
  HEVCDEC_HANDLE& handle = *ctx->handle;
  HEVCDEC_PICTURE* picture = free_picture(handle);
  if (!picture) return kHevcMissing;
  picture->poc = ctx->poc;
  // The current picture will be the next submission, so its buffer stays taken until that one has
  // finished.
  picture->busy_until = handle.submitted + 1;
  picture->progress = -1;
  picture->failed = false;
  handle.stream.references[handle.stream.reference_count++] = ctx->current_picture = picture;
  return kHevcFine;
}

}  // namespace

void HEVCDEC_begin_sequence(HevcStreamState* stream) {
  stream->reference_count = 0;
  stream->rasl_skip_poc.reset();
}

int32_t HEVCDEC_compute_poc(int32_t prev_tid0_poc, uint32_t lsb, int log2_max_poc_lsb) {
  const uint32_t max_lsb = 1u << log2_max_poc_lsb;
  const auto prev = static_cast<uint32_t>(prev_tid0_poc);
  // Picks the count nearest to the previous one. With max_lsb 16 and prev 30, lsb 1 is 3 ahead and
  // gives 33; lsb 12 is 14 ahead, more than half, and gives 28.
  const uint32_t ahead = (lsb - prev) & (max_lsb - 1);
  return static_cast<int32_t>(prev + ahead - (ahead > max_lsb / 2 ? max_lsb : 0));
}

HevcStatus HEVCDEC_frame_rps(HEVCDEC_CONTEXT* ctx) {
  HevcStreamState& stream = ctx->handle->stream;
  const auto poc = static_cast<uint32_t>(ctx->poc);
  if (find_reference(stream, poc, ~0u)) return kHevcInvalid;

  HEVCDEC_PICTURE* kept[kHevcMaxRefs];
  int kept_count = 0;
  HevcCurrentSet& set = ctx->ref_pic_set = {};
  const auto keep = [&](HEVCDEC_PICTURE* picture, bool used, int distance) {
    // A used reference that is missing still takes its entry, so that the slice can report it. A
    // missing one that isn't used is ignored.
    if (used) set.refs[set.count++] = {picture, static_cast<int16_t>(distance)};
    if (!picture) return;
    picture->busy_until = ctx->handle->submitted + 1;
    kept[kept_count++] = picture;
  };

  const HEVCDEC_ST_RPS& short_term = ctx->sh.short_term_rps;
  for (int i = 0; i < short_term.num_delta_pocs; ++i) {
    const int32_t delta = short_term.delta_poc[i];
    keep(find_reference(stream, poc + static_cast<uint32_t>(delta), ~0u), short_term.used[i],
         std::clamp(-delta, -INT16_MAX, INT16_MAX));
    (delta < 0 ? set.before : set.after) += short_term.used[i];
  }
  const HEVCDEC_LT_RPS& long_term = ctx->sh.long_term_rps;
  const uint32_t max_lsb = 1u << ctx->sps.log2_max_poc_lsb;
  for (const HevcLongTermEntry& entry : std::span(long_term.entry, static_cast<size_t>(long_term.num_refs))) {
    // Rebuilds the upper part of the count. With max_lsb 16, poc 37, lsb 5 and a cycle of 1, it is
    // 16, so poc_lsb 3 means picture 19.
    const uint32_t msb = poc - ctx->sh.pic_order_cnt_lsb - entry.msb_cycle * max_lsb;
    keep(entry.msb_present ? find_reference(stream, msb + entry.poc_lsb, ~0u)
                           : find_reference(stream, entry.poc_lsb, max_lsb - 1),
         entry.used, kHevcLongTerm);
  }
  // Pictures that the set doesn't name drop out for good. Those kept were marked busy above,
  // before a free buffer is sought.
  std::copy_n(kept, kept_count, stream.references);
  stream.reference_count = kept_count;
  return HEVCDEC_set_new_ref(ctx);
}

HevcStatus HEVCDEC_slice_rpl(HEVCDEC_CONTEXT* ctx) {
  const HevcCurrentSet& set = ctx->ref_pic_set;
  const HEVCDEC_SLICE_HEADER& sh = ctx->sh;
  // An empty set would also make the modulo below divide by zero.
  if (set.count == 0) return kHevcInvalid;
  if (std::any_of(set.refs, set.refs + set.count, [](const HevcReference& ref) { return !ref.picture; }))
    return kHevcMissing;

  ctx->predicted = true;
  ctx->no_backward_refs = true;
  HevcCurrentSet order = set;
  for (int list = 0; list < 2; ++list) {
    // List 0 starts with the earlier pictures, list 1 with the later ones; long-term entries stay
    // at the end. Two before and one after turn b0 b1 a0 into a0 b0 b1.
    if (list == 1) std::rotate(order.refs, order.refs + set.before, order.refs + set.before + set.after);
    for (int i = 0; i < sh.num_refs[list]; ++i) {
      // A list longer than the set starts over: three references from a set of two are entries 0,
      // 1, 0.
      const int entry = sh.rpl_modification_flag[list] ? sh.list_entry_lx[list][i] : i % set.count;
      if (entry >= set.count) return kHevcInvalid;
      ctx->ref_pic_list[list][i] = order.refs[entry];
      // One later picture in either list is enough to change which collocated vector temporal
      // prediction tries first.
      if (order.refs[entry].picture->poc > ctx->poc) ctx->no_backward_refs = false;
    }
  }
  return kHevcFine;
}
