#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "codecs/h264_private/h264.h"
#include "codecs/h264_private/h264_kernels.h"
#include "common/BitReader.h"

// The decoder's state, and the steps of decoding that its files share.
//
// A picture, or a field, is decoded into a spare frame with borders, which then changes places with a reference. Row by
// row, while it is in the cache, it is filtered, extended and copied to the caller.

using H264Planes = _VEK_VIDEO_DECODER_PICTURE_PLANES;

enum H264Kind : int32_t { kH264P, kH264B, kH264I };
enum H264Syntax : uint32_t { kH264Jm20 = 20, kH264Jm90 = 90 };
enum H264Direction { kH264Forward, kH264Backward, kH264Both };

enum H264Flag : uint32_t {
  kH264Flag6Tap = 1 << 0,
  kH264FlagBicubic = 1 << 1,
  kH264FlagStandardScales = 1 << 2,
  kH264FlagTransform8x8 = 1 << 3,
  kH264FlagJm90 = 1 << 4,
  kH264FlagInterlaced = 1 << 5,
  kH264FlagEFrame = 1 << 6,
  kH264FlagSingleField = 1 << 7,
};

// Every other mode up to 7 is the JM6.1e filter with its own tables.
enum H264DeblockMode : int32_t { kH264DeblockJm20, kH264DeblockJm20Tables, kH264DeblockJm61e, kH264DeblockNone = 7 };

struct H264_PICTURE_HEADER {
  uint16_t type;
  uint16_t key_word;  // at most 7 in an I picture
  uint32_t first_field_length;
  uint32_t flags;
  int8_t qp;
  int8_t deblock_mode;
  std::span<const uint8_t> payload;
};

// Types 1 to 5 all have one vector a direction.
enum H264MbType : uint16_t { kH264MbSkipOrDirect = 0, kH264MbInter = 1, kH264MbIntra4x4 = 9, kH264MbIntra16x16 = 10 };

struct H264DEC_MB {
  uint16_t type;
  uint16_t mask;  // bit 4 * row + column: the luma 4x4 block has levels

  bool intra() const { return type >= kH264MbIntra4x4; }
};

struct alignas(4) H264DEC_MV {
  int16_t x, y;

  bool zero() const { return (x | y) == 0; }
};

// For each macroblock a vector, and 0 where it is in use or -1.
struct H264DEC_MOTION {
  H264DEC_MV* mv;
  int8_t* ref;
};

constexpr int kH264Border = 32;  // bytes beside the rows of both planes, rows above and below luma; chroma has half

// Pointers to the first samples inside the borders.
struct H264DEC_FRAME {
  uint8_t* luma;
  uint8_t* chroma;
  bool written;
};

// The first samples of a macroblock row.
struct H264DEC_ROW {
  uint8_t* luma;
  uint8_t* chroma;
};

// A frame to predict from. One that was never written is a single row of zeros with a stride of 0.
struct H264DEC_REFERENCE {
  const uint8_t* luma;
  const uint8_t* chroma;
  int stride;
};

// What one field parity keeps from picture to picture.
struct H264DEC_REF_DATA {
  H264DEC_FRAME forward;
  H264DEC_FRAME backward;
  H264DEC_MOTION motion;  // of the last P picture
  bool motion_written;
  uint8_t* noise_picture;
  uint16_t* noise_map;
};

enum H264MbResult { kH264MbDamaged = -1, kH264MbCopied, kH264MbSkippedB, kH264MbCoded };

// Zeros at the end of a picture that may be left out.
constexpr unsigned kH264MissingBits = 7;

struct H264DEC_INSTANCE;

struct H264DEC_syntax_funcs {
  H264MbResult (*read_macroblock)(H264DEC_INSTANCE& d);
  H264Interpolation luma_prediction;
  H264DeblockFn deblock;  // null: the picture isn't filtered
};

// Intra modes and counts of levels lie in lines of one byte a 4x4 block, as wide as the picture, with a column for what
// is left of it. The first line of each set is the last one of the macroblock row above.
constexpr int kH264ModeLines = 5;
constexpr int kH264CountLines = 5 + 3 + 3;  // Y, Cb, Cr

struct alignas(64) H264DEC_INSTANCE {
  // Luma, then Cb and Cr; zero between macroblocks.
  alignas(64) int16_t coef[384];
  int16_t luma_dc[16];

  // The macroblock.
  int32_t mb_x, mb_y, mb_number;
  H264DEC_ROW row;
  H264DEC_MB* mb;
  int32_t cbp;
  H264Direction direction;
  int32_t intra16x16_mode, chroma_intra_mode;
  int32_t skip_counter;  // -1: a new run is read next
  int32_t still_run;     // macroblocks before this one without motion and levels, not yet written
  zelvo::BitReader bits;

  // The picture or field.
  H264Kind kind;
  int32_t qp;
  uint32_t flags;
  int32_t deblock_mode;
  int32_t field_index;
  int32_t chroma_vertical_offset;
  int32_t direct_scale;
  bool conceals;  // the picture is finished behind damage, to serve as a reference
  H264DEC_syntax_funcs syntax_funcs;
  H264DEC_REF_DATA* ref;
  H264DEC_REFERENCE forward, backward;
  const int16_t* luma_scale;
  const int16_t* chroma_scale;
  int16_t scale8x8[32];
  H264EdgeParam edge_params[3];

  // From picture to picture.
  H264Syntax syntax_version;
  bool single_field;
  bool e_frame_mode;
  uint32_t e_frame_state;  // 1: this picture is to be kept; 2: the one before was
  int64_t td;
  uint32_t b_index;
  int32_t reference_poc;
  H264Kind output_kinds[4];  // the last picture of the group before, then those of this one
  bool noise_started;
  int32_t watermark_count;

  // Settings.
  int32_t b_decode_count;
  bool b_deblock, de_noise, set_interlace, detect_watermark;

  // Fixed at creation. height is that of a field, and then not always a multiple of 16.
  int32_t width, height, display_height;
  int32_t mb_width, mb_height;
  int32_t stride, line_pitch;
  uint32_t interlace;
  H264DEC_simd_funcs kernels;
  H264DEC_REF_DATA ref_data[2];
  H264DEC_FRAME current;
  uint8_t* zero_row;
  uint8_t* chroma_row;
  H264DEC_MB* records;
  int8_t* mode_lines;
  uint8_t* count_lines;
  H264DEC_MOTION b_motion[2];  // by direction
  H264DEC_MV* direct_mv[2];    // JM2.0 keeps these apart
  uint8_t* watermark;
  int32_t watermark_size;

  int parities() const { return interlace ? 2 : 1; }
  size_t mb_count() const { return static_cast<size_t>(mb_width) * static_cast<size_t>(mb_height); }
  H264DEC_ROW row_of_current(ptrdiff_t y) const {
    return {current.luma + 16 * y * stride, current.chroma + 8 * y * stride};
  }
  // Of the macroblock's first 4x4 block.
  int8_t* modes() const { return mode_lines + line_pitch + 4 * mb_x; }
};

class Carver;

// h264_memory.cpp
void H264_init_buffers(H264DEC_INSTANCE& d, Carver& carver);
H264DEC_REFERENCE H264_reference(const H264DEC_INSTANCE& d, const H264DEC_FRAME& frame);
// Before the first P picture every macroblock counts as skipped.
void H264_ensure_motion(const H264DEC_INSTANCE& d, H264DEC_REF_DATA& ref);
void H264_reflush_ref_buf(H264DEC_REF_DATA& ref);
// Extends a final macroblock row of the current frame into the borders, the last one down to their end.
void H264_extend_row(H264DEC_INSTANCE& d, int row);
// Makes the current frame the newest reference.
void H264_copy2fb(H264DEC_INSTANCE& d);

// h264_output.cpp: a final macroblock row, the last one with what is below it, to one half of the caller's planes.
void H264_GetDisplayFrame(const H264DEC_INSTANCE& d, const H264Planes& planes, int half, int mb_row, H264DEC_ROW from);
// The second half from the means of the current frame's rows.
void H264_GetBottom(const H264DEC_INSTANCE& d, const H264Planes& planes);
// Rows of the caller's plane of so many rows that one half has.
struct H264Half {
  int first, rows;
};
H264Half H264_half_of(const H264DEC_INSTANCE& d, int plane_rows, int half);

// h264_picture.cpp
bool H264_DecodeOneFrame(H264DEC_INSTANCE& d, const H264_PICTURE_HEADER& header, const H264Planes& planes);

// h264_scales.cpp. False: the quantiser is out of range.
bool H264_init_dequant_coeff(H264DEC_INSTANCE& d);
extern const uint8_t H264_QP_SCALE_CR_JM20[40];

// h264_jm20.cpp, h264_jm20_residual.cpp
H264MbResult H264_JM20_read_one_macroblock(H264DEC_INSTANCE& d);
void H264_JM20_read_residual(H264DEC_INSTANCE& d);

// h264_jm90.cpp, h264_jm90_residual.cpp
bool H264_JM90_SliceHeader(H264DEC_INSTANCE& d);
H264MbResult H264_JM90_read_one_macroblock(H264DEC_INSTANCE& d);
bool H264_JM90_readCoeffsFromNAL(H264DEC_INSTANCE& d);
void H264_reset_nz_coeff(H264DEC_INSTANCE& d);

// h264_mb_loop.cpp: the macroblock row mb_y. Behind damage, which makes the answer false, the row goes on as a copy of
// the reference.
bool H264_decode_row(H264DEC_INSTANCE& d, bool intact);
// Makes a set of lines ready for that row, which has so many blocks to the side of a macroblock.
void H264_next_lines(const H264DEC_INSTANCE& d, void* above, int blocks, int outside, int unset);

// h264_intra.cpp: the luma with its residual, and the prediction of chroma.
void H264_recon_intra_macroblock(H264DEC_INSTANCE& d, uint8_t* luma, uint8_t* chroma);

// h264_deblock.cpp
void H264_init_deblock(H264DEC_INSTANCE& d);
void H264_deblock_row(H264DEC_INSTANCE& d, int row);

// h264_denoise.cpp
void H264_FilterDUzizTemporalDeNoise(H264DEC_INSTANCE& d, std::span<const H264Planes> pictures, bool intra_group);
