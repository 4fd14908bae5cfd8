#pragma once

#include <algorithm>
#include <atomic>
#include <bitset>
#include <cstdint>
#include <span>

// A few bytes can claim a huge picture, have all of it decoded, and fail at its end, again and again. So work that gave
// no picture has to be paid for with bytes of the stream before more is done. The price is far below what any camera
// spends on a key frame, and a frame that brings it is always decoded.
class FailureDebt {
 public:
  // For a new codec instance.
  void Begin(uint64_t samples) {
    price_ = PriceOf(samples);
    pictures_ = 0;
  }
  // False: the frame, of so many samples, is not to be decoded.
  bool Pay(std::span<const uint8_t> frame, uint64_t samples) {
    if (debt_ <= 0) return true;
    const int64_t paid = CountNew(frame);
    debt_ -= std::min<int64_t>(debt_, paid);
    return debt_ <= kCredit || paid >= PriceOf(samples);
  }
  // Whether the frame's outcome should be known before further threads spend memory on those behind it.
  bool IsSuspect(uint32_t length) const {
    return (pictures_ == 0 && price_ > kLargePrice) || (pictures_ < kProof && length < price_);
  }

  // These two on any thread.
  void Failed() { debt_ += price_; }
  void GavePicture() { ++pictures_; }

 private:
  static constexpr uint64_t kSamplesPerByte = 16384;
  static constexpr int64_t kCredit = 2048;  // bytes: 16 failures at 1080p
  static constexpr uint64_t kProof = 4;     // pictures: one for each thread
  static constexpr int kPlaceBits = 16;
  // Up to 4K the memory is worth a quick start.
  static constexpr int64_t kLargePrice = 4096 * 2304 / kSamplesPerByte;

  static int64_t PriceOf(uint64_t samples) { return static_cast<int64_t>(samples / kSamplesPerByte); }
  // Containers can name the same bytes for any number of frames, whole or shifted, and these pay only once.
  int64_t CountNew(std::span<const uint8_t> frame);

  std::atomic<int64_t> price_ = 0;
  std::atomic<int64_t> debt_ = 0;
  std::atomic<uint64_t> pictures_ = 0;
  std::bitset<1 << kPlaceBits> known_;  // by hashes of what was paid
};
