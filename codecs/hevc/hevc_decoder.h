#pragma once

#include "codecs/hevc/hevc_types.h"

// The steps of decoding, from the outside in.

// ---- hevc_memory ----

// Sizes of the buffers; all others become 0.
void hevc_measure(const HevcLimits& limits, const HevcThreadPlan& plan, uint32_t* sizes);
// Null: a buffer is missing or too small.
HEVCDEC_HANDLE* hevc_lay_out(const HevcLimits& limits, const HevcThreadPlan& plan, void* const* buffers,
                             const uint32_t* sizes);
void hevc_tear_down(HEVCDEC_HANDLE* handle);

// ---- hevc_threads ----

bool HEVCDEC_thread_init(HEVCDEC_HANDLE* handle);
void HEVCDEC_thread_free(HEVCDEC_HANDLE* handle);
// False: not accepted.
bool HEVCDEC_submit(HEVCDEC_HANDLE* handle, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* record);
void park_frame_worker_threads(HEVCDEC_HANDLE* handle);

void HEVCDEC_thread_report_progress(HEVCDEC_PICTURE* picture, int32_t rows);
void HEVCDEC_thread_report_failure(HEVCDEC_PICTURE* picture);
bool HEVCDEC_thread_sleep_for_progress(HEVCDEC_PICTURE* picture, int32_t rows);
// False: the picture failed before it got so far.
inline bool HEVCDEC_thread_await_progress(HEVCDEC_PICTURE* picture, int32_t rows) {
  return picture->progress.load(std::memory_order_acquire) >= rows || HEVCDEC_thread_sleep_for_progress(picture, rows);
}

// ---- hevc_access_unit ----

// Takes from an access unit all that later ones depend on, and readies the context to decode the rest on any thread.
void HEVCDEC_set_up_access_unit(HEVCDEC_CONTEXT* ctx, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* record);
// kCodecOk, kCodecFatal, or 0 without a picture.
uint32_t HEVCDEC_decode_nalus(HEVCDEC_CONTEXT* ctx);

// ---- hevc_references ----

void HEVCDEC_begin_sequence(HevcStreamState* stream);
int32_t HEVCDEC_compute_poc(int32_t prev_tid0_poc, uint32_t lsb, int log2_max_poc_lsb);
// Keeps the references that the context's header names, drops the others and adds a picture for the context.
HevcStatus HEVCDEC_frame_rps(HEVCDEC_CONTEXT* ctx);
HevcStatus HEVCDEC_slice_rpl(HEVCDEC_CONTEXT* ctx);

// ---- hevc_slice_data, hevc_wavefront ----

// Decodes the segment of the context's header from next_ctb on, and moves that behind it.
bool HEVCDEC_decode_one_slice(HEVCDEC_CONTEXT* ctx);
// Whether jobs can take the rows of the segment; if so, the second decodes it like the first.
bool HEVCDEC_find_substreams(HEVCDEC_CONTEXT* ctx);
bool HEVCDEC_decode_slice_wpp(HEVCDEC_CONTEXT* ctx);

enum class HevcCtuEnd { kMore, kEndOfSegment, kFailed };
// The arithmetic decoder stands at the CTU's first bin.
HevcCtuEnd HEVCDEC_decode_ctu(HEVCDEC_LOCAL_CONTEXT& lc, const HevcCtbCursor& at);
void HEVCDEC_advance(const HEVCDEC_PPS& pps, HevcCtbCursor* at);

// ---- hevc_coding_tree, hevc_prediction_unit, hevc_inter, hevc_residual_tree, hevc_residual_coding ----

void HEVCDEC_coding_quadtree(HEVCDEC_LOCAL_CONTEXT& lc, int x, int y, int log2_size, int ct_depth, unsigned available);

struct HevcBlock {
  int x;
  int y;
  int width;
  int height;
};

// Answers merge_flag.
bool HEVCDEC_hls_prediction_unit(HEVCDEC_LOCAL_CONTEXT& lc, const HevcBlock& block, int part_idx);
void HEVCDEC_predict_inter(HEVCDEC_LOCAL_CONTEXT& lc, const HevcBlock& block, const HevcMotion& motion);

// Of the current coding unit, with its intra prediction.
void HEVCDEC_transform_tree(HEVCDEC_LOCAL_CONTEXT& lc);
// Reads a block of component c and adds it to the prediction at dst.
void HEVCDEC_hls_residual_coding(HEVCDEC_LOCAL_CONTEXT& lc, uint8_t* dst, int log2_size, int scan_idx, int c);

// QpC of qPi.
inline int hevc_chroma_qp(int qp) {
  static constexpr uint8_t qp_c[] = {29, 30, 31, 32, 33, 33, 34, 34, 35, 35, 36, 36, 37, 37};
  return qp < 30 ? qp : qp > 43 ? (qp > 57 ? 57 : qp) - 6 : qp_c[qp - 30];
}

// ---- hevc_filters, hevc_deblock, hevc_sao, hevc_output ----

// The rows of a CTB row that stay unfinished until the next is decoded: intra prediction wants its last one unfiltered,
// deblocking goes by eights, and the offsets need the deblocked row below them.
constexpr int kHevcFilterLag = 16;

// After a row of CTBs is decoded and the row above has been here: filters, hands on and copies out what became final.
void HEVCDEC_hls_filters(HEVCDEC_CONTEXT* ctx, int ctb_row);

// Whether the filters may look from one CTB into another. Between two slices the later one decides.
inline bool hevc_filters_across(const HEVCDEC_PPS& pps, const HevcCtb& a, const HevcCtb& b) {
  return (a.tile_id == b.tile_id || pps.loop_filter_across_tiles_enabled_flag) &&
         (a.slice_idx == b.slice_idx || (a.slice_idx > b.slice_idx ? a : b).filter_slice_edges);
}

// from, to: luma rows counted from the top of the CTB row, multiples of 8.
void HEVCDEC_deblocking_filter(const HEVCDEC_CONTEXT& ctx, int ctb_row, int from, int to);
void HEVCDEC_sao_filter(HEVCDEC_CONTEXT* ctx, int ctb_row, int from, int to);
void HEVCDEC_sao_param(HEVCDEC_LOCAL_CONTEXT& lc, unsigned available);

// Copies luma rows and their chroma to the caller's planes; with the picture's last, completes the record.
void HEVCDEC_get_display_frame(const HEVCDEC_CONTEXT& ctx, int from, int to);
