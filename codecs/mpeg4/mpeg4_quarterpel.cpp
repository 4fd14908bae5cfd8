/*
 * Portable forms of the quarter-sample passes: an 8-tap filter along rows or columns. Its output
 * can be averaged with a neighbouring whole sample and with what dst already holds.
 * mpeg4_fill_quarterpel enters these forms first, so that the SSSE3 ones replace them where the
 * processor has them.
 */
#include "codecs/mpeg4/mpeg4_quarterpel.h"

#include "codecs/support/lanes.h"
#include "common/CpuFeatures.h"

using namespace mpeg4_quarterpel;

namespace {

void filter_line(uint8_t* dst, const uint8_t* src, ptrdiff_t step, int size, Neighbour neighbour, bool add,
                 int rounding) {
  int line[16 + 7];
  for (int i = 0; i < size + 7; ++i) line[i] = src[mirrored(i - 3, size) * step];
  for (int k = 0; k < size; ++k, dst += step) {
    int sum = 16 - rounding;
    for (int tap = 0; tap < 8; ++tap) sum += kTaps[tap] * line[k + tap];
    int value = lanes::clip255(sum >> 5);
    // line starts three samples early, so k + 3 is sample k and k + 4 the one behind it. A value
    // of 10 and a neighbour of 13 give 12, or 11 with rounding 1.
    if (neighbour != kNone) value = (value + line[k + (neighbour == kBefore ? 3 : 4)] + 1 - rounding) >> 1;
    *dst = static_cast<uint8_t>(add ? (*dst + value + 1) >> 1 : value);
  }
}

template <int SIZE, bool VERTICAL, Neighbour NEIGHBOUR, bool ADD>
struct Pass {
  static void run(uint8_t* dst, const uint8_t* src, int count, ptrdiff_t stride, int rounding) {
    const ptrdiff_t along = VERTICAL ? stride : 1, across = VERTICAL ? 1 : stride;
    for (int i = 0; i < count; ++i)
      filter_line(dst + i * across, src + i * across, along, SIZE, NEIGHBOUR, ADD, rounding);
  }
};

}  // namespace

void mpeg4_fill_quarterpel(MP4DEC_KERNELS& table, [[maybe_unused]] unsigned features) {
  table.put.QP_Funcs = passes<Pass, false>();
  table.add.QP_Funcs = passes<Pass, true>();
#if ZELVO_LANES
  if (features & kCpuSsse3) mpeg4_fill_quarterpel_ssse3(table);
#endif
}
