#pragma once

#include <cstddef>
#include <cstdint>

#include "codecs/svac/svac_kernels.h"
#include "common/Codec.h"

constexpr int kSvacSideBorder = 32;  // bytes
constexpr int kSvacBorderRows = 20;  // of luma, above and below a frame or field

enum class SvacContent : uint8_t {
  kBlank,  // never decoded into: zeros, which suit frames and fields alike
  kFrame,
  kFields,
  kMissing,  // the picture came without this layer
};

// One layer of a picture. Two fields lie one below the other, each within borders of its own; a frame has twice the
// room above and below. A row of chroma lies at half the number of its rows of luma.
struct SvacPlanes {
  uint8_t* luma;
  uint8_t* chroma;
  int width;
  int height;
  int cleared_rows;  // those further down were never touched, and count as zeros
  SvacContent content;

  ptrdiff_t stride() const { return width + 2 * kSvacSideBorder; }
  int rows() const { return height + 4 * kSvacBorderRows; }
  size_t luma_size() const { return static_cast<size_t>(stride() * rows()); }
  // Makes the rows before end readable.
  void reach(int end) {
    if (end > cleared_rows) clear_to(end);
  }

 private:
  void clear_to(int end);
};

struct SVACDEC_PICTURE {
  SvacPlanes layers[2];  // base or only layer, enhancement layer
  int distance;          // twice the picture's number
};

// A frame, or one field.
struct SvacView {
  SvacView() = default;
  SvacView(SvacPlanes& of, bool field, bool second_field);

  void reach(int end_row) const { planes->reach(top + end_row); }
  bool reached(int end_row) const { return planes->cleared_rows >= top + end_row; }

  SvacPlanes* planes = nullptr;
  uint8_t* luma = nullptr;
  uint8_t* chroma = nullptr;
  ptrdiff_t stride = 0;
  int top = 0;  // its first row in the planes
  int width = 0;
  int height = 0;
};

// Fills the borders that vectors and the upsampling can reach, as far down as the view was touched.
void SVACDEC_expand_ref(const SvacView& view);

// Copies macroblocks side by side between views of one geometry.
void svac_copy_mbs(const SvacView& to, const SvacView& from, int mb_x, int mb_y, int count);

struct SvacOutput {
  _VEK_VIDEO_DECODER_PICTURE_PLANES planes;
  int width;
  int height;
  bool nv12;
  bool grey;
};
// Rows that were never touched are left out, so that a size which only a header claims costs no memory.
void svac_copy_out(const SVACDEC_simd_funcs& kernels, SvacPlanes& from, const SvacOutput& to);
