/*
 * Declares the display that draws in a window, and the state that its threads share. Calls that
 * touch the window or the picture take display_mutex_, changes of the renderer and the callbacks
 * also or only settings_mutex_, and plain switches are atomics that DisplayFrameEx and the
 * callback read as they go. overlay_ guards itself, so alarms can be raised without waiting for a
 * picture to be drawn.
 */
#pragma once

#include <atomic>
#include <memory>
#include <mutex>

#include "ZR_CrossPlatformLib/GrowingBuffer.h"
#include "src/ToolModule/ImageProcess.h"
#include "src/WorkModule/Renderer/GlyrendLibrary.h"
#include "src/WorkModule/Renderer/IDisplay.h"
#include "src/WorkModule/Renderer/Overlay.h"

// Draws pictures in the application's window, with what analysing cameras found on top.
class COpenGLDisplay final : public IDisplay {
 public:
  // The renderer holds a pointer to this object for its callback, so it has to go before the
  // members do.
  ~COpenGLDisplay() override { ReleaseDisplay(); }

  uint32_t InitDisplay(void* window, int engine) override;
  uint32_t ReleaseDisplay() override;
  uint32_t DisplayFrame(DATA_NODE* node, const _MP_RECT_* part) override;
  uint32_t DisplayFrameEx(DATA_NODE* node, const uint8_t* picture, const _MP_RECT_* part) override;
  uint32_t SetVideoEffect(_MP_VIDEO_EFFECT_ effect, int value) override;
  uint32_t RegisterDrawCB(MP_DrawCB function, void* user, int region, int channel) override;
  uint32_t RegisterIVSDrawCB(MP_IVSDrawCB function, void* user, int region, int channel) override;
  uint32_t SetRotateAngle(uint32_t angle) override;
  uint32_t RenderPrivateData(uint32_t kinds, int on) override;
  uint32_t EnableIVS() override;
  uint32_t DisableIVS() override;
  uint32_t UpdatePrivateData(const uint8_t* data, uint32_t length, uint32_t time_stamp) override;
  uint32_t SetOpenGLLayer(uint32_t value) override;
  void RaiseAlarm(const IntelEvent& event, uint32_t time_stamp) override { overlay_.RaiseAlarm(event, time_stamp); }
  void GoTo(uint32_t time_stamp) override { overlay_.GoTo(time_stamp); }
  void CopyAlarms(IDisplay& from) override;

 private:
  // A view of samples held elsewhere: the caller's, or those in one of the buffers below. The
  // steps redirect it to their results.
  struct Picture {
    const uint8_t* data;
    uint32_t width;
    uint32_t height;
  };
  struct Callbacks {
    MP_DrawCB draw = nullptr;
    void* draw_user = nullptr;
    int draw_region = 0;
    MP_IVSDrawCB ivs_draw = nullptr;
    void* ivs_draw_user = nullptr;
  };
  class Canvas;

  bool Halve(Picture& picture);
  bool Reduce(Picture& picture, tagSRRectF* shown);
  bool Rotate(Picture& picture, uint32_t angle);
  OverlayView::Region ChooseRegion(const _MP_RECT_& part, const RENDER_PARA& frame) const;
  void TurnRegion(OverlayView::Region& region) const;

  static void OpenGLDisplayCallBack(void* user, uint32_t, uint32_t, void* context, uint32_t, uint32_t);
  void DisplayCallBack(void* context);
  void DrawOverlays();
  void CallIVSDraw(const Callbacks& callbacks, void* context);
  _INTEL_INFO* ShownRecord() const;
  // Under settings_mutex_.
  void TellCallback(bool is_set);

  // Held while a picture is drawn. The application may answer a draw callback with a call that comes back here.
  std::recursive_mutex display_mutex_;
  void* window_ = nullptr;
  // Set anew for each picture by DisplayFrameEx, and read by the overlays while that picture is
  // drawn.
  OverlayView view_;
  DATA_NODE* shown_ = nullptr;  // while it is drawn
  // One buffer per step, since a step may read what the one before it wrote. They are kept between
  // pictures and released by ReleaseDisplay.
  GrowingBuffer rotated_;
  GrowingBuffer halved_;
  GrowingBuffer reduced_;
  CVekImage image_;

  std::mutex settings_mutex_;  // a leaf
  const GlyrendLibrary* library_ = nullptr;
  // Holding either mutex is therefore enough to read it.
  void* renderer_ = nullptr;  // changed under both
  Callbacks callbacks_;

  std::atomic<uint32_t> angle_ = kNotRotated;
  std::atomic<int> picture_size_ = 1;  // 2: half of width and height
  std::atomic<bool> draws_ivs_ = true;
  std::atomic<bool> draws_analysis_ = true;
  std::atomic<bool> draws_motion_ = true;
  std::atomic<uint32_t> layer_ = 0;
  Overlay overlay_;
};
