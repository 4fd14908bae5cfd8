/*
 * Maps the kind of a codec to a new decoder that is bound to the given stage. A codec of no listed
 * kind gives null, so the result has to be checked before use.
 */
#include "common/Stages.h"
#include "src/WorkModule/Decoder/VekIntelDec.h"
#include "src/WorkModule/Decoder/ZRADecoder.h"
#include "src/WorkModule/Decoder/ZRVDecoder.h"

std::shared_ptr<IDecoder> CreateDecoder(IDecoderStage* stage, uint32_t codec, uint32_t channel, int port) {
  switch (KindOfCodec(codec)) {
    case CodecKind::kVideo:
      return std::make_shared<CZRVDecoder>(stage, channel, codec, port);
    case CodecKind::kAudio:
      return std::make_shared<CZRADecoder>(stage, channel, codec, port);
    case CodecKind::kPrivate:
      return std::make_shared<CVekIntelDec>(stage);
    default:
      return nullptr;
  }
}
