/*
 * Checks what the demultiplexer makes of RTP sessions, recorded ones and ones written packet by
 * packet. A session is a row of pieces, each behind its length in four bytes: first the media
 * header that names the codecs, then the packets. FrontEnd takes these bytes and collects the
 * frames, which the tests hold against what was sent. Session builds the bytes, and RtpSession
 * pushes the header by itself, so that it comes before any packet.
 */
#include <gtest/gtest.h>

#include <string>

#include "common/ByteReader.h"
#include "tests/demux/FrontEnd.h"
#include "tests/demux/Units.h"
#include "tests/writers/ElementaryStream.h"
#include "tests/writers/MpegSystems.h"
#include "tests/writers/OwnFormat.h"
#include "tests/writers/Rtp.h"

namespace {

using writers::ByteString;
const std::string kData = TEST_DATA_DIR "/demux/";

// A session as the source hands it on: the media header is in front, like a packet.
ByteString Session(const writers::MediaHeader& header, const std::string& file = {}) {
  // 40 is the length of the media header, little-endian, as in front of each packet of a recorded
  // file. The file can therefore be added as it stands, and without a file the caller adds packets
  // framed the same way.
  ByteString bytes;
  bytes.Little(40, 4).Add(writers::WriteMediaHeader(header));
  return file.empty() ? bytes : bytes.Add(writers::ReadFile(kData + file));
}

struct Sent {
  const char* packets;
  const char* original;
  uint16_t codec;
};
void PrintTo(const Sent& sent, std::ostream* out) {
  *out << sent.packets;
}

class RtpVideo : public testing::TestWithParam<Sent> {};

TEST_P(RtpVideo, GivesThePicturesThatWereSent) {
  const Sent& sent = GetParam();
  FrontEnd front(kFormatRtp);
  front.Push(Session({.system_format = 4, .video_codec = sent.codec}, sent.packets));
  const auto pictures = writers::ReadElementaryStream(kData + sent.original);
  ASSERT_EQ(front.Frames().size(), pictures.size());
  for (size_t i = 0; i < pictures.size(); ++i) {
    const FrontEnd::Frame& frame = front.Frames()[i];
    EXPECT_EQ(frame.info.codec, sent.codec);
    EXPECT_EQ(Units(frame.data), Units(pictures[i].data));
    EXPECT_EQ(frame.info.video.frame_type, pictures[i].type == 'I' ? kFrameI : kFrameP);
    // The stamps run over 32 bits behind the second picture.
    EXPECT_EQ(frame.info.video.relative_time, 40 * i);
    EXPECT_EQ(frame.info.video.relative_frame_number, i);
    EXPECT_EQ(frame.info.video.width, 176);
    EXPECT_EQ(frame.info.video.height, 144);
  }
}

// A session whose packets went through `change` gives the same frames. It is told of each packet and whether it is the
// last one, and sends what takes its place.
template <class Change>
void ExpectTheSameFrames(const Sent& sent, Change change) {
  const ByteString packets = writers::ReadFile(kData + sent.packets);
  ByteString changed;
  const auto send = [&](const ByteString& packet) { changed.Little(packet.size(), 4).Add(packet); };
  for (zelvo::ByteReader in(packets); in.Left() > 0;) {
    // U32Le reads the length before Take reads that many bytes. After that nothing is left behind
    // the last packet, which is how `change` learns of it.
    const ByteString packet = ByteString().Add(in.Take(in.U32Le()));
    change(packet, in.Left() == 0, send);
  }
  FrontEnd before(kFormatRtp), after(kFormatRtp);
  before.Push(Session({.system_format = 4, .video_codec = sent.codec}, sent.packets));
  after.Push(Session({.system_format = 4, .video_codec = sent.codec}).Add(changed));
  EXPECT_EQ(after.Frames(), before.Frames());
}

// The packet that tells of the next frame is read twice, also when it holds the first piece of a unit.
TEST_P(RtpVideo, NeedsNoMarkerButTheLast) {
  ExpectTheSameFrames(GetParam(), [](ByteString packet, bool last, auto send) {
    // The top bit of the second byte is the marker: 0xE0, type 96 with marker, becomes 0x60. The
    // last packet keeps it because no packet with another time stamp follows to end the last
    // frame.
    if (!last) packet[1] &= 0x7F;
    send(packet);
  });
}

TEST_P(RtpVideo, TakesPaddingOff) {
  ExpectTheSameFrames(GetParam(), [](ByteString packet, bool, auto send) {
    // Bit 0x20 of the first byte says that the packet ends in padding, and the last byte counts
    // the padding with itself: 0, 0, 3 are three bytes to take off.
    packet[0] |= 0x20;
    packet.insert(packet.end(), {0, 0, 3});
    send(packet);
  });
}

TEST_P(RtpVideo, PassesOverAPacketThatComesTwice) {
  ExpectTheSameFrames(GetParam(), [](const ByteString& packet, bool, auto send) {
    send(packet);
    send(packet);
  });
}

INSTANTIATE_TEST_SUITE_P(Ffmpeg, RtpVideo,
                         testing::Values(Sent{"h264.rtp", "h264.264", kCodecH264},
                                         Sent{"hevc.rtp", "hevc.265", kCodecHevc},
                                         Sent{"mpeg4.rtp", "mpeg4.m4v", kCodecMpeg4},
                                         Sent{"mpeg2.rtp", "mpeg2.m2v", kCodecMpeg2}));

TEST(RtpAudio, ClosesFramesThatHaveNoMarker) {
  FrontEnd front(kFormatRtp);
  front.Push(Session({.system_format = 4, .video_codec = 0, .audio_codec = kCodecG711A}, "tone_al.rtp"));
  ByteString sound;
  for (const auto& frame : front.Frames()) {
    // G.711 has 8000 bytes a second, 8 a millisecond, so what was gathered before a frame tells
    // its time: behind 320 bytes a frame begins at 40 ms. The check has to come before Add.
    EXPECT_EQ(frame.info.audio.relative_time, sound.size() / 8);
    sound.Add(frame.data);
  }
  const ByteString sent = writers::ReadFile(kData + "tone.al");
  ASSERT_GT(sound.size(), sent.size() - 2000);  // the last packet waits for the next
  EXPECT_EQ(sound, ByteString(sent.begin(), sent.begin() + static_cast<ptrdiff_t>(sound.size())));
}

TEST(RtpAudio, GivesAacFramesTheirHeader) {
  FrontEnd front(kFormatRtp);
  front.Push(
      Session({.system_format = 4, .video_codec = 0, .audio_codec = kCodecAac, .sample_rate = 16000}, "tone_aac.rtp"));
  ByteString sound;
  for (const auto& frame : front.Frames()) sound.Add(frame.data);
  ByteString sent = writers::ReadFile(kData + "tone.aac");
  // The senders' headers name another version of the standard, and no bit rate.
  for (size_t at = 0; at + 7 <= sent.size(); at += (sent[at + 3] & 3u) << 11 | sent[at + 4] << 3 | sent[at + 5] >> 5) {
    // The loop hops from header to header by the 13-bit frame length in bytes 3 to 5, which counts
    // the header too: 0, 0x20, 0x1F gives 0x20 << 3 = 256. In byte 1 the bit 0x08 tells the
    // version, so an 0xF1 becomes 0xF9.
    sent[at + 1] = 0xF9;
  }
  // The last frame was not sent.
  ASSERT_GT(sound.size(), sent.size() - 200);
  sent.resize(sound.size());
  EXPECT_EQ(sound, sent);
}

struct Jpeg {
  ByteString quantisers;
  ByteString factors;  // of the components
  ByteString restart_interval;
  ByteString scan;
};

// Segments of a picture whose tables are of 8 bits.
Jpeg ReadJpeg(std::span<const uint8_t> picture) {
  Jpeg jpeg;
  // Starts behind the two bytes of the start marker. A segment's length counts its own two bytes
  // but not the marker: with a length of 67 the content is 65 bytes, and the next marker is 69
  // bytes on.
  for (size_t at = 2; at + 4 < picture.size();) {
    const size_t length = picture[at + 2] << 8 | picture[at + 3];
    const auto segment = picture.subspan(at + 4, length - 2);
    const uint8_t marker = picture[at + 1];
    at += 2 + length;
    // The first byte names the table and is left out, so the tables stand one behind the other, 64
    // bytes each. This takes one table a segment.
    if (marker == 0xDB) jpeg.quantisers.Add(segment.subspan(1));
    if (marker == 0xDD) jpeg.restart_interval.Add(segment);
    // A frame header has six bytes of precision, height, width and component count, then three a
    // component: name, factors, table. The factors are thus at 7, 10 and 13.
    for (size_t i = 7; marker == 0xC0 && i < segment.size(); i += 3) jpeg.factors.push_back(segment[i]);
    // The scan has no length, so everything behind its header is taken, up to the end of the span.
    if (marker == 0xDA) return jpeg.scan.Add(picture.subspan(at)), jpeg;
  }
  return jpeg;
}

TEST(RtpJpeg, BuildsTheHeaderThatWasNotSent) {
  FrontEnd front(kFormatRtp);
  front.Push(Session({.system_format = 4, .video_codec = kCodecMjpeg}, "jpeg.rtp"));
  const ByteString sent = writers::ReadFile(kData + "jpeg.mjpeg");
  ASSERT_EQ(front.Frames().size(), 3u);
  const auto& frame = front.Frames()[0];
  EXPECT_EQ(frame.info.video.width, 176);
  EXPECT_EQ(frame.info.video.height, 144);
  const Jpeg built = ReadJpeg(frame.data);
  const Jpeg original = ReadJpeg(sent);
  // One table serves both kinds of components; the original file goes on with the next picture.
  EXPECT_EQ(built.quantisers, ByteString(original.quantisers).Add(original.quantisers));
  // Without this a scan that is missing or too short would pass as the beginning of the original.
  ASSERT_GT(built.scan.size(), 3000u);
  EXPECT_EQ(built.scan,
            ByteString(original.scan.begin(), original.scan.begin() + static_cast<ptrdiff_t>(built.scan.size())));
}

constexpr uint32_t kVideoType = 96, kPrivateType = 112;

// Gives an empty frame where there is none, so that a missing frame fails its caller's comparison
// and nothing is read behind the end.
FrontEnd::Frame At(const FrontEnd& front, size_t index) {
  return index < front.Frames().size() ? front.Frames()[index] : FrontEnd::Frame{};
}

struct RtpSession {
  explicit RtpSession(uint16_t codec = kCodecH264, const IDMX_PARAM& param = {kFormatRtp, 0, 0, 0, 0, 0, {}})
      : front(param) {
    front.Push(Session({.system_format = 4, .video_codec = codec, .audio_codec = kCodecG711A}));
  }
  void Push(const writers::RtpWriter& packets) { front.Push(packets.Bytes()); }

  FrontEnd front;
};

// The first picture, a unit a packet.
std::vector<ByteString> KeyPicture(const char* file = "h264.264") {
  return Units(writers::ReadElementaryStream(kData + file)[0].data);
}

// Each packet has the marker, those of the parameter sets too, and yet they must come out as one
// frame: a marker doesn't end a frame that has no picture in it.
TEST(Rtp, ParameterSetsGoWithTheirPicture) {
  for (const auto& [codec, file] : {std::pair(kCodecH264, "h264.264"), std::pair(kCodecHevc, "hevc.265")}) {
    RtpSession session(codec);
    writers::RtpWriter packets;
    for (const ByteString& unit : KeyPicture(file)) packets.Add({kVideoType, 9000, true, unit});
    session.Push(packets);
    ASSERT_EQ(session.front.Frames().size(), 1u) << file;
    EXPECT_EQ(Units(session.front.Frames()[0].data), KeyPicture(file));
    EXPECT_EQ(session.front.Frames()[0].info.video.width, 176);
  }
}

// A key frame must not be taken for the end of a frame whose last packet was lost.
TEST(Rtp, AnotherTimeStampBeginsAnotherFrame) {
  RtpSession session;
  writers::RtpWriter packets;
  const auto units = KeyPicture();
  for (const uint32_t time : {9000, 12600}) {
    // Marks the last unit of the second picture only, so nothing but the step from 9000 to 12600
    // can end the first. The address tells the last unit, which takes a loop by reference.
    for (const ByteString& unit : units) packets.Add({kVideoType, time, time != 9000 && &unit == &units.back(), unit});
  }
  session.Push(packets);
  ASSERT_EQ(session.front.Frames().size(), 2u);
  for (const auto& frame : session.front.Frames()) EXPECT_EQ(Units(frame.data), units);
}

// The header of a unit lies in front of it in clear when it is enciphered.
TEST(Rtp, DeciphersUnitByUnit) {
  const uint8_t key[16] = {0x00, 0x11, 0x22, 0x33, 0x44, 0x55, 0x66, 0x00,
                           0x88, 0x99, 0xAA, 0xBB, 0xCC, 0xDD, 0xEE, 0xFF};
  ByteString enciphered = writers::ReadFile(kData + "h264.aes10");
  enciphered.resize(writers::ReadElementaryStream(kData + "h264.264")[0].data.size());
  const ByteString extension{0x80, 0, 0, 0, 0, 0x20, 0, 0};
  writers::RtpWriter packets;
  const auto clear = KeyPicture();
  const auto units = Units(enciphered);
  ASSERT_EQ(units.size(), clear.size());
  for (size_t i = 0; i < units.size(); ++i) {
    packets.Add({kVideoType, 9000, true, ByteString{clear[i][0]}.Add(units[i]), 0x4000, extension});
  }
  RtpSession open;
  IDMX_SetDecrptKey(open.front.Handle(), key, 128, 1);
  open.Push(packets);
  EXPECT_EQ(Units(At(open.front, 0).data), clear);

  RtpSession locked;
  locked.Push(packets);
  EXPECT_EQ(At(locked.front, 0).info.encryption, 2 | kIdmxNoKey);
}

TEST(Rtp, PrivateFramesLoseTheirHeader) {
  // Eight bytes of header and 88 of content, 96 together. In the table `first` and `size` tell
  // which of them must come out: 8 and 88 drop the header, 0 and 88 keep bytes 0 to 87, 0 and 96
  // keep them all.
  const ByteString body = ByteString{0x00, 0x05, 0x00, 0x12, 0x34, 0x00, 0x56, 0x78}.Fill(0x77, 88);
  struct Case {
    uint16_t kind;
    uint32_t sub_type, value;
    size_t first, size;
  };
  // Thermal data go out whole, and of a picture the last eight bytes are missing.
  const Case cases[] = {{4, 5, 0x12345678, 8, 88},  {6, 0, 0xFFFFFFFF, 8, 88},     {8, 0, 0, 0, 96},
                        {13, 0, 0xFFFFFFFF, 0, 88}, {0x101, 5, 0xFFFFFFFF, 0, 96}, {0x801, 0, 0, 8, 88}};
  for (const Case& c : cases) {
    RtpSession session;
    writers::RtpWriter packets;
    for (const ByteString& unit : KeyPicture()) packets.Add({kVideoType, 9000, true, unit});
    packets.Add({kPrivateType, 18000, true, {}, c.kind, body});
    session.Push(packets);
    const FrontEnd::Frame frame = At(session.front, 1);
    EXPECT_EQ(frame.info.private_data.type, c.kind);
    // Counted from the picture: 18000 - 9000 ticks of 90 kHz are 100 ms.
    EXPECT_EQ(frame.info.private_data.relative_time, 100u);
    EXPECT_EQ(frame.data, ByteString(body.begin() + static_cast<ptrdiff_t>(c.first),
                                     body.begin() + static_cast<ptrdiff_t>(c.first + c.size)))
        << c.kind;
  }
}

TEST(Rtp, JoinsPrivateFramesOfSeveralPackets) {
  RtpSession session;
  writers::RtpWriter packets;
  for (const ByteString& unit : KeyPicture()) packets.Add({kVideoType, 9000, true, unit});
  packets.Add({kPrivateType, 9000, false, {}, 0x102, ByteString().Fill(1, 20)});
  // Only the second packet has the marker. Both have eight bytes of header, which must go from
  // each: 20 - 8 = 12 bytes remain of either.
  packets.Add({kPrivateType, 9000, true, {}, 0x102, ByteString().Fill(2, 20)});
  session.Push(packets);
  EXPECT_EQ(At(session.front, 1).data, ByteString().Fill(1, 12).Fill(2, 12));
}

TEST(Rtp, TheRecordersDescriptorsDescribeItsStreams) {
  writers::MakerInfo info;
  info.width = 352;
  info.height = 288;
  RtpSession session;
  writers::RtpWriter packets;
  ByteString descriptors = writers::DeviceDescriptors(info);
  descriptors.Add(writers::VideoDescriptor(info)).Add(writers::AudioDescriptor(info));
  while (descriptors.size() % 4 != 0) descriptors.push_back(0);
  // Zeros fill the descriptors up to a multiple of four bytes. They give no frame of their own, so
  // the picture is at index 0 and the sound at 1.
  packets.Add({kPrivateType, 9000, true, {}, 1, descriptors});
  for (const ByteString& unit : KeyPicture()) packets.Add({kVideoType, 9000, true, unit});
  packets.Add({8, 800, true, ByteString().Fill(0xD5, 320)});
  session.Push(packets);
  const auto picture = At(session.front, 0).info;
  // The parameter sets of the stream say 176, so 352 shows that the descriptor wins.
  EXPECT_EQ(picture.video.width, 352);
  EXPECT_EQ(picture.time.year, 2024);
  EXPECT_EQ(picture.time.millisecond, 900);
  EXPECT_EQ(At(session.front, 1).info.audio.bit_rate, 64000u);
}

TEST(Rtp, TellsTwoVideosApart) {
  RtpSession session(kCodecH264, {kFormatRtp, 0, 0, 2, 1, 1, {10, 20}});
  writers::RtpWriter packets;
  const auto units = KeyPicture();
  for (uint32_t i = 0; i < 2; ++i) {
    // Their packets come in turn.
    for (const ByteString& unit : units) {
      const bool last = &unit == &units.back();
      // The two videos run at different steps: 9000 ticks, or 100 ms, against 900, or 10 ms. A
      // starting time shared between them would give other numbers than those below.
      packets.Add({kVideoType, 9000 + i * 9000, last, unit, {}, {}, 10});
      packets.Add({kVideoType, 900 + i * 900, last, unit, {}, {}, 20});
    }
    // Source 30 is in no list, and its sound is expected all the same.
    packets.Add({8, 800, true, ByteString().Fill(0xD5, 320), {}, {}, 30});
  }
  session.Push(packets);
  std::vector<std::pair<uint32_t, uint32_t>> times;
  uint32_t sound = 0;
  for (const auto& frame : session.front.Frames()) {
    if (frame.info.kind == kIdmxAudio) ++sound;
    if (frame.info.kind != kIdmxVideo) continue;
    times.emplace_back(frame.info.video.stream_id, frame.info.video.relative_time);
    EXPECT_EQ(Units(frame.data), units);
  }
  EXPECT_EQ(times, (std::vector<std::pair<uint32_t, uint32_t>>{{10, 0}, {20, 0}, {10, 100}, {20, 10}}));
  EXPECT_EQ(sound, 2u);
}

TEST(RtpJpeg, TellsSamplingAndRestartsByTheType) {
  const struct {
    const char* image;
    uint8_t type;
  } cases[] = {{"422", 0}, {"420", 1}, {"restart_blocks", 64}, {"restart_rows", 65}};
  for (const auto& [image, type] : cases) {
    const Jpeg sent = ReadJpeg(writers::ReadFile(TEST_DATA_DIR "/jpeg/" + std::string(image) + ".jpg"));
    RtpSession session(kCodecMjpeg);
    writers::RtpWriter packets;
    for (size_t at = 0, size = sent.scan.size(); at < size; at += 200) {
      // The header of RFC 2435: Big(at, 4) writes a zero byte and the 24-bit offset of the piece,
      // so 400 gives 00 00 01 90. Then come type, quality, and width and height in units of eight:
      // 22 * 8 = 176, 18 * 8 = 144.
      ByteString payload = ByteString().Big(at, 4).Add(ByteString{type, 50, 22, 18});
      // From type 64 on a restart header follows in each packet: the interval in two bytes, then
      // two bytes of 0xFF.
      if (type >= 64) payload.Add(sent.restart_interval).Fill(0xFF, 2);
      payload.Add(std::span(sent.scan).subspan(at, std::min<size_t>(size - at, 200)));
      packets.Add({26, 0, at + 200 >= size, payload});
    }
    session.Push(packets);
    const Jpeg built = ReadJpeg(At(session.front, 0).data);
    EXPECT_EQ(built.factors, sent.factors) << image;
    EXPECT_EQ(built.restart_interval, sent.restart_interval) << image;
    EXPECT_EQ(built.scan, sent.scan) << image;
  }
}

// The tables of quality 50 are those of the standard, in the order of a file.
TEST(RtpJpeg, ScalesTheUsualTables) {
  RtpSession session(kCodecMjpeg);
  writers::RtpWriter packets;
  packets.Add({26, 0, true, ByteString{0, 0, 0, 0, 1, 50, 22, 18}.Fill(0x55, 1000)});
  packets.Add({26, 0, true, ByteString{0, 0, 0, 0, 1, 25, 22, 18}.Fill(0x55, 1000)});
  session.Push(packets);
  const FrontEnd::Frame frame = At(session.front, 0);
  ASSERT_EQ(frame.data.size(), 1618u);
  const ByteString usual = ReadJpeg(frame.data).quantisers;
  const ByteString luminance{16, 11, 12, 14, 12, 10, 16, 14, 13, 14, 18, 17, 16, 19, 24, 40};
  const ByteString chrominance{17, 18, 18, 24, 21, 24, 47, 26, 26, 47, 99, 66, 56, 66, 99, 99};
  EXPECT_EQ(ByteString(usual.begin(), usual.begin() + 16), luminance);
  EXPECT_EQ(ByteString(usual.begin() + 64, usual.begin() + 80), chrominance);
  const ByteString coarse = ReadJpeg(At(session.front, 1).data).quantisers;
  // Below 50 the scale is 5000 / quality percent: 25 gives 200 %, and 16 becomes 32.
  EXPECT_EQ(coarse.at(0), 32);
}

}  // namespace
