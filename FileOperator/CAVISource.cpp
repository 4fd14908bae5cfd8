/*
 * Describes an AVI file and lists its key frames. GetFileInfo fills the description from an
 * inspection and opens the demuxer, which SetFileIndex then steps through the chunks to the end
 * and closes. chunk_ carries the data between this class and the AVIDEMUX calls and points into
 * index_ and frame_, so neither may be resized while the demuxer is open.
 */
#include "FileOperator/CAVISource.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "common/MediaTypes.h"
#include "demux/payload/VideoCodecInfo.h"

// Its memory is only needed until the index is there.
void CAVISource::CloseDemux() {
  // demux_ is null afterwards, so the destructor can call this again after SetFileIndex has.
  if (demux_) AVIDEMUX_Detroy(std::exchange(demux_, nullptr));
  index_ = {};
  frame_ = {};
}

uint32_t CAVISource::GetFileInfo() {
  // A path as long as the array is refused too, since OpenDemux copies it without its closing zero
  // and relies on the cleared rest of the array.
  if (path_.size() >= sizeof(chunk_.path)) return kFileError;
  constexpr uint32_t kInspectionBuffer = 1 << 20;
  std::vector<uint8_t> work(kInspectionBuffer);
  MULTIMEDIA_INFO_V10 found = {};
  if (File_Inspect_v10(path_.c_str(), &found, work.data(), kInspectionBuffer) != 0 || !OpenDemux()) return kFileFailed;

  FILEANA_INFO& info = description_.Info();
  info.filled = info.video_count = info.audio_count = 1;
  info.system_format = found.system_format;
  info.width = found.video[0].width;
  info.height = found.video[0].height;
  FILEANA_VIDEO_INFO& video = description_.Video();
  video.codec = found.video[0].codec;
  video.last_frame = found.video[0].frame_count;
  video.end_time = found.video[0].duration;
  const AUDIO_INFO_V10& sound = found.audio[0];
  FILEANA_AUDIO_INFO& audio = description_.Audio();
  audio.codec = sound.codec;
  audio.channels = sound.channels;
  audio.bits_per_sample = sound.bits_per_sample;
  audio.sample_rate = sound.sample_rate;
  audio.bit_rate = sound.bit_rate;
  return kFileOk;
}

bool CAVISource::OpenDemux() {
  chunk_ = {};
  std::copy(path_.begin(), path_.end(), chunk_.path);
  const uint32_t result = AVIDEMUX_GetMemSize(&chunk_);
  // Thrown rather than returned, so that a lack of memory isn't taken for a file that can't be
  // read.
  if (result == kAviNoMemory) throw std::bad_alloc();
  if (result != kAviOk) return false;
  try {
    index_.resize(chunk_.index_memory_size);
    frame_.resize(chunk_.frame_size);
  } catch (const std::bad_alloc&) {
    AVIDEMUX_Create(&chunk_, nullptr);  // lets go of the file
    throw;
  }
  // The addresses are taken only after both vectors have their final size, because resizing may
  // move them.
  chunk_.index_memory = index_.data();
  chunk_.frame_buffer = frame_.data();
  return AVIDEMUX_Create(&chunk_, &demux_) == kAviOk;
}

VIDEO_CODEC_INFO CAVISource::InspectChunk() const {
  const uint32_t codec = chunk_.codec == kAviH264 ? uint32_t{kCodecH264} : uint32_t{kCodecMpeg4};
  if (chunk_.codec != kAviH264 && chunk_.codec != kAviMpeg4) return {};
  return ReadVideoInfo(codec, {chunk_.frame_buffer, chunk_.frame_size});
}

bool CAVISource::SetFileIndex() {
  // Goes on with the demuxer that GetFileInfo opened; after a CloseDemux a new one is opened.
  if (!demux_ && !OpenDemux()) return false;
  // The result is kept until the demuxer is closed, which happens after a failure or a stop as
  // well.
  const bool is_complete = ListKeyFrames();
  CloseDemux();
  return is_complete;
}

bool CAVISource::ListKeyFrames() {
  uint32_t frame = 0;
  while (!chunk_.end) {
    if (IsStopped() || AVIDEMUX_Process(&chunk_, demux_) != kAviOk) return false;
    // before gets the previous number and frame the new one. A number that falls, say from 120 to
    // 40, leads to TellRevised.
    const uint32_t before = std::exchange(frame, chunk_.video_frame_number);
    if (before > frame) TellRevised();
    const VIDEO_CODEC_INFO info = InspectChunk();
    if (info.frame_type != kFrameI) continue;
    keys_.AddToList({.time_stamp = chunk_.time, .frame_number = frame, .length = chunk_.frame_size, .codec = info});
  }
  return true;
}
