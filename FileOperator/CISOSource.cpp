/*
 * Describes an MP4 file from its moov box. GetFileInfo reads the box whole, parses it into tracks,
 * fills the description and, through ListKeyFrames, the list of key frames; then it closes the
 * file. GetFileIndex answers later from that list, so it needs GetFileInfo first and no open file.
 * has_video_ ties them together: without a video track there is no index, and the audio track
 * gives the length.
 */
#include "FileOperator/CISOSource.h"

#include <optional>

#include "common/MediaTypes.h"
#include "demux/iso_demux/FindMovie.h"
#include "demux/iso_demux/IsoDemux.h"

namespace {

// Rounded down: 90000 ticks at a timescale of 30000 give 3000 ms. A timescale of 0 gives 0 instead
// of a division by zero.
uint64_t DurationMs(const zelvo::iso::Track& track) {
  return track.timescale ? track.duration * 1000 / track.timescale : 0;
}

}  // namespace

uint32_t CISOSource::GetFileInfo() {
  zelvo::iso::MoviePlace place;
  if (zelvo::iso::get_moov_size(file_, &place) != kIsoOk) return kFileNotSupported;
  std::vector<uint8_t> box(place.size);
  // A box that the end of the file cuts off is refused, not parsed in part.
  if (file_.ReadAt(place.offset, box) < box.size()) return kFileNotSupported;
  const auto payload = std::span<const uint8_t>(box).subspan(zelvo::iso::Box::kHeader);
  zelvo::iso::Movie movie;
  if (read_moov_box(payload, false, &movie) != kIsoOk) return kFileNotSupported;
  LimitSamples(file_.Size(), &movie);
  // Its tables hold only the first part, which would pass for the whole.
  if (movie.may_have_fragments && zelvo::iso::HasFragments(file_)) return kFileNotSupported;

  FILEANA_INFO& info = description_.Info();
  info.filled = 1;
  info.system_format = kFormatMp4;
  info.video_count = info.audio_count = 1;
  if (zelvo::iso::Track* video = movie.Of(zelvo::iso::kVideo)) {
    video->descriptions.get_sample_description(1, &video->entry);
    info.width = video->entry.width;
    info.height = video->entry.height;
    FILEANA_VIDEO_INFO& is = description_.Video();
    is.codec = IsoMediaCodec(video->entry.codec);
    is.first_frame = TraitsOfContainer(kFormatMp4).first_frame;
    is.last_frame = video->sample_count;
    is.end_time = DurationMs(*video);
    has_video_ = true;
    ListKeyFrames(*video);
  }
  if (zelvo::iso::Track* audio = movie.Of(zelvo::iso::kAudio)) {
    audio->descriptions.get_sample_description(1, &audio->entry);
    FILEANA_AUDIO_INFO& is = description_.Audio();
    is.codec = IsoMediaCodec(audio->entry.codec);
    is.channels = audio->entry.channels;
    is.sample_rate = audio->entry.sample_rate;
    // The length of a file is told with its pictures, also when it has none.
    if (!has_video_) description_.Video().end_time = DurationMs(*audio);
  }
  // All is known. Hundreds of players come to the limit of open files.
  file_.Close();
  return kFileOk;
}

void CISOSource::ListKeyFrames(zelvo::iso::Track& video) {
  std::optional<uint32_t> first;  // the time of the first one, from which all others count
  // Samples count from 1 here but from 0 in the lookup of times, hence the - 1. Keys at 80 and
  // 2080 ms are listed as 0 and 2000. A failed lookup ends the list and keeps what it has.
  for (zelvo::iso::KeyWalk key; key.Next(video);) {
    zelvo::iso::FrameTime time;
    if (!video.get_timestamp_by_num(key.number - 1, &time)) break;
    if (!first) first = time.ms;
    keys_.AddToList({.time_stamp = time.ms - *first, .frame_number = key.number});
  }
}

// Either pointer may be null. With an empty list *first stays untouched and the count tells it.
uint32_t CISOSource::GetFileIndex(FILEANA_KEYFRAME_NODE* first, uint32_t* count) {
  if (!has_video_) return kFileFailed;
  if (first && keys_.PointToHead()) *first = *keys_.PointToHead();
  if (count) *count = keys_.GetNodeCount();
  return kFileOk;
}

uint32_t CISOSource::GetFilePosBy(int, const MEDIA_SYSTEM_TIME*, uint32_t, uint32_t, FILEANA_KEYFRAME_NODE*) {
  return kFileNotSupported;
}

uint32_t CISOSource::GetFileIndexProgress(float* percent) const {
  *percent = 100;
  return kFileOk;
}
