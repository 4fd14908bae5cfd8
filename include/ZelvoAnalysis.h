/* The analysis record: what a camera found in one picture. Zelvo_RegisterIVSDrawFunCB and Zelvo_SetDisplayInnerCB hand
 * it over, and the library then draws none of it. Its layout never changes. Plain C99.
 *
 * Only the sections whose bit is set in its first word hold; the others have stale bytes, their counts too. Each list
 * has a count in front, and only so many of its entries hold. Take no more of them than its ZELVO_MOST_... limit,
 * whatever the count says; the draw callback gets at most 8 rules and 8 listed events.
 *
 * Coordinates go from 0 to 1, from the upper left corner across the whole picture as it was decoded: not turned, and no
 * part of it. Members named reserved carry nothing that is known. */
#ifndef ZELVO_ANALYSIS_H
#define ZELVO_ANALYSIS_H

#include <stdint.h>

/* The bits of _INTEL_INFO.sections, named after its members. */
#define ZELVO_HAS_TARGETS 0x1u
#define ZELVO_HAS_EVENT 0x2u
#define ZELVO_HAS_RULES 0x4u
#define ZELVO_HAS_FACE_REGION 0x8u
#define ZELVO_HAS_INCIDENT 0x10u
#define ZELVO_HAS_EVENT_LIST 0x20u
#define ZELVO_HAS_MOTION 0x40u
#define ZELVO_HAS_LANE_RULES 0x80u
#define ZELVO_HAS_LANE_STATISTICS 0x200u
#define ZELVO_HAS_CODEC 0x400u
#define ZELVO_HAS_TEXT 0x800u
#define ZELVO_HAS_DEVICE 0x1000u
#define ZELVO_HAS_THERMAL 0x2000u
#define ZELVO_HAS_ADDITION 0x4000u
#define ZELVO_HAS_RECORD_12 0x8000u
#define ZELVO_HAS_PICTURE_INFO 0x10000u
#define ZELVO_HAS_RECORD_14 0x20000u
#define ZELVO_HAS_RECORD_104 0x40000u
#define ZELVO_HAS_FISHEYE 0x80000u
#define ZELVO_HAS_EAGLE_EYE 0x100000u

#define ZELVO_MOST_POINTS 10u /* of a polygon */
#define ZELVO_MOST_TARGETS 30u
#define ZELVO_MOST_RULES 64u
#define ZELVO_MOST_EVENTS 64u
#define ZELVO_MOST_LANES 8u
#define ZELVO_MOST_TEXT_LINES 32u
#define ZELVO_MOST_MOTION_ROWS 2000u
#define ZELVO_MOTION_ROW_SIZE 32u /* bytes, of eight columns each */
#define ZELVO_PLAIN_TEXT 0xFFFFFFFFu

typedef struct IntelPoint {
  float x;
  float y;
} IntelPoint;

typedef struct IntelRect {
  float x; /* the upper left corner */
  float y;
  float width;
  float height;
} IntelRect;

typedef struct IntelPolygon {
  uint32_t count;
  IntelPoint point[ZELVO_MOST_POINTS];
} IntelPolygon;

/* Values of a rule, integers or floats by its type. */
typedef union IntelValue {
  uint32_t number;
  float ratio;
} IntelValue;

typedef struct IntelTarget {
  uint32_t id; /* stays while the camera follows it; newer cameras use the top byte too */
  uint8_t type;
  uint8_t flag;
  uint8_t reserved[6];
  IntelRect rect;
} IntelTarget;
typedef struct IntelTargets {
  uint8_t count;
  uint8_t reserved[7];
  IntelTarget target[ZELVO_MOST_TARGETS];
} IntelTargets;

/* A rule was broken by a target. A record holds one event: in play those of other rules, also of pictures that were
 * left out or that came while a live view was paused, come with the next pictures. Of several events of one rule the
 * last is told. */
typedef struct IntelEvent {
  uint8_t reserved0;
  uint8_t state;
  uint8_t reserved1[6];
  uint8_t rule_id;
  uint8_t level;
  uint8_t rule_count; /* further rules that the event concerns */
  uint8_t rule_ids[4];
  uint8_t reserved2;
  uint32_t type;
  IntelValue value[6];
  IntelPolygon region;
  IntelTarget target;
} IntelEvent;

typedef struct IntelRule {
  uint8_t id;
  uint8_t reserved0;
  uint8_t mode; /* 2: an open line */
  uint8_t reserved1;
  uint32_t type;
  uint32_t reserved2[7];
  IntelValue value[16];
  IntelPolygon region;
} IntelRule;
/* A camera may send them only once: they hold until the next record that has rules, be it none. */
typedef struct IntelRules {
  uint32_t count; /* the top byte is no part of it, but an id that newer cameras give the list: use ZelvoRuleCount */
  IntelRule rule[ZELVO_MOST_RULES];
} IntelRules;

static inline uint32_t ZelvoRuleCount(const IntelRules* rules) {
  const uint32_t count = rules->count & 0xFFFFFFu;
  return count < ZELVO_MOST_RULES ? count : ZELVO_MOST_RULES;
}

typedef struct IntelIncident {
  uint8_t present;
  uint8_t state;
  uint8_t type;
  uint8_t flag;
  uint32_t lane;
  IntelRect rect;
  uint32_t value;
  IntelPoint arrow[2]; /* from, to */
} IntelIncident;

typedef struct IntelFaceRegion {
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
} IntelFaceRegion;

typedef struct IntelListedEvent {
  uint8_t present;
  uint8_t value;
  uint8_t reserved0[6];
  uint32_t kind;
  IntelValue detail[4];
  uint32_t reserved1[4];
} IntelListedEvent;
typedef struct IntelEventList {
  uint8_t count;
  uint8_t reserved[7];
  IntelListedEvent event[ZELVO_MOST_EVENTS];
} IntelEventList;

/* Cells in which something moved: a bit each, from the highest of a byte to the lowest. */
typedef struct _MOTION_DETECT_INFO {
  uint32_t reference_width; /* of the picture that the cells are for */
  uint32_t reference_height;
  uint32_t cell_width;
  uint32_t cell_height;
  uint32_t columns;
  uint32_t rows;
  uint8_t row[ZELVO_MOST_MOTION_ROWS][ZELVO_MOTION_ROW_SIZE];
} _MOTION_DETECT_INFO;

typedef struct IntelLaneRule {
  uint8_t lane;
  uint8_t flag[3];
  uint32_t reserved;
  uint32_t value;
  uint32_t state;
  uint32_t type;
  IntelPoint line[4];
  IntelPolygon region;
} IntelLaneRule;
/* These and their statistics hold until others come, as rules do. */
typedef struct IntelLaneRules {
  uint32_t count;
  IntelLaneRule lane[ZELVO_MOST_LANES];
} IntelLaneRules;

typedef struct IntelLaneStatistic {
  uint32_t lane;
  uint32_t flag;
  uint32_t state; /* 1 in alarm, 2 no longer */
  uint32_t count[4];
  float ratio[5];
  uint32_t length;
  float area[3];
  uint32_t kind;
  uint32_t number[5];
  uint32_t value;
} IntelLaneStatistic;
typedef struct IntelLaneStatistics {
  uint8_t count;
  uint8_t reserved[3];
  IntelLaneStatistic lane[ZELVO_MOST_LANES];
} IntelLaneStatistics;

typedef struct IntelTextLine {
  uint32_t x;
  uint32_t y;
  uint32_t length;
  uint32_t attribute;
  uint8_t text[44];
} IntelTextLine;
typedef struct IntelText {
  uint32_t magic; /* "TEXT", or ZELVO_PLAIN_TEXT: lines without length and attribute */
  uint32_t header[3];
  uint32_t count;
  uint32_t header_end[2];
  uint32_t x_scale;
  uint32_t y_scale;
  IntelTextLine line[ZELVO_MOST_TEXT_LINES];
} IntelText;

typedef struct IntelDevice {
  uint16_t type;
  uint16_t length; /* in units of 8 bytes */
  uint32_t value[3];
  uint8_t state[2];
  uint8_t address[6];
} IntelDevice;

typedef struct IntelAddition {
  uint8_t data[64];
  uint32_t length;
} IntelAddition;

typedef struct IntelPictureInfo {
  uint32_t value;
  uint32_t type;
  uint32_t width;
  uint32_t height;
  float x;
  float y;
  uint32_t reserved[2];
  uint32_t unused; /* once an address */
  uint32_t length;
} IntelPictureInfo;

typedef struct IntelCircle {
  float left;
  float right;
  float top;
  float bottom;
  uint32_t width; /* of the picture, in pixels */
  uint32_t height;
} IntelCircle;

typedef struct IntelEagleEye {
  uint32_t value[2];
  struct {
    float value[5];
  } view[8];
} IntelEagleEye;

typedef struct _INTEL_INFO {
  uint32_t sections; /* ZELVO_HAS_... */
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
    uint32_t unused; /* once an address */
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
} _INTEL_INFO;

#endif
