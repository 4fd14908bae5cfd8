/*
 * Turns test files, generated camera streams and recorded material into seeds for the "files" and
 * "splitters" searches. A recording goes through its media header, which names the format for the
 * splitters, and is then written for both searches; session material goes to the splitters alone,
 * as pieces with kSeparator between them. The stream seeds draw their options from one generator
 * that lives across calls, so adding or reordering calls changes the options of the seeds written
 * later.
 */
#include <set>

#include "common/MediaHeader.h"
#include "tests/endurance/Material.h"
#include "tests/fuzz/Options.h"
#include "tests/fuzz/Seeds.h"
#include "tests/player/Camera.h"
#include "tests/player/Clips.h"
#include "tests/writers/OwnFormat.h"

namespace fuzz {
namespace {

using writers::ByteString;

void WriteFileSeeds(const ByteString& file) {
  // One seed for each use, 0 to 4. Frame 9 makes a clip begin at 360, since the target multiplies
  // by 40.
  for (uint8_t use = 0; use < FileOptions::kUses; ++use) WriteSeed("files", file, FileOptions{use, 9});
}

void WriteStreamSeeds(uint32_t format, ByteString stream) {
  constexpr size_t kShort = 6000;
  const uint8_t index = IndexOf(kStreamFormats, format);
  // IndexOf gives the table's size for a format it does not find. Written as an option, that 5
  // would become 5 % 5 = 0 in Pick and stand for kFormatOwn.
  if (index == std::size(kStreamFormats)) return;
  WriteSeed("splitters", stream, SplitterOptions{index, SplitterOptions::kWithKey, 0, 0, 0});
  // The minimum keeps resize from lengthening a stream that is already shorter than kShort.
  stream.resize(std::min(stream.size(), kShort));
  // Among so many bytes the search seldom hits the options.
  static Random random(1);
  constexpr uint16_t kAdditionTypes[] = {0, 6, 7, 9, 16, 0x101, 0x103};
  const auto below = [](size_t limit) { return static_cast<uint8_t>(random.Below(limit)); };
  for (int i = 0; i < 3; ++i) {
    // Values in braces are evaluated from left to right, so the draws keep a fixed order and the
    // fixed start of the generator gives the same options on each run.
    WriteSeed("splitters", stream,
              SplitterOptions{index, below(256), below(256), below(8), random.Pick(kAdditionTypes)});
  }
}

void WriteSessionSeeds(const ByteString& text, const ByteString& header, const std::vector<ByteString>& packets) {
  // The separators are written even around an empty text or header. Packets without either
  // therefore follow two empty pieces, and the first piece is still the session text.
  ByteString stream = ByteString(text).Add(kSeparator).Add(header);
  for (const ByteString& packet : packets) stream.Add(kSeparator).Add(packet);
  WriteStreamSeeds(kFormatRtp, stream);
}

// file: behind its media header.
void WriteRecordingSeeds(const ByteString& file) {
  _VEK_MEDIAINFO_ header;
  // Without a readable header the format is unknown, and the file gives no seeds at all.
  if (!ReadMediaHeader(file, &header)) return;
  WriteStreamSeeds(header.system_format, file);
  WriteFileSeeds(file);
}

void WriteCameraSeeds(const Camera& camera) {
  camera.format == Camera::kRtp ? WriteSessionSeeds({}, camera.Header(), camera.Pieces())
                                : WriteRecordingSeeds(camera.File());
}

// Other data behind each picture, in the kinds of blocks that the own format has for them.
void WriteOwnDataSeeds() {
  writers::OwnFormatWriter writer({.system_format = kFormatOwn, .video_codec = kCodecH264});
  uint16_t number = 0;
  for (const auto& frame : writers::ReadElementaryStream(TEST_DATA_DIR "/demux/h264.264")) {
    writer.Video(frame.data, frame.type);
    constexpr uint16_t kBlocks[] = {0x2001, 0x2002, 0x3001};
    // The first number runs through 3, 4, 5 and 6 while the block kinds repeat after three, so a
    // pairing comes back only after 12 pictures.
    const ByteString data = ByteString().Big(3 + number % 4, 2).Big(9, 2).Fill(1, 36);
    writer.Group({number, writer.VideoTime(), 0x1003, {{kBlocks[number % std::size(kBlocks)], data}}});
    ++number;
  }
  WriteRecordingSeeds(writer.Bytes());
}

void WriteClipSeeds(const Clip& clip) {
  for (const auto container : {Clip::kOwn, Clip::kProgram, Clip::kPushedTransport}) {
    if (!(clip.containers & container)) continue;
    WriteRecordingSeeds(clip.In(container));
    if (container != Clip::kOwn && clip.codec != kCodecPrivateH264) WriteRecordingSeeds(clip.LooselyIn(container));
  }
  if (clip.containers & Clip::kRtp) WriteCameraSeeds(Camera::Of(clip.Read(), Camera::kRtp));
}

// What only the recorders send: private frames of every kind, watermarks, encipherment, a second video.
void WriteMakerSeeds(Camera::Format format) {
  const std::string folder = TEST_DATA_DIR "/demux/";
  Camera camera = Camera::Of({writers::ReadElementaryStream(folder + "h264.264"), 176, 144}, format);
  camera.video.resize(10);
  camera.private_frames = [&](uint32_t place) {
    std::vector<Camera::PrivateFrame> frames;
    if (place == 0) frames.push_back({2, 1, ByteString{0, 0, 2, 0}.Add(writers::ReadFile(folder + "watermark.aes3"))});
    // Deals the kinds out over the pictures. With 10 pictures, place 0 takes entries 0, 10 and 20
    // and place 3 takes 3 and 13, so places 0 to 9 cover the 23 entries once each.
    for (size_t i = place; i < std::size(kAnalysisKinds); i += camera.video.size()) {
      const auto [type, sub_type] = kAnalysisKinds[i];
      frames.push_back({static_cast<uint16_t>(type), static_cast<uint16_t>(sub_type), ByteString(32, 1)});
    }
    constexpr uint16_t kForTheApplication[] = {6, 9, 16, 17, 0x101, 0x103, 7};
    frames.push_back({kForTheApplication[place % std::size(kForTheApplication)], 1, ByteString(32, 1)});
    return frames;
  };
  WriteCameraSeeds(camera);
  // The settings add up: the enciphered seed at the end is still smart and still has the second
  // video.
  camera.smart = true;
  camera.second_video = camera.video;
  WriteCameraSeeds(camera);
  const ByteString enciphered = writers::ReadFile(folder + "h264.aes3");
  auto next = enciphered.begin();
  for (auto& frame : camera.video) {
    // The enciphered bytes replace the clear ones frame by frame, with the sizes of the clear
    // frames as the only boundaries. The file must therefore match the stream in layout and hold
    // at least as many bytes as these frames together.
    std::copy_n(next, frame.data.size(), frame.data.begin());
    next += std::ssize(frame.data);
  }
  camera.encryption = 1;
  WriteCameraSeeds(camera);
}

}  // namespace

void WriteContainerSeeds(const std::filesystem::path& file) {
  static const std::set<std::string> kFiles = {".ps", ".ts", ".mp4", ".mov", ".avi", ".wmv", ".mp3"};
  const std::string suffix = file.extension();
  if (suffix == ".rec") WriteRecordingSeeds(writers::ReadFile(file));
  if (suffix == ".rtp") WriteSessionSeeds({}, {}, PacketsOf(writers::ReadFile(file)));
  if (suffix == ".sdp") WriteSessionSeeds(writers::ReadFile(file), {}, {});
  // A session text is a seed for both searches: above as a session without packets, here as a file
  // to inspect with frame 0.
  if (suffix == ".sdp" || file.filename() == "picture.jpg") WriteSeed("files", writers::ReadFile(file), FileOptions{});
  if (!kFiles.contains(suffix)) return;
  const ByteString bytes = writers::ReadFile(file);
  WriteFileSeeds(bytes);
  if (suffix == ".ps") WriteStreamSeeds(kFormatProgramStream, bytes);
  if (suffix == ".ts") WriteStreamSeeds(kFormatTransportStream, bytes);
  if (suffix == ".mp4" || suffix == ".mov") WriteStreamSeeds(kFormatMp4, bytes);
}

void WriteRecordedSeeds() {
  for (const Material& material : AllMaterial()) {
    // Material that is no file is taken whatever its size; is_large only holds back files.
    if (!material.IsFile()) {
      WriteSessionSeeds(material.session, {}, PacketsOf(material.bytes));
    } else if (material.IsStream() && !material.is_large) {
      WriteRecordingSeeds(material.bytes);
    }
  }
  WriteOwnDataSeeds();
  for (const Clip& clip : Clips()) WriteClipSeeds(clip);
  for (const auto format : {Camera::kProgram, Camera::kTransport, Camera::kRtp}) WriteMakerSeeds(format);
}

}  // namespace fuzz
