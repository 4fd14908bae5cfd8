#include <algorithm>
#include <string_view>

#include "common/ByteReader.h"
#include "common/JpegTables.h"
#include "demux/rtp_demux/Context.h"

// JPEG pictures travel without the headers that a decoder needs: they are built anew in front of the first
// piece of each.

namespace zelvo::rtp {

namespace {

constexpr uint32_t kHeaderSize = 618;

struct PictureSize {
  uint16_t width;
  uint16_t height;
};
using Quantisers = std::span<const uint8_t, kQuantisers>;

void MakeQuantisers(uint32_t quality, std::span<uint8_t, kQuantisers> out) {
  quality = std::clamp(quality, 1u, 100u);
  const uint32_t factor = quality < 50 ? 5000 / quality : 200 - 2 * quality;
  for (uint32_t i = 0; i < 64; ++i) {
    const auto scale = [=](uint32_t value) {
      return static_cast<uint8_t>(std::clamp((value * factor + 50) / 100, 1u, 255u));
    };
    out[std_zigzag_position[i]] = scale(std_luminance_quant_tbl[i]);
    out[64 + std_zigzag_position[i]] = scale(std_chrominance_quant_tbl[i]);
  }
}

enum Marker : uint16_t {
  kSoi = 0xFFD8,
  kComment = 0xFFFE,
  kQuantTable = 0xFFDB,
  kBaseline = 0xFFC0,
  kHuffmanTable = 0xFFC4,
  kScan = 0xFFDA,
};

void WriteHuffmanTable(ByteWriter& out, uint8_t id, std::span<const uint8_t> counts, std::span<const uint8_t> symbols) {
  out.U16Be(kHuffmanTable);
  out.U16Be(static_cast<uint16_t>(3 + counts.size() + symbols.size()));
  out.U8(id);
  out.Bytes(counts);
  out.Bytes(symbols);
}

void WriteHeader(std::span<uint8_t, kHeaderSize> header, PictureSize size, Quantisers quantisers) {
  constexpr std::string_view kMaker = "quintavel";
  ByteWriter out(header);
  out.U16Be(kSoi);
  out.U16Be(kComment);
  out.U16Be(2 + kMaker.size());
  for (char letter : kMaker) out.U8(static_cast<uint8_t>(letter));
  for (uint8_t table = 0; table < 2; ++table) {
    out.U16Be(kQuantTable);
    out.U16Be(3 + 64);
    out.U8(table);
    out.Bytes(quantisers.subspan(table * 64u, 64));
  }
  constexpr uint8_t kComponents[][3] = {{0, 0x22, 0}, {1, 0x11, 1}, {2, 0x11, 1}};  // number, sampling, table
  out.U16Be(kBaseline);
  out.U16Be(8 + 3 * 3);
  out.U8(8);
  out.U16Be(size.height);
  out.U16Be(size.width);
  out.U8(3);
  for (const auto& component : kComponents) out.Bytes(component);
  WriteHuffmanTable(out, 0x00, bits_dc_luminance, val_dc_luminance);
  WriteHuffmanTable(out, 0x10, bits_ac_luminance, val_ac_luminance);
  WriteHuffmanTable(out, 0x01, bits_dc_chrominance, val_dc_chrominance);
  WriteHuffmanTable(out, 0x11, bits_ac_chrominance, val_ac_chrominance);
  out.U16Be(kScan);
  out.U16Be(6 + 2 * 3);
  out.U8(3);
  for (uint8_t component = 0; component < 3; ++component) {
    out.U8(component);
    out.U8(component == 0 ? 0x00 : 0x11);
  }
  out.U8(0);
  out.U8(63);
  out.U8(0);
}

// Keeps the tables in front of the picture data, and takes them off. One of 64 bytes is for all components.
bool TakeQuantisers(Track& track, Bytes& data) {
  ByteReader in(data);
  in.Skip(1);
  const uint8_t precision = in.U8();
  const uint32_t length = in.U16Be();
  const auto tables = in.Take(length);
  if (!in.Ok()) return false;
  data = data.subspan(in.Position());
  if (tables.empty() && track.has_quantisers) return true;
  if (tables.empty()) {
    constexpr uint32_t kUsualQuality = 50;
    MakeQuantisers(kUsualQuality, track.quantisers);
    return true;
  }
  if (precision != 0 || length % 64 != 0) return false;
  std::copy_n(tables.begin(), 64, track.quantisers);
  std::copy_n(tables.end() - 64, 64, track.quantisers + 64);
  track.has_quantisers = true;
  return true;
}

}  // namespace

Parsed vek_rtp_process_payload_jpeg(Context& context, Track& track, Bytes payload) {
  constexpr size_t kMainHeader = 8;
  constexpr size_t kTableHeader = 4;
  ByteReader in(payload);
  in.Skip(1);
  const uint32_t offset = in.U24Be();
  in.Skip(1);
  const uint32_t quality = in.U8();
  PictureSize size = {static_cast<uint16_t>(in.U8() * 8), 0};
  size.height = static_cast<uint16_t>(in.U8() * 8);
  if (!in.Ok() || !context.jpeg) return Parsed::kDamaged;
  Bytes data = payload.subspan(kMainHeader);
  if (offset != 0) {
    vek_rtp_output_payload(context, track, data, {false, false});
    return Parsed::kGood;
  }
  if (size.width == 0 || size.height == 0) {
    const RTP_TRACK_INFO& info = FindTrack(context, true)->info;
    size = {static_cast<uint16_t>(info.width), static_cast<uint16_t>(info.height)};
  }

  constexpr uint32_t kOwnTables = 128;
  uint8_t scaled[kQuantisers];
  if (quality >= kOwnTables) {
    // Some senders put the picture's whole header where its tables should be.
    const bool whole = data.size() > kTableHeader + 2 && data[kTableHeader] == 0xFF && data[kTableHeader + 1] == 0xD8;
    if (whole) {
      vek_rtp_output_payload(context, track, data.subspan(kTableHeader), {true, false});
      return Parsed::kGood;
    }
    if (!TakeQuantisers(track, data)) return Parsed::kDamaged;
  } else {
    MakeQuantisers(quality, scaled);
  }
  if (data.size() > kJpegSize - kHeaderSize) return Parsed::kDamaged;
  const Bytes picture(context.jpeg, kHeaderSize + data.size());
  WriteHeader(picture.first<kHeaderSize>(), size, Quantisers(quality >= kOwnTables ? track.quantisers : scaled));
  std::copy(data.begin(), data.end(), picture.begin() + kHeaderSize);
  vek_rtp_output_payload(context, track, picture, {true, false});
  return Parsed::kGood;
}

}  // namespace zelvo::rtp
