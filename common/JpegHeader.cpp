/*
 * Builds the segments that turn bare scan data into a complete baseline JPEG. The quantisers are
 * scaled first by JpegQuantisersOf and then handed to WriteJpegHeader, which puts them between
 * fixed segments.
 */
#include "common/JpegHeader.h"

#include <algorithm>
#include <string_view>

#include "common/ByteReader.h"
#include "common/JpegTables.h"

namespace zelvo {

namespace {

enum Marker : uint16_t {
  kSoi = 0xFFD8,
  kComment = 0xFFFE,
  kQuantTable = 0xFFDB,
  kBaseline = 0xFFC0,
  kHuffmanTable = 0xFFC4,
  kScan = 0xFFDA,
  kRestartInterval = 0xFFDD,
};

void WriteHuffmanTable(ByteWriter& out, uint8_t id, std::span<const uint8_t> counts, std::span<const uint8_t> symbols) {
  out.U16Be(kHuffmanTable);
  // A segment's length counts its own two bytes but not the marker; the third byte here is the id.
  out.U16Be(static_cast<uint16_t>(3 + counts.size() + symbols.size()));
  out.U8(id);
  out.Bytes(counts);
  out.Bytes(symbols);
}

}  // namespace

JpegQuantisers JpegQuantisersOf(int quality) {
  quality = std::clamp(quality, 1, 100);
  // A percentage: quality 25 gives 200, 50 gives 100, 75 gives 50 and 100 gives 0.
  const int factor = quality < 50 ? 5000 / quality : 200 - 2 * quality;
  // Adding 50 rounds to the nearest: 16 at quality 75 becomes 850 / 100 = 8. The lower limit
  // matters at quality 100, where each quantiser would otherwise be 0.
  const auto scale = [=](int value) { return static_cast<uint8_t>(std::clamp((value * factor + 50) / 100, 1, 255)); };
  JpegQuantisers scaled;
  for (int i = 0; i < 64; ++i) {
    scaled[std_zigzag_position[i]] = scale(std_luminance_quant_tbl[i]);
    scaled[64u + std_zigzag_position[i]] = scale(std_chrominance_quant_tbl[i]);
  }
  return scaled;
}

// The span needs room for everything: 15 bytes up to the end of the comment, 138 of quantisers, 19
// of frame header, 432 of Huffman tables and 14 of scan header make 618. A longer maker text
// changes that sum and so kJpegHeaderSize.
uint32_t WriteJpegHeader(std::span<uint8_t> header, const JpegFormat& format,
                         std::span<const uint8_t, 128> quantisers) {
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
  if (format.restart_interval != 0) {
    out.U16Be(kRestartInterval);
    out.U16Be(4);
    out.U16Be(format.restart_interval);
  }
  // Number, sampling, table.
  const uint8_t components[][3] = {{0, format.luma_factors, 0}, {1, 0x11, 1}, {2, 0x11, 1}};
  out.U16Be(kBaseline);
  out.U16Be(8 + 3 * 3);
  out.U8(8);
  out.U16Be(format.height);
  out.U16Be(format.width);
  out.U8(3);
  for (const auto& component : components) out.Bytes(component);
  WriteHuffmanTable(out, 0x00, bits_dc_luminance, val_dc_luminance);
  // The high digit of the id is 1 for AC and 0 for DC, the low one is the table's number, which
  // the scan header refers to.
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
  // Coefficients 0 to 63 in one scan without successive approximation, as baseline demands.
  out.U8(0);
  out.U8(63);
  out.U8(0);
  return static_cast<uint32_t>(out.Position());
}

}  // namespace zelvo
