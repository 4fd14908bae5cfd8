/*
 * Calls the codec's C functions directly, with arguments, headers and units made for one rule
 * each. The Interface tests cover creation, argument checks, memory use, header queries and the
 * handing over of a reference picture. The Units tests send hand-made NAL units through a Decoder
 * and judge by the result code or the surveillance data which of them were used. Where a function
 * must leave an output alone, the variable starts with a marker such as 77 that has to survive.
 */
#include <gtest/gtest.h>
#include <sys/mman.h>

#include "codecs/svac/svac_bitstream.h"
#include "tests/support/Md5.h"
#include "tests/svac/Decoder.h"
#include "tests/svac/Syntax.h"

namespace svac_test {
namespace {

// The functions return signed numbers; the tests compare them with the codes as unsigned ones.
uint32_t Code(int32_t result) {
  return static_cast<uint32_t>(result);
}

uint32_t Size(const Bytes& bytes) {
  return static_cast<uint32_t>(bytes.size());
}

// Sets bit 0 of the header byte, puts the signature's length less one behind it and the signature
// behind the content, followed by an end of 0x80, 0, 0. Three bytes of signature give a length
// byte of 2.
Bytes Authenticated(Bytes unit, const Bytes& signature) {
  unit[3] |= 1;
  unit.insert(unit.begin() + 4, static_cast<uint8_t>(signature.size() - 1));
  return Join({unit, signature, {0x80, 0, 0}});
}

TEST(Interface, RefusesSizesAndBlocksThatDontDo) {
  uint32_t scalable = 1;
  _VIDEO_DECODER_CREATE_PARAM_STRU create = {};
  create.extension = &scalable;
  // A side of zero, an area too large, and sides that overflow: 65536 x 65536 is 0 in 32 bits.
  for (const auto& [width, height] :
       {std::pair(0u, 64u), {64u, 0u}, {16384u, 16384u}, {UINT32_MAX, 16u}, {1u << 16, 1u << 16}}) {
    create.width = width;
    create.height = height;
    EXPECT_EQ(Code(SVAC_GetDecoderMemSize(&create)), kCodecMemory) << width << "x" << height;
  }
  create.width = create.height = 64;
  // Not null beforehand, so that the check below shows that a failed creation clears it.
  void* handle = &create;
  EXPECT_EQ(Code(SVAC_CreateDecoder(&create, &handle)), kCodecNullArgument);
  EXPECT_EQ(handle, nullptr);
  Bytes small(100, 7);
  create.memory = small.data();
  create.memory_size = Size(small);
  EXPECT_EQ(Code(SVAC_CreateDecoder(&create, &handle)), kCodecMemory);
  // A block that is too small must be refused before anything is written to it.
  EXPECT_EQ(small, Bytes(100, 7));
}

TEST(Interface, ChecksItsArguments) {
  Decoder decoder({32, 32});
  alignas(16) uint8_t plane[32] = {};
  _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU record = {};
  record.stream = plane;
  // The third plane begins 8 bytes behind a multiple of 16, unlike the other two. The first call
  // has this and a null pointer, and the null pointer is what it reports.
  record.picture[0] = {plane, plane, plane + 8};
  EXPECT_EQ(Code(SVAC_DecodeOneFrame(decoder.handle, &record, nullptr)), kCodecNullArgument);
  EXPECT_EQ(Code(SVAC_DecodeOneFrame(decoder.handle, &record, &decoder.surveillance)), kCodecMemory);
  EXPECT_EQ(Code(SVAC_SaveRefImage(decoder.handle, nullptr)), kCodecMemory);
  EXPECT_EQ(Code(SVAC_SetDecoderBDeblock(nullptr, 1)), kCodecNullArgument);
  EXPECT_EQ(SVAC_GetBasicPic(decoder.handle, plane, plane, plane, 0), 0);
}

TEST(Interface, AClaimedSizeCostsLittleMemory) {
  constexpr uint32_t kSide = 14400;
  constexpr size_t kArea = size_t{kSide} * kSide, kPage = 4096;
  uint32_t scalable = 0, fields = 0;
  _VIDEO_DECODER_CREATE_PARAM_STRU create = {};
  create.width = create.height = kSide;
  create.extension = &scalable;
  ASSERT_EQ(SVAC_GetDecoderMemSize(&create), 1);
  // The picture lies in front and the decoder's block behind it, so one count of pages covers
  // both. For this side the picture alone takes 311,040,000 bytes.
  const size_t size = kArea * 3 / 2 + create.memory_size;
  auto* memory = static_cast<uint8_t*>(
      mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0));
  ASSERT_NE(memory, MAP_FAILED);
  create.memory = memory + kArea * 3 / 2;
  void* handle = nullptr;
  ASSERT_EQ(SVAC_CreateDecoder(&create, &handle), 1);
  // None of the three completes a picture of 900 x 900 macroblocks: the first has only headers,
  // the second 9 macroblocks, the third 2001. The decoder must not touch the rest of the memory on
  // their account.
  for (Bytes unit :
       std::vector<Bytes>{Join({Sequence{.mb_width = kSide / 16, .mb_height = kSide / 16}, ParameterSet{}}),
                          Slice{}().Intra(9), Slice{kP}().Inter(1, 1, 5, 300).Skip(2000)}) {
    _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU record = {};
    record.picture[0] = {memory, memory + kArea, memory + kArea * 5 / 4};
    record.stream = unit.data();
    record.stream_length = Size(unit);
    record.frame_info = &fields;
    SVAC_SURVEILLANCE_INFO surveillance = {};
    EXPECT_EQ(Code(SVAC_DecodeOneFrame(handle, &record, &surveillance)), kCodecDamagedData);
  }
  // mincore() writes a byte for each page begun, whose lowest bit says whether the page is in
  // memory. An element left over when the size is a multiple of the page stays 0.
  Bytes resident(size / kPage + 1);
  ASSERT_EQ(mincore(memory, size, resident.data()), 0);
  EXPECT_LT(std::ranges::count_if(resident, [](uint8_t page) { return page & 1; }) * kPage, 64u << 20);
  Carver::Forget(create.memory, create.memory_size);
  munmap(memory, size);
}

TEST(Interface, TellsTheFormatOfASequence) {
  const Sequence sequence = {.mb_width = 40, .mb_height = 23, .regions = true, .scalable = true};
  const auto timed = [&](uint32_t units, uint32_t scale, bool hrd) {
    return sequence.Head().U(2, 3).U(32, units).U(32, scale).U(2, hrd).Ue(0);
  };
  // The rate is scale / units, rounded down: 30000 / 1001 gives 29. Zero units give 0 instead of a
  // division by zero. The last header ends too early, so the call fails and the rate keeps its 77.
  const struct {
    Bytes unit;
    int32_t result;
    uint32_t rate;
  } cases[] = {{sequence, 1, 0},
               {timed(1001, 30000, false), 1, 29},
               {timed(0, 25, false), 1, 0},
               {timed(UINT32_MAX, 0x80000000, false), 1, 0},
               {timed(1, 25, true), 0, 77}};
  for (const auto& c : cases) {
    std::vector<uint32_t> words(3, 77);
    _VEK_VIDEO_INFORMATION_STRU info = {0, 0, words.data()};
    EXPECT_EQ(SVAC_InterpretSequenceHdr(c.unit.data() + 4, Size(c.unit) - 4, &info), c.result);
    // Twice the 640x368 that 40 by 23 macroblocks cover, as the sequence is scalable. Size and
    // flags are there even when the call fails later in the header.
    EXPECT_EQ(std::pair(info.width, info.height), std::pair(1280u, 736u));
    EXPECT_EQ(words, (std::vector<uint32_t>{0, c.rate, 1}));
    EXPECT_EQ(Code(SVAC_InterpretSequenceHdr(c.unit.data() + 4, 3, &info)), kCodecDamagedData);
  }
}

TEST(Interface, TellsTheTypeOfShortAndAuthenticatedSlices) {
  const auto slice = [](int code) -> Bytes { return Bits(1).Ue(0).U(8, 7).Ue(0).Ue(code).U(1, 1); };
  const std::pair<Bytes, uint32_t> cases[] = {
      {Join({Sequence{}, slice(5)}), 0},       {slice(3), 1},       {slice(1), 2},
      {Authenticated(slice(0), {9, 9, 9}), 1}, {Slice{kP, 1}(), 0}, {Sequence{}, 77}};
  for (const auto& [unit, expected] : cases) {
    uint32_t type = 77;
    EXPECT_EQ(Code(SVAC_GetFrameType(unit.data(), Size(unit), &type)), expected == 77 ? kCodecDamagedData : kCodecOk);
    EXPECT_EQ(type, expected);
  }
}

TEST(Interface, AnotherDecoderGoesOnFromASavedReference) {
  for (const char* name : {"inter_vlc", "fields_vlc"}) {
    const Stream stream(name);
    Decoder first(stream.format), second(stream.format);
    ASSERT_EQ(first.Decode(stream.units[0]), kCodecOk);
    uint32_t size = 0;
    ASSERT_EQ(SVAC_GetRefImageSize(first.handle, &size), 1);
    // A 4:2:0 picture that is 64 wider and 80 higher, and 56 bytes more: 352x288 would take 416 *
    // 368 * 3 / 2 + 56 = 229,688.
    EXPECT_EQ(size, (3 * stream.format.width + 192) * (stream.format.height + 80) / 2 + 56);
    Bytes saved(size);
    ASSERT_EQ(SVAC_SaveRefImage(first.handle, saved.data()), 1);

    // It gets the headers and a refresh slice, but no picture.
    std::vector<Bytes> start = Split(stream.units[0]);
    // Keeps all up to the first slice, which is then cut to 12 bytes. The second decoder so knows
    // the parameter sets, and the picture it refers to can only come from the saved one.
    start.erase(std::ranges::find_if(start, IsSlice) + 1, start.end());
    start.back().resize(12);
    ASSERT_EQ(second.Decode(Join(start)), kCodecDamagedData);
    ASSERT_EQ(SVAC_UpdateRefImage(second.handle, saved.data()), 1);
    ASSERT_EQ(second.Decode(stream.units[1]), kCodecOk);
    EXPECT_EQ(Md5(second.Picture()), stream.hashes[1]) << name;
  }
}

TEST(Units, AuthenticationIsCutOffAndEncryptedOnesArePassedOver) {
  const Bytes slice = Slice{}().Intra(4), signature = {0xFF, 0x55, 0xFF};
  Bytes encrypted = Sequence{.mb_width = 9}, unfinished = Authenticated(slice, signature), empty = unfinished;
  encrypted[3] |= 2;
  // Spoils the end behind the signature, so this slice must not be used.
  unfinished.end()[-3] = 0x81;
  // Five bytes precede the content and three follow the signature, so this length, stored less
  // one, makes the signature take up all between them and leaves no slice data.
  empty[4] = static_cast<uint8_t>(empty.size() - 9);
  Decoder decoder({32, 32});
  // The encrypted sequence is 9 macroblocks wide and wouldn't fit this decoder. The last two
  // slices bring 1 + 3 macroblocks, just the four of the picture.
  EXPECT_EQ(decoder.Decode(Join({encrypted, Authenticated(Sequence{}, signature), ParameterSet{}, unfinished, empty,
                                 Authenticated(Slice{}().Intra(1), signature), Slice{.first = 1}().Intra(3)})),
            kCodecOk);
}

TEST(Units, TheSeventeenthSetReplacesTheOldestUnlessItIsCut) {
  Decoder decoder({32, 32});
  std::vector<Bytes> sets = {Sequence{}};
  // Sixteen sets, 100 to 115. Sending 107 again must replace it in its place, and the cut set 5
  // must replace none, or else 100 would be gone at the first check.
  for (uint32_t id = 100; id < 116; ++id) sets.push_back(ParameterSet{.id = id});
  sets.push_back(ParameterSet{.id = 107});
  sets.push_back(Bits(8).Ue(5).Ue(0).U(7, 35).U(2, 3));
  decoder.Decode(Join(sets));
  EXPECT_EQ(decoder.Decode(Slice{.set = 100}().Intra(4)), kCodecOk);
  // Now set 5 is whole and is the seventeenth: 100 has to go, while 101 stays.
  EXPECT_EQ(decoder.Decode(Join({ParameterSet{.id = 5}, Slice{.set = 101}().Intra(4)})), kCodecOk);
  EXPECT_EQ(decoder.Decode(Slice{.set = 100}().Intra(4)), kCodecUnsupported);
}

TEST(Units, SurveillanceDataReachesTheCallerAsFarAsItGoes) {
  Bits extension(5);
  extension.U(8, 2).U(32, 0).U(8, 0x10).U(24, 0x020104).U(8, 0);
  extension.U(8, 3).U(32, 0).U(8, 1 << 2).U(24, 0x010101);
  // The upper half of 0x20 announces two entries of four bytes. They are stored by column, so 1 2
  // 3 4 and 0 0 0 8 become the pairs {1, 0} to {4, 8}.
  extension.U(8, 1).U(32, 0).U(8, 0x20).U(32, 0x01020304).U(32, 0x00000008);
  Bits cut = extension;
  extension.U(8, 4).U(32, 0).U(5, 23).U(6, 59).U(6, 58).U(14, 9999).U(1, 1).U(7, 26).U(4, 12).U(5, 31).U(8, 0);
  // Only 39 bits, where time, flag and date take 48. Neither may reach the caller, but the entries
  // before them must.
  cut.U(8, 4).U(32, 0).U(39, UINT64_MAX);

  SVAC_SURVEILLANCE_INFO expected = {2, {{1, 0}, {2, 0}, {3, 0}, {4, 8}}, {}, {}};
  Decoder decoder({32, 32});
  EXPECT_EQ(decoder.Decode(Join({Sequence{}, ParameterSet{}, cut, Slice{}().Intra(4)})), kCodecOk);
  EXPECT_EQ(std::memcmp(&decoder.surveillance, &expected, sizeof expected), 0);
  expected = {2, {{1, 0}, {2, 0}, {3, 0}, {4, 8}}, {26, 12, 31}, {23, 59, 58, 9999}};
  EXPECT_EQ(decoder.Decode(Join({Slice{kP}().Skip(4), extension})), kCodecOk);
  EXPECT_EQ(std::memcmp(&decoder.surveillance, &expected, sizeof expected), 0);

  // The stop bit and the zeros behind it are no values.
  const Bytes few_entries = Bits(5).U(8, 1).U(32, 0).U(8, 0xF0).U(32, 0x01020304).U(8, 5);
  const Bytes no_date = Bits(5).U(8, 4).U(32, 0).U(5, 23).U(6, 59).U(6, 58).U(14, 9999).U(1, 1).U(8, 0xFF);
  expected = {1, {{1}, {2}, {3}, {4}}, {}, {23, 59, 58, 9999}};
  EXPECT_EQ(decoder.Decode(Join({Slice{kP}().Skip(4), few_entries, no_date})), kCodecOk);
  EXPECT_EQ(std::memcmp(&decoder.surveillance, &expected, sizeof expected), 0);
}

TEST(Units, LoseTheirEmulationBytesAndStuffingBits) {
  const std::pair<Bytes, Bytes> bytes[] = {{{0, 0, 3, 1}, {0, 0, 1}},
                                           {{0, 0, 0, 3}, {0, 0, 0, 3}},
                                           {{7, 0, 0, 3, 0, 0, 3}, {7, 0, 0, 0, 0}},
                                           {{0, 0, 3, 0, 3, 3}, {0, 0, 0, 3, 3}}};
  // The function returns how many bytes it took out and leaves the vector's size to the caller.
  // After a removed 3 the zeros are counted anew, as the last case shows.
  for (auto [data, expected] : bytes) {
    data.resize(data.size() - SVACDEC_demulation(data));
    EXPECT_EQ(data, expected);
  }
  Bytes stuffed = {0xFF, 0, 0, 2, 0xC3, 0, 0, 2, 0xFF, 0, 0, 2};
  EXPECT_EQ(SVACDEC_demulation_invalid(stuffed), 4u);
  // A 2 behind two zeros loses its lowest two bits and all that follows moves up: six zero bits
  // and the top of 0xC3 make the 3. The 2 that ends the data keeps its bits, so four are lost in
  // all.
  EXPECT_EQ(stuffed, (Bytes{0xFF, 0, 0, 3, 0x0C, 0, 0, 0x0F, 0xF0, 0, 0, 0x20}));
}

}  // namespace
}  // namespace svac_test
