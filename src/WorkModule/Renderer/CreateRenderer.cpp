/*
 * Makes the renderer for a video or an audio pin; any other kind gives a null pointer.
 */
#include "src/WorkModule/Renderer/AudioPlay.h"
#include "src/WorkModule/Renderer/VideoDisplay.h"

std::shared_ptr<IRenderer> CreateRenderer(IRendererStage* stage, uint32_t kind, uint32_t, void* window, int port) {
  if (kind == kPinVideo) return std::make_shared<CVideoDisplay>(stage, window, port);
  if (kind == kPinAudio) return std::make_shared<CAudioPlay>(window);
  return nullptr;
}
