#include "src/WorkModule/Decoder/ZRVDecoder.h"

// Decoding on the graphics card. Whatever it can't do, the player goes on with in software.

namespace {

uint32_t HardwareKindOf(uint32_t codec) {
  return codec == kCodecH264 ? 1 : codec == kCodecHevc ? 2 : 0;
}

}  // namespace

uint32_t CZRVDecoder::SetDecodeEngine(uint32_t engine) {
  CMPLock codec(codec_mutex_);
  if (engine == kHardware) {
    // Once it has failed it isn't tried again before the next file.
    if (hardware_failed_ || !hardware_.Load()) return MP_E_ORDER;
  } else {
    DestroyHardware();
    hardware_.Unload();
    const RENDER_PARA& frame = stream_.record.frame;
    if (engine_ == kHardware) SendRunTimeInfo(kLeftHardware, frame.time_stamp, frame.frame_number);
  }
  if (engine != engine_) {
    need_key_ = true;
    reinitialise_ = true;
    stream_.capability_pending = true;
  }
  engine_ = engine;
  return MP_OK;
}

uint32_t CZRVDecoder::SwitchDecodeEngine(uint32_t engine) {
  if (engine != kSoftware) return MP_E_PARAMETER;
  reinitialise_ = true;
  if (owner_) owner_->SwitchDecodeEngine(kSoftware);
  return MP_OK;
}

void CZRVDecoder::CheckCapability(uint32_t width, uint32_t height) {
  stream_.capability_pending = false;
  HWD_CAPABILITY capability = {};
  capability.kind = HardwareKindOf(codec_);
  capability.width = width;
  capability.height = height;
  if (capability.kind != 0 && hardware_.HWD_GetCapability(&capability) == kHwdOk) return;
  OutputDataHardError();
  SwitchDecodeEngine(kSoftware);
}

uint32_t CZRVDecoder::PrepareHardware() {
  if (hardware_decoder_ && reinitialise_) {
    OutputDataHardError();
    DestroyHardware();
  }
  if (hardware_decoder_) return MP_OK;
  const uint32_t result = DXVA_InitDecoder();
  if (result != MP_OK) return result;
  CMPLock output(output_mutex_);
  ring_.Reset(1);
  reinitialise_ = false;
  return MP_OK;
}

uint32_t CZRVDecoder::DXVA_InitDecoder() {
  HWD_CREATE_PARAM param = {};
  param.width = stream_.size.width;
  param.height = stream_.size.height;
  param.kind = HardwareKindOf(codec_);
  if (param.kind == 0) return MP_E_NOT_SUPPORTED;
  void* decoder = nullptr;
  if (hardware_.HWD_CreateHandle(&decoder, &param) != kHwdOk || !decoder) return MP_E_DECODE;
  hardware_.HWD_SetWnd(decoder, window_);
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
  if (IsKeyFrame()) need_key_ = false;
  for (;;) {
    const uint64_t seen = wakeup_.Changes();
    void* surface = nullptr;
    const int32_t result = hardware_.HWD_DecodeFrame(hardware_decoder_, slot->stream.Data(), length, &surface);
    if (result == kHwdOk) {
      slot->surface = static_cast<uint8_t*>(surface);
      CompleteSlot(slot, 1, {});
      return 1;
    }
    if (result == kHwdLost || result == kHwdLost8) {
      need_key_ = true;
      hardware_.HWD_Reset(hardware_decoder_);
      break;
    }
    if (result != kHwdBusy && result != kHwdBusy20) {
      const RENDER_PARA& frame = slot->description;
      SendRunTimeInfo(kHardwareFailed, frame.time_stamp, frame.frame_number);
      hardware_failed_ = true;
      SwitchDecodeEngine(kSoftware);
      break;
    }
    // Surfaces of the second stream come back only with those of the first.
    if (channel_ == kChannelSubVideo && sub_surface_flag_ != 0) break;
    wakeup_.Sleep(20, seen);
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
  if (!hardware_decoder_ || !surface) return MP_OK;
  return hardware_.HWD_ReturnSurface(hardware_decoder_, surface) == kHwdOk ? MP_OK : MP_E_NO_ROOM;
}

uint32_t CZRVDecoder::ReturnSurfaceFlag(uint32_t flag) {
  sub_surface_flag_ = flag;
  return MP_OK;
}

uint32_t CZRVDecoder::SetDecodeWindow(void* window) {
  window_ = window;
  return MP_OK;
}

void CZRVDecoder::SetNeedIFrame(int need) {
  CMPLock codec(codec_mutex_);
  if (hardware_decoder_) {
    hardware_.HWD_Reset(hardware_decoder_);
    OutputDataHardError();
  }
  need_key_ = need != 0;
}
