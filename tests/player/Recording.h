#pragma once

#include <cstdint>
#include <istream>
#include <string>
#include <vector>

#include "tests/writers/ElementaryStream.h"

// 25 pictures a second.
struct Video {
  std::vector<writers::ElementaryFrame> frames;
  uint32_t width;
  uint32_t height;
  uint16_t codec = 0x100;
  uint32_t encryption = 0;  // of the frames as they are given, and of the sound that is recorded with them
};

struct Sound {
  std::vector<writers::ByteString> frames;
  uint32_t frame_samples;
  uint16_t codec;
  uint32_t sample_rate = 8000;
  uint8_t channels = 1;
};

// A frame for each picture of a recording in the private H.264 profile.
Video ReadPrivateVideo(const std::string& path);
// Those that follow a frame at once.
uint32_t BFramesBehind(const std::vector<writers::ElementaryFrame>& frames, size_t number);

std::vector<writers::ByteString> ReadSoundFrames(const std::string& path);

// What a recorder would make of them.
writers::ByteString WriteOwn(const Video& video, const Sound& sound);
writers::ByteString WriteProgram(const Video& video, const Sound& sound);

// What another decoder finds in a recording.
std::vector<uint32_t> ReadChecksums(const std::string& path);
std::vector<uint32_t> ExpectedPictures(const std::string& video);
size_t ExpectedSound(const std::string& name, bool pushed);

// Bytes of decoded sound that lie before the first picture or behind the last, as sound_cut.sh prints them.
struct SoundCut {
  size_t start = 0;
  size_t end = 0;
};
SoundCut ReadSoundCut(std::istream& line, bool pushed);

// A recording of the test data, or one that a recorder would make of a stream there: "VIDEO.own" and "VIDEO.ps" with
// G.711 sound, or with that of a file "tone.SOUND" as "VIDEO.SOUND.own" and "VIDEO.SOUND.ps". As transport and as
// program stream of others, "uneven.ts" and "uneven.mpg" have pictures at changing rates, "days.ts" and "days.mpg" are
// longer than a day. The video of "joined.ts" moves to another pid.
writers::ByteString ReadRecording(const std::string& name);

// The same of any video.
writers::ByteString Record(const std::string& name, const Video& video);

// By others than the recorders, as transport stream ("NAME.ts") or program stream.
writers::ByteString WriteUnnumbered(const std::string& name, const Video& video);

// Of an RTP stream that is stored with each packet behind its length.
std::vector<writers::ByteString> PacketsOf(const writers::ByteString& stream);

constexpr size_t kMediaHeaderSize = 40;
// The header that tells a stream's format.
writers::ByteString HeaderFor(const std::string& name);
writers::ByteString HeaderFor(uint16_t system_format, const Sound& sound, uint16_t video_codec = 0x100);
