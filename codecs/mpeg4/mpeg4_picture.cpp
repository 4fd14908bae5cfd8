/*
 * Works on bands, rows of macroblocks 16 luma and 8 chroma lines high, and looks after the borders
 * round a picture. MP4DEC_band_of finds a band within a picture, and the copy, border and output
 * functions then work on that band alone. MP4DEC_need_references and MP4DEC_whole_planes deal with
 * whole planes instead, borders included.
 */
#include <algorithm>
#include <cstring>

#include "codecs/mpeg4/mpeg4_decoder.h"

namespace {

// SIZE: of a macroblock in this plane, and of its border.
template <int SIZE>
void extend_band(uint8_t* band, ptrdiff_t stride, bool first, bool last) {
  // A line holds the picture's samples between two borders of SIZE, so the rest of the stride is
  // the width.
  const ptrdiff_t width = stride - 2 * SIZE;
  for (uint8_t* line = band; line < band + SIZE * stride; line += stride) {
    std::memset(line - SIZE, line[0], SIZE);
    std::memset(line + width, line[width - 1], SIZE);
  }
  // The sides must be filled first: whole strides are copied here, so the corners take the samples
  // just written beside the line.
  const auto repeat = [&](uint8_t* line, ptrdiff_t step) {
    for (int i = 1; i <= SIZE; ++i) std::memcpy(line + i * step, line, static_cast<size_t>(stride));
  };
  if (first) repeat(band - SIZE, -stride);
  if (last) repeat(band - SIZE + (SIZE - 1) * stride, stride);
}

void output_band(uint8_t* plane, int width, int height, const uint8_t* band, ptrdiff_t stride, int size, int row) {
  const int end = std::min(size * (row + 1), height);
  for (int y = size * row; y < end; ++y, band += stride) {
    std::memcpy(plane + ptrdiff_t{y} * width, band, static_cast<size_t>(width));
  }
}

}  // namespace

MP4DEC_IMAGE MP4DEC_band_of(const MP4DEC_DECODER& dec, const MP4DEC_IMAGE& picture, int row) {
  // Row -1 is allowed and leads into the border above. A chroma band has half the lines at half
  // the stride, hence a quarter of the offset.
  const ptrdiff_t luma = 16 * row * dec.edged_width;
  return {picture.y + luma, picture.u + luma / 4, picture.v + luma / 4};
}

void MP4DEC_copy_band(const MP4DEC_DECODER& dec, const MP4DEC_IMAGE& to, const MP4DEC_IMAGE& from) {
  const auto luma = static_cast<size_t>(16 * dec.edged_width);
  std::memcpy(to.y - kMpeg4Border, from.y - kMpeg4Border, luma);
  std::memcpy(to.u - kMpeg4Border / 2, from.u - kMpeg4Border / 2, luma / 4);
  std::memcpy(to.v - kMpeg4Border / 2, from.v - kMpeg4Border / 2, luma / 4);
}

void MP4DEC_image_setedges(const MP4DEC_DECODER& dec, const MP4DEC_IMAGE& band, int row) {
  const bool first = row == 0, last = row == dec.mb_height - 1;
  extend_band<kMpeg4Border>(band.y, dec.edged_width, first, last);
  extend_band<kMpeg4Border / 2>(band.u, dec.edged_width / 2, first, last);
  extend_band<kMpeg4Border / 2>(band.v, dec.edged_width / 2, first, last);
}

void MP4DEC_image_output(const MP4DEC_DECODER& dec, const MP4DEC_IMAGE& band, int row, const MP4DEC_PLANES& planes) {
  output_band(planes.y, dec.width, dec.height, band.y, dec.edged_width, 16, row);
  output_band(planes.cb, dec.width / 2, dec.height / 2, band.u, dec.edged_width / 2, 8, row);
  output_band(planes.cr, dec.width / 2, dec.height / 2, band.v, dec.edged_width / 2, 8, row);
}

void MP4DEC_need_references(MP4DEC_DECODER& dec, int count) {
  // written_refs chooses the picture: at 0 last_ref is blanked, at 1 prev_ref. With enough
  // references nothing happens.
  for (; dec.written_refs < count; ++dec.written_refs) {
    for (const std::span<uint8_t> plane : MP4DEC_whole_planes(dec, dec.written_refs ? dec.prev_ref : dec.last_ref)) {
      std::ranges::fill(plane, 0);
    }
  }
}

std::array<size_t, 3> MP4DEC_plane_sizes(const MP4DEC_DECODER& dec) {
  constexpr size_t kSpare = 64;
  const auto stride = static_cast<size_t>(dec.edged_width), area = stride * static_cast<size_t>(dec.edged_height);
  return {area + stride + kSpare, area / 4 + kSpare, area / 4 + kSpare};
}

std::array<std::span<uint8_t>, 3> MP4DEC_whole_planes(const MP4DEC_DECODER& dec, const MP4DEC_IMAGE& picture) {
  const std::array<size_t, 3> sizes = MP4DEC_plane_sizes(dec);
  const MP4DEC_IMAGE above = MP4DEC_band_of(dec, picture, -1);
  return {{{above.y - kMpeg4Border, sizes[0]},
           {above.u - kMpeg4Border / 2, sizes[1]},
           {above.v - kMpeg4Border / 2, sizes[2]}}};
}
