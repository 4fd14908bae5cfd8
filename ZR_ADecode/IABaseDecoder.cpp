/*
 * Runs the codec libraries for all adapters. InitDecoder of an adapter fills in the parameters and
 * has Create set up the instance. DecodeOneFrame then calls the adapter's Decode, which reaches
 * the library through Call, and each Call appends its sound to pcm_. An error returns before the
 * output is filled in, so sound gathered earlier in that call isn't handed out.
 */
#include "ZR_ADecode/IABaseDecoder.h"

#include <algorithm>

uint32_t ZSDK_IABaseDecoder::DecodeOneFrame(const _ZR_ADEC_DECODE_INPUT_INFO_STR_* in,
                                            _ZR_ADEC_DECODE_OUTPUT_INFO_STR_* out) {
  constexpr uint32_t kLongestInput = 1 << 20;
  // Even an empty input needs a data pointer.
  if (!in || !out || !in->data || in->length > kLongestInput) return kAdecParameter;
  if (!has_decoder_) return kAdecCodec;
  pcm_length_ = 0;
  if (const uint32_t result = Decode({in->data, in->length}); result != kAdecOk) return result;
  out->pcm = pcm_.data();
  out->length = static_cast<uint32_t>(pcm_length_);
  if (sample_rate_ != 0) out->sample_rate = sample_rate_;
  if (channels_ != 0) out->channels = channels_;
  return kAdecOk;
}

uint32_t ZSDK_IABaseDecoder::Create(const _AUDIO_DECODER_CREATE_PARAM_STRU& create) {
  Destroy();
  _AUDIO_DECODER_MEM_TAB_STRU table = {};
  if (library_.get_memory_size(&create, &table) != kAudioOk) return kAdecCodec;
  if (table.size > 0) {
    memory_.reset(ZR_Aligned_Calloc(table.size, table.alignment));
    if (!memory_) return kAdecMemory;
    table.memory = memory_.get();
  }
  // G.711 has no state, and so no handle.
  has_decoder_ = library_.create(&create, &table, &decoder_) == kAudioOk;
  return has_decoder_ ? kAdecOk : kAdecCodec;
}

void ZSDK_IABaseDecoder::Destroy() {
  // The library must let go of its instance while the memory block still exists, so the block is
  // freed last.
  if (has_decoder_ && library_.destroy) library_.destroy(decoder_);
  has_decoder_ = false;
  decoder_ = nullptr;
  memory_.reset();
}

uint32_t ZSDK_IABaseDecoder::Call(Bytes input, _AUDIO_DECODER_PROCESS_PARAM_STRU* record) {
  constexpr size_t kLongestOutput = 8192;  // of one call
  // Makes room for one full output behind the sound so far: with 9000 bytes held, 17192 are needed
  // and the buffer grows to 25384. Growing may move it, so the output pointer is taken afterwards.
  if (pcm_.size() < pcm_length_ + kLongestOutput) pcm_.resize(pcm_length_ + 2 * kLongestOutput);
  record->input = input.data();
  record->input_length = static_cast<uint32_t>(input.size());
  record->output = pcm_.data() + pcm_length_;
  const uint32_t result = library_.decode(decoder_, record);
  if (result == kAudioOk) {
    pcm_length_ += std::min<size_t>(record->output_length, kLongestOutput);
    sample_rate_ = record->sample_rate;
    channels_ = record->channels;
  }
  return result;
}

uint32_t WholeFrameDecoder::Decode(Bytes input) {
  // At two bytes of sound for each byte of G.711, 4096 bytes just fill the 8192 that Call
  // provides.
  constexpr size_t kLongestCall = 4096;  // G.711 decodes all it gets
  // Runs once even for an empty input, which leaves the verdict to the library.
  do {
    _AUDIO_DECODER_PROCESS_PARAM_STRU record = {};
    Prepare(&record);
    if (Call(input.first(std::min(input.size(), kLongestCall)), &record) != kAudioOk) return kAdecCodec;
    Decoded();
    // Without progress the loop would never end.
    if (record.consumed == 0) return kAdecCodec;
    input = input.subspan(std::min<size_t>(record.consumed, input.size()));
  } while (!input.empty());
  return kAdecOk;
}

uint32_t ZSDK_CG711Decoder::InitDecoder(int32_t) {
  _AUDIO_DECODER_CREATE_PARAM_STRU create = {};
  create.rate = 64000;
  return Create(create);
}

uint32_t ZSDK_CG722Decoder::InitDecoder(int32_t) {
  _AUDIO_DECODER_CREATE_PARAM_STRU create = {};
  create.rate = 16000;
  return Create(create);
}

uint32_t ZSDK_CG726Decoder::InitDecoder(int32_t bit_rate) {
  _AUDIO_DECODER_CREATE_PARAM_STRU create = {};
  create.rate = codec_ == kAdecG726_16 || bit_rate == 0 ? 16000 : static_cast<uint32_t>(bit_rate);
  // Goes out with each frame until one decodes, when Decoded clears it.
  reset_ = 1;
  return Create(create);
}
