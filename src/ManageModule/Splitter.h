/*
 * Declares the player's second stage, which takes stream data through its input pins or by pull,
 * and has a module per channel split it into frames. What the application sets is kept in
 * SplitterSettings, apart from the modules, so a module made anew can be given it again. Each
 * input pin holds a pointer back to its stage. Of the pulled frame, the channel and codec are
 * asked for after SplitData.
 */
#pragma once

#include "src/ManageModule/BaseModule.h"

class CSplitter;

struct SplitterSettings {
  // In bits, while the key is stored in bytes: 128 / 8 gives the 16 bytes of the array below.
  static constexpr uint32_t kMaxKeyBits = 128;

  struct Channel {
    MP_PreRecordCB pre_record = nullptr;  // is taken only once the flag is on
    void* pre_record_user = nullptr;
    int pre_record_on = 0;
    _MP_MEDIA_INFO_ media_info = {};
    uint32_t aim_kind = 0;
  };

  // Indexed by skip type. The + 1 makes MP_SKIP_DAMAGED itself a valid index.
  std::array<bool, MP_SKIP_DAMAGED + 1> skip = {};
  // A key given before there is a module that takes it.
  bool has_key = false;
  uint32_t key_type = 0;
  // In bits, so a key that fills the array has 128 here, not 16.
  uint32_t key_bits = 0;
  std::array<uint8_t, kMaxKeyBits / 8> key = {};
  std::array<Channel, kStageChannels> channel;
  int has_session = 0;
  _RTP_SESSION_IF_ session = {};
  _ZELVOSDK_VEK_MEDIAINFO_EX_ header = {};
  int stream_mode = -1;
};

class CSplitterInput final : public CBaseInput {
 public:
  CSplitterInput(CSplitter* owner, uint32_t index) : CBaseInput(index), owner_(owner) {}
  uint32_t InputData(uint8_t* data, uint32_t length, void* info) override;

 private:
  // Not owned. The pins are members of the stage, so they don't outlive it.
  CSplitter* const owner_;
};

// The second stage. The system format that the source puts on an input pin chooses the splitter.
class CSplitter final : public CModuleStage<ISplitter, SplitterSettings>, public ISplitterStage {
 public:
  CSplitter(IPlayerServices* player, int port);
  ~CSplitter() override;

  ModulePtr GetProxy(uint32_t format, uint32_t channel);
  uint32_t Close();

  // Pull path
  uint32_t SplitData(_MP_DATA_* in, _MP_DATA_* out, uint32_t channel);
  // The decode channel of the frame that SplitData gave.
  StageChannel PulledChannel(uint32_t channel);
  uint32_t PulledCodec(uint32_t channel);

  uint32_t OutputFrameData();
  uint32_t OutPutLastFrame();
  uint32_t InputDataToList();
  uint32_t ResetSplit();
  uint32_t ResetModule(uint32_t channel);
  // Has its module made anew for the next frame, with what was set.
  void Renew(uint32_t channel) { Drop(channel, ModuleAt(channel)); }
  uint32_t ResetBaseTimeNum();
  uint32_t ResetSPFirstIFrameNum();
  uint32_t GetChanIndex(uint32_t* index);
  int32_t SoundStart();

  uint32_t SetSkipType(_MP_SKIP_TYPE_ type, int on);
  uint32_t SetDecryptKey(_MP_DECRYPT_KEY_ key, uint32_t channel);
  uint32_t SetPreRecordFlag(int on, const _MP_MEDIA_INFO_* info);
  void SetNextTime(uint32_t time);
  uint32_t SetAimFrameTime(uint32_t kind, uint32_t value, uint32_t extra, uint32_t channel);
  uint32_t SetRTPSessionInfo(const _RTP_SESSION_IF_* session, int, const _ZELVOSDK_VEK_MEDIAINFO_EX_* header);
  uint32_t SetStreamMode(int mode);
  // Refuses whatever is passed, and reads neither argument.
  uint32_t SR_SetConfig(int, void*) { return MP_E_NOT_SUPPORTED; }

  uint32_t RegisterDecryptCallBack(MP_WatermarkCB function, void* user, uint32_t channel);
  uint32_t RegisterEncryptTypeCB(uint32_t type, MP_EncryptTypeCB function, void* user, uint32_t channel);
  // start is the time stamp of the last key frame, which CMPManager gets from the renderer before
  // it calls this.
  uint32_t RegisterPreRecordCB(MP_PreRecordCB function, void* user, uint32_t channel, uint32_t start);
  uint32_t RegisterAdditionDataCB(uint32_t type, MP_AdditionDataCB function, void* user, uint32_t channel);
  uint32_t RegisterRunTimeInfoCB(MP_RunTimeInfoCB function, void* user, uint32_t channel);

  CBaseInput* GetInput(int index) override { return PinAt(inputs_, index); }
  CBaseOutput* GetOutput(int index) override { return PinAt(outputs_, index); }
  void* GetPlayHandle() override { return player_ ? player_->GetPlayHandle() : nullptr; }

 private:
  ModulePtr FirstModule() const;

  // May be null, as GetPlayHandle allows for.
  IPlayerServices* const player_;
  const int port_;
  Pins<CSplitterInput> inputs_;
  Pins<CBaseOutput> outputs_;
};
