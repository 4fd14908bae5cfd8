#pragma once

#include <cstdint>
#include <memory>

#include "common/MediaHeader.h"
#include "common/MediaTypes.h"

// The pipeline of a player: source, splitter, decoder and renderer stage, each with up to eight channels and
// a work module behind one of the interfaces below on each. Output pin i of a stage feeds input pin i of the
// next. A work module knows its own stage only as one of the I...Stage interfaces.
//
// Every operation answers 0 or one of the MP_E_ codes.

class CCycleBuf;
class CDataCtrl;

// The media type of what flows through a pin: MEDIA_SYSTEM_FORMAT behind a source, MEDIA_CODEC_ID behind a
// splitter, 1 sound or 3 video behind a decoder.
struct _PIN_PROP_ {
  uint32_t type = 0;
};
constexpr uint32_t kPinAudio = 1;
constexpr uint32_t kPinVideo = 3;

constexpr uint32_t kStageChannels = 8;
enum StageChannel : uint32_t { kChannelVideo = 0, kChannelAudio = 1, kChannelPrivate = 2, kChannelSubVideo = 3 };

class CBaseInput;
class CBaseOutput;

struct IModule {
  virtual ~IModule() = default;
  virtual CBaseInput* GetInput(int index) = 0;
  virtual CBaseOutput* GetOutput(int index) = 0;
  virtual uint32_t RenderOutput(CBaseOutput* pin) = 0;
  // Gives output pin index its media type and connects it to the next stage.
  virtual uint32_t ConnectPin(int index, const _PIN_PROP_* property) = 0;
  // Pushes through output pin index. info is a u32* for bytes not consumed behind a source, a frame record
  // behind a splitter, a RENDER_PARA, PRIVATE_DIS or _WAVE_INFO_TAG behind a decoder.
  virtual uint32_t DoOutput(int index, uint8_t* data, uint32_t length, void* info) = 0;
  virtual void SetNextModule(IModule* next) = 0;
};

struct ISourceStage : virtual IModule {
  virtual void* GetPlayHandle() = 0;
  virtual CCycleBuf* GetCycleBuf(uint32_t channel) = 0;
};

struct ISplitterStage : virtual IModule {
  virtual void* GetPlayHandle() = 0;
};

// In the run-time information of the decoder stage.
constexpr uint32_t kDecoderStage = 2;
constexpr uint32_t kReasonUndecodable = 1;
constexpr uint32_t kReasonNoMemory = 4;

struct IDecoderStage : virtual IModule {
  virtual void* GetPlayHandle() = 0;
  // Pictures are shown as they come.
  virtual bool IsLive() const { return false; }
  // Somebody sees the pictures that are shown.
  virtual bool HasViewer() const { return true; }
  // Moves the whole player to another decode engine (0 software, 1 hardware).
  virtual uint32_t SwitchDecodeEngine(uint32_t engine) = 0;
};

struct IRendererStage : virtual IModule {
  virtual void* GetPlayHandle() = 0;
  virtual uint32_t ReturnVsubSurfaceFlag(uint32_t flag) = 0;
  virtual uint32_t RenderData(int value, uint32_t channel) = 0;
  virtual uint32_t FPSChangeCB(uint32_t ms_per_frame) = 0;
};

// Gives bytes of a file or of pushed data to the splitter.
struct ISource {
  virtual ~ISource() = default;
  virtual uint32_t OpenFile(const char* path, int* channels) = 0;
  virtual uint32_t OpenStream(const _MP_STREAM_DATA_* header, int* channels) = 0;
  virtual uint32_t Close() = 0;
  virtual uint32_t OutputData(int channel) = 0;
  virtual uint32_t InputData(const _MP_STREAM_DATA_* data, int channel) = 0;
  virtual uint32_t GetMediaInfo(_MP_MEDIA_INFO_* info) = 0;
  virtual uint32_t SetPosition(_MP_POS_TYPE_ type, _MP_POS_INFO_ position) = 0;
  virtual uint32_t GetPosition(_MP_POS_TYPE_ type, _MP_POS_INFO_& position) = 0;
  virtual uint32_t RegisterFileIndexCB(MP_FileIndexCB function, void* user) = 0;
  virtual uint32_t SetBufferValue(_MP_BUFFER_ kind, uint32_t value) = 0;
  virtual uint32_t GetBufferValue(_MP_BUFFER_ kind, uint32_t* value) = 0;
  virtual uint32_t ClearBuffer(int channel) = 0;
  virtual uint32_t ResetSourceBufFlag(int channel) = 0;
  virtual uint32_t RegisterSourceBufCB(uint32_t threshold, MP_SourceBufCB function, void* user) = 0;
  virtual uint32_t ReadData(_MP_DATA_* data, int channel) = 0;
  virtual uint32_t GetVideoResolution(uint32_t* width, uint32_t* height) = 0;
  virtual uint32_t ResetModual() = 0;
  virtual uint32_t BackPlayReadData() = 0;
  virtual uint32_t GetFileIndexInfo(_MP_POS_TYPE_ type, uint32_t value, FILEINDEX_INFO* info) = 0;
  virtual uint32_t GetKeyFramePos(_MP_POS_TYPE_ type, uint32_t value, MP_FRAME_POS* position) = 0;
  virtual uint32_t GetNextKeyFramePos(_MP_POS_TYPE_ type, uint32_t value, MP_FRAME_POS* position) = 0;
  virtual uint32_t GetPreviousKeyFrameNum(uint32_t frame, uint32_t* key_frame) = 0;
  virtual int GetSmartH264orH265Flag() = 0;
  // Gives the splitter the key frame that the picture at the position refers to, where there is one.
  virtual uint32_t SendBigIFrame() = 0;
  virtual uint32_t RegisterRunTimeInfoCB(MP_RunTimeInfoCB function, void* user) = 0;
  virtual int IsFileSource() { return 0; }
  virtual int HasFileIndex() = 0;
  // As far as its index tells. Then a time names no place in the file.
  virtual bool IsClockSetBack() { return false; }
  // Between the places of two key frames, as far as its index tells.
  virtual bool MayHaveAnalysis(uint64_t /*begin*/, uint64_t /*end*/) { return true; }
  // False for streams whose pictures are told apart by their time stamps alone. With an index these can be numbered.
  virtual bool HasNumbers() { return true; }
  virtual uint32_t GetNumberAt(uint32_t /*time*/, uint32_t* /*number*/) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t GetTimeOf(uint32_t /*number*/, uint32_t* /*time*/) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t SetBackPlayStartFrame(_MP_POS_TYPE_ type, uint32_t value) = 0;
  virtual uint32_t GetRefValue(uint8_t*, uint32_t*) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t GetRefValueEx(uint8_t*, uint32_t*) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t SetRefValue(const uint8_t*, int) { return MP_E_NOT_SUPPORTED; }
};

constexpr uint32_t kReferenceOnly = 0xFFFFFFFE;

// What SetAimFrameTime of splitters and decoders is told: pictures are shown from the aim on, or in reverse play back
// from it.
enum AimKind : uint32_t { kFromAim = 2, kUpToAim = 4 };

// Cuts bytes into frames and pushes each with its record.
struct ISplitter {
  virtual ~ISplitter() = default;
  // The splitter of a file that it reads itself gets the path as data; *remaining says which frame: 0 the next
  // one, else the number of a video frame, the first being 1. For any other kReferenceOnly says there that the data
  // hold a key frame from elsewhere, which the next video frame refers to.
  virtual uint32_t SplitData(uint8_t* data, uint32_t length, uint32_t* remaining) = 0;
  virtual uint32_t SetSkipType(_MP_SKIP_TYPE_ type, int on) = 0;
  virtual uint32_t ResetSplit() = 0;
  virtual uint32_t SetDcryptKey(_MP_DECRYPT_KEY_ key) = 0;
  // Pull path: the next frame of in, with its record.
  virtual uint32_t SplitData(_MP_DATA_* in, _MP_DATA_* out) = 0;
  virtual uint32_t ResetModual() = 0;
  virtual uint32_t ResetBaseTimeNum() = 0;
  virtual uint32_t OutputFrameData() = 0;
  virtual uint32_t RegisterDecryptCallBack(MP_WatermarkCB function, void* user) = 0;
  virtual uint32_t RegisterEncryptTypeCallBack(uint32_t type, MP_EncryptTypeCB function, void* user) = 0;
  virtual uint32_t OutPutLastFrame() = 0;
  virtual uint32_t InputDataToList() = 0;
  virtual uint32_t SetPreRecordFlag(int on, const _MP_MEDIA_INFO_* info) = 0;
  virtual uint32_t RegisterPreRecordCallBack(MP_PreRecordCB function, void* user, uint32_t start) = 0;
  virtual uint32_t RegisterAdditionDataCallBack(uint32_t type, MP_AdditionDataCB function, void* user) = 0;
  virtual uint32_t SetAimFrameTime(uint32_t kind, uint32_t value, uint32_t extra) = 0;
  virtual uint32_t ResetSPFirstIFrameNum() = 0;
  virtual uint32_t SetRTPSessionInfo(const _RTP_SESSION_IF_* session, int flag,
                                     const _ZELVOSDK_VEK_MEDIAINFO_EX_* header) = 0;
  virtual uint32_t SR_SetConfig(int, void*) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t GetChanIndex(uint32_t* index) = 0;
  virtual uint32_t SetStreamMode(int mode) = 0;
  virtual uint32_t RegisterRunTimeInfoCB(MP_RunTimeInfoCB function, void* user) = 0;

  // After a reset of a file's splitter: about when the next picture is shown, ms. Clocks start over in long recordings.
  virtual void SetNextTime(uint32_t /*time*/) {}
  // Which decode channel the frame that the pull form of SplitData gave belongs to.
  virtual StageChannel PulledChannel() const { return kChannelVideo; }
  // And its codec, where that may differ from what the source says.
  virtual uint32_t PulledCodec() const { return kCodecNone; }
  // What turns the time stamps of the sound into those of its pictures, ms. Each count from their own first frame.
  virtual int32_t SoundStart() const { return 0; }
};

// What a channel is to decode, as MP_SetDecodeType takes it.
enum DecodeType : _MP_DECODE_TYPE_ {
  kTypeAll = 0,
  kTypeNothing = 1,
  kTypePictures = 2,  // all; what is said of pictures leaves the sound as it is
  kTypeNoPictures = 3,
  kTypeSound = 4,
  kTypeNoSound = 5,
  kTypeKeyFrames = 6,
  kTypeSkipOneB = 7,  // of frames that hold three pictures
  kTypeSkipTwoB = 8,
  // Switches, which leave it open which frames are decoded.
  kTypeKeyAfterFailure = 9,
  kTypeGoOnAfterFailure = 10,
  kTypeUnheard = 11,
  kTypeHeard = 12,
  kTypeWatermarks = 13,
  kTypeNoWatermarks = 14,
  // From here on, high speed leaves nothing more out.
  kTypeAllAtAnySpeed = 15,
  kTypeLayers1 = 16,
  kTypeLayers2 = 17,
  kTypeLayers3 = 18,
};

// At high speed only the key frames of large pictures are decoded.
constexpr bool OnlyKeysKeepUp(float speed, float frame_rate, uint64_t samples) {
  return speed > 4 && frame_rate > 10 && samples > 2000000;
}

// Of which the word is made that the channel's decoder gets.
enum DecodeBits : uint32_t {
  kDecodeVideo = 0x1,
  kDecodeSound = 0x2,
  kDecodeOnlyKeys = 0x4,
  kSkipOneB = 0x8,
  kSkipTwoB = 0x10,
  kKeyAfterFailure = 0x20,
  kAttachWatermark = 0x40,
  kNotRendered = 0x80,  // sound
  kAllAtAnySpeed = 0x100,
  kLayers1 = 0x200,
  kLayers2 = 0x400,
  kLayers3 = 0x800,
};

// Decodes frames and pushes pictures, sound or analysis data. What a decoder doesn't have answers as written here.
struct IDecoder {
  virtual ~IDecoder() = default;
  virtual uint32_t DecodeFrame(uint8_t* data, uint32_t length, void* record) = 0;
  virtual uint32_t SetDecodeType(uint32_t word) = 0;
  virtual uint32_t RegisterDecodeCB(MP_DecodeCB, void* /*user*/) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t ResetDecode() = 0;
  virtual uint32_t DecodeFrame(_MP_DATA_* /*in*/, _MP_DATA_* /*out*/) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t SendOut() { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t DecodeInputFrame(_MP_DATA_* /*in*/) { return MP_E_NOT_SUPPORTED; }
  // out->length 0xFFFFFFFF on entry: no more frames will come, and what was held back comes out earliest first.
  virtual uint32_t DecodeOutputFrame(_MP_DATA_* /*out*/) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t ResetModual() = 0;
  virtual uint32_t SetAimFrameTime(uint32_t /*kind*/, uint32_t /*value*/, uint32_t /*extra*/) {
    return MP_E_NOT_SUPPORTED;
  }
  virtual uint32_t SetDecodeEngine(uint32_t) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t ReturnSurface(void*) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t ReturnSurfaceFlag(uint32_t) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t PushRemainData() { return MP_E_NOT_SUPPORTED; }
  // No more frames come: hands on what is held, waiting for room as DecodeFrame does.
  virtual void Drain() {}
  virtual uint32_t SetPlaySpeed(int) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t SetDecodeWindow(void*) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t StopFlag(int /*stop*/) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t GetTimePerFrame(uint32_t*) { return MP_E_NOT_SUPPORTED; }
  // The longest that a picture has waited for its turn in the order of display, in ms of the stream's time.
  virtual uint32_t GetReorderDelay(uint32_t*) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t GetDataInDecode(int* /*empty*/) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t RegisterRunTimeInfoCB(MP_RunTimeInfoCB, void* /*user*/) { return MP_E_NOT_SUPPORTED; }
  virtual void SetNeedIFrame(int /*need*/) {}
  // The renderer may have room again.
  virtual void Wake() {}
  virtual void SetEyeDecodePc(IDecoder* /*partner*/) {}
  virtual uint32_t SR_SetConfig(int, void*) { return MP_E_NOT_SUPPORTED; }
};

// Shows pictures or plays sound. What a renderer doesn't have answers as written here.
struct IRenderer {
  virtual ~IRenderer() = default;
  virtual uint32_t RegisterDisplayCB(MP_DisplayCB, void*, int /*region*/) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t RegisterDisplayInnerCB(MP_DisplayInnerCB, void*, int /*region*/) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t RegisterWatermarkCB(MP_WatermarkCB, void*) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t RegisterDrawCB(MP_DrawCB, void*, int /*region*/, int /*channel*/) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t RegisterIVSDrawCB(MP_IVSDrawCB, void*, int /*region*/, int /*channel*/) {
    return MP_E_NOT_SUPPORTED;
  }
  // Told the frame interval in ms when it changes.
  using InnerFrameRateCB = uint32_t (*)(void* player, void* user, int channel, uint32_t ms);
  virtual uint32_t RegisterInnerFrameRateCB(InnerFrameRateCB, void*, int /*channel*/) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t SetVideoWindow(void* /*window*/, int /*region*/) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t SetDisplayRegion(const _MP_RECT_*, int /*region*/) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t SetDisplayRegionOnWnd(const _MP_RECT_*, int /*region*/) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t SetBufferValue(_MP_BUFFER_ kind, uint32_t value) = 0;
  virtual uint32_t GetBufferValue(_MP_BUFFER_ kind, uint32_t* value) = 0;
  virtual uint32_t ClearBuffer(_MP_BUFFER_ kind) = 0;
  virtual uint32_t GetStreamAdditionalInfo(uint32_t /*type*/, uint8_t*, uint32_t*) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t GetCurrentFrameInfo(_MP_FRAME_INFO_*) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t GetCurrentDataFrameInfo(_MP_FRAME_INFO_*) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t GetPictureData(_MP_PICDATA_INFO_*, int /*region*/) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t GetPictureFile(_MP_PICFILE_INFO_*, int /*region*/) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t RenderData(int value) = 0;
  virtual uint32_t InputData(uint8_t* data, uint32_t length, void* description) = 0;
  virtual uint32_t InputPrivateData(uint8_t*, uint32_t, PRIVATE_DIS*) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t Refresh(int /*region*/) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t DirectPlay(uint8_t* /*data*/, uint32_t, RENDER_PARA*) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t SetVolume(uint16_t) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t AdjustWaveAudio(long) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t GetVolume(uint16_t*) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t PauseSound(int) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t ClearHandNode() { return 0; }
  virtual uint32_t SetListDecodeEngine(uint32_t) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t ResetModual() = 0;
  virtual uint32_t GetVideoEffect(_MP_VIDEO_EFFECT_, int*, int /*region*/) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t SetVideoEffect(_MP_VIDEO_EFFECT_, int /*value*/, int /*region*/) { return MP_E_NOT_SUPPORTED; }
  // 1 a frame is due, 0 not yet, -1 a frame is due and the next one may be too.
  virtual uint32_t GetOneFrameNeedDisplay(long long* /*clock*/, uint32_t /*interval*/, int /*speed*/) {
    return MP_E_NOT_SUPPORTED;
  }
  virtual uint32_t SetDisplayFlag(int) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t RegisterVideoDimensionCB(MP_VideoDimensionCB, void*, int /*channel*/) { return MP_E_NOT_SUPPORTED; }
  // Whether the reverse-play queue is used; switching it off empties it.
  virtual uint32_t NotifyUseBacSample(int) { return 0; }
  virtual uint32_t PushRemainData() = 0;
  virtual uint32_t ThrowOneFrameData() = 0;
  // Drops the first ms of the next frame of sound, or all of a shorter one.
  virtual uint32_t ThrowSound(uint32_t /*ms*/) { return ThrowOneFrameData(); }
  // ms of sound that the device has taken and not yet played.
  virtual uint32_t GetSoundStock() { return 0; }
  virtual uint32_t GetNodeCount(uint32_t* filled, uint32_t* free) = 0;
  virtual uint32_t DisableDisplayWindow(uint32_t /*region*/) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t GetLastKeyTimeStamp(uint32_t*) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t GetOneFrameNeedDisplay() { return 0; }
  virtual uint32_t SetNeedDisplay(int /*region*/, int /*on*/) { return MP_E_NOT_SUPPORTED; }
  virtual int GetNeedDisplay() { return 1; }
  virtual uint32_t ResetFishEyeHardFlag() { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t SetRotateAngle(uint32_t /*region*/, uint32_t /*angle*/) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t FEC_Enable() { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t FEC_SetConfig(uint32_t) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t FEC_GetCurrentPTZPort(float /*x*/, float /*y*/, uint32_t*) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t FEC_SetCurrentPTZPort(uint32_t) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t FEC_SetPTZOutLineShowMode(tagFECShowMode) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t FEC_Disable() { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t FEC_GetPort(tagFECPlaceType, tagFECCorrectType, int*) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t FEC_DelPort(int) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t FEC_SetParam(int, tagFECParam*) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t FEC_GetParam(int, tagFECParam*) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t FEC_SetWnd(int, void*) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t FEC_SetCallBack(int, MP_FECDrawCB, void*) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t FEC_Scan(int, float /*step*/, float* /*x*/, float* /*y*/, tagFECPlaceType) {
    return MP_E_NOT_SUPPORTED;
  }
  virtual uint32_t GetFECCaptureData(uint32_t /*sub_port*/, uint32_t /*format*/, char* /*path*/, int /*quality*/) {
    return MP_E_NOT_SUPPORTED;
  }
  virtual uint32_t VIE_SetModuConfig(int /*modules*/, int /*on*/) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t VIE_SetRegion(int, _MP_RECT_*) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t VIE_GetModuConfig(int*) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t VIE_SetParaConfig(_ZELVO_VIE_DYNPARAM_*) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t VIE_GetParaConfig(_ZELVO_VIE_DYNPARAM_*) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t GetTimeStamp(uint32_t&) { return MP_E_NOT_SUPPORTED; }
  // When the next frame was pushed into the player.
  virtual uint32_t GetArrival(int64_t&) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t GetCurrentPlaySpeed(float&) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t GetSystemTime(_MP_SYSTEM_TIME_&) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t SetDisplayMode(int) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t SetMotionFlowType(uint32_t) { return MP_E_NOT_SUPPORTED; }
  // The frame-doubling queue and the display queue, shared so that a reset can't free them under the user.
  virtual uint32_t GetBackUpList(std::shared_ptr<CDataCtrl>*) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t GetDataList(std::shared_ptr<CDataCtrl>*) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t GetCropPictureData(_MP_PICTURE_, int /*quality*/, MP_CROP_PIC_INFO*) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t SetVideoEngine(_VIDEO_ENGINE_) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t SetAudioEngine(_AUDIO_ENGINE_) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t OpenSound() { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t CloseSound() { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t RenderPrivateData(uint32_t /*kind*/, int /*on*/) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t SetStreamMode(int) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t SetDecodeEngine(uint32_t) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t RegisterAdditionDataCB(uint32_t /*type*/, MP_AdditionDataCB, void*, int /*region*/,
                                          int /*channel*/) {
    return MP_E_NOT_SUPPORTED;
  }
  virtual uint32_t SyncToAudio(int) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t GetLastSurface(uint8_t**, uint8_t**) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t GetSubVSurface(uint8_t**) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t RenderPrivateDataEx(uint32_t /*kind*/, uint32_t /*sub_kind*/, int /*on*/) {
    return MP_E_NOT_SUPPORTED;
  }
  virtual uint32_t SetOverlayPriInfoFlag(uint32_t /*kind*/, int /*on*/) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t SR_SetConfig(int, void*) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t SR_Rotate(tagZELVOSRTransformParam*) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t SR_Capture(uint32_t, char*) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t GetNodeCountEx(uint32_t*, uint32_t*) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t RegisterRunTimeInfoCB(MP_RunTimeInfoCB, void*) { return MP_E_NOT_SUPPORTED; }
};

// The factories of the work modules; null for a kind that has none. When memory is short those of the sources give
// null, the others throw std::bad_alloc.
std::shared_ptr<ISource> CreateFileSource(ISourceStage* stage, uint32_t channel, int port);
std::shared_ptr<ISource> CreateStreamSource(ISourceStage* stage, uint32_t channel, int port);
std::shared_ptr<ISplitter> CreateSplitter(ISplitterStage* stage, uint32_t system_format, uint32_t channel, int port);
std::shared_ptr<IDecoder> CreateDecoder(IDecoderStage* stage, uint32_t codec, uint32_t channel, int port);
// kind: kPinVideo or kPinAudio; window is that of the first region in use.
std::shared_ptr<IRenderer> CreateRenderer(IRendererStage* stage, uint32_t kind, uint32_t channel, void* window,
                                          int port);
