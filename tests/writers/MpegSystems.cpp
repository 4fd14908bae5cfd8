/*
 * Writes MPEG program and transport streams with their descriptors, tables and packets. The free
 * functions return finished pieces; TransportStreamWriter puts out its tables when it is
 * constructed and then cuts PES packets into transport packets, with one counter per pid.
 * WriteLoosely gathers video bytes into packets, stamps them, and adds each to a program stream or
 * hands it to the transport writer.
 */
#include "tests/writers/MpegSystems.h"

#include <map>

#include <algorithm>
#include <utility>

namespace writers {

namespace {

constexpr uint16_t kMapPid = 0x100;

ByteString& Descriptor(ByteString& out, uint8_t tag, const ByteString& body) {
  return out.Big(tag, 1).Big(body.size(), 1).Add(body);
}

// A 33-bit stamp in the five bytes of a PES header.
void Stamp(ByteString& out, uint64_t kind, uint64_t pts) {
  // The 3, 15 and 15 bits of the stamp are each followed by a set marker bit. With kind 2, 90000
  // becomes 21 00 05 BF 21.
  out.Big(kind << 4 | (pts >> 30 & 7) << 1 | 1, 1)
      .Big((pts >> 15 & 0x7FFF) << 1 | 1, 2)
      .Big((pts & 0x7FFF) << 1 | 1, 2);
}

}  // namespace

ByteString DeviceDescriptors(const MakerInfo& i) {
  ByteString out, time, device;
  // Month to millisecond take 4 + 5 + 5 + 6 + 6 + 11 = 37 bits, and three set bits below them fill
  // five bytes.
  uint64_t packed = i.month;
  packed = packed << 5 | i.day;
  packed = packed << 5 | i.hour;
  packed = packed << 6 | i.minute;
  packed = packed << 6 | i.second;
  packed = packed << 11 | i.millisecond;
  time.Big(0x5A52, 2)
      .Big(i.version, 2)
      .Big(i.year - 2000, 1)
      .Big(packed << 3 | 7, 5)
      .Big(i.time_attribute, 1)
      .Fill(0, 3);
  Descriptor(out, 0x40, time);
  return Descriptor(out, 0x41, device.Big(0x5A52, 2).Fill(0x11, 16));
}

ByteString VideoDescriptor(const MakerInfo& i) {
  ByteString out, body;
  body.Fill(0, 4)
      .Big(i.width, 2)
      .Big(i.height, 2)
      .Big(i.b_pictures << 5 | (i.layered ? 0 : 0x10) | (i.smart ? 8 : 0), 1)
      .Big(0, 1)
      .Big(0xFF, 1);
  // The ticks lie above a set lowest bit: 3600 becomes 7201, or 00 1C 21.
  return Descriptor(out, 0x42, body.Big(i.frame_ticks << 1 | 1, 3));
}

ByteString AudioDescriptor(const MakerInfo& i) {
  ByteString out, body;
  body.Fill(0, 2).Big(i.channels - 1, 1).Big(i.sample_rate << 2 | 3, 3).Big(i.bit_rate << 2 | 3, 3).Big(0xFF, 1);
  return Descriptor(out, 0x43, body);
}

ByteString WritePes(uint8_t stream_id, std::span<const uint8_t> payload, const PesOptions& options) {
  // Keeps the 16-bit packet length from overflowing: with two stamps it is at most 3 + 11 + 60000.
  constexpr size_t kMost = 60000;
  ByteString out;
  bool stamped = options.pts.has_value();
  const uint64_t pts = options.pts.value_or(0);
  // Runs once even for an empty payload, which still gives a packet.
  do {
    const auto part = payload.first(std::min(kMost, payload.size()));
    payload = payload.subspan(part.size());
    // The last byte is the recorders' own: bits that are inverted, the lowest for the end of a frame.
    const size_t header = (!stamped ? 0 : options.dts ? 10 : 5) + 1;
    out.Big(1, 3).Big(stream_id, 1).Big(3 + header + part.size(), 2);
    // Priority for video, and alignment where a frame begins; B pictures have neither.
    const int flags = options.b_picture ? 0 : stamped ? 0xC : 8;
    out.Big(0x80 | options.scrambling << 4 | flags, 1).Big(!stamped ? 0 : options.dts ? 0xC0 : 0x80, 1).Big(header, 1);
    if (stamped) Stamp(out, options.dts ? 3 : 2, pts);
    if (stamped && options.dts) Stamp(out, 1, *options.dts);
    out.Big(options.frame_end && payload.empty() ? 0xFE : 0xFF, 1).Add(part);
    stamped = false;
  } while (!payload.empty());
  return out;
}

uint8_t StreamTypeOf(uint16_t codec) {
  static const std::map<uint16_t, uint8_t> types = {{1, 0xB0},      {2, 0x02},      {3, 0x10},     {4, 0xB1},
                                                    {5, 0x24},      {6, 0x80},      {0x100, 0x1B}, {0x2000, 0x03},
                                                    {0x2001, 0x0F}, {0x7110, 0x91}, {0x7111, 0x90}};
  return types.at(codec);
}

ByteString WritePack(uint64_t clock, uint32_t frame_number) {
  ByteString out;
  out.Big(0x1BA, 4);
  uint64_t reference = 1 << 4 | (clock >> 30 & 7) << 1 | 1;
  reference = reference << 16 | (clock >> 15 & 0x7FFF) << 1 | 1;
  reference = reference << 16 | (clock & 0x7FFF) << 1 | 1;
  // Clock 0 gives 44 00 04 00 04 01: the low ten bits are a zero extension and its marker.
  out.Big(reference << 10 | 1, 6).Big(0x000003, 3);
  // Six stuffing bytes are announced, and the last four carry the frame number, so that other
  // readers pass over it.
  return out.Big(0xF8 | 6, 1).Fill(0xFF, 2).Big(frame_number, 4);
}

ByteString WriteProgramMap(const ByteString& descriptors, const std::vector<MapEntry>& streams) {
  ByteString entries, out;
  for (const MapEntry& stream : streams) {
    entries.Big(stream.stream_type, 1)
        .Big(stream.stream_id, 1)
        .Big(stream.descriptors.size(), 2)
        .Add(stream.descriptors);
  }
  // The length counts what follows it: 6 bytes of fixed fields besides the two lists, and 4 in
  // place of the CRC.
  out.Big(0x1BC, 4).Big(10 + descriptors.size() + entries.size(), 2).Big(0xE0FF, 2);
  out.Big(descriptors.size(), 2).Add(descriptors).Big(entries.size(), 2).Add(entries);
  return out.Fill(0, 4);
}

// The map names the pid of the first stream as that of the clock, so streams must not be empty.
// Only the chosen program gets a map, though the list may name others.
TransportStreamWriter::TransportStreamWriter(const ByteString& descriptors, const std::vector<MapEntry>& streams,
                                             uint16_t program, uint16_t programs) {
  // Map pids go down as numbers go up: 0x100 for program 1, 0xFF for 2.
  const auto map_pid = [](int number) { return static_cast<uint16_t>(kMapPid + 1 - number); };
  ByteString list, map;
  list.Big(1, 2).Big(0xC10000, 3);
  // A number above the count begins the list: program 5 of 2 lists 5 and 6, while 2 of 3 lists 1,
  // 2 and 3.
  const int first = program > programs ? program : 1;
  for (int number = first; number < first + programs; ++number) list.Big(number, 2).Big(0xE000 | map_pid(number), 2);
  Section(0, list);
  map.Big(program, 2)
      .Big(0xC10000, 3)
      .Big(0xE000 | streams[0].pid, 2)
      .Big(0xF000 | descriptors.size(), 2)
      .Add(descriptors);
  for (const MapEntry& stream : streams) {
    map.Big(stream.stream_type, 1).Big(0xE000 | stream.pid, 2).Big(0xF000 | stream.descriptors.size(), 2);
    map.Add(stream.descriptors);
  }
  Section(map_pid(program), map);
}

void TransportStreamWriter::Section(uint16_t pid, ByteString section) {
  ByteString out;
  // size() is read before Fill lengthens the section, as the chain runs from left to right.
  out.Big(0, 1).Big(pid == 0 ? 0 : 2, 1).Big(0xB000 | (section.size() + 4), 2).Add(section.Fill(0, 4));
  Packets(pid, out);
}

void TransportStreamWriter::Pes(uint16_t pid, const ByteString& pes) {
  for (std::span<const uint8_t> left(pes); !left.empty();) {
    // Bytes 4 and 5 hold the length behind the first 6 bytes; with 0 there, the rest is one unit.
    const size_t told = left.size() >= 6 ? size_t{left[4]} * 256 + left[5] : 0;
    const size_t length = told == 0 ? left.size() : std::min(6 + told, left.size());
    Packets(pid, ByteString().Add(left.first(length)));
    left = left.subspan(length);
  }
}

void TransportStreamWriter::Packets(uint16_t pid, const ByteString& unit) {
  constexpr size_t kRoom = 184;
  std::span<const uint8_t> left(unit);
  for (bool first = true; !left.empty(); first = false) {
    const auto part = left.first(std::min(kRoom, left.size()));
    left = left.subspan(part.size());
    const size_t stuffing = kRoom - part.size();
    bytes_.Big(0x47, 1).Big((first ? 0x4000 : 0) | pid, 2).Big((stuffing ? 0x30 : 0x10) | (counts_[pid]++ & 15), 1);
    // Stuffing is an adaptation field whose length byte doesn't count itself: 100 bytes of payload
    // leave 84, so 83, a zero flag byte and 82 times 0xFF.
    if (stuffing > 0) bytes_.Big(stuffing - 1, 1);
    if (stuffing > 1) bytes_.Big(0, 1).Fill(0xFF, stuffing - 2);
    bytes_.Add(part);
  }
}

ByteString WriteLoosely(uint32_t system_format, uint16_t codec, const std::vector<ElementaryFrame>& frames,
                        const std::function<bool(size_t)>& begins_packet, bool with_sound) {
  constexpr uint64_t kStart = 90000, kFrame = 3600;
  const bool is_program = system_format == 2;
  std::vector<MapEntry> streams = {{StreamTypeOf(codec), 0xE0, 0x101, {}}};
  if (with_sound) streams.push_back({0x90, 0xC0, 0x102, {}});
  ByteString program = WritePack(0, 0).Add(WriteProgramMap({}, streams));
  TransportStreamWriter transport({}, streams);
  const auto add = [&](const MapEntry& stream, const ByteString& data, const PesOptions& stamps) {
    const ByteString pes = WritePes(stream.stream_id, data, stamps);
    is_program ? void(program.Add(pes).Add(WritePack(0, 0))) : transport.Pes(stream.pid, pes);
  };
  ByteString packet;
  PesOptions stamps;
  uint64_t sound_time = kStart;
  const auto finish_packet = [&] {
    add(streams[0], std::exchange(packet, {}), std::exchange(stamps, {}));
    // 160 samples at 8000 Hz last 1800 ticks. The sound clock moves with packets, not with frames.
    if (with_sound) add(streams[1], ByteString(160, 0xD5), {.pts = std::exchange(sound_time, sound_time + kFrame / 2)});
  };
  // Frames are decoded early enough for the one that is shown soonest after that.
  uint64_t lead = 0;
  // In I, P, B with places 0, 2, 1 the B comes third but is shown second, so lead is 1 and
  // decoding starts 3600 ticks before kStart.
  for (size_t i = 1; i < frames.size(); ++i) {
    if (frames[i].type == 'B' && frames[i].place < i) lead = std::max<uint64_t>(lead, i - frames[i].place);
  }
  size_t offset = 0;
  for (const ElementaryFrame& frame : frames) {
    // An index below lead wraps around, and adding kStart wraps it back: index 0 with lead 1 gives
    // 86400.
    const uint64_t dts = kStart + (static_cast<uint64_t>(&frame - frames.data()) - lead) * kFrame;
    for (size_t i = 0; i < frame.data.size(); ++i, ++offset) {
      // The cut comes before the stamp, so a frame that begins right there stamps the new packet.
      if (!packet.empty() && begins_packet(offset)) finish_packet();
      if (i == 0 && !stamps.pts) {
        stamps = {.pts = kStart + frame.place * kFrame, .dts = lead ? std::optional(dts) : std::nullopt};
      }
      packet.push_back(frame.data[i]);
    }
  }
  finish_packet();
  return is_program ? program : transport.Bytes();
}

}  // namespace writers
