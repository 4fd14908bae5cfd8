#include "ZR_VDecode/CodecNature.h"

#include "ZR_VDecode/AVC264Decoder.h"
#include "ZR_VDecode/HEVCDecoder.h"
#include "ZR_VDecode/SynchronousDecoder.h"
#include "common/MediaTypes.h"

const CodecNature& NatureOf(uint32_t codec) {
  static constexpr CodecNature kPlain;
  switch (codec) {
    case kCodecPrivateH264:
      return CVEK264Decoder::kNature;
    case kCodecMpeg4:
      return CMPEG4Decoder::kNature;
    case kCodecMjpeg:
      return CMJPEGDecoder::kNature;
    case kCodecHevc:
      return ROZAR265Udiruvu::kNature;
    case kCodecSvac:
      return CSVACDecoder::kNature;
    case kCodecH264:
      return CAVC264Decoder::kNature;
    default:
      return kPlain;
  }
}
