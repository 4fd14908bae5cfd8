#pragma once

#include "codecs/mpeg4/mpeg4_walk.h"

// How a macroblock is predicted from one reference.
struct MP4DEC_MOTION {
  enum Kind : uint8_t { kOneVector, kFourVectors, kFields };

  MP4DEC_VECTORS vectors = {};
  Kind kind = kOneVector;
  uint8_t field_ref[2] = {};

  bool still() const { return kind == kOneVector && vectors[0] == MP4DEC_VECTOR{}; }
};

// Predicts the macroblock where the walk stands, with the kernels' put or add. Vectors may lead anywhere: outside the
// reference its nearest sample counts.
void MP4DEC_inter_mc(const MP4DEC_WALK& walk, const MP4DEC_MOTION& motion, const MP4DEC_IMAGE& reference,
                     const MP4DEC_PREDICTORS& predictors);
