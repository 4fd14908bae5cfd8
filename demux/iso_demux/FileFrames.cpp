/*
 * Hands out the next frame of a file. get_frame_from_file first lets LocateFrame set the positions
 * in context.next when a search is asked for, then chooses a track, and read_one_frame reads the
 * sample and restores it into the caller's buffer. The position moves on before the reading, so a
 * frame that fails is not tried again by the next call. Video samples without a duration are
 * joined into one output.
 */
#include <optional>
#include <utility>

#include "demux/iso_demux/Context.h"
#include "demux/iso_demux/Locate.h"
#include "demux/iso_demux/Restore.h"
#include "demux/payload/VideoCodecInfo.h"

namespace zelvo::iso {

namespace {

struct Choice {
  Kind kind;
  FrameTime time;
};

std::optional<Choice> NextOf(Context& context, Kind kind) {
  Track* track = context.movie.Of(kind);
  Choice choice{kind, {}};
  if (!track || !track->get_timestamp_by_num(context.next[kind], &choice.time)) return std::nullopt;
  return choice;
}

// The frame that plays first.
std::optional<Choice> get_need_num_and_time(Context& context) {
  std::optional<Choice> chosen;
  for (const Kind kind : {kVideo, kAudio, kText, kHint}) {
    const auto offered = NextOf(context, kind);
    // Strictly less, so at equal times the kind that stands first in the list wins: of video and
    // audio both at 40 ms, video comes out first.
    if (offered && (!chosen || offered->time.ms < chosen->time.ms)) chosen = offered;
  }
  return chosen;
}

// Appends a frame to what the buffer holds.
uint32_t read_one_frame(Context& context, Track& track, uint32_t number, std::span<uint8_t> free, uint32_t* length) {
  FrameInfo frame;
  // Tables may claim millions of frames that aren't there: those that must fail like this one aren't tried.
  if (!track.get_frame_info(number, &frame)) {
    // Without chunk framing the rest of the track is given up, and next is set behind its last
    // frame.
    if (!track.IsChunkFramed()) context.next[track.kind] = track.Frames();
    return kIsoParameter;
  }
  if (frame.offset > context.file.Size()) {
    context.next[track.kind] = track.FrameBehindChunk(number);
    return kIsoFileFailure;
  }
  if (const uint32_t result = DescribeFrame(context, track, frame)) {
    context.next[track.kind] = track.FrameBehindChunk(number);
    return result;
  }
  const bool key = track.kind == kVideo && track.IsKeyFrame(number);
  const uint32_t lead = RestoreLead(track.entry, key);
  if (uint64_t{lead} + frame.size > free.size()) return kIsoSmallBuffer;
  context.read += frame.size;
  // Frames may overlap, so the bytes read since the run began are capped by a multiple of the
  // file's size. Video is set to its end, so later calls end too until a search moves it.
  if (context.read > kMostReadings * context.file.Size()) {
    context.next[kVideo] = context.movie.Of(kVideo)->Frames();
    return kIsoEndOfVideo;
  }
  // The frame is read in behind lead bytes, which stay free for what restoring puts in front.
  const auto area = free.first(lead + frame.size);
  if (context.file.ReadAt(frame.offset, area.subspan(lead)) != frame.size) return kIsoFileFailure;
  const uint32_t result = restore_frame_data(track.entry, key, Delimiter::kBeforeParameterSets, area, length);
  const bool units = track.entry.codec == kIsoH264 || track.entry.codec == kIsoH265;
  return units && result == kIsoBadSize ? uint32_t{kIsoFileFailure} : result;
}

bool BeginsPicture(const Track& video, std::span<const uint8_t> data) {
  const VIDEO_CODEC_INFO info = ReadVideoInfo(IsoMediaCodec(video.entry.codec), data);
  return info.frame_type != 0 && !info.partial;
}

}  // namespace

uint32_t get_frame_from_file(Context& context, const ISO_DEMUX_PROCESS_PARAM& param) {
  Track* video = context.movie.Of(kVideo);
  _ISO_DEMUX_OUTPUT_& output = context.output;
  const bool locate = IsLocating(param);
  if (!video || video->Frames() == 0) return kIsoEndOfVideo;
  if (param.begins) context.read = 0;
  if (locate) {
    if (const uint32_t result = LocateFrame(context, param)) return result;
  }
  // The end of video ends the file, even when other tracks still have frames.
  if (context.next[kVideo] >= video->Frames()) return kIsoEndOfVideo;

  std::span<uint8_t> free(param.data, param.length);
  std::optional<Choice> choice = locate ? NextOf(context, kVideo) : get_need_num_and_time(context);
  if (!choice) return locate ? kIsoParameter : kIsoEndOfVideo;
  output.length = 0;
  // A video sample without a duration goes with the next one, unless each has a picture of its own.
  bool has_picture = false;
  bool joined;
  do {
    const uint32_t number = context.next[choice->kind]++;
    uint32_t length = 0;
    const uint32_t result = read_one_frame(context, *context.movie.Of(choice->kind), number, free, &length);
    joined = choice->kind == kVideo && choice->time.no_duration;
    // Looked at only while samples are being joined. The first picture sets has_picture; a second
    // one gives its sample back to the next call, and the output keeps the length it had before.
    if ((joined || has_picture) && BeginsPicture(*video, free.first(length)) && std::exchange(has_picture, true)) {
      --context.next[kVideo];
      break;
    }
    output.time = choice->time.ms;
    if (choice->kind == kVideo) output.frame_number = number;
    output.last_frame = choice->kind == kVideo && number + 1 == video->Frames() ? 1 : 0;
    if (result != kIsoOk) return result;
    free = free.subspan(length);
    output.length += length;
  } while (joined && (choice = NextOf(context, kVideo)));
  output.data = param.data;
  return kIsoOk;
}

}  // namespace zelvo::iso
