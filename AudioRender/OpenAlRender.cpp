/*
 * Streams PCM through one OpenAL source: InputData fills a free buffer, queues it and starts the
 * source if it isn't playing. free_ is a stack of the buffers that aren't queued, and
 * queued_samples_ counts the samples in the others, from which GetStock works out the time left.
 * FreePlayed moves played buffers back to the stack and keeps both in step. Initialize has to
 * succeed before Play, and Play before data are taken.
 */
#include "AudioRender/OpenAlRender.h"

#include <algorithm>

#include "AudioRender/SoundDevices.h"

namespace {

int64_t SamplesOf(ALuint buffer) {
  ALint size = 0, bits = 0, channels = 0;
  alGetBufferi(buffer, AL_SIZE, &size);
  alGetBufferi(buffer, AL_BITS, &bits);
  alGetBufferi(buffer, AL_CHANNELS, &channels);
  // A stereo pair counts as one sample: 4096 bytes of 16-bit stereo give 4096 * 8 / 32 = 1024. The
  // lower bound of 1 avoids a division by zero when a query fails and leaves a 0.
  return int64_t{size} * 8 / std::max(bits * channels, 1);
}

}  // namespace

COpenAlRender::~COpenAlRender() {
  if (!initialised_) return;
  const SoundUse use;
  // AR_DestroyHandle holds no SoundUse, so it is taken here. Once the process is ending, the
  // contexts and devices are closed, and there is nothing left to delete.
  if (!use) return;
  Stop();
  alDeleteSources(1, &source_);
  alDeleteBuffers(kBuffers, buffers_);
}

uint32_t COpenAlRender::Initialize(const WAVEFORMATEX_PCM* format, uint32_t device) {
  // A second call keeps the first format and device, whatever it asks for, and reports success.
  if (initialised_) return kSoundOk;
  if (!format) return kSoundParameter;
  const bool wide = format->bits_per_sample == 16;
  if ((!wide && format->bits_per_sample != 8) || format->channels < 1 || format->channels > 2) {
    return kSoundNotSupported;
  }
  if (const uint32_t result = CInitAl::InitContext(device); result != kSoundOk) return result;
  format_ = format->channels == 1 ? (wide ? AL_FORMAT_MONO16 : AL_FORMAT_MONO8)
                                  : (wide ? AL_FORMAT_STEREO16 : AL_FORMAT_STEREO8);
  sample_rate_ = static_cast<ALsizei>(format->samples_per_second);

  // Clears an older error, so that the checks below see only those of the calls between them.
  alGetError();
  alGenBuffers(kBuffers, buffers_);
  if (alGetError() != AL_NO_ERROR) return kSoundFailed;
  alGenSources(1, &source_);
  if (alGetError() != AL_NO_ERROR) {
    alDeleteBuffers(kBuffers, buffers_);
    return kSoundFailed;
  }
  std::copy_n(buffers_, kBuffers, free_);
  free_count_ = kBuffers;
  initialised_ = true;
  // Works only after initialised_ is set. The default of 0x7FFF gives the new source a gain of
  // about 0.5.
  return SetVolume(volume_);
}

// All at once: what stays queued would be heard again after the source had to wait for data. A source that has stopped
// counts every buffer as played, also those that came too late: the last of them may be spared.
void COpenAlRender::FreePlayed(int spared) {
  ALint played = 0;
  alGetSourcei(source_, AL_BUFFERS_PROCESSED, &played);
  // With 3 free buffers, 13 are queued, and sparing 1 allows at most 12 to go. The upper bound
  // can't be negative, since 1 is spared only right after a buffer was queued.
  played = std::clamp(played, 0, kBuffers - free_count_ - spared);
  // OpenAL writes the names of the released buffers to the top of the stack; the loop then counts
  // them in and subtracts their samples while they still hold their old data.
  alSourceUnqueueBuffers(source_, played, free_ + free_count_);
  for (; played > 0; --played) queued_samples_ -= SamplesOf(free_[free_count_++]);
}

uint32_t COpenAlRender::InputData(const void* data, uint32_t length) {
  if (!data || length == 0) return kSoundParameter;
  if (!playing_) return kSoundOk;
  FreePlayed(0);
  if (free_count_ == 0) return kSoundNotTaken;
  const ALuint buffer = free_[--free_count_];
  alBufferData(buffer, format_, data, static_cast<ALsizei>(length), sample_rate_);
  // Has to follow alBufferData, because SamplesOf asks the buffer for its present size.
  queued_samples_ += SamplesOf(buffer);
  alSourceQueueBuffers(source_, 1, &buffer);
  if (!IsHeard()) {
    FreePlayed(1);  // it may have run dry only just now
    alSourcePlay(source_);
  }
  return kSoundOk;
}

// Whether something that was given still plays.
bool COpenAlRender::IsHeard() const {
  ALint state = 0;
  if (initialised_) alGetSourcei(source_, AL_SOURCE_STATE, &state);
  return state == AL_PLAYING;
}

uint32_t COpenAlRender::GetStock() const {
  // Before the state: a source that runs dry goes back to its beginning.
  ALint played = 0;
  // The offset counts from the front of the queue, including played buffers not yet released, and
  // queued_samples_ includes them too, so the difference is what is left.
  if (initialised_) alGetSourcei(source_, AL_SAMPLE_OFFSET, &played);
  if (!IsHeard() || sample_rate_ <= 0) return 0;
  // 9000 samples queued and 1000 played at 8000 Hz give 1000 ms. Less than 1 ms is raised to 1, so
  // 0 always means silence.
  return static_cast<uint32_t>(std::max<int64_t>((queued_samples_ - played) * 1000 / sample_rate_, 1));
}

uint32_t COpenAlRender::EmptyBuffer() {
  if (!initialised_) return kSoundNotOpen;
  // A stopped source counts all its buffers as played, so FreePlayed gets every one back. playing_
  // stays as it was, and new data can follow at once.
  alSourceStop(source_);
  FreePlayed(0);
  return kSoundOk;
}

uint32_t COpenAlRender::Play() {
  if (!initialised_) return kSoundNotOpen;
  playing_ = true;
  return kSoundOk;
}

uint32_t COpenAlRender::Stop() {
  if (!initialised_) return kSoundNotOpen;
  playing_ = false;
  return EmptyBuffer();
}

uint32_t COpenAlRender::SetVolume(uint16_t volume) {
  if (!initialised_) return kSoundNotOpen;
  volume_ = volume;
  alSourcef(source_, AL_GAIN, static_cast<float>(volume) / 65535);
  return kSoundOk;
}

uint32_t COpenAlRender::GetVolume(uint16_t* volume) const {
  if (!initialised_) return kSoundNotOpen;
  if (!volume) return kSoundParameter;
  *volume = volume_;
  return kSoundOk;
}
