/*
 * Enciphers test pictures in place and writes watermarks, using AES-128 with its ten rounds or cut
 * down to three. EncipherPicture chooses by codec which parts of a frame stay readable and passes
 * the rest to Encipher, which works block by block with the fixed key. WriteWatermark derives its
 * key from the picture instead and always uses ten rounds.
 */
#include "tests/writers/Cipher.h"

#include <algorithm>
#include <array>
#include <bit>

namespace writers {

namespace {

using Bytes = std::span<uint8_t>;
using Block = std::array<uint8_t, 16>;

uint8_t Twice(uint8_t a) {
  return static_cast<uint8_t>(a << 1 ^ (a & 0x80 ? 0x1B : 0));
}

// The powers of 3 are all elements of the field, and those of opposite exponents each other's inverse.
const auto kBox = [] {
  // Inverses are read off the table: powers[i] times powers[255 - i] is 1. Zero has no inverse and
  // keeps 0x63.
  std::array<uint8_t, 256> powers = {1}, box = {0x63};
  for (size_t i = 1; i < 256; ++i) powers[i] = powers[i - 1] ^ Twice(powers[i - 1]);
  for (size_t i = 0; i < 255; ++i) {
    box[powers[i]] = 0x63;
    for (int turn = 0; turn < 5; ++turn) box[powers[i]] ^= std::rotl(powers[255 - i], turn);
  }
  return box;
}();

void EncipherBlock(Bytes block, int rounds, Block key) {
  for (size_t i = 0; i < 16; ++i) block[i] ^= key[i];
  // rounds has already dropped when the body runs, so it is 0 in the last round, which leaves out
  // the mixing of columns as AES does. The round key is worked out in place, in this call's own
  // copy.
  for (uint8_t constant = 1; rounds-- > 0; constant = Twice(constant)) {
    key[0] ^= constant;
    for (size_t i = 0; i < 16; ++i) key[i] ^= i < 4 ? kBox[key[12 + (i + 1) % 4]] : key[i - 4];
    Block shifted;
    for (size_t i = 0; i < 16; ++i) shifted[i] = kBox[block[5 * i % 16]];
    for (size_t i = 0; i < 16; ++i) {
      const auto below = [&](size_t rows) { return shifted[i / 4 * 4 + (i + rows) % 4]; };
      const uint8_t mixed = Twice(below(0) ^ below(1)) ^ below(1) ^ below(2) ^ below(3);
      block[i] = (rounds > 0 ? mixed : below(0)) ^ key[i];
    }
  }
}

Bytes Behind(Bytes bytes, size_t count) {
  return bytes.subspan(std::min(count, bytes.size()));
}

// Ten rounds cover all the bytes given, three rounds only the first 16.
void EncipherHead(Bytes bytes, Encryption encryption) {
  Encipher(encryption == kTenRounds || bytes.size() < 16 ? bytes : bytes.first(16), encryption);
}

std::vector<Bytes> UnitsOf(Bytes frame) {
  constexpr uint8_t kCode[] = {0, 0, 1};
  std::vector<Bytes> units;
  for (auto code = std::ranges::search(frame, kCode); !code.empty();) {
    const auto begin = code.end();
    code = std::ranges::search(Bytes(begin, frame.end()), kCode);
    // A zero before the next code belongs to a start code of four bytes and not to the unit.
    units.emplace_back(begin, code.begin() - (!code.empty() && code.begin()[-1] == 0));
  }
  return units;
}

}  // namespace

void Encipher(Bytes bytes, Encryption encryption) {
  // Only whole blocks within the first 4096 bytes are enciphered: of 40 bytes the last 8 stay
  // plain.
  for (size_t at = 0; at + 16 <= std::min<size_t>(bytes.size(), 4096); at += 16) {
    EncipherBlock(bytes.subspan(at, 16), encryption == kTenRounds ? 10 : 3, std::to_array(kKey));
  }
}

void EncipherPicture(uint16_t codec, Bytes frame, Encryption encryption) {
  if (codec == 1) Encipher(frame, kThreeRounds);
  if (codec == 3) EncipherHead(Behind(frame, 3), encryption);
  if (codec == 4) {
    const Bytes scan(std::ranges::search(frame, ByteString{0xFF, 0xDA}).end(), frame.end());
    // The two bytes behind the marker give the length of the scan header, themselves included, so
    // the image data begins there.
    EncipherHead(Behind(scan, size_t{scan[0]} << 8 | scan[1]), encryption);
  }
  if (codec != 5 && codec != 0x100) return;
  for (const Bytes unit : UnitsOf(frame)) {
    const bool slice = (unit[0] & 31) == 1 || (unit[0] & 31) == 5;
    EncipherHead(Behind(unit, codec == 5 ? 2 : 0), encryption);
    // Units other than slices are enciphered behind their first 16 bytes too.
    if (codec != 5 && encryption == kThreeRounds && !slice) Encipher(Behind(unit, 16), encryption);
  }
}

// The picture must hold a slice of type 1 or 5. The text must fill whole blocks together with the
// 6 bytes in front of it, as 10 or 26 characters do.
ByteString WriteWatermark(std::span<const uint8_t> picture, const std::string& text) {
  constexpr size_t kHalf = 32;
  constexpr uint8_t kCode[] = {0, 0, 1};
  auto slice = picture;
  do {
    slice = {std::ranges::search(slice, kCode).end(), slice.end()};
  } while ((slice[0] & 31) != 1 && (slice[0] & 31) != 5);
  const size_t length = std::min(slice.size(), kHalf);
  // Takes the first and last 32 bytes from the slice to the end of the picture; a shorter rest
  // leaves zeros.
  ByteString sample(2 * kHalf);
  std::ranges::copy(slice.first(length), sample.begin());
  std::ranges::copy(slice.last(length), sample.begin() + kHalf);
  // A CRC-32 with the highest bit first makes the last four bytes of the key, so the mark fits
  // this picture only.
  uint32_t sum = 0xFFFFFFFF;
  for (const uint8_t byte : sample) {
    sum ^= uint32_t{byte} << 24;
    for (int i = 0; i < 8; ++i) sum = sum << 1 ^ (sum >> 31 ? 0x04C11DB7 : 0);
  }
  Block key = {'w', 'a', 't', 'e', 'r', 'm', 'a', 'r', 'k', 'k', 'e', 'y'};
  for (size_t i = 0; i < 4; ++i) key[12 + i] = static_cast<uint8_t>(sum >> 8 * i);
  ByteString mark = ByteString{'Z', 'W', 'M', 'I'}.Little(text.size(), 2);
  mark.insert(mark.end(), text.begin(), text.end());
  for (size_t at = 0; at < mark.size(); at += 16) EncipherBlock(Bytes(mark).subspan(at, 16), 10, key);
  return mark;
}

}  // namespace writers
