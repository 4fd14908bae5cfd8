#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <functional>
#include <iterator>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "codecs/avc/avc.h"
#include "common/BitReader.h"
#include "common/StartCode.h"

// Plays H.264 files through the decoder's interface, for tests and measurements.

namespace avc_player {

using Bytes = std::vector<uint8_t>;

inline Bytes read_file(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

struct Format {
  uint32_t width = 0;
  uint32_t height = 0;
  uint32_t words[16] = {};  // of AVC_InterpretSPS

  bool Read(std::span<const uint8_t> sps) {
    _VEK_VIDEO_INFORMATION_STRU info = {0, 0, words};
    if (AVC_InterpretSPS(sps.data(), static_cast<uint32_t>(sps.size()), &info) != kCodecOk) return false;
    width = info.width;
    height = info.height;
    return true;
  }
  bool Fields() const { return words[0]; }
};

struct Stream {
  Format format;  // of the first sequence parameter set
  std::vector<Bytes> units;
  std::vector<uint8_t> idr;  // by unit: display order starts anew
};

// Cuts a file into access units; both fields of a frame make one.
inline Stream split(const Bytes& file) {
  Stream stream;
  Bytes unit;
  size_t open = 0;  // where the units before the next picture begin
  bool picture = false;
  bool top_field = false;
  bool delimited = false;
  const auto close = [&](size_t end) {
    stream.units.emplace_back(unit.begin(), unit.begin() + static_cast<ptrdiff_t>(end));
    unit.erase(unit.begin(), unit.begin() + static_cast<ptrdiff_t>(end));
  };
  for (const zelvo::Unit found : zelvo::Units(file)) {
    const std::span<const uint8_t> nal = found.Payload();
    const int type = nal.empty() ? 0 : nal[0] & 31;
    if (type == 7 && !stream.format.width) stream.format.Read(nal);
    if (type == 9) {
      if (picture) close(unit.size());
      picture = false;
      delimited = true;
    }
    if (type == 1 || type == 5) {
      zelvo::BitReader bits(nal.subspan(1));
      const bool first = bits.ReadUe() == 0;
      bool top = false;
      bool bottom = false;
      if (stream.format.Fields()) {
        bits.ReadUe();
        bits.ReadUe();
        bits.Read(stream.format.words[3]);
        top = bits.Flag() && !bits.Flag();
        bottom = !top;
      }
      const bool second_field = bottom && top_field;
      if (first && picture && !second_field && !delimited) close(open);
      if (stream.idr.size() == stream.units.size()) stream.idr.push_back(type == 5);
      picture = true;
      top_field = top;
    }
    unit.insert(unit.end(), {0, 0, 0, 1});
    unit.insert(unit.end(), nal.begin(), nal.end());
    if (type == 1 || type == 5) open = unit.size();
  }
  if (!unit.empty()) close(unit.size());
  return stream;
}

struct AlignedFree {
  void operator()(void* block) const { std::free(block); }
};
using Block = std::unique_ptr<uint8_t[], AlignedFree>;
inline Block allocate(size_t size) {
  return Block(static_cast<uint8_t*>(std::aligned_alloc(64, (size + 63) / 64 * 64)));
}

// One access unit on its way through the decoder, with its planes.
struct Picture {
  _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU record = {};
  uint32_t frame_info[4] = {};
  Bytes data;
  Block planes;
  int32_t result = 0;
  size_t index = 0;

  size_t Size() const { return size_t{record.width} * record.height * 3 / 2; }
};

struct Options {
  uint32_t threads = 1;
  bool deblock_b = false;
  bool watermark = false;
  bool nv12 = false;
  uint8_t dirt = 0xA5;  // what its memory holds when the decoder gets it
};

class Player {
 public:
  // Called with every picture in the order of the callbacks.
  using Sink = std::function<void(Picture&)>;

  Player(const Format& format, const Options& options, Sink sink)
      : format_(format), nv12_(options.nv12), sink_(std::move(sink)) {
    uint32_t extension[4] = {format.words[4]};
    _VIDEO_DECODER_CREATE_PARAM_STRU create = {};
    create.width = format.width;
    create.height = format.height;
    create.extension = extension;
    create.buffers = buffers_;
    create.buffer_sizes = sizes_;
    create.threads = options.threads;
    if (AVC_GetDecoderMemSize(&create) != kCodecOk) return;
    for (int i = 0; i < kCodecBufferCount; ++i) {
      if (!sizes_[i]) continue;
      blocks_.push_back(allocate(sizes_[i]));
      buffers_[i] = std::memset(blocks_.back().get(), options.dirt, sizes_[i]);
    }
    if (AVC_CreateDecoder(&create, &decoder_) != kCodecOk) return;
    AVC_SetDecoderBDeblock(decoder_, options.deblock_b);
    AVC_SetDecWatermark(decoder_, options.watermark);
    AVC_SetPostDecodeCallBack(decoder_, CallBack, this);
    // One record more than threads: the one being called back is still in use while the next is handed in.
    for (uint32_t i = 0; i < options.threads + 1; ++i) free_.push_back(std::make_unique<Picture>());
    for (auto& picture : free_) picture->planes = allocate(size_t{format.width} * format.height * 3 / 2 + 64);
  }
  ~Player() {
    if (decoder_) AVC_WaitThreadsAndDestroy(decoder_);
  }
  Player(const Player&) = delete;
  Player& operator=(const Player&) = delete;

  bool Ok() const { return decoder_; }
  void* Decoder() const { return decoder_; }

  int32_t Decode(std::span<const uint8_t> unit) {
    Picture& picture = *free_[next_ % free_.size()];
    const size_t luma = size_t{format_.width} * format_.height;
    picture.data.assign(unit.begin(), unit.end());
    picture.record = {};
    picture.record.picture[0] = {picture.planes.get(), picture.planes.get() + luma,
                                 picture.planes.get() + luma + (luma / 4 + 15) / 16 * 16};
    picture.record.stream = picture.data.data();
    picture.record.stream_length = static_cast<uint32_t>(picture.data.size());
    picture.record.frame_info = picture.frame_info;
    picture.record.nv12 = nv12_;
    picture.index = index_++;
    const int32_t result = AVC_DecodeOneFrame(decoder_, &picture.record);
    // A record that was refused is the next one's: those behind it may still be with the decoder.
    if (result == kCodecOk) ++next_;
    return result;
  }
  void Flush() { AVC_WaitAllThreadsDone(decoder_); }

 private:
  static void CallBack(int32_t result, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* record, void*, int32_t, void* user) {
    auto* player = static_cast<Player*>(user);
    for (auto& picture : player->free_) {
      if (&picture->record != record) continue;
      picture->result = result;
      if (player->sink_) player->sink_(*picture);
    }
  }

  Format format_;
  bool nv12_;
  Sink sink_;
  uint32_t sizes_[kCodecBufferCount] = {};
  void* buffers_[kCodecBufferCount] = {};
  std::vector<Block> blocks_;
  void* decoder_ = nullptr;
  std::vector<std::unique_ptr<Picture>> free_;
  size_t next_ = 0;
  size_t index_ = 0;
};

// The planes of a picture, one behind the other, with the lines of a pair of fields in turn as they are shown.
inline Bytes planes(const Picture& picture) {
  Bytes out;
  const auto add = [&](const uint8_t* plane, size_t width, size_t height) {
    for (size_t y = 0; y < height; ++y) {
      const size_t line = picture.frame_info[0] ? y / 2 + (y & 1) * (height / 2) : y;
      out.insert(out.end(), plane + line * width, plane + (line + 1) * width);
    }
  };
  const size_t width = picture.record.width;
  const size_t height = picture.record.height;
  add(picture.record.picture[0].y, width, height);
  add(picture.record.picture[0].cb, width / 2, height / 2);
  add(picture.record.picture[0].cr, width / 2, height / 2);
  return out;
}

inline uint32_t crc32(std::span<const uint8_t> data) {
  uint32_t crc = ~0u;
  for (const uint8_t byte : data) {
    crc ^= byte;
    for (int bit = 0; bit < 8; ++bit) crc = (crc >> 1) ^ (crc & 1 ? 0xEDB88320 : 0);
  }
  return ~crc;
}

// The CRC-32 of every picture that comes out whole, in the order of display.
inline std::vector<uint32_t> hashes(const Stream& stream, const Options& options) {
  // By sequence and order count. Order counts restart with IDR pictures, and where a picture says so: then they fall
  // back by more than pictures ever come out of order.
  constexpr int32_t kFall = 16;
  std::map<std::pair<size_t, int32_t>, uint32_t> pictures;
  {
    size_t sequence = 0;
    int32_t highest = 0;
    Player player(stream.format, options, [&](Picture& picture) {
      const auto order = static_cast<int32_t>(picture.record.attribute);
      if (stream.idr[picture.index] || order < highest - kFall) {
        ++sequence;
        highest = order;
      }
      highest = std::max(highest, order);
      if (picture.result == kCodecOk) pictures[{sequence, order}] = crc32(planes(picture));
    });
    if (!player.Ok()) return {};
    for (const Bytes& unit : stream.units) player.Decode(unit);
  }
  std::vector<uint32_t> out;
  for (const auto& [place, hash] : pictures) out.push_back(hash);
  return out;
}

}  // namespace avc_player
