/*
 * Creates the card's decoder when a frame first needs it, offers it one frame at a time and passes
 * on the surface it gives back. A change of size or engine only marks the decoder for renewal;
 * PrepareHardware acts on the mark before the next frame goes in. When the card fails, the owner
 * is asked for software and the frame in hand gives no picture. The handle is set and destroyed
 * under engine_mutex_, which ReturnSurface takes too, so no surface is returned through a handle
 * that is gone.
 */
#include "src/WorkModule/Decoder/ZRVDecoder.h"

// Decoding on the graphics card. Whatever it can't do, the player goes on with in software.

uint32_t CZRVDecoder::SetDecodeEngine(uint32_t engine) {
  CMPLock codec(codec_mutex_);
  if (engine == kHardware) {
    // Once it has failed it isn't tried again before the next file.
    if (nature_.hardware_kind == 0 || state_.hardware_failed || !hardware_.Load()) return MP_E_ORDER;
  } else {
    DestroyHardware();
    hardware_.Unload();
    const RENDER_PARA& frame = stream_.record.frame;
    // engine_ still holds the old engine here, so only a real departure from the hardware is
    // reported.
    if (engine_ == kHardware) SendRunTimeInfo(kLeftHardware, frame.time_stamp, frame.frame_number);
  }
  if (engine != engine_) {
    // The other engine has none of the pictures that later frames refer to, so decoding resumes at
    // a key frame.
    state_.need_key = true;
    state_.reinitialise = true;
    stream_.capability_pending = true;
  }
  engine_ = engine;
  return MP_OK;
}

// Leaves engine_ as it is and passes the request to the owner.
uint32_t CZRVDecoder::SwitchDecodeEngine(uint32_t engine) {
  if (engine != kSoftware) return MP_E_PARAMETER;
  state_.reinitialise = true;
  if (owner_) owner_->SwitchDecodeEngine(kSoftware);
  return MP_OK;
}

void CZRVDecoder::CheckCapability(uint32_t width, uint32_t height) {
  // Cleared before the query, so the card is asked once per change of size or engine, not with
  // each frame.
  stream_.capability_pending = false;
  HWD_CAPABILITY capability = {};
  capability.kind = nature_.hardware_kind;
  capability.width = width;
  capability.height = height;
  if (hardware_.HWD_GetCapability(&capability) == kHwdOk) return;
  OutputDataHardError();
  SwitchDecodeEngine(kSoftware);
}

uint32_t CZRVDecoder::PrepareHardware() {
  if (hardware_decoder_ && state_.reinitialise) {
    // The renderer is told first, while the decoder its surfaces belong to still exists.
    OutputDataHardError();
    DestroyHardware();
  }
  if (hardware_decoder_) return MP_OK;
  const uint32_t result = DXVA_InitDecoder();
  if (result != MP_OK) return result;
  CMPLock output(output_mutex_);
  // One slot is enough: DecodeInHardware completes its frame or takes it back before it returns.
  ring_.Reset(1);
  state_.reinitialise = false;
  return MP_OK;
}

uint32_t CZRVDecoder::DXVA_InitDecoder() {
  HWD_CREATE_PARAM param = {};
  param.width = stream_.size.width;
  param.height = stream_.size.height;
  param.kind = nature_.hardware_kind;
  void* decoder = nullptr;
  if (hardware_.HWD_CreateHandle(&decoder, &param) != kHwdOk || !decoder) return MP_E_DECODE;
  hardware_.HWD_SetWnd(decoder, state_.window);
  CMPLock engine(engine_mutex_);
  hardware_decoder_ = decoder;
  return MP_OK;
}

void CZRVDecoder::DestroyHardware() {
  CMPLock engine(engine_mutex_);
  if (hardware_decoder_) hardware_.HWD_DestroyHandle(hardware_decoder_);
  hardware_decoder_ = nullptr;
}

uint32_t CZRVDecoder::DecodeInHardware(PictureSlot* slot, uint32_t length, uint64_t ticket) {
  if (IsKeyFrame()) state_.need_key = false;
  for (;;) {
    // Read before the attempt, so that a change during it cuts the wait short.
    const uint64_t seen = wakeup_.Changes();
    void* surface = nullptr;
    const int32_t result = hardware_.HWD_DecodeFrame(hardware_decoder_, slot->stream.Data(), length, &surface);
    if (result == kHwdOk) {
      slot->surface = static_cast<uint8_t*>(surface);
      CompleteSlot(slot, 1, {});
      return 1;
    }
    if (result == kHwdLost || result == kHwdLost8) {
      state_.need_key = true;
      hardware_.HWD_Reset(hardware_decoder_);
      break;
    }
    if (result != kHwdBusy && result != kHwdBusy20) {
      const RENDER_PARA& frame = slot->description;
      SendRunTimeInfo(kHardwareFailed, frame.time_stamp, frame.frame_number);
      state_.hardware_failed = true;
      SwitchDecodeEngine(kSoftware);
      break;
    }
    // Surfaces of the second stream come back only with those of the first.
    if (channel_ == kChannelSubVideo && state_.sub_surface_flag != 0) break;
    wakeup_.Sleep(20, seen);
    // Asked only after an attempt, so even an interrupted frame is offered once.
    if (Interrupted()) break;
  }
  ring_.TakeBack(ticket);
  return 0;
}

// Tells the renderer that the pictures on the card are lost.
uint32_t CZRVDecoder::OutputDataHardError() {
  RENDER_PARA description = {};
  description.type = kRenderSurface;
  return Render(nullptr, 0, &description);
}

uint32_t CZRVDecoder::ReturnSurface(void* surface) {
  CMPLock lock(engine_mutex_);
  // Without a decoder there is nothing to give back, and the surface counts as returned.
  if (!hardware_decoder_ || !surface) return MP_OK;
  return hardware_.HWD_ReturnSurface(hardware_decoder_, surface) == kHwdOk ? MP_OK : MP_E_NO_ROOM;
}

uint32_t CZRVDecoder::ReturnSurfaceFlag(uint32_t flag) {
  state_.sub_surface_flag = flag;
  return MP_OK;
}

uint32_t CZRVDecoder::SetDecodeWindow(void* window) {
  state_.window = window;
  return MP_OK;
}

void CZRVDecoder::SetNeedIFrame(int need) {
  CMPLock codec(codec_mutex_);
  if (hardware_decoder_) {
    hardware_.HWD_Reset(hardware_decoder_);
    OutputDataHardError();
  }
  state_.need_key = need != 0;
}
