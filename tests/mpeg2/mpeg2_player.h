/*
 * Loads a test stream with its expected sums, decodes it and puts the frames in the order of
 * display, so that a test can compare two lists of MD5 sums. Stream cuts the file into pictures,
 * Decoder::Play decodes them one by one into a single Frame, and DisplayOrder takes a copy of the
 * samples after each success. The copy is needed because the next picture is decoded into the same
 * planes.
 */
#pragma once

#include <algorithm>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

#include "codecs/mpeg2/mpeg2.h"
#include "common/StartCode.h"
#include "tests/support/Md5.h"
#include "tests/writers/ElementaryStream.h"

namespace mpeg2_test {

using Bytes = std::vector<uint8_t>;
using Sums = std::vector<std::string>;

constexpr int32_t kDamaged = kCodecDamagedData, kUnsupported = kCodecUnsupported;

inline Bytes Join(const std::vector<Bytes>& pieces) {
  Bytes all;
  for (const Bytes& piece : pieces) all.insert(all.end(), piece.begin(), piece.end());
  return all;
}

// Cut in front of each start code for which cuts(code, the one before) holds.
template <class Cuts>
std::vector<Bytes> Cut(const Bytes& data, Cuts cuts) {
  // The first unit opens a piece whatever cuts says; before is then -1. Each later unit either
  // opens a new piece or is added to the last one, start code included, so Join gives the units
  // back in their order.
  std::vector<Bytes> pieces;
  int before = -1;
  for (const zelvo::Unit unit : zelvo::Units(data)) {
    if (pieces.empty() || cuts(unit[0], before)) pieces.emplace_back();
    const auto bytes = unit.WithStartCode();
    pieces.back().insert(pieces.back().end(), bytes.begin(), bytes.end());
    before = unit[0];
  }
  return pieces;
}

inline bool IsSlice(int code) {
  return code >= 1 && code <= 0xAF;
}

struct Stream {
  explicit Stream(const std::string& name) {
    const std::string path = TEST_DATA_DIR "/mpeg2/" + name;
    const Bytes data = writers::ReadFile(path + ".m2v");
    // Seven bytes are the start code and the two 12-bit sizes. The file therefore has to begin
    // with a sequence header.
    MP2DEC_InterpretSHDR(data.data(), 7, &size);
    // A picture ends where something other than a slice follows a slice. With the codes B3 B5 00
    // B5 01 02 00, the cut falls before the last 00. The sequence end code B7 stays with the
    // picture before it.
    pictures = Cut(data, [](int code, int before) { return IsSlice(before) && !IsSlice(code) && code != 0xB7; });
    // A list that cannot be opened leaves sums empty, which a test has to check for itself.
    std::ifstream judged(path + ".md5");
    sums.assign(std::istream_iterator<std::string>(judged), {});
  }

  _VEK_VIDEO_INFORMATION_STRU size = {};
  std::vector<Bytes> pictures;  // frames or fields, each with the headers in front of it
  Sums sums;                    // in the order of display
};

// Each plane in a heap block of its own size, where the address sanitizer watches its ends.
struct Frame {
  Frame(uint32_t width, uint32_t height)
      : planes{Bytes(width * height, 0xEE), Bytes(width / 2 * (height / 2), 0xEE),
               Bytes(width / 2 * (height / 2), 0xEE)} {}
  // The pointers hold only as long as this Frame lives and its planes are not resized.
  _VEK_VIDEO_DECODER_PICTURE_PLANES Triplet() { return {planes[0].data(), planes[1].data(), planes[2].data()}; }
  Bytes Samples() const { return Join(planes); }
  std::string Sum() const { return Md5(Samples()); }

  std::vector<Bytes> planes;
};

// Takes frames in the order of decoding.
class DisplayOrder {
 public:
  // A B frame goes in front of the last frame, which is the reference decoded ahead of it; others
  // go to the end. Decoding 0 3 1 2 gives 0, then 0 3, then 0 1 3, then 0 1 2 3. A B frame that
  // comes first has nothing to go in front of.
  void Add(Bytes frame, bool b) { frames_.insert(frames_.end() - (b && !frames_.empty()), std::move(frame)); }
  const std::vector<Bytes>& Frames() const { return frames_; }
  Sums ToSums() const {
    Sums sums;
    for (const Bytes& frame : frames_) sums.push_back(Md5(frame));
    return sums;
  }

 private:
  std::vector<Bytes> frames_;
};

// MP2DEC_GetFrameType counts from 0, so B is 2 and not the 3 of the picture header. The result is
// ignored, and the type is 0, not B, unless the call sets it.
inline bool IsB(const Bytes& picture) {
  uint32_t type = 0;
  MP2DEC_GetFrameType(picture.data(), static_cast<int32_t>(picture.size()), &type);
  return type == 2;
}

// In memory that is neither cleared nor aligned.
class Decoder {
 public:
  Decoder(uint32_t width, uint32_t height) : frame(width, height) {
    _VIDEO_DECODER_CREATE_PARAM_STRU create = {};
    create.width = width;
    create.height = height;
    MP2DEC_GetMemSize(&create);
    // The spare byte lets the block start at data() + 1, off any alignment, and the fill of 0xC9
    // shows up code that expects zeros. As a member the block lasts as long as the handle that was
    // created in it.
    memory_.assign(create.memory_size + 1, 0xC9);
    create.memory = memory_.data() + 1;
    MP2DEC_Create(&create, &handle);
  }
  explicit Decoder(const Stream& stream) : Decoder(stream.size.width, stream.size.height) {}

  // The samples land in frame and the state of the call in frame_info, both overwritten by the
  // next call.
  int32_t Decode(const Bytes& data) {
    const Bytes exact = data;  // no capacity behind it that would hide a read
    _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU record = {};
    record.picture[0] = frame.Triplet();
    record.stream = exact.data();
    record.stream_length = static_cast<uint32_t>(exact.size());
    record.frame_info = &frame_info;
    return MP2DEC_DecodeOneFrame(handle, &record);
  }

  DisplayOrder Play(const std::vector<Bytes>& pictures) {
    DisplayOrder shown;
    for (const Bytes& picture : pictures) {
      // Pictures with another result are passed over. A lone first field is one of them, so a
      // stream of fields gives one frame for two pictures, placed by the type of its second field.
      if (Decode(picture) == kCodecOk) shown.Add(frame.Samples(), IsB(picture));
    }
    return shown;
  }

  void* handle = nullptr;
  Frame frame;
  uint32_t frame_info = 0;

 private:
  Bytes memory_;
};

}  // namespace mpeg2_test
