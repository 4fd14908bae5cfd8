#pragma once

#include <cstdint>
#include <memory>

#include "ZelvoAnalysis.h"
#include "src/ToolModule/DataCtrl.h"

// Shows pictures in one window. The renderer has one for each of its up to four windows.
//
// InitDisplay, ReleaseDisplay and DisplayFrame may wait for a picture that is being drawn, during which the
// application's draw callbacks run: nobody calls them with a lock that such a callback could want. All other
// operations only set or copy values and never wait for a picture; any thread may call them.
//
// What a display doesn't have answers as written here.
struct IDisplay {
  virtual ~IDisplay() = default;
  // Also gives a display that is already set up another window. A null window changes nothing.
  virtual uint32_t InitDisplay(void* window, int engine) = 0;
  // Lets the window and all buffers go; a later InitDisplay starts again.
  virtual uint32_t ReleaseDisplay() = 0;
  // part: what is shown of the picture, in its pixels. An empty one, or one that doesn't fit, means all of it.
  virtual uint32_t DisplayFrame(DATA_NODE* node, const _MP_RECT_* part) = 0;
  // The same with another picture of the same size in place of the node's own.
  virtual uint32_t DisplayFrameEx(DATA_NODE* node, const uint8_t* picture, const _MP_RECT_* part) = 0;
  virtual uint32_t GetVideoEffect(_MP_VIDEO_EFFECT_, int*) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t SetVideoEffect(_MP_VIDEO_EFFECT_ effect, int value) = 0;
  virtual uint32_t RegisterDrawCB(MP_DrawCB function, void* user, int region, int channel) = 0;
  // With such a function the display leaves the drawing of analysis data to the application.
  virtual uint32_t RegisterIVSDrawCB(MP_IVSDrawCB function, void* user, int region, int channel) = 0;
  // 0 a quarter turn counter-clockwise, 1 a quarter turn clockwise, 2 a half turn, 0xFFFFFFFF none.
  virtual uint32_t SetRotateAngle(uint32_t angle) = 0;
  // Before a picture is drawn again: the window may have changed.
  virtual uint32_t ReviseIntelParam() { return MP_OK; }
  // Which analysis data is drawn: 1 rules and targets, 2 motion.
  virtual uint32_t RenderPrivateData(uint32_t kinds, int on) = 0;
  virtual uint32_t EnableIVS() = 0;
  virtual uint32_t DisableIVS() = 0;
  // Takes the rules and alarms of an _INTEL_INFO without a picture.
  virtual uint32_t UpdatePrivateData(const uint8_t* data, uint32_t length, uint32_t time_stamp) = 0;
  // Of an event that comes without a record: that of a picture holds only one, and not every picture is shown.
  virtual void RaiseAlarm(const IntelEvent& event, uint32_t time_stamp) = 0;
  // The next picture was sought.
  virtual void GoTo(uint32_t time_stamp) = 0;
  virtual uint32_t SetDecodeEngine(uint32_t) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t ResetHardDraw() { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t RenderPrivateDataEx(uint32_t /*kind*/, uint32_t /*sub_kind*/, int /*on*/) {
    return MP_E_NOT_SUPPORTED;
  }
  virtual uint32_t GetTemPrivateData(void*) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t SR_SetConfigEx(int, void*) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t SR_RotateEx(tagZELVOSRTransformParam*) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t SR_CaptureEx(uint32_t, char*) { return MP_E_NOT_SUPPORTED; }
  virtual uint32_t SetOpenGLLayer(uint32_t value) = 0;

  // Takes over which rules and targets of another window are in alarm.
  virtual void CopyAlarms(IDisplay& from) = 0;
};

// Null when memory is short.
std::unique_ptr<IDisplay> CreateDisplay(int port);
