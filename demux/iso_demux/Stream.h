#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "demux/iso_demux/Boxes.h"

namespace zelvo::iso {

// The samples of one track in a movie fragment, run by run.
struct FragmentTrack {
  enum Field : uint32_t { kDuration = 0x100, kSize = 0x200, kComposition = 0x800 };

  std::span<const uint8_t> boxes;  // behind the current run
  uint64_t base = 0;               // in the media data, from which the places of the runs count; may lie before it
  uint32_t default_duration = 0;
  uint32_t default_size = 0;

  uint32_t flags = 0;  // the fields that the entries have
  Table entries;
  uint32_t next = 0;
  uint64_t data_offset = 0;  // in the media data, of the next sample
  bool begun = false;
  // Samples that are all alike take no room in the index, but at least a byte each in the media data.
  size_t alike_left = 0;

  // Moves to the next run when this one is used up. False behind the last one.
  bool HasSample();
  uint32_t Value(Field field, uint32_t fallback) const;
  uint32_t Size() const { return Value(kSize, default_size); }
  // How many samples the next one stands for: those that have nothing of their own are all like it.
  uint32_t Alike() const { return flags ? 1 : entries.Count() - next; }
  void PassRun();

 private:
  bool read_trun_box(std::span<const uint8_t> payload);
};

// The position in a pushed stream, and what has been gathered of it.
struct Stream {
  enum class Phase {
    kFindStart,
    kFindMovie,
    kGatherMovie,
    kSamples,
    kFindFragment,
    kGatherFragment,
    kFindData,
    kGatherData,
    kFragmentSamples,
    kPassingSamples,  // of a fragment that is too large to be gathered
  };

  Phase phase = Phase::kFindStart;
  // The "moov" box, and behind it the index of a fragment and its media data.
  std::span<uint8_t> index_area;
  std::span<uint8_t> frame_area;
  uint64_t fragment_offset = 0;  // in the file
  uint32_t fragment_size = 0;
  uint64_t data_offset = 0;  // in the file, of the fragment's media data
  uint64_t data_size = 0;
  std::span<uint8_t> fragment_data;  // what has been gathered of it
  uint64_t fragment_left = 0;        // bytes that its samples may still have: runs can name the same data
  uint64_t offset = 0;               // in the file, of the next byte of the input
  uint64_t next_box = 0;             // in the file, while the "moov" box is looked for
  uint32_t movie_size = 0;
  uint32_t video_end = 0;  // ms
  uint32_t gathered = 0;   // of what is being gathered, and its size
  uint32_t wanted = 0;

  // The sample that is being gathered.
  bool chosen = false;
  Track* track = nullptr;
  uint64_t sample_offset = 0;
  uint32_t lead = 0;
  bool key = false;

  std::array<FragmentTrack, Movie::kMaxTracks> fragment;
  std::array<uint64_t, kKinds> ticks = {};  // played of each kind
  bool has_jumped = false;                  // since play began: fragments tell better where they belong
};

// What was pushed and has not been used yet.
class Input {
 public:
  Input(std::span<const uint8_t> data, Stream& stream) : data_(data), stream_(stream) {}

  size_t Left() const { return data_.size(); }
  std::span<const uint8_t> Data() const { return data_; }
  std::span<const uint8_t> Take(uint64_t count);
  void Drop() { data_ = {}; }

  // Moves to the next box of one of the types. False when the input has none; the bytes that may begin one stay.
  bool find_key_box(std::initializer_list<uint32_t> types);
  // Moves to the "moov" box at the top of the file: what others hold may look like one.
  bool find_movie();
  // Appends to what has been gathered in the area; false while some of the wanted bytes are missing.
  bool get_index_data(std::span<uint8_t> area);

 private:
  std::span<const uint8_t> data_;
  Stream& stream_;
};

struct Context;

// Each answers an IsoResult, kIsoOk with a frame in the output record.
uint32_t get_stream_frame(Context& context, Input& input);
uint32_t get_fragment_frame(Context& context, Input& input);
// The chosen sample, as soon as the input has come so far.
uint32_t take_chosen_sample(Context& context, Input& input);

// No more data follow: gives what has come of a fragment.
void end_fragment(Context& context);

}  // namespace zelvo::iso
