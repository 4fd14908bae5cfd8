/*
 * Brings the header in front of a stream into one form, whichever layout it has. Its magic
 * decides: the current kind gives all fields by name, while an older one gets its codec from a
 * table and its sound from fixed offsets. The result is built apart and copied out last, so a
 * refused header leaves the caller's as it was.
 */
#include "common/StreamHeader.h"

#include <algorithm>

#include "common/ByteReader.h"
#include "common/MediaHeader.h"

namespace {

struct OlderKind {
  char magic[5];
  MEDIA_CODEC_ID video_codec;
};
constexpr OlderKind kOlderKinds[] = {
    {"4HRZ", kCodecPrivateH264}, {"4MRZ", kCodecMpeg4}, {"4MSZ", kCodecMpeg4}, {"2MSZ", kCodecMpeg2}};

bool IsPlausible(const _VEK_MEDIAINFO_& header) {
  return TraitsOfContainer(header.system_format).IsStream() && IsVideoCodec(header.video_codec) &&
         (header.audio_codec == kCodecNone || KindOfCodec(header.audio_codec) == CodecKind::kAudio);
}

}  // namespace

bool ReadStreamHeader(std::span<const uint8_t> data, StreamHeader* header) {
  _VEK_MEDIAINFO_ fields;
  if (!ReadMediaHeader(data, &fields)) return false;
  StreamHeader is;
  std::copy_n(data.begin(), is.bytes.size(), is.bytes.begin());
  is.is_plausible = IsPlausible(fields);
  if (fields.Is("IMRZ")) {
    is.system_format = fields.system_format;
    is.video_codec = fields.video_codec;
    is.audio = {fields.audio_codec, fields.audio_channels, fields.bits_per_sample, fields.sample_rate,
                fields.audio_bit_rate};
  } else {
    const auto* kind =
        std::ranges::find_if(kOlderKinds, [&](const OlderKind& older) { return fields.Is(older.magic); });
    if (kind == std::end(kOlderKinds)) return false;
    is.is_older = true;
    is.system_format = kFormatOwn;
    is.video_codec = kind->video_codec;
    zelvo::ByteReader in(data);
    // Channels lie at 20, bits per sample at 22 and the sample rate at 24; the four bytes at 28
    // are passed over.
    in.Seek(20);
    is.audio.channels = static_cast<uint8_t>(in.U16Le());
    is.audio.bits_per_sample = static_cast<uint8_t>(in.U16Le());
    is.audio.sample_rate = in.U32Le();
    in.Seek(32);
    is.audio.format = static_cast<uint16_t>(in.U32Le());
    is.audio.bit_rate = 1;
  }
  *header = is;
  return true;
}
