/*
 * Turns frames of sound into PCM, by a codec or, where they are PCM already, by a copy, and offers
 * the result first to the application's callback and then to the renderer. The first frame creates
 * the codec; each one then passes through ADecodeFrame and HandOn. The last record, sound and wave
 * description stay in members, so after MP_E_SOUND_PENDING a call without data sends the same
 * sound again, with no second decoding or callback.
 */
#include "src/WorkModule/Decoder/ZRADecoder.h"

#include <cstring>

#include "common/CallbackMark.h"
#include "common/DecodeCallbackMutex.h"

void CZRADecoder::Close() {
  if (decoder_) ZR_ADEC_DestroyHandle(decoder_);
  decoder_ = nullptr;
  initialised_ = false;
  pin_connected_ = false;
  record_ = {};
  decode_type_ = kInitialType;
  time_per_frame_ = 0;
  sound_ = {};
  wave_ = {};
  // DoDecodeCallback holds this mutex while the application's function runs, so Close returns only
  // when such a call on another thread is over.
  CMPLock lock(callback_mutex_);
  decode_callback_ = nullptr;
}

uint32_t CZRADecoder::ResetModual() {
  Close();
  return MP_OK;
}

uint32_t CZRADecoder::SetDecodeType(uint32_t word) {
  decode_type_ = word;
  return MP_OK;
}

uint32_t CZRADecoder::RegisterDecodeCB(MP_DecodeCB function, void* user) {
  CMPLock lock(callback_mutex_);
  decode_callback_ = function;
  decode_user_ = user;
  return MP_OK;
}

uint32_t CZRADecoder::GetTimePerFrame(uint32_t* ms) {
  if (!ms) return MP_E_PARAMETER;
  *ms = time_per_frame_;
  return MP_OK;
}

uint32_t CZRADecoder::DecodeFrame(uint8_t* data, uint32_t length, void* info) {
  if (!data || length == 0 || !info) return OutputData();
  record_ = *static_cast<const AUDIO_DEC_PARA*>(info);
  if (!initialised_) {
    if (const uint32_t result = InitDecoder(record_.bit_rate); result != MP_OK) return result;
    // Set only on success: after a failure the next frame tries again.
    initialised_ = true;
  }
  if ((decode_type_ & kDecodeSound) == 0) return MP_OK;
  if (const uint32_t result = ADecodeFrame(data, length); result != MP_OK) return result;
  return HandOn();
}

uint32_t CZRADecoder::PushRemainData() {
  if (!initialised_ || !nature_.is_packed || (decode_type_ & kDecodeSound) == 0) return MP_OK;
  constexpr uint8_t kNothing = 0;
  if (ADecodeFrame(&kNothing, 0) != MP_OK) return MP_OK;
  // No record comes with the frame that was held back, so its time follows from the last: 1000 ms
  // and 40 ms of sound give 1040.
  record_.time_stamp += time_per_frame_;
  return HandOn();
}

uint32_t CZRADecoder::HandOn() {
  if (!pin_connected_ && owner_) {
    const _PIN_PROP_ property = {kPinAudio};
    owner_->ConnectPin(static_cast<int>(channel_), &property);
    pin_connected_ = true;
  }
  wave_ = DescribeSound();
  // 1280 bytes at 32000 bytes per second last 40 ms. The product needs 64 bits, as length * 1000
  // can exceed 32. Without a rate, 40 is assumed and nothing is divided by 0.
  time_per_frame_ =
      wave_.bytes_per_second == 0 ? 40 : static_cast<uint32_t>(uint64_t{sound_.length} * 1000 / wave_.bytes_per_second);
  DoDecodeCallback();
  return decode_type_ & kNotRendered ? uint32_t{MP_OK} : OutputData();
}

uint32_t CZRADecoder::InitDecoder(uint32_t bit_rate) {
  if (nature_.is_pcm) return MP_OK;
  if (nature_.decoder == 0) return MP_E_PARAMETER;
  if (ZR_ADEC_CreateHandle(nature_.decoder, &decoder_) != kAdecOk) return MP_E_NO_MEMORY;
  if (ZR_ADEC_InitDecoder(decoder_, static_cast<int32_t>(bit_rate)) == kAdecOk) return MP_OK;
  ZR_ADEC_DestroyHandle(decoder_);
  decoder_ = nullptr;
  return MP_E_NO_MEMORY;
}

uint32_t CZRADecoder::ADecodeFrame(const uint8_t* data, uint32_t length) {
  constexpr uint32_t kLongestFrame = 4096;
  if (length > kLongestFrame && !nature_.is_packed) return MP_E_DECODE;
  // Emptied before decoding, so that after a failure OutputData finds no pcm and sends nothing
  // old.
  sound_ = {};
  if (nature_.is_pcm) {
    // The sound may be sent again after the caller's buffer is gone, hence the copy.
    if (!copy_.Reserve(length)) return MP_E_NO_MEMORY;
    std::memcpy(copy_.Data(), data, length);
    sound_.pcm = copy_.Data();
    sound_.length = length;
    return MP_OK;
  }
  const _ZR_ADEC_DECODE_INPUT_INFO_STR_ in = {data, length};
  _ZR_ADEC_DECODE_OUTPUT_INFO_STR_ out = {};
  if (const uint32_t result = ZR_ADEC_DecodeOneFrame(decoder_, &in, &out); result != kAdecOk) {
    return result == kAdecMemory ? MP_E_NO_MEMORY : MP_E_DECODE;
  }
  sound_ = {out.pcm, out.length, out.sample_rate, out.channels};
  return MP_OK;
}

// What the codec doesn't tell comes from the stream, or from what the codec is always used with.
_WAVE_INFO_TAG CZRADecoder::DescribeSound() const {
  // The first rate that isn't 0 wins: the codec's only one, what it reported, the record's, and
  // last the usual one.
  uint32_t rate = nature_.only_rate;
  for (const uint32_t told : {sound_.sample_rate, record_.sample_rate, nature_.usual_rate}) {
    if (rate == 0) rate = told;
  }
  const uint32_t bits = nature_.is_pcm ? record_.bits_per_sample : 16;
  uint32_t channels = nature_.is_interleaved && record_.channels == 2 ? 2 : 1;
  if (sound_.channels != 0) channels = sound_.channels;
  _WAVE_INFO_TAG wave = {};
  wave.format_tag = 1;
  wave.channels = static_cast<uint16_t>(channels);
  wave.samples_per_second = rate;
  wave.block_align = static_cast<uint16_t>(bits * channels / 8);
  // 16 bits in 2 channels make a block of 4 bytes; at 8000 samples per second that is 32000 bytes
  // per second.
  wave.bytes_per_second = wave.block_align * rate;
  wave.bits_per_sample = static_cast<uint16_t>(bits);
  wave.length = sound_.length;
  wave.time_stamp = record_.time_stamp;
  return wave;
}

void CZRADecoder::DoDecodeCallback() {
  constexpr uint32_t kSamples = 101;
  // Spares both locks when nobody listens. Asked again under the mutex, since the function may be
  // taken away in between.
  if (!decode_callback_) return;
  DecodeCallbackLock port(port_);
  CMPLock lock(callback_mutex_);
  const MP_DecodeCB function = decode_callback_;
  if (!function) return;
  _MP_FRAME_INFO_ frame = {};
  frame.type = kSamples;
  frame.data_length = sound_.length;
  frame.frame_number = 0xFFFFFFFF;
  frame.time_stamp = record_.time_stamp;
  frame.time_per_frame = record_.frame_interval;
  // For sound, width carries the channels and height the sample rate.
  frame.width = wave_.channels;
  frame.height = wave_.samples_per_second;
  frame.bits_per_sample = wave_.bits_per_sample;
  frame.data = sound_.pcm;
  void* const player = owner_ ? owner_->GetPlayHandle() : nullptr;
  CallbackMark mark(CallbackKind::kDecode, player);
  function(player, &frame, decode_user_, static_cast<int>(channel_));
}

uint32_t CZRADecoder::OutputData() {
  if (!owner_ || !sound_.pcm) return MP_OK;
  const uint32_t result = owner_->DoOutput(static_cast<int>(channel_), sound_.pcm, sound_.length, &wave_);
  return result == MP_E_NO_ROOM ? uint32_t{MP_E_SOUND_PENDING} : result;
}
