/*
 * Chooses a decode module for a channel by the codec of what arrives, and keeps the settings that
 * a module made later has to be given. Pushed frames enter at InputFrame, which drops them, leaves
 * them with the interleaver until PushHeldFrame, or hands them to Decode. Decode finds or makes
 * the module with GetProxy, and pictures and sound leave through DoOutput. The pull path is given
 * a channel but no codec, so it needs a module that is there already. SetArrival has to come
 * before the frame it belongs to: arrival_ stamps channel 0 on its way in and sound on its way
 * out.
 */
#include "src/ManageModule/Decoder.h"

#include <new>

#include "common/CallbackMark.h"

namespace {

// Tells Register which of a channel's callbacks is meant.
enum DecoderCallback : uint32_t { kDecodeCallback, kRunTimeInfoCallback };

// What a decode type changes in a channel's word: bits to clear, then bits to set.
struct WordChange {
  uint32_t clear;
  uint32_t set;
};
constexpr uint32_t kFrameChoice = kDecodeVideo | kDecodeOnlyKeys | kSkipOneB | kSkipTwoB | kAllAtAnySpeed | kLayers1 |
                                  kLayers2 | kLayers3;  // which pictures are decoded
constexpr uint32_t kDecodeBoth = kDecodeVideo | kDecodeSound;
// Indexed by the decode type itself, so the rows must stay in the order of _MP_DECODE_TYPE_.
// SetDecodeType refuses a type beyond the last row. Bits that a row doesn't name stay as they
// were: kTypePictures, for one, leaves sound as it is.
constexpr WordChange kWordChange[] = {
    {kFrameChoice, kDecodeBoth},                   // kTypeAll
    {kDecodeBoth | kDecodeOnlyKeys, 0},            // kTypeNothing
    {kFrameChoice, kDecodeVideo},                  // kTypePictures
    {kDecodeVideo | kDecodeOnlyKeys, 0},           // kTypeNoPictures
    {0, kDecodeSound},                             // kTypeSound
    {kDecodeSound, 0},                             // kTypeNoSound
    {0, kDecodeVideo | kDecodeOnlyKeys},           // kTypeKeyFrames
    {kSkipTwoB, kDecodeVideo | kSkipOneB},         // kTypeSkipOneB
    {0, kDecodeVideo | kSkipOneB | kSkipTwoB},     // kTypeSkipTwoB
    {0, kKeyAfterFailure},                         // kTypeKeyAfterFailure
    {kKeyAfterFailure, 0},                         // kTypeGoOnAfterFailure
    {0, kNotRendered},                             // kTypeUnheard
    {kNotRendered, 0},                             // kTypeHeard
    {0, kAttachWatermark},                         // kTypeWatermarks
    {kAttachWatermark, 0},                         // kTypeNoWatermarks
    {kFrameChoice, kDecodeBoth | kAllAtAnySpeed},  // kTypeAllAtAnySpeed
    {kFrameChoice, kDecodeBoth | kLayers1},        // kTypeLayers1
    {kFrameChoice, kDecodeBoth | kLayers2},        // kTypeLayers2
    {kFrameChoice, kDecodeBoth | kLayers3},        // kTypeLayers3
};

}  // namespace

// The word for the module, not the kept one. While pictures are postponed, a video channel's word
// loses its kFrameChoice bits, kDecodeVideo among them, but keeps others such as kKeyAfterFailure.
// As the kept word is untouched, the choice is back as soon as postpones is false. The channel
// must be below kStageChannels.
uint32_t DecoderSettings::DecodeTypeOf(uint32_t of) const {
  const bool is_video = of == kChannelVideo || of == kChannelSubVideo;
  return channel[of].decode_type & ~(postpones && is_video ? kFrameChoice : 0);
}

uint32_t CDecoderInput::InputData(uint8_t* data, uint32_t length, void* info) {
  return owner_->InputFrame(GetPinProp().type, GetOutputIndex(), data, length, info);
}

CDecoder::CDecoder(IPlayerServices* player, int port)
    : player_(player), port_(port), inputs_(MakePins<CDecoderInput>(this)), outputs_(MakePins<CDecoderOutput>()) {}

CDecoder::~CDecoder() {
  Close();
}

// Null for a channel out of range or a codec of no known kind. A module that is made here gets the
// kept settings, since they may have been set before there was one to tell.
CDecoder::ModulePtr CDecoder::GetProxy(uint32_t codec, uint32_t channel) {
  if (channel >= kStageChannels) return nullptr;
  const CodecKind kind = KindOfCodec(codec);
  bool back_to_software = false;
  const ModulePtr module = Obtain(
      channel, codec, [&] { return kind == CodecKind::kNone ? nullptr : CreateDecoder(this, codec, channel, port_); },
      [&](IDecoder& made, const DecoderSettings& kept) {
        if (kind == CodecKind::kPrivate) return;
        const DecoderSettings::Channel& own = kept.channel[channel];
        made.SetDecodeType(kept.DecodeTypeOf(channel));
        // A sound module needs only its decode type. Speed, window, stop flag and engine go to
        // video alone.
        if (kind != CodecKind::kVideo) return;
        made.SetPlaySpeed(own.play_speed);
        made.SetDecodeWindow(kept.window);
        made.StopFlag(own.stop);
        // Only noted here. The switch goes through the player, and is asked for once Obtain has
        // returned.
        back_to_software = made.SetDecodeEngine(kept.engine) != MP_OK && kept.engine == 1;
      });
  if (back_to_software) SwitchDecodeEngine(0);
  return module;
}

uint32_t CDecoder::Close() {
  interleaver_.ExpectSound();
  Clear({});
  // So that undecodable video in the next stream is told of again.
  for (std::atomic<bool>& told : told_unknown_) told = false;
  ResetPins(inputs_);
  ResetPins(outputs_);
  return MP_OK;
}

uint32_t CDecoder::InputFrame(uint32_t codec, uint32_t channel, uint8_t* data, uint32_t length, void* info) {
  // Stamped before the interleaver can take it: a held frame is decoded later, when arrival_ may
  // already be that of another.
  if (channel == kChannelVideo && info) static_cast<VIDEO_DEC_PARA*>(info)->frame.arrived = arrival_;
  // Sound that isn't wanted is dropped for good but counts as taken. Pictures go on to their
  // module, as later ones may refer to them.
  if (channel == kChannelAudio && Kept([](const DecoderSettings& kept) { return kept.postpones; })) return MP_OK;
  return interleaver_.Hold(channel, codec, data, length, info) ? uint32_t{MP_OK}
                                                               : Decode(codec, channel, data, length, info);
}

// Sound leaves its decoder before the next frame is read.
uint32_t CDecoder::DoOutput(int index, uint8_t* data, uint32_t length, void* info) {
  if (index == int{kChannelAudio} && info) static_cast<_WAVE_INFO_TAG*>(info)->arrived = arrival_;
  const uint32_t result = CModuleStage::DoOutput(index, data, length, info);
  // While the player is flooded, want of room is reported as success, so the module doesn't learn
  // that its output found no place.
  return result == MP_E_NO_ROOM && player_ && player_->IsFlooded() ? uint32_t{MP_OK} : result;
}

// Only the change from on to off returns true. Postpone(true), Postpone(false), Postpone(false)
// give false, true, false. Both video channels get their word anew, because it depends on the
// flag.
bool CDecoder::Postpone(bool on) {
  if (Kept([](const DecoderSettings& kept) { return kept.postpones; }) == on) return false;
  for (const uint32_t channel : {kChannelVideo, kChannelSubVideo}) {
    uint32_t word = 0;
    const ModulePtr module = Keep(channel, [&](DecoderSettings& kept) {
      kept.postpones = on;
      word = kept.DecodeTypeOf(channel);
    });
    if (module) module->SetDecodeType(word);
  }
  return !on;
}

// Goes to Decode and not through InputFrame, which would offer the frame to the interleaver again
// and stamp it with a newer arrival.
uint32_t CDecoder::PushHeldFrame() {
  return interleaver_.Release([this](Interleaver::Frame& frame) {
    return Decode(frame.codec, frame.channel, frame.data.data(), static_cast<uint32_t>(frame.data.size()),
                  frame.has_record ? &frame.record : nullptr);
  });
}

// The handler covers the whole body, so running out of memory while a module is made or decodes
// becomes an error code and doesn't reach the caller as an exception.
uint32_t CDecoder::Decode(uint32_t codec, uint32_t channel, uint8_t* data, uint32_t length, void* info) try {
  // While it is still in its place, where a reset can reach it.
  if (const ModulePtr old = ModuleOfOtherKind(channel, codec)) old->Drain();
  const ModulePtr module = GetProxy(codec, channel);
  if (!module) {
    // Without a module, sound and private data fail with the error code alone. Only video is told
    // of.
    if (channel == kChannelVideo || channel == kChannelSubVideo) TellUnknownVideo(channel);
    return MP_E_ORDER;
  }
  // A codec that can be decoded ends the silence: if an unknown one follows, it is told once more.
  // The index is in range, as GetProxy gives no module for other channels.
  told_unknown_[channel] = false;
  // No bytes and no record mark the end of what was pushed, so the module sends out what it has.
  // No bytes with a record is still a frame for DecodeFrame.
  return length == 0 && !info ? module->SendOut() : module->DecodeFrame(data, length, info);
} catch (const std::bad_alloc&) {
  return MP_E_NO_MEMORY;
}

// Of video that it knows but can't decode, its module tells.
void CDecoder::TellUnknownVideo(uint32_t channel) {
  // The exchange lets only the first of many undecodable frames through, even if two threads get
  // here at once.
  if (!told_unknown_[channel].exchange(true)) Tell(kReasonUndecodable, channel);
}

void CDecoder::Tell(uint32_t reason, uint32_t channel) {
  // A copy, so that Kept has returned before the callback runs, and the function is called with
  // the user pointer copied along with it.
  const DecoderSettings::Channel own = Kept([=](const DecoderSettings& kept) { return kept.channel[channel]; });
  if (!own.run_time_info) return;
  const MP_RUNTIME_INFO info = {kDecoderStage, 1, 0, 0, reason};
  CallbackMark mark(CallbackKind::kDecode, GetPlayHandle());
  own.run_time_info(GetPlayHandle(), &info, own.run_time_info_user, static_cast<int>(channel));
}

uint32_t CDecoder::DecodeData(_MP_DATA_* in, _MP_DATA_* out, uint32_t channel) {
  if (!in || !out) return MP_E_PARAMETER;
  // A lambda, because DecodeFrame has another form for pushed data and a plain member pointer
  // would be ambiguous.
  return Forward(channel, MP_E_PARAMETER, [=](IDecoder& module) { return module.DecodeFrame(in, out); });
}

uint32_t CDecoder::DecodeInputData(_MP_DATA_* in, uint32_t channel) {
  if (!in) return MP_E_PARAMETER;
  return Forward(channel, MP_E_PARAMETER, &IDecoder::DecodeInputFrame, in);
}

uint32_t CDecoder::DecodeOutputData(_MP_DATA_* out, uint32_t channel) {
  if (!out) return MP_E_PARAMETER;
  return Forward(channel, MP_E_PARAMETER, &IDecoder::DecodeOutputFrame, out);
}

uint32_t CDecoder::PushDecoder(uint32_t channel) {
  const ModulePtr module = ModuleAt(channel);
  // Straight to DecodeFrame with nothing in it. Decode would turn the same arguments into SendOut.
  return module ? module->DecodeFrame(nullptr, 0, nullptr) : MP_E_NOT_READY;
}

uint32_t CDecoder::SendOut(uint32_t channel) {
  const ModulePtr module = ModuleAt(channel);
  return module ? module->SendOut() : MP_E_NOT_READY;
}

uint32_t CDecoder::PushRemainData(uint32_t channel) {
  return Forward(channel, MP_E_ORDER, &IDecoder::PushRemainData);
}

uint32_t CDecoder::ResetDecode(uint32_t channel) {
  return Forward(channel, MP_E_ORDER, &IDecoder::ResetDecode);
}

void CDecoder::WaitForKeyFrame(uint32_t channel) {
  // Without a module nothing is kept for a later one.
  if (const ModulePtr module = ModuleAt(channel)) module->SetNeedIFrame(1);
}

uint32_t CDecoder::ResetModule(uint32_t channel) {
  if (channel >= kStageChannels) return MP_E_PARAMETER;
  const ModulePtr module =
      Keep(channel, [=](DecoderSettings& kept) { kept.channel[channel].decode_type = kDecodeBoth; });
  return module ? module->ResetModual() : MP_E_PARAMETER;
}

// The flag is kept for the given channel only, yet both video modules are told. MP_OK needs both
// to take it: with a module on channel 0 alone, taken is 1 and the answer is MP_E_ORDER, though
// that module has stopped or gone on.
uint32_t CDecoder::StopFlag(uint32_t channel, int stop) {
  if (channel >= kStageChannels) return MP_E_PARAMETER;
  Keep(channel, [=](DecoderSettings& kept) { kept.channel[channel].stop = stop; });
  uint32_t taken = 0;
  for (const uint32_t pair : {kChannelVideo, kChannelSubVideo}) {
    const ModulePtr module = ModuleAt(pair);
    if (module && module->StopFlag(stop) == MP_OK) ++taken;
  }
  return taken == 2 ? MP_OK : MP_E_ORDER;
}

void CDecoder::WakeVideo() {
  for (const uint32_t channel : {kChannelVideo, kChannelSubVideo}) {
    if (const ModulePtr module = ModuleAt(channel)) module->Wake();
  }
}

uint32_t CDecoder::GetTimePerFrame(uint32_t* ms, uint32_t channel) {
  return Forward(channel, MP_E_ORDER, &IDecoder::GetTimePerFrame, ms);
}

uint32_t CDecoder::GetReorderDelay(uint32_t* ms, uint32_t channel) {
  return Forward(channel, MP_E_ORDER, &IDecoder::GetReorderDelay, ms);
}

uint32_t CDecoder::GetDataInDecode(int* empty, uint32_t channel) {
  return Forward(channel, MP_E_ORDER, &IDecoder::GetDataInDecode, empty);
}

// From the default word, kTypeKeyFrames adds kDecodeOnlyKeys. kTypePictures then clears
// kFrameChoice and sets kDecodeVideo, which leaves video, sound and kKeyAfterFailure. While
// pictures are postponed the choice is kept and takes effect afterwards. Without a module it is
// MP_OK, as GetProxy passes the word on.
uint32_t CDecoder::SetDecodeType(_MP_DECODE_TYPE_ type, uint32_t channel) {
  if (channel >= kStageChannels || type >= std::size(kWordChange)) return MP_E_PARAMETER;
  uint32_t word = 0;
  const ModulePtr module = Keep(channel, [&](DecoderSettings& kept) {
    uint32_t& own = kept.channel[channel].decode_type;
    own = (own & ~kWordChange[type].clear) | kWordChange[type].set;
    word = kept.DecodeTypeOf(channel);
  });
  return module ? module->SetDecodeType(word) : MP_OK;
}

uint32_t CDecoder::SetVideoDecodeWindow(void* window, uint32_t channel) {
  if (channel >= kStageChannels) return MP_E_PARAMETER;
  // One window is kept for all channels, but only this channel's module is told now.
  const ModulePtr module = Keep(channel, [=](DecoderSettings& kept) { kept.window = window; });
  return module ? module->SetDecodeWindow(window) : MP_OK;
}

uint32_t CDecoder::SetPlaySpeed(int speed, uint32_t channel) {
  if (channel >= kStageChannels) return MP_E_PARAMETER;
  const ModulePtr module = Keep(channel, [=](DecoderSettings& kept) { kept.channel[channel].play_speed = speed; });
  // MP_E_ORDER means only that no module was there to tell. The speed is kept, and a video module
  // made later gets it.
  return module ? module->SetPlaySpeed(speed) : MP_E_ORDER;
}

int CDecoder::GetPlaySpeed(uint32_t channel) const {
  // The speed last asked for, whether or not a module took it. The channel must be below
  // kStageChannels.
  return Kept([=](const DecoderSettings& kept) { return kept.channel[channel].play_speed; });
}

uint32_t CDecoder::SetAimFrameTime(uint32_t kind, uint32_t value, uint32_t extra, uint32_t channel) {
  return Forward(channel, MP_E_PARAMETER, &IDecoder::SetAimFrameTime, kind, value, extra);
}

uint32_t CDecoder::SetDecodeEngine(uint32_t engine) {
  // Only the module of channel 0 is told now; video modules made later get the engine from
  // GetProxy. A refusal is returned to the caller, with no switch back to software as there.
  const ModulePtr module = Keep(0, [=](DecoderSettings& kept) { kept.engine = engine; });
  return module ? module->SetDecodeEngine(engine) : MP_OK;
}

uint32_t CDecoder::SwitchDecodeEngine(uint32_t engine) {
  // Asks the player and changes nothing here: the kept engine changes only when SetDecodeEngine is
  // called.
  return player_ ? player_->SwitchDecodeEngine(engine) : MP_E_ORDER;
}

uint32_t CDecoder::ReturnSurface(void* surface, void* sub_surface) {
  if (const ModulePtr module = ModuleAt(kChannelVideo)) module->ReturnSurface(surface);
  ReturnVsubSurface(sub_surface);
  return MP_E_ORDER;
}

uint32_t CDecoder::ReturnVsubSurface(void* sub_surface) {
  if (!sub_surface) return MP_E_ORDER;
  return Forward(kChannelSubVideo, MP_E_ORDER, &IDecoder::ReturnSurface, sub_surface);
}

uint32_t CDecoder::ReturnVsubSurfaceFlag(uint32_t flag) {
  return Forward(kChannelSubVideo, MP_E_ORDER, &IDecoder::ReturnSurfaceFlag, flag);
}

uint32_t CDecoder::RegisterDecodeCB(MP_DecodeCB function, void* user, uint32_t channel) {
  return Register(channel, kDecodeCallback, function,
                  [=](IDecoder& module) { return module.RegisterDecodeCB(function, user); });
}

uint32_t CDecoder::RegisterRunTimeInfoCB(MP_RunTimeInfoCB function, void* user, uint32_t channel) {
  if (channel >= kStageChannels) return MP_E_PARAMETER;
  // Kept here as well as registered with the module, since Tell has to reach the callback when
  // there is no module. The channel is checked first because it is used as an index.
  Keep(channel, [=](DecoderSettings& kept) {
    kept.channel[channel].run_time_info = function;
    kept.channel[channel].run_time_info_user = user;
  });
  return Register(channel, kRunTimeInfoCallback, function,
                  [=](IDecoder& module) { return module.RegisterRunTimeInfoCB(function, user); });
}
