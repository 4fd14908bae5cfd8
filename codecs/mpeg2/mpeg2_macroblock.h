#pragma once

#include "codecs/mpeg2/mpeg2_decoder.h"

namespace mpeg2 {

enum MotionType { kFieldBased = 1, kFrameBased = 2, k16x8 = 2, kDualPrime = 3 };

// In half samples.
struct Vector {
  int x, y;
};

}  // namespace mpeg2

// The macroblock being decoded, and what it hands on to the next one of its slice. Of two indexes, the first counts
// the vectors and the second is the direction: 0 forward, 1 backward.
struct MP2DEC_MB_INFO {
  int x, y;  // of its first luma sample; y in lines of the field in a field picture
  int macroblock_type;
  int motion_type;
  bool dct_type;  // by fields
  mpeg2::Vector dmvector;
  mpeg2::Vector PMV[2][2];  // vertically in frame lines also for the field vectors of a frame picture
  int dc_dct_pred[3];       // relative to mid grey
  int motion_vertical_field_select[2][2];
  int motion_vector_count;
  bool mv_format;  // frame vectors
  bool dmv;
  bool mvscale;  // field vectors in a frame picture
  unsigned coded_block_pattern;
};

// Both write into the current picture.
void MP2DEC_form_predictions(const MP2DEC_CTX& ctx, const MP2DEC_MB_INFO& mb);
void MP2DEC_skip_mc(const MP2DEC_CTX& ctx, const MP2DEC_MB_INFO& mb);
