#pragma once

#include "codecs/audio/g722_bits.h"

namespace g722 {

// Turns the coefficients of one frame into samples, which overlap with those of the frame before.
class Synthesis {
 public:
  void rmlt_coefs_to_samples(const int16_t (&coefficients)[kFrame], int shift, int16_t (&samples)[kFrame]);

 private:
  int16_t old_[kFrame / 2] = {};
};

}  // namespace g722
