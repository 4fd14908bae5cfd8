#include "tests/work_decoder/scripted/ScriptedCodec.h"

ScriptedCodec g_codec;

int32_t ZR_VDEC_CreateHandle(uint32_t, void** handle) {
  if (g_codec.created == kVdecOk) *handle = &g_codec;
  ++g_codec.handles;
  return g_codec.created;
}

int32_t ZR_VDEC_CheckSpecData(void*, const uint8_t*, uint32_t, _ZR_VDEC_VIDEO_INFO_STR_*) {
  return g_codec.checked;
}

int32_t ZR_VDEC_InitDecoder(void*, const _ZR_VDEC_INIT_INFO_STR_*, uint32_t, ZR_VDEC_CALLBACK, void*) {
  ++g_codec.instances;
  return g_codec.initialised;
}

int32_t ZR_VDEC_DecodeOneFrame(void*, const _ZR_VDEC_DECODE_PROC_INFO_STR_* frame,
                               _ZR_VDEC_DECODE_OUTPUT_INFO_STR_* output, uint32_t* pictures) {
  g_codec.decoded.push_back(frame->frame_type);
  g_codec.first_bytes.push_back(frame->stream[0]);
  return g_codec.decode(*frame, output, pictures);
}

int32_t ZR_VDEC_OperateDecodeThreads(void*, _ZR_VDEC_THREADS_OPERATE_ENU_) {
  return kVdecNotSupported;
}

int32_t ZR_VDEC_DestroyHandle(void*) {
  --g_codec.handles;
  return kVdecOk;
}
