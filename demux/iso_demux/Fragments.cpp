/*
 * Takes movie fragments out of a stream: finds an index, gathers it, reads the runs of its tracks,
 * then gives out one sample a call. get_fragment_frame drives this through stream.phase, so a call
 * that lacks input answers kIsoMoreInput and the next one resumes there. Media data that fit are
 * gathered whole and their samples chosen by time; larger ones are passed once, in order of place.
 * A sample's place is counted from the start of the media data.
 */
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
  // The track comes by value, since HasSample may open a run and the caller's own must stay
  // unread.
  return track.HasSample() ? track.data_offset : UINT64_MAX;
}

// The time at which a track's samples go on, if the fragment tells it.
void read_tfdt_box(Bytes boxes, uint64_t* ticks) {
  for (Box box; ReadBox(&boxes, &box);) {
    if (box.type != FourCC("tfdt")) continue;
    ByteReader in(box.payload);
    const bool is_long = in.U8() == 1;
    in.Skip(3);
    *ticks = is_long ? in.U64Be() : in.U32Be();
  }
}

// end: how far the samples of the tracks before reach in the media data.
uint32_t read_traf_box(Bytes rest, const Movie& movie, Stream& stream, uint64_t* end) {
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
    const Kind kind = movie.tracks[i].kind;
    // The time is taken over after a jump only; otherwise the clock runs on by adding up
    // durations.
    if (stream.has_jumped && movie.Of(kind) == &movie.tracks[i]) read_tfdt_box(rest, &stream.ticks[kind]);
    track.default_duration = movie.tracks[i].fragment_duration;
    track.default_size = movie.tracks[i].fragment_size;
  }
  const uint64_t base = flags & kBaseOffset ? in.U64Be() : stream.fragment_offset;
  if (flags & kDescription) in.Skip(4);
  if (flags & kDuration) track.default_duration = in.U32Be();
  if (flags & kSize) track.default_size = in.U32Be();
  if (!in.Ok()) return kIsoParameter;
  track.boxes = rest;
  // Samples without fields of their own take no bytes in the table, so their count is held within
  // this budget instead.
  track.alike_left = std::min<uint64_t>(stream.data_size, stream.index_area.size());
  track.data_offset = *end;
  // The difference may wrap below zero, and adding a run's offset wraps it back: with the fragment
  // at 1000 and its data from 1208, base is -208, and an offset of 208 gives place 0.
  track.base = base - stream.data_offset;
  // Who joins a live stream gets places of a file that began earlier.
  if (FirstOffset(track) >= stream.data_size) track.base = stream.fragment_offset - stream.data_offset;
  // Stored before the loop uses up the runs of the local copy. A track that the movie doesn't have
  // is still walked, so that end stays right for the next one.
  if (kept) *kept = track;
  // Runs that don't say where they lie follow those of the track before.
  for (; track.HasSample(); *end = track.data_offset) track.PassRun();
  return kIsoOk;
}

uint32_t read_moof_box(Bytes rest, const Movie& movie, Stream& stream) {
  // Clears begun as well, so the first video sample of the new fragment counts as a key frame
  // again.
  stream.fragment = {};
  uint64_t end = 0;
  for (Box box; ReadBox(&rest, &box);) {
    if (box.type != FourCC("traf")) continue;
    if (const uint32_t result = read_traf_box(box.payload, movie, stream, &end)) return result;
  }
  return kIsoOk;
}

// Gathers the index of a fragment and then its media data, as far as there is room for them: sound and pictures of one
// time may lie at both ends.
uint32_t parse_frag_index(Context& context, Input& input) {
  Stream& stream = context.stream;
  const auto area = stream.index_area.subspan(stream.movie_size);
  if (stream.phase == Phase::kFindFragment) {
    if (!input.find_key_box({FourCC("moof")})) return kIsoMoreInput;
    stream.fragment_offset = stream.offset;
    stream.wanted = ByteReader(input.Data()).U32Be();
    if (stream.wanted < Box::kHeader || stream.wanted > area.size()) {
      // Taking the header moves the search past this box; otherwise the next call would find it
      // again.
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
    // The box stays in the input, so the next call finds it again with more bytes behind it.
    if (is_long && input.Left() < kLongHeader) return kIsoMoreInput;
    in.Skip(4);
    if (is_long) size = in.U64Be();
    const uint32_t header = is_long ? kLongHeader : Box::kHeader;
    input.Take(header);
    // Set before the checks, so that after an error the next call looks for another fragment.
    stream.phase = Phase::kFindFragment;
    if (size < header) return kIsoBadSize;
    stream.data_offset = stream.offset;
    stream.data_size = size - header;
    const Bytes index = area.first(stream.fragment_size).subspan(Box::kHeader);
    if (const uint32_t result = read_moof_box(index, context.movie, stream)) return result;
    const auto room = area.subspan(stream.fragment_size);
    if (stream.data_size > room.size()) {
      stream.phase = Phase::kPassingSamples;
      return kIsoOk;
    }
    stream.fragment_data = room.first(static_cast<size_t>(stream.data_size));
    stream.wanted = static_cast<uint32_t>(stream.data_size);
    stream.gathered = 0;
    stream.phase = Phase::kGatherData;
  }
  if (!input.get_index_data(stream.fragment_data)) return kIsoMoreInput;
  // Samples may share the same bytes; this bounds how much is copied out of one fragment in all.
  stream.fragment_left = kMostReadings * stream.fragment_data.size();
  stream.phase = Phase::kFragmentSamples;
  return kIsoOk;
}

// stream.fragment runs parallel to movie.tracks, so the track must be an element of that array for
// the subtraction to hold.
FragmentTrack& FragmentOf(Context& context, const Track& track) {
  return context.stream.fragment[static_cast<size_t>(&track - context.movie.tracks.data())];
}

uint64_t PlayedMs(const Stream& stream, const Track& track) {
  return track.timescale ? stream.ticks[track.kind] * 1000 / track.timescale : 0;
}

// The track that has played least, or whose next sample passes first; null at the end of the fragment.
Track* NextFragmentTrack(Context& context) {
  Track* chosen = nullptr;
  uint64_t least = 0;
  for (const Kind kind : {kVideo, kAudio, kText, kHint}) {
    Track* track = context.movie.Of(kind);
    if (!track || !FragmentOf(context, *track).HasSample()) continue;
    // Data that pass by can't be gone back to, so the lowest place comes first; gathered data can
    // be read in any order and go by time.
    const bool passes = context.stream.phase == Phase::kPassingSamples;
    const uint64_t place = passes ? FragmentOf(context, *track).data_offset : PlayedMs(context.stream, *track);
    if (chosen && place >= least) continue;
    chosen = track;
    least = place;
  }
  return chosen;
}

// Chooses the next sample of the track, which lies behind the room that its head needs.
uint32_t get_frame_param(Context& context, Track& track) {
  Stream& stream = context.stream;
  _ISO_DEMUX_OUTPUT_& output = context.output;
  FragmentTrack& samples = FragmentOf(context, track);
  const uint32_t size = samples.Size();
  const uint64_t offset = samples.data_offset;
  const bool gives_nothing = size == 0 || size > stream.frame_area.size();
  // Empty or oversized samples are passed in one step, as many as Alike counts, instead of one a
  // round.
  const uint32_t count = gives_nothing ? samples.Alike() : 1;
  // Parameter sets once a fragment are enough: nobody joins in its middle.
  const bool key = track.kind == kVideo && !std::exchange(samples.begun, true);
  const auto delay = static_cast<int32_t>(samples.Value(FragmentTrack::kComposition, 0));
  output.time = track.Milliseconds(static_cast<double>(stream.ticks[track.kind]) + delay);
  output.last_frame = 0;
  if (track.kind == kVideo) output.frame_number = std::exchange(context.next[kVideo], context.next[kVideo] + count);
  // Clock, place and number move on before any check, so a refused sample still takes its time and
  // isn't chosen again: 3 samples of 1024 ticks add 3072.
  stream.ticks[track.kind] += uint64_t{count} * samples.Value(FragmentTrack::kDuration, samples.default_duration);
  samples.data_offset += uint64_t{count} * size;
  samples.next += count;
  const uint32_t result = offset > stream.data_size ? uint32_t{kIsoBadSize} : DescribeFrame(context, track, {});
  if (result != kIsoOk) {
    samples.PassRun();  // the others of the run fail alike
    return result;
  }
  const bool text = track.entry.codec == kIsoText || track.entry.codec == kIsoVehicleData;
  if (track.entry.codec == kIsoOther || text) {
    samples.PassRun();
    return kIsoNotSupported;
  }
  stream.track = &track;
  stream.key = key;
  stream.lead = RestoreLead(track.entry, key);
  stream.sample_offset = stream.data_offset + offset;
  stream.wanted = size;
  stream.gathered = 0;
  // offset is at most data_size here, as a larger one was refused above, so the subtraction can't
  // wrap.
  if (size > stream.data_size - offset || uint64_t{stream.lead} + size > stream.frame_area.size()) {
    // Without fields the samples left in the run have the same size and fail too. A key frame is
    // excepted, since its lead may be what was too much.
    if (!key && samples.flags == 0) samples.PassRun();
    return kIsoBadSize;
  }
  if (stream.phase == Phase::kFragmentSamples) {
    if (size > stream.fragment_left) {
      samples.PassRun();
      return kIsoBadSize;
    }
    stream.fragment_left -= size;
    const auto sample = stream.fragment_data.subspan(static_cast<size_t>(offset), size);
    std::copy(sample.begin(), sample.end(), stream.frame_area.begin() + stream.lead);
    stream.gathered = size;
  } else if (stream.sample_offset < stream.offset) {
    return kIsoBadSize;
  }
  stream.chosen = true;
  return kIsoOk;
}

}  // namespace

uint32_t FragmentTrack::Value(Field field, uint32_t fallback) const {
  // The fields of an entry lie in the order of their bits, so the bits below this one count the
  // words before it: with flags 0xB00 and field 0x200, one lower bit, 0x100, is set, and the value
  // is word 1.
  const uint32_t before = flags & (field - 1);
  return flags & field ? entries.Word(next, static_cast<uint32_t>(std::popcount(before))) : fallback;
}

void FragmentTrack::PassRun() {
  // Equal sizes need one multiplication: 10 samples left of 160 bytes move the place on by 1600.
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
  // The offset is signed. A run without one keeps data_offset, which is the end of the run before.
  if (all_flags & kDataOffset) data_offset = base + static_cast<uint64_t>(int64_t{static_cast<int32_t>(in.U32Be())});
  if (all_flags & kFirstFlags) in.Skip(4);
  flags = all_flags & kFields;
  const auto words = static_cast<uint32_t>(std::popcount(flags));
  // The count must fit the bytes there are: with 3 words an entry and 120 bytes left, 10 samples
  // at most.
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
  Stream& stream = context.stream;
  if (stream.phase < Phase::kFragmentSamples) {
    if (const uint32_t result = parse_frag_index(context, input)) return result;
  }
  for (;;) {
    if (!stream.chosen) {
      Track* const track = NextFragmentTrack(context);
      if (!track) break;
      // Refused samples aren't reported; the track has moved on, so the next round chooses anew.
      if (get_frame_param(context, *track) != kIsoOk) continue;
    }
    const uint32_t result = take_chosen_sample(context, input);
    if (result == kIsoOk || result == kIsoMoreInput) return result;
  }
  stream.phase = Phase::kFindFragment;
  return kIsoEndOfFragment;
}

void end_fragment(Context& context) {
  Stream& stream = context.stream;
  if (stream.phase != Phase::kGatherData) return;
  // With the end drawn in to what has come, samples that reach beyond it are refused in
  // get_frame_param.
  stream.data_size = stream.gathered;
  stream.phase = Phase::kFragmentSamples;
}

}  // namespace zelvo::iso
