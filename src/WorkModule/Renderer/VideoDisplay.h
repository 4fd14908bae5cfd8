#pragma once

#include <array>
#include <deque>
#include <memory>
#include <optional>
#include <vector>

#include "ZR_CrossPlatformLib/GrowingBuffer.h"
#include "common/IntelInfo.h"
#include "common/Stages.h"
#include "src/ToolModule/DataCtrl.h"
#include "src/WorkModule/Renderer/DueCheck.h"
#include "src/WorkModule/Renderer/FisheyeViews.h"
#include "src/WorkModule/Renderer/IDisplay.h"
#include "src/WorkModule/Renderer/ImageEnhancer.h"

// Shows the pictures of a video channel: queues them, tells when the next one is due, and draws it in up to four
// windows with the analysis data that belongs to it.
//
// Three threads meet here. The one that decodes puts pictures and data into the queues, the display thread takes
// pictures out and draws them, the application changes settings and takes snapshots. The picture on screen and the
// first one in the queue change only under the render lock, which is held while a picture is drawn; everything
// else is guarded by the main lock, held only for a moment. So neither decoding nor a snapshot waits for the
// screen.
class CVideoDisplay final : public IRenderer {
 public:
  static constexpr uint32_t kWindows = 4;
  using DisplayFactory = std::unique_ptr<IDisplay> (*)(int port);

  CVideoDisplay(IRendererStage* stage, void* window, int port, DisplayFactory make_display = CreateDisplay);
  ~CVideoDisplay() override;

  // Life and queues
  uint32_t ResetModual() override;
  uint32_t SetBufferValue(_MP_BUFFER_ kind, uint32_t value) override;
  uint32_t GetBufferValue(_MP_BUFFER_ kind, uint32_t* value) override;
  uint32_t ClearBuffer(_MP_BUFFER_ kind) override;
  uint32_t GetNodeCount(uint32_t* filled, uint32_t* free) override;
  uint32_t GetNodeCountEx(uint32_t* filled, uint32_t* free) override;
  uint32_t GetBackUpList(std::shared_ptr<CDataCtrl>* list) override;
  uint32_t GetDataList(std::shared_ptr<CDataCtrl>* list) override;
  uint32_t SetVideoEngine(_VIDEO_ENGINE_ engine) override;
  uint32_t SetDecodeEngine(uint32_t engine) override;
  uint32_t SetListDecodeEngine(uint32_t engine) override;
  uint32_t SetStreamMode(int mode) override;
  uint32_t SetDisplayFlag(int on) override;
  uint32_t SetNeedDisplay(int region, int on) override;
  int GetNeedDisplay() override;
  uint32_t DisableDisplayWindow(uint32_t region) override;

  // Frames in
  uint32_t InputData(uint8_t* data, uint32_t length, void* description) override;
  uint32_t DirectPlay(uint8_t* data, uint32_t length, RENDER_PARA* description) override;
  uint32_t ClearHandNode() override;
  uint32_t NotifyUseBacSample(int on) override;
  uint32_t PushRemainData() override;
  uint32_t SetMotionFlowType(uint32_t mode) override;

  // Frames out
  uint32_t GetOneFrameNeedDisplay(long long* clock, uint32_t interval, int speed) override;
  uint32_t GetOneFrameNeedDisplay() override;
  uint32_t RenderData(int region) override;
  uint32_t Refresh(int region) override;
  uint32_t ThrowOneFrameData() override;

  // The frame on screen
  uint32_t GetTimeStamp(uint32_t& time_stamp) override;
  uint32_t GetArrival(int64_t& time) override;
  uint32_t GetCurrentPlaySpeed(float& speed) override;
  uint32_t GetSystemTime(_MP_SYSTEM_TIME_& time) override;
  uint32_t GetLastKeyTimeStamp(uint32_t* time_stamp) override;
  uint32_t GetCurrentFrameInfo(_MP_FRAME_INFO_* info) override;
  uint32_t GetCurrentDataFrameInfo(_MP_FRAME_INFO_* info) override;
  uint32_t GetStreamAdditionalInfo(uint32_t type, uint8_t* buffer, uint32_t* length) override;
  uint32_t GetLastSurface(uint8_t** surface, uint8_t** sub_surface) override;
  uint32_t GetSubVSurface(uint8_t** sub_surface) override;

  // Analysis data
  uint32_t InputPrivateData(uint8_t* data, uint32_t length, PRIVATE_DIS* info) override;
  uint32_t RenderPrivateData(uint32_t kind, int on) override;
  uint32_t RenderPrivateDataEx(uint32_t kind, uint32_t sub_kind, int on) override;
  uint32_t SetOverlayPriInfoFlag(uint32_t kind, int on) override;

  // Snapshots
  uint32_t GetPictureData(_MP_PICDATA_INFO_* info, int region) override;
  uint32_t GetPictureFile(_MP_PICFILE_INFO_* info, int region) override;
  uint32_t GetCropPictureData(_MP_PICTURE_ format, int quality, MP_CROP_PIC_INFO* info) override;
  uint32_t SR_Capture(uint32_t kind, char* path) override;

  // Windows
  uint32_t SetVideoWindow(void* window, int region) override;
  uint32_t SetDisplayRegion(const _MP_RECT_* rect, int region) override;
  uint32_t SetDisplayRegionOnWnd(const _MP_RECT_* rect, int region) override;
  uint32_t SetRotateAngle(uint32_t region, uint32_t angle) override;
  uint32_t SR_Rotate(tagZELVOSRTransformParam* transform) override;
  uint32_t SetVideoEffect(_MP_VIDEO_EFFECT_ effect, int value, int region) override;
  uint32_t GetVideoEffect(_MP_VIDEO_EFFECT_ effect, int* value, int region) override;

  // Fisheye views; not for pictures that the hardware decodes
  uint32_t FEC_Enable() override;
  uint32_t FEC_SetConfig(uint32_t) override { return MP_OK; }
  uint32_t FEC_GetCurrentPTZPort(float x, float y, uint32_t* port) override;
  uint32_t FEC_SetCurrentPTZPort(uint32_t port) override;
  uint32_t FEC_SetPTZOutLineShowMode(tagFECShowMode mode) override;
  uint32_t FEC_Disable() override;
  uint32_t FEC_GetPort(tagFECPlaceType place, tagFECCorrectType correction, int* port) override;
  uint32_t FEC_DelPort(int port) override;
  uint32_t FEC_SetParam(int port, tagFECParam* param) override;
  uint32_t FEC_GetParam(int port, tagFECParam* param) override;
  uint32_t FEC_SetWnd(int port, void* window) override;
  uint32_t FEC_SetCallBack(int port, MP_FECDrawCB function, void* user) override;
  uint32_t FEC_Scan(int port, float step, float* x, float* y, tagFECPlaceType place) override;
  uint32_t GetFECCaptureData(uint32_t port, uint32_t format, char* path, int quality) override;
  uint32_t ResetFishEyeHardFlag() override;

  // Image enhancement; not for pictures that the hardware decodes
  uint32_t VIE_SetModuConfig(int modules, int on) override;
  uint32_t VIE_GetModuConfig(int* modules) override;
  uint32_t VIE_SetRegion(int region, _MP_RECT_* rect) override;
  uint32_t VIE_SetParaConfig(_ZELVO_VIE_DYNPARAM_* param) override;
  uint32_t VIE_GetParaConfig(_ZELVO_VIE_DYNPARAM_* param) override;

  // Callbacks; a null function removes one
  uint32_t RegisterDisplayCB(MP_DisplayCB function, void* user, int region) override;
  uint32_t RegisterDisplayInnerCB(MP_DisplayInnerCB function, void* user, int region) override;
  uint32_t RegisterWatermarkCB(MP_WatermarkCB function, void* user) override;
  uint32_t RegisterDrawCB(MP_DrawCB function, void* user, int region, int channel) override;
  uint32_t RegisterIVSDrawCB(MP_IVSDrawCB function, void* user, int region, int channel) override;
  uint32_t RegisterInnerFrameRateCB(InnerFrameRateCB function, void* user, int channel) override;
  uint32_t RegisterVideoDimensionCB(MP_VideoDimensionCB function, void* user, int channel) override;
  uint32_t RegisterAdditionDataCB(uint32_t type, MP_AdditionDataCB function, void* user, int region,
                                  int channel) override;
  uint32_t RegisterRunTimeInfoCB(MP_RunTimeInfoCB function, void* user) override;

 private:
  template <class Function>
  struct Callback {
    Function function = nullptr;
    void* user = nullptr;
    int argument = 0;
  };

  // What is done to a picture before a window shows it.
  struct Look {
    static constexpr float kNeutral = 0.5f;
    float brightness = kNeutral;
    float contrast = kNeutral;
    float hue = kNeutral;
    float saturation = kNeutral;
    uint32_t sharpen = 0;
    uint32_t full_range = 0;

    bool operator==(const Look&) const = default;
    bool HasColour() const {
      return brightness != kNeutral || contrast != kNeutral || hue != kNeutral || saturation != kNeutral;
    }
    bool IsPlain() const { return !HasColour() && sharpen == 0 && full_range == 0; }
  };

  // Who decodes.
  enum Engine : uint32_t { kSoftware, kHardware };

  static constexpr uint32_t kNoAngle = 0xFFFFFFFF;
  struct WindowCallbacks {
    Callback<MP_DisplayCB> display;
    Callback<MP_DisplayInnerCB> display_inner;
    Callback<MP_DrawCB> draw;
    Callback<MP_IVSDrawCB> ivs_draw;
    Callback<MP_AdditionDataCB> addition_data;
  };
  struct Window {
    // Shared: who draws keeps a display that is being replaced.
    std::shared_ptr<IDisplay> display;
    void* handle = nullptr;
    int need_display = 0;
    _MP_RECT_ part = {};
    std::optional<_MP_RECT_> next_part;  // chosen before the first picture told its size
    uint32_t angle = kNoAngle;
    Look look;
    WindowCallbacks callback;
  };

  enum VIDEO_DATA_TYPE : uint32_t { kMain, kPrivate, kReverse, kBackUp, kSubStream, kQueues };

  // Life and queues
  uint32_t CreateQueue(VIDEO_DATA_TYPE kind, uint32_t frame_size);
  uint32_t InitProcessList(uint32_t frame_size);
  uint32_t InitDisplay(uint32_t region);
  void PrepareDisplay(uint32_t region, IDisplay& display);
  void ReportNoMemory();

  // Frames in; all under the main lock
  uint32_t QueuePicture(uint8_t* data, uint32_t length, RENDER_PARA frame);
  uint32_t QueueSubStream(uint8_t* data, uint32_t length, const RENDER_PARA& frame);
  DATA_NODE* GetSpareNode(const RENDER_PARA& frame, CDataCtrl** queue);
  bool PrepareReverse(const RENDER_PARA& frame);
  void MoveReversed();
  uint32_t DrainBackUp();
  void RefillMain();
  uint32_t FillupDataNode(DATA_NODE& node, uint8_t* data, uint32_t length, const RENDER_PARA& frame);
  void AttachSubStream(DATA_NODE& node);

  // Frames out; all under the render lock
  void MakeDisplay(uint32_t region);
  uint32_t Draw(uint32_t region);
  void DrawInWindows(DATA_NODE& node, uint32_t first, uint32_t last, bool again);
  void ShowFisheye(const DATA_NODE& node);
  const uint8_t* Adjust(const uint8_t* picture, uint32_t width, uint32_t height, const Look& look);
  void RaiseDisplayCallbacks(const DATA_NODE& node);
  void RaiseWatermark(const DATA_NODE& node);
  void FollowFrameRate(const RENDER_PARA& frame);
  bool FollowSize(const RENDER_PARA& frame);

  // Analysis data
  static _INTEL_INFO* RecordOf(DATA_NODE& picture);
  static bool AddPrivateData(DATA_NODE& picture, const uint8_t* record, uint32_t sections);
  void PassOnAnalysis(const uint8_t* record);
  void ForgetRules();
  DATA_NODE* FindPicture(uint32_t time_stamp);
  uint32_t AttachPrivateData(DATA_NODE& picture, uint32_t most_late);
  uint32_t KeepPrivateData(const uint8_t* data, uint32_t time_stamp);
  uint32_t KeepWatermark(const uint8_t* data, uint32_t length, uint32_t time_stamp);
  bool AttachWatermark(DATA_NODE& picture);
  void TellDisplays(const uint8_t* data, uint32_t length, uint32_t time_stamp);
  void RaiseAlarms(DATA_NODE& picture);

  uint32_t CopyPicture(ZR_AlignedPtr<uint8_t>* picture, RENDER_PARA* frame);
  bool SetPart(Window& window, const _MP_RECT_& rect);
  _MP_RECT_ Turn(const _MP_RECT_& rect, uint32_t angle) const;
  bool IsHardware();
  void* Player() const { return stage_ ? stage_->GetPlayHandle() : nullptr; }
  template <class Function>
  Callback<Function> Get(const Callback<Function>& callback) {
    CMPLock lock(main_mutex_);
    return callback;
  }

  IRendererStage* const stage_;
  const int port_;
  const DisplayFactory make_display_;

  // In this order.
  CMPMutex render_mutex_;
  CMPMutex main_mutex_;

  FisheyeViews fisheye_;  // with a lock of its own, a leaf
  ImageEnhancer enhancer_;

  // Under the render lock
  bool drawing_ = false;  // also seen by callbacks, which can't have another picture drawn meanwhile
  GrowingBuffer adjusted_;
  uint32_t told_interval_ = 0;

  // Under the main lock
  std::array<Window, kWindows> windows_;
  std::array<std::shared_ptr<CDataCtrl>, kQueues> queues_;
  DueCheck due_;
  uint32_t buffer_value_ = 6;
  _VIDEO_ENGINE_ video_engine_ = 3;
  int stream_mode_ = -1;
  uint32_t decode_engine_ = 0;
  uint32_t motion_flow_ = 0;
  uint32_t opengl_layer_ = 0;
  uint32_t frame_interval_ = 0;  // ms, of the picture that came last
  bool remake_hardware_display_ = true;

  struct Reverse {
    bool on = false;
    uint32_t gathered_to = 0;  // time of the picture that came last
    uint32_t skip_shift = 0;   // of 2^n frames one is kept
    uint32_t offered = 0;      // pictures of the group so far; not every file numbers them
    uint32_t width = 0;
    uint32_t height = 0;

    bool LeavesOut() { return on && (offered++ & ((1u << skip_shift) - 1)) != 0; }
  } reverse_;

  uint32_t last_width_ = 0;
  uint32_t last_height_ = 0;
  uint32_t last_key_time_ = 0xFFFFFFFF;
  uint8_t* last_surface_ = nullptr;
  uint8_t* last_sub_surface_ = nullptr;
  // What the decoder must hear about its last surface of the second stream: 0 kept, 1 take it back.
  std::optional<uint32_t> sub_surface_answer_;

  // Which analysis data is drawn, for displays that are made later
  struct Overlay {
    uint32_t kinds = 3;
    uint32_t sub_kinds16 = 15;
    uint32_t sub_kinds32 = 0;
    bool may16 = false;
    bool may32 = false;
  } overlay_;

  // Alarms that the application hasn't been told yet.
  struct Event {
    uint32_t time_stamp;
    IntelEvent event;
    bool is_due = false;  // waits for a picture whose record has room
  };
  std::deque<Event> events_;
  std::optional<uint32_t> sought_;  // the time of a picture that was sought and comes next

  // Those that came in frames of their own, ahead of their pictures.
  struct Watermark {
    uint32_t time_stamp;
    std::vector<uint8_t> data;
  };
  std::deque<Watermark> watermarks_;

  Callback<MP_WatermarkCB> watermark_;
  Callback<InnerFrameRateCB> frame_rate_;
  Callback<MP_VideoDimensionCB> dimension_;
  Callback<MP_RunTimeInfoCB> run_time_info_;
};
