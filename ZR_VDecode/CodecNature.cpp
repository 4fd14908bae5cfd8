/*
 * Finds how a codec wants to be treated, by its number: the constant that its adapter declares. A
 * codec without a case gets the defaults of CodecNature, such as a single thread and no decoding
 * by graphics cards. The references are to static constants and stay valid.
 */
#include "ZR_VDecode/CodecNature.h"

#include "ZR_VDecode/AVC264Decoder.h"
#include "ZR_VDecode/HEVCDecoder.h"
#include "ZR_VDecode/MJPEGDecoder.h"
#include "ZR_VDecode/MPEG2Decoder.h"
#include "ZR_VDecode/MPEG4Decoder.h"
#include "ZR_VDecode/SVACDecoder.h"
#include "ZR_VDecode/VEK264Decoder.h"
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
