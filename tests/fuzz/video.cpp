// Frames into ZR_VDEC_, called as the decode module calls it. ZELVO_FUZZ_CODEC in the environment keeps the search to
// the codec of that name.

#include <atomic>
#include <memory>
#include <string_view>
#include <utility>

#include "ZR_VDecode/VDecoder.h"
#include "common/CpuFeatures.h"
#include "tests/fuzz/Input.h"
#include "tests/fuzz/Options.h"

namespace fuzz {
namespace {

// Also the length of Decoder::frames_. Its index never wraps: each piece adds at most one taken
// frame, so it stays below 24.
constexpr int kMostFrames = 24;
constexpr uint64_t kMostSamples = 352 * 384;  // the private profile has fields from 350 rows on
constexpr uint32_t kLongestSide = 16384;
constexpr unsigned kUpToSse2 = kCpuMmx | kCpuSse | kCpuSse2;
// Masks of what the decoder may find in the processor, from everything to nothing.
constexpr unsigned kFeatures[] = {~0u, 0, kUpToSse2, kUpToSse2 | kCpuSse3 | kCpuSsse3, ~(kCpuAvx | kCpuAvx2)};
// One thread stands here twice, so half of the choices run without others.
constexpr uint32_t kThreads[] = {1, 1, 2, 4};

Reached g_pictures{"pictures"};
Reached g_later_pictures{"pictures behind an instance's first"};

// The environment is read once for the process. A name that no codec has stops the run, so that a
// typing error doesn't search something else.
uint32_t CodecOf(const VideoOptions& options) {
  static const char* const kept = std::getenv("ZELVO_FUZZ_CODEC");
  if (!kept) return Pick(kVideoCodecs, options.codec).id;
  const auto* codec = std::ranges::find(kVideoCodecs, std::string_view(kept), &VideoCodec::name);
  Require(codec != std::end(kVideoCodecs), "ZELVO_FUZZ_CODEC names a codec");
  return codec->id;
}

// Keeps one handle for the whole input and, within it, an instance that is ended and made anew as
// sizes or headers change. Take reads a frame's headers, makes an instance if there is none and
// passes the frame to Decode; Answer checks what came back. frames_ is a queue: taken_ is where
// the next frame goes, answered_ the oldest one still out.
class Decoder {
 public:
  explicit Decoder(const VideoOptions& options)
      : codec_(CodecOf(options)),
        threads_(IsThreaded() ? Pick(kThreads, options.threads) : 1),
        said_{options.width, options.height, options.interlaced & 1u, 0},
        size_(said_) {
    Require(ZR_VDEC_CreateHandle(codec_, &handle_) == kVdecOk, "every codec has a decoder");
  }
  ~Decoder() {
    // The threads have to be gone before the members are, as they answer into this object.
    EndInstance();
    ZR_VDEC_DestroyHandle(handle_);
  }

  void Take(uint8_t options, Bytes data) {
    if (broken_) EndInstance();
    std::vector<uint8_t> stream = Copy(data);
    const bool key = (options & kFrameKind) == kKeyFrame;
    // Settled before ReadHeaders, which may end the instance; that is why ReadHeaders asks for
    // has_instance_ again before it puts headers in front.
    const bool starts = key && (!has_instance_ || (options & kAfterSeek));
    if (key && !ReadHeaders(stream, starts)) return;
    _ZR_VDEC_FRAME_INFO_STR_ info = {};
    ZR_VDEC_InspectFrame(handle_, stream.data(), static_cast<uint32_t>(stream.size()), &info);
    if (starts && info.keeps_references) EndInstance();
    // A frame that isn't a key frame can make an instance too, with the size known so far.
    if (has_instance_ || MakeInstance()) Decode(options, starts, std::move(stream));
  }

 private:
  // Owns the stream and the room for pictures while the decoder has pointers to them. The room
  // comes from aligned_alloc, so it has to go back through free.
  struct Frame {
    std::vector<uint8_t> stream;
    std::unique_ptr<uint8_t, decltype([](uint8_t* block) { std::free(block); })> pictures;
  };

  bool IsThreaded() const { return codec_ == kCodecH264 || codec_ == kCodecHevc; }

  bool ReadHeaders(std::vector<uint8_t>& stream, bool starts) {
    _ZR_VDEC_VIDEO_INFO_STR_ info = {};
    const int32_t result = ZR_VDEC_CheckSpecData(handle_, stream.data(), static_cast<uint32_t>(stream.size()), &info);
    if (result < 0) return false;
    if (result == 1) EndInstance();
    if (info.width > 0 && info.height > 0) {
      // A padded size that is only the said one rounded up to 16 doesn't count as a change: for a
      // said 704x570, a padded 704x576 keeps 704x570.
      const bool agrees =
          info.padded && info.width == ((said_.width + 15) & ~15u) && info.height == ((said_.height + 15) & ~15u);
      const auto size = agrees ? said_ : _ZR_VDEC_INIT_INFO_STR_{info.width, info.height, said_.interlaced, 0};
      if (size.width != size_.width || size.height != size_.height) EndInstance();
      size_ = size;
    }
    wide_samples_ = info.high_bit_depth != 0;
    if (!info.headers.empty() && (starts || !has_instance_)) {
      stream.insert(stream.begin(), info.headers.begin(), info.headers.end());
    }
    return true;
  }

  bool MakeInstance() {
    if (size_.width > kLongestSide || size_.height > kLongestSide) return false;
    if (ZR_VDEC_PictureRoom(size_.width, size_.height) > kMostSamples * 3 / 2) return false;
    // A later key frame may change wide_samples_ while this instance goes on, so the room is
    // reckoned with the depth it was made for.
    made_wide_samples_ = wide_samples_;
    has_picture_ = false;
    const auto callback = [](int32_t output, const _ZR_VDEC_DECODE_OUTPUT_INFO_STR_* info, void* user) {
      auto& self = *static_cast<Decoder*>(user);
      // Once this is set no more frames are answered here; the next Take ends the instance, which
      // writes off those still out.
      if (self.codec_ == kCodecHevc && output != kVdecPicture && output != kVdecNothing) self.broken_ = true;
      if (!self.broken_) self.Answer(output == kVdecPicture ? 1 : 0, *info);
    };
    return has_instance_ = ZR_VDEC_InitDecoder(handle_, &size_, threads_, callback, this) == kVdecOk;
  }

  void EndInstance() {
    // Comes before the check below, since frames may be with the threads until then. With no
    // instance and nothing out, the whole method changes nothing.
    if (has_instance_ && IsThreaded()) ZR_VDEC_OperateDecodeThreads(handle_, kVdecDestroy);
    Require(broken_ || answered_ == taken_, "every frame is answered");
    answered_ = taken_;
    broken_ = false;
    has_instance_ = false;
  }

  void Decode(uint8_t options, bool starts, std::vector<uint8_t> stream) {
    constexpr uint32_t kTypes[] = {kFrameP, kFrameI, kFrameOneB, kFrameTwoB};
    constexpr size_t kSlack = 256;
    const uint32_t type = kTypes[options & kFrameKind];
    const uint32_t spared = options & kTwoBSpared ? 2 : options & kOneBSpared ? 1 : 0;
    const auto length = static_cast<uint32_t>(stream.size());
    // The length was taken before, so the decoder is told the true one while 256 zeros follow the
    // data.
    if (IsThreaded()) stream.resize(length + kSlack);
    stream.shrink_to_fit();
    // A group with B frames can give three pictures, and the room has to hold them all.
    const uint64_t count = type == kFrameOneB || type == kFrameTwoB ? 3 : 1;
    const uint64_t room = count * ZR_VDEC_PictureRoom(size_.width, size_.height) << made_wide_samples_;
    // The slot counts as used only when taken_ moves on; a refused frame is overwritten by the
    // next.
    Frame& kept = frames_[taken_];
    kept = {std::move(stream), decltype(Frame::pictures)(static_cast<uint8_t*>(std::aligned_alloc(64, room)))};
    const _ZR_VDEC_DECODE_PROC_INFO_STR_ frame = {
        type, 2 - spared, kept.stream.data(), kept.pictures.get(), length, PictureSize(), room, starts};
    _ZR_VDEC_DECODE_OUTPUT_INFO_STR_ output = {};
    uint32_t pictures = 0;
    int32_t result = ZR_VDEC_DecodeOneFrame(handle_, &frame, &output, &pictures);
    // Frames may pile up to the number of threads: with two, a third one out causes a flush. A
    // frame that wasn't taken is given once more after the flush, with the same buffers.
    if (IsThreaded() && (result == kVdecNotTaken || taken_ - answered_ > static_cast<int>(threads_))) {
      ZR_VDEC_OperateDecodeThreads(handle_, kVdecFlush);
      if (result == kVdecNotTaken) result = ZR_VDEC_DecodeOneFrame(handle_, &frame, &output, &pictures);
    }
    if (result == kVdecOk) {
      ++taken_;
      // With threads, the callback answers instead.
      if (!IsThreaded()) Answer(pictures, output);
    } else if (codec_ == kCodecSvac) {
      // The next frame then makes a new instance.
      EndInstance();
    }
  }

  // Three bytes for two pixels, doubled for wide samples: 352x288 is 152064 bytes, or 304128.
  uint32_t PictureSize() const { return (size_.width * size_.height * 3 / 2) << made_wide_samples_; }

  // On any thread, one at a time.
  void Answer(uint32_t pictures, const _ZR_VDEC_DECODE_OUTPUT_INFO_STR_& info) {
    // Answers come in the order of taking. Moving the frame out frees its memory at the end of
    // this call, so a decoder that still used it would be caught by the sanitizer.
    const Frame frame = std::move(frames_[answered_]);
    if (pictures > 0) {
      const uint64_t size = info.size_changed ? uint64_t{info.width} * info.height * 3 / 2 : PictureSize();
      Read(frame.pictures.get(), pictures * size);
      Read(info.watermark, info.watermark_length);
      g_pictures.count += pictures;
      // The first answer with pictures since MakeInstance adds nothing here, even if it brings
      // several.
      g_later_pictures.count += std::exchange(has_picture_, true) ? pictures : 0;
    }
    ++answered_;
  }

  const uint32_t codec_;
  const uint32_t threads_;
  const _ZR_VDEC_INIT_INFO_STR_ said_;
  _ZR_VDEC_INIT_INFO_STR_ size_;
  void* handle_ = nullptr;
  bool has_instance_ = false;
  bool has_picture_ = false;
  bool wide_samples_ = false;
  bool made_wide_samples_ = false;
  Frame frames_[kMostFrames];
  int taken_ = 0;
  // Atomic, as the callback may move it on another thread while Decode reads it.
  std::atomic<int> answered_ = 0;
  std::atomic<bool> broken_ = false;  // H.265 gives up the frames behind one that failed
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  Bytes input(data, size);
  const auto options = TakeOptions<VideoOptions>(input);
  // Made before the decoder and so destroyed after it: the features stay narrowed for the
  // decoder's whole life.
  const NarrowedCpu cpu(Pick(kFeatures, options.features));
  Decoder decoder(options);
  for (int i = 0; i < kMostFrames && !input.empty(); ++i) {
    // The first byte holds the frame's options and the rest its data, so a piece of one byte has
    // nothing to decode.
    if (const Bytes piece = TakePiece(input); piece.size() > 1) decoder.Take(piece[0], piece.subspan(1));
  }
  return 0;
}

}  // namespace fuzz
