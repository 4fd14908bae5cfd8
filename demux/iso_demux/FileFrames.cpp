#include <optional>

#include "demux/iso_demux/Context.h"
#include "demux/iso_demux/Locate.h"
#include "demux/iso_demux/Restore.h"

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
    if (offered && (!chosen || offered->time.ms < chosen->time.ms)) chosen = offered;
  }
  return chosen;
}

// Appends a frame to what the buffer holds.
uint32_t read_one_frame(Context& context, Track& track, uint32_t number, std::span<uint8_t> free, uint32_t* length) {
  FrameInfo frame;
  if (!track.get_frame_info(number, &frame)) return kIsoParameter;
  if (const uint32_t result = DescribeFrame(context, track, frame)) return result;
  const bool key = track.kind == kVideo && track.IsKeyFrame(number);
  const uint32_t lead = RestoreLead(track.entry, key);
  if (uint64_t{lead} + frame.size > free.size()) return kIsoSmallBuffer;
  const auto area = free.first(lead + frame.size);
  if (context.file.ReadAt(frame.offset, area.subspan(lead)) != frame.size) return kIsoFileFailure;
  const uint32_t result = restore_frame_data(track.entry, key, Delimiter::kBeforeParameterSets, area, length);
  const bool units = track.entry.codec == kIsoH264 || track.entry.codec == kIsoH265;
  return units && result == kIsoBadSize ? uint32_t{kIsoFileFailure} : result;
}

}  // namespace

uint32_t get_frame_from_file(Context& context, const ISO_DEMUX_PROCESS_PARAM& param) {
  Track* video = context.movie.Of(kVideo);
  _ISO_DEMUX_OUTPUT_& output = context.output;
  const bool locate = IsLocating(param);
  if (!video || video->Frames() == 0) return kIsoEndOfVideo;
  if (locate) {
    if (const uint32_t result = LocateFrame(context, param)) return result;
  }
  if (context.next[kVideo] >= video->Frames()) return kIsoEndOfVideo;

  std::span<uint8_t> free(param.data, param.length);
  std::optional<Choice> choice = locate ? NextOf(context, kVideo) : get_need_num_and_time(context);
  if (!choice) return locate ? kIsoParameter : kIsoEndOfVideo;
  output.length = 0;
  // A video frame without a duration is shown together with the next one.
  bool joined;
  do {
    const uint32_t number = context.next[choice->kind]++;
    output.time = choice->time.ms;
    if (choice->kind == kVideo) output.frame_number = number;
    output.last_frame = choice->kind == kVideo && number + 1 == video->Frames() ? 1 : 0;
    uint32_t length = 0;
    const uint32_t result = read_one_frame(context, *context.movie.Of(choice->kind), number, free, &length);
    if (result != kIsoOk) return result;
    free = free.subspan(length);
    output.length += length;
    joined = choice->kind == kVideo && choice->time.no_duration;
  } while (joined && (choice = NextOf(context, kVideo)));
  output.data = param.data;
  return kIsoOk;
}

}  // namespace zelvo::iso
