#pragma once

#include <deque>
#include <functional>

#include "ZelvoFile.h"

// Stands in for file analysis: it finds what the test says. Its thread is the test.
struct FakeAnalysis {
  FILEANA_INFO info = {};
  std::deque<FILEANA_KEYFRAME_NODE> keys;
  FILEOP_CALLBACK callback = nullptr;  // set when an index was asked for
  void* user = nullptr;
  int open_handles = 0;
  std::function<void()> on_release;

  void Notify(const char* text) { callback(this, text, user); }
  void AddKey(uint64_t position, uint32_t time, uint32_t frame, uint32_t reference = 0, uint32_t distance = 0);
};
extern FakeAnalysis* g_analysis;
