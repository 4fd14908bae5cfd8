/*
 * Makes the recordings that tests play, and tells what should come out of them. A name decides
 * where a recording comes from: some are read as they are from the test data, others are put
 * together here from an elementary stream and a tone. For the latter, Record() picks the sound by
 * the name, and WriteOwn() or WriteProgram() gives Interleave() two functions that append a
 * picture or a sound frame in the order of their times. A frame's index is its order in the file,
 * its place the order in which it is shown.
 */
#include "tests/player/Recording.h"

#include <algorithm>
#include <fstream>
#include <functional>
#include <stdexcept>

#include "common/ByteReader.h"
#include "common/MediaTypes.h"
#include "tests/support/PrivateRecording.h"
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
  const bool large = name == "large" || name == "walk";
  return {writers::ReadElementaryStream(kData + name + ".264"), large ? 1920u : 352u, large ? 1080u : 288u};
}

Sound Tone(size_t pictures) {
  const ByteString tone = writers::ReadFile(TEST_DATA_DIR "/demux/tone.al");
  Sound sound{std::vector<ByteString>(pictures), kSoundPerPicture, 0x7111};
  // A byte a sample, so 8,000 / 25 = 320 for each picture. The tone starts over at its end.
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
      // Frame 1 of 1,024 samples at 16,000 Hz begins at 1024 * 90000 / 16000 = 5,760. Picture 0
      // ends at 3,600 and picture 1 at 7,200, so it comes behind picture 1.
      const uint64_t time = next * sound.frame_samples * kSecond / sound.sample_rate;
      if (time >= (number + 1) * kFrame && number + 1 < video.frames.size()) break;
      add_sound(sound.frames[next], number, time);
    }
  }
}

// Fewer pictures a second by night, and none while nothing moves.
uint32_t Unevenly(uint32_t picture) {
  constexpr uint32_t kNight = 20, kStill = 35, kPause = 125;
  // Both minima keep this from wrapping below picture 20. Places 20 to 34 lie five apart, so 34
  // moves to 34 + 4 * 14 = 90, and 35 to 35 + 60 + 125 = 220.
  const uint32_t since = std::min(picture, kStill) - std::min(picture, kNight);
  return picture + 4 * since + (picture >= kStill ? kPause : 0);
}

// A key frame and what follows it every nine hours: the clock has 33 bits, and starts over after 26.5.
uint32_t OverDays(uint32_t picture) {
  constexpr uint32_t kGroup = 12, kNineHours = 9 * 3600 * 25;
  // Whole groups move: place 13 becomes 810,013. From place 36, at 2,430,036, the time in 1/90,000
  // s exceeds 33 bits.
  return picture + picture / kGroup * kNineHours;
}

// Of two devices, each with a pid of its own. Their tables come by the clock, not with key frames.
ByteString WriteJoined(const Video& video) {
  constexpr size_t kJoint = 21, kTables = 5;  // frames
  ByteString out;
  for (size_t i = 0; i < video.frames.size();) {
    const uint16_t pid = i < kJoint ? 0x101 : 0x201;
    writers::TransportStreamWriter part({}, {{writers::StreamTypeOf(video.codec), 0xE0, pid, {}}});
    // At least one frame goes into each part, or one that starts at a multiple of five would stay
    // empty and the outer loop never end. The parts are 0-4, 5-9, 10-14, 15-19, 20, 21-24 and so
    // on: frame 21 needs a new writer for its pid.
    do {
      const writers::ElementaryFrame& frame = video.frames[i];
      part.Pes(pid, writers::WritePes(0xE0, frame.data, {.pts = kSecond + frame.place * kFrame}));
    } while (++i < video.frames.size() && i != kJoint && i % kTables != 0);
    out.Add(part.Bytes());
  }
  return out;
}

bool Ends(const std::string& name, const std::string& suffix) {
  // The size is compared first, as the difference would wrap for a shorter name.
  return name.size() >= suffix.size() && name.compare(name.size() - suffix.size(), suffix.size(), suffix) == 0;
}

bool IsWrittenHere(const std::string& name) {
  return Ends(name, ".own") || Ends(name, ".ps");
}

// Only the G.711 tone is as long as the video; the coded ones have as many frames as their files.
Sound SoundOf(const std::string& name, size_t pictures) {
  if (name.find(".aac.") != std::string::npos) return {ReadSoundFrames(kData + "tone.aac"), 1024, 0x2001, 16000};
  if (name.find(".mp2.") != std::string::npos) return {ReadSoundFrames(kData + "tone.mp2"), 1152, 0x2000, 16000};
  if (name.find(".mp3.") != std::string::npos) return {ReadSoundFrames(kData + "tone.mp3"), 576, 0x2000, 16000};
  return Tone(pictures);
}

}  // namespace

Video ReadPrivateVideo(const std::string& path) {
  const PrivateRecording recording(path);
  Video video = {{}, recording.width, recording.height, kCodecPrivateH264};
  for (const auto& group : recording.groups) {
    const size_t first = video.frames.size(), count = group.pictures.size();
    for (size_t i = 0; i < count; ++i) {
      // The first picture of a group is a key frame if its first byte is 3, and the others are all
      // taken for B.
      const char type = i > 0 ? 'B' : group.pictures[0][0] == 3 ? 'I' : 'P';
      // The first of a group is shown last. In a group of three that starts at 10, the places are
      // 12, 10 and 11.
      video.frames.push_back({group.pictures[i], type, static_cast<uint32_t>(first + (i + count - 1) % count)});
    }
  }
  return video;
}

uint32_t BFramesBehind(const std::vector<writers::ElementaryFrame>& frames, size_t number) {
  uint32_t count = 0;
  while (++number < frames.size() && frames[number].type == 'B') ++count;
  return count;
}

std::vector<ByteString> ReadSoundFrames(const std::string& path) {
  std::vector<ByteString> frames;
  for (auto& frame : writers::ReadElementaryStream(path)) frames.push_back(std::move(frame.data));
  return frames;
}

writers::ByteString HeaderFor(uint16_t system_format, const Sound& sound, uint16_t video_codec) {
  return writers::WriteMediaHeader({system_format, video_codec, sound.codec, sound.channels, 16, sound.sample_rate});
}

// Recorders count frames as they come, and stamp them with the time at which they are shown.
ByteString WriteOwn(const Video& video, const Sound& sound) {
  ByteString out = HeaderFor(1, sound, video.codec);
  const auto add = [&](uint32_t number, uint64_t time, uint32_t type, std::vector<writers::OwnBlock> blocks) {
    // Cut down to 1/64 s: picture 1 at 3,600 gets 230,400 / 90,000 = 2.
    writers::OwnGroup group{number, static_cast<uint32_t>(time * 64 / kSecond), type, std::move(blocks)};
    group.width = video.width;
    group.height = video.height;
    group.device_time = writers::PackTime({2024, 2, 29, 12, 0, static_cast<uint32_t>(time / kSecond)});
    out.Add(writers::WriteOwnGroup(group));
  };
  const auto add_picture = [&](const writers::ElementaryFrame& frame, uint32_t number) {
    const uint16_t block = frame.type == 'I' ? 0x1003 : frame.type == 'P' ? 0x1004 : 0x1005;
    const uint32_t type = frame.type == 'I' ? 0x1001 : 0x1003;
    if (video.codec != kCodecPrivateH264)
      return add(number, frame.place * kFrame, type, {{block, frame.data, video.encryption}});
    // In the private profile B pictures lie in the group of the picture before them.
    if (frame.type == 'B') return;
    const uint32_t b_frames = BFramesBehind(video.frames, number);
    std::vector<writers::OwnBlock> blocks;
    for (uint32_t i = 0; i <= b_frames; ++i) {
      blocks.push_back({.type = block, .data = video.frames[number + i].data, .has_header = true});
      // Changes the copy in the block, not the video. The data must have ten bytes at least.
      blocks.back().data[9] = static_cast<uint8_t>(video.encryption);
    }
    // The time is that of the group's first shown picture, which has the place `number` as
    // ReadPrivateVideo() lays them out; frame.place would be that of its last. With two B pictures
    // the type is 0x1005.
    add(number, number * kFrame, b_frames ? 0x1003 + b_frames : type, blocks);
  };
  const auto add_sound = [&](const ByteString& frame, uint32_t number, uint64_t time) {
    add(number, time, 0x1003, {{0x1001, frame}});
  };
  Interleave(video, sound, add_picture, add_sound);
  return out;
}

ByteString WriteProgram(const Video& video, const Sound& sound) {
  constexpr uint64_t kStart = kSecond;
  writers::MakerInfo info;
  info.minute = 0;
  info.width = video.width;
  info.height = video.height;
  info.channels = sound.channels;
  info.sample_rate = sound.sample_rate;
  ByteString out;
  const auto add_picture = [&](const writers::ElementaryFrame& frame, uint32_t number) {
    // The pack's clock runs with the order in the file, the picture's own stamp below with the
    // order of showing.
    out.Add(writers::WritePack(kStart + number * kFrame, number));
    if (frame.type == 'I') {
      info.second = frame.place / 25;
      // Place 30 is 1 s and 200 ms.
      info.millisecond = frame.place % 25 * 40;
      out.Add(
          writers::WriteProgramMap(writers::DeviceDescriptors(info),
                                   {{writers::StreamTypeOf(video.codec), 0xE0, 0, writers::VideoDescriptor(info)},
                                    {writers::StreamTypeOf(sound.codec), 0xC0, 0, writers::AudioDescriptor(info)}}));
    }
    out.Add(writers::WritePes(
        0xE0, frame.data, {.pts = kStart + frame.place * kFrame, .scrambling = video.encryption, .frame_end = true}));
  };
  const auto add_sound = [&](const ByteString& frame, uint32_t, uint64_t time) {
    out.Add(writers::WritePes(0xC0, frame, {.pts = kStart + time, .scrambling = video.encryption, .frame_end = true}));
  };
  Interleave(video, sound, add_picture, add_sound);
  return out;
}

std::vector<uint32_t> ReadChecksums(const std::string& path) {
  std::ifstream list(path);
  std::vector<uint32_t> checksums;
  for (uint32_t checksum; list >> std::hex >> checksum;) checksums.push_back(checksum);
  // A file that can't be opened ends here too, instead of giving an empty list to compare with.
  if (checksums.empty()) throw std::runtime_error("no pictures in " + path);
  return checksums;
}

std::vector<uint32_t> ExpectedPictures(const std::string& video) {
  return ReadChecksums(kData + video + ".txt");
}

SoundCut ReadSoundCut(std::istream& line, bool pushed) {
  SoundCut of_file, of_stream;
  // All four are read whichever pair is wanted, so that the caller's next read begins behind them.
  line >> of_file.start >> of_file.end >> of_stream.start >> of_stream.end;
  return pushed ? of_stream : of_file;
}

size_t ExpectedSound(const std::string& name, bool pushed) {
  if (IsWrittenHere(name)) {
    const Sound sound = SoundOf(name, ExpectedPictures(name.substr(0, name.find('.'))).size());
    // Two bytes a sample: 50 pictures with G.711 give 50 * 320 * 2 = 32,000.
    return sound.frames.size() * sound.frame_samples * 2;
  }
  std::ifstream list(kData + "sound.txt");
  std::string file;
  for (size_t size; list >> file >> size;) {
    // Read before the name is compared, or the cut's numbers would be taken for the next entry.
    const SoundCut cut = ReadSoundCut(list, pushed);
    if (file == name) return size - cut.start - cut.end;
  }
  throw std::runtime_error("no sound of " + name);
}

ByteString WriteUnnumbered(const std::string& name, const Video& video) {
  std::vector<size_t> starts = {0};  // of packets
  // Rising, as the binary search needs: frames of 100 and 50 bytes give 0, 100 and 150.
  for (const auto& frame : video.frames) starts.push_back(starts.back() + frame.data.size());
  return writers::WriteLoosely(Ends(name, ".ts") ? 3 : 2, video.codec, video.frames,
                               [&](size_t offset) { return std::ranges::binary_search(starts, offset); });
}

writers::ByteString ReadRecording(const std::string& name) {
  if (name.starts_with("uneven.") || name.starts_with("days.")) {
    Video video = ReadVideo("open");
    for (auto& frame : video.frames) frame.place = (name.starts_with("days.") ? OverDays : Unevenly)(frame.place);
    return WriteUnnumbered(name, video);
  }
  if (name == "joined.ts") return WriteJoined(ReadVideo("open"));
  if (!IsWrittenHere(name)) return writers::ReadFile(kData + name);
  // The video's name ends at the first dot: "plain.aac.own" is of "plain".
  return Record(name, ReadVideo(name.substr(0, name.find('.'))));
}

writers::ByteString Record(const std::string& name, const Video& video) {
  // Just the ending and the sound in the name count here, so ".own" alone will do.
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
