/*
 * Draws what analysing cameras report over a picture: face region, incident arrow, targets, lanes
 * and rules. Records reach it through Draw or, without drawing, through Update; both remember
 * rules, lanes and alarms, because later pictures may come without a record. Rule lists are kept
 * in order of time, with rules_sent_ counting those up to the current position, so that a seek can
 * go back to the list that was valid there. Public methods that use this state lock mutex_, and
 * the private helpers expect it to be held.
 */
#include "src/WorkModule/Renderer/Overlay.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <new>
#include <span>

#include "src/WorkModule/Renderer/MotionGrid.h"

namespace {

constexpr tagSRColor kRed{1, 0, 0, 1};
constexpr tagSRColor kGreen{0, 1, 0, 1};
constexpr tagSRColor kBlue{0, 0, 1, 1};

constexpr uint32_t kAlarmTime = 3000;  // ms
constexpr int kIncidentPasses = 20;    // how long an incident outlives the record that brought it
constexpr uint32_t kFaceEvents = 0x244000;
constexpr uint8_t kListsRules = 3;  // an event of this level names all rules that it concerns, as does this type
constexpr uint32_t kCombinedEvent = 0x4002000;
constexpr uint8_t kOpenLine = 2;

constexpr size_t kMostRuleLists = 16;

// Red from the alarm up to and including 3000 ms later: an alarm at 10000 shows until 13000.
// Before its time, as after a seek back, it isn't red, and the first comparison keeps the
// subtraction from wrapping.
bool IsRed(std::optional<uint32_t> raised, uint32_t now) {
  return raised && now >= *raised && now - *raised <= kAlarmTime;
}

}  // namespace

// What one Draw needs in its helpers. It holds references, so it mustn't outlive that call.
struct Overlay::Pass {
  const OverlayView& view;
  OverlayCanvas& canvas;
  const uint32_t time;

  // Expects window positions that aren't mapped yet; Target maps its own and goes to the canvas
  // directly.
  void Line(int from_x, int from_y, int to_x, int to_y, const tagSRColor& color) const {
    canvas.Line(view.MapColumn(from_x), view.MapRow(from_y), view.MapColumn(to_x), view.MapRow(to_y), color);
  }

  void Polygon(const IntelPolygon& polygon, bool closed, const tagSRColor& color) const {
    // A count beyond the array is refused as a whole, not cut.
    if (polygon.count < 2 || polygon.count > ZELVO_MOST_POINTS) return;
    auto line = [&](uint32_t from, uint32_t to) {
      const IntelPoint a = view.Turn(polygon.point[from]), b = view.Turn(polygon.point[to]);
      Line(view.Column(a.x), view.Row(a.y), view.Column(b.x), view.Row(b.y), color);
    };
    for (uint32_t i = 1; i < polygon.count; ++i) line(i - 1, i);
    // With two points the closing line would repeat the first one.
    if (closed && polygon.count > 2) line(polygon.count - 1, 0);
  }

  void Target(const IntelTarget& target, const tagSRColor& color) const {
    const IntelRect rect = view.Turn(target.rect);
    const int x = view.Column(rect.x), y = view.Row(rect.y);
    const int left = view.MapColumn(x), top = view.MapRow(y);
    auto end = [](float extent, uint32_t side, int start) {
      // The far side is the extent added to the start that is already in pixels: 0.1 of a window
      // of 640 from column 160 ends at 224.
      return ToInt(extent * static_cast<float>(side) + static_cast<float>(start));
    };
    const int right = view.MapColumn(end(rect.width, view.window_width, x));
    const int bottom = view.MapRow(end(rect.height, view.window_height, y));
    canvas.Line(left, top, right, top, color);
    canvas.Line(right, top, right, bottom, color);
    canvas.Line(left, bottom, right, bottom, color);
    // Starts one pixel higher unless that would leave the window: top 5 gives 4, top 0 stays 0 and
    // top -3 stays -3.
    canvas.Line(left, std::max(top - 1, std::min(top, 0)), left, bottom, color);  // closes the corner
  }

  void Incident(const IntelIncident& incident) const {
    const IntelPoint from = view.Turn(incident.arrow[0]), to = view.Turn(incident.arrow[1]);
    const int x0 = view.Column(from.x), y0 = view.Row(from.y);
    const int x1 = view.Column(to.x), y1 = view.Row(to.y);
    Line(x0, y0, x1, y1, kRed);
    // An upright shaft has no slope, the division below would be by zero.
    if (x0 == x1) {
      Line(x0 + 4, y1 - 16, x1, y1, kRed);
      Line(x0 - 4, y1 - 16, x1, y1, kRed);
      return;
    }
    constexpr float kPi = 3.1415926f;
    const float slope = static_cast<float>(int64_t{y1} - y0) / static_cast<float>(int64_t{x1} - x0);
    const int degrees = static_cast<int>(std::atan(slope) / kPi * 180);
    // Points the strokes of the head back from the tip. For a level arrow to the right that ends
    // at column 200, both start at column 194.
    const int side = x1 <= x0 ? 1 : -1;
    for (int turn : {30, -30}) {
      const float angle = static_cast<float>(degrees + turn) * kPi / 180;
      Line(x1 + side * static_cast<int>(8 * std::cos(angle)), y1 + side * static_cast<int>(8 * std::sin(angle)), x1, y1,
           kRed);
    }
  }
};

// The list valid now, or an empty one before the first. The reference holds until rules_ changes.
const IntelRules& Overlay::Rules() const {
  static constexpr IntelRules kNone = {};
  return rules_sent_ == 0 ? kNone : rules_[rules_sent_ - 1].rules;
}

// How many lists were sent up to a time. With lists at 1000, 5000 and 9000, time 6000 gives 2. It
// relies on rules_ being in order.
size_t Overlay::RulesBefore(uint32_t time) const {
  const auto later = std::ranges::find_if(rules_, [=](const SentRules& sent) { return IsEarlier(time, sent.time); });
  return static_cast<size_t>(later - rules_.begin());
}

// Cameras repeat them, and so does play behind a seek. Without memory for new ones the old ones stay: the library that
// draws can't be left by an exception.
void Overlay::TakeRules(const IntelRules& rules, uint32_t time) try {
  const auto is_at = [&](size_t i) {
    return i < rules_.size() && std::memcmp(&rules, &rules_[i].rules, sizeof(rules)) == 0;
  };
  if (rules_sent_ > 0 && is_at(rules_sent_ - 1)) return;
  // Time went back without a GoTo, so the position is looked up again.
  if (rules_sent_ > 0 && IsEarlier(time, rules_[rules_sent_ - 1].time)) rules_sent_ = RulesBefore(time);
  // After a seek back, the next list is often one already stored. With A at 1000 and B at 5000, a
  // seek to 2000 leaves one sent; B coming again matches the second entry and is used, not
  // inserted twice.
  if (!is_at(rules_sent_)) rules_.insert(rules_.begin() + static_cast<std::ptrdiff_t>(rules_sent_), {time, rules});
  rules_[rules_sent_++].time = time;
  if (rules_.size() <= kMostRuleLists) return;
  // Behind a seek to the beginning these are the first ones.
  if (rules_sent_ == 1) return rules_.pop_back();
  // The oldest list goes and the others move down by one, and the count with them.
  rules_.erase(rules_.begin());
  --rules_sent_;
} catch (const std::bad_alloc&) {
}

void Overlay::TakeLanes(const _INTEL_INFO& record) {
  // Statistics first, so that lane rules in the same record are matched with them. Without new
  // ones the remembered statistics serve.
  if (record.sections & ZELVO_HAS_LANE_STATISTICS) lane_statistics_ = record.lane_statistics;
  if (!(record.sections & ZELVO_HAS_LANE_RULES)) return;
  lanes_ = record.lane_rules;
  for (uint32_t i = 0; i < std::min(lanes_.count, ZELVO_MOST_LANES); ++i) {
    const IntelLaneStatistic& statistic = lane_statistics_.lane[i];
    // State 1 sets the alarm and 2 clears it; other states, or another lane at this place, leave
    // it as it was.
    if (statistic.lane != lanes_.lane[i].lane || (statistic.state != 1 && statistic.state != 2)) continue;
    lane_alarms_[i] = statistic.state == 1;
  }
}

// Notes the time for the rules concerned and for the target. A target already in the table is
// refreshed; a new one takes the next slot in turn, which overwrites older entries once the table
// has gone round.
void Overlay::Raise(const IntelEvent& event, uint32_t time) {
  const bool lists_rules = event.level == kListsRules || event.type == kCombinedEvent;
  if (!lists_rules) rule_alarms_[event.rule_id] = time;
  for (size_t i = 0; lists_rules && i < std::min<size_t>(event.rule_count, std::size(event.rule_ids)); ++i) {
    rule_alarms_[event.rule_ids[i]] = time;
  }
  auto target = std::ranges::find(target_alarms_, event.target.id, &TargetAlarm::id);
  if (target == target_alarms_.end()) target = target_alarms_.begin() + next_target_alarm_++ % target_alarms_.size();
  *target = {event.target.id, time};
}

Overlay::Alarm Overlay::AlarmOfTarget(uint32_t id) const {
  const auto found = std::ranges::find(target_alarms_, id, &TargetAlarm::id);
  return found == target_alarms_.end() ? Alarm() : found->alarm;
}

// Later parts lie over earlier ones. Without a record, just the remembered lanes and rules are
// drawn.
void Overlay::Draw(const _INTEL_INFO* record, uint32_t time, const OverlayView& view, OverlayCanvas& canvas) {
  std::lock_guard lock(mutex_);
  const Pass pass{view, canvas, time};
  auto has = [&](uint32_t section) { return record && (record->sections & section) != 0; };
  const bool has_event = has(ZELVO_HAS_EVENT);

  if (record) TakeLanes(*record);
  if (has(ZELVO_HAS_FACE_REGION) && record->face_region.enabled == 1) {
    if (has_event && record->event.type & kFaceEvents) face_alarm_ = time;
    pass.Polygon(record->face_region.region, true, IsRed(face_alarm_, time) ? kRed : kBlue);
  }

  if (has(ZELVO_HAS_INCIDENT) && record->incident.present) {
    incident_ = record->incident;
    incident_passes_ = 0;
    keeps_incident_ = true;
    // Records without an incident draw the last one again and are counted; once kIncidentPasses
    // have been, the next one clears it. Pictures without a record don't count.
    pass.Incident(incident_);
  } else if (record && keeps_incident_) {
    keeps_incident_ = incident_passes_++ < kIncidentPasses;
    if (!keeps_incident_) incident_ = {};
    pass.Incident(incident_);
  }

  if (has(ZELVO_HAS_RULES)) TakeRules(record->rules, time);

  // Before targets and rules are drawn, so that an event colours them in its own picture.
  if (has_event) Raise(record->event, time);
  const uint32_t targets = has(ZELVO_HAS_TARGETS) ? std::min<uint32_t>(record->targets.count, ZELVO_MOST_TARGETS) : 0;
  for (uint32_t i = 0; i < targets; ++i) {
    const IntelTarget& target = record->targets.target[i];
    pass.Target(target, IsRed(AlarmOfTarget(target.id), time) ? kRed : kGreen);
  }

  for (uint32_t i = 0; i < std::min<uint32_t>(lane_statistics_.count, ZELVO_MOST_LANES); ++i) {
    pass.Polygon(lanes_.lane[i].region, true, lane_alarms_[i] ? kRed : kBlue);
  }

  // Rules that were in alarm lie on top.
  const IntelRules& rules = Rules();
  // An alarm that is over turns its rule blue again, but the rule stays in the second round.
  for (bool alarmed : {false, true}) {
    for (const IntelRule& rule : std::span(rules.rule, ZelvoRuleCount(&rules))) {
      const Alarm& alarm = rule_alarms_[rule.id];
      if (alarm.has_value() != alarmed) continue;
      pass.Polygon(rule.region, rule.mode != kOpenLine, IsRed(alarm, time) ? kRed : kBlue);
    }
  }
}

// The lambda captures nothing, as a plain function pointer is needed; the canvas travels as its
// context. No member is touched, so no lock is taken.
void Overlay::DrawMotion(const _MOTION_DETECT_INFO& motion, const OverlayView& view, OverlayCanvas& canvas) const {
  DrawMotionGrid(
      motion, view,
      [](void* context, int from_x, int from_y, int to_x, int to_y) {
        static_cast<OverlayCanvas*>(context)->Line(from_x, from_y, to_x, to_y, kGreen);
      },
      &canvas);
}

// Face alarms and incidents aren't remembered here, just in Draw.
void Overlay::Update(const _INTEL_INFO& record, uint32_t time) {
  std::lock_guard lock(mutex_);
  TakeLanes(record);
  if (record.sections & ZELVO_HAS_RULES) TakeRules(record.rules, time);
  if (record.sections & ZELVO_HAS_EVENT) Raise(record.event, time);
}

void Overlay::RaiseAlarm(const IntelEvent& event, uint32_t time) {
  std::lock_guard lock(mutex_);
  Raise(event, time);
}

// Moves the position only. Later lists stay stored for TakeRules to find when play reaches them
// again.
void Overlay::GoTo(uint32_t time) {
  std::lock_guard lock(mutex_);
  rules_sent_ = RulesBefore(time);
}

void Overlay::CopyAlarms(const Overlay& from) {
  if (&from == this) return;
  // Takes both mutexes without deadlock, even if two overlays copy from each other at once. One
  // overlay alone would lock the same mutex twice, hence the check above.
  const std::scoped_lock lock(mutex_, from.mutex_);
  rule_alarms_ = from.rule_alarms_;
  face_alarm_ = from.face_alarm_;
  target_alarms_ = from.target_alarms_;
  next_target_alarm_ = from.next_target_alarm_;
  lanes_ = from.lanes_;
  lane_alarms_ = from.lane_alarms_;
  lane_statistics_ = from.lane_statistics_;
  // Only the list valid now is taken over, merged into the lists that this overlay already has.
  if (from.rules_sent_ > 0) TakeRules(from.Rules(), from.rules_[from.rules_sent_ - 1].time);
}
