#pragma once

#include <array>
#include <atomic>
#include <memory>

#include "ZR_CrossPlatformLib/ZR_Thread.h"
#include "common/IntelInfo.h"
#include "common/Stages.h"
#include "render/GR_Fisheye.h"

// The fisheye functions of the library that draws. It is loaded with the first use and never let go: threads of the
// graphics driver may outlive any player.
struct FisheyeLibrary {
  decltype(&::GR_CreateHandle) GR_CreateHandle;
  decltype(&::GR_DestroyHandle) GR_DestroyHandle;
  decltype(&::GR_Init) GR_Init;
  decltype(&::GR_SetConfig) GR_SetConfig;
  decltype(&::GR_UpdateFrameData) GR_UpdateFrameData;
  decltype(&::GR_AddSubPort) GR_AddSubPort;
  decltype(&::GR_AddSubPortEx) GR_AddSubPortEx;
  decltype(&::GR_DelSubPort) GR_DelSubPort;
  decltype(&::GR_Display) GR_Display;
  decltype(&::GR_SetDisplayRect) GR_SetDisplayRect;
  decltype(&::GR_SetCallBack) GR_SetCallBack;
  decltype(&::GR_FEC_UpDatePTZPosition) GR_FEC_UpDatePTZPosition;
  decltype(&::GR_FEC_UpDateRangeParam) GR_FEC_UpDateRangeParam;
  decltype(&::GR_FEC_UpDateWideScanAngle) GR_FEC_UpDateWideScanAngle;
  decltype(&::GR_FEC_UpDateCircyeParam) GR_FEC_UpDateCircyeParam;
  decltype(&::GR_FEC_UpDatePTZandRangeParam) GR_FEC_UpDatePTZandRangeParam;
  decltype(&::GR_GetRangePoints) GR_GetRangePoints;
  decltype(&::GR_SetRangePoints) GR_SetRangePoints;
  decltype(&::GR_GetCurrentPTZPort) GR_GetCurrentPTZPort;
  decltype(&::GR_SetCurrentPTZPort) GR_SetCurrentPTZPort;
  decltype(&::GR_SetPTZOutLineShowMode) GR_SetPTZOutLineShowMode;
  decltype(&::GR_SetCurrentPTZColor) GR_SetCurrentPTZColor;

  // Null when the library isn't there or lacks a function.
  static const FisheyeLibrary* Get();

 private:
  bool Load();
};

enum FisheyeResult : uint32_t {
  kFisheyeOff = 0x501,  // or the library is missing
  kFisheyeNotOpen = 0x502,
  kFisheyeNoFreeView = 0x504,
  kFisheyeNoSuchView = 0x505,
  kFisheyeFailed = 0x507,
  kFisheyeCircle = 0x508,
  kFisheyeNotForThisView = 0x509,
  kFisheyeNullPointer = 0x511,
  kFisheyeViewNumber = 0x512,
  kFisheyeZoom = 0x513,
  kFisheyeTooManyPlayers = 0x514,
  kFisheyeOnAlready = 0x515,  // or the hardware decodes
  kFisheyeType = 0x516,
  kFisheyeOtherPlace = 0x517,
};

// Up to 31 views of one player's fisheye picture, each in a window of its own. The library draws views of one handle
// alike, so they are spread over four by what they show. Answers 0, a FisheyeResult or one of the MP_E_ codes.
//
// The lock is never held while a view is drawn, since the application's callback runs then. So only what draws, Show
// and FEC_SetParam, may wait for a callback.
class FisheyeViews {
 public:
  using Loader = const FisheyeLibrary* (*)();
  explicit FisheyeViews(Loader load = FisheyeLibrary::Get) : load_(load) {}
  ~FisheyeViews() { FEC_Disable(); }
  FisheyeViews(const FisheyeViews&) = delete;
  FisheyeViews& operator=(const FisheyeViews&) = delete;

  // engine: 1 to 3, how pictures are drawn. layer: 1 when the application asked for a layer of its own. At most four
  // players at a time.
  uint32_t FEC_Enable(uint32_t engine, uint32_t layer = 0);
  uint32_t FEC_Disable();
  bool IsOn() const { return is_on_; }

  uint32_t FEC_GetPort(tagFECPlaceType place, tagFECCorrectType correction, int* port);
  uint32_t FEC_DelPort(int port);
  uint32_t FEC_SetParam(int port, const tagFECParam* param);
  uint32_t FEC_GetParam(int port, tagFECParam* param);
  uint32_t FEC_SetWnd(int port, void* window);
  uint32_t FEC_SetCallBack(int port, MP_FECDrawCB function, void* user);
  // The next position of a view that looks round by itself.
  uint32_t FEC_Scan(int port, float step, float* x, float* y);
  uint32_t FEC_GetCurrentPTZPort(float x, float y, uint32_t* port);
  uint32_t FEC_SetCurrentPTZPort(uint32_t port);
  uint32_t FEC_SetPTZOutLineShowMode(tagFECShowMode mode);
  uint32_t GetFECCaptureData(uint32_t port, uint32_t format);
  uint32_t ResetFishEyeHardFlag();

  // Draws all views of a picture.
  void Show(const uint8_t* picture, uint32_t width, uint32_t height, Colours colours = {});
  // The circle that came with the stream; one that the application set goes before it.
  uint32_t ProcessFishEyeInfo(const IntelCircle& data);
  // For the next recording.
  void Reset();

 private:
  static constexpr uint32_t kViews = 32;  // 0 isn't used
  static constexpr float kNotScanning = 100;

  struct View {
    bool open = false;
    void* window = nullptr;
    uint32_t place = 0;
    uint32_t correction = 0;
    int effect = 0;
    float x = 0;
    float y = 0;
    float zoom = 0;
    float angle = 0;
    std::array<uint8_t, 4> colour = {};
    uintptr_t range[2] = {};
    float scan = kNotScanning;
    bool scan_back = false;
    MP_FECDrawCB callback = nullptr;
    void* user = nullptr;

    bool IsPtz() const { return effect >= 1 && effect <= 3; }
  };

  // The library's handles. Whoever draws keeps them while the views are switched off.
  struct Handles {
    explicit Handles(const FisheyeLibrary& from) : library(from) {}
    ~Handles();
    Handles(const Handles&) = delete;
    Handles& operator=(const Handles&) = delete;
    void* Of(const View& view) const;
    void Draw(uint32_t port, const View& view) const;

    const FisheyeLibrary& library;
    std::array<void*, 4> handle = {};
  };

  static bool IsViewNumber(int port) { return port >= 1 && port < static_cast<int>(kViews); }
  View* Find(int port, uint32_t* result);
  void* HandleOf(const View& view) const;
  uint32_t UpdateView(int port, View* view, const tagFECParam& param);
  uint32_t SetColour(int port, View* view, const uint8_t (&colour)[4]);
  void Outline(const View& on);
  static void OnDraw(void* user, uint32_t port, uint32_t reserved, void* context, uint32_t width, uint32_t height);

  const Loader load_;
  std::atomic<bool> is_on_ = false;
  CMPMutex mutex_;
  const FisheyeLibrary* library_ = nullptr;  // while on, as are the handles
  std::shared_ptr<const Handles> handles_;
  std::array<View, kViews> views_;
  IntelCircle circle_ = {};
  bool circle_chosen_ = false;
  bool marks_positions_ = false;
};
