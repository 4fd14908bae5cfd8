/*
 * Numbers the kinds of records that go to the renderer, and pins the layout of _INTEL_INFO at
 * compile time. A changed field, type or packing that moves one of the checked offsets stops the
 * build.
 */
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "ZelvoAnalysis.h"
#include "common/MediaTypes.h"

// What a record on its way to the renderer brings, in PRIVATE_DIS::kind.
enum IntelKind : uint32_t {
  // The values are written out, so a new kind can be put in without renumbering the others.
  kIntelKindAnalysis = 20,
  kIntelKindMotion = 30,
  kIntelKindCodec = 40,  // bytes of the stream instead of a record
  kIntelKindText = 50,
  kIntelKindThermal = 60,
  kIntelKindPictureInfo = 70,
  kIntelKindFisheye = 80,
  kIntelKindEagleEye = 90,
};

// Applications get the very record that is gathered here.
static_assert(sizeof(_INTEL_INFO) == kIntelInfoSize);
// The event ends where the rules begin: 852 + 156 = 1008.
static_assert(offsetof(_INTEL_INFO, event) == 852 && sizeof(IntelEvent) == 156);
static_assert(offsetof(IntelEvent, target) == 128 && offsetof(IntelTarget, rect) == 12);
// Up to the incident at 12788 there are 11780 bytes, room for 64 rules of 184 bytes and 4 bytes
// more.
static_assert(offsetof(_INTEL_INFO, rules) == 1008 && sizeof(IntelRule) == 184);
static_assert(offsetof(IntelRule, value) == 36 && offsetof(IntelRule, region) == 100);
static_assert(offsetof(_INTEL_INFO, incident) == 12788 && offsetof(IntelIncident, arrow) == 28);
static_assert(offsetof(_INTEL_INFO, face_region) == 12832 && offsetof(IntelFaceRegion, type) == 24);
static_assert(offsetof(IntelFaceRegion, has_sizes) == 48 && offsetof(IntelFaceRegion, region) == 88);
static_assert(offsetof(_INTEL_INFO, event_list) == 13004 && sizeof(IntelListedEvent) == 44);
// 15828 + 64024 = 79852, so the lane rules follow without a gap.
static_assert(offsetof(_INTEL_INFO, motion) == 15828 && sizeof(_MOTION_DETECT_INFO) == 64024);
static_assert(offsetof(_INTEL_INFO, lane_rules) == 79852 && sizeof(IntelLaneRule) == 136);
static_assert(offsetof(_INTEL_INFO, lane_statistics) == 80944 && sizeof(IntelLaneStatistic) == 92);
static_assert(offsetof(_INTEL_INFO, codec) == 81684);
// The same holds here: 81692 + 1956 = 83648 for the device, and 24 more give 83672 for the thermal
// part.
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
