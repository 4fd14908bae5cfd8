/*
 * Turns a session description into the stream table of an _RTP_SESSION_IF_ record. sdp_parse()
 * walks the text line by line and hands media and attribute lines to a SessionParser, which claims
 * streams in the record and fills in payload type, codec, clock rate, SSRC and decoder
 * configuration. The fmtp lines are collected on the way and read last, by ReadFormats(). Until
 * then the parser holds views into the text and pointers into the record, so both must stay in
 * place for the whole run. ParseSessionText() puts a terminated copy in front of this for text
 * that has no zero at its end.
 */
#include "src/ManageModule/SdpParser.h"

#include <algorithm>
#include <array>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "common/MediaTypes.h"
#include "common/SessionText.h"

namespace {

using namespace zelvo::sdp;

constexpr uint32_t kMaxSessionText = 64 * 1024;
constexpr size_t kMaxLine = 16383;
constexpr size_t kMaxName = 255;
constexpr size_t kMaxParameterSet = 1023;
constexpr uint8_t kStartCode[] = {0, 0, 0, 1};
// Each kind refers to the one before, whatever their order in the text.
constexpr std::string_view kHevcSets[] = {"sprop-vps", "sprop-sps", "sprop-pps"};

class SessionParser {
 public:
  explicit SessionParser(_RTP_SESSION_IF_* session) : session_(*session) {}

  void Media(std::string_view line) {
    const std::string_view media = get_word_until_chars(line, 63, kBlanks);
    const bool video = media == "video";
    // Other media claim no stream. Their rtpmap and fmtp lines then come to nothing, unless a
    // stream claimed earlier has the same payload type.
    if (!video && media != "audio") return;
    // Video may come as two streams, the second of which the media line describes.
    const uint32_t taken = video ? 2 : 1;
    // A video line needs both slots: with one left it is dropped whole rather than half entered.
    if (session_.stream_count + taken > std::size(session_.stream)) return;
    for (uint32_t i = 0; i < taken; ++i) session_.stream[session_.stream_count++].kind = video;

    get_word_until_chars(line, 63, kBlanks);  // port
    get_word_until_chars(line, 63, kBlanks);  // protocol
    // The last slot claimed is the one described. After a first video line streams 0 and 1 exist,
    // and payload type and codec go into stream 1, while stream 0 has just its kind.
    _RTP_SESSION_STREAM_& stream = session_.stream[session_.stream_count - 1];
    stream.payload_type = Number(get_word_until_chars(line, 63, kBlanks));
    // These static payload types fix codec and clock by their number alone, so they work without
    // an rtpmap line. Any other number leaves the codec to RtpMap().
    switch (stream.payload_type) {
      case 0:
        stream.codec = kCodecG711U;
        stream.clock_rate = 8000;
        break;
      case 8:
        stream.codec = kCodecG711A;
        stream.clock_rate = 8000;
        break;
      case 14:
        stream.codec = kCodecMpegAudio;
        stream.clock_rate = 90000;
        break;
      case 26:
        stream.codec = kCodecMjpeg;
        stream.clock_rate = 90000;
        break;
      case 32:
        stream.codec = kCodecMpeg2;
        stream.clock_rate = 90000;
        break;
    }
  }

  void Attribute(std::string_view line) {
    if (SkipPrefix(line, "rtpmap:")) {
      RtpMap(line);
    } else if (SkipPrefix(line, "fmtp:")) {
      // StreamOfPayload() takes the payload number off the line, so the view that is stored starts
      // behind it.
      if (_RTP_SESSION_STREAM_* const stream = StreamOfPayload(line)) formats_.emplace_back(stream, line);
    } else if (SkipPrefix(line, "ssrc:")) {
      const uint32_t ssrc = Number(get_word_until_chars(line, 8, kBlanks), 16);
      const auto streams = Streams();
      // Each ssrc line fills the first video stream whose SSRC is still 0: the first line goes to
      // stream 0 of a video pair, the next to stream 1. When none is left, the value is dropped.
      const auto stream = std::find_if(streams.begin(), streams.end(),
                                       [](const _RTP_SESSION_STREAM_& s) { return s.kind == 1 && s.ssrc == 0; });
      if (stream != streams.end()) stream->ssrc = ssrc;
    } else if (SkipPrefix(line, "v_ssrc:string")) {
      VideoSsrc(line);
    } else if (SkipPrefix(line, "camera_mark:int")) {
      const uint32_t mark = Number(get_word_until_chars(line, 63, kBlanks));
      // Reaches the streams claimed so far; a media line further down adds streams without the
      // mark.
      for (_RTP_SESSION_STREAM_& stream : Streams()) stream.camera_mark = mark;
    }
  }

  // What they mean depends on the codec, which may be named behind them.
  void ReadFormats() {
    // Goes in text order. For one stream, a later "config" replaces an earlier one, while
    // parameter sets of several lines add up.
    for (const auto& [stream, line] : formats_) FormatParameters(stream, line);
  }

 private:
  std::span<_RTP_SESSION_STREAM_> Streams() { return {session_.stream, session_.stream_count}; }

  // The last one: attributes stand behind their media line, and another media may have the same type.
  _RTP_SESSION_STREAM_* StreamOfPayload(std::string_view& line) {
    const uint32_t payload_type = Number(get_word_until_chars(line, 63, kBlanks));
    const auto streams = Streams();
    const auto stream = std::find_if(streams.rbegin(), streams.rend(),
                                     [=](const _RTP_SESSION_STREAM_& s) { return s.payload_type == payload_type; });
    return stream == streams.rend() ? nullptr : &*stream;
  }

  void RtpMap(std::string_view line) {
    _RTP_SESSION_STREAM_* const stream = StreamOfPayload(line);
    if (!stream) return;
    const std::string_view name = get_word_until_chars(line, kMaxName, "/ \t");
    // A name can set the codec of dynamic payload types only; a static type keeps what Media()
    // chose. An unlisted name leaves the codec as it is.
    if (stream->payload_type >= kFirstDynamicPayload) {
      if (name == "H264") stream->codec = kCodecH264;
      if (name == "H265") stream->codec = kCodecHevc;
      if (name == "MP4V-ES") stream->codec = kCodecMpeg4;
      if (name == "mpeg4-generic" || name == "MPEG4-GENERIC") stream->codec = kCodecAac;
    }
    // The clock rate is taken for static types as well: "H264/90000" gives 90000, and a name
    // without a slash leaves the old value.
    if (SkipPrefix(line, "/")) stream->clock_rate = Number(get_word_until_chars(line, 63, "/ \t"));
  }

  static void FormatParameters(_RTP_SESSION_STREAM_* stream, std::string_view line) {
    // HEVC values wait here until the line is read, so that they are appended in the order of
    // kHevcSets. If a key is repeated, its last value counts.
    std::string_view hevc_sets[std::size(kHevcSets)];
    for (bool usable = true; usable && !line.empty(); SkipPrefix(line, ";")) {
      SkipBlanks(line);
      SkipPrefix(line, "/");
      const std::string_view key = get_word_until_chars(line, kMaxName, "=;");
      // A parameter without a value is passed over; continue still runs the loop's step, which
      // takes the semicolon.
      if (!SkipPrefix(line, "=")) continue;
      SkipBlanks(line);
      SkipPrefix(line, "/");
      const std::string_view value = get_word_until_chars(line, kMaxLine, ";");
      if (stream->codec == kCodecH264 && key == "sprop-parameter-sets") {
        usable = AddParameterSets(value, stream);
      } else if (stream->codec == kCodecHevc) {
        // An unknown key gives the index 3, one past the table, and is ignored.
        const auto kind = std::ranges::find(kHevcSets, key) - std::begin(kHevcSets);
        if (kind < std::ssize(kHevcSets)) hevc_sets[static_cast<size_t>(kind)] = value;
      } else if ((stream->codec == kCodecMpeg4 || stream->codec == kCodecAac) && key == "config") {
        const std::vector<uint8_t> config = hex_to_data(value);
        // A configuration that is too large ends the line and leaves the earlier one in place,
        // since the length is set back only after this check.
        usable = config.size() <= sizeof(stream->config);
        if (!usable) continue;
        stream->config_length = 0;
        Append(config, stream);
      }
    }
    for (const std::string_view sets : hevc_sets) AddParameterSets(sets, stream);
  }

  // Writes each comma-separated Base64 set behind a four-byte start code, so a set of 20 bytes
  // takes 24. Returns false at the first set that doesn't fit; those written before it stay.
  static bool AddParameterSets(std::string_view sets, _RTP_SESSION_STREAM_* stream) {
    while (!sets.empty()) {
      const std::vector<uint8_t> set = DecodeBase64(get_word_until_chars(sets, kMaxParameterSet, ","));
      SkipPrefix(sets, ",");
      // An empty piece, as between two commas, must not leave a start code without data.
      if (set.empty()) continue;
      if (stream->config_length + sizeof(kStartCode) + set.size() > sizeof(stream->config)) return false;
      Append(kStartCode, stream);
      Append(set, stream);
    }
    return true;
  }

  // Doesn't check the room: both callers compare with sizeof(stream->config) first.
  static void Append(std::span<const uint8_t> data, _RTP_SESSION_STREAM_* stream) {
    std::copy(data.begin(), data.end(), stream->config + stream->config_length);
    stream->config_length += static_cast<uint32_t>(data.size());
  }

  // "1 0x11223344 2 0x55667788", each number as the bytes lie in the packet.
  void VideoSsrc(std::string_view line) {
    for (int item = 0; item < 2; ++item) {
      const uint32_t index = Number(get_word_until_chars(line, 3, kBlanks), 16);
      // The index has to be 1 or 2 before it selects a stream, and 11 characters are one blank,
      // "0x" and eight digits, which substr(3, 8) relies on.
      if (index < 1 || index > 2 || line.size() < 11) break;
      _RTP_SESSION_STREAM_& stream = session_.stream[index - 1];
      // The text 11223344 is stored as 0x44332211, whereas the plain ssrc attribute stores its
      // number unswapped.
      stream.ssrc = __builtin_bswap32(Number(line.substr(3, 8), 16));
      stream.kind = 1;
      // Takes the 11 characters and the blank behind them, which the last item doesn't have.
      line.remove_prefix(std::min<size_t>(12, line.size()));
    }
    // Assigned, not added: the items address streams 0 and 1 directly, so the pair counts even
    // without a media line before it, and a later Media() goes on at stream 2.
    session_.stream_count = 2;
  }

  _RTP_SESSION_IF_& session_;
  std::vector<std::pair<_RTP_SESSION_STREAM_*, std::string_view>> formats_;
};

}  // namespace

void sdp_parse(const char* text, int length, _RTP_SESSION_IF_* session) {
  if (!text || !session) return;
  SessionParser parser(session);
  const std::string_view whole = text;
  std::string_view rest = whole;
  // Length limits where a line may begin, not where it ends: one begun before it is read to its
  // end. Zero or less reads nothing.
  while (static_cast<int64_t>(whole.size() - rest.size()) < length) {
    SkipBlanks(rest);
    if (rest.empty()) break;
    const char type = rest.front();
    rest.remove_prefix(1);
    SkipPrefix(rest, "=");
    // A carriage return ends the content, but the next line starts behind the newline. What
    // exceeds kMaxLine is therefore skipped, not taken for a new line.
    const std::string_view line = rest.substr(0, std::min(rest.find_first_of("\r\n"), kMaxLine));
    if (type == 'm') parser.Media(line);
    if (type == 'a') parser.Attribute(line);
    const size_t end = rest.find('\n');
    rest.remove_prefix(end == rest.npos ? rest.size() : end + 1);
  }
  parser.ReadFormats();
}

bool ParseSessionText(const void* text, uint32_t length, _RTP_SESSION_IF_* session) {
  if (!text || length == 0 || length > kMaxSessionText) return false;
  // The copy supplies the terminating zero that sdp_parse() measures by. A zero inside the text
  // ends the reading there.
  const std::string copy(static_cast<const char*>(text), length);
  sdp_parse(copy.c_str(), static_cast<int>(length), session);
  return true;
}
