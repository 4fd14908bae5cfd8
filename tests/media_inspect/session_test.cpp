// What session descriptions say of streams.
#include <gtest/gtest.h>

#include "Media_Inspect/SdpParser.h"
#include "tests/media_inspect/Samples.h"
#include "tests/writers/PacketList.h"

namespace {

using samples::kData;
using writers::ByteString;

// Hands sdp_parse a copy of exactly the text's length, with no terminating zero, so that the
// parser has only the length to go by. The session starts zeroed and the result of the call is
// dropped: callers judge by the fields alone.
_RTP_SESSION_INFO_ Parse(const ByteString& text) {
  _RTP_SESSION_INFO_ session{};
  const std::vector<char> exact(text.begin(), text.end());
  sdp_parse(exact.data(), uint32_t(exact.size()), &session);
  return session;
}

TEST(SessionDescription, AgreesWithTheFileItWasMadeFrom) {
  struct Case {
    const char* name;
    const char* file;
    uint32_t codec;
    uint32_t width;
  };
  for (const Case& c : {Case{"h264.sdp", "h264.mp4", 0x100, 176}, Case{"mpeg4.sdp", "mpeg4.mp4", 3, 0}}) {
    SCOPED_TRACE(c.name);
    const _RTP_SESSION_INFO_ session = Parse(writers::ReadFile(kData + "media_inspect/" + c.name));
    ASSERT_EQ(session.track_count, 2u);
    const RTP_TRACK_DESCRIPTION& video = session.track[0];
    EXPECT_EQ(video.kind, 1u);
    EXPECT_EQ(video.codec, c.codec);
    EXPECT_EQ(video.payload_type, 96u);
    EXPECT_EQ(video.clock_rate, 90000u);
    EXPECT_EQ(video.width, c.width);
    // For H.264 the two parameter sets together fill the config. The MPEG-4 case, marked by its
    // width of 0, has neither, though its config is still compared.
    EXPECT_EQ(video.sps_length + video.pps_length, c.width ? video.config_length : 0);
    EXPECT_EQ(writers::SumOf({video.config, video.config_length}),
              writers::PacketList(kData + "iso/" + c.file + ".txt").head);
    EXPECT_EQ(session.track[1].kind, 0u);
    EXPECT_EQ(session.track[1].codec, 0x7111u);
    EXPECT_EQ(session.track[1].clock_rate, 8000u);
  }
}

TEST(SessionDescription, MayEndAnywhereAndSayTooMuch) {
  const ByteString text = writers::ReadFile(kData + "media_inspect/h264.sdp");
  // Each shorter beginning of the file, the empty one included, only has to be survived; nothing
  // is expected of the result.
  for (size_t size = 0; size < text.size(); ++size) Parse(ByteString(text.begin(), text.begin() + long(size)));
  // The first config, 0102, is 2 bytes. The second has 2050 digits, or 1025 bytes, and must not
  // replace it, so config_length stays 2. The three m= lines still give two tracks.
  std::string longest = "m=video 0 RTP/AVP 96\na=rtpmap:96 MP4V-ES/90000\na=fmtp:96 config=0102;config=";
  longest += std::string(2050, '7') + "\nm=audio 0 RTP/AVP 0\nm=audio 0 RTP/AVP 8";
  const _RTP_SESSION_INFO_ session = Parse(ByteString(longest.begin(), longest.end()));
  EXPECT_EQ(session.track_count, 2u);
  EXPECT_EQ(session.track[0].config_length, 2u);
  EXPECT_EQ(session.track[1].codec, 0x7110u);
}

}  // namespace
