// Recordings on displays of different speed, in simulated time.
#include <gtest/gtest.h>

#include "src/ManageModule/DisplayClock.h"

namespace {

struct Display {
  double speed;
  int work;  // ms for each picture
  bool keeps_up;
};

// One that is too slow leaves out what it has no time for, instead of falling behind. Any other shows all.
TEST(RecordedClock, KeepsItsPaceOnASlowDisplay) {
  constexpr uint32_t kInterval = 40, kWaiting = 10;
  for (const Display& display : {Display{1, 5, true}, {1, 60, false}, {2, 15, true}, {2, 50, false}}) {
    SCOPED_TRACE(testing::Message() << display.work << " ms for each picture at speed " << display.speed);
    DisplayClock clock;
    uint32_t time = 0, left_out = 0;
    int64_t now = 0;
    while (now < 60000) {
      const DisplayClock::Turn turn =
          clock.JudgePicture({.time = time, .arrived = now, .waiting = kWaiting}, {.speed = display.speed}, now);
      now += turn.wait;
      time += turn.left_out * kInterval;
      left_out += turn.left_out;
      if (!turn.show) continue;
      time += kInterval;
      now += display.work;
    }
    EXPECT_NEAR(time / display.speed, static_cast<double>(now), 150);
    EXPECT_EQ(left_out == 0, display.keeps_up);
  }
}

}  // namespace
