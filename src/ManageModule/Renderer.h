/*
 * Defines the player's output stage and the settings it remembers for renderers that do not exist
 * yet. CRendererInput takes decoded data and asks its CRenderer for the renderer of the right kind
 * and channel. CRenderer keeps requests in RendererSettings, forwards them to the renderer of a
 * channel, or does both, depending on the setting. Regions number the windows of a video channel,
 * and channels separate pictures from sound.
 */
#pragma once

#include "src/ManageModule/BaseModule.h"

class CRenderer;

// Region numbers run from 0 to 3. Draw callbacks take a slot for each region, so raising this may
// need more callback slots.
constexpr uint32_t kDisplayRegions = 4;

// Holds what a renderer made later must be told. The values here are the initial ones;
// CRenderer::Close brings them back, except for the engines.
struct RendererSettings {
  // One past the highest effect number, because effects index the arrays directly. A new effect
  // needs its own entry in kNeutral.
  static constexpr uint32_t kEffects = MP_EFFECT_DISPLAY_FILTER_16 + 1;
  // Brightness to sharpen, picture size, and the three filters.
  static constexpr std::array<int, kEffects> kNeutral = {64, 64, 64, 64, 64, 1, 0, 0, 0};

  struct Region {
    // Null both before a window was set and after a null one was; region_in_use tells the two
    // apart.
    void* window = nullptr;
    std::array<int, kEffects> effect = kNeutral;
    int need_display = 0;
    bool has_part = false;  // shows a part of the picture
    // Counts only while has_part is true.
    _MP_RECT_ part = {};
  };
  struct Channel {
    std::array<Region, kDisplayRegions> region;
    _MP_BUFFER_ buffer_kind = 0xFFFFFFFF;
    // Belongs to the one kind in buffer_kind. A 0 would not be sent to a new renderer.
    uint32_t buffer_value = 6;
    int display_mode = 0;
  };

  std::array<Channel, kStageChannels> channel;
  // Shared by the channels and left set when a window becomes null; Close resets it. The lowest
  // marked region supplies the window that a video renderer is made with.
  std::array<bool, kDisplayRegions> region_in_use = {};
  uint16_t volume = 0x7FFF;
  // Between -100 and 100, as AdjustWaveAudio checks.
  long wave_adjustment = 0;
  int sync_to_audio = 1;
  // Sent to new renderers even while it is still -1.
  int stream_mode = -1;
  // With 1, effects, rotation and regions on the window are refused.
  uint32_t decode_engine = 0;
  _VIDEO_ENGINE_ video_engine = 3;
  _AUDIO_ENGINE_ audio_engine = 3;
  // Turned on by SetInnerFrameRateCB and by the making of a video renderer, after that renderer
  // was set up.
  bool follow_frame_rate = false;
};

class CRendererInput final : public CBaseInput {
 public:
  // The pin does not own the stage: it is a member of the stage and calls back into it for a
  // renderer.
  CRendererInput(CRenderer* owner, uint32_t index) : CBaseInput(index), owner_(owner) {}
  uint32_t InputData(uint8_t* data, uint32_t length, void* info) override;

 private:
  CRenderer* const owner_;
};

// The last stage. Channel 0 shows pictures, those of the second video stream too, channel 1 plays sound.
// A video renderer is made only once a window was set, if only the null one.
class CRenderer final : public CModuleStage<IRenderer, RendererSettings>, public IRendererStage {
 public:
  // player may be null; the calls that need it then answer with an error or a null handle.
  CRenderer(IPlayerServices* player, int port);
  ~CRenderer() override;

  // May make the renderer. Null means a kind other than audio or video, a channel out of range, no
  // window set for video, or a failed creation.
  ModulePtr GetProxy(uint32_t kind, uint32_t channel);
  uint32_t Close();

  // Windows and what they show
  uint32_t SetVideoWindow(void* window, uint32_t region, uint32_t channel);
  // A null rect shows the whole picture again. A rect that the module refuses leaves the kept part
  // unchanged.
  uint32_t SetDisplayRegion(const _MP_RECT_* rect, uint32_t region, uint32_t channel);
  uint32_t SetDisplayRegionOnWnd(const _MP_RECT_* rect, uint32_t region, uint32_t channel);
  uint32_t SetVideoEffect(_MP_VIDEO_EFFECT_ effect, int value, uint32_t region, uint32_t channel);
  uint32_t GetVideoEffect(_MP_VIDEO_EFFECT_ effect, int* value, uint32_t region, uint32_t channel);
  uint32_t SetNeedDisplay(uint32_t region, int on, uint32_t channel);
  int GetNeedDisplay(uint32_t channel);
  uint32_t SetDisplayFlag(int on);
  uint32_t SetRotateAngle(uint32_t region, uint32_t angle);
  // Refused with MP_E_ORDER once the video renderer exists.
  uint32_t SetVideoEngine(_VIDEO_ENGINE_ engine);
  uint32_t GetVideoEngine(_VIDEO_ENGINE_* engine);

  // Sound
  uint32_t SetAudioEngine(_AUDIO_ENGINE_ engine);
  uint32_t GetAudioEngine(_AUDIO_ENGINE_* engine);
  uint32_t SetVolume(uint16_t volume);
  uint32_t GetVolume(uint16_t* volume);
  uint32_t AdjustWaveAudio(long adjustment);
  uint32_t SetSoundMute(int mute);
  uint32_t OpenSound(uint32_t channel);
  uint32_t CloseSound(uint32_t channel);
  uint32_t SyncToAudio(int on);

  // Queues
  uint32_t SetBufferValue(_MP_BUFFER_ kind, uint32_t value, uint32_t channel);
  uint32_t GetBufferValue(_MP_BUFFER_ kind, uint32_t* value, uint32_t channel);
  uint32_t ClearBuffer(_MP_BUFFER_ kind, uint32_t channel);
  uint32_t GetNodeCount(uint32_t* filled, uint32_t* free, uint32_t channel);
  uint32_t GetNodeCountEx(uint32_t* filled, uint32_t* free, uint32_t channel);
  void ThrowOneFrameData(uint32_t channel);
  void ThrowSound(uint32_t ms);
  uint32_t GetSoundStock();
  uint32_t PushRemainData(uint32_t channel);
  uint32_t NotifyUseBacSample(int on);
  uint32_t GetBackUpList(std::shared_ptr<CDataCtrl>* list);
  uint32_t GetDataList(std::shared_ptr<CDataCtrl>* list);
  uint32_t SetMotionFlowType(uint32_t mode);

  // Showing frames
  uint32_t RenderData(int value, uint32_t channel) override;
  uint32_t Refresh(int region, uint32_t channel);
  uint32_t InputAnalysis(uint8_t* data, uint32_t length, uint32_t time_stamp, uint32_t channel);
  uint32_t InputData(uint8_t* data, uint32_t length, RENDER_PARA* description, uint32_t channel);
  uint32_t DirectPlay(uint8_t* data, uint32_t length, RENDER_PARA* description, uint32_t channel);
  uint32_t GetOneFrameNeedDisplay(uint32_t channel, long long* clock, uint32_t interval, int speed);
  uint32_t GetOneFrameNeedDisplay();
  uint32_t ClearHandNode(uint32_t channel);
  uint32_t ResetModule(uint32_t channel);
  uint32_t SetDisplayMode(int mode, uint32_t channel);
  uint32_t SetStreamMode(int mode);
  // Kept even when a renderer is running, as later calls for effects and rotation depend on it.
  uint32_t SetDecodeEngine(uint32_t engine);
  uint32_t SetListDecodeEngine(uint32_t engine, uint32_t channel);
  uint32_t GetLastSurface(uint8_t** surface, uint8_t** sub_surface);
  uint32_t GetSubVSurface(uint8_t** sub_surface);

  // The frame on screen
  uint32_t GetCurrentFrameInfo(_MP_FRAME_INFO_* info, uint32_t channel);
  uint32_t GetCurrentDataFrameInfo(_MP_FRAME_INFO_* info, uint32_t channel);
  uint32_t GetStreamAdditionalInfo(uint32_t type, uint8_t* buffer, uint32_t* size, uint32_t channel);
  uint32_t GetLastKeyTimeStamp(uint32_t* time_stamp, uint32_t channel);
  uint32_t GetTimeStamp(uint32_t& time_stamp, uint32_t channel);
  uint32_t GetArrival(int64_t& time, uint32_t channel);
  uint32_t GetCurrentFrameSpeed(float& speed, uint32_t channel);
  uint32_t GetSystemTime(_MP_SYSTEM_TIME_& time, uint32_t channel);
  uint32_t GetPictureData(_MP_PICDATA_INFO_* info, int region, uint32_t channel);
  uint32_t GetPictureFile(_MP_PICFILE_INFO_* info, int region, uint32_t channel);
  uint32_t GetCropPictureData(_MP_PICTURE_ format, int quality, MP_CROP_PIC_INFO* info);

  // Analysis data
  uint32_t RenderPrivateData(uint32_t kind, int on);
  uint32_t RenderPrivateDataEx(uint32_t kind, uint32_t sub_kind, int on);
  uint32_t SetOverlayPriInfoFlag(uint32_t kind, int on);

  // Fisheye views: 0x501 without a video renderer
  uint32_t FEC_Enable();
  uint32_t FEC_Disable();
  uint32_t FEC_SetConfig(uint32_t config);
  uint32_t FEC_GetCurrentPTZPort(float x, float y, uint32_t* sub_port);
  uint32_t FEC_SetCurrentPTZPort(uint32_t sub_port);
  uint32_t FEC_SetPTZOutLineShowMode(tagFECShowMode mode);
  uint32_t FEC_GetPort(tagFECPlaceType place, tagFECCorrectType correction, int* sub_port);
  uint32_t FEC_DelPort(int sub_port);
  uint32_t FEC_SetParam(int sub_port, tagFECParam* param);
  uint32_t FEC_GetParam(int sub_port, tagFECParam* param);
  uint32_t FEC_SetWnd(int sub_port, void* window);
  uint32_t FEC_SetCallBack(int sub_port, MP_FECDrawCB function, void* user);
  uint32_t FEC_Scan(int sub_port, float step, float* x, float* y, tagFECPlaceType place);
  uint32_t GetFECCaptureData(uint32_t sub_port, uint32_t format, char* path, int quality, uint32_t channel);
  uint32_t ResetFishEyeHardFlag();

  // Image enhancement
  uint32_t VIE_SetModuConfig(int modules, int on);
  uint32_t VIE_SetRegion(int region, _MP_RECT_* rect);
  uint32_t VIE_GetModuConfig(int* modules);
  uint32_t VIE_SetParaConfig(_ZELVO_VIE_DYNPARAM_* param);
  uint32_t VIE_GetParaConfig(_ZELVO_VIE_DYNPARAM_* param);

  // Render library
  uint32_t SR_SetConfig(int, void*) { return MP_E_NOT_SUPPORTED; }
  uint32_t SR_Rotate(tagZELVOSRTransformParam* param);
  uint32_t SR_Capture(uint32_t sub_port, char* path);

  // Callbacks
  uint32_t RegisterDisplayCB(MP_DisplayCB function, void* user, uint32_t region, uint32_t channel);
  uint32_t RegisterDisplayInnerCB(MP_DisplayInnerCB function, void* user, uint32_t region, uint32_t channel);
  uint32_t RegisterWatermarkCB(MP_WatermarkCB function, void* user, uint32_t channel);
  uint32_t RegisterDrawCB(MP_DrawCB function, void* user, uint32_t region, uint32_t channel);
  uint32_t RegisterIVSDrawCB(MP_IVSDrawCB function, void* user, uint32_t region, uint32_t channel);
  uint32_t RegisterVideoDimensionCB(MP_VideoDimensionCB function, void* user, uint32_t channel);
  uint32_t RegisterAdditionDataCB(uint32_t type, MP_AdditionDataCB function, void* user, uint32_t region,
                                  uint32_t channel);
  uint32_t RegisterRunTimeInfoCB(MP_RunTimeInfoCB function, void* user, uint32_t channel);
  // The player follows a frame interval that the renderer finds; number counts channels from 1.
  uint32_t SetInnerFrameRateCB(int number);
  uint32_t DisableInnerFrameRateCB(int);

  CBaseInput* GetInput(int index) override;
  // The stage ends the chain, so there is nothing to connect to.
  CBaseOutput* GetOutput(int) override { return nullptr; }
  void* GetPlayHandle() override { return player_ ? player_->GetPlayHandle() : nullptr; }
  uint32_t ReturnVsubSurfaceFlag(uint32_t flag) override;
  uint32_t FPSChangeCB(uint32_t ms_per_frame) override;

 private:
  // Makes the video renderer, without a window, when there is none yet.
  void EnsureVideo();
  bool DecodesInHardware() const;
  // Gives null until some region is marked in region_in_use.
  ModulePtr ObtainVideo(uint32_t channel);
  // Needs no window, so sound can start before a picture is shown.
  ModulePtr ObtainAudio(uint32_t channel);

  // Not owned: the stage calls it but does not delete it.
  IPlayerServices* const player_;
  const int port_;
  Pins<CRendererInput> inputs_;
};
