/*
 * Lays out the decoder's buffers in memory that a carver hands out, and manages the reference
 * pictures kept there. A frame's pointers address its first visible sample, with a border around
 * it that is filled once a row is final, so that prediction may read outside the picture. A
 * finished picture becomes a reference by exchanging frame descriptors, without copying samples.
 * The backward references can also be saved and restored, borders included, in a planar form.
 */
#include <cstring>
#include <utility>

#include "codecs/h264_private/h264_decoder.h"
#include "codecs/support/carver.h"
#include "common/ByteReader.h"

namespace {

constexpr int kChromaBorder = kH264Border / 2;

// Null while the carver only counts.
template <class T>
T* take_from(Carver& carver, size_t count, size_t origin) {
  T* const first = carver.Take<T>(count);
  return first ? first + origin : nullptr;
}

// Chroma holds interleaved pairs, so it has the luma stride but half the rows and half the border
// above. The frame starts as not written, which makes H264_reference substitute the shared line.
H264DEC_FRAME take_frame(const H264DEC_INSTANCE& d, Carver& carver) {
  const auto stride = static_cast<size_t>(d.stride), rows = static_cast<size_t>(d.height + 2 * kH264Border);
  return {take_from<uint8_t>(carver, stride * rows, stride * kH264Border + kH264Border),
          take_from<uint8_t>(carver, stride * rows / 2, stride * kChromaBorder + kH264Border), false};
}

H264DEC_MOTION take_motion(const H264DEC_INSTANCE& d, Carver& carver) {
  return {carver.Take<H264DEC_MV>(d.mb_count()), carver.Take<int8_t>(d.mb_count())};
}

void H264_alloc_ref_data(const H264DEC_INSTANCE& d, H264DEC_REF_DATA& ref, Carver& carver) {
  const auto width = static_cast<size_t>(d.width), height = static_cast<size_t>(d.height);
  ref.motion = take_motion(d, carver);
  ref.forward = take_frame(d, carver);
  ref.backward = take_frame(d, carver);
  ref.noise_picture = carver.Take<uint8_t>(width * height);
  // One entry for a 4x4 block, plus a ring one entry wide, since the noise reducer also reads the
  // entries on the four sides of a block.
  ref.noise_map = carver.Take<uint16_t>((width / 4 + 2) * (height / 4 + 2));
}

// Sample: one of luma, or a pair of chroma.
template <class Sample>
void repeat_sample(uint8_t* to, const uint8_t* from) {
  Sample sample;
  std::memcpy(&sample, from, sizeof sample);
  for (size_t i = 0; i < kH264Border; i += sizeof sample) std::memcpy(to + i, &sample, sizeof sample);
}

template <class Sample>
void extend_plane(const H264DEC_INSTANCE& d, uint8_t* plane, int mb_row) {
  constexpr int kShift = sizeof(Sample) - 1, kRows = 16 >> kShift, kBorder = kH264Border >> kShift;
  const ptrdiff_t stride = d.stride, width = d.width;
  uint8_t* row = plane + mb_row * kRows * stride;
  for (int y = 0; y < kRows; ++y, row += stride) {
    repeat_sample<Sample>(row - kH264Border, row);
    repeat_sample<Sample>(row + width, row + width - sizeof(Sample));
  }
  // Has to run after the sides are filled: it copies lines with their side borders, and so fills
  // the corners too.
  const auto repeat_row = [&](uint8_t* from, ptrdiff_t step, int count) {
    from -= kH264Border;
    for (int y = 1; y <= count; ++y) std::memcpy(from + y * step, from, static_cast<size_t>(width + 2 * kH264Border));
  };
  if (mb_row == 0) repeat_row(plane, -stride, kBorder);
  // The remainder carries the copy to the end of the lower border when the height isn't a multiple
  // of 16: height 136 with 8 macroblock rows needs 8 more luma lines, or 4 of chroma.
  if (mb_row == d.mb_height - 1) repeat_row(row - stride, stride, kBorder + (d.height % 16 >> kShift));
}

// A saved image has the planes Y, Cb and Cr of each parity, with their borders, and then the order count.
struct SavedImage {
  size_t width, rows;
  explicit SavedImage(const H264DEC_INSTANCE& d)
      : width(static_cast<size_t>(d.width + 2 * kH264Border)), rows(static_cast<size_t>(d.height + 2 * kH264Border)) {}
  size_t luma() const { return width * rows; }
  size_t frame() const { return luma() * 3 / 2; }
};

template <class T>
T* corner(T* plane, ptrdiff_t stride, int rows_above) {
  // For the shared line, whose stride is 0, only the step to the left counts, and it leads to the
  // start of zero_row.
  return plane - rows_above * stride - kH264Border;
}

}  // namespace

void H264_init_buffers(H264DEC_INSTANCE& d, Carver& carver) {
  d.stride = d.width + 2 * kH264Border;
  // Rows a large power of two apart would compete for the same few sets of the cache.
  if (d.stride % 512 == 0) d.stride += 64;
  // Four entries for a macroblock and four spare ones in front, so that line[-1] in
  // H264_next_lines stays inside the buffer: 22 macroblocks give a pitch of 92.
  d.line_pitch = 4 * d.mb_width + 4;
  const auto pitch = static_cast<size_t>(d.line_pitch);
  d.zero_row = carver.Take<uint8_t>(static_cast<size_t>(d.stride));
  d.chroma_row = carver.Take<uint8_t>(static_cast<size_t>(d.width));
  d.mode_lines = take_from<int8_t>(carver, kH264ModeLines * pitch, 4);
  d.count_lines = take_from<uint8_t>(carver, kH264CountLines * pitch, 4);
  d.records = carver.Take<H264DEC_MB>(d.mb_count());
  for (H264DEC_MOTION& motion : d.b_motion) motion = take_motion(d, carver);
  for (H264DEC_MV*& vectors : d.direct_mv) vectors = carver.Take<H264DEC_MV>(d.mb_count());
  // Four bytes for 256 samples, rounded down before the multiplication: 352 x 288 with one parity
  // gives 396 * 4 = 1584.
  d.watermark_size = d.width * d.height * d.parities() / 256 * 4;
  d.watermark = carver.Take<uint8_t>(static_cast<size_t>(d.watermark_size));
  d.current = take_frame(d, carver);
  for (int parity = 0; parity < d.parities(); ++parity) H264_alloc_ref_data(d, d.ref_data[parity], carver);
}

H264DEC_REFERENCE H264_reference(const H264DEC_INSTANCE& d, const H264DEC_FRAME& frame) {
  if (frame.written) return {frame.luma, frame.chroma, d.stride};
  // With a stride of 0, rows of an unwritten frame fall on the same line. H264_DecodeFrame also
  // tells by that stride that there is no picture to predict from.
  return {d.zero_row + kH264Border, d.zero_row + kH264Border, 0};
}

void H264_ensure_motion(const H264DEC_INSTANCE& d, H264DEC_REF_DATA& ref) {
  // Vectors that a P picture left are kept, because init_frame has set the flag for them.
  if (std::exchange(ref.motion_written, true)) return;
  std::memset(ref.motion.mv, 0, d.mb_count() * sizeof(H264DEC_MV));
  std::memset(ref.motion.ref, 0, d.mb_count());
}

void H264_reflush_ref_buf(H264DEC_REF_DATA& ref) {
  std::swap(ref.forward, ref.backward);
}

void H264_extend_row(H264DEC_INSTANCE& d, int row) {
  extend_plane<uint8_t>(d, d.current.luma, row);
  extend_plane<uint16_t>(d, d.current.chroma, row);
}

void H264_copy2fb(H264DEC_INSTANCE& d) {
  // Within the E-frame scheme the forward place holds the kept picture.
  if (!d.e_frame_mode || d.e_frame_state == 2) H264_reflush_ref_buf(*d.ref);
  // After the exchange above, this makes the new picture backward, the old backward one forward,
  // and the old forward buffer the next to be written. Without that exchange, forward stays and
  // the old backward buffer is reused.
  std::swap(d.current, d.ref->backward);
}

// A buffer of this size holds the parities and, in the 64 bytes after them, the order count, which
// takes four.
int32_t H264_GetRefImageSize(void* decoder, uint32_t* size) {
  if (!decoder || !size) return static_cast<int32_t>(kCodecNullArgument);
  const H264DEC_INSTANCE& d = *static_cast<const H264DEC_INSTANCE*>(decoder);
  *size = static_cast<uint32_t>(SavedImage(d).frame() * static_cast<size_t>(d.parities()) + 64);
  return kCodecOk;
}

int32_t H264_SaveRefImage(void* decoder, uint8_t* buffer) {
  if (!decoder || !buffer) return static_cast<int32_t>(decoder ? kCodecMemory : kCodecNullArgument);
  const H264DEC_INSTANCE& d = *static_cast<const H264DEC_INSTANCE*>(decoder);
  const SavedImage image(d);
  for (int parity = 0; parity < d.parities(); ++parity, buffer += image.frame()) {
    const H264DEC_REFERENCE from = H264_reference(d, d.ref_data[parity].backward);
    const uint8_t* row = corner(from.luma, from.stride, kH264Border);
    for (size_t y = 0; y < image.rows; ++y) {
      std::memcpy(buffer + y * image.width, row + y * static_cast<size_t>(from.stride), image.width);
    }
    uint8_t* const cb = buffer + image.luma();
    d.kernels.split_chroma(corner(from.chroma, from.stride, kChromaBorder), cb, cb + image.luma() / 4,
                           static_cast<int>(image.width / 2), static_cast<int>(image.rows / 2), from.stride);
  }
  // The loop has moved the buffer past the last parity, so the count follows it directly.
  zelvo::ByteWriter({buffer, 4}).U32Le(static_cast<uint32_t>(d.reference_poc));
  return kCodecOk;
}

// The layout is worked out from the decoder, not read from the image, so both must agree in width,
// height and number of parities.
int32_t H264_UpdateRefImage(void* decoder, const uint8_t* buffer) {
  if (!decoder || !buffer) return static_cast<int32_t>(decoder ? kCodecMemory : kCodecNullArgument);
  H264DEC_INSTANCE& d = *static_cast<H264DEC_INSTANCE*>(decoder);
  const SavedImage image(d);
  const auto stride = static_cast<size_t>(d.stride);
  for (int parity = 0; parity < d.parities(); ++parity, buffer += image.frame()) {
    H264DEC_FRAME& to = d.ref_data[parity].backward;
    uint8_t* const luma = corner(to.luma, d.stride, kH264Border);
    for (size_t y = 0; y < image.rows; ++y) std::memcpy(luma + y * stride, buffer + y * image.width, image.width);
    uint8_t* const chroma = corner(to.chroma, d.stride, kChromaBorder);
    const uint8_t* cb = buffer + image.luma();
    for (size_t y = 0; y < image.rows / 2; ++y) {
      for (size_t x = 0; x < image.width; x += 2, ++cb) {
        chroma[y * stride + x] = cb[0];
        // Cr lies a quarter of the luma size behind Cb, so one pointer running on across the rows
        // serves both planes.
        chroma[y * stride + x + 1] = cb[image.luma() / 4];
      }
    }
    // From here on H264_reference returns this frame instead of the shared line.
    to.written = true;
  }
  d.reference_poc = static_cast<int32_t>(zelvo::ByteReader(buffer, 4).U32Le());
  return kCodecOk;
}
