/*
 * Builds ISO media files in memory, table by table, so that a test decides what each of them says.
 * TrackBox turns a track's lists into its tables; IsoFile and HugeIsoFile lay out the samples and
 * pass it the offsets at which these came to lie. The offsets count from the start of the file, so
 * the size of whatever stands in front of the samples must be settled first.
 */
#include "tests/iso_demux/IsoWriter.h"

#include <utility>

using writers::ByteString;

ByteString IsoTrack::VideoEntry(const char* type, const ByteString& configuration) {
  return writers::VideoEntry().Write(type, configuration);
}

ByteString IsoTrack::H264Entry() {
  return writers::VideoEntry().WriteH264(kSps, kPps);
}

ByteString Sample(std::initializer_list<ByteString> units) {
  ByteString sample;
  for (const ByteString& unit : units) sample.Big(unit.size(), 4).Add(unit);
  return sample;
}

ByteString Stream(std::initializer_list<ByteString> units) {
  ByteString stream;
  for (const ByteString& unit : units) stream.Big(1, 4).Add(unit);
  return stream;
}

namespace {

// Offsets of 8 bytes each when the file is huge.
ByteString TrackBox(const IsoTrack& track, const ByteString& offsets, bool huge) {
  const size_t count = track.samples.size();
  const size_t chunks = track.one_chunk ? 1 : count;
  ByteString durations, sizes, keys, delays;
  for (size_t i = 0; i < count; ++i) {
    durations.Big(1, 4).Big(track.durations.empty() ? 40 : track.durations[i], 4);
    sizes.Big(track.samples[i].size(), 4);
  }
  for (uint32_t key : track.keys) keys.Big(key, 4);
  for (uint32_t delay : track.delays) delays.Big(1, 4).Big(delay, 4);
  ByteString tables = Table("stsd", 1, track.entry);
  tables.Add(Table("stts", count, durations));
  if (!track.keys.empty() || track.empty_lists) tables.Add(Table("stss", track.keys.size(), keys));
  if (!track.delays.empty() || track.empty_lists) tables.Add(Table("ctts", track.delays.size(), delays));
  // Each chunk holds equally many samples: 3 samples make 3 / 1 in one chunk and 3 / 3 in chunks
  // of their own. A track needs at least one sample, or this divides by zero.
  tables.Add(Table("stsc", 1, ByteString().Big(1, 4).Big(count / chunks, 4).Big(1, 4)));
  tables.Add(Box("stsz", ByteString().Fill(0, 8).Big(count, 4).Add(sizes)));
  tables.Add(Table(huge ? "co64" : "stco", chunks, offsets));
  return writers::Track(track.handler.c_str(), 1000, 40 * count, tables);
}

}  // namespace

ByteString IsoFile(const std::vector<IsoTrack>& tracks, bool index_first, const ByteString& first_boxes) {
  const auto movie = [&](const std::vector<ByteString>& offsets) {
    ByteString boxes = Box("mvhd", ByteString().Fill(0, 100));
    for (size_t t = 0; t < tracks.size(); ++t) boxes.Add(TrackBox(tracks[t], offsets[t], false));
    return Box("moov", boxes);
  };
  std::vector<ByteString> offsets;
  // Zeros as long as the offset tables with a chunk for each sample, just to measure the index.
  for (const IsoTrack& track : tracks) offsets.push_back(ByteString().Fill(0, 4 * track.samples.size()));
  const size_t start = first_boxes.size() + (index_first ? movie(offsets).size() : 0) + 8;
  offsets.assign(tracks.size(), {});
  ByteString data;
  bool more = true;
  // Round i takes sample i of each track that still has one; a round that adds nothing is the
  // last.
  for (size_t i = 0; std::exchange(more, false); ++i) {
    for (size_t t = 0; t < tracks.size(); ++t) {
      if (i >= tracks[t].samples.size()) continue;
      if (i == 0 || !tracks[t].one_chunk) offsets[t].Big(start + data.size(), 4);
      data.Add(tracks[t].samples[i]);
      more = true;
    }
  }
  const ByteString media = Box("mdat", data);
  ByteString file = first_boxes;
  return index_first ? file.Add(movie(offsets)).Add(media) : file.Add(media).Add(movie(offsets));
}

writers::FileWithHole HugeIsoFile(const IsoTrack& track, uint64_t hole) {
  ByteString file = Box("ftyp", {'i', 's', 'o', 'm'});
  ByteString data, offsets;
  for (const ByteString& sample : track.samples) {
    // The 16 bytes are the header of mdat, which is not in the file yet: behind 12 bytes of ftyp
    // the first sample lies at 28 + hole.
    offsets.Big(file.size() + 16 + hole + data.size(), 8);
    data.Add(sample);
  }
  // A size of 1 says that the real one follows the type in 8 bytes.
  file.Big(1, 4).Add(ByteString{'m', 'd', 'a', 't'}).Big(16 + hole + data.size(), 8);
  const size_t hole_at = file.size();
  return {file.Add(data).Add(Box("moov", TrackBox(track, offsets, true))), hole_at, hole};
}
