#pragma once

#include <span>
#include <vector>

#include "ZR_ADecode/ADecoder.h"
#include "ZR_ADecode/AudioLibraries.h"
#include "ZR_CrossPlatformLib/ZR_Memory.h"

// What turns the calls of ADecoder.h into those of one codec library. The functions throw std::bad_alloc.
class ZSDK_IABaseDecoder {
 public:
  explicit ZSDK_IABaseDecoder(const AudioLibrary& library) : library_(library) {}
  virtual ~ZSDK_IABaseDecoder() { Destroy(); }
  ZSDK_IABaseDecoder(const ZSDK_IABaseDecoder&) = delete;
  ZSDK_IABaseDecoder& operator=(const ZSDK_IABaseDecoder&) = delete;

  virtual uint32_t InitDecoder(int32_t bit_rate) = 0;
  uint32_t DecodeOneFrame(const _ZR_ADEC_DECODE_INPUT_INFO_STR_* in, _ZR_ADEC_DECODE_OUTPUT_INFO_STR_* out);

 protected:
  using Bytes = std::span<const uint8_t>;

  // The codec instance that create describes, in place of the one before.
  uint32_t Create(const _AUDIO_DECODER_CREATE_PARAM_STRU& create);
  // Appends the sound of input.
  virtual uint32_t Decode(Bytes input) = 0;
  // One call of the library from the front of input. record tells how much it took.
  uint32_t Call(Bytes input, _AUDIO_DECODER_PROCESS_PARAM_STRU* record);
  bool HasSound() const { return pcm_length_ > 0; }

  bool has_decoder_ = false;
  uint32_t sample_rate_ = 0;  // of the last frame, for codecs that tell
  uint32_t channels_ = 0;

 private:
  void Destroy();

  const AudioLibrary& library_;
  ZR_AlignedPtr<void> memory_;
  void* decoder_ = nullptr;
  std::vector<uint8_t> pcm_;  // grows with the frames and keeps its size
  size_t pcm_length_ = 0;
};

// G.711, G.722.1 and G.726: the input is whole frames.
class WholeFrameDecoder : public ZSDK_IABaseDecoder {
 public:
  using ZSDK_IABaseDecoder::ZSDK_IABaseDecoder;

 protected:
  uint32_t Decode(Bytes input) override;
  virtual void Prepare(_AUDIO_DECODER_PROCESS_PARAM_STRU*) {}
  virtual void Decoded() {}
};

class ZSDK_CG711Decoder final : public WholeFrameDecoder {
 public:
  ZSDK_CG711Decoder(const AudioLibrary& library, uint32_t codec) : WholeFrameDecoder(library), codec_(codec) {}
  uint32_t InitDecoder(int32_t bit_rate) override;

 private:
  void Prepare(_AUDIO_DECODER_PROCESS_PARAM_STRU* record) override { record->law = codec_ - kAdecG711U; }
  const uint32_t codec_;
};

class ZSDK_CG722Decoder final : public WholeFrameDecoder {
 public:
  using WholeFrameDecoder::WholeFrameDecoder;
  uint32_t InitDecoder(int32_t bit_rate) override;
};

class ZSDK_CG726Decoder final : public WholeFrameDecoder {
 public:
  ZSDK_CG726Decoder(const AudioLibrary& library, uint32_t codec) : WholeFrameDecoder(library), codec_(codec) {}
  uint32_t InitDecoder(int32_t bit_rate) override;

 private:
  void Prepare(_AUDIO_DECODER_PROCESS_PARAM_STRU* record) override { record->reset = reset_; }
  void Decoded() override { reset_ = 0; }
  const uint32_t codec_;
  uint32_t reset_ = 1;
};

// AAC and MPEG audio: containers cut their frames anywhere, so the rest of one waits for the next input.
class CutFrameDecoder : public ZSDK_IABaseDecoder {
 public:
  using ZSDK_IABaseDecoder::ZSDK_IABaseDecoder;
  uint32_t InitDecoder(int32_t bit_rate) override;

 protected:
  uint32_t Decode(Bytes input) final;
  // Decodes what is whole and answers how much of data is done with; the rest comes again with more behind it. final:
  // no more will come.
  virtual size_t DecodeFrames(Bytes data, bool final) = 0;
  // Whether a frame of the same kind as the one at before begins at data.
  virtual bool IsNextFrame(Bytes data, Bytes before) const = 0;

 private:
  std::vector<uint8_t> rest_;
};

class ZSDK_CAACDecoder final : public CutFrameDecoder {
 public:
  using CutFrameDecoder::CutFrameDecoder;
  uint32_t InitDecoder(int32_t bit_rate) override;

 private:
  size_t DecodeFrames(Bytes data, bool final) override;
  bool IsNextFrame(Bytes data, Bytes before) const override;

  bool is_adif_ = false;
};

class ZSDK_CMP2L2Decoder final : public CutFrameDecoder {
 public:
  using CutFrameDecoder::CutFrameDecoder;

 private:
  size_t DecodeFrames(Bytes data, bool final) override;
  bool IsNextFrame(Bytes data, Bytes before) const override;

  std::vector<uint8_t> padded_;
};

// MPEG audio at a steady pace: one frame for each input, two inputs late.
class ZSDK_CMP2L2Backlog final : public ZSDK_IABaseDecoder {
 public:
  using ZSDK_IABaseDecoder::ZSDK_IABaseDecoder;
  uint32_t InitDecoder(int32_t bit_rate) override;

 private:
  uint32_t Decode(Bytes input) override;

  std::vector<uint8_t> backlog_;
  int inputs_ = 0;
};
