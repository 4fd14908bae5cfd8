/*
 * Turns recordings into seeds for the search of video decoders. The file's extension picks the
 * codec, and the file is cut into frames, each put behind a byte that tells its kind. Both ways of
 * reading give the same Stream, with the picture size in its options. From that the first 2, 4, 8
 * and 24 frames are written, with threads and processor features that vary from seed to seed.
 */
#include <map>

#include "common/ByteReader.h"
#include "demux/mpeg2_demux/FrameFinder.h"
#include "demux/payload/VideoCodecInfo.h"
#include "tests/fuzz/Options.h"
#include "tests/fuzz/Seeds.h"
#include "tests/support/PrivateRecording.h"

namespace fuzz {
namespace {

using writers::ByteString;

struct Stream {
  VideoOptions options = {};
  std::vector<ByteString> frames;  // each behind its FrameOptions
};

std::vector<ByteString> FindFrames(uint32_t codec, const ByteString& bytes) {
  std::vector<ByteString> frames;
  if (codec == kCodecSvac) {
    // These files hold each frame behind its length, four bytes with the lowest first.
    for (zelvo::ByteReader in(bytes); in.Left() > 0;) frames.emplace_back().Add(in.Take(in.U32Le()));
    return frames;
  }
  ByteString copy = bytes;
  _MPEG2_DEMUX_OUTPUT_ payload = {};
  payload.stream_type = ConvertStreamType(codec);
  payload.data = copy.data();
  payload.length = static_cast<uint32_t>(copy.size());
  payload.stamped = true;
  zelvo::FrameFinder finder;
  finder.Add(payload);
  // Last is asked only when Next has nothing more, for what is still held at the end of the file.
  for (zelvo::FrameFinder::Frame frame; finder.Next(&frame) || finder.Last(&frame);) {
    frames.emplace_back().Add(frame.data);
  }
  return frames;
}

Stream ReadStream(uint32_t codec, const std::string& path) {
  Stream stream;
  for (const ByteString& frame : FindFrames(codec, writers::ReadFile(path))) {
    const VIDEO_CODEC_INFO info = ReadVideoInfo(codec, frame);
    // The first frame that tells a width settles the size for the whole stream.
    if (stream.options.width == 0) stream.options = {info.width, info.height, info.interlaced, 0, 0, 0};
    // The first frame has to be a key frame, as the decoder reads headers from no other kind;
    // every JPEG is one.
    const bool key = stream.frames.empty() || info.frame_type == kFrameI || codec == kCodecMjpeg;
    stream.frames.push_back(ByteString{key ? kKeyFrame : kPlainFrame}.Add(frame));
  }
  return stream;
}

Stream ReadPrivateStream(const std::string& path) {
  const PrivateRecording recording(path);
  Stream stream;
  stream.options.width = static_cast<uint16_t>(recording.width);
  stream.options.height = static_cast<uint16_t>(recording.height);
  stream.options.interlaced = recording.interlaced;
  for (const PrivateRecording::Group& group : recording.groups) {
    const uint8_t kind = group.type == kFrameI      ? kKeyFrame
                         : group.type == kFrameOneB ? kWithOneB
                         : group.type == kFrameTwoB ? kWithTwoB
                                                    : kPlainFrame;
    stream.frames.push_back(ByteString{kind}.Add(group.Chain()));
  }
  return stream;
}

}  // namespace

void WriteVideoSeeds(const std::filesystem::path& file) {
  static const std::map<std::string, uint32_t> kSuffixes = {
      {".264", kCodecH264},  {".265", kCodecHevc},  {".rec", kCodecPrivateH264}, {".au", kCodecSvac},
      {".m2v", kCodecMpeg2}, {".m4v", kCodecMpeg4}, {".jpg", kCodecMjpeg},       {".mjpeg", kCodecMjpeg},
  };
  const auto suffix = kSuffixes.find(file.extension());
  if (suffix == kSuffixes.end()) return;
  const uint32_t id = suffix->second;
  // Each codec in kSuffixes has to be in kVideoCodecs too: its index there goes into the options,
  // and the search picks the codec by it.
  const VideoCodec* const codec = std::ranges::find(kVideoCodecs, id, &VideoCodec::id);
  Stream stream = id == kCodecPrivateH264 ? ReadPrivateStream(file) : ReadStream(id, file);
  stream.options.codec = static_cast<uint8_t>(codec - kVideoCodecs);

  // Short ones run fast, and the long one fills the lists of references.
  for (const size_t count : {2, 4, 8, 24}) {
    ByteString seed;
    for (size_t i = 0; i < std::min(count, stream.frames.size()); ++i) seed.Add(stream.frames[i]).Add(kSeparator);
    seed.resize(std::min(seed.size(), kLargestSeed));
    // Runs on over all files. Where each file gives four seeds, those of 8 frames fall on turns 2,
    // 6 and 10; the division makes that 0, 1 and 2, where the bare turn would always pick the same
    // number of threads.
    static uint8_t turn = 0;
    stream.options.threads = count == 8 ? turn / 4 : 0;
    stream.options.features = turn++;
    WriteSeed(codec->name, seed, stream.options);
    // A larger count would only write the same seed again.
    if (count >= stream.frames.size() || seed.size() == kLargestSeed) break;
  }
}

}  // namespace fuzz
