/*
 * Places a decoder and all its buffers in one block of memory that the caller owns. The size
 * function tells how much to supply; creation then carves out the record, four pictures, the
 * macroblock data and the prediction rows in turn. Nothing is allocated here, so nothing has to be
 * freed.
 */
#include <new>

#include "codecs/mpeg4/mpeg4_decoder.h"
#include "codecs/support/carver.h"

namespace {

MP4DEC_IMAGE MP4DEC_malloc_imgbuf(Carver& carver, const MP4DEC_DECODER& dec) {
  const std::array<size_t, 3> sizes = MP4DEC_plane_sizes(dec);
  const auto plane = [&](size_t size, int shift) {
    uint8_t* const start = carver.Take<uint8_t>(size);
    // Points at the first sample inside the border, which lies the border's height in rows down
    // and its width in samples to the right. The shift halves both for chroma.
    return start ? start + (kMpeg4Border >> shift) * ((dec.edged_width >> shift) + 1) : nullptr;
  };
  return {plane(sizes[0], 0), plane(sizes[1], 1), plane(sizes[2], 1)};
}

}  // namespace

// A size that callers know by heart. It counts a fifth picture, which covers the records' growth and all gaps.
uint32_t MP4DEC_memory_size(int width, int height) {
  // For 16 x 16 there is one macroblock, the edged sides are 48 and a picture takes 49 * 48 + 1152
  // = 3504 bytes, which makes 23580 in all.
  const auto columns = static_cast<uint32_t>(width + 15) / 16, rows = static_cast<uint32_t>(height + 15) / 16;
  const uint32_t edged_width = 16 * columns + 32, edged_height = 16 * rows + 32;
  const uint32_t picture = (edged_height + 1) * edged_width + edged_width * edged_height / 2;
  return 5 * picture + 64 * columns * rows + 384 * columns + columns * rows / 4 + 1516 + 4096;
}

MP4DEC_DECODER* MP4DEC_decoder_create(void* memory, size_t size, int width, int height) {
  Carver carver(memory, size);
  void* const record = carver.Take<MP4DEC_DECODER>(1);
  if (!record) return nullptr;
  // The empty braces clear the fields that have no initialiser, so only values other than that are
  // set below.
  MP4DEC_DECODER& dec = *new (record) MP4DEC_DECODER{};
  dec.kernels = MP4DEC_x86_simd_switch();
  dec.width = width;
  dec.height = height;
  dec.mb_width = (width + 15) / 16;
  dec.mb_height = (height + 15) / 16;
  dec.aligned_width = 16 * dec.mb_width;
  dec.aligned_height = 16 * dec.mb_height;
  dec.edged_width = dec.aligned_width + 2 * kMpeg4Border;
  dec.edged_height = dec.aligned_height + 2 * kMpeg4Border;
  dec.times.time_inc_resolution = 1;
  dec.b_decode_mask = 3;

  const auto macroblocks = static_cast<size_t>(dec.macroblocks());
  for (MP4DEC_IMAGE* picture : {&dec.cur, &dec.last_ref, &dec.prev_ref, &dec.post}) {
    *picture = MP4DEC_malloc_imgbuf(carver, dec);
  }
  for (auto* records : {&dec.mb_info, &dec.prev_mb_info}) *records = carver.Take<MP4DEC_MB_INFO>(macroblocks);
  for (auto* vectors : {&dec.mvs, &dec.prev_mvs}) *vectors = carver.Take<MP4DEC_VECTORS>(macroblocks);
  for (auto* row : {&dec.acdc_row, &dec.acdc_prev_row}) {
    *row = carver.Take<std::array<MP4DEC_ACDC_ENTRY, 6>>(static_cast<size_t>(dec.mb_width));
  }
  dec.wm.capacity = static_cast<uint32_t>(macroblocks / 4);
  dec.wm.buf = carver.Take<uint8_t>(dec.wm.capacity);
  // One test at the end covers all the pieces taken, since none of the buffers has been used
  // before it.
  return carver.Fits() ? &dec : nullptr;
}
