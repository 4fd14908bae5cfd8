/*
 * Splits a buffer of length-prefixed RTP packets into payloads and hands them to a callback or
 * back to the caller. For each packet vek_rtp_parse_stream calls vek_rtp_parse_packet, which reads
 * the header, finds the track and passes the payload to its depacketiser. Every payload first
 * waits in the context's single output slot; the next one, or the end of the packet, flushes it,
 * so that the marker goes only with the last. The context, its tracks and the JPEG buffer lie one
 * behind another in memory that the caller owns.
 */
#include "demux/rtp_demux/RTPDemux.h"

#include <algorithm>
#include <new>
#include <type_traits>
#include <utility>

#include "common/ByteReader.h"
#include "demux/payload/PrivateFrames.h"
#include "demux/rtp_demux/Context.h"

namespace zelvo::rtp {

namespace {

constexpr uint32_t kFixedHeader = 12;

bool IsVideo(uint32_t codec) {
  switch (codec) {
    case kRtpH264:
    case kRtpH265:
    case kRtpMpeg4:
    case kRtpMpeg2:
    case kRtpJpeg:
    case kRtpSvac:
      return true;
    default:
      return false;
  }
}

void vek_rtp_process_private_payload(Context& context, uint32_t profile, Bytes data) {
  constexpr uint32_t kPrivateTrack = 2;
  // The slot holds one payload, so the waiting one must go out before it is overwritten.
  vek_rtp_flush_output(context, false);
  context.output = {.track = kPrivateTrack,
                    .codec = profile,
                    .time_stamp = context.time_stamp,
                    .unit_header = {},
                    .data = data.data(),
                    .length = static_cast<uint32_t>(data.size()),
                    .is_private = true,
                    .start = true,
                    .end = true,
                    .marker = false,
                    .encryption = 0,
                    .ssrc = context.ssrc,
                    .maker = nullptr};
  // The part lives in the context because the output only points to it. Private data belongs to no
  // track, hence the null.
  context.maker_part = {&context.maker.device, nullptr};
  if (context.maker.present) context.output.maker = &context.maker_part;
  context.has_output = true;
}

// What isn't a descriptor at the end of an area is private data of the area's profile.
void vek_rtp_parse_descriptors(Context& context, uint32_t profile, Bytes area) {
  constexpr uint8_t kFirstTag = 0x40;
  constexpr uint8_t kLastTag = 0x45;
  constexpr size_t kLeastData = 12;
  Track* const video = FindTrack(context, true);
  Track* const audio = FindTrack(context, false);
  while (area.size() >= 2) {
    if (area[0] < kFirstTag || area[0] > kLastTag) {
      // Fewer than 12 bytes left over are dropped. The descriptors before them have been read by
      // then, so the private data goes out with their maker information.
      if (area.size() >= kLeastData) vek_rtp_process_private_payload(context, profile, area);
      return;
    }
    // The second byte counts what follows it: 42 04 begins a descriptor of 6 bytes. The size is
    // therefore at least 2, and the loop always moves on.
    const size_t size = area[1] + 2u;
    if (size > area.size()) return;
    ReadMakerDescriptor(area.first(size), &context.maker, video ? &video->info : nullptr,
                        audio ? &audio->info : nullptr);
    area = area.subspan(size);
  }
}

Track* MatchTrack(Context& context, uint32_t payload_type, Bytes payload) {
  const uint32_t usual_type = payload_type == 103 ? 102 : payload_type;  // some senders number G.726 so
  Track* announced = nullptr;
  Track* usual = nullptr;
  for (Track& track : context.tracks) {
    // A track with an ssrc of 0 takes packets from any source.
    if (context.by_ssrc && track.ssrc != 0 && track.ssrc != context.ssrc) continue;
    if (track.announced_type == payload_type) {
      // Sound and video that go to ports of their own may have the same type.
      if (!announced || (track.codec == kRtpAac && HoldsAacFrames(payload))) announced = &track;
    } else if (!usual && track.payload_type == usual_type) {
      usual = &track;
    }
  }
  // A type that was announced goes before the usual number, wherever the two tracks stand in the
  // list.
  return announced ? announced : usual;
}

Parsed vek_rtp_parse_packet(Context& context, Bytes packet) {
  // The two top bits are the RTP version, which has to be 2.
  if (packet.size() < kFixedHeader || packet[0] >> 6 != 2) return Parsed::kDamaged;
  ByteReader in(packet);
  const uint8_t first = in.U8();
  const uint8_t second = in.U8();
  const uint16_t sequence = in.U16Be();
  context.time_stamp = in.U32Be();
  context.ssrc = in.U32Be();
  context.marker = second & 0x80;
  context.encryption = 0;
  const uint32_t payload_type = second & 0x7F;

  const uint32_t sources = (first & 15) * 4u;
  const uint32_t padding = first & 0x20 ? packet.back() : 0;
  if (sources + padding > in.Left()) return Parsed::kDamaged;
  // Of a packet of 100 bytes with one source and 4 bytes of padding, 88 are left behind the fixed
  // header. The rest then begins at 16 and has 88 - 4 - 4 = 80 bytes.
  Bytes rest = packet.subspan(kFixedHeader + sources, in.Left() - sources - padding);

  if (first & 0x10) {
    ByteReader extension(rest);
    const uint32_t profile = extension.U16Be();
    // The length counts 32-bit words and leaves out the extension's own 4-byte header, which is
    // why 4 is added when cutting.
    const uint32_t length = extension.U16Be() * 4u;
    if (!extension.Ok() || length > extension.Left()) return Parsed::kDamaged;
    const Bytes data = rest.subspan(4, length);
    rest = rest.subspan(4 + length);
    if (payload_type == kRtpPrivate) {
      const bool described = profile == 1 || profile == 2;
      // Private data travels in the extension alone. With anything behind it, or with an unknown
      // profile, the packet goes on to the tracks like any other.
      if (rest.empty() && (described || IsPrivateKind(profile))) {
        if (described) {
          vek_rtp_parse_descriptors(context, profile, data);
        } else {
          vek_rtp_process_private_payload(context, profile, data);
        }
        return Parsed::kGood;
      }
    } else if (profile == 0x4000 && data.size() > 5 && data[0] == 0x80) {
      context.encryption = data[5] >> 4;
    }
  }

  Track* const track = MatchTrack(context, payload_type, rest);
  if (!track) return Parsed::kGood;
  // The cast lets 65535 be followed by 0. Tracks start with 0, so a first video packet with any
  // number but 1 counts as a loss.
  if (sequence == static_cast<uint16_t>(track->last_sequence + 1)) {
    context.lost = false;
  } else if (IsVideo(track->codec)) {
    // A gap in sound leaves the flag as it was. The flag is shared by all tracks, so the next
    // packet in sequence on any of them clears it.
    context.lost = true;
  }
  track->last_sequence = sequence;
  return rest.empty() ? Parsed::kGood : vek_rtp_process_payload(context, *track, rest);
}

// The most that a recorder puts into a packet is a private payload with the longest extension.
constexpr uint32_t kMaxPacket = 300000;

uint32_t vek_rtp_parse_stream(Context& context, RTP_DEMUX_PROCESS_PARAM* param) {
  Bytes data(param->data, param->length);
  // Result 1 covers both a damaged packet and one whose end hasn't arrived yet. In the second case
  // remaining includes its length field, so the caller can put more data behind it and call again.
  uint32_t result = 0;
  while (data.size() >= sizeof(uint32_t)) {
    ByteReader in(data);
    const uint32_t length = in.U32Le();
    if (length > in.Left()) {
      // A damaged length would be waited for until the stream's buffer is full.
      if (length > kMaxPacket) data = {};
      result = 1;
      break;
    }
    context.has_output = false;
    // Cleared only now, not right after the flush, because param->output may still have pointed
    // here between two calls. The cleared length tells the SVAC depacketiser that a new frame
    // begins.
    if (context.output.marker) context.output = {};
    if (vek_rtp_parse_packet(context, data.subspan(sizeof length, length)) == Parsed::kDamaged) result = 1;
    vek_rtp_flush_output(context, true);
    data = data.subspan(sizeof length + length);
    // With a callback the loop goes through all complete packets. Without one it stops after each
    // packet, and remaining says where the caller has to go on.
    if (context.callback) continue;
    if (context.has_output) param->output = &context.output;
    break;
  }
  param->remaining = static_cast<uint32_t>(data.size());
  return context.lost ? 1 : result;
}

}  // namespace

// Gives the first track of the kind, or null. Those with codec 0 are passed over, or they could be
// taken for sound.
Track* FindTrack(Context& context, bool video) {
  const auto found = std::find_if(context.tracks.begin(), context.tracks.end(), [=](const Track& track) {
    return track.codec != 0 && IsVideo(track.codec) == video;
  });
  return found == context.tracks.end() ? nullptr : &*found;
}

void vek_rtp_output_payload(Context& context, Track& track, Bytes data, Unit unit) {
  vek_rtp_flush_output(context, false);
  // The track's number comes from its address, so it has to be an element of context.tracks. The
  // data isn't copied and is valid only as long as the buffer it lies in.
  context.output = {.track = static_cast<uint32_t>(&track - context.tracks.data()),
                    .codec = track.codec,
                    .time_stamp = context.time_stamp,
                    .unit_header = unit.header,
                    .data = data.data(),
                    .length = static_cast<uint32_t>(data.size()),
                    .is_private = false,
                    .start = unit.start,
                    .end = unit.end,
                    .marker = false,
                    .encryption = context.encryption,
                    .ssrc = context.ssrc,
                    .maker = nullptr};
  context.maker_part = {&context.maker.device, &track.info};
  if (context.maker.present) context.output.maker = &context.maker_part;
  context.has_output = true;
}

void vek_rtp_flush_output(Context& context, bool last) {
  // has_output stays set after the flush, as vek_rtp_parse_stream still asks for it. A second call
  // without a new payload would hand the same one out again.
  if (!context.has_output) return;
  context.output.marker = last && context.marker;
  if (context.callback) context.callback(&context.output, context.user);
}

}  // namespace zelvo::rtp

using zelvo::rtp::Context;
using zelvo::rtp::Track;
// No destructor is ever run, as the caller simply takes its memory back.
static_assert(std::is_trivially_destructible_v<Context> && std::is_trivially_destructible_v<Track>);
// Tracks begin directly behind the context without padding, which these conditions make possible.
static_assert(alignof(Track) <= alignof(Context) && sizeof(Context) % alignof(Track) == 0);

namespace {

constexpr uint32_t kNull = 0x80000000;
constexpr uint32_t kParameter = 0x80000001;

bool HasJpeg(const RTP_DEMUX_PARAM& param) {
  return std::any_of(param.track, param.track + param.track_count,
                     [](const RTP_TRACK_PARAM& track) { return track.codec == kRtpJpeg; });
}

size_t MemorySize(const RTP_DEMUX_PARAM& param) {
  // Has to agree with the layout in RTPDemux_Create: context, tracks, then the JPEG buffer if any
  // track needs it.
  return sizeof(Context) + param.track_count * sizeof(Track) + (HasJpeg(param) ? zelvo::rtp::kJpegSize : 0);
}

}  // namespace

uint32_t RTPDemux_GetSDKVerision() {
  return 0x5E651101;
}

// The tracks and their codecs must be filled in before this call, since a JPEG track adds 65536
// bytes.
uint32_t RTPDemux_GetMemSize(RTP_DEMUX_PARAM* param) {
  if (!param || param->track_count > kRtpMaxTracks) return kParameter;
  param->memory_size = static_cast<uint32_t>(MemorySize(*param));
  return 0;
}

uint32_t RTPDemux_Create(const RTP_DEMUX_PARAM* param, void** handle) {
  if (!param || !handle || !param->memory || param->track_count > kRtpMaxTracks ||
      param->memory_size < MemorySize(*param)) {
    return kParameter;
  }
  auto* at = static_cast<uint8_t*>(param->memory);
  // Built in the caller's memory, which has to be aligned for a Context and must outlive the
  // handle.
  auto* const context = new (at) Context{};
  at += sizeof(Context);
  auto* const first = reinterpret_cast<Track*>(at);
  for (uint32_t i = 0; i < param->track_count; ++i, at += sizeof(Track)) {
    const RTP_TRACK_PARAM& from = param->track[i];
    auto* const track = new (at) Track{};
    track->codec = from.codec;
    track->payload_type = from.payload_type;
    track->announced_type = from.announced_type;
    track->reserved = from.reserved;
    track->ssrc = from.ssrc;
  }
  context->tracks = {first, param->track_count};
  context->by_ssrc = param->match_mode == 1;
  context->callback = param->callback;
  context->user = param->user;
  // After the loop, at points just past the last track, where the JPEG buffer begins.
  if (HasJpeg(*param)) context->jpeg = at;
  *handle = context;
  return 0;
}

uint32_t RTPDemux_Process(RTP_DEMUX_PROCESS_PARAM* param, void* handle) {
  if (!param || !handle) return kNull;
  if (!param->data) return kParameter;
  // Cleared first, so that it stays null when the call yields no payload or a callback has taken
  // them.
  param->output = nullptr;
  return zelvo::rtp::vek_rtp_parse_stream(*static_cast<Context*>(handle), param);
}
