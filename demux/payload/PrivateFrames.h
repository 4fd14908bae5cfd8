#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "demux/IDemux.h"
#include "demux/payload/PayloadDecryption.h"

// Kinds of private frames that the parsers treat apart; PrivateFrames.cpp has them all.
enum PrivateKind : uint32_t {
  kPrivateWatermark = 2,
  kPrivateMotionStatistics = 6,
  kPrivatePositionText = 7,
  kPrivateMotionPosition = 9,
  kPrivateDevice = 11,
  kPrivatePicture = 13,
  kPrivateAutome = 16,
  kPrivateUav = 17,
  kPrivateThermal = 0x101,
  kPrivateThermalExtended = 0x102,
  kPrivateThermalRaw = 0x103,
};

namespace zelvo {

// The header in front: 12 bytes that begin with the type in MPEG-2 streams, 8 bytes in RTP packets, where the
// extension's profile is the type.
enum class PrivateHeader { kMpeg2, kRtp };

// Whether such frames hold analysis data, of one kind or another.
bool IsPrivateKind(uint32_t type);

// The type of a frame with the 12-byte header, nothing when its length word doesn't fit the frame.
std::optional<uint32_t> PrivateTypeOf(std::span<const uint8_t> frame);

// Reads the header of a private frame, deciphers in place what the system's keys protect, and tells type,
// sub-type and value; the relative time is the caller's. out is what to hand out, inside the frame. A frame
// that is to be passed over silently answers kIdmxMoreData.
// sampled: the watermark record's sample is of the video frame that this one belongs to.
uint32_t ReadPrivateFrame(PrivateHeader header, uint32_t type, std::span<uint8_t> frame, DECRYPT_PARAM* watermark,
                          bool sampled, _IDMX_PRIVATE_INFO* info, std::span<uint8_t>* out);

}  // namespace zelvo
