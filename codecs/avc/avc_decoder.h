#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <thread>

#include "codecs/avc/avc_types.h"

// The picture side of the decoder: which pictures exist, which are references, in what order they come, and which
// thread decodes them.

// What a thread knows of a pool picture: its numbers and whether it is a reference. Pictures are shared, these are not,
// so that each thread sees the references as they stood at its own place in the stream.
struct AVCDEC_REF_SLOT {
  int32_t frame_num;
  int32_t poc;  // of the frame, or of its only field
  int32_t top_poc;
  int32_t bottom_poc;
  uint8_t parity;  // AvcStructure bits marked as reference; 0: not a reference
  uint8_t long_term;
  uint8_t made_up;  // stands for a frame that the stream left out
  uint8_t fields;   // coded as a pair of fields
};

// The reference pictures, by their index in the pool. A picture stands in one list, at one place.
struct AVCDEC_REFS {
  AVCDEC_REF_SLOT slots[kAvcMaxPictures];
  int8_t short_refs[kAvcMaxRefs + 1];  // newest first
  int8_t num_short;
  int8_t long_refs[kAvcMaxRefs];  // by LongTermFrameIdx; -1: empty

  bool Listed(int picture) const;
  int LongCount() const;
  void RemoveShort(int place);
  void RemoveLong(int place);
  void Remove(int picture);
  void Clear();
};

// What the order count of the next picture starts from.
struct AVCDEC_POC_STATE {
  int32_t prev_poc_msb;
  int32_t prev_poc_lsb;
  int32_t prev_frame_num;
  int32_t prev_frame_num_offset;
  int32_t prev_ref_frame_num;  // of the last reference picture: where a gap begins
  // The stream was entered at an intra picture that isn't IDR. What is shown before it lacks its references, and what
  // comes after may still name them.
  uint8_t entered;
  int32_t entry_poc;
};

// A marking operation (1 to 6).
struct AVCDEC_MMCO {
  int32_t operation;
  int32_t pic_num;   // operations 1 and 3: PicNum of a short-term reference
  int32_t argument;  // 2: LongTermPicNum; 3 and 6: LongTermFrameIdx; 4: highest LongTermFrameIdx + 1
};
constexpr int kAvcMaxMmco = 66;

// A list modification command.
struct AVCDEC_LIST_CHANGE {
  uint8_t idc;     // 0 and 1: subtract from and add to the predicted PicNum; 2: long-term
  uint32_t value;  // 0 and 1: the difference, 1 and more; 2: LongTermPicNum
};

struct AVCDEC_SLICE_HEADER {
  const AVCDEC_SPS* sps;
  const AVCDEC_PPS* pps;
  int32_t first_mb;
  int32_t slice_type;
  int32_t frame_num;
  int32_t max_pic_num;
  int32_t curr_pic_num;
  uint8_t structure;
  uint8_t idr;
  uint8_t ref_idc;
  uint8_t redundant;  // a spare copy of a slice, or none at all: everything behind is unread
  int32_t poc_lsb;
  int32_t delta_poc_bottom;
  int32_t delta_poc[2];
  uint8_t direct_spatial;
  int32_t num_ref_idx[2];
  int32_t change_count[2];
  AVCDEC_LIST_CHANGE changes[2][kAvcListSize];
  uint8_t adaptive_marking;
  uint8_t long_term_idr;
  int32_t mmco_count;
  AVCDEC_MMCO mmco[kAvcMaxMmco];
  uint8_t cabac_init_idc;
  int32_t qp;
  uint8_t deblock_idc;
  int8_t alpha_offset;
  int8_t beta_offset;
};

// What one access unit hands to the next.
struct AVCDEC_STATE {
  AVCDEC_PARAMETER_SETS params;
  AVCDEC_REFS refs;
  AVCDEC_POC_STATE poc;
};

// The picture side of one thread's decoder.
struct AVCDEC_FRAME {
  AVCDEC_REFS refs;  // while the current frame or field is decoded
  AVCDEC_POC_STATE poc;
  // The same once the current frame or field is marked; known as soon as its first header is read.
  AVCDEC_REFS next_refs;
  AVCDEC_POC_STATE next_poc;
  int32_t marking_result;

  // Access unit.
  int32_t picture;      // index in the pool, -1: none started
  uint32_t held;        // bit for each pool picture that is this one or a reference when it starts
  uint8_t fields_seen;  // AvcStructure bits
  uint8_t damaged;
  uint8_t leading;    // shown before the picture that the stream was entered at
  uint8_t deblock_b;  // unused B pictures too
  uint8_t ref_idc;    // of the current frame or field
  int32_t frame_num;
  int32_t cur_poc;     // of the current frame or field
  int32_t output_poc;  // of the picture, before any marking changes it
  int32_t output_width;
  _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* record;  // of the access unit
  int32_t mmco_count;  // of the current frame or field; later slices must repeat them
  uint8_t mmco_operations[kAvcMaxMmco];
  int32_t mb_count;       // macroblocks decoded in the access unit
  int32_t next_mb;        // first macroblock of the frame or field that no slice has reached
  int32_t finished_rows;  // rows of the frame or field whose borders are filled

  // Watermark collectors.
  uint8_t* wm_chroma_buf;
  uint8_t* wm_intra_buf;
  int32_t wm_chroma_size;
  int32_t wm_intra_size;
  int32_t wm_chroma_count;
  int32_t wm_intra_count;

  // Frame threads: state for the next access unit, and whether it may be taken. Guarded by handover_lock.
  std::mutex handover_lock;
  std::condition_variable handover_cond;
  AVCDEC_STATE handover;
  bool handover_ready;
  bool handover_valid;
  bool hand_over_late;  // parameter sets follow the slices of this access unit
};

// A thread that decodes access units. lock guards all but thread.
struct AVCDEC_WORKER {
  std::mutex lock;
  std::condition_variable cond;
  std::thread thread;
  bool pending;  // a job is waiting or running
  bool quit;
  _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* record;
  uint64_t ticket;  // place of the job in the stream
};

struct AVCDEC_HANDLE {
  int32_t thread_count;
  int32_t pic_count;
  AVCDEC_PICTURE* pictures;  // pic_count, then the filler
  AVCDEC_CONTEXT* ctxs[kAvcMaxThreads];
  AVCDEC_WORKER* workers;  // null with one thread
  POST_DECODE_CALLBACK callback;
  void* callback_user;

  std::atomic<uint32_t> watermark_on;
  std::atomic<uint32_t> b_deblock;
  std::atomic<int32_t> watermark_ctx;  // context whose picture is called back; -1 until one has collected something
  std::atomic<bool> collected;

  std::mutex handle_lock;  // guards the next two
  std::condition_variable handle_cond;
  bool accepting;
  bool busy;  // an access unit is being taken

  // Frame threads. Pictures return to the pool and are called back in the order of the stream.
  uint64_t submitted;
  std::atomic<bool> sticky_error;  // a job failed: only a new decoder goes on
  std::mutex order_lock;           // guards the next two
  std::condition_variable order_cond;
  uint64_t released;  // access units whose pictures are done with
  uint64_t called_back;
};

// --- Access units: avc_access_unit.cpp

// Takes over what the thread's decoder is to know of the handle's settings, and starts the collectors anew.
void AVCDEC_begin_access_unit(AVCDEC_CONTEXT* ctx);

// The NAL units of one access unit and the checks behind them. A VideoCodecResult, or 0 when nothing was decoded.
int32_t AVCDEC_decode_nalus(AVCDEC_CONTEXT* ctx, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* record);
// Gives back what neither the access unit nor a later one refers to any more.
void AVCDEC_release_pictures(AVCDEC_CONTEXT* ctx);
void AVCDEC_call_back(AVCDEC_CONTEXT* ctx, int32_t result, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* record);
// One thread: decodes and calls back.
int32_t AVCDEC_decode_one_frame(AVCDEC_HANDLE* handle, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* record);

// --- Frame threads: avc_threads.cpp

int32_t AVCDEC_decode_one_frame_mt(AVCDEC_HANDLE* handle, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* record);
bool AVCDEC_DecoderInit_Mt(AVCDEC_HANDLE* handle);
void AVCDEC_WaitAllThreadsDone_Mt(AVCDEC_HANDLE* handle);
void AVCDEC_DecoderDestory_Mt(AVCDEC_HANDLE* handle);
// Lets the next access unit start from this one's state. With valid false it is refused.
void AVCDEC_hand_over(AVCDEC_CONTEXT* ctx, bool valid);
// Waits until every earlier picture is done with.
void AVCDEC_wait_released(AVCDEC_CONTEXT* ctx);

// --- Slices: avc_slice.cpp

int32_t AVCDEC_decode_one_slice(AVCDEC_CONTEXT* ctx);
// Prepares what prediction and reconstruction read, behind an accepted header.
void AVCDEC_init_slice(AVCDEC_CONTEXT* ctx);
// Makes the marking of the current frame or field the state of the next.
void AVCDEC_commit_marking(AVCDEC_CONTEXT* ctx);
// Frame or field complete or given up: fills what is left of its borders and lets those who wait for it go on.
void AVCDEC_finish_picture(AVCDEC_CONTEXT* ctx);

// The macroblocks of a slice from mb_x and mb_y on: avc_mb_loop.cpp
int32_t AVCDEC_decode_slice_data(AVCDEC_CONTEXT* ctx);

// --- Slice header: avc_slice_header.cpp. False: refused.

bool AVCDEC_read_slice_header(AVCDEC_CONTEXT* ctx, AVCDEC_SLICE_HEADER* header);

// --- Order of pictures: avc_poc.cpp

// Order counts of the frame or field of a header; slot holds the first field's count when the second comes.
void AVCDEC_decode_poc(const AVCDEC_SLICE_HEADER& header, bool second_field, AVCDEC_POC_STATE* state,
                       AVCDEC_REF_SLOT* slot, int32_t* cur_poc);
// Makes the frames that the stream left out before this header. False: it left out too much.
bool AVCDEC_fill_frame_num_gap(AVCDEC_CONTEXT* ctx, const AVCDEC_SLICE_HEADER& header);

// --- Reference marking: avc_ref_marking.cpp

// Marks the current picture and carries out its operations on refs and poc. kCodecOk or why it failed; what was done
// before stays.
int32_t AVCDEC_update_refpic_mmco(const AVCDEC_SLICE_HEADER& header, bool second_field, int picture, int max_refs,
                                  AVCDEC_REFS* refs, AVCDEC_POC_STATE* poc);

// --- Pool and reference lists: avc_ref_lists.cpp

// Takes a free picture; -1: none.
int AVCDEC_get_refpic(AVCDEC_HANDLE* handle);
// Frame number of a picture number, and which field it names.
int32_t AVCDEC_pic_num_extract(int32_t pic_num, uint8_t structure, uint8_t* parity);
// Both lists of a P or B slice into ctx->ref_lists. False: a reference is missing or named that isn't one.
bool AVCDEC_build_ref_lists(AVCDEC_CONTEXT* ctx, const AVCDEC_SLICE_HEADER& header);

// --- Output: avc_output.cpp

// Copies final rows of macroblocks to the caller's planes, while they are still in the cache.
void AVCDEC_output_rows(AVCDEC_CONTEXT* ctx, int first_row, int end_row);
void AVCDEC_describe_output(AVCDEC_CONTEXT* ctx);
