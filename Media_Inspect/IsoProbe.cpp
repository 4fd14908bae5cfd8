// ISO base media files (ISO/IEC 14496-12).

#include <algorithm>
#include <string_view>

#include "Media_Inspect/Inspection.h"
#include "common/ByteReader.h"
#include "common/MediaTypes.h"

namespace {

using zelvo::ByteReader;

constexpr uint32_t Name(const char (&name)[5]) {
  return static_cast<uint32_t>(name[0]) << 24 | static_cast<uint32_t>(name[1]) << 16 |
         static_cast<uint32_t>(name[2]) << 8 | static_cast<uint32_t>(name[3]);
}

struct SampleFormat {
  uint32_t name;
  bool video;
  uint32_t codec;
};
constexpr SampleFormat kSampleFormats[] = {{Name("avc1"), true, kCodecH264},   {Name("hvc1"), true, kCodecHevc},
                                           {Name("avc3"), true, kCodecH264},   {Name("hev1"), true, kCodecHevc},
                                           {Name("mp4v"), true, kCodecMpeg4},  {Name("jpeg"), true, kCodecMjpeg},
                                           {Name("mp4a"), false, kCodecAac},   {Name("samr"), false, kCodecAmr},
                                           {Name("alaw"), false, kCodecG711A}, {Name("ulaw"), false, kCodecG711U}};

const SampleFormat* FindFormat(uint32_t name) {
  const auto* format = std::ranges::find(kSampleFormats, name, &SampleFormat::name);
  return format == std::end(kSampleFormats) ? nullptr : format;
}

// The part of a file that a box fills, without its header.
struct FileBox {
  uint32_t type;
  uint64_t begin;
  uint64_t end;
};

class MovieReader {
 public:
  MovieReader(const zelvo::InputFile& file, Inspection& found) : file_(file), found_(found) {}

  // The movie lies at the top level, behind whatever else.
  bool FindMovie() {
    for (FileBox box{0, 0, 0}; ReadBox(box.end, file_.Size(), box);) {
      if (box.type == Name("moov")) return ParseMOOVBox(box);
    }
    return false;
  }

 private:
  bool ReadBox(uint64_t at, uint64_t end, FileBox& box) const {
    uint8_t header[16] = {};
    if (at > end || end - at < 8 || file_.ReadAt(at, header) < 8) return false;
    ByteReader in(header);
    uint64_t size = in.U32Be();
    const uint32_t type = in.U32Be();
    const uint64_t header_size = size == 1 ? 16 : 8;
    if (size == 1) size = in.U64Be();
    if (size < header_size || size > end - at) return false;
    box = {type, at + header_size, at + size};
    return true;
  }

  using Reader = bool (MovieReader::*)(const FileBox&);
  struct Child {
    uint32_t type;
    Reader read;
  };
  // Reads the children that are listed. False for a chain of boxes that breaks.
  bool ReadChildren(const FileBox& parent, std::initializer_list<Child> wanted) {
    for (uint64_t at = parent.begin; parent.end - at >= 8;) {
      FileBox box;
      if (!ReadBox(at, parent.end, box)) return false;
      for (const Child& child : wanted) {
        if (child.type == box.type && !(this->*child.read)(box)) return false;
      }
      at = box.end;
    }
    return true;
  }

  bool ParseMOOVBox(const FileBox& box) { return ReadChildren(box, {{Name("trak"), &MovieReader::ParseTRAKBox}}); }
  bool ParseTRAKBox(const FileBox& box) { return ReadChildren(box, {{Name("mdia"), &MovieReader::ParseMDIABox}}); }
  bool ParseMDIABox(const FileBox& box) {
    return ReadChildren(box, {{Name("mdhd"), &MovieReader::ParseMDHDBox}, {Name("minf"), &MovieReader::ParseMINFBox}});
  }
  bool ParseMINFBox(const FileBox& box) { return ReadChildren(box, {{Name("stbl"), &MovieReader::ParseSTBLBox}}); }
  bool ParseSTBLBox(const FileBox& box) {
    return ReadChildren(box, {{Name("stsd"), &MovieReader::ParseSTSDBox}, {Name("stsz"), &MovieReader::ParseSTSZBox}});
  }

  Bytes ReadStart(const FileBox& box, std::span<uint8_t> buffer) const {
    return buffer.first(file_.ReadAt(box.begin, buffer.first(std::min<uint64_t>(buffer.size(), box.end - box.begin))));
  }

  // A track's duration comes before it is known what it holds.
  bool ParseMDHDBox(const FileBox& box) {
    uint8_t buffer[20];
    ByteReader in(ReadStart(box, buffer));
    in.Skip(12);
    const uint32_t scale = in.U32Be(), duration = in.U32Be();
    const float seconds = scale ? static_cast<float>(duration) / static_cast<float>(scale) : 0;
    const auto ms = static_cast<uint32_t>(std::min(static_cast<double>(seconds * 1000), 4294967295.0));
    if (!found_.extended.video_count) found_.extended.video[0].duration = ms;
    if (!found_.extended.audio_count) found_.extended.audio[0].duration = ms;
    return in.Ok();
  }

  bool ParseSTSDBox(const FileBox& box) {
    uint8_t buffer[48] = {};
    const Bytes start = ReadStart(box, buffer);
    ByteReader in(start);
    in.Skip(4);
    const uint32_t entries = in.U32Be();
    in.Skip(4);
    const SampleFormat* format = FindFormat(in.U32Be());
    if (!in.Ok() || entries != 1) return false;
    found_.extended.system_format = kFormatMp4;
    if (!format) return true;
    if (format->video) {
      in.Seek(40);
      found_.SetVideo(format->codec);
      found_.extended.video[0].width = in.U16Be();
      found_.extended.video[0].height = in.U16Be();
      found_.extended.video[0].frame_count = 0;
      return in.Ok();
    }
    in.Seek(32);
    const uint16_t channels = in.U16Be(), bits_per_sample = in.U16Be();
    in.Skip(4);
    found_.SetAudio(format->codec);
    found_.SetAudioFormat(channels, bits_per_sample, in.U16Be(), 0);
    return in.Ok();
  }

  bool ParseSTSZBox(const FileBox& box) {
    uint8_t buffer[12];
    ByteReader in(ReadStart(box, buffer));
    in.Skip(8);
    const uint32_t count = in.U32Be();
    VIDEO_INFO_V10& video = found_.extended.video[0];
    if (found_.extended.video_count && video.frame_count == 0) video.frame_count = count;
    return in.Ok();
  }

  const zelvo::InputFile& file_;
  Inspection& found_;
};

// The next place of a box type in a sample, with what follows it.
Bytes FindType(Bytes data, std::string_view type) {
  const auto at = std::ranges::search(data, type, [](uint8_t byte, char c) { return byte == static_cast<uint8_t>(c); });
  return {at.begin(), data.end()};
}

}  // namespace

bool ParseFileAsMPEG4(const zelvo::InputFile& file, Inspection& found) {
  Inspection movie;
  if (!MovieReader(file, movie).FindMovie()) return false;
  movie.wants_extended = found.wants_extended;
  movie.basic.system_format = movie.extended.system_format = kFormatMp4;
  VIDEO_INFO_V10& video = movie.extended.video[0];
  if (movie.extended.video_count) {
    const uint32_t interval = video.frame_count ? video.duration / video.frame_count : 0;
    video.frame_rate = interval ? 1000 / interval : 25;
  }
  found = movie;
  return true;
}

// Only a part of the file is there, so its boxes are searched for.
bool ParseStreamAsMP4System(Bytes data, Inspection& found) {
  if (FindType(data, "ftyp").empty() || FindType(data, "mdat").empty()) return false;
  found.basic.system_format = kFormatMp4;
  Bytes times = FindType(data, "mdhd");
  for (Bytes rest = data;;) {
    const Bytes description = FindType(rest, "stsd");
    if (description.size() < 20) return true;
    ByteReader in(description);
    in.Skip(16);
    const SampleFormat* format = FindFormat(in.U32Be());
    if (format && format->video) {
      found.basic.video_codec = static_cast<uint16_t>(format->codec);
      if (times.size() > rest.size()) times = FindType(rest, "mdhd");  // behind the tracks before
      ByteReader header(times);
      header.Skip(16);
      const uint32_t scale = header.U32Be(), duration = header.U32Be();
      found.basic.format_value = static_cast<uint16_t>(header.Ok() && scale ? duration / scale : 0);
    } else if (format) {
      found.basic.audio_codec = static_cast<uint16_t>(format->codec);
      in.Seek(std::min<size_t>(16 + 20, description.size()));
      const uint16_t channels = in.U16Be(), bits_per_sample = in.U16Be();
      in.Skip(4);
      const uint16_t sample_rate = in.U16Be();
      if (in.Ok()) {
        found.basic.channels = static_cast<uint8_t>(channels);
        found.basic.bits_per_sample = static_cast<uint8_t>(bits_per_sample);
        found.basic.sample_rate = sample_rate;
      }
    }
    rest = description.subspan(4);
  }
}
