/*
 * Checks the demuxer on files built for one odd case each, and on a fragmented recording that is
 * cut, joined or restarted. ReadFrames goes through a temporary file, PushFrames hands over the
 * bytes with the index in front; several tests demand the same frames of both. Expected frames are
 * written with Stream from the units that Sample put into the track, so that a test shows what was
 * added, dropped or joined.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <ctime>
#include <string>

#include "tests/iso_demux/Demuxer.h"
#include "tests/iso_demux/IsoWriter.h"
#include "tests/writers/ElementaryStream.h"
#include "tests/writers/PacketList.h"

namespace {

using writers::ByteString;
using writers::TemporaryFile;
using Frames = std::vector<ByteString>;

// The low five bits of the first byte are the H.264 unit type: 0x65 gives 5, a key picture, 0x41
// gives 1, another picture, and 0x09 gives 9, the delimiter.
const ByteString kKeyPicture = {0x65, 1, 2, 3};
const ByteString kPicture = {0x41, 4, 5, 6};
const ByteString kDelimiter = {0x09, 0x10};

Frames Data(const std::vector<IsoFrame>& frames) {
  Frames data;
  for (const IsoFrame& frame : frames) data.push_back(frame.data);
  return data;
}
Frames ReadFrames(const std::vector<IsoTrack>& tracks) {
  const TemporaryFile file(IsoFile(tracks));
  return Data(IsoDemuxer(file.Path()).ReadAll());
}
// Pushed bytes come in order, so the index has to precede the samples that it describes.
Frames PushFrames(const std::vector<IsoTrack>& tracks) {
  return Data(IsoDemuxer().Push(IsoFile(tracks, true)));
}

// Samples that begin with an access unit delimiter, repeat the parameter sets and hold an empty unit.
TEST(Restore, StoredParameterSetsStandInFrontOfAKeyFramesOwn) {
  const IsoTrack track{.samples = {Sample({kDelimiter, kSps, kPps, {}, kKeyPicture}), Sample({kDelimiter, kPicture})}};
  const ByteString second = Stream({kDelimiter, kPicture});
  // Reading puts the stored sets behind the delimiter, pushing puts them in front. Both keep the
  // sample's own sets and drop the unit of length 0. The second sample is no key frame and gets
  // nothing.
  EXPECT_EQ(ReadFrames({track}), (Frames{Stream({kDelimiter, kSps, kPps, kSps, kPps, kKeyPicture}), second}));
  EXPECT_EQ(PushFrames({track}), (Frames{Stream({kSps, kPps, kDelimiter, kSps, kPps, kKeyPicture}), second}));
}

// An encoder that changed its settings told so once.
TEST(Restore, StoredParameterSetsDoNotUndoLaterOnes) {
  const ByteString other = {0x68, 0xEE};
  const IsoTrack track{.samples = {Sample({kKeyPicture}), Sample({other, kPicture}), Sample({kKeyPicture})},
                       .keys = {1, 3}};
  // The third sample is listed as a key frame, yet no sets are put in front of it: kPps and other
  // both begin with a 1 bit behind the unit header, which makes them picture parameter set 0, so
  // the stored one would replace the later one.
  const Frames expected = {Stream({kSps, kPps, kKeyPicture}), Stream({other, kPicture}), Stream({kKeyPicture})};
  EXPECT_EQ(PushFrames({track}), expected);
  const TemporaryFile file(IsoFile({track}));
  IsoDemuxer demuxer(file.Path());
  EXPECT_EQ(Data(demuxer.ReadAll()), expected);
  // Going back to the first frame makes the stored sets due again.
  ASSERT_TRUE(demuxer.Read(kIsoByNumber, 0));
  EXPECT_EQ(demuxer.Frames().back().data, expected[0]);
}

TEST(Restore, DescriptionsListTheirSetsInAnyOrderOrLeaveThemToTheSamples) {
  const ByteString vps = {0x40, 1, 1}, sps = {0x42, 1, 2}, pps = {0x44, 1, 3}, other = {0x44, 1, 4};
  const ByteString larger = {0x42, 1, 6}, sei = {0x4E, 1, 5}, picture = {0x26, 1, 0x80};
  // Writes an hvcC box: 22 bytes left at zero, the number of arrays, then for each its unit type,
  // the number of units and the units behind 2-byte lengths. The type comes from the first unit's
  // header, 0x40 >> 1 = 32 for example, so an array must not be empty.
  const auto h265 = [](const char* type, std::initializer_list<Frames> arrays) {
    ByteString sets = ByteString().Fill(0, 22).Big(arrays.size(), 1);
    for (const Frames& units : arrays) {
      sets.Big(units[0][0] >> 1, 1).Big(units.size(), 2);
      for (const ByteString& unit : units) sets.Big(unit.size(), 2).Add(unit);
    }
    return IsoTrack::VideoEntry(type, Box("hvcC", sets));
  };
  // Stored sets come out as video, sequence and picture sets whatever the order of the arrays, and
  // the stored sei is left out. A sample that brings a new sequence set and a picture set gets
  // nothing added; with the sequence set alone it gets the stored ones in front. In the avc3 case
  // 0xE0 and 0 announce no stored sets.
  const struct {
    ByteString entry, sample, frame;
  } cases[] = {
      {h265("hvc1", {{sei}, {pps, other}, {sps}, {vps}}), Sample({picture}), Stream({vps, sps, pps, other, picture})},
      {h265("hev1", {}), Sample({vps, sps, pps, picture}), Stream({vps, sps, pps, picture})},
      // Another format, for which the decoder is to be made; but not without the picture parameter set.
      {h265("hev1", {{vps}, {sps}, {pps}}), Sample({vps, larger, pps, picture}), Stream({vps, larger, pps, picture})},
      {h265("hev1", {{vps}, {sps}, {pps}}), Sample({larger, picture}), Stream({vps, sps, pps, larger, picture})},
      {IsoTrack().entry, Sample({{0x67, 9}, kPps, kKeyPicture}), Stream({{0x67, 9}, kPps, kKeyPicture})},
      {IsoTrack::VideoEntry("avc3", Box("avcC", {1, 0x42, 0, 30, 0xFF, 0xE0, 0})), Sample({kSps, kPps, kKeyPicture}),
       Stream({kSps, kPps, kKeyPicture})},
  };
  for (const auto& c : cases) EXPECT_EQ(ReadFrames({{.entry = c.entry, .samples = {c.sample}}}), Frames{c.frame});
}

TEST(Restore, EveryPictureParameterSetOfTheDescriptionCounts) {
  const ByteString other = {0x68, 0xEE};
  // The low five bits of 0xE1 announce one sequence set. The picture sets have a count byte of
  // their own, here 2.
  ByteString sets = {1, 0x42, 0, 30, 0xFF, 0xE1};
  sets.Big(kSps.size(), 2).Add(kSps).Big(2, 1).Big(kPps.size(), 2).Add(kPps).Big(other.size(), 2).Add(other);
  const IsoTrack track{.entry = IsoTrack::VideoEntry("avc1", Box("avcC", sets)), .samples = {Sample({kKeyPicture})}};
  EXPECT_EQ(ReadFrames({track}), Frames{Stream({kSps, kPps, other, kKeyPicture})});
}

// The bit rate holds the tag that announces the decoder's information.
TEST(Restore, DecoderInformationIsFoundByItsDescriptors) {
  const ByteString information = {0, 0, 1, 0xB0, 1};
  // The length of tag 4 takes four bytes, where 0x80 adds nothing but says that another byte
  // follows: 20 = 13 fixed bytes + 2 for tag 5 and its length + 5 of information. Both rates are
  // 0, 5, 0x58, 0xD8, so a plain search for the byte 5 would stop there and take 0x58 for a length
  // of 88.
  ByteString decoder = {4, 0x80, 0x80, 0x80, 20, 0x20, 0x11, 0, 0, 0, 0, 5, 0x58, 0xD8, 0, 5, 0x58, 0xD8, 5, 5};
  decoder.Add(information);
  // 28 = 3 bytes of this descriptor's own + 25 of the decoder's with its header. The 4 zeros in
  // front are version and flags.
  const ByteString esds = ByteString({0, 0, 0, 0, 3, 28, 0, 1, 0}).Add(decoder);
  const ByteString picture = {0, 0, 1, 0xB6, 0};
  const IsoTrack track{.entry = IsoTrack::VideoEntry("mp4v", Box("esds", esds)), .samples = {picture, picture}};
  EXPECT_EQ(ReadFrames({track}), (Frames{ByteString(information).Add(picture), picture}));

  // It doesn't stand in the way of a layer that a sample brings.
  const ByteString with_layer = ByteString({0, 0, 1, 0x20, 9}).Add(picture);
  // All three are key frames, but once a sample has brought the layer, the information stays away
  // from the third one too.
  EXPECT_EQ(ReadFrames({{.entry = track.entry, .samples = {picture, with_layer, picture}, .keys = {1, 2, 3}}}),
            (Frames{ByteString(information).Add(picture), with_layer, picture}));
}

TEST(Restore, TextAndVehicleDataLoseTheirWrapping) {
  const IsoTrack video{.samples = {Sample({kKeyPicture}), Sample({kPicture})}};
  const IsoTrack text{.handler = "text", .entry = Box("text", {}), .samples = {{0, 2, 'h', 'i'}}};
  // The wrapping is these 12 bytes in front and filler behind, whose last byte counts it, itself
  // included: 3 takes away 0, 0, 3 and leaves "car". Text has just a 2-byte length in front.
  const ByteString header = {1, 2, 3, 4, 5, 6, 7, 8, 9, 0x40, 11, 12};
  const IsoTrack vehicle{.handler = "hint",
                         .entry = Box("rtp ", {}),
                         .samples = {ByteString(header).Add(ByteString{'c', 'a', 'r', 0, 0, 3})}};
  const Frames expected = {Stream({kSps, kPps, kKeyPicture}), {'h', 'i'}, {'c', 'a', 'r'}, Stream({kPicture})};
  EXPECT_EQ(ReadFrames({video, text, vehicle}), expected);
  EXPECT_EQ(PushFrames({video, text, vehicle}), expected);

  // A header that is cut, and more filler than there is.
  const Frames pictures = {expected.front(), expected.back()};
  // One sample ends after 11 of the 12 header bytes, the other claims 9 bytes of filler where 3
  // stand. Neither gives a frame, and the pictures before and behind still come.
  for (const ByteString& damaged : {ByteString(header.begin(), header.end() - 1), ByteString(header).Fill(9, 3)}) {
    const IsoTrack bad{.handler = "hint", .entry = Box("rtp ", {}), .samples = {damaged}};
    EXPECT_EQ(ReadFrames({video, bad}), pictures);
    EXPECT_EQ(PushFrames({video, bad}), pictures);
  }
}

TEST(FileMode, SamplesWithoutADurationComeWithTheNextOneUnlessThatBeginsAnotherPicture) {
  // The bits behind the unit header number the slice's first macroblock: 0xB8 and 0xE0 begin with
  // 1, which is macroblock 0 and thus a new picture, while 0x58 begins with 010, macroblock 1.
  const ByteString key = {0x65, 0xB8, 1}, first_slice = {0x41, 0xE0, 1}, later_slice = {0x41, 0x58, 1};
  const IsoTrack track{.samples = {Sample({key}), Sample({later_slice}), Sample({first_slice}), Sample({first_slice}),
                                   Sample({kPps}), Sample({first_slice})},
                       .durations = {0, 40, 0, 40, 0, 0}};
  const TemporaryFile file(IsoFile({track}));
  IsoDemuxer demuxer(file.Path());
  // Samples 1 and 2 join, as the first lasts 0 ms and the second goes on with its picture. Sample
  // 3 lasts 0 ms too, but sample 4 begins another picture. Sample 5 is a mere parameter set and
  // goes with sample 6.
  EXPECT_EQ(Data(demuxer.ReadAll()), (Frames{Stream({kSps, kPps, key, later_slice}), Stream({first_slice}),
                                             Stream({first_slice}), Stream({kPps, first_slice})}));
  EXPECT_EQ(demuxer.Frames().back().info.last_frame, 1u);
}

TEST(FileMode, ASampleThatFailsIsPassedOver) {
  // The second sample claims a unit of 0xFFFFFFFF bytes. The third ends in two stray bytes, too
  // few for a length, which are dropped while its picture is kept.
  const IsoTrack track{.samples = {Sample({kKeyPicture}), {0xFF, 0xFF, 0xFF, 0xFF, 1}, Sample({kPicture}).Fill(9, 2)}};
  const TemporaryFile file(IsoFile({track}));
  IsoDemuxer demuxer(file.Path());
  // With both sets the first frame takes 3 * (4 + 4) = 24 bytes, more than the 10 given here. It
  // is not offered again: the next read already meets the broken sample.
  EXPECT_FALSE(demuxer.Read(kIsoNextFrame, 0, 10));
  EXPECT_EQ(demuxer.Result(), kIsoSmallBuffer);
  EXPECT_FALSE(demuxer.Read());
  EXPECT_EQ(demuxer.Result(), kIsoFileFailure);
  EXPECT_TRUE(demuxer.Read());
  EXPECT_FALSE(demuxer.Read());
  EXPECT_EQ(demuxer.Result(), kIsoEndOfVideo);
  EXPECT_EQ(Data(demuxer.Frames()), Frames{Stream({kPicture})});
}

TEST(Open, RefusesWhatItCannotPlay) {
  const Frames samples = {Sample({kKeyPicture})};
  const IsoTrack video{.samples = samples};
  const IsoTrack sound{.handler = "soun", .entry = Box("alaw", ByteString().Fill(0, 28)), .samples = samples};
  const IsoTrack foreign{.handler = "tmcd", .samples = samples};
  struct Case {
    std::vector<IsoTrack> tracks;
    uint32_t opened, first_frame;
  };
  // Sound tracks count towards a limit: behind three of them the video is still found, behind four
  // it is not. Tracks of a foreign handler don't count, although their entry is that of H.264, and
  // a file with nothing else does not open.
  const Case cases[] = {
      {{video}, kIsoOk, kIsoOk},
      {{sound}, kIsoOk, kIsoEndOfVideo},
      {{sound, sound, sound, video, foreign}, kIsoOk, kIsoOk},
      {{sound, sound, sound, sound, video}, kIsoOk, kIsoEndOfVideo},
      {{foreign, foreign, foreign, foreign, video}, kIsoOk, kIsoOk},
      {{foreign}, kIsoNotSupported, 0},
  };
  for (const Case& c : cases) {
    const TemporaryFile file(IsoFile(c.tracks));
    IsoDemuxer demuxer(file.Path());
    ASSERT_EQ(demuxer.Result(), c.opened);
    if (c.opened != kIsoOk) continue;
    demuxer.Read();
    EXPECT_EQ(demuxer.Result(), c.first_frame);
  }
  // A directory, a name of 256 characters and a movie box with nothing in it. The name fails as a
  // parameter, the others as files.
  EXPECT_EQ(IsoDemuxer("/").Result(), kIsoFileFailure);
  EXPECT_EQ(IsoDemuxer(std::string(256, 'a').c_str()).Result(), kIsoParameter);
  EXPECT_EQ(IsoDemuxer(TemporaryFile(Box("moov", {})).Path()).Result(), kIsoFileFailure);
}

TEST(Open, PicturesOfChaptersDoNotReplaceTheVideo) {
  // Both tracks have the handler "vide", so it takes the sample entry to tell the stills from the
  // video.
  const std::vector<IsoTrack> tracks = {{.samples = {Sample({kKeyPicture})}},
                                        {.entry = IsoTrack::VideoEntry("jpeg", {}), .samples = {{0xFF, 0xD8}}}};
  EXPECT_EQ(ReadFrames(tracks), Frames{Stream({kSps, kPps, kKeyPicture})});
}

TEST(Open, PaddingMayStandInFrontOfTheTracks) {
  ByteString bytes = IsoFile({{.samples = {Sample({kKeyPicture})}}});
  constexpr char kFirst[] = "mvhd";
  const ByteString padding = {'f', 'r', 'e', 'e'};
  // Just the type is overwritten and the size stays, so the offsets remain right. kFirst + 4 keeps
  // the closing zero of the string out of the search.
  std::copy(padding.begin(), padding.end(), std::search(bytes.begin(), bytes.end(), kFirst, kFirst + 4));
  const TemporaryFile file(bytes);
  EXPECT_TRUE(IsoDemuxer(file.Path()).Read());
}

// Some muxers write a list of key frames or of delays with nothing in it, for sound as well.
TEST(Open, EmptyListsAreAsGoodAsNone) {
  std::vector<IsoTrack> tracks = {
      {.samples = {Sample({kKeyPicture}), Sample({kPicture})}, .keys = {}},
      {.handler = "soun", .entry = Box("alaw", ByteString().Fill(0, 28)), .samples = {{1}, {2}}, .keys = {}}};
  const Frames read = ReadFrames(tracks), pushed = PushFrames(tracks);
  ASSERT_EQ(read.size(), 3u);  // up to the last picture
  ASSERT_EQ(pushed.size(), 4u);
  for (IsoTrack& track : tracks) track.empty_lists = true;
  EXPECT_EQ(ReadFrames(tracks), read);
  EXPECT_EQ(PushFrames(tracks), pushed);
}

// Recorders that fear for their power keep an old index in what counts as free room.
TEST(Stream, IsReadFromBoxToBox) {
  const IsoTrack track{.samples = {Sample({kKeyPicture}), Sample({kPicture}), Sample({kPicture})}};
  const ByteString type = Box("ftyp", {'i', 's', 'o', 'm'});
  // A whole file with index and media inside one box: whoever searches for the letters moov,
  // instead of stepping from box to box, ends up in the old index.
  const ByteString old = Box("free", IsoFile({{.samples = {Sample({kKeyPicture})}}}, true));
  const Frames expected = ReadFrames({track});
  for (const ByteString& first : {ByteString(type).Add(old), old, ByteString(), Box("wide", {})}) {
    // Pieces of 7 bytes split every box header, as it has at least 8.
    for (const size_t piece : {size_t{7}, SIZE_MAX}) {
      EXPECT_EQ(Data(IsoDemuxer().Push(IsoFile({track}, true, first), piece)), expected) << first.size();
    }
  }
}

// What a file says about its codec may be cut, lie about its length or stand nowhere.
TEST(Descriptions, ThatCannotBeUsedFailTheirFrames) {
  const auto h264 = [](const ByteString& sets) { return IsoTrack::VideoEntry("avc1", Box("avcC", sets)); };
  // In turn: a unit of 9 bytes of which none follow, one of 0xFFFF bytes of which one follows, a
  // set that is all there but 9000 bytes long, and an entry without its avcC box.
  const struct {
    ByteString entry;
    uint32_t result;
  } cases[] = {
      {IsoTrack::VideoEntry("hvc1", Box("hvcC", ByteString().Fill(0, 22).Big(0x01200001, 4).Big(9, 2))), kIsoBadSize},
      {h264({1, 0x42, 0, 30, 0xFF, 0xE1, 0xFF, 0xFF, 0x67}), kIsoBadSize},
      {h264(ByteString{1, 0x42, 0, 30, 0xFF, 0xE1}.Big(9000, 2).Fill(0x67, 9000).Big(0, 1)), kIsoBadSize},
      {IsoTrack::VideoEntry("avc1", {}), kIsoFileFailure},
  };
  for (const auto& c : cases) {
    const TemporaryFile file(IsoFile({{.entry = c.entry, .samples = {Sample({kPicture})}}}));
    IsoDemuxer demuxer(file.Path());
    demuxer.Read();
    EXPECT_EQ(demuxer.Result(), c.result) << &c - cases;
  }
  // A run of chunks names the first description as 0 or 1, and there is no second one.
  for (const uint8_t number : {0, 1, 2}) {
    ByteString bytes = IsoFile({{.samples = {Sample({kPicture})}}});
    constexpr char kRuns[] = "stsc";
    // From the type on come 4 bytes of name, 4 of version and flags and 4 for the number of runs,
    // then first chunk, samples per chunk and description number with 4 each. Byte 23 is the
    // lowest of the description number.
    std::search(bytes.begin(), bytes.end(), kRuns, kRuns + 4)[23] = number;
    const TemporaryFile file(bytes);
    EXPECT_EQ(IsoDemuxer(file.Path()).Read(), number < 2);
  }
}

// Both tracks last 480 ms, but IsoFile alternates them sample by sample: sound 7, at 140 ms, lies
// next to picture 7, at 280 ms. A seek therefore has to place each track by its own times. Keys
// count from 1 and frame numbers from 0, so keys 1, 5 and 9 are the frames 0, 4 and 8.
class Seek : public testing::Test {
 protected:
  // 12 pictures of 40 ms, each with its number in it, and sound in frames of 20 ms.
  static IsoTrack Video(std::vector<uint32_t> keys) {
    IsoTrack track{.samples = {}, .keys = keys};
    for (uint8_t i = 0; i < 12; ++i) track.samples.push_back(Sample({{0x41, i}}));
    return track;
  }
  static IsoTrack Sound() {
    IsoTrack track{.handler = "soun", .entry = Box("alaw", ByteString().Fill(0, 28)), .samples = {}};
    for (uint8_t i = 0; i < 24; ++i) {
      track.samples.push_back(ByteString().Fill(i, 20u + i % 2));
      track.durations.push_back(20);
    }
    return track;
  }
};

TEST_F(Seek, ByNumberGivesThatFrameAndTheSoundBehindIt) {
  const TemporaryFile file(IsoFile({Video({1, 5, 9}), Sound()}));
  IsoDemuxer demuxer(file.Path());
  // The targets jump back and forth and, apart from 0, are no key frames.
  for (const uint8_t target : {7, 0, 11, 3}) {
    ASSERT_TRUE(demuxer.Read(kIsoByNumber, target));
    EXPECT_EQ(demuxer.Frames().back().data.back(), target);
    EXPECT_EQ(demuxer.Frames().back().info.time, target * 40u);
    if (target == 11) continue;
    ASSERT_TRUE(demuxer.Read());
    EXPECT_EQ(demuxer.Frames().back().info.codec, kIsoG711A);
    // Behind picture 7, at 280 ms, comes the sound of 300 ms and not that of 280. At the very
    // start the sound of 0 ms follows.
    EXPECT_EQ(demuxer.Frames().back().info.time, target == 0 ? 0 : target * 40u + 20);
  }
  EXPECT_FALSE(demuxer.Read(kIsoByNumber, 12));
  EXPECT_EQ(demuxer.Result(), kIsoEndOfVideo);
}

TEST_F(Seek, ByTimeGoesToTheNearestKeyFrame) {
  const TemporaryFile file(IsoFile({Video({1, 5, 9}), Sound()}));
  IsoDemuxer demuxer(file.Path());
  // Halfway between two key frames the earlier one counts.
  const std::pair<uint32_t, uint8_t> cases[] = {{0, 0}, {120, 0}, {121, 4}, {280, 4}, {281, 8}, {100000, 8}};
  // The key frames start at 0, 160 and 320 ms. The expected frame changes right after 120 and 280
  // ms, which is 40 ms before the next key frame. A time past the end gives the last key frame.
  for (const auto& [time, frame] : cases) {
    ASSERT_TRUE(demuxer.Read(kIsoByTime, time));
    EXPECT_EQ(demuxer.Frames().back().data.back(), frame) << time;
  }
  const TemporaryFile without(IsoFile({Video({})}));
  IsoDemuxer other(without.Path());
  EXPECT_FALSE(other.Read(kIsoByTime, 100));
  EXPECT_EQ(other.Result(), kIsoNoKeyFrames);
}

TEST_F(Seek, InPushedDataTellsFromWhereToPush) {
  const ByteString bytes = IsoFile({Video({1, 5, 9}), Sound()}, true);
  IsoDemuxer demuxer;
  // The pictures have run out before the last 100 bytes. Sound frames 19 to 23 take 103 bytes, so
  // the cut leaves 3 bytes of frame 19 and the first seek comes in the middle of a sample.
  demuxer.Push(std::span(bytes).first(bytes.size() - 100));
  for (const uint8_t target : {7, 2}) {
    ASSERT_TRUE(demuxer.Read(kIsoByNumber, target));
    // The seek answers with a frame without data, whose file_offset says from where to push on. As
    // next is taken after that answer, it is the place of the first real frame.
    const IsoFrame located = demuxer.Frames().back();
    EXPECT_TRUE(located.data.empty());
    const size_t next = demuxer.Frames().size();
    demuxer.Push(std::span(bytes).subspan(located.info.file_offset));
    ASSERT_GT(demuxer.Frames().size(), next);
    EXPECT_EQ(demuxer.Frames()[next].data.back(), target);
    EXPECT_EQ(demuxer.Frames().back().info.frame_number, 11u);
  }
}

class Fragments : public testing::Test {
 protected:
  // Gives the start of the box, 4 bytes in front of its type. The box has to exist: otherwise the
  // result is 4 bytes before the end of the file, with no sign of failure.
  size_t Find(const char* type, size_t from = 0) const {
    const auto begin = bytes_.begin() + static_cast<ptrdiff_t>(from);
    return static_cast<size_t>(std::search(begin, bytes_.end(), type, type + 4) - bytes_.begin()) - 4;
  }
  // Leaves out the sound, so that tests can count and compare pictures alone.
  static std::vector<writers::Sum> Pictures(const IsoDemuxer& demuxer) {
    std::vector<writers::Sum> sums;
    for (const IsoFrame& frame : demuxer.Frames()) {
      if (frame.info.codec == kIsoH264) sums.push_back(writers::SumOf(frame.data));
    }
    return sums;
  }
  std::vector<writers::Sum> Expected() const {
    IsoDemuxer all;
    all.Push(whole_);
    return Pictures(all);
  }

  // The members below are computed from this one, so it has to stay in front of them: members are
  // initialised in the order of their declaration.
  const ByteString bytes_ = writers::ReadFile(TEST_DATA_DIR "/iso/fragments.mp4");
  const std::span<const uint8_t> whole_{bytes_};
  const size_t first_ = Find("moof");
  const size_t second_ = Find("moof", first_ + 8);
};

// The places in its fragments are those of a file that began earlier.
TEST_F(Fragments, OfALiveStreamMayBeJoinedLater) {
  IsoDemuxer joined;
  joined.Push(whole_.first(first_));
  joined.Push(whole_.subspan(second_));
  const auto expected = Expected();
  ASSERT_EQ(expected.size(), 25u);
  // The first fragment, with 10 of the 25 pictures, is never pushed. The other 15 must equal those
  // of a full run.
  EXPECT_EQ(Pictures(joined), std::vector(expected.begin() + 10, expected.end()));
}

TEST_F(Fragments, TheMovieOrAnyFragmentMayFollowARestart) {
  const auto expected = Expected();
  for (const size_t from : {size_t{0}, first_, second_}) {
    SCOPED_TRACE(from);
    IsoDemuxer demuxer;
    demuxer.Push(whole_.first(second_ + 1000));  // in the midst of a fragment
    const size_t before = demuxer.Frames().size();
    demuxer.Restart();
    demuxer.Push(whole_.subspan(from));
    const ptrdiff_t skipped = from == second_ ? 10 : 0;
    EXPECT_EQ(demuxer.Frames().at(before).info.time, from == second_ ? 464u : 0u) << "as if nothing had happened";
    const auto pictures = Pictures(demuxer);
    // The first 10 pictures date from before the restart. Behind them come all 25 if pushing
    // starts again with the movie or the first fragment, and the last 15 if it starts with the
    // second.
    EXPECT_EQ(std::vector(pictures.begin() + 10, pictures.end()),
              std::vector(expected.begin() + skipped, expected.end()));
  }
}

// Where a recorder lost its power. The pictures lie in front of the sound.
TEST_F(Fragments, ThatAreCutOffPlayAsFarAsTheyGo) {
  const size_t data = Find("mdat", second_) + 8;
  const auto expected = Expected();
  size_t before = 10;
  // More bytes may add pictures but never lose or change one, so each result has to be a beginning
  // of the full list. With no data of the second fragment it is just the 10 pictures of the first.
  for (const size_t size : {0, 300, 1000, 3000}) {
    IsoDemuxer demuxer;
    demuxer.Push(whole_.first(data + size));
    demuxer.End();
    const auto pictures = Pictures(demuxer);
    EXPECT_EQ(pictures, std::vector(expected.begin(), expected.begin() + static_cast<ptrdiff_t>(pictures.size())));
    EXPECT_TRUE(size == 0 ? pictures.size() == before : pictures.size() >= before) << size << pictures.size();
    before = pictures.size();
  }
  EXPECT_GT(before, 15u);
}

TEST_F(Fragments, MayLieInSeveralRunsOfSamplesThatAreAlike) {
  constexpr uint32_t kInMoof = 0x20000, kDuration = 8, kSize = 16, kOffset = 1;
  const auto fragment = [&](uint32_t start) {
    // The samples take their duration, 512, and their size from here: 6 bytes are a 4-byte length
    // and 2 bytes of picture. A run adds its number of samples and its place, counted from the
    // start of the moof.
    ByteString track = Box("tfhd", ByteString().Big(kInMoof | kDuration | kSize, 4).Big(1, 4).Big(512, 4).Big(6, 4));
    track.Add(Box("trun", ByteString().Big(kOffset, 4).Big(1, 4).Big(start + 12, 4)));
    track.Add(Box("trun", ByteString().Big(kOffset, 4).Big(2, 4).Big(start, 4)));
    return Box("moof", Box("traf", track));
  };
  ByteString samples;
  // The first run starts at byte 12, behind two samples, and finds number 1; the second starts at
  // byte 0 and finds 2 and 3. So the frames follow the order of the runs, not that of the data.
  for (const uint8_t number : {2, 3, 1}) samples.Add(Sample({{0x41, number}}));
  IsoDemuxer demuxer;
  demuxer.Push(std::span(bytes_).first(Find("moof")));
  // The inner call just measures: an offset always takes 4 bytes, so the fragment's size doesn't
  // depend on it. The 8 steps over the header of mdat.
  demuxer.Push(fragment(static_cast<uint32_t>(fragment(0).size() + 8)).Add(Box("mdat", samples)));
  ASSERT_EQ(demuxer.Frames().size(), 3u);
  for (size_t i = 0; i < 3; ++i) EXPECT_EQ(demuxer.Frames()[i].data.back(), i + 1);
}

// A few bytes of index for each would have the same data read again and again.
TEST_F(Fragments, WhoseRunsAllNameTheSameDataEndSoon) {
  constexpr uint32_t kInMoof = 0x20000, kSize = 16, kOffset = 1, kRuns = 1000;
  const ByteString sample = Sample({ByteString{0x41}.Fill(1, 999)});
  const auto fragment = [&](size_t data_at) {
    ByteString track = Box("tfhd", ByteString().Big(kInMoof | kSize, 4).Big(1, 4).Big(sample.size(), 4));
    const ByteString run = Box("trun", ByteString().Big(kOffset, 4).Big(1, 4).Big(data_at, 4));
    // A run takes 20 bytes of index and names 1004 bytes of data, so 1000 runs claim about a
    // megabyte out of a single sample.
    for (uint32_t i = 0; i < kRuns; ++i) track.Add(run);
    return Box("moof", Box("traf", track));
  };
  IsoDemuxer demuxer;
  demuxer.Push(whole_.first(first_));
  demuxer.Push(fragment(fragment(0).size() + 8).Add(Box("mdat", sample)).Add(whole_.subspan(second_)));
  const size_t pictures = Pictures(demuxer).size();
  // The fragments from second_ on hold 15 pictures. The demuxer has to give up the runs long
  // before the thousandth and still go on behind them.
  EXPECT_GT(pictures, 15u) << "what follows is whole";
  EXPECT_LT(pictures, 100u);
}

// Half a minute of a large picture. Nobody gathers that.
TEST_F(Fragments, OfAnySizeArePlayed) {
  // 0x301 is 1 + 0x100 + 0x200: a run states its offset, and for each sample the duration and the
  // size.
  constexpr uint32_t kInMoof = 0x20000, kSamples = 0x301, kHole = 34 << 20;
  const ByteString picture = Sample({{0x65, 1}}), sound = {0xD5, 2, 2};
  // The video's second sample lies behind the sound.
  const auto fragment = [&](uint32_t data) {
    const auto track = [&](uint32_t id, uint32_t duration, const ByteString& sample, std::vector<uint32_t> places) {
      ByteString boxes = Box("tfhd", ByteString().Big(kInMoof, 4).Big(id, 4));
      for (const uint32_t place : places) {
        boxes.Add(
            Box("trun",
                ByteString().Big(kSamples, 4).Big(1, 4).Big(data + place, 4).Big(duration, 4).Big(sample.size(), 4)));
      }
      return Box("traf", boxes);
    };
    return Box("moof", track(1, 512, picture, {0, kHole}).Add(track(2, 1024, sound, {100})));
  };
  // A picture at 0, sound at 100 and the same picture again at 34 MiB. The index names both
  // pictures before the sound, but the frames have to come in the order of the data.
  ByteString data = ByteString(picture).Fill(0, 100 - picture.size()).Add(sound);
  data.Fill(0, kHole - data.size()).Add(picture);
  IsoDemuxer demuxer;
  demuxer.Push(whole_.first(first_));
  demuxer.Push(
      fragment(static_cast<uint32_t>(fragment(0).size() + 8)).Add(Box("mdat", data)).Add(whole_.subspan(second_)),
      5 << 20);
  const auto& frames = demuxer.Frames();
  ASSERT_GT(frames.size(), 3u);
  EXPECT_EQ(frames[0].info.codec, kIsoH264);
  EXPECT_EQ(frames[1].info.codec, kIsoAac);
  EXPECT_EQ(frames[2].info.codec, kIsoH264);
  EXPECT_EQ(frames[2].data.back(), 1);
  EXPECT_EQ(Pictures(demuxer).size(), 2 + 15u) << "what follows";
}

// A recording of many gigabytes with 64-bit sizes and offsets.
TEST(Huge, FramesBehindFourGigabytesAreRead) {
  const IsoTrack track{.samples = {Sample({kKeyPicture}), Sample({kPicture})}};
  // 5 GiB don't fit into 32 bits: the first offset, 5 GiB + 28, would shrink to 1 GiB + 28 and
  // point into the hole.
  const TemporaryFile file(HugeIsoFile(track, uint64_t{5} << 30));
  EXPECT_EQ(Data(IsoDemuxer(file.Path()).ReadAll()), (Frames{Stream({kSps, kPps, kKeyPicture}), Stream({kPicture})}));
}

// Those of one size need no table, so that a few bytes claim as many as they like.
TEST(Huge, ClaimedSamplesThatNobodyCanHaveCostNothing) {
  constexpr uint32_t kMany = 1 << 24, kTooLarge = 9 << 20;
  const ByteString h264 = IsoTrack::H264Entry(), unknown = Box("what", ByteString().Fill(0, 8));
  // Each case claims 2^24 samples in one chunk. The first has a time for just one of them, the
  // second an unknown format, and the third samples of 9 MiB each.
  const struct {
    ByteString entry;
    uint32_t with_time, size;
  } cases[] = {{h264, 1, 4}, {unknown, kMany, 4}, {h264, kMany, kTooLarge}};
  const std::clock_t start = std::clock();
  for (int i = 0; i < 12; ++i) {
    const auto& c = cases[i % 3];
    ByteString bytes = IsoFile({{.entry = c.entry, .samples = {Sample({kKeyPicture})}}}, true);
    // Offsets count from the table's type. In stts 12 is the first run's number of samples, in
    // stsc 16 the samples per chunk, in stsz 8 the common size and 12 the number of samples.
    const auto set = [&](const char* table, ptrdiff_t offset, uint32_t value) {
      const auto name = std::search(bytes.begin(), bytes.end(), table, table + 4);
      std::ranges::copy(ByteString().Big(value, 4), name + offset);
    };
    set("stts", 12, c.with_time);
    set("stsc", 16, kMany);
    set("stsz", 8, c.size);
    set("stsz", 12, kMany);
    EXPECT_LE(IsoDemuxer().Push(bytes).size(), 1u);
  }
  // clock counts processor time, so mere waiting adds nothing. The division drops fractions: 1.9 s
  // still passes.
  EXPECT_LT((std::clock() - start) / CLOCKS_PER_SEC, 2);
}

// A look-up that began at the start of the tables each time would take minutes.
TEST(Huge, TheLastFrameCostsWhatTheFirstDid) {
  constexpr size_t kFrames = 200000;
  // Once there are 200000 chunks of one sample, once a single chunk of 200000. The tables of
  // durations and delays have an entry for each sample both times.
  for (const bool one_chunk : {false, true}) {
    const IsoTrack track{.samples = Frames(kFrames, Sample({kPicture})),
                         .delays = std::vector<uint32_t>(kFrames, 80),
                         .one_chunk = one_chunk};
    const TemporaryFile file(IsoFile({track}));
    const std::clock_t start = std::clock();
    IsoDemuxer demuxer(file.Path());
    const auto& frames = demuxer.ReadAll();
    ASSERT_EQ(frames.size(), kFrames);
    // The last picture is decoded at 40 * 199999 = 7999960 ms and shown 80 ms later, at 8000040.
    EXPECT_EQ(frames.back().info.time, 80 + 40 * (kFrames - 1));
    EXPECT_LT((std::clock() - start) / CLOCKS_PER_SEC, 60);
  }
}

}  // namespace
