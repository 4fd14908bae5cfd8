/*
 * Queues the PCM frames of one channel and feeds them to a sound output of the AR library.
 * InputData opens the output, queues the frame and, in display mode 1 or without sync to audio,
 * passes the oldest one on at once; otherwise frames wait for RenderData or PushRemainData. These
 * go through Offer, which reopens the output for a new format and fades in after silence. A frame
 * leaves the queue only with CommitRead, so one that was refused can be offered again.
 */
#include "src/WorkModule/Renderer/AudioPlay.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "AudioRender/AR_Render.h"

namespace {

constexpr uint32_t kQueueFrames = 15;

WAVEFORMATEX_PCM OutputFormat(const _WAVE_INFO_TAG& tag) {
  return {.format_tag = tag.format_tag,
          .channels = tag.channels,
          .samples_per_second = tag.samples_per_second,
          .bytes_per_second = tag.bytes_per_second,
          .block_align = tag.block_align,
          .bits_per_sample = tag.bits_per_sample,
          .extra = static_cast<uint16_t>(tag.length),
          .unused = 0};
}

// Raises the first 2 ms from silence to full strength, in place. At 8000 Hz mono that is 16
// samples: an 8-bit sample of 200 at index 4 becomes 128 + 72 * 4 / 16 = 146. An empty frame skips
// the loop and with it the division by count.
template <class Sample>
void FadeIn(const DATA_NODE& frame, int silence) {
  auto* const samples = reinterpret_cast<Sample*>(frame.data);
  const uint32_t two_ms = frame.wave.samples_per_second / 500 * frame.wave.channels;
  const int64_t count = std::min<int64_t>(two_ms, frame.data_length / sizeof(Sample));
  for (int64_t i = 0; i < count; ++i) {
    samples[i] = static_cast<Sample>(silence + (samples[i] - silence) * i / count);
  }
}

}  // namespace

CAudioPlay::~CAudioPlay() {
  if (output_) AR_DestroyHandle(&output_);
}

uint32_t CAudioPlay::Initial(const _WAVE_INFO_TAG& format) {
  if (output_) AR_DestroyHandle(&output_);
  // Cleared here so that a wrong engine below leaves no output behind.
  output_ = nullptr;
  const int engine = engine_;
  if (engine < 1 || engine > 4) return MP_E_PARAMETER;
  // Engines are numbered from 1 here and from 0 in the library. Only engine 2 gets the window.
  if (AR_CreateHandle(&output_, engine == 2 ? window_ : nullptr, static_cast<uint32_t>(engine - 1)) != kSoundOk) {
    output_ = nullptr;
    return MP_E_NO_MEMORY;
  }
  const uint32_t result = Open(format);
  // A half-opened output would take frames without a sound.
  if (result != MP_OK) AR_DestroyHandle(&output_);
  return result;
}

uint32_t CAudioPlay::Open(const _WAVE_INFO_TAG& format) {
  _SOUNDCARDINFO_* devices = nullptr;
  uint32_t count = 0;
  if (AR_QueryDevice(output_, &devices, &count) != kSoundOk || count == 0) return MP_E_SOUND_OUTPUT;
  format_ = format;
  const WAVEFORMATEX_PCM output_format = OutputFormat(format);
  // The order counts: the format is set before play starts, and the first failure stops the rest.
  // The volume and adjustment kept by the setters are applied again to each new output.
  if (AR_SetParam(output_, &output_format, 0) != kSoundOk || AR_Play(output_) != kSoundOk ||
      AR_SetVolume(output_, volume_) != kSoundOk) {
    return MP_E_SOUND_OUTPUT;
  }
  const uint32_t adjusted = AR_AdjustWaveAudio(output_, wave_adjust_);
  // A device that can't adjust the wave still plays, so that isn't an error.
  return adjusted == kSoundOk || adjusted == kSoundNotSupported ? MP_OK : MP_E_SOUND_OUTPUT;
}

uint32_t CAudioPlay::OpenFor(const _WAVE_INFO_TAG& format) {
  // The byte rate also shows a change of sample size: 8000 Hz mono makes 8000 bytes a second with
  // 8 bits and 16000 with 16.
  if (!reopen_ && format.channels == format_.channels && format.samples_per_second == format_.samples_per_second &&
      format.bytes_per_second == format_.bytes_per_second) {
    return MP_OK;
  }
  const uint32_t result = Initial(format);
  // Stays set after a failure, so the next frame tries again even in the same format.
  reopen_ = result != MP_OK;
  return result;
}

// False when the output has no room for it now. Without an output nothing waits.
bool CAudioPlay::Offer(const DATA_NODE& frame) {
  // A frame whose format can't be opened counts as taken. Otherwise it would block the queue for
  // good.
  if (!output_ || OpenFor(frame.wave) != MP_OK) return true;
  // A sound that begins in the midst of a wave clicks, and twice as loud where the sound system still fades out the one
  // that ran dry: newer ones do, for 64 samples of the device.
  if (!AR_IsHeard(output_)) {
    // 8-bit PCM is unsigned with silence in the middle, at 0x80; 16-bit PCM is signed around 0.
    if (frame.wave.bits_per_sample == 8) {
      FadeIn<uint8_t>(frame, 0x80);
    } else {
      FadeIn<int16_t>(frame, 0);
    }
  }
  return AR_InputData(output_, frame.data, frame.data_length) == kSoundOk;
}

uint32_t CAudioPlay::InputData(uint8_t* pcm, uint32_t length, void* format) {
  if (!pcm || !format) return MP_E_PARAMETER;
  const CMPLock lock(mutex_);
  const auto& tag = *static_cast<const _WAVE_INFO_TAG*>(format);
  // Frames that wait need the output as it is.
  if (reopen_ || !queue_ || !queue_->GetDataNode()) {
    // Here the caller learns of a failed opening. A new format that comes behind waiting frames is
    // opened by Offer when its turn comes.
    if (const uint32_t result = OpenFor(tag); result != MP_OK) return result;
  }
  if (!queue_) {
    std::unique_ptr<CDataCtrl> queue(new (std::nothrow) CDataCtrl(kQueueFrames, length, 0, 0, 1));
    if (!queue || queue->Init() != MP_OK) return MP_E_NO_MEMORY;
    queue_ = std::move(queue);
  }
  // While the sound is closed, frames are dropped but reported as taken.
  if (closed_) return MP_OK;
  const uint32_t result = queue_->InputMainData(pcm, length, nullptr, 0, kDataAudio, &tag);
  // Offers the oldest frame, which needn't be the one just queued. The mutex is taken a second
  // time here.
  if (display_mode_ == 1 || sync_to_audio_ == 0) RenderData(0);
  return result;
}

// MP_OK doesn't mean that a frame was played: an empty queue and a full output give it too.
uint32_t CAudioPlay::RenderData(int) {
  const CMPLock lock(mutex_);
  if (!queue_) return MP_E_ORDER;
  const DATA_NODE* const frame = queue_->GetDataNode();
  if (!frame) return MP_OK;
  const bool taken = Offer(*frame);
  // Live sound that the output has no room for would only come late.
  if (taken || stream_mode_ == 0) queue_->CommitRead();
  return MP_OK;
}

// Offers one frame a call. MP_E_END_OF_DATA says that a frame was there, taken or not; MP_OK, that
// none is left or no output exists. Unlike RenderData, it doesn't drop live sound that finds no
// room.
uint32_t CAudioPlay::PushRemainData() {
  const CMPLock lock(mutex_);
  if (!queue_) return MP_E_ORDER;
  const DATA_NODE* const frame = queue_->GetDataNode();
  if (!frame || !output_) return MP_OK;
  if (Offer(*frame)) queue_->CommitRead();
  return MP_E_END_OF_DATA;
}

uint32_t CAudioPlay::ThrowOneFrameData() {
  const CMPLock lock(mutex_);
  if (queue_ && queue_->GetDataNode()) queue_->CommitRead();
  return MP_OK;
}

uint32_t CAudioPlay::ThrowSound(uint32_t ms) {
  const CMPLock lock(mutex_);
  DATA_NODE* const frame = queue_ ? queue_->GetDataNode() : nullptr;
  if (!frame) return MP_OK;
  // Samples are counted first and then multiplied by the block size, so the cut never splits a
  // sample. 20 ms at 8000 Hz in blocks of 2 bytes are 160 samples or 320 bytes; a frame of 640
  // keeps its second half, and its times move on by 20.
  const uint64_t bytes = uint64_t{ms} * frame->wave.samples_per_second / 1000 * frame->wave.block_align;
  // A cut of nothing throws the whole frame, as does one that reaches its end. What goes beyond
  // the end isn't taken from the next frame.
  if (bytes == 0 || bytes >= frame->data_length) return ThrowOneFrameData();
  frame->data_length -= static_cast<uint32_t>(bytes);
  std::memmove(frame->data, frame->data + bytes, frame->data_length);
  frame->wave.time_stamp += ms;
  frame->wave.arrived += ms;
  return MP_OK;
}

uint32_t CAudioPlay::GetSoundStock() {
  const CMPLock lock(mutex_);
  return AR_GetStock(output_);
}

uint32_t CAudioPlay::SetVolume(uint16_t volume) {
  const CMPLock lock(mutex_);
  // Kept even without an output, when the call returns MP_E_ORDER: Open applies it later.
  volume_ = volume;
  return output_ && AR_SetVolume(output_, volume) == kSoundOk ? MP_OK : MP_E_ORDER;
}

uint32_t CAudioPlay::GetVolume(uint16_t* volume) {
  const CMPLock lock(mutex_);
  return output_ && AR_GetVolume(output_, volume) == kSoundOk ? MP_OK : MP_E_ORDER;
}

uint32_t CAudioPlay::AdjustWaveAudio(long value) {
  const CMPLock lock(mutex_);
  wave_adjust_ = value;
  if (output_) AR_AdjustWaveAudio(output_, value);
  return MP_OK;
}

uint32_t CAudioPlay::PauseSound(int paused) {
  const CMPLock lock(mutex_);
  // Set before the output is looked for, so InputData drops frames even if there is none yet.
  closed_ = paused != 0;
  if (!output_) return MP_E_ORDER;
  return (paused == 1 ? AR_Stop(output_) : AR_Play(output_)) == kSoundOk ? MP_OK : MP_E_SOUND_OUTPUT;
}

uint32_t CAudioPlay::OpenSound() {
  const CMPLock lock(mutex_);
  // The format isn't known here, so the output is opened anew with the next frame.
  reopen_ = true;
  closed_ = false;
  return MP_OK;
}

uint32_t CAudioPlay::CloseSound() {
  const CMPLock lock(mutex_);
  // Stops new frames only; the queue and the output stay as they are.
  closed_ = true;
  return MP_OK;
}

uint32_t CAudioPlay::SetBufferValue(_MP_BUFFER_ kind, uint32_t) {
  return kind == MP_BUFFER_AUDIO ? MP_OK : MP_E_PARAMETER;
}

uint32_t CAudioPlay::GetBufferValue(_MP_BUFFER_ kind, uint32_t* value) {
  const CMPLock lock(mutex_);
  if (!value || !queue_) return MP_E_PARAMETER;
  if (kind == MP_BUFFER_AUDIO) {
    *value = queue_->GetEleCount();
  } else if (kind == MP_BUFFER_AUDIO_WAITING) {
    *value = queue_->GetDataNodeCount();
    // The one that is heard isn't over yet.
    if (*value == 0 && AR_IsHeard(output_)) *value = 1;
  } else {
    return MP_E_PARAMETER;
  }
  return MP_OK;
}

uint32_t CAudioPlay::ClearBuffer(_MP_BUFFER_ kind) {
  if (kind != MP_BUFFER_AUDIO) return MP_E_PARAMETER;
  const CMPLock lock(mutex_);
  if (queue_) queue_->ClearBufferList();
  // The output holds sound already taken from the queue, which would play on if only the queue
  // were emptied.
  if (output_) AR_EmptyBuffer(output_);
  return MP_OK;
}

uint32_t CAudioPlay::GetNodeCount(uint32_t* filled, uint32_t* free) {
  const CMPLock lock(mutex_);
  if (!queue_) return MP_E_NOT_READY;
  if (!filled || !free) return MP_E_PARAMETER;
  *filled = queue_->GetDataNodeCount();
  *free = queue_->GetSpareNodeCount();
  return MP_OK;
}

uint32_t CAudioPlay::GetArrival(int64_t& time) {
  const CMPLock lock(mutex_);
  const DATA_NODE* const frame = queue_ ? queue_->GetDataNode() : nullptr;
  // MP_E_NO_ROOM stands for a missing queue as well as an empty one; GetTimeStamp tells the two
  // apart.
  if (!frame) return MP_E_NO_ROOM;
  time = frame->wave.arrived;
  return MP_OK;
}

uint32_t CAudioPlay::GetTimeStamp(uint32_t& time_stamp) {
  const CMPLock lock(mutex_);
  if (!queue_) return MP_E_NOT_READY;
  const DATA_NODE* const frame = queue_->GetDataNode();
  if (!frame) return MP_E_NO_ROOM;
  time_stamp = frame->wave.time_stamp;
  return MP_OK;
}

uint32_t CAudioPlay::ResetModual() {
  const CMPLock lock(mutex_);
  // Waiting frames go with the queue, but the output stays. The next InputData makes a new queue,
  // sized by its own frame.
  queue_.reset();
  return MP_OK;
}

uint32_t CAudioPlay::SetAudioEngine(_AUDIO_ENGINE_ engine) {
  const CMPLock lock(mutex_);
  // The engine is fixed when the output is created, so it can't be changed after that.
  if (output_) return MP_E_ORDER;
  engine_ = engine;
  return MP_OK;
}

uint32_t CAudioPlay::SetDisplayMode(int mode) {
  display_mode_ = mode;
  return MP_OK;
}

uint32_t CAudioPlay::SyncToAudio(int on) {
  sync_to_audio_ = on;
  return MP_OK;
}

uint32_t CAudioPlay::SetStreamMode(int mode) {
  if (mode < 0 || mode > 1) return MP_E_PARAMETER;
  stream_mode_ = mode;
  return MP_OK;
}
