/*
 * Runs the ISO demuxer either on a path, one frame per ReadFrame, or on pushed bytes, where
 * SplitData leads through SplitMovie to ReadStream. Describe turns what the demuxer puts out into
 * a Payload. Both ways ask TakeHeldSound before they read on and show each new frame to HoldSound,
 * so that sound may wait in held_ while pictures overtake it. Create has to succeed before either
 * way can use handle_, and CloseFile gives back what it made.
 */
#include "src/WorkModule/Splitter/MPEG4Splitter.h"

#include <algorithm>
#include <new>
#include <utility>

namespace {
constexpr size_t kMostHeld = 16 << 20;
constexpr uint32_t kLongestSound = 4096;  // bytes of G.711 that its decoder takes
constexpr uint32_t kSoundPiece = 1024;
}  // namespace

uint32_t CMPEG4Splitter::SetStreamMode(int mode) {
  stream_mode_ = mode;
  return MP_OK;
}

uint32_t CMPEG4Splitter::Create(uint32_t mode, const char* path) {
  ISO_DEMUX_PARAM param = {};
  param.mode = mode;
  param.path = path;
  // The demuxer works in memory that it is handed, so its size is asked for first. memory_ has to
  // stay as long as handle_ does.
  if (ISODemux_GetMemSize(&param) != kIsoOk) return MP_E_END_OF_DATA;
  memory_.reset(static_cast<uint8_t*>(ZR_Aligned_Malloc(param.memory_size, 64)));
  if (!memory_) return MP_E_NO_MEMORY;
  param.memory = memory_.get();
  // Fixed while the handle is open: a later SetStreamMode changes only stream_mode_, which
  // SplitMovie looks at when nothing is open.
  is_stream_ = mode == kIsoStream;
  if (ISODemux_Create(&param, &handle_) != kIsoOk) return MP_E_END_OF_DATA;
  buffer_size_ = param.frame_size;
  return MP_OK;
}

uint32_t CMPEG4Splitter::Open(const std::string& path) {
  if (const uint32_t result = Create(kIsoFile, path.c_str())) return result;
  buffer_.reset(new (std::nothrow) uint8_t[buffer_size_]);
  return buffer_ ? MP_OK : MP_E_NO_MEMORY;
}

void CMPEG4Splitter::CloseFile() {
  // The handle goes before memory_, in which the demuxer was created.
  if (handle_) ISODemux_Destroy(handle_);
  handle_ = nullptr;
  memory_.reset();
  buffer_.reset();
}

uint32_t CMPEG4Splitter::ReadFrame(std::optional<uint32_t> video_frame, Payload* payload) {
  if (is_stream_) return MP_E_END_OF_DATA;  // the application pushes what it wants to see
  // A jump to a numbered frame makes the waiting sound worthless, as it belongs to the old
  // position.
  if (video_frame) DropHeldSound();
  if (TakeHeldSound(payload)) return MP_OK;
  ISO_DEMUX_PROCESS_PARAM call = {};
  call.data = buffer_.get();
  call.length = buffer_size_;
  call.locate = video_frame ? kIsoByNumber : kIsoNextFrame;
  call.frame_number = video_frame.value_or(0);
  // Handed over once: the exchange leaves 0, so that a later jump doesn't use the same sound time
  // again.
  if (video_frame) call.sound_time = std::exchange(sound_time_, 0);
  call.begins = std::exchange(begins_, false);
  const uint32_t result = ISODemux_Process(&call, handle_);
  if (result == kIsoEndOfVideo) return MP_E_END_OF_DATA;
  // Any other answer means no frame this time. The caller gets MP_OK with its payload untouched,
  // just as it does when HoldSound keeps the frame.
  if (result != kIsoOk) return MP_OK;
  const Payload read = Describe(*call.output);
  if (!HoldSound(read)) *payload = read;
  return MP_OK;
}

CMPEG4Splitter::Payload CMPEG4Splitter::Describe(const _ISO_DEMUX_OUTPUT_& frame) {
  Payload payload;
  payload.codec = IsoMediaCodec(frame.codec);
  payload.data = frame.data;
  payload.length = frame.length;
  payload.time = frame.time;
  payload.number = frame.frame_number;
  payload.frame_rate = frame.frame_rate;
  payload.audio = {frame.channels, frame.bits_per_sample, frame.sample_rate, 0, 0, 0};
  payload.last = frame.last_frame != 0;
  return payload;
}

uint32_t CMPEG4Splitter::SplitData(uint8_t* data, uint32_t length, uint32_t* word) {
  const uint32_t result = SplitMovie(data, length, word);
  // Asked only while KeyTime() is empty, which is also the time in which TakeHeldSound lets
  // nothing go.
  if (!KeyTime() && IsOpen() && ISODemux_HasUnknownVideo(handle_)) MakeUnknownVideoReady();
  return result;
}

uint32_t CMPEG4Splitter::SplitMovie(uint8_t* data, uint32_t length, uint32_t* word) {
  // A fragment that has been gathered gives frames without further data.
  const bool stream = IsOpen() ? is_stream_ : stream_mode_ != -1 && length > 0;
  // A null pointer goes to the base class even in stream mode, so OutPutLastFrame passes a real
  // byte with length 0 to get through here.
  if (!stream || !data) return CFileSplitter::SplitData(data, length, word);
  DropFrame();
  if (!IsOpen()) {
    if (const uint32_t result = Create(kIsoStream, nullptr)) {
      // Create may fail after it has set memory_, so that is released here.
      CloseFile();
      return result;
    }
  }
  *word = length;
  Payload payload;
  while (!TakeHeldSound(&payload)) {
    // word counts the bytes still unread, so the next read starts where the last one stopped: of
    // 1000 bytes with 600 left, it goes on at data + 400.
    const uint32_t result = ReadStream(data + length - *word, *word, word, &payload);
    if (result != MP_OK && result != MP_E_END_OF_DATA) return result;
    // Set before the frame is shown or held, because TakeHeldSound stops waiting for pictures once
    // this is true.
    ended_ = result == MP_E_END_OF_DATA || payload.last;
    if (result == MP_OK && !HoldSound(payload)) break;
    // The end was told with the last frame. Any other answer would make the player leave it and tell it again.
    if (result != MP_OK && (!KeyTime() || held_.empty())) return result;
  }
  const uint32_t processed = ProcessPayload(payload);
  // While sound is still held and a key time exists, the end is kept back, so that the caller
  // returns and the queue runs empty.
  return ended_ && (held_.empty() || !KeyTime()) ? uint32_t{MP_E_END_OF_DATA} : processed;
}

uint32_t CMPEG4Splitter::ReadStream(uint8_t* data, uint32_t length, uint32_t* left, Payload* payload) {
  ISO_DEMUX_PROCESS_PARAM call = {};
  uint32_t result;
  *left = length;
  do {
    // The end of a fragment brings no frame, so the demuxer is called again at once with the bytes
    // it left over.
    call.data = data + length - *left;
    call.length = *left;
    result = ISODemux_Process(&call, handle_);
    *left = call.remaining;
  } while (result == kIsoEndOfFragment);
  if (result == kIsoMoreInput) return MP_E_NEED_MORE_DATA;
  if (result == kIsoEndOfVideo) return MP_E_END_OF_DATA;
  if (result != kIsoOk) return MP_E_SPLIT;
  *payload = Describe(*call.output);
  return MP_OK;
}

// Is shown every frame. False for one that goes on at once.
bool CMPEG4Splitter::HoldSound(const Payload& payload) {
  const CodecKind kind = KindOfCodec(payload.codec);
  if (kind == CodecKind::kVideo) picture_time_ = payload.time;
  const bool is_long = payload.codec != kCodecAac && payload.length > kLongestSound;
  const bool is_early = is_stream_ && !KeyTime();
  // Once something is held, all later sound has to queue behind it, or it would be played out of
  // order.
  if (kind != CodecKind::kAudio || (!is_long && !is_early && held_.empty())) return false;
  // True without queuing drops the frame: before the first key time nothing drains the queue, so
  // its size needs a bound.
  if (!KeyTime() && held_bytes_ > kMostHeld) return true;
  // G.711 has one byte per sample. At 8000 Hz mono, a chunk of 5000 bytes becomes four pieces of
  // 1024 and one of 904, timed 0, 128, 256, 384 and 512 ms after the chunk. The lower bound of 1
  // avoids a division by zero.
  const uint64_t bytes_per_second = std::max(uint64_t{payload.audio.sample_rate} * payload.audio.channels, uint64_t{1});
  try {
    for (uint32_t at = 0; at < payload.length; at += held_.back().payload.length) {
      Payload piece = payload;
      piece.length = is_long ? std::min(kSoundPiece, payload.length - at) : payload.length;
      piece.time += static_cast<uint32_t>(at * uint64_t{1000} / bytes_per_second);
      held_.push_back({piece, {payload.data + at, payload.data + at + piece.length}});
      held_bytes_ += sizeof(Sound) + piece.length;
    }
  } catch (const std::bad_alloc&) {
    // The rest of the frame is lost.
  }
  return true;
}

bool CMPEG4Splitter::TakeHeldSound(Payload* payload) {
  constexpr uint64_t kLead = 100;  // ms
  while (KeyTime() && !held_.empty()) {
    // With the latest picture at 2000, a piece of time 2100 may go and one of 2101 waits. The end
    // of the stream or a queue above kMostHeld lifts the wait.
    if (!ended_ && held_bytes_ <= kMostHeld && held_.front().payload.time > picture_time_ + kLead) break;
    // given_ owns the bytes after the pop, and the payload points into it until the next piece is
    // taken.
    given_ = std::move(held_.front());
    held_.pop_front();
    held_bytes_ -= sizeof(Sound) + given_.data.size();
    // A piece is over when its successor begins no later than the key time. With a key time of
    // 1000 and pieces at 900, 1000 and 1100, the first is skipped and the second is given.
    const bool is_over = !held_.empty() && held_.front().payload.time <= *KeyTime();
    if (is_over) continue;
    *payload = given_.payload;
    payload->data = given_.data.data();
    return true;
  }
  return false;
}

void CMPEG4Splitter::DropHeldSound() {
  held_.clear();
  held_bytes_ = 0;
}

uint32_t CMPEG4Splitter::ResetSplit() {
  DropHeldSound();
  ended_ = false;
  if (IsOpen() && is_stream_) ISODemux_Restart(handle_);
  return CFileSplitter::ResetSplit();
}

uint32_t CMPEG4Splitter::OutPutLastFrame() {
  uint32_t result = CFileSplitter::OutPutLastFrame();
  if (!IsOpen() || !is_stream_ || IsPending(result)) return result;
  ISODemux_End(handle_);
  // The caller comes back when there was no room for what it gives.
  uint8_t nothing = 0;
  for (uint32_t left = 0; !IsPending(result) && SplitMovie(&nothing, 0, &left) == MP_OK;) result = OutputFrameData();
  return result;
}
