#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "demux/iso_demux/SampleTables.h"

namespace zelvo::iso {

struct Box {
  static constexpr uint32_t kHeader = 8;

  uint32_t type = 0;
  std::span<const uint8_t> payload;
};

// The next child of a container. False behind the last one, and where the chain of boxes breaks or media data
// begin.
bool ReadBox(std::span<const uint8_t>* rest, Box* box);

struct Movie {
  static constexpr uint32_t kMaxTracks = 4;

  std::array<Track, kMaxTracks> tracks;
  uint32_t track_count = 0;
  std::array<Track*, kKinds> track_of = {};  // the last of its kind that can be played, or null
  bool has_compositions = false;
  bool may_have_fragments = false;  // behind the samples of its tables

  Track* Of(Kind kind) const { return track_of[kind]; }
};

// Whether what the track holds can be restored.
bool IsKnown(Track& track);

// Reads the payload of a "moov" box, which must outlive the movie. A file's tables are never empty; those of a
// stream may be, when movie fragments follow.
uint32_t read_moov_box(std::span<const uint8_t> payload, bool tables_may_be_empty, Movie* movie);

// Samples of one size have no table that would bound their number, and chunks may all lie in the same place: there can
// be as many as a table in the file would have room for.
void LimitSamples(uint64_t file_size, Movie* movie);

// 0 when the movie doesn't tell.
float iso_get_frame_rate(const Movie& movie);

}  // namespace zelvo::iso
