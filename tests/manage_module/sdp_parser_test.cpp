/*
 * Feeds session descriptions to the parser and compares the entries it fills in. A video medium
 * takes two entries, of which the first has kind 1 and no codec and the second has the codec and
 * the config; audio takes one, entry 2 behind a video and entry 0 on its own. Parse and Config
 * turn a result into values that can be compared, and the later tests go on to limits and damaged
 * texts.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <string>
#include <vector>

#include "common/MediaHeader.h"
#include "common/MediaTypes.h"
#include "src/ManageModule/SdpParser.h"

namespace {

// The session starts zeroed, so a field that the text does not set reads 0. A refused text fails
// the test, but the session is still returned, as EXPECT does not leave the function.
_RTP_SESSION_IF_ Parse(const std::string& text) {
  _RTP_SESSION_IF_ session = {};
  EXPECT_TRUE(ParseSessionText(text.data(), static_cast<uint32_t>(text.size()), &session));
  return session;
}

std::vector<uint8_t> Config(const _RTP_SESSION_STREAM_& stream) {
  return {stream.config, stream.config + stream.config_length};
}

// Printed by ffmpeg -f rtp; the expected bytes are those that the encoder wrote at the start of its stream.
TEST(SdpParser, ReadsWhatASenderPrints) {
  const std::string head = "v=0\r\no=- 0 0 IN IP4 127.0.0.1\r\ns=No Name\r\nc=IN IP4 127.0.0.1\r\nt=0 0\r\n";
  const _RTP_SESSION_IF_ avc = Parse(head +
                                     "m=video 5004 RTP/AVP 96\r\n"
                                     "a=rtpmap:96 H264/90000\r\n"
                                     "a=fmtp:96 packetization-mode=1; sprop-parameter-sets="
                                     "Z2QAC6zZQsTsBEAAAAMAQAAADIPFCmWA,aOvjyyLA; profile-level-id=64000B\r\n"
                                     "m=audio 5006 RTP/AVP 97\r\nb=AS:69\r\n"
                                     "a=rtpmap:97 MPEG4-GENERIC/16000/1\r\n");
  ASSERT_EQ(avc.stream_count, 3u);
  EXPECT_EQ(avc.stream[0].kind, 1u);
  EXPECT_EQ(avc.stream[0].codec, 0u);
  EXPECT_EQ(avc.stream[1].kind, 1u);
  EXPECT_EQ(avc.stream[1].payload_type, 96u);
  EXPECT_EQ(avc.stream[1].codec, kCodecH264);
  EXPECT_EQ(avc.stream[1].clock_rate, 90000u);
  // Each base64 set is decoded and put behind a start code of four bytes: 32 characters give 24
  // bytes and 8 give 6, so 4 + 24 + 4 + 6 = 38 bytes.
  EXPECT_EQ(Config(avc.stream[1]),
            (std::vector<uint8_t>{0x00, 0x00, 0x00, 0x01, 0x67, 0x64, 0x00, 0x0b, 0xac, 0xd9, 0x42, 0xc4, 0xec,
                                  0x04, 0x40, 0x00, 0x00, 0x03, 0x00, 0x40, 0x00, 0x00, 0x0c, 0x83, 0xc5, 0x0a,
                                  0x65, 0x80, 0x00, 0x00, 0x00, 0x01, 0x68, 0xeb, 0xe3, 0xcb, 0x22, 0xc0}));
  EXPECT_EQ(avc.stream[2].kind, 0u);
  EXPECT_EQ(avc.stream[2].codec, kCodecAac);
  EXPECT_EQ(avc.stream[2].clock_rate, 16000u);

  // Without the carriage returns.
  const _RTP_SESSION_IF_ mpeg4 = Parse(
      "m=video 5004 RTP/AVP 96\nb=AS:200\na=rtpmap:96 MP4V-ES/90000\n"
      "a=fmtp:96 profile-level-id=1; config=000001B001000001b5 8913\n");
  EXPECT_EQ(mpeg4.stream[1].codec, kCodecMpeg4);
  // An MPEG-4 config is hexadecimal in either case, with blanks passed over, and gets no start
  // code added: 22 digits give 11 bytes.
  EXPECT_EQ(Config(mpeg4.stream[1]), (std::vector<uint8_t>{0, 0, 1, 0xB0, 1, 0, 0, 1, 0xB5, 0x89, 0x13}));
}

TEST(SdpParser, GivesTheCodecsOfTheMediaHeader) {
  struct Case {
    const char* text;
    uint32_t video;
    uint32_t audio;
  };
  // Payload types 0, 8 and 32 have a fixed meaning and need no rtpmap line. A codec that the
  // header has no value for here, such as h263-1998, comes out as kCodecNone.
  const Case cases[] = {
      // ffmpeg -f rtp
      {"m=video 5004 RTP/AVP 96\r\nb=AS:43\r\na=rtpmap:96 H265/90000\r\na=fmtp:96 sprop-pps=RAHBcrRiQA==\r\n"
       "m=audio 5006 RTP/AVP 8\r\nb=AS:64\r\n",
       kCodecHevc, kCodecG711A},
      {"m=audio 5006 RTP/AVP 97\r\na=rtpmap:97 MPEG4-GENERIC/16000/2\r\n"
       "a=fmtp:97 profile-level-id=1;mode=AAC-hbr;sizelength=13; config=141056E500\r\n",
       kCodecNone, kCodecAac},
      // RFC 4566, section 5
      {"v=0\r\no=jdoe 2890844526 2890842807 IN IP4 10.47.16.5\r\ns=SDP Seminar\r\nc=IN IP4 224.2.17.12/127\r\n"
       "t=2873397496 2873404696\r\na=recvonly\r\nm=audio 49170 RTP/AVP 0\r\nm=video 51372 RTP/AVP 99\r\n"
       "a=rtpmap:99 h263-1998/90000\r\n",
       kCodecNone, kCodecG711U},
      // RFC 6184, section 8.3: the first of the formats offered counts.
      {"m=video 49170 RTP/AVP 100 99 98\r\na=rtpmap:98 H264/90000\r\na=fmtp:98 profile-level-id=42A01E\r\n"
       "a=rtpmap:99 H264/90000\r\na=rtpmap:100 H264/90000\r\n",
       kCodecH264, kCodecNone},
      // Two media with a port each, and the same type.
      {"m=audio 6012 RTP/AVP 96\r\na=rtpmap:96 mpeg4-generic/48000/2\r\nm=video 6010 RTP/AVP 96\r\n"
       "a=rtpmap:96 H264/90000\r\n",
       kCodecH264, kCodecAac},
      {"m=video 5004 RTP/AVP 32\r\na=control:track1\r\n", kCodecMpeg2, kCodecNone},
  };
  for (const Case& c : cases) {
    _VEK_MEDIAINFO_ header;
    SessionInfoConvert(Parse(c.text), &header);
    EXPECT_EQ(header.video_codec, c.video) << c.text;
    EXPECT_EQ(header.audio_codec, c.audio) << c.text;
  }
}

// The codec decides how a config is decoded, base64 sets for H264 and hexadecimal for AAC, so an
// fmtp line that comes before its rtpmap line has to wait for it. Both media use type 96, so a
// line belongs to the medium it stands under.
TEST(SdpParser, AttributesComeInAnyOrder) {
  const _RTP_SESSION_IF_ session = Parse(
      "m=video 0 RTP/AVP 96\na=fmtp:96 sprop-parameter-sets=Zm9v\na=rtpmap:96 H264/90000\n"
      "m=audio 0 RTP/AVP 96\na=fmtp:96 config=1190\na=rtpmap:96 mpeg4-generic/48000/2\n");
  EXPECT_EQ(Config(session.stream[1]), (std::vector<uint8_t>{0, 0, 0, 1, 'f', 'o', 'o'}));
  EXPECT_EQ(Config(session.stream[2]), (std::vector<uint8_t>{0x11, 0x90}));
}

// The test vectors of RFC 4648.
TEST(SdpParser, DecodesParameterSetsOfEveryLength) {
  const _RTP_SESSION_IF_ session = Parse(
      "m=video 0 RTP/AVP 98\na=rtpmap:98 H264/90000\n"
      "a=fmtp:98 sprop-parameter-sets=Zg==,Zm8=,Zm9v,Zm9vYg==,Zm9vYmE=,Zm9vYmFy\n");
  std::vector<uint8_t> expected;
  for (const std::string set : {"f", "fo", "foo", "foob", "fooba", "foobar"}) {
    expected.insert(expected.end(), {0, 0, 0, 1});
    expected.insert(expected.end(), set.begin(), set.end());
  }
  EXPECT_EQ(Config(session.stream[1]), expected);
}

TEST(SdpParser, ReadsTheAttributesOfCameras) {
  const _RTP_SESSION_IF_ session = Parse(
      "m=video 0 RTP/AVP 96\n"
      "a=ssrc:1A2b3C4d\na=ssrc:00000002\na=camera_mark:int 7\n");
  // The first ssrc line goes to entry 0 and the second to entry 1, though both stand under one
  // medium.
  EXPECT_EQ(session.stream[0].ssrc, 0x1A2B3C4Du);
  EXPECT_EQ(session.stream[1].ssrc, 2u);
  EXPECT_EQ(session.stream[1].camera_mark, 7u);

  const _RTP_SESSION_IF_ pair = Parse("a=v_ssrc:string 2 0x11223344 1 0x55667788\n");
  EXPECT_EQ(pair.stream_count, 2u);
  // Each pair is an entry counted from 1 and a number whose bytes are reversed: 2 0x11223344 sets
  // entry 1 to 0x44332211.
  EXPECT_EQ(pair.stream[1].ssrc, 0x44332211u);
  EXPECT_EQ(pair.stream[0].ssrc, 0x88776655u);
  // A number that the line cuts short is none.
  const _RTP_SESSION_IF_ cut = Parse("a=v_ssrc:string 2 0x11223344 1 0x5566778\n8");
  EXPECT_EQ(cut.stream[1].ssrc, 0x44332211u);
  EXPECT_EQ(cut.stream[0].ssrc, 0u);
}

TEST(SdpParser, PassesOverWhatDoesNotFit) {
  EXPECT_EQ(Parse("m=video 0 RTP/AVP 96\nm=video 0 RTP/AVP 97\n").stream_count, 2u);
  EXPECT_EQ(Parse("m=audio 0 RTP/AVP 8\n").stream[0].codec, kCodecG711A);
  EXPECT_EQ(Parse("m=audio 0 RTP/AVP 97\na=rtpmap:98 H264/90000\n").stream[0].codec, 0u);

  const std::string mpeg4 = "m=video 0 RTP/AVP 96\na=rtpmap:96 MP4V-ES/90000\na=fmtp:96 config=";
  // 2048 digits are 1024 bytes, which just fit. One byte more and the whole config is dropped, not
  // shortened.
  EXPECT_EQ(Parse(mpeg4 + std::string(2048, '1')).stream[1].config_length, 1024u);
  EXPECT_EQ(Parse(mpeg4 + std::string(2050, '1')).stream[1].config_length, 0u);

  const std::string avc = "m=video 0 RTP/AVP 96\na=rtpmap:96 H264/90000\na=fmtp:96 sprop-parameter-sets=";
  const std::string set(800, 'A');  // 600 bytes
  // Sets are taken one by one: the first needs 4 + 600 bytes, and the second would bring that to
  // 1208, beyond 1024, so only the first stays.
  EXPECT_EQ(Parse(avc + set + "," + set).stream[1].config_length, 604u);

  // The line that holds the last byte is the last one read.
  const char text[] = "m=audio 0 RTP/AVP 8\nm=audio 0 RTP/AVP 0\n";
  _RTP_SESSION_IF_ session = {};
  sdp_parse(text, 5, &session);
  EXPECT_EQ(session.stream_count, 1u);

  // 65537 is far more than text holds, so such a length has to be refused before a byte is read.
  EXPECT_FALSE(ParseSessionText(text, 0, &session));
  EXPECT_FALSE(ParseSessionText(text, 65537, &session));
}

// Texts come from the network: damaged ones are read within their bounds, which the sanitizers watch.
TEST(SdpParser, StandsDamagedTexts) {
  const std::string good =
      "m=video 0 RTP/AVP 96\na=rtpmap:96 H264/90000\na=fmtp:96 sprop-parameter-sets=Z2QAC6zZQsTs,aOvjyyLA;x=/y\n"
      "a=v_ssrc:string 1 0x11223344 2 0x55667788\na=ssrc:12345678\nm=audio 0 RTP/AVP 97\na=rtpmap:97 MP4V-ES/1\n"
      "a=fmtp:97 config=00 00 01 B0\na=camera_mark:int 3\n";
  std::mt19937 random(1);
  for (int i = 0; i < 20000; ++i) {
    std::string text = good.substr(0, random() % (good.size() + 1));
    for (uint32_t n = random() % 4; n > 0 && !text.empty(); --n) {
      // Ten characters, a zero byte among them, so an index from 0 to 9 never picks the literal's
      // own terminator.
      text[random() % text.size()] = " \n=;:/,0\0\xFF"[random() % 10];
    }
    // An exact copy without the terminator of a std::string, so that a read one byte past the end
    // is out of bounds and gets noticed.
    const std::vector<char> exact(text.begin(), text.end());
    _RTP_SESSION_IF_ session = {};
    ParseSessionText(exact.data(), static_cast<uint32_t>(exact.size()), &session);
    // The undamaged text has one video and one audio medium, 2 + 1 entries.
    ASSERT_LE(session.stream_count, 3u);
    for (const auto& stream : session.stream) ASSERT_LE(stream.config_length, sizeof(stream.config));
  }
}

}  // namespace
