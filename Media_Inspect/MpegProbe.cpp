// MPEG-2 program and transport streams (ISO/IEC 13818-1), with the maker's descriptors where they are.

#include <algorithm>

#include "Media_Inspect/Inspection.h"
#include "common/ByteReader.h"
#include "common/MediaTypes.h"
#include "demux/mpeg2_demux/Sections.h"

namespace {

using zelvo::ByteReader;

// Gathered from the tables and descriptors of either kind of stream. Zero means that nothing was
// said. A later entry overwrites an earlier one, so of several video streams the last one counts.
struct Description {
  uint32_t video_type = 0;
  uint32_t audio_type = 0;
  bool marked = false;  // the maker's company mark was seen
  uint32_t version = 0;
  uint32_t width = 0;
  uint32_t height = 0;
  uint32_t frame_interval = 0;  // 90 kHz
  bool plain_h264 = false;
  uint32_t channels = 0;
  uint32_t sample_rate = 0;
  uint32_t bit_rate = 0;
};

// 8 + 7 + 7 bits behind a marker bit, as both rates have them.
uint32_t ReadRate(ByteReader& in) {
  // The two lowest bits of the third byte are dropped: 00 7D 03 gives 0x7D << 6 = 8000. Separate
  // declarators keep the three reads in order, which operands of one expression would not.
  const uint32_t high = in.U8(), middle = in.U8(), low = in.U8();
  return high << 14 | middle << 6 | low >> 2;
}

// False for one of the maker's with a wrong length.
bool parse_descriptor(uint8_t tag, Bytes body, Description& found) {
  constexpr uint16_t kMark = 0x5A52;
  // Body lengths for the tags 0x40 to 0x44, in that order.
  constexpr size_t kLengths[] = {14, 18, 14, 10, 10};
  // Tags of others are accepted unread, so that the walk over the area goes on behind them.
  if (tag < 0x40 || tag > 0x44) return true;
  if (body.size() != kLengths[tag - 0x40]) return false;
  ByteReader in(body);
  if (tag <= 0x41) {
    // Once seen, the mark stays. The video and audio descriptors below are ignored until then, so
    // their order in the stream matters.
    found.marked |= in.U16Be() == kMark;
    if (tag == 0x40) found.version = in.U16Be();
  } else if (tag == 0x42 && found.marked) {
    in.Skip(4);
    found.width = in.U16Be();
    found.height = in.U16Be();
    const bool is_plain = in.U8() & 0x10;
    // Below version 2 the flag isn't asked and H.264 counts as plain.
    found.plain_h264 = found.version < 2 || is_plain;
    in.Skip(2);
    const uint32_t high = in.U8(), middle = in.U8(), low = in.U8();
    // 23 bits, with the lowest bit of the third byte dropped: 00 1C 20 gives 28 << 7 | 16 = 3600,
    // which is 25 pictures a second at 90 kHz.
    found.frame_interval = high << 15 | middle << 7 | low >> 1;
  } else if (tag == 0x43 && found.marked) {
    in.Skip(2);
    found.channels = (in.U8() & 1) + 1;
    found.sample_rate = ReadRate(in);
    found.bit_rate = ReadRate(in);
  }
  return true;
}

// Stops at the first descriptor that is cut off or has a wrong length and keeps what was found
// before it. The caller isn't told.
void parse_descriptor_area(Bytes area, Description& found) {
  ByteReader in(area);
  while (in.Left()) {
    const uint8_t tag = in.U8();
    const Bytes body = in.Take(in.U8());
    if (!in.Ok() || !parse_descriptor(tag, body, found)) return;
  }
}

uint32_t Codec(uint32_t type) {
  if (type == 0x01) return kCodecMpeg2;
  return type == 0x9D ? uint32_t{kCodecPcm} : CodecOfStreamType(type);
}

// Types that are neither video nor audio change nothing. 0x98 can count as sound in a program
// stream, but is passed over in a transport stream.
void TakeType(uint8_t type, bool program_stream, Description& found) {
  const CodecKind kind = KindOfCodec(Codec(type));
  if (kind == CodecKind::kVideo) found.video_type = type;
  if (type == 0x98 && !program_stream) return;
  if (kind == CodecKind::kAudio) found.audio_type = type;
}

void TranslateMPEG2SystemInfoToVEKMediaInfo(const Description& stream, Inspection& found) {
  if (stream.video_type) found.SetVideo(Codec(stream.video_type));
  if (stream.audio_type) found.SetAudio(Codec(stream.audio_type));
  // A codec that an earlier probe left in the shared record is cleared when this stream has none
  // of that kind.
  if (!stream.video_type) found.basic.video_codec = 0;
  if (!stream.audio_type) found.basic.audio_codec = 0;
  if (stream.video_type == 0x1B && !stream.plain_h264) found.basic.format_value = 0x110;
  found.extended.video[0].width = stream.width;
  found.extended.video[0].height = stream.height;
  // Whole pictures only: an interval of 3600 gives 25, one of 3003 gives 29. Without an interval
  // 25 is assumed.
  found.extended.video[0].frame_rate = stream.frame_interval ? 90000 / stream.frame_interval : 25;
  // Transport streams get this value here, too. Where CompleteExtended runs, it puts the basic
  // record's format in its place.
  found.extended.system_format = kFormatProgramStream;
  // Channels and rates come from the maker's audio descriptor, so an unmarked stream keeps what
  // SetAudio set.
  if (stream.marked) found.SetAudioFormat(stream.channels, 16, stream.sample_rate, stream.bit_rate);
}

// What reading one unit of a stream comes to: its size, or why there is none.
constexpr int64_t kMore = -1;
// Both codes are negative, so they can't be taken for a size. kMore ends the probe, while
// kMalformed lets it search on for another unit.
constexpr int64_t kMalformed = -2;

class ProgramStream {
 public:
  bool HasMap() const { return has_map_; }
  const Description& Streams() const { return streams_; }

  // Reads the unit at the start of data and returns its size for the caller to step over. Pack
  // headers and maps are looked into, other packets are just measured.
  int64_t ParsePESPacket(Bytes data) {
    ByteReader in(data);
    const uint32_t prefix = in.U24Be();
    const uint8_t id = in.U8();
    if (!in.Ok()) return kMore;
    if (prefix != 1) return kMalformed;
    if (id == 0xBA) return ParsePackHeader(data);
    // The length field counts what follows it, so the start code's four bytes and its own two are
    // added: 2042 stands for a unit of 2048.
    const size_t size = size_t{in.U16Be()} + 6;
    if (!in.Ok()) return kMore;
    // A map that is cut off or longer than 1024 bytes counts as malformed, not as incomplete, so
    // the search goes on behind it.
    if (id == 0xBC) return data.size() < size || size > 1024 ? kMalformed : ParseMap(data.first(size));
    return data.size() < size ? kMore : static_cast<int64_t>(size);
  }

 private:
  int64_t ParsePackHeader(Bytes data) {
    if (data.size() < 14) return kMore;
    // The low three bits count stuffing bytes: 0xFE in this place makes a header of 14 + 6 = 20
    // bytes.
    const size_t size = 14 + (data[13] & 7u);
    if (data.size() < size) return kMore;
    // These two bits are 01 in an MPEG-2 pack. MPEG-1 packs have others and are refused.
    if ((data[4] & 0xC0) != 0x40) return kMalformed;
    // Four bytes more are needed to see whether a system header follows, which is then taken
    // together with the pack.
    if (data.size() < size + 4) return kMore;
    has_pack_ = true;
    ByteReader in(data.subspan(size));
    if (in.U32Be() != 0x1BB) return static_cast<int64_t>(size);
    const size_t system_size = size_t{in.U16Be()} + 6;
    if (!in.Ok()) return kMore;
    in.Skip(5);
    // The seven low bits of this byte are reserved and must be ones.
    const bool marked = (in.U8() & 0x7F) == 0x7F;
    if (data.size() < size + system_size || !in.Ok() || !marked) return kMalformed;
    return static_cast<int64_t>(size + system_size);
  }

  int64_t ParseMap(Bytes map) {
    const auto size = static_cast<int64_t>(map.size());
    // A map ahead of the first pack header is stepped over unread, so HasMap stays false.
    if (!has_pack_) return size;
    ByteReader in(map);
    // Start code, length and two bytes of flags and version.
    in.Skip(8);
    const Bytes program = in.Take(in.U16Be());
    const size_t entries = in.U16Be();
    if (!in.Ok() || entries > in.Left()) return kMalformed;
    parse_descriptor_area(program, streams_);
    // The checksum behind the entries is no entry.
    while (in.Left() > 4) {
      const uint8_t type = in.U8();
      in.Skip(1);
      const Bytes descriptors = in.Take(in.U16Be());
      TakeType(type, true, streams_);
      if (!in.Ok()) break;
      // Only a mark in the program's own descriptors opens those of the streams. Without it, the
      // same tags may mean something else.
      if (streams_.marked) parse_descriptor_area(descriptors, streams_);
    }
    has_map_ = true;
    return size;
  }

  bool has_pack_ = false;
  bool has_map_ = false;
  Description streams_;
};

// The next start code of a unit that a program stream is made of.
Bytes FindUnit(Bytes data) {
  constexpr uint8_t kIds[] = {0xBA, 0xBB, 0xBC, 0xBD, 0xBF, 0xC0, 0xE0};
  for (; data.size() >= 4; data = data.subspan(1)) {
    // Only the first audio and video ids, C0 and E0, serve to find the way back. A packet with
    // another id is still stepped over when it comes in turn.
    if (data[0] == 0 && data[1] == 0 && data[2] == 1 && std::ranges::find(kIds, data[3]) != std::end(kIds)) return data;
  }
  return {};
}

class TransportStream {
 public:
  static constexpr size_t kPacket = 188;
  static constexpr uint8_t kSync = 0x47;

  bool HasStreams() const { return has_streams_; }
  uint32_t MapPid() const { return map_pid_; }
  const Description& Streams() const { return streams_; }

  // Until the streams are known. How much was used.
  size_t Parse(Bytes data) {
    const size_t size = data.size();
    // The tables can be spread over several calls, since all state is kept in the members. A rest
    // shorter than a packet is not counted as used, and the caller has to offer it again.
    while (data.size() >= kPacket && !HasStreams()) {
      ++packets_;
      if (ParseTransportPacket(data.first(kPacket))) {
        data = data.subspan(kPacket);
        continue;
      }
      ++damaged_;
      // Starting one byte on keeps the search from finding the same sync byte again. With no other
      // in sight, the whole rest is given up.
      data = {std::find(data.begin() + 1, data.end(), kSync), data.end()};
    }
    return size - data.size();
  }
  // Other data have the sign of a packet here and there, too.
  bool IsInStep() const { return damaged_ < packets_ / 4; }

 private:
  bool ParseTransportPacket(Bytes packet) {
    if (packet[0] != kSync) return false;
    ByteReader in(packet);
    in.Skip(1);
    const uint16_t flags_and_pid = in.U16Be();
    const uint32_t control = in.U8() >> 4 & 3;
    // Control 1 is payload only, 2 an adaptation field only and 3 both, so the field is skipped by
    // its length byte to reach the payload.
    if (control == 3) in.Skip(in.U8());
    if (control % 2 == 0) return true;
    const uint32_t pid = flags_and_pid & 0x1FFF;
    // The map's packets are passed over until the program table has named their PID. Packets of no
    // interest count as undamaged.
    if (!in.Ok() || (pid != 0 && (!has_programs_ || pid != map_pid_))) return true;
    bool is_sound = true;
    const auto parse = pid == 0 ? &TransportStream::ParsePAT : &TransportStream::ParsePMT;
    const bool has_begin = flags_and_pid & 0x4000;
    // The second operand is read after the call has run the lambda, which clears it for a
    // malformed section.
    return zelvo::mpeg2::TakeSections(section_, pid, has_begin, in.Rest(),
                                      [&](Bytes section) { is_sound &= ParseTable(section, parse); }) &&
           is_sound;
  }

  // Hands on a section without its head and checksum. False when it is malformed.
  bool ParseTable(Bytes section, bool (TransportStream::*parse)(Bytes)) {
    constexpr size_t kHead = 3, kChecksum = 4;
    // The shortest section has 12 bytes, which leaves 5 once head and checksum are cut off. Bit
    // 0x40 is zero in both tables.
    if (section.size() < kHead + 9 || section[1] & 0x40) return false;
    const bool holds_now = section[5] & 1;
    // A table that is announced for later is sound, but not read.
    return !holds_now || (this->*parse)(section.subspan(kHead, section.size() - kHead - kChecksum));
  }

  bool ParsePAT(Bytes section) {
    ByteReader in(section);
    in.Skip(3);
    // The compiler may read these two bytes in either order, which a test for equality doesn't
    // mind.
    const bool is_last = in.U8() == in.U8();
    while (in.Left()) {
      const uint16_t program = in.U16Be();
      const uint16_t pid = in.U16Be();
      if (!in.Ok()) return false;
      // Program 0 names the network table, not a map. Of several real programs the last one is
      // kept.
      if (program == 0) continue;
      program_ = program;
      map_pid_ = pid & 0x1FFF;
    }
    has_programs_ |= is_last;
    return true;
  }

  bool ParsePMT(Bytes section) {
    ByteReader in(section);
    // Several programs may share one PID, so a map of another program is passed over without being
    // called damaged.
    if (in.U16Be() != program_) return true;
    in.Skip(1);
    const bool is_last = in.U8() == in.U8();
    in.Skip(2);
    // The upper four bits of the length fields are reserved.
    const Bytes program = in.Take(in.U16Be() & 0xFFF);
    if (!in.Ok()) return false;
    parse_descriptor_area(program, streams_);
    while (in.Left()) {
      const uint8_t type = in.U8();
      in.Skip(2);
      const Bytes descriptors = in.Take(in.U16Be() & 0xFFF);
      TakeType(type, false, streams_);
      if (!in.Ok()) return false;
      if (streams_.marked) parse_descriptor_area(descriptors, streams_);
    }
    // Parse stops once this is set, so the last section has to come before the streams count as
    // known.
    has_streams_ |= is_last;
    return true;
  }

  uint64_t packets_ = 0;
  uint64_t damaged_ = 0;
  zelvo::mpeg2::BegunSection section_ = {};
  bool has_programs_ = false;
  bool has_streams_ = false;
  uint32_t program_ = 0;
  uint32_t map_pid_ = 0;
  Description streams_;
};

bool Describe(const TransportStream& stream, Inspection& found) {
  found.basic.system_format = kFormatTransportStream;
  // The maker's mark outranks these PIDs, which are asked only when no descriptor had it.
  const bool by_tables = stream.MapPid() == 0x62 || stream.MapPid() == 0xFF;
  found.extended.producer = stream.Streams().marked ? kMakersOwn : by_tables ? kMarkedByTables : 0;
  TranslateMPEG2SystemInfoToVEKMediaInfo(stream.Streams(), found);
  return true;
}

}  // namespace

bool ParseProgramStream(Bytes data, Inspection& found) {
  ProgramStream stream;
  while (!stream.HasMap()) {
    const int64_t size = stream.ParsePESPacket(data);
    if (size == kMore) return false;
    data = size == kMalformed ? FindUnit(data.subspan(1)) : data.subspan(static_cast<size_t>(size));
    // A map that ends exactly with the data is still a success.
    if (data.empty() && !stream.HasMap()) return false;
  }
  found.basic.system_format = kFormatProgramStream;
  found.extended.producer = stream.Streams().marked ? kMakersOwn : 0;
  TranslateMPEG2SystemInfoToVEKMediaInfo(stream.Streams(), found);
  return true;
}

bool ParseTransportStream(Bytes data, Inspection& found) {
  TransportStream stream;
  stream.Parse(data);
  return stream.HasStreams() && Describe(stream, found);
}

// When a recording is cut by size, the first tables of a file may come with its first key frame, behind megabytes.
bool ParseFileAsTransportStream(const zelvo::InputFile& file, std::span<uint8_t> work, Inspection& found) {
  constexpr uint64_t kMostBeforeTables = 64 << 20;
  TransportStream stream;
  for (uint64_t position = 0; !stream.HasStreams();) {
    const Bytes data = work.first(file.ReadAt(position, work));
    // Under 188 bytes at the end of a block are read again with the next: 1 MiB holds 5577 packets
    // and 100 bytes.
    const size_t parsed = stream.Parse(data);
    position += parsed;
    // Nothing parsed means the end of the file, and without this test the loop would never leave
    // it. Tables found in the last block count even when the loop breaks here.
    if (parsed == 0 || position > kMostBeforeTables || !stream.IsInStep()) break;
  }
  return stream.HasStreams() && Describe(stream, found);
}
