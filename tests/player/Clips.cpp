#include "tests/player/Clips.h"

#include <set>

#include "common/MediaTypes.h"
#include "tests/player/Camera.h"
#include "tests/writers/MpegSystems.h"
#include "tests/writers/OwnFormat.h"

namespace {

const std::string kData = TEST_DATA_DIR "/clips/";

}  // namespace

const std::vector<Clip>& Clips() {
  using enum Clip::Container;
  constexpr unsigned kAll = kOwn | kProgram | kTransport | kPushedTransport | kRtp;
  static const std::vector<Clip> clips = {
      {"open.264", kCodecH264, kAll},
      {"fields.264", kCodecH264, kAll, 96, 64},
      {"open.265", kCodecHevc, kProgram | kPushedTransport | kRtp},
      {"plain.265", kCodecHevc, kProgram | kPushedTransport | kRtp},
      {"slips.265", kCodecHevc, kProgram | kPushedTransport | kRtp},
      {"flat.mjpeg", kCodecMjpeg, kAll},
      {"groups.rec", kCodecPrivateH264, kAll & ~kRtp},
      {"open.m2v", kCodecMpeg2, kAll},
      {"plain.m2v", kCodecMpeg2, kAll},
      {"fields.m2v", kCodecMpeg2, kAll},
      {"open.m4v", kCodecMpeg4, kAll},
      {"plain.m4v", kCodecMpeg4, kAll},
      {"plain.svac", kCodecSvac, kProgram | kPushedTransport | kRtp},
      {"layers.svac", kCodecSvac, kProgram | kPushedTransport | kRtp, 192, 256},
  };
  return clips;
}

Video Clip::Read() const {
  if (codec == kCodecPrivateH264) return ReadPrivateVideo(kData + name);
  return {writers::ReadElementaryStream(kData + name), width, height, codec};
}

std::vector<uint32_t> Clip::Pictures() const {
  return ReadChecksums(kData + name + ".sums");
}

writers::ByteString RecordedIn(Clip::Container container, const Video& video) {
  if (container == Clip::kOwn) return Record(".own", video);
  return Camera::Of(video, container == Clip::kProgram ? Camera::kProgram : Camera::kTransport).File();
}

writers::ByteString Clip::In(Container container) const {
  return RecordedIn(container, Read());
}

writers::ByteString Clip::LooselyIn(Container container) const {
  const Video video = Read();
  std::set<size_t> middles;
  size_t offset = 0;
  for (const auto& frame : video.frames) {
    middles.insert(offset + frame.data.size() / 2);
    offset += frame.data.size();
  }
  const uint16_t format = container == kProgram ? kFormatProgramStream : kFormatTransportStream;
  const auto begins_packet = [&](size_t at) { return middles.contains(at); };
  return writers::WriteMediaHeader({.system_format = format, .video_codec = codec, .audio_codec = kCodecG711A})
      .Add(writers::WriteLoosely(format, codec, video.frames, begins_packet, true));
}
