/*
 * Sets the positions in context.next for a search and fills the output from a sample description.
 * By number, video goes to the frame itself and the other tracks follow by time; by time, video
 * goes to a key frame nearby and the others follow by place in the file. LocateFrame must run
 * before the frame is chosen and read, while DescribeFrame serves frames of files and of fragments
 * alike.
 */
#include "demux/iso_demux/Locate.h"

#include <algorithm>

namespace zelvo::iso {

namespace {

template <class Find>
void ForOtherTracks(Context& context, Find find) {
  for (const Kind kind : {kAudio, kText, kHint}) {
    if (Track* track = context.movie.Of(kind)) context.next[kind] = find(*track);
  }
}

uint32_t location_nearest_key_frame(Context& context, uint32_t ms) {
  Track& video = *context.movie.Of(kVideo);
  if (!video.lists_keys || video.keys.Count() == 0) return kIsoNoKeyFrames;
  uint32_t nearest = 1;
  uint32_t nearest_time = 0;
  for (KeyWalk key; key.Next(video);) {
    FrameTime time;
    if (!video.get_timestamp_by_num(std::min(key.number, video.Frames() - 1), &time)) return kIsoParameter;
    const bool reached = time.ms >= ms;
    // nearest_time is below ms here, so neither difference wraps. The closer side wins and a tie
    // goes to the earlier: for 1000 between 800 and 1200 it stays at 800.
    if (reached && ms - nearest_time <= time.ms - ms) break;
    nearest = key.number;
    nearest_time = time.ms;
    if (reached) break;
  }
  // Key frames are numbered from 1, positions from 0.
  context.next[kVideo] = nearest - 1;
  return kIsoOk;
}

// Pictures that the decoder still holds are shown before the frame: their sound begins at sound_time.
uint32_t proc_location_by_num(Context& context, uint32_t frame, uint32_t sound_time) {
  Track* video = context.movie.Of(kVideo);
  if (frame >= video->Frames()) {
    context.next[kVideo] = video->Frames();
    return kIsoEndOfVideo;
  }
  // The other positions become 0, which is already right for frame 0, where all tracks start over.
  context.next = {frame};
  if (frame == 0) return kIsoOk;
  FrameTime time;
  if (!video->get_timestamp_by_num(frame, &time)) return kIsoParameter;
  // Sound never starts behind the frame: for a frame at 1000 ms, a sound_time of 900 gives 900,
  // while 1200 or 0 gives 1000.
  const uint32_t from = sound_time > 0 ? std::min(sound_time, time.ms) : time.ms;
  ForOtherTracks(context, [&](Track& track) { return track.get_num_by_time(from); });
  return kIsoOk;
}

uint32_t proc_location_by_time(Context& context, uint32_t ms) {
  if (ms == 0) {
    context.next = {};
    return kIsoOk;
  }
  if (const uint32_t result = location_nearest_key_frame(context, ms)) return result;
  FrameInfo frame;
  if (!context.movie.Of(kVideo)->get_frame_info(context.next[kVideo], &frame)) return kIsoParameter;
  ForOtherTracks(context, [&](Track& track) { return track.FrameBehind(frame.offset); });
  return kIsoOk;
}

}  // namespace

uint32_t LocateFrame(Context& context, const ISO_DEMUX_PROCESS_PARAM& param) {
  if (!context.movie.Of(kVideo)) return kIsoEndOfVideo;
  context.movie.Of(kVideo)->entry.superseded = false;
  return param.locate == kIsoByNumber ? proc_location_by_num(context, param.frame_number, param.sound_time)
                                      : proc_location_by_time(context, param.time);
}

uint32_t DescribeFrame(Context& context, Track& track, const FrameInfo& frame) {
  // The output is filled even when this fails; sound leaves width and height as the last video
  // frame set them.
  const uint32_t result = track.descriptions.get_sample_description(frame.description, &track.entry);
  const SampleEntry& entry = track.entry;
  _ISO_DEMUX_OUTPUT_& output = context.output;
  output.codec = entry.codec;
  if (track.kind == kVideo) {
    output.width = entry.width;
    output.height = entry.height;
  }
  if (track.kind == kAudio) {
    output.channels = entry.channels;
    output.bits_per_sample = 16;
    output.sample_rate = entry.sample_rate;
  }
  return result;
}

}  // namespace zelvo::iso
