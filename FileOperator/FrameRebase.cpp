/*
 * Rewrites numbers and times inside the bytes of a piece, in place, so that joined files run on as
 * one. Each Count takes its offset from the first value of a file and the value expected next from
 * the file before; BeginFile forgets the offsets but keeps what is expected. Pieces must therefore
 * come in the order in which they are written. The own format has its group headers changed, a
 * program stream its pack headers and PES stamps, while a transport stream passes unchanged.
 */
#include "FileOperator/FrameRebase.h"

#include <algorithm>
#include <vector>

#include "FileOperator/IFileDemux.h"
#include "common/ByteReader.h"
#include "common/MediaTypes.h"
#include "demux/vek_demux/VekFormat.h"

namespace {

constexpr int64_t kStampRange = int64_t{1} << 33;

// The 33 bits of a PES time stamp, spread over five bytes.
int64_t ReadStamp(std::span<const uint8_t> b) {
  // Three, eight, seven, eight and seven bits, with a marker in the lowest bit of the first, third
  // and fifth byte. The bytes 21 00 05 BF 21 (hex) give 65536 + 24448 + 16 = 90000.
  return int64_t{b[0] >> 1 & 7} << 30 | int64_t{b[1]} << 22 | int64_t{b[2] >> 1} << 15 | b[3] << 7 | b[4] >> 1;
}
void WriteStamp(int64_t stamp, std::span<uint8_t> b) {
  const auto bits = [&](int shift) { return static_cast<uint8_t>(stamp >> shift); };
  // The upper four bits say which stamps the header has, so they are kept.
  b[0] = static_cast<uint8_t>((b[0] & 0xF0) | (bits(30) & 7) << 1 | 1);
  b[1] = bits(22);
  b[2] = static_cast<uint8_t>(bits(15) << 1 | 1);
  b[3] = bits(7);
  b[4] = static_cast<uint8_t>(bits(0) << 1 | 1);
}

// Stamps start over after 26 hours: the one of their meanings that is next to what is expected.
int64_t Unwrap(int64_t stamp, int64_t expected) {
  // The mask also turns a negative difference into a distance ahead; from half the range on it
  // counts as a step back. Stamp 5 where 2^33 + 10 is expected gives 2^33 + 5.
  const int64_t ahead = (stamp - expected) & (kStampRange - 1);
  return expected + (ahead < kStampRange / 2 ? ahead : ahead - kStampRange);
}

// The clock of a pack header: as many bits, at other places.
void ShiftClock(std::span<uint8_t> pack, int64_t offset, int64_t expected) {
  zelvo::ByteReader in(pack);
  in.Skip(4);
  const uint64_t field = uint64_t{in.U32Be()} << 16 | in.U16Be();
  const auto clock =
      static_cast<int64_t>((field >> 43 & 7) << 30 | (field >> 27 & 0x7FFF) << 15 | (field >> 11 & 0x7FFF));
  // What was sent ahead of the first picture is sent with it.
  const auto moved = static_cast<uint64_t>(std::max<int64_t>(Unwrap(clock - offset, expected), 0));
  constexpr uint64_t kClockBits = uint64_t{7} << 43 | uint64_t{0x7FFF} << 27 | uint64_t{0x7FFF} << 11;
  const uint64_t shifted = (moved >> 30 & 7) << 43 | (moved >> 15 & 0x7FFF) << 27 | (moved & 0x7FFF) << 11;
  // Only the 33 clock bits are replaced; the markers and the other bits between and behind them
  // stay.
  const uint64_t result = (field & ~kClockBits) | shifted;
  zelvo::ByteWriter out(pack);
  out.Seek(4);
  out.U32Be(static_cast<uint32_t>(result >> 16));
  out.U16Be(static_cast<uint16_t>(result));
}

// Of a group of the own format: other data have no numbers.
uint32_t CountFrames(std::span<const uint8_t> group, uint32_t blocks) {
  uint32_t count = 0;
  group = group.subspan(GROUP_HEADER::kSize);
  for (BLOCK_HEADER block; blocks > 0 && group.size() >= BLOCK_HEADER::kSize; --blocks) {
    ReadBlockHeader(group, &block);
    if (block.type <= kVekVideoB) ++count;
    group = group.subspan(std::min(group.size(), size_t{BLOCK_HEADER::kSize} + block.length));
  }
  return count;
}

// The fallback also keeps the divisions by the rate from dividing by zero.
double RateOf(const PACKET_INFO_EX& piece) {
  return piece.frame_rate > 0 ? piece.frame_rate : 25;
}

}  // namespace

void FrameRebase::ModifyFrameInfo(uint32_t system_format, PACKET_INFO_EX* piece) {
  if (system_format == kFormatTransportStream) return;
  system_format == kFormatOwn ? ModifyVekFrameInfo(piece) : ModifyMPEG2PSFrameInfo(piece);
}

int64_t FrameRebase::Time(Track& track, int64_t time) {
  // Sound stays in step with the pictures, whichever of them ended first in the file before.
  if (&track == &audio_ && video_.time.known) track.time = video_.time;
  return track.time.Take(time);
}

void FrameRebase::ModifyVekFrameInfo(PACKET_INFO_EX* piece) {
  constexpr uint32_t kVideoGroup = 0x1000;
  constexpr double kUnits = 64;  // in a second
  constexpr int64_t kAudioBlock = 2;
  const std::span<uint8_t> bytes(piece->data, piece->length);
  GROUP_HEADER group;
  if (!ReadGroupHeader(bytes, &group)) return;
  const bool is_video = group.kind == kVideoGroup;
  Track& track = is_video ? video_ : audio_;
  const int64_t number = track.number.Take(group.number);
  const int64_t time = std::max<int64_t>(Time(track, group.time), 0);
  const uint32_t count = CountFrames(bytes, group.block_count);
  // Other data alone belong to a frame that was counted.
  if (count > 0) {
    // One picture at 25 a second moves the expected time on by 2, cut down from 2.56; three audio
    // blocks move it by 6. The lost fractions don't add up, as only the first value of the next
    // file uses the expected one.
    track.number.next = number + count;
    track.time.next = time + (is_video ? static_cast<int64_t>(count * (kUnits / RateOf(*piece))) : kAudioBlock * count);
  }
  zelvo::ByteWriter out(bytes);
  out.Seek(4);
  out.U32Le(static_cast<uint32_t>(number + 0x1000));
  out.U32Le(static_cast<uint32_t>(time));
}

void FrameRebase::ModifyMPEG2PSFrameInfo(PACKET_INFO_EX* piece) {
  // Kept for a second pass: a pack header stands in front of the packets that first make the
  // file's offset known.
  std::vector<std::span<uint8_t>> packs, others;
  for (std::span<uint8_t> rest(piece->data, piece->length); rest.size() >= 6;) {
    if (rest[0] != 0 || rest[1] != 0 || rest[2] != 1) break;
    const uint8_t id = rest[3];
    const bool is_pack = id == 0xBA;
    if (is_pack && (rest.size() < 14 || (rest[4] & 0xC0) != 0x40)) break;
    // The low three bits of byte 13 count stuffing bytes: with 6 of them a pack header takes 20
    // bytes. Other units tell their length behind the first six bytes. A unit that runs past the
    // piece ends the walk, and the rest stays as it is.
    const size_t size = is_pack ? 14 + (rest[13] & 7u) : 6u + (rest[4] << 8 | rest[5]);
    if (size > rest.size()) break;
    const auto unit = rest.first(size);
    if (is_pack) {
      packs.push_back(unit);
      ModifyPSH(unit);
    } else if (id >= 0xC0 && id <= 0xEF) {
      ModifyESPES(unit, *piece);
    } else if (id == 0xBD && size >= 14 && (unit[7] & 0x80)) {
      others.push_back(unit.subspan(9, 5));
    }
    rest = rest.subspan(size);
  }
  // Without a picture so far in this file the sound's offset serves; without either, clocks and
  // private stamps stay unchanged.
  const Count& time = video_.time.known ? video_.time : audio_.time;
  if (!time.known) return;
  for (const auto pack : packs) ShiftClock(pack, time.offset, time.next);
  for (const auto stamp : others) {
    const int64_t moved = Unwrap(ReadStamp(stamp) - time.offset, time.next);
    WriteStamp(std::max<int64_t>(moved, 0), stamp);
  }
}

// Recorders count their packs.
void FrameRebase::ModifyPSH(std::span<uint8_t> header) {
  constexpr size_t kCounted = 20;
  if (header.size() != kCounted) return;
  const int64_t count = packs_.Take(zelvo::ByteReader(header.last(4)).U32Be());
  packs_.next = count + 1;
  zelvo::ByteWriter(header.last(4)).U32Be(static_cast<uint32_t>(count));
}

void FrameRebase::ModifyESPES(std::span<uint8_t> packet, const PACKET_INFO_EX& piece) {
  constexpr size_t kFixed = 9, kStamp = 5;
  constexpr int64_t kTicks = 90000, kAudioInterval = 3600;
  if (packet.size() < kFixed || !(packet[6] & 0x80) || !(packet[7] & 0x80)) return;
  const size_t header = packet[8];
  if (header < kStamp || packet.size() < kFixed + header) return;
  const auto shown = packet.subspan(kFixed, kStamp);
  const bool has_decoded = (packet[7] & 0x40) && header >= 2 * kStamp;
  // Without a decoding stamp both spans are the same bytes, so the delay below is 0 and one write
  // is enough.
  const auto decoded = has_decoded ? packet.subspan(kFixed + kStamp, kStamp) : shown;

  const bool is_video = packet[3] >= 0xE0;
  // Only the decoding time is shifted; the distance to the shown time is added again at the end.
  // The mask keeps it right when the stamps start over between the two.
  const int64_t delay = (ReadStamp(shown) - ReadStamp(decoded)) & (kStampRange - 1);
  Track& track = is_video ? video_ : audio_;
  const int64_t moved = Time(track, ReadStamp(decoded));
  const int64_t time = std::max<int64_t>(Unwrap(moved, track.time.next), 0);
  if (!is_video) {
    audio_.time.next = time + kAudioInterval;
  } else if (piece.type == kPacketB) {
    ++packs_.next;
  } else {
    const int64_t next = time + static_cast<int64_t>(static_cast<double>(kTicks) / RateOf(piece));
    // B pictures that aren't marked follow one that is shown behind them.
    const int64_t overtaken = video_.time.next - next;
    // At 25 pictures a second, one at 10800 sets 14400. If one at 3600 follows, its 7200 is less,
    // and 14400 stays as long as the gap is within the reorder limit; a larger gap is a clock set
    // back, which is followed.
    if (overtaken < 0 || overtaken > kTicks / 1000 * kMostReordered) video_.time.next = next;
  }
  if (has_decoded) WriteStamp(time, decoded);
  WriteStamp(time + delay, shown);
}
