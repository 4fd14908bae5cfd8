#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "codecs/avc/avc_kernels.h"

// How kernels are compared with their portable forms, and timed beside them.
//
// Each family lists its kernels as cases in a header of its own (<family>_cases.h). A case makes up the data of one
// call; the test makes the call with the forms of different features and compares everything it may have written, the
// measurement in bench/ repeats it.
namespace kernel_check {

class Random {
 public:
  explicit Random(unsigned seed) : state_(seed * 2654435769u + 1) {}
  int in(int low, int high) { return low + static_cast<int>(next() % static_cast<uint32_t>(high - low + 1)); }

  // Samples: of any value, or only black and white, where filters and sums reach their limits.
  void samples(uint8_t* out, size_t count) {
    const bool extreme = in(0, 1);
    for (size_t i = 0; i < count; ++i) {
      const uint32_t value = next();
      out[i] = static_cast<uint8_t>(extreme ? -(value & 1) : value);
    }
  }

 private:
  uint32_t next() {  // the upper half of a linear congruential generator
    state_ = state_ * 6364136223846793005u + 1442695040888963407u;
    return static_cast<uint32_t>(state_ >> 33);
  }
  uint64_t state_;
};

// A block to write to at an odd place of a larger buffer, all of which is compared.
struct Target {
  std::vector<uint8_t> buffer;
  size_t start;
  int stride;

  Target(Random& random, int width, int height) : start(32 + random.in(0, 31)), stride(width + random.in(0, 40)) {
    buffer.resize(start + static_cast<size_t>(stride) * height + 64);
    random.samples(buffer.data(), buffer.size());
  }
  uint8_t* at() { return buffer.data() + start; }
};

// A window of samples in a heap block that ends with the window's last sample and starts with its first, so that the
// address sanitizer sees any read beyond it. The block at() lies left columns and above rows inside.
struct Source {
  std::unique_ptr<uint8_t[]> block;
  size_t start;
  int stride;

  Source(Random& random, int width, int height, int left = 0, int above = 0, int fixed_stride = 0)
      : stride(fixed_stride ? fixed_stride : width + random.in(0, 40)) {
    const size_t size = static_cast<size_t>(stride) * (height - 1) + width;
    block.reset(new uint8_t[size]);
    random.samples(block.get(), size);
    start = static_cast<size_t>(stride) * above + left;
  }
  const uint8_t* at() const { return block.get() + start; }
};

struct Call {
  std::function<void(const AvcKernels&)> run;  // through the table of the process
  std::function<std::vector<uint8_t>()> written;
};

struct Case {
  std::string name;
  std::function<Call(Random&)> prepare;
};

// Feature sets worth a table of their own, as far as this processor has them; the portable one first.
inline std::vector<unsigned> feature_sets() {
  std::vector<unsigned> sets;
  for (unsigned features : {0u, 1u, 3u, 7u, 23u}) {
    if ((features & H264_cpu_id()) == features) sets.push_back(features);
  }
  return sets;
}

// The first difference from the portable form in so many calls of each case and feature set, or nothing.
inline std::string difference(const std::vector<Case>& cases, unsigned calls = 400) {
  std::vector<size_t> expected;
  std::string found;
  for (unsigned features : feature_sets()) {
    avc_use_features(features);
    auto portable = expected.begin();
    for (const Case& kernel : cases) {
      for (unsigned seed = 0; seed < calls; ++seed) {
        Random random(seed);
        const Call call = kernel.prepare(random);
        call.run(AVCDEC_simd_funcs);
        const std::vector<uint8_t> written = call.written();
        const size_t hash =
            std::hash<std::string_view>()({reinterpret_cast<const char*>(written.data()), written.size()});
        if (features == 0) {
          expected.push_back(hash);
        } else if (hash != *portable++ && found.empty()) {
          found = kernel.name + ", features " + std::to_string(features) + ", seed " + std::to_string(seed);
        }
      }
    }
  }
  avc_use_features(~0u);
  return found;
}

}  // namespace kernel_check
