/*
 * Declares the renderer that takes PCM in through InputData and lets it out through a queue. The
 * display, sync and stream modes are atomic and set without the mutex, so changing them doesn't
 * wait for a call that is busy with the output.
 */
#pragma once

#include <atomic>
#include <memory>

#include "ZR_CrossPlatformLib/ZR_Thread.h"
#include "common/Stages.h"
#include "src/ToolModule/DataCtrl.h"

// Plays the sound of one channel. Frames go on at once, or wait until the player asks for the next, so that the sound
// paces the pictures.
class CAudioPlay final : public IRenderer {
 public:
  explicit CAudioPlay(void* window) : window_(window) {}
  ~CAudioPlay() override;

  uint32_t InputData(uint8_t* pcm, uint32_t length, void* format) override;
  uint32_t RenderData(int value) override;
  uint32_t PushRemainData() override;
  uint32_t ThrowOneFrameData() override;
  uint32_t ThrowSound(uint32_t ms) override;
  uint32_t GetSoundStock() override;

  uint32_t SetVolume(uint16_t volume) override;
  uint32_t GetVolume(uint16_t* volume) override;
  uint32_t AdjustWaveAudio(long value) override;
  uint32_t PauseSound(int paused) override;
  uint32_t OpenSound() override;
  uint32_t CloseSound() override;

  uint32_t SetBufferValue(_MP_BUFFER_ kind, uint32_t value) override;
  uint32_t GetBufferValue(_MP_BUFFER_ kind, uint32_t* value) override;
  uint32_t ClearBuffer(_MP_BUFFER_ kind) override;
  uint32_t GetNodeCount(uint32_t* filled, uint32_t* free) override;
  uint32_t GetTimeStamp(uint32_t& time_stamp) override;
  uint32_t GetArrival(int64_t& time) override;
  uint32_t ResetModual() override;

  uint32_t SetAudioEngine(_AUDIO_ENGINE_ engine) override;
  uint32_t SetDisplayMode(int mode) override;
  uint32_t SyncToAudio(int on) override;
  uint32_t SetStreamMode(int mode) override;

 private:
  uint32_t Initial(const _WAVE_INFO_TAG& format);
  uint32_t Open(const _WAVE_INFO_TAG& format);
  uint32_t OpenFor(const _WAVE_INFO_TAG& format);
  bool Offer(const DATA_NODE& frame);

  void* const window_;
  std::atomic<int> display_mode_ = 0;
  std::atomic<int> sync_to_audio_ = 1;
  // Neither mode until SetStreamMode gives 0 or 1. At 0, RenderData drops a frame that finds no
  // room.
  std::atomic<int> stream_mode_ = -1;
  std::atomic<_AUDIO_ENGINE_> engine_ = 3;

  // Has to be recursive: InputData calls RenderData, and ThrowSound calls ThrowOneFrameData, while
  // holding it.
  CMPMutex mutex_;  // guards all that follows
  std::unique_ptr<CDataCtrl> queue_;
  void* output_ = nullptr;
  // Makes OpenFor create the output anew even if the format is the same.
  bool reopen_ = true;
  // InputData drops new frames while this is set.
  bool closed_ = false;
  uint16_t volume_ = 0x7FFF;
  long wave_adjust_ = 0;
  // What the output was last opened for; OpenFor compares new frames with it.
  _WAVE_INFO_TAG format_ = {};
};
