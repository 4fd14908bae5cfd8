#pragma once

#include <atomic>

#include "src/ManageModule/BaseModule.h"
#include "src/ManageModule/Interleaver.h"

class CDecoder;

struct DecoderSettings {
  struct Channel {
    uint32_t decode_type = kDecodeVideo | kDecodeSound | kKeyAfterFailure;
    MP_RunTimeInfoCB run_time_info = nullptr;  // for what the stage itself has to tell
    void* run_time_info_user = nullptr;
    int stop = 0;
    int play_speed = 1;
  };

  std::array<Channel, kStageChannels> channel;
  bool postpones = false;
  uint32_t engine = 0;  // 0 software, 1 hardware
  void* window = nullptr;

  uint32_t DecodeTypeOf(uint32_t of) const;
};

class CDecoderInput final : public CBaseInput {
 public:
  CDecoderInput(CDecoder* owner, uint32_t index) : CBaseInput(index), owner_(owner) {}
  uint32_t InputData(uint8_t* data, uint32_t length, void* info) override;

 private:
  CDecoder* const owner_;
};

// Passes null data on too: decode modules end with it what they pushed.
class CDecoderOutput final : public CBaseOutput {
 public:
  using CBaseOutput::CBaseOutput;
  uint32_t OutputData(uint8_t* data, uint32_t length, void* info) override { return Push(data, length, info); }
};

// The third stage. The codec that the splitter puts on an input pin chooses the decode module. Channel 3 is a
// second video stream, whose module works beside that of channel 0.
class CDecoder final : public CModuleStage<IDecoder, DecoderSettings>, public IDecoderStage {
 public:
  CDecoder(IPlayerServices* player, int port);
  ~CDecoder() override;

  ModulePtr GetProxy(uint32_t codec, uint32_t channel);
  uint32_t Close();

  // Push path
  uint32_t InputFrame(uint32_t codec, uint32_t channel, uint8_t* data, uint32_t length, void* info);
  // When the frames that follow came, for those that show and play them.
  void SetArrival(int64_t time) { arrival_ = time; }
  // on: what comes isn't wanted now. Pictures are kept undecoded as long as later ones refer to them, and decoded with
  // the next one that is wanted. True when they are wanted again.
  bool Postpone(bool on);
  Interleaver& GetInterleaver() { return interleaver_; }
  // Decodes the next frame that the interleaver holds.
  uint32_t PushHeldFrame();

  // Pull path
  uint32_t DecodeData(_MP_DATA_* in, _MP_DATA_* out, uint32_t channel);
  uint32_t DecodeInputData(_MP_DATA_* in, uint32_t channel);
  uint32_t DecodeOutputData(_MP_DATA_* out, uint32_t channel);

  uint32_t PushDecoder(uint32_t channel);
  uint32_t PushRemainData(uint32_t channel);
  uint32_t SendOut(uint32_t channel);
  // Whether any have come so far.
  bool HasAnalysisData() const { return ModuleAt(kChannelPrivate) != nullptr; }
  uint32_t ResetDecode(uint32_t channel);
  // The next frame is from another place: what isn't a key frame has nothing to refer to.
  void WaitForKeyFrame(uint32_t channel);
  uint32_t ResetModule(uint32_t channel);
  // Reaches channels 0 and 3 whatever the channel.
  uint32_t StopFlag(uint32_t channel, int stop);
  // The video renderer may have room again.
  void WakeVideo();
  uint32_t GetTimePerFrame(uint32_t* ms, uint32_t channel);
  uint32_t GetReorderDelay(uint32_t* ms, uint32_t channel);
  uint32_t GetDataInDecode(int* empty, uint32_t channel);

  uint32_t SetDecodeType(_MP_DECODE_TYPE_ type, uint32_t channel);
  uint32_t SetVideoDecodeWindow(void* window, uint32_t channel);
  uint32_t SetPlaySpeed(int speed, uint32_t channel);
  int GetPlaySpeed(uint32_t channel) const;
  uint32_t SetAimFrameTime(uint32_t kind, uint32_t value, uint32_t extra, uint32_t channel);
  uint32_t SetDecodeEngine(uint32_t engine);
  uint32_t SR_SetConfig(int, void*) { return MP_E_NOT_SUPPORTED; }

  // Surfaces of a hardware decoder; 0x80000005 also when they were given back.
  uint32_t ReturnSurface(void* surface, void* sub_surface);
  uint32_t ReturnVsubSurface(void* sub_surface);
  uint32_t ReturnVsubSurfaceFlag(uint32_t flag);

  // To the run-time callback of this stage.
  void Tell(uint32_t reason, uint32_t channel);
  void TellUnknownVideo(uint32_t channel);

  uint32_t RegisterDecodeCB(MP_DecodeCB function, void* user, uint32_t channel);
  uint32_t RegisterRunTimeInfoCB(MP_RunTimeInfoCB function, void* user, uint32_t channel);

  CBaseInput* GetInput(int index) override { return PinAt(inputs_, index); }
  CBaseOutput* GetOutput(int index) override { return PinAt(outputs_, index); }
  void* GetPlayHandle() override { return player_ ? player_->GetPlayHandle() : nullptr; }
  bool IsLive() const override { return player_ && player_->IsLive(); }
  bool HasViewer() const override { return !player_ || player_->HasViewer(); }
  uint32_t SwitchDecodeEngine(uint32_t engine) override;
  uint32_t DoOutput(int index, uint8_t* data, uint32_t length, void* info) override;

 private:
  uint32_t Decode(uint32_t codec, uint32_t channel, uint8_t* data, uint32_t length, void* info);

  IPlayerServices* const player_;
  const int port_;
  Pins<CDecoderInput> inputs_;
  Pins<CDecoderOutput> outputs_;
  Interleaver interleaver_;
  int64_t arrival_ = 0;
  std::array<std::atomic<bool>, kStageChannels> told_unknown_ = {};  // since the channel last had a module
};
