/*
 * Gives frames of an ISO media file whose bytes are pushed piece by piece and can't be read again.
 * get_frame_from_stream first has the "moov" box found, gathered and read, then takes the samples
 * in the order of their offsets, or hands over to the fragment code. The phase and whatever is
 * half gathered live in Stream, so a call may run out of input at any byte and the next one goes
 * on there. The movie index and the samples share one pair of counters, gathered and wanted, so
 * only one of them can be under way at a time.
 */
#include <algorithm>

#include "demux/iso_demux/Context.h"
#include "demux/iso_demux/Locate.h"
#include "demux/iso_demux/Restore.h"

namespace zelvo::iso {

// A count beyond the input is cut to what is there: asked for 500 with 200 left, it takes 200 and
// the offset grows by 200. So callers compare the offset again afterwards to see whether they have
// arrived.
std::span<const uint8_t> Input::Take(uint64_t count) {
  const auto taken = data_.first(static_cast<size_t>(std::min<uint64_t>(count, data_.size())));
  data_ = data_.subspan(taken.size());
  stream_.offset += taken.size();
  return taken;
}

bool Input::find_key_box(std::initializer_list<uint32_t> types) {
  while (data_.size() >= Box::kHeader) {
    const uint32_t type = ByteReader(data_.subspan(4)).U32Be();
    // The type lies behind the four bytes of the size, so a match leaves the input at the start of
    // the box, not at its type.
    if (std::find(types.begin(), types.end(), type) != types.end()) return true;
    Take(1);
  }
  return false;
}

bool Input::find_movie() {
  for (;;) {
    // One box may span many calls: next_box stays while the input is used up towards it.
    if (stream_.offset < stream_.next_box) Take(stream_.next_box - stream_.offset);
    if (stream_.offset < stream_.next_box) return false;
    ByteReader in(data_);
    uint64_t size = in.U32Be();
    const uint32_t type = in.U32Be();
    if (in.Ok() && type == FourCC("moov")) return true;
    if (size == 1) size = in.U64Be();
    if (!in.Ok()) return false;
    // A size of 0 means that the box reaches to the end of the file. Nothing can follow it, nor a
    // box whose end would overflow, so all further input is passed over.
    const bool is_last = size < Box::kHeader || size > UINT64_MAX - stream_.offset;
    stream_.next_box = is_last ? UINT64_MAX : stream_.offset + size;
  }
}

// The area must have room for all the wanted bytes, which callers check beforehand. With 300
// wanted and 100 gathered, it takes at most 200 and writes them from 100 on.
bool Input::get_index_data(std::span<uint8_t> area) {
  const auto taken = Take(stream_.wanted - stream_.gathered);
  std::copy(taken.begin(), taken.end(), area.begin() + stream_.gathered);
  stream_.gathered += static_cast<uint32_t>(taken.size());
  return stream_.gathered == stream_.wanted;
}

namespace {

using Phase = Stream::Phase;

uint32_t parse_init_index(Context& context, Input& input) {
  Stream& stream = context.stream;
  if (stream.phase == Phase::kFindStart) {
    // Behind a restart the movie may go on with any of its fragments.
    const bool is_found = context.movie.may_have_fragments
                              ? input.find_key_box({FourCC("ftyp"), FourCC("moov"), FourCC("moof")})
                              : input.find_key_box({FourCC("ftyp"), FourCC("moov"), FourCC("wide"), FourCC("free"),
                                                    FourCC("skip"), FourCC("pnot")});
    if (!is_found) return kIsoMoreInput;
    if (ByteReader(input.Data().subspan(4)).U32Be() == FourCC("moof")) {
      // The movie read before the restart is kept, as its tracks are needed for the fragment.
      stream.phase = Phase::kFindFragment;
      return kIsoOk;
    }
    // Offsets count from the file's first box; a media header may lie in front of it.
    stream.offset = stream.next_box = 0;
    stream.phase = Phase::kFindMovie;
  }
  if (stream.phase == Phase::kFindMovie) {
    if (!input.find_movie()) return kIsoMoreInput;
    const uint32_t size = ByteReader(input.Data()).U32Be();
    if (size < Box::kHeader || size > stream.index_area.size()) {
      // The phase stays, so the next call looks behind this box. At least a header is passed, or a
      // size of 0 would find the same box again.
      stream.next_box = stream.offset + std::max(size, uint32_t{Box::kHeader});
      return kIsoBadSize;
    }
    stream.movie_size = stream.wanted = size;
    stream.gathered = 0;
    stream.phase = Phase::kGatherMovie;
    context.movie = {};
    context.next = {};
    stream.has_jumped = false;
  }
  if (!input.get_index_data(stream.index_area)) return kIsoMoreInput;
  // Set before the box is read: if that fails, the next call looks for another movie behind it.
  stream.phase = Phase::kFindMovie;
  const auto payload = stream.index_area.subspan(Box::kHeader, stream.movie_size - Box::kHeader);
  if (const uint32_t result = read_moov_box(payload, true, &context.movie)) return result;
  context.output.frame_rate = iso_get_frame_rate(context.movie);
  const auto& tracks = context.movie.tracks;
  const bool has_samples = std::any_of(tracks.begin(), tracks.end(), [](const Track& t) { return t.sample_count > 0; });
  // A movie without samples of its own has them all in fragments.
  stream.phase = has_samples ? Phase::kSamples : Phase::kFindFragment;
  for (const Kind kind : {kVideo, kAudio, kText, kHint}) {
    const Track* track = context.movie.Of(kind);
    stream.ticks[kind] = track ? track->SampleTicks() : 0;
    if (track && kind == kVideo) stream.video_end = track->Milliseconds(static_cast<double>(stream.ticks[kind]));
  }
  return kIsoOk;
}

// The track whose next frame comes first in the file.
Track* FindNextTrack(Context& context, FrameInfo* next) {
  Track* chosen = nullptr;
  for (const Kind kind : {kVideo, kAudio, kText, kHint}) {
    Track* track = context.movie.Of(kind);
    FrameInfo frame;
    if (!track || !track->get_frame_info(context.next[kind], &frame)) continue;
    // At equal offsets the kind that is earlier in the list wins.
    if (chosen && frame.offset >= next->offset) continue;
    chosen = track;
    *next = frame;
  }
  return chosen;
}

// A stream ends with its pictures and the sound of their time, wherever that lies.
bool GoesOn(Context& context) {
  const Track* video = context.movie.Of(kVideo);
  if (!video) return false;
  if (context.movie.may_have_fragments || context.next[kVideo] < video->Frames()) return true;
  Track* sound = context.movie.Of(kAudio);
  FrameTime time;
  // Behind the last picture only sound that begins before the video's end counts: with an end at
  // 10000 ms, a frame at 9984 still comes and one at 10000 doesn't.
  return sound && sound->get_timestamp_by_num(context.next[kAudio], &time) && time.ms < context.stream.video_end;
}

// Chooses the next frame that can still be had whole and restored; the others are passed over.
uint32_t get_need_frame_info(Context& context) {
  Stream& stream = context.stream;
  for (;;) {
    FrameInfo frame;
    Track* track = FindNextTrack(context, &frame);
    if (!track || !GoesOn(context)) return kIsoEndOfVideo;
    // A few bytes may claim millions of frames: those that must fail like this one are passed over with it.
    uint32_t& next = context.next[track->kind];
    // A copy, since next moves on below while the key flag, time and frame number still belong to
    // this frame.
    const uint32_t number = next;
    FrameTime time;
    if (!track->get_timestamp_by_num(number, &time)) {
      next = track->Frames();
      continue;
    }
    // The beginning of this frame has been used up already and won't come again.
    if (frame.offset < stream.offset) {
      next = track->FrameReaching(stream.offset, number, frame);
      continue;
    }
    if (DescribeFrame(context, *track, frame) != kIsoOk || track->entry.codec == kIsoOther) {
      next = track->FrameBehindChunk(number);
      continue;
    }
    ++next;
    stream.key = track->kind == kVideo && track->IsKeyFrame(number);
    stream.lead = RestoreLead(track->entry, stream.key);
    // Added in 64 bits, as a size near 4 GB plus the lead would wrap around and seem to fit.
    if (uint64_t{stream.lead} + frame.size > stream.frame_area.size()) {
      if (track->sample_size) next = track->FrameBehindChunk(number);
      continue;
    }
    stream.track = track;
    stream.sample_offset = frame.offset;
    stream.wanted = frame.size;
    stream.gathered = 0;
    stream.chosen = true;
    context.output.time = time.ms;
    if (track->kind == kVideo) context.output.frame_number = number;
    // next is already behind this frame, so this asks whether another one follows.
    context.output.last_frame = GoesOn(context) ? 0 : 1;
    return kIsoOk;
  }
}

// The caller goes on with the file's bytes from the located frame on; what it has pushed so far is of no use.
uint32_t Locate(Context& context, const ISO_DEMUX_PROCESS_PARAM& param, Input& input) {
  if (const uint32_t result = LocateFrame(context, param)) return result;
  Track& video = *context.movie.Of(kVideo);
  FrameInfo frame;
  FrameTime time;
  if (!video.get_frame_info(context.next[kVideo], &frame) || !video.get_timestamp_by_num(context.next[kVideo], &time)) {
    return kIsoParameter;
  }
  DescribeFrame(context, video, frame);
  context.output.time = time.ms;
  context.output.file_offset = frame.offset;
  context.output.data = context.stream.frame_area.data();
  context.output.length = 0;
  context.stream.offset = frame.offset;
  context.stream.chosen = false;
  // Dropped rather than taken, as Take would move the offset that was just set to the frame's
  // place.
  input.Drop();
  return kIsoOk;
}

}  // namespace

uint32_t get_stream_frame(Context& context, Input& input) {
  Stream& stream = context.stream;
  for (;;) {
    if (!stream.chosen) {
      if (const uint32_t result = get_need_frame_info(context)) {
        if (context.movie.may_have_fragments && context.movie.Of(kVideo)) {
          // The movie's own samples are used up; the rest of this input may already hold a
          // fragment.
          stream.phase = Phase::kFindFragment;
          return get_fragment_frame(context, input);
        }
        input.Drop();
        return result;
      }
    }
    const uint32_t result = take_chosen_sample(context, input);
    // Any other result means that the sample could not be restored. It is no longer chosen, so the
    // loop goes on with the next one.
    if (result == kIsoOk || result == kIsoMoreInput) return result;
  }
}

uint32_t take_chosen_sample(Context& context, Input& input) {
  Stream& stream = context.stream;
  if (stream.offset < stream.sample_offset) input.Take(stream.sample_offset - stream.offset);
  if (stream.offset < stream.sample_offset) return kIsoMoreInput;
  // The sample goes behind the lead, which leaves restoring the room to put bytes in front without
  // moving it.
  if (!input.get_index_data(stream.frame_area.subspan(stream.lead))) return kIsoMoreInput;
  stream.chosen = false;
  _ISO_DEMUX_OUTPUT_& output = context.output;
  output.codec = stream.track->entry.codec;
  output.data = stream.frame_area.data();
  const auto area = stream.frame_area.first(stream.lead + stream.wanted);
  return restore_frame_data(stream.track->entry, stream.key, Delimiter::kBehindParameterSets, area, &output.length);
}

uint32_t get_frame_from_stream(Context& context, ISO_DEMUX_PROCESS_PARAM* param) {
  Stream& stream = context.stream;
  Input input({param->data, param->data ? param->length : 0}, stream);
  uint32_t result = kIsoOk;
  // Relies on the order of the phases: those up to kGatherMovie come before there is a movie to
  // play.
  if (stream.phase <= Phase::kGatherMovie) result = parse_init_index(context, input);
  if (result == kIsoOk) {
    if (stream.phase != Phase::kSamples) {
      result = get_fragment_frame(context, input);
    } else if (IsLocating(*param)) {
      result = Locate(context, *param, input);
    } else {
      result = get_stream_frame(context, input);
    }
  }
  // These are the last bytes of the caller's data. The offset doesn't count them yet, so the next
  // push has to begin with them.
  param->remaining = static_cast<uint32_t>(input.Left());
  return result;
}

}  // namespace zelvo::iso
