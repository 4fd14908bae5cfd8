// What the decoder's functions answer, and what they make of access units that aren't as they should be.
#include <gtest/gtest.h>

#include "tests/avc/avc_player.h"

using namespace avc_player;

namespace {

// The functions answer in int32_t and gtest compares the two sides as they are, so the codes are
// made signed once, here.
constexpr auto kFatal = static_cast<int32_t>(kCodecFatal);
constexpr auto kDamaged = static_cast<int32_t>(kCodecDamagedData);

Stream load(const std::string& name) {
  return split(read_file(TEST_DATA_DIR "/avc/" + name + ".264"));
}

// The spans own no bytes, so the access unit has to outlive what is returned. Each begins with the
// unit's header byte, whose low five bits are the type: 0x67 & 31 = 7, a sequence set.
std::vector<std::span<const uint8_t>> nal_units(const Bytes& unit) {
  std::vector<std::span<const uint8_t>> nals;
  for (const zelvo::Unit nal : zelvo::Units(unit)) nals.push_back(nal.Payload());
  return nals;
}

// The NAL units of an access unit that are to be kept, each as often as wanted answers.
Bytes pick(const Bytes& unit, const std::function<int(size_t index, int type)>& wanted) {
  Bytes out;
  size_t index = 0;
  for (const auto nal : nal_units(unit)) {
    // The initializer asks wanted once per unit: 0 drops it, 2 writes it twice in a row. The index
    // also counts dropped units, so it means the place in the original access unit.
    for (int copies = wanted(index, nal[0] & 31); copies > 0; --copies) {
      out.insert(out.end(), {0, 0, 1});
      out.insert(out.end(), nal.begin(), nal.end());
    }
    ++index;
  }
  return out;
}

bool is_slice(int type) {
  return type == 1 || type == 5;
}

// A unit without its start code, of zeros and ones.
Bytes write_unit(std::string bits) {
  std::erase(bits, ' ');
  // One byte more than the whole ones, so at least one zero bit follows the text: 8 bits give 2
  // bytes, 41 give 6. The first character becomes the highest bit, and no emulation prevention
  // bytes are put in.
  Bytes unit(bits.size() / 8 + 1);
  for (size_t i = 0; i < bits.size(); ++i)
    if (bits[i] == '1') unit[i / 8] |= static_cast<uint8_t>(0x80 >> i % 8);
  return unit;
}

TEST(AvcCreation, RefusesWhatNoDecoderIsMadeFor) {
  // Sizes have to be whole macroblocks: 1088 is 68 * 16, while 1080 isn't a multiple of 16.
  // 8192x4352 is 512 * 272 = 139264 macroblocks, and five references make 696320, the most that
  // H.264's highest level lets the picture buffer hold, so the sixth is refused. No references at
  // all are accepted.
  struct {
    uint32_t width, height, refs, threads, answer;
  } cases[] = {{64, 64, 0, 1, kCodecOk},
               {1920, 1088, 16, 8, kCodecOk},
               {1920, 1080, 4, 1, kCodecBadParameter},
               {48, 64, 4, 1, kCodecBadParameter},
               {16896, 64, 4, 1, kCodecBadParameter},
               {16880, 16880, 4, 1, kCodecBadParameter},
               {8192, 4352, 5, 4, kCodecOk},
               {8192, 4352, 6, 4, kCodecBadParameter},
               {64, 64, 17, 1, kCodecBadParameter},
               {64, 64, 4, 0, kCodecBadParameter},
               {64, 64, 4, 9, kCodecBadParameter}};
  for (const auto& c : cases) {
    // The extension is a pointer to the number of references, so this variable has to live until
    // the call is over.
    uint32_t extension = c.refs;
    uint32_t sizes[kCodecBufferCount];
    _VIDEO_DECODER_CREATE_PARAM_STRU create = {};
    create.width = c.width;
    create.height = c.height;
    create.threads = c.threads;
    create.extension = &extension;
    create.buffer_sizes = sizes;
    EXPECT_EQ(static_cast<uint32_t>(AVC_GetDecoderMemSize(&create)), c.answer) << c.width << "x" << c.height;
  }
}

TEST(AvcCreation, NeedsEveryBufferInItsSize) {
  uint32_t extension = 2;
  uint32_t sizes[kCodecBufferCount];
  void* buffers[kCodecBufferCount] = {};
  _VIDEO_DECODER_CREATE_PARAM_STRU create = {};
  create.width = create.height = 64;
  create.threads = 2;
  create.extension = &extension;
  create.buffer_sizes = sizes;
  create.buffers = buffers;
  ASSERT_EQ(AVC_GetDecoderMemSize(&create), kCodecOk);
  std::vector<Block> blocks;
  // The first call filled in the sizes, and a size of zero ends the list. Only buffers before it
  // are allocated and tried below.
  for (int i = 0; i < kCodecBufferCount && sizes[i]; ++i) {
    blocks.push_back(allocate(sizes[i]));
    buffers[i] = blocks.back().get();
  }
  for (size_t i = 0; i < blocks.size(); ++i) {
    void* decoder = nullptr;
    sizes[i] -= 128;  // more than any alignment takes
    EXPECT_EQ(AVC_CreateDecoder(&create, &decoder), static_cast<int32_t>(kCodecMemory));
    // The size is put right before the pointer is taken away, so each refusal has a single cause
    // and its own code. Both are restored before the next buffer's turn.
    sizes[i] += 128;
    buffers[i] = nullptr;
    EXPECT_EQ(AVC_CreateDecoder(&create, &decoder), static_cast<int32_t>(kCodecNullArgument));
    buffers[i] = blocks[i].get();
    // Neither refusal may leave a handle behind.
    EXPECT_EQ(decoder, nullptr);
  }
}

TEST(AvcFormat, TellsWhatTheSequenceSays) {
  const Stream stream = load("cropped");
  const Format& cropped = stream.format;
  EXPECT_EQ(cropped.width, 128u);
  EXPECT_EQ(cropped.height, 96u);
  EXPECT_FALSE(cropped.Fields());
  // These are samples cut from the coded size: 128 - 12 = 116 is the width that
  // HasTheSizeOfItsOwnSequence finds in the output.
  EXPECT_EQ(cropped.words[6], 12u);
  EXPECT_EQ(cropped.words[8], 6u);
  const Format fields = load("noise_fields").format;
  EXPECT_EQ(fields.height, 64u);
  EXPECT_TRUE(fields.Fields());
  EXPECT_EQ(fields.words[4], 4u);

  Bytes sps;
  for (const auto nal : nal_units(stream.units[0]))
    if ((nal[0] & 31) == 7) sps.assign(nal.begin(), nal.end());
  // Changes one byte of a sequence set that is otherwise good. Byte 0 is the unit's header, so 1
  // is the profile and 2 holds the constraint flags, constraint_set0 in the highest bit: 0x0C sets
  // the flags 4 and 5, and 1 the lowest reserved bit.
  const auto answer_with = [&](size_t at, uint8_t value) {
    Bytes changed = sps;
    changed[at] = value;
    uint32_t words[16];
    _VEK_VIDEO_INFORMATION_STRU info = {0, 0, words};
    return static_cast<uint32_t>(AVC_InterpretSPS(changed.data(), static_cast<uint32_t>(changed.size()), &info));
  };
  EXPECT_EQ(answer_with(1, 118), kCodecUnsupported);  // a multiview profile
  EXPECT_EQ(answer_with(2, 0x0C), kCodecOk);          // constraint_set4 and 5, as graphics hardware marks its streams
  EXPECT_EQ(answer_with(2, 1), 0u);                   // a reserved constraint
}

TEST(AvcFormat, BearsScalingListsThatRunAway) {
  // High profile, up to the flag of the first list.
  std::string bits = "01100111011001000000000000011110101011011";
  // 31 zeros announce 31 bits behind the leading one. Here the code number is 2^32 - 3, which as a
  // signed value is 2^31 - 1; the next line's is 2^32 - 2, or -(2^31 - 1). Added to the scale of 8
  // that a list starts from, the first already leaves the range of int32_t.
  bits += std::string(31, '0') + std::string(31, '1') + "0";  // the highest delta_scale
  bits += std::string(31, '0') + std::string(32, '1');        // and the lowest
  EXPECT_FALSE(Format().Read(write_unit(bits)));
}

TEST(AvcFrameType, IsThatOfTheFirstSlice) {
  const Stream stream = load("b_cavlc");
  const uint32_t expected[] = {0, 1, 2};  // I, P, B
  for (size_t i = 0; i < 3; ++i) {
    // 9 is none of the expected types, so a call that leaves the variable alone is noticed.
    uint32_t type = 9;
    const Bytes& unit = stream.units[i];
    EXPECT_EQ(AVC_GetFrameType(unit.data(), static_cast<uint32_t>(unit.size()), &type), kCodecOk);
    EXPECT_EQ(type, expected[i]);
  }
  // Without a slice there is no type to tell, however good the parameter sets are.
  const Bytes sets = pick(stream.units[0], [](size_t, int type) { return !is_slice(type); });
  uint32_t type;
  EXPECT_EQ(AVC_GetFrameType(sets.data(), static_cast<uint32_t>(sets.size()), &type), kDamaged);
}

// One access unit of a stream is spoilt. It is reported, and from the next key frame on all is well again.
TEST(AvcAccessUnits, AreReportedAndForgottenWhenTheyAreSpoilt) {
  // Each wanted is applied to the third access unit only. In p_baseline index 0 is already a
  // slice; in the field stream index 0 is the first field, so dropping it or keeping only it
  // leaves one field. Only the missing bottom field is named in frame_info, with 2.
  struct {
    const char* what;
    const char* stream;
    std::function<int(size_t, int)> wanted;
    int32_t result;
    uint32_t missing_field = 0;
  } cases[] = {
      {"no slice", "p_baseline", [](size_t, int type) { return !is_slice(type); }, 0},
      {"a slice is lost", "p_baseline", [](size_t i, int) { return i != 1; }, kDamaged},
      {"the first slice is lost", "p_baseline", [](size_t i, int) { return i != 0; }, kFatal},
      {"two pictures", "p_baseline", [](size_t i, int) { return i == 0 ? 2 : 1; }, kFatal},
      {"a slice comes twice", "p_baseline", [](size_t i, int) { return i == 1 ? 2 : 1; }, kDamaged},
      {"no bottom field", "noise_fields_cavlc", [](size_t i, int) { return i == 0; }, kFatal, 2},
      {"no top field", "noise_fields_cavlc", [](size_t i, int) { return i != 0; }, kFatal},
  };
  for (const auto& c : cases) {
    const Stream stream = load(c.stream);
    std::vector<int32_t> results;
    std::vector<uint32_t> pictures;
    std::vector<uint32_t> missing;
    Player player(stream.format, {}, [&](Picture& picture) {
      results.push_back(picture.result);
      missing.push_back(picture.frame_info[1]);
      pictures.push_back(crc32(planes(picture)));
    });
    // Six units are played: 0, 1, the spoilt 2, then 0, 1 and 2 untouched. The second round starts
    // at the key frame again.
    for (int round = 0; round < 2; ++round)
      for (size_t i = 0; i < 3; ++i)
        player.Decode(round == 0 && i == 2 ? pick(stream.units[i], c.wanted) : stream.units[i]);
    // Six results are expected even for "no slice": a unit without a picture is called back too,
    // with 0.
    EXPECT_EQ(results, (std::vector<int32_t>{1, 1, c.result, 1, 1, 1})) << c.what;
    EXPECT_EQ(missing, (std::vector<uint32_t>{0, 0, c.missing_field, 0, 0, 0})) << c.what;
    // Equal hashes show that nothing of the spoilt unit reaches the pictures after the key frame.
    // The third of the round isn't compared, as its counterpart was the spoilt one.
    EXPECT_EQ(pictures[3], pictures[0]) << c.what;
    EXPECT_EQ(pictures[4], pictures[1]) << c.what;
  }
}

TEST(AvcAccessUnits, AreRefusedByThreadsThatLostTheirWay) {
  const Stream stream = load("p_baseline");
  std::vector<int32_t> results;
  Options options;
  options.threads = 2;
  Player player(stream.format, options, [&](Picture& picture) { results.push_back(picture.result); });
  EXPECT_EQ(player.Decode(stream.units[0]), kCodecOk);
  // Parameter sets alone don't stop the stream.
  EXPECT_EQ(player.Decode(pick(stream.units[0], [](size_t, int type) { return !is_slice(type); })), kCodecOk);
  EXPECT_EQ(player.Decode(stream.units[1]), kCodecOk);
  // With threads the unit is accepted although a slice is lost. The damage comes out only in the
  // callback, as the fourth result.
  EXPECT_EQ(player.Decode(pick(stream.units[2], [](size_t i, int) { return i != 1; })), kCodecOk);
  player.Flush();
  EXPECT_EQ(results, (std::vector<int32_t>{1, 0, 1, kDamaged}));
  // Not even a key frame is taken once the threads have met damage; it is the same unit that was
  // decoded well at the start.
  EXPECT_EQ(player.Decode(stream.units[0]), kFatal);
}

// What is refused is the caller's again; what was taken before is not.
TEST(AvcAccessUnits, AreRefusedWhileOthersAreStillDecoded) {
  Stream stream = load("b_pyramid");
  // Half of the third unit is cut off, so its data ends early while other pictures may still be in
  // work.
  stream.units[2].resize(stream.units[2].size() / 2);
  Options options;
  options.threads = 4;
  // How far the threads have come when the refusal happens differs from run to run, hence the
  // repetition.
  for (int round = 0; round < 20; ++round) {
    std::vector<int32_t> results;
    Player player(stream.format, options, [&](Picture& picture) { results.push_back(picture.result); });
    size_t taken = 0;
    // Units are still offered after a refusal. Those answered with kCodecOk must each be called
    // back, the others not, so the two counts agree after the flush.
    for (const Bytes& unit : stream.units) taken += player.Decode(unit) == kCodecOk;
    player.Flush();
    EXPECT_EQ(results.size(), taken);
  }
}

TEST(AvcAccessUnits, MayBeginWithAnyIntraPicture) {
  const Stream stream = load("open_gop");
  std::vector<uint32_t> whole, later;
  const auto play = [&](size_t from, std::vector<uint32_t>& out) {
    Player player(stream.format, {}, [&](Picture& picture) { out.push_back(crc32(planes(picture))); });
    // A start in the middle needs the parameter sets of the first unit. Played alone they cause
    // one callback of their own.
    if (from) player.Decode(pick(stream.units[0], [](size_t, int type) { return !is_slice(type); }));
    for (size_t i = from; i < stream.units.size(); ++i) player.Decode(stream.units[i]);
  };
  play(0, whole);
  size_t second = 0;
  // Looks for the next intra picture behind unit 0; the type starts at 1 only to enter the loop.
  for (uint32_t type = 1; type != 0;) {
    const Bytes& unit = stream.units[++second];
    ASSERT_EQ(AVC_GetFrameType(unit.data(), static_cast<uint32_t>(unit.size()), &type), kCodecOk);
  }
  play(second, later);
  // later[0] belongs to the parameter sets, so later[1] is the intra picture. Pictures right
  // behind it may refer to ones that were skipped, so only the last is compared besides it.
  EXPECT_EQ(later[1], whole[second]);
  EXPECT_EQ(later.back(), whole.back());
}

// They may be another stream's.
TEST(AvcAccessUnits, MayBringUnusableSetsThatNoPictureUses) {
  struct {
    const char* what;
    // The number goes between the two parts as an Exp-Golomb code: "1" is 0, the set that the
    // stream's slices use, and "010" is 1, a set they don't. In the first case 00111 is 6 and
    // 00110 is 5, each one less than the size in macroblocks: 7 * 16 = 112 by 6 * 16 = 96.
    std::string front, behind;  // of the set's number
  } cases[] = {
      {"another size", "01100111 01000010 00000000 00011110", "1 011 010 0 00111 00110 1100 1"},
      {"another profile", "01100111 01110110 00000000 00011110", "1"},
      {"slice groups", "01101000", "1 00 010 1"},
      {"no sequence set", "01101000", "00110 00 1 1 1 000 1 1 1 000 1"},
  };
  const Stream stream = load("p_baseline");
  for (const auto& c : cases) {
    for (const bool is_used : {false, true}) {
      std::vector<int32_t> results;
      Player player(stream.format, {}, [&](Picture& picture) { results.push_back(picture.result); });
      Bytes unit = {0, 0, 1};
      for (const Bytes& part : {write_unit(c.front + (is_used ? "1" : "010") + c.behind), stream.units[1]})
        unit.insert(unit.end(), part.begin(), part.end());
      // The key frame is played before and after, so the last result also shows that a picture
      // refused for its set doesn't spoil what follows.
      for (const Bytes& next : {stream.units[0], unit, stream.units[0]}) player.Decode(next);
      EXPECT_EQ(results, (std::vector<int32_t>{1, is_used ? kFatal : 1, 1})) << c.what;
    }
  }
}

// Old MP4 writers put their encoder's text in front of a key frame without the unit's first byte.
TEST(AvcAccessUnits, MayHoldTextThatLooksLikeASlice) {
  const Stream stream = load("b_cavlc");
  std::vector<std::pair<int32_t, uint32_t>> pictures;
  Player player(stream.format, {},
                [&](Picture& picture) { pictures.emplace_back(picture.result, crc32(planes(picture))); });
  // The missing first byte would be 6, for supplemental information. Without it the payload type 5
  // stands in its place, and 5 & 31 = 5 reads as a key frame's slice. Its reference bits are 0,
  // which a real one may not have.
  Bytes unit = {0, 0, 1, 5, 0xFF, 0xFF, 0xAB, 0xDC, 0x45};
  unit.insert(unit.end(), stream.units[0].begin(), stream.units[0].end());
  player.Decode(stream.units[0]);
  player.Decode(unit);
  ASSERT_EQ(pictures.size(), 2u);
  EXPECT_EQ(pictures[1], pictures[0]);
}

// Parameter sets behind the slices speak of the next picture.
TEST(AvcOutput, HasTheSizeOfItsOwnSequence) {
  const Stream stream = load("cropped");
  Bytes unit = stream.units[0];
  // Only the sequence set of another stream is taken. It arrives before the picture is called
  // back, yet must not change the size reported for it.
  const Bytes sets = pick(load("open_gop").units[0], [](size_t, int type) { return type == 7; });
  unit.insert(unit.end(), sets.begin(), sets.end());
  uint32_t width = 0;
  Player player(stream.format, {}, [&](Picture& picture) { width = picture.record.width; });
  EXPECT_EQ(player.Decode(unit), kCodecOk);
  EXPECT_EQ(width, 116u);
}

// A sequence of fields that goes on in frames: the references' bottom fields are still being decoded.
TEST(AvcOutput, IsTheSameWithThreadsWhereFieldsBecomeFrames) {
  const Stream fields = load("noise_fields_cavlc");
  const Stream frames = load("noise_cavlc");
  const Bytes sets = pick(frames.units[0], [](size_t, int type) { return !is_slice(type); });
  std::vector<uint32_t> expected;
  for (int round = 0; round < 30; ++round) {
    std::vector<uint32_t> pictures;
    Options options;
    // Round 0 runs on one thread and gives the hashes that the 29 rounds with four threads must
    // repeat.
    options.threads = round ? 4 : 1;
    Player player(frames.format, options, [&](Picture& picture) { pictures.push_back(crc32(planes(picture))); });
    player.Decode(fields.units[0]);
    for (size_t i = 1; i < 4; ++i) {
      // The frame stream's sets lead each unit, and its own first picture is never played. So its
      // second picture refers to the one decoded from fields.
      Bytes unit = sets;
      unit.insert(unit.end(), frames.units[i].begin(), frames.units[i].end());
      EXPECT_EQ(player.Decode(unit), kCodecOk);
    }
    player.Flush();
    if (round == 0) expected = pictures;
    EXPECT_EQ(pictures, expected);
  }
}

TEST(AvcOutput, LeavesChromaInPairsOnRequest) {
  for (const char* name : {"cropped", "noise_fields"}) {
    const Stream stream = load(name);
    Bytes split_planes, pairs;
    Options options;
    Player player(stream.format, options, [&](Picture& picture) {
      // In 4:2:0 a picture is one and a half times its luma, so a sixth is one chroma plane: 64x64
      // takes 6144 bytes and each plane 1024. In pairs both lie behind cb, which makes a third.
      const size_t size = picture.Size() / 6;
      for (size_t i = 0; i < size; ++i) {
        split_planes.push_back(picture.record.picture[0].cb[i]);
        split_planes.push_back(picture.record.picture[0].cr[i]);
      }
    });
    options.nv12 = true;
    Player other(stream.format, options, [&](Picture& picture) {
      pairs.insert(pairs.end(), picture.record.picture[0].cb, picture.record.picture[0].cb + picture.Size() / 3);
    });
    player.Decode(stream.units[0]);
    other.Decode(stream.units[0]);
    // Two empty vectors would be equal as well.
    EXPECT_FALSE(pairs.empty());
    EXPECT_EQ(pairs, split_planes) << name;
  }
}

TEST(AvcWatermark, IsThatOfThePictureBeingCalledBack) {
  for (const auto& [name, record] :
       {std::pair{"watermark_chroma", "ZWMI\4\0sign"}, {"watermark_modes", "ZWMI\3\0yes"}}) {
    const Stream stream = load(name);
    for (const uint32_t threads : {1, 3}) {
      Options options;
      options.watermark = true;
      options.threads = threads;
      std::vector<std::string> found;
      // The callback needs the handle, but the player that owns it is made with the callback. The
      // variable is captured by reference and filled before the first Decode.
      void* decoder = nullptr;
      Player player(stream.format, options, [&](Picture&) {
        uint8_t* data = nullptr;
        const int32_t length = AVC_GetDecoderWatermark(decoder, 0, &data);
        found.emplace_back(reinterpret_cast<char*>(data), length);
      });
      decoder = player.Decoder();
      uint8_t* data;
      // Outside a callback there is no picture to ask about, so the call is refused.
      EXPECT_EQ(AVC_GetDecoderWatermark(decoder, 0, &data), static_cast<int32_t>(kCodecBadParameter));
      for (const Bytes& unit : stream.units) player.Decode(unit);
      player.Flush();
      ASSERT_EQ(found.size(), stream.units.size());
      // The record is four letters, a length, a zero and the text: 6 + 4 = 10 bytes for "sign".
      // The length is given because the string would otherwise end at the zero.
      EXPECT_EQ(found[0], std::string(record, 6 + record[4])) << name;
      // A picture without a record of its own must not show the first one's again.
      for (size_t i = 1; i < found.size(); ++i) EXPECT_FALSE(found[i].starts_with("ZWMI")) << name;
    }
  }
}

}  // namespace
