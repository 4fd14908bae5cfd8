/*
 * Draws overlays onto a canvas that writes lines down as text, and compares the texts in order,
 * since later lines lie on top. Records are put together by the Record helper and reach an Overlay
 * through Draw, or through Update when nothing is drawn. The Overlay keeps rules, lanes and alarms
 * between calls, so most tests are a series of draws with rising times in which each step depends
 * on those before. A null record stands for a picture that came without one.
 */
#include "src/WorkModule/Renderer/Overlay.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

namespace {

using Lines = std::vector<std::string>;

// Writes the lines down: "red 64,64 128,64".
struct Paper final : OverlayCanvas {
  Lines lines;
  void Line(int from_x, int from_y, int to_x, int to_y, const tagSRColor& color) override {
    // The first of red and green that isn't 0 gives the name, so a mixed colour with any red
    // counts as red.
    const char* const name = color.red > 0 ? "red " : color.green > 0 ? "green " : "blue ";
    lines.push_back(name + std::to_string(from_x) + "," + std::to_string(from_y) + " " + std::to_string(to_x) + "," +
                    std::to_string(to_y));
  }
};

constexpr uint32_t kSide = 256;  // of the window; pictures are twice as large
// Record positions are fractions of the picture and lines are in window pixels, so 0.25 becomes 64
// and 0.5 becomes 128.
OverlayView WholePicture() {
  OverlayView view;
  view.width = view.height = 2 * kSide;
  view.region = {0, 0, 2 * kSide, 2 * kSide};
  view.window_width = view.window_height = kSide;
  return view;
}

struct Record {
  std::unique_ptr<_INTEL_INFO> info = std::make_unique<_INTEL_INFO>();

  // Each call adds a rule. The points go up and down at one x, so two points at 0.25 give "64,64
  // 64,128". All places for points are filled whatever the count says, so a test can give a wrong
  // count.
  Record& Rule(uint8_t id, float at, uint32_t points = 2, uint8_t mode = 0) {
    info->sections |= ZELVO_HAS_RULES;
    IntelRule& rule = info->rules.rule[info->rules.count++];
    rule.id = id;
    rule.mode = mode;
    rule.region.count = points;
    for (uint32_t i = 0; i < ZELVO_MOST_POINTS; ++i) rule.region.point[i] = {at, i % 2 ? 0.5f : 0.25f};
    return *this;
  }
  Record& Target(uint32_t id, const IntelRect& rect) {
    info->sections |= ZELVO_HAS_TARGETS;
    IntelTarget& target = info->targets.target[info->targets.count++];
    target.id = id;
    target.rect = rect;
    return *this;
  }
  Record& Event(uint8_t rule, uint32_t target) {
    info->sections |= ZELVO_HAS_EVENT;
    info->event.rule_id = rule;
    info->event.target.id = target;
    return *this;
  }
};

// The paper is new each time, so the result holds the lines of this draw alone.
Lines Draw(Overlay& overlay, const _INTEL_INFO* record, uint32_t time, const OverlayView& view = WholePicture()) {
  Paper paper;
  overlay.Draw(record, time, view, paper);
  return paper.lines;
}

TEST(Overlay, ARuleIsALineAPolygonOrNothing) {
  struct Case {
    uint32_t points;
    uint8_t mode;
    size_t lines;
  };
  // Three points close to a polygon of 3 lines, but mode 2 leaves it open with 2. One point gives
  // no line, and counts above 10 draw nothing instead of reading past the points. Each case has
  // its own Overlay, as rules would stay from the one before.
  for (const Case& c : {Case{1, 0, 0}, {2, 0, 1}, {3, 0, 3}, {3, 2, 2}, {10, 0, 10}, {11, 0, 0}, {0xFFFFFFFF, 0, 0}}) {
    Overlay overlay;
    EXPECT_EQ(Draw(overlay, Record().Rule(1, 0.5f, c.points, c.mode).info.get(), 0).size(), c.lines) << c.points;
  }
}

TEST(Overlay, RulesStayAndAreRedForThreeSeconds) {
  Overlay overlay;
  // Rule returns a reference and a Record can't be copied because of its unique_ptr, so it has to
  // be moved out.
  const Record rules = std::move(Record().Rule(7, 0.25f).Rule(9, 0.5f));
  const Lines calm = {"blue 64,64 64,128", "blue 128,64 128,128"};
  const Lines alarm = {"blue 128,64 128,128", "red 64,64 64,128"};  // on top
  EXPECT_EQ(Draw(overlay, rules.info.get(), 0), calm);
  EXPECT_EQ(Draw(overlay, nullptr, 40), calm);
  EXPECT_EQ(Draw(overlay, Record().Event(7, 0).info.get(), 1000), alarm);
  EXPECT_EQ(Draw(overlay, rules.info.get(), 2000), alarm) << "the same rules again";
  // The alarm came at 1000, and 4000 is the last millisecond in red.
  EXPECT_EQ(Draw(overlay, nullptr, 4000), alarm);
  // Rule 7 was first before the alarm and is now second: it keeps its place on top when it turns
  // blue.
  EXPECT_EQ(Draw(overlay, nullptr, 4001)[1], "blue 64,64 64,128");
  // A record with rules replaces the whole set, so rule 7 is gone.
  EXPECT_EQ(Draw(overlay, Record().Rule(9, 0.5f).info.get(), 4040).size(), 1u);

  // An event may list its rules.
  Record listed;
  listed.Event(0, 0);
  listed.info->event.level = 3;
  listed.info->event.rule_count = 255;
  // Rule 9 is named only here, as rule_id is 0, so it turns red only if the list is read.
  listed.info->event.rule_ids[3] = 9;
  EXPECT_EQ(Draw(overlay, listed.info.get(), 5000), Lines{"red 128,64 128,128"});
}

TEST(Overlay, EveryAlarmIsSeenWithItsRule) {
  Overlay overlay;
  // The alarm comes before its rule is known and must wait for it. It is 3,000 ms old at the next
  // draw, just young enough, and the alarm of rule 9 may not displace it.
  overlay.RaiseAlarm(Record().Event(7, 0).info->event, 1000);
  EXPECT_EQ(Draw(overlay, Record().Rule(7, 0.25f).Rule(9, 0.5f).Event(9, 0).info.get(), 4000),
            (Lines{"red 64,64 64,128", "red 128,64 128,128"}));
  EXPECT_EQ(Draw(overlay, nullptr, 4040), (Lines{"blue 64,64 64,128", "red 128,64 128,128"}));
}

TEST(Overlay, ASeekFindsTheRulesOfItsTime) {
  Overlay overlay;
  const Record first = std::move(Record().Rule(1, 0.25f)), second = std::move(Record().Rule(2, 0.5f));
  const Lines early = {"blue 64,64 64,128"}, late = {"blue 128,64 128,128"};
  Draw(overlay, first.info.get(), 1000);
  EXPECT_EQ(Draw(overlay, second.info.get(), 5000), late);
  // A seek finds the newest rules that aren't later than its time: 4999 still has those of 1000,
  // and before 1000 there are none.
  const std::pair<uint32_t, Lines> seeks[] = {{4999, early}, {9000, late}, {0, {}}, {1000, early}};
  for (const auto& [time, expected] : seeks) {
    overlay.GoTo(time);
    EXPECT_EQ(Draw(overlay, nullptr, time), expected) << time;
  }
  // The search of a seek passes over rules that were cleared.
  Record cleared;
  cleared.info->sections = ZELVO_HAS_RULES;
  overlay.GoTo(9000);
  // Adds an empty set between the two others, so 2000 must find nothing and not the rules of 1000.
  overlay.Update(*cleared.info, 1500);
  for (const auto& [time, expected] : {std::pair(2000, Lines()), std::pair(9000, late), std::pair(1000, early)}) {
    overlay.GoTo(static_cast<uint32_t>(time));
    EXPECT_EQ(Draw(overlay, nullptr, static_cast<uint32_t>(time)), expected) << time;
  }
  // They come again behind a seek back. The clock of a live stream may begin anew.
  EXPECT_EQ(Draw(overlay, first.info.get(), 2000), early);
  EXPECT_EQ(Draw(overlay, second.info.get(), 5000), late);
  // The time falls without GoTo here, so the rules stay. Only GoTo looks for older ones.
  EXPECT_EQ(Draw(overlay, nullptr, 0), late);
}

TEST(Overlay, RulesAreTakenBehindASeekToTheBeginningOfALongRecording) {
  Overlay overlay;
  // One set of rules a second, all at x 128, up to 39,000 ms.
  for (uint8_t i = 0; i < 40; ++i) Draw(overlay, Record().Rule(i, 0.5f).info.get(), i * 1000);
  overlay.GoTo(0);
  // There were rules for time 0 already. The new ones are at x 64, so this shows that they win
  // over the remembered ones, and the next draw that they stay.
  EXPECT_EQ(Draw(overlay, Record().Rule(0, 0.25f).info.get(), 0), Lines{"blue 64,64 64,128"});
  EXPECT_EQ(Draw(overlay, nullptr, 40), Lines{"blue 64,64 64,128"});
}

TEST(Overlay, TargetsFollowThePicture) {
  // Left, top, width and height: 64 to 128 across and 128 to 160 down in the window. The last line
  // of the frame starts one pixel higher, at 127.
  const IntelRect rect = {0.25f, 0.5f, 0.25f, 0.125f};
  const auto frame = [](const std::string& colour) {
    return Lines{colour + " 64,128 128,128", colour + " 128,128 128,160", colour + " 64,160 128,160",
                 colour + " 64,127 64,160"};
  };
  Overlay overlay;
  EXPECT_EQ(Draw(overlay, Record().Target(5, rect).info.get(), 0), frame("green"));
  EXPECT_EQ(Draw(overlay, nullptr, 40), Lines{}) << "a target is only where it was seen";
  EXPECT_EQ(Draw(overlay, Record().Target(5, rect).Event(0, 5).info.get(), 80), frame("red"));
  EXPECT_EQ(Draw(overlay, Record().Target(5, rect).info.get(), 120), frame("red"));

  // Another window learns of the alarm, and one without pictures follows it.
  Overlay other;
  other.CopyAlarms(overlay);
  EXPECT_EQ(Draw(other, Record().Target(5, rect).info.get(), 120), frame("red"));
  // Update alone, without a draw, must be enough to take in an alarm.
  other.Update(*Record().Event(0, 5).info, 9000);
  EXPECT_EQ(Draw(other, Record().Target(5, rect).info.get(), 9000), frame("red"));
}

TEST(Overlay, ALaterWindowKnowsWhatWasSentOnce) {
  Record record;
  record.Rule(7, 0.25f).info->sections |= ZELVO_HAS_LANE_RULES | ZELVO_HAS_LANE_STATISTICS;
  record.info->lane_rules.count = record.info->lane_statistics.count = 1;
  record.info->lane_rules.lane[0].region = {2, {{0.5f, 0.25f}, {0.5f, 0.5f}}};
  record.info->lane_statistics.lane[0].state = 1;
  Overlay first, later;
  Draw(first, record.info.get(), 0);
  // Takes over more than alarms: the rules and lanes that first knows come along.
  later.CopyAlarms(first);
  const Lines expected = {"red 128,64 128,128", "blue 64,64 64,128"};
  EXPECT_EQ(Draw(later, nullptr, 40), expected);
  // One that didn't draw then knows it too.
  Overlay off;
  off.Update(*record.info, 0);
  EXPECT_EQ(Draw(off, nullptr, 40), expected);
}

TEST(Overlay, AnIncidentOutlivesItsRecord) {
  Overlay overlay;
  Record record;
  record.info->sections = ZELVO_HAS_INCIDENT;
  record.info->incident.present = 1;
  // From the tail to the tip. The two lines of the head start 16 pixels before the tip and 4 to
  // each side.
  record.info->incident.arrow[0] = {0.5f, 0.25f};
  record.info->incident.arrow[1] = {0.5f, 0.5f};
  const Lines arrow = {"red 128,64 128,128", "red 132,112 128,128", "red 124,112 128,128"};
  EXPECT_EQ(Draw(overlay, record.info.get(), 0), arrow);
  const Record empty;
  // The time stays at 40, so records are counted here and not milliseconds. The arrow is whole for
  // 20 empty records, differs at the next one and is gone after that.
  for (int i = 0; i < 20; ++i) EXPECT_EQ(Draw(overlay, empty.info.get(), 40), arrow) << i;
  EXPECT_NE(Draw(overlay, empty.info.get(), 40), arrow);
  EXPECT_EQ(Draw(overlay, empty.info.get(), 40), Lines{});
}

TEST(Overlay, LanesInAlarmAreRed) {
  Overlay overlay;
  Record record;
  record.info->sections = ZELVO_HAS_LANE_RULES | ZELVO_HAS_LANE_STATISTICS;
  record.info->lane_rules.count = 0xFFFF;  // of a damaged record
  record.info->lane_statistics.count = 2;
  // Both lanes end at the same point and start at 0 and 64 across, which tells their lines apart.
  // The entries behind them have no points and give no lines, although the count claims them.
  for (uint8_t i : {0, 1}) {
    IntelLaneRule& lane = record.info->lane_rules.lane[i];
    lane.lane = i;
    lane.region = {2, {{0.25f * static_cast<float>(i), 0}, {0.5f, 0.5f}}};
    record.info->lane_statistics.lane[i].lane = i;
  }
  record.info->lane_statistics.lane[1].state = 1;
  EXPECT_EQ(Draw(overlay, record.info.get(), 0), (Lines{"blue 0,0 128,128", "red 64,0 128,128"}));
  // State 0 leaves a lane as it was, here red, and state 2 ends the alarm.
  record.info->lane_statistics.lane[1].state = 0;
  EXPECT_EQ(Draw(overlay, record.info.get(), 0)[1], "red 64,0 128,128");
  record.info->lane_statistics.lane[1].state = 2;
  EXPECT_EQ(Draw(overlay, record.info.get(), 0)[1], "blue 64,0 128,128");
}

TEST(Overlay, MotionIsAGridInTheSizeOfThePicture) {
  auto motion = std::make_unique<_MOTION_DETECT_INFO>();
  *motion = {kSide, kSide, 32, 32, 8, 8, {}};
  // The highest bit is the leftmost cell, so 0x30 sets cells 2 and 3 of row 1. A cell is 32
  // reference pixels wide, which is 64 in the picture and 32 in the window, so they reach from 64
  // to 128.
  motion->row[1][0] = 0x30;  // two cells side by side
  const auto draw = [&](const OverlayView& view) {
    Paper paper;
    Overlay().DrawMotion(*motion, view, paper);
    return paper.lines;
  };
  // The picture has twice the reference's size, so each cell covers two by two.
  EXPECT_EQ(draw(WholePicture()),
            (Lines{"green 64,32 64,64", "green 80,32 80,64", "green 96,32 96,64", "green 112,32 112,64",
                   "green 128,32 128,64", "green 64,32 128,32", "green 64,48 128,48", "green 64,64 128,64"}));
  OverlayView turned = WholePicture();
  turned.angle = 2;
  // A half turn takes each point to 256 minus itself: 64,32 becomes 192,224.
  EXPECT_EQ(draw(turned)[0], "green 192,224 192,192");

  // More than the 32 columns that a row can hold, so nothing is drawn.
  motion->columns = 33;
  EXPECT_EQ(draw(WholePicture()), Lines{});
  // Sizes that only damaged data has.
  *motion = {1, 1, 1, 1, 32, 2000, {}};
  for (auto& row : motion->row) row[0] = 0xFF;
  // With a reference of one pixel the picture is 512 times as large, and dividing cells by that
  // factor would give a flood of lines. The number must stay bounded.
  EXPECT_LE(draw(WholePicture()).size(), 3000u);
}

}  // namespace
