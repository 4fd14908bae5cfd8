// Registration of the application's callbacks, and the bridges that the player calls in their place: they turn
// its records into the public ones.

#include <algorithm>

#include "ZelvoPlayer.h"
#include "Zelvoctl.h"
#include "common/CallbackMark.h"
#include "common/Stages.h"
#include "zelvoctl/PortCall.h"
#include "zelvoctl/Sound.h"

namespace {

// The user value is the record that was handed over at registration. Records are never destroyed,
// so the pointer holds even for a bridge that runs late.
CPortPara& RecordOf(void* user) {
  return *static_cast<CPortPara*>(user);
}

// Calls the application, if it has registered a function.
template <typename Function, typename... Arguments>
void CallApplication(const Callback<Function>& callback, Arguments... arguments) {
  // The callback is a copy, taken under the record's lock and used after that lock is released. So
  // the application may register another from inside its function without a deadlock on it. The
  // copy is empty when the function was taken back while the bridge was already on its way.
  if (!callback.function) return;
  // The mark lives exactly as long as the application's function runs. PortCall::Extend relies on
  // such marks to refuse a call that would wait for the callback it comes from.
  CallbackMark mark(CallbackKind::kOther);
  callback.function(arguments...);
}

// Sound and pictures share one record: for sound the place of the height holds the bits per
// sample, and the place of the rate holds frame.height. The rate is a whole number: 40 per frame
// gives 25, 33 gives 30, more than 1000 gives 0. A duration of 0 counts as 25, which also avoids
// dividing by zero.
FRAME_INFO FrameInfo(const _MP_FRAME_INFO_& frame) {
  bool sound = frame.type == ZELVO_TYPE_SOUND;
  uint32_t rate = frame.time_per_frame ? 1000 / frame.time_per_frame : 25;
  return {frame.width,
          sound ? frame.bits_per_sample : frame.height,
          frame.time_stamp,
          frame.type,
          sound ? frame.height : rate,
          frame.frame_number};
}

void DrawBridge(void*, void* context, void* user, int region, int) {
  CPortPara& record = RecordOf(user);
  // The region becomes an index into an array of four, which does not check it.
  if (region < 0 || region > 3) return;
  auto draw = record.GetDraw(static_cast<uint32_t>(region));
  CallApplication(draw, record.Port(), context, draw.user);
}

void IVSDrawBridge(void*, void* context, const _MP_FRAME_INFO_* frame, void* user, int, int) {
  CPortPara& record = RecordOf(user);
  auto draw = record.Get(&PortCallbacks::ivs_draw);
  FRAME_INFO info = FrameInfo(*frame);
  // Both records live on this function's stack, so the application may use the pointers only until
  // it returns. The same goes for the info records of the other bridges.
  SYNCDATA_INFO data{frame->sync_kind, frame->sync_length, frame->sync_data};
  CallApplication(draw, record.Port(), context, &info, &data, draw.user);
}

void FileIndexBridge(void*, int result, void* user) {
  CPortPara& record = RecordOf(user);
  auto index = record.Get(&PortCallbacks::file_index);
  // A result other than 0 is not passed on, so the application hears nothing of it.
  if (result == 0) CallApplication(index, record.Port(), index.user);
}

void FileEndBridge(void*, void* user, int) {
  CPortPara& record = RecordOf(user);
  auto end = record.Get(&PortCallbacks::file_end);
  CallApplication(end, record.Port(), end.user);
}

void SourceBufferBridge(void*, unsigned long waiting, void* user) {
  CPortPara& record = RecordOf(user);
  auto buffer = record.Get(&PortCallbacks::source_buffer);
  CallApplication(buffer, record.Port(), static_cast<unsigned int>(waiting), buffer.user, nullptr);
}

void DisplayBridge(void*, const _MP_FRAME_INFO_* frame, void* user, int, int) {
  CPortPara& record = RecordOf(user);
  // This callback has no user value. The data is not copied: the application gets the player's own
  // pointer.
  CallApplication(record.Get(&PortCallbacks::display), record.Port(), reinterpret_cast<char*>(frame->data),
                  static_cast<int>(frame->data_length), static_cast<int>(frame->width), static_cast<int>(frame->height),
                  static_cast<int>(frame->time_stamp), static_cast<int>(frame->type), 0);
}

void DisplayExBridge(void*, const _MP_FRAME_INFO_* frame, void* user, int, int) {
  CPortPara& record = RecordOf(user);
  auto display = record.Get(&PortCallbacks::display_ex);
  // Here the user value travels inside the record and not as an argument of its own.
  DISPLAY_INFO info{record.Port(), frame->data,       frame->data_length, frame->width,
                    frame->height, frame->time_stamp, frame->type,        display.user};
  CallApplication(display, &info);
}

void DisplayInnerBridge(void*, const _MP_FRAME_INFO_* frame, const uint8_t* extra, uint32_t extra_length, void* user,
                        int, int) {
  CPortPara& record = RecordOf(user);
  auto display = record.Get(&PortCallbacks::display_inner);
  DISPLAY_INFOEX info{record.Port(), frame->data,   frame->data_length, extra,       extra_length,
                      frame->width,  frame->height, frame->time_stamp,  frame->type, display.user};
  CallApplication(display, &info);
}

// GetDecode has already copied the frame if it fits. With a buffer of 1000 bytes, a frame of 800
// arrives in the buffer, while one of 1500 is given as the player's own memory. The application
// must therefore use the pointer it gets and not assume its buffer.
void DecodeBridge(void*, const _MP_FRAME_INFO_* frame, void* user, int) {
  CPortPara& record = RecordOf(user);
  DecodeCallback decode = record.GetDecode(frame->data, frame->data_length);
  if (!decode.function) return;
  FRAME_INFO info = FrameInfo(*frame);
  char* data = decode.buffer ? decode.buffer : reinterpret_cast<char*>(frame->data);
  // CallApplication is not used here because this mark is of another kind: Extend refuses
  // Reach::kDecoder only from inside a decode callback.
  CallbackMark mark(CallbackKind::kDecode);
  decode.function(record.Port(), data, static_cast<int>(frame->data_length), &info, decode.user, 0);
}

void WatermarkBridge(void*, const _MP_FRAME_INFO_* frame, void* user, int) {
  CPortPara& record = RecordOf(user);
  // Frames without a watermark are dropped before the lock is taken; the application is not called
  // for them.
  if (!frame->watermark || frame->watermark_length == 0) return;
  auto watermark = record.Get(&PortCallbacks::watermark);
  WATERMARK_INFO info{frame->watermark, frame->watermark_length, frame->frame_number, frame->watermark_present, 0};
  CallApplication(watermark, record.Port(), &info, watermark.user);
}

void EncryptTypeBridge(void*, const _MP_ENCRYPT_INFO_* encrypted, void* user, int) {
  CPortPara& record = RecordOf(user);
  auto type = record.Get(&PortCallbacks::encrypt_type);
  ENCRYPT_INFO info{encrypted->video, encrypted->audio, encrypted->has_key};
  CallApplication(type, record.Port(), &info, type.user, 0);
}

void EncoderChangeBridge(void*, void* user, uint32_t width, uint32_t height, int) {
  CPortPara& record = RecordOf(user);
  // Stored before the application is called, so that the record has the new size when its function
  // runs. This is a player's thread without the port's mutex, which is why both fields are atomic.
  record.last_width = width;
  record.last_height = height;
  auto change = record.Get(&PortCallbacks::encoder_change);
  CallApplication(change, record.Port(), change.user);
}

// The player's call does not tell which slot is meant. So the slot is a template argument, and
// each slot gets a bridge of its own.
template <Callback<ZelvoAdditionDataCB> PortCallbacks::*kMember>
void AdditionDataBridge(void*, const MP_ADDITION_DATA* data, void* user, int) {
  CPortPara& record = RecordOf(user);
  auto addition = record.Get(kMember);
  AdditionDataInfo info{data->type, data->sub_type, data->time_stamp, data->length, data->data};
  CallApplication(addition, record.Port(), &info, addition.user);
}

void RunTimeInfoBridge(void*, const MP_RUNTIME_INFO* what, void* user, int) {
  CPortPara& record = RecordOf(user);
  auto run_time = record.Get(&PortCallbacks::run_time_info);
  RunTimeInfo info{what->stage, what->flag, what->time_stamp, what->frame_number, what->reason, {}};
  CallApplication(run_time, record.Port(), &info, run_time.user);
}

// What the player is given: the bridge, or null when the application takes its function back.
template <typename Function, typename Bridge>
Bridge* BridgeFor(Function function, Bridge* bridge) {
  return function ? bridge : nullptr;
}

// Keeps a callback and hands its bridge to the player.
template <typename Function, typename PlayerFunction, typename Bridge, typename... Arguments>
int Register(const PortCall& call, Callback<Function> PortCallbacks::*member, Function function, void* user,
             PlayerFunction register_bridge, Bridge* bridge, Arguments... arguments) {
  // Stored before the player learns of the bridge, so that a bridge called at once finds its
  // function. When a function is taken back, null is stored first, and a bridge that still runs
  // then does nothing.
  call.Record().Set(member, {function, user});
  return call.Do(register_bridge, BridgeFor(function, bridge), static_cast<void*>(&call.Record()), arguments...);
}

template <typename Function>
bool IsSet(const PortCall& call, Callback<Function> PortCallbacks::*member) {
  return call.Record().Get(member).function != nullptr;
}

// The player has a channel each for pictures and sound, and decode_streams decides which get the
// bridge. With both, pictures are set first and the return value is that of the sound.
int SetDecodeCallback(const PortCall& call, const DecodeCallback& callback) {
  CPortPara& record = call.Record();
  record.Set(&PortCallbacks::decode, callback);
  auto bridge = BridgeFor(callback.function, DecodeBridge);
  auto set = [&](int channel) { return call.Do(MP_RegisterDecodeCB, bridge, static_cast<void*>(&record), channel); };
  constexpr int kVideo = 0;
  constexpr int kSound = 1;
  if (record.decode_streams == ZELVO_CALLBACK_BOTH) set(kVideo);
  return set(record.decode_streams == ZELVO_CALLBACK_PICTURES ? kVideo : kSound);
}

// Results are not checked: without a decoder yet, Zelvo_Play does it again.
void SetDisplayed(const PortCall& call, bool displayed) {
  CPortPara& record = call.Record();
  record.no_display = !displayed;
  // A null window ends the display. To show again, the remembered window is given back; without
  // one there is nothing to restore, and the player is left alone.
  if (!displayed || record.window) MP_SetVideoWindow(call.Player(), displayed ? record.window : nullptr, 0, 0);
  SetSoundHeard(call, displayed);
}

}  // namespace

int Zelvo_RegisterDrawFun(int port, ZelvoDrawCB function, void* user) {
  return Zelvo_RegisterDrawFunEx(port, 0, function, user);
}

int Zelvo_RigisterDrawFun(int port, ZelvoDrawCB function, void* user) {
  return Zelvo_RegisterDrawFunEx(port, 0, function, user);
}

int Zelvo_RegisterDrawFunEx(int port, unsigned int region, ZelvoDrawCB function, void* user) {
  PortCall call(port);
  if (!call) return 0;
  // Checked before anything is stored, since SetDraw uses the region as an index unchecked.
  if (region > 3) return call.Result(MP_E_PARAMETER);
  // Drawing by region and IVS drawing exclude each other. To change over, the application first
  // takes the other function back by registering null.
  if (IsSet(call, &PortCallbacks::ivs_draw)) return call.Result(MP_E_ORDER);
  call.Record().SetDraw(region, {function, user});
  return call.Do(MP_RegisterDrawCB, BridgeFor(function, DrawBridge), static_cast<void*>(&call.Record()),
                 static_cast<int>(region), 0);
}

int Zelvo_RegisterIVSDrawFunCB(int port, ZelvoIVSDrawCB function, void* user) {
  PortCall call(port);
  if (!call) return 0;
  if (call.Record().GetDraw(0).function) return call.Result(MP_E_ORDER);
  return Register(call, &PortCallbacks::ivs_draw, function, user, MP_RegisterIVSDrawFunCB, IVSDrawBridge, 0, 0);
}

int Zelvo_SetFileRefCallBack(int port, ZelvoFileRefCB function, void* user) {
  PortCall call(port);
  return call ? Register(call, &PortCallbacks::file_index, function, user, MP_RegisterFileIndexCB, FileIndexBridge) : 0;
}

int Zelvo_SetFileEndCallback(int port, ZelvoFileEndCB function, void* user) {
  PortCall call(port);
  return call ? Register(call, &PortCallbacks::file_end, function, user, MP_RegisterPlayEndCB, FileEndBridge) : 0;
}

int Zelvo_SetSourceBufCallBack(int port, unsigned int threshold, ZelvoSourceBufCB function, void* user, void*) {
  PortCall call(port);
  if (!call) return 0;
  CPortPara& record = call.Record();
  // Register does not fit here, because the player wants the threshold before the bridge.
  record.Set(&PortCallbacks::source_buffer, {function, user});
  return call.Do(MP_RegisterSourceBufCB, static_cast<int>(threshold), BridgeFor(function, SourceBufferBridge),
                 static_cast<void*>(&record), 0, 0);
}

int Zelvo_SetDisplayCallBack(int port, ZelvoDisplayCB function) {
  PortCall call(port);
  if (!call) return 0;
  // Only one of the three display callbacks can be set at a time. This one and the Ex form use the
  // same registration of the player, so setting both would leave one bridge for two functions.
  // Setting the same kind again just replaces its function.
  if (IsSet(call, &PortCallbacks::display_ex) || IsSet(call, &PortCallbacks::display_inner)) {
    return call.Result(MP_E_ORDER);
  }
  return Register(call, &PortCallbacks::display, function, nullptr, MP_RegisterDisplayCB, DisplayBridge, 0, 0);
}

int Zelvo_SetDisplayCallBackEx(int port, ZelvoDisplayExCB function, void* user) {
  PortCall call(port);
  if (!call) return 0;
  if (IsSet(call, &PortCallbacks::display) || IsSet(call, &PortCallbacks::display_inner)) {
    return call.Result(MP_E_ORDER);
  }
  return Register(call, &PortCallbacks::display_ex, function, user, MP_RegisterDisplayCB, DisplayExBridge, 0, 0);
}

int Zelvo_SetDisplayInnerCB(int port, ZelvoDisplayInnerCB function, void* user) {
  PortCall call(port);
  if (!call) return 0;
  // The inner form has a registration of its own, but keeps to the same rule.
  if (IsSet(call, &PortCallbacks::display) || IsSet(call, &PortCallbacks::display_ex)) return call.Result(MP_E_ORDER);
  return Register(call, &PortCallbacks::display_inner, function, user, MP_RegisterDisplayInnerCB, DisplayInnerBridge, 0,
                  0);
}

int Zelvo_SetDecCBStream(int port, unsigned int streams) {
  PortCall call(port);
  if (!call) return 0;
  if (streams < 1 || streams > 3) return call.Result(MP_E_PARAMETER);
  // Only remembered: the player is told when a decode callback is next registered, so this call
  // has to come first. Closing the stream or file goes back to 3, which is both.
  call.Record().decode_streams = streams;
  return 1;
}

int Zelvo_SetDecCallBack(int port, ZelvoDecCB function) {
  return Zelvo_SetDecCallBackMend(port, function, nullptr);
}

int Zelvo_SetDecCallBackMend(int port, ZelvoDecCB function, void* user) {
  PortCall call(port);
  if (!call) return 0;
  // With a function the pictures are no longer displayed and go to the application only; null
  // brings the display back. There is no buffer, so the function always gets the player's own
  // memory.
  SetDisplayed(call, !function);
  return SetDecodeCallback(call, {{function, user}, nullptr, 0});
}

int Zelvo_SetDecCallBackEx(int port, ZelvoDecCB function, char* buffer, int size) {
  return Zelvo_SetDecCallBackExMend(port, function, buffer, size, nullptr);
}

int Zelvo_SetDecCallBackExMend(int port, ZelvoDecCB function, char* buffer, int size, void* user) {
  PortCall call(port);
  if (!call) return 0;
  // Unlike Zelvo_SetDecCallBackMend, a function leaves the display as it is, and only null
  // switches it on again.
  if (!function) SetDisplayed(call, true);
  // The buffer stays the application's and must live until it is replaced or the record is reset,
  // as GetDecode writes to it for each frame that fits. After this call returns, the former buffer
  // is not written to again.
  return SetDecodeCallback(call, {{function, user}, buffer, size});
}

int Zelvo_SetCheckWatermarkCallBack(int port, ZelvoWatermarkCB function, void* user) {
  PortCall call(port);
  if (!call) return 0;
  // The kind of decoding is switched before the callback is registered. Its result is not looked
  // at; the call answers for the registration alone.
  MP_SetDecodeType(call.Player(), function ? kTypeWatermarks : kTypeNoWatermarks, 0);
  return Register(call, &PortCallbacks::watermark, function, user, MP_RegisterWatermarkCB, WatermarkBridge, 0);
}

int Zelvo_SetEncryptTypeCallBack(int port, unsigned int type, ZelvoEncryptTypeCB function, void* user) {
  PortCall call(port);
  if (!call) return 0;
  if (IsSet(call, &PortCallbacks::display)) return call.Result(MP_E_ORDER);
  call.Record().Set(&PortCallbacks::encrypt_type, {function, user});
  return call.Do(MP_RegisterEncryptTypeCB, type, BridgeFor(function, EncryptTypeBridge),
                 static_cast<void*>(&call.Record()), 0);
}

int Zelvo_SetEncTypeChangeCallBack(int port, ZelvoEncTypeChangeCB function, void* user) {
  // Taking the function back also stops this bridge from updating last_width and last_height,
  // since the player is then given null.
  PortCall call(port);
  return call ? Register(call, &PortCallbacks::encoder_change, function, user, MP_RegisterVideoDimensionCB,
                         EncoderChangeBridge, 0)
              : 0;
}

int Zelvo_SetAdditionDataCallBack(int port, unsigned int type, ZelvoAdditionDataCB function, void* user) {
  constexpr uint32_t kTypes[] = {ZELVO_DATA_MOTION_STATISTICS,
                                 ZELVO_DATA_POSITION_TEXT,
                                 ZELVO_DATA_MOTION_POSITION,
                                 ZELVO_DATA_AUTOME,
                                 ZELVO_DATA_UAV,
                                 ZELVO_DATA_THERMAL,
                                 ZELVO_DATA_THERMAL_RAW};
  PortCall call(port);
  if (!call) return 0;
  // The listed types share one slot: the function registered last gets the data of each of them
  // that is registered, and tells them apart by the type in the record. ZELVO_DATA_OF_PICTURE has
  // a slot of its own, so its function can differ. Other types are refused before a slot is
  // touched.
  bool ordinary = std::find(std::begin(kTypes), std::end(kTypes), type) != std::end(kTypes);
  if (!ordinary && type != ZELVO_DATA_OF_PICTURE) return call.Result(MP_E_NOT_SUPPORTED);
  auto member = ordinary ? &PortCallbacks::addition_data : &PortCallbacks::addition_data_ex;
  auto bridge = ordinary ? AdditionDataBridge<&PortCallbacks::addition_data>
                         : AdditionDataBridge<&PortCallbacks::addition_data_ex>;
  call.Record().Set(member, {function, user});
  return call.Do(MP_RegisterAdditionDataCB, type, BridgeFor(function, bridge), static_cast<void*>(&call.Record()), 0);
}

int Zelvo_SetRunTimeInfoCallBackEx(int port, int type, ZelvoRunTimeInfoCB function, void* user) {
  PortCall call(port);
  if (!call) return 0;
  // There is one slot whatever the type, so a later registration replaces the function for earlier
  // types too. The type itself is not checked here but passed on to the player.
  call.Record().Set(&PortCallbacks::run_time_info, {function, user});
  return call.Do(MP_RegisterRunTimeInfoCBEx, type, BridgeFor(function, RunTimeInfoBridge),
                 static_cast<void*>(&call.Record()), 0);
}
