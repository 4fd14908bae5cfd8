// Single RTP packets, JPEG pictures and MP3 files.

#include <algorithm>

#include "Media_Inspect/Inspection.h"
#include "common/ByteReader.h"
#include "common/MediaHeader.h"
#include "common/MediaTypes.h"

namespace {

using zelvo::ByteReader;

// A packet has no magic number, so version, padding, extension and payload type must all fit
// together.
bool IsRtpPacket(Bytes packet) {
  constexpr uint8_t kPayloadTypes[] = {0, 8, 14, 26, 35, 96, 97, 98, 99, 102, 103, 104, 105, 112};
  constexpr uint8_t kWithExtension = 112;
  if (packet.size() < 12 || packet[0] >> 6 != 2) return false;
  size_t size = packet.size();
  if (packet[0] & 0x20) {
    const uint8_t padding = packet.back();
    // The last byte counts the padding, itself included, and must leave the fixed header of 12
    // bytes.
    if (padding > size - 12) return false;
    size -= padding;
  }
  const uint8_t type = packet[1] & 0x7F;
  const bool extended = packet[0] & 0x10;
  // This type is accepted only with an extension, whose length is then not checked.
  if (!extended && type == kWithExtension) return false;
  if (extended && type != kWithExtension) {
    ByteReader in(packet.first(size));
    // Twelve bytes of header and two of the extension's own id, then a length in words of four
    // bytes. A length of 2 needs a packet of at least 12 + 4 + 8 = 24 bytes without padding.
    in.Skip(14);
    in.Skip(4u * in.U16Be());
    if (!in.Ok()) return false;
  }
  return std::ranges::find(kPayloadTypes, type) != std::end(kPayloadTypes);
}

struct Mp3Frame {
  uint32_t size;
  uint32_t samples;
  uint32_t sample_rate;
  uint32_t channels;
  uint32_t kbit;
};

// MPEG-1 frames only. A size of 0 ends a file.
bool ReadMp3Header(uint32_t header, Mp3Frame& frame) {
  constexpr uint32_t kBitRates[] = {0, 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320, 0};
  constexpr uint32_t kSampleRates[] = {44100, 48000, 32000, 0};
  const uint32_t layer = header >> 17 & 3;
  // Eleven sync bits and the two version bits of MPEG-1 must be ones. Layer 0 is reserved and bit
  // rate 15 is forbidden.
  if (header >> 19 != 0x1FFF || layer == 0 || (header >> 12 & 15) == 15) return false;
  frame.kbit = kBitRates[header >> 12 & 15];
  frame.sample_rate = kSampleRates[header >> 10 & 3];
  frame.samples = layer == 3 ? 384 : 1152;
  frame.channels = (header >> 6 & 3) == 3 ? 1 : 2;
  frame.size = 0;
  if (frame.sample_rate && frame.kbit) {
    // For 1152 samples, 128 kbit/s and 44100 Hz this is 144000 * 128 / 44100 = 417, and 418 with
    // the padding bit. A zero rate is kept out above, as it would divide by zero.
    frame.size = frame.samples / 8 * 1000 * frame.kbit / frame.sample_rate + (header >> 9 & 1);
  }
  return true;
}

// Four bytes anywhere in a file, read in blocks.
class FileWords {
 public:
  explicit FileWords(const zelvo::InputFile& file) : file_(file) {}
  bool Read(uint64_t at, uint32_t& word) {
    // A new block starts at the wanted position, so a scan forward seldom reads. The first call
    // always does, because size_ is 0.
    if (at < start_ || at - start_ + 4 > size_) {
      start_ = at;
      size_ = file_.ReadAt(at, block_);
    }
    ByteReader in(Bytes(block_, size_));
    in.Skip(at - start_);
    word = in.U32Be();
    // False when fewer than four bytes are left in the file.
    return in.Ok();
  }

 private:
  const zelvo::InputFile& file_;
  uint64_t start_ = 0;
  size_t size_ = 0;
  uint8_t block_[16384];
};

uint64_t GetMp3ID3V2Size(const zelvo::InputFile& file) {
  uint8_t header[10] = {};
  if (file.ReadAt(0, header) < sizeof(header) || header[0] != 'I' || header[1] != 'D' || header[2] != '3') return 0;
  uint64_t size = 0;
  // Seven bits count in each byte: 00 00 02 01 is 2 << 7 | 1 = 257, and 267 with the tag's header.
  // A tag thus never gives 0, which stands for none.
  for (int i = 6; i < 10; ++i) size = size << 7 | (header[i] & 0x7F);
  return size + 10;
}

}  // namespace

bool ParseStreamAsRTPSystem(Bytes data, Inspection& found) {
  _VEK_MEDIAINFO_ header;
  if (ReadMediaHeader(data, &header) && header.Is("IMRZ")) {
    TakeMediaHeader(data, found);
    // A header that names no system is taken off and the packet behind it is tested. The codecs
    // from the header stay in the record.
    if (found.basic.system_format != kFormatNone) return true;
    data = data.subspan(_VEK_MEDIAINFO_::kSize);
  }
  if (!IsRtpPacket(data)) return false;
  found.basic.system_format = kFormatRtp;
  return true;
}

// Baseline pictures of three components.
bool ParseJpeg(Bytes data, Inspection& found) {
  ByteReader in(data);
  if (in.U16Be() != 0xFFD8) return false;
  constexpr uint8_t kBaseline = 0xC0;
  while (in.Left()) {
    if (in.U8() != 0xFF) continue;
    uint8_t marker = 0xFF;
    while (marker == 0xFF && in.Left()) marker = in.U8();
    const uint16_t length = in.U16Be();
    // The length counts its own two bytes, so a smaller one would wrap in the subtraction below.
    if (length < 2) return false;
    // Taking the segment moves on behind it, so its content isn't searched for markers.
    ByteReader segment(in.Take(length - 2u));
    if (!in.Ok()) return false;
    if (marker != kBaseline) continue;
    const uint8_t precision = segment.U8();
    const uint16_t height = segment.U16Be(), width = segment.U16Be();
    if (precision != 8 || segment.U8() != 3 || !segment.Ok()) return false;
    // Clears what earlier probes left, so the basic record stays empty for a picture.
    found = {};
    found.extended.system_format = kFormatJpeg;
    found.extended.video_count = 1;
    found.extended.video[0].width = width;
    found.extended.video[0].height = height;
    return true;
  }
  return false;
}

// Files with an ID3v2 tag.
bool ParseFileMp3(const zelvo::InputFile& file, Inspection& found) {
  constexpr uint64_t kLastTag = 128, kLongestGap = 1 << 20;
  uint64_t at = GetMp3ID3V2Size(file);
  if (at == 0) return false;
  uint64_t last_end = at;
  FileWords words(file);
  Inspection audio;
  Mp3Frame first{};
  uint64_t frames = 0;
  // The last 128 bytes are left out, since an older ID3 tag may lie there.
  for (uint32_t header; at + kLastTag < file.Size() && words.Read(at, header);) {
    Mp3Frame frame;
    if (!ReadMp3Header(header, frame)) {
      // Searches byte by byte for the next frame, but no further than 1 MiB behind the last one.
      if (++at - last_end > kLongestGap) break;
      continue;
    }
    if (frame.size == 0) break;
    // The duration rests on the first frame, while the audio format in the record is that of the
    // last.
    if (frames++ == 0) first = frame;
    audio.SetAudio(kCodecMpegAudio);
    audio.SetAudioFormat(frame.channels, 16, frame.sample_rate, frame.kbit);
    last_end = at += frame.size;
  }
  if (!frames) return false;
  const uint64_t seconds = frames * first.samples / first.sample_rate;
  // At 44100 Hz and 1152 samples it takes 39 frames to fill a second, so a few chance matches make
  // no MP3 file.
  if (seconds == 0) return false;
  found = audio;
  found.extended.audio[0].duration = static_cast<uint32_t>(std::min<uint64_t>(seconds, UINT32_MAX));
  found.extended.system_format = kFormatMp3;
  return true;
}
