/*
 * Sets up, resets and steers the video decoder while another thread may be decoding. The setters
 * write single fields of state_, and some then call Wake so that a waiting thread looks again.
 * Close and ResetDecode first set what Interrupted() reports, then wake the waiting threads, and
 * only then ask for codec_mutex_; in another order they could wait for a thread that itself waits
 * for the renderer.
 */
#include "src/WorkModule/Decoder/ZRVDecoder.h"

#include <mutex>

#include "common/PatientLock.h"

CZRVDecoder::CZRVDecoder(IDecoderStage* owner, uint32_t channel, uint32_t codec, int port)
    : owner_(owner), channel_(channel), codec_(codec), nature_(NatureOf(codec)), port_(port) {
  InitMember();
}

CZRVDecoder::~CZRVDecoder() {
  Close();
}

void CZRVDecoder::InitMember() {
  state_ = {};
  stream_ = {};
  reverse_ = {};
}

void CZRVDecoder::Close() {
  // Threads of the codec may be waiting for a full renderer.
  state_.stop = true;
  state_.frame_type = kNoFrame;
  Wake();
  CMPLock codec(codec_mutex_);
  if (decoder_) ZR_VDEC_DestroyHandle(decoder_);
  decoder_ = nullptr;
  LeaveWidestSearch();
  SetDecodeEngine(kSoftware);
  // Taken only after the codec is gone, because its threads take this mutex to hand pictures on
  // and may still do so while it ends.
  CMPLock output(output_mutex_);
  b_frames_.ClearList();
  ring_.Reset(FrameRing::kSlots);
  ring_.ReleaseBuffers();
  CMPLock callback(callback_mutex_);
  decode_callback_ = nullptr;
  run_time_callback_ = nullptr;
  // Puts back mode, speed and the demand for a key frame, so that decoding can begin anew;
  // callbacks have to be registered again.
  InitMember();
}

uint32_t CZRVDecoder::ResetModual() {
  Close();
  return MP_OK;
}

uint32_t CZRVDecoder::ResetDecode() {
  // A count and not a flag: of two overlapping resets, the first to finish doesn't end the
  // interruption for the other.
  ++resets_;
  state_.frame_type = kNoFrame;
  Wake();
  // While it leaves the hardware, the thread that decodes waits for the callbacks of the display.
  const bool entered = EnterPatiently(codec_mutex_);
  if (entered) {
    const std::lock_guard codec(codec_mutex_, std::adopt_lock);
    if (decoder_) ZR_VDEC_OperateDecodeThreads(decoder_, kVdecFlush);
    if (hardware_decoder_) hardware_.HWD_Reset(hardware_decoder_);
    CMPLock output(output_mutex_);
    // Once more, as the decoding thread may have begun another frame before the mutex was free.
    state_.frame_type = kNoFrame;
    state_.aim_mode = kNoAim;
    stream_.awaits_field = false;
    stream_.leading = {};
    stream_.key = {};
    stream_.postponed = {};
    stream_.unseen = {};
    state_.has_leading = false;
    state_.has_sequel = false;
    state_.pulled = false;
    b_frames_.ClearList();
    ring_.Drop();
  }
  --resets_;
  return entered ? MP_OK : MP_E_ORDER;
}

bool CZRVDecoder::IsThreaded() const {
  return engine_ == kSoftware && nature_.is_threaded;
}

bool CZRVDecoder::WaitsInPlace() const {
  return engine_ == kSoftware && nature_.waits_in_place && state_.threads == 1;
}

bool CZRVDecoder::Interrupted() const {
  // frame_type outlasts resets_: a thread that looks only after the reset still finds kNoFrame and
  // gives up.
  return state_.stop || resets_ > 0 || state_.frame_type == kNoFrame;
}

uint32_t CZRVDecoder::SetDecodeType(uint32_t word) {
  const Mode before = state_.mode;
  Mode mode = word & kDecodeVideo ? kDecodeAll : kDecodeNothing;
  // What was left out so far is missing as a reference.
  if (before == kDecodeKeyFrames) state_.need_key = true;
  // Later tests override earlier ones: kLayers1 together with kDecodeOnlyKeys ends as
  // kDecodeKeyFrames.
  if (word & kLayers1) mode = kDropFirstLayers;
  if (word & kLayers2) mode = kDropMoreLayers;
  if (word & kLayers3) mode = kDropMoreLayers5;
  if (word & kAllAtAnySpeed) mode = kDecodeAllAtAnySpeed;
  if (word & kDecodeOnlyKeys) mode = kDecodeKeyFrames;
  state_.mode = mode;
  state_.need_key_after_failure = (word & kKeyAfterFailure) != 0;
  state_.attach_watermark = (word & kAttachWatermark) != 0;
  state_.b_skip = (word & kSkipOneB ? 1u : 0u) + (word & kSkipTwoB ? 1u : 0u);
  Wake();
  return MP_OK;
}

uint32_t CZRVDecoder::SetPlaySpeed(int speed) {
  float factor = 0;
  for (const int step : {1, 2, 4, 8, 16}) {
    if (speed == step) factor = static_cast<float>(step);
    // Negative steps are fractions: 4 gives 4.0 and -4 gives 0.25. Values outside the list, such
    // as 3 or -1, give 0.
    if (speed == -step && step > 1) factor = 1.0f / static_cast<float>(step);
  }
  state_.speed = factor;
  return MP_OK;
}

uint32_t CZRVDecoder::SetAimFrameTime(uint32_t kind, uint32_t base, uint32_t offset) {
  state_.aim_time = base + offset;
  if (kind != kFromAim && kind != kUpToAim) return MP_E_NOT_SUPPORTED;
  state_.aim_mode = kind == kFromAim ? kDropBefore : kDropBehind;
  return MP_OK;
}

uint32_t CZRVDecoder::StopFlag(int stop) {
  state_.stop = stop != 0;
  Wake();
  return MP_OK;
}

uint32_t CZRVDecoder::RegisterDecodeCB(MP_DecodeCB function, void* user) {
  CMPLock lock(callback_mutex_);
  decode_callback_ = function;
  decode_user_ = user;
  return MP_OK;
}

uint32_t CZRVDecoder::RegisterRunTimeInfoCB(MP_RunTimeInfoCB function, void* user) {
  CMPLock lock(callback_mutex_);
  run_time_callback_ = function;
  run_time_user_ = user;
  return MP_OK;
}

uint32_t CZRVDecoder::GetDataInDecode(int* empty) {
  if (!empty) return MP_E_PARAMETER;
  *empty = ring_.Pending() == 0 && b_frames_.IsEmpty() && !state_.has_leading && !state_.has_sequel;
  return MP_OK;
}
