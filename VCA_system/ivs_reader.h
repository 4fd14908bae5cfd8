#pragma once

#include "common/IntelInfo.h"
#include "common/IntelReader.h"

// The fields that analysis records share. A record may begin with the version of its format.
class IvsReader : public IntelReader {
 public:
  // headers: bytes before the record that count as part of it.
  explicit IvsReader(const INTEL_RECORD& record, uint32_t headers = 0);
  static IvsReader WithoutVersion(const INTEL_RECORD& record) { return IvsReader(record, 0, 0); }

  // 0 without one.
  uint32_t Version() const { return version_; }
  bool HasLongIds() const { return version_ >= 0x400; }

  uint32_t Ue();
  int32_t Se();
  // A coordinate or a share, 0 to 1.
  float Ratio() { return static_cast<float>(Bits(16) & 0x7FFF) / 32767.0f; }
  IntelRect Rect();
  // A count above the most that a polygon has means none.
  void Polygon(IntelPolygon* polygon, uint32_t count);
  // The values of a rule or an event of that type.
  void Values(IntelValue* value, uint32_t type, uint32_t count);

 private:
  IvsReader(const INTEL_RECORD& record, uint32_t headers, uint32_t preamble);

  uint32_t version_ = 0;
};
