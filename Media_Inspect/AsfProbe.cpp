#include <algorithm>
#include <array>

#include "Media_Inspect/Inspection.h"
#include "common/ByteReader.h"
#include "common/MediaTypes.h"

namespace {

using zelvo::ByteReader;
using Guid = std::array<uint8_t, 16>;

constexpr Guid kHeader = {0x30, 0x26, 0xB2, 0x75, 0x8E, 0x66, 0xCF, 0x11,
                          0xA6, 0xD9, 0x00, 0xAA, 0x00, 0x62, 0xCE, 0x6C};
constexpr Guid kStreamProperties = {0x91, 0x07, 0xDC, 0xB7, 0xB7, 0xA9, 0xCF, 0x11,
                                    0x8E, 0xE6, 0x00, 0xC0, 0x0C, 0x20, 0x53, 0x65};
constexpr uint32_t kAudioMedia = 0xF8699E40;  // begins the type of an audio stream
constexpr uint32_t kObjectHeader = 24;

uint32_t FormatTagToCodecType(uint32_t tag) {
  switch (tag) {
    case 0x11:
      return kCodecPlainPcm;
    case 6:
      return kCodecG711A;
    case 7:
      return kCodecG711U;
    case 0x55:
      return kCodecMpegAudio;
    case 0x65:
      return kCodecG7221;
    default:
      return kCodecNone;
  }
}

uint32_t CodecOfCompression(uint32_t compression) {
  switch (compression) {
    case 0x31564D57:  // "WMV1"
    case 0x33564D57:  // "WMV3"
      return kCodecWmv;
    case 0x3253344D:  // "M4S2"
    case 0x5334504D:  // "MP4S"
      return kCodecMpeg4;
    case 0x34363248:  // "H264"
      return kCodecH264;
    default:
      return kCodecNone;
  }
}

bool ParseStreamProperties(Bytes object, Inspection& found) {
  ByteReader in(object);
  const bool audio = in.U32Le() == kAudioMedia;
  in.Skip(12 + 24);
  const uint32_t length = in.U32Le();
  in.Skip(4 + 2 + 4);
  ByteReader format(in.Take(std::min<size_t>(length, in.Left())));
  if (audio) {
    const uint32_t codec = FormatTagToCodecType(format.U16Le());
    const uint16_t channels = format.U16Le();
    const uint32_t sample_rate = format.U32Le(), bytes_per_second = format.U32Le();
    format.Skip(2);
    found.SetAudio(codec);
    found.SetAudioFormat(channels, format.U16Le(), sample_rate, bytes_per_second * 8);
  } else {
    const uint32_t width = format.U32Le(), height = format.U32Le();
    format.Skip(19);
    found.SetVideo(CodecOfCompression(format.U32Le()));
    found.extended.video[0].width = width;
    found.extended.video[0].height = height;
    found.extended.video[0].frame_rate = 25;
  }
  return in.Ok() && format.Ok();
}

bool IsGuid(ByteReader& in, const Guid& guid) {
  return std::ranges::equal(in.Take(guid.size()), guid);
}

}  // namespace

bool ParseFileAsAsfSystem(const zelvo::InputFile& file, Inspection& found) {
  uint8_t buffer[256];
  ByteReader header(Bytes(buffer, file.ReadAt(0, buffer)));
  if (!IsGuid(header, kHeader)) return false;
  const uint64_t end = header.U64Le();
  constexpr uint64_t kStart = 30;
  if (!header.Ok() || end < kStart || end > file.Size()) return false;

  Inspection streams;
  for (uint64_t at = kStart; at < end;) {
    ByteReader object(Bytes(buffer, file.ReadAt(at, buffer)));
    const bool is_stream = IsGuid(object, kStreamProperties);
    uint64_t size = object.U64Le();
    if (size == 0) size = end - at;  // the rest of the header
    if (!object.Ok() || size < kObjectHeader || size > end - at) return false;
    const Bytes body = object.Rest().first(std::min<uint64_t>(object.Left(), size - kObjectHeader));
    if (is_stream && !ParseStreamProperties(body, streams)) return false;
    at += size;
  }
  found = streams;
  found.extended.system_format = kFormatAsf;
  return true;
}
