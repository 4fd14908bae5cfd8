#pragma once

#include <atomic>
#include <climits>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <optional>
#include <thread>

#include "codecs/hevc/hevc_cabac.h"
#include "codecs/hevc/hevc_job_pool.h"
#include "codecs/hevc/hevc_kernels.h"
#include "codecs/hevc/hevc_syntax.h"

// The records of a decoder. Positions and sizes are in luma samples unless they say otherwise.

// ---- Motion ----

struct HevcMv {
  int16_t x;
  int16_t y;
  bool operator==(const HevcMv&) const = default;
};

// A list that a block doesn't use has a vector of 0 and indices of -1, so that motion compares as a whole.
struct HevcMotion {
  HevcMv mv[2] = {};
  int8_t ref_idx[2] = {-1, -1};
  int8_t slot[2] = {-1, -1};  // of the pictures in the pool, which tells them apart in any slice

  bool Uses(int list) const { return ref_idx[list] >= 0; }
  bool IsInter() const { return (ref_idx[0] & ref_idx[1]) >= 0; }
};

enum HevcIntraMode : uint8_t { kHevcPlanar = 0, kHevcDc = 1, kHevcHorizontal = 10, kHevcVertical = 26 };

// What later blocks want to know of a prediction block.
struct alignas(16) HEVCDEC_MV_FIELD : HevcMotion {
  uint8_t intra_pred_mode;  // DC where the block has none
  uint8_t depth_and_skip;   // of its coding unit: CtDepth << 1 | cu_skip_flag
  uint8_t end[2];           // its right and lower edge, in fours of samples from the corner of its CTB
};
static_assert(sizeof(HEVCDEC_MV_FIELD) == 16);

// How far the order count of a picture lies above that of a reference, for those that are not ...
constexpr int16_t kHevcLongTerm = 0;
constexpr int16_t kHevcNoReference = INT16_MIN;

// The motion that stands for 16 x 16 samples when later pictures predict theirs from it.
struct HevcColMotion {
  HevcMv mv[2];
  int16_t distance[2];
};

// ---- Pictures ----

constexpr int32_t kHevcComplete = INT32_MAX;

struct HEVCDEC_PICTURE {
  uint8_t* data[3];
  HevcColMotion* motion_field;
  int8_t slot;

  // These belong to the caller's thread.
  int32_t poc = 0;
  uint64_t busy_until = 0;  // free when so many access units are finished, unless it is a reference

  // Luma rows that are final. The motion field is kHevcFilterLag rows further.
  alignas(64) std::atomic<int32_t> progress = 0;
  std::atomic<bool> failed = false;  // the rest will never come
  std::mutex progress_mutex;
  std::condition_variable progress_cond;
};

struct HevcReference {
  HEVCDEC_PICTURE* picture;  // null: the stream names a picture that isn't there
  int16_t distance;
};

// The references that a picture may use: StCurrBefore, StCurrAfter and LtCurr, one behind the other.
struct HevcCurrentSet {
  HevcReference refs[kHevcMaxRefs];
  int before;
  int after;
  int count;
};

// ---- Coding tree blocks ----

enum HevcSaoType : uint8_t { kHevcSaoOff, kHevcSaoBand, kHevcSaoEdge };

struct HEVCDEC_SAO_PARAMS {
  int16_t offset_val[3][5];
  uint8_t band_position[3];
  uint8_t eo_class[3];
  HevcSaoType type_idx[3];
};

enum HevcEdgeDirection : int { kHevcVerticalEdge, kHevcHorizontalEdge };

// Bit i of an edge: its samples 4i to 4i + 3 have strength 1 or more; bit 16 + i: strength 2.
constexpr uint32_t kHevcStrength1 = 1;
constexpr uint32_t kHevcStrength2 = 0x10001;

// What the filters and the CTBs around need of a CTB. Its maps go by blocks of 8 x 8 samples.
struct HevcCtb {
  static constexpr int kQpStride = 16;  // room to write eight entries from any block on

  // [direction][edge]. The one past the CTB's last holds what its blocks ask of the next CTB's first.
  uint32_t edges[2][9];
  uint64_t unfiltered;  // bit 8 * y + x: lossless, or PCM that stays as it is
  uint64_t intra;       // likewise, under constrained intra prediction only
  int32_t slice_idx;
  int32_t tile_id;
  int8_t beta_offset;
  int8_t tc_offset;
  bool filter_slice_edges;
  HEVCDEC_SAO_PARAMS sao;
  int8_t qp_y[8 * kQpStride];
};

// A CTB's column and row, and those of its tile.
struct HevcCtbCursor {
  int x = 0;
  int y = 0;
  int tile_column = 0;
  int tile_row = 0;
};

// Which neighbours of a block are decoded, and of its slice and tile.
enum HevcAvailable : unsigned {
  kHevcLeft = 1,
  kHevcAbove = 2,
  kHevcAboveLeft = 4,
  kHevcAboveRight = 8,
  kHevcBelowLeft = 16,
};

// ---- Contexts ----

enum HevcPartMode : uint8_t {
  kHevc2Nx2N,
  kHevc2NxN,
  kHevcNx2N,
  kHevcNxN,
  kHevc2NxnU,
  kHevc2NxnD,
  kHevcnLx2N,
  kHevcnRx2N,
};

struct HevcCodingUnit {
  int x;
  int y;
  int log2_size;
  int ct_depth;
  unsigned available;
  bool skip;
  bool intra;
  bool cu_transquant_bypass_flag;
  HevcPartMode part_mode;
  uint8_t pu_intra_pred_mode[4];
  uint8_t intra_pred_mode_c;
};

struct HEVCDEC_CONTEXT;
struct HEVCDEC_HANDLE;

// The working block of a thread that decodes CTUs.
struct HEVCDEC_LOCAL_CONTEXT {
  HEVCDEC_CABAC cabac;
  HEVCDEC_CONTEXT* ctx;
  HevcCtb* ctb;
  HevcCodingUnit cu;
  bool failed;  // the CTU is read to its end all the same, which no input can make unsafe

  int qp_y;
  int qp_y_prev;  // of the last coding unit
  bool is_cu_qp_delta_coded;

  uint32_t left_starts;                 // bit i: the block last decoded in the CTB's rows 4i to 4i + 3 begins there
  HEVCDEC_MV_FIELD unit_neighbours[5];  // where the blocks of a coding unit share one merge list

  alignas(32) int16_t coeffs[32 * 32] = {};
  HevcPredBlock pred[2];
  HevcEdgeBlock edge_block_buffer[2];
};

// The deblocked samples of a part of a CTB with a margin of one.
struct HevcSaoSource {
  static constexpr int kStride = 160;  // bytes
  alignas(32) uint8_t bytes[66 * kStride];
};

// One access unit from its setup, on the caller's thread, to its callback.
struct HEVCDEC_CONTEXT {
  HEVCDEC_HANDLE* handle;
  HevcLimits limits;
  ptrdiff_t linesize[2];  // of every picture's luma and chroma, in bytes
  HEVCDEC_cpu_feature_mask cpu_mask;
  HEVCDEC_LOCAL_CONTEXT* locals[kHevcMaxThreads];  // by thread of the pool
  HEVCDEC_LOCAL_CONTEXT* local;                    // the one that decoded the last CTU
  HEVCDEC_JOB_POOL* job_pool = nullptr;

  // From the setup.
  _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* record;
  HevcStatus setup;
  HEVCDEC_PICTURE* current_picture;  // null: the access unit has none
  int32_t poc;
  int first_nal_unit_type;
  std::span<const uint8_t> rest;  // of the access unit, behind the first slice segment
  HevcCurrentSet ref_pic_set;

  // Of the slice.
  int slice_idx;
  HevcReference ref_pic_list[2][kHevcMaxRefs];
  bool no_backward_refs;
  bool predicted;  // a slice of the picture has had lists
  HevcCtbCursor next_ctb;
  CabacState cabac_state_saved[kHevcContextCount];
  size_t* substream_offset;  // by row of the segment, and its end
  std::atomic<bool> wavefront_error;

  // Only the blocks along the border of what is decoded are anyone's neighbours, so no map of the picture is kept:
  // these hold the last block decoded in every four columns, and in every four rows.
  HEVCDEC_MV_FIELD* above;
  HEVCDEC_MV_FIELD* left;
  HEVCDEC_MV_FIELD* above_left;  // by rows: where the block of left begins, the one above its last column
  HevcCtb* ctbs;
  int motion_field_width;

  uint8_t* sao_lines[3][2];   // by component: the deblocked line above the next lines to get offsets, and a spare one
  HevcSaoSource* sao_source;  // two

  int kernel_depth = 0;
  HevcKernels kernels;
  HEVCDEC_SLICE_HEADER sh;
  HEVCDEC_PPS pps;
  HEVCDEC_SPS sps;

  uint8_t* Samples(const HEVCDEC_PICTURE& picture, int c, int x, int y) const {  // x, y in the plane's own samples
    return picture.data[c] + y * linesize[c > 0] + (x << sps.sample_shift);
  }
  uint8_t* Samples(int c, int x, int y) const { return Samples(*current_picture, c, x, y); }
  int InCtb(int position) const { return position & ((1 << sps.log2_ctb_size) - 1); }
};

// What one access unit leaves to the next. It belongs to the caller's thread.
struct HevcStreamState {
  HevcParameterSets sets;
  HEVCDEC_SPS sps = {};  // the active one
  HEVCDEC_PICTURE* references[kHevcMaxRefs + 1];
  int reference_count = 0;
  int32_t prev_tid0_poc = 0;
  std::optional<int32_t> rasl_skip_poc;  // none until the first picture of a sequence
};

enum HevcThreadMode : unsigned { kHevcFrameThreads = 1, kHevcJobPools = 2 };

struct HevcThreadPlan {
  unsigned thread_mode;
  int group_count;
  int instance_count;  // in each group
};

struct HEVCDEC_THREAD_GROUP {
  HEVCDEC_CONTEXT* ctx = nullptr;
  std::thread frame_thread;
  std::condition_variable cond;  // work, the output turn, or the end has come
};

constexpr int kHevcMaxPictures = kHevcMaxDpbRefs + kHevcMaxThreads + 1;

struct HEVCDEC_HANDLE {
  HevcLimits limits;
  HevcThreadPlan plan;
  POST_DECODE_CALLBACK callback = nullptr;
  void* callback_user = nullptr;
  std::atomic<bool> reset_flag = false;
  std::atomic<bool> destroy_flag = false;

  HEVCDEC_PICTURE* dpb[kHevcMaxPictures];
  int dpb_size = 0;

  // Access unit n goes to group n % group_count. submitted and finished change under the mutex.
  std::mutex order_mutex;
  std::condition_variable finished_cond;
  uint64_t submitted = 0;
  std::atomic<uint64_t> finished = 0;
  std::atomic<uint64_t> called_back = 0;  // counts a callback from its start
  bool stop_flag = false;
  HEVCDEC_THREAD_GROUP groups[kHevcMaxThreads];

  HevcStreamState stream;
};
