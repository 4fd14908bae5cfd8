/*
 * Stands in for the source, splitter, decoder and renderer with modules that log calls as text and
 * give preset answers. Each fake joins an interface with a Recorder: its methods pass their name
 * and the telling arguments to Note, which stores a line and looks up the answer. A test puts the
 * fakes into g_factories, drives the stage, and reads the log with Calls. Some methods also fill
 * output arguments with fixed values or keep what they were given.
 */
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

#include "common/Stages.h"

// Work modules that do nothing but write down how they were called. Derive from one to make it do more.

class Recorder {
 public:
  // What an operation answers; 0 unless set.
  std::map<std::string, uint32_t> answers;

  // All calls since the last time, as "Name argument argument".
  std::vector<std::string> Calls() {
    // The modules may be called from other threads than the one that reads the log.
    std::lock_guard lock(mutex_);
    // Takes the log and empties it under one lock, so no call is lost between the two or handed
    // out twice.
    return std::exchange(calls_, {});
  }

 protected:
  // Arguments are written with << and a space in front, so Note("SetSkipType", 2, 1) is kept as
  // "SetSkipType 2 1". The answer depends on the name alone and not on the arguments.
  template <class... Arguments>
  uint32_t Note(const char* name, Arguments... arguments) {
    std::ostringstream call;
    call << name;
    ((call << ' ' << arguments), ...);
    // The text is built before the lock is taken, to hold it briefly. The lock doesn't cover a
    // test that writes to answers, so they belong set before other threads make calls.
    std::lock_guard lock(mutex_);
    calls_.push_back(call.str());
    // Looks the name up without adding it, as operator[] would.
    const auto answer = answers.find(name);
    return answer == answers.end() ? 0 : answer->second;
  }

 private:
  std::mutex mutex_;
  std::vector<std::string> calls_;
};

// A source without data. Methods that should return a result through a pointer mostly leave it
// alone, so a caller sees its own value again even though the answer is 0.
struct FakeSource : ISource, Recorder {
  uint32_t OpenFile(const char* path, int* channels) override {
    *channels = 1;
    // One channel is reported even if the answer is set to an error.
    return Note("OpenFile", path);
  }
  uint32_t OpenStream(const _MP_STREAM_DATA_*, int* channels) override {
    *channels = 1;
    return Note("OpenStream");
  }
  uint32_t Close() override { return Note("Close"); }
  uint32_t OutputData(int) override { return Note("OutputData"); }
  // Reads the length, so the data must not be null. The bytes themselves aren't looked at.
  uint32_t InputData(const _MP_STREAM_DATA_* data, int) override { return Note("InputData", data->length); }
  uint32_t GetMediaInfo(_MP_MEDIA_INFO_* info) override {
    // Sets this one member and leaves the rest of the structure as the caller had it.
    info->system_format = system_format;
    return Note("GetMediaInfo");
  }
  uint32_t SetPosition(_MP_POS_TYPE_ type, _MP_POS_INFO_ position) override {
    // Logs the number whatever the type of position is.
    return Note("SetPosition", type, position.number);
  }
  uint32_t GetPosition(_MP_POS_TYPE_ type, _MP_POS_INFO_&) override { return Note("GetPosition", type); }
  uint32_t RegisterFileIndexCB(MP_FileIndexCB function, void*) override {
    // Callbacks are logged as 0 or 1, because an address would differ from run to run and couldn't
    // be compared.
    return Note("RegisterFileIndexCB", function != nullptr);
  }
  uint32_t SetBufferValue(_MP_BUFFER_ kind, uint32_t value) override { return Note("SetBufferValue", kind, value); }
  // Logs which buffer was asked for, but gives no value back.
  uint32_t GetBufferValue(_MP_BUFFER_ kind, uint32_t*) override { return Note("GetBufferValue", kind); }
  uint32_t ClearBuffer(int) override { return Note("ClearBuffer"); }
  uint32_t ResetSourceBufFlag(int) override { return Note("ResetSourceBufFlag"); }
  uint32_t RegisterSourceBufCB(uint32_t threshold, MP_SourceBufCB, void*) override {
    // Logs the threshold; the callback is dropped, so this source never calls it.
    return Note("RegisterSourceBufCB", threshold);
  }
  uint32_t ReadData(_MP_DATA_*, int) override { return Note("ReadData"); }
  uint32_t GetVideoResolution(uint32_t*, uint32_t*) override { return Note("GetVideoResolution"); }
  uint32_t ResetModual() override { return Note("ResetModual"); }
  uint32_t BackPlayReadData() override { return Note("BackPlayReadData"); }
  uint32_t GetFileIndexInfo(_MP_POS_TYPE_ type, uint32_t value, FILEINDEX_INFO*) override {
    return Note("GetFileIndexInfo", type, value);
  }
  uint32_t GetKeyFramePos(_MP_POS_TYPE_ type, uint32_t value, MP_FRAME_POS*) override {
    return Note("GetKeyFramePos", type, value);
  }
  uint32_t GetNextKeyFramePos(_MP_POS_TYPE_ type, uint32_t value, MP_FRAME_POS*) override {
    return Note("GetNextKeyFramePos", type, value);
  }
  uint32_t GetPreviousKeyFrameNum(uint32_t frame, uint32_t*) override { return Note("GetPreviousKeyFrameNum", frame); }
  // A plain query that isn't logged, like the two for file source and index below, so it doesn't
  // turn up between the calls that a test compares.
  int GetSmartH264orH265Flag() override { return 0; }
  uint32_t SendBigIFrame() override { return Note("SendBigIFrame"); }
  uint32_t RegisterRunTimeInfoCB(MP_RunTimeInfoCB, void*) override { return Note("RegisterRunTimeInfoCB"); }
  int IsFileSource() override { return is_file; }
  int HasFileIndex() override { return has_index; }
  uint32_t SetBackPlayStartFrame(_MP_POS_TYPE_ type, uint32_t value) override {
    return Note("SetBackPlayStartFrame", type, value);
  }

  // What the queries above and GetMediaInfo report. Set them before the stage asks; by default
  // this is a stream without an index and with format 0.
  bool is_file = false;
  bool has_index = false;
  uint32_t system_format = 0;
};

// A splitter that takes in data and produces no frames. To have frames reach the stage, a test
// derives from it and overrides SplitData.
struct FakeSplitter : ISplitter, Recorder {
  uint32_t SplitData(uint8_t*, uint32_t length, uint32_t* remaining) override {
    *remaining = 0;
    // With 0 bytes remaining, the caller is told that the whole input was used up.
    return Note("SplitData", length);
  }
  uint32_t SetSkipType(_MP_SKIP_TYPE_ type, int on) override { return Note("SetSkipType", type, on); }
  uint32_t ResetSplit() override { return Note("ResetSplit"); }
  uint32_t SetDcryptKey(_MP_DECRYPT_KEY_ key) override {
    // The length counts bits: 128 copies 16 bytes. The bytes are copied so that a test can look at
    // them after the caller's key is gone.
    decrypt_key.assign(key.key, key.key + key.length / 8);
    // The log has the length in bits, as it was given, and not the key.
    return Note("SetDcryptKey", key.type, key.length);
  }
  // Has a name of its own in the log, since both overloads are called SplitData. An answer for
  // "SplitData" therefore doesn't apply here.
  uint32_t SplitData(_MP_DATA_*, _MP_DATA_*) override { return Note("PullSplitData"); }
  uint32_t ResetModual() override { return Note("ResetModual"); }
  uint32_t ResetBaseTimeNum() override { return Note("ResetBaseTimeNum"); }
  uint32_t OutputFrameData() override { return Note("OutputFrameData"); }
  uint32_t RegisterDecryptCallBack(MP_WatermarkCB function, void*) override {
    // Shows whether a callback was set or taken away; it isn't kept.
    return Note("RegisterDecryptCallBack", function != nullptr);
  }
  uint32_t RegisterEncryptTypeCallBack(uint32_t type, MP_EncryptTypeCB, void*) override {
    return Note("RegisterEncryptTypeCallBack", type);
  }
  uint32_t OutPutLastFrame() override { return Note("OutPutLastFrame"); }
  uint32_t InputDataToList() override { return Note("InputDataToList"); }
  // The media information is ignored, and may be null here.
  uint32_t SetPreRecordFlag(int on, const _MP_MEDIA_INFO_*) override { return Note("SetPreRecordFlag", on); }
  uint32_t RegisterPreRecordCallBack(MP_PreRecordCB, void*, uint32_t start) override {
    return Note("RegisterPreRecordCallBack", start);
  }
  uint32_t RegisterAdditionDataCallBack(uint32_t type, MP_AdditionDataCB, void*) override {
    return Note("RegisterAdditionDataCallBack", type);
  }
  uint32_t SetAimFrameTime(uint32_t kind, uint32_t value, uint32_t extra) override {
    return Note("SetAimFrameTime", kind, value, extra);
  }
  uint32_t ResetSPFirstIFrameNum() override { return Note("ResetSPFirstIFrameNum"); }
  uint32_t SetRTPSessionInfo(const _RTP_SESSION_IF_* session, int flag, const _ZELVOSDK_VEK_MEDIAINFO_EX_*) override {
    // Reads the stream count, so the session must not be null. The media information is left out
    // of the log.
    return Note("SetRTPSessionInfo", session->stream_count, flag);
  }
  uint32_t GetChanIndex(uint32_t* index) override {
    *index = 0;
    // The index is 0 whatever the answer is.
    return Note("GetChanIndex");
  }
  uint32_t SetStreamMode(int mode) override { return Note("SetStreamMode", mode); }
  uint32_t RegisterRunTimeInfoCB(MP_RunTimeInfoCB, void*) override { return Note("RegisterRunTimeInfoCB"); }

  // The bytes of the last key, empty until one is set.
  std::vector<uint8_t> decrypt_key;
};

// A decoder that logs the length of its input and gives no picture. The decode callback isn't
// kept, so a test that needs pictures has to override RegisterDecodeCB as well as DecodeFrame.
struct FakeDecoder : IDecoder, Recorder {
  uint32_t DecodeFrame(uint8_t*, uint32_t length, void*) override { return Note("DecodeFrame", length); }
  uint32_t SetDecodeType(uint32_t word) override { return Note("SetDecodeType", word); }
  uint32_t RegisterDecodeCB(MP_DecodeCB, void*) override { return Note("RegisterDecodeCB"); }
  uint32_t ResetDecode() override { return Note("ResetDecode"); }
  // Named apart from the other overload, as in the splitter, so that the log and the answers can
  // tell pushing from pulling.
  uint32_t DecodeFrame(_MP_DATA_*, _MP_DATA_*) override { return Note("PullDecodeFrame"); }
  uint32_t SendOut() override { return Note("SendOut"); }
  uint32_t DecodeInputFrame(_MP_DATA_*) override { return Note("DecodeInputFrame"); }
  uint32_t DecodeOutputFrame(_MP_DATA_*) override { return Note("DecodeOutputFrame"); }
  uint32_t ResetModual() override { return Note("ResetModual"); }
  uint32_t SetAimFrameTime(uint32_t kind, uint32_t value, uint32_t extra) override {
    return Note("SetAimFrameTime", kind, value, extra);
  }
  uint32_t SetDecodeEngine(uint32_t engine) override { return Note("SetDecodeEngine", engine); }
  uint32_t ReturnSurface(void*) override { return Note("ReturnSurface"); }
  uint32_t ReturnSurfaceFlag(uint32_t flag) override { return Note("ReturnSurfaceFlag", flag); }
  uint32_t PushRemainData() override { return Note("PushRemainData"); }
  uint32_t SetPlaySpeed(int speed) override { return Note("SetPlaySpeed", speed); }
  // The window is logged as 1 or 0, for the same reason as the callbacks.
  uint32_t SetDecodeWindow(void* window) override { return Note("SetDecodeWindow", window != nullptr); }
  uint32_t StopFlag(int stop) override { return Note("StopFlag", stop); }
  // Reports an empty decoder, so a caller that waits for it to drain can go on at once.
  uint32_t GetDataInDecode(int* empty) override {
    *empty = 1;
    return Note("GetDataInDecode");
  }
  uint32_t RegisterRunTimeInfoCB(MP_RunTimeInfoCB, void*) override { return Note("RegisterRunTimeInfoCB"); }
  // Returns nothing, so an answer set for this name has no effect; the call is logged all the
  // same.
  void SetNeedIFrame(int need) override { Note("SetNeedIFrame", need); }
  // Leaves no trace in the log.
  void SetEyeDecodePc(IDecoder*) override {}
};

// A renderer that shows nothing. Of the callbacks it keeps the one for the frame rate, and the
// display and draw callbacks are dropped.
struct FakeRenderer : IRenderer, Recorder {
  uint32_t RegisterDisplayCB(MP_DisplayCB, void*, int region) override { return Note("RegisterDisplayCB", region); }
  // The last argument isn't logged.
  uint32_t RegisterDrawCB(MP_DrawCB, void*, int region, int) override { return Note("RegisterDrawCB", region); }
  uint32_t RegisterInnerFrameRateCB(InnerFrameRateCB function, void* user, int channel) override {
    // Kept together with its user pointer, so a test can call it as the real renderer would and
    // see how the stage reacts.
    frame_rate = function;
    frame_rate_user = user;
    return Note("RegisterInnerFrameRateCB", channel);
  }
  uint32_t SetVideoWindow(void* window, int region) override {
    return Note("SetVideoWindow", window != nullptr, region);
  }
  uint32_t SetDisplayRegion(const _MP_RECT_* rect, int region) override {
    // The right edge stands for the whole rectangle in the log. Null is allowed, and then -1 takes
    // its place so that the pointer isn't read.
    return Note("SetDisplayRegion", rect ? rect->right : -1, region);
  }
  uint32_t SetBufferValue(_MP_BUFFER_ kind, uint32_t value) override {
    return Note("SetBufferValue", static_cast<int>(kind), value);
  }
  uint32_t GetBufferValue(_MP_BUFFER_ kind, uint32_t*) override { return Note("GetBufferValue", kind); }
  uint32_t ClearBuffer(_MP_BUFFER_ kind) override { return Note("ClearBuffer", kind); }
  uint32_t RenderData(int value) override { return Note("RenderData", value); }
  uint32_t InputData(uint8_t*, uint32_t length, void*) override { return Note("InputData", length); }
  uint32_t InputPrivateData(uint8_t*, uint32_t length, PRIVATE_DIS* record) override {
    // The record is read and must not be null, while the data is represented by its length.
    return Note("InputPrivateData", length, record->type, record->kind, record->time_stamp);
  }
  uint32_t SetVolume(uint16_t volume) override { return Note("SetVolume", volume); }
  uint32_t ResetModual() override { return Note("ResetModual"); }
  uint32_t SetVideoEffect(_MP_VIDEO_EFFECT_ effect, int value, int region) override {
    return Note("SetVideoEffect", effect, value, region);
  }
  uint32_t PushRemainData() override { return Note("PushRemainData"); }
  uint32_t ThrowOneFrameData() override { return Note("ThrowOneFrameData"); }
  // Reports no filled node and one free one, so a caller finds room for the next frame and nothing
  // left to show.
  uint32_t GetNodeCount(uint32_t* filled, uint32_t* free) override {
    *filled = 0;
    *free = 1;
    return Note("GetNodeCount");
  }
  uint32_t SetNeedDisplay(int region, int on) override { return Note("SetNeedDisplay", region, on); }

  // Null until a stage registers the callback, so a test has to let that happen before it calls
  // this.
  InnerFrameRateCB frame_rate = nullptr;
  void* frame_rate_user = nullptr;
};

// What the stages' factories make. A test sets those that it needs; the others give no module.
struct FakeFactories {
  // An entry receives the stage that asks, which a derived fake can keep to pass data on to it.
  // The result is shared, so a test can return a module that it also holds, and read its log
  // afterwards.
  std::function<std::shared_ptr<ISource>(ISourceStage*)> file_source;
  std::function<std::shared_ptr<ISource>(ISourceStage*)> stream_source;
  std::function<std::shared_ptr<ISplitter>(ISplitterStage*, uint32_t system_format)> splitter;
  std::function<std::shared_ptr<IDecoder>(IDecoderStage*, uint32_t codec, uint32_t channel)> decoder;
  std::function<std::shared_ptr<IRenderer>(IRendererStage*, uint32_t kind, void* window)> renderer;
};
// One object for the whole test program, as the create functions are free functions and have no
// other way to reach a test's settings.
extern FakeFactories g_factories;
