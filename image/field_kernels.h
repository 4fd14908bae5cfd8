#pragma once

#include <cstdint>

// Rebuild one line of a field between two lines of the other.
struct FieldKernels {
  // From both fields of one picture: lines of the kept field above and below, and the line itself with its
  // neighbours in its own field.
  void (*interpolate)(uint8_t* out, const uint8_t* above, const uint8_t* below, const uint8_t* const own[3], int width);
  // Also from the picture before: where nothing moved the line keeps its detail. shift, 0 to 8, makes it react
  // less to motion.
  void (*adapt)(uint8_t* out, const uint8_t* above, const uint8_t* below, const uint8_t* const own[3],
                const uint8_t* const previous[3], int width, int shift);
};

// For features of common/CpuFeatures.h.
FieldKernels ChooseFieldKernels(unsigned features);
const FieldKernels& GetFieldKernels();

// adapt for as many samples as fill wide registers. Answers how many.
int AdaptAvx2(uint8_t* out, const uint8_t* above, const uint8_t* below, const uint8_t* const own[3],
              const uint8_t* const previous[3], int width, int shift);

// The median of three.
template <typename T>
constexpr T Median(T a, T b, T c) {
  const T low = a < b ? a : b;
  const T high = a < b ? b : a;
  const T rest = high < c ? high : c;
  return low > rest ? low : rest;
}
