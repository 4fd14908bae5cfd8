#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

#include "codecs/mpeg2/mpeg2.h"
#include "codecs/mpeg2/mpeg2_kernels.h"
#include "codecs/support/delivery.h"

// The state of a decoder, and the steps of decoding down to the slice.

namespace mpeg2 {

enum StartCode : uint8_t {
  kPictureStart = 0x00,
  kFirstSlice = 0x01,
  kLastSlice = 0xAF,
  kUserData = 0xB2,
  kSequenceHeader = 0xB3,
  kExtension = 0xB5,
  kSequenceEnd = 0xB7,
  kGroupStart = 0xB8,
};

enum PictureType : uint32_t { kIntraPicture = 1, kPredictedPicture = 2, kBidirectionalPicture = 3 };
enum PictureStructure : uint32_t { kTopField = 1, kBottomField = 2, kFramePicture = 3 };

// Which header was accepted last, as far as it matters to what may follow.
enum class Place {
  kBetweenPictures,  // slices are passed over
  kInSequenceHeaders,
  kAfterPictureHeader,
  kBeforeSlices,
};

// A start code and the bytes up to the next one, so that no damage makes a parser run over that.
struct Unit {
  uint8_t code;
  std::span<const uint8_t> payload;
  bool is_slice() const { return code >= kFirstSlice && code <= kLastSlice; }
};

// Y, Cb and Cr.
using Planes = std::array<uint8_t*, 3>;
using OutputPlanes = _VEK_VIDEO_DECODER_PICTURE_PLANES;

struct FrameStore {
  Planes planes = {};
  bool cleared = false;  // happens at its first use
};

}  // namespace mpeg2

// The data of one call, from its next start code on.
struct MP2DEC_BITSTREAM {
  MP2DEC_BITSTREAM() = default;
  MP2DEC_BITSTREAM(const uint8_t* data, int64_t length);
  std::optional<uint8_t> next_code() const;
  bool slice_follows() const { return next_code() && mpeg2::Unit{*next_code(), {}}.is_slice(); }

  std::span<const uint8_t> rest;
};

struct MP2DEC_CTX {
  MP2DEC_simd_funcs simd_funcs = {};
  MP2DEC_BITSTREAM bitstream;
  mpeg2::Place place = mpeg2::Place::kBetweenPictures;

  // Of every output picture; and rounded up to macroblocks.
  int width = 0;
  int height = 0;
  int coded_width = 0;
  int coded_height = 0;
  int store_height = 0;  // whole macroblocks in both fields
  int mb_width = 0;

  // The sequence
  int32_t refusal = 0;  // what its pictures are answered with, if it can't be decoded
  int mb_height = 0;
  uint8_t intra_quantiser_matrix[64] = {};  // in raster order
  uint8_t non_intra_quantiser_matrix[64] = {};

  // The picture
  uint32_t temporal_reference = 0;
  uint32_t picture_coding_type = 0;
  int f_code[2][2] = {};
  int intra_dc_precision = 0;
  uint32_t picture_structure = 0;
  bool top_field_first = false;
  bool frame_pred_frame_dct = false;
  bool concealment_motion_vectors = false;
  bool q_scale_type = false;
  bool intra_vlc_format = false;
  const uint8_t* scan = nullptr;
  int mb_count = 0;
  mpeg2::Planes cur_frame = {};  // one line down for a bottom field
  uint32_t quantiser_scale = 0;

  // Between pictures: a first field waits. Within one: it is the second field.
  bool second_field = false;
  struct {
    uint32_t structure, temporal_reference;
    bool bidirectional;
  } first_field = {};

  mpeg2::FrameStore fwd_ref_frame;
  mpeg2::FrameStore bwd_ref_frame;  // the newest I or P picture, also while it is decoded
  mpeg2::FrameStore b_frame;
  alignas(64) int16_t block_buf[6 * 64] = {};  // cleared between macroblocks

  // Receives the picture's lines while it is decoded, if not null.
  const mpeg2::OutputPlanes* out_frame = nullptr;
  int lines_out = 0;

  // Of MP2DEC_Decode
  uint32_t b_pic_count = 0;
  uint32_t b_decode_mask = 3;
  GroupDelivery delivery;

  uint32_t detect_watermark = 0;
  int32_t b_decode_num = 2;

  bool is_frame() const { return picture_structure == mpeg2::kFramePicture; }
  bool is_b() const { return picture_coding_type == mpeg2::kBidirectionalPicture; }
  bool is_p() const { return picture_coding_type == mpeg2::kPredictedPicture; }
  int parity() const { return picture_structure == mpeg2::kBottomField; }
  mpeg2::FrameStore& display_frame() { return is_b() ? b_frame : bwd_ref_frame; }
};

// mpeg2_interface.cpp
void MP2DEC_clear_at_first_use(const MP2DEC_CTX& ctx, mpeg2::FrameStore& store);

// mpeg2_headers.cpp
std::optional<mpeg2::Unit> MP2DEC_next_start_code(MP2DEC_BITSTREAM& stream);
void MP2DEC_default_sequence(MP2DEC_CTX& ctx);
// Any unit but a slice.
int32_t MP2DEC_parse_header(MP2DEC_CTX& ctx, const mpeg2::Unit& unit);

// mpeg2_slices.cpp
// The slices that come next in the stream, into the picture's store. False if one runs beyond the picture.
bool MP2DEC_decode_slices(MP2DEC_CTX& ctx);

// mpeg2_output.cpp
// Brings out_frame up to date above this line of the display frame; what lies below may still change.
void MP2DEC_output_lines(MP2DEC_CTX& ctx, int end);
void MP2DEC_get_display_frame(MP2DEC_CTX& ctx, const mpeg2::OutputPlanes& planes);
