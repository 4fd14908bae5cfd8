/*
 * Builds the recordings and streams that the run plays, and picks, cuts and opens them at random.
 * Gather makes the list once, from test files, from clips and from streams that Record and Session
 * assemble in memory; AllMaterial then hands out the same list each time. A caller takes one entry
 * with PickMaterial, opens a port for it with OpenStream and gets the data to push from Pieces. An
 * entry's header, session text and flags travel with its bytes, and its expected pictures are what
 * Recognise compares against.
 */
#include "tests/endurance/Material.h"

#include <Zelvoctl.h>

#include <algorithm>
#include <string_view>
#include <utility>

#include "common/ByteReader.h"
#include "tests/endurance/Watchdog.h"
#include "tests/player/Camera.h"
#include "tests/player/Clips.h"
#include "tests/player/Recording.h"
#include "tests/writers/ElementaryStream.h"
#include "tests/writers/MpegSystems.h"
#include "tests/writers/OwnFormat.h"

const uint8_t kKey[16] = {0x00, 0x11, 0x22, 0x33, 0x44, 0x55, 0x66, 0x00,
                          0x88, 0x99, 0xAA, 0xBB, 0xCC, 0xDD, 0xEE, 0xFF};

namespace {

using writers::ByteString;

enum Format : uint16_t { kOwn = 1, kProgram = 2, kTransport = 3, kRtp = 4, kMp4 = 5 };
enum Codec : uint16_t { kAac = 0x2001, kAlaw = 0x7111 };

ByteString Read(const std::string& name) {
  return writers::ReadFile(TEST_DATA_DIR "/" + name);
}

// The video codec is H.264 unless the caller names another.
ByteString Header(Format format, uint16_t sound, uint16_t video = kCodecH264) {
  return writers::WriteMediaHeader({.system_format = format, .video_codec = video, .audio_codec = sound});
}

// What a camera found in a picture: a target, under one kind of record after another.
ByteString Analysis(uint32_t picture) {
  // Sixteen kinds taken in turn, so picture 16 has the same kind as picture 0. Among them are the
  // eight types that RegisterSomeCallbacks asks for; without those records the callback for
  // additional data would have less to report.
  constexpr uint16_t kKinds[] = {4, 3, 5, 6, 7, 8, 9, 11, 12, 13, 14, 16, 17, 0x101, 0x103, 0x801};
  ByteString out;
  out.Big(kKinds[picture % std::size(kKinds)], 2).Big(6, 2).Big(1, 2).Fill(0, 6).Big(1, 2).Big(7, 4).Big(1, 1);
  return out.Big(0x4000, 2).Big(0x4000, 2).Big(0x8000, 2).Big(0x8000, 2).Fill(0, 1);
}

// The enciphered file must hold frames of the same lengths as the clear one, because Record finds
// the frame borders in the clear file and cuts the other at the same places.
struct Recorder {
  Format format;
  const char* enciphered = nullptr;  // the same frames in ten rounds
  uint32_t rate = 25;                // from 55 on several threads decode
  bool smart = false;
  bool wide = false;  // as frame doubling wants it
};

// Small pictures with sound and analysis data, as a recorder writes them.
Material Record(const std::string& name, const Recorder& recorder) {
  // Ticks of a 90 kHz clock: 3600 a frame at 25 a second, 1500 at 60.
  writers::MakerInfo info{.frame_ticks = 90000 / recorder.rate, .smart = recorder.smart};
  if (recorder.wide) info.width = 368, info.height = 256;
  const std::string clear = recorder.wide ? "endurance/wide.264" : "demux/h264.264";
  // The order is that of payloads further down: video, sound, analysis. The loop there pairs the
  // two by index.
  const std::vector<writers::MapEntry> streams = {{0x1B, 0xE0, 0x101, writers::VideoDescriptor(info)},
                                                  {0x90, 0xC0, 0x102, writers::AudioDescriptor(info)},
                                                  {0xBD, 0xBD, 0x103, {}}};
  writers::TransportStreamWriter transport(writers::DeviceDescriptors(info), streams);
  const ByteString header = Header(recorder.format, kAlaw);
  const ByteString video = Read(recorder.enciphered ? recorder.enciphered : clear);
  const uint32_t cipher = recorder.enciphered ? 2 : 0;
  // One byte a sample at 8000 a second: 320 bytes a frame at 25 a second. At 60 the division drops
  // the remainder and leaves 133.
  const ByteString sound(8000 / recorder.rate, 0x55);
  ByteString out = header;
  // Walks through the bytes that are written, clear or enciphered, while the loop reads frame
  // types and lengths from the clear file. Both must move on by the same amount, or each later
  // picture would be cut in the wrong place.
  auto next = video.begin();
  uint32_t number = 0;
  for (const auto& frame : writers::ReadElementaryStream(TEST_DATA_DIR "/" + clear)) {
    const ByteString picture(next, next + std::ssize(frame.data));
    next += std::ssize(frame.data);
    const bool is_key = frame.type == 'I';
    if (recorder.format == kOwn) {
      // The time counts in 64ths of a second, rounded down: frame 10 at 25 a second gets 25, frame
      // 25 gets 64.
      const auto add = [&](uint32_t type, const writers::OwnBlock& block) {
        out.Add(writers::WriteOwnGroup({.number = number,
                                        .time = number * 64 / recorder.rate,
                                        .type = type,
                                        .blocks = {block},
                                        .frame_rate = recorder.rate,
                                        .device_time = writers::PackTime({2024, 2, 28, 23, 59, 59})}));
      };
      // Video and sound go into separate groups that share number and time. Only the video block
      // carries the cipher.
      add(is_key ? 0x1001 : 0x1003, {is_key ? uint16_t{0x1003} : uint16_t{0x1004}, picture, cipher});
      add(0x1003, {0x1001, sound});
    } else {
      // Starts at one second, so frame 25 at 25 a second has the time 180000.
      const uint64_t time = 90000 + number * info.frame_ticks;
      out.Add(writers::WritePack(time, number));
      // Repeated before each key picture, so that a reader that starts at one finds out first
      // which streams there are.
      if (is_key) out.Add(writers::WriteProgramMap(writers::DeviceDescriptors(info), streams));
      const ByteString payloads[] = {picture, sound, Analysis(number)};
      for (size_t i = 0; i < streams.size(); ++i) {
        // Only the video, stream 0, is marked as scrambled; sound and analysis stay clear. The
        // same packet goes into both the program stream and the transport writer.
        const ByteString pes = writers::WritePes(streams[i].stream_id, payloads[i],
                                                 {.pts = time, .scrambling = i == 0 ? cipher : 0, .frame_end = true});
        out.Add(pes);
        transport.Pes(streams[i].pid, pes);
      }
    }
    ++number;
  }
  // The program stream gathered so far is thrown away here, and the packets of the transport
  // writer follow a fresh copy of the header.
  if (recorder.format == kTransport) out = ByteString(header).Add(transport.Bytes());
  // Has no expected pictures, so this material adds nothing to what Recognise knows.
  if (recorder.wide) return {.name = name, .bytes = out, .header = header, .is_large = true};
  return {.name = name, .bytes = out, .header = header, .pictures = ExpectedPictures("h264"), .has_extras = true};
}

// media: the lines of the session text for video and for sound.
Material Session(const std::string& video, uint16_t codec, const std::string& sound, uint16_t sound_codec,
                 const std::string& media) {
  const std::string text = "v=0\r\no=- 0 0 IN IP4 127.0.0.1\r\ns=No Name\r\nc=IN IP4 127.0.0.1\r\nt=0 0\r\n" + media;
  Material material{video + " " + sound, {}, Header(kRtp, sound_codec, codec), {text.begin(), text.end()}};
  material.codec = codec;
  const std::vector<ByteString> tracks[] = {PacketsOf(Read(video)), PacketsOf(Read(sound))};
  // Takes one packet of each track in turn, and the longer track runs on alone: three of video and
  // two of sound give video, sound, video, sound, video. Each packet follows its length in four
  // little-endian bytes, which keeps the borders inside one string of bytes.
  for (size_t i = 0; i < std::max(tracks[0].size(), tracks[1].size()); ++i) {
    for (const auto& track : tracks) {
      if (i < track.size()) material.bytes.Little(track[i].size(), 4).Add(track[i]);
    }
  }
  // The other sessions keep an empty list, and their pictures count only if another material
  // expects the same ones.
  if (video == "demux/h264.rtp") material.pictures = ExpectedPictures("h264");
  return material;
}

void AddClip(const Clip& clip, bool is_large, std::vector<Material>& all) {
  // The reference points into the vector and holds only until the next entry is added, so callers
  // use it at once. Without a header of its own, an entry takes the first kMediaHeaderSize bytes,
  // and the data must be at least that long.
  const auto add = [&](const char* container, const ByteString& bytes, const ByteString& header = {}) -> Material& {
    return all.emplace_back(
        Material{.name = std::string(clip.name) + ", " + container,
                 .bytes = bytes,
                 .header = header.empty() ? ByteString(bytes.begin(), bytes.begin() + kMediaHeaderSize) : header,
                 .pictures = clip.Pictures(),
                 .is_large = is_large,
                 .codec = clip.codec});
  };
  // A transport stream is made for each clip, but where the clip doesn't list that container it is
  // marked as for pushing only.
  const bool is_pushed_only = !(clip.containers & Clip::kTransport);
  if (clip.containers & Clip::kOwn) add("own format", clip.In(Clip::kOwn));
  add("program stream", clip.In(Clip::kProgram));
  add("transport stream", clip.In(Clip::kTransport)).is_pushed_only = is_pushed_only;
  // The private profile is the recorders' alone.
  if (clip.codec != kCodecPrivateH264) {
    add("loose program stream", clip.LooselyIn(Clip::kProgram));
    add("loose transport stream", clip.LooselyIn(Clip::kTransport)).is_pushed_only = is_pushed_only;
  }
  if (clip.containers & Clip::kRtp) {
    // Packets begin with a length, not with a media header, so the header has to come from the
    // camera.
    const Camera camera = Camera::Of(clip.Read(), Camera::kRtp);
    ByteString packets;
    for (const ByteString& packet : camera.Pieces()) packets.Little(packet.size(), 4).Add(packet);
    add("RTP", packets, camera.Header());
  }
}

// As ffmpeg wraps the codecs other than H.264.
void AddForeign(std::vector<Material>& all) {
  const std::pair<const char*, uint16_t> kFiles[] = {{"demux/hevc.ts", kCodecHevc},   {"demux/mpeg2.ts", kCodecMpeg2},
                                                     {"demux/mpeg4.ts", kCodecMpeg4}, {"iso/h265.mp4", kCodecHevc},
                                                     {"iso/mpeg4.mp4", kCodecMpeg4},  {"avi/xvid.avi", kCodecMpeg4}};
  for (const auto& [name, codec] : kFiles) {
    // Only the transport streams get a header made for them; the other files keep an empty one.
    const bool is_transport = std::string_view(name).ends_with(".ts");
    all.push_back({.name = name,
                   .bytes = Read(name),
                   .header = is_transport ? Header(kTransport, kAac, codec) : ByteString(),
                   .codec = codec,
                   .is_pushed_only = is_transport && codec == kCodecHevc});
  }
}

std::vector<Material> Gather() {
  const std::string h264 =
      "m=video 5678 RTP/AVP 96\r\na=rtpmap:96 H264/90000\r\na=fmtp:96 packetization-mode=1; "
      "sprop-parameter-sets=Z2QAC6yyBYnYCIAAAAMAgAAAGQeKFSQ=,aOvApLIs; profile-level-id=64000B\r\n";
  const std::string alaw = "m=audio 5680 RTP/AVP 8\r\nb=AS:64\r\na=rtpmap:8 PCMA/8000/1\r\n";
  const std::string aac =
      "m=audio 5680 RTP/AVP 104\r\na=rtpmap:104 MPEG4-GENERIC/16000/1\r\na=fmtp:104 profile-level-id=1;mode=AAC-hbr;"
      "sizelength=13;indexlength=3;indexdeltalength=3; config=140856E500\r\n";
  std::vector<Material> all = {
      Record("own format", {kOwn}),
      Record("own format, enciphered", {kOwn, "demux/h264own.aes10"}),
      Record("own format, 60 a second", {.format = kOwn, .rate = 60}),
      Record("program stream", {kProgram}),
      Record("program stream, enciphered", {kProgram, "demux/h264.aes10"}),
      Record("program stream, 60 a second", {.format = kProgram, .rate = 60}),
      Record("program stream, smart", {.format = kProgram, .smart = true}),
      Record("wide", {.format = kProgram, .wide = true}),
      Record("transport stream", {kTransport}),
      Session("demux/h264.rtp", kCodecH264, "demux/tone_al.rtp", kAlaw, h264 + alaw),
      Session("demux/h264.rtp", kCodecH264, "demux/tone_aac.rtp", kAac, h264 + aac),
      Session("demux/hevc.rtp", kCodecHevc, "demux/tone_al.rtp", kAlaw,
              "m=video 5678 RTP/AVP 96\r\na=rtpmap:96 H265/90000\r\n" + alaw),
      Session("demux/jpeg.rtp", kCodecMjpeg, "demux/tone_aac.rtp", kAac,
              "m=video 5678 RTP/AVP 26\r\na=rtpmap:26 JPEG/90000\r\n" + aac),
      Session("demux/mpeg4.rtp", kCodecMpeg4, "demux/tone_aac.rtp", kAac,
              "m=video 5678 RTP/AVP 96\r\na=rtpmap:96 MP4V-ES/90000\r\n" + aac),
      Session("demux/mpeg2.rtp", kCodecMpeg2, "demux/tone_al.rtp", kAlaw, "m=video 5678 RTP/AVP 32\r\n" + alaw),
      {"demux/h264.ts", Read("demux/h264.ts"), Header(kTransport, kAac)},
  };
  for (const char* name : {"iso/start.mp4", "iso/fragments.mp4"}) all.push_back({name, Read(name), Header(kMp4, kAac)});
  for (const char* name : {"iso/h264.mp4", "iso/alaw.mov", "avi/h264.avi", "avi/alaw.avi", "avi/gaps.avi"}) {
    all.push_back({name, Read(name)});
  }
  for (const std::string name : {"reordered.own", "reordered.ps", "reordered.ts", "mp2.ts", "open.mp4"}) {
    all.push_back({.name = name, .bytes = ReadRecording(name), .header = HeaderFor(name), .is_large = true});
  }
  // Joins a second recording, header included, to the end of the first. all[3] is the plain
  // program stream from the list above, so an entry put in before it would change what is joined
  // here.
  all.push_back({"two sizes", ReadRecording("plain.ps").Add(all[3].bytes), HeaderFor(".ps"), {}, {}, true});
  AddForeign(all);
  for (const Clip& clip : Clips()) AddClip(clip, false, all);
  AddClip({"../endurance/large.265", kCodecHevc, Clip::kProgram | Clip::kPushedTransport, 1920, 1080}, true, all);
  return all;
}

}  // namespace

// The first call reads and builds everything; later ones return the same list, which is never
// changed. Pointers and references into it may be kept.
const std::vector<Material>& AllMaterial() {
  static const std::vector<Material> all = Gather();
  return all;
}

const Material& PickMaterial(Random& random, unsigned large_one_in) {
  // The codecs take even turns. The few recordings with extras would be lost among the others.
  const bool large = random.OneIn(large_one_in), extras = random.OneIn(4);
  // The codec is drawn once, outside the repeated draws, so a codec with few recordings gets as
  // many turns as one with many. The loop ends only if something fits: there must be a large
  // entry, a small one with extras and a small one for each codec in kCodecs. Large entries are
  // taken whatever their codec.
  for (const uint16_t codec = random.Pick(kCodecs).number;;) {
    const Material& material = random.Pick(AllMaterial());
    if (material.is_large != large) continue;
    if (large || (extras ? material.has_extras : material.codec == codec)) return material;
  }
}

std::vector<ByteString> Pieces(const Material& material, Random& random) {
  // Packets stay whole, since their borders carry meaning.
  if (material.IsRtp()) return PacketsOf(material.bytes);
  // The upper limit is drawn anew for each piece, so tiny and large ones are mixed within one
  // stream.
  constexpr unsigned kMost[] = {50, 700, 20000};
  std::vector<ByteString> pieces;
  for (zelvo::ByteReader in(material.bytes); in.Left() > 0;) {
    // At least one byte, so the loop always moves on, and never more than is left. When a piece is
    // cut one byte short below, that byte begins the next piece; joined together, the pieces give
    // back the material unchanged.
    const size_t size = std::min<size_t>(1 + random.Below(random.Pick(kMost)), in.Left());
    // A header that comes by itself opens the stream again.
    pieces.emplace_back().Add(in.Take(size == kMediaHeaderSize ? size - 1 : size));
  }
  return pieces;
}

bool OpenStream(int port, const Material& material, Opening opening, Random& random) {
  const unsigned buffer = random.OneIn(2) ? 51200 : 1 << 20;
  // 0 opens with the material's own header, 1 with the session text, 2 with a header of zeros, 3
  // with a changed header and the text pushed after it. Without a text, 1 and 3 do the same as 0.
  const unsigned way = opening == Opening::kByHeader ? 0 : random.Below(4);
  const ByteString& text = material.session;
  if (way == 1 && !text.empty()) {
    _ZELVO_SESSION_INFO_ session{1, static_cast<uint32_t>(text.size()), reinterpret_cast<const char*>(text.data())};
    return WATCH(Zelvo_OpenStreamAdvanced(port, 1, &session, buffer));
  }
  // A copy, because the bytes may be changed below and the material is shared.
  ByteString header = way == 2 ? ByteString(kMediaHeaderSize, 0) : material.header;
  // The size is checked because bytes 4 and 25 are written next, and some materials have an empty
  // header.
  const bool pushes_text = way == 3 && !text.empty() && header.size() == kMediaHeaderSize;
  if (pushes_text) header[4] = 2, header[25] = 0x81;  // the version that says so
  if (!WATCH(Zelvo_OpenStream(port, header.data(), static_cast<unsigned>(header.size()), buffer))) return false;
  if (pushes_text) {
    // The text goes in as the first data, after twelve zero bytes, and only once the stream is
    // open. The result of the push doesn't change the answer: the port counts as opened.
    const ByteString packet = ByteString(12, 0).Add(text);
    WATCH(Zelvo_InputData(port, packet.data(), static_cast<unsigned>(packet.size())));
  }
  return true;
}
