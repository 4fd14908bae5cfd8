#include <algorithm>

#include "common/ByteReader.h"
#include "common/JpegHeader.h"
#include "demux/rtp_demux/Context.h"

// JPEG pictures travel without the headers that a decoder needs: they are built anew in front of the first
// piece of each.

namespace zelvo::rtp {

namespace {

// Types of pictures from the first on have restart markers; those from the second on are the sender's own.
constexpr uint8_t kWithRestarts = 64;
constexpr uint8_t kOwnTypes = 128;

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
  constexpr size_t kTableHeader = 4;
  ByteReader in(payload);
  in.Skip(1);
  const uint32_t offset = in.U24Be();
  const uint8_t type = in.U8();
  const uint32_t quality = in.U8();
  JpegFormat format = {};
  format.width = static_cast<uint16_t>(in.U8() * 8);
  format.height = static_cast<uint16_t>(in.U8() * 8);
  if (type == 0 || type == kWithRestarts) format.luma_factors = 0x21;  // 4:2:2
  if (type >= kWithRestarts && type < kOwnTypes) {
    format.restart_interval = in.U16Be();
    in.Skip(2);  // which part of the picture this is
  }
  if (!in.Ok() || !context.jpeg) return Parsed::kDamaged;
  Bytes data = payload.subspan(in.Position());
  if (offset != 0) {
    vek_rtp_output_payload(context, track, data, {false, false});
    return Parsed::kGood;
  }
  if (format.width == 0 || format.height == 0) {
    const RTP_TRACK_INFO& info = FindTrack(context, true)->info;
    format.width = static_cast<uint16_t>(info.width);
    format.height = static_cast<uint16_t>(info.height);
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
  const Bytes picture(context.jpeg, kJpegSize);
  const uint32_t header = WriteJpegHeader(picture, format, quantisers);
  if (data.size() > picture.size() - header) return Parsed::kDamaged;
  std::ranges::copy(data, picture.begin() + header);
  vek_rtp_output_payload(context, track, picture.first(header + data.size()), {true, false});
  return Parsed::kGood;
}

}  // namespace zelvo::rtp
