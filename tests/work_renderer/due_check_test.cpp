/*
 * Tries DueCheck with made-up pictures and clock values, so limits can be met to the millisecond
 * without waiting for real time. Both tests go the same way: a first Check starts the clock, Shown
 * records a picture, and a later Check with a chosen clock gives the answer.
 */
#include "src/WorkModule/Renderer/DueCheck.h"

#include <gtest/gtest.h>

namespace {

constexpr int kNotYet = DueCheck::kNotYet;
constexpr int kDue = DueCheck::kDue;
constexpr int kLate = DueCheck::kLate;

RENDER_PARA Frame(uint32_t number, uint32_t time_stamp) {
  RENDER_PARA frame = {};
  frame.frame_number = number;
  frame.time_stamp = time_stamp;
  return frame;
}

struct Case {
  const char* name;
  uint32_t number;  // of the next picture; number 10 at 100,000 ms was shown
  int64_t time_stamp;
  // Times the interval, this is how far the clock has run since the first picture. One tick of 40
  // ms puts it at 100,040, and pictures from 100,020 to 100,060 are due.
  long long ticks;
  uint32_t interval;
  // A positive speed multiplies the clock and a negative one divides it. At -4, 3 ticks of 40 ms
  // make 30 ms, so a picture 40 ms on is only 10 ms early and due. After 1 tick it is 30 ms early
  // and must wait.
  int speed;
  int answer;
  bool reverse = false;
};

constexpr long long kMonthOfTicks = 30LL * 24 * 3600 * 1000 / 40;

// In the rows with 0 ticks only the distance from the shown picture decides: 1,300 and 1,500 ms
// are due at once, 1,299 and 1,501 must wait, and 16,800 is due again.
constexpr Case kCases[] = {
    {"on time", 11, 100040, 1, 40, 1, kDue},
    {"half an interval early", 11, 100060, 1, 40, 1, kDue},
    {"earlier", 11, 100061, 1, 40, 1, kNotYet},
    {"half an interval late", 11, 100020, 1, 40, 1, kDue},
    {"later", 11, 100019, 1, 40, 1, kLate},
    {"double speed", 11, 100101, 1, 40, 2, kNotYet},
    {"double speed, due", 11, 100100, 1, 40, 2, kDue},
    {"a quarter of the speed", 11, 100040, 3, 40, -4, kDue},
    {"a quarter of the speed, early", 11, 100040, 1, 40, -4, kNotYet},
    {"another frame number", 12, 100500, 1, 40, 1, kDue},
    {"back in time", 11, 99000, 1, 40, 1, kDue},
    {"gap of 700 ms", 11, 100700, 0, 40, 1, kNotYet},
    {"gap of one second", 11, 101299, 0, 40, 1, kNotYet},
    {"jump", 11, 101300, 0, 40, 1, kDue},
    {"jump before two seconds", 11, 101500, 0, 40, 1, kDue},
    {"gap of two seconds", 11, 101501, 0, 40, 1, kNotYet},
    {"gap of sixteen seconds", 11, 116799, 0, 40, 1, kNotYet},
    {"jump after sixteen seconds", 11, 116800, 0, 40, 1, kDue},
    {"reverse, due", 9, 99960, 1, 40, 1, kDue, true},
    {"reverse, early", 9, 99600, 1, 40, 1, kNotYet, true},
    {"reverse, forward picture", 11, 100400, 1, 40, 1, kDue, true},
};

TEST(DueCheck, FollowsClockAndStream) {
  for (const Case& row : kCases) {
    SCOPED_TRACE(row.name);
    DueCheck check;
    const RENDER_PARA first = Frame(10, 100000);
    // A value other than 0, to show that the first Check sets the clock itself.
    long long clock = 77;
    ASSERT_EQ(check.Check(first, row.reverse, &clock, row.interval, row.speed), kDue);
    ASSERT_EQ(clock, 0) << "the first picture starts the clock";
    check.Shown(first);
    clock = row.ticks;
    const RENDER_PARA next = Frame(row.number, static_cast<uint32_t>(row.time_stamp));
    EXPECT_EQ(check.Check(next, row.reverse, &clock, row.interval, row.speed), row.answer);
  }
}

TEST(DueCheck, IsExactAfterMonths) {
  DueCheck check;
  long long clock = 0;
  check.Check(Frame(0, 0), false, &clock, 40, 1);
  // This is 2,592,000,000 ms, which fits an unsigned 32-bit number but no signed one. A float has
  // steps of 256 at this size, so it would lose the limits of 1 ms below.
  const auto now = static_cast<uint32_t>(kMonthOfTicks * 40);
  check.Shown(Frame(100, now - 40));
  clock = kMonthOfTicks;
  EXPECT_EQ(check.Check(Frame(101, now + 20), false, &clock, 40, 1), kDue);
  EXPECT_EQ(check.Check(Frame(101, now + 21), false, &clock, 40, 1), kNotYet);
  EXPECT_EQ(check.Check(Frame(101, now - 21), false, &clock, 40, 1), kLate);
}

}  // namespace
