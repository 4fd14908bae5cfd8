/*
 * Unpacks binary analysis records into the caller's sections, one field after another from an
 * IvsReader. The three IVS_DATA_sys_parse overloads go through Parse, which checks the record,
 * takes off the optional eight-byte header and calls the parser of that section; targets and face
 * regions are read without this step. The reader's position is the only link between fields, so
 * each read or skip must keep its place and width, or everything behind it shifts. The reader's
 * Result after the last field is the answer.
 */
#include "VCA_system/ivs_parser.h"

#include <algorithm>

#include "VCA_system/ivs_reader.h"

namespace {

constexpr uint32_t kLeastRecord = 4;

// A number from 1 to 32 stands for one bit.
uint32_t TypeBit(uint32_t number) {
  // The range check keeps the shift below 32. Number 8 gives 0x80; 0 and 33 to 63 give 0, a type
  // for which IvsReader::Values stores nothing.
  return number >= 1 && number <= 32 ? 1u << (number - 1) : 0;
}

// How many points a polygon has, in the upper five bits.
uint32_t PointCount(uint32_t byte) {
  // The lower three bits of the same byte count the values: 0x22 means 4 points and 2 values.
  return byte >> 3;
}

// The header of newer records.
struct Header {
  static constexpr uint32_t kSize = 8;
  uint16_t version;
  uint16_t capacity;
  uint16_t kind;

  // Reads six bytes, high byte first, without a check of its own; Parse makes sure beforehand that
  // eight are there.
  explicit Header(const uint8_t* data) : version(Word(data)), capacity(Word(data + 2)), kind(Word(data + 4)) {}
  // These versions are all that tells a header from plain data. The 0xFFFF that opens a version
  // preamble can't be mistaken for one.
  bool IsPresent() const { return version == 0x101 || version == 0x102; }

 private:
  static uint16_t Word(const uint8_t* data) { return static_cast<uint16_t>(data[0] << 8 | data[1]); }
};

// The type has to be known before the values, as it decides where they go. A first byte of 0x48
// gives mode 1 and type number 8, so type 0x80. The extra bytes come last and are skipped so that
// the next rule starts in the right place.
void get_rule_bits(IvsReader& reader, IntelRule* rule, uint32_t extra) {
  const uint32_t mode = reader.Bits(8);
  rule->mode = static_cast<uint8_t>(mode >> 6);
  rule->type = TypeBit(mode & 63);
  const uint32_t counts = reader.Bits(8);
  reader.Values(rule->value, rule->type, counts & 7);
  rule->id = static_cast<uint8_t>(reader.Bits(8));
  reader.Polygon(&rule->region, PointCount(counts));
  reader.SkipBytes(extra);
}

void get_event_bits(IvsReader& reader, IntelListedEvent* event, uint32_t extra) {
  event->present = 1;
  event->value = static_cast<uint8_t>(reader.Bits(8));
  event->kind = reader.Bits(32);
  // In an event the extra bytes lie between the kind and its details, not at the end as in a rule.
  reader.SkipBytes(extra);
  const bool has_version = reader.Version() != 0;
  IntelValue* const detail = event->detail;
  switch (event->kind) {
    case 0x10000000:
      detail[0].number = reader.Bits(8);
      break;
    case 0x80:
      // Without a version this kind has no details in the record, so nothing may be read here.
      for (uint32_t i = 0; has_version && i < 4; ++i) detail[i].ratio = reader.Ratio();
      break;
    case 0x100:
      detail[0].ratio = reader.Ratio();
      break;
    case 0x200:
      // The record holds the second number first.
      detail[1].number = reader.Bits(32);
      detail[0].number = reader.Bits(32);
      break;
    case 0x400:
      for (uint32_t i = 0; i < (has_version ? 4u : 1u); ++i) detail[i].ratio = reader.Ratio();
      break;
    case 0x100000:
      // Kept as a whole number up to 32767, not divided as Ratio() would.
      detail[0].ratio = static_cast<float>(reader.Bits(16) & 0x7FFF);
      break;
    default:
      break;
  }
}

// Reads only to get past the trajectory, as its codes vary in length and can't be skipped unread.
// The first point has no pair of its own: 3 points mean two pairs, then four codes with a
// rectangle or one without.
void SkipTrajectory(IvsReader& reader, bool has_rect) {
  constexpr uint32_t kMostPoints = 10;
  uint32_t points = reader.Bits(5);
  if (points > kMostPoints) points = 1;
  reader.SkipBits(26);
  for (uint32_t i = 1; has_rect && i < points; ++i) {
    reader.Se();
    reader.Se();
  }
  for (uint32_t i = 0; i < (has_rect ? 4u : 1u); ++i) reader.Ue();
}

uint32_t IVS_EVENT_DATA_sys_parse(IntelEvent* event, const INTEL_RECORD& record, const Header* header) {
  if (record.length < kLeastRecord) return kIntelRefused;
  IvsReader reader(record, header ? Header::kSize : 0);
  const uint32_t state = reader.Bits(8);
  event->state = static_cast<uint8_t>(state >> 5);
  // The low four bits count extra bytes: 0x63 is state 3 with three bytes to skip.
  reader.SkipBytes(state & 15);
  const uint32_t type = reader.Bits(8);
  event->level = static_cast<uint8_t>(type >> 6);
  event->type = TypeBit(type & 63);
  const uint32_t counts = reader.Bits(8);
  reader.Values(event->value, event->type, counts & 7);
  reader.Polygon(&event->region, PointCount(counts));
  event->rule_id = static_cast<uint8_t>(reader.Bits(8));
  if (reader.Version() == 0) reader.SkipBytes(8);
  // The extra byte of long ids lands in the top eight bits and the word fills the low fifteen:
  // 0x12 and 0x8034 give 0x12000034.
  const uint32_t part = reader.HasLongIds() ? reader.Bits(8) << 24 : 0;
  event->target.id = part | (reader.Bits(16) & 0x7FFF);
  event->target.type = static_cast<uint8_t>(reader.Bits(8));
  event->target.rect = reader.Rect();
  return reader.Result();
}

uint32_t IVS_RULE_DATA_sys_parse(IntelRules* rules, const INTEL_RECORD& record, const Header* header) {
  constexpr uint32_t kMostWithoutHeader = 8;
  if (record.length < kLeastRecord) return kIntelRefused;
  IvsReader reader(record, header ? Header::kSize : 0);
  const uint32_t most = header ? header->capacity : kMostWithoutHeader;
  // Another capacity leaves the rules unchanged and still counts as parsed, whereas the event list
  // refuses it.
  if (most != 8 && most != 16 && most != ZELVO_MOST_RULES) return kIntelParsed;
  rules->count = reader.Bits(8);
  // With long ids the first byte moves to the top and the second is the number of rules: 5 and 3
  // give 0x05000003. That is why the check below looks at the low 24 bits only.
  if (header && reader.HasLongIds()) rules->count = rules->count << 24 | reader.Bits(8);
  if ((rules->count & 0xFFFFFF) > most) rules->count = 0;
  const uint32_t extra = reader.Bits(8) & 0x7F;
  for (uint32_t i = 0; i < ZelvoRuleCount(rules); ++i) get_rule_bits(reader, &rules->rule[i], extra);
  return reader.Result();
}

uint32_t IVS_EVENT_LIST_sys_parse(IntelEventList* list, const INTEL_RECORD& record, const Header* header) {
  constexpr uint32_t kMostWithoutHeader = 8;
  IvsReader reader(record, header ? Header::kSize : 0);
  const uint32_t most = header ? header->capacity : kMostWithoutHeader;
  if (most != 8 && most != 16 && most != ZELVO_MOST_EVENTS) return kIntelRefused;
  const uint32_t count = reader.Bits(8);
  // The count is only stored. Which events get read depends on the presence bits, even where the
  // count was too high and became 0.
  list->count = static_cast<uint8_t>(count > most ? 0 : count);
  const uint32_t sizes = reader.Bits(8);
  // Room for 64 flags, one per slot, so ZELVO_MOST_EVENTS can't go beyond that. Without a header
  // one byte covers the eight slots.
  uint8_t presence[8] = {};
  for (uint32_t i = 0; i < (header ? 8u : 1u); ++i) presence[i] = static_cast<uint8_t>(reader.Bits(8));
  // A size byte of 0x1A skips three bytes here and two more in each event.
  reader.SkipBytes(sizes >> 3 & 15);
  // Short lists with a header come without their events.
  const bool has_events = !header || most > kMostWithoutHeader;
  // Goes through all slots the record may fill, so that events of an earlier record don't stay
  // present. Slot 10 is bit 2 of presence[1].
  for (uint32_t i = 0; i < most; ++i) {
    list->event[i].present = 0;
    if (has_events && (presence[i / 8] >> (i % 8) & 1)) get_event_bits(reader, &list->event[i], sizes & 7);
  }
  return reader.Result();
}

enum RecordKind : uint16_t { kEventRecord = 2, kRuleRecord = 3, kEventListRecord = 4 };

template <class Section>
uint32_t Parse(Section* section, const INTEL_RECORD& record, RecordKind kind,
               uint32_t (*parse)(Section*, const INTEL_RECORD&, const Header*)) {
  if (!section || !record.data) return kIntelNoData;
  // Holds for records without a header too, since the first bytes must be read to find out.
  if (record.length < Header::kSize) return kIntelRefused;
  const Header header(record.data);
  if (!header.IsPresent()) return parse(section, record, nullptr);
  if (header.kind != kind) return kIntelRefused;
  // The parser sees only what follows the header, so a version preamble is looked for behind it.
  return parse(section, {record.data + Header::kSize, record.length - Header::kSize}, &header);
}

}  // namespace

uint32_t IVS_DATA_sys_parse(IntelEvent* event, const INTEL_RECORD& record) {
  return Parse(event, record, kEventRecord, IVS_EVENT_DATA_sys_parse);
}

uint32_t IVS_DATA_sys_parse(IntelRules* rules, const INTEL_RECORD& record) {
  return Parse(rules, record, kRuleRecord, IVS_RULE_DATA_sys_parse);
}

uint32_t IVS_DATA_sys_parse(IntelEventList* list, const INTEL_RECORD& record) {
  return Parse(list, record, kEventListRecord, IVS_EVENT_LIST_sys_parse);
}

uint32_t IVS_META_DATA_sys_parse(IntelTargets* targets, const INTEL_RECORD& record) {
  if (!targets || !record.data) return kIntelNoData;
  IvsReader reader(record);
  const uint32_t count = reader.Bits(8);
  // Targets beyond the most are left unread, while too many rules or events set their count to 0.
  targets->count = static_cast<uint8_t>(std::min(count, ZELVO_MOST_TARGETS));
  const uint32_t sizes = reader.Bits(8);
  const uint32_t extra = sizes & 15;
  reader.SkipBytes(sizes >> 4 & 7);
  const auto x_scale = static_cast<float>(reader.Bits(16) & 0x7FFF);
  const auto y_scale = static_cast<float>(reader.Bits(16) & 0x7FFF);
  // A zero scale would divide by zero below. It also means that each target has one code in place
  // of four.
  const bool has_rect = x_scale != 0 && y_scale != 0;
  for (uint32_t i = 0; i < targets->count; ++i) {
    IntelTarget& target = targets->target[i];
    // The codes of the target before may end in the middle of a byte.
    reader.Align();
    // The flag is the top bit of the first extra byte, hence one byte less to skip. Without extra
    // bytes the flag keeps its old value.
    if (extra) {
      target.flag = static_cast<uint8_t>(reader.Bits(8) >> 7);
      reader.SkipBytes(extra - 1);
    }
    target.type = static_cast<uint8_t>(reader.Bits(4));
    const uint32_t part = reader.HasLongIds() ? reader.Bits(8) << 24 : 0;
    target.id = part | reader.Bits(15);
    // Read even without a rectangle, to get past it. With one, 480 at a scale of 1920 becomes
    // 0.25.
    const uint32_t x = reader.Ue();
    if (has_rect) {
      target.rect.x = static_cast<float>(x) / x_scale;
      target.rect.y = static_cast<float>(reader.Ue()) / y_scale;
      target.rect.width = static_cast<float>(reader.Ue()) / x_scale;
      target.rect.height = static_cast<float>(reader.Ue()) / y_scale;
    }
    if (reader.Version() == 0) SkipTrajectory(reader, has_rect);
  }
  return reader.Result();
}

uint32_t IVS_FACE_DETECT_RULE_sys_parse(IntelFaceRegion* region, const INTEL_RECORD& record) {
  if (!region || !record.data) return kIntelNoData;
  // A record too short to hold a region switches the search off and isn't an error.
  region->enabled = record.length >= kLeastRecord;
  if (!region->enabled) return kIntelParsed;
  // A leading 0xFFFF is ordinary data here.
  IvsReader reader = IvsReader::WithoutVersion(record);
  const uint32_t sizes = reader.Bits(8);
  reader.SkipBytes(sizes >> 3 & 15);
  reader.SkipBytes(sizes & 7);
  region->value = reader.Bits(8);
  region->type = reader.Bits(32);
  region->has_sizes = reader.Bits(8);
  if (region->has_sizes) {
    region->size_type = reader.Bits(8);
    region->smallest = reader.Rect();
    region->largest = reader.Rect();
  }
  reader.Polygon(&region->region, reader.Bits(8));
  return reader.Result();
}
