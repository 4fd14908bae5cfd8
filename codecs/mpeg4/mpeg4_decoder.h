#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "codecs/mpeg4/mpeg4.h"
#include "codecs/mpeg4/mpeg4_kernels.h"
#include "codecs/support/bit_window.h"
#include "common/BitReader.h"

using MP4DEC_BITREADER = zelvo::BitReader;
using MP4DEC_PLANES = _VEK_VIDEO_DECODER_PICTURE_PLANES;

// Around the luma plane; around chroma it is half as wide.
constexpr int kMpeg4Border = 16;

// The first samples inside the borders.
struct MP4DEC_IMAGE {
  uint8_t* y;
  uint8_t* u;
  uint8_t* v;
};

enum MP4DEC_CODING_TYPE : uint32_t { kMpeg4IVop, kMpeg4PVop, kMpeg4BVop, kMpeg4SVop };

// mb_type of I- and P-VOPs.
enum MP4DEC_MODE : uint8_t {
  kMpeg4Inter,
  kMpeg4InterQ,
  kMpeg4Inter4V,
  kMpeg4Intra,
  kMpeg4IntraQ,
  kMpeg4NotCoded = 16,
};

struct alignas(8) MP4DEC_MB_INFO {
  MP4DEC_MODE mode;
  uint8_t quant;
  uint8_t cbp;  // bit 5: the first luma block
  bool field_dct;
  bool field_pred;
  uint8_t field_ref[2];  // whence the top and the bottom field are predicted: 0 top, 1 bottom
  uint8_t unused;        // so that a record is filled by one store

  bool intra() const { return mode == kMpeg4Intra || mode == kMpeg4IntraQ; }
};

// In half or quarter samples of the frame, also for a field.
struct alignas(4) MP4DEC_VECTOR {
  int16_t x;
  int16_t y;

  bool operator==(const MP4DEC_VECTOR&) const = default;
};

// One for each luma block; with field prediction twice that of the top field, then twice that of the bottom field.
using MP4DEC_VECTORS = std::array<MP4DEC_VECTOR, 4>;

// What an intra block leaves for its neighbours to predict from.
struct MP4DEC_ACDC_ENTRY {
  int16_t dc;      // scaled
  int16_t row[7];  // levels
  int16_t column[7];
};

struct MP4DEC_MATRICES {
  uint16_t intra[64];
  uint16_t inter[64];
};

// In ticks, the bases in seconds. Part of the exported reference picture.
struct MP4DEC_TIMES {
  uint64_t time;
  uint64_t time_base;       // of the newest I- or P-VOP
  uint64_t prev_time_base;  // of the one before it, from which B-VOPs count
  uint64_t last_ip_time;
  int32_t time_pp;  // between those two
  int32_t time_bp;  // from the older of them to the B-VOP
  uint32_t time_inc_resolution;
  uint32_t time_inc_bits;
};
static_assert(sizeof(MP4DEC_TIMES) == 48);

struct MP4DEC_WATERMARK {
  uint8_t* buf;
  uint32_t capacity;
  uint32_t length;  // by the record's head, with it; 0: not known, or there is no record
  uint32_t byte_pos;
  uint32_t bit_pos;
  uint8_t pending;
  bool broken;  // this I-VOP has lost macroblocks
  uint32_t enable;
};

// Reads and dequantises count blocks that follow each other. False: damaged.
using MP4DEC_INTER_BLOCK_VLD = bool (*)(BitWindow& bits, int16_t* blocks, int count, int scan, int quant,
                                        const uint16_t* matrix);

enum MP4DEC_POSTPROC : uint32_t { kMpeg4DeblockLuma = 4, kMpeg4DeblockChroma = 8, kMpeg4Dering = 16 };

struct MP4DEC_DECODER {
  alignas(64) int16_t blocks[6 * 64];  // all zero between macroblocks
  MP4DEC_KERNELS kernels;
  std::span<const uint8_t> unit;  // behind its start code
  MP4DEC_BITREADER bs;            // for its headers

  int width, height;
  int aligned_width, aligned_height;
  int mb_width, mb_height;
  ptrdiff_t edged_width;  // the luma stride, twice that of chroma
  int edged_height;

  // The video object layer.
  bool has_layer;
  bool interlaced;
  bool quarter_sample;
  uint32_t quant_precision;
  MP4DEC_MATRICES quant_matrices;
  MP4DEC_DEQUANT_INTRA dequant_intra;
  MP4DEC_INTER_BLOCK_VLD inter_block_vld;

  // The VOP and its newest video packet.
  MP4DEC_TIMES times;
  int32_t frame_ticks;  // the smallest time_bp so far, which stands for the length of a frame; 0: none yet
  MP4DEC_CODING_TYPE coding_type;
  bool vop_coded;
  bool top_field_first;
  bool alternate_scan;
  int rounding_type;
  int intra_dc_threshold;
  int quant;
  int fcode_forward, fcode_backward;

  MP4DEC_IMAGE cur;
  MP4DEC_IMAGE last_ref;  // the newest I- or P-picture
  MP4DEC_IMAGE prev_ref;  // the one before it
  MP4DEC_IMAGE post;      // what is filtered for output; scratch while a VOP is decoded
  int written_refs;       // 1: last_ref, 2: both; the others' memory was never touched
  bool has_colocated;     // prev_mb_info and prev_mvs were written

  MP4DEC_MB_INFO *mb_info, *prev_mb_info;
  MP4DEC_VECTORS *mvs, *prev_mvs;
  std::array<MP4DEC_ACDC_ENTRY, 6>*acdc_row, *acdc_prev_row;

  uint32_t postproc_flags;
  uint32_t b_count;  // twice the B-VOPs since the newest reference
  uint32_t b_decode_mask;
  MP4DEC_WATERMARK wm;

  int macroblocks() const { return mb_width * mb_height; }
};

// mpeg4_memory.cpp
uint32_t MP4DEC_memory_size(int width, int height);
// Null if the block is too small.
MP4DEC_DECODER* MP4DEC_decoder_create(void* memory, size_t size, int width, int height);

// mpeg4_driver.cpp
uint32_t MP4DEC_decode_one_frame(MP4DEC_DECODER& dec, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU& frame);
uint32_t MP4DEC_decode_rawstream(MP4DEC_DECODER& dec, std::span<const MP4DEC_DATA> units, int mode,
                                 uint8_t* const planes[9]);
uint32_t MP4DEC_execute_decode_frames(MP4DEC_DECODER& dec, const MP4DEC_DATA* buffers, int mode,
                                      uint8_t* const planes[9]);

// mpeg4_picture.cpp. A band is a row of macroblocks, given by its first samples.
MP4DEC_IMAGE MP4DEC_band_of(const MP4DEC_DECODER& dec, const MP4DEC_IMAGE& picture, int row);
void MP4DEC_copy_band(const MP4DEC_DECODER& dec, const MP4DEC_IMAGE& to, const MP4DEC_IMAGE& from);
// The borders beside the band, and above or below it where the picture ends.
void MP4DEC_image_setedges(const MP4DEC_DECODER& dec, const MP4DEC_IMAGE& band, int row);
void MP4DEC_image_output(const MP4DEC_DECODER& dec, const MP4DEC_IMAGE& band, int row, const MP4DEC_PLANES& planes);
// Clears those of the newest count references that were never written.
void MP4DEC_need_references(MP4DEC_DECODER& dec, int count);
// The three planes with their borders and the spare bytes behind them.
std::array<size_t, 3> MP4DEC_plane_sizes(const MP4DEC_DECODER& dec);
std::array<std::span<uint8_t>, 3> MP4DEC_whole_planes(const MP4DEC_DECODER& dec, const MP4DEC_IMAGE& picture);

// mpeg4_deblock.cpp
void MP4DEC_image_postproc(const MP4DEC_KERNELS& kernels, const MP4DEC_IMAGE& picture, ptrdiff_t stride, int mb_width,
                           int mb_height, uint32_t flags, int quant);

// mpeg4_watermark.cpp
void MP4DEC_restart_watermark(MP4DEC_WATERMARK& wm);
void MP4DEC_gather_watermark(MP4DEC_WATERMARK& wm, int cb_level, int cr_level);
