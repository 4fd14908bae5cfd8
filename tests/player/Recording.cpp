#include "tests/player/Recording.h"

#include <algorithm>
#include <fstream>
#include <functional>
#include <map>
#include <stdexcept>

#include "common/ByteReader.h"
#include "tests/writers/MpegSystems.h"
#include "tests/writers/OwnFormat.h"

namespace {

using writers::ByteString;

const std::string kData = TEST_DATA_DIR "/player/";
constexpr size_t kSoundPerPicture = 320;  // 40 ms of G.711
constexpr uint64_t kSecond = 90000;
constexpr uint64_t kFrame = kSecond / 25;

struct Suffix {
  const char* text;
  writers::MediaHeader header;
};
const Suffix kFormats[] = {{".ts", {.system_format = 3, .video_codec = 0x100, .audio_codec = 0x2001}},
                           {".mp4", {.system_format = 5, .video_codec = 0x100, .audio_codec = 0x2001}},
                           {".mov", {.system_format = 5, .video_codec = 0x100, .audio_codec = 0x7111}}};

Video ReadVideo(const std::string& name) {
  const bool large = name == "large";
  return {writers::ReadElementaryStream(kData + name + ".264"), large ? 1920u : 352u, large ? 1080u : 288u};
}

Sound Tone(size_t pictures) {
  const ByteString tone = writers::ReadFile(TEST_DATA_DIR "/demux/tone.al");
  Sound sound{std::vector<ByteString>(pictures), kSoundPerPicture, 0x7111};
  for (size_t i = 0; i < pictures * kSoundPerPicture; ++i) {
    sound.frames[i / kSoundPerPicture].push_back(tone[i % tone.size()]);
  }
  return sound;
}

// Each picture is followed by the sound that begins during its 40 ms, the last one by all the rest. The sound's time is
// in 1/90,000 s.
void Interleave(const Video& video, const Sound& sound,
                const std::function<void(const writers::ElementaryFrame&, uint32_t number)>& add_picture,
                const std::function<void(const ByteString&, uint32_t number, uint64_t time)>& add_sound) {
  size_t next = 0;
  for (uint32_t number = 0; number < video.frames.size(); ++number) {
    add_picture(video.frames[number], number);
    for (; next < sound.frames.size(); ++next) {
      const uint64_t time = next * sound.frame_samples * kSecond / sound.sample_rate;
      if (time >= (number + 1) * kFrame && number + 1 < video.frames.size()) break;
      add_sound(sound.frames[next], number, time);
    }
  }
}

bool Ends(const std::string& name, const std::string& suffix) {
  return name.size() >= suffix.size() && name.compare(name.size() - suffix.size(), suffix.size(), suffix) == 0;
}

bool IsWrittenHere(const std::string& name) {
  return Ends(name, ".own") || Ends(name, ".ps");
}

Sound SoundOf(const std::string& name, size_t pictures) {
  if (name.find(".aac.") != std::string::npos) return {ReadSoundFrames(kData + "tone.aac"), 1024, 0x2001, 16000};
  if (name.find(".mp2.") != std::string::npos) return {ReadSoundFrames(kData + "tone.mp2"), 1152, 0x2000, 16000};
  if (name.find(".mp3.") != std::string::npos) return {ReadSoundFrames(kData + "tone.mp3"), 576, 0x2000, 16000};
  return Tone(pictures);
}

}  // namespace

std::vector<ByteString> ReadSoundFrames(const std::string& path) {
  std::vector<ByteString> frames;
  for (auto& frame : writers::ReadElementaryStream(path)) frames.push_back(std::move(frame.data));
  return frames;
}

writers::ByteString HeaderFor(uint16_t system_format, const Sound& sound) {
  return writers::WriteMediaHeader({system_format, 0x100, sound.codec, sound.channels, 16, sound.sample_rate});
}

// Recorders count frames as they come, and stamp them with the time at which they are shown.
ByteString WriteOwn(const Video& video, const Sound& sound) {
  ByteString out = HeaderFor(1, sound);
  const auto add = [&](uint32_t number, uint64_t time, uint32_t type, writers::OwnBlock block) {
    writers::OwnGroup group{number, static_cast<uint32_t>(time * 64 / kSecond), type, {std::move(block)}};
    group.width = video.width;
    group.height = video.height;
    group.device_time = writers::PackTime({2024, 2, 29, 12, 0, static_cast<uint32_t>(time / kSecond)});
    out.Add(writers::WriteOwnGroup(group));
  };
  const auto add_picture = [&](const writers::ElementaryFrame& frame, uint32_t number) {
    const uint16_t block = frame.type == 'I' ? 0x1003 : frame.type == 'P' ? 0x1004 : 0x1005;
    add(number, frame.place * kFrame, frame.type == 'I' ? 0x1001 : 0x1003, {block, frame.data});
  };
  const auto add_sound = [&](const ByteString& frame, uint32_t number, uint64_t time) {
    add(number, time, 0x1003, {0x1001, frame});
  };
  Interleave(video, sound, add_picture, add_sound);
  return out;
}

ByteString WriteProgram(const Video& video, const Sound& sound) {
  constexpr uint64_t kStart = kSecond;
  const std::map<uint16_t, uint8_t> stream_types = {{0x2000, 0x03}, {0x2001, 0x0F}, {0x7110, 0x91}, {0x7111, 0x90}};
  writers::MakerInfo info;
  info.minute = 0;
  info.width = video.width;
  info.height = video.height;
  info.channels = sound.channels;
  info.sample_rate = sound.sample_rate;
  ByteString out;
  const auto add_picture = [&](const writers::ElementaryFrame& frame, uint32_t number) {
    out.Add(writers::WritePack(kStart + number * kFrame, number));
    if (frame.type == 'I') {
      info.second = frame.place / 25;
      info.millisecond = frame.place % 25 * 40;
      out.Add(writers::WriteProgramMap(writers::DeviceDescriptors(info),
                                       {{0x1B, 0xE0, 0, writers::VideoDescriptor(info)},
                                        {stream_types.at(sound.codec), 0xC0, 0, writers::AudioDescriptor(info)}}));
    }
    out.Add(writers::WritePes(0xE0, frame.data, {.pts = kStart + frame.place * kFrame, .frame_end = true}));
  };
  const auto add_sound = [&](const ByteString& frame, uint32_t, uint64_t time) {
    out.Add(writers::WritePes(0xC0, frame, {.pts = kStart + time, .frame_end = true}));
  };
  Interleave(video, sound, add_picture, add_sound);
  return out;
}

std::vector<uint32_t> ReadChecksums(const std::string& path) {
  std::ifstream list(path);
  std::vector<uint32_t> checksums;
  for (uint32_t checksum; list >> std::hex >> checksum;) checksums.push_back(checksum);
  if (checksums.empty()) throw std::runtime_error("no pictures in " + path);
  return checksums;
}

std::vector<uint32_t> ExpectedPictures(const std::string& video) {
  return ReadChecksums(kData + video + ".txt");
}

SoundCut ReadSoundCut(std::istream& line, bool pushed) {
  SoundCut of_file, of_stream;
  line >> of_file.start >> of_file.end >> of_stream.start >> of_stream.end;
  return pushed ? of_stream : of_file;
}

size_t ExpectedSound(const std::string& name, bool pushed) {
  if (IsWrittenHere(name)) {
    const Sound sound = SoundOf(name, ExpectedPictures(name.substr(0, name.find('.'))).size());
    return sound.frames.size() * sound.frame_samples * 2;
  }
  std::ifstream list(kData + "sound.txt");
  std::string file;
  for (size_t size; list >> file >> size;) {
    const SoundCut cut = ReadSoundCut(list, pushed);
    if (file == name) return size - cut.start - cut.end;
  }
  throw std::runtime_error("no sound of " + name);
}

writers::ByteString ReadRecording(const std::string& name) {
  if (!IsWrittenHere(name)) return writers::ReadFile(kData + name);
  return Record(name, ReadVideo(name.substr(0, name.find('.'))));
}

writers::ByteString Record(const std::string& name, const Video& video) {
  return (Ends(name, ".own") ? WriteOwn : WriteProgram)(video, SoundOf(name, video.frames.size()));
}

writers::ByteString HeaderFor(const std::string& name) {
  if (IsWrittenHere(name)) return HeaderFor(Ends(name, ".own") ? 1 : 2, SoundOf(name, 0));
  for (const Suffix& format : kFormats) {
    if (Ends(name, format.text)) return writers::WriteMediaHeader(format.header);
  }
  throw std::runtime_error("no stream has the format of " + name);
}

std::vector<ByteString> PacketsOf(const ByteString& stream) {
  std::vector<ByteString> packets;
  for (zelvo::ByteReader in(stream); in.Left() > 0;) packets.emplace_back().Add(in.Take(in.U32Le()));
  return packets;
}
