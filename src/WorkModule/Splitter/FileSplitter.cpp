/*
 * Turns a file into single frames, of which at most one waits in ready_. SplitData opens the file
 * on first use, reads one payload and lets ProcessPayload describe it; OutputFrameData then pushes
 * it, or InputDataToList puts it in the pre-record list. That has to happen before the next read,
 * since ready_ only points at the frame's bytes. Stamps rest on first_time_ of the first video
 * frame, key_time_ of the key frame with which pictures began, and base_time_, from which pictures
 * count.
 */
#include "src/WorkModule/Splitter/FileSplitter.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "demux/payload/VideoCodecInfo.h"

uint32_t CFileSplitter::SplitData(uint8_t* data, uint32_t length, uint32_t* frame) {
  if (!data) return MP_E_PARAMETER;
  if (length == 0) {
    *frame = 0;
    return MP_E_NEED_MORE_DATA;
  }
  DropFrame();
  if (!IsOpen()) {
    // The path may fill the whole length without a closing zero.
    const std::string path(reinterpret_cast<const char*>(data), strnlen(reinterpret_cast<const char*>(data), length));
    if (const uint32_t result = Open(path)) {
      CloseFile();
      return result;
    }
  }
  std::optional<uint32_t> video_frame;
  if (*frame != 0) {
    video_frame = *frame - 1;
  } else if (resume_) {
    video_frame = next_frame_;
  }
  resume_ = false;
  Payload payload;
  if (const uint32_t result = ReadFrame(video_frame, &payload)) return result;
  const uint32_t result = ProcessPayload(payload);
  const bool is_key = ready_.length > 0 && video_.frame_type == kFrameI;
  // A request stays in *frame only when a key frame came or video is skipped. Otherwise it becomes
  // 0, and a caller that passes the same variable again reads on.
  if (result == MP_OK && !is_key && !Skips(MP_SKIP_VIDEO)) *frame = 0;
  return payload.last ? uint32_t{MP_E_END_OF_DATA} : result;
}

uint32_t CFileSplitter::SplitData(_MP_DATA_* in, _MP_DATA_* out) {
  if (!in || !in->data || !out) return MP_E_PARAMETER;
  uint32_t number;
  std::memcpy(&number, in->data, sizeof number);
  // Makes the number count from 0 without wrapping: where the index begins at 1, both 0 and 1 give
  // frame 0.
  number -= std::min(number, first_number_);
  const bool locate = out->length != 0;
  DropFrame();
  // The push goes on behind the frames that are pulled.
  resume_ = true;
  if (!IsOpen()) {
    // The file is opened by the push, which then starts at this frame because resume_ is set.
    next_frame_ = number;
    return MP_E_END_OF_DATA;
  }
  // Time counts from the first key frame of the file, also when play hasn't come so far yet.
  while (locate && !base_time_ && !has_no_key_ && !Skips(MP_SKIP_VIDEO)) {
    Payload passed;
    has_no_key_ = ReadFrame(std::nullopt, &passed) != MP_OK;
    ProcessPayload(passed);
    // Only base_time_ is wanted from this walk. The key frame that ended it must not count as the
    // start of the pictures, so key_time_ is cleared again.
    ResetSplit();
  }
  if (has_no_key_) return MP_E_END_OF_DATA;
  Payload payload;
  if (ReadFrame(locate ? std::optional(number) : std::nullopt, &payload) != MP_OK) return MP_E_END_OF_DATA;
  ProcessPayload(payload);
  // Only video is handed out; after a sound frame the caller finds out as it was. The record is
  // video_ itself, which the next video frame overwrites.
  if (ready_.length > 0 && ready_.pin == kChannelVideo) *out = {ready_.data, ready_.length, &video_};
  DropFrame();
  return MP_OK;
}

uint32_t CFileSplitter::ProcessPayload(Payload payload) {
  if (payload.codec == kCodecNone) return MP_OK;
  const bool video = IsVideoCodec(payload.codec);
  // Noted before anything is skipped or dropped, so that a later resume finds the right place also
  // behind empty frames.
  if (video) next_frame_ = payload.number + 1;
  // An empty frame repeats the one before.
  if (payload.length == 0) return MP_OK;
  return video ? ProcessVideoFrame(payload) : ProcessAudioFrame(payload);
}

uint32_t CFileSplitter::ProcessVideoFrame(Payload& payload) {
  if (Skips(MP_SKIP_VIDEO)) return MP_OK;
  VIDEO_CODEC_INFO info = {};
  const uint32_t result =
      _RAW_DATA_DEMUX_NAMESPACE_::GetVideoCodecInfo(payload.codec, payload.data, payload.length, &info);
  if (result != MP_OK) return result;
  const bool key = info.frame_type == kFrameI;
  if (!first_time_) first_time_ = payload.time;
  if (!key && !key_time_) return MP_OK;
  // If the first video frame is at 80 ms and the first key frame at 200, key_time_ is 120 and
  // base_time_ 200. The key frame is then stamped 0, and so is a picture at 160, as the
  // subtraction stops at 0 instead of wrapping.
  if (!key_time_) key_time_ = payload.time - std::min(payload.time, *first_time_);
  if (!base_time_) base_time_ = payload.time;

  RENDER_PARA& frame = video_.frame;
  // Frames between key frames keep the size and rate found here. The container's rate goes before
  // the one in the video data, and 25 stands in when neither is above 0.
  if (key && info.width != 0 && info.height != 0) {
    frame.width = info.width;
    frame.height = info.height;
    frame.frame_rate = payload.frame_rate > 0 ? payload.frame_rate : info.frame_rate;
    if (!(frame.frame_rate > 0)) frame.frame_rate = 25;
    video_.interlaced = info.interlaced;
  }
  // At 25 frames a second this gives 40 ms. The upper limit keeps a tiny rate from giving a value
  // that uint32_t can't hold.
  if (frame.frame_rate > 0) video_.frame_interval = static_cast<uint32_t>(std::min(1000 / frame.frame_rate, 1e9f));
  video_.frame_type = frame.type = info.frame_type;
  frame.frame_number = payload.number;
  frame.absolute_time_stamp = payload.time;
  // Pictures that lead the first key frame are shown before it.
  frame.time_stamp = payload.time - std::min(payload.time, *base_time_);
  // Read before WrapVideo, so the pin gets the file's codec whatever is changed in the payload.
  // Data and length are read after it, to include what was put in front.
  const uint32_t codec = payload.codec;
  WrapVideo(&payload, info.frame_type);
  ready_ = {kChannelVideo, codec, payload.data, payload.length};
  return MP_OK;
}

uint32_t CFileSplitter::ProcessAudioFrame(const Payload& payload) {
  // Sound may be switched on later. A frame from the midst of the file doesn't tell when its sound began.
  constexpr uint32_t kLatestStart = 1000;
  // A first sound frame at 23 ms makes 23 the base; one first seen at 60000 ms leaves it at 0.
  if (!audio_base_time_) audio_base_time_ = payload.time < kLatestStart ? payload.time : 0;
  if (!key_time_ || Skips(MP_SKIP_AUDIO)) return MP_OK;
  audio_ = payload.audio;
  audio_.time_stamp = payload.time - *audio_base_time_;
  audio_.frame_interval = 40;
  ready_ = {kChannelAudio, payload.codec, payload.data, payload.length};
  return MP_OK;
}

void CFileSplitter::MakeUnknownVideoReady() {
  static uint8_t nothing;
  // One byte long, because a length of 0 would mean that no frame waits.
  ready_ = {kChannelVideo, kCodecUnknown, &nothing, sizeof nothing};
}

uint32_t CFileSplitter::OutputFrameData() {
  // Taken out before the push, so that a second call finds nothing. The skip types are tested
  // again, as they may have changed since the split.
  const auto frame = std::exchange(ready_, {});
  if (frame.length == 0 || Skips(frame.pin == kChannelVideo ? MP_SKIP_VIDEO : MP_SKIP_AUDIO)) return MP_OK;
  void* record = &audio_;
  if (frame.pin == kChannelVideo) record = &video_;
  return Push(frame.pin, frame.codec, frame.data, frame.length, record);
}

uint32_t CFileSplitter::OutPutLastFrame() {
  return ready_.length == 0 ? uint32_t{MP_E_SPLIT} : OutputFrameData();
}

uint32_t CFileSplitter::InputDataToList() {
  if (ready_.length == 0) return MP_OK;
  if (ready_.pin == kChannelVideo) {
    pre_record_.Add(ready_.codec, ready_.data, ready_.length, video_);
  } else {
    pre_record_.Add(ready_.codec, ready_.data, ready_.length, audio_);
  }
  return MP_OK;
}

uint32_t CFileSplitter::SetAimFrameTime(uint32_t kind, uint32_t start, uint32_t span) {
  // With start 4000, span 40 and a video start of 120, sound goes on at 4160. A sum of 0 is raised
  // to 1, since 0 has a meaning of its own.
  sound_time_ = kind == kFromAim ? std::max(start + span + VideoStart(), 1u) : 0;
  begins_ = true;
  return MP_OK;
}

// The first picture shown, by the sound's clock. The tracks are taken to begin together: the first video frame's own
// time is only the room that B pictures need.
uint32_t CFileSplitter::VideoStart() const {
  return base_time_ ? *base_time_ - std::min(*base_time_, *first_time_) : 0;
}

int32_t CFileSplitter::SoundStart() const {
  // Negative when sound begins before the first picture: a sound base of 23 and a video start of
  // 120 give -97.
  return static_cast<int32_t>(audio_base_time_.value_or(0) - VideoStart());
}

uint32_t CFileSplitter::ResetSplit() {
  DropFrame();
  // Frames are dropped again until a key frame comes. base_time_ stays, so the stamps go on
  // counting from the same point.
  key_time_.reset();
  return MP_OK;
}

uint32_t CFileSplitter::ResetBaseTimeNum() {
  first_time_.reset();
  base_time_.reset();
  // Would otherwise end each later pull before it reads anything.
  has_no_key_ = false;
  return MP_OK;
}

uint32_t CFileSplitter::ResetModual() {
  CloseFile();
  CloseBase();
  ResetSplit();
  video_ = {};
  audio_ = {};
  ResetBaseTimeNum();
  audio_base_time_.reset();
  next_frame_ = 0;
  resume_ = true;
  return MP_OK;
}
