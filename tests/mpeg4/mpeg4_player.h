/*
 * Wraps the MP4DEC calls for the tests. ReadFrames cuts a stored stream into pieces of one VOP
 * each, Decoder::For takes the size from the first piece, and Play feeds the pieces in coding
 * order and sorts the pictures for display. Unit makes a stream by hand from printed bits. The
 * first piece has to carry the layer header, because both the size and the later VOPs depend on
 * it.
 */
#pragma once

#include <algorithm>
#include <fstream>
#include <iterator>
#include <string>
#include <string_view>
#include <vector>

#include "codecs/mpeg4/mpeg4.h"
#include "common/StartCode.h"
#include "tests/writers/ElementaryStream.h"

namespace mpeg4_test {

using Bytes = std::vector<uint8_t>;

inline const std::string kData = TEST_DATA_DIR "/mpeg4/";

// A decoder in memory that isn't cleared, and at an odd address.
class Decoder {
 public:
  // Results are ignored on purpose of the tests that look for refusals: the handle then stays
  // null.
  Decoder(uint32_t its_width, uint32_t its_height) : width(its_width), height(its_height) {
    _VIDEO_DECODER_CREATE_PARAM_STRU create = {};
    create.width = width;
    create.height = height;
    MP4DEC_GetMemSize(&create);
    // One byte more than asked for, because the decoder begins at the second.
    memory_.assign(create.memory_size + 1, 0xA5);
    create.memory = memory_.data() + 1;
    MP4DEC_Create(&create, &handle);
    picture.resize(width * height + 2 * ChromaSize());
  }
  static Decoder For(const Bytes& stream) {
    uint32_t interlaced;
    _VEK_VIDEO_INFORMATION_STRU info = {0, 0, &interlaced};
    MP4DEC_InterpretVOL(stream.data(), static_cast<uint32_t>(stream.size()), &info);
    // Built in place in the caller's object. A copy would have the handle of a decoder that lives
    // in the memory of the original.
    return {info.width, info.height};
  }

  uint32_t Decode(const Bytes& frame) {
    _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU record = {};
    // The three planes lie one behind the other without padding, so that a picture can be compared
    // or hashed as a whole.
    uint8_t* const cb = picture.data() + width * height;
    record.picture[0] = {picture.data(), cb, cb + ChromaSize()};
    record.stream = frame.data();
    record.stream_length = static_cast<uint32_t>(frame.size());
    return static_cast<uint32_t>(MP4DEC_DecodeOneFrame(handle, &record));
  }
  std::string Watermark() const {
    const uint8_t* payload = nullptr;
    const int32_t length = MP4DEC_GetWatermark(handle, &payload);
    // With a null payload and a length of 0 this is an empty string, which stands for no
    // watermark.
    return {payload, payload + length};
  }

  const uint32_t width, height;
  void* handle = nullptr;
  Bytes picture;

 private:
  size_t ChromaSize() const { return width / 2 * (height / 2); }

  Bytes memory_;
};

// Each VOP with the headers in front of it.
inline std::vector<Bytes> ReadFrames(const std::string& name) {
  const Bytes stream = writers::ReadFile(kData + name + ".m4v");
  std::vector<Bytes> frames;
  auto start = stream.begin();
  for (const zelvo::Unit unit : zelvo::Units(stream)) {
    // Units other than VOPs aren't dropped: the start stays where it is, so they go in front of
    // the next VOP. What follows the last VOP belongs to no frame.
    if (unit[0] != 0xB6) continue;
    const size_t end = unit.Offset() + unit.WithStartCode().size();
    frames.emplace_back(start, stream.begin() + static_cast<ptrdiff_t>(end));
    start += std::ssize(frames.back());
  }
  return frames;
}

inline std::vector<std::string> ReadHashes(const std::string& name) {
  std::ifstream file(kData + name + ".md5");
  // A file that can't be opened gives an empty list, which the caller has to check.
  return {std::istream_iterator<std::string>(file), {}};
}

inline char TypeOf(const Bytes& frame) {
  // Stays 3, shown as '?', if no type can be read.
  uint32_t type = 3;
  MP4DEC_GetFrameType(frame.data(), static_cast<uint32_t>(frame.size()), &type);
  return "IPB?"[type];
}

// In the order of display; empty for a frame that failed.
inline std::vector<Bytes> Play(Decoder& decoder, const std::vector<Bytes>& frames) {
  std::vector<Bytes> pictures;
  for (const Bytes& frame : frames) {
    const Bytes picture = decoder.Decode(frame) == kCodecOk ? decoder.picture : Bytes();
    // A B-VOP goes in front of the reference decoded before it. I P B B grows as I, I P, I B P, I
    // B B P. The check for an empty list keeps the position inside it when a B-VOP comes first.
    pictures.insert(pictures.end() - (TypeOf(frame) == 'B' && !pictures.empty()), picture);
  }
  return pictures;
}

inline std::vector<Bytes> Play(const std::vector<Bytes>& frames) {
  Decoder decoder = Decoder::For(frames.at(0));
  return Play(decoder, frames);
}

// A unit of bits as they are printed, with blanks anywhere. A '|' is stuffing up to the next byte, as at the end.
inline Bytes Unit(uint8_t code, const std::string& digits) {
  Bytes bytes = {0, 0, 1, code};
  int used = 0;
  const auto put = [&](bool bit) {
    if (used == 0) bytes.push_back(0);
    // The first digit becomes the highest bit of its byte.
    bytes.back() |= static_cast<uint8_t>(bit << (7 - used));
    used = (used + 1) % 8;
  };
  for (const char digit : digits + '|') {
    // A '|' puts a 0 here, and the loop below fills up with ones: 101 ends as 10101111. At a byte
    // boundary it makes a whole byte, 01111111.
    if (digit != ' ') put(digit == '1');
    while (digit == '|' && used != 0) put(true);
  }
  return bytes;
}

}  // namespace mpeg4_test
