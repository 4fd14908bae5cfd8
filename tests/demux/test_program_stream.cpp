/*
 * Builds program streams out of packs, maps and PES packets and checks what the front end makes of
 * them: frame bytes, times, the device's clock, private data, deciphering and watermarks.
 * Recording writes a whole file with its sound, while AfterAPicture sends a single packet behind a
 * first picture and hands back the frame that came of it. A pack and a map go in front of the
 * packets they describe. End is called where the last frame may still wait for the data that would
 * finish it.
 */
#include <gtest/gtest.h>

#include <string>

#include "common/SystemKeys.h"
#include "tests/demux/FrontEnd.h"
#include "tests/writers/ElementaryStream.h"
#include "tests/writers/MpegSystems.h"

namespace {

using writers::ByteString;
using writers::MakerInfo;
using writers::WritePack;
using writers::WritePes;
const std::string kData = TEST_DATA_DIR "/demux/";

// 40 ms, so 25 pictures a second.
constexpr uint64_t kFrame = 3600;  // 1/90,000 s
constexpr uint8_t kH264 = 0x1B;

// Announces video of the given type as stream 0xE0 and sound of type 0x90 as stream 0xC0, the ids
// that the PES packets of these tests carry.
ByteString Map(uint8_t video_type, const MakerInfo& info = {}) {
  return writers::WriteProgramMap(
      writers::DeviceDescriptors(info),
      {{video_type, 0xE0, 0, writers::VideoDescriptor(info)}, {0x90, 0xC0, 0, writers::AudioDescriptor(info)}});
}

// The length counts units of four bytes: a body of 96 tells 24. The division drops a rest, so the
// body's size should be a multiple of four.
ByteString PrivateFrame(uint16_t type, const ByteString& body) {
  ByteString out;
  return out.Big(type, 2).Big(body.size() / 4, 2).Add(body);
}

// A picture with its sound, as the recorders write them; the clock begins at start.
ByteString Recording(const char* file, uint8_t video_type, uint64_t start = 900000) {
  const ByteString sound = writers::ReadFile(kData + "tone.al");
  ByteString out;
  uint32_t number = 0;
  for (const auto& picture : writers::ReadElementaryStream(kData + file)) {
    const uint64_t pts = start + number * kFrame;
    // The pack carries the frame number, starting at 100, which the first test expects back in
    // frame_number.
    out.Add(WritePack(pts, 100 + number));
    const MakerInfo info = {.time_attribute = number};  // each map tells of its own pictures
    if (picture.type == 'I') out.Add(Map(video_type, info));
    out.Add(WritePes(0xE0, picture.data, {.pts = pts, .frame_end = true}));
    // The span isn't checked either, so tone.al has to hold 320 bytes for every picture of the
    // file.
    out.Add(WritePes(0xC0, std::span(sound).subspan(number * 320, 320), {.pts = pts, .frame_end = true}));
    ++number;
  }
  return out;
}

TEST(ProgramStream, GivesBackWhatWentIn) {
  // The second clock runs over its 33 bits, the third over the 32 that the front end gives.
  for (const uint64_t start : {900000ull, (1ull << 33) - 5 * kFrame, (1ull << 32) - 5 * kFrame}) {
    FrontEnd front(kFormatProgramStream);
    front.Push(Recording("h264.264", kH264, start));
    front.End();
    const auto pictures = writers::ReadElementaryStream(kData + "h264.264");
    size_t picture = 0;
    ByteString sound;
    for (const auto& frame : front.Frames()) {
      EXPECT_EQ(frame.info.maker_info, 1u);
      if (frame.info.kind == kIdmxAudio) {
        // Eight bytes of sound last 1 ms, so the bytes heard so far tell the time: the second
        // piece begins at 320 / 8 = 40.
        EXPECT_EQ(frame.info.audio.relative_time, sound.size() / 8);
        EXPECT_EQ(frame.info.audio.sample_rate, 8000u);
        EXPECT_EQ(frame.info.audio.bit_rate, 64000u);
        sound.Add(frame.data);
        continue;
      }
      const _IDMX_VIDEO_INFO& video = frame.info.video;
      EXPECT_EQ(frame.data, pictures.at(picture).data);
      EXPECT_EQ(video.frame_type, pictures[picture].type == 'I' ? kFrameI : kFrameP);
      // Picture 5 of the second recording has a time of 2^33, one more than 33 bits can hold, and
      // its relative time must still be 5 * 40 = 200.
      EXPECT_EQ(video.relative_time, 40 * picture);
      EXPECT_EQ(video.relative_frame_number, picture);
      EXPECT_EQ(video.frame_number, 100 + picture);
      EXPECT_EQ(video.width, 176);
      EXPECT_FLOAT_EQ(video.frame_rate, 25);
      ++picture;
    }
    EXPECT_EQ(picture, pictures.size());
    EXPECT_EQ(sound.size(), pictures.size() * 320);
  }
}

TEST(ProgramStream, ChunksOfAnySizeGiveTheSameFrames) {
  const ByteString recording = Recording("h264.264", kH264);
  FrontEnd whole(kFormatProgramStream);
  // End is left out on both sides, so the comparison also covers which frames come without it.
  whole.Push(recording);
  for (size_t chunk : {7, 188, 4096}) {
    FrontEnd pieces(kFormatProgramStream);
    pieces.Push(recording, chunk);
    EXPECT_EQ(pieces.Frames(), whole.Frames()) << chunk;
  }
  FrontEnd halting(kFormatProgramStream);
  halting.Push(std::span(recording).first(1000));  // up to the midst of the first picture
  halting.Push(std::span(recording).subspan(1000));
  EXPECT_EQ(halting.Frames(), whole.Frames());
}

// What they hold looks like packets, so only their lengths lead past them.
TEST(ProgramStream, SystemHeadersPaddingAndEndCodesArePassedOver) {
  const ByteString decoy = WritePes(0xC0, ByteString(40, 0x55), {.pts = 0, .frame_end = true});
  const ByteString plain = Recording("h264.264", kH264);
  const ByteString pack_code = {0, 0, 1, 0xBA};
  const size_t pack_size = WritePack(0, 0).size();
  ByteString stream;
  for (auto pack = plain.begin(); pack != plain.end();) {
    // Searches from one byte behind the current pack code, or it would find that same code again.
    // At the last pack the search gives the end, which also ends the loop.
    const auto next = std::search(pack + 1, plain.end(), pack_code.begin(), pack_code.end());
    const std::span<const uint8_t> bytes(pack, next);
    // The system header has to stand between the pack header and the first packet, so the pack is
    // split behind its header.
    stream.Add(bytes.first(pack_size)).Big(0x1BB, 4).Big(decoy.size(), 2).Add(decoy).Add(bytes.subspan(pack_size));
    for (const uint32_t code : {0x1BEu, 0x1FFu}) stream.Big(code, 4).Big(decoy.size(), 2).Add(decoy);
    // An end code closes every pack although more packs follow, so the front end has to read on
    // behind it.
    stream.Big(0x1B9, 4);
    pack = next;
  }
  FrontEnd expected(kFormatProgramStream);
  expected.Push(plain);
  ASSERT_EQ(expected.Frames().size(), 48u);
  // Three bytes are less than a start code, so every code is split between chunks.
  for (const size_t chunk : {size_t{3}, stream.size()}) {
    FrontEnd front(kFormatProgramStream);
    front.Push(stream, chunk);
    EXPECT_EQ(front.Frames(), expected.Frames()) << chunk;
    EXPECT_TRUE(front.Failures().empty());
  }
}

TEST(ProgramStream, RawOutputIsTheContainersBytes) {
  const ByteString recording = Recording("h264.264", kH264);
  // With 1 as the third parameter the frames keep the pack headers, maps and packet headers, so
  // joined they give the whole recording, still as 48 frames.
  FrontEnd front({kFormatProgramStream, 0, 1, 0, 0, 0, {}});
  front.Push(recording, 5000);
  ByteString joined;
  for (const auto& frame : front.Frames()) joined.Add(frame.data);
  EXPECT_EQ(front.Frames().size(), 48u);
  EXPECT_EQ(joined, recording);
}

// The recorders mark the end of a frame, and of H.264 that of each unit.
TEST(ProgramStream, MarkedFramesWaitForNothing) {
  struct Case {
    const char* file;
    uint8_t type;
    bool waits;
  };
  for (const Case& c : {Case{"mpeg4.m4v", 0x10, false}, Case{"h264.264", kH264, true}}) {
    const auto picture = writers::ReadElementaryStream(kData + c.file)[0];
    FrontEnd front(kFormatProgramStream);
    front.Push(WritePack(0, 0));
    front.Push(Map(c.type));
    front.Push(WritePes(0xE0, picture.data, {.pts = 0, .frame_end = true}));
    EXPECT_EQ(front.Frames().size(), c.waits ? 0u : 1u);
    // Brings out the H.264 picture that waited, and must add nothing to the MPEG-4 picture already
    // given.
    front.End();
    ASSERT_EQ(front.Frames().size(), 1u);
    EXPECT_EQ(front.Frames()[0].data, picture.data);
  }
}

TEST(ProgramStream, SoundWithoutVideoIsHeard) {
  FrontEnd front(kFormatProgramStream);
  front.Push(WritePack(0, 0));
  // Only sound is announced, so there is no picture to wait for, and with no descriptors the
  // sample rate of 8000 can't come from one.
  front.Push(writers::WriteProgramMap({}, {{0x90, 0xC0, 0, {}}}));
  front.Push(WritePes(0xC0, ByteString().Fill(0xD5, 320), {.pts = 0}));
  front.End();
  ASSERT_EQ(front.Frames().size(), 1u);
  EXPECT_EQ(front.Frames()[0].info.audio.sample_rate, 8000u);
}

TEST(ProgramStream, DeciphersWithTheKey) {
  const uint8_t key[16] = {0x00, 0x11, 0x22, 0x33, 0x44, 0x55, 0x66, 0x00,
                           0x88, 0x99, 0xAA, 0xBB, 0xCC, 0xDD, 0xEE, 0xFF};
  const auto pictures = writers::ReadElementaryStream(kData + "h264.264");
  struct Case {
    const char* file;
    uint32_t scrambling;
  };
  for (const Case& c : {Case{"h264.aes10", 2}, Case{"h264.aes3", 1}}) {
    ByteString enciphered = writers::ReadFile(kData + c.file);
    enciphered.resize(pictures[0].data.size());
    ByteString stream = WritePack(0, 0);
    // The packet isn't marked as the end of a frame, so the picture comes out only with End.
    stream.Add(Map(kH264)).Add(WritePes(0xE0, enciphered, {.pts = 0, .scrambling = c.scrambling}));

    FrontEnd open(kFormatProgramStream);
    IDMX_SetDecrptKey(open.Handle(), key, 128, 1);
    open.Push(stream);
    open.End();
    ASSERT_EQ(open.Frames().size(), 1u);
    EXPECT_EQ(open.Frames()[0].data, pictures[0].data);

    FrontEnd locked(kFormatProgramStream);
    locked.Push(stream);
    locked.End();
    ASSERT_EQ(locked.Frames().size(), 1u);
    EXPECT_EQ(locked.Frames()[0].info.encryption, c.scrambling | kIdmxNoKey);
    EXPECT_TRUE(locked.Frames()[0].data.empty());
  }
}

// The first picture is at 59.900 s on February 28. The fourth lies 3 * 40 = 120 ms later, at
// 60.020, which is 20 ms past midnight on February 29.
TEST(ProgramStream, TheDevicesClockRunsOverMidnight) {
  FrontEnd front(kFormatProgramStream);
  // Pictures and sound take turns, so frame 6 is the picture numbered 3.
  front.Push(Recording("h264.264", kH264));
  const _IDMX_SYSTEMTIME& first = front.Frames()[0].info.time;
  EXPECT_EQ(first.month * 100 + first.day, 228);
  EXPECT_EQ(first.second * 1000 + first.millisecond, 59900);
  const _IDMX_SYSTEMTIME& later = front.Frames()[6].info.time;  // the fourth picture
  EXPECT_EQ(later.month * 100 + later.day, 229);
  EXPECT_EQ(later.hour * 100000 + later.second * 1000 + later.millisecond, 20);
}

// What comes behind the first picture, in a stream that has the maker's descriptors.
FrontEnd::Frame AfterAPicture(const ByteString& private_frame, uint8_t stream_id = 0xBD) {
  const auto picture = writers::ReadElementaryStream(kData + "h264.264")[0];
  FrontEnd front(kFormatProgramStream);
  front.Push(WritePack(0, 0));
  front.Push(Map(kH264));
  front.Push(WritePes(0xE0, picture.data, {.pts = 9000}));
  front.Push(WritePes(stream_id, private_frame, {.pts = 9000, .frame_end = true}));
  front.End();
  // Anything but exactly two frames gives a zeroed Frame, so the callers read empty data or codec
  // 0 as a packet that gave nothing.
  return front.Frames().size() == 2 ? front.Frames()[1] : FrontEnd::Frame{};
}

TEST(ProgramStream, AStreamGoesBackBeforeItsFirstPicture) {
  constexpr uint64_t kHour = 3600 * 90000ull;
  FrontEnd front(kFormatProgramStream);
  // The stream starts at hour 2, goes back to 1 and then on to 3, with a reset before each part.
  for (const uint64_t hour : {2, 1, 3}) {
    IDMX_Reset(front.Handle(), 0);
    const size_t before = front.Frames().size();
    front.Push(Recording("h264.264", kH264, hour * kHour));
    ASSERT_GT(front.Frames().size(), before);
    // Times stay relative to the first part even after a reset. Hour 1 gives (1 - 2) * 3600000 =
    // -3600000 ms, which the unsigned field holds wrapped, hence the cast.
    EXPECT_EQ(static_cast<int32_t>(front.Frames()[before].info.video.relative_time), (int(hour) - 2) * 3600000);
  }
}

TEST(ProgramStream, PrivateFramesLoseTheirHeader) {
  struct Case {
    uint16_t type;
    uint32_t sub_type, value;
    size_t skipped;  // bytes in front
  };
  const Case cases[] = {{4, 5, 0x12345678, 12},    {6, 5, 0x12345678, 12}, {8, 0, 0, 4},
                        {0x101, 5, 0xFFFFFFFF, 0}, {0x104, 0, 0, 12},      {0x200, 0, 0xFFFFFFFF, 12}};
  // Bytes 0 and 1 give the sub-type 5. The value is put together from 12 34 and 56 78, leaving out
  // the zero byte in front of each pair. These 8 bytes and the 4 of the frame's header make the 12
  // that are skipped for some types.
  ByteString body{0x00, 0x05, 0x00, 0x12, 0x34, 0x00, 0x56, 0x78};
  body.Fill(0x77, 88);
  for (const Case& c : cases) {
    const ByteString frame = PrivateFrame(c.type, body);
    const FrontEnd::Frame out = AfterAPicture(frame);
    EXPECT_EQ(out.info.codec, kCodecPrivateData);
    EXPECT_EQ(out.info.private_data.type, c.type);
    EXPECT_EQ(out.info.private_data.sub_type, c.sub_type) << c.type;
    EXPECT_EQ(out.info.private_data.value, c.value) << c.type;
    EXPECT_EQ(out.data, ByteString(frame.begin() + static_cast<ptrdiff_t>(c.skipped), frame.end())) << c.type;
  }
  // Frames of type 10 give no data.
  EXPECT_TRUE(AfterAPicture(PrivateFrame(10, body)).data.empty());
  ByteString wrong_length = PrivateFrame(4, body);
  // Now the body is one byte shorter than the length that its header tells, and the frame gives no
  // data.
  wrong_length.pop_back();
  EXPECT_TRUE(AfterAPicture(wrong_length).data.empty());
  EXPECT_EQ(AfterAPicture(PrivateFrame(0x101, {})).info.codec, 0u);  // a header that is cut
}

// Other muxers send sound while a large picture is still on its way.
TEST(ProgramStream, SoundMayLieWithinAPicture) {
  const auto pictures = writers::ReadElementaryStream(kData + "h264.264");
  const ByteString sound = ByteString().Fill(0xD5, 320);
  FrontEnd front(kFormatProgramStream);
  front.Push(WritePack(0, 0));
  front.Push(writers::WriteProgramMap({}, {{kH264, 0xE0, 0, {}}, {0x90, 0xC0, 0, {}}}));
  for (uint64_t i = 0; i < 3; ++i) {
    const std::span<const uint8_t> picture(pictures[i].data);
    // The first 50 bytes carry the time; the rest follows behind the sound without one and has to
    // be joined to them.
    front.Push(WritePes(0xE0, picture.first(50), {.pts = i * kFrame}));
    front.Push(WritePes(0xC0, sound, {.pts = i * kFrame}));
    front.Push(WritePes(0xE0, picture.subspan(50), {}));
  }
  front.End();
  std::vector<ByteString> frames[2];
  // The kind serves as the index, which needs kIdmxVideo to be 0 and kIdmxAudio to be 1.
  for (const auto& frame : front.Frames()) frames[frame.info.kind].push_back(frame.data);
  ASSERT_EQ(frames[0].size(), 3u);
  for (size_t i = 0; i < 3; ++i) EXPECT_TRUE(frames[0][i] == pictures[i].data) << i;
  // The first piece of sound comes before the first picture is whole, so it may be missing.
  EXPECT_GE(frames[1].size(), 2u);
}

TEST(ProgramStream, WatermarksOpenWithTheirPictureAndTheKey) {
  const ByteString text{'a', ' ', 'm', 'a', 'r', 'k'};
  // Puts 2 + 8 + 2 = 12 bytes in front of the enciphered text. The value named rounds tells the
  // kind of encryption, 1 for the .aes3 file and 2 for the .aes10 file, and comes back as the
  // sub-type.
  const auto watermark = [](const char* file, uint16_t rounds) {
    ByteString body;
    body.Big(rounds, 2).Fill(0, 8).Big(0x0200, 2).Add(writers::ReadFile(kData + file));
    return PrivateFrame(2, body);
  };
  const WatermarkKey key = {'w', 'a', 't', 'e', 'r', 'm', 'a', 'r', 'k', 'k', 'e', 'y'};
  // Has to run before SetSystemKeys: without the key the watermark gives no data. The key belongs
  // to no handle, so it also serves the front ends that AfterAPicture makes later.
  EXPECT_TRUE(AfterAPicture(watermark("watermark.aes3", 1)).data.empty());
  SetSystemKeys(nullptr, &key);
  for (const auto& [file, rounds] : {std::pair{"watermark.aes3", 1}, std::pair{"watermark.aes10", 2}}) {
    const FrontEnd::Frame frame = AfterAPicture(watermark(file, static_cast<uint16_t>(rounds)));
    ASSERT_EQ(frame.data.size(), 26u);
    EXPECT_EQ(ByteString(frame.data.begin(), frame.data.begin() + 6), text);
    EXPECT_EQ(frame.info.private_data.sub_type, static_cast<uint32_t>(rounds));
  }
  // With the key set, a kind that doesn't match the data still gives nothing.
  EXPECT_TRUE(AfterAPicture(watermark("watermark.aes3", 2)).data.empty());
}

}  // namespace
