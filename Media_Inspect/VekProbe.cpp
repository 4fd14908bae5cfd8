// The maker's own format, with or without one of its headers.

#include <algorithm>

#include "Media_Inspect/Inspection.h"
#include "common/ByteReader.h"
#include "common/MediaHeader.h"
#include "common/StartCode.h"
#include "demux/vek_demux/VekFormat.h"

namespace {

constexpr uint32_t kVideoGroup = 0x1000;
constexpr uint32_t kAudioGroup = 0x1001;

// Bounds are inclusive. The walk over groups and the older file header share them.
bool IsSize(uint32_t width, uint32_t height) {
  return width >= 96 && width <= 2560 && height >= 48 && height <= 1920;
}

bool is_valid_group_header(const GROUP_HEADER& group) {
  constexpr uint32_t kTypes[] = {0x1001, 0x1002, 0x1003, 0x1004, 0x1005, 0x1006,
                                 0x1007, 0x2001, 0x3001, 0x4001, 0x5001, 0x6001};
  const bool video = group.kind == kVideoGroup;
  return group.sync == GROUP_HEADER::kSync && (video || group.kind == kAudioGroup) &&
         group.block_count + 0x1000 <= (video ? 0x1003u : 0x1006u) &&
         std::ranges::find(kTypes, group.type) != std::end(kTypes) &&
         (!video || IsSize(group.resolution & 0xFFFF, group.resolution >> 16));
}

bool is_valid_block_header(const BLOCK_HEADER& block, const GROUP_HEADER& group) {
  constexpr uint16_t kTypes[] = {0x1001, 0x1002, 0x1003, 0x1004, 0x1005, 0x2001, 0x2002, 0x3001, 0x3002, 0x3003,
                                 0x3004, 0x3005, 0x4001, 0x5001, 0x5002, 0x5003, 0x6001, 0x6002, 0x6003};
  // At least four bytes must be there, which parse_video_format reads to tell the codec.
  if (block.length <= 3 || std::ranges::find(kTypes, block.type) == std::end(kTypes)) return false;
  if (block.type > kVekVideoB) return block.length <= 4096;
  if (block.type < kVekVideoI) return block.length <= 1024;
  // A picture block may be as large as the raw picture at 12 bits a pixel, 608256 bytes for 704 x
  // 576. The product is taken in 64 bits so that it can't overflow.
  return block.length <= uint64_t{group.resolution & 0xFFFF} * (group.resolution >> 16) * 3 / 2;
}

// Tells the codec by the first four bytes of a picture block. What has no known start counts as
// the private kind of H.264, so this never answers that it doesn't know.
uint32_t parse_video_format(Bytes payload) {
  const uint32_t start = zelvo::ByteReader(payload).U32Be();
  if (start >> 8 == 0xFFD8FF) return kCodecMjpeg;
  switch (start) {
    case 0x00000100:
    case 0x000001B3:
    case 0x000001B8:
      return kCodecMpeg2;
    case 0x00000001:
      return kCodecH264;
    case 0x000001B0:
    case 0x000001B6:
      return kCodecMpeg4;
    default:
      return kCodecPrivateH264;
  }
}

// What a walk over groups finds.
class Walk {
 public:
  explicit Walk(Inspection& found) : found_(found) {}

  bool Run(Bytes data) {
    while (!IsComplete()) {
      // ParseGroup moves data even when it fails halfway, so the start of the group is kept to
      // search from.
      const Bytes group = data;
      switch (ParseGroup(data)) {
        case kWhole:
          break;
        case kEnd:
          // One codec is enough when the data end. With both known, the walk stops early.
          return video_codec_ || audio_codec_;
        case kBroken:
          // One byte behind the broken group's start, since its false length may have jumped over
          // a good group.
          data = group.subspan(VekFindSync(group, 1));
          if (data.empty()) return video_codec_ || audio_codec_;
          break;
      }
    }
    return true;
  }

  uint32_t VideoCodec() const { return video_codec_; }
  uint32_t AudioCodec() const { return audio_codec_; }

 private:
  enum Step { kWhole, kEnd, kBroken };

  bool IsComplete() const { return video_codec_ && audio_codec_; }

  Step ParseGroup(Bytes& data) {
    GROUP_HEADER group;
    if (!ReadGroupHeader(data, &group) || data.size() < GROUP_HEADER::kSize) return kEnd;
    if (!is_valid_group_header(group)) return kBroken;
    const bool video = group.kind == kVideoGroup;
    if (video) {
      // Noted before the blocks are checked, so a group that ends early or breaks still leaves its
      // picture size.
      found_.extended.video[0].width = group.resolution & 0xFFFF;
      found_.extended.video[0].height = group.resolution >> 16;
      found_.extended.video[0].frame_rate = group.frame_rate;
    }
    data = data.subspan(GROUP_HEADER::kSize);
    for (uint32_t i = 0; i < group.block_count; ++i) {
      BLOCK_HEADER block;
      if (!ReadBlockHeader(data, &block)) return kEnd;
      if (!is_valid_block_header(block, group)) return kBroken;
      data = data.subspan(BLOCK_HEADER::kSize);
      // A block that is cut off by the end of the data ends the walk. The codecs found before it
      // still count.
      if (block.length > data.size()) return kEnd;
      const Bytes payload = data.first(block.length);
      // The first picture block decides. Later ones are measured and stepped over.
      if (video && !video_codec_ && block.type >= kVekVideoI && block.type <= kVekVideoB) {
        video_codec_ = parse_video_format(payload);
      }
      if (!video && !audio_codec_ && block.type <= kVekAudio2) TakeAudio(block.length);
      data = data.subspan(block.length);
    }
    return kWhole;
  }

  // The length of a frame tells its codec.
  void TakeAudio(uint32_t length) {
    // Other lengths leave the codec open, and a later block may still settle it.
    if (length != 80 && length != 640) return;
    audio_codec_ = length == 80 ? kCodecG7221 : kCodecG711U;
    found_.basic.audio_codec = static_cast<uint16_t>(audio_codec_);
    found_.basic.channels = 1;
    found_.basic.bits_per_sample = 16;
    // 80 bytes at 16000 bit/s last 40 ms, the length of a G.722.1 frame of that rate.
    found_.basic.sample_rate = length == 80 ? 16000 : 8000;
    found_.basic.bit_rate = 16000;
  }

  Inspection& found_;
  uint32_t video_codec_ = 0;
  uint32_t audio_codec_ = 0;
};

uint32_t OlderAudioCodec(uint32_t format) {
  switch (format) {
    case 0x1014:
      return kCodecMpegAudio;
    case 0x1011:
    case 0x1012:
    case 0x1013:
    case 0x7221:
      return kCodecG7221;
    case 0x7110:
    // These two are codec values already and are passed on.
    case 0x7111:
      return format;
    default:
      return kCodecNone;
  }
}

// Of an older kind. False for a picture size that no camera had, which only the extended record shows.
bool parse_file_header(Bytes data, const _VEK_MEDIAINFO_& magic, Inspection& found) {
  QUINTAVEL_MEDIA_FILE_HEADER header;
  if (!ReadFileHeader(data, &header)) return false;
  if (magic.Is("2MSZ")) found.SetVideo(kCodecMpeg2);
  if (magic.Is("4MSZ")) found.SetVideo(kCodecMpeg4);
  if (magic.Is("4HRZ")) found.SetVideo(kCodecPrivateH264);
  // A basic call skips these checks, so it accepts headers that an extended call refuses.
  if (found.wants_extended) {
    const bool is_code = header.resolution >= 0x1001 && header.resolution <= 0x1008;
    const bool pal = header.video_standard == QUINTAVEL_MEDIA_FILE_HEADER::kPal;
    const bool ntsc_only = header.resolution == 0x1006 || header.resolution == 0x1007;
    // A size code needs one of the two known video standards, and two of the codes don't go with
    // PAL. Other values are left for vek_parse_video_resolution to judge.
    if (is_code && ((!pal && header.video_standard != 0x1002) || (pal && ntsc_only))) return false;
    const VekSize size = vek_parse_video_resolution(header.resolution, header.video_standard);
    if (!IsSize(size.width, size.height)) return false;
    found.extended.video[0].width = size.width;
    found.extended.video[0].height = size.height;
  }
  found.basic.system_format = found.extended.system_format = kFormatOwn;
  if (const uint32_t codec = OlderAudioCodec(header.audio_format)) found.SetAudio(codec);
  // SetAudioFormat sets all four values at once, so the present bit rate is read first and handed
  // back.
  const uint32_t bit_rate = found.basic.bit_rate;
  found.SetAudioFormat(header.channels, header.bits_per_sample, header.sample_rate, bit_rate);
  return true;
}

}  // namespace

// Fills the basic record alone and leaves it as it was when no header can be read. The RTP probe
// uses it as well.
void TakeMediaHeader(Bytes data, Inspection& found) {
  _VEK_MEDIAINFO_ header;
  if (!ReadMediaHeader(data, &header)) return;
  found.basic.system_format = header.system_format;
  found.basic.video_codec = header.video_codec;
  found.basic.audio_codec = header.audio_codec;
  found.basic.channels = header.audio_channels;
  found.basic.bits_per_sample = header.bits_per_sample;
  found.basic.sample_rate = header.sample_rate;
  found.basic.bit_rate = header.audio_bit_rate;
}

// Three ways lead to success: groups without a header, a header that is all of the data, or a
// header with at least one codec found in the groups behind it.
bool ParseStreamAsVEKSystem(Bytes data, Inspection& found) {
  _VEK_MEDIAINFO_ header;
  if (!ReadMediaHeader(data, &header)) return false;
  const bool current = header.Is("IMRZ");
  const bool older = header.Is("4HRZ") || header.Is("4MRZ") || header.Is("2MSZ") || header.Is("4MSZ");
  if (!current && !older) {
    Walk walk(found);
    if (!walk.Run(data)) return false;
    // This is 0 when the groups held sound only.
    found.basic.video_codec = static_cast<uint16_t>(walk.VideoCodec());
    found.basic.system_format = kFormatOwn;
    return true;
  }

  if (current) TakeMediaHeader(data, found);
  if (older && !parse_file_header(data, header, found)) return false;
  // A header alone is enough, as when a stream's first piece is just that.
  if (data.size() == _VEK_MEDIAINFO_::kSize) return true;
  // The groups know the video codec better than the header, once there was a picture, but can't tell H.265 from H.264.
  Inspection groups;
  // The walk gets a record of its own, because its guesses about sound would otherwise overwrite
  // what the header says.
  Walk walk(groups);
  // The record already holds the header's values at this point, which is why ParseFileAsVEKSystem
  // resets the format after a failure.
  if (!walk.Run(data.subspan(_VEK_MEDIAINFO_::kSize))) return false;
  const bool is_hevc = found.basic.video_codec == kCodecHevc && walk.VideoCodec() == kCodecH264;
  // Sound without a picture leaves the header's video codec in place.
  if (walk.VideoCodec() && !is_hevc) found.basic.video_codec = static_cast<uint16_t>(walk.VideoCodec());
  found.basic.system_format = kFormatOwn;
  if (current) found.extended.system_format = kFormatOwn;
  const VIDEO_INFO_V10& picture = groups.extended.video[0];
  // A valid video group is at least 96 wide, so 0 means that none was seen and the size from an
  // older header stays.
  if (picture.width) {
    found.extended.video[0].width = picture.width;
    found.extended.video[0].height = picture.height;
    found.extended.video[0].frame_rate = picture.frame_rate;
  }
  return true;
}
