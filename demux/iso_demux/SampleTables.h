#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "common/ByteReader.h"
#include "demux/iso_demux/SampleEntry.h"

namespace zelvo::iso {

enum Kind : uint32_t { kVideo, kAudio, kText, kHint, kKinds };

// The entries of a table box, each of the same number of big-endian words, read in place.
class Table {
 public:
  Table() = default;
  Table(std::span<const uint8_t> entries, uint32_t count, uint32_t words)
      : entries_(entries), count_(count), words_(words) {}

  uint32_t Count() const { return count_; }
  uint32_t Word(uint32_t entry, uint32_t word = 0) const {
    ByteReader in(entries_);
    in.Seek((uint64_t{entry} * words_ + word) * sizeof(uint32_t));
    return in.U32Be();
  }

 private:
  std::span<const uint8_t> entries_;
  uint32_t count_ = 0;
  uint32_t words_ = 1;
};

// Where playing on has got to in a table of (samples, value of each). A frame costs the same at the end of a long file
// as at its start, and so does the one before it: seeks may go back frame by frame.
struct ValueCursor {
  uint32_t entry = 0;
  uint64_t first_sample = 0;
  uint64_t sum = 0;  // of the values of all samples before it

  // Moves to the entry that holds the sample, or the one in which the sum reaches beyond a total; false when none does.
  bool Find(const Table& table, uint64_t sample);
  bool FindTotal(const Table& table, uint64_t total);

 private:
  void Pass(const Table& table);
  void GoBack(const Table& table);
};

// A run of chunks that hold the same number of samples each.
struct ChunkRun {
  static constexpr uint32_t kNone = 0xFFFFFFFF;

  uint32_t number = kNone;
  uint32_t first_chunk = 0;
  uint32_t chunks = 0;
  uint32_t samples_per_chunk = 0;
  uint32_t description = 0;
  uint64_t first_sample = 0;

  uint64_t Samples() const { return uint64_t{chunks} * samples_per_chunk; }
};

struct FrameInfo {
  uint64_t offset = 0;  // in the file
  uint32_t size = 0;
  uint32_t description = 0;
};

struct FrameTime {
  uint32_t ms = 0;  // at which the frame is shown
  bool no_duration = false;
};

// A track numbers its frames from 0. A frame is a sample, but of sound whose samples are single moments of a
// few bytes a frame is a chunk.
struct Track {
  uint32_t id = 0;
  Kind kind = kKinds;
  uint32_t timescale = 0;
  uint64_t duration = 0;
  SampleDescriptions descriptions;
  Table durations;     // samples, ticks
  Table compositions;  // samples, ticks from decoding to showing
  Table keys;          // numbers, from 1
  bool lists_keys = false;
  Table runs;    // first chunk (from 1), samples in each chunk, description (from 1)
  Table chunks;  // file offsets
  bool long_offsets = false;
  Table sizes;
  uint32_t sample_size = 0;  // of every sample, or 0
  uint32_t sample_count = 0;
  // Of the samples in movie fragments that don't say so themselves.
  uint32_t fragment_duration = 0;
  uint32_t fragment_size = 0;

  SampleEntry entry;  // the description of the latest frame

  bool IsChunkFramed() const {
    constexpr uint32_t kMaxMoment = 16;
    if (kind != kAudio || sample_size == 0 || sample_size > kMaxMoment) return false;
    // Frames of silent AAC are as short.
    return sample_size == 1 || descriptions.FirstType() != FourCC("mp4a");
  }
  uint32_t Frames() const { return IsChunkFramed() ? chunks.Count() : sample_count; }
  uint32_t LargestFrame() const;  // of those that the table of sizes lists
  uint64_t SampleTicks() const;   // that the table of durations holds in all
  bool IsKeyFrame(uint32_t frame) const;
  // A time that doesn't fit 32 bits is the nearest one that does.
  uint32_t Milliseconds(double ticks) const;

  // Look-ups; false when the tables don't hold the frame or contradict themselves.
  bool get_frame_info(uint32_t frame, FrameInfo* info);
  bool get_timestamp_by_num(uint32_t frame, FrameTime* time);
  // The frame behind the one that plays at a time; Frames() when there is none.
  uint32_t get_num_by_time(uint32_t ms);
  // The first frame of the first chunk behind a file offset; Frames() when there is none.
  uint32_t FrameBehind(uint64_t offset);
  // The first frame of the chunk that follows a frame's; Frames() when there is none.
  uint32_t FrameBehindChunk(uint32_t frame);
  // The next frame of a chunk that doesn't begin in front of a file offset, as frame does; or the next chunk's first.
  uint32_t FrameReaching(uint64_t offset, uint32_t frame, const FrameInfo& info);

 private:
  bool ReadRun(uint32_t number, uint64_t first_sample);
  bool ReadRunBefore();
  bool FindRunOfSample(uint64_t sample);
  bool FindRunOfChunk(uint32_t chunk);
  uint64_t get_chunk_offset(uint32_t chunk) const;
  double TicksPerSample();

  ValueCursor duration_cursor_;
  ValueCursor composition_cursor_;
  ChunkRun run_;
  // The place of the latest frame, from which that of the next one follows.
  uint32_t placed_frame_ = 0;
  uint32_t placed_chunk_ = ChunkRun::kNone;
  uint64_t placed_offset_ = 0;
  std::optional<double> ticks_per_sample_;  // 0 when the tables don't tell
};

// The listed key frames, as far as their numbers rise: those that go to and fro would have the table of times walked
// through for each.
struct KeyWalk {
  uint32_t entry = 0;
  uint32_t number = 0;  // of the key frame, from 1

  bool Next(const Track& track);
};

}  // namespace zelvo::iso
