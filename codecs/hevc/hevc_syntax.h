#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <optional>
#include <span>

#include "common/BitReader.h"
#include "common/Codec.h"

// What stands in a stream outside the slice data. The records keep what decoding uses and no more.

enum HevcStatus : int32_t {
  kHevcFine = 0,
  kHevcInvalid = -11,  // malformed, or outside the decoder's limits
  kHevcMissing = -12,  // a free picture, or a reference
  kHevcUnsupported = -14,
};

constexpr int kHevcMaxVps = 16;
constexpr int kHevcMaxSps = 16;
constexpr int kHevcMaxPps = 64;
constexpr int kHevcMaxSubLayers = 7;
constexpr int kHevcMaxRefs = 16;
constexpr int kHevcMaxDpbRefs = 32;
constexpr int kHevcMinLog2Ctb = 4;
constexpr int kHevcMaxLog2Ctb = 6;
// What the highest level allows.
constexpr int kHevcLongestSide = 16888;
constexpr int64_t kHevcMostSamples = 35651584;
constexpr int kHevcMostCtbsASide = (kHevcLongestSide >> kHevcMinLog2Ctb) + 1;

// ---- NAL units ----

enum HevcNalType : int {
  kHevcRadlN = 6,
  kHevcRaslN = 8,
  kHevcRaslR = 9,
  kHevcBlaWLp = 16,
  kHevcIdrWRadl = 19,
  kHevcIdrNLp = 20,
  kHevcCra = 21,
  kHevcVps = 32,
  kHevcSps = 33,
  kHevcPps = 34,
  kHevcEndOfSequence = 36,
  kHevcEndOfBitstream = 37,
};

struct HevcNalHeader {
  static constexpr size_t kSize = 2;

  bool valid = false;
  int type = 0;
  int layer_id = 0;
  int temporal_id = 0;

  bool IsIrap() const { return type >= kHevcBlaWLp && type <= kHevcCra; }
  bool IsIdr() const { return type == kHevcIdrWRadl || type == kHevcIdrNLp; }
  bool IsRasl() const { return type == kHevcRaslN || type == kHevcRaslR; }
  bool IsSlice() const { return type <= kHevcRaslR || IsIrap(); }
};

struct HevcNalUnit {
  HevcNalHeader header;
  std::span<const uint8_t> payload;  // behind the header, with its emulation prevention bytes
};

// Takes the next unit of the base layer off the front of a byte stream, with all before it.
std::optional<HevcNalUnit> HEVCDEC_get_one_nalu(std::span<const uint8_t>* stream);
// Removes the emulation prevention bytes in the caller's buffer.
std::span<const uint8_t> HEVCDEC_ebsp_to_rbsp(std::span<const uint8_t> payload);
// Where in rbsp a place lies that was escaped_bytes behind from before the emulation prevention bytes were removed.
size_t HEVCDEC_skip_escaped(std::span<const uint8_t> rbsp, size_t from, uint64_t escaped_bytes);

// A reader over a parameter set that leaves the stream as it is, for whoever looks for start codes in it afterwards.
class HevcSetReader {
 public:
  explicit HevcSetReader(std::span<const uint8_t> payload);
  HevcSetReader(const HevcSetReader&) = delete;
  HevcSetReader& operator=(const HevcSetReader&) = delete;

  zelvo::BitReader bits;

 private:
  uint8_t rbsp_[16384];  // the longest set ends before, but for the tail that nobody reads
};

// These store an Exp-Golomb code only if it lies in the range; they answer whether it does.
template <class T>
bool hevc_read_ue(zelvo::BitReader& bits, T* value, int64_t most, int add = 0) {
  const int64_t code = int64_t{bits.ReadUe()} + add;
  if (!bits.Ok() || code > most) return false;
  *value = static_cast<T>(code);
  return true;
}
template <class T>
bool hevc_read_se(zelvo::BitReader& bits, T* value, int least, int most) {
  const int32_t code = bits.ReadSe();
  if (!bits.Ok() || code < least || code > most) return false;
  *value = static_cast<T>(code);
  return true;
}

// ---- Scaling lists and short-term reference picture sets ----

struct HEVCDEC_SCALING_LIST {
  uint8_t coef[4][6][64];  // [sizeId][matrixId], row by row; sizeId 3 has only intra (0) and inter (1) luma
  uint8_t dc_coef[2][6];
  bool operator==(const HEVCDEC_SCALING_LIST&) const = default;
};

void HEVCDEC_set_default_scaling_list_data(HEVCDEC_SCALING_LIST* list);
// Over the default lists.
HevcStatus HEVCDEC_read_scaling_list_data(zelvo::BitReader& bits, HEVCDEC_SCALING_LIST* list);

// The negative deltas from the nearest outwards, then the positive ones.
struct HEVCDEC_ST_RPS {
  int num_negative_pics;
  int num_delta_pocs;
  int32_t delta_poc[kHevcMaxRefs];
  bool used[kHevcMaxRefs];
  bool operator==(const HEVCDEC_ST_RPS&) const = default;
};

// before: the sets of the SPS that it may be predicted from.
HevcStatus HEVC_decode_short_term_rps(zelvo::BitReader& bits, HEVCDEC_ST_RPS* rps,
                                      std::span<const HEVCDEC_ST_RPS> before, bool in_slice_header);

// ---- Parameter sets ----

// Two that compare equal decode alike: identifier, window, buffering, profile and VUI are no part of it.
struct HEVCDEC_SPS {
  int width;
  int height;
  int bit_depth;
  int log2_max_poc_lsb;
  int log2_min_cb_size;
  int log2_ctb_size;
  int log2_min_tb_size;
  int log2_max_trafo_size;
  int max_transform_hierarchy_depth_inter;
  int max_transform_hierarchy_depth_intra;
  bool scaling_list_enable_flag;
  bool amp_enabled_flag;
  bool sao_enabled_flag;
  bool pcm_enabled_flag;
  bool pcm_loop_filter_disabled_flag;
  bool long_term_ref_pics_present_flag;
  bool sps_temporal_mvp_enabled_flag;
  bool sps_strong_intra_smoothing_enable_flag;
  int pcm_bit_depth;
  int pcm_bit_depth_chroma;
  int pcm_log2_min_cb_size;
  int pcm_log2_max_cb_size;

  int sample_shift;  // log2 of a sample's bytes
  int qp_bd_offset;
  int ctb_width;
  int ctb_height;

  int num_short_term_ref_pic_sets;
  int num_long_term_ref_pics_sps;
  HEVCDEC_ST_RPS st_rps[64];
  uint16_t lt_ref_pic_poc_lsb_sps[32];
  bool used_by_curr_pic_lt_sps_flag[32];
  HEVCDEC_SCALING_LIST scaling_list;

  bool operator==(const HEVCDEC_SPS&) const = default;
};

// The columns or the rows of tiles.
struct HevcTileSpacing {
  int count;
  // The first CTB of each, and the picture's end. Until the set is activated: only those that were coded.
  uint16_t boundary[kHevcMostCtbsASide + 1];
};

struct HEVCDEC_PPS {
  uint32_t pps_id;
  uint32_t sps_id;
  bool dependent_slice_segments_enabled_flag;
  bool output_flag_present_flag;
  bool sign_data_hiding_flag;
  bool cabac_init_present_flag;
  bool constrained_intra_pred_flag;
  bool transform_skip_enabled_flag;
  bool cu_qp_delta_enabled_flag;
  bool pps_slice_chroma_qp_offsets_present_flag;
  bool weighted_pred_flag;
  bool weighted_bipred_flag;
  bool transquant_bypass_enable_flag;
  bool tiles_enabled_flag;
  bool entropy_coding_sync_enabled_flag;
  bool uniform_spacing_flag;
  bool loop_filter_across_tiles_enabled_flag;
  bool loop_filter_across_slices_enabled_flag;
  bool deblocking_filter_override_enabled_flag;
  bool disable_dbf;
  bool scaling_list_data_present_flag;
  bool lists_modification_present_flag;
  bool slice_header_extension_present_flag;
  int num_extra_slice_header_bits;
  int num_ref_idx_default_active[2];
  int pic_init_qp_minus26;
  int diff_cu_qp_delta_depth;
  int chroma_qp_offset[2];  // Cb, Cr
  int beta_offset;          // both doubled
  int tc_offset;
  int log2_parallel_merge_level;
  HEVCDEC_SCALING_LIST scaling_list;
  HevcTileSpacing columns;
  HevcTileSpacing rows;
};

// What a decoder was created for.
struct HevcLimits {
  int width;
  int height;
  int log2_ctb_size;
  int max_refs;
  bool high_bit_depth;

  int width8() const { return (width + 7) & ~7; }
  int height8() const { return (height + 7) & ~7; }
  // Asked of the set that a picture uses: others may stand beside it.
  bool Allow(const HEVCDEC_SPS& sps) const {
    return sps.width <= width8() && sps.height <= height8() && sps.log2_ctb_size >= log2_ctb_size &&
           (sps.bit_depth <= 8 || high_bit_depth);
  }
};

// Sets by identifier. The memory of those that never arrive isn't touched.
template <class Set, int COUNT>
class HevcSetList {
 public:
  const Set* Find(uint32_t id) const { return id < COUNT && arrived_[id] ? &sets_[id] : nullptr; }
  void Store(uint32_t id, const Set& set) {
    sets_[id] = set;
    arrived_[id] = true;
  }

 private:
  bool arrived_[COUNT] = {};
  Set sets_[COUNT];
};

// Decoding needs nothing of a VPS but that it came.
struct HevcParameterSets {
  bool vps_list[kHevcMaxVps] = {};
  HevcSetList<HEVCDEC_SPS, kHevcMaxSps> sps_list;
  HevcSetList<HEVCDEC_PPS, kHevcMaxPps> pps_list;
};

// A set that is refused leaves the stored ones as they are.
HevcStatus HEVCDEC_update_handle_vps(HevcParameterSets* sets, zelvo::BitReader& bits);
HevcStatus HEVCDEC_update_handle_sps(HevcParameterSets* sets, zelvo::BitReader& bits);
HevcStatus HEVCDEC_update_handle_pps(HevcParameterSets* sets, zelvo::BitReader& bits);
// Checks a copy of a stored set against the SPS now in force, and places its tiles.
HevcStatus HEVCDEC_activate_pps(HEVCDEC_PPS* pps, const HEVCDEC_SPS& sps);

bool hevc_read_deblocking_offsets(zelvo::BitReader& bits, int* beta_offset, int* tc_offset);

int32_t HEVCDEC_interpret_sps(zelvo::BitReader& bits, _VEK_VIDEO_INFORMATION_STRU* info);
int32_t HEVCDEC_interpret_pps(zelvo::BitReader& bits, _VEK_VIDEO_INFORMATION_STRU* info);

// ---- Slice segment header ----

enum HevcSliceType : int { kHevcB, kHevcP, kHevcI };

struct HevcLongTermEntry {
  uint32_t poc_lsb;
  uint32_t msb_cycle;  // DeltaPocMsbCycleLt
  bool msb_present;
  bool used;
};

struct HEVCDEC_LT_RPS {
  int num_refs;
  HevcLongTermEntry entry[kHevcMaxRefs];
};

// Explicit weights of one reference, by component; offsets as for 8 bits.
struct HevcWeights {
  int16_t weight[3];
  int16_t offset[3];
  bool differs[2];  // from the default weight, in luma and in chroma
};

// What all segments of a slice share.
struct HevcSliceFields {
  int slice_addr;
  HevcSliceType slice_type;
  uint32_t pic_order_cnt_lsb;
  HEVCDEC_ST_RPS short_term_rps;
  HEVCDEC_LT_RPS long_term_rps;
  bool slice_temporal_mvp_enabled_flag;
  bool slice_sample_adaptive_offset_flag[2];  // luma, chroma
  int num_refs[2];
  bool rpl_modification_flag[2];
  uint8_t list_entry_lx[2][kHevcMaxRefs];
  bool mvd_l1_zero_flag;
  bool cabac_init_flag;
  int collocated_list;
  int collocated_ref_idx;
  int log2_weight_denom[2];  // luma, chroma
  HevcWeights weights[2][kHevcMaxRefs];
  int max_num_merge_cand;
  int slice_qp;
  int slice_chroma_qp_offset[2];
  bool disable_deblocking_filter_flag;
  int beta_offset;  // both doubled
  int tc_offset;
  bool slice_loop_filter_across_slices_enabled_flag;
};

// What can be read of a header without its parameter sets.
struct HevcSliceStart {
  bool first_slice_in_pic_flag;
  uint32_t pps_id;
};

struct HEVCDEC_SLICE_HEADER : HevcSliceFields {
  bool dependent_slice_segment_flag;
  int slice_segment_addr;
  int num_entry_point_offsets;
  unsigned offset_len;
  zelvo::BitReader entry_points;  // stands at the first offset
  std::span<const uint8_t> rbsp;
  size_t data_start;  // of the slice data in rbsp
};

HevcSliceStart HEVCDEC_preread_slice_header(zelvo::BitReader& bits, const HevcNalHeader& nal);
// The header of a dependent segment is read over that of the segment before.
HevcStatus HEVCDEC_read_slice_header(HEVCDEC_SLICE_HEADER* header, const HevcNalHeader& nal,
                                     std::span<const uint8_t> rbsp, const HEVCDEC_SPS& sps, const HEVCDEC_PPS& pps,
                                     int max_refs);
