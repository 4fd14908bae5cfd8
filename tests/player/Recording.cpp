#include "tests/player/Recording.h"

#include <algorithm>
#include <fstream>
#include <stdexcept>

#include "tests/writers/MpegSystems.h"
#include "tests/writers/OwnFormat.h"

namespace {

using writers::ByteString;

const std::string kData = TEST_DATA_DIR "/player/";
constexpr size_t kSoundPerPicture = 320;  // 40 ms of G.711

struct Suffix {
  const char* text;
  writers::MediaHeader header;
};
const Suffix kFormats[] = {{".own", {.system_format = 1, .video_codec = 0x100, .audio_codec = 0x7111}},
                           {".ps", {.system_format = 2, .video_codec = 0x100, .audio_codec = 0x7111}},
                           {".ts", {.system_format = 3, .video_codec = 0x100, .audio_codec = 0x2001}},
                           {".mp4", {.system_format = 5, .video_codec = 0x100, .audio_codec = 0x2001}},
                           {".mov", {.system_format = 5, .video_codec = 0x100, .audio_codec = 0x7111}}};

ByteString Tone(size_t picture) {
  static const ByteString tone = writers::ReadFile(TEST_DATA_DIR "/demux/tone.al");
  ByteString out;
  for (size_t i = 0; i < kSoundPerPicture; ++i) {
    out.push_back(tone[(picture * kSoundPerPicture + i) % tone.size()]);
  }
  return out;
}

// Recorders count frames as they come, and stamp them with the time at which they are shown.
ByteString WriteOwn(const Video& video) {
  ByteString out = HeaderFor(".own");
  const auto add = [&](uint32_t number, uint32_t place, uint32_t type, writers::OwnBlock block) {
    writers::OwnGroup group{number, place * 64 / 25, type, {std::move(block)}};
    group.width = video.width;
    group.height = video.height;
    group.device_time = writers::PackTime({2024, 2, 29, 12, 0, place / 25});
    out.Add(writers::WriteOwnGroup(group));
  };
  uint32_t number = 0;
  for (const auto& frame : video.frames) {
    const uint16_t block = frame.type == 'I' ? 0x1003 : frame.type == 'P' ? 0x1004 : 0x1005;
    add(number, frame.place, frame.type == 'I' ? 0x1001 : 0x1003, {block, frame.data});
    add(number, number, 0x1003, {0x1001, Tone(number)});
    ++number;
  }
  return out;
}

ByteString WriteProgram(const Video& video) {
  constexpr uint64_t kStart = 90000;
  constexpr uint64_t kFrame = 3600;
  writers::MakerInfo info;
  info.minute = 0;
  info.width = video.width;
  info.height = video.height;
  ByteString out;
  uint32_t number = 0;
  for (const auto& frame : video.frames) {
    const uint64_t clock = kStart + number * kFrame;
    out.Add(writers::WritePack(clock, number));
    if (frame.type == 'I') {
      info.second = frame.place / 25;
      info.millisecond = frame.place % 25 * 40;
      out.Add(writers::WriteProgramMap(
          writers::DeviceDescriptors(info),
          {{0x1B, 0xE0, 0, writers::VideoDescriptor(info)}, {0x90, 0xC0, 0, writers::AudioDescriptor(info)}}));
    }
    out.Add(writers::WritePes(0xE0, frame.data, {.pts = kStart + frame.place * kFrame, .frame_end = true}));
    out.Add(writers::WritePes(0xC0, Tone(number), {.pts = clock, .frame_end = true}));
    ++number;
  }
  return out;
}

bool Ends(const std::string& name, const std::string& suffix) {
  return name.size() >= suffix.size() && name.compare(name.size() - suffix.size(), suffix.size(), suffix) == 0;
}

}  // namespace

std::vector<uint32_t> ExpectedPictures(const std::string& video) {
  std::ifstream list(kData + video + ".txt");
  std::vector<uint32_t> checksums;
  for (uint32_t checksum; list >> std::hex >> checksum;) checksums.push_back(checksum);
  if (checksums.empty()) throw std::runtime_error("no pictures of " + video);
  return checksums;
}

size_t ExpectedSound(const std::string& name) {
  std::ifstream list(kData + "sound.txt");
  std::string file;
  for (size_t size; list >> file >> size;) {
    if (file == name) return size;
  }
  const std::string video = name.substr(0, name.find('.'));
  return ExpectedPictures(video).size() * kSoundPerPicture * 2;
}

writers::ByteString ReadRecording(const std::string& name) {
  if (!Ends(name, ".own") && !Ends(name, ".ps")) return writers::ReadFile(kData + name);
  const std::string video = name.substr(0, name.find('.'));
  const bool large = video == "large";
  return Record(name,
                {writers::ReadElementaryStream(kData + video + ".264"), large ? 1920u : 352u, large ? 1080u : 288u});
}

writers::ByteString Record(const std::string& name, const Video& video) {
  return Ends(name, ".own") ? WriteOwn(video) : WriteProgram(video);
}

writers::ByteString HeaderFor(const std::string& name) {
  for (const Suffix& format : kFormats) {
    if (Ends(name, format.text)) return writers::WriteMediaHeader(format.header);
  }
  throw std::runtime_error("no stream has the format of " + name);
}
