#include <new>

#include "common/Stages.h"
#include "src/WorkModule/Decoder/VekIntelDec.h"
#include "src/WorkModule/Decoder/ZRADecoder.h"
#include "src/WorkModule/Decoder/ZRVDecoder.h"

std::shared_ptr<IDecoder> CreateDecoder(IDecoderStage* stage, uint32_t codec, uint32_t channel, int port) try {
  switch (codec) {
    case kCodecPrivateH264:
    case kCodecMpeg2:
    case kCodecMpeg4:
    case kCodecMjpeg:
    case kCodecHevc:
    case kCodecSvac:
    case kCodecH264:
      return std::make_shared<CZRVDecoder>(stage, channel, codec, port);
    case kCodecG722_1011:
    case kCodecG722_1012:
    case kCodecG722_1013:
    case kCodecG7221:
    case kCodecMpegAudio:
    case kCodecAac:
    case kCodec3000:
    case kCodecPcm:
    case kCodecPcm7001:
    case kCodecG711U:
    case kCodecG711A:
    case kCodec7231:
    case kCodecG726:
    case kCodecG726_7261:
    case kCodecG726_7262:
    case kCodec7290:
      return std::make_shared<CZRADecoder>(stage, channel, codec, port);
    case kCodecPrivateData:
      return std::make_shared<CVekIntelDec>(stage);
    default:
      return nullptr;
  }
} catch (const std::bad_alloc&) {
  return nullptr;
}
