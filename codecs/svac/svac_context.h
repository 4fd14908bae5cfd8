#pragma once

#include "codecs/svac/svac_kernels.h"
#include "codecs/svac/svac_macroblock.h"
#include "codecs/svac/svac_params.h"
#include "codecs/svac/svac_picture.h"

enum SvacSliceType : uint8_t { kSvacNoSlice, kSvacI, kSvacP, kSvacB };

struct SvacReference {
  SvacView view;
  int distance;    // from the current frame or field
  int reciprocal;  // 512 / distance
  bool usable;     // else a macroblock that uses it fails
  bool ready;      // usable, and readable with all its borders

  // For a macroblock that reads the rows before end_row.
  bool prepare(int end_row) const {
    if (ready) [[likely]]
      return true;
    if (usable) view.reach(end_row);
    return usable;
  }
};

// A frame or field of one layer of the picture being decoded.
struct SvacPart {
  SvacView view;  // without planes until a slice comes
  int mb_width;
  int mb_height;
  uint8_t* done;  // by macroblock
  int decoded;
  bool padded;
  SvacReference references[4];
  int reference_count;

  bool begun() const { return view.planes != nullptr; }
  bool complete() const { return begun() && decoded == mb_width * mb_height; }
};

struct SvacSlice {
  const SVACDEC_SEQUENCE_HDR* sequence;
  const SVACDEC_PPS_HDR* pps;
  SvacPart* part;
  int layer;
  bool field_picture;
  bool second_field;
  SvacSliceType type;
  bool inside;  // its first macroblock lies in the picture
  int first_x;
  int first_y;
  uint8_t region;      // 0: the background
  bool one_reference;  // no indexes are coded
  bool fixed_qp;
  int qp;
  int alpha_offset;
  int beta_offset;
};

// What one call has seen so far.
struct SvacAccessUnit {
  const SVACDEC_SEQUENCE_HDR* sequence;
  SvacPart parts[2][2];  // by layer and field
  bool layer_seen[2];
  bool faulty;
  bool backgrounds_coded;  // since an I slice, nothing is filled in
  SvacSliceType last_type;

  bool begun(int layer) const { return parts[layer][0].begun() || parts[layer][1].begun(); }
};

struct SVACDEC_CONTEXT {
  alignas(64) int32_t coefficients[64];  // these two are zero between blocks
  int16_t chroma_residual[128];

  SVACDEC_simd_funcs simd_funcs;
  int width;  // as the caller gave them
  int height;
  bool scalable;
  bool idr_seen;
  bool grey;  // the picture decoded last

  SVACDEC_PICTURE slots[3];  // the current picture, the latest reference, the one before
  SvacRing<SVACDEC_SEQUENCE_HDR> sequence_headers;
  SvacRing<SVACDEC_PPS_HDR> parameter_sets;
  SvacAccessUnit unit;

  // Two rows of macroblocks in turn, with a spare one at either end. A neighbour belongs to the slice when it has the
  // stamp of the slice's current row, or of the row before.
  SvacMacroblock* mb_rows[2];
  uint64_t stamp;
  // The last samples of the row of macroblocks above, from before the loop filter.
  uint8_t* luma_line;
  uint8_t* chroma_line;
  uint8_t* region_row;
  uint8_t* done[2];  // by layer
};

// The body of SVAC_DecodeOneFrame.
uint32_t SVACDEC_decode_raw(SVACDEC_CONTEXT& ctx, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU& record,
                            SVAC_SURVEILLANCE_INFO& surveillance);

SvacSliceType svac_slice_type(uint32_t code);
// Nothing for a faulty header. A good one begins its part of the picture and sets up the references.
std::optional<SvacSlice> SVACDEC_decode_slice_header(SVACDEC_CONTEXT& ctx, SVACDEC_BITSTREAM& bits, int unit_type);

// False when a macroblock failed; those before it stand.
bool svac_decode_vlc_slice(SVACDEC_CONTEXT& ctx, const SvacSlice& slice, const SVACDEC_BITSTREAM& bits);
bool svac_decode_arithmetic_slice(SVACDEC_CONTEXT& ctx, const SvacSlice& slice, const SVACDEC_BITSTREAM& bits);
