#pragma once

#include <atomic>
#include <bit>
#include <condition_variable>
#include <cstdint>
#include <mutex>

#include "codecs/avc/avc_kernels.h"
#include "codecs/support/cabac.h"
#include "common/BitReader.h"
#include "common/Codec.h"

// The records that the files of the H.264 decoder share. Each group of fields says who writes it.

struct AVCDEC_HANDLE;
struct AVCDEC_FRAME;

constexpr int kAvcMaxThreads = 8;
constexpr int kAvcMaxRefs = 16;                                // reference frames
constexpr int kAvcMaxPictures = kAvcMaxThreads + kAvcMaxRefs;  // of a pool
constexpr int kAvcMaxSlices = 128;                             // of a picture
constexpr int kAvcListSize = 32;                               // entries of a reference list (fields)

// Samples around a picture: 32 bytes on each side of a line, 40 luma and 20 chroma lines above and below.
constexpr int kAvcSideBorder = 32;
constexpr int kAvcLumaBorder = 40;
constexpr int kAvcChromaBorder = 20;

enum AvcStructure : uint8_t { kAvcTopField = 1, kAvcBottomField = 2, kAvcFrame = 3 };
enum AvcSliceType : int32_t { kAvcP = 0, kAvcB = 1, kAvcI = 2 };

// A motion vector in quarter samples. Sums wrap at 16 bits.
struct alignas(4) AVCDEC_MV {
  int16_t x;
  int16_t y;
  friend bool operator==(AVCDEC_MV a, AVCDEC_MV b) { return std::bit_cast<uint32_t>(a) == std::bit_cast<uint32_t>(b); }
};

// Availability of a macroblock's or a block's neighbours: inside the picture, in the same slice, already decoded.
enum AvcNeighbour : uint8_t { kAvcLeft = 1, kAvcTop = 2, kAvcTopRight = 4, kAvcTopLeft = 8 };

// AVCDEC_MB_RECORD::mb_flags. The low three bits are the partition shape.
enum AvcMbFlags : uint16_t {
  kMb16x16 = 0,
  kMb16x8 = 1,
  kMb8x16 = 2,
  kMb8x8 = 3,
  kMbSub8x8 = 4,  // 8x8 with motion finer than 8x8
  kMbShape = 7,
  kMbIntraNxN = 0x10,
  kMbIntra16x16 = 0x20,
  kMbTransform8x8 = 0x40,
  kMbPcm = 0x80,  // stands alone
  kMbIntra = kMbIntraNxN | kMbIntra16x16 | kMbPcm,
  kMbRef0 = 0x200,  // P_8x8ref0: no reference indices are coded
  kMbSkip = 0x400,
  kMbDirect = 0x800,
  kMbPart0List0 = 0x1000,
  kMbPart1List0 = 0x2000,
  kMbPart0List1 = 0x4000,
  kMbPart1List1 = 0x8000,
};

constexpr int kMbChromaModeShift = 8;  // intra: two bits of intra_chroma_pred_mode

// AVCDEC_MB_RECORD::cbp_flags: bits 0 to 3 the luma quadrants, 4 and 5 the chroma pattern (0, 1 or 2).
enum AvcCbpFlags : uint16_t {
  kCbpLuma = 0x0F,
  kCbpChroma = 0x30,
  kCbpLumaDc = 0x100,  // CABAC: a DC level of the block is not zero
  kCbpCbDc = 0x200,
  kCbpCrDc = 0x400,
  kCbpPcm = 0x62F,
};

// What a macroblock leaves for the one to its right and the row below.
struct AVCDEC_MB_RECORD {
  int8_t ref_bottom[2][4];    // reference indices of the bottom blocks; motion readers
  AVCDEC_MV mv_bottom[2][4];  // their vectors; motion readers
  uint8_t nz_bottom[8];       // coefficient counts of the bottom blocks: 4 luma, 2 Cb, 2 Cr; reconstruction
  int8_t ipred_bottom[4];     // prediction modes of the bottom blocks, intra NxN only; macroblock readers
  uint16_t mb_flags;          // AvcMbFlags; macroblock readers
  int16_t mb_qp;              // luma quantiser, 0 for PCM; reconstruction
  uint16_t cbp_flags;         // AvcCbpFlags; macroblock readers. With the 8x8 transform a quadrant's bit is set only
                              // when one of its levels is not zero
  uint8_t direct_bottom[2];   // direct flags of the bottom 8x8 blocks, CABAC B slices; macroblock readers
  uint32_t mb_slice;          // index of its slice in the picture; macroblock loop
};
static_assert(sizeof(AVCDEC_MB_RECORD) == 64);

// References of a macroblock kept for direct prediction in later pictures, one for each 8x8 block. A block without
// list 0 is described by its list 1; an intra block has index -1 and identity 0.
struct AVCDEC_COL_REFS {
  int8_t index[4];
  uint8_t id[4];  // AVCDEC_REF_ENTRY::ref_id of that entry
};

// A picture of the pool. The pool holds one more record, the filler, which no picture uses and whose rows always count
// as finished.
struct AVCDEC_PICTURE {
  uint8_t* luma;             // first byte of the buffer, border included
  uint8_t* chroma;           // Cb and Cr in turn, lines as long as the luma lines
  AVCDEC_COL_REFS* col_ref;  // one for each macroblock of the frame grid; written only for reference pictures
  uint8_t* col_part;         // partition shape of each macroblock
  AVCDEC_MV* col_mv;         // 16 for each macroblock, row by row, of which 16x16 sets only the first; (0, 0) for intra

  // Rows of macroblocks that are final (deblocked, border included): [0] frame or top field, [1] bottom field. 65535:
  // complete.
  alignas(64) std::atomic<int32_t> progress[2];
  std::mutex progress_lock;
  std::condition_variable progress_cond;

  std::atomic<int32_t> in_use;
  bool cleared;  // its memory; known to whoever has taken the picture
};
constexpr int32_t kAvcComplete = 65535;

// One frame or field of a reference list.
struct AVCDEC_REF_ENTRY {
  // Plane bases to which the current picture's luma_offset and chroma_offset are added: one line up or down in a field
  // that refers to a field of the other parity.
  uint8_t* luma;
  uint8_t* chroma;
  AVCDEC_PICTURE* picture;  // whose progress is awaited: the filler's for an entry that no reference covers
  AVCDEC_COL_REFS* col_ref;
  uint8_t* col_part;
  AVCDEC_MV* col_mv;
  int32_t poc;
  int32_t pic_num;  // PicNum or LongTermPicNum, -1 for none
  uint8_t ref_id;   // identity of the frame or field within the pool, above 0
  uint8_t parity;   // AvcStructure
  uint8_t long_term;
  uint8_t wait_field;  // which progress counter speaks for the entry
};
constexpr int kAvcRefIds = 4 * kAvcMaxPictures + 1;  // ref_id is below this

// A set that this decoder can't take is kept as refused: only a picture that uses it fails.
struct AVCDEC_SPS {
  bool is_refused;
  uint32_t sps_id;
  uint8_t profile_idc;
  uint8_t level_idc;
  uint8_t log2_max_frame_num;
  uint8_t pic_order_cnt_type;
  uint8_t log2_max_pic_order_cnt_lsb;
  uint8_t delta_pic_order_always_zero_flag;
  uint8_t num_ref_frames_in_pic_order_cnt_cycle;
  uint8_t max_num_ref_frames;
  uint8_t gaps_in_frame_num_value_allowed_flag;
  uint8_t frame_mbs_only_flag;
  uint8_t direct_8x8_inference_flag;
  uint8_t frame_cropping_flag;
  uint16_t frame_crop_left_offset;
  uint16_t frame_crop_right_offset;
  uint16_t frame_crop_top_offset;
  uint16_t frame_crop_bottom_offset;
  int32_t offset_for_non_ref_pic;
  int32_t offset_for_top_to_bottom_field;
  int32_t offset_for_ref_frame[128];
  // Scaling lists as coded; which of them hold is settled when a slice activates the pair of sets. list_coded: bit per
  // list, default_list: bit per list whose code selects the default.
  uint8_t seq_scaling_matrix_present_flag;
  uint8_t list_coded;
  uint8_t default_list;
  uint8_t scaling4x4[6][16];  // Intra Y, Cb, Cr, Inter Y, Cb, Cr; column by column like the coefficients
  uint8_t scaling8x8[2][64];  // Intra Y, Inter Y
};

struct AVCDEC_PPS {
  bool is_refused;
  uint32_t pps_id;
  uint32_t sps_id;
  uint8_t entropy_coding_mode_flag;
  uint8_t bottom_field_pic_order_in_frame_present_flag;
  uint8_t num_ref_idx_default_active[2];  // 1 to 32
  uint8_t weighted_pred_flag;
  uint8_t weighted_bipred_idc;
  uint8_t deblocking_filter_control_present_flag;
  uint8_t constrained_intra_pred_flag;
  uint8_t redundant_pic_cnt_present_flag;
  uint8_t transform_8x8_mode_flag;
  int8_t pic_init_qp;  // 0 to 51
  int8_t chroma_qp_index_offset;
  int8_t second_chroma_qp_index_offset;
  uint8_t pic_scaling_matrix_present_flag;
  uint8_t list_coded;
  uint8_t default_list;
  uint8_t scaling4x4[6][16];
  uint8_t scaling8x8[2][64];
};

// Stored parameter sets; a new id replaces the oldest. They travel from thread to thread with the pictures.
struct AVCDEC_PARAMETER_SETS {
  AVCDEC_SPS sps_table[16];
  AVCDEC_PPS pps_table[16];
  int32_t sps_count;
  int32_t pps_count;
  int32_t sps_next;
  int32_t pps_next;
};

// The payload of a NAL unit, from behind its header byte. Zeros follow its last byte.
struct AVCDEC_BITSTREAM {
  zelvo::BitReader reader;
  const uint8_t* data;
  const uint8_t* end;
  uint64_t total_bits;  // payload bits: without the stop bit and what follows it
};

struct AVCDEC_CABAC : CabacEngine {
  CabacState states[460];  // by ctxIdx
};

// Right column of the macroblock to the left, whatever its slice: deblocking needs it where prediction must not see it.
// Kept in later slices of a picture only.
struct AVCDEC_LEFT_BORDER {
  int8_t ref[2][4];
  AVCDEC_MV mv[2][4];
  uint8_t nz[4];
};

// Identities of a slice's references, for deblocking across slices. Entry index + 1, so that index -1 gives 0.
struct AVCDEC_SLICE_REFS {
  uint8_t id[2][kAvcListSize + 1];
};

// Prediction weights of a slice; component 0 luma, 1 Cb, 2 Cr.
struct AVCDEC_WEIGHTS {
  int32_t luma_log2_wd;
  int32_t chroma_log2_wd;
  int16_t weight[2][kAvcListSize][3];
  int16_t offset[2][kAvcListSize][3];
  int16_t bi_weight[2][kAvcListSize][kAvcListSize][3];  // [list][index in list 0][index in list 1][component]
};

// One thread's decoder: all it needs for one access unit. The caches have rows of 8 cells; the macroblock's 4x4 block
// (x, y) is cell kCacheFirst + 8 * y + x, so that its neighbours are cell - 1 (left), - 8 (above), - 8 + width (above
// right) and - 9 (above left).
constexpr int kCacheFirst = 12;
constexpr int kCacheCb = 9;               // nz_cache: Cb block (x, y) is cell kCacheCb + 8 * y + x
constexpr int kCacheCr = 33;              // nz_cache: Cr
constexpr uint8_t kNzUnavailable = 0xC0;  // -64: the sum with any other count stays negative
constexpr int32_t kNoScale = 9999;

struct alignas(64) AVCDEC_CONTEXT {
  // Levels of the macroblock, undequantised, all zero between macroblocks. Blocks are stored column by column: luma
  // 4x4 block (x, y) from 16 * (4 * y + x), or 8x8 quadrant q from 64 * q; Cb block b from 256 + 16 * b, Cr from 320 +
  // 16 * b, DC in the first place. PCM: 256 + 64 + 64 samples, row by row.
  alignas(64) int16_t coef_buf[384];
  alignas(32) int16_t dc_buf[16];  // DC levels of Intra 16x16, level of block (x, y) at 4 * x + y

  // Macroblock and its neighbours. The macroblock loop sets the neighbours' cells and clears the macroblock's own
  // counts and indices; the macroblock readers fill in the rest. Unavailable or intra neighbours have index -1 and
  // vector (0, 0); the count beside an unavailable one is kNzUnavailable.
  alignas(16) AVCDEC_MV mv_cache[2][40];
  alignas(8) int8_t ref_cache[2][40];
  alignas(8) uint8_t nz_cache[48];
  alignas(8) int8_t ipred_cache[40];    // neighbours' cells too are the readers'
  alignas(4) uint8_t direct_cache[12];  // rows of 4; 8x8 blocks at 5, 6, 9 and 10

  AVCDEC_MB_RECORD* cur_mb;       // row_records + mb_x; cur_mb - 1 is the left neighbour
  AVCDEC_MB_RECORD* row_records;  // both rows have a spare record before the first and behind the last
  AVCDEC_MB_RECORD* top_records;
  int32_t mb_x;
  int32_t mb_y;         // in a field: row of the field
  int32_t luma_offset;  // of the macroblock's first sample from a plane's first byte
  int32_t chroma_offset;
  int32_t line_stride;   // bytes from one line of the frame or field to the next, in both planes
  uint8_t mb_avail;      // AvcNeighbour bits
  uint8_t intra16_mode;  // 0 DC, 1 horizontal, 2 vertical, 3 plane; macroblock readers
  uint8_t allow_8x8;     // transform_size_8x8_flag may follow; macroblock readers
  uint8_t end_of_slice;  // CABAC; macroblock loop
  int32_t skip_run;      // CAVLC: skipped macroblocks left, -1 when mb_skip_run comes next

  // Quantisation; AVCDEC_update_qp.
  int32_t slice_qp;                // QP of the current macroblock
  const int16_t* dequant_rows[3];  // rows of AVCDEC_DEQUANT4x4_SHIFT_TBL for Y, Cb, Cr
  int32_t qp_mod6[3];              // kept with scaling_on
  int32_t chroma_qp[2];            // of Cb and Cr
  AvcEdgeParam deblock_param[3];   // of Y, Cb, Cr while qp_changed is 0
  int8_t prev_qp_delta;            // CABAC: of the macroblock before
  uint8_t qp_changed;              // two macroblocks of the picture may have different quantisers

  // Slice; slice header and slice set-up.
  uint8_t num_lists;  // 0 I, 1 P, 2 B
  uint8_t field_pic;
  uint8_t structure;  // AvcStructure of the current frame or field
  uint8_t nal_ref_idc;
  uint8_t idr_flag;
  uint8_t scaling_on;
  uint8_t direct_spatial;
  uint8_t deblock_on;
  uint8_t deblock_idc;  // disable_deblocking_filter_idc
  int8_t alpha_offset;  // twice the coded offsets
  int8_t beta_offset;
  uint8_t later_slice;  // not the first of its frame or field
  uint8_t cabac_init_idc;
  uint8_t watermark_on;
  int32_t slice_type;      // AvcSliceType
  int32_t slice_index;     // in the picture, 0 to 127
  int32_t num_ref_idx[2];  // active entries of the lists
  const AVCDEC_SPS* cur_sps;
  const AVCDEC_PPS* cur_pps;

  // Slots of the slice; reconstruction.
  void (*mc_func[5])(AVCDEC_CONTEXT* ctx);  // 16x16, 16x8, 8x16, 8x8, 4x4
  uint8_t refs_by_index;                    // deblocking: one list, whose indices tell the reference pictures apart

  // Unfiltered samples around the macroblock; reconstruction. The lines hold 16 bytes for each macroblock column and
  // have 16 spare bytes before and behind. The macroblock loop swaps them when a row starts at column 0.
  uint8_t* intra_top_luma;
  uint8_t* intra_top_chroma;
  uint8_t* intra_next_luma;
  uint8_t* intra_next_chroma;
  alignas(32) uint8_t intra_left[32];  // right column of the macroblock before: 16 luma samples, 8 pairs of Cb and Cr
  AVCDEC_LEFT_BORDER left_border;

  // CABAC: vector differences of the row and the row above, 4 lines of mvd_stride cells each; the cell before a line's
  // first is 0. Cleared and swapped by the macroblock loop, written by the motion readers.
  AVCDEC_MV* mvd_row[2];
  AVCDEC_MV* mvd_row_above[2];
  int32_t mvd_stride;

  int32_t width;  // coded size of the frame in samples
  int32_t height;
  int32_t mb_width;
  int32_t mb_height;  // of the frame
  int32_t max_refs;   // reference frames the caller has made room for
  AVCDEC_PICTURE* cur_pic;

  AVCDEC_BITSTREAM bits;
  AVCDEC_CABAC cabac;

  // Reference lists; slice header.
  AVCDEC_REF_ENTRY ref_lists[2][kAvcListSize];
  int32_t dist_scale[kAvcListSize];  // temporal direct, by list 0 index; kNoScale: no distance
  uint8_t col_l0_map[kAvcRefIds];    // temporal direct: list 0 index of a ref_id, 0 when it has none
  AVCDEC_WEIGHTS weights;
  uint8_t weighted_pred;
  AVCDEC_SLICE_REFS slice_ref_ids[kAvcMaxSlices];

  // Level scales of the active sets, kept with scaling_on; built when a slice activates them.
  alignas(32) int32_t level_scale4x4[6][6][16];  // list, QP modulo 6
  alignas(32) int32_t level_scale8x8[2][6][64];

  AVCDEC_PARAMETER_SETS params;

  AVCDEC_HANDLE* handle;
  int32_t thread_index;
  int32_t ctx_threads;  // threads of the decoder

  AVCDEC_FRAME* frame;  // references, order counts and hand-over between threads; the picture side's own
};
