#include <gtest/gtest.h>

#include <string>

#include "tests/demux/FrontEnd.h"
#include "tests/writers/ElementaryStream.h"
#include "tests/writers/OwnFormat.h"

namespace {

using writers::ByteString;
using writers::OwnBlock;
using writers::OwnFormatWriter;
using writers::OwnGroup;
const std::string kData = TEST_DATA_DIR "/demux/";

constexpr uint16_t kVideoI = 0x1003, kVideoP = 0x1004, kVideoB = 0x1005;

// H.264 with a piece of sound behind every picture.
ByteString Recording() {
  OwnFormatWriter writer({.system_format = 1, .video_codec = 0x100, .audio_codec = 0x7111});
  ByteString sound = writers::ReadFile(kData + "tone.al");
  // Each picture takes the next 320 bytes, which at 8000 samples a second and one byte each last
  // 40 ms, as long as a picture at 25 a second. The range isn't checked, so tone.al has to hold
  // 320 bytes for every picture.
  size_t heard = 0;
  for (const auto& frame : writers::ReadElementaryStream(kData + "h264.264")) {
    writer.Video(frame.data, frame.type);
    writer.Audio(
        ByteString(sound.begin() + static_cast<ptrdiff_t>(heard), sound.begin() + static_cast<ptrdiff_t>(heard + 320)));
    heard += 320;
  }
  return writer.Bytes();
}

TEST(OwnFormat, GivesBackWhatWentIn) {
  FrontEnd front(kFormatOwn);
  front.Push(Recording());
  auto pictures = writers::ReadElementaryStream(kData + "h264.264");
  ByteString sound;
  // Counts the pictures only, since sound lies between them in the list of frames; it is the index
  // into the source and the frame number expected.
  size_t picture = 0;
  for (const auto& frame : front.Frames()) {
    if (frame.info.kind == kIdmxAudio) {
      EXPECT_EQ(frame.info.codec, kCodecG711A);
      EXPECT_EQ(frame.info.audio.sample_rate, 8000u);
      sound.Add(frame.data);
      continue;
    }
    ASSERT_LT(picture, pictures.size());
    const auto& video = frame.info.video;
    EXPECT_EQ(frame.data, pictures[picture].data);
    EXPECT_EQ(video.frame_type, pictures[picture].type == 'I' ? kFrameI : kFrameP);
    EXPECT_EQ(video.relative_frame_number, picture);
    // One tick is 15.625 ms, so a tolerance of 16 allows for the rounding of a single tick.
    EXPECT_NEAR(video.relative_time, picture * 40, 16);  // the format counts in 1/64 s
    EXPECT_EQ(video.width, 176);
    EXPECT_EQ(video.height, 144);
    EXPECT_EQ(video.frame_interval, 40u);
    ++picture;
  }
  EXPECT_EQ(picture, pictures.size());
  ByteString original = writers::ReadFile(kData + "tone.al");
  // Only 24 pieces were written, so the rest of the file is cut off before comparing.
  original.resize(24 * 320);
  EXPECT_EQ(sound, original);
}

TEST(OwnFormat, ChunksOfAnySizeGiveTheSameFrames) {
  ByteString recording = Recording();
  FrontEnd whole(kFormatOwn);
  whole.Push(recording);
  // 24 pictures and as many pieces of sound. Without this check, two empty lists would compare as
  // equal below.
  ASSERT_EQ(whole.Frames().size(), 48u);
  // A chunk of 1 puts a break at every byte, and 40 ends the first chunk just behind the head.
  for (size_t chunk : {1, 7, 40, 188, 4096}) {
    FrontEnd pieces(kFormatOwn);
    pieces.Push(recording, chunk);
    EXPECT_EQ(pieces.Frames(), whole.Frames()) << chunk;
  }
}

TEST(OwnFormat, StartsWithTheFirstKeyFrame) {
  OwnFormatWriter writer({.system_format = 1, .video_codec = 0x100, .audio_codec = 0x7111});
  auto pictures = writers::ReadElementaryStream(kData + "h264.264");
  writer.Video(pictures[1].data, 'P');
  writer.Audio(ByteString().Fill(0xD5, 320));
  writer.Video(pictures[8].data, 'I');
  writer.Audio(ByteString().Fill(0xD5, 320));
  FrontEnd front(kFormatOwn);
  front.Push(writer.Bytes());
  ASSERT_EQ(front.Frames().size(), 2u);
  EXPECT_EQ(front.Frames()[0].info.video.relative_time, 0u);
  EXPECT_EQ(front.Frames()[0].info.video.relative_frame_number, 0u);
  EXPECT_EQ(front.Frames()[0].data, pictures[8].data);
  EXPECT_EQ(front.Frames()[1].info.kind, kIdmxAudio);
}

// Recordings of sound alone, and those whose video this format can't carry, are still heard.
TEST(OwnFormat, SoundWaitsForNoVideoThatWillNotCome) {
  for (uint16_t codec : {0, 5}) {
    OwnFormatWriter writer({.system_format = 1, .video_codec = codec, .audio_codec = 0x7111});
    writer.Audio(ByteString().Fill(0xD5, 320));
    FrontEnd front(kFormatOwn);
    front.Push(writer.Bytes());
    IDMX_Reset(front.Handle(), 0);
    writer.Audio(ByteString().Fill(0x55, 320));
    // Only the newest group is pushed: 48 bytes of group header, 20 of block header and 320 of
    // sound, 388 in all. The head isn't given again, so the second frame shows that the front end
    // still knows the codecs after IDMX_Reset.
    front.Push(std::span(writer.Bytes()).last(48 + 20 + 320));
    EXPECT_EQ(front.Frames().size(), 2u);
  }
}

ByteString PrivatePicture(uint8_t mark, size_t size) {
  ByteString picture;
  return picture.Fill(mark, size);
}

// Pictures of the private profile keep their block headers: 20 bytes each.
TEST(OwnFormat, JoinsThePicturesThatAGroupAnnounces) {
  struct Case {
    std::vector<OwnGroup> groups;
    std::vector<std::pair<uint32_t, size_t>> frames;  // type and bytes
  };
  auto picture = [](uint16_t type) { return OwnBlock{type, PrivatePicture(0xEE, 100)}; };
  // This block comes out as its 30 bytes alone, without the 20 of its header, unlike the pictures.
  OwnBlock statistics{0x2002, PrivatePicture(0x77, 30)};
  const OwnGroup key{0, 0, 0x1001, {picture(kVideoI)}};
  // A picture counts 100 + 20 bytes, so a P picture with two B pictures makes one frame of 3 * 120
  // = 360, and with one B picture 240. In the last case the private block parts the P picture from
  // the B picture, and neither gives a frame.
  const Case cases[] = {
      {{key, {1, 3, 0x1003, {picture(kVideoP), picture(kVideoB), picture(kVideoB)}}},
       {{kFrameI, 120}, {kFrameTwoB, 360}}},
      {{key, {1, 3, 0x1003, {picture(kVideoP), picture(kVideoB)}}}, {{kFrameI, 120}, {kFrameOneB, 240}}},
      {{key, {1, 3, 0x1003, {picture(kVideoP)}}}, {{kFrameI, 120}, {kFrameP, 120}}},
      // A B picture with nothing to follow is no frame.
      {{key, {1, 3, 0x1003, {picture(kVideoB)}}}, {{kFrameI, 120}}},
      // A key frame ends an unfinished group.
      {{key, {1, 3, 0x1003, {picture(kVideoP), picture(kVideoB)}}, key},
       {{kFrameI, 120}, {kFrameOneB, 240}, {kFrameI, 120}}},
      // Private data between the pictures go out alone.
      {{key, {1, 3, 0x1003, {picture(kVideoP), statistics, picture(kVideoB)}}}, {{kFrameI, 120}, {0, 30}}},
  };
  for (const Case& c : cases) {
    OwnFormatWriter writer({.system_format = 1, .video_codec = 1});
    for (const auto& group : c.groups) writer.Group(group);
    FrontEnd front(kFormatOwn);
    // End isn't called, so the frames expected are those that come from the pushed bytes alone.
    front.Push(writer.Bytes());
    std::vector<std::pair<uint32_t, size_t>> frames;
    for (const auto& frame : front.Frames()) {
      // What isn't video gets type 0, which is how the statistics appear as {0, 30}.
      frames.emplace_back(frame.info.kind == kIdmxVideo ? frame.info.video.frame_type : 0, frame.data.size());
    }
    EXPECT_EQ(frames, c.frames);
  }
}

TEST(OwnFormat, AJoinedFrameIsWhereItsFirstPictureIs) {
  OwnFormatWriter writer({.system_format = 1, .video_codec = 1});
  OwnBlock p{kVideoP, PrivatePicture(1, 50)}, b{kVideoB, PrivatePicture(2, 50)};
  writer.Group({7, 64, 0x1001, {{kVideoI, PrivatePicture(0, 50)}}});
  writer.Group({8, 128, 0x1003, {p, b, b}});
  FrontEnd front(kFormatOwn);
  front.Push(writer.Bytes());
  ASSERT_EQ(front.Frames().size(), 2u);
  // The groups lie 128 - 64 = 64 ticks apart, which is 1000 ms. The relative number is 8 - 7 = 1,
  // while frame_number stays the 8 that was written.
  EXPECT_EQ(front.Frames()[1].info.video.relative_time, 1000u);
  EXPECT_EQ(front.Frames()[1].info.video.relative_frame_number, 1u);
  EXPECT_EQ(front.Frames()[1].info.video.frame_number, 8u);
}

TEST(OwnFormat, DeviceTimeRunsOnFromTheKeyFrame) {
  auto pictures = writers::ReadElementaryStream(kData + "h264.264");
  auto run = [&](uint32_t year) {
    OwnFormatWriter writer({.system_format = 1, .video_codec = 0x100});
    uint32_t start = writers::PackTime({year, 2, 28, 23, 59, 59});
    writer.Group({0, 64, 0x1001, {{kVideoI, pictures[0].data}}, 176, 144, 25, start});
    // This group lies 144 - 64 = 80 ticks behind the key frame, or 1.25 s, and tells the same
    // start again. From 23:59:59 that leads to 00:00:00.250 of the next day, which can come only
    // from the ticks: March 1 in 2023 and February 29 in 2024.
    writer.Group({1, 128 + 16, 0x1003, {{kVideoP, pictures[1].data}}, 176, 144, 25, start});
    FrontEnd front(kFormatOwn);
    front.Push(writer.Bytes());
    return front.Frames().at(1).info.time;
  };
  auto plain = run(2023);
  EXPECT_EQ(plain.month * 100 + plain.day, 301);
  EXPECT_EQ(plain.second, 0);
  EXPECT_EQ(plain.millisecond, 250);
  auto leap = run(2024);
  EXPECT_EQ(leap.month * 100 + leap.day, 229);
}

// Key frames tell whole seconds, wherever in them they lie.
TEST(OwnFormat, DeviceTimeRunsEvenlyAcrossKeyFrames) {
  struct Key {
    uint32_t time;  // 1/64 s
    uint32_t told;  // s
    int is;         // ms
  };
  // Time is missing before the last one.
  constexpr Key kKeys[] = {{64, 10, 10000}, {224, 12, 12500}, {384, 15, 15000}, {544, 17, 17500}, {704, 22, 22000}};
  const auto pictures = writers::ReadElementaryStream(kData + "h264.264");
  OwnFormatWriter writer({.system_format = 1, .video_codec = 0x100});
  for (const Key& key : kKeys) {
    const uint32_t told = writers::PackTime({2024, 2, 28, 23, 59, key.told});
    writer.Group({0, key.time, 0x1001, {{kVideoI, pictures[0].data}}, 176, 144, 20, told});
  }
  FrontEnd front(kFormatOwn);
  front.Push(writer.Bytes());
  ASSERT_EQ(front.Frames().size(), std::size(kKeys));
  for (size_t i = 0; i < std::size(kKeys); ++i) {
    const auto& time = front.Frames()[i].info.time;
    EXPECT_EQ(time.second * 1000 + time.millisecond, kKeys[i].is) << i;
  }
}

TEST(OwnFormat, DeciphersWithTheKey) {
  const uint8_t key[16] = {0x00, 0x11, 0x22, 0x33, 0x44, 0x55, 0x66, 0x00,
                           0x88, 0x99, 0xAA, 0xBB, 0xCC, 0xDD, 0xEE, 0xFF};
  auto pictures = writers::ReadElementaryStream(kData + "h264.264");
  ByteString enciphered = writers::ReadFile(kData + "h264own.aes10");
  // The file goes on behind the first picture; enciphering keeps the length, so the clear size
  // finds its end.
  enciphered.resize(pictures[0].data.size());
  OwnFormatWriter writer({.system_format = 1, .video_codec = 0x100});
  writer.Group({0, 0, 0x1001, {{kVideoI, enciphered, 2}}});

  FrontEnd locked(kFormatOwn);
  locked.Push(writer.Bytes());
  ASSERT_EQ(locked.Frames().size(), 1u);
  // Without a key the frame is still given, but empty, and kIdmxNoKey is added to the encryption
  // that the block tells.
  EXPECT_EQ(locked.Frames()[0].info.encryption, 2 | kIdmxNoKey);
  EXPECT_TRUE(locked.Frames()[0].data.empty());

  FrontEnd open(kFormatOwn);
  EXPECT_EQ(IDMX_SetDecrptKey(open.Handle(), key, 128, 1), 0u);
  // A key length of 64 is refused, and the key set by the call before stays in force, as the
  // picture below shows.
  EXPECT_EQ(IDMX_SetDecrptKey(open.Handle(), key, 64, 1), 0x80000005u);
  open.Push(writer.Bytes());
  ASSERT_EQ(open.Frames().size(), 1u);
  EXPECT_EQ(open.Frames()[0].data, pictures[0].data);
}

// A block's header is read before the frame is deciphered and again behind it.
TEST(OwnFormat, PrivateProfileIsEncipheredBehindTheBlockHeader) {
  const uint8_t key[16] = {0x2b, 0x7e, 0x15, 0x16, 0x28, 0xae, 0xd2, 0xa6,
                           0xab, 0xf7, 0x15, 0x88, 0x09, 0xcf, 0x4f, 0x3c};
  const ByteString enciphered = {0x91, 0x41, 0x91, 0xc5, 0xa8, 0xa3, 0xa4, 0x45,
                                 0x0d, 0x00, 0xb1, 0x9b, 0x28, 0x09, 0x99, 0x8e};
  const ByteString clear = {0x32, 0x43, 0xf6, 0xa8, 0x88, 0x5a, 0x30, 0x8d,
                            0x31, 0x31, 0x98, 0xa2, 0xe0, 0x37, 0x07, 0x34};
  OwnFormatWriter writer({.system_format = 1, .video_codec = 1});
  // These 16 bytes are the three-round example of the Aes test in test_payload.cpp, so encryption
  // 2 stands for three rounds in this profile.
  writer.Group({0, 0, 0x1001, {{kVideoI, enciphered, 2}}});
  FrontEnd front(kFormatOwn);
  IDMX_SetDecrptKey(front.Handle(), key, 128, 1);
  front.Push(writer.Bytes());
  ASSERT_EQ(front.Frames().size(), 1u);
  ByteString data = front.Frames()[0].data;
  // The frame keeps the 20 bytes of its block header, so the deciphered data begin behind them.
  EXPECT_EQ(ByteString(data.begin() + 20, data.end()), clear);
}

// Each case overwrites four bytes of a sound group, lowest byte first, and puts that group between
// the head and the rest of a good recording. The good part holds 48 frames, of which at most one
// may be lost.
TEST(OwnFormat, HostileFieldsCostOneFrameAtMost) {
  ByteString good = Recording();
  struct Case {
    const char* what;
    OwnGroup group;
    size_t at;
    uint32_t value;
  };
  auto pictures = writers::ReadElementaryStream(kData + "h264.264");
  OwnGroup group{0, 0, 0x1001, {{kVideoI, pictures[0].data}}};
  // Offset 48 + 16 is the block's length, behind the group header. With a header of 20 bytes,
  // 0xFFFFFFF0 + 20 wraps to 4 in 32 bits, so a sum checked carelessly would look small. The month
  // is four bits wide from bit 22: 15 << 22 is 0x03C00000.
  const Case cases[] = {
      {"block of 4 GiB", group, 48 + 16, 0xFFFFFFFF},
      {"length that wraps with its header", group, 48 + 16, 0xFFFFFFF0},
      {"picture of 65535 x 65535", group, 20, 0xFFFFFFFF},
      {"no picture size", group, 20, 0},
      {"frame rate below its offset", group, 28, 0},
      {"month 0 and day 0", group, 44, 0},
      {"month 15", group, 44, 0x03C00000},
      {"seven blocks", group, 16, 0x1007},
  };
  for (const Case& c : cases) {
    ByteString bytes = WriteOwnGroup(c.group);
    for (size_t i = 0; i < 4; ++i) bytes[c.at + i] = static_cast<uint8_t>(c.value >> (8 * i));
    FrontEnd front(kFormatOwn);
    front.Push(std::span(good).first(40));
    front.Push(bytes);
    front.Push(std::span(good).subspan(40));
    EXPECT_GE(front.Frames().size(), 47u) << c.what;
  }
}

}  // namespace
