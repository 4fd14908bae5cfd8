/*
 * Parses slice segment headers. A caller first reads just the start, which names the PPS, and then
 * has the whole header read from the beginning with that PPS and its SPS. An independent segment
 * clears and refills the shared slice fields, while a dependent one leaves them as they are, so
 * the same header object has to serve a slice's segments in order. Fields are read strictly in
 * bitstream order, as many of them decide whether later ones are present.
 */
#include <algorithm>

#include "codecs/hevc/hevc_syntax.h"

namespace {

// An index below count, in as few bits as all of them need.
template <class T>
bool read_index(zelvo::BitReader& bits, T* index, int count) {
  if (count == 0) return false;
  // Five choices take three bits, so 5 to 7 can be read and are refused below. A single choice
  // takes no bits.
  const uint32_t value = bits.Read(static_cast<unsigned>(std::bit_width(static_cast<unsigned>(count - 1))));
  *index = static_cast<T>(value);
  return value < static_cast<uint32_t>(count);
}

bool read_short_term(zelvo::BitReader& bits, HEVCDEC_ST_RPS* rps, const HEVCDEC_SPS& sps) {
  const std::span listed(sps.st_rps, static_cast<size_t>(sps.num_short_term_ref_pic_sets));
  // A clear flag means that the set is coded in this header, and it may then be predicted from
  // those of the SPS.
  if (!bits.Flag()) return HEVC_decode_short_term_rps(bits, rps, listed, true) == kHevcFine;
  size_t index;
  if (!read_index(bits, &index, sps.num_short_term_ref_pic_sets)) return false;
  *rps = listed[index];
  return true;
}

// The first from_sps entries pick their values from the SPS's list, and the rest carry their own.
bool read_long_term(zelvo::BitReader& bits, HEVCDEC_LT_RPS* rps, const HEVCDEC_SPS& sps) {
  int from_sps = 0;
  if (sps.num_long_term_ref_pics_sps > 0 && !hevc_read_ue(bits, &from_sps, sps.num_long_term_ref_pics_sps))
    return false;
  // With from_sps as the least value, num_refs is the total of both kinds.
  if (!hevc_read_ue(bits, &rps->num_refs, kHevcMaxRefs, from_sps)) return false;
  for (int i = 0; i < rps->num_refs; ++i) {
    HevcLongTermEntry& entry = rps->entry[i];
    if (i < from_sps) {
      int index;
      if (!read_index(bits, &index, sps.num_long_term_ref_pics_sps)) return false;
      entry.poc_lsb = sps.lt_ref_pic_poc_lsb_sps[index];
      entry.used = sps.used_by_curr_pic_lt_sps_flag[index];
    } else {
      entry.poc_lsb = bits.Read(static_cast<unsigned>(sps.log2_max_poc_lsb));
      entry.used = bits.Flag();
    }
    entry.msb_present = bits.Flag();
    if (entry.msb_present) entry.msb_cycle = bits.ReadUe();
    // Cycles are coded as differences within each of the two groups, so the sum starts anew at
    // from_sps. With from_sps 2, the coded 1, 2, 1 become 1, 3, 1. An entry without a coded cycle
    // takes over the one before it.
    if (i != 0 && i != from_sps) entry.msb_cycle += rps->entry[i - 1].msb_cycle;
  }
  return true;
}

bool read_reference_set(zelvo::BitReader& bits, HevcSliceFields* slice, const HEVCDEC_SPS& sps, int max_refs) {
  slice->pic_order_cnt_lsb = bits.Read(static_cast<unsigned>(sps.log2_max_poc_lsb));
  if (!read_short_term(bits, &slice->short_term_rps, sps)) return false;
  if (sps.long_term_ref_pics_present_flag && !read_long_term(bits, &slice->long_term_rps, sps)) return false;
  slice->slice_temporal_mvp_enabled_flag = sps.sps_temporal_mvp_enabled_flag && bits.Flag();
  // Each set is within its own limit by now, but the two together must also fit the room for
  // references.
  return slice->short_term_rps.num_delta_pocs + slice->long_term_rps.num_refs <= std::min(max_refs, kHevcMaxRefs);
}

// NumPicTotalCurr
int HEVCDEC_frame_nb_refs(const HevcSliceFields& slice) {
  // Counts over the whole arrays, which works because both sets are cleared before they are filled
  // and unused places stay false.
  return static_cast<int>(std::ranges::count(slice.short_term_rps.used, true) +
                          std::ranges::count(slice.long_term_rps.entry, true, &HevcLongTermEntry::used));
}

bool read_list_weights(zelvo::BitReader& bits, std::span<HevcWeights> list, const int (&log2_denom)[2]) {
  // The flags of all entries come before the first weight, luma for the whole list and then
  // chroma, hence the separate loop.
  for (int chroma = 0; chroma < 2; ++chroma)
    for (HevcWeights& entry : list) entry.differs[chroma] = bits.Flag();
  for (HevcWeights& entry : list) {
    bool differs[2] = {};
    for (int c = 0; c < 3; ++c) {
      const int denom = log2_denom[c > 0];
      int delta = 0;
      int offset = 0;
      if (entry.differs[c > 0]) {
        if (!hevc_read_se(bits, &delta, -128, 127)) return false;
        if (c > 0) {
          // The chroma offset is coded against a prediction that makes up for the weight's shift
          // of mid-grey. With denom 6 and delta 8 the weight is 72, the prediction 128 - 144 =
          // -16, and a coded 10 gives -6.
          const int64_t predicted = 128 - ((128 * ((1 << denom) + delta)) >> denom);
          offset = static_cast<int>(std::clamp<int64_t>(predicted + bits.ReadSe(), -128, 127));
        } else if (!hevc_read_se(bits, &offset, -128, 127)) {
          return false;
        }
      }
      // Without a flag this is the neutral weight, 64 for a denominator of 6.
      entry.weight[c] = static_cast<int16_t>((1 << denom) + delta);
      entry.offset[c] = static_cast<int16_t>(offset);
      differs[c > 0] |= delta != 0 || offset != 0;
    }
    // From here on, differs no longer holds the coded flags but whether weight or offset really
    // departs from neutral. An entry flagged with zeros thus counts as plain, and Cb and Cr share
    // one answer.
    std::ranges::copy(differs, entry.differs);
  }
  return true;
}

bool read_pred_weight_table(zelvo::BitReader& bits, HevcSliceFields* slice) {
  int(&denom)[2] = slice->log2_weight_denom;
  if (!hevc_read_ue(bits, &denom[0], 7)) return false;
  denom[1] = static_cast<int>(std::clamp<int64_t>(int64_t{denom[0]} + bits.ReadSe(), 0, 7));
  // A P slice has left num_refs[1] cleared, so its second round reads nothing.
  for (int list = 0; list < 2; ++list)
    if (!read_list_weights(bits, {slice->weights[list], static_cast<size_t>(slice->num_refs[list])}, denom))
      return false;
  return true;
}

bool read_inter_fields(zelvo::BitReader& bits, HevcSliceFields* slice, const HEVCDEC_PPS& pps) {
  const bool b = slice->slice_type == kHevcB;
  const bool override = bits.Flag();
  for (int list = 0; list <= b; ++list) {
    slice->num_refs[list] = pps.num_ref_idx_default_active[list];
    if (override && !hevc_read_ue(bits, &slice->num_refs[list], kHevcMaxRefs, 1)) return false;
  }
  // Needs the reference sets, which are read before. An inter slice with no picture to refer to is
  // refused.
  const int total = HEVCDEC_frame_nb_refs(*slice);
  if (total == 0) return false;
  // With a single picture in total there is nothing to reorder, and the flags are absent.
  for (int list = 0; list <= b && pps.lists_modification_present_flag && total > 1; ++list) {
    slice->rpl_modification_flag[list] = bits.Flag();
    for (int i = 0; slice->rpl_modification_flag[list] && i < slice->num_refs[list]; ++i)
      if (!read_index(bits, &slice->list_entry_lx[list][i], total)) return false;
  }
  slice->mvd_l1_zero_flag = b && bits.Flag();
  slice->cabac_init_flag = pps.cabac_init_present_flag && bits.Flag();
  if (slice->slice_temporal_mvp_enabled_flag) {
    // The bit says that the picture comes from list 0, so a clear one selects list 1. P slices
    // have no such bit and use list 0.
    slice->collocated_list = b && !bits.Flag();
    // The index is coded only if the list has more than one entry, otherwise it stays 0.
    const int last = slice->num_refs[slice->collocated_list] - 1;
    if (last > 0 && !hevc_read_ue(bits, &slice->collocated_ref_idx, last)) return false;
  }
  if ((b ? pps.weighted_bipred_flag : pps.weighted_pred_flag) && !read_pred_weight_table(bits, slice)) return false;
  int fewer;
  if (!hevc_read_ue(bits, &fewer, 4)) return false;
  slice->max_num_merge_cand = 5 - fewer;
  return true;
}

bool read_quantisation(zelvo::BitReader& bits, HevcSliceFields* slice, const HEVCDEC_SPS& sps, const HEVCDEC_PPS& pps) {
  const int init_qp = 26 + pps.pic_init_qp_minus26;
  // These limits keep the final QP between -qp_bd_offset and 51. With 8 bits and
  // pic_init_qp_minus26 at -4, init_qp is 22 and the delta may go from -22 to 29.
  if (!hevc_read_se(bits, &slice->slice_qp, -sps.qp_bd_offset - init_qp, 51 - init_qp)) return false;
  slice->slice_qp += init_qp;
  if (pps.pps_slice_chroma_qp_offsets_present_flag)
    for (int& offset : slice->slice_chroma_qp_offset)
      if (!hevc_read_se(bits, &offset, -12, 12)) return false;
  return true;
}

bool read_filters(zelvo::BitReader& bits, HevcSliceFields* slice, const HEVCDEC_PPS& pps) {
  bool& disabled = slice->disable_deblocking_filter_flag;
  // The PPS's values hold unless the slice overrides them below. An override that keeps the filter
  // on brings its own offsets.
  disabled = pps.disable_dbf;
  slice->beta_offset = pps.beta_offset;
  slice->tc_offset = pps.tc_offset;
  if (pps.deblocking_filter_override_enabled_flag && bits.Flag()) {
    disabled = bits.Flag();
    if (!disabled && !hevc_read_deblocking_offsets(bits, &slice->beta_offset, &slice->tc_offset)) return false;
  }
  const bool* sao = slice->slice_sample_adaptive_offset_flag;
  const bool filtered = sao[0] || sao[1] || !disabled;
  // The bit is present only if some filter runs on this slice, otherwise the PPS's flag is taken
  // over.
  slice->slice_loop_filter_across_slices_enabled_flag =
      pps.loop_filter_across_slices_enabled_flag && (!filtered || bits.Flag());
  return true;
}

bool read_slice_fields(zelvo::BitReader& bits, HevcSliceFields* slice, const HevcNalHeader& nal, const HEVCDEC_SPS& sps,
                       const HEVCDEC_PPS& pps, int max_refs) {
  bits.Skip(static_cast<unsigned>(pps.num_extra_slice_header_bits));
  if (!hevc_read_ue(bits, &slice->slice_type, kHevcI) || (nal.IsIrap() && slice->slice_type != kHevcI)) return false;
  bits.Skip(pps.output_flag_present_flag);
  // IDR slices carry no reference set, so theirs stays empty from the clearing in
  // HEVCDEC_read_slice_header.
  if (!nal.IsIdr() && !read_reference_set(bits, slice, sps, max_refs)) return false;
  if (sps.sao_enabled_flag)
    for (bool& flag : slice->slice_sample_adaptive_offset_flag) flag = bits.Flag();
  if (slice->slice_type != kHevcI && !read_inter_fields(bits, slice, pps)) return false;
  return read_quantisation(bits, slice, sps, pps) && read_filters(bits, slice, pps);
}

// Only jobs need the offsets, and read them again.
bool read_entry_points(zelvo::BitReader& bits, HEVCDEC_SLICE_HEADER* header, const HEVCDEC_SPS& sps,
                       const HEVCDEC_PPS& pps) {
  const int most = pps.entropy_coding_sync_enabled_flag ? sps.ctb_height : sps.ctb_width * sps.ctb_height;
  if (!hevc_read_ue(bits, &header->num_entry_point_offsets, most)) return false;
  if (header->num_entry_point_offsets == 0) return true;
  if (!hevc_read_ue(bits, &header->offset_len, 32, 1)) return false;
  // Copies the reader while it stands at the first offset, so that they can be found again after
  // the skip.
  header->entry_points = bits;
  bits.Skip(uint64_t{header->offset_len} * static_cast<unsigned>(header->num_entry_point_offsets));
  return true;
}

}  // namespace

HevcSliceStart HEVCDEC_preread_slice_header(zelvo::BitReader& bits, const HevcNalHeader& nal) {
  const bool first = bits.Flag();
  bits.Skip(nal.IsIrap());  // no_output_of_prior_pics_flag
  return {first, bits.ReadUe()};
}

HevcStatus HEVCDEC_read_slice_header(HEVCDEC_SLICE_HEADER* header, const HevcNalHeader& nal,
                                     std::span<const uint8_t> rbsp, const HEVCDEC_SPS& sps, const HEVCDEC_PPS& pps,
                                     int max_refs) {
  zelvo::BitReader bits(rbsp);
  const HevcSliceStart start = HEVCDEC_preread_slice_header(bits, nal);
  // The header must be read with the PPS it names, as the presence of later fields depends on it.
  if (start.pps_id != pps.pps_id) return kHevcInvalid;
  header->dependent_slice_segment_flag = false;
  header->slice_segment_addr = 0;
  if (!start.first_slice_in_pic_flag) {
    header->dependent_slice_segment_flag = pps.dependent_slice_segments_enabled_flag && bits.Flag();
    if (!read_index(bits, &header->slice_segment_addr, sps.ctb_width * sps.ctb_height)) return kHevcInvalid;
  }
  if (!header->dependent_slice_segment_flag) {
    HevcSliceFields& slice = *header;
    // Fields that are absent from the bitstream are not written further on and rely on this
    // clearing.
    slice = {};
    slice.slice_addr = header->slice_segment_addr;
    if (!read_slice_fields(bits, &slice, nal, sps, pps, max_refs)) return kHevcInvalid;
  }

  // Belongs to the segment rather than the slice, so it is reset for dependent segments too.
  header->num_entry_point_offsets = 0;
  if ((pps.tiles_enabled_flag || pps.entropy_coding_sync_enabled_flag) && !read_entry_points(bits, header, sps, pps)) {
    return kHevcInvalid;
  }
  if (pps.slice_header_extension_present_flag) {
    unsigned length;
    if (!hevc_read_ue(bits, &length, 256)) return kHevcInvalid;
    bits.Skip(8 * length);
  }
  // The one bit is there even if the header ends on a byte boundary. A header of 16 bits goes on
  // to 17 and is aligned to 24, so the data starts at byte 3.
  bits.Skip(1);  // alignment_bit_equal_to_one
  bits.Align();
  // Most single reads above go unchecked, and this catches a header that ran out of data.
  if (!bits.Ok()) return kHevcInvalid;
  header->rbsp = rbsp;
  // An offset in bytes from the start of rbsp, where HEVCDEC_decode_one_slice starts the CABAC
  // decoder.
  header->data_start = bits.Position() / 8;
  return kHevcFine;
}
