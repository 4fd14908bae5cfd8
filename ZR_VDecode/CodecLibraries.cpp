/*
 * Gives each codec adapter the functions of its library as a table of pointers, so that the
 * adapters call through the table. Each getter holds one constant table and returns a reference to
 * it, which stays valid for the whole run. The tables are filled by position: the inner braces
 * fill the base struct, and what follows fills the fields that the library adds to it.
 */
#include "ZR_VDecode/CodecLibraries.h"

#include "codecs/avc/avc.h"
#include "codecs/h264_private/h264.h"
#include "codecs/hevc/hevc.h"
#include "codecs/jpeg_decoder/jpeg_decoder.h"
#include "codecs/mpeg2/mpeg2.h"
#include "codecs/mpeg4/mpeg4.h"
#include "codecs/svac/svac.h"

const AvcLibrary& GetAvcLibrary() {
  // The two waiting functions have the same type: swapped, they would still compile, and a mere
  // wait would destroy the decoder.
  static constexpr AvcLibrary library = {
      {AVC_GetDecoderMemSize, AVC_CreateDecoder, AVC_SetPostDecodeCallBack, AVC_DecodeOneFrame, AVC_WaitAllThreadsDone,
       AVC_WaitThreadsAndDestroy, AVC_InterpretSPS},
      AVC_SetDecWatermark,
      AVC_GetDecoderWatermark,
  };
  return library;
}

const HevcLibrary& GetHevcLibrary() {
  // HEVCDEC_InterpretSPS and HEVCDEC_InterpretPPS share a type too, so their order matters just as
  // much.
  static constexpr HevcLibrary library = {
      {HEVCDEC_GetDecoderMemSize, HEVCDEC_CreateDecoder, HEVCDEC_SetPostDecodeCallBack, HEVCDEC_DecodeOneFrame,
       HEVCDEC_WaitAllThreadsDone, HEVCDEC_WaitThreadsAndDestroy, HEVCDEC_InterpretSPS},
      HEVCDEC_InterpretPPS,
      HEVCDEC_ResetThreadsAndFinalization,
  };
  return library;
}

const PrivateH264Library& GetPrivateH264Library() {
  // The lambda turns the count into the signed one of the library. It captures nothing and so
  // converts to a plain function pointer.
  static constexpr PrivateH264Library library = {
      {H264_GetDecoderMemSize, H264_CreateDecoder},
      H264_Decode,
      H264_SetDetectWatermark,
      [](void* decoder, uint32_t count) { return H264_SetBDecodeNum(decoder, static_cast<int32_t>(count)); },
      H264_GetWatermark,
  };
  return library;
}

const Mpeg2Library& GetMpeg2Library() {
  static constexpr Mpeg2Library library = {{MP2DEC_GetMemSize, MP2DEC_Create}, MP2DEC_DecodeOneFrame};
  return library;
}

const Mpeg4Library& GetMpeg4Library() {
  static constexpr Mpeg4Library library = {
      {MP4DEC_GetMemSize, MP4DEC_Create},
      MP4DEC_DecodeOneFrame,
      MP4DEC_SetDetectWatermark,
      MP4DEC_GetWatermark,
      MP4DEC_InterpretVOL,
  };
  return library;
}

const JpegLibrary& GetJpegLibrary() {
  static constexpr JpegLibrary library = {
      {JPGDEC_GetMemSize, JPGDEC_Create}, JPGDEC_DecodeOneFrame, JPGDEC_SetDecWatermark,
      JPGDEC_GetDecoderWatermark,         JPGDEC_GetImageInfo,
  };
  return library;
}

const SvacLibrary& GetSvacLibrary() {
  static constexpr SvacLibrary library = {
      {SVAC_GetDecoderMemSize, SVAC_CreateDecoder}, SVAC_DecodeOneFrame, SVAC_InterpretSequenceHdr};
  return library;
}
