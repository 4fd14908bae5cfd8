#pragma once

#include <cstdint>
#include <span>

#include "common/BitReader.h"
#include "demux/payload/PayloadDecryption.h"
#include "demux/payload/VideoCodecInfo.h"

// Smart H.264 and HEVC streams have few key frames, and P frames of two kinds.
enum SmartFrame : uint32_t {
  kSmartNone = 0,
  kSmartOrdinary = 2,
  kSmartRefersToKey = 3,
};

namespace zelvo {

// By the header of the frame's first slice.
SmartFrame SmartFrameType(std::span<const uint8_t> frame, StartCodes start_codes);

// Which P frames really need no more than the last key frame. Streams are marked as smart that aren't, and common
// encoders write the same unit headers.
class KeyReferences {
 public:
  // Of each frame in turn, or of its first bytes up to its first slice.
  bool RefersToKey(uint32_t codec, std::span<const uint8_t> frame);
  // Whether a stream is smart-coded whose frames are marked so: once a key frame is kept for long, or referred to
  // alone.
  bool IsSmart(bool is_marked, uint32_t codec, std::span<const uint8_t> frame) {
    is_smart_ = is_marked && (is_smart_ || RefersToKey(codec, frame) || keeps_key_);
    return is_smart_;
  }

 private:
  // Of H.264, as far as its slice headers depend on it.
  struct PictureSet {
    bool is_known = false;
    bool has_order_change = false;
    bool has_redundant = false;
    uint32_t references = 0;
  };

  bool H264RefersToKey(std::span<const uint8_t> frame);
  void ReadPictureSet(std::span<const uint8_t> unit);
  void SkipCounts(bool is_key, BitReader& bits) const;
  bool StaysReference(std::span<const uint8_t> slice) const;
  bool NamesReference(std::span<const uint8_t> slice) const;
  bool HevcRefersToKey(std::span<const uint8_t> frame);

  bool is_smart_ = false;
  bool keeps_key_ = false;  // H.264: as a long-term reference; HEVC: there are layers for both kinds of P frames
  H264_COUNTING counting_ = {};
  PictureSet picture_set_;
  bool has_base_pictures_ = false;  // HEVC: others of the key frame's temporal layer have come since
};

}  // namespace zelvo
