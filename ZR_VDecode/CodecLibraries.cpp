#include "ZR_VDecode/CodecLibraries.h"

#include "codecs/avc/avc.h"

const AvcLibrary* GetAvcLibrary() {
  static constexpr AvcLibrary library = {
      {AVC_GetDecoderMemSize, AVC_CreateDecoder, AVC_SetPostDecodeCallBack, AVC_DecodeOneFrame, AVC_WaitAllThreadsDone,
       AVC_WaitThreadsAndDestroy, AVC_InterpretSPS},
      AVC_SetDecWatermark,
      AVC_GetDecoderWatermark,
  };
  return &library;
}

const HevcLibrary* GetHevcLibrary() {
  return nullptr;
}

const PrivateH264Library* GetPrivateH264Library() {
  return nullptr;
}

const Mpeg2Library* GetMpeg2Library() {
  return nullptr;
}

const Mpeg4Library* GetMpeg4Library() {
  return nullptr;
}

const JpegLibrary* GetJpegLibrary() {
  return nullptr;
}

const SvacLibrary* GetSvacLibrary() {
  return nullptr;
}

const DeinterlaceLibrary* GetDeinterlaceLibrary() {
  static constexpr DeinterlaceLibrary library = {ZRDEI_GetMemSize, ZRDEI_Create, ZRDEI_DeInterlaceProcess};
  return &library;
}
