/*
 * Hands container data to one splitter module per channel and keeps the settings that a module
 * made later will need. Data arrives at a CSplitterInput pin, which gets its module from
 * GetProxy(); a new module is first given the kept settings. Setters therefore usually write to
 * SplitterSettings as well as to a module that exists. Skip types, key, session and stream mode
 * are kept once for all channels, while pre-record and aim settings are kept per channel. Calls
 * without a channel go to slot 0, to the first module found or to all of them, depending on the
 * method.
 */
#include "src/ManageModule/Splitter.h"

#include <algorithm>

namespace {

// The pre-record callback has no entry here because it is kept in SplitterSettings and handed over
// by GetProxy().
enum SplitterCallback : uint32_t { kWatermark, kEncryptType, kAdditionData, kRunTimeInfo };

}  // namespace

// The type of the pin names the container format and its output index the channel, so arriving
// data is what brings a module into being. Through info the caller learns how many bytes are left
// over. For 4096 bytes of an unknown container that is 0: they count as used up although the
// result is an error.
uint32_t CSplitterInput::InputData(uint8_t* data, uint32_t length, void* info) {
  if (!data) return MP_E_PARAMETER;
  const CSplitter::ModulePtr module = owner_->GetProxy(GetPinProp().type, GetOutputIndex());
  if (!info) return MP_E_ORDER;
  auto* const left = static_cast<uint32_t*>(info);
  if (module) return module->SplitData(data, length, left);
  *left = 0;  // kept, the data of an unknown container would stand before the end of the stream for ever
  return MP_E_ORDER;
}

CSplitter::CSplitter(IPlayerServices* player, int port)
    : player_(player), port_(port), inputs_(MakePins<CSplitterInput>(this)), outputs_(MakePins<CBaseOutput>()) {}

CSplitter::~CSplitter() {
  Close();
}

// Returns null for a channel out of range. The second function passed to Obtain() brings a module
// up to date with what was set before it existed.
CSplitter::ModulePtr CSplitter::GetProxy(uint32_t format, uint32_t channel) {
  if (channel >= kStageChannels) return nullptr;
  return Obtain(
      channel, format, [&] { return CreateSplitter(this, format, channel, port_); },
      [&](ISplitter& module, const SplitterSettings& kept) {
        // The index is the skip type itself, and only types that are switched on are passed on.
        for (_MP_SKIP_TYPE_ type = 0; type < kept.skip.size(); ++type) {
          if (kept.skip[type]) module.SetSkipType(type, 1);
        }
        // The key is kept once, so one that was set for channel 2 also reaches a module made for
        // channel 0.
        if (kept.has_key) module.SetDcryptKey({kept.key_type, kept.key_bits, kept.key.data()});
        const SplitterSettings::Channel& own = kept.channel[channel];
        module.SetPreRecordFlag(own.pre_record_on, &own.media_info);
        module.RegisterPreRecordCallBack(own.pre_record, own.pre_record_user, 0);
        // Only the kind is kept, hence the zeros for value and extra.
        module.SetAimFrameTime(own.aim_kind, 0, 0);
        // The session is handed over even if none was set; has_session is what tells the two cases
        // apart.
        module.SetRTPSessionInfo(&kept.session, kept.has_session, &kept.header);
        module.SetStreamMode(kept.stream_mode);
      });
}

uint32_t CSplitter::Close() {
  Clear({});
  ResetPins(inputs_);
  ResetPins(outputs_);
  return MP_OK;
}

CSplitter::ModulePtr CSplitter::FirstModule() const {
  const auto modules = Modules();
  // The search runs upwards, so the module of the lowest channel wins.
  const auto first = std::find_if(modules.begin(), modules.end(), [](const ModulePtr& module) { return !!module; });
  return first == modules.end() ? nullptr : *first;
}

uint32_t CSplitter::SplitData(_MP_DATA_* in, _MP_DATA_* out, uint32_t channel) {
  if (!in) return MP_E_PARAMETER;
  // A lambda instead of a member pointer, because SplitData() is overloaded and the pointer would
  // be ambiguous.
  return Forward(channel, MP_E_ORDER, [=](ISplitter& module) { return module.SplitData(in, out); });
}

StageChannel CSplitter::PulledChannel(uint32_t channel) {
  const ModulePtr module = ModuleAt(channel);
  return module ? module->PulledChannel() : kChannelVideo;
}

uint32_t CSplitter::PulledCodec(uint32_t channel) {
  const ModulePtr module = ModuleAt(channel);
  return module ? module->PulledCodec() : uint32_t{kCodecNone};
}

int32_t CSplitter::SoundStart() {
  const ModulePtr module = ModuleAt(kChannelVideo);
  return module ? module->SoundStart() : 0;
}

uint32_t CSplitter::OutputFrameData() {
  uint32_t result = MP_E_ORDER;
  for (const ModulePtr& module : Modules()) {
    if (!module) continue;
    result = module->OutputFrameData();
    // The first module with a nonzero result ends the round: if slot 0 reports one, slot 1 isn't
    // asked. The result is MP_E_ORDER when there is no module at all.
    if (result) break;
  }
  return result;
}

uint32_t CSplitter::OutPutLastFrame() {
  const ModulePtr module = FirstModule();
  return module ? module->OutPutLastFrame() : MP_E_ORDER;
}

uint32_t CSplitter::InputDataToList() {
  const ModulePtr module = FirstModule();
  return module ? module->InputDataToList() : MP_E_ORDER;
}

uint32_t CSplitter::ResetBaseTimeNum() {
  const ModulePtr module = FirstModule();
  return module ? module->ResetBaseTimeNum() : MP_E_ORDER;
}

uint32_t CSplitter::ResetSplit() {
  for (const ModulePtr& module : Modules()) {
    // Results are ignored here, so one module can't keep the others from being reset.
    if (module) module->ResetSplit();
  }
  return MP_OK;
}

uint32_t CSplitter::ResetModule(uint32_t channel) {
  if (channel >= kStageChannels) return MP_E_PARAMETER;
  // Clears the skip types kept for all channels, but resets the module of this channel alone. The
  // clearing happens even if there is no module and MP_E_ORDER is returned.
  const ModulePtr module = Keep(channel, [](SplitterSettings& kept) { kept.skip = {}; });
  return module ? module->ResetModual() : MP_E_ORDER;
}

uint32_t CSplitter::ResetSPFirstIFrameNum() {
  return Forward(0, MP_OK, &ISplitter::ResetSPFirstIFrameNum);
}

uint32_t CSplitter::GetChanIndex(uint32_t* index) {
  for (const ModulePtr& module : Modules()) {
    if (!module) continue;
    // The modules get the same pointer in turn until one fails. Without modules the result is
    // MP_OK and the index stays untouched.
    if (const uint32_t result = module->GetChanIndex(index)) return result;
  }
  return MP_OK;
}

uint32_t CSplitter::SetSkipType(_MP_SKIP_TYPE_ type, int on) {
  // Has to come first, as the type is used as an index into kept.skip below.
  if (type == 4 || type > MP_SKIP_DAMAGED) return MP_E_NOT_SUPPORTED;
  Keep(0, [=](SplitterSettings& kept) {
    if (type != MP_SKIP_NOTHING) {
      kept.skip[type] = on != 0;
    } else if (on) {
      // Switching on MP_SKIP_NOTHING clears all kept types; switching it off changes none of them.
      kept.skip = {};
    }
  });
  for (const ModulePtr& module : Modules()) {
    if (module) module->SetSkipType(type, on);
  }
  return MP_OK;
}

uint32_t CSplitter::SetDecryptKey(_MP_DECRYPT_KEY_ key, uint32_t channel) {
  if (channel >= kStageChannels) return MP_E_PARAMETER;
  // Type 0 removes the key, whatever its length and pointer are.
  const bool clear = key.type == 0;
  const bool good = key.length >= 8 && key.length <= SplitterSettings::kMaxKeyBits && key.key;
  const ModulePtr module = ModuleOrKeep(channel, [&](SplitterSettings& kept) {
    // A bad key leaves the one kept before as it was.
    if (!clear && !good) return;
    kept.key = {};
    kept.has_key = !clear;
    kept.key_type = key.type;
    kept.key_bits = clear ? 0 : key.length;
    // The length counts bits, so 128 copies 16 bytes. When clearing it is 0, and the pointer,
    // which may be null, isn't read.
    std::copy_n(key.key, kept.key_bits / 8, kept.key.begin());
  });
  // A module judges the key itself; the check made here decides the result only when there is
  // none.
  if (module) return module->SetDcryptKey(key);
  return clear || good ? MP_OK : MP_E_PARAMETER;
}

uint32_t CSplitter::SetPreRecordFlag(int on, const _MP_MEDIA_INFO_* info) {
  ModulePtr first;
  // Keeps the flag channel by channel up to the first one with a module. If only slot 1 has one,
  // channels 0 and 1 are updated, slot 1 gets the call and higher channels stay as they were. With
  // no module all channels keep it.
  for (uint32_t i = 0; i < kStageChannels && !first; ++i) {
    first = Keep(i, [=](SplitterSettings& kept) {
      kept.channel[i].pre_record_on = on;
      kept.channel[i].media_info = info ? *info : _MP_MEDIA_INFO_{};
    });
  }
  return first ? first->SetPreRecordFlag(on, info) : MP_OK;
}

void CSplitter::SetNextTime(uint32_t time) {
  if (const ModulePtr module = FirstModule()) module->SetNextTime(time);
}

uint32_t CSplitter::SetAimFrameTime(uint32_t kind, uint32_t value, uint32_t extra, uint32_t channel) {
  if (channel >= kStageChannels) return MP_E_PARAMETER;
  const ModulePtr module = Keep(channel, [=](SplitterSettings& kept) { kept.channel[channel].aim_kind = kind; });
  // Without a module the kind has been kept all the same, though the caller gets MP_E_PARAMETER.
  return module ? module->SetAimFrameTime(kind, value, extra) : MP_E_PARAMETER;
}

uint32_t CSplitter::SetRTPSessionInfo(const _RTP_SESSION_IF_* session, int, const _ZELVOSDK_VEK_MEDIAINFO_EX_* header) {
  if (!session) return MP_E_PARAMETER;
  const ModulePtr module = Keep(0, [=](SplitterSettings& kept) {
    kept.has_session = 1;
    kept.session = *session;
    // A missing header is kept as a zeroed record, whereas an existing module is given the null
    // pointer itself.
    kept.header = header ? *header : _ZELVOSDK_VEK_MEDIAINFO_EX_{};
  });
  return module ? module->SetRTPSessionInfo(session, 1, header) : MP_E_PARAMETER;
}

uint32_t CSplitter::SetStreamMode(int mode) {
  const ModulePtr module = ModuleOrKeep(0, [=](SplitterSettings& kept) { kept.stream_mode = mode; });
  return module ? module->SetStreamMode(mode) : MP_OK;
}

uint32_t CSplitter::RegisterDecryptCallBack(MP_WatermarkCB function, void* user, uint32_t channel) {
  return Register(channel, kWatermark, function,
                  [=](ISplitter& module) { return module.RegisterDecryptCallBack(function, user); });
}

uint32_t CSplitter::RegisterEncryptTypeCB(uint32_t type, MP_EncryptTypeCB function, void* user, uint32_t channel) {
  return Register(channel, kEncryptType, function,
                  [=](ISplitter& module) { return module.RegisterEncryptTypeCallBack(type, function, user); });
}

uint32_t CSplitter::RegisterPreRecordCB(MP_PreRecordCB function, void* user, uint32_t channel, uint32_t start) {
  if (channel >= kStageChannels) return MP_E_PARAMETER;
  const ModulePtr module = Keep(channel, [=](SplitterSettings& kept) {
    kept.channel[channel].pre_record = function;
    kept.channel[channel].pre_record_user = user;
  });
  // The start value isn't kept: a module made later gets 0 from GetProxy(). Without a module the
  // function is kept although MP_E_ORDER is returned.
  return module ? module->RegisterPreRecordCallBack(function, user, start) : MP_E_ORDER;
}

uint32_t CSplitter::RegisterAdditionDataCB(uint32_t type, MP_AdditionDataCB function, void* user, uint32_t channel) {
  return Register(channel, kAdditionData, function,
                  [=](ISplitter& module) { return module.RegisterAdditionDataCallBack(type, function, user); });
}

uint32_t CSplitter::RegisterRunTimeInfoCB(MP_RunTimeInfoCB function, void* user, uint32_t channel) {
  return Register(channel, kRunTimeInfo, function,
                  [=](ISplitter& module) { return module.RegisterRunTimeInfoCB(function, user); });
}
