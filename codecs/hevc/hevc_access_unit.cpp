/*
 * Takes an access unit in two steps. HEVCDEC_set_up_access_unit walks its NAL units, keeps
 * parameter sets in the handle's stream state and lets the first slice start the picture with
 * copies of its sets. HEVCDEC_decode_nalus then decodes that slice from the context, and the later
 * ones from ctx->rest. Set-up has to run first and in stream order, because a picture's order
 * count builds on state that earlier pictures left.
 */
#include "codecs/hevc/hevc_decoder.h"

namespace {

// The context gets copies, which sets that arrive later don't touch.
HevcStatus activate_sets(HEVCDEC_CONTEXT* ctx, uint32_t pps_id) {
  HevcStreamState& stream = ctx->handle->stream;
  const HEVCDEC_PPS* pps = stream.sets.pps_list.Find(pps_id);
  const HEVCDEC_SPS* sps = pps ? stream.sets.sps_list.Find(pps->sps_id) : nullptr;
  if (!sps || !ctx->limits.Allow(*sps)) return kHevcInvalid;
  ctx->pps = *pps;
  ctx->sps = *sps;
  // Compared by content, so a repeated set with the same values doesn't begin a new sequence.
  if (ctx->sps != stream.sps) {
    stream.sps = ctx->sps;
    HEVCDEC_begin_sequence(&stream);
  }
  if (ctx->kernel_depth != ctx->sps.bit_depth) {
    ctx->kernel_depth = ctx->sps.bit_depth;
    ctx->kernels = hevc_kernels_for(ctx->kernel_depth, ctx->cpu_mask);
  }
  return HEVCDEC_activate_pps(&ctx->pps, ctx->sps);
}

HevcStatus read_header(HEVCDEC_CONTEXT* ctx, const HevcNalUnit& unit) {
  return HEVCDEC_read_slice_header(&ctx->sh, unit.header, HEVCDEC_ebsp_to_rbsp(unit.payload), ctx->sps, ctx->pps,
                                   ctx->limits.max_refs);
}

// Whether the order counts of later pictures are coded against this one's.
bool anchors_poc(const HevcNalHeader& nal) {
  // Below kHevcRadlN the odd types are the pictures that others of their sub-layer may refer to.
  // Leading pictures (RADL, RASL) never anchor.
  return nal.temporal_id == 0 && (nal.IsIrap() || (nal.type < kHevcRadlN && nal.type % 2 == 1));
}

// Leaves the context without a picture when that refers to those before the stream's entry.
HevcStatus start_picture(HEVCDEC_CONTEXT* ctx, const HevcNalUnit& unit, uint32_t pps_id) {
  HevcStreamState& stream = ctx->handle->stream;
  const HevcNalHeader& nal = unit.header;
  if (nal.IsIrap() && nal.type != kHevcCra) HEVCDEC_begin_sequence(&stream);
  if (const HevcStatus status = activate_sets(ctx, pps_id)) return status;
  if (const HevcStatus status = read_header(ctx, unit)) return status;

  const uint32_t lsb = ctx->sh.pic_order_cnt_lsb;
  ctx->poc = stream.rasl_skip_poc ? HEVCDEC_compute_poc(stream.prev_tid0_poc, lsb, ctx->sps.log2_max_poc_lsb)
                                  : static_cast<int32_t>(lsb);
  // Entered at a CRA picture with order count 8, the stream skips a RASL picture with 6, whose
  // references were never decoded. Before any entry INT32_MAX makes every RASL picture skip.
  // Returning here leaves prev_tid0_poc alone.
  if (nal.IsRasl() && ctx->poc <= stream.rasl_skip_poc.value_or(INT32_MAX)) return kHevcFine;
  // The first picture anchors whatever its type. This has to come before rasl_skip_poc is set
  // below, which ends that state.
  if (anchors_poc(nal) || !stream.rasl_skip_poc) stream.prev_tid0_poc = ctx->poc;
  // INT32_MIN turns skipping off: no RASL pictures belong to an IDR picture, and one that passed
  // the test above shows that the entry is behind.
  if (nal.IsIdr() || nal.IsRasl()) stream.rasl_skip_poc = INT32_MIN;
  if (!stream.rasl_skip_poc) stream.rasl_skip_poc = ctx->poc;
  ctx->first_nal_unit_type = nal.type;
  return HEVCDEC_frame_rps(ctx);
}

HevcSliceStart preread(const HevcNalUnit& unit) {
  zelvo::BitReader bits(unit.payload);
  return HEVCDEC_preread_slice_header(bits, unit.header);
}

HevcStatus take_other_unit(HEVCDEC_HANDLE* handle, const HevcNalUnit& unit) {
  HevcParameterSets* sets = &handle->stream.sets;
  const int type = unit.header.type;
  if (type == kHevcEndOfSequence || type == kHevcEndOfBitstream) HEVCDEC_begin_sequence(&handle->stream);
  if (type < kHevcVps || type > kHevcPps) return kHevcFine;
  HevcSetReader reader(unit.payload);
  if (type == kHevcVps) return HEVCDEC_update_handle_vps(sets, reader.bits);
  if (type == kHevcSps) return HEVCDEC_update_handle_sps(sets, reader.bits);
  return HEVCDEC_update_handle_pps(sets, reader.bits);
}

HevcStatus set_up(HEVCDEC_CONTEXT* ctx, std::span<const uint8_t> stream) {
  bool skipping = false;
  while (const std::optional<HevcNalUnit> unit = HEVCDEC_get_one_nalu(&stream)) {
    if (!unit->header.valid) return kHevcInvalid;
    if (!unit->header.IsSlice()) {
      if (const HevcStatus status = take_other_unit(ctx->handle, *unit)) return status;
      continue;
    }
    const HevcSliceStart start = preread(*unit);
    const bool begun = ctx->current_picture || skipping;
    // The first slice must carry the flag and the later ones must not. Otherwise the start of the
    // picture was lost, or the access unit holds a second picture.
    if (start.first_slice_in_pic_flag == begun) return kHevcInvalid;
    if (begun) continue;
    if (const HevcStatus status = start_picture(ctx, *unit, start.pps_id)) return status;
    // A skipped picture leaves no current_picture, so this flag keeps its remaining slices from
    // being taken for a lost start.
    skipping = !ctx->current_picture;
    // By now the span begins after the first slice, whose header is already in ctx->sh.
    ctx->rest = stream;
  }
  return kHevcFine;
}

// Segments follow each other without a gap, or one was lost.
bool decode_segment(HEVCDEC_CONTEXT* ctx) {
  const HEVCDEC_SLICE_HEADER& sh = ctx->sh;
  // The address counts CTBs in raster order: with 30 to a row, column 4 of row 2 is 64.
  if (sh.slice_segment_addr != ctx->next_ctb.y * ctx->sps.ctb_width + ctx->next_ctb.x) return false;
  if (!sh.dependent_slice_segment_flag) {
    // Dependent segments continue the slice before them, so they keep its index and its reference
    // lists.
    ++ctx->slice_idx;
    if (sh.slice_type != kHevcI && HEVCDEC_slice_rpl(ctx)) return false;
  }
  return HEVCDEC_find_substreams(ctx) ? HEVCDEC_decode_slice_wpp(ctx) : HEVCDEC_decode_one_slice(ctx);
}

bool decode_picture(HEVCDEC_CONTEXT* ctx) {
  ctx->slice_idx = -1;
  ctx->predicted = false;
  ctx->next_ctb = {};
  // The first segment needs no header read: set-up has done it, and removed its emulation
  // prevention bytes.
  if (!decode_segment(ctx)) return false;
  while (const std::optional<HevcNalUnit> unit = HEVCDEC_get_one_nalu(&ctx->rest)) {
    if (!unit->header.IsSlice()) continue;
    if (unit->header.type != ctx->first_nal_unit_type || read_header(ctx, *unit) || !decode_segment(ctx)) return false;
  }
  // Segments that end early leave next_ctb above the row after the last, and the picture counts as
  // damaged.
  return ctx->next_ctb.y == ctx->sps.ctb_height;
}

}  // namespace

void HEVCDEC_set_up_access_unit(HEVCDEC_CONTEXT* ctx, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* record) {
  ctx->record = record;
  // Set-up reads this to tell whether a picture has begun; a leftover pointer would make the first
  // slice look like a second picture.
  ctx->current_picture = nullptr;
  ctx->setup = set_up(ctx, {record->stream, record->stream_length});
}

uint32_t HEVCDEC_decode_nalus(HEVCDEC_CONTEXT* ctx) {
  // No picture and no error means an access unit without slices or a skipped picture, which
  // answers 0.
  if (!ctx->current_picture) return ctx->setup ? uint32_t{kCodecFatal} : 0;
  if (!ctx->setup && decode_picture(ctx)) return kCodecOk;
  // Reached when decoding failed, but also when set-up failed after the picture had begun, for
  // instance on a bad parameter set behind the first slice.
  HEVCDEC_thread_report_failure(ctx->current_picture);
  return kCodecFatal;
}
