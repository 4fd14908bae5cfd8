/*
 * Takes RTP payloads apart into codec units, as the track's codec asks. vek_rtp_process_payload
 * chooses the format, and every unit or piece of one goes to vek_rtp_output_payload as a view into
 * the packet, with flags for its start and end. Pieces aren't joined here: the first one brings a
 * rebuilt unit header, and the receiver puts them together by the flags. Payloads must not be
 * empty, since the first byte is read unchecked. kDamaged may come after some units of the packet
 * have already been put out.
 */
#include "common/ByteReader.h"
#include "demux/rtp_demux/Context.h"

// What each codec's payload format adds to its units.

namespace zelvo::rtp {

namespace {

constexpr uint8_t kStart = 0x80;  // of a unit that is split over packets
constexpr uint8_t kEnd = 0x40;

// Units of several sizes behind each other, each behind its 16-bit length.
Parsed OutputAggregate(Context& context, Track& track, Bytes units) {
  // 00 02 AA BB 00 01 CC gives a unit of two bytes and one of a single byte. A length of 0 is
  // stepped over without output.
  while (!units.empty()) {
    ByteReader in(units);
    const uint32_t length = in.U16Be();
    if (!in.Ok() || length > in.Left()) return Parsed::kDamaged;
    if (length > 0) vek_rtp_output_payload(context, track, units.subspan(2, length));
    units = units.subspan(2 + length);
  }
  return Parsed::kGood;
}

void OutputWholeUnit(Context& context, Track& track, Bytes payload) {
  // Encrypted units come behind a copy of their header in clear.
  vek_rtp_output_payload(context, track, context.encryption ? payload.subspan(1) : payload);
}

Parsed OutputPiece(Context& context, Track& track, Bytes payload, bool with_order_number) {
  if (payload.size() < (with_order_number ? 4 : 2)) return Parsed::kDamaged;
  const uint8_t header = payload[1];
  // Later pieces need no unit header. Only the end flag is passed on, so the receiver knows when
  // the unit is complete.
  if (!(header & kStart)) {
    vek_rtp_output_payload(context, track, payload.subspan(2), {false, (header & kEnd) != 0});
    return Parsed::kGood;
  }
  // The encrypted data isn't given a rebuilt header, just as OutputWholeUnit drops the clear copy.
  if (context.encryption && !with_order_number) {
    vek_rtp_output_payload(context, track, payload.subspan(2), {true, false});
    return Parsed::kGood;
  }
  // The split unit's header is spread over two bytes: the top three bits are in the first, the
  // type in the second. 7C 85 gives 0x60 | 5 = 0x65.
  const auto unit_header = static_cast<uint8_t>((payload[0] & 0xE0) | (header & 31));
  vek_rtp_output_payload(context, track, payload.subspan(2), {true, false, {{unit_header}, 1}});
  return Parsed::kGood;
}

Parsed vek_rtp_process_payload_h264(Context& context, Track& track, Bytes payload) {
  // Types 1 to 23 are whole units and reach the default. The types listed first are ignored
  // without counting as damage.
  switch (payload[0] & 31) {
    case 0:
    case 26:
    case 27:
    case 30:
    case 31:
      return Parsed::kGood;
    case 24:
      return OutputAggregate(context, track, payload.subspan(1));
    case 25:  // with a decoding order number
      // One header byte and a 16-bit order number come before the first length.
      return payload.size() < 3 ? Parsed::kDamaged : OutputAggregate(context, track, payload.subspan(3));
    case 28:
      return OutputPiece(context, track, payload, false);
    case 29:
      return OutputPiece(context, track, payload, true);
    default:
      OutputWholeUnit(context, track, payload);
      return Parsed::kGood;
  }
}

Parsed vek_rtp_process_payload_h265(Context& context, Track& track, Bytes payload) {
  constexpr size_t kHeader = 2;
  switch ((payload[0] & 127) >> 1) {
    case 48:
      return payload.size() < kHeader ? Parsed::kDamaged : OutputAggregate(context, track, payload.subspan(kHeader));
    case 49: {
      if (payload.size() < kHeader + 1) return Parsed::kDamaged;
      const uint8_t header = payload[2];
      if (!(header & kStart)) {
        vek_rtp_output_payload(context, track, payload.subspan(3), {false, (header & kEnd) != 0});
        return Parsed::kGood;
      }
      // The type sits in bits 6 to 1 of the first header byte, so it is shifted back into place.
      // 62 01 93 carries type 19 and gives 0 | 19 << 1 = 0x26, followed by the unchanged 01.
      const auto type = static_cast<uint8_t>((payload[0] & 0x81) | (header & 63) << 1);
      vek_rtp_output_payload(context, track, payload.subspan(3), {true, false, {{type, payload[1]}, 2}});
      return Parsed::kGood;
    }
    case 50:
      return Parsed::kGood;
    default:
      vek_rtp_output_payload(context, track, payload);
      return Parsed::kGood;
  }
}

Parsed vek_rtp_process_payload_svac(Context& context, Track& track, Bytes payload) {
  constexpr uint8_t kShortUnit = 0x5C;
  constexpr size_t kShort = 20;
  // 0x5C has 28 in its low five bits and would otherwise be handled as a piece. It counts as a
  // whole unit only while no output is left from before, which vek_rtp_parse_stream clears after a
  // packet with the marker.
  if (payload.size() < kShort && payload[0] == kShortUnit && context.output.length == 0) {
    vek_rtp_output_payload(context, track, payload);
    return Parsed::kGood;
  }
  const uint32_t type = payload[0] & 31;
  if (type == 28) return OutputPiece(context, track, payload, false);
  // Types from 24 on, other than 28, are dropped without an error.
  if (type < 24) OutputWholeUnit(context, track, payload);
  return Parsed::kGood;
}

Parsed vek_rtp_output_payload_aac(Context& context, Track& track, Bytes payload) {
  // This check has to come first: it proves that the lengths add up to exactly the bytes present,
  // so the cuts below stay inside the payload.
  if (!HoldsAacFrames(payload)) return Parsed::kDamaged;
  ByteReader lengths(payload);
  const size_t count = lengths.U16Be() / 16;
  Bytes frames = payload.subspan(2 + 2 * count);
  for (size_t i = 0; i < count; ++i) {
    // Each 16-bit entry has the length in its upper 13 bits: 0C 80 is 3200, and 3200 >> 3 = 400
    // bytes.
    const size_t length = lengths.U16Be() >> 3;
    vek_rtp_output_payload(context, track, frames.first(length));
    frames = frames.subspan(length);
  }
  return Parsed::kGood;
}

}  // namespace

bool HoldsAacFrames(std::span<const uint8_t> payload) {
  ByteReader in(payload);
  // The number in front counts the bits of the list, at 16 for each frame. MatchTrack also uses
  // this test to tell sound from video, so it asks for an exact fit.
  const uint32_t count = in.U16Be() / 16;
  ByteReader lengths(in.Take(2 * count));
  size_t total = 0;
  while (lengths.Left() > 0) total += lengths.U16Be() >> 3;
  return in.Ok() && count > 0 && total == in.Left();
}

Parsed vek_rtp_process_payload(Context& context, Track& track, Bytes payload) {
  constexpr size_t kMpegAudioHeader = 4;
  switch (track.codec) {
    case kRtpMpeg2:
    case kRtpMpeg4:
    case kRtpG722:
    case kRtpG726:
    case kRtpPcmu:
    case kRtpPcma:
    case kRtpPcm:
      vek_rtp_output_payload(context, track, payload);
      return Parsed::kGood;
    case kRtpMpegAudio:
      if (payload.size() < kMpegAudioHeader) return Parsed::kDamaged;
      // The four bytes that RTP puts before MPEG audio aren't part of the sound.
      vek_rtp_output_payload(context, track, payload.subspan(kMpegAudioHeader));
      return Parsed::kGood;
    case kRtpAac:
      return vek_rtp_output_payload_aac(context, track, payload);
    case kRtpH264:
      return vek_rtp_process_payload_h264(context, track, payload);
    case kRtpH265:
      return vek_rtp_process_payload_h265(context, track, payload);
    case kRtpSvac:
      return vek_rtp_process_payload_svac(context, track, payload);
    case kRtpJpeg:
      return vek_rtp_process_payload_jpeg(context, track, payload);
    // Payloads of an unlisted codec are ignored and don't count as damage.
    default:
      return Parsed::kGood;
  }
}

}  // namespace zelvo::rtp
