#include <algorithm>
#include <cstring>

#include "ZR_ADecode/IABaseDecoder.h"

namespace {
constexpr size_t kLongestFrame = 8191;
constexpr size_t kHeader = 4;  // what tells a frame
}  // namespace

uint32_t CutFrameDecoder::InitDecoder(int32_t) {
  rest_.clear();
  return Create({});
}

uint32_t CutFrameDecoder::Decode(Bytes input) {
  const bool end = input.empty();
  // An input that begins with a frame of its own has nothing to do with the rest of the one before.
  if (!end && rest_.size() >= kHeader && IsNextFrame(input, rest_)) {
    DecodeFrames(rest_, true);
    rest_.clear();
  }
  rest_.insert(rest_.end(), input.begin(), input.end());
  const size_t done = DecodeFrames(rest_, end);
  rest_.erase(rest_.begin(), rest_.begin() + static_cast<ptrdiff_t>(std::min(done, rest_.size())));
  if (rest_.size() > kLongestFrame) rest_.clear();
  return HasSound() ? kAdecOk : kAdecCodec;
}

// --- AAC

namespace {

constexpr size_t kAdtsHeader = 7;
constexpr size_t kGuard = 8;  // bytes that the MPEG audio decoder reads behind a frame

// The length of the frame that begins there; 0: none does.
size_t AdtsFrameLength(std::span<const uint8_t> data) {
  if (data.size() < kAdtsHeader || data[0] != 0xFF || (data[1] & 0xF6) != 0xF0) return 0;
  if ((data[2] >> 2 & 15) > 11) return 0;  // sampling frequency
  const size_t length = size_t{data[3] & 3u} << 11 | size_t{data[4]} << 3 | data[5] >> 5;
  return length >= kAdtsHeader ? length : 0;
}

}  // namespace

uint32_t ZSDK_CAACDecoder::InitDecoder(int32_t bit_rate) {
  is_adif_ = false;
  return CutFrameDecoder::InitDecoder(bit_rate);
}

bool ZSDK_CAACDecoder::IsNextFrame(Bytes data, Bytes before) const {
  return AdtsFrameLength(data) > 0 && std::equal(before.begin(), before.begin() + 3, data.begin());
}

size_t ZSDK_CAACDecoder::DecodeFrames(Bytes data, bool final) {
  size_t at = 0;
  while (at < data.size()) {
    size_t length = AdtsFrameLength(data.subspan(at));
    const bool has_header = length > 0;
    if (!has_header) {
      const bool may_begin = data.size() - at < kAdtsHeader && data[at] == 0xFF;
      if (may_begin && !final) break;
      // Only the first frame of an ADIF stream begins with a header, and none tells its length.
      if (!is_adif_ && at == 0) is_adif_ = data.size() >= 4 && std::memcmp(data.data(), "ADIF", 4) == 0;
      if (!is_adif_) {
        ++at;
        continue;
      }
      length = data.size() - at;
    } else if (length > data.size() - at) {
      if (!final) break;
      length = data.size() - at;
    }
    Bytes frame = data.subspan(at, length);
    while (!frame.empty()) {
      _AUDIO_DECODER_PROCESS_PARAM_STRU record = {};
      if (Call(frame, &record) != kAudioOk || record.consumed == 0) break;
      frame = frame.subspan(std::min<size_t>(record.consumed, frame.size()));
    }
    at += length;
  }
  return at;
}

// --- MPEG audio

namespace {

bool IsLayer3(std::span<const uint8_t> frame) {
  return (frame[1] >> 1 & 3) == 1;
}

}  // namespace

bool ZSDK_CMP2L2Decoder::IsNextFrame(Bytes data, Bytes before) const {
  constexpr uint8_t kSampleRate = 0x0C;
  // Of layer III whole frames wait too, for the one behind them.
  return data.size() >= kHeader && !IsLayer3(before) && data[0] == 0xFF && before[0] == 0xFF &&
         (data[1] & 0xE0) == 0xE0 && data[1] == before[1] && (data[2] & kSampleRate) == (before[2] & kSampleRate) &&
         (data[2] >> 4) != 15;
}

size_t ZSDK_CMP2L2Decoder::DecodeFrames(Bytes data, bool final) {
  // The decoder reads a few bytes behind a frame. Zeros will do, so that the last frame needn't wait, but not for layer
  // III: there the next frame says how much of this one it uses.
  padded_.assign(data.begin(), data.end());
  padded_.resize(data.size() + kGuard);
  size_t at = 0;
  while (at + kHeader <= data.size()) {
    const bool wait = !final && IsLayer3(data.subspan(at));
    _AUDIO_DECODER_PROCESS_PARAM_STRU record = {};
    const uint32_t result = Call(Bytes(padded_).subspan(at, data.size() - at + (wait ? 0 : kGuard)), &record);
    at += record.consumed;
    if (result == kAudioShortInput || record.consumed == 0) break;
  }
  return final ? data.size() : std::min(at, data.size());
}
