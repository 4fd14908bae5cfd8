#include "src/WorkModule/Renderer/Overlay.h"

#include <algorithm>
#include <cmath>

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

}  // namespace

bool Overlay::Alarm::IsRed(uint32_t now) const {
  return on && now >= time && now - time <= kAlarmTime;
}

template <size_t N>
void Overlay::Alarms<N>::Continue(Alarm& alarm) const {
  for (uint32_t i = 0; i < count; ++i) {
    if (entry[i].id != alarm.id) continue;
    alarm.on = entry[i].on;
    alarm.time = entry[i].time;
  }
}

struct Overlay::Pass {
  const OverlayView& view;
  OverlayCanvas& canvas;
  const uint32_t time;

  void Line(int from_x, int from_y, int to_x, int to_y, const tagSRColor& color) const {
    canvas.Line(view.MapColumn(from_x), view.MapRow(from_y), view.MapColumn(to_x), view.MapRow(to_y), color);
  }

  void Polygon(const IntelPolygon& polygon, bool closed, const tagSRColor& color) const {
    if (polygon.count < 2 || polygon.count > ZELVO_MOST_POINTS) return;
    auto line = [&](uint32_t from, uint32_t to) {
      const IntelPoint a = view.Turn(polygon.point[from]), b = view.Turn(polygon.point[to]);
      Line(view.Column(a.x), view.Row(a.y), view.Column(b.x), view.Row(b.y), color);
    };
    for (uint32_t i = 1; i < polygon.count; ++i) line(i - 1, i);
    if (closed && polygon.count > 2) line(polygon.count - 1, 0);
  }

  void Target(const IntelTarget& target, const Alarm& alarm) const {
    const tagSRColor& color = alarm.IsRed(time) ? kRed : kGreen;
    const IntelRect rect = view.Turn(target.rect);
    const int x = view.Column(rect.x), y = view.Row(rect.y);
    const int left = view.MapColumn(x), top = view.MapRow(y);
    auto end = [](float extent, uint32_t side, int start) {
      return ToInt(extent * static_cast<float>(side) + static_cast<float>(start));
    };
    const int right = view.MapColumn(end(rect.width, view.window_width, x));
    const int bottom = view.MapRow(end(rect.height, view.window_height, y));
    canvas.Line(left, top, right, top, color);
    canvas.Line(right, top, right, bottom, color);
    canvas.Line(left, bottom, right, bottom, color);
    canvas.Line(left, std::max(top - 1, std::min(top, 0)), left, bottom, color);  // closes the corner
  }

  void Incident(const IntelIncident& incident) const {
    const IntelPoint from = view.Turn(incident.arrow[0]), to = view.Turn(incident.arrow[1]);
    const int x0 = view.Column(from.x), y0 = view.Row(from.y);
    const int x1 = view.Column(to.x), y1 = view.Row(to.y);
    Line(x0, y0, x1, y1, kRed);
    if (x0 == x1) {
      Line(x0 + 4, y1 - 16, x1, y1, kRed);
      Line(x0 - 4, y1 - 16, x1, y1, kRed);
      return;
    }
    constexpr float kPi = 3.1415926f;
    const float slope = static_cast<float>(int64_t{y1} - y0) / static_cast<float>(int64_t{x1} - x0);
    const int degrees = static_cast<int>(std::atan(slope) / kPi * 180);
    const int side = x1 <= x0 ? 1 : -1;
    for (int turn : {30, -30}) {
      const float angle = static_cast<float>(degrees + turn) * kPi / 180;
      Line(x1 + side * static_cast<int>(8 * std::cos(angle)), y1 + side * static_cast<int>(8 * std::sin(angle)), x1, y1,
           kRed);
    }
  }
};

void Overlay::TakeRules(const IntelRules& rules, uint32_t time) {
  for (uint32_t i = 0; i < ZELVO_MOST_RULES; ++i) {
    rule_alarms_[i] = {};
    if (i >= ZelvoRuleCount(&rules)) continue;
    rule_alarms_[i] = {rules.rule[i].id, false, time};
    saved_rules_.Continue(rule_alarms_[i]);
  }
  rules_ = rules;
}

void Overlay::TakeLanes(const _INTEL_INFO& record) {
  if (record.sections & ZELVO_HAS_LANE_STATISTICS) lane_statistics_ = record.lane_statistics;
  if (!(record.sections & ZELVO_HAS_LANE_RULES)) return;
  lanes_ = record.lane_rules;
  for (uint32_t i = 0; i < std::min(lanes_.count, ZELVO_MOST_LANES); ++i) {
    const IntelLaneStatistic& statistic = lane_statistics_.lane[i];
    if (statistic.lane != lanes_.lane[i].lane || (statistic.state != 1 && statistic.state != 2)) continue;
    lane_alarms_[i] = statistic.state == 1;
  }
}

bool Overlay::Concerns(const IntelEvent& event, uint32_t rule_id) {
  if (event.level != kListsRules && event.type != kCombinedEvent) return rule_id == event.rule_id;
  const auto end = event.rule_ids + std::min<size_t>(event.rule_count, std::size(event.rule_ids));
  return std::find(event.rule_ids, end, rule_id) != end;
}

void Overlay::Draw(const _INTEL_INFO* record, uint32_t time, const OverlayView& view, OverlayCanvas& canvas) {
  std::lock_guard lock(mutex_);
  const Pass pass{view, canvas, time};
  auto has = [&](uint32_t section) { return record && (record->sections & section) != 0; };
  const bool has_event = has(ZELVO_HAS_EVENT);

  if (record) TakeLanes(*record);
  if (has(ZELVO_HAS_FACE_REGION) && record->face_region.enabled == 1) {
    Alarm& alarm = rule_alarms_[kFaceRegion];
    if (has_event && record->event.type & kFaceEvents) alarm.Raise(time);
    pass.Polygon(record->face_region.region, true, alarm.IsRed(time) ? kRed : kBlue);
  }

  if (has(ZELVO_HAS_INCIDENT) && record->incident.present) {
    incident_ = record->incident;
    incident_passes_ = 0;
    keeps_incident_ = true;
    pass.Incident(incident_);
  } else if (record && keeps_incident_) {
    keeps_incident_ = incident_passes_++ < kIncidentPasses;
    if (!keeps_incident_) incident_ = {};
    pass.Incident(incident_);
  }

  if (has(ZELVO_HAS_RULES)) TakeRules(record->rules, time);

  if (record) {
    Alarms<ZELVO_MOST_TARGETS> targets;
    if (has(ZELVO_HAS_TARGETS)) targets.count = std::min<uint32_t>(record->targets.count, ZELVO_MOST_TARGETS);
    for (uint32_t i = 0; i < targets.count; ++i) {
      targets.entry[i] = {record->targets.target[i].id, false, time};
      saved_targets_.Continue(targets.entry[i]);
      pass.Target(record->targets.target[i], targets.entry[i]);
    }
    if (has_event) {
      for (uint32_t i = 0; i < ZelvoRuleCount(&rules_); ++i) {
        if (Concerns(record->event, rule_alarms_[i].id)) rule_alarms_[i].Raise(time);
      }
      for (uint32_t i = 0; i < targets.count; ++i) {
        if (targets.entry[i].id != record->event.target.id) continue;
        targets.entry[i].Raise(time);
        pass.Target(record->targets.target[i], targets.entry[i]);
      }
    }
    saved_targets_ = targets;
  }

  for (uint32_t i = 0; i < std::min<uint32_t>(lane_statistics_.count, ZELVO_MOST_LANES); ++i) {
    pass.Polygon(lanes_.lane[i].region, true, lane_alarms_[i] ? kRed : kBlue);
  }

  // Rules that were in alarm lie on top.
  for (bool alarmed : {false, true}) {
    for (uint32_t i = 0; i < ZelvoRuleCount(&rules_); ++i) {
      if (rule_alarms_[i].on != alarmed) continue;
      pass.Polygon(rules_.rule[i].region, rules_.rule[i].mode != kOpenLine, rule_alarms_[i].IsRed(time) ? kRed : kBlue);
    }
  }
  saved_rules_.count = ZelvoRuleCount(&rules_);
  std::copy_n(rule_alarms_.begin(), saved_rules_.count, saved_rules_.entry.begin());
}

void Overlay::DrawMotion(const _MOTION_DETECT_INFO& motion, const OverlayView& view, OverlayCanvas& canvas) const {
  DrawMotionGrid(
      motion, view,
      [](void* context, int from_x, int from_y, int to_x, int to_y) {
        static_cast<OverlayCanvas*>(context)->Line(from_x, from_y, to_x, to_y, kGreen);
      },
      &canvas);
}

void Overlay::Update(const _INTEL_INFO& record, uint32_t time) {
  std::lock_guard lock(mutex_);
  TakeLanes(record);
  if (record.sections & ZELVO_HAS_RULES) {
    TakeRules(record.rules, time);
    std::copy_n(rule_alarms_.begin(), saved_rules_.entry.size(), saved_rules_.entry.begin());
    saved_rules_.count = ZelvoRuleCount(&rules_);
  }
  if (record.sections & ZELVO_HAS_EVENT) {
    for (uint32_t i = 0; i < ZelvoRuleCount(&rules_); ++i) {
      if (saved_rules_.entry[i].id == record.event.rule_id) saved_rules_.entry[i].Raise(time);
      rule_alarms_[i] = saved_rules_.entry[i];
    }
    for (uint32_t i = 0; i < saved_targets_.count; ++i) {
      if (saved_targets_.entry[i].id == record.event.target.id) saved_targets_.entry[i].Raise(time);
    }
  }
}

void Overlay::CopyAlarms(const Overlay& from) {
  if (&from == this) return;
  const std::scoped_lock lock(mutex_, from.mutex_);
  rule_alarms_ = from.rule_alarms_;
  saved_rules_ = from.saved_rules_;
  saved_targets_ = from.saved_targets_;
  rules_ = from.rules_;
  lanes_ = from.lanes_;
  lane_alarms_ = from.lane_alarms_;
  lane_statistics_ = from.lane_statistics_;
}
