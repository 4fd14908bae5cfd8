/*
 * Loads test images, finds markers in them and runs the decoder on them. The JpegPlayer
 * constructor describes a sample image, asks for the memory size with that description, and
 * creates the decoder in a buffer it owns; each step needs the result of the one before. Decode
 * then refills the planes, so they hold the last picture until the next call.
 */
#pragma once

#include <algorithm>
#include <stdexcept>
#include <string>
#include <vector>

#include "codecs/jpeg_decoder/jpeg_decoder.h"
#include "tests/writers/ElementaryStream.h"

using writers::ByteString;

inline ByteString Image(const std::string& name) {
  return writers::ReadFile(TEST_DATA_DIR "/jpeg/" + name + ".jpg");
}

// Of the 0xFF of the nth marker with that code.
inline ptrdiff_t PlaceOf(const ByteString& image, uint8_t code, int nth = 0) {
  const uint8_t marker[] = {0xFF, code};
  auto at = std::search(image.begin(), image.end(), marker, marker + 2);
  // Goes on behind the marker just found. The search is for the two bytes, wherever they stand, so
  // a pair inside a segment counts too.
  for (; nth > 0 && at != image.end(); --nth) at = std::search(at + 2, image.end(), marker, marker + 2);
  if (at == image.end()) throw std::runtime_error("no such marker");
  return at - image.begin();
}

// A decoder for images like the one given, in memory that isn't clean.
class JpegPlayer {
 public:
  explicit JpegPlayer(const ByteString& like) {
    uint32_t words[3] = {};
    _VEK_VIDEO_INFORMATION_STRU info = {0, 0, words};
    _VIDEO_DECODER_CREATE_PARAM_STRU create = {};
    if (JPGDEC_GetImageInfo(like.data(), static_cast<uint32_t>(like.size()), &info) != kCodecOk) {
      throw std::runtime_error("no image");
    }
    create.width = info.width;
    create.height = info.height;
    create.extension = words;
    JPGDEC_GetMemSize(&create);
    memory_.assign(create.memory_size + 1, 0xC9);
    // One byte past the start of the buffer, so the decoder can't rely on an aligned address.
    create.memory = memory_.data() + 1;
    if (JPGDEC_Create(&create, &handle) != kCodecOk) throw std::runtime_error("no decoder");
    // Odd sizes are rounded down: 65x49 gives 64 * 48 = 3072 luma samples, and 768 in each chroma
    // plane.
    luma_ = size_t{info.width & ~1u} * (info.height & ~1u);
  }

  // Data and planes have exactly their sizes, for the address sanitizer.
  uint32_t Decode(const ByteString& image) {
    const std::vector<uint8_t> data(image.begin(), image.end());
    // Wraps after 256 calls, but two calls in a row have different values.
    ++filler_;
    for (int c = 0; c < 3; ++c) planes[c].assign(c == 0 ? luma_ : luma_ / 4, filler_);
    _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU frame = {};
    frame.picture[0] = {planes[0].data(), planes[1].data(), planes[2].data()};
    frame.stream = data.data();
    frame.stream_length = static_cast<uint32_t>(data.size());
    return static_cast<uint32_t>(JPGDEC_DecodeOneFrame(handle, &frame));
  }
  // Empty when it is refused.
  ByteString Picture(const ByteString& image) {
    return Decode(image) == kCodecOk ? ByteString().Add(planes[0]).Add(planes[1]).Add(planes[2]) : ByteString();
  }

  void* handle = nullptr;
  std::vector<uint8_t> planes[3];

 private:
  // Must live as long as the handle, which was created in it.
  std::vector<uint8_t> memory_;
  size_t luma_;
  uint8_t filler_ = 0;
};
