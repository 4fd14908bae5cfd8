// Several calls on one handle of ZR_ADEC_.

#include "tests/fuzz/Input.h"
#include "tests/fuzz/Options.h"

namespace fuzz {
namespace {

constexpr int kMostCalls = 16;

Reached g_aac{"bytes of sound from AAC"};
Reached g_mpeg{"bytes of sound from MPEG audio"};
Reached g_speech{"bytes of sound from the speech codecs"};

void Decode(void* handle, Bytes piece, Reached& reached) {
  const std::vector<uint8_t> data = Copy(piece);
  constexpr uint8_t kNothing = 0;
  // An empty vector may give a null data(), so an empty piece is handed over as a valid address
  // with length 0.
  const _ZR_ADEC_DECODE_INPUT_INFO_STR_ in = {data.empty() ? &kNothing : data.data(),
                                              static_cast<uint32_t>(data.size())};
  _ZR_ADEC_DECODE_OUTPUT_INFO_STR_ out = {};
  if (ZR_ADEC_DecodeOneFrame(handle, &in, &out) != kAdecOk) return;
  Read(out.pcm, out.length);
  reached.count += out.length;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  Bytes input(data, size);
  const auto options = TakeOptions<AudioOptions>(input);
  const uint32_t codec = Pick(kAudioCodecs, options.codec);
  // Rests on the order of the codec numbers: once AAC is sorted out, whatever lies below
  // kAdecG711U counts as MPEG audio.
  Reached& reached = codec == kAdecAac ? g_aac : codec < kAdecG711U ? g_mpeg : g_speech;
  void* handle = nullptr;
  Require(ZR_ADEC_CreateHandle(codec, &handle) == kAdecOk, "every codec has a decoder");
  if (ZR_ADEC_InitDecoder(handle, options.kilobits * 1000) == kAdecOk) {
    for (int i = 0; i < kMostCalls && !input.empty(); ++i) Decode(handle, TakePiece(input), reached);
    // One more call without data, so that even an input with no pieces makes a call. Failures
    // before it do not prevent it, because Decode then merely returns without counting.
    Decode(handle, {}, reached);
  }
  ZR_ADEC_DestroyHandle(handle);
  return 0;
}

}  // namespace fuzz
