/*
 * Decodes MPEG audio with a fixed delay: the first two inputs are only stored, and each later one
 * triggers a single library call on the oldest bytes.
 */
#include <algorithm>

#include "ZR_ADecode/IABaseDecoder.h"

uint32_t ZSDK_CMP2L2Backlog::InitDecoder(int32_t) {
  backlog_.clear();
  inputs_ = 0;
  return Create({});
}

uint32_t ZSDK_CMP2L2Backlog::Decode(Bytes input) {
  constexpr size_t kMost = 16384;
  constexpr int kLate = 2;
  // Nothing that could be decoded is that long.
  if (backlog_.size() + input.size() > kMost) backlog_.clear();
  if (input.size() > kMost) return kAdecMemory;
  backlog_.insert(backlog_.end(), input.begin(), input.end());
  if (inputs_ < kLate) {
    ++inputs_;
    return kAdecWaiting;
  }
  _AUDIO_DECODER_PROCESS_PARAM_STRU record = {};
  const uint32_t result = Call(backlog_, &record);
  // The limit keeps the erase within the backlog whatever the library reports.
  backlog_.erase(backlog_.begin(), backlog_.begin() + std::min<ptrdiff_t>(record.consumed, std::ssize(backlog_)));
  return result == kAudioOk ? kAdecOk : kAdecCodec;
}
