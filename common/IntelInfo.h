#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "common/MediaTypes.h"

// The analysis data of one frame time: what intelligent cameras found in the picture. The application gets this
// very record in its draw callback, so its layout never changes. Coordinates go from 0 to 1 across the picture.
// Members named reserved carry nothing that anyone here knows.

// The first word of the record: which sections hold.
enum IntelSection : uint32_t {
  kIntelTargets = 0x1,
  kIntelEvent = 0x2,
  kIntelRules = 0x4,
  kIntelFaceRegion = 0x8,
  kIntelIncident = 0x10,
  kIntelEventList = 0x20,
  kIntelMotion = 0x40,
  kIntelLaneRules = 0x80,
  kIntelLaneStatistics = 0x200,
  kIntelCodec = 0x400,
  kIntelText = 0x800,
  kIntelDevice = 0x1000,
  kIntelThermal = 0x2000,
  kIntelAddition = 0x4000,
  kIntelRecord12 = 0x8000,
  kIntelPictureInfo = 0x10000,
  kIntelRecord14 = 0x20000,
  kIntelRecord104 = 0x40000,
  kIntelFisheye = 0x80000,
  kIntelEagleEye = 0x100000,
};

// What a record on its way to the renderer brings, in PRIVATE_DIS::kind.
enum IntelKind : uint32_t {
  kIntelKindAnalysis = 20,
  kIntelKindMotion = 30,
  kIntelKindCodec = 40,  // bytes of the stream instead of a record
  kIntelKindText = 50,
  kIntelKindThermal = 60,
  kIntelKindPictureInfo = 70,
  kIntelKindFisheye = 80,
  kIntelKindEagleEye = 90,
};

struct IntelPoint {
  float x;
  float y;
};

struct IntelRect {
  float x;
  float y;
  float width;
  float height;
};

struct IntelPolygon {
  static constexpr uint32_t kMost = 10;
  uint32_t count;
  IntelPoint point[kMost];
};

// Values of a rule, integers or floats by its type.
union IntelValue {
  uint32_t number;
  float ratio;
};

struct IntelTarget {
  uint32_t id;
  uint8_t type;
  uint8_t flag;
  uint8_t reserved[6];
  IntelRect rect;
};
struct IntelTargets {
  static constexpr uint32_t kMost = 30;
  uint8_t count;
  uint8_t reserved[7];
  IntelTarget target[kMost];
};

struct IntelEvent {
  uint8_t reserved0;
  uint8_t state;
  uint8_t reserved1[6];
  uint8_t rule_id;
  uint8_t level;
  uint8_t rule_count;  // further rules that the event concerns
  uint8_t rule_ids[4];
  uint8_t reserved2;
  uint32_t type;
  IntelValue value[6];
  IntelPolygon region;
  IntelTarget target;
};

struct IntelRule {
  uint8_t id;
  uint8_t reserved0;
  uint8_t mode;  // 2: an open line
  uint8_t reserved1;
  uint32_t type;
  uint32_t reserved2[7];
  IntelValue value[16];
  IntelPolygon region;
};
struct IntelRules {
  static constexpr uint32_t kMost = 64;
  uint32_t count;  // the top byte may name a part of the rules
  IntelRule rule[kMost];

  uint32_t Count() const { return std::min(count & 0xFFFFFF, kMost); }
};

struct IntelIncident {
  uint8_t present;
  uint8_t state;
  uint8_t type;
  uint8_t flag;
  uint32_t lane;
  IntelRect rect;
  uint32_t value;
  IntelPoint arrow[2];  // from, to
};

struct IntelFaceRegion {
  uint8_t enabled;
  uint8_t reserved0[3];
  uint32_t value;
  uint32_t reserved1[4];
  uint32_t type;
  uint32_t reserved2[5];
  uint32_t has_sizes;
  uint32_t size_type;
  IntelRect smallest;
  IntelRect largest;
  IntelPolygon region;
};

struct IntelListedEvent {
  uint8_t present;
  uint8_t value;
  uint8_t reserved0[6];
  uint32_t kind;
  IntelValue detail[4];
  uint32_t reserved1[4];
};
struct IntelEventList {
  static constexpr uint32_t kMost = 64;
  uint8_t count;
  uint8_t reserved[7];
  IntelListedEvent event[kMost];
};

// Cells in which something moved: a bit each, from the highest of a byte to the lowest.
struct _MOTION_DETECT_INFO {
  static constexpr uint32_t kMostRows = 2000;
  static constexpr uint32_t kRowSize = 32;
  uint32_t reference_width;  // of the picture that the cells are for
  uint32_t reference_height;
  uint32_t cell_width;
  uint32_t cell_height;
  uint32_t columns;
  uint32_t rows;
  uint8_t row[kMostRows][kRowSize];
};

struct IntelLaneRule {
  uint8_t lane;
  uint8_t flag[3];
  uint32_t reserved;
  uint32_t value;
  uint32_t state;
  uint32_t type;
  IntelPoint line[4];
  IntelPolygon region;
};
struct IntelLaneRules {
  static constexpr uint32_t kMost = 8;
  uint32_t count;
  IntelLaneRule lane[kMost];
};

struct IntelLaneStatistic {
  uint32_t lane;
  uint32_t flag;
  uint32_t state;  // 1 in alarm, 2 no longer
  uint32_t count[4];
  float ratio[5];
  uint32_t length;
  float area[3];
  uint32_t kind;
  uint32_t number[5];
  uint32_t value;
};
struct IntelLaneStatistics {
  static constexpr uint32_t kMost = 8;
  uint8_t count;
  uint8_t reserved[3];
  IntelLaneStatistic lane[kMost];
};

struct IntelTextLine {
  uint32_t x;
  uint32_t y;
  uint32_t length;
  uint32_t attribute;
  uint8_t text[44];
};
struct IntelText {
  static constexpr uint32_t kMost = 32;
  static constexpr uint32_t kPlain = 0xFFFFFFFF;
  uint32_t magic;  // "TEXT", or kPlain: lines without length and attribute
  uint32_t header[3];
  uint32_t count;
  uint32_t header_end[2];
  uint32_t x_scale;
  uint32_t y_scale;
  IntelTextLine line[kMost];
};

struct IntelDevice {
  uint16_t type;
  uint16_t length;  // in units of 8 bytes
  uint32_t value[3];
  uint8_t state[2];
  uint8_t address[6];
};

struct IntelAddition {
  uint8_t data[64];
  uint32_t length;
};

struct IntelPictureInfo {
  uint32_t value;
  uint32_t type;
  uint32_t width;
  uint32_t height;
  float x;
  float y;
  uint32_t reserved[2];
  uint32_t unused;  // once an address
  uint32_t length;
};

struct IntelCircle {
  float left;
  float right;
  float top;
  float bottom;
  uint32_t width;  // of the picture, in pixels
  uint32_t height;
};

struct IntelEagleEye {
  uint32_t value[2];
  struct {
    float value[5];
  } view[8];
};

struct _INTEL_INFO {
  uint32_t sections;  // IntelSection
  IntelTargets targets;
  IntelEvent event;
  IntelRules rules;
  IntelIncident incident;
  IntelFaceRegion face_region;
  IntelEventList event_list;
  _MOTION_DETECT_INFO motion;
  IntelLaneRules lane_rules;
  IntelLaneStatistics lane_statistics;
  struct {
    uint32_t unused;  // once an address
    uint32_t length;
  } codec;
  IntelText text;
  IntelDevice device;
  uint8_t thermal[8540];
  IntelAddition addition;
  uint8_t record12[668];
  IntelPictureInfo picture;
  uint8_t record14[1304];
  uint8_t record104[1460];
  IntelCircle fisheye;
  IntelEagleEye eagle_eye;
};

static_assert(sizeof(_INTEL_INFO) == kIntelInfoSize);
static_assert(offsetof(_INTEL_INFO, event) == 852 && sizeof(IntelEvent) == 156);
static_assert(offsetof(IntelEvent, target) == 128 && offsetof(IntelTarget, rect) == 12);
static_assert(offsetof(_INTEL_INFO, rules) == 1008 && sizeof(IntelRule) == 184);
static_assert(offsetof(IntelRule, value) == 36 && offsetof(IntelRule, region) == 100);
static_assert(offsetof(_INTEL_INFO, incident) == 12788 && offsetof(IntelIncident, arrow) == 28);
static_assert(offsetof(_INTEL_INFO, face_region) == 12832 && offsetof(IntelFaceRegion, type) == 24);
static_assert(offsetof(IntelFaceRegion, has_sizes) == 48 && offsetof(IntelFaceRegion, region) == 88);
static_assert(offsetof(_INTEL_INFO, event_list) == 13004 && sizeof(IntelListedEvent) == 44);
static_assert(offsetof(_INTEL_INFO, motion) == 15828 && sizeof(_MOTION_DETECT_INFO) == 64024);
static_assert(offsetof(_INTEL_INFO, lane_rules) == 79852 && sizeof(IntelLaneRule) == 136);
static_assert(offsetof(_INTEL_INFO, lane_statistics) == 80944 && sizeof(IntelLaneStatistic) == 92);
static_assert(offsetof(_INTEL_INFO, codec) == 81684);
static_assert(offsetof(_INTEL_INFO, text) == 81692 && sizeof(IntelText) == 1956);
static_assert(offsetof(_INTEL_INFO, device) == 83648 && sizeof(IntelDevice) == 24);
static_assert(offsetof(_INTEL_INFO, thermal) == 83672);
static_assert(offsetof(_INTEL_INFO, addition) == 92212);
static_assert(offsetof(_INTEL_INFO, record12) == 92280);
static_assert(offsetof(_INTEL_INFO, picture) == 92948 && offsetof(IntelPictureInfo, unused) == 32);
static_assert(offsetof(_INTEL_INFO, record14) == 92988);
static_assert(offsetof(_INTEL_INFO, record104) == 94292);
static_assert(offsetof(_INTEL_INFO, fisheye) == 95752);
static_assert(offsetof(_INTEL_INFO, eagle_eye) == 95776);
