/*
 * Feeds bytes to the demultiplexing front end and passes on the frames that it finds. SplitData
 * calls Prepare, which creates the front end and brings its key up to date, and then TakeFrame,
 * which fills frame_ and the matching record in video_, audio_ or private_. OutputFrameData
 * reports that frame and pushes it, or InputDataToList puts it in the pre-record list; either must
 * come before the next TakeFrame, which replaces frame_. stamps_ carries one clock through all
 * streams: main pictures move it, and the rest follows.
 */
#include "src/WorkModule/Splitter/FrontEndSplitter.h"

#include <utility>

#include "demux/payload/PrivateFrames.h"

CFrontEndSplitter::~CFrontEndSplitter() {
  DestroyFrontEnd();
}

void* CFrontEndSplitter::CreateFrontEnd() {
  IDMX_PARAM param = {};
  param.system_format = format_;
  // Read when the front end is made. A later SetStreamMode changes is_file_, but not a front end
  // that exists already.
  param.is_recording = is_file_;
  return IDMX_CreateHandle(&param);
}

void CFrontEndSplitter::DestroyFrontEnd() {
  frame_ = {};
  if (front_end_) IDMX_DestroyHandle(front_end_);
  front_end_ = nullptr;
  // A new front end has no key. With key_ empty, Prepare sees a difference and hands over the
  // application's key again.
  key_ = {};
}

uint32_t CFrontEndSplitter::Prepare() {
  TakeSettings();
  if (!front_end_) front_end_ = CreateFrontEnd();
  if (!front_end_) return MP_E_NO_MEMORY;
  const Key key = Setting(&Settings::key);
  if (key != key_) {
    // The length is 128 bits also for a shorter key, which is filled up with zeros. A cleared key
    // differs in its set flag, so it gets here too and switches decryption off.
    IDMX_SetDecrptKey(front_end_, key.bytes.data(), 8 * uint32_t{key.bytes.size()}, key.set ? 1 : 0);
    key_ = key;
  }
  return MP_OK;
}

uint32_t CFrontEndSplitter::TakeFrame(uint8_t* data, uint32_t length, uint32_t* remaining) {
  frame_ = {};
  IDMX_INPUT input = {data, length, 0};
  const uint32_t result = IDMX_InputData(front_end_, &input);
  *remaining = input.remaining;
  unreadable_ = result == kIdmxUnreadable;
  if (result == kIdmxMoreData) return MP_E_NEED_MORE_DATA;
  if (result == kIdmxNoMemory) return MP_E_NO_MEMORY;
  if (result != 0 && !unreadable_) return MP_E_SPLIT;
  // Asked for also when the frame was unreadable, as frame_ then still tells how it is encrypted.
  // Its length becomes 0 below, which keeps it from being pushed.
  if (IDMX_OutputData(front_end_, &frame_) != 0) frame_ = {};
  if (unreadable_) frame_.length = 0;
  if (unreadable_ || !frame_.data) return MP_E_SPLIT;
  // Must be known before DescribeVideo, which chooses the way of stamping by it.
  stream_index_ = frame_.kind == kIdmxVideo ? StreamIndexOf(frame_) : 0;
  switch (frame_.kind) {
    case kIdmxVideo:
      DescribeVideo();
      break;
    case kIdmxAudio:
      DescribeAudio();
      break;
    default:
      DescribePrivate();
  }
  return MP_OK;
}

void CFrontEndSplitter::DescribeVideo() {
  const _IDMX_VIDEO_INFO& info = frame_.video;
  video_ = {};
  video_.frame_interval = info.frame_interval;
  video_.b_picture_count = info.extra_pictures;
  video_.interlaced = info.interlaced;
  video_.frame_type = info.frame_type;
  for (int i = 0; i < 4; ++i) video_.extended[i] = info.extended[i];
  RENDER_PARA& frame = video_.frame;
  frame.type = info.frame_type;
  frame.width = info.width;
  frame.height = info.height;
  // Backwards, each picture is earlier than the last, which must not be taken for a clock that was
  // set back. Without a last picture, the stamp is used as it is.
  if (is_pushed_backwards_) stamps_.Restart();
  // Only pictures of the main video move the clock. If its last one was at 60000 and the interval
  // is 40, a picture set back to before the start gets 60040, and OfOther fits the other frames to
  // that jump.
  const bool is_timed = stream_index_ == 0 && info.frame_type != 0;
  frame.time_stamp = is_timed ? stamps_.OfPicture(info.relative_time, MsPerFrame(info.frame_rate))
                              : stamps_.OfOther(info.relative_time);
  frame.absolute_time_stamp = info.absolute_time;
  frame.container_time_stamp = frame_.time_stamp;
  frame.smart_time = info.smart_time;
  frame.video_flags = info.video_flags;
  frame.frame_number = info.relative_frame_number;
  frame.stream_flags = info.stream_flags;
  frame.frame_rate = info.frame_rate;
  frame.time = frame_.time;
  frame.container_frame_number = info.frame_number;
  frame.b_picture_count = info.extra_pictures;
  frame.stream_index = stream_index_;
  frame.time_attribute = info.time_attribute;
}

void CFrontEndSplitter::DescribeAudio() {
  const _IDMX_AUDIO_INFO& info = frame_.audio;
  audio_ = {info.channels, info.bits_per_sample, info.sample_rate, info.bit_rate, stamps_.OfOther(info.relative_time),
            info.duration};
  sound_start_ = frame_.sound_start;
}

void CFrontEndSplitter::DescribePrivate() {
  const _IDMX_PRIVATE_INFO& info = frame_.private_data;
  private_ = {info.type, info.sub_type, info.value, stamps_.OfOther(info.relative_time)};
}

uint32_t CFrontEndSplitter::SplitData(uint8_t* data, uint32_t length, uint32_t* remaining) {
  if (!data) return MP_E_PARAMETER;
  // On entry *remaining may hold the mark kReferenceOnly. It is set to the full length at once, so
  // that a return before TakeFrame says that nothing was used up.
  const bool is_reference = std::exchange(*remaining, length) == kReferenceOnly;
  if (length == 0) return MP_E_NEED_MORE_DATA;
  if (const uint32_t result = Prepare()) return result;
  return is_reference ? TakeReference(data, length) : TakeFrame(data, length, remaining);
}

uint32_t CFrontEndSplitter::OutPutLastFrame() {
  if (!front_end_) return MP_E_NO_MEMORY;
  sound_from_ = INT32_MIN;  // another recording may follow
  uint32_t result = MP_E_SPLIT;
  // Each stream may hold one. The caller comes back when there was no room for what it gives.
  for (uint32_t remaining = 0; !IsPending(result) && result != MP_E_NO_MEMORY;) {
    const uint32_t taken = TakeFrame(nullptr, kIdmxEndOfData, &remaining);
    // When nothing more comes, the answer is that of the last push, or MP_E_SPLIT if there was
    // none. A push that failed for want of room or memory ends the loop earlier.
    if (taken != MP_OK) return taken == MP_E_NO_MEMORY ? taken : result;
    result = OutputFrameData();
  }
  return result;
}

uint32_t CFrontEndSplitter::SplitData(_MP_DATA_* in, _MP_DATA_* out) {
  if (!in || !out || !in->info) return MP_E_PARAMETER;
  // Null data is allowed only to get out the frames still held at the end, and not for the own
  // format.
  if (!in->data && (in->length != kIdmxEndOfData || format_ == kFormatOwn)) return MP_E_PARAMETER;
  if (const uint32_t result = Prepare()) return result;
  uint32_t remaining = 0;
  const uint32_t result = TakeFrame(in->data, in->length, &remaining);
  *static_cast<uint32_t*>(in->info) = in->length - remaining;
  // The count of bytes used is written before this return, so the caller can move on after a
  // failure too: 4096 bytes with 96 remaining give 4000.
  if (result != MP_OK) return result;
  Report();
  *out = {};
  // Sound leaves out empty although the result is MP_OK; PulledChannel tells what was taken.
  if (frame_.kind == kIdmxVideo) *out = {frame_.data, frame_.length, &video_};
  if (frame_.kind == kIdmxPrivate) *out = {frame_.data, frame_.length, &private_};
  return MP_OK;
}

StageChannel CFrontEndSplitter::PulledChannel() const {
  if (frame_.kind == kIdmxAudio) return kChannelAudio;
  if (frame_.kind == kIdmxPrivate) return kChannelPrivate;
  return stream_index_ == 0 ? kChannelVideo : kChannelSubVideo;
}

uint32_t CFrontEndSplitter::OutputFrameData() {
  // Comes before the tests for length and skip types, so frames that go to no decoder are reported
  // too. frame_ stays as it is, and a call repeated after a pending push finds the same frame.
  Report();
  if (frame_.length == 0) return MP_OK;
  switch (frame_.kind) {
    case kIdmxVideo: {
      // The first picture at or behind the aim ends the wait for sound. This stands before the
      // skip test, or sound would stay silent while video is skipped.
      if (static_cast<int32_t>(video_.frame.time_stamp) >= sound_from_) sound_from_ = INT32_MIN;
      if (Skips(MP_SKIP_VIDEO)) return MP_OK;
      const uint32_t result = PushVideo();
      // Analysis data that came before this frame belong to it: their decoder hands on what it has gathered.
      stage_->DoOutput(kChannelPrivate, frame_.data, 0, nullptr);
      return result;
    }
    case kIdmxAudio:
      if (Skips(MP_SKIP_AUDIO) || IsKeptFromDecoder() || IsSoundBeforeTurn()) return MP_OK;
      return PushFrame(kChannelAudio, &audio_);
    default:
      return Skips(MP_SKIP_PRIVATE) || IsKeptFromDecoder() ? uint32_t{MP_OK} : PushFrame(kChannelPrivate, &private_);
  }
}

// A stream that turned round comes from a key frame on. Pictures wait for sound, so that of the ones left out would
// keep the screen still for as long as it plays.
bool CFrontEndSplitter::IsSoundBeforeTurn() const {
  // With sound_from_ at 10000 and a sound start of 50, sound stamped 9900 is dropped and 9950 is
  // played. INT32_MIN switches this off, as nothing is less.
  return static_cast<int32_t>(audio_.time_stamp + static_cast<uint32_t>(sound_start_)) < sound_from_;
}

uint32_t CFrontEndSplitter::InputDataToList() {
  if (frame_.length == 0) return MP_OK;
  switch (frame_.kind) {
    case kIdmxVideo:
      if (!Skips(MP_SKIP_VIDEO)) pre_record_.Add(frame_.codec, frame_.data, frame_.length, video_);
      break;
    case kIdmxAudio:
      pre_record_.Add(frame_.codec, frame_.data, frame_.length, audio_);
      break;
    default:
      pre_record_.Add(frame_.codec, frame_.data, frame_.length, private_);
  }
  return MP_OK;
}

void CFrontEndSplitter::TellAdditionData() {
  uint32_t type = private_.type;
  switch (type) {
    case kPrivateThermal:
      if (private_.sub_type != 1) return;
      [[fallthrough]];
    case kPrivateMotionStatistics:
      // These two kinds are told under their sub type, thermal data only when that is 1. The kinds
      // below keep their own type, and others aren't told.
      type = private_.sub_type;
      break;
    case kPrivatePositionText:
    case kPrivateMotionPosition:
    case kPrivateAutome:
    case kPrivateUav:
    case kPrivateThermalRaw:
      break;
    default:
      return;
  }
  const MP_ADDITION_DATA data = {type, 0, private_.time_stamp, frame_.length, frame_.data};
  Tell(Setting(&Settings::addition_data), data);
}

uint32_t CFrontEndSplitter::SetStreamMode(int mode) {
  // Only -1 stands for a file; other values are accepted as a stream.
  is_file_ = mode == -1;
  return MP_OK;
}

uint32_t CFrontEndSplitter::SetAimFrameTime(uint32_t kind, uint32_t start, uint32_t span) {
  is_pushed_backwards_ = kind == kUpToAim && !is_file_;
  // Start 4000 and span 500 hold sound back until 4500. Other kinds, and files, lift the limit.
  sound_from_ = kind == kFromAim && !is_file_ ? static_cast<int32_t>(start + span) : INT32_MIN;
  return MP_OK;
}

void CFrontEndSplitter::SetNextTime(uint32_t time) {
  if (front_end_) IDMX_SetNextTime(front_end_, time);
}

uint32_t CFrontEndSplitter::ResetSplit() {
  sound_from_ = INT32_MIN;
  // In a file the last picture's stamp is kept, so a clock that goes back before the start is
  // still noticed. A stream forgets it and takes the next stamp as it comes.
  is_file_ ? stamps_.Jump() : stamps_.Restart();
  frame_ = {};
  if (front_end_) IDMX_Reset(front_end_, 0);
  return MP_OK;
}

uint32_t CFrontEndSplitter::ResetBaseTimeNum() {
  stamps_.Restart();
  if (front_end_) IDMX_Reset(front_end_, 1);
  return MP_OK;
}

uint32_t CFrontEndSplitter::ResetModual() {
  CloseBase();
  // The next Prepare creates another front end. is_file_ isn't touched, so the stream mode holds
  // for that one as well.
  DestroyFrontEnd();
  video_ = {};
  audio_ = {};
  private_ = {};
  stream_index_ = 0;
  sound_start_ = 0;
  stamps_.Restart();
  is_pushed_backwards_ = false;
  return MP_OK;
}
