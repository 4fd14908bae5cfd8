#include <algorithm>

#include "common/ByteReader.h"
#include "common/JpegHeader.h"
#include "demux/rtp_demux/Context.h"

// JPEG pictures travel without the headers that a decoder needs: they are built anew in front of the first
// piece of each.

namespace zelvo::rtp {

namespace {

struct PictureSize {
  uint16_t width;
  uint16_t height;
};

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
    constexpr int kUsualQuality = 50;
    std::ranges::copy(JpegQuantisersOf(kUsualQuality), track.quantisers);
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
  JpegQuantisers quantisers;
  if (quality >= kOwnTables) {
    // Some senders put the picture's whole header where its tables should be.
    const bool whole = data.size() > kTableHeader + 2 && data[kTableHeader] == 0xFF && data[kTableHeader + 1] == 0xD8;
    if (whole) {
      vek_rtp_output_payload(context, track, data.subspan(kTableHeader), {true, false});
      return Parsed::kGood;
    }
    if (!TakeQuantisers(track, data)) return Parsed::kDamaged;
    std::ranges::copy(track.quantisers, quantisers.begin());
  } else {
    quantisers = JpegQuantisersOf(static_cast<int>(quality));
  }
  if (data.size() > kJpegSize - kJpegHeaderSize) return Parsed::kDamaged;
  const Bytes picture(context.jpeg, kJpegHeaderSize + data.size());
  WriteJpegHeader(picture.first<kJpegHeaderSize>(), size.width, size.height, quantisers);
  std::copy(data.begin(), data.end(), picture.begin() + kJpegHeaderSize);
  vek_rtp_output_payload(context, track, picture, {true, false});
  return Parsed::kGood;
}

}  // namespace zelvo::rtp
