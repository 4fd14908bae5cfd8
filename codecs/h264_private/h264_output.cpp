/*
 * Writes decoded pictures to the caller's planes and splits the paired chroma into Cb and Cr. The
 * fields of an interlaced picture go one above the other, into the upper and lower half of a
 * plane. Rows are copied as they become final; where a single field was coded, the lower half is
 * interpolated from it afterwards, which must happen before H264_copy2fb swaps the current frame
 * away.
 */
#include <algorithm>
#include <cstring>

#include "codecs/h264_private/h264_decoder.h"

namespace {

// Line y of a missing field lies between the lines y and y + 1 of the other; the last one repeats its neighbour.
void H264_LinearField(const H264DEC_INSTANCE& d, const uint8_t* plane, int rows, int y, uint8_t* to) {
  const uint8_t* const above = plane + ptrdiff_t{y} * d.stride;
  d.kernels.H264_average(to, 0, above, 0, y + 1 < rows ? above + d.stride : above, 0, d.width, 1);
}

}  // namespace

H264Half H264_half_of(const H264DEC_INSTANCE& d, int plane_rows, int half) {
  if (!d.interlace) return {0, plane_rows};
  // An odd count leaves the extra line to the second half: 135 rows become 67 and 68.
  return half == 0 ? H264Half{0, plane_rows / 2} : H264Half{plane_rows / 2, plane_rows - plane_rows / 2};
}

void H264_GetDisplayFrame(const H264DEC_INSTANCE& d, const H264Planes& planes, int half, int mb_row, H264DEC_ROW from) {
  const int first_row = 16 * mb_row, end_row = mb_row == d.mb_height - 1 ? d.height : first_row + 16;
  const ptrdiff_t width = d.width, stride = d.stride;
  const H264Half luma = H264_half_of(d, d.display_height, half);
  for (int y = first_row; y < std::min(end_row, luma.rows); ++y) {
    std::memcpy(planes.y + (luma.first + y) * width, from.luma + (y - first_row) * stride, static_cast<size_t>(width));
  }
  const H264Half chroma = H264_half_of(d, d.display_height / 2, half);
  // With 1088 lines decoded and 1080 shown, macroblock row 67 has min(544, 540) - 536 = 4 chroma
  // lines left.
  const int first = first_row / 2, rows = std::min(end_row / 2, chroma.rows) - first;
  if (rows <= 0) return;
  const ptrdiff_t at = (chroma.first + first) * (width / 2);
  d.kernels.split_chroma(from.chroma, planes.cb + at, planes.cr + at, d.width / 2, rows, d.stride);
}

void H264_GetBottom(const H264DEC_INSTANCE& d, const H264Planes& planes) {
  const ptrdiff_t width = d.width;
  const H264Half luma = H264_half_of(d, d.display_height, 1);
  for (int y = 0; y < luma.rows; ++y) {
    H264_LinearField(d, d.current.luma, d.height, y, planes.y + (luma.first + y) * width);
  }
  const H264Half chroma = H264_half_of(d, d.display_height / 2, 1);
  for (int y = 0; y < chroma.rows; ++y) {
    H264_LinearField(d, d.current.chroma, d.height / 2, y, d.chroma_row);
    const ptrdiff_t at = (chroma.first + y) * (width / 2);
    d.kernels.split_chroma(d.chroma_row, planes.cb + at, planes.cr + at, d.width / 2, 1, 0);
  }
}
