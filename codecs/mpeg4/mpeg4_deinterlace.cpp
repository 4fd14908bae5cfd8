/*
 * Weaves two fields into one picture, keeping the rows of one field and replacing those of the
 * other by a vertical five-tap filter. MP4DEC_Deinterlace calls the kernel that
 * mpeg4_fill_deinterlace chose, with or without lanes.
 */
#include <cstring>

#include "codecs/mpeg4/mpeg4.h"
#include "codecs/mpeg4/mpeg4_kernels.h"
#include "codecs/support/lanes.h"
#include "common/CpuFeatures.h"

namespace {

template <class Samples>
Samples five_taps(Samples far_above, Samples above, Samples centre, Samples below, Samples far_below) {
  // The weights add up to 16, hence the shift. The negative ones can push the result below 0 or
  // above 255, so callers clip it.
  return (10 * centre + 8 * (above + below) - 5 * (far_above + far_below)) >> 4;
}

// rows: five of the woven picture, the one to be filtered in the middle.
template <bool LANES>
void filter_row(uint8_t* dst, const uint8_t* const rows[5], int width) {
  int x = 0;
#if ZELVO_LANES
  for (; LANES && x + 8 <= width; x += 8) {
    const auto at = [&](int row) { return lanes::Words8(lanes::load_wide<8>(rows[row] + x)); };
    lanes::store_clipped<8>(dst + x, __m128i(five_taps(at(0), at(1), at(2), at(3), at(4))));
  }
#endif
  // Takes what the lanes leave: of 20 samples, the last 4.
  for (; x < width; ++x) {
    dst[x] = lanes::clip255(five_taps<int>(rows[0][x], rows[1][x], rows[2][x], rows[3][x], rows[4][x]));
  }
}

template <bool LANES>
void MP4DEC_YUVDeinterlace(const uint8_t* top, const uint8_t* bottom, uint8_t* dst, int width, int height,
                           ptrdiff_t src_stride, ptrdiff_t dst_stride, int parity) {
  const auto woven = [&](int y) { return (y & 1 ? bottom : top) + y / 2 * src_stride; };
  for (int y = 0; y < height; ++y, dst += dst_stride) {
    // The first and last two rows are copied whatever their field, since the filter needs two rows
    // on either side.
    if ((y & 1) == parity || y < 2 || y + 2 >= height) {
      std::memcpy(dst, woven(y), static_cast<size_t>(width));
    } else {
      const uint8_t* const rows[5] = {woven(y - 2), woven(y - 1), woven(y), woven(y + 1), woven(y + 2)};
      filter_row<LANES>(dst, rows, width);
    }
  }
}

}  // namespace

void mpeg4_fill_deinterlace(MP4DEC_KERNELS& table, unsigned features) {
  table.deinterlace = features & kCpuSse2 ? MP4DEC_YUVDeinterlace<true> : MP4DEC_YUVDeinterlace<false>;
}

void MP4DEC_Deinterlace(const uint8_t* top, const uint8_t* bottom, uint8_t* dst, int32_t width, int32_t height,
                        int32_t src_stride, int32_t dst_stride, int32_t parity) {
  // Parity is compared with y & 1, so any nonzero value has to become 1.
  MP4DEC_x86_simd_switch().deinterlace(top, bottom, dst, width, height, src_stride, dst_stride, parity != 0);
}
