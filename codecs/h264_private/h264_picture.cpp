#include <cstring>

#include "codecs/h264_private/h264_decoder.h"

namespace {

constexpr uint16_t kPictureI = 0x1003, kPictureP = 0x1004, kPictureB = 0x1005;

enum Outcome { kRejected, kDamaged, kDecoded };

// What a rejected header has set by then stays set.
bool H264_PictureHeader(H264DEC_INSTANCE& d, const H264_PICTURE_HEADER& header) {
  d.qp = header.qp;
  d.flags = header.flags;
  d.deblock_mode = header.deblock_mode;
  if (d.deblock_mode > kH264DeblockNone) return false;
  const bool e_frame = d.flags & kH264FlagEFrame;
  switch (header.type) {
    case kPictureI:
      d.kind = kH264I;
      if (header.key_word > 7) return false;
      d.syntax_version = d.flags & kH264FlagJm90 ? kH264Jm90 : kH264Jm20;
      d.e_frame_mode = e_frame;
      if (e_frame) d.e_frame_state = 1;
      break;
    case kPictureP:
      d.kind = kH264P;
      if (d.e_frame_mode && e_frame) {
        // Two marked pictures in a row end the scheme.
        d.e_frame_mode = d.e_frame_state != 2;
        d.e_frame_state = d.e_frame_mode ? 1 : 0;
      }
      break;
    case kPictureB:
      d.kind = kH264B;
      break;
    default:
      return false;
  }
  if ((d.interlace != 0) != ((d.flags & kH264FlagInterlaced) != 0)) return false;
  if (d.kind == kH264I && !d.set_interlace) d.single_field = false;
  if (d.interlace && (d.flags & kH264FlagSingleField)) d.single_field = true;
  return true;
}

void clear(const H264DEC_INSTANCE& d, H264DEC_MV* vectors) {
  std::memset(vectors, 0, d.mb_count() * sizeof *vectors);
}

void clear(const H264DEC_INSTANCE& d, const H264DEC_MOTION& motion) {
  clear(d, motion.mv);
  std::memset(motion.ref, -1, d.mb_count());
}

void H264_init_functions(H264DEC_INSTANCE& d) {
  d.syntax_funcs.read_macroblock =
      d.syntax_version == kH264Jm20 ? H264_JM20_read_one_macroblock : H264_JM90_read_one_macroblock;
  d.syntax_funcs.luma_prediction = d.flags & kH264FlagBicubic ? d.kernels.H264_luma_prediction_bicubic
                                   : d.flags & kH264Flag6Tap  ? d.kernels.H264_luma_prediction_6tap
                                                              : d.kernels.H264_luma_prediction_2tap;
  H264_init_deblock(d);
}

// from_other_field: the second field of an I picture, which is predicted from the first.
bool init_frame(H264DEC_INSTANCE& d, bool from_other_field) {
  if (!H264_init_dequant_coeff(d)) return false;
  d.ref = &d.ref_data[d.field_index];
  if (d.kind == kH264B) {
    H264_ensure_motion(d, *d.ref);
    for (const H264DEC_MOTION& motion : d.b_motion) clear(d, motion);
    for (H264DEC_MV* vectors : d.direct_mv) clear(d, vectors);
    if (d.field_index == 0) ++d.b_index;
  } else if (d.kind == kH264P) {
    clear(d, d.ref->motion);
    d.ref->motion_written = true;
    d.b_index = 0;
    // An E-frame is predicted from the kept picture.
    if (d.e_frame_state == 1 && !from_other_field) H264_reflush_ref_buf(*d.ref);
  }
  d.forward = H264_reference(d, d.ref->forward);
  d.backward = H264_reference(d, from_other_field ? d.ref_data[0].backward : d.ref->backward);
  if (d.syntax_version == kH264Jm20) d.chroma_intra_mode = d.chroma_vertical_offset = 0;
  H264_init_functions(d);
  return true;
}

// Of a picture that only the caller gets to see, every row is decoded in the same place, which stays in the cache.
bool decode_in_one_row(H264DEC_INSTANCE& d, const H264Planes& planes, int half) {
  d.row = d.row_of_current(0);
  const auto width = static_cast<size_t>(d.width);
  for (d.mb_y = 0; d.mb_y < d.mb_height; ++d.mb_y) {
    if (!H264_decode_row(d, true)) return false;
    H264_GetDisplayFrame(d, planes, half, d.mb_y, d.row);
    std::memcpy(d.row.luma - d.stride, d.row.luma + 15 * d.stride, width);
    std::memcpy(d.row.chroma - d.stride, d.row.chroma + 7 * d.stride, width);
  }
  return true;
}

// Intra prediction wants the row above unfiltered, so the filter runs one row late; and since it changes the end of
// the row above, a row is final one row later still.
bool decode_in_frame(H264DEC_INSTANCE& d, const H264Planes& planes, int half) {
  const int lag = d.syntax_funcs.deblock ? 2 : 0;
  bool intact = true;
  for (int row = 0; row < d.mb_height + lag; ++row) {
    if (row < d.mb_height) {
      d.mb_y = row;
      d.row = d.row_of_current(row);
      intact = H264_decode_row(d, intact);
      if (!intact && !d.conceals) return false;
    }
    if (lag && row >= 1 && row <= d.mb_height) H264_deblock_row(d, row - 1);
    const int done = row - lag;
    if (done < 0) continue;
    H264_extend_row(d, done);
    if (intact) H264_GetDisplayFrame(d, planes, half, done, d.row_of_current(done));
  }
  return intact;
}

bool H264_decode_slice(H264DEC_INSTANCE& d, const H264Planes& planes) {
  std::memset(d.coef, 0, sizeof d.coef);
  d.skip_counter = -1;
  if (d.single_field && !d.set_interlace) {
    if (!decode_in_frame(d, planes, 0)) return false;
    H264_GetBottom(d, planes);
    return true;
  }
  // Fields that end in half a macroblock are filled up by the frame's extension.
  const bool in_one_row = d.kind == kH264B && !d.syntax_funcs.deblock && d.height % 16 == 0;
  return in_one_row ? decode_in_one_row(d, planes, d.field_index) : decode_in_frame(d, planes, d.field_index);
}

// A picture, or one of its fields. first_index: the field that is decoded already, or -1.
Outcome H264_DecodeFrame(H264DEC_INSTANCE& d, std::span<const uint8_t> data, const H264Planes& planes, bool key,
                         int first_index) {
  d.bits = zelvo::BitReader(data);
  d.field_index = first_index < 0 ? 0 : 1;
  if (d.syntax_version == kH264Jm90 && !H264_JM90_SliceHeader(d)) return kRejected;
  if (d.field_index == first_index) return kRejected;
  const bool from_other_field = key && d.field_index == 1;
  if (from_other_field) d.kind = kH264P;
  if (!init_frame(d, from_other_field)) return kRejected;

  // A scrap of a first picture isn't worth the memory and time that the size it claims would cost.
  const bool scrap = d.backward.stride == 0 && 8 * data.size() < d.mb_count();
  d.conceals = d.kind != kH264B && !scrap;
  const bool intact = H264_decode_slice(d, planes);
  d.current.written = intact || d.conceals;
  if (d.kind != kH264B) H264_copy2fb(d);
  return intact ? kDecoded : kDamaged;
}

}  // namespace

bool H264_DecodeOneFrame(H264DEC_INSTANCE& d, const H264_PICTURE_HEADER& header, const H264Planes& planes) {
  if (!H264_PictureHeader(d, header)) return false;
  const bool key = d.kind == kH264I;
  Outcome outcome = H264_DecodeFrame(d, header.payload, planes, key, -1);
  if (outcome == kDecoded && d.interlace && !d.single_field) {
    if (header.first_field_length >= header.payload.size()) return false;
    outcome = H264_DecodeFrame(d, header.payload.subspan(header.first_field_length), planes, key, d.field_index);
  }
  if (outcome == kDecoded || (outcome == kDamaged && d.kind != kH264B)) d.e_frame_state = d.e_frame_state == 1 ? 2 : 0;
  return outcome == kDecoded;
}
