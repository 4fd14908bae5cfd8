#pragma once

#include <algorithm>

#include "codecs/hevc/hevc_kernels.h"
#include "tests/support/kernel_check.h"

namespace hevc_check {

using kernel_check::Random;
using Call = kernel_check::CallOf<HevcKernels>;
using Case = kernel_check::CaseOf<HevcKernels>;
using Cases = std::vector<Case>;

// The kernels of a depth for the processor as it then appears.
inline auto table_of(int depth) {
  return [depth] { return hevc_kernels_for(depth, HEVCDEC_get_cpu_feature()); };
}

inline std::string sized(const std::string& name, int size) {
  return name + " " + std::to_string(size);
}

struct Margin {
  int left = 0, above = 0, right = 0, below = 0;
};
inline constexpr Margin kGuard = {3, 1, 17, 1};

// A block of samples and its margin, in a heap block that starts with the first of them and ends with the last, so that
// the address sanitizer sees any access beyond. Samples have any value, or are only black and white.
class Plane {
 public:
  Plane(Random& random, int depth, int width, int height, Margin margin = kGuard)
      : size_(depth > 8 ? 2 : 1), white_((1 << depth) - 1) {
    const int columns = margin.left + width + margin.right, rows = margin.above + height + margin.below;
    stride = (columns + random.in(0, 9)) * size_;
    start_ = margin.above * stride + margin.left * size_;
    bytes.resize(static_cast<size_t>((rows - 1) * stride + columns * size_));
    random.samples(bytes.data(), bytes.size());
    for (size_t i = 1; size_ == 2 && i < bytes.size(); i += 2) {
      // Black and white bytes become black and white words.
      if (bytes[i - 1] == 0 || bytes[i - 1] == 255) bytes[i] = bytes[i - 1];
      bytes[i] &= static_cast<uint8_t>(white_ >> 8);
    }
  }

  uint8_t* at(int x = 0, int y = 0) { return bytes.data() + (start_ + y * stride + x * size_); }
  int get(int x, int y) { return size_ == 2 ? *reinterpret_cast<uint16_t*>(at(x, y)) : *at(x, y); }
  void set(int x, int y, int value) {
    value = std::clamp(value, 0, white_);
    if (size_ == 2) {
      *reinterpret_cast<uint16_t*>(at(x, y)) = static_cast<uint16_t>(value);
    } else {
      *at(x, y) = static_cast<uint8_t>(value);
    }
  }
  // Sets the samples from (first, first) up to (width, height) to value(x, y).
  template <class Value>
  void paint(int width, int height, Value value, int first = 0) {
    for (int y = first; y < height; ++y) {
      for (int x = first; x < width; ++x) set(x, y, value(x, y));
    }
  }

  std::vector<uint8_t> bytes;
  ptrdiff_t stride;

 private:
  int size_, white_;
  ptrdiff_t start_;
};

template <class... Arguments>
std::shared_ptr<Plane> make_plane(Random& random, Arguments... arguments) {
  return std::make_shared<Plane>(random, arguments...);
}

template <class Run>
Call call_on(std::shared_ptr<Plane> target, Run run) {
  return {run, [target] { return target->bytes; }};
}

}  // namespace hevc_check
