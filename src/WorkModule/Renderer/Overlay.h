#pragma once

#include <array>
#include <mutex>
#include <optional>
#include <vector>

#include "render/SR_Render.h"
#include "src/WorkModule/Renderer/OverlayView.h"

// Draws a line in window pixels.
struct OverlayCanvas {
  virtual void Line(int from_x, int from_y, int to_x, int to_y, const tagSRColor& color) = 0;

 protected:
  ~OverlayCanvas() = default;
};

// What analysing cameras found, drawn over the picture: rules, targets, lanes, incidents and motion. Rules and lanes
// stay until the camera sends new ones, or a seek goes back to where it had sent others; what is in alarm is red for
// three seconds. Any thread may call.
class Overlay {
 public:
  // record: that of the picture, null for none.
  void Draw(const _INTEL_INFO* record, uint32_t time_stamp, const OverlayView& view, OverlayCanvas& canvas);
  void DrawMotion(const _MOTION_DETECT_INFO& motion, const OverlayView& view, OverlayCanvas& canvas) const;
  // Takes rules, lanes and alarms without drawing.
  void Update(const _INTEL_INFO& record, uint32_t time_stamp);
  // Of what the picture's own record has no room for.
  void RaiseAlarm(const IntelEvent& event, uint32_t time_stamp);
  // A picture of that time was sought.
  void GoTo(uint32_t time_stamp);
  // Takes over the rules and lanes, which a camera may send only once, and what is in alarm.
  void CopyAlarms(const Overlay& from);

 private:
  using Alarm = std::optional<uint32_t>;  // when it was raised
  struct TargetAlarm {
    uint32_t id;
    Alarm alarm;
  };
  struct SentRules {
    uint32_t time = 0;
    IntelRules rules = {};
  };
  // One pass over one picture.
  struct Pass;

  Alarm AlarmOfTarget(uint32_t id) const;
  const IntelRules& Rules() const;
  size_t RulesBefore(uint32_t time) const;
  void TakeRules(const IntelRules& rules, uint32_t time);
  void TakeLanes(const _INTEL_INFO& record);
  void Raise(const IntelEvent& event, uint32_t time);

  mutable std::mutex mutex_;  // a leaf
  // Of rules that aren't known yet, too.
  std::array<Alarm, 256> rule_alarms_ = {};
  Alarm face_alarm_;
  std::array<TargetAlarm, ZELVO_MOST_TARGETS> target_alarms_ = {};  // the last ones
  size_t next_target_alarm_ = 0;
  std::vector<SentRules> rules_;  // by their time; a seek may have gone back to where earlier ones hold
  size_t rules_sent_ = 0;         // up to here, of which the last ones hold
  IntelLaneRules lanes_ = {};
  std::array<bool, ZELVO_MOST_LANES> lane_alarms_ = {};
  IntelLaneStatistics lane_statistics_ = {};
  IntelIncident incident_ = {};
  bool keeps_incident_ = false;
  int incident_passes_ = 0;
};
