/*
 * Feeds hand-made bit strings to the parsers of video analysis and traffic records and checks the
 * structures they fill. A test writes the fields in the order in which the parser reads them,
 * using 0xEE for many bytes that no check depends on. Positions come out as shares of 1: the video
 * records count in 0x7FFF, the traffic records in 0xFFFF. Damaged or cut records are given too,
 * since the result code and what is left in the structure are both part of the contract.
 */
#include <gtest/gtest.h>

#include <memory>

#include "ITS_SYSTEM/its_parser.h"
#include "VCA_system/ivs_parser.h"
#include "tests/analysis/BitString.h"

namespace {

constexpr uint16_t kHalf = 0x4000;  // of 0x7FFF

TEST(IvsTargets, AreReadInEveryVersion) {
  struct Case {
    const char* name;
    uint32_t version;  // 0: none is written
    uint32_t scale;
    uint32_t id;
  };
  // The long id has 8 more bits on top: 0x56 << 24 | 0x1234 is 0x56001234.
  for (const Case& row : {Case{"with trajectories", 0, 100, 0x1234}, Case{"with long ids", 0x400, 100, 0x56001234},
                          Case{"without sizes", 0, 0, 0x1234}}) {
    SCOPED_TRACE(row.name);
    BitString bits;
    if (row.version) bits.Bytes({0xFF, 0xFF}).Put(row.version, 16);
    bits.Bytes({2, 0x12, 0xEE}).Put(row.scale, 16).Put(row.scale, 16);
    for (uint32_t i = 0; i < 2; ++i) {
      // The codes of the previous target may end inside a byte, and the next target starts on a
      // whole one. The highest bit of 0x80 is the flag.
      bits.Align().Bytes({0x80, 0xEE}).Put(5, 4);
      if (row.version) bits.Put(0x56, 8);
      // A size of 10 on a scale of 100 gives 0.1. With a scale of 0 there is nothing to divide by,
      // and the rectangle is expected to be zero.
      bits.Put(0x1234 + i, 15).Ue(10);
      if (row.scale) bits.Ue(20).Ue(30).Ue(40);
      if (row.version) continue;
      // This tail belongs to the form without a version. The second target is read correctly only
      // if the parser steps over exactly these bits.
      bits.Put(3, 5).Put(7, 13).Put(7, 13);
      if (row.scale) bits.Ue(1).Ue(2).Ue(3).Ue(4);
      for (int k = 0; k < (row.scale ? 4 : 1); ++k) bits.Ue(100);
    }
    IntelTargets targets = {};
    ASSERT_EQ(IVS_META_DATA_sys_parse(&targets, bits.Record()), kIntelParsed);
    ASSERT_EQ(targets.count, 2);
    for (uint32_t i = 0; i < 2; ++i) {
      const IntelTarget& target = targets.target[i];
      EXPECT_EQ(target.id, row.id + i);
      EXPECT_EQ(target.type, 5);
      EXPECT_EQ(target.flag, 1);
      EXPECT_FLOAT_EQ(target.rect.x, row.scale ? 0.1f : 0);
      EXPECT_FLOAT_EQ(target.rect.height, row.scale ? 0.4f : 0);
    }
    // Half of the record ends among the targets. That must be reported and not read past.
    EXPECT_EQ(IVS_META_DATA_sys_parse(&targets, {bits.Record().data, bits.Record().length / 2}), kIntelOutOfRange);
  }
}

// More targets than fit are no error: of 40 the first 30 are kept, in their order, so the last one
// has id 29.
TEST(Targets, TheFirstThirtyOfACrowdAreRead) {
  BitString video, traffic;
  video.Bytes({0xFF, 0xFF, 0, 1, 40, 0, 0, 0, 0, 0});
  traffic.Bytes({0, 40});
  for (uint32_t i = 0; i < 40; ++i) {
    video.Align().Put(5, 4).Put(i, 15).Ue(10);
    traffic.Put(i, 32).Put(0, 8).Put(0, 32).Put(0, 32);
  }
  for (const auto& [parse, record] :
       {std::pair(&IVS_META_DATA_sys_parse, video.Record()), std::pair(&ITS_TARGET_LIST_sys_parse, traffic.Record())}) {
    IntelTargets targets = {};
    EXPECT_EQ(parse(&targets, record), kIntelParsed);
    ASSERT_EQ(targets.count, ZELVO_MOST_TARGETS);
    EXPECT_EQ(targets.target[29].id, 29u);
  }
}

// A rule of type 0x200 with four shares, two points and one byte more than known.
void PutRule(BitString& bits, uint8_t id) {
  // The type is written as the number of a bit, counted from 1: 10 becomes 1 << 9, which is 0x200.
  // The mode 2 is in the upper bits of the second byte.
  bits.Bytes({0x80 | 10, 2 << 3 | 4});
  for (int i = 0; i < 4; ++i) bits.Put(kHalf, 16);
  bits.Put(id, 8);
  for (int i = 0; i < 4; ++i) bits.Put(0x7FFF, 16);
  // A parser that didn't skip this byte would read each rule after the first one byte off.
  bits.Put(0xEE, 8);
}

TEST(IvsRules, AreAsManyAsTheFormatAllows) {
  struct Case {
    const char* name;
    uint32_t capacity;  // 0: without a header
    uint32_t version;
    uint32_t written;
    uint32_t count;
  };
  // Unlike a crowd of targets, too many rules aren't cut down: the record is parsed, but its count
  // is 0. 0x05000021 is part 5 with 33 rules.
  for (const Case& row :
       {Case{"old", 0, 0, 8, 8}, Case{"too many for the old format", 0, 0, 9, 0}, Case{"new", 16, 0, 9, 9},
        Case{"too many for their capacity", 8, 0, 9, 0}, Case{"a numbered part", 64, 0x400, 33, 0x05000021}}) {
    SCOPED_TRACE(row.name);
    BitString bits;
    if (row.capacity) bits.Put(0x102, 16).Put(row.capacity, 16).Put(3, 16).Put(0, 16);
    if (row.version) bits.Bytes({0xFF, 0xFF}).Put(row.version, 16).Put(5, 8);
    bits.Put(row.written, 8).Put(1, 8);
    for (uint32_t i = 0; i < row.written; ++i) PutRule(bits, static_cast<uint8_t>(i + 1));
    const auto rules = std::make_unique<IntelRules>();
    ASSERT_EQ(IVS_DATA_sys_parse(rules.get(), bits.Record()), kIntelParsed);
    EXPECT_EQ(rules->count, row.count);
    if (row.count == 0) continue;
    // ZelvoRuleCount leaves out the number of the part; with the plain count the index would lie
    // far outside the array.
    const IntelRule& last = rules->rule[ZelvoRuleCount(rules.get()) - 1];
    EXPECT_EQ(last.id, row.written);
    EXPECT_EQ(last.mode, 2);
    EXPECT_EQ(last.type, 0x200u);
    EXPECT_NEAR(last.value[3].ratio, 0.5f, 0.001f);
    EXPECT_EQ(last.region.count, 2u);
    EXPECT_FLOAT_EQ(last.region.point[1].y, 1.0f);
  }
}

TEST(IvsEvents, AreReadWithTheirTarget) {
  BitString bits;
  // 3 << 3 | 1 carries state 3 and level 1 in one byte.
  bits.Bytes({0x62, 0xEE, 0xEE, 0x41, 3 << 3 | 1}).Put(77, 16);
  for (int i = 0; i < 6; ++i) bits.Put(kHalf, 16);
  // The highest bit of 0x8123 doesn't belong to the id, which is 0x123.
  bits.Put(9, 8).Put(0, 32).Put(0, 32).Put(0x8123, 16).Put(6, 8);
  for (int i = 0; i < 4; ++i) bits.Put(0x7FFF, 16);
  IntelEvent event = {};
  // The type of the structure chooses among the functions of this name: rules, a single event or a
  // list of events.
  ASSERT_EQ(IVS_DATA_sys_parse(&event, bits.Record()), kIntelParsed);
  EXPECT_EQ(event.state, 3);
  EXPECT_EQ(event.level, 1);
  EXPECT_EQ(event.type, 1u);
  EXPECT_EQ(event.value[0].number, 77u);
  EXPECT_EQ(event.region.count, 3u);
  EXPECT_EQ(event.rule_id, 9);
  EXPECT_EQ(event.target.id, 0x123u);
  EXPECT_EQ(event.target.type, 6);
  EXPECT_FLOAT_EQ(event.target.rect.width, 1.0f);

  // A header that names rules must not have them written over an event.
  BitString rules;
  rules.Put(0x101, 16).Put(64, 16).Put(3, 16).Put(0, 16).Put(0, 32);
  EXPECT_EQ(IVS_DATA_sys_parse(&event, rules.Record()), kIntelRefused);
  EXPECT_EQ(IVS_DATA_sys_parse(&event, {bits.Record().data, 7}), kIntelRefused);
}

TEST(IvsEventList, HoldsThosePresent) {
  BitString bits;
  bits.Put(0x102, 16).Put(16, 16).Put(4, 16).Put(0, 16);
  // 0xFF, 0x01 has nine bits set, one for each of the events 0 to 8 that are written below.
  bits.Bytes({9, 1 << 3 | 2, 0xFF, 0x01, 0, 0, 0, 0, 0, 0, 0xEE});
  for (uint8_t i = 0; i < 9; ++i) bits.Put(i, 8).Put(0x10000000, 32).Bytes({0xEE, 0xEE, static_cast<uint8_t>(i + 100)});
  const auto list = std::make_unique<IntelEventList>();
  // Left over from an earlier use. The parser has to clear it, as only nine events are present.
  list->event[9].present = 1;
  ASSERT_EQ(IVS_DATA_sys_parse(list.get(), bits.Record()), kIntelParsed);
  EXPECT_EQ(list->count, 9);
  for (uint32_t i = 0; i < 16; ++i) EXPECT_EQ(list->event[i].present, i < 9) << i;
  EXPECT_EQ(list->event[8].value, 8);
  // The last byte of an entry is 100 plus its number, so the ninth gives 108.
  EXPECT_EQ(list->event[8].detail[0].number, 108u);
}

TEST(IvsFaceRegion, IsReadWithItsSizes) {
  BitString bits;
  bits.Bytes({1 << 3 | 1, 0xEE, 0xEE, 42}).Put(0x12345678, 32).Bytes({1, 2});
  for (int i = 0; i < 4; ++i) bits.Put(kHalf, 16);
  for (int i = 0; i < 4; ++i) bits.Put(0x7FFF, 16);
  // One point, with its x at the full share and its y at zero.
  bits.Put(1, 8).Put(0x7FFF, 16).Put(0, 16);
  IntelFaceRegion region = {};
  ASSERT_EQ(IVS_FACE_DETECT_RULE_sys_parse(&region, bits.Record()), kIntelParsed);
  EXPECT_EQ(region.enabled, 1);
  EXPECT_EQ(region.value, 42u);
  EXPECT_EQ(region.type, 0x12345678u);
  EXPECT_FLOAT_EQ(region.largest.x, 1.0f);
  EXPECT_EQ(region.region.count, 1u);
  EXPECT_FLOAT_EQ(region.region.point[0].x, 1.0f);
  // Three bytes are too few for a region, yet this counts as parsed and switches the region off,
  // although the structure still had enabled set from before.
  EXPECT_EQ(IVS_FACE_DETECT_RULE_sys_parse(&region, {bits.Record().data, 3}), kIntelParsed);
  EXPECT_EQ(region.enabled, 0);
}

TEST(ItsRecords, AreReadAndChecked) {
  BitString targets;
  targets.Put(0, 1).Put(1, 3).Put(0, 4).Put(1, 8);
  // The first bit is kept out of the id, whose halves 2 and 3 give 0x00020003. 0x8000 of 0xFFFF is
  // 32768 / 65535, a little more than a half.
  targets.Put(1, 1).Put(2, 15).Put(3, 16).Put(4, 8).Put(0xFFFF, 16).Put(0x8000, 16).Put(0, 16).Put(0, 16).Put(15, 4);
  IntelTargets section = {};
  ASSERT_EQ(ITS_TARGET_LIST_sys_parse(&section, targets.Record()), kIntelParsed);
  EXPECT_EQ(section.target[0].id, 0x00020003u);
  EXPECT_FLOAT_EQ(section.target[0].rect.x, 1.0f);
  EXPECT_FLOAT_EQ(section.target[0].rect.y, 0.50000763f);
  BitString many;
  // The count alone isn't the problem, since 40 targets are accepted above; here none of the
  // announced ones follows.
  many.Bytes({0, 31});
  EXPECT_EQ(ITS_TARGET_LIST_sys_parse(&section, many.Record()), kIntelOutOfRange);
  EXPECT_EQ(ITS_TARGET_LIST_sys_parse(&section, {targets.Record().data, 0}), kIntelNoData);

  // A lane with three points is refused. The fields before the points have been stored by then, so
  // the checks below hold in both rounds.
  for (const uint32_t points : {3u, 4u}) {
    BitString lane;
    lane.Put(1, 4).Put(0, 4).Put(7, 4).Put(5, 3).Put(99, 16).Put(1, 1).Put(2, 2);
    for (int i = 0; i < 8; ++i) lane.Put(0xFFFF, 16);
    lane.Put(points, 6);
    for (uint32_t i = 0; i < points * 2; ++i) lane.Put(0xFFFF, 16);
    IntelLaneRules rules = {};
    EXPECT_EQ(ITS_TPS_RULE_LIST_sys_parse(&rules, lane.Record()), points == 4 ? kIntelParsed : kIntelOutOfRange);
    EXPECT_EQ(rules.lane[0].lane, 7);
    EXPECT_EQ(rules.lane[0].value, 99u);
    EXPECT_EQ(rules.lane[0].type, 2u);
  }

  BitString incident;
  incident.Put(1, 1).Put(2, 2).Put(0, 1).Put(5, 3).Put(1, 1).Put(8, 8);
  for (int i = 0; i < 4; ++i) incident.Put(0, 16);
  incident.Put(0, 8).Put(300, 16);
  // Only the last of the four numbers isn't zero, which shows that the second point of the arrow
  // comes last, with y behind x.
  for (int i = 0; i < 4; ++i) incident.Put(i == 3 ? 0xFFFF : 0, 16);
  IntelIncident read = {};
  ASSERT_EQ(ITS_AID_INFO_sys_parse(&read, incident.Record()), kIntelParsed);
  EXPECT_EQ(read.type, 5);
  EXPECT_EQ(read.value, 300u);
  EXPECT_FLOAT_EQ(read.arrow[1].y, 1.0f);

  BitString statistics;
  statistics.Put(1, 4).Put(0, 4).Put(0, 24).Put(3, 4).Put(0, 1).Put(2, 3).Put(8, 8);
  // These numbers differ from each other, so a result shows which one was taken: the length 5 is
  // the fifth of the twelve, and the value 23 is the last byte.
  for (uint32_t i = 0; i < 12; ++i) statistics.Put(i + 1, 16);
  statistics.Put(17, 8);
  for (uint32_t i = 0; i < 5; ++i) statistics.Put(i + 50, 16);
  statistics.Put(23, 8);
  IntelLaneStatistics lanes = {};
  ASSERT_EQ(ITS_TPS_INFO_sys_parse(&lanes, statistics.Record()), kIntelParsed);
  EXPECT_EQ(lanes.lane[0].lane, 3u);
  EXPECT_EQ(lanes.lane[0].state, 2u);
  EXPECT_EQ(lanes.lane[0].length, 5u);
  EXPECT_EQ(lanes.lane[0].value, 23u);
}

}  // namespace
