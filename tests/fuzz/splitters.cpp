// A stream into its splitter, pushed as the reading thread does it or pulled as a seek does.

#include "common/SystemKeys.h"
#include "src/ManageModule/SdpParser.h"
#include "tests/fuzz/Options.h"
#include "tests/fuzz/Stage.h"
#include "tests/writers/ByteString.h"

namespace fuzz {
namespace {

// Bounds the splitter calls of one input, over all its pieces together.
constexpr uint32_t kMostCalls = 2000;
constexpr PositionTextKey kTextKey = {1};
constexpr WatermarkKey kWatermarkKey = {'w', 'a', 't', 'e', 'r', 'm', 'a', 'r', 'k', 'k', 'e', 'y'};  // the test data's

// Play counts by the index of the format, so these have to stand in the order of kStreamFormats;
// the assertion below checks only their number.
Reached g_video[] = {{"video frames of the own format"},
                     {"video frames of program streams"},
                     {"video frames of transport streams"},
                     {"video frames of RTP"},
                     {"video frames of MP4"}};
static_assert(std::size(g_video) == std::size(kStreamFormats));
Reached g_sound{"frames of sound"};
Reached g_private{"private frames"};
Reached g_watermarks{"watermarks"};

// Runs one splitter over one input. The constructor sets it up from the options, Play cuts the
// input as the format needs it, Give keeps the bytes not yet used and calls Push or Pull until
// more are needed, and stage_ receives the frames.
class Splitter {
 public:
  explicit Splitter(const SplitterOptions& options)
      : options_(options),
        format_(Pick(kStreamFormats, options.format)),
        splitter_(CreateSplitter(&stage_, format_, 0, 0)) {
    // An MP4 file is read by its path, and that is the search of files.
    splitter_->SetStreamMode(Has(SplitterOptions::kAsFile) && format_ != kFormatMp4 ? -1 : 0);
    if (Has(SplitterOptions::kWithKey)) splitter_->SetDcryptKey({1, 8 * sizeof kKey, kKey});
    if (Has(SplitterOptions::kWithDamaged)) splitter_->SetSkipType(MP_SKIP_DAMAGED, 0);
    if (Has(SplitterOptions::kBackwards)) splitter_->SetAimFrameTime(4, 0, 0);
    // The callbacks capture nothing and count in globals, so they need no user pointer.
    const auto on_watermark = [](void*, const _MP_FRAME_INFO_* frame, void*, int) {
      Read(frame->watermark, frame->watermark_length);
      ++g_watermarks.count;
    };
    const auto on_addition = [](void*, const MP_ADDITION_DATA* data, void*, int) { Read(data->data, data->length); };
    splitter_->RegisterDecryptCallBack(on_watermark, nullptr);
    splitter_->RegisterAdditionDataCallBack(options.addition_type, on_addition, nullptr);
    splitter_->RegisterEncryptTypeCallBack(
        0, [](void*, const _MP_ENCRYPT_INFO_*, void*, int) {}, nullptr);
  }

  // For RTP the first piece is the session's text and each further one a packet, given behind its
  // length in four bytes. Other formats go in by pieces of 7 * push_size bytes, 70 for a push_size
  // of 10, or all at once if that is 0.
  void Play(Bytes input) {
    if (format_ == kFormatRtp) {
      SetSession(TakePiece(input), input);
      while (!input.empty()) {
        const Bytes packet = TakePiece(input);
        Give(writers::ByteString().Little(packet.size(), 4).Add(packet));
      }
    }
    for (const size_t most = options_.push_size ? 7 * options_.push_size : SIZE_MAX; !input.empty();) {
      const Bytes piece = input.first(std::min(most, input.size()));
      input = input.subspan(piece.size());
      Give(piece);
    }
    // Has to come before the counts are read, so that they include a frame put out only here.
    splitter_->OutPutLastFrame();
    g_video[options_.format % std::size(g_video)].count += stage_.frames[kChannelVideo];
    g_sound.count += stage_.frames[kChannelAudio];
    g_private.count += stage_.frames[kChannelPrivate];
  }

 private:
  bool Has(SplitterOptions::Flags flag) const { return options_.flags & flag; }

  void SetSession(Bytes piece, Bytes packets) {
    const std::vector<uint8_t> text = Copy(piece);
    _RTP_SESSION_IF_ session = {};
    // Text that can't be parsed leaves the splitter without a session, and the packets are given
    // all the same.
    if (!ParseSessionText(text.data(), static_cast<uint32_t>(text.size()), &session)) return;
    _VEK_MEDIAINFO_ header;
    // A header at the front of the packets wins if it says IMRZ; otherwise one is made from the
    // session.
    if (!ReadMediaHeader(packets, &header) || !header.Is("IMRZ")) SessionInfoConvert(session, &header);
    splitter_->SetRTPSessionInfo(&session, 1, &header);
  }

  // What a call leaves is given again, in front of what comes next.
  void Give(Bytes piece) {
    if (calls_ >= kMostCalls) return;
    waiting_.insert(waiting_.end(), piece.begin(), piece.end());
    // Without spare capacity, a read behind the last byte leaves the heap block, where the
    // sanitizer can see it.
    waiting_.shrink_to_fit();
    auto left = static_cast<uint32_t>(waiting_.size());
    for (uint32_t result = MP_OK; result != MP_E_NEED_MORE_DATA && ++calls_ < kMostCalls;) {
      const uint32_t length = left;
      // The unused bytes are the tail: with 100 waiting and 40 left, the next call starts at byte
      // 60.
      uint8_t* const data = waiting_.data() + waiting_.size() - length;
      result = Has(SplitterOptions::kPulled) && format_ != kFormatMp4 ? Pull(data, length, &left)
                                                                      : Push(data, length, &left);
      Require(left <= length, "no more is left than was given");
      // A failure that used nothing would only repeat itself. Success that used nothing may go on,
      // and kMostCalls ends that.
      if (result != MP_OK && left == length) break;
      // The count is at least 1 here, so a reset_behind of 0 means no reset.
      if (result == MP_OK && ++frames_ == options_.reset_behind) {
        splitter_->ResetSplit();
        if (Has(SplitterOptions::kNewBase)) splitter_->ResetBaseTimeNum();
      }
    }
    waiting_.erase(waiting_.begin(), waiting_.end() - left);
  }

  // After MP_E_SPLIT nothing new goes into the list, but output is still asked for.
  uint32_t Push(uint8_t* data, uint32_t length, uint32_t* left) {
    *left = 0;
    const uint32_t result = splitter_->SplitData(data, length, left);
    if (result == MP_OK) splitter_->InputDataToList();
    if (result == MP_OK || result == MP_E_SPLIT) splitter_->OutputFrameData();
    return result;
  }

  // An empty rest is answered here without a call, which ends the loop in Give. If the splitter
  // claimed more than it got, say 12 of 10 bytes, the subtraction would wrap to a huge rest and
  // the check in Give would fail.
  uint32_t Pull(uint8_t* data, uint32_t length, uint32_t* left) {
    if (length == 0) return MP_E_NEED_MORE_DATA;
    uint32_t used = 0;
    _MP_DATA_ in = {data, length, &used}, out = {};
    const uint32_t result = splitter_->SplitData(&in, &out);
    *left = length - used;
    if (result == MP_OK) stage_.DoOutput(splitter_->PulledChannel(), out.data, out.length, out.info);
    return result;
  }

  const SplitterOptions options_;
  const uint32_t format_;
  // Declared before splitter_, which gets its address: it is made first and destroyed last.
  FrameCheck stage_;
  const std::shared_ptr<ISplitter> splitter_;
  std::vector<uint8_t> waiting_;
  uint32_t calls_ = 0;
  uint32_t frames_ = 0;
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  SetSystemKeys(&kTextKey, &kWatermarkKey);
  Bytes input(data, size);
  // Play gets what TakeOptions leaves of the input.
  Splitter splitter(TakeOptions<SplitterOptions>(input));
  splitter.Play(input);
  return 0;
}

}  // namespace fuzz
