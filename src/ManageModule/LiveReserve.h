#pragma once

#include <cstdint>

#include "common/Shared.h"

// How long live pictures wait before they are shown, so that those which come late still come in time: as long as the
// unevenness of their network asks for. The stream's thread tells it what arrives, the display thread what it shows.
class LiveReserve {
 public:
  static constexpr int kNone = -1;  // pictures are shown as they come

  // pictures: those that may wait for the screen.
  void Set(int ms, uint32_t pictures);
  // Another stream comes.
  void Restart() {
    measured_ = {};
    ms_ = first_ms_;
  }
  // For a stream whose arrivals aren't measured.
  void Fix(int ms);
  // A time stamp, in so many to a ms.
  void Arrived(uint32_t stamp, uint32_t stamps_per_ms, int64_t now);
  // One picture was shown, and so many wait; spare: as many more have room.
  void Shown(uint32_t waiting, uint32_t spare);

  int Ms() const { return ms_; }
  uint32_t Pictures() const { return pictures_; }
  // With B pictures, which leave the decoder in bursts when the next anchor has come: reorder_delay ms apart.
  int Ms(int reorder_delay) const;

 private:
  static constexpr int kLeast = 50;

  Shared<int> ms_ = kLeast;
  int first_ms_ = kLeast;
  Shared<uint32_t> pictures_ = 6;
  struct Measured {
    Shared<int> lag = 0;  // ms that the network asks for
    Shared<bool> is_steady = false;
    bool has_stamp = false;
    uint32_t last_stamp = 0;
    int64_t last_arrival = 0;
    Shared<uint32_t> shown = 0;
  } measured_;
};
