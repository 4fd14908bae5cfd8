#include "tests/player/BadTables.h"

#include "common/MediaTypes.h"
#include "tests/player/Camera.h"
#include "tests/writers/Avi.h"
#include "tests/writers/Mp4.h"
#include "tests/writers/MpegSystems.h"
#include "tests/writers/OwnFormat.h"

namespace {

using writers::Box;
using writers::ByteString;
using writers::SharedSamples;
using writers::Table;
using writers::Text;

template <typename Make>
ByteString Repeat(uint32_t count, Make make) {
  ByteString all;
  for (uint32_t i = 0; i < count; ++i) all.Add(make(i));
  return all;
}

// MP4

// With so much in front of its parameter sets.
ByteString Description(size_t padding = 0) {
  return writers::VideoEntry{.padding = padding}.WriteH264({0x67, 66, 0, 30}, {});
}

ByteString KeysToAndFro(uint32_t count) {
  SharedSamples movie{.samples = count};
  movie.durations = Table("stts", count, Repeat(count, [](uint32_t) { return ByteString().Big(1, 4).Big(1, 4); }));
  movie.keys = Table("stss", count, Repeat(count, [=](uint32_t i) { return ByteString().Big(i % 2 ? count : 1, 4); }));
  return movie.File();
}

// All samples are listed, and none of them is one.
ByteString FalseKeys(uint32_t count) {
  SharedSamples movie{.samples = count, .time_scale = 25};
  movie.durations = Table("stts", count, Repeat(count, [](uint32_t) { return ByteString().Big(1, 4).Big(1, 4); }));
  movie.keys = Table("stss", count, Repeat(count, [](uint32_t i) { return ByteString().Big(i + 1, 4); }));
  return movie.File();
}

// Without a list all samples are key frames, and the index has each of them.
ByteString ClaimedKeys(uint32_t) {
  SharedSamples movie{.samples = 1 << 24};
  movie.keys = {};
  return movie.File();
}

// It would begin at once, and never go on.
ByteString SoundWithoutDurations(uint32_t count) {
  const ByteString sizes = Box("stsz", ByteString().Big(1, 8).Big(1600, 4));
  ByteString tables = Table("stsd", 1, Box("alaw", ByteString().Fill(0, 28)));
  tables.Add(Table("stts", count, Repeat(count, [](uint32_t) { return ByteString().Big(1, 4).Big(0, 4); })));
  tables.Add(Table("stsc", 1, ByteString().Big(1, 4).Big(160, 4).Big(1, 4))).Add(sizes);
  tables.Add(Table("stco", 10, ByteString().Fill(0, 40)));
  return SharedSamples{.samples = 4 * count, .other_tracks = writers::Track("soun", 8000, 1600, tables)}.File();
}

// Nobody can decode what they hold.
ByteString UnknownVideo(uint32_t count) {
  SharedSamples movie{.samples = count};
  movie.descriptions = Table("stsd", 1, Box("jpeg", ByteString().Fill(0, 78)));
  movie.data.Fill(0, count);
  return movie.File();
}

// Each sample has another description than the one before.
ByteString TurnsWith(const std::vector<ByteString>& descriptions, uint32_t count) {
  const auto described = static_cast<uint32_t>(descriptions.size());
  SharedSamples movie{.samples = count};
  movie.descriptions = Table("stsd", described, Repeat(described, [&](uint32_t i) { return descriptions[i]; }));
  movie.runs = Table("stsc", count, Repeat(count, [=](uint32_t i) {
                       return ByteString().Big(i + 1, 4).Big(1, 4).Big(described - i % described, 4);
                     }));
  movie.chunks =
      Table("stco", count, Repeat(count, [](uint32_t) { return ByteString().Big(SharedSamples::kData, 4); }));
  return movie.File();
}
ByteString TwoDescriptions(uint32_t count) {
  return TurnsWith(std::vector(2, Description(10 * count)), count);
}
ByteString ManyDescriptions(uint32_t count) {
  return TurnsWith(std::vector(count, Description()), count);
}

// All but the last byte of what samples bring is in the description.
ByteString SetsNearlyAlike(uint32_t count) {
  const ByteString set = ByteString().Fill(0x67, 4000), other = ByteString(set).Fill(1, 1);
  SharedSamples movie{.samples = 1};
  movie.descriptions = Table("stsd", 1, writers::VideoEntry().WriteH264(ByteString(set).Add(set), {}));
  movie.data = Repeat(count, [&](uint32_t) { return ByteString().Big(other.size(), 4).Add(other); });
  movie.sample_size = static_cast<uint32_t>(movie.data.size());
  return movie.File();
}

// Each sample is all of the data.
void Share(SharedSamples& movie) {
  movie.time_scale = 25;
  movie.durations = Table("stts", 1, ByteString().Big(movie.samples, 4).Big(1, 4));
  movie.runs = Table("stsc", 1, ByteString().Big(1, 4).Big(1, 4).Big(1, 4));
  movie.chunks = Table("stco", movie.samples,
                       Repeat(movie.samples, [](uint32_t) { return ByteString().Big(SharedSamples::kData, 4); }));
  movie.sample_size = static_cast<uint32_t>(movie.data.size());
}

// A byte each, for each of which the description is searched.
ByteString ManySets(uint32_t count) {
  const ByteString set = {0x67, 66, 0, 30};
  SharedSamples movie{.samples = 30};
  const ByteString others = Repeat(2'000, [](uint32_t) { return ByteString{0, 0, 1, 0x68}; });
  movie.descriptions = Table("stsd", 1, writers::VideoEntry().WriteH264(set, others));
  movie.data = Repeat(count, [](uint32_t) { return ByteString().Big(1, 4).Add(ByteString{0x28}); });
  Share(movie);
  return movie.File();
}

// All samples are listed, none of them is one, and all are the same half of the file.
ByteString LargeFalseKeys(uint32_t count) {
  SharedSamples movie{.samples = count};
  movie.keys = Table("stss", count, Repeat(count, [](uint32_t i) { return ByteString().Big(i + 1, 4); }));
  movie.data = ByteString().Big(8 * count, 4).Add(ByteString{6}).Fill(1, 8 * count - 1);
  Share(movie);
  return movie.File();
}

// Fragments whose samples have a size and a duration in common, so that the index says nothing of each.
ByteString AlikeInFragments(uint32_t fragments, uint32_t runs, uint32_t samples, size_t data) {
  const ByteString run = Box("tfhd", ByteString().Big(16, 4).Big(1, 4).Big(1, 4)).Add(Table("trun", samples, {}));
  const ByteString index = Box("moof", Repeat(runs, [&](uint32_t) { return Box("traf", run); }));
  const ByteString fragment = ByteString(index).Add(Box("mdat", ByteString().Fill(0, data)));
  SharedSamples movie{.samples = 0};
  movie.data = {};
  return movie.Stream().Add(Repeat(fragments, [&](uint32_t) { return fragment; }));
}
ByteString FragmentsThatClaimMuch(uint32_t count) {
  return AlikeInFragments(count, 1, 65536, 40);
}
ByteString RunsThatClaimMuch(uint32_t count) {
  return AlikeInFragments(1, count, 20 * count, 20 * count);
}

// Samples of media data that never come: without a byte, or such as nobody can decode.
ByteString SamplesOfNothing(const SharedSamples& movie, uint32_t size, uint32_t count) {
  const ByteString run = Box("tfhd", ByteString().Big(16, 4).Big(1, 4).Big(size, 4)).Add(Table("trun", 1 << 22, {}));
  const ByteString fragment = Box("moof", Box("traf", run)).Big(UINT32_MAX, 4).Add(Text("mdat"));
  return movie.Stream().Add(Repeat(count, [&](uint32_t) { return fragment; }));
}
ByteString EmptySamples(uint32_t count) {
  return SamplesOfNothing({.samples = 0, .data = {}}, 0, count);
}
ByteString UnknownSamples(uint32_t count) {
  SharedSamples movie{.samples = 0, .data = {}};
  movie.descriptions = Table("stsd", 1, Box("jpeg", ByteString().Fill(0, 78)));
  return SamplesOfNothing(movie, 1, count);
}

ByteString NothingButDescriptions(uint32_t count) {
  const ByteString description = Text("stsd").Fill(0, 12).Add(Text("avc1"));
  return Box("ftyp", Text("isom")).Add(Box("mdat", {})).Add(Repeat(count, [&](uint32_t) { return description; }));
}

// The maker's own format

// Each group says that it reaches almost as far as a reader looks, and what follows there is none of its blocks.
ByteString LongGroups(uint32_t count) {
  constexpr size_t kFar = 8 << 20, kLengthAt = 64;
  ByteString group = writers::WriteOwnGroup({0, 0, 0x1002, {{0x1003, {}}, {0x1003, {}}}, 4000, 4000});
  group.resize(kLengthAt);
  group.Little(kFar - 128, 4);
  return writers::WriteMediaHeader({kFormatOwn, kCodecH264})
      .Add(Repeat(count, [&](uint32_t) { return group; }))
      .Fill(0, kFar);
}

// MPEG-2 program and transport streams

const ByteString kKeyPicture = {0, 0, 0, 1, 0x67, 66, 0, 30, 0, 0, 1, 0x65, 0xB8, 0, 0, 1, 0x68, 1, 2, 3};
const writers::MapEntry kVideo = {0x1B, 0xE0, 0x101, {}};

// Packets with a time but without a picture, then units of which any may begin one.
ByteString TimesWithoutPictures(uint32_t count) {
  ByteString stream = writers::WriteMediaHeader({kFormatProgramStream, kCodecH264}).Add(writers::WritePack(0, 0));
  stream.Add(writers::WriteProgramMap({}, {kVideo})).Add(writers::WritePes(0xE0, kKeyPicture, {.pts = 0}));
  stream.Add(Repeat(count, [](uint32_t i) { return writers::WritePes(0xE0, ByteString{0}, {.pts = 10 * i + 10}); }));
  const ByteString units = Repeat(count, [](uint32_t) { return ByteString{9, 0, 0, 1, 0x68}; });
  return stream.Add(writers::WritePes(0xE0, units, {}));
}

// Each is a key frame of 16 x 16 samples, which no decoder takes.
ByteString TinyPictures(uint32_t count) {
  ByteString stream = writers::WriteMediaHeader({kFormatProgramStream, kCodecH264}).Add(writers::WritePack(0, 0));
  stream.Add(writers::WriteProgramMap({}, {kVideo})).Add(writers::WritePes(0xE0, kKeyPicture, {.pts = 0}));
  return stream.Add(writers::WritePes(0xE0, Repeat(count, [](uint32_t) { return kKeyPicture; }), {}));
}

// Begins with a key frame that every decoder takes.
ByteString DecodableStream() {
  ByteString key = {0, 0, 0, 1, 0x67, 0x42, 0, 0x28, 0x8D, 0x6E, 0x62, 0x64, 0, 0, 0, 1, 0x68, 0xCE, 0x3C, 0x80};
  key.Add(ByteString{0, 0, 0, 1, 0x65, 0x88, 0x80, 0, 0x5A}.Fill(0x27, 24).Add(ByteString{0x80}));
  ByteString stream = writers::WriteMediaHeader({kFormatProgramStream, kCodecH264}).Add(writers::WritePack(0, 0));
  return stream.Add(writers::WriteProgramMap({}, {kVideo})).Add(writers::WritePes(0xE0, key, {.pts = 0}));
}

// H.264 whose frame numbers leap backwards: nearly all others are missing between two frames of a few bytes.
ByteString MissingNumbers(uint32_t count) {
  const ByteString frames = Repeat(count, [](uint32_t i) {
    const uint64_t number = 0xFFFF - 2 * i;
    return ByteString{0, 0, 0, 1, 0x61}.Big(uint64_t{0x4D} << 49 | number << 33 | 0x1DC8A0CC0, 7);
  });
  return DecodableStream().Add(writers::WritePes(0xE0, frames, {.pts = 3600}));
}

// Nothing refers to these pictures, so a seek needn't decode them; but the one that it wants can't be decoded.
ByteString DamagedPictures(uint32_t count) {
  const ByteString without_parameters = {0, 0, 0, 1, 0x01, 0xCC, 0x80, 0x80};
  return DecodableStream().Add(
      Repeat(count, [&](uint32_t i) { return writers::WritePes(0xE0, without_parameters, {.pts = 3600 * (i + 1)}); }));
}

// The shortest packets that there are, and never a map.
ByteString PacketsWithoutMap(uint32_t count) {
  ByteString stream = writers::WriteMediaHeader({kFormatProgramStream, kCodecH264}).Add(writers::WritePack(0, 0));
  return stream.Add(Repeat(count, [](uint32_t) { return ByteString{0, 0, 1, 0xE0, 0, 0}; }));
}

// Tables of many programs that give their numbers to each other again and again.
ByteString TablesThatChange(uint32_t count) {
  ByteString stream = writers::WriteMediaHeader({kFormatTransportStream, kCodecH264});
  stream.Add(Repeat(count, [](uint32_t i) {
    return writers::TransportStreamWriter({}, {kVideo}, static_cast<uint16_t>(1 + i % 40), 40).Bytes();
  }));
  writers::TransportStreamWriter last({}, {kVideo});
  last.Pes(kVideo.pid, writers::WritePes(0xE0, kKeyPicture, {.pts = 0}));
  return stream.Add(last.Bytes());
}

// AVI

// The index names the same chunk, which is half the file, again and again.
ByteString OneChunk(uint32_t count) {
  return writers::WriteSharedChunk(176, 144, ByteString{0, 0, 0, 1, 0x41, 0x9A}.Fill(0x9A, 16 * count), count);
}

// JPEG

ByteString Segment(uint8_t marker, const ByteString& data) {
  return ByteString{0xFF, marker}.Big(data.size() + 2, 2).Add(data);
}

// A progressive picture whose last coefficients are 1 << 16, and then scans of a few bytes that refine all of them.
ByteString Refinements(uint32_t count) {
  constexpr uint32_t kWidth = 1920, kHeight = 1080, kBlocks = kWidth / 8 * kHeight / 8, kRun = 1 << 14;
  const auto scan = [](uint8_t first, uint8_t last, uint8_t bits) {
    return Segment(0xDA, {1, 1, 0, first, last, bits});
  };
  ByteString picture = ByteString{0xFF, 0xD8}.Add(Segment(0xDB, ByteString{0}.Fill(8, 64)));
  picture.Add(Segment(0xC2, ByteString{8}.Big(kHeight, 2).Big(kWidth, 2).Add(ByteString{1, 1, 0x11, 0})));
  picture.Add(Segment(0xC4, ByteString{0, 1}.Fill(0, 16)));
  // 00 ends the band of 1 << 14 blocks and more, 01 is a coefficient.
  picture.Add(Segment(0xC4, ByteString{0x10, 0, 2}.Fill(0, 14).Add(ByteString{0xE0, 0x01})));
  picture.Add(scan(0, 0, 0)).Fill(0, kBlocks / 8 + 1);
  picture.Add(scan(63, 63, 13)).Add(Repeat(kBlocks / 8 + 1, [](uint32_t) { return ByteString{0x6D, 0xB6, 0xDB}; }));
  const ByteString ends = ByteString().Fill(0, 2 * (kBlocks / kRun + 1));
  picture.Add(Repeat(count, [&](uint32_t) { return scan(1, 63, 0x10).Add(ends); }));
  return Camera{.video = {{picture, 'I'}}, .width = kWidth, .height = kHeight, .codec = kCodecMjpeg}.File();
}

}  // namespace

const std::vector<BadTables>& AllBadTables() {
  using enum BadTables::Way;
  static const std::vector<BadTables> all = {
      {"MP4: key frames to and fro", kFile, 15'000, KeysToAndFro},
      {"MP4: key frames that are none", kFile, 15'000, FalseKeys},
      {"MP4: key frames that are only claimed", kFile, 1, ClaimedKeys},
      {"MP4: sound without durations", kFile, 15'000, SoundWithoutDurations},
      {"MP4: video of an unknown kind", kFile, 20'000, UnknownVideo},
      {"MP4: two large descriptions in turn", kFile, 4'000, TwoDescriptions},
      {"MP4: many descriptions in turn", kFile, 10'000, ManyDescriptions},
      {"MP4: parameter sets nearly alike", kFile, 50, SetsNearlyAlike},
      {"MP4: a great many parameter sets", kFile, 60'000, ManySets},
      {"MP4: key frames that share half the file", kFile, 40'000, LargeFalseKeys},
      {"MP4: fragments that claim much", kStream, 1'000, FragmentsThatClaimMuch},
      {"MP4: fragments of empty samples", kStream, 1'000, EmptySamples},
      {"MP4: fragments of unknown samples", kStream, 1'000, UnknownSamples},
      {"MP4: runs that claim much", kStream, 3'000, RunsThatClaimMuch},
      {"MP4: nothing but descriptions", kStreamWithoutHeader, 10'000, NothingButDescriptions},
      {"own format: long groups", kFile, 12'000, LongGroups},
      {"program stream: times without pictures", kFile, 15'000, TimesWithoutPictures},
      {"program stream: pictures too small to decode", kStream, 10'000, TinyPictures},
      {"program stream: frame numbers that leap", kStream, 7'000, MissingNumbers},
      {"program stream: damaged pictures", kFile, 4'000, DamagedPictures},
      {"program stream: packets without a map", kStream, 50'000, PacketsWithoutMap},
      {"transport stream: tables that change", kFile, 5'000, TablesThatChange},
      {"AVI: one chunk", kFile, 20'000, OneChunk},
      {"JPEG: refinements", kStream, 1'000, Refinements},
  };
  return all;
}

writers::ByteString LateKeyFrames(uint32_t count) {
  constexpr uint32_t kLate = 25'000;
  const ByteString sequence = {0x67, 66, 0, 51, 0xDA, 0, 0x40, 0, 0x48, 0x64}, picture = {0x68, 0xCE, 0x3C, 0x80};
  const ByteString key = ByteString{0x65, 0x88, 0x81, 0x0A}.Fill(0x27, 256 * 144).Add(ByteString{0x80});
  SharedSamples movie{.samples = count + 1};
  movie.descriptions =
      Table("stsd", 1, writers::VideoEntry{.width = 4096, .height = 2304}.WriteH264(sequence, picture));
  movie.keys = Table("stss", count, Repeat(count, [](uint32_t i) { return ByteString().Big(i + 2, 4); }));
  movie.data = ByteString().Big(key.size(), 4).Add(key);
  Share(movie);
  movie.durations.Add(Table("ctts", 2, ByteString().Big(1, 4).Big(0, 4).Big(count, 4).Big(kLate, 4)));
  return movie.File();
}
