// What headers may say, and what they do to the references.
#include "tests/hevc/headers.h"

#include <gtest/gtest.h>

#include "tests/hevc/fixtures.h"

using namespace hevc_player;

namespace {

constexpr int kTrailing = 1;
// 2^32 - 2, the largest value the standard allows an unsigned Exp-Golomb element.
constexpr int64_t kHuge = 0xFFFFFFFE;
// A decoder for 48x32 with 16 references, 8-bit samples and coding trees of 2^4 = 16, which is
// what Headers writes by default.
const Format kSmall = {48, 32, {0, 0, 16, 0, 4}};

// Sends a key frame and one picture that refers to it, and is true only if both decode. A value in
// a parameter set may fail either one, a slice value mostly the second.
bool plays(const Values& values, const Format& format = kSmall, const Options& options = {}) {
  Headers headers(values);
  return results(play(format, {headers.KeyFrame(), {{headers.Slice(kTrailing, 1)}}}, options)) == std::vector{kOk, kOk};
}

TEST(Headers, AreHeldToTheirRanges) {
  // Each row names one element, a value that must play, often the very limit, and values that must
  // not. The others are what the element needs around it: column_width, for instance, is not
  // written without tile_columns. For width, 44 is no multiple of the smallest block of 8, and 56
  // exceeds the 48 the decoder was made for.
  const struct {
    const char* name;
    int64_t good;
    std::vector<int64_t> bad;
    Values others = {};
  } kCases[] = {
      {"vps_id", 15, {0}, {{"sps_vps_id", 15}}},
      {"vps_reserved", 3, {2}},
      {"vps_sub_layers", 6, {7}},
      {"vps_buffering", 15, {16}},
      {"vps_reorder", 15, {16}},
      {"sub_layers", 6, {7}},
      {"sps_id", 15, {0, 16}, {{"pps_sps_id", 15}}},
      {"chroma_format", 1, {0, 2}},
      {"width", 8, {0, 44, 56, kHuge}},
      {"height", 24, {0, 40, (int64_t{1} << 31) + 32}},
      {"crop_right", kHuge, {}, {{"crop_left", kHuge}}},
      {"depth", 0, {1, 4}},
      {"chroma_depth", 0, {2}},
      {"poc_bits", 0, {13}},
      {"buffering", 0, {16}},
      {"reorder", 15, {16}},
      {"min_cb", 0, {4, kHuge}},
      {"more_cb", 3, {0, 4, kHuge}},
      {"min_tb", 0, {1, kHuge}, {{"more_tb", 0}}},
      {"more_tb", 2, {3, kHuge}},
      {"tree_depth", 2, {3}},
      {"matrix_delta", 0, {1}},
      {"pcm_chroma_depth", 7, {8}},
      {"more_pcm", 1, {3, kHuge}, {{"pcm_chroma_depth", 7}}},
      {"listed_sets", 64, {65}},
      {"listed_long", 32, {33}},
      {"vui", 1, {}},  // and nothing of it
      {"pps_id", 63, {64}},
      {"extra_bits", 7, {}},
      {"default_refs", 14, {16, kHuge}},
      {"init_qp", -26, {-27, 26}},
      {"qp_depth", 0, {2, kHuge}},
      {"cb_offset", -12, {-13, 13}},
      {"tile_columns", 2, {3, kHuge}},
      {"column_width", 1, {2, 65536, kHuge}, {{"tile_columns", 1}}},
      {"wavefronts", 0, {1}, {{"tile_columns", 1}}},
      {"beta", 6, {7, -7}},
      {"merge_level", 2, {3, kHuge}},
      {"slice_pps_id", 0, {1, 64}},
      {"slice_type", 2, {3}},
      {"poc", 1, {0}, {{"slice_type", 2}}},
      {"set_index", 2, {3}, {{"listed_sets", 3}}},
      {"set_size", 15, {0, 16}},
      {"set_ahead", 1, {2}, {{"set_size", 15}}},
      {"distance", 32767, {32768}, {{"slice_type", 2}}},
      {"long_index", 2, {3}, {{"listed_long", 3}}},
      {"unused_long", 15, {16, kHuge}, {{"listed_long", 0}}},
      {"refs", 15, {16, kHuge}},
      {"collocated", 1, {2}, {{"refs", 1}}},
      {"denominator", 7, {8}},
      {"chroma_denominator", 1000, {}},
      {"weight", -128, {-129, 128}},
      {"offset", 127, {-129, 128}},
      {"chroma_offset", 0x7FFFFFFF, {}},
      {"fewer_merge", 4, {5}},
      {"qp_delta", 25, {26, -27, 256}},
      {"slice_cb_offset", 12, {13}},
      {"slice_tc", -6, {-7}},
      {"entry_points", 2, {3}, {{"wavefronts", 1}}},
      {"offset_len", 31, {32}, {{"wavefronts", 1}, {"entry_points", 1}}},
      {"extension", 256, {257, kHuge}},
      {"first_byte", 0xFE, {0xFF}},
  };
  for (const auto& test : kCases) {
    Values values = test.others;
    values[test.name] = test.good;
    EXPECT_TRUE(plays(values)) << test.name;
    for (const int64_t bad : test.bad) {
      // Overwrites the good value only; the accompanying values stay for each bad one.
      values[test.name] = bad;
      EXPECT_FALSE(plays(values)) << test.name << " " << bad;
    }
  }
}

TEST(Headers, AreHeldToWhatTheDecoderWasMadeFor) {
  // The quantizer starts at 26. Ten-bit samples lower its floor from 0 to -12, so a delta of -38
  // just reaches it and -39 on the next line falls below.
  EXPECT_TRUE(plays({{"depth", 2}, {"qp_delta", -38}}, {48, 32, {0, 0, 1, 1, 4}}));
  EXPECT_FALSE(plays({{"depth", 2}, {"qp_delta", -39}}, {48, 32, {0, 0, 1, 1, 4}}));
  EXPECT_FALSE(plays({}, {48, 32, {0, 0, 1, 0, 5}}));
  const Format four = {48, 32, {0, 0, 4, 0, 3}};
  // One short-term and three long-term pictures fill the four references exactly; the next line
  // has two and three, which is one too many.
  EXPECT_TRUE(plays({{"listed_sets", 1}, {"listed_size", 4}, {"listed_long", 0}, {"unused_long", 3}}, four));
  EXPECT_FALSE(plays({{"set_size", 2}, {"listed_long", 0}, {"unused_long", 3}}, four));
}

TEST(Headers, MayPutThePictureSetFirst) {
  Headers headers;
  // The braces evaluate their elements from left to right, which matters because the calls share
  // one bit buffer.
  const AccessUnit unit = {{headers.Vps(), headers.Pps(), headers.Sps(), headers.Slice(kIdr, 0)}};
  EXPECT_EQ(results(play(kSmall, {unit}, {})), std::vector{kOk});
}

// Encoders write such; whoever decodes row after row needs none.
TEST(Headers, MayPointPastTheirSlice) {
  // The offsets are written as all ones, far beyond the 4000 bytes of slice data. Two row threads
  // are used, since they are the ones that would follow the offsets.
  for (const int64_t count : {1, 2}) EXPECT_TRUE(plays({{"wavefronts", 1}, {"entry_points", count}}, kSmall, {2, 1}));
}

class References : public testing::TestWithParam<Options> {
 protected:
  // Makes a unit of a single slice without parameter sets, so it relies on those sent with the key
  // frame.
  static AccessUnit Picture(int64_t poc, const Values& values = {}, int type = kTrailing) {
    return {{Headers(values).Slice(type, poc)}};
  }
  static std::vector<int32_t> Results(const std::vector<AccessUnit>& units) {
    return results(play(kSmall, units, GetParam()));
  }
  const AccessUnit key_ = Headers().KeyFrame();
};

TEST_P(References, AreGoneOnceDropped) {
  // Picture 2 keeps both 1 and 0, so picture 3 can reach back to 0 with distance 2.
  EXPECT_EQ(Results({key_, Picture(1), Picture(2, {{"set_size", 2}}), Picture(3, {{"distance", 2}})}),
            std::vector(4, kOk));
  // Here picture 2 keeps only 1. Picture 3 asks for 0 and fails, 4 fails because it refers to 3,
  // and the new key frame recovers.
  EXPECT_EQ(Results({key_, Picture(1), Picture(2), Picture(3, {{"distance", 2}}), Picture(4), key_}),
            (std::vector{kOk, kOk, kOk, kFatal, kFatal, kOk}));
}

TEST_P(References, AreNotMissedByIntraPictures) {
  // Picture 5 lists picture 4, which never came, but being intra it doesn't need it; 6 then refers
  // to 5. On the next line a CRA picture has a predicted slice, which the standard forbids.
  EXPECT_EQ(Results({key_, Picture(5, {{"slice_type", 2}}), Picture(6)}), std::vector(3, kOk));
  EXPECT_EQ(Results({key_, Picture(1, {}, kCra)}), (std::vector{kOk, kFatal}));
}

TEST_P(References, OutliveOnlyASequenceSetThatDecodesAlike) {
  // Puts a new sequence set before picture 1 and returns that picture's result, which shows
  // whether the key frame is still usable as its reference.
  const auto behind = [&](const Values& values) {
    return Results({key_, {{Headers(values).Sps(), Picture(1)[0]}}})[1];
  };
  EXPECT_EQ(behind({{"level", 93}, {"buffering", 5}, {"vui", 1}}), kOk);
  EXPECT_EQ(behind({{"more_cb", 2}}), kFatal);
  EXPECT_EQ(behind({{"width", 32}}), kFatal);
}

TEST_P(References, PictureSetsAreCheckedAgainstTheSequenceSetInForce) {
  // The picture set asks for two tile columns and is sent only with the key frame. Trees are 16
  // wide, so a new width of 32 still has two columns of them, while 16 has just one.
  const auto behind = [&](int64_t width) {
    Headers headers({{"tile_columns", 1}, {"width", width}});
    return Results({Headers({{"tile_columns", 1}}).KeyFrame(), {{headers.Sps(), headers.Slice(kIdr, 0)}}})[1];
  };
  EXPECT_EQ(behind(32), kOk);
  EXPECT_EQ(behind(16), kFatal);
}

TEST_P(References, OrderCountsWrapInBothDirections) {
  // Only the low four bits are sent, and the decoder takes the nearest count to the one before.
  // From 0, low bits 13 mean -3; from -1, low bits 7 mean 7; from 14, low bits 1 mean 17; and from
  // 17, low bits 15 mean 15.
  const std::vector<int32_t> counts = {0, -3, -2, -9, -1, 7, 14, 17, 15};
  std::vector<AccessUnit> units = {key_};
  for (size_t i = 1; i < counts.size(); ++i) units.push_back(Picture(counts[i] & 15, {{"slice_type", 2}}));
  // A CRA picture counts from its low bits where it begins a sequence, a BLA picture always.
  units.push_back(Picture(2, {{"slice_type", 2}}, kCra));
  units.back().push_back({{kEndOfSequence << 1, 1}});
  units.push_back(Picture(15, {{"slice_type", 2}}, kCra));
  units.push_back(Picture(5, {{"slice_type", 2}}, kBla));
  std::vector<int32_t> found;
  for (const Outcome& outcome : play(kSmall, units, GetParam())) found.push_back(outcome.poc);
  std::vector<int32_t> expected = counts;
  // The first CRA picture continues from 15, so its low bits 2 give 18. The second follows an end
  // of sequence and stands at 15, and the BLA picture at 5.
  expected.insert(expected.end(), {18, 15, 5});
  EXPECT_EQ(found, expected);
}

INSTANTIATE_TEST_SUITE_P(, References, testing::Values(Options{1}, Options{4}), testing::PrintToStringParamName());

}  // namespace
