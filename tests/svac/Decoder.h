/*
 * Feeds byte vectors to the SVAC decoder and keeps what comes back, for tests that compare
 * pictures or spoil streams. A Stream reads recorded access units and their hashes, and takes from
 * the first sequence header the Format that a Decoder is made with. Decode() leaves planes, size
 * and surveillance data in public members until the next call; Picture() joins the planes for
 * hashing. Split() and Join() take an access unit apart and put it together again, so that a test
 * can change its units in between.
 */
#pragma once

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <memory>
#include <string>
#include <vector>

#include "codecs/support/carver.h"
#include "codecs/svac/svac.h"
#include "common/ByteReader.h"
#include "common/StartCode.h"

namespace svac_test {

using Bytes = std::vector<uint8_t>;

struct Format {
  uint32_t width = 0;
  uint32_t height = 0;
  bool scalable = false;
};

// A decoder in memory that is neither aligned nor clean.
class Decoder {
 public:
  // The codec's block starts one byte into the vector, hence the extra byte. If the codec refuses
  // the format, memory_ stays empty and handle null.
  explicit Decoder(Format format, uint8_t dirt = 0xA5) : format_(format) {
    uint32_t extension[] = {format.scalable};
    _VIDEO_DECODER_CREATE_PARAM_STRU create = {};
    create.width = format.width;
    create.height = format.height;
    create.extension = extension;
    if (SVAC_GetDecoderMemSize(&create) != kCodecOk) return;
    memory_.assign(create.memory_size + 1, dirt);
    create.memory = memory_.data() + 1;
    SVAC_CreateDecoder(&create, &handle);
  }
  ~Decoder() { Carver::Forget(memory_.data(), memory_.size()); }

  // Each plane and the stream lie in a block of their exact size, for the address sanitizer.
  uint32_t Decode(const Bytes& unit, bool nv12 = false) {
    const size_t area = size_t{format_.width} * format_.height;
    // For 32x32 this makes 1024 bytes of luma and 256 for each chroma plane. With nv12 both chroma
    // components go to cb, which then has 512.
    y.assign(area, kUnwritten);
    cb.assign(nv12 ? area / 2 : area / 4, kUnwritten);
    cr.assign(area / 4, kUnwritten);
    const std::unique_ptr<uint8_t[]> stream(new uint8_t[unit.size()]);
    std::copy(unit.begin(), unit.end(), stream.get());
    _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU record = {};
    record.picture[0] = {y.data(), cb.data(), cr.data()};
    record.stream = stream.get();
    record.stream_length = static_cast<uint32_t>(unit.size());
    record.frame_info = &fields;
    record.nv12 = nv12;
    surveillance = {};
    const int32_t result = SVAC_DecodeOneFrame(handle, &record, &surveillance);
    // The record began zeroed, so a call that reports no size leaves 0x0 here, and Picture() is
    // empty instead of showing an earlier size.
    width = record.width;
    height = record.height;
    return static_cast<uint32_t>(result);
  }

  // The planes one behind the other.
  Bytes Picture() const {
    // Fits planar output only: a quarter of the area is taken from cb and from cr.
    const ptrdiff_t area = ptrdiff_t{width} * height;
    Bytes all(y.begin(), y.begin() + area);
    for (const Bytes* plane : {&cb, &cr}) all.insert(all.end(), plane->begin(), plane->begin() + area / 4);
    return all;
  }

  static constexpr uint8_t kUnwritten = 0xEE;
  void* handle = nullptr;
  Bytes y, cb, cr;
  uint32_t width = 0, height = 0, fields = 0;
  SVAC_SURVEILLANCE_INFO surveillance = {};

 private:
  Format format_;
  Bytes memory_;
};

// The NAL units of an access unit, with their start codes.
inline std::vector<Bytes> Split(const Bytes& access_unit) {
  std::vector<Bytes> units;
  for (const zelvo::Unit unit : zelvo::Units(access_unit)) {
    const auto bytes = unit.WithStartCode();
    units.emplace_back(bytes.begin(), bytes.end());
  }
  return units;
}

inline Bytes Join(const std::vector<Bytes>& units) {
  Bytes all;
  for (const Bytes& unit : units) all.insert(all.end(), unit.begin(), unit.end());
  return all;
}

// The type lies in bits 2 to 5 of the byte behind the start code: 0x5C gives 7. A unit too short
// to have that byte counts as type 0.
inline int TypeOf(const Bytes& unit) {
  return unit.size() > 3 ? unit[3] >> 2 & 15 : 0;
}

// Bit 1 marks an encrypted unit, which doesn't count. A type other than 0 implies that unit[3]
// exists.
inline bool IsSlice(const Bytes& unit) {
  return TypeOf(unit) >= 1 && TypeOf(unit) <= 4 && !(unit[3] & 2);
}

// NAME.au holds the access units, each behind its length. NAME.library.md5, or else NAME.md5, has a hash a picture.
struct Stream {
  explicit Stream(const std::string& name) {
    const std::string path = TEST_DATA_DIR "/svac/" + name;
    std::ifstream file(path + ".au", std::ios::binary);
    const Bytes data(std::istreambuf_iterator<char>(file), {});
    for (size_t at = 0; at + 4 <= data.size(); at += 4 + units.back().size()) {
      const uint8_t* first = data.data() + at + 4;
      units.emplace_back(first, first + zelvo::ByteReader(std::span(data).subspan(at)).U32Le());
    }
    std::ifstream list(path + (std::filesystem::exists(path + ".library.md5") ? ".library.md5" : ".md5"));
    hashes.assign(std::istream_iterator<std::string>(list), {});

    for (const Bytes& unit : Split(units.at(0))) {
      if (TypeOf(unit) != 7 || unit[3] & 2) continue;
      // With bit 0 set a length byte follows the header byte, so the content begins at 5 instead
      // of 4.
      const size_t before = 4 + (unit[3] & 1);
      uint32_t words[3] = {};
      _VEK_VIDEO_INFORMATION_STRU info = {0, 0, words};
      SVAC_InterpretSequenceHdr(unit.data() + before, static_cast<uint32_t>(unit.size() - before), &info);
      format = {info.width, info.height, words[2] != 0};
      break;
    }
  }

  std::vector<Bytes> units;
  std::vector<std::string> hashes;
  Format format;
};

}  // namespace svac_test
