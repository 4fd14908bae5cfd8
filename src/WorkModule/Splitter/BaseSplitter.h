#pragma once

#include <array>
#include <mutex>

#include "common/CallbackMark.h"
#include "common/Stages.h"
#include "src/WorkModule/Splitter/PreRecord.h"

// What the splitters of all formats share: what the application has set, the stage's output pins, and the
// pre-record list.
//
// The reading thread splits and pushes while the application sets keys, skip types and callbacks. What it sets
// lies behind a mutex that is never held while a frame is pushed or the application is called.
class CBaseSplitter : public ISplitter {
 public:
  uint32_t SetSkipType(_MP_SKIP_TYPE_ type, int on) override;
  // type 1 sets a key of up to 128 bits, type 0 clears it.
  uint32_t SetDcryptKey(_MP_DECRYPT_KEY_ key) override;
  uint32_t RegisterDecryptCallBack(MP_WatermarkCB function, void* user) override;
  uint32_t RegisterEncryptTypeCallBack(uint32_t type, MP_EncryptTypeCB function, void* user) override;
  uint32_t RegisterAdditionDataCallBack(uint32_t type, MP_AdditionDataCB function, void* user) override;
  uint32_t SetPreRecordFlag(int on, const _MP_MEDIA_INFO_* info) override { return pre_record_.Switch(on, info); }
  uint32_t RegisterPreRecordCallBack(MP_PreRecordCB function, void* user, uint32_t start) override {
    return pre_record_.Register(function, user, start, false);
  }

  // What a format doesn't have answers as written here.
  uint32_t SetAimFrameTime(uint32_t, uint32_t, uint32_t) override { return MP_OK; }
  uint32_t ResetSPFirstIFrameNum() override { return MP_E_NOT_SUPPORTED; }
  uint32_t SetRTPSessionInfo(const _RTP_SESSION_IF_*, int, const _ZELVOSDK_VEK_MEDIAINFO_EX_*) override {
    return MP_E_NOT_SUPPORTED;
  }
  uint32_t GetChanIndex(uint32_t*) override { return MP_E_NOT_SUPPORTED; }
  uint32_t SetStreamMode(int) override { return MP_E_NOT_SUPPORTED; }
  uint32_t RegisterRunTimeInfoCB(MP_RunTimeInfoCB, void*) override { return MP_E_NOT_SUPPORTED; }

 protected:
  template <class Function>
  struct Callback {
    Function function = nullptr;
    void* user = nullptr;
    uint32_t type = 0;
  };
  struct Key {
    bool set = false;
    std::array<uint8_t, 16> bytes = {};
    bool operator==(const Key&) const = default;
  };
  struct Settings {
    std::array<bool, MP_SKIP_DAMAGED + 1> skip = {false, false, false, false, false, true};
    Key key;
    Callback<MP_WatermarkCB> watermark;
    Callback<MP_EncryptTypeCB> encrypt_type;
    Callback<MP_AdditionDataCB> addition_data;
    Callback<MP_RunTimeInfoCB> run_time_info;
  };

  explicit CBaseSplitter(ISplitterStage* stage) : stage_(stage) {}

  template <class Field>
  Field Setting(Field Settings::*field) const {
    std::lock_guard lock(mutex_);
    return settings_.*field;
  }
  template <class Change>
  void Set(Change change) {
    std::lock_guard lock(mutex_);
    change(settings_);
  }
  bool Skips(_MP_SKIP_TYPE_ type) const {
    std::lock_guard lock(mutex_);
    return settings_.skip[type];
  }
  // Calls a registered function with the player's handle, outside all locks of the splitter.
  template <class Function, class Record>
  void Tell(const Callback<Function>& callback, const Record& record) {
    if (!callback.function) return;
    CallbackMark mark(CallbackKind::kOther, stage_->GetPlayHandle());
    callback.function(stage_->GetPlayHandle(), &record, callback.user, 0);
  }

  // The decoder waits for room, and the caller comes back.
  static bool IsPending(uint32_t result) {
    return result == MP_E_VIDEO_PENDING || result == MP_E_SOUND_PENDING || result == MP_E_PRIVATE_PENDING;
  }
  // Pushes a frame through an output pin, which is connected first when another codec flows there.
  uint32_t Push(StageChannel pin, uint32_t codec, uint8_t* data, uint32_t length, void* record);
  // As the splitter was made; the watermark and encryption callbacks stay.
  void CloseBase();

  ISplitterStage* const stage_;
  CPreRecord pre_record_;

 private:
  std::array<uint32_t, kChannelSubVideo + 1> pin_codec_ = {};
  mutable std::mutex mutex_;
  Settings settings_;
};
