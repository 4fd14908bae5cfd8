/*
 * Parses sequence and picture parameter sets and keeps up to 16 of each in the context's tables.
 * The update functions read from the context's bit reader, check the set and store it even when it
 * is refused, marked as such; the find functions look sets up by id. AVCDEC_interpret_sps runs the
 * same sequence set parser on raw bytes without a context and also reads the VUI, to tell a caller
 * the stream's format.
 */
#include <algorithm>
#include <array>

#include "codecs/avc/avc_quant.h"
#include "codecs/avc/avc_syntax.h"
#include "common/StartCode.h"

namespace {

// The two limits belong together: the standard caps a side at the square root of 8 times the frame
// size in macroblocks, here 1055, and 1055 * 16 = 16880.
constexpr uint32_t kMaxSide = 16880;
constexpr uint32_t kMaxMacroblocks = 139264;
constexpr uint32_t kMaxLog2Minus4 = 12;

// What only a sequence set's reader needs to know.
struct PictureSize {
  uint32_t width = 0;
  uint32_t height = 0;
};

// profile_idc to seq_parameter_set_id, and the format and scaling lists of the High profiles.
uint32_t read_profile(zelvo::BitReader& reader, AVCDEC_SPS& sps) {
  constexpr std::array<uint8_t, 8> kProfiles = {66, 77, 88, 100, 110, 122, 244, 44};
  sps.profile_idc = static_cast<uint8_t>(reader.Read(8));
  reader.Skip(6);  // constraint_set0 to 5: promises that ask nothing of a decoder
  const bool has_more = reader.Read(2) != 0;
  sps.level_idc = static_cast<uint8_t>(reader.Read(8));
  // The id is read ahead of every refusal below, so AVCDEC_update_handle_sps can file a refused
  // set under its own id.
  sps.sps_id = reader.ReadUe();
  if (std::find(kProfiles.begin(), kProfiles.end(), sps.profile_idc) == kProfiles.end()) return kCodecUnsupported;
  if (has_more) return 0;
  if (sps.profile_idc >= 100 || sps.profile_idc == 44) {
    const bool yuv420 = reader.ReadUe() == 1;
    // When the first depth isn't 0 the second is left unread. That puts the reader out of step,
    // but the set is then refused before anything that matters is read.
    const bool bits8 = reader.ReadUe() == 0 && reader.ReadUe() == 0;
    const bool lossless = reader.Flag();
    if (!yuv420 || !bits8 || lossless) return 0;
    sps.seq_scaling_matrix_present_flag = reader.Flag();
    if (sps.seq_scaling_matrix_present_flag) AVCDEC_decode_scaling_mtx(reader, sps, 8);
  }
  return kCodecOk;
}

bool read_order_count(zelvo::BitReader& reader, AVCDEC_SPS& sps) {
  const uint32_t type = reader.ReadUe();
  sps.pic_order_cnt_type = static_cast<uint8_t>(type);
  if (type == 0) {
    const uint32_t log2 = reader.ReadUe();
    sps.log2_max_pic_order_cnt_lsb = static_cast<uint8_t>(log2 + 4);
    // The narrowed value above may be cut off for a large log2, but then the answer is false and
    // the set is refused.
    return log2 <= kMaxLog2Minus4;
  }
  if (type == 1) {
    sps.delta_pic_order_always_zero_flag = reader.Flag();
    sps.offset_for_non_ref_pic = reader.ReadSe();
    sps.offset_for_top_to_bottom_field = reader.ReadSe();
    const uint32_t count = reader.ReadUe();
    // Must come before the loop, which writes count entries into the fixed array.
    if (count > std::size(sps.offset_for_ref_frame)) return false;
    sps.num_ref_frames_in_pic_order_cnt_cycle = static_cast<uint8_t>(count);
    for (uint32_t i = 0; i < count; ++i) sps.offset_for_ref_frame[i] = reader.ReadSe();
  }
  return type <= 2;
}

// False: no picture of this size can be decoded.
bool read_size(zelvo::BitReader& reader, AVCDEC_SPS& sps, PictureSize& size) {
  // 64 bits, because a code can be as large as 2^32 - 2 or more and adding 1 or doubling must not
  // wrap.
  const uint64_t mbs_wide = uint64_t{reader.ReadUe()} + 1;
  uint64_t mbs_high = uint64_t{reader.ReadUe()} + 1;
  sps.frame_mbs_only_flag = reader.Flag();
  if (!sps.frame_mbs_only_flag) {
    reader.Skip(1);  // mb_adaptive_frame_field_flag: frame pictures of such streams are refused anyway
    // Streams that may hold fields count their height in pairs of macroblock rows: 34 units become
    // 68 rows, 1088 samples.
    mbs_high *= 2;
  }
  if (mbs_wide > kMaxSide / 16 || mbs_high > kMaxSide / 16 || mbs_wide * mbs_high > kMaxMacroblocks) return false;
  size = {static_cast<uint32_t>(mbs_wide * 16), static_cast<uint32_t>(mbs_high * 16)};

  sps.direct_8x8_inference_flag = reader.Flag();
  sps.frame_cropping_flag = reader.Flag();
  if (!sps.frame_cropping_flag) return true;
  uint32_t offset[4];
  for (uint32_t& o : offset) o = reader.ReadUe();
  // Crop offsets count in steps of 2 columns, and of 2 rows or, with fields, 4. A bottom offset of
  // 4 in a frame-only stream cuts 8 rows, so 1088 becomes 1080.
  const uint64_t row_unit = sps.frame_mbs_only_flag ? 2 : 4;
  // Something must remain visible on both axes. This also keeps each offset small enough for the
  // 16-bit fields below.
  if (2 * (uint64_t{offset[0]} + offset[1]) >= size.width) return false;
  if (row_unit * (uint64_t{offset[2]} + offset[3]) >= size.height) return false;
  sps.frame_crop_left_offset = static_cast<uint16_t>(offset[0]);
  sps.frame_crop_right_offset = static_cast<uint16_t>(offset[1]);
  sps.frame_crop_top_offset = static_cast<uint16_t>(offset[2]);
  sps.frame_crop_bottom_offset = static_cast<uint16_t>(offset[3]);
  return true;
}

// Everything before the VUI. 0: an unsupported variant of a High profile.
uint32_t read_sps(zelvo::BitReader& reader, AVCDEC_SPS& sps, PictureSize& size) {
  const uint32_t result = read_profile(reader, sps);
  if (result != kCodecOk) return result;
  const uint32_t log2_frame_num = reader.ReadUe();
  sps.log2_max_frame_num = static_cast<uint8_t>(log2_frame_num + 4);
  if (log2_frame_num > kMaxLog2Minus4 || !read_order_count(reader, sps)) return kCodecDamagedData;
  const uint32_t refs = reader.ReadUe();
  if (refs > kAvcMaxRefs) return kCodecUnsupported;
  sps.max_num_ref_frames = static_cast<uint8_t>(refs);
  sps.gaps_in_frame_num_value_allowed_flag = reader.Flag();
  // Running out of data is asked about only here, at the end; values that size a loop or a table
  // have had their own checks before.
  if (!read_size(reader, sps, size) || !reader.Ok()) return kCodecDamagedData;
  return kCodecOk;
}

// The count is coded less one, hence <=. Asking Ok() on each round ends the loop early when a
// damaged count is huge and the data has run out.
void skip_hrd(zelvo::BitReader& reader) {
  const uint32_t count = reader.ReadUe();
  reader.Skip(8);
  for (uint32_t i = 0; i <= count && reader.Ok(); ++i) {
    reader.ReadUe();
    reader.ReadUe();
    reader.Skip(1);
  }
  reader.Skip(20);
}

// The VUI: its colours, and max_num_reorder_frames + 1, 0 when it isn't there.
void read_vui(zelvo::BitReader& reader, Colours& colours, uint32_t& reorder) {
  if (!reader.Flag()) return;
  colours = zelvo::ReadVuiColours(reader);
  if (reader.Flag()) {  // chroma location
    reader.ReadUe();
    reader.ReadUe();
  }
  // Two 32-bit values and a flag.
  if (reader.Flag()) reader.Skip(65);  // timing
  const bool nal_hrd = reader.Flag();
  if (nal_hrd) skip_hrd(reader);
  const bool vcl_hrd = reader.Flag();
  if (vcl_hrd) skip_hrd(reader);
  // The low delay flag is there only when at least one of the two HRD blocks is.
  if (nal_hrd || vcl_hrd) reader.Skip(1);
  reader.Skip(1);  // pic_struct_present_flag
  if (!reader.Flag()) return;
  reader.Skip(1);
  for (int i = 0; i < 4; ++i) reader.ReadUe();
  const uint32_t frames = reader.ReadUe();
  // Written only when everything up to here could be read, so the caller's 0 also stands for a VUI
  // that breaks off.
  if (reader.Ok() && frames <= kAvcMaxRefs) reorder = frames + 1;
}

bool read_pps(zelvo::BitReader& reader, uint64_t total_bits, AVCDEC_PPS& pps) {
  pps.entropy_coding_mode_flag = reader.Flag();
  pps.bottom_field_pic_order_in_frame_present_flag = reader.Flag();
  if (reader.ReadUe() != 0) return false;  // slice groups
  for (uint8_t& count : pps.num_ref_idx_default_active) {
    const uint32_t minus1 = reader.ReadUe();
    // Tested before 1 is added, so the largest code can't wrap round to 0.
    if (minus1 >= kAvcListSize) return false;
    count = static_cast<uint8_t>(minus1 + 1);
  }
  pps.weighted_pred_flag = reader.Flag();
  pps.weighted_bipred_idc = static_cast<uint8_t>(reader.Read(2));
  // Added in 64 bits, so an extreme code can't overflow before the range check further down.
  const int64_t init_qp = int64_t{26} + reader.ReadSe();
  reader.ReadSe();  // pic_init_qs
  const int32_t offset = reader.ReadSe();
  // Without the optional tail, Cr uses the same offset as Cb.
  int32_t second_offset = offset;
  pps.deblocking_filter_control_present_flag = reader.Flag();
  pps.constrained_intra_pred_flag = reader.Flag();
  pps.redundant_pic_cnt_present_flag = reader.Flag();
  // The tail has no flag of its own: it is there if bits remain before the stop bit, which
  // total_bits leaves out. Both counts start behind the NAL header.
  if (reader.Position() < total_bits) {
    pps.transform_8x8_mode_flag = reader.Flag();
    pps.pic_scaling_matrix_present_flag = reader.Flag();
    // Six lists for 4x4 blocks, and two more for 8x8 blocks when that transform is on.
    if (pps.pic_scaling_matrix_present_flag)
      AVCDEC_decode_scaling_mtx(reader, pps, pps.transform_8x8_mode_flag ? 8 : 6);
    second_offset = reader.ReadSe();
  }
  const auto valid_offset = [](int32_t o) { return o >= -51 && o <= 51; };
  if (!reader.Ok() || pps.weighted_bipred_idc == 3 || init_qp < 0 || init_qp > 51 || !valid_offset(offset) ||
      !valid_offset(second_offset))
    return false;
  // Narrowed only after the checks, so no value loses bits.
  pps.pic_init_qp = static_cast<int8_t>(init_qp);
  pps.chroma_qp_index_offset = static_cast<int8_t>(offset);
  pps.second_chroma_qp_index_offset = static_cast<int8_t>(second_offset);
  return true;
}

template <class Set>
const Set* find(const Set* table, int32_t count, uint32_t Set::*id, uint32_t wanted) {
  const Set* end = table + count;
  const Set* found = std::find_if(table, end, [&](const Set& set) { return set.*id == wanted; });
  return found == end ? nullptr : found;
}

// In the place of the set with the same id, or else of the oldest.
template <class Set>
void store(Set (&table)[16], int32_t& count, int32_t& next, uint32_t Set::*id, const Set& set) {
  // A set that replaces its namesake leaves next and count alone, so the order of age among the
  // slots isn't disturbed.
  if (const Set* same = find(table, count, id, set.*id)) {
    table[same - table] = set;
    return;
  }
  // The table fills as a ring: the 17th different id overwrites slot 0, while count stays at 16.
  table[next] = set;
  next = (next + 1) % 16;
  count = std::min(count + 1, 16);
}

}  // namespace

void AVCDEC_update_handle_sps(AVCDEC_CONTEXT* ctx) {
  AVCDEC_SPS sps = {};
  PictureSize size;
  // read_sps stands first because the other tests use what it fills in. The size must equal the
  // context's, whose buffers were laid out for it.
  sps.is_refused = read_sps(ctx->bits.reader, sps, size) != kCodecOk || sps.max_num_ref_frames > ctx->max_refs ||
                   size.width != static_cast<uint32_t>(ctx->width) || size.height != static_cast<uint32_t>(ctx->height);
  AVCDEC_PARAMETER_SETS& sets = ctx->params;
  store(sets.sps_table, sets.sps_count, sets.sps_next, &AVCDEC_SPS::sps_id, sps);
}

void AVCDEC_update_handle_pps(AVCDEC_CONTEXT* ctx) {
  AVCDEC_PARAMETER_SETS& sets = ctx->params;
  AVCDEC_PPS pps = {};
  pps.pps_id = ctx->bits.reader.ReadUe();
  pps.sps_id = ctx->bits.reader.ReadUe();
  pps.is_refused = !read_pps(ctx->bits.reader, ctx->bits.total_bits, pps);
  // A refused set is stored as well, so it takes the place of an older one with the same id and
  // that one can't be used by mistake.
  store(sets.pps_table, sets.pps_count, sets.pps_next, &AVCDEC_PPS::pps_id, pps);
}

// The pointer leads into the table itself, so a set stored later in the same slot changes what it
// shows. Null when the id isn't there.
const AVCDEC_SPS* AVCDEC_find_sps(const AVCDEC_PARAMETER_SETS* sets, uint32_t id) {
  return find(sets->sps_table, sets->sps_count, &AVCDEC_SPS::sps_id, id);
}

const AVCDEC_PPS* AVCDEC_find_pps(const AVCDEC_PARAMETER_SETS* sets, uint32_t id) {
  return find(sets->pps_table, sets->pps_count, &AVCDEC_PPS::pps_id, id);
}

int32_t AVCDEC_interpret_sps(const uint8_t* data, uint32_t length, _VEK_VIDEO_INFORMATION_STRU* info) {
  // The longest set before its VUI, with every list and offset at its longest code, is shorter.
  std::array<uint8_t, 8192> payload;
  // Works on a copy, which leaves the caller's bytes as they are. Input beyond the size of payload
  // is ignored.
  const size_t size = zelvo::RemoveEmulation({data, std::min<size_t>(length, payload.size())}, payload.data());
  zelvo::BitReader reader(payload.data(), size);
  reader.Skip(8);  // NAL header

  uint32_t* word = info->extension;
  // Cleared before parsing, so these and the colours are defined even when the set is refused; the
  // other fields are written only after read_sps succeeds.
  word[9] = 0;
  word[10] = 0;
  info->colours = {};
  AVCDEC_SPS sps = {};
  PictureSize picture;
  const uint32_t result = read_sps(reader, sps, picture);
  if (result != kCodecOk) return static_cast<int32_t>(result);
  const uint32_t row_unit = sps.frame_mbs_only_flag ? 2 : 4;
  info->width = picture.width;
  info->height = picture.height;
  word[0] = !sps.frame_mbs_only_flag;
  word[1] = sps.profile_idc;
  word[2] = sps.level_idc;
  word[3] = sps.log2_max_frame_num;
  word[4] = sps.max_num_ref_frames;
  word[5] = 2u * sps.frame_crop_left_offset;
  word[6] = 2u * sps.frame_crop_right_offset;
  word[7] = row_unit * sps.frame_crop_top_offset;
  word[8] = row_unit * sps.frame_crop_bottom_offset;
  // Size and crops are already filled in at this point, while the colours and word[10] keep their
  // cleared values.
  if (sps.frame_crop_left_offset != 0) return static_cast<int32_t>(kCodecUnsupported);
  // A damaged VUI doesn't fail the call, since the set before it has been read in full.
  read_vui(reader, info->colours, word[10]);
  word[9] = info->colours.full_range;
  return kCodecOk;
}
