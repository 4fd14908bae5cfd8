/*
 * Converts raw YV12 and UYVY pictures to 32-bit BMP, and YV12 to JPEG, into a caller's buffer or a
 * file. The file methods check the input, open the file, let the matching memory method fill a
 * temporary block, and write that out. A Picture carries the samples through each conversion;
 * MakeFrame doubles the height of a field and from then on points the Picture at its own block.
 * The quality and the size of the whole picture are set beforehand and shared by later calls. The
 * remaining methods check their arguments and pass them to the POSTPROC routines.
 */
#include "src/ToolModule/ImageProcess.h"

#include <algorithm>
#include <limits>

#include "ZR_CrossPlatformLib/ZR_IO.h"
#include "ZR_CrossPlatformLib/ZR_Memory.h"
#include "common/ByteReader.h"
#include "common/MediaTypes.h"
#include "image/jpeg_encoder.h"

namespace {

constexpr uint32_t kUnconverted = 7;
constexpr uint32_t kLeastSide = 32;
constexpr uint32_t kLargestSide = 6000;

using Block = ZR_AlignedPtr<uint8_t>;
// The memory is not zeroed, and the result is null when there is none, so callers test it before
// use.
Block NewBlock(uint64_t size) {
  return Block(static_cast<uint8_t*>(ZR_Aligned_Malloc(size, 64)));
}

struct Picture {
  uint32_t type;
  const uint8_t* data;
  uint32_t size;
  uint32_t width;
  uint32_t height;
  bool is_field = false;
  Block doubled = nullptr;

  // The product is taken in 64 bits because 32 would wrap: 65536 x 65536 would come out as 0. For
  // 704 x 240 the size must be 253440.
  bool IsYv12() const { return type == kRenderYv12 && data && size != 0 && size == uint64_t{width} * height * 3 / 2; }
  bool SidesWithin(uint32_t least, uint32_t largest) const {
    return std::min(width, height) >= least && std::max(width, height) <= largest;
  }
  uint64_t BmpSize() const { return kBmpHeaderSize + uint64_t{width} * height * 4; }

  // A field becomes a frame. False when memory is short.
  bool MakeFrame() {
    // Anything but a YV12 field passes through unchanged and counts as success.
    if (!is_field || !IsYv12()) return true;
    doubled = NewBlock(uint64_t{size} * 2);
    if (!doubled) return false;
    // Height and size are doubled before the call, which gets the height of the result: 240 rows
    // of 253440 bytes become 480 rows of 506880.
    height *= 2;
    size *= 2;
    POSTPROC_VerInterpolateYV12(data, doubled.get(), static_cast<int>(width), static_cast<int>(height));
    // The samples now belong to this Picture, so data is valid just as long as the Picture lives.
    data = doubled.get();
    return true;
  }
};

uint32_t RoundUp16(uint32_t side) {
  // 1080 becomes 1088, while 1920 stays as it is.
  return (side + 15) & ~15u;
}

// Copies a plane into a larger one; the last column and the last row go on to the edges, so that they don't
// disturb the blocks that they share with the picture.
void PadPlane(uint8_t* to, uint32_t to_width, uint32_t to_height, const uint8_t* from, uint32_t width,
              uint32_t height) {
  for (uint32_t row = 0; row < to_height; ++row, to += to_width) {
    // Rows past the end repeat the last one: going from 1080 to 1088 rows, rows 1080 to 1087 are
    // copies of row 1079.
    const uint8_t* line = from + size_t{std::min(row, height - 1)} * width;
    std::copy_n(line, width, to);
    std::fill(to + width, to + to_width, line[width - 1]);
  }
}

uint8_t Clamp(int value) {
  return static_cast<uint8_t>(std::clamp(value, 0, 255));
}

// One row of pixels. luma and chroma are the distances between samples in the source; chroma samples stand
// for two pixels each, and the last one for whatever follows it.
void ConvertRow(uint8_t* out, uint32_t width, const uint8_t* y, uint32_t luma, const uint8_t* u, const uint8_t* v,
                uint32_t chroma) {
  for (uint32_t x = 0; x < width; ++x, out += 4) {
    // With an odd width the last pixel has no chroma sample of its own: at width 5, x = 4 would
    // ask for sample 2 and gets sample 1.
    uint32_t pair = std::min(x / 2, width / 2 - 1) * chroma;
    int luminance = y[x * luma];
    int blue = u[pair] - 128;
    int red = v[pair] - 128;
    // Fixed-point factors in 256ths, so 198 adds about 0.77 of blue. With luminance 100, u 148 and
    // v 128, blue is 20 and the pixel becomes 135, 94, 100. Sums can leave the range of a byte,
    // hence the clamping.
    out[0] = Clamp(luminance + blue + ((blue * 198) >> 8));
    out[1] = Clamp(luminance - (((red * 183) >> 8) + ((blue * 88) >> 8)));
    out[2] = Clamp(luminance + red + ((red * 103) >> 8));
    out[3] = 255;
  }
}

void WriteBmpHeader(uint8_t* out, const Picture& picture) {
  // The writes below fill the first 30 bytes in the order of the format. The other 24 stay zero,
  // which stands for uncompressed pixels and no palette.
  ZR_ZeroMemory(out, kBmpHeaderSize);
  zelvo::ByteWriter header({out, kBmpHeaderSize});
  header.U8('B');
  header.U8('M');
  // Fits in 32 bits, since the caller has already compared the size with a 32-bit capacity.
  header.U32Le(static_cast<uint32_t>(picture.BmpSize()));
  header.U32Le(0);
  header.U32Le(kBmpHeaderSize);
  header.U32Le(40);
  header.U32Le(picture.width);
  header.U32Le(0 - picture.height);  // negative: from top to bottom
  header.U16Le(1);
  header.U16Le(32);
}

uint32_t WriteWholeFile(ZR_FILE file, const uint8_t* data, uint32_t size) {
  bool written = ZR_WriteFile(file, size, data) == size;
  // A full disk often shows only here.
  return ZR_CloseFile(file) == 0 && written ? MP_OK : MP_E_NOT_READY;
}

}  // namespace

int YV12toBMP(uint8_t* pixels, const uint8_t* source, uint32_t size, uint32_t width, uint32_t height) {
  if (!pixels || !source || width < 2 || height < 2 || size != uint64_t{width} * height * 3 / 2) return 0;
  uint32_t pairs = width / 2;
  // In YV12 the V plane comes before U. A 4 x 4 picture has 24 bytes: luma from 0, V from 16, U
  // from 20.
  const uint8_t* v = source + size_t{width} * height;
  const uint8_t* u = v + size_t{pairs} * (height / 2);
  for (uint32_t row = 0; row < height; ++row) {
    // An odd last row shares the chroma row above it: at height 5, row 4 takes chroma row 1.
    size_t chroma_row = size_t{std::min(row / 2, height / 2 - 1)} * pairs;
    ConvertRow(pixels + size_t{row} * width * 4, width, source + size_t{row} * width, 1, u + chroma_row, v + chroma_row,
               1);
  }
  return 1;
}

int UYVYtoBMP(uint8_t* pixels, const uint8_t* source, uint32_t size, uint32_t width, uint32_t height) {
  Picture picture{kRenderUyvy, source, size, width, height};
  if (!pixels || !source || width % 2 || height % 2 || !picture.SidesWithin(kLeastSide, kLargestSide) ||
      size != uint64_t{width} * height * 2) {
    return 0;
  }
  for (uint32_t row = 0; row < height; ++row) {
    const uint8_t* line = source + size_t{row} * width * 2;
    // Row 0 is even, so stepping back a line stays inside the source.
    const uint8_t* chroma = row % 2 ? line - size_t{width} * 2 : line;  // only even rows give colour
    // Bytes run U, Y, V, Y: luma starts at 1 and comes every 2 bytes, U at 0 and V at 2 every 4.
    ConvertRow(pixels + size_t{row} * width * 4, width, line + 1, 2, chroma, chroma + 2, 4);
  }
  return 1;
}

bool CVekImage::IsField(uint32_t width, uint32_t height) const {
  // Once SetWhole was called, its size decides and the size of the part no longer counts.
  const Size whole = whole_.value_or(Size{width, height});
  return whole.width == 704 && (whole.height == 240 || whole.height == 288);
}

uint32_t CVekImage::IMAGE_SetJpegQuality(int quality) {
  // Out of range on either side is accepted: 101 gives 80, and -5 gives 0.
  quality_ = quality > 100 ? 80 : static_cast<uint32_t>(std::max(quality, 0));
  return MP_OK;
}

uint32_t CVekImage::IMAGE_VideoDataToJpeg(uint32_t type, const uint8_t* data, uint32_t size, uint32_t width,
                                          uint32_t height, _MP_PICDATA_INFO_* out) {
  // A JPEG stores each side in 16 bits.
  constexpr uint32_t kLargestJpegSide = 65535;
  Picture picture{type, data, size, width, height, IsField(width, height)};
  if (!out || !out->size || !out->buffer || !picture.IsYv12() || !picture.SidesWithin(kLeastSide, kLargestJpegSide)) {
    return MP_E_PARAMETER;
  }
  if (!picture.MakeFrame()) return MP_E_NO_MEMORY;

  // Built after MakeFrame, so the encoder is set up for the doubled height of a field.
  JPGENC_CREATE_PARAM create{picture.width, picture.height, nullptr, 0, &quality_};
  if (JPGENC_GetMemSize(&create) != kJpegOk) return MP_E_NO_MEMORY;
  // Declared at this level so that the memory handed to the encoder outlives JPGENC_Compress.
  Block memory = NewBlock(create.memory_size);
  create.memory = memory.get();
  void* encoder = nullptr;
  if (!memory || JPGENC_Create(&create, &encoder) != kJpegOk) return MP_E_NO_MEMORY;

  const uint32_t pairs = picture.width / 2;
  const uint32_t pair_rows = picture.height / 2;
  const uint8_t* v = picture.data + size_t{picture.width} * picture.height;
  // The encoder gets Y, U, V, while the source holds V before U.
  const uint8_t* planes[] = {picture.data, v + size_t{pairs} * pair_rows, v};
  const uint32_t padded_width = RoundUp16(picture.width);
  const uint32_t padded_height = RoundUp16(picture.height);
  Block padded;
  if (padded_width != picture.width || padded_height != picture.height) {
    // For 1920 x 1080 the padded luma takes 1920 x 1088 = 2088960 bytes; U starts there and V at
    // 2611200, in a block of 3133440.
    size_t luma = size_t{padded_width} * padded_height;
    padded = NewBlock(luma * 3 / 2);
    if (!padded) return MP_E_NO_MEMORY;
    uint8_t* to[] = {padded.get(), padded.get() + luma, padded.get() + luma + luma / 4};
    PadPlane(to[0], padded_width, padded_height, planes[0], picture.width, picture.height);
    for (int i : {1, 2}) PadPlane(to[i], padded_width / 2, padded_height / 2, planes[i], pairs, pair_rows);
    std::copy(to, to + 3, planes);
  }

  // Carries the real size, not the padded one.
  JPGENC_IMAGE_INFO info{picture.width, picture.height, nullptr, 0};
  // The size goes in as capacity and is overwritten with the length on success; a failure leaves
  // it alone.
  JPGENC_COMPRESS_PARAM compress{planes, out->buffer, *out->size, 0, &info};
  switch (JPGENC_Compress(encoder, &compress)) {
    case kJpegOk:
      *out->size = compress.written;
      return MP_OK;
    case kJpegNoRoom:
      return MP_E_NO_ROOM;
    case kJpegNoPicture:
      return MP_E_PARAMETER;
    default:
      return MP_E_NO_MEMORY;
  }
}

uint32_t CVekImage::IMAGE_VideoDataToBmp(uint32_t type, const uint8_t* data, uint32_t size, uint32_t width,
                                         uint32_t height, _MP_PICDATA_INFO_* out) {
  Picture picture{type, data, size, width, height, IsField(width, height)};
  if (!data || !out || !out->buffer || !out->size ||
      !picture.SidesWithin(kLeastSide, std::numeric_limits<int32_t>::max())) {
    return MP_E_PARAMETER;
  }
  if (!picture.MakeFrame()) return MP_E_NO_MEMORY;
  // Tested after the doubling: a 704 x 240 field needs 54 + 704 x 480 x 4 = 1351734 bytes.
  if (picture.BmpSize() > *out->size) return MP_E_NO_ROOM;
  WriteBmpHeader(out->buffer, picture);
  uint8_t* pixels = out->buffer + kBmpHeaderSize;
  // Unconverted pixels get a header and a length; the area behind the header is left as it was.
  bool converted = type == kUnconverted;
  if (type == kRenderYv12) converted = YV12toBMP(pixels, picture.data, picture.size, picture.width, picture.height);
  if (type == kRenderUyvy) converted = UYVYtoBMP(pixels, data, size, width, height);
  // Another type, or a size that doesn't match the sides, ends here too, with the header already
  // written.
  if (!converted) return MP_E_NO_MEMORY;
  *out->size = static_cast<uint32_t>(picture.BmpSize());
  return MP_OK;
}

uint32_t CVekImage::IMAGE_VideoDataToJpegFile(uint32_t type, const uint8_t* data, uint32_t size, uint32_t width,
                                              uint32_t height, const char* path) {
  Picture picture{type, data, size, width, height, IsField(width, height)};
  // Checked before the file is opened, so a refused picture doesn't touch the path.
  if (!path || !picture.IsYv12() || !picture.SidesWithin(kLeastSide, kLargestSide)) return MP_E_PARAMETER;
  ZR_FILE file = ZR_OpenFile(path, kOpenWrite);
  if (!file) return MP_E_PARAMETER;
  // A small or noisy picture of high quality can take more than its samples.
  uint32_t length = size * (picture.is_field ? 4 : 2) + 4096;
  Block buffer = NewBlock(length);
  _MP_PICDATA_INFO_ out{MP_PICTURE_JPEG, quality_, buffer.get(), &length};
  // Takes the field as it came, since the call doubles it itself. It also turns length from the
  // capacity into the bytes to write.
  uint32_t result = buffer ? IMAGE_VideoDataToJpeg(type, data, size, width, height, &out) : MP_E_NO_MEMORY;
  if (result == MP_OK) return WriteWholeFile(file, buffer.get(), length);
  ZR_CloseFile(file);
  return result;
}

uint32_t CVekImage::IMAGE_VideoDataToBmpFile(uint32_t type, const uint8_t* data, uint32_t size, uint32_t width,
                                             uint32_t height, const char* path) {
  Picture picture{type, data, size, width, height, IsField(width, height)};
  if (!path || !picture.IsYv12() || !picture.SidesWithin(kLeastSide, kLargestSide)) return MP_E_PARAMETER;
  ZR_FILE file = ZR_OpenFile(path, kOpenWrite);
  if (!file) return MP_E_ORDER;
  // For a field this counts the header twice, 54 bytes more than needed; the conversion sets
  // length to the exact size before the file is written. Sides up to 6000 keep the product within
  // 32 bits.
  uint32_t length = static_cast<uint32_t>(picture.BmpSize()) * (picture.is_field ? 2 : 1);
  Block buffer = NewBlock(length);
  _MP_PICDATA_INFO_ out{MP_PICTURE_BMP, 32, buffer.get(), &length};
  if (buffer && IMAGE_VideoDataToBmp(type, data, size, width, height, &out) == MP_OK) {
    return WriteWholeFile(file, buffer.get(), length);
  }
  ZR_CloseFile(file);
  // A conversion that fails for whatever reason is reported with this one code.
  return MP_E_NOT_READY;
}

uint32_t CVekImage::IMAGE_AdjustYV12(float brightness, float contrast, float hue, float saturation, int samples,
                                     YUV_FRAME* planes) {
  if (!planes) return MP_E_PARAMETER;
  POSTPROC_AdustOneImageYV12(brightness, contrast, hue, saturation, samples, planes);
  return MP_OK;
}

uint32_t CVekImage::IMAGE_SharpenYV12(uint8_t* picture, uint32_t width, uint32_t height, uint32_t level) {
  // Null is the one thing tested, so width and height must match the buffer.
  if (!picture) return MP_E_PARAMETER;
  POSTPROC_SharpenYV12(picture, static_cast<int>(width), static_cast<int>(height), static_cast<int>(level));
  return MP_OK;
}

uint32_t CVekImage::IMAGE_QuaterYV12(const uint8_t* source, uint8_t* destination, int width, int height) {
  if (!source || !destination || width % 16) return MP_E_PARAMETER;
  POSTPROC_QuarterDownSizeYV12(source, destination, width, height);
  return MP_OK;
}

uint32_t CVekImage::IMAGE_YCScaleYV12(uint8_t* picture, int width, int height) {
  // 1920 x 1080 is refused, because 1080 isn't a multiple of 16.
  if (!picture || width % 16 || height % 16) return MP_E_PARAMETER;
  POSTPROC_YCScaleYV12(picture, width, height);
  return MP_OK;
}
