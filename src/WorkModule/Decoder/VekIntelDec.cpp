/*
 * Turns private frames into sections of one shared record, info_, whose bits in sections tell
 * which are filled, and sends that record to the stage. Through DecodeFrame, analysis sections
 * gather until a frame with another time stamp, an empty call or SendOut sends them; motion waits
 * likewise, and other kinds go out at once. Through DecodeInputFrame the record starts empty and
 * keeps its bits, so that DecodeOutputFrame can hand it out. is_pulled_ tells the two ways apart,
 * and the next call of DecodeFrame or SendOut clears what pulling left.
 */
#include "src/WorkModule/Decoder/VekIntelDec.h"

#include <algorithm>
#include <cstdio>
#include <utility>

#include "ITS_SYSTEM/its_parser.h"
#include "VCA_system/ivs_parser.h"
#include "src/WorkModule/Decoder/intel_frames.h"

namespace {

// Types of private frames.
enum FrameType : uint32_t {
  kWatermarkFrame = 2,
  kVideoAnalysis = 3,
  kTrafficAnalysis = 4,
  kVideoAnalysis5 = 5,
  kTextFrame = 7,
  kMotionFrame = 8,
  kDeviceFrame = 11,
  kFrame12 = 12,
  kPictureInfoFrame = 13,
  kFrame14 = 14,
  kEagleEyeFrame = 15,
  kThermalFrame = 0x102,
  kFrame104 = 0x104,
  kFisheyeFrame = 0x200,
  kAdditionFrame = 0x801,
};

// What is gathered for one frame time.
constexpr uint32_t kAnalysisSections = 0x6D3BF;

// The types whose sections are gathered by time. One that is added here needs a case in
// TakeAnalysis too, or it ends in MP_E_NOT_SUPPORTED.
bool IsAnalysis(uint32_t type) {
  switch (type) {
    case kVideoAnalysis:
    case kTrafficAnalysis:
    case kVideoAnalysis5:
    case kDeviceFrame:
    case kFrame12:
    case kFrame14:
    case kFrame104:
    case kAdditionFrame:
      return true;
    default:
      return false;
  }
}

template <size_t size>
uint32_t CopyBytes(const INTEL_RECORD& record, uint8_t (&section)[size]) {
  // A longer record is accepted and its rest ignored; a shorter one is refused before anything is
  // written.
  if (record.length < size) return MP_E_PARAMETER;
  std::copy_n(record.data, size, section);
  return MP_OK;
}

}  // namespace

uint32_t CVekIntelDec::DecodeFrame(uint8_t* data, uint32_t length, void* record) {
  if (std::exchange(is_pulled_, false)) ForgetAll();
  uint32_t result = MP_OK;
  if (data && length != 0 && record) {
    const auto& frame = *static_cast<const INTEL_DEC_PARA*>(record);
    if (!IsAnalysis(frame.type)) return Take(data, length, frame);
    // With stamps 1000, 1000 and 1040 the first two frames share a record. The third sends it,
    // stamped 1000, and clears it before its own section goes in.
    if (frame.time_stamp != analysis_time_) {
      if (analysis_time_ != kNoTime && (info_.sections & ~ZELVO_HAS_MOTION)) Send(kIntelKindAnalysis, analysis_time_);
      ForgetAnalysis();
    }
    // Must come after the sending above, as Take moves analysis_time_ on to this frame.
    result = Take(data, length, frame);
  } else if (IsAnalysis(last_type_)) {
    result = Send(kIntelKindAnalysis, analysis_time_);
  } else if (last_type_ == kMotionFrame) {
    result = SendMotion();
  }
  return result == MP_E_NO_ROOM ? MP_E_PRIVATE_PENDING : result;
}

uint32_t CVekIntelDec::SendOut() {
  if (std::exchange(is_pulled_, false)) ForgetAll();
  // Motion goes first, under its own time. SendNow then clears its bit, so the test below doesn't
  // see it.
  SendMotion();
  if (info_.sections == 0) return MP_OK;
  Send(kIntelKindAnalysis, analysis_time_);
  ForgetAnalysis();
  return MP_OK;
}

uint32_t CVekIntelDec::DecodeInputFrame(_MP_DATA_* in) {
  if (!in || !in->data || in->length == 0 || !in->info) return MP_E_PARAMETER;
  const auto& frame = *static_cast<const INTEL_DEC_PARA*>(in->info);
  // Set before Take, as SendNow and TakeAnalysis behave differently for pulled frames.
  is_pulled_ = true;
  ForgetAll();
  return Take(in->data, in->length, frame);
}

// Gives a pointer into this object, not a copy: the content holds only until the next frame is
// taken or the sections are forgotten.
uint32_t CVekIntelDec::DecodeOutputFrame(_MP_DATA_* out) {
  if (!out) return MP_E_PARAMETER;
  *out = {reinterpret_cast<uint8_t*>(&info_), sizeof(info_), nullptr};
  return MP_OK;
}

uint32_t CVekIntelDec::ResetModual() {
  // With kNoTime, the next analysis frame in DecodeFrame clears what was gathered before without
  // sending it.
  analysis_time_ = motion_time_ = kNoTime;
  last_type_ = 0;
  is_pulled_ = false;
  return MP_OK;
}

uint32_t CVekIntelDec::Output(uint8_t* data, uint32_t length, uint32_t kind, uint32_t time_stamp) {
  constexpr int kPictures = 0;
  PRIVATE_DIS info = {kRenderPrivate, kind, time_stamp};
  const uint32_t result = stage_->DoOutput(kPictures, data, length, &info);
  if (result != MP_E_ORDER) return result;
  // Rules may come before the first picture, which otherwise connects its output.
  const _PIN_PROP_ property = {kPinVideo};
  // Tries just once more. If connecting fails, the caller gets the first MP_E_ORDER, not the error
  // of ConnectPin.
  return stage_->ConnectPin(kPictures, &property) == MP_OK ? stage_->DoOutput(kPictures, data, length, &info) : result;
}

uint32_t CVekIntelDec::Send(uint32_t kind, uint32_t time_stamp) {
  return Output(reinterpret_cast<uint8_t*>(&info_), sizeof(info_), kind, time_stamp);
}

uint32_t CVekIntelDec::SendMotion() {
  return info_.sections & ZELVO_HAS_MOTION ? SendNow(ZELVO_HAS_MOTION, kIntelKindMotion, motion_time_) : MP_OK;
}

// The bit is set for this one sending, so that later records don't repeat the section; a pulled
// record keeps it for DecodeOutputFrame. The whole of info_ goes out, so analysis gathered so far
// travels along.
uint32_t CVekIntelDec::SendNow(uint32_t section, uint32_t kind, uint32_t time_stamp) {
  info_.sections |= section;
  const uint32_t result = Send(kind, time_stamp);
  if (!is_pulled_) info_.sections &= ~section;
  return result;
}

void CVekIntelDec::ForgetAll() {
  ForgetAnalysis();
  info_.sections = 0;
}

void CVekIntelDec::ForgetAnalysis() {
  // Only the bits are cleared, the data of the sections stay. Incident.present is zeroed besides,
  // since the next parser starts from a copy of the old section.
  info_.sections &= ~kAnalysisSections;
  info_.incident.present = 0;
}

uint32_t CVekIntelDec::Take(uint8_t* data, uint32_t length, const INTEL_DEC_PARA& frame) {
  // Remembered even if the frame turns out bad: an empty call of DecodeFrame goes by it to choose
  // between sending analysis and motion.
  last_type_ = frame.type;
  const INTEL_RECORD record = {data, length};
  const std::span<const uint8_t> bytes(data, length);
  const uint32_t time = frame.time_stamp;
  uint32_t result;
  switch (frame.type) {
    case kWatermarkFrame:
      // Passes the frame's own bytes on; info_ isn't touched.
      return Output(data, length, kIntelKindCodec, time);
    case kMotionFrame:
      return TakeMotion(record, time);
    case kTextFrame:
      if (frame.sub_type > 2) return MP_E_NOT_SUPPORTED;
      result = ReadText(bytes, &info_.text);
      return result == MP_OK ? SendNow(ZELVO_HAS_TEXT, kIntelKindText, time) : result;
    case kThermalFrame:
      // CopyBytes alone would let longer frames through, but here the length has to match exactly.
      if (length != sizeof(info_.thermal)) {
        std::printf("tmx_rrrrrrrrrrr error TEMFrame dwDataLen:[%d]\n", static_cast<int>(length));
        return MP_E_PARAMETER;
      }
      CopyBytes(record, info_.thermal);
      return SendNow(ZELVO_HAS_THERMAL, kIntelKindThermal, time);
    case kPictureInfoFrame:
      result = ReadPictureInfo(bytes, &info_.picture);
      if (result == MP_OK) SendNow(ZELVO_HAS_PICTURE_INFO, kIntelKindPictureInfo, time);
      return result;
    case kFisheyeFrame:
      // Begins with whether there is a circle.
      if (length >= 2 && data[0] == 0 && data[1] == 0) return MP_OK;
      result = ReadFisheye(bytes, &info_.fisheye);
      return result == MP_OK ? SendNow(ZELVO_HAS_FISHEYE, kIntelKindFisheye, time) : result;
    case kEagleEyeFrame:
      result = ReadEagleEye(bytes, &info_.eagle_eye);
      return result == MP_OK ? SendNow(ZELVO_HAS_EAGLE_EYE, kIntelKindEagleEye, time) : result;
    default:
      if (!IsAnalysis(frame.type)) return MP_E_NOT_SUPPORTED;
      analysis_time_ = time;
      return TakeAnalysis(record, frame);
  }
}

uint32_t CVekIntelDec::TakeAnalysis(const INTEL_RECORD& record, const INTEL_DEC_PARA& frame) {
  // The parsers write before they know whether a record is good.
  const auto parse = [&](uint32_t bit, auto& section, auto parser) {
    // Parsing into a copy means that a bad record leaves the section of an earlier one, and its
    // bit, as they were.
    auto parsed = section;
    if (parser(&parsed, record) != kIntelParsed) return MP_E_DECODE;
    section = parsed;
    info_.sections |= bit;
    return MP_OK;
  };
  const auto keep = [&](uint32_t bit, uint32_t result) {
    if (result == MP_OK) info_.sections |= bit;
    return result;
  };
  // Called for three types of section, so a generic lambda stands in and the right call is chosen
  // for each.
  const auto parse_listed = [](auto* section, const INTEL_RECORD& from) { return IVS_DATA_sys_parse(section, from); };

  switch (frame.type) {
    case kVideoAnalysis:
    case kVideoAnalysis5:
      switch (frame.sub_type) {
        case 1:
          return parse(ZELVO_HAS_TARGETS, info_.targets, IVS_META_DATA_sys_parse);
        case 2:
          // A record holds one. What is pulled leaves by itself.
          if (!is_pulled_ && (info_.sections & ZELVO_HAS_EVENT)) Send(kIntelKindAnalysis, frame.time_stamp);
          return parse(ZELVO_HAS_EVENT, info_.event, parse_listed);
        case 3:
          return parse(ZELVO_HAS_RULES, info_.rules, parse_listed);
        case 5:
          return parse(ZELVO_HAS_EVENT_LIST, info_.event_list, parse_listed);
        case 0x8000:
          return parse(ZELVO_HAS_FACE_REGION, info_.face_region, IVS_FACE_DETECT_RULE_sys_parse);
        default:
          return MP_E_NOT_SUPPORTED;
      }
    case kTrafficAnalysis:
      switch (frame.sub_type) {
        case 1:
          return parse(ZELVO_HAS_TARGETS, info_.targets, ITS_TARGET_LIST_sys_parse);
        case 2:
          return parse(ZELVO_HAS_INCIDENT, info_.incident, ITS_AID_INFO_sys_parse);
        case 3:
          return parse(ZELVO_HAS_LANE_STATISTICS, info_.lane_statistics, ITS_TPS_INFO_sys_parse);
        case 5:
          return parse(ZELVO_HAS_LANE_RULES, info_.lane_rules, ITS_TPS_RULE_LIST_sys_parse);
        default:
          return MP_E_NOT_SUPPORTED;
      }
    case kDeviceFrame:
      if (frame.sub_type != 1) return MP_E_NOT_SUPPORTED;
      return keep(ZELVO_HAS_DEVICE, ReadDevice({record.data, record.length}, &info_.device));
    case kFrame12:
      return keep(ZELVO_HAS_RECORD_12, CopyBytes(record, info_.record12));
    case kFrame14:
      return keep(ZELVO_HAS_RECORD_14, CopyBytes(record, info_.record14));
    case kFrame104:
      return keep(ZELVO_HAS_RECORD_104, CopyBytes(record, info_.record104));
    case kAdditionFrame:
      // A longer record is cut to the size of the array rather than refused, so length never
      // exceeds what data holds.
      info_.addition.length = std::min<uint32_t>(record.length, sizeof(info_.addition.data));
      std::copy_n(record.data, info_.addition.length, info_.addition.data);
      return keep(ZELVO_HAS_ADDITION, MP_OK);
    default:
      return MP_E_NOT_SUPPORTED;
  }
}

uint32_t CVekIntelDec::TakeMotion(const INTEL_RECORD& record, uint32_t time_stamp) {
  // Has to come before ReadMotion, which writes into the same info_.motion. With stamps 1000 and
  // 1040, the second frame first sends the motion of 1000 and then waits itself.
  const uint32_t sent = time_stamp != motion_time_ ? SendMotion() : MP_OK;
  const uint32_t result = ReadMotion({record.data, record.length}, &info_.motion);
  if (result != MP_OK) return result;
  info_.sections |= ZELVO_HAS_MOTION;
  motion_time_ = time_stamp;
  // Reports how sending the earlier motion went, as this one hasn't been sent yet.
  return sent;
}
