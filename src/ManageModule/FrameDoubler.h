#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include "ZR_CrossPlatformLib/Wakeup.h"
#include "ZR_CrossPlatformLib/ZR_Thread.h"
#include "common/MediaTypes.h"

class CDataCtrl;
class CRenderer;

// Shows video at twice its frame rate: a thread takes the pictures that the video renderer sets aside for it, and
// queues them for display with one more between every two.
class FrameDoubler {
 public:
  // may_double: whether the player plays in such a way at this moment. Else pictures are only passed on.
  // made_room: tells whoever waits to set a picture aside.
  FrameDoubler(CRenderer& renderer, std::function<bool()> may_double, std::function<void()> made_room);
  ~FrameDoubler();
  FrameDoubler(const FrameDoubler&) = delete;
  FrameDoubler& operator=(const FrameDoubler&) = delete;

  bool Start();

  // Whoever empties the queues holds this meanwhile, so that no picture from before is queued behind it.
  using Hold = std::unique_lock<std::mutex>;
  Hold Forget();

 private:
  struct Picture {
    std::vector<uint8_t> data;
    std::vector<uint8_t> analysis;
    std::vector<uint8_t> watermark;
    uint32_t kind = 0;
    RENDER_PARA description = {};
  };
  class Interpolator;

  void Run();
  // False when there is nothing to do, or no room.
  bool Pass();
  void Take(CDataCtrl& from);
  static bool Follows(const RENDER_PARA& before, const RENDER_PARA& picture);
  bool Interpolate();
  bool MayDouble() const;
  bool Queue(CDataCtrl& to);

  CRenderer& renderer_;
  const std::function<bool()> may_double_;
  const std::function<void()> made_room_;
  const std::unique_ptr<Interpolator> interpolator_;
  ZR_THREAD thread_ = nullptr;
  std::atomic<bool> run_ = true;
  Wakeup wakeup_;

  // The pictures in hand, and whether they are there. The mutex keeps them from being queued beside a clearing.
  std::mutex mutex_;
  Picture previous_;
  Picture current_;
  std::vector<uint8_t> between_;
  bool has_previous_ = false;
  bool has_current_ = false;
  bool has_between_ = false;
};
