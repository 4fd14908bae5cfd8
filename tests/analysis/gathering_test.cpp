// Private frames in, analysis records out.
#include <gtest/gtest.h>

#include <cstring>
#include <memory>
#include <random>

#include "src/WorkModule/Decoder/VekIntelDec.h"
#include "src/WorkModule/Renderer/Overlay.h"
#include "tests/analysis/BitString.h"
#include "tests/writers/ByteString.h"

namespace {

using writers::ByteString;

// What the tests compare of one call of DoOutput. For a full record the third number holds its
// section flags, otherwise the length of the data.
struct Sent {
  uint32_t kind;
  uint32_t time_stamp;
  uint32_t sections;  // or the length, of bytes that are no record
  bool operator==(const Sent&) const = default;
};
// GoogleTest finds this by its name when a comparison fails. The sections are printed in hex
// because they are flags.
void PrintTo(const Sent& sent, std::ostream* out) {
  *out << "kind " << sent.kind << " at " << sent.time_stamp << " with " << std::hex << sent.sections << std::dec;
}

// Stands behind the decoder, keeps a list of what arrives and returns a result that the test can
// choose.
struct Stage : IDecoderStage {
  std::vector<Sent> sent;
  _INTEL_INFO last = {};
  uint32_t answer = MP_OK;
  bool is_connected = false;

  uint32_t DoOutput(int, uint8_t* data, uint32_t length, void* info) override {
    // Refuses data until ConnectPin has been called with a video pin, so a decoder that sends
    // before it connects fails the tests.
    if (!is_connected) return MP_E_ORDER;
    const auto& record = *static_cast<const PRIVATE_DIS*>(info);
    // The length tells a full record from plain bytes. The record is copied, so a test can look at
    // it after the call; plain bytes leave the previous copy in place.
    if (length == sizeof(last)) std::memcpy(&last, data, sizeof(last));
    sent.push_back({record.kind, record.time_stamp, length == sizeof(last) ? last.sections : length});
    return answer;
  }
  // Empties the list, so each check sees only what has come since the last one.
  std::vector<Sent> Take() { return std::exchange(sent, {}); }

  CBaseInput* GetInput(int) override { return nullptr; }
  CBaseOutput* GetOutput(int) override { return nullptr; }
  uint32_t RenderOutput(CBaseOutput*) override { return MP_OK; }
  uint32_t ConnectPin(int, const _PIN_PROP_* property) override {
    is_connected = property->type == kPinVideo;
    return MP_OK;
  }
  void SetNextModule(IModule*) override {}
  void* GetPlayHandle() override { return nullptr; }
  uint32_t SwitchDecodeEngine(uint32_t) override { return MP_OK; }
};

class Gathering : public testing::Test {
 protected:
  // Takes the frame by value, so the decoder works on a copy that is gone after the call and can't
  // rely on it later.
  uint32_t Push(std::vector<uint8_t> frame, uint32_t type, uint32_t sub_type, uint32_t time_stamp) {
    INTEL_DEC_PARA record = {type, sub_type, 0xFFFFFFFF, time_stamp};
    return decoder->DecodeFrame(frame.data(), static_cast<uint32_t>(frame.size()), &record);
  }
  uint32_t PushTargets(uint32_t time_stamp, uint8_t count = 1) {
    BitString bits;
    // A zero byte and the count, then 13 zero bytes for each target. With a count of 3 that makes
    // 41 bytes.
    bits.Bytes({0, count});
    for (int i = 0; i < count * 13; ++i) bits.Put(0, 8);
    return Push(bits.Data(), 4, 1, time_stamp);
  }
  uint32_t PushRules(uint32_t time_stamp) { return Push({0, 0, 0, 0, 0, 0, 0, 0}, 3, 3, time_stamp); }

  static ByteString Motion(uint16_t columns, uint16_t rows, size_t row_bytes) {
    ByteString frame;
    // The header is 16 bytes long, the same number as in its first field. row_bytes counts the
    // bytes of all rows together.
    frame.Little(16, 4).Little(352, 2).Little(288, 2).Little(16, 2).Little(16, 2);
    return frame.Little(columns, 2).Little(rows, 2).Fill(0xA5, row_bytes);
  }

  Stage stage;
  std::unique_ptr<CVekIntelDec> decoder = std::make_unique<CVekIntelDec>(&stage);
};

// A record is held back until a frame with another time arrives or SendOut is called. Here 1040
// pushes out the record of 1000, which has both sections, and SendOut then delivers the one of
// 1040.
TEST_F(Gathering, SendsWhatBelongsToOneTimeTogether) {
  EXPECT_EQ(PushTargets(1000), MP_OK);
  EXPECT_EQ(PushRules(1000), MP_OK);
  EXPECT_TRUE(stage.Take().empty());
  EXPECT_EQ(PushTargets(1040), MP_OK);
  EXPECT_EQ(stage.Take(), (std::vector<Sent>{{20, 1000, ZELVO_HAS_TARGETS | ZELVO_HAS_RULES}}));
  EXPECT_EQ(decoder->SendOut(), MP_OK);
  EXPECT_EQ(stage.Take(), (std::vector<Sent>{{20, 1040, ZELVO_HAS_TARGETS}}));
  // With nothing gathered, SendOut succeeds and sends no empty record.
  EXPECT_EQ(decoder->SendOut(), MP_OK);
  EXPECT_EQ(PushTargets(1080), MP_OK);
  EXPECT_TRUE(stage.Take().empty());
  // The targets of 1080 are dropped by the reset; otherwise the frame of 5000 would push them out.
  decoder->ResetModual();
  EXPECT_EQ(PushTargets(5000), MP_OK);
  EXPECT_TRUE(stage.Take().empty());
  // The record of 5000 is still held. While the stage has no room for it, an empty call must
  // report that it is pending.
  stage.answer = MP_E_NO_ROOM;
  EXPECT_EQ(decoder->DecodeFrame(nullptr, 0, nullptr), MP_E_PRIVATE_PENDING);
}

// A record has room for one event. The second one therefore sends the first off, although both
// have the same time, and SendOut delivers the second.
TEST_F(Gathering, TwoEventsOfOnePictureBothLeave) {
  const auto push_event = [&](uint8_t rule) {
    EXPECT_EQ(Push(ByteString{0x60, 0x41, 0}.Big(rule, 1).Fill(0, 20), 3, 2, 1000), MP_OK);
  };
  push_event(7);
  push_event(9);
  EXPECT_EQ(stage.last.event.rule_id, 7);
  decoder->SendOut();
  EXPECT_EQ(stage.last.event.rule_id, 9);
  EXPECT_EQ(stage.Take(), (std::vector<Sent>(2, {20, 1000, ZELVO_HAS_EVENT})));
}

TEST_F(Gathering, KeepsAMotionGridUntilThePictureIsComplete) {
  // One bit for each column, filled up to 32 bits: 22 columns take 4 bytes a row, 257 take 36.
  EXPECT_EQ(Push(Motion(22, 18, 18 * 4), 8, 0, 1000), MP_OK);
  EXPECT_EQ(PushTargets(1000), MP_OK);
  decoder->SendOut();
  EXPECT_EQ(stage.Take(),
            (std::vector<Sent>{{30, 1000, ZELVO_HAS_TARGETS | ZELVO_HAS_MOTION}, {20, 1000, ZELVO_HAS_TARGETS}}));
  // The record sent last flags only its targets, yet the grid is still in its memory. The flags
  // tell what is valid, not the contents.
  EXPECT_EQ(stage.last.motion.columns, 22u);
  EXPECT_EQ(stage.last.motion.row[17][3], 0xA5);
  // The bytes behind the 4 of a row must be zero.
  EXPECT_EQ(stage.last.motion.row[17][4], 0);
  // Too many columns, too many rows, one byte too few, and a header that ends after its first
  // field. None of them may start a record for 1040.
  EXPECT_EQ(Push(Motion(257, 33, 33 * 36), 8, 0, 1040), MP_E_DECODE);
  EXPECT_EQ(Push(Motion(22, 2001, 2001 * 4), 8, 0, 1040), MP_E_DECODE);
  EXPECT_EQ(Push(Motion(22, 18, 18 * 4 - 1), 8, 0, 1040), MP_E_PARAMETER);
  EXPECT_EQ(Push({16, 0, 0, 0}, 8, 0, 1040), MP_E_PARAMETER);
  decoder->SendOut();
  EXPECT_TRUE(stage.Take().empty()) << "nothing good came";
}

// Three targets are gathered first, then come frames that are too short, unknown or out of order.
// At the end the record must leave with its three targets and no further section.
TEST_F(Gathering, RefusedFramesChangeNothing) {
  ASSERT_EQ(PushTargets(1000, 3), MP_OK);
  EXPECT_EQ(Push({0, 4}, 4, 1, 1000), MP_E_DECODE) << "four targets that are missing";
  EXPECT_EQ(Push({0}, 3, 99, 1000), MP_E_NOT_SUPPORTED);
  EXPECT_EQ(Push(std::vector<uint8_t>(667), 12, 0, 1000), MP_E_PARAMETER);
  EXPECT_EQ(Push(std::vector<uint8_t>(23), 11, 1, 1000), MP_E_ORDER);
  EXPECT_EQ(Push({1}, 6, 1, 2000), MP_E_NOT_SUPPORTED);
  // One byte less than the 8540 that the same type needs in SendsOtherKindsAtOnce.
  EXPECT_EQ(Push(std::vector<uint8_t>(8539), 0x102, 0, 1000), MP_E_PARAMETER);
  EXPECT_EQ(Push({1, 0, 1, 0}, 0x200, 0, 1000), MP_E_PARAMETER);
  EXPECT_EQ(Push(std::vector<uint8_t>(7), 15, 0, 1000), MP_E_PARAMETER);
  EXPECT_EQ(Push(std::vector<uint8_t>(7), 13, 0, 1000), MP_E_PARAMETER);
  EXPECT_EQ(Push(std::vector<uint8_t>(40), 7, 0, 1000), MP_E_DECODE);
  decoder->SendOut();
  EXPECT_EQ(stage.Take(), (std::vector<Sent>{{20, 1000, ZELVO_HAS_TARGETS}}));
  EXPECT_EQ(stage.last.targets.count, 3);
}

TEST_F(Gathering, SendsOtherKindsAtOnce) {
  // This frame sends nothing itself. Its bytes travel with the records that follow, each of which
  // has ZELVO_HAS_ADDITION, and of the 100 bytes 64 are kept.
  EXPECT_EQ(Push(ByteString(100, 7), 0x801, 0, 40), MP_OK);
  ByteString circle;
  // Position and size are in thousandths. 250 of the width 1920 are 480 pixels, so the left edge
  // is 0.5 - 0.25, and the top edge is 0.5 - 480 / 1080 because the same 480 pixels are a larger
  // share of the height.
  circle.Little(1, 2).Little(1920, 2).Little(1080, 2).Little(500, 2).Little(500, 2).Little(250, 2);
  EXPECT_EQ(Push(circle, 0x200, 0, 40), MP_OK);
  EXPECT_FLOAT_EQ(stage.last.fisheye.left, 0.25f);
  EXPECT_FLOAT_EQ(stage.last.fisheye.top, 0.5f - 480.0f / 1080);
  EXPECT_EQ(stage.last.addition.length, 64u);

  ByteString eyes;
  eyes.Big(5, 4).Big(6, 4);
  // The numbers are signed thousandths, so -1500 has to come out as -1.5. View 7 is checked
  // because an error in the size of a view would have added up by then.
  for (int i = 0; i < 9; ++i) eyes.Big(i, 4).Big(-1500, 4).Big(0, 4).Big(0, 4).Big(2500, 4);
  EXPECT_EQ(Push(eyes, 15, 0, 41), MP_OK);
  EXPECT_FLOAT_EQ(stage.last.eagle_eye.view[7].value[1], -1.5f);

  ByteString text;
  text.Little(1, 2).Little(2, 2).Little(1, 2).Fill(0, 14).Little(10, 4).Little(20, 4).Little(52, 4);
  text.Little(3, 4).Little(4, 4).Little(20, 2).Fill(0, 6).Big(0x41424344, 4);
  EXPECT_EQ(Push(text, 7, 0, 42), MP_OK);
  EXPECT_STREQ(reinterpret_cast<const char*>(stage.last.text.line[0].text), "ABCD");
  EXPECT_EQ(Push(ByteString(8540, 1), 0x102, 0, 43), MP_OK);
  EXPECT_EQ(stage.Take(), (std::vector<Sent>{{80, 40, ZELVO_HAS_ADDITION | ZELVO_HAS_FISHEYE},
                                             {90, 41, ZELVO_HAS_ADDITION | ZELVO_HAS_EAGLE_EYE},
                                             {50, 42, ZELVO_HAS_ADDITION | ZELVO_HAS_TEXT},
                                             {60, 43, ZELVO_HAS_ADDITION | ZELVO_HAS_THERMAL}}));
  // Bytes that are no record: the last number is their length, 3.
  EXPECT_EQ(Push({1, 2, 3}, 2, 0, 44), MP_OK);
  EXPECT_EQ(stage.Take(), (std::vector<Sent>{{40, 44, 3}}));
}

TEST_F(Gathering, ScalesTextAndChecksItsSum) {
  // The sum of the fields before it: the four letters read as one little-endian number, the five
  // short numbers, the 14 filling bytes one by one, and the rest up to the length. That length is
  // 84, for 48 bytes of header and 36 of the line.
  constexpr uint32_t kSum = 0x54584554 + 1 + 2 + 3 + 4 + 1 + 14 * 5 + 6 + 7 + 2000 + 500 + 84;
  for (const uint32_t sum : {kSum, kSum + 1}) {
    ByteString text;
    text.Big(0x54455854, 4).Little(1, 2).Little(2, 2).Little(3, 2).Little(4, 2).Little(1, 2).Fill(5, 14);
    text.Little(6, 2).Little(7, 2).Little(2000, 4).Little(500, 4).Little(84, 4).Little(sum, 4);
    text.Little(10, 4).Little(20, 4).Little(36, 2).Little(9, 1).Fill(0, 21).Big(0x41424344, 4);
    EXPECT_EQ(Push(text, 7, 0, 42), sum == kSum ? MP_OK : MP_E_DECODE);
  }
  // The pass with the wrong sum was refused, so this is still the line of the first pass. Its
  // first number, 10, is y and the second, 20, is x. 36 bytes less the 32 before the text leave 4
  // letters.
  const IntelTextLine& line = stage.last.text.line[0];
  EXPECT_EQ(line.x, 20u);
  EXPECT_EQ(line.y, 10u);
  EXPECT_EQ(line.attribute, 9u);
  EXPECT_EQ(line.length, 4u);
  EXPECT_STREQ(reinterpret_cast<const char*>(line.text), "ABCD");
}

// As a seek does. What it has placed doesn't come again with the pictures behind it.
TEST_F(Gathering, HandsOutEachPulledRecordOnce) {
  // Puts one frame in and takes one record out. A full record must come out even when it has no
  // section, as after the watermark.
  const auto pull = [&](std::vector<uint8_t> frame, uint32_t type, uint32_t sub_type) {
    INTEL_DEC_PARA record = {type, sub_type, 0, 1000};
    _MP_DATA_ in = {frame.data(), static_cast<uint32_t>(frame.size()), &record};
    _MP_DATA_ out = {};
    decoder->DecodeInputFrame(&in);
    EXPECT_EQ(decoder->DecodeOutputFrame(&out), MP_OK);
    EXPECT_EQ(out.length, kIntelInfoSize);
    return reinterpret_cast<const _INTEL_INFO*>(out.data)->sections;
  };
  // These targets show up neither in the pulled record nor at the stage: pulling drops what was
  // gathered before.
  PushTargets(960);
  EXPECT_EQ(pull({0, 0, 0, 0, 0, 0, 0, 0}, 3, 3), uint32_t{ZELVO_HAS_RULES});
  EXPECT_EQ(pull({1, 2, 3}, 2, 1), 0u);
  EXPECT_EQ(stage.Take(), (std::vector<Sent>{{40, 1000, 3}})) << "a watermark";
  // A frame with no targets still counts as a section, which tells that the picture has none.
  EXPECT_EQ(pull(std::vector<uint8_t>(16), 4, 1), uint32_t{ZELVO_HAS_TARGETS});
  decoder->SendOut();
  EXPECT_TRUE(stage.Take().empty());
}

// Whatever arrives, the record stays one that everybody behind can read, and draw in reasonable time.
TEST_F(Gathering, TakesAnyBytes) {
  // A fixed seed, so that a failure comes again with the same bytes.
  std::mt19937 random(1);
  struct Paper final : OverlayCanvas {
    uint32_t lines = 0;
    void Line(int, int, int, int, const tagSRColor&) override { ++lines; }
  } paper;
  Overlay overlay;
  constexpr struct {
    uint32_t type;
    uint32_t sub_type;
  } kFrames[] = {{3, 1}, {3, 2}, {3, 3},  {3, 5}, {3, 0x8000}, {4, 1},     {4, 2},     {4, 3},     {4, 5},
                 {7, 0}, {8, 0}, {11, 1}, {2, 0}, {13, 0},     {0x200, 0}, {0x801, 0}, {0x104, 0}, {15, 0}};
  for (uint32_t i = 0; i < 20000; ++i) {
    const auto& frame = kFrames[i % std::size(kFrames)];
    std::vector<uint8_t> bytes(1 + random() % (i % 16 ? 300 : 9000));
    // About a third of the bytes are zero, which makes small counts and lengths more frequent than
    // chance would.
    for (uint8_t& byte : bytes) byte = static_cast<uint8_t>(random() % 3 ? random() : 0);
    // Beginnings that get past the first checks.
    const std::vector<uint8_t> starts[] = {{},
                                           {0xFF, 0xFF, 4, 0},
                                           {1, 2, 0, 64, 0, static_cast<uint8_t>(random() % 6)},
                                           {16, 0, 0, 0},
                                           {'T', 'E', 'X', 'T'}};
    const auto& start = starts[random() % std::size(starts)];
    if (bytes.size() > start.size()) std::copy(start.begin(), start.end(), bytes.begin());
    // Fifty frames share one time, so sections of different kinds meet in one record.
    Push(bytes, frame.type, frame.sub_type, i / 50);
    if (i % 7 == 0) decoder->SendOut();
    ASSERT_LE(stage.last.targets.count, ZELVO_MOST_TARGETS);
    // The highest byte may hold the number of a part, so only the lower 24 bits are the count.
    ASSERT_LE(stage.last.rules.count & 0xFFFFFF, ZELVO_MOST_RULES);
    ASSERT_LE(stage.last.event_list.count, ZELVO_MOST_EVENTS);
    ASSERT_LE(stage.last.lane_rules.count, ZELVO_MOST_LANES);
    ASSERT_LE(stage.last.lane_statistics.count, ZELVO_MOST_LANES);
    ASSERT_LE(stage.last.text.count, ZELVO_MOST_TEXT_LINES);
    ASSERT_LE(stage.last.motion.rows, ZELVO_MOST_MOTION_ROWS);
    const auto angle = random() % 4;
    const OverlayView view = {352, 288, {static_cast<uint32_t>(random() % 300), 0, 52, 288},
                              640, 480, angle == 3 ? kNotRotated : static_cast<uint32_t>(angle)};
    // Counted anew in each round, so the limit below is for a single picture, with its motion grid
    // if it has one.
    paper.lines = 0;
    overlay.Draw(&stage.last, i, view, paper);
    overlay.Update(stage.last, i);
    if (frame.type == 8) overlay.DrawMotion(stage.last.motion, view, paper);
    ASSERT_LE(paper.lines, 200000u);
  }
}

}  // namespace
