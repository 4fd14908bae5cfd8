/*
 * Offers the audio decoders as plain functions around an opaque handle. The handle is a manager
 * that owns one adapter, chosen by codec when it is created. ZR_ADEC_InitDecoder must succeed
 * before frames are decoded, since only then does the adapter have a codec instance. Later calls
 * pass through With, which checks the handle and turns a failed allocation into a result.
 */
#include "ZR_ADecode/ADecoder.h"

#include <algorithm>
#include <iterator>
#include <memory>
#include <new>

#include "ZR_ADecode/IABaseDecoder.h"

namespace {

class ZSDK_CADecManager {
 public:
  uint32_t CreateHandle(uint32_t codec) {
    switch (codec) {
      case kAdecMpegAudio:
        return Make<ZSDK_CMP2L2Decoder>(GetMpegAudioLibrary());
      case kAdecMpegAudioPaced:
        return Make<ZSDK_CMP2L2Backlog>(GetMpegAudioLibrary());
      case kAdecAac:
        return Make<ZSDK_CAACDecoder>(GetAacLibrary());
      case kAdecG711U:
      case kAdecG711A:
        return Make<ZSDK_CG711Decoder>(GetG711Library(), codec);
      case kAdecG722:
        return Make<ZSDK_CG722Decoder>(GetG722Library());
      case kAdecG726:
      case kAdecG726_16:
        return Make<ZSDK_CG726Decoder>(GetG726Library(), codec);
      default:
        return kAdecParameter;
    }
  }
  ZSDK_IABaseDecoder* Decoder() const { return decoder_.get(); }

 private:
  // Adapters keep a reference to the library, which works because the tables are static. The codec
  // is passed on only where one adapter serves two of them.
  template <class Adapter, class... Arguments>
  uint32_t Make(const AudioLibrary& library, Arguments... arguments) {
    decoder_ = std::make_unique<Adapter>(library, arguments...);
    return kAdecOk;
  }

  std::unique_ptr<ZSDK_IABaseDecoder> decoder_;
};

// The cast can't be checked, so the handle must come from ZR_ADEC_CreateHandle and not be
// destroyed yet.
template <class Call>
uint32_t With(void* handle, Call call) try {
  if (!handle) return kAdecNoHandle;
  ZSDK_IABaseDecoder* decoder = static_cast<ZSDK_CADecManager*>(handle)->Decoder();
  return decoder ? call(*decoder) : uint32_t{kAdecNoDecoder};
} catch (const std::bad_alloc&) {
  return kAdecMemory;
}

}  // namespace

// The caller's array needs room for all six numbers.
uint32_t ZR_ADEC_GetSDKVersion(uint32_t version[6]) {
  constexpr uint32_t kVersions[] = {0x01000001, 0x03020000, 0x02020000, 0x01000100, 0x02020000, 0x01040000};
  std::copy(std::begin(kVersions), std::end(kVersions), version);
  return kAdecOk;
}

uint32_t ZR_ADEC_CreateHandle(uint32_t codec, void** handle) try {
  if (!handle) return kAdecParameter;
  auto manager = std::make_unique<ZSDK_CADecManager>();
  const uint32_t result = manager->CreateHandle(codec);
  // Ownership passes to the caller only on success. Otherwise the manager is freed here and
  // *handle stays as it was.
  if (result == kAdecOk) *handle = manager.release();
  return result;
} catch (const std::bad_alloc&) {
  return kAdecMemory;
}

uint32_t ZR_ADEC_InitDecoder(void* handle, int32_t bit_rate) {
  return With(handle, [=](ZSDK_IABaseDecoder& decoder) { return decoder.InitDecoder(bit_rate); });
}

uint32_t ZR_ADEC_DecodeOneFrame(void* handle, const _ZR_ADEC_DECODE_INPUT_INFO_STR_* in,
                                _ZR_ADEC_DECODE_OUTPUT_INFO_STR_* out) {
  return With(handle, [=](ZSDK_IABaseDecoder& decoder) { return decoder.DecodeOneFrame(in, out); });
}

uint32_t ZR_ADEC_DestroyHandle(void* handle) {
  if (!handle) return kAdecNoHandle;
  // Takes the adapter, its codec instance and the sound buffer along, so pcm pointers handed out
  // earlier end here too.
  delete static_cast<ZSDK_CADecManager*>(handle);
  return kAdecOk;
}
