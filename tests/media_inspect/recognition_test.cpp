// Which format and which codecs files and samples of streams have.
#include <gtest/gtest.h>

#include <cmath>
#include <fstream>
#include <map>
#include <sstream>

#include "ZelvoFile.h"
#include "tests/media_inspect/Samples.h"
#include "tests/writers/TemporaryFile.h"

namespace {

using samples::kData;
using writers::ByteString;
using writers::TemporaryFile;

constexpr uint32_t kWork = 1 << 20;

// The properties of one stream, as ffprobe names them.
using Properties = std::map<std::string, std::string>;
// A stream that the file lacks stays empty, and CodecOf and Number make 0 of it.
struct KnownFile {
  Properties video;
  Properties audio;
};

// Each line is a file's name and then name=value fields, parted by '|', for one stream; two lines
// with the same file name fill video and audio of one entry. A list that can't be opened gives an
// empty map, which the test has to refuse, since its loop would then check nothing.
std::map<std::string, KnownFile> KnownFiles() {
  std::ifstream list(kData + "media_inspect/streams.txt");
  std::map<std::string, KnownFile> files;
  for (std::string line; std::getline(list, line);) {
    std::istringstream fields(line);
    std::string file;
    std::getline(fields, file, '|');
    Properties properties;
    for (std::string field; std::getline(fields, field, '|');) {
      const size_t equals = field.find('=');
      const std::string value = field.substr(equals + 1);
      // A value that isn't known is left out, so that Number gives 0 for it instead of failing to
      // read "N/A" as a number.
      if (value != "N/A") properties[field.substr(0, equals)] = value;
    }
    // Whatever isn't video, even a line without codec_type, goes to audio.
    const bool video = properties["codec_type"] == "video";
    (video ? files[file].video : files[file].audio) = properties;
  }
  return files;
}

// at() throws for a codec that isn't in the table, so a new sample file can't pass unnoticed with
// 0.
uint32_t CodecOf(const Properties& stream) {
  const std::map<std::string, uint32_t> codecs = {
      {"h264", 0x100},       {"hevc", 5},     {"mpeg4", 3},    {"mpeg2video", 2}, {"mjpeg", 4},        {"wmv1", 0x200},
      {"pcm_mulaw", 0x7110}, {"aac", 0x2001}, {"mp2", 0x2000}, {"mp3", 0x2000},   {"pcm_alaw", 0x7111}};
  return stream.empty() ? 0 : codecs.at(stream.at("codec_name"));
}

// stoul stops at the point: a duration of "12.53" becomes 12.
uint32_t Number(const Properties& stream, const char* name) {
  const auto found = stream.find(name);
  return found == stream.end() ? 0 : static_cast<uint32_t>(std::stoul(found->second));
}

TEST(Inspection, AgreesWithFfprobe) {
  const std::map<std::string, uint16_t> formats = {{"ts", 3},  {"mp4", 5}, {"mov", 5}, {"avi", 7},
                                                   {"jpg", 8}, {"mp3", 9}, {"wmv", 11}};
  const auto files = KnownFiles();
  ASSERT_FALSE(files.empty());
  ByteString work(kWork);
  for (const auto& [name, is] : files) {
    SCOPED_TRACE(name);
    MULTIMEDIA_INFO_V10 found{};
    ASSERT_EQ(File_Inspect_v10((kData + name).c_str(), &found, work.data(), kWork), 0);
    const uint16_t format = formats.at(name.substr(name.rfind('.') + 1));
    const VIDEO_INFO_V10& video = found.video[0];
    const AUDIO_INFO_V10& audio = found.audio[0];
    EXPECT_EQ(found.system_format, format);
    // For a JPEG file the expected video codec is 0, though CodecOf gives 4 for an mjpeg stream.
    EXPECT_EQ(video.codec, format == 8 ? 0 : CodecOf(is.video));
    EXPECT_EQ(audio.codec, CodecOf(is.audio));
    if (format != 3) {  // a transport stream's own tables tell no more
      EXPECT_EQ(video.width, Number(is.video, "width"));
      EXPECT_EQ(video.height, Number(is.video, "height"));
      EXPECT_EQ(audio.sample_rate, Number(is.audio, "sample_rate"));
      // MP4 files say 2 for every AAC track.
      const bool is_fixed = format == 5 && audio.codec == 0x2001;
      EXPECT_EQ(audio.channels, is_fixed ? 2 : Number(is.audio, "channels"));
    }
    if (const uint32_t frames = Number(is.video, "nb_frames")) {
      const double duration = std::stod(is.video.at("duration"));
      EXPECT_EQ(video.frame_count, frames);
      // Seconds against ms: a file of 10 s may be off by 400 ms, which is 4 %.
      EXPECT_NEAR(video.duration, duration * 1000, duration * 40);
      // The rate is cut to a whole number, and 0.01 keeps a slightly long duration from losing
      // one: 250 frames in 10.002 s are 24.995, which gives 25, while 29.97 stays 29.
      EXPECT_EQ(video.frame_rate, uint32_t(frames / duration + 0.01));
    }
    if (format == 9) {
      EXPECT_EQ(audio.duration, Number(is.audio, "duration"));
    }

    // The same without what only the larger record has, and from the bytes alone.
    MULTIMEDIA_INFO basic{}, stream{};
    const ByteString bytes = writers::ReadFile(kData + name);
    // The basic calls answer 1 for JPEG, MP3 and WMV, and what they then leave in the records
    // isn't checked.
    const int known = format < 8 ? 0 : 1;
    EXPECT_EQ(File_Inspect((kData + name).c_str(), &basic, work.data(), kWork), known);
    EXPECT_EQ(Stream_Inspect(bytes.data(), uint32_t(bytes.size()), &stream), known);
    if (known == 1) continue;
    for (const MULTIMEDIA_INFO& info : {basic, stream}) {
      EXPECT_EQ(info.system_format, format);
      EXPECT_EQ(info.video_codec, CodecOf(is.video));
      EXPECT_EQ(info.audio_codec, CodecOf(is.audio));
    }
  }
}

struct Case {
  const char* name;
  ByteString bytes;
  uint32_t format;
  uint32_t video;
  uint32_t audio;
  uint32_t producer = 0;
  uint32_t width = 0;
  uint32_t frame_rate = 25;
};

// 40 bytes is the length of the media header, and the recording must have at least as many.
ByteString WithoutHeader(const ByteString& recording) {
  return ByteString(recording.begin() + 40, recording.end());
}

// A header of an older recorder in place of the present one.
ByteString WithOlderHeader(const char* magic, const ByteString& recording) {
  ByteString header(magic, magic + 4);
  // With the 4 bytes of magic these fields make 40 bytes again, as long as the header they
  // replace: 4 + 14 + 2 + 2 + 2 + 4 + 4 + 4 + 4.
  header.Fill(0, 14).Little(0x1001, 2).Little(0x1001, 2).Little(16, 2).Little(8000, 4).Little(0x1002, 4);
  return header.Little(0x7110, 4).Fill(0, 4).Add(WithoutHeader(recording));
}

TEST(Inspection, KnowsWhatRecordersWrite) {
  using samples::OwnFormat;
  using samples::ProgramStream;
  const ByteString own = OwnFormat("h264.264", {.system_format = 1, .video_codec = 0x100, .audio_codec = 0x7111}, 320);
  const ByteString mpeg4 = OwnFormat("mpeg4.m4v", {.system_format = 1, .video_codec = 3, .audio_codec = 0x7110}, 640);
  // 90000 / 7200 is 12.5, cut to the 12 expected below. The packets themselves still step by 3600,
  // which would be 25, so the descriptor has to decide.
  const writers::MakerInfo recorder, older{.frame_ticks = 7200, .version = 1};
  // Without the maker's descriptors a program stream is expected with producer 0, width 0 and 25
  // frames a second, the defaults of Case.
  const Case cases[] = {
      {"own format", own, 1, 0x100, 0x7111, 1, 176},
      // The first bytes of H.265 look like H.264, so the header has to tell.
      {"H.265", OwnFormat("hevc.265", {.system_format = 1, .video_codec = 5}, 320), 1, 5, 0, 1, 176},
      {"MPEG-4", mpeg4, 1, 3, 0x7110, 1, 176},
      {"older header", WithOlderHeader("4MSZ", mpeg4), 1, 3, 0x7110, 1, 176},
      {"program stream", ProgramStream("h264.264", 0x1B, 0x90, &recorder), 2, 0x100, 0x7111, 1, 176},
      {"slow program stream of an older recorder", ProgramStream("h264.264", 0x1B, 0x90, &older), 2, 0x100, 0x7111, 1,
       176, 12},
      {"program stream behind a media header",
       writers::WriteMediaHeader({.system_format = 2, .video_codec = 0x100})
           .Add(ProgramStream("h264.264", 0x1B, 0x90, nullptr)),
       2, 0x100, 0x7111},
      {"other program stream", ProgramStream("hevc.265", 0x24, 0x91, nullptr), 2, 5, 0x7110},
  };
  ByteString work(kWork);
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    const TemporaryFile file(c.bytes);
    MULTIMEDIA_INFO_V10 found{};
    ASSERT_EQ(File_Inspect_v10(file.Path(), &found, work.data(), kWork), 0);
    EXPECT_EQ(found.system_format, c.format);
    EXPECT_EQ(found.producer, c.producer);
    EXPECT_EQ(found.video[0].codec, c.video);
    EXPECT_EQ(found.video[0].width, c.width);
    EXPECT_EQ(found.video[0].frame_rate, c.frame_rate);
    EXPECT_EQ(found.audio[0].codec, c.audio);
    MULTIMEDIA_INFO stream{};
    ASSERT_EQ(Stream_Inspect(c.bytes.data(), uint32_t(c.bytes.size()), &stream), 0);
    EXPECT_EQ(stream.system_format, c.format);
    EXPECT_EQ(stream.video_codec, c.video);
    EXPECT_EQ(stream.audio_codec, c.audio);
  }

  // Without a header the sound's codec shows in the length of its frames.
  MULTIMEDIA_INFO stream{};
  const ByteString bare = WithoutHeader(mpeg4);
  ASSERT_EQ(Stream_Inspect(bare.data(), uint32_t(bare.size()), &stream), 0);
  EXPECT_EQ(stream.system_format, 1);
  EXPECT_EQ(stream.video_codec, 3);
  EXPECT_EQ(stream.audio_codec, 0x7110);
  // A media header is all that a player needs.
  ASSERT_EQ(Stream_Inspect(own.data(), 40, &stream), 0);
  // stream still held the 3 of the call before, so 0x100 can only come from these 40 bytes.
  EXPECT_EQ(stream.video_codec, 0x100);
  EXPECT_EQ(stream.bit_rate, 64000u);
}

TEST(Inspection, KnowsRtpPackets) {
  // Version, padding and extension; type; then the header, the extension and the padding.
  struct Packet {
    std::vector<uint8_t> start;
    size_t size;
    uint8_t last;
    int result;
  };
  // Version 2 is 0x80, and 0x40 is another version. 12 bytes are the fixed header, so 11 are too
  // few. 0xE0 is type 96 with the marker bit. Types 95 and 112 are refused, yet 112 passes where
  // 0x10 announces an extension. With 0x20 the last byte counts the padding: 8 of 20 bytes leave
  // the header whole, 9 would reach into it.
  for (const Packet& p : {Packet{{0x80, 96}, 12, 0, 0}, Packet{{0x80, 0xE0}, 20, 0, 0}, Packet{{0x80, 96}, 11, 0, 1},
                          Packet{{0x40, 96}, 20, 0, 1}, Packet{{0x80, 95}, 20, 0, 1}, Packet{{0x80, 112}, 20, 0, 1},
                          Packet{{0x90, 112}, 12, 0, 0}, Packet{{0xA0, 96}, 20, 8, 0}, Packet{{0xA0, 96}, 20, 9, 1}}) {
    ByteString packet(p.start.begin(), p.start.end());
    packet.resize(p.size);
    packet.back() = p.last;
    SCOPED_TRACE(testing::PrintToString(packet));
    MULTIMEDIA_INFO info{};
    EXPECT_EQ(Stream_Inspect(packet.data(), uint32_t(packet.size()), &info), p.result);
    EXPECT_EQ(info.system_format, p.result ? 0 : 4);
  }
}

TEST(Inspection, RefusesWhatItCannotUse) {
  constexpr int kBadArguments = int(0x80000001), kNoFile = int(0x80000002);
  ByteString work(kWork);
  MULTIMEDIA_INFO info{};
  MULTIMEDIA_INFO_V10 extended{};
  EXPECT_EQ(File_Inspect(nullptr, &info, work.data(), kWork), kBadArguments);
  EXPECT_EQ(File_Inspect("/", nullptr, work.data(), kWork), kBadArguments);
  EXPECT_EQ(File_Inspect("/", &info, work.data(), 0), kBadArguments);
  EXPECT_EQ(File_Inspect("/no/such/file", &info, work.data(), kWork), kNoFile);
  EXPECT_EQ(Stream_Inspect(work.data(), 0, &info), kBadArguments);
  EXPECT_EQ(Stream_Inspect(nullptr, 1, &info), kBadArguments);
  // A missing record is answered with 1 here, not with kBadArguments as above.
  EXPECT_EQ(Stream_Inspect_v10(work.data(), 1, nullptr), 1);
  // An empty file, zeros, and 0x47 throughout, which has a transport stream's sync byte at every
  // 188 bytes and still isn't taken for one.
  for (const ByteString& bytes : {ByteString(), ByteString().Fill(0, 5000), ByteString().Fill(0x47, 5000)}) {
    const TemporaryFile file(bytes);
    EXPECT_EQ(File_Inspect_v10(file.Path(), &extended, work.data(), kWork), 1);
  }
}

}  // namespace
