/*
 * Holds what the application sets and connects the output pins. A setter that can refuse checks
 * its arguments before it takes the lock through Set, so a refused call changes nothing. Push
 * remembers the codec of each pin, and CloseBase forgets these codecs, so that the next source
 * connects its pins anew.
 */
#include "src/WorkModule/Splitter/BaseSplitter.h"

#include <algorithm>

uint32_t CBaseSplitter::SetSkipType(_MP_SKIP_TYPE_ type, int on) {
  if (type == 4 || type > MP_SKIP_DAMAGED) return MP_E_NOT_SUPPORTED;
  Set([=](Settings& settings) {
    if (type != MP_SKIP_NOTHING) {
      settings.skip[type] = on != 0;
    } else if (on) {
      // Clears every flag, also the one at index 5 that starts as true. MP_SKIP_NOTHING with on =
      // 0 changes nothing.
      settings.skip = {};
    }
  });
  return MP_OK;
}

uint32_t CBaseSplitter::SetDcryptKey(_MP_DECRYPT_KEY_ key) {
  Key kept;
  if (key.type > 1) return MP_E_NOT_SUPPORTED;
  if (key.type == 1) {
    // The length counts bits: 128 fills the 16 bytes, while 136 is too long and 100 isn't a whole
    // number of bytes. A shorter key leaves zeros behind it.
    if (key.length > 8 * kept.bytes.size() || key.length % 8 != 0) return MP_E_NOT_SUPPORTED;
    if (!key.key) return MP_E_PARAMETER;
    kept.set = true;
    std::copy_n(key.key, key.length / 8, kept.bytes.begin());
  }
  Set([&](Settings& settings) { settings.key = kept; });
  return MP_OK;
}

uint32_t CBaseSplitter::RegisterDecryptCallBack(MP_WatermarkCB function, void* user) {
  Set([=](Settings& settings) { settings.watermark = {function, user}; });
  return MP_OK;
}

uint32_t CBaseSplitter::RegisterEncryptTypeCallBack(uint32_t type, MP_EncryptTypeCB function, void* user) {
  Set([=](Settings& settings) { settings.encrypt_type = {function, user, type}; });
  return MP_OK;
}

uint32_t CBaseSplitter::RegisterAdditionDataCallBack(uint32_t type, MP_AdditionDataCB function, void* user) {
  Set([=](Settings& settings) { settings.addition_data = {function, user, type}; });
  return MP_OK;
}

uint32_t CBaseSplitter::Push(StageChannel pin, uint32_t codec, uint8_t* data, uint32_t length, void* record) {
  const int index = static_cast<int>(pin);
  if (pin_codec_[pin] != codec) {
    const _PIN_PROP_ property = {codec};
    if (const uint32_t result = stage_->ConnectPin(index, &property)) return result;
    // Noted only once the pin is connected, so after a failure the next frame tries again.
    pin_codec_[pin] = codec;
  }
  return stage_->DoOutput(index, data, length, record);
}

void CBaseSplitter::CloseBase() {
  pre_record_.Switch(0, nullptr);
  pin_codec_ = {};
  Set([](Settings& settings) {
    Settings fresh;
    fresh.watermark = settings.watermark;
    fresh.encrypt_type = settings.encrypt_type;
    settings = fresh;
  });
}
