/*
 * Forms the decoder's outer interface: it checks arguments, turns failures into result codes and
 * passes the work on. A caller first gets the buffer sizes from HEVCDEC_GetDecoderMemSize, then
 * hands buffers to HEVCDEC_CreateDecoder with the same parameters, and submits frames with
 * HEVCDEC_DecodeOneFrame. The reset and destroy flags in the handle make it refuse further frames.
 * The two Interpret functions need no decoder, while HEVCDEC_GetFrameType looks up parameter sets
 * in one.
 */
#include "codecs/hevc/hevc.h"
#include "codecs/hevc/hevc_decoder.h"

namespace {

constexpr auto kNull = static_cast<int32_t>(kCodecNullArgument);
constexpr auto kMemory = static_cast<int32_t>(kCodecMemory);
constexpr auto kBadParameter = static_cast<int32_t>(kCodecBadParameter);
constexpr auto kFatal = static_cast<int32_t>(kCodecFatal);

// Divides the threads between frame threads and job pools. Without pools they all become frame
// threads; with pools, up to 4 work in one group and more are split into two. Above 4 an odd count
// is rounded down to make the halves equal: 7 becomes 6, two groups of 3.
HevcThreadPlan plan_threads(int threads, bool job_pools) {
  if (threads == 1) return {0, 1, 1};
  if (threads > 4) threads &= ~1;
  if (!job_pools) return {kHevcFrameThreads, threads, 1};
  if (threads <= 4) return {kHevcJobPools, 1, threads};
  return {kHevcFrameThreads | kHevcJobPools, 2, threads / 2};
}

// Checks the parameters and derives limits and plan from them. Measuring and creating both go
// through here, so equal parameters give equal layouts. The outputs are written only on success.
int32_t HEVCDEC_init_decoder_param(const _VIDEO_DECODER_CREATE_PARAM_STRU* create, HevcLimits* limits,
                                   HevcThreadPlan* plan) {
  if (!create || !create->extension || !create->buffer_sizes) return kNull;
  const uint32_t* word = create->extension;
  if (create->threads < 1 || create->threads > kHevcMaxThreads || create->thread_type > 1 ||
      word[0] > kHevcMaxDpbRefs || word[2] < 3 || word[2] > kHevcMaxLog2Ctb) {
    return kBadParameter;
  }
  for (const uint32_t side : {create->width, create->height})
    if (side < 1 || side > kHevcLongestSide) return kBadParameter;
  // Both sides can be within their limit and still make too many samples together; 64 bits keep
  // the product from overflowing.
  if (int64_t{create->width} * create->height > kHevcMostSamples) return kBadParameter;
  *limits = {static_cast<int>(create->width), static_cast<int>(create->height), static_cast<int>(word[2]),
             static_cast<int>(word[0]), word[1] != 0};
  *plan = plan_threads(static_cast<int>(create->threads), create->thread_type == 1);
  return kCodecOk;
}

bool usable_plane(const uint8_t* plane) {
  return plane && reinterpret_cast<uintptr_t>(plane) % 16 == 0;
}

// The data must begin with the NAL unit header, which is skipped unread. Width and height are
// cleared first, so that a failed parse leaves no size from an earlier call.
int32_t interpret(const uint8_t* data, uint32_t length, _VEK_VIDEO_INFORMATION_STRU* info,
                  int32_t (*interpreter)(zelvo::BitReader&, _VEK_VIDEO_INFORMATION_STRU*)) {
  if (!info || !info->extension) return kNull;
  if (!data) return kMemory;
  info->width = info->height = 0;
  HevcSetReader reader({data, length});
  reader.bits.Skip(8 * HevcNalHeader::kSize);
  return interpreter(reader.bits, info);
}

}  // namespace

int32_t HEVCDEC_GetDecoderMemSize(_VIDEO_DECODER_CREATE_PARAM_STRU* create) {
  HevcLimits limits;
  HevcThreadPlan plan;
  if (const int32_t result = HEVCDEC_init_decoder_param(create, &limits, &plan); result != kCodecOk) return result;
  hevc_measure(limits, plan, create->buffer_sizes);
  return kCodecOk;
}

// The handle is cleared before the other checks, so that a failing call leaves null there rather
// than an old pointer.
int32_t HEVCDEC_CreateDecoder(_VIDEO_DECODER_CREATE_PARAM_STRU* create, void** decoder) {
  if (!decoder) return kNull;
  *decoder = nullptr;
  // The shared parameter check covers buffer_sizes but not buffers, which only creation needs.
  if (!create || !create->buffers) return kNull;
  HevcLimits limits;
  HevcThreadPlan plan;
  if (const int32_t result = HEVCDEC_init_decoder_param(create, &limits, &plan); result != kCodecOk) return result;
  HEVCDEC_HANDLE* handle = hevc_lay_out(limits, plan, create->buffers, create->buffer_sizes);
  if (!handle) return kMemory;
  // The mask is set in each group's context before the threads start.
  for (int i = 0; i < plan.group_count; ++i) HEVCDEC_init_simd_funcs(&handle->groups[i].ctx->cpu_mask);
  if (!HEVCDEC_thread_init(handle)) {
    HEVCDEC_WaitThreadsAndDestroy(handle);
    return 0;
  }
  *decoder = handle;
  return kCodecOk;
}

int32_t HEVCDEC_DecodeOneFrame(void* decoder, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* frame) {
  if (!decoder || !frame || !frame->frame_info) return kNull;
  const _VEK_VIDEO_DECODER_PICTURE_PLANES& planes = frame->picture[0];
  if (!frame->stream || !usable_plane(planes.y) || !usable_plane(planes.cb) || !usable_plane(planes.cr)) return kMemory;
  auto* handle = static_cast<HEVCDEC_HANDLE*>(decoder);
  // Once either flag is up, frames are turned away before they reach the queueing code.
  if (handle->reset_flag || handle->destroy_flag) return kHevcNotAccepted;
  return HEVCDEC_submit(handle, frame) ? int32_t{kCodecOk} : kHevcNotAccepted;
}

int32_t HEVCDEC_SetPostDecodeCallBack(void* decoder, POST_DECODE_CALLBACK callback, void* user) {
  if (!decoder) return kNull;
  auto* handle = static_cast<HEVCDEC_HANDLE*>(decoder);
  handle->callback = callback;
  handle->callback_user = user;
  return kCodecOk;
}

int32_t HEVCDEC_WaitAllThreadsDone(void* decoder) {
  if (!decoder) return kNull;
  park_frame_worker_threads(static_cast<HEVCDEC_HANDLE*>(decoder));
  return kCodecOk;
}

// Every thread sees the flag at its next CTU and fails its picture, which wakes those who wait for it.
int32_t HEVCDEC_ResetThreadsAndFinalization(void* decoder) {
  if (!decoder) return kNull;
  // Raises the flag and returns without waiting for the threads.
  static_cast<HEVCDEC_HANDLE*>(decoder)->reset_flag = true;
  return kCodecOk;
}

// The order matters: the flag stops new frames, then the threads are ended, and only then is what
// they work on torn down. A null decoder is accepted and does nothing.
int32_t HEVCDEC_WaitThreadsAndDestroy(void* decoder) {
  if (auto* handle = static_cast<HEVCDEC_HANDLE*>(decoder)) {
    handle->destroy_flag = true;
    HEVCDEC_thread_free(handle);
    hevc_tear_down(handle);
  }
  return kCodecOk;
}

int32_t HEVCDEC_InterpretSPS(const uint8_t* data, uint32_t length, _VEK_VIDEO_INFORMATION_STRU* info) {
  return interpret(data, length, info, HEVCDEC_interpret_sps);
}

int32_t HEVCDEC_InterpretPPS(const uint8_t* data, uint32_t length, _VEK_VIDEO_INFORMATION_STRU* info) {
  return interpret(data, length, info, HEVCDEC_interpret_pps);
}

// What it reads of a unit is too short to hold an emulation prevention byte.
int32_t HEVCDEC_GetFrameType(void* decoder, const uint8_t* data, uint32_t length, uint32_t* slice_type) {
  if (!data) return kMemory;
  if (!decoder || !slice_type) return kNull;
  const HevcParameterSets& sets = static_cast<HEVCDEC_HANDLE*>(decoder)->stream.sets;
  // A PPS in this data may not have reached the decoder yet, so its count of extra slice header
  // bits is remembered here. It serves when the decoder has no PPS of the slice's id.
  unsigned extra_bits = 0;
  std::span<const uint8_t> stream(data, length);
  while (const std::optional<HevcNalUnit> unit = HEVCDEC_get_one_nalu(&stream)) {
    zelvo::BitReader bits(unit->payload);
    if (unit->header.type == kHevcPps) {
      // Two ids and two flags come before the three-bit count.
      bits.ReadUe();
      bits.ReadUe();
      bits.Skip(2);
      extra_bits = bits.Read(3);
    } else if (unit->header.IsSlice()) {
      const HevcSliceStart start = HEVCDEC_preread_slice_header(bits, unit->header);
      // Only a picture's first slice segment is judged; others are passed over, as are ids beyond
      // the table.
      if (!start.first_slice_in_pic_flag || start.pps_id >= kHevcMaxPps) continue;
      const HEVCDEC_PPS* pps = sets.pps_list.Find(start.pps_id);
      bits.Skip(pps ? static_cast<unsigned>(pps->num_extra_slice_header_bits) : extra_bits);
      *slice_type = bits.ReadUe();
      // The value has been stored even when it turns out to be out of range or read past the end,
      // so it counts only with kCodecOk.
      return bits.Ok() && *slice_type <= kHevcI ? int32_t{kCodecOk} : kFatal;
    }
  }
  return kFatal;
}

uint32_t HEVCDEC_init_simd_funcs(uint32_t* mask) {
  return *mask = HEVCDEC_get_cpu_feature();
}

uint32_t HEVCDEC_GetVersion() {
  return 0x04461F28;
}
