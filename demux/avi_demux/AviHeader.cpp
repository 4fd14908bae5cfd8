/*
 * Finds out from the first bytes of an AVI file how its streams are coded and timed and where the
 * media data lies. ReadAviHeader checks the file's own header, searches for the header list, whose
 * streams are parsed into a Header, and then for the data list behind it. Interval turns chunk
 * numbers into milliseconds and back, in whole numbers throughout.
 */
#include "demux/avi_demux/AviHeader.h"

#include <algorithm>

#include "common/ByteReader.h"
#include "common/MediaTypes.h"
#include "demux/avi_demux/AviDemux.h"

namespace zelvo::avi {

namespace {

using Bytes = std::span<const uint8_t>;

struct List {
  uint32_t name;
  Bytes body;     // behind the name, as far as it is there
  uint64_t size;  // with its header
};

bool ReadList(Bytes data, List* list) {
  constexpr uint32_t kHeader = 12;
  ByteReader in(data);
  const uint32_t id = in.U32Le();
  // In 64 bits, as adding the 8 bytes of name and length could overflow a size near 4 GB.
  const uint64_t size = uint64_t{in.U32Le()} + 8;
  list->name = in.U32Le();
  if (!in.Ok() || id != FourCC("LIST") || size < kHeader) return false;
  // The head may end within the list, so the body is cut to what is there while size keeps the
  // full length.
  list->body = in.Rest().first(std::min<size_t>(in.Left(), size - kHeader));
  list->size = size;
  return true;
}

uint32_t VideoCodec(uint32_t handler) {
  switch (handler) {
    case FourCC("H264"):
    case FourCC("h264"):
    case FourCC("X264"):
    case FourCC("x264"):
    case FourCC("avc1"):
      return kAviH264;
    case FourCC("DX50"):
    case FourCC("FMP4"):
    case FourCC("MP4V"):
    case FourCC("XVID"):
    case FourCC("DIVX"):
      return kAviMpeg4;
    case FourCC("MJPG"):
      return kAviMjpeg;
    default:
      return kCodecNone;
  }
}

uint32_t AudioCodec(uint32_t format_tag) {
  switch (format_tag) {
    case 6:
      return kCodecG711A;
    case 7:
      return kCodecG711U;
    case 0x55:
      return kAviMp3;
    case 0xFF:
      return kCodecAac;
    default:
      return kCodecNone;
  }
}

constexpr Interval kUsualInterval = {1, 25};

uint32_t ReadAudioFormat(ByteReader format, const Interval& timing, Header* header) {
  const uint32_t tag = format.U16Le();
  const uint32_t channels = format.U16Le();
  const uint32_t sample_rate = format.U32Le();
  format.Skip(6);
  const uint32_t bits = format.U16Le();
  header->audio_codec = AudioCodec(tag);
  if (header->audio_codec == kCodecNone) return kAviNotSupported;
  header->channels = channels;
  header->bits_per_sample = bits;
  // A missing sample rate is taken from the stream's timing.
  header->sample_rate = sample_rate ? sample_rate : timing.rate;
  header->audio = timing;
  // Here the rate is that of the samples, and a chunk has 320 of them.
  const bool samples = header->audio_codec == kCodecG711A || header->audio_codec == kCodecG711U;
  // With scale 1 and rate 8000 this gives 320 / 8000, so 40 ms a chunk.
  if (samples) header->audio.scale *= 320;
  if (timing.scale == 0) header->audio = kUsualInterval;
  return kAviOk;
}

// kAviFileFailure: this is no stream list.
uint32_t ReadStream(Bytes body, Header* header) {
  constexpr uint32_t kStreamHeader = 56;
  ByteReader in(body);
  if (in.U32Le() != FourCC("strh") || in.U32Le() != kStreamHeader) return kAviFileFailure;
  const uint32_t type = in.U32Le();
  const uint32_t handler = in.U32Le();
  in.Skip(12);
  Interval timing;
  timing.scale = in.U32Le();
  timing.rate = in.U32Le();
  in.Skip(28);
  if (in.U32Le() != FourCC("strf")) return kAviFileFailure;
  const uint32_t format_size = in.U32Le();
  if (!in.Ok()) return kAviFileFailure;
  const ByteReader format(in.Rest().first(std::min<size_t>(in.Left(), format_size)));

  if (type == FourCC("vids")) {
    header->video_codec = VideoCodec(handler);
    if (header->video_codec == kCodecNone) return kAviNotSupported;
    header->video = timing.rate != 0 && timing.scale != 0 ? timing : kUsualInterval;
  } else if (type == FourCC("auds")) {
    // Sound with a rate of 0 is passed over: the file still opens, but gets no audio codec from
    // this stream.
    if (timing.rate != 0) return ReadAudioFormat(format, timing, header);
  } else if (type != FourCC("txts")) {
    return kAviNotSupported;
  }
  return kAviOk;
}

// Clears the header once the main header is recognised, so nothing of a damaged list gets into
// what a later one gives. A seventh stream makes the file unsupported.
uint32_t parse_avi_info_chunk(Bytes body, Header* header) {
  constexpr uint32_t kMainHeader = 56;
  constexpr uint32_t kMaxStreams = 6;
  ByteReader in(body);
  if (in.U32Le() != FourCC("avih") || in.U32Le() != kMainHeader) return kAviFileFailure;
  in.Skip(24);
  const uint32_t streams = in.U32Le();
  in.Skip(4);
  *header = {};
  header->width = in.U32Le();
  header->height = in.U32Le();
  in.Skip(16);
  for (uint32_t i = 0; i < streams; ++i) {
    if (i == kMaxStreams) return kAviNotSupported;
    List stream;
    if (!ReadList(in.Rest(), &stream) || stream.name != FourCC("strl")) return kAviFileFailure;
    if (const uint32_t result = ReadStream(stream.body, header)) return result;
    // The list tells its own length, so chunks behind strf that aren't read here are skipped with
    // it.
    in.Skip(std::min<uint64_t>(stream.size, in.Left()));
  }
  return kAviOk;
}

// Offset of the next "LIST" from a position on, or the size of the data.
size_t FindList(Bytes data, size_t from) {
  constexpr uint8_t kName[] = {'L', 'I', 'S', 'T'};
  const auto start = data.begin() + static_cast<ptrdiff_t>(std::min(from, data.size()));
  return static_cast<size_t>(std::search(start, data.end(), std::begin(kName), std::end(kName)) - data.begin());
}

}  // namespace

uint32_t Interval::TimeOf(uint32_t chunk) const {
  if (rate == 0) return 0;
  const uint64_t units = uint64_t{chunk} * scale;
  // Whole seconds and remainder are multiplied apart, since units * 1000 could overflow 64 bits.
  // With 1 / 25, chunk 30 gives 1 * 1000 + 5 * 1000 / 25 = 1200 ms.
  return static_cast<uint32_t>(units / rate * 1000 + units % rate * 1000 / rate);
}

// Undoes TimeOf together with its rounding. With 1 / 30, chunk 1 begins at 33 ms, and 33 gives (34
// * 30 - 1) / 1000 = 1; without the added millisecond it would give 0.
bool Interval::ChunkAt(uint32_t ms, uint32_t* chunk) const {
  if (scale == 0 || rate == 0) return false;
  // The last one whose time, cut to whole milliseconds, isn't later.
  const uint64_t found = ((uint64_t{ms} + 1) * rate - 1) / (uint64_t{scale} * 1000);
  *chunk = static_cast<uint32_t>(std::min<uint64_t>(found, UINT32_MAX));
  return true;
}

uint32_t ReadAviHeader(Bytes head, uint64_t file_size, Header* header) {
  ByteReader in(head);
  const uint32_t id = in.U32Le();
  const uint64_t size = uint64_t{in.U32Le()} + 8;
  if (id != FourCC("RIFF") || size != file_size || in.U32Le() != FourCC("AVI ")) return kAviFileFailure;

  size_t at = FindList(head, in.Position());
  for (List list;; at = FindList(head, at + 1)) {
    if (at == head.size()) return kAviFileFailure;
    if (!ReadList(head.subspan(at), &list) || list.name != FourCC("hdrl")) continue;
    const uint32_t result = parse_avi_info_chunk(list.body, header);
    // The four letters may occur by chance in other data, so a list that can't be parsed only
    // moves the search one byte on. An unsupported stream ends it.
    if (result == kAviFileFailure) continue;
    if (result != kAviOk) return result;
    at += list.size;
    break;
  }
  // A header list that reaches past the head puts the position beyond its end; FindList cuts that
  // back, and the loop below then fails.
  at = FindList(head, at);
  for (List list;; at = FindList(head, at + 1)) {
    if (at == head.size()) return kAviFileFailure;
    if (!ReadList(head.subspan(at), &list) || list.name != FourCC("movi")) continue;
    header->movi = at + 8;
    header->data_end = at + list.size;
    return kAviOk;
  }
}

}  // namespace zelvo::avi
