/*
 * Supplies a display that accepts the calls below, reports success and keeps nothing, so that a
 * player can run the same steps with or without a window.
 */
#include <new>

#include "src/WorkModule/Renderer/IDisplay.h"

namespace {

// A display for players without a window: their pictures only go to the application's functions.
class CNoDisplay final : public IDisplay {
 public:
  // The window isn't looked at, so null is fine too.
  uint32_t InitDisplay(void*, int) override { return MP_OK; }
  uint32_t ReleaseDisplay() override { return MP_OK; }
  uint32_t DisplayFrame(DATA_NODE*, const _MP_RECT_*, const _MP_RECT_*) override { return MP_OK; }
  uint32_t DisplayFrameEx(DATA_NODE*, const uint8_t*, const _MP_RECT_*, const _MP_RECT_*) override { return MP_OK; }
  uint32_t SetVideoEffect(_MP_VIDEO_EFFECT_, int) override { return MP_OK; }
  uint32_t RegisterDrawCB(MP_DrawCB, void*, int, int) override { return MP_OK; }
  uint32_t RegisterIVSDrawCB(MP_IVSDrawCB, void*, int, int) override { return MP_OK; }
  uint32_t SetRotateAngle(uint32_t) override { return MP_OK; }
  uint32_t RenderPrivateData(uint32_t, int) override { return MP_OK; }
  uint32_t EnableIVS() override { return MP_OK; }
  uint32_t DisableIVS() override { return MP_OK; }
  uint32_t UpdatePrivateData(const uint8_t*, uint32_t, uint32_t) override { return MP_OK; }
  uint32_t RegisterAdditionDataCB(uint32_t, MP_AdditionDataCB, void*, int, int) override { return MP_OK; }
  uint32_t SetOpenGLLayer(uint32_t) override { return MP_OK; }
  // No alarms are kept here, so there is nothing to copy into.
  void CopyAlarms(IDisplay&) override {}
};

}  // namespace

// Null without memory. OpenGLDisplay.cpp defines the same function, so a program can link just one
// of the two.
std::unique_ptr<IDisplay> CreateDisplay(int) {
  return std::unique_ptr<IDisplay>(new (std::nothrow) CNoDisplay);
}
