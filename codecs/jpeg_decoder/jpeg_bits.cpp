/*
 * Handles what the reader's fast path can't: stuffed bytes, markers, the end of the data and
 * restarts.
 */
#include "codecs/jpeg_decoder/jpeg_bits.h"

int JPGDEC_search_marker(const uint8_t** at, const uint8_t* end) {
  for (const uint8_t* p = *at; end - p >= 2; ++p) {
    // Passes over stuffed zeros and fill bytes: in FF FF D9 the first pair is skipped and the
    // second gives D9.
    if (p[0] != 0xFF || p[1] < 0xC0 || p[1] == 0xFF) continue;
    *at = p + 2;
    return p[1];
  }
  *at = end;
  return -1;
}

JPGDEC_BITSTREAM JPGDEC_BITSTREAM::FilledByBytes(JPGDEC_BITSTREAM bs) {
  for (; bs.count_ < 56; bs.count_ += 8) {
    const ptrdiff_t left = bs.end_ - bs.at_;
    const bool stuffed = left >= 2 && bs.at_[0] == 0xFF && bs.at_[1] == 0;
    if (stuffed || (left >= 1 && bs.at_[0] != 0xFF)) {
      bs.window_ |= uint64_t{bs.at_[0]} << (56 - bs.count_);
      bs.at_ += stuffed ? 2 : 1;
    } else {
      // at_ stays in front of the marker, where Restart starts its search.
      bs.at_marker_ = left >= 2;
      bs.zeros_ += 8;
    }
  }
  if (bs.at_ > bs.plain_) {
    const void* next = std::memchr(bs.at_, 0xFF, static_cast<size_t>(bs.end_ - bs.at_));
    bs.plain_ = next ? static_cast<const uint8_t*>(next) : bs.end_;
  }
  return bs;
}

bool JPGDEC_BITSTREAM::Restart() {
  // Made-up bits come last, so none has been consumed while zeros_ is at most count_.
  const bool whole = zeros_ <= count_;
  const uint8_t* behind = at_;
  const int marker = JPGDEC_search_marker(&behind, end_);
  *this = {behind, end_};
  return whole && marker >= 0xD0 && marker <= 0xD7;
}
