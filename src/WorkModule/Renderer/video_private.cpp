// How analysis data and its pictures find each other.
#include <algorithm>
#include <cstddef>
#include <cstdlib>
#include <utility>

#include "src/WorkModule/Renderer/VideoDisplay.h"

namespace {

constexpr uint32_t kUserData = kIntelKindCodec;

struct Section {
  uint32_t bit;
  size_t offset;
  size_t size;
};
#define SECTION(bit, member) \
  { bit, offsetof(_INTEL_INFO, member), sizeof(_INTEL_INFO::member) }
// The sections that belong to a picture.
constexpr Section kSections[] = {
    SECTION(ZELVO_HAS_TARGETS, targets),
    SECTION(ZELVO_HAS_EVENT, event),
    SECTION(ZELVO_HAS_RULES, rules),
    SECTION(ZELVO_HAS_FACE_REGION, face_region),
    SECTION(ZELVO_HAS_INCIDENT, incident),
    SECTION(ZELVO_HAS_EVENT_LIST, event_list),
    SECTION(ZELVO_HAS_MOTION, motion),
    SECTION(ZELVO_HAS_LANE_RULES, lane_rules),
    SECTION(ZELVO_HAS_LANE_STATISTICS, lane_statistics),
    SECTION(ZELVO_HAS_DEVICE, device),
    SECTION(ZELVO_HAS_THERMAL, thermal),
    SECTION(ZELVO_HAS_ADDITION, addition),
    SECTION(ZELVO_HAS_RECORD_12, record12),
    SECTION(ZELVO_HAS_RECORD_14, record14),
    SECTION(ZELVO_HAS_RECORD_104, record104),
};
#undef SECTION

// They hold until others come.
constexpr uint32_t kLasting = ZELVO_HAS_RULES | ZELVO_HAS_LANE_RULES | ZELVO_HAS_LANE_STATISTICS;

// Records come from the decoder or, by way of the player, from anywhere in memory.
uint32_t SectionsOf(const uint8_t* record) {
  uint32_t sections;
  ZR_MemoryCopy(&sections, record, sizeof(sections));
  return sections;
}

bool ClearsRules(const uint8_t* record) {
  IntelRules rules;
  ZR_MemoryCopy(&rules.count, record + offsetof(_INTEL_INFO, rules), sizeof(rules.count));
  return (SectionsOf(record) & ZELVO_HAS_RULES) && ZelvoRuleCount(&rules) == 0;
}

void Merge(uint8_t* to, const uint8_t* from, uint32_t wanted = UINT32_MAX) {
  uint32_t sections = SectionsOf(to);
  for (const Section& section : kSections) {
    if (!(SectionsOf(from) & section.bit & wanted)) continue;
    ZR_MemoryCopy(to + section.offset, from + section.offset, section.size);
    sections |= section.bit;
  }
  ZR_MemoryCopy(to, &sections, sizeof(sections));
}

void ForgetRulesOf(uint8_t* record) {
  auto& info = *reinterpret_cast<_INTEL_INFO*>(record);
  info.rules.count = 0;
  info.sections |= ZELVO_HAS_RULES;
}

int64_t Since(uint32_t earlier, uint32_t later) {
  return static_cast<int32_t>(later - earlier);
}

void Switch(uint32_t* word, uint32_t bit, int on) {
  *word = on ? *word | bit : *word & ~bit;
}

}  // namespace

// Null when memory is short.
_INTEL_INFO* CVideoDisplay::RecordOf(DATA_NODE& picture) {
  if (!picture.ReserveExtra(kIntelInfoSize)) return nullptr;
  if (picture.extra_length == 0) ZR_ZeroMemory(picture.extra, sizeof(uint32_t));
  picture.extra_length = kIntelInfoSize;
  return reinterpret_cast<_INTEL_INFO*>(picture.extra);
}

bool CVideoDisplay::AddPrivateData(DATA_NODE& picture, const uint8_t* record, uint32_t sections) {
  if (!(SectionsOf(record) & sections)) return true;
  if (!RecordOf(picture)) return false;
  Merge(picture.extra, record, sections);
  return true;
}

uint32_t CVideoDisplay::InputPrivateData(uint8_t* data, uint32_t length, PRIVATE_DIS* info) {
  if (!data || length == 0 || !info || info->type != kRenderPrivate) return MP_E_PARAMETER;
  if (info->kind == kUserData) {
    KeepWatermark(data, length, info->time_stamp);
    return MP_OK;
  }
  if (length < kIntelInfoSize) return MP_E_PARAMETER;
  const uint32_t sections = SectionsOf(data);
  uint32_t result = MP_OK;
  switch (info->kind) {
    case kIntelKindText:
      break;
    case kIntelKindFisheye: {
      IntelCircle circle;
      ZR_MemoryCopy(&circle, data + offsetof(_INTEL_INFO, fisheye), sizeof(circle));
      fisheye_.ProcessFishEyeInfo(circle);
      break;
    }
    case kIntelKindPictureInfo:
      if (sections & ZELVO_HAS_PICTURE_INFO) TellDisplays(data, length, info->time_stamp);
      break;
    case kIntelKindEagleEye:
      if (sections & ZELVO_HAS_EAGLE_EYE) TellDisplays(data, length, info->time_stamp);
      break;
    default: {
      CMPLock lock(main_mutex_);
      result = KeepPrivateData(data, info->time_stamp);
      // Rules that were cleared leave the screen without waiting for a picture.
      if (ClearsRules(data)) TellDisplays(data, length, info->time_stamp);
    }
  }
  if (result == MP_E_NO_MEMORY) ReportNoMemory();
  return result;
}

// The waiting picture that is on screen at that time.
DATA_NODE* CVideoDisplay::FindPicture(uint32_t time_stamp) {
  DATA_NODE* near = nullptr;
  for (CDataCtrl* const queue : {queues_[kMain].get(), reverse_.on ? queues_[kReverse].get() : nullptr}) {
    DATA_NODE* picture = nullptr;
    if (!queue) continue;
    if (queue->FindDataNodeBySameTime(time_stamp, &picture) == MP_OK) return picture;
    if (queue->FindDataNodeByTime(time_stamp, &picture, frame_interval_) != MP_OK) continue;
    if (std::abs(Since(time_stamp, picture->frame.time_stamp)) <= frame_interval_ / 2) near = picture;
  }
  return near;
}

// Gives the data to the picture of its time, when it waits already, or keeps it for pictures still to come.
uint32_t CVideoDisplay::KeepPrivateData(const uint8_t* data, uint32_t time_stamp) {
  if (SectionsOf(data) == 0) return MP_OK;
  const uint32_t result = CreateQueue(kPrivate, kIntelInfoSize);
  if (result != MP_OK) return result;
  CDataCtrl& records = *queues_[kPrivate];

  if (SectionsOf(data) & ZELVO_HAS_EVENT) {
    constexpr size_t kMostEvents = 4096;  // a camera's 64 rules may alarm on every picture
    if (events_.size() == kMostEvents) events_.pop_front();
    ZR_MemoryCopy(&events_.emplace_back(time_stamp).event, data + offsetof(_INTEL_INFO, event), sizeof(IntelEvent));
  }
  if (ClearsRules(data)) ForgetRules();
  if (DATA_NODE* const picture = FindPicture(time_stamp)) {
    return AddPrivateData(*picture, data, UINT32_MAX) ? MP_OK : MP_E_NO_MEMORY;
  }

  DATA_NODE* record = nullptr;
  if (records.FindDataNodeBySameTime(time_stamp, &record) == MP_OK) {
    Merge(record->data, data);
    return MP_OK;
  }
  record = records.GetSpareNode();
  if (!record) {
    const DATA_NODE* const oldest = records.GetHeadDataNode();
    DATA_NODE* const next = records.GetNextDataNode();
    if (oldest && next) {
      Merge(next->data, oldest->data, (kLasting | ZELVO_HAS_EVENT) & ~SectionsOf(next->data));
    }
    records.CommitRead();
    record = records.GetSpareNode();
  }
  if (!record) return MP_E_NO_ROOM;
  if (!record->ReserveData(kIntelInfoSize)) return MP_E_NO_MEMORY;
  ZR_MemoryCopy(record->data, data, kIntelInfoSize);
  record->data_length = kIntelInfoSize;
  record->kind = kDataPrivate;
  record->frame = {};
  record->frame.time_stamp = time_stamp;
  records.CommitWrite();
  return MP_OK;
}

// A picture takes the records of its time, and under them those that came too late for theirs, by up to most_late ms.
// Of older ones it takes what still holds, and for reverse play the events of those left out.
// Records come in the order of decoding: those of later pictures stay, and those that are used up have no sections.
uint32_t CVideoDisplay::AttachPrivateData(DATA_NODE& picture, uint32_t most_late) {
  if (!queues_[kPrivate]) return MP_OK;
  CDataCtrl& records = *queues_[kPrivate];
  const int64_t near = MsPerFrame(picture.frame.frame_rate) / 2;
  const uint32_t held = most_late > 0 ? kLasting | ZELVO_HAS_EVENT : kLasting;
  for (const int64_t least_age : {near + 1, -near}) {
    for (DATA_NODE* record = records.GetHeadDataNode(); record; record = records.GetNextDataNode()) {
      const int64_t age = Since(record->frame.time_stamp, picture.frame.time_stamp);
      if (age < least_age || SectionsOf(record->data) == 0) continue;
      const uint32_t sections = age <= near + most_late ? UINT32_MAX : held;
      if (!AddPrivateData(picture, record->data, sections)) return MP_E_NO_MEMORY;
      ZR_ZeroMemory(record->data, sizeof(uint32_t));
    }
  }
  for (const DATA_NODE* record; (record = records.GetDataNode()) && SectionsOf(record->data) == 0;) {
    records.CommitRead();
  }
  return MP_OK;
}

// Of a picture that is left out. A camera may send rules once; alarms find the next picture by themselves, but for
// reverse play.
void CVideoDisplay::PassOnAnalysis(const uint8_t* record) {
  DATA_NODE* const next = queues_[kMain]->GetDataNode();
  if (!next) return;
  const uint32_t own = next->extra_length ? SectionsOf(next->extra) : 0;
  AddPrivateData(*next, record, (reverse_.on ? ZELVO_HAS_EVENT : kLasting) & ~own);
}

void CVideoDisplay::ForgetRules() {
  CDataCtrl& records = *queues_[kPrivate];
  for (DATA_NODE* node = records.GetHeadDataNode(); node; node = records.GetNextDataNode()) {
    if (SectionsOf(node->data) != 0) ForgetRulesOf(node->data);
  }
  if (!queues_[kMain]) return;
  CDataCtrl& pictures = *queues_[kMain];
  for (DATA_NODE* node = pictures.GetHeadDataNode(); node; node = pictures.GetNextDataNode()) {
    if (node->extra_length) ForgetRulesOf(node->extra);
  }
}

// A picture may still be on its way through the decoder.
uint32_t CVideoDisplay::KeepWatermark(const uint8_t* data, uint32_t length, uint32_t time_stamp) {
  constexpr size_t kMost = 30;
  CMPLock lock(main_mutex_);
  if (watermarks_.size() == kMost) watermarks_.pop_front();
  watermarks_.push_back({time_stamp, {data, data + length}});
  DATA_NODE* const picture = FindPicture(time_stamp);
  return !picture || AttachWatermark(*picture) ? MP_OK : MP_E_NO_MEMORY;
}

bool CVideoDisplay::AttachWatermark(DATA_NODE& picture) {
  const auto mark = std::ranges::find(watermarks_, picture.frame.time_stamp, &Watermark::time_stamp);
  if (mark == watermarks_.end()) return true;
  RENDER_PARA frame = picture.frame;
  frame.watermark = mark->data.data();
  frame.watermark_length = static_cast<uint32_t>(mark->data.size());
  frame.watermark_present = 1;
  const bool is_attached = picture.SetFrame(frame);
  watermarks_.erase(mark);
  return is_attached;
}

void CVideoDisplay::TellDisplays(const uint8_t* data, uint32_t length, uint32_t time_stamp) {
  CMPLock lock(main_mutex_);
  for (const Window& window : windows_) {
    if (window.display) window.display->UpdatePrivateData(data, length, time_stamp);
  }
}

// In play the picture of an event may have been left out, for however long: the next one shows the alarm instead, and
// tells the application. A record has room for one event, those of other rules come with the pictures behind it.
// Behind a seek, and backwards, an alarm lasts as long as it does in play.
void CVideoDisplay::RaiseAlarms(DATA_NODE& picture) {
  CMPLock lock(main_mutex_);
  const RENDER_PARA& frame = picture.frame;
  const int64_t near = MsPerFrame(frame.frame_rate) / 2;
  const bool is_sought = std::exchange(sought_, std::nullopt) == frame.time_stamp;
  if (!reverse_.on && picture.extra_length > 0) RecordOf(picture)->sections &= ~ZELVO_HAS_EVENT;
  std::optional<uint8_t> told;
  std::erase_if(events_, [&](const Event& raised) {
    const int64_t age = Since(raised.time_stamp, frame.time_stamp);
    if (age < -near && !raised.is_due) return false;
    const uint32_t time = (reverse_.on || is_sought) && age > 0 ? raised.time_stamp : frame.time_stamp;
    for (const Window& window : windows_) {
      if (window.display && !raised.is_due) window.display->RaiseAlarm(raised.event, time);
    }
    if (reverse_.on || (is_sought && age > near)) return true;
    if (told.value_or(raised.event.rule_id) != raised.event.rule_id) return false;
    _INTEL_INFO* const record = RecordOf(picture);
    if (!record) return false;
    record->event = raised.event;
    record->sections |= ZELVO_HAS_EVENT;
    told = raised.event.rule_id;
    return true;
  });
  // Should the camera's clock begin anew, they still come next.
  for (Event& raised : events_) raised.is_due |= Since(raised.time_stamp, frame.time_stamp) >= -near;
}

uint32_t CVideoDisplay::RenderPrivateData(uint32_t kind, int on) {
  CMPLock lock(main_mutex_);
  for (const Window& window : windows_) {
    if (window.display) window.display->RenderPrivateData(kind, on);
  }
  constexpr uint32_t kRemembered = 1 | 2 | 8 | 16 | 32;
  Switch(&overlay_.kinds, kind & kRemembered, on);
  if (kind & 16) overlay_.may16 = on != 0;
  if (kind & 32) overlay_.may32 = on != 0;
  return MP_OK;
}

uint32_t CVideoDisplay::RenderPrivateDataEx(uint32_t kind, uint32_t sub_kind, int on) {
  CMPLock lock(main_mutex_);
  if ((kind & 16) && on == 1 && !overlay_.may16) return MP_E_ORDER;
  if ((kind & 32) && on == 1 && !overlay_.may32) return MP_E_ORDER;
  if ((kind & 32) && sub_kind > 7) return MP_E_NOT_SUPPORTED;
  for (const Window& window : windows_) {
    if (window.display) window.display->RenderPrivateDataEx(kind, sub_kind, on);
  }
  const auto remember = [=](uint32_t* word, uint32_t bits) {
    const uint32_t bit = sub_kind & bits;
    if (bit != 0 && (bit & (bit - 1)) == 0) Switch(word, bit, on);
  };
  if ((kind & 48) == 32) remember(&overlay_.sub_kinds32, 7);
  if ((kind & 48) == 16) remember(&overlay_.sub_kinds16, 15);
  return MP_OK;
}

uint32_t CVideoDisplay::SetOverlayPriInfoFlag(uint32_t kind, int) {
  constexpr uint32_t kKinds = 47;
  return (kind & 0xFF) < kKinds ? MP_OK : MP_E_NOT_SUPPORTED;
}

uint32_t CVideoDisplay::RegisterAdditionDataCB(uint32_t type, MP_AdditionDataCB function, void* user, int region,
                                               int channel) {
  if (static_cast<uint32_t>(region) >= kWindows) return MP_E_PARAMETER;
  CMPLock lock(main_mutex_);
  Window& window = windows_[static_cast<uint32_t>(region)];
  window.callback.addition_data = {type == kPictureData ? function : nullptr, user, channel};
  return MP_OK;
}
