/*
 * Checks the arguments of the decoder's outer calls and passes the work on, to the threaded or the
 * plain path depending on whether the handle has workers. A caller asks for the buffer sizes,
 * provides the buffers, creates a decoder, feeds it access units and finally destroys it. Under
 * handle_lock, accepting and busy let in one access unit at a time; waiting and destroying both
 * close that gate through drain first. Reading an SPS or a frame type needs no decoder.
 */
#include "codecs/avc/avc.h"
#include "codecs/avc/avc_decoder.h"
#include "codecs/avc/avc_memory.h"
#include "codecs/avc/avc_syntax.h"
#include "codecs/support/carver.h"

namespace {

constexpr auto kNull = static_cast<int32_t>(kCodecNullArgument);
constexpr auto kMemory = static_cast<int32_t>(kCodecMemory);
constexpr auto kBadParameter = static_cast<int32_t>(kCodecBadParameter);
constexpr auto kFatal = static_cast<int32_t>(kCodecFatal);
constexpr auto kDamaged = static_cast<int32_t>(kCodecDamagedData);

// What the highest level allows.
constexpr uint32_t kLongestSide = 16880;
constexpr uint64_t kMostMacroblocks = 139264;
constexpr uint64_t kMostReferenceMacroblocks = 696320;

int32_t read_size(const _VIDEO_DECODER_CREATE_PARAM_STRU* create, AvcSize* size) {
  if (!create || !create->extension || !create->buffer_sizes) return kNull;
  const uint32_t max_refs = create->extension[0];
  if (max_refs > kAvcMaxRefs || create->threads < 1 || create->threads > kAvcMaxThreads) return kBadParameter;
  // Sides must be whole macroblocks: 1080 is refused because 1080 % 16 = 8, while 1088 passes. The
  // lower limit also rules out 0.
  for (const uint32_t side : {create->width, create->height})
    if (side < 64 || side % 16 || side > kLongestSide) return kBadParameter;
  const uint64_t macroblocks = uint64_t{create->width / 16} * (create->height / 16);
  // A picture of 139264 macroblocks leaves room for 5 references, as 5 * 139264 = 696320; one of
  // 1920x1088 has 120 * 68 = 8160 and would leave room for 85.
  if (macroblocks > kMostMacroblocks || macroblocks * max_refs > kMostReferenceMacroblocks) return kBadParameter;
  *size = {static_cast<int32_t>(create->width), static_cast<int32_t>(create->height), static_cast<int32_t>(max_refs),
           static_cast<int32_t>(create->threads)};
  return kCodecOk;
}

bool usable_plane(const uint8_t* plane) {
  return plane && reinterpret_cast<uintptr_t>(plane) % 16 == 0;
}

// Closes the decoder to new access units and waits for those it took.
void drain(AVCDEC_HANDLE* handle) {
  {
    std::unique_lock lock(handle->handle_lock);
    handle->accepting = false;
    // accepting is cleared before this wait, so no new access unit can slip in once busy falls.
    handle->handle_cond.wait(lock, [&] { return !handle->busy; });
  }
  if (handle->workers) AVCDEC_WaitAllThreadsDone_Mt(handle);
}

}  // namespace

int32_t AVC_GetDecoderMemSize(_VIDEO_DECODER_CREATE_PARAM_STRU* create) {
  AvcSize size;
  if (const int32_t result = read_size(create, &size); result != kCodecOk) return result;
  avc_measure(size, create->buffer_sizes);
  return kCodecOk;
}

int32_t AVC_CreateDecoder(_VIDEO_DECODER_CREATE_PARAM_STRU* create, void** decoder) {
  if (!decoder) return kNull;
  *decoder = nullptr;
  AvcSize size;
  if (const int32_t result = read_size(create, &size); result != kCodecOk) return result;
  if (!create->buffers) return kNull;
  for (int i = 0; i < kCodecBufferCount; ++i) {
    // A buffer of size 0 may be null; every other one must be there.
    if (create->buffer_sizes[i] == 0) continue;
    if (!create->buffers[i]) return kNull;
    Carver::Forget(create->buffers[i], create->buffer_sizes[i]);
  }
  AVCDEC_init_simd_funcs();
  AVCDEC_HANDLE* handle = avc_lay_out(size, create->buffers, create->buffer_sizes);
  if (!handle) return kMemory;
  // If the workers can't be started, the layout is undone here, since the caller gets no handle to
  // destroy: *decoder is still null.
  if (handle->workers && !AVCDEC_DecoderInit_Mt(handle)) {
    avc_tear_down(handle);
    return kFatal;
  }
  *decoder = handle;
  return kCodecOk;
}

int32_t AVC_DecodeOneFrame(void* decoder, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* frame) {
  if (!decoder || !frame || !frame->frame_info) return kNull;
  const _VEK_VIDEO_DECODER_PICTURE_PLANES& planes = frame->picture[0];
  if (!frame->stream || !usable_plane(planes.y) || !usable_plane(planes.cb) || !usable_plane(planes.cr)) return kMemory;
  auto* handle = static_cast<AVCDEC_HANDLE*>(decoder);
  {
    const std::lock_guard lock(handle->handle_lock);
    // A closed or occupied decoder returns 0 and leaves the frame alone. Testing and setting busy
    // under one lock keeps two callers from both getting in.
    if (!handle->accepting || handle->busy) return 0;
    handle->busy = true;
  }
  return handle->workers ? AVCDEC_decode_one_frame_mt(handle, frame) : AVCDEC_decode_one_frame(handle, frame);
}

int32_t AVC_SetPostDecodeCallBack(void* decoder, POST_DECODE_CALLBACK callback, void* user) {
  if (!decoder) return kNull;
  auto* handle = static_cast<AVCDEC_HANDLE*>(decoder);
  handle->callback = callback;
  handle->callback_user = user;
  return kCodecOk;
}

int32_t AVC_WaitAllThreadsDone(void* decoder) {
  if (!decoder) return kNull;
  auto* handle = static_cast<AVCDEC_HANDLE*>(decoder);
  drain(handle);
  const std::lock_guard lock(handle->handle_lock);
  // Without this, each later AVC_DecodeOneFrame would return 0, because drain has closed the gate.
  handle->accepting = true;
  return kCodecOk;
}

int32_t AVC_WaitThreadsAndDestroy(void* decoder) {
  if (!decoder) return kNull;
  auto* handle = static_cast<AVCDEC_HANDLE*>(decoder);
  drain(handle);
  // The workers end before the handle is torn down. The gate stays closed from drain on.
  if (handle->workers) AVCDEC_DecoderDestory_Mt(handle);
  avc_tear_down(handle);
  return kCodecOk;
}

int32_t AVC_SetDecoderBDeblock(void* decoder, uint32_t on) {
  if (!decoder) return kNull;
  static_cast<AVCDEC_HANDLE*>(decoder)->b_deblock.store(on);
  return kCodecOk;
}

int32_t AVC_SetDecWatermark(void* decoder, uint32_t on) {
  if (!decoder) return kNull;
  static_cast<AVCDEC_HANDLE*>(decoder)->watermark_on.store(on);
  return kCodecOk;
}

int32_t AVC_InterpretSPS(const uint8_t* data, uint32_t length, _VEK_VIDEO_INFORMATION_STRU* info) {
  if (!info || !info->extension) return kNull;
  if (!data) return kMemory;
  return AVCDEC_interpret_sps(data, length, info);
}

int32_t AVC_GetFrameType(const uint8_t* data, uint32_t length, uint32_t* type) {
  if (!data) return kMemory;
  if (!type) return kNull;
  uint32_t start;
  uint32_t nal_type;
  while (const uint32_t unit = AVCDEC_get_one_nalu(data, length, &start, &nal_type)) {
    // Type 5 is a slice of an IDR picture, so the slice header needn't be read.
    if (nal_type == 5) {
      *type = 0;
      return kCodecOk;
    }
    if (nal_type == 1) {
      // first_mb_in_slice and slice_type are too short to hold an emulation prevention byte.
      const uint32_t header = data[start + 2] == 1 ? 4 : 5;
      // unit counts the start code too, so header skips its 3 or 4 bytes and the NAL header byte.
      // With 00 00 01 in front, data[start + 2] is 1 and header is 4.
      zelvo::BitReader bits(data + start + header, unit - header);
      bits.ReadUe();
      const uint32_t slice_type = bits.ReadUe() % 5;
      if (slice_type > kAvcI) return kDamaged;
      *type = slice_type == kAvcI ? 0 : slice_type + 1;
      return kCodecOk;
    }
    // start counts from data, so this steps past the whole unit. Parameter sets and other types
    // are skipped this way until a slice turns up.
    data += start + unit;
    length -= start + unit;
  }
  return kDamaged;
}

uint32_t AVC_GetVersion() {
  return 472326026;
}
