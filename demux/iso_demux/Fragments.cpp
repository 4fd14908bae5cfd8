#include <algorithm>

#include "demux/iso_demux/Context.h"
#include "demux/iso_demux/Locate.h"
#include "demux/iso_demux/Restore.h"

namespace zelvo::iso {

namespace {

using Bytes = std::span<const uint8_t>;
using Phase = Stream::Phase;

uint32_t read_trun_box(Bytes payload, uint64_t* fragment_size, FragmentRun* run) {
  enum : uint32_t {
    kDataOffset = 1,
    kFirstFlags = 4,
    kDuration = 0x100,
    kSize = 0x200,
    kFlags = 0x400,
    kComposition = 0x800
  };
  ByteReader in(payload);
  const uint32_t flags = in.U32Be();
  const uint32_t count = in.U32Be();
  for (const uint32_t field : {kDataOffset, kFirstFlags}) {
    if (flags & field) in.Skip(4);
  }
  uint32_t words = 0;
  for (const uint32_t field : {kDuration, kSize, kFlags, kComposition}) words += flags & field ? 1 : 0;
  if (!in.Ok()) return kIsoParameter;
  if (!(flags & kSize) || count > in.Left() / (4 * words)) return kIsoBadSize;
  run->entries = Table(in.Rest(), count, words);
  run->next = 0;
  run->size_word = flags & kDuration ? 1 : 0;
  run->data_offset = *fragment_size;
  for (uint32_t i = 0; i < count; ++i) *fragment_size += run->entries.Word(i, run->size_word);
  return kIsoOk;
}

uint32_t read_traf_box(Bytes rest, Stream& stream, uint64_t* fragment_size) {
  FragmentRun foreign;  // of a track that the movie doesn't have
  FragmentRun* run = &foreign;
  for (Box box; ReadBox(&rest, &box);) {
    if (box.type == FourCC("tfhd")) {
      enum : uint32_t { kBaseOffset = 1, kDescription = 2, kDuration = 8 };
      ByteReader in(box.payload);
      const uint32_t flags = in.U32Be();
      const uint32_t track = in.U32Be() - 1;
      if (flags & kBaseOffset) in.Skip(8);
      if (flags & kDescription) in.Skip(4);
      if (track < stream.runs.size()) run = &stream.runs[track];
      *run = {};
      if (flags & kDuration) run->default_duration = in.U32Be();
      if (!in.Ok()) return kIsoParameter;
    }
    if (box.type == FourCC("trun")) {
      if (const uint32_t result = read_trun_box(box.payload, fragment_size, run)) return result;
    }
  }
  return kIsoOk;
}

uint32_t read_moof_box(Bytes rest, Stream& stream, uint64_t* fragment_size) {
  stream.runs = {};
  for (Box box; ReadBox(&rest, &box);) {
    if (box.type != FourCC("traf")) continue;
    if (const uint32_t result = read_traf_box(box.payload, stream, fragment_size)) return result;
  }
  return kIsoOk;
}

// Gathers the index of a fragment and then its media data. A fragment that doesn't fit is passed over.
uint32_t parse_frag_index(Context& context, Input& input) {
  Stream& stream = context.stream;
  const auto area = stream.index_area.subspan(stream.movie_size);
  if (stream.phase == Phase::kFindFragment) {
    if (!input.find_key_box({FourCC("moof")})) return kIsoMoreInput;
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
    stream.phase = Phase::kFindFragment;
    uint64_t size = 0;
    if (const uint32_t result = read_moof_box(area.first(stream.wanted).subspan(Box::kHeader), stream, &size)) {
      return result;
    }
    stream.fragment_data = area.subspan(stream.wanted);
    if (size > stream.fragment_data.size()) return kIsoBadSize;
    stream.wanted = static_cast<uint32_t>(size);
    stream.gathered = 0;
    stream.phase = Phase::kFindData;
  }
  if (stream.phase == Phase::kFindData) {
    if (!input.find_key_box({FourCC("mdat")})) return kIsoMoreInput;
    constexpr uint32_t kLongHeader = 16;
    const bool is_long = ByteReader(input.Data()).U32Be() == 1;
    if (is_long && input.Left() < kLongHeader) return kIsoMoreInput;
    input.Take(is_long ? kLongHeader : Box::kHeader);
    stream.phase = Phase::kGatherData;
  }
  if (!input.get_index_data(stream.fragment_data)) return kIsoMoreInput;
  stream.phase = Phase::kFragmentSamples;
  return kIsoOk;
}

uint64_t PlayedMs(const Stream& stream, const Track& track) {
  return track.timescale ? stream.ticks[track.kind] * 1000 / track.timescale : 0;
}

// The track that has played least; null at the end of the fragment.
Track* NextFragmentTrack(Context& context, FragmentRun** run) {
  Track* chosen = nullptr;
  for (const Kind kind : {kVideo, kAudio, kText, kHint}) {
    Track* track = context.movie.Of(kind);
    if (!track) continue;
    FragmentRun& offered = context.stream.runs[static_cast<size_t>(track - context.movie.tracks.data())];
    if (offered.Left() == 0) continue;
    if (chosen && PlayedMs(context.stream, *track) >= PlayedMs(context.stream, *chosen)) continue;
    chosen = track;
    *run = &offered;
  }
  return chosen;
}

// Restores the next sample of the run behind the room that its head needs.
uint32_t get_frame_param(Context& context, Track& track, FragmentRun& run) {
  Stream& stream = context.stream;
  _ISO_DEMUX_OUTPUT_& output = context.output;
  const uint32_t size = run.entries.Word(run.next, run.size_word);
  const uint32_t duration = run.size_word ? run.entries.Word(run.next) : run.default_duration;
  const auto sample = stream.fragment_data.subspan(static_cast<size_t>(run.data_offset), size);
  // Parameter sets once a fragment are enough: nobody joins in its middle.
  const bool key = track.kind == kVideo && run.next == 0;
  run.data_offset += size;
  ++run.next;
  output.time = static_cast<uint32_t>(PlayedMs(stream, track));
  output.last_frame = 0;
  if (track.kind == kVideo) output.frame_number = context.next[kVideo]++;
  output.data = stream.frame_area.data();
  stream.ticks[track.kind] += duration;
  if (const uint32_t result = DescribeFrame(context, track, {})) return result;
  const bool text = track.entry.codec == kIsoText || track.entry.codec == kIsoVehicleData;
  if (track.entry.codec == kIsoOther || text) return kIsoNotSupported;
  const uint32_t lead = RestoreLead(track.entry, key);
  const auto area = stream.frame_area.first(lead + size);
  std::copy(sample.begin(), sample.end(), area.begin() + lead);
  return restore_frame_data(track.entry, key, Delimiter::kBehindParameterSets, area, &output.length);
}

}  // namespace

uint32_t get_fragment_frame(Context& context, Input& input) {
  if (context.stream.phase != Phase::kFragmentSamples) {
    if (const uint32_t result = parse_frag_index(context, input)) return result;
  }
  FragmentRun* run = nullptr;
  while (Track* track = NextFragmentTrack(context, &run)) {
    if (get_frame_param(context, *track, *run) == kIsoOk) return kIsoOk;
  }
  context.stream.phase = Phase::kFindFragment;
  return kIsoEndOfFragment;
}

}  // namespace zelvo::iso
