#pragma once

#include <cstdint>
#include <cstring>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "common/CpuFeatures.h"

// How kernels are compared with their portable forms, and timed beside them.
//
// Each family of a codec's kernels lists its kernels as cases in a header of its own (<family>_cases.h). A case makes
// up the data of one call; the test makes the call with the forms of different features and compares everything it may
// have written, the measurement in bench/ repeats it.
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

template <class Table>
struct CallOf {
  std::function<void(const Table&)> run;
  std::function<std::vector<uint8_t>()> written;
};

template <class Table>
struct CaseOf {
  std::string name;
  std::function<CallOf<Table>(Random&)> prepare;
};

struct FeatureSet {
  const char* name;
  unsigned features;
};

// The generations of processors, as far as this one has their features; the portable one first.
inline std::vector<FeatureSet> feature_sets() {
  constexpr FeatureSet kAdditions[] = {{"portable", 0},
                                       {"mmx", kCpuMmx},
                                       {"sse", kCpuSse},
                                       {"sse2", kCpuSse2},
                                       {"ssse3", kCpuSse3 | kCpuSsse3},
                                       {"sse4", kCpuSse41 | kCpuSse42},
                                       {"avx2", kCpuAvx | kCpuAvx2}};
  std::vector<FeatureSet> sets;
  unsigned features = 0;
  for (const FeatureSet& addition : kAdditions) {
    features |= addition.features;
    if ((features & CpuFeatures()) == features) sets.push_back({addition.name, features});
  }
  return sets;
}

// Calls visit(set, table) with the processor narrowed to each feature set that has a table of its own. make_table()
// gives a codec's table for the processor as it then appears.
template <class MakeTable, class Visit>
void for_each_table(MakeTable make_table, Visit visit) {
  std::optional<decltype(make_table())> before;
  for (const FeatureSet& set : feature_sets()) {
    const NarrowedCpu cpu(set.features);
    const auto table = make_table();
    if (!before || std::memcmp(&*before, &table, sizeof table) != 0) visit(set, table);
    before = table;
  }
}

// The first difference from the portable form in so many calls of each case and feature set, or nothing.
template <class Table, class MakeTable>
std::string difference(const std::vector<CaseOf<Table>>& cases, MakeTable make_table, unsigned calls = 400) {
  std::vector<size_t> expected;
  std::string found;
  for_each_table(make_table, [&](const FeatureSet& set, const Table& table) {
    size_t number = 0;
    for (const CaseOf<Table>& kernel : cases) {
      for (unsigned seed = 0; seed < calls; ++seed) {
        Random random(seed);
        const CallOf<Table> call = kernel.prepare(random);
        call.run(table);
        const std::vector<uint8_t> written = call.written();
        const size_t hash =
            std::hash<std::string_view>()({reinterpret_cast<const char*>(written.data()), written.size()});
        if (set.features == 0) {
          expected.push_back(hash);
        } else if (hash != expected[number++] && found.empty()) {
          found = kernel.name + ", " + set.name + ", seed " + std::to_string(seed);
        }
      }
    }
  });
  return found;
}

}  // namespace kernel_check
