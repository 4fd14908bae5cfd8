#pragma once

#include <atomic>

#include "ZR_ADecode/ADecoder.h"
#include "ZR_ADecode/SoundNature.h"
#include "ZR_CrossPlatformLib/GrowingBuffer.h"
#include "ZR_CrossPlatformLib/ZR_Thread.h"
#include "common/Stages.h"

// Decodes the sound of a channel within DecodeFrame and hands it to the renderer.
class CZRADecoder final : public IDecoder {
 public:
  CZRADecoder(IDecoderStage* owner, uint32_t channel, uint32_t codec, int port)
      : owner_(owner), channel_(channel), nature_(SoundNatureOf(codec)), port_(port) {}
  ~CZRADecoder() override { Close(); }

  uint32_t DecodeFrame(uint8_t* data, uint32_t length, void* record) override;
  uint32_t SetDecodeType(uint32_t word) override;
  uint32_t RegisterDecodeCB(MP_DecodeCB function, void* user) override;
  uint32_t ResetDecode() override { return MP_OK; }
  uint32_t ResetModual() override;
  // At the end of the stream: the frame that the codec holds back.
  uint32_t PushRemainData() override;
  uint32_t GetTimePerFrame(uint32_t* ms) override;

 private:
  static constexpr uint32_t kInitialType = 0x4;

  struct Sound {
    uint8_t* pcm = nullptr;
    uint32_t length = 0;
    uint32_t sample_rate = 0;  // 0 where the codec doesn't tell, as is channels
    uint32_t channels = 0;
  };

  void Close();
  uint32_t InitDecoder(uint32_t bit_rate);
  uint32_t ADecodeFrame(const uint8_t* data, uint32_t length);
  uint32_t HandOn();
  _WAVE_INFO_TAG DescribeSound() const;
  void DoDecodeCallback();
  uint32_t OutputData();

  IDecoderStage* const owner_;
  const uint32_t channel_;
  const SoundNature& nature_;
  const int port_;

  std::atomic<uint32_t> decode_type_ = kInitialType;
  std::atomic<uint32_t> time_per_frame_ = 0;
  bool initialised_ = false;
  bool pin_connected_ = false;
  void* decoder_ = nullptr;
  GrowingBuffer copy_;          // of sound that needs no decoding
  AUDIO_DEC_PARA record_ = {};  // of the last frame, as are the next two
  Sound sound_;
  _WAVE_INFO_TAG wave_ = {};

  CMPMutex callback_mutex_;
  std::atomic<MP_DecodeCB> decode_callback_ = nullptr;
  void* decode_user_ = nullptr;
};
