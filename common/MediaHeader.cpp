/*
 * Carries the 40-byte media header between its stored form and the struct, and fills one from the
 * findings of media inspection or from an RTP session. Reading and writing go field by field, so
 * the struct's padding and the host's byte order don't matter, but both functions must keep the
 * same order and widths. Reserved fields are carried along unchanged.
 */
#include "common/MediaHeader.h"

#include <cstring>

#include "ZelvoFile.h"
#include "common/ByteReader.h"
#include "common/MediaTypes.h"

namespace {

// A codec of the other kind gives kCodecNone, so an audio codec never lands in the video field or
// the reverse.
uint16_t Announced(uint16_t codec, CodecKind kind) {
  const CodecTraits traits = TraitsOfCodec(codec);
  return static_cast<uint16_t>(traits.kind == kind ? traits.announced_as : kCodecNone);
}

}  // namespace

bool _VEK_MEDIAINFO_::Is(const char (&text)[5]) const {
  return std::memcmp(magic, text, 4) == 0;
}

bool ReadMediaHeader(std::span<const uint8_t> data, _VEK_MEDIAINFO_* header) {
  // With this check no Take() below can come back empty, so the copies have their full length. On
  // false the header is untouched.
  if (data.size() < _VEK_MEDIAINFO_::kSize) return false;
  zelvo::ByteReader in(data);
  std::memcpy(header->magic, in.Take(4).data(), 4);
  header->version = in.U16Le();
  header->reserved6 = in.U16Le();
  header->system_format = in.U16Le();
  // The two numbers become one here, so a header that is read and written again may differ from
  // the original in this field.
  if (header->system_format == kFormatProgramStream10) header->system_format = kFormatProgramStream;
  header->video_codec = in.U16Le();
  header->audio_codec = in.U16Le();
  header->audio_channels = in.U8();
  header->bits_per_sample = in.U8();
  header->sample_rate = in.U32Le();
  header->audio_bit_rate = in.U32Le();
  header->reserved24 = in.U8();
  header->session_text = in.U8();
  std::memcpy(header->reserved26, in.Take(14).data(), 14);
  return true;
}

// The fixed extent of the span makes the writer's room certain: the fields add up to exactly 40
// bytes.
void WriteMediaHeader(const _VEK_MEDIAINFO_& header, std::span<uint8_t, _VEK_MEDIAINFO_::kSize> to) {
  zelvo::ByteWriter out(to);
  out.Bytes(header.magic);
  out.U16Le(header.version);
  out.U16Le(header.reserved6);
  out.U16Le(header.system_format);
  out.U16Le(header.video_codec);
  out.U16Le(header.audio_codec);
  out.U8(header.audio_channels);
  out.U8(header.bits_per_sample);
  out.U32Le(header.sample_rate);
  out.U32Le(header.audio_bit_rate);
  out.U8(header.reserved24);
  out.U8(header.session_text);
  out.Bytes(header.reserved26);
}

void MakeMediaInfo(const MULTIMEDIA_INFO& found, _VEK_MEDIAINFO_* header) {
  *header = {};
  std::memcpy(header->magic, "IMRZ", 4);
  // A packet alone doesn't tell what its session carries.
  if (found.system_format != kFormatRtp) {
    header->system_format = static_cast<uint16_t>(TraitsOfContainer(found.system_format).format);
  }
  header->video_codec = Announced(found.video_codec, CodecKind::kVideo);
  // Must come after the line above, which it overrides: in the own format the video codec keeps
  // its number. Audio is translated in either case.
  if (found.system_format == kFormatOwn) header->video_codec = found.video_codec;
  header->audio_codec = Announced(found.audio_codec, CodecKind::kAudio);
  header->audio_channels = found.channels;
  header->bits_per_sample = found.bits_per_sample;
  header->sample_rate = found.sample_rate;
  header->audio_bit_rate = found.bit_rate;
}

void SessionInfoConvert(const _RTP_SESSION_IF_& session, _VEK_MEDIAINFO_* header) {
  *header = {};
  std::memcpy(header->magic, "IMRZ", 4);
  header->system_format = kFormatRtp;
  // Looks at three streams at most, whatever count the session states.
  for (uint32_t i = 0; i < session.stream_count && i < 3; ++i) {
    // Kind 1 sets the video codec, anything else the audio codec. Of two streams of the same sort
    // the later one wins.
    const auto& stream = session.stream[i];
    (stream.kind == 1 ? header->video_codec : header->audio_codec) = static_cast<uint16_t>(stream.codec);
  }
}
