/*
 * Keeps the sample planes of a picture: zeroes them on demand, lays views of a frame or field over
 * them, pads references, copies macroblocks and writes the result out. What ties this together is
 * cleared_rows: rows before it are readable, so a view has to reach a row before it is written,
 * and padding and output stop at that mark. Chroma is held as interleaved pairs, with as many
 * bytes in a row as luma but half the rows.
 */
#include "codecs/svac/svac_picture.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace {

// Sample is a byte of luma or a pair of chroma.
template <class Sample>
void expand_plane(uint8_t* first, ptrdiff_t stride, int width, int rows, int above, int below) {
  const auto fill = [](uint8_t* to, const uint8_t* edge) {
    Sample border[kSvacSideBorder / sizeof(Sample)], sample;
    std::memcpy(&sample, edge, sizeof sample);
    std::fill(std::begin(border), std::end(border), sample);
    std::memcpy(to, border, sizeof border);
  };
  // The sides come first, because the rows copied up and down below are a whole stride long and
  // take the corners from them.
  for (int y = 0; y < rows; ++y) {
    uint8_t* row = first + y * stride;
    fill(row - kSvacSideBorder, row);
    fill(row + width, row + width - sizeof(Sample));
  }
  uint8_t *top = first - kSvacSideBorder, *bottom = top + (rows - 1) * stride;
  for (int y = 1; y <= above; ++y) std::copy_n(top, stride, top - y * stride);
  for (int y = 1; y <= below; ++y) std::copy_n(bottom, stride, bottom + y * stride);
}

void copy_rows(uint8_t* to, const uint8_t* from, ptrdiff_t stride, ptrdiff_t bytes, int rows) {
  for (int y = 0; y < rows; ++y) std::copy_n(from + y * stride, bytes, to + y * bytes);
}

// The byte count must be a multiple of 16, or the last step would write too far. Five macroblocks
// are 80 bytes: one step of 64 and one of 16.
template <int ROWS>
void copy_strip(uint8_t* to, const uint8_t* from, ptrdiff_t stride, int bytes) {
  int x = 0;
  for (; x + 64 <= bytes; x += 64) {
    for (int y = 0; y < ROWS; ++y) std::memcpy(to + y * stride + x, from + y * stride + x, 64);
  }
  for (; x < bytes; x += 16) {
    for (int y = 0; y < ROWS; ++y) std::memcpy(to + y * stride + x, from + y * stride + x, 16);
  }
}

}  // namespace

void SvacPlanes::clear_to(int end) {
  end = std::min(end, rows());
  // Starts at the old mark, so rows already written keep their samples. Side borders are zeroed
  // too, as whole strides are filled.
  std::fill(luma + cleared_rows * stride(), luma + end * stride(), uint8_t{0});
  std::fill(chroma + cleared_rows / 2 * stride(), chroma + end / 2 * stride(), uint8_t{0});
  cleared_rows = end;
}

SvacView::SvacView(SvacPlanes& of, bool field, bool second_field)
    : planes(&of), stride(of.stride()), width(of.width), height(field ? of.height / 2 : of.height) {
  // For a frame of 576 rows, the fields have 288 each and start at rows 20 and 348; the second
  // ends at 636, which leaves its 20 border rows of the 656.
  top = !field ? 2 * kSvacBorderRows : second_field ? height + 3 * kSvacBorderRows : kSvacBorderRows;
  luma = of.luma + top * stride + kSvacSideBorder;
  chroma = of.chroma + top / 2 * stride + kSvacSideBorder;
}

void SVACDEC_expand_ref(const SvacView& view) {
  const int rows = std::min(view.planes->cleared_rows - view.top, view.height);
  if (rows <= 0) return;
  // The lower border repeats the last row, so it has to wait until the view was touched to its
  // end.
  const int below = rows == view.height ? kSvacBorderRows : 0;
  // Moves the mark past the lower border before that is written; a later reach would otherwise
  // zero it.
  view.reach(rows + below);
  expand_plane<uint8_t>(view.luma, view.stride, view.width, rows, kSvacBorderRows, below);
  expand_plane<uint16_t>(view.chroma, view.stride, view.width, rows / 2, kSvacBorderRows / 2, below / 2);
}

void svac_copy_mbs(const SvacView& to, const SvacView& from, int mb_x, int mb_y, int count) {
  // A macroblock of chroma has 8 rows but still 16 bytes in each, for its 8 pairs.
  const ptrdiff_t luma = 16 * (mb_y * to.stride + mb_x), chroma = 8 * mb_y * to.stride + 16 * mb_x;
  copy_strip<16>(to.luma + luma, from.luma + luma, to.stride, 16 * count);
  copy_strip<8>(to.chroma + chroma, from.chroma + chroma, to.stride, 16 * count);
}

void svac_copy_out(const SVACDEC_simd_funcs& kernels, SvacPlanes& from, const SvacOutput& to) {
  const int fields = from.content == SvacContent::kFields ? 2 : 1;
  // Fields are written one below the other, not interleaved, so each gets half of the output.
  const int height = to.height / fields, pairs = to.width / 2;
  const ptrdiff_t chroma_width = to.nv12 ? 2 * pairs : pairs;
  for (int field = 0; field < fields; ++field) {
    const SvacView view(from, fields == 2, field == 1);
    // The difference is negative if a view was never touched, and then no row is copied.
    const int rows = std::clamp(from.cleared_rows - view.top, 0, height);
    copy_rows(to.planes.y + ptrdiff_t{field} * height * to.width, view.luma, view.stride, to.width, rows);
    const ptrdiff_t offset = field * (height / 2) * chroma_width;
    if (to.grey) {
      // The row that two fields of an odd height leave over is grey as well.
      const int grey_rows = rows == height && field == fields - 1 ? to.height / 2 - field * (height / 2) : rows / 2;
      std::fill_n(to.planes.cb + offset, grey_rows * chroma_width, uint8_t{128});
      if (!to.nv12) std::fill_n(to.planes.cr + offset, grey_rows * chroma_width, uint8_t{128});
    } else if (to.nv12) {
      copy_rows(to.planes.cb + offset, view.chroma, view.stride, chroma_width, rows / 2);
    } else {
      kernels.nv12toyv12_cr(view.chroma, to.planes.cb + offset, to.planes.cr + offset, pairs, rows / 2, view.stride);
    }
  }
}
