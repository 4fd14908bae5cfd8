/*
 * Reads a session description line by line and fills a fixed record of up to two tracks. A media
 * line opens a track with its payload type, and later attribute lines find their track by that
 * number, so they have no effect ahead of it. An encoding line must also precede the parameters of
 * a dynamic type, because the codec decides how these are read. Decoder configuration is gathered
 * in the track's own buffer, with its length as the write position.
 */
#include "Media_Inspect/SdpParser.h"

#include <algorithm>
#include <span>

#include "common/MediaTypes.h"
#include "common/SessionText.h"
#include "demux/payload/VideoCodecInfo.h"

namespace {

using namespace zelvo::sdp;
using Track = RTP_TRACK_DESCRIPTION;

constexpr size_t kWord = 63;
constexpr size_t kName = 255;
constexpr size_t kLine = 16383;
constexpr uint32_t kFirstDynamicPayload = 96;
constexpr uint8_t kStartCode[] = {0, 0, 0, 1};

// Payload types with a fixed meaning, which need no encoding line.
struct StaticPayload {
  uint32_t type, codec, clock_rate;
};
constexpr StaticPayload kStaticPayloads[] = {
    {0, kCodecG711U, 8000}, {8, kCodecG711A, 8000}, {14, kCodecMpegAudio, 90000}, {26, kCodecMjpeg, 90000}};

void TakeMedia(std::string_view line, _RTP_SESSION_INFO_& session) {
  const std::string_view media = get_word_until_chars(line, kWord, kBlanks);
  const bool is_video = media == "video";
  // Further tracks are dropped once both places are taken, and so are media other than video and
  // audio.
  if ((!is_video && media != "audio") || session.track_count == std::size(session.track)) return;
  Track& track = session.track[session.track_count++];
  track.kind = is_video;
  get_word_until_chars(line, kWord, kBlanks);  // port
  get_word_until_chars(line, kWord, kBlanks);  // protocol
  // Of several payload types in a line the first is kept. "video 0 RTP/AVP 96" gives 96, which
  // isn't in the table, so the codec waits for the encoding line.
  track.payload_type = Number(get_word_until_chars(line, kWord, kBlanks));
  const auto* known = std::ranges::find(kStaticPayloads, track.payload_type, &StaticPayload::type);
  if (known == std::end(kStaticPayloads)) return;
  track.codec = known->codec;
  track.clock_rate = known->clock_rate;
}

// Takes the payload type off the line, so the caller goes on behind it. Null when no track has it,
// the first track when both do.
Track* TrackOf(std::string_view& line, _RTP_SESSION_INFO_& session) {
  const std::span<Track> tracks(session.track, std::min<size_t>(session.track_count, std::size(session.track)));
  const auto track =
      std::ranges::find(tracks, Number(get_word_until_chars(line, kWord, kBlanks)), &Track::payload_type);
  return track == tracks.end() ? nullptr : &*track;
}

void TakeEncoding(std::string_view line, Track& track) {
  SkipBlanks(line);
  SkipPrefix(line, "/");
  const std::string_view name = get_word_until_chars(line, kName, "/ ");
  // A static type keeps the codec of the table whatever name is given, but its clock rate can
  // still be replaced.
  if (track.payload_type >= kFirstDynamicPayload) {
    if (name == "H264") track.codec = kCodecH264;
    if (name == "MP4V-ES") track.codec = kCodecMpeg4;
  }
  if (SkipPrefix(line, "/")) track.clock_rate = Number(get_word_until_chars(line, kWord, "/"));
}

// Checks no room itself. Callers must have made sure that data fits behind config_length.
void Append(std::span<const uint8_t> data, Track& track) {
  std::ranges::copy(data, track.config + track.config_length);
  track.config_length += static_cast<uint32_t>(data.size());
}

// False when there is no room for them all.
bool AddParameterSets(std::string_view sets, Track& track) {
  while (!sets.empty()) {
    const auto set = DecodeBase64(get_word_until_chars(sets, kLine, ","));
    SkipPrefix(sets, ",");
    // An empty set would also leave no first byte to read the type from.
    if (set.empty()) continue;
    const auto length = static_cast<uint32_t>(sizeof(kStartCode) + set.size());
    // Compared with the room left, start code included. A set of 20 bytes takes 24, and one that
    // doesn't fit is not written in part.
    if (length > sizeof(track.config) - track.config_length) return false;
    const uint8_t* start = track.config + track.config_length;
    Append(kStartCode, track);
    Append(set, track);
    // The low five bits are the NAL unit type: 0x67 gives 7, a sequence parameter set, and 0x68
    // gives 8, a picture parameter set.
    const uint32_t type = set[0] & 31;
    if (type == 8) track.pps_length = length;
    if (type != 7) continue;
    track.sps_length = length;
    const VIDEO_CODEC_INFO info = ReadVideoInfo(kCodecH264, {start, length});
    track.width = info.width;
    track.height = info.height;
  }
  return true;
}

void TakeParameters(std::string_view line, Track& track) {
  // The step skips the semicolon after a continue as well, so a key without a value doesn't hold
  // up the rest.
  for (; !line.empty(); SkipPrefix(line, ";")) {
    SkipBlanks(line);
    SkipPrefix(line, "/");
    const std::string_view key = get_word_until_chars(line, kName, "=;");
    if (!SkipPrefix(line, "=")) continue;
    const std::string_view value = get_word_until_chars(line, kLine, ";");
    if (track.codec == kCodecH264 && key == "sprop-parameter-sets" && !AddParameterSets(value, track)) return;
    if (track.codec != kCodecMpeg4 || key != "config") continue;
    const auto config = hex_to_data(value);
    if (config.size() > sizeof(track.config)) return;
    // An MPEG-4 configuration replaces what was there, while H.264 sets are added behind each
    // other.
    track.config_length = 0;
    Append(config, track);
  }
}

}  // namespace

void sdp_parse(const char* text, uint32_t length, _RTP_SESSION_INFO_* session) {
  if (!text || !session) return;
  std::string_view rest(text, length);
  // A zero byte ends the text even when length goes further.
  rest = rest.substr(0, rest.find('\0'));
  for (SkipBlanks(rest); !rest.empty(); SkipBlanks(rest)) {
    const char type = rest.front();
    rest.remove_prefix(1);
    SkipPrefix(rest, "=");
    std::string_view line = rest.substr(0, std::min(rest.find_first_of("\r\n"), kLine));
    // Goes to the line feed itself, so what a line has beyond kLine is dropped and not taken for a
    // new line.
    rest.remove_prefix(std::min(rest.find('\n'), rest.size()));
    if (type == 'm') TakeMedia(line, *session);
    if (type != 'a') continue;
    const bool is_encoding = SkipPrefix(line, "rtpmap:");
    if (!is_encoding && !SkipPrefix(line, "fmtp:")) continue;
    Track* track = TrackOf(line, *session);
    if (track) is_encoding ? TakeEncoding(line, *track) : TakeParameters(line, *track);
  }
}
