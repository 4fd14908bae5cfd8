#include <algorithm>
#include <cmath>

#include "Media_Inspect/Inspection.h"
#include "common/ByteReader.h"
#include "common/MediaTypes.h"

namespace {

using zelvo::ByteReader;

constexpr uint32_t Name(const char (&name)[5]) {
  return static_cast<uint32_t>(name[3]) << 24 | static_cast<uint32_t>(name[2]) << 16 |
         static_cast<uint32_t>(name[1]) << 8 | static_cast<uint32_t>(name[0]);
}

struct Code {
  uint32_t code;
  uint32_t codec;
};
constexpr Code kWaveFormats[] = {{1, kCodecPlainPcm},     {6, kCodecG711A},        {7, kCodecG711U},
                                 {0x50, kCodecMpegAudio}, {0x55, kCodecMpegAudio}, {0xFF, kCodecAac}};
constexpr Code kHandlers[] = {{Name("H264"), kCodecH264},  {Name("h264"), kCodecH264},  {Name("X264"), kCodecH264},
                              {Name("x264"), kCodecH264},  {Name("S264"), kCodecH264},  {Name("s264"), kCodecH264},
                              {Name("avc1"), kCodecH264},  {Name("MP4V"), kCodecMpeg4}, {Name("FMP4"), kCodecMpeg4},
                              {Name("DIVX"), kCodecMpeg4}, {Name("XVID"), kCodecMpeg4}, {Name("DX50"), kCodecMpeg4},
                              {Name("MJPG"), kCodecMjpeg}};

template <size_t N>
uint32_t Find(const Code (&codes)[N], uint32_t code) {
  const Code* found = std::ranges::find(codes, code, &Code::code);
  return found == std::end(codes) ? 0 : found->codec;
}

struct AviInfo {
  uint32_t video_codec = 0;
  uint32_t audio_codec = 0;
  uint32_t channels = 0;
  uint32_t bits_per_sample = 0;
  uint32_t sample_rate = 0;
  uint32_t bit_rate = 0;
  uint32_t frame_rate = 25;  // whole pictures a second
  double frame_ms = 1000 / 25;
  uint32_t width = 0;
  uint32_t height = 0;
  uint32_t total_frames = 0;
};

// One "strl" list: a stream header, then a format whose kind the header tells.
bool ParseStreamInfoList(Bytes list, AviInfo& info) {
  ByteReader in(list);
  if (in.U32Le() != Name("strh") || in.U32Le() != 56) return false;
  ByteReader header(in.Take(56));
  const uint32_t kind = header.U32Le();
  const uint32_t handler = header.U32Le();
  header.Skip(12);
  const uint32_t scale = header.U32Le(), rate = header.U32Le();
  if (in.U32Le() != Name("strf")) return false;
  const uint32_t size = in.U32Le();
  if (kind == Name("vids")) {
    if (size < 40 || in.Left() < 40) return false;
    info.video_codec = Find(kHandlers, handler);
    if (!info.video_codec) info.video_codec = Find(kWaveFormats, handler);
    if (scale && rate / scale) info.frame_rate = rate / scale;
    if (scale && rate) info.frame_ms = 1000.0 * scale / rate;
    return true;
  }
  if (kind != Name("auds")) return false;
  ByteReader format(in.Take(size));
  if (!in.Ok()) return false;
  info.audio_codec = Find(kWaveFormats, format.U16Le());
  info.channels = format.U16Le();
  info.sample_rate = format.U32Le();
  info.bit_rate = format.U32Le();  // bytes per second, as this record has always had it
  format.Skip(2);
  info.bits_per_sample = format.U16Le();
  if (!info.audio_codec) info.channels = info.sample_rate = info.bit_rate = info.bits_per_sample = 0;
  return true;
}

// The "hdrl" list: the file's header, then one list for each stream.
bool ParseInfoChunk(Bytes data, AviInfo& info) {
  ByteReader in(data);
  const uint32_t list = in.U32Le();
  ByteReader header(in.Take(in.U32Le()));
  if (!in.Ok() || list != Name("LIST") || header.U32Le() != Name("hdrl")) return false;
  if (header.U32Le() != Name("avih") || header.U32Le() != 56) return false;
  ByteReader main(header.Take(56));
  main.Skip(16);
  info.total_frames = main.U32Le();
  main.Skip(4);
  const uint32_t streams = main.U32Le();
  main.Skip(4);
  info.width = main.U32Le();
  info.height = main.U32Le();
  for (uint32_t i = 0; i < streams; ++i) {
    if (header.U32Le() != Name("LIST")) return false;
    const Bytes stream = header.Take(header.U32Le());
    if (stream.size() < 4 || ByteReader(stream).U32Le() != Name("strl")) return false;
    if (!ParseStreamInfoList(stream.subspan(4), info)) return false;
  }
  return header.Ok();
}

}  // namespace

bool ParseStreamAsAVISystem(Bytes data, Inspection& found) {
  constexpr uint8_t kRiff[] = {'R', 'I', 'F', 'F'};
  const auto riff = std::ranges::search(data, kRiff);
  ByteReader in(Bytes(riff.begin(), data.end()));
  in.Skip(8);
  if (in.U32Le() != Name("AVI ")) return false;
  AviInfo info;
  if (!ParseInfoChunk(in.Rest(), info) || (!info.video_codec && !info.audio_codec)) return false;

  found.basic.system_format = found.extended.system_format = kFormatAvi;
  found.basic.video_codec = found.basic.audio_codec = 0;
  found.basic.format_value = static_cast<uint16_t>(info.frame_rate);
  if (info.video_codec) {
    found.SetVideo(info.video_codec);
    VIDEO_INFO_V10& video = found.extended.video[0];
    video.width = info.width;
    video.height = info.height;
    video.frame_rate = info.frame_rate;
    video.frame_count = info.total_frames;
    video.duration = static_cast<uint32_t>(std::min(info.total_frames * info.frame_ms, 4294967295.0));
  }
  if (info.audio_codec) found.SetAudio(info.audio_codec);
  found.SetAudioFormat(info.channels, info.bits_per_sample, info.sample_rate, info.bit_rate);
  return true;
}
