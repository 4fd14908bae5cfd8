#pragma once

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <string_view>

#include "tests/support/kernel_check.h"

// A file in kernels/ defines one of these for its codec, and bench_kernels then knows it.
struct KernelBench {
  KernelBench(const char* codec, void (*print)(std::string_view wanted));
};

template <class Table>
double Nanoseconds(const kernel_check::CallOf<Table>& call, const Table& table) {
  using Clock = std::chrono::steady_clock;
  constexpr int kCalls = 2000;
  double best = 1e9;
  for (int round = 0; round < 20; ++round) {
    const auto start = Clock::now();
    for (int i = 0; i < kCalls; ++i) call.run(table);
    best = std::min(best, std::chrono::duration<double, std::nano>(Clock::now() - start).count() / kCalls);
  }
  return best;
}

// A line for each case whose name contains what is wanted, a column for each table.
template <class Table, class MakeTable>
void PrintKernels(std::initializer_list<std::vector<kernel_check::CaseOf<Table>>> families, MakeTable make_table,
                  std::string_view wanted) {
  using namespace kernel_check;
  std::printf("%-44s", "");
  for_each_table(make_table, [](const FeatureSet& set, const Table&) { std::printf("%9s", set.name); });
  std::printf("\n");
  for (const auto& cases : families) {
    for (const CaseOf<Table>& kernel : cases) {
      if (kernel.name.find(wanted) == std::string::npos) continue;
      std::printf("%-44s", kernel.name.c_str());
      for_each_table(make_table, [&](const FeatureSet&, const Table& table) {
        Random random(1);
        std::printf("%9.1f", Nanoseconds(kernel.prepare(random), table));
      });
      std::printf("\n");
    }
  }
}
