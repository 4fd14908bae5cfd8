/*
 * Deciphers AES-128 blocks in place, independently of one another, with tables computed at compile
 * time. AESLIB_expand_key has to fill the schedule first, and AESLIB_decrypt then walks it from
 * the last round key back to the first, so both need the same number of rounds. The state is held
 * as four big-endian columns, which lets a column be transformed by table lookups and rotations.
 */
#include "demux/payload/Aes.h"

#include <algorithm>
#include <array>
#include <bit>

#include "common/ByteReader.h"

namespace {

constexpr uint8_t Double(uint8_t x) {
  // The bit shifted out is reduced by the field's polynomial: 0x57 gives 0xAE, and 0xAE gives
  // 0x47.
  return static_cast<uint8_t>(x << 1 ^ (x & 0x80 ? 0x1B : 0));
}

constexpr uint8_t Multiply(uint8_t a, uint8_t b) {
  uint8_t product = 0;
  for (; b != 0; b >>= 1, a = Double(a)) {
    if (b & 1) product ^= a;
  }
  return product;
}

struct Tables {
  std::array<uint8_t, 256> box{};
  std::array<uint8_t, 256> inverse_box{};
  // One byte's part in a column that the inverse of MixColumns gives.
  std::array<uint32_t, 256> unmix{};
};

constexpr Tables MakeTables() {
  Tables tables;
  // 3 and its inverse generate the field's elements in step, so that q is always the inverse of p.
  uint8_t p = 1;
  uint8_t q = 1;
  do {
    p = static_cast<uint8_t>(p ^ Double(p));
    // 0xF6 is the inverse of 3. The first pass has p = 3 and q = 0xF6 and stores box[3] = 0x7B.
    q = Multiply(q, 0xF6);
    auto box = static_cast<uint8_t>(q ^ std::rotl(q, 1) ^ std::rotl(q, 2) ^ std::rotl(q, 3) ^ std::rotl(q, 4) ^ 0x63);
    tables.box[p] = box;
    tables.inverse_box[box] = p;
  } while (p != 1);
  // Zero has no inverse and the loop never reaches it, so its entries are set by hand.
  tables.box[0] = 0x63;
  tables.inverse_box[0x63] = 0;
  for (unsigned i = 0; i < 256; ++i) {
    auto x = static_cast<uint8_t>(i);
    tables.unmix[i] = static_cast<uint32_t>(Multiply(x, 14)) << 24 | static_cast<uint32_t>(Multiply(x, 9)) << 16 |
                      static_cast<uint32_t>(Multiply(x, 13)) << 8 | Multiply(x, 11);
  }
  return tables;
}

constexpr Tables kTables = MakeTables();

uint8_t Byte(uint32_t word, unsigned row) {
  return static_cast<uint8_t>(word >> (24 - 8 * row));
}

uint32_t SubWord(uint32_t word) {
  uint32_t out = 0;
  for (unsigned row = 0; row < 4; ++row) out = out << 8 | kTables.box[Byte(word, row)];
  return out;
}

uint32_t InvMixColumn(uint32_t column) {
  uint32_t out = 0;
  // The matrix's columns are rotations of one another, so one table serves the four rows; unmix[1]
  // is 0x0E090D0B.
  for (unsigned row = 0; row < 4; ++row) out ^= std::rotr(kTables.unmix[Byte(column, row)], static_cast<int>(8 * row));
  return out;
}

using State = std::array<uint32_t, 4>;  // columns, the first row highest

void AddRoundKey(State& state, const uint32_t* key) {
  for (unsigned c = 0; c < 4; ++c) state[c] ^= key[c];
}

void InvShiftRowsAndSubBytes(State& state) {
  State in = state;
  for (unsigned c = 0; c < 4; ++c) {
    uint32_t column = 0;
    // Row r comes from r columns to the left, wrapping round: row 1 of column 0 is taken from
    // column 3. The copy is needed because columns are overwritten while others still read them.
    for (unsigned row = 0; row < 4; ++row) column = column << 8 | kTables.inverse_box[Byte(in[(c - row) & 3], row)];
    state[c] = column;
  }
}

}  // namespace

void AESLIB_expand_key(const uint8_t* key, uint32_t* schedule, uint32_t rounds) {
  if (!key || !schedule) return;
  zelvo::ByteReader bytes(key, kAesBlock);
  for (unsigned i = 0; i < 4; ++i) schedule[i] = bytes.U32Be();
  uint8_t constant = 1;
  // Three rounds fill 16 words and ten fill 44, which the caller's buffer must hold. The shorter
  // schedule is the beginning of the longer one.
  for (uint32_t i = 4; i < 4 * (rounds + 1); ++i) {
    uint32_t word = schedule[i - 1];
    if (i % 4 == 0) {
      word = SubWord(std::rotl(word, 8)) ^ static_cast<uint32_t>(constant) << 24;
      constant = Double(constant);
    }
    schedule[i] = schedule[i - 4] ^ word;
  }
}

void AESLIB_decrypt(uint8_t* data, uint32_t length, const uint32_t* schedule, uint32_t rounds) {
  if (!data || !schedule) return;
  // Bytes behind the last whole block stay as they are: of 40 bytes, 32 are deciphered.
  uint32_t blocks = std::min(length, kAesMaxBytes) / kAesBlock;
  for (uint32_t block = 0; block < blocks; ++block) {
    std::span<uint8_t> bytes(data + block * kAesBlock, kAesBlock);
    zelvo::ByteReader in(bytes);
    State state;
    for (uint32_t& column : state) column = in.U32Be();
    AddRoundKey(state, schedule + 4 * rounds);
    InvShiftRowsAndSubBytes(state);
    // The last enciphering round mixes no columns, so the step before this loop doesn't unmix any.
    // The count is unsigned, so rounds must be at least 1.
    for (uint32_t round = rounds - 1; round > 0; --round) {
      AddRoundKey(state, schedule + 4 * round);
      for (uint32_t& column : state) column = InvMixColumn(column);
      InvShiftRowsAndSubBytes(state);
    }
    AddRoundKey(state, schedule);
    zelvo::ByteWriter out(bytes);
    for (uint32_t column : state) out.U32Be(column);
  }
}
