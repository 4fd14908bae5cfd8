/*
 * Reads video and sequence parameter sets into the list of known sets, or turns an SPS into stream
 * information for a caller. Both SPS paths share read_sps, which fills a local HEVCDEC_SPS and the
 * notes beside it. Later fields need earlier ones: the POC length gives the width of long-term
 * entries, and the bit depth limits PCM. A VPS leaves only a mark that its id was seen, which an
 * SPS needs in order to be stored.
 */
#include <algorithm>

#include "codecs/hevc/hevc_syntax.h"

// Video and sequence parameter sets. Neither is read to its end: nothing behind the VPS's buffering, or in and behind
// the VUI, changes a sample, and encoders' slips there shall not cost a picture. Only colours are looked up there.

namespace {

struct Buffering {
  int max_dec_pic_buffering = 0;
  int num_reorder_pics = 0;
};

// What an SPS says besides how to decode.
struct SpsNotes {
  uint32_t vps_id = 0;
  uint32_t sps_id = 0;
  int max_sub_layers = 0;
  int64_t conformance_window[4] = {};  // left, right, top, bottom
  Buffering buffering;
};

void skip_profile_tier_level(zelvo::BitReader& bits, int sub_layers) {
  constexpr unsigned kProfileBits = 88;
  constexpr unsigned kLevelBits = 8;
  bits.Skip(kProfileBits + kLevelBits);
  if (sub_layers == 1) return;
  unsigned present = 0;
  // The flags take 16 bits however many sub-layers there are, but only those below the highest one
  // count. With three sub-layers these are the first two pairs, and a pair with both flags set
  // adds 96 bits to skip.
  for (int i = 0; i < 8; ++i) {
    const bool profile = bits.Flag();
    const bool level = bits.Flag();
    if (i < sub_layers - 1) present += profile * kProfileBits + level * kLevelBits;
  }
  bits.Skip(present);
}

// Leaves the values of the highest sub-layer. Encoders may announce less room than they need.
bool read_buffering(zelvo::BitReader& bits, int sub_layers, Buffering* buffering) {
  // A clear flag means that only one set of values is coded, for the highest sub-layer. Otherwise
  // each round overwrites the last one's values.
  for (int i = bits.Flag() ? 0 : sub_layers - 1; i < sub_layers; ++i) {
    if (!hevc_read_ue(bits, &buffering->max_dec_pic_buffering, kHevcMaxRefs, 1) ||
        !hevc_read_ue(bits, &buffering->num_reorder_pics, kHevcMaxRefs - 1)) {
      return false;
    }
    bits.ReadUe();  // max_latency_increase_plus1
    // A picture buffer must hold the reordered pictures and the current one: 3 to reorder with
    // room for 2 announced becomes 4.
    buffering->max_dec_pic_buffering = std::max(buffering->max_dec_pic_buffering, buffering->num_reorder_pics + 1);
  }
  return bits.Ok();
}

HevcStatus read_format(zelvo::BitReader& bits, HEVCDEC_SPS* sps, SpsNotes* notes) {
  if (bits.ReadUe() != 1) return kHevcUnsupported;  // chroma_format_idc
  if (!hevc_read_ue(bits, &sps->width, kHevcLongestSide) || !hevc_read_ue(bits, &sps->height, kHevcLongestSide) ||
      sps->width == 0 || sps->height == 0) {
    return kHevcInvalid;
  }
  if (bits.Flag()) {
    int64_t(&window)[4] = notes->conformance_window;
    // Offsets count chroma samples, so 4:2:0 doubles them for luma. A height of 1088 with a bottom
    // offset of 4 loses 8 rows and shows 1080. The 64 bits keep doubling and adding from
    // overflowing.
    for (int64_t& offset : window) offset = 2 * int64_t{bits.ReadUe()};
    // A window that would leave nothing of the picture is dropped, and the stream stays playable.
    if (window[0] + window[1] >= sps->width || window[2] + window[3] >= sps->height) std::ranges::fill(window, 0);
  }
  const uint32_t extra_bits = bits.ReadUe();
  // Luma and chroma must have the same depth. Two extra bits give a depth of 10, a sample_shift of
  // 1 and a qp_bd_offset of 12.
  if (bits.ReadUe() != extra_bits) return kHevcInvalid;
  if (extra_bits > 2) return kHevcUnsupported;
  sps->bit_depth = 8 + static_cast<int>(extra_bits);
  sps->sample_shift = sps->bit_depth > 8;
  sps->qp_bd_offset = 6 * (sps->bit_depth - 8);
  return kHevcFine;
}

// A log2 size, and the difference to a larger one.
bool read_sizes(zelvo::BitReader& bits, int least, int most, int* small, int* large) {
  // The first size is the least value for the second, so large can't be below small.
  return hevc_read_ue(bits, small, most, least) && hevc_read_ue(bits, large, most, *small);
}

bool read_block_sizes(zelvo::BitReader& bits, HEVCDEC_SPS* sps) {
  if (!read_sizes(bits, 3, kHevcMaxLog2Ctb, &sps->log2_min_cb_size, &sps->log2_ctb_size) ||
      !read_sizes(bits, 2, std::min(sps->log2_ctb_size, 5), &sps->log2_min_tb_size, &sps->log2_max_trafo_size)) {
    return false;
  }
  if (sps->log2_ctb_size < kHevcMinLog2Ctb || sps->log2_min_tb_size >= sps->log2_min_cb_size) return false;
  // The OR tests both sides at once, as each must be a multiple of the smallest coding block. 1920
  // x 1080 passes with blocks of 8 but not of 16.
  if ((sps->width | sps->height) & ((1 << sps->log2_min_cb_size) - 1)) return false;
  // Rounds up, so that a partly covered CTB counts: 1080 rows in CTBs of 64 give 16 + 1 = 17.
  sps->ctb_width = ((sps->width - 1) >> sps->log2_ctb_size) + 1;
  sps->ctb_height = ((sps->height - 1) >> sps->log2_ctb_size) + 1;
  const int deepest = sps->log2_ctb_size - sps->log2_min_tb_size;
  return hevc_read_ue(bits, &sps->max_transform_hierarchy_depth_inter, deepest) &&
         hevc_read_ue(bits, &sps->max_transform_hierarchy_depth_intra, deepest);
}

bool read_pcm(zelvo::BitReader& bits, HEVCDEC_SPS* sps) {
  sps->pcm_bit_depth = static_cast<int>(bits.Read(4)) + 1;
  sps->pcm_bit_depth_chroma = static_cast<int>(bits.Read(4)) + 1;
  // PCM samples may be coarser than the picture's, but not finer.
  if (std::max(sps->pcm_bit_depth, sps->pcm_bit_depth_chroma) > sps->bit_depth) return false;
  if (!read_sizes(bits, 3, 5, &sps->pcm_log2_min_cb_size, &sps->pcm_log2_max_cb_size)) return false;
  sps->pcm_loop_filter_disabled_flag = bits.Flag();
  return true;
}

bool read_reference_sets(zelvo::BitReader& bits, HEVCDEC_SPS* sps) {
  if (!hevc_read_ue(bits, &sps->num_short_term_ref_pic_sets, std::ssize(sps->st_rps))) return false;
  // Each set is shown only those before it, which it may be predicted from. The first one sees
  // none.
  for (int i = 0; i < sps->num_short_term_ref_pic_sets; ++i)
    if (HEVC_decode_short_term_rps(bits, &sps->st_rps[i], {sps->st_rps, sps->st_rps + i}, false)) return false;
  sps->long_term_ref_pics_present_flag = bits.Flag();
  if (!sps->long_term_ref_pics_present_flag) return true;
  if (!hevc_read_ue(bits, &sps->num_long_term_ref_pics_sps, std::ssize(sps->lt_ref_pic_poc_lsb_sps))) return false;
  for (int i = 0; i < sps->num_long_term_ref_pics_sps; ++i) {
    sps->lt_ref_pic_poc_lsb_sps[i] = static_cast<uint16_t>(bits.Read(static_cast<unsigned>(sps->log2_max_poc_lsb)));
    sps->used_by_curr_pic_lt_sps_flag[i] = bits.Flag();
  }
  return true;
}

HevcStatus read_sps(zelvo::BitReader& bits, HEVCDEC_SPS* sps, SpsNotes* notes) {
  notes->vps_id = bits.Read(4);
  notes->max_sub_layers = static_cast<int>(bits.Read(3)) + 1;
  bits.Skip(1);  // sps_temporal_id_nesting_flag
  skip_profile_tier_level(bits, notes->max_sub_layers);
  notes->sps_id = bits.ReadUe();
  // This form of test relies on kHevcFine being zero, here and in the callers.
  if (const HevcStatus status = read_format(bits, sps, notes)) return status;
  if (!hevc_read_ue(bits, &sps->log2_max_poc_lsb, 16, 4) ||
      !read_buffering(bits, notes->max_sub_layers, &notes->buffering) || !read_block_sizes(bits, sps)) {
    return kHevcInvalid;
  }
  sps->scaling_list_enable_flag = bits.Flag();
  if (sps->scaling_list_enable_flag) {
    // The defaults go in first, since they hold if no lists follow and since a coded list may keep
    // single matrices of them.
    HEVCDEC_set_default_scaling_list_data(&sps->scaling_list);
    if (bits.Flag() && HEVCDEC_read_scaling_list_data(bits, &sps->scaling_list)) return kHevcInvalid;
  }
  sps->amp_enabled_flag = bits.Flag();
  sps->sao_enabled_flag = bits.Flag();
  sps->pcm_enabled_flag = bits.Flag();
  if ((sps->pcm_enabled_flag && !read_pcm(bits, sps)) || !read_reference_sets(bits, sps)) return kHevcInvalid;
  sps->sps_temporal_mvp_enabled_flag = bits.Flag();
  sps->sps_strong_intra_smoothing_enable_flag = bits.Flag();
  return bits.Ok() ? kHevcFine : kHevcInvalid;
}

}  // namespace

HevcStatus HEVCDEC_update_handle_vps(HevcParameterSets* sets, zelvo::BitReader& bits) {
  const uint32_t id = bits.Read(4);
  if (bits.Read(2) != 3) return kHevcInvalid;
  bits.Skip(6);  // vps_max_layers_minus1
  const int sub_layers = static_cast<int>(bits.Read(3)) + 1;
  if (sub_layers > kHevcMaxSubLayers) return kHevcInvalid;
  bits.Skip(1 + 16);  // vps_temporal_id_nesting_flag, reserved
  skip_profile_tier_level(bits, sub_layers);
  Buffering buffering;
  if (!read_buffering(bits, sub_layers, &buffering)) return kHevcInvalid;
  // Set only once the VPS has been read without error.
  sets->vps_list[id] = true;
  return kHevcFine;
}

HevcStatus HEVCDEC_update_handle_sps(HevcParameterSets* sets, zelvo::BitReader& bits) {
  // Built locally and stored at the end, so a broken SPS doesn't replace an earlier one with the
  // same id.
  HEVCDEC_SPS sps = {};
  SpsNotes notes;
  if (const HevcStatus status = read_sps(bits, &sps, &notes)) return status;
  if (!sets->vps_list[notes.vps_id] || notes.max_sub_layers > kHevcMaxSubLayers || notes.sps_id >= kHevcMaxSps)
    return kHevcInvalid;
  sets->sps_list.Store(notes.sps_id, sps);
  return kHevcFine;
}

// Works without the parameter sets and so doesn't ask for the VPS. Returns 0 on failure.
int32_t HEVCDEC_interpret_sps(zelvo::BitReader& bits, _VEK_VIDEO_INFORMATION_STRU* info) {
  HEVCDEC_SPS sps = {};
  SpsNotes notes;
  const HevcStatus status = read_sps(bits, &sps, &notes);
  uint32_t* word = info->extension;
  // Done before the status is checked, so whether samples take more than 8 bits is reported even
  // if reading fails behind the bit depth. The other words are written only on success.
  if (sps.bit_depth) word[3] = sps.bit_depth > 8;
  if (status) return 0;

  // Encoders announce too little room, or list no set here and bring theirs in the slice headers.
  const int largest_set = std::ranges::max(sps.st_rps, {}, &HEVCDEC_ST_RPS::num_delta_pocs).num_delta_pocs;
  // Takes the larger of what the sets imply and what is announced. A largest set of 4 without
  // long-term entries gives 6, even if only 5 are announced.
  const int pictures =
      std::max(largest_set + sps.num_long_term_ref_pics_sps + 2, notes.buffering.max_dec_pic_buffering);
  info->width = static_cast<uint32_t>(sps.width);
  info->height = static_cast<uint32_t>(sps.height);
  word[0] = static_cast<uint32_t>(sps.bit_depth);
  word[2] = static_cast<uint32_t>(std::min(pictures, kHevcMaxDpbRefs));
  word[4] = static_cast<uint32_t>(sps.log2_ctb_size);
  for (int side = 0; side < 4; ++side) word[5 + side] = static_cast<uint32_t>(notes.conformance_window[side]);
  word[9] = static_cast<uint32_t>(notes.buffering.num_reorder_pics) + 1;
  word[10] = notes.sps_id;
  // read_sps has stopped right before the VUI's presence flag, so it must not read any further
  // than it does.
  info->colours = bits.Flag() ? zelvo::ReadVuiColours(bits) : Colours{};
  return kCodecOk;
}
