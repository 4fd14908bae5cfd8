#include <algorithm>
#include <bit>
#include <utility>

#include "demux/iso_demux/Context.h"
#include "demux/iso_demux/Locate.h"
#include "demux/iso_demux/Restore.h"

namespace zelvo::iso {

namespace {

using Bytes = std::span<const uint8_t>;
using Phase = Stream::Phase;

// Where the next run lies in the media data; past its end when it has none.
uint64_t FirstOffset(FragmentTrack track) {
  return track.HasSample() ? track.data_offset : UINT64_MAX;
}

// data: the place of the media data in the file. end: how far the samples of the tracks before reach in it.
uint32_t read_traf_box(Bytes rest, const Movie& movie, Stream& stream, uint64_t data, uint64_t* end) {
  Box header;
  while (header.type != FourCC("tfhd")) {
    if (!ReadBox(&rest, &header)) return kIsoOk;
  }
  enum : uint32_t { kBaseOffset = 1, kDescription = 2, kDuration = 8, kSize = 16 };
  ByteReader in(header.payload);
  const uint32_t flags = in.U32Be();
  const uint32_t id = in.U32Be();
  FragmentTrack track;
  FragmentTrack* kept = nullptr;
  for (uint32_t i = 0; i < movie.track_count; ++i) {
    if (movie.tracks[i].id != id) continue;
    kept = &stream.fragment[i];
    track.default_duration = movie.tracks[i].fragment_duration;
    track.default_size = movie.tracks[i].fragment_size;
  }
  const uint64_t base = flags & kBaseOffset ? in.U64Be() : stream.fragment_offset;
  if (flags & kDescription) in.Skip(4);
  if (flags & kDuration) track.default_duration = in.U32Be();
  if (flags & kSize) track.default_size = in.U32Be();
  if (!in.Ok()) return kIsoParameter;
  track.boxes = rest;
  track.alike_left = stream.fragment_data.size();
  track.data_offset = *end;
  track.base = base - data;
  // Who joins a live stream gets places of a file that began earlier.
  if (FirstOffset(track) >= stream.fragment_data.size()) track.base = stream.fragment_offset - data;
  if (kept) *kept = track;
  // Runs that don't say where they lie follow those of the track before.
  for (; track.HasSample(); *end = track.data_offset) track.PassRun();
  return kIsoOk;
}

uint32_t read_moof_box(Bytes rest, const Movie& movie, Stream& stream) {
  stream.fragment = {};
  const uint64_t data = stream.offset - stream.fragment_data.size();
  uint64_t end = 0;
  for (Box box; ReadBox(&rest, &box);) {
    if (box.type != FourCC("traf")) continue;
    if (const uint32_t result = read_traf_box(box.payload, movie, stream, data, &end)) return result;
  }
  return kIsoOk;
}

// Gathers the index of a fragment and then its media data. A fragment that doesn't fit is passed over.
uint32_t parse_frag_index(Context& context, Input& input) {
  Stream& stream = context.stream;
  const auto area = stream.index_area.subspan(stream.movie_size);
  if (stream.phase == Phase::kFindFragment) {
    if (!input.find_key_box({FourCC("moof")})) return kIsoMoreInput;
    stream.fragment_offset = stream.offset;
    stream.wanted = ByteReader(input.Data()).U32Be();
    if (stream.wanted < Box::kHeader || stream.wanted > area.size()) {
      input.Take(Box::kHeader);
      return kIsoBadSize;
    }
    stream.gathered = 0;
    stream.phase = Phase::kGatherFragment;
  }
  if (stream.phase == Phase::kGatherFragment) {
    if (!input.get_index_data(area)) return kIsoMoreInput;
    stream.fragment_size = stream.wanted;
    stream.phase = Phase::kFindData;
  }
  if (stream.phase == Phase::kFindData) {
    if (!input.find_key_box({FourCC("mdat")})) return kIsoMoreInput;
    constexpr uint32_t kLongHeader = 16;
    ByteReader in(input.Data());
    uint64_t size = in.U32Be();
    const bool is_long = size == 1;
    if (is_long && input.Left() < kLongHeader) return kIsoMoreInput;
    in.Skip(4);
    if (is_long) size = in.U64Be();
    const uint32_t header = is_long ? kLongHeader : Box::kHeader;
    input.Take(header);
    stream.fragment_data = area.subspan(stream.fragment_size);
    if (size < header || size - header > stream.fragment_data.size()) {
      stream.phase = Phase::kFindFragment;
      return kIsoBadSize;
    }
    stream.fragment_data = stream.fragment_data.first(static_cast<size_t>(size - header));
    stream.wanted = static_cast<uint32_t>(size - header);
    stream.gathered = 0;
    stream.phase = Phase::kGatherData;
  }
  if (!input.get_index_data(stream.fragment_data)) return kIsoMoreInput;
  stream.phase = Phase::kFindFragment;
  const Bytes index = area.first(stream.fragment_size).subspan(Box::kHeader);
  if (const uint32_t result = read_moof_box(index, context.movie, stream)) return result;
  stream.phase = Phase::kFragmentSamples;
  return kIsoOk;
}

FragmentTrack& FragmentOf(Context& context, const Track& track) {
  return context.stream.fragment[static_cast<size_t>(&track - context.movie.tracks.data())];
}

uint64_t PlayedMs(const Stream& stream, const Track& track) {
  return track.timescale ? stream.ticks[track.kind] * 1000 / track.timescale : 0;
}

// The track that has played least; null at the end of the fragment.
Track* NextFragmentTrack(Context& context) {
  Track* chosen = nullptr;
  for (const Kind kind : {kVideo, kAudio, kText, kHint}) {
    Track* track = context.movie.Of(kind);
    if (!track || !FragmentOf(context, *track).HasSample()) continue;
    if (chosen && PlayedMs(context.stream, *track) >= PlayedMs(context.stream, *chosen)) continue;
    chosen = track;
  }
  return chosen;
}

// Restores the next sample of the track behind the room that its head needs.
uint32_t get_frame_param(Context& context, Track& track) {
  Stream& stream = context.stream;
  _ISO_DEMUX_OUTPUT_& output = context.output;
  FragmentTrack& samples = FragmentOf(context, track);
  const uint32_t size = samples.Size();
  const uint64_t offset = samples.data_offset;
  // Parameter sets once a fragment are enough: nobody joins in its middle.
  const bool key = track.kind == kVideo && !std::exchange(samples.begun, true);
  const auto delay = static_cast<int32_t>(samples.Value(FragmentTrack::kComposition, 0));
  output.time = track.Milliseconds(static_cast<double>(stream.ticks[track.kind]) + delay);
  output.last_frame = 0;
  if (track.kind == kVideo) output.frame_number = context.next[kVideo]++;
  output.data = stream.frame_area.data();
  stream.ticks[track.kind] += samples.Value(FragmentTrack::kDuration, samples.default_duration);
  samples.data_offset += size;
  ++samples.next;
  if (const uint32_t result = DescribeFrame(context, track, {})) return result;
  const bool text = track.entry.codec == kIsoText || track.entry.codec == kIsoVehicleData;
  if (track.entry.codec == kIsoOther || text) return kIsoNotSupported;
  const uint32_t lead = RestoreLead(track.entry, key);
  const uint64_t data_size = stream.fragment_data.size();
  if (offset > data_size || size > data_size - offset || uint64_t{lead} + size > stream.frame_area.size()) {
    return kIsoBadSize;
  }
  const auto sample = stream.fragment_data.subspan(static_cast<size_t>(offset), size);
  const auto area = stream.frame_area.first(lead + size);
  std::copy(sample.begin(), sample.end(), area.begin() + lead);
  return restore_frame_data(track.entry, key, Delimiter::kBehindParameterSets, area, &output.length);
}

}  // namespace

uint32_t FragmentTrack::Value(Field field, uint32_t fallback) const {
  const uint32_t before = flags & (field - 1);
  return flags & field ? entries.Word(next, static_cast<uint32_t>(std::popcount(before))) : fallback;
}

void FragmentTrack::PassRun() {
  if (!(flags & kSize)) {
    data_offset += uint64_t{entries.Count() - next} * default_size;
    next = entries.Count();
  }
  for (; next < entries.Count(); ++next) data_offset += Size();
}

bool FragmentTrack::read_trun_box(Bytes payload) {
  enum : uint32_t { kDataOffset = 1, kFirstFlags = 4, kFields = 0xF00 };
  ByteReader in(payload);
  const uint32_t all_flags = in.U32Be();
  const uint32_t count = in.U32Be();
  if (all_flags & kDataOffset) data_offset = base + static_cast<uint64_t>(int64_t{static_cast<int32_t>(in.U32Be())});
  if (all_flags & kFirstFlags) in.Skip(4);
  flags = all_flags & kFields;
  const auto words = static_cast<uint32_t>(std::popcount(flags));
  if (!in.Ok() || count > (words > 0 ? in.Left() / (4 * words) : alike_left)) return false;
  if (words == 0) alike_left -= count;
  entries = Table(in.Rest(), count, words);
  next = 0;
  return true;
}

bool FragmentTrack::HasSample() {
  while (next >= entries.Count()) {
    Box box;
    if (!ReadBox(&boxes, &box)) return false;
    if (box.type == FourCC("trun") && !read_trun_box(box.payload)) return false;
  }
  return true;
}

uint32_t get_fragment_frame(Context& context, Input& input) {
  if (context.stream.phase != Phase::kFragmentSamples) {
    if (const uint32_t result = parse_frag_index(context, input)) return result;
  }
  while (Track* track = NextFragmentTrack(context)) {
    if (get_frame_param(context, *track) == kIsoOk) return kIsoOk;
  }
  context.stream.phase = Phase::kFindFragment;
  return kIsoEndOfFragment;
}

}  // namespace zelvo::iso
