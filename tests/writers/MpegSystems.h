#pragma once

#include <functional>
#include <map>
#include <optional>

#include "tests/writers/ByteString.h"
#include "tests/writers/ElementaryStream.h"

namespace writers {

// What the recorders say of themselves and of their streams in descriptors.
struct MakerInfo {
  uint32_t year = 2024, month = 2, day = 28, hour = 23, minute = 59, second = 59, millisecond = 900;
  uint32_t time_attribute = 0;
  uint32_t width = 176, height = 144;
  uint32_t frame_ticks = 3600;  // 1/90,000 s
  bool smart = false;
  bool layered = false;
  uint32_t channels = 1, sample_rate = 8000, bit_rate = 64000;
  uint32_t version = 2;     // of the descriptors
  uint32_t b_pictures = 0;  // behind each other one
};
ByteString DeviceDescriptors(const MakerInfo& info);
ByteString VideoDescriptor(const MakerInfo& info);
ByteString AudioDescriptor(const MakerInfo& info);

struct PesOptions {
  std::optional<uint64_t> pts;  // 1/90,000 s
  uint32_t scrambling = 0;
  bool frame_end = false;
  bool b_picture = false;
  std::optional<uint64_t> dts = std::nullopt;
};
// Frames longer than a packet may be are split, and only the first packet has the time stamp.
ByteString WritePes(uint8_t stream_id, std::span<const uint8_t> payload, const PesOptions& options);

// Of a codec's number in the media header.
uint8_t StreamTypeOf(uint16_t codec);

struct MapEntry {
  uint8_t stream_type;
  uint8_t stream_id;
  uint16_t pid;
  ByteString descriptors;
};

ByteString WritePack(uint64_t clock, uint32_t frame_number);
ByteString WriteProgramMap(const ByteString& descriptors, const std::vector<MapEntry>& streams);

// Packets of one program with its tables.
class TransportStreamWriter {
 public:
  // program: its number, among so many that are listed.
  TransportStreamWriter(const ByteString& descriptors, const std::vector<MapEntry>& streams, uint16_t program = 1,
                        uint16_t programs = 1);
  // Of a long frame there are several in a row, and each begins a unit.
  void Pes(uint16_t pid, const ByteString& pes);
  const ByteString& Bytes() const { return bytes_; }

 private:
  void Packets(uint16_t pid, const ByteString& unit);
  void Section(uint16_t pid, ByteString section);

  ByteString bytes_;
  std::map<uint16_t, uint8_t> counts_;  // of the packets, by pid
};

// A program (2) or transport stream (3) of 25 pictures a second as others than the recorders write it: packets begin at
// any bytes of the video, and have the stamp of the first frame that begins in them. With sound, 20 ms of G.711 follow
// each packet.
ByteString WriteLoosely(uint32_t system_format, uint16_t codec, const std::vector<ElementaryFrame>& frames,
                        const std::function<bool(size_t offset)>& begins_packet, bool with_sound = false);

}  // namespace writers
