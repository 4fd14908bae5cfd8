/*
 * Drives the decoder's C interface for the tests, from a file to a list of results. Stream splits
 * a file into NAL units, groups them into access units and reads the format from a sequence set.
 * Player makes a decoder for that format, hands it one joined access unit at a time in a ring of
 * records, and gets each back through a callback that must come in the same order. On top of it,
 * play() lists what became of each unit, and hashes() sorts the pictures for display.
 */
#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <functional>
#include <iterator>
#include <map>
#include <memory>
#include <ostream>
#include <span>
#include <string>
#include <thread>
#include <vector>

#include "codecs/hevc/hevc.h"
#include "common/StartCode.h"
#include "tests/support/Md5.h"

// Plays H.265 files through the decoder's interface.

namespace hevc_player {

using Bytes = std::vector<uint8_t>;

constexpr auto kOk = static_cast<int32_t>(kCodecOk);
constexpr auto kFatal = static_cast<int32_t>(kCodecFatal);

enum NalType { kBla = 16, kIdr = 19, kCra = 21, kVps = 32, kSps, kPps, kDelimiter, kEndOfSequence, kPrefixSei = 39 };

// Without its start code.
struct Nal : Bytes {
  // The type is in bits 1 to 6 of the first byte: 0x42 gives 33, a sequence set. The NAL must not
  // be empty.
  int Type() const { return front() >> 1 & 63; }
  bool IsSlice() const { return Type() < kVps; }
  // The top bit of the third byte, right behind the two header bytes, marks the first slice of a
  // picture.
  bool StartsPicture() const { return IsSlice() && at(2) >> 7; }
};

struct AccessUnit : std::vector<Nal> {
  bool Has(int type) const {
    return std::any_of(begin(), end(), [&](const Nal& nal) { return nal.Type() == type; });
  }
  // The type of the first slice, or -1 if the unit has none, which Stream uses to tell whether a
  // picture has begun.
  int PictureType() const {
    const auto slice = std::find_if(begin(), end(), std::mem_fn(&Nal::IsSlice));
    return slice == end() ? -1 : slice->Type();
  }
  Bytes Join() const {
    Bytes bytes;
    for (const Nal& nal : *this) {
      // The added bytes are zeros, so with the 1 behind them a slice gets a start code of three
      // bytes and other NALs one of four.
      bytes.resize(bytes.size() + (nal.IsSlice() ? 2 : 3));
      bytes.push_back(1);
      bytes.insert(bytes.end(), nal.begin(), nal.end());
    }
    return bytes;
  }
};

struct Format {
  uint32_t width = 0;
  uint32_t height = 0;
  // Word 3 is nonzero for samples of two bytes, and words 5 to 8 are the left, right, top and
  // bottom margins in luma samples. Creation passes on words 2 to 4.
  uint32_t words[11] = {};  // of HEVCDEC_InterpretSPS

  int32_t Read(std::span<const uint8_t> sps) {
    _VEK_VIDEO_INFORMATION_STRU info = {0, 0, words};
    const int32_t result = HEVCDEC_InterpretSPS(sps.data(), static_cast<uint32_t>(sps.size()), &info);
    width = info.width;
    height = info.height;
    return result;
  }
};

struct Stream {
  Format format;  // of the first sequence parameter set
  std::vector<AccessUnit> units;

  explicit Stream(const std::string& path) {
    std::ifstream in(path, std::ios::binary);
    const Bytes file(std::istreambuf_iterator<char>(in), {});
    for (const zelvo::Unit unit : zelvo::Units(file)) {
      const auto payload = unit.Payload();
      Nal nal{{payload.begin(), payload.end()}};
      while (nal.back() == 0) nal.pop_back();
      const int type = nal.Type();
      // While no set has given a width, the next one is tried.
      if (type == kSps && !format.width) format.Read(nal);
      const bool leads = nal.StartsPicture() || (type >= kVps && type <= kDelimiter) || type == kPrefixSei;
      // A leading NAL opens a new unit only if the current one already has a slice. So parameter
      // sets stay with the picture that follows them, and an end of sequence with the one before.
      if (units.empty() || (leads && units.back().PictureType() >= 0)) units.emplace_back();
      units.back().push_back(nal);
    }
  }
};

using Block = std::unique_ptr<uint8_t[]>;
// A fill pattern by which tests tell memory that the decoder hasn't written.
constexpr uint8_t kUnwritten = 0xA5;
inline Block allocate(size_t size) {
  Block block = std::make_unique_for_overwrite<uint8_t[]>(size);
  std::memset(block.get(), kUnwritten, size);
  return block;
}

// One access unit on its way through the decoder, with its planes.
struct Picture {
  _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU record = {};
  uint32_t frame_info[2] = {};
  Bytes data;
  Block planes[3];
  int32_t result = 0;
  size_t index = 0;

  // What the window of a format shows of the three planes.
  Bytes Cropped(const Format& format) const {
    const uint32_t* window = format.words + 5;
    const size_t sample = format.words[3] ? 2 : 1;
    Bytes out;
    for (int c = 0; c < 3; ++c) {
      const int half = c > 0;
      for (size_t y = window[2] >> half; y < (format.height - window[3]) >> half; ++y) {
        // The row step is the record's width without a factor for the sample size, so it counts
        // bytes, while the column bounds are in samples and get multiplied.
        const uint8_t* row = planes[c].get() + y * (record.width >> half);
        out.insert(out.end(), row + (window[0] >> half) * sample, row + ((format.width - window[1]) >> half) * sample);
      }
    }
    return out;
  }
};

struct Options {
  uint32_t threads = 1;
  uint32_t thread_type = 0;
  bool nv12 = false;
};

// A create record with its tables.
struct Creation {
  Creation(const Format& format, const Options& options) : words{format.words[2], format.words[3], format.words[4]} {
    record.width = format.width;
    record.height = format.height;
    record.extension = words;
    record.buffers = buffers;
    record.buffer_sizes = sizes;
    record.threads = options.threads;
    record.thread_type = options.thread_type;
  }
  // The record points into this very object, so a copy would still refer to the tables of the
  // first.
  Creation(const Creation&) = delete;

  bool Allocate() {
    if (HEVCDEC_GetDecoderMemSize(&record) != kOk) return false;
    // The sizes end at the first zero. The blocks own the memory; as the vector grows the pointers
    // move but not the memory, so those already in buffers stay valid.
    for (int i = 0; sizes[i]; ++i) buffers[i] = blocks.emplace_back(allocate(sizes[i])).get();
    return true;
  }

  uint32_t words[3];
  uint32_t sizes[kCodecBufferCount] = {};
  void* buffers[kCodecBufferCount] = {};
  std::vector<Block> blocks;
  _VIDEO_DECODER_CREATE_PARAM_STRU record = {};
};

class Player {
 public:
  // Called with every access unit in the order of the callbacks.
  using Sink = std::function<void(Picture&)>;

  // One record more than threads: the next is filled while all of them may be busy.
  Player(const Format& format, const Options& options, Sink sink)
      : creation_(format, options), sink_(std::move(sink)), pictures_(options.threads + 1) {
    if (!creation_.Allocate() || HEVCDEC_CreateDecoder(&creation_.record, &decoder_) != kOk) std::abort();
    HEVCDEC_SetPostDecodeCallBack(decoder_, CallBack, this);
    // Bytes of the luma plane: 48x32 takes 1536, or 3072 with two-byte samples. Each chroma plane
    // has a quarter of that, or the second has half when it holds pairs.
    const size_t luma = size_t{format.width} * format.height << format.words[3];
    for (Picture& picture : pictures_) {
      for (int c = 0; c < 3; ++c)
        picture.planes[c] = allocate(c == 0 ? luma : c == 1 && options.nv12 ? luma / 2 : luma / 4);
      // The record keeps addresses inside its Picture, so the vector must not change size after
      // this.
      picture.record.picture[0] = {picture.planes[0].get(), picture.planes[1].get(), picture.planes[2].get()};
      picture.record.frame_info = picture.frame_info;
      picture.record.nv12 = options.nv12;
    }
  }
  // Runs before the members are destroyed, so late callbacks still find the sink, the pictures and
  // the buffers.
  ~Player() { HEVCDEC_WaitThreadsAndDestroy(decoder_); }

  void* Decoder() const { return decoder_; }
  void Flush() { HEVCDEC_WaitAllThreadsDone(decoder_); }

  // The record that the next access unit goes with.
  _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* Prepare(Bytes unit) {
    // The slot follows from the number of units taken so far, so a refused unit's slot is simply
    // filled again by the next call.
    Picture& picture = pictures_[taken_ % pictures_.size()];
    picture.data = std::move(unit);
    // An empty vector may have a null data pointer; with capacity for a byte, an empty unit has an
    // address too.
    picture.data.reserve(1);
    picture.record.stream = picture.data.data();
    picture.record.stream_length = static_cast<uint32_t>(picture.data.size());
    picture.index = taken_;
    return &picture.record;
  }

  int32_t Offer(Bytes unit) { return Offer(Prepare(std::move(unit))); }

  // Offers it until it is taken; not after a reset.
  void Decode(Bytes unit) {
    _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* record = Prepare(std::move(unit));
    // Watches the count and not the result, because a unit that failed was taken although its
    // result isn't kOk.
    for (const size_t before = taken_; Offer(record), taken_ == before;)
      std::this_thread::sleep_for(std::chrono::microseconds(50));
  }

 private:
  // Without frame threads, a unit that fails is called back and then refused.
  int32_t Offer(_VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* record) {
    const int32_t result = HEVCDEC_DecodeOneFrame(decoder_, record);
    // If the callbacks are ahead of the count, this unit has already been called back and must not
    // be offered again. Either way, one offer adds at most one.
    if (result == kOk || called_back_ > taken_) ++taken_;
    return result;
  }

  static void CallBack(int32_t result, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* record, void*, int32_t, void* user) {
    auto* player = static_cast<Player*>(user);
    // Takes the next slot in order of submission and counts before calling the sink.
    Picture& picture = player->pictures_[player->called_back_++ % player->pictures_.size()];
    if (record != &picture.record) std::abort();  // out of order
    picture.result = result;
    if (player->sink_) player->sink_(picture);
  }

  Creation creation_;
  Sink sink_;
  std::vector<Picture> pictures_;
  void* decoder_ = nullptr;
  size_t taken_ = 0;
  // Atomic because callbacks may come from the decoder's threads while Offer() reads it.
  std::atomic<size_t> called_back_ = 0;
};

struct Outcome {
  int32_t result;
  int32_t poc;
  std::string md5;
  bool operator==(const Outcome&) const = default;
};

// What became of each access unit.
inline std::vector<Outcome> play(const Format& format, const std::vector<AccessUnit>& units, const Options& options) {
  std::vector<Outcome> outcomes;
  Player player(format, options, [&](Picture& picture) {
    outcomes.push_back({picture.result, 0, ""});
    if (picture.result == kOk)
      outcomes.back() = {kOk, static_cast<int32_t>(picture.record.attribute), Md5(picture.Cropped(format))};
  });
  for (const AccessUnit& unit : units) player.Decode(unit.Join());
  // The sink writes to a local vector, so all callbacks have to be over before it is returned.
  player.Flush();
  return outcomes;
}

// The MD5 of every picture in the order of display, with a word for each that failed.
inline std::vector<std::string> hashes(const Stream& stream, const Options& options) {
  const std::vector<Outcome> outcomes = play(stream.format, stream.units, options);
  std::multimap<std::pair<int, int32_t>, std::string> pictures;  // by sequence and order count
  int sequence = 0;
  for (size_t i = 0; i < outcomes.size(); ++i) {
    const int type = stream.units[i].PictureType();
    // IDR and BLA pictures begin a new sequence, where order counts start afresh. A CRA picture
    // does so only after an end of sequence, which is counted below, behind its own picture.
    sequence += type >= kBla && type < kCra;
    // Result 0 means that no picture came of the unit. A failed one has order count 0 from play()
    // and sorts there within its sequence.
    if (outcomes[i].result != 0)
      pictures.insert({{sequence, outcomes[i].poc}, outcomes[i].result == kOk ? outcomes[i].md5 : "failed"});
    sequence += stream.units[i].Has(kEndOfSequence);
  }
  std::vector<std::string> shown;
  for (const auto& [place, hash] : pictures) shown.push_back(hash);
  return shown;
}

// One of each thread mode.
inline constexpr Options kThreadModes[] = {{1, 0}, {4, 0}, {3, 1}, {6, 1}};

// GoogleTest finds this by argument lookup and builds test names from it, so the text must be
// unique for each mode and keep to letters, digits and underscores: {4, 0} gives 4_frame_threads.
inline void PrintTo(const Options& options, std::ostream* out) {
  *out << options.threads << (options.thread_type ? "_row_threads" : "_frame_threads");
}

}  // namespace hevc_player
