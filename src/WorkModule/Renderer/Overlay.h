#pragma once

#include <array>
#include <mutex>

#include "render/SR_Render.h"
#include "src/WorkModule/Renderer/OverlayView.h"

// Draws a line in window pixels.
struct OverlayCanvas {
  virtual void Line(int from_x, int from_y, int to_x, int to_y, const tagSRColor& color) = 0;

 protected:
  ~OverlayCanvas() = default;
};

// What analysing cameras found, drawn over the picture: rules, targets, lanes, incidents and motion. Rules and lanes
// stay until the camera sends new ones; what is in alarm is red for three seconds. Any thread may call.
class Overlay {
 public:
  // record: that of the picture, null for none.
  void Draw(const _INTEL_INFO* record, uint32_t time_stamp, const OverlayView& view, OverlayCanvas& canvas);
  void DrawMotion(const _MOTION_DETECT_INFO& motion, const OverlayView& view, OverlayCanvas& canvas) const;
  // Takes rules, lanes and alarms without drawing.
  void Update(const _INTEL_INFO& record, uint32_t time_stamp);
  // Takes over the rules and lanes, which a camera may send only once, and what is in alarm.
  void CopyAlarms(const Overlay& from);

 private:
  struct Alarm {
    uint32_t id = 0;
    bool on = false;
    uint32_t time = 0;

    void Raise(uint32_t now) {
      on = true;
      time = now;
    }
    bool IsRed(uint32_t now) const;
  };
  template <size_t N>
  struct Alarms {
    std::array<Alarm, N> entry;
    uint32_t count = 0;

    // Continues the alarm of what has the same id.
    void Continue(Alarm& alarm) const;
  };
  // One pass over one picture.
  struct Pass;

  void TakeRules(const IntelRules& rules, uint32_t time);
  void TakeLanes(const _INTEL_INFO& record);
  static bool Concerns(const IntelEvent& event, uint32_t rule_id);

  mutable std::mutex mutex_;  // a leaf
  static constexpr size_t kFaceRegion = ZELVO_MOST_RULES;
  std::array<Alarm, ZELVO_MOST_RULES + 1> rule_alarms_;  // the last one is the face region's
  Alarms<ZELVO_MOST_RULES> saved_rules_;                 // as the last pass left them
  Alarms<ZELVO_MOST_TARGETS> saved_targets_;
  IntelRules rules_ = {};
  IntelLaneRules lanes_ = {};
  std::array<bool, ZELVO_MOST_LANES> lane_alarms_ = {};
  IntelLaneStatistics lane_statistics_ = {};
  IntelIncident incident_ = {};
  bool keeps_incident_ = false;
  int incident_passes_ = 0;
};
