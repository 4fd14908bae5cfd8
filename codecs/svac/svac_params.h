#pragma once

#include <algorithm>

#include "codecs/svac/svac_bitstream.h"
#include "common/Codec.h"

constexpr uint32_t kSvacMaxRegions = 16;
// From 16 bits on, the thresholds of the loop filter have no agreed meaning.
constexpr uint32_t kSvacMaxExtraBits = 7;

struct SVACDEC_SEQUENCE_HDR {
  uint32_t id;
  uint32_t chroma_format;    // 0 grey, 1 4:2:0, 2 not decoded, 3 like 1 but for the coded block patterns
  uint32_t extra_luma_bits;  // beyond 8; they shift quantisers and thresholds, while samples keep 8
  uint32_t extra_chroma_bits;
  uint64_t mb_width;  // of the base layer
  uint64_t mb_height;
  bool progressive;
  bool regions;
  bool scalable;
  bool hrd;
  uint32_t frame_rate;

  uint64_t full_width() const { return mb_width * (scalable ? 32 : 16); }
  uint64_t full_height() const { return mb_height * (scalable ? 32 : 16); }
};

// Corners as addresses of base-layer macroblocks.
struct SvacRegion {
  uint32_t top_left;
  uint32_t bottom_right;
};

struct SVACDEC_PPS_HDR {
  uint32_t id;
  uint32_t sequence_id;
  bool arithmetic;
  int picture_qp;
  uint32_t region_count;
  bool skip_background[2];  // by layer
  int region_qp;
  SvacRegion regions[kSvacMaxRegions];
  bool fixed_qp;
  bool loop_filter_disabled;
};

// The latest 16 records of different ids.
template <class Record>
class SvacRing {
 public:
  const Record* find(uint32_t id) const {
    const Record* found =
        std::find_if(records_, records_ + count_, [&](const Record& record) { return record.id == id; });
    return found == records_ + count_ ? nullptr : found;
  }
  const Record* store(const Record& record) {
    if (const Record* same = find(record.id)) return &(records_[same - records_] = record);
    Record* slot = records_ + next_;
    next_ = (next_ + 1) % kSize;
    count_ = std::min(count_ + 1, kSize);
    return &(*slot = record);
  }

 private:
  static constexpr int kSize = 16;
  Record records_[kSize] = {};
  int count_ = 0;
  int next_ = 0;
};

// Reads up to the HRD flag, and on if that is clear. Nothing is checked.
SVACDEC_SEQUENCE_HDR svac_read_sequence_hdr(SVACDEC_BITSTREAM& bits);

struct SVACDEC_CONTEXT;
// These answer false for a faulty unit.
bool SVACDEC_parse_sequence_hdr(SVACDEC_CONTEXT& ctx, SVACDEC_BITSTREAM bits);
bool SVACDEC_parse_pps_hdr(SVACDEC_CONTEXT& ctx, SVACDEC_BITSTREAM bits);
bool SVACDEC_parse_secure_hdr(SVACDEC_BITSTREAM bits);

// Fills in as much as the unit holds; one that is cut short doesn't spoil the picture.
void SVACDEC_surveillance_ext(SVACDEC_BITSTREAM bits, SVAC_SURVEILLANCE_INFO& info);
