#include "tests/player/Camera.h"

#include <algorithm>

#include "common/MediaTypes.h"
#include "tests/writers/MpegSystems.h"
#include "tests/writers/OwnFormat.h"
#include "tests/writers/Rtp.h"

namespace {

using writers::ByteString;

constexpr uint32_t kStart = 90000;
constexpr uint32_t kFrame = 3600;
constexpr uint16_t kVideoPid = 0x101;
constexpr uint16_t kPrivatePid = 0x102;
constexpr uint32_t kPrivatePayload = 112;

// Those of RTP begin with their sub-type, the others have type and length in front of it.
ByteString PrivateBody(const Camera::PrivateFrame& frame) {
  return ByteString().Big(frame.sub_type, 2).Fill(0, 6).Add(frame.data);
}

ByteString PrivatePes(const Camera::PrivateFrame& frame, uint32_t time) {
  const ByteString body = PrivateBody(frame);
  return writers::WritePes(0xBD, ByteString().Big(frame.type, 2).Big(body.size() / 4, 2).Add(body),
                           {.pts = time, .frame_end = true});
}

std::vector<ByteString> UnitsOf(const ByteString& frame) {
  constexpr uint8_t kCode[] = {0, 0, 1};
  std::vector<ByteString> units;
  for (auto at = std::search(frame.begin(), frame.end(), kCode, kCode + 3); at != frame.end();) {
    const auto begin = at + 3;
    at = std::search(begin, frame.end(), kCode, kCode + 3);
    units.emplace_back(begin, at != frame.end() && at[-1] == 0 ? at - 1 : at);
  }
  return units;
}

uint32_t PayloadTypeOf(uint16_t codec) {
  return codec == kCodecMpeg2 ? 32 : codec == kCodecMjpeg ? 26 : codec == kCodecSvac ? 99 : 96;
}

std::vector<ByteString> PayloadsOf(const ByteString& frame, uint16_t codec) {
  if (codec == kCodecH264 || codec == kCodecHevc) return UnitsOf(frame);
  std::vector<ByteString> payloads;
  if (codec == kCodecSvac) {
    // Behind the sequence header, which opens a frame, a byte in front of each unit says that it is in one piece.
    for (const ByteString& unit : UnitsOf(frame)) {
      const bool opens = payloads.empty() && unit[0] == 0x5C;
      payloads.push_back(opens ? unit
                               : ByteString{static_cast<uint8_t>((unit[0] & 0xE0) | 28)}
                                     .Big(0xC0 | (unit[0] & 31), 1)
                                     .Add(std::span(unit).subspan(1)));
    }
    return payloads;
  }
  constexpr size_t kMost = 1400;
  for (size_t at = 0; at < frame.size(); at += kMost) {
    ByteString& payload = payloads.emplace_back();
    if (codec == kCodecMpeg2) payload.Fill(0, 4);  // the video header of RFC 2250
    // Recorders send the whole image where its tables should be.
    if (codec == kCodecMjpeg) payload.Big(at, 4).Big(1, 1).Big(255, 1).Fill(0, at == 0 ? 6 : 2);
    payload.Add(std::span(frame).subspan(at, std::min(kMost, frame.size() - at)));
  }
  return payloads;
}

}  // namespace

void Camera::MarkEnciphered(uint32_t encryption, writers::RtpPacket* packet) {
  packet->profile = 0x4000;
  packet->extension = ByteString{0x80, 0, 0, 0, 0}.Big(encryption << 4, 1).Fill(0, 2);
}

ByteString Camera::Header() const {
  return writers::WriteMediaHeader({.system_format = format, .video_codec = codec});
}

std::vector<ByteString> Camera::Pieces() const {
  writers::MakerInfo info{
      .day = 29, .hour = 12, .minute = 0, .width = width, .height = height, .smart = smart, .layered = layered};
  std::vector<ByteString> pieces;
  writers::RtpWriter pictures, others;
  uint32_t number = 0, group = 0;
  for (const auto& frame : video) {
    const uint32_t time = kStart + (first_number + frame.place) * kFrame;
    info.minute = frame.place / (60 * 25);
    info.second = frame.place / 25 % 60;
    info.millisecond = frame.place % 25 * 40;
    info.smart = smart && frame.place < plain_from;
    // In the private profile B pictures are announced, and numbered like the picture that they belong to.
    const uint32_t announced = info.b_pictures;
    const bool grouped = codec == kCodecPrivateH264 && frame.type == 'B';
    if (!grouped) group = number;
    if (codec == kCodecPrivateH264 && !grouped) info.b_pictures = BFramesBehind(video, number + (frame.type == 'I'));
    const bool described = frame.type == 'I' || info.b_pictures != announced;
    const ByteString device = writers::DeviceDescriptors(info);
    std::vector<writers::MapEntry> streams = {
        {writers::StreamTypeOf(codec), 0xE0, kVideoPid, writers::VideoDescriptor(info)}, {0xBD, 0xBD, kPrivatePid, {}}};
    if (!second_video.empty()) streams.push_back({writers::StreamTypeOf(codec), 0xE1, 0, {}});
    ByteString piece;
    writers::TransportStreamWriter transport(device, streams);
    const size_t tables = transport.Bytes().size();
    const auto add_pes = [&](uint16_t pid, const ByteString& pes) {
      if (format == kProgram) piece.Add(pes);
      if (format == kTransport) transport.Pes(pid, pes);
    };
    const auto add_packet = [&](const writers::RtpPacket& packet) {
      auto& writer = packet.payload_type == kPrivatePayload ? others : pictures;
      if (format == kRtp) pieces.push_back(PacketsOf(writer.Add(packet).Bytes()).back());
    };
    const auto add_private_frames = [&] {
      if (!private_frames) return;
      for (const PrivateFrame& extra : private_frames(frame.place)) {
        add_pes(kPrivatePid, PrivatePes(extra, time));
        add_packet({kPrivatePayload, time, true, {}, extra.type, PrivateBody(extra)});
      }
    };

    if (format == kProgram) piece = writers::WritePack(kStart + (first_number + number) * kFrame, first_number + group);
    if (described) {
      if (format == kProgram) piece.Add(writers::WriteProgramMap(device, streams));
      ByteString descriptors = ByteString(device).Add(streams[0].descriptors);
      add_packet({kPrivatePayload, time, true, {}, 1, descriptors.Fill(0, -descriptors.size() % 4)});
    }
    if (private_frames_first) add_private_frames();
    add_pes(kVideoPid,
            writers::WritePes(0xE0, frame.data,
                              {.pts = time, .scrambling = encryption, .frame_end = true, .b_picture = grouped}));
    const std::vector<ByteString> units = format == kRtp ? PayloadsOf(frame.data, codec) : std::vector<ByteString>();
    for (const ByteString& unit : units) {
      writers::RtpPacket packet{PayloadTypeOf(codec), time, &unit == &units.back(), unit};
      if (encryption) {
        // A clear byte in front says that the packet holds one whole unit.
        if (codec == kCodecH264) packet.payload = ByteString{1}.Add(unit);
        if (codec == kCodecMpeg4 && &unit == &units.front()) packet.payload = ByteString(2).Add(unit);
        MarkEnciphered(encryption, &packet);
      }
      add_packet(packet);
    }
    if (number < second_video.size()) piece.Add(writers::WritePes(0xE1, second_video[number].data, {.pts = time}));
    if (!private_frames_first) add_private_frames();
    if (format == kTransport) piece.Add(std::span(transport.Bytes()).subspan(described ? 0 : tables));
    if (format != kRtp) pieces.push_back(piece);
    ++number;
  }
  return pieces;
}

ByteString Camera::File() const {
  ByteString file = Header();
  for (const ByteString& piece : Pieces()) file.Add(piece);
  return file;
}

bool Camera::Open(const Player& player, unsigned mode) const {
  const ByteString header = Header();
  return Zelvo_SetStreamOpenMode(player.Port(), mode) &&
         Zelvo_OpenStream(player.Port(), header.data(), static_cast<unsigned>(header.size()), 1 << 20);
}

bool Camera::Push(const Player& player) const {
  for (const ByteString& piece : Pieces()) {
    if (!Zelvo_InputData(player.Port(), piece.data(), static_cast<unsigned>(piece.size()))) return false;
  }
  return Zelvo_InputData(player.Port(), nullptr, 0xFFFFFFFF);
}
