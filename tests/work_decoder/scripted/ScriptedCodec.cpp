/*
 * Defines the ZR_VDEC and ZR_ADEC functions over two global scripts, g_codec for video and
 * g_audio_codec for sound. A test sets the answers there beforehand, and the calls leave their
 * counts and arguments in the same place. A handle is the address of the script and no call looks
 * at it, so decoders that live side by side share one state.
 */
#include "tests/work_decoder/scripted/ScriptedCodec.h"

ScriptedCodec g_codec;

int32_t ZR_VDEC_CreateHandle(uint32_t, void** handle) {
  if (g_codec.created == kVdecOk) *handle = &g_codec;
  ++g_codec.handles;
  return g_codec.created;
}

int32_t ZR_VDEC_CheckSpecData(void*, const uint8_t*, uint32_t, _ZR_VDEC_VIDEO_INFO_STR_* info) {
  *info = g_codec.info;
  return g_codec.checked;
}

int32_t ZR_VDEC_InspectFrame(void*, const uint8_t*, uint32_t, _ZR_VDEC_FRAME_INFO_STR_*) {
  return kVdecOk;
}

int32_t ZR_VDEC_InitDecoder(void*, const _ZR_VDEC_INIT_INFO_STR_* init, uint32_t, ZR_VDEC_CALLBACK, void*) {
  g_codec.interlaced = init->interlaced;
  g_codec.height = init->height;
  ++g_codec.instances;
  return g_codec.initialised;
}

int32_t ZR_VDEC_DecodeOneFrame(void*, const _ZR_VDEC_DECODE_PROC_INFO_STR_* frame,
                               _ZR_VDEC_DECODE_OUTPUT_INFO_STR_* output, uint32_t* pictures) {
  g_codec.decoded.push_back(frame->frame_type);
  g_codec.first_bytes.push_back(frame->stream[0]);
  return g_codec.decode(*frame, output, pictures);
}

int32_t ZR_VDEC_OperateDecodeThreads(void*, _ZR_VDEC_THREADS_OPERATE_ENU_ operation) {
  // Flushes are counted although each operation is answered as not supported.
  if (operation == kVdecFlush) ++g_codec.flushes;
  return kVdecNotSupported;
}

int32_t ZR_VDEC_DestroyHandle(void*) {
  --g_codec.handles;
  return kVdecOk;
}

ScriptedAudioCodec g_audio_codec;

uint32_t ZR_ADEC_CreateHandle(uint32_t codec, void** handle) {
  if (g_audio_codec.created != kAdecOk) return g_audio_codec.created;
  g_audio_codec.codec = codec;
  ++g_audio_codec.handles;
  *handle = &g_audio_codec;
  return kAdecOk;
}

uint32_t ZR_ADEC_InitDecoder(void*, int32_t) {
  return g_audio_codec.initialised;
}

uint32_t ZR_ADEC_DecodeOneFrame(void*, const _ZR_ADEC_DECODE_INPUT_INFO_STR_* in,
                                _ZR_ADEC_DECODE_OUTPUT_INFO_STR_* out) {
  if (in->data[0] == 0xEE) return kAdecCodec;
  // The first byte fills the whole output, so 320 bytes of 5 become 640. The buffer belongs to the
  // script and is overwritten by the next frame, so a caller has to use the sound before that.
  g_audio_codec.pcm.assign(2 * in->length, in->data[0]);
  *out = {g_audio_codec.pcm.data(), 2 * in->length, g_audio_codec.sample_rate, g_audio_codec.channels};
  return kAdecOk;
}

uint32_t ZR_ADEC_DestroyHandle(void*) {
  --g_audio_codec.handles;
  return kAdecOk;
}
