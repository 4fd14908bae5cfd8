// Analysis records into their decoder, and what it makes of them onto a canvas that only counts.

#include <utility>

#include "src/WorkModule/Decoder/VekIntelDec.h"
#include "src/WorkModule/Renderer/Overlay.h"
#include "tests/fuzz/Options.h"
#include "tests/fuzz/Stage.h"

namespace fuzz {
namespace {

// Bounds the rounds of the loop, so pieces that are passed over count as well.
constexpr int kMostRecords = 12;
constexpr uint32_t kMostLines = 200000;  // of one picture: more would hold up the display

Reached g_records{"records taken"};
Reached g_lines{"lines of rules, targets and lanes"};
Reached g_motion_lines{"lines of motion"};

// Decoded records arrive in two ways: through DoOutput, or handed to Draw by the loop that pulls
// them. OverlayCanvas is a private base, so only code inside the class can pass *this as the
// canvas.
class Display final : public Stage<IDecoderStage>, OverlayCanvas {
 public:
  explicit Display(const AnalysisOptions& options) {
    constexpr uint32_t kAngles[] = {kNotRotated, 0, 1, 2};
    // A zoom of 200 gives 200, 100, 152 and 88. The subtractions cannot wrap: zoom ends at 255,
    // which leaves 97 and 33.
    view_ = {352, 288, {options.zoom, options.zoom / 2u, 352u - options.zoom, 288u - options.zoom},
             640, 480, Pick(kAngles, options.angle)};
  }

  uint32_t SwitchDecodeEngine(uint32_t) override { return MP_OK; }
  uint32_t DoOutput(int, uint8_t* data, uint32_t length, void* info) override {
    const auto& description = *static_cast<const PRIVATE_DIS*>(info);
    if (description.kind == kIntelKindCodec) {
      Read(data, length);
    } else {
      Draw(*reinterpret_cast<const _INTEL_INFO*>(data), description.time_stamp);
    }
    return MP_OK;
  }

  void Draw(const _INTEL_INFO& record, uint32_t time_stamp) {
    overlay_.Update(record, time_stamp);
    overlay_.Draw(&record, time_stamp, view_, *this);
    overlay_.Draw(nullptr, time_stamp + 40, view_, *this);
    // Both draws above share one allowance of kMostLines. Taking the count and setting it to 0
    // gives the motion its own allowance and keeps the two totals apart.
    g_lines.count += std::exchange(lines_, 0);
    if (record.sections & ZELVO_HAS_MOTION) overlay_.DrawMotion(record.motion, view_, *this);
    g_motion_lines.count += std::exchange(lines_, 0);
  }

 private:
  void Line(int, int, int, int, const tagSRColor&) override { Require(++lines_ <= kMostLines, "the lines are few"); }

  OverlayView view_;
  Overlay overlay_;
  uint32_t lines_ = 0;
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  Bytes input(data, size);
  const auto options = TakeOptions<AnalysisOptions>(input);
  Display display(options);
  CVekIntelDec decoder(&display);
  uint32_t time = 0;
  for (int i = 0; i < kMostRecords && !input.empty(); ++i) {
    const Bytes piece = TakePiece(input);
    // A piece needs its kind, its time step and at least one byte of record. The test also has to
    // come before piece[0] and piece[1] are read.
    if (piece.size() <= 2) continue;
    const AnalysisKind& kind = Pick(kAnalysisKinds, piece[0]);
    // A step of 3 moves the time on by 120, and a step of 0 repeats the last time.
    INTEL_DEC_PARA frame = {kind.type, kind.sub_type, 0xFFFFFFFF, time += 40 * piece[1]};
    std::vector<uint8_t> record = Copy(piece.subspan(2));
    _MP_DATA_ in = {record.data(), static_cast<uint32_t>(record.size()), &frame}, out = {};
    if (options.pulled & 1) {
      g_records.count += decoder.DecodeInputFrame(&in) == MP_OK;
      decoder.DecodeOutputFrame(&out);
      display.Draw(*reinterpret_cast<const _INTEL_INFO*>(out.data), time);
    } else {
      g_records.count += decoder.DecodeFrame(in.data, in.length, &frame) == MP_OK;
    }
  }
  decoder.SendOut();
  return 0;
}

}  // namespace fuzz
