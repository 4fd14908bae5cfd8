/*
 * Deciphers video frames in place and prepares and deciphers watermark data. DecryptVideo finds
 * the enciphered parts by codec and hands them to a Cipher, which expands the key once and is then
 * used for the frame's units. With three rounds mostly the first block of a part is touched, with
 * ten up to kAesMaxBytes of it. For watermarks, TakeWatermarkSample has to see the video frame
 * first, because waterdata_decrypt derives a quarter of its key from that sample.
 */
#include "demux/payload/PayloadDecryption.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "common/ByteReader.h"
#include "common/MediaTypes.h"
#include "common/StartCode.h"
#include "demux/IDemux.h"

namespace zelvo {

namespace {

constexpr auto kCrcTable = [] {
  std::array<uint32_t, 256> table{};
  for (uint32_t i = 0; i < 256; ++i) {
    uint32_t crc = i << 24;
    for (int bit = 0; bit < 8; ++bit) crc = crc << 1 ^ (crc & 0x80000000 ? 0x04C11DB7 : 0);
    table[i] = crc;
  }
  return table;
}();

class Cipher {
 public:
  Cipher(const uint8_t* key, uint32_t rounds) : rounds_(rounds) { AESLIB_expand_key(key, schedule_.data(), rounds); }
  bool Full() const { return rounds_ == kAesMaxRounds; }
  void Decrypt(std::span<uint8_t> data) const {
    // The size is capped before the cast, so that a very large span can't wrap to a small number.
    // Schedule words past the chosen rounds stay unset and unread.
    AESLIB_decrypt(data.data(), static_cast<uint32_t>(std::min<size_t>(data.size(), kAesMaxBytes)), schedule_.data(),
                   rounds_);
  }
  // All of it, or with three rounds its first block.
  void DecryptHead(std::span<uint8_t> data) const {
    Decrypt(Full() ? data : data.first(std::min<size_t>(data.size(), kAesBlock)));
  }

 private:
  std::array<uint32_t, kAesScheduleWords> schedule_;
  uint32_t rounds_;
};

struct StartCode {
  size_t at;
  size_t length;  // 3 or 4
};

StartCode NextStartCode(std::span<const uint8_t> data, size_t from, StartCodes kind) {
  for (size_t at = FindStartCode(data, from); at < data.size(); at = FindStartCode(data, at + 3)) {
    // A zero in front makes it a four-byte code: 00 00 00 01 at offset 10 is found at 11 and
    // returned as {10, 4}. The zero must lie inside the unit searched, not before from.
    if (at > from && data[at - 1] == 0) return {at - 1, 4};
    if (kind == StartCodes::kAny) return {at, 3};
  }
  return {data.size(), 0};
}

void DecryptH264Unit(const Cipher& cipher, std::span<uint8_t> unit) {
  cipher.DecryptHead(unit);
  if (cipher.Full() || unit.size() <= kAesBlock) return;
  // The unit's header byte is part of the first block, so the type can be read only after that is
  // deciphered. With three rounds, slices end there, while other units such as parameter sets are
  // deciphered further.
  uint8_t type = unit[0] & 31;
  if (type != 1 && type != 5) cipher.Decrypt(unit.subspan(kAesBlock));
}

void DecryptHevcUnit(const Cipher& cipher, std::span<uint8_t> unit) {
  constexpr size_t kHeader = 2;
  // The two header bytes are in the clear. Three rounds need a whole block behind them, so 18
  // bytes; ten rounds ask for 6, but a part of a block still stays unchanged.
  if (unit.size() >= (cipher.Full() ? 6 : kHeader + kAesBlock)) cipher.DecryptHead(unit.subspan(kHeader));
}

uint32_t DecryptUnits(const Cipher& cipher, std::span<uint8_t> frame, StartCodes kind,
                      void (*decrypt)(const Cipher&, std::span<uint8_t>)) {
  if (frame.size() < 4) return kIdmxBadData;
  // Frames begin with a four-byte code, whatever divides them further on.
  for (size_t begin = 4; begin < frame.size();) {
    // The end is looked up before the unit is deciphered, so the search sees the bytes as they
    // arrived. With no further code, the length is 0 and the loop ends at the frame's size.
    StartCode next = NextStartCode(frame, begin, kind);
    decrypt(cipher, frame.subspan(begin, next.at - begin));
    begin = next.at + next.length;
  }
  return 0;
}

// Offset of the scan data of a JPEG picture, or its size.
size_t FindJpegScan(std::span<const uint8_t> frame) {
  for (size_t at = 0; at + 4 <= frame.size(); ++at) {
    if (frame[at] != 0xFF || frame[at + 1] != 0xDA) continue;
    ByteReader length(frame.subspan(at + 2));
    // The segment's length counts its own two bytes but not the marker: a marker at 600 with
    // length 12 puts the scan at 614.
    return std::min(at + 2 + length.U16Be(), frame.size());
  }
  return frame.size();
}

// Offset of the first slice's header, or the size of the frame.
size_t FindSlice(uint32_t codec, std::span<const uint8_t> frame) {
  for (const Unit unit : Units(frame)) {
    uint32_t type = codec == kCodecHevc ? (unit[0] & 0x7E) >> 1 : unit[0] & 31;
    bool slice = codec == kCodecHevc ? type <= 9 || (type >= 16 && type <= 21) : type == 1 || type == 5;
    if (slice) return unit.Offset() + Unit::kStartCode;
  }
  return frame.size();
}

}  // namespace

uint32_t DecryptVideo(uint32_t codec, std::span<uint8_t> frame, const uint8_t* key, uint32_t rounds,
                      StartCodes start_codes) {
  switch (codec) {
    case kCodecPrivateH264:
      // This codec has no units to look for and uses three rounds whatever the caller passes.
      Cipher(key, 3).Decrypt(frame);
      return 0;
    case kCodecH264:
      return DecryptUnits(Cipher(key, rounds), frame, start_codes, DecryptH264Unit);
    case kCodecHevc:
      return DecryptUnits(Cipher(key, rounds), frame, start_codes, DecryptHevcUnit);
    case kCodecMpeg4:
      if (frame.size() >= 7) Cipher(key, rounds).DecryptHead(frame.subspan(3));
      return 0;
    case kCodecMjpeg: {
      size_t scan = FindJpegScan(frame);
      if (scan == frame.size()) return kIdmxBadData;
      Cipher(key, rounds).DecryptHead(frame.subspan(scan));
      return 0;
    }
    default:
      return 0;
  }
}

void DecryptBytes(std::span<uint8_t> data, const uint8_t* key, uint32_t rounds) {
  Cipher(key, rounds).Decrypt(data);
}

uint32_t Crc32Mpeg2(std::span<const uint8_t> data) {
  uint32_t crc = 0xFFFFFFFF;
  // The byte leaving at the top picks the table entry. No data gives 0xFFFFFFFF, and the text
  // "123456789" gives 0x0376E6E7.
  for (uint8_t byte : data) crc = crc << 8 ^ kCrcTable[crc >> 24 ^ byte];
  return crc;
}

}  // namespace zelvo

int waterdata_decrypt(DECRYPT_PARAM* param, uint32_t rounds) {
  if (!param->data || param->length % 4 != 0 || param->length < kAesBlock || param->length > kWatermarkMaxData) {
    return 0;
  }
  uint8_t key[kAesBlock];
  std::memcpy(key, param->key, sizeof param->key);
  zelvo::ByteWriter checksum({key + sizeof param->key, sizeof key - sizeof param->key});
  // The last four key bytes are the sample's checksum, or zero without one, so a sample of the
  // wrong frame yields a wrong key.
  checksum.U32Le(param->has_sample ? zelvo::Crc32Mpeg2(param->sample) : 0);
  // Copied whole, since only full blocks get deciphered: of 20 bytes, the last 4 reach the result
  // as they came. The source isn't altered.
  std::memcpy(param->result, param->data, param->length);
  param->result_length = param->length;
  zelvo::DecryptBytes({param->result, param->length}, key, rounds);
  return 1;
}

bool TakeWatermarkSample(uint32_t codec, std::span<const uint8_t> frame, uint32_t time_stamp, DECRYPT_PARAM* param) {
  constexpr size_t kHalf = kWatermarkSample / 2;
  if (codec != kCodecMjpeg && codec != kCodecHevc && codec != kCodecH264) return false;
  size_t start = codec == kCodecMjpeg ? zelvo::FindJpegScan(frame) : zelvo::FindSlice(codec, frame);
  if (start == frame.size()) return false;
  auto picture = frame.subspan(start);
  if (picture.size() >= kHalf) {
    std::memcpy(param->sample, picture.data(), kHalf);
    // The end is that of the frame, not of the first slice. Halves may overlap: 40 bytes give 0 to
    // 31 and 8 to 39.
    std::memcpy(param->sample + kHalf, picture.data() + picture.size() - kHalf, kHalf);
  } else {
    std::memset(param->sample, 0, sizeof param->sample);
    std::memcpy(param->sample, picture.data(), picture.size());
    // A short picture begins both halves, with zeros behind it: 10 bytes fill 0 to 9 and 32 to 41.
    std::memcpy(param->sample + kHalf, picture.data(), picture.size());
  }
  param->has_sample = true;
  param->time_stamp = time_stamp;
  return true;
}
