/*
 * Wraps the FILEOP handles for the tests in two owners, one that analyses a file and one that
 * merges files. Both register themselves as the user pointer of a callback, which sets atomic
 * flags that the waiting test polls. That is why neither may be copied: the callback would go on
 * writing to the first object, and the handle would be released twice.
 */
#pragma once

#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <fstream>
#include <string>
#include <vector>

#include "ZelvoFile.h"
#include "tests/support/WaitFor.h"
#include "tests/writers/TemporaryFile.h"

using writers::TemporaryFile;

struct Key {
  uint64_t number, position, length, time;
  bool operator==(const Key&) const = default;
  friend std::ostream& operator<<(std::ostream& out, const Key& key) {
    return out << key.number << " at " << key.position << " length " << key.length << " time " << key.time;
  }
};

// One analysed file and what its callbacks said.
class Analysis {
 public:
  explicit Analysis(const std::string& path) {
    EXPECT_EQ(FILEOP_Create(&handle_), 0u);
    result_ = FILEOP_AnalzyeFile(handle_, path.c_str(), &info_);
  }
  ~Analysis() { FILEOP_Release(handle_); }
  Analysis(const Analysis&) = delete;
  Analysis& operator=(const Analysis&) = delete;

  uint32_t Result() const { return result_; }
  const FILEANA_INFO& Info() const { return info_; }
  void* Handle() const { return handle_; }

  // Waits for the index, where one is built.
  std::vector<Key> Index() {
    EXPECT_EQ(FILEOP_RegisterCallBack(handle_, 1, Note, this), 0u);
    if (info_.system_format != 5) {
      EXPECT_TRUE(WaitFor([&] { return is_complete_.load(); }));
    }
    FILEANA_KEYFRAME_NODE node{};
    uint32_t count = 0;
    EXPECT_EQ(FILEOP_GetFileIndex(handle_, &node, &count), 0u);
    std::vector<Key> keys;
    // The first node is a local one that the call fills in; those behind it are reached through
    // next. With a count of 0 the empty node is not read.
    const FILEANA_KEYFRAME_NODE* at = &node;
    for (uint32_t i = 0; i < count; ++i, at = at->next) {
      keys.push_back({at->frame_number, at->file_position, at->length, at->time_stamp});
    }
    return keys;
  }
  int Revised() const { return revised_; }

 private:
  static void Note(void* handle, const char* text, void* user) {
    auto& self = *static_cast<Analysis*>(user);
    EXPECT_EQ(handle, self.handle_);
    if (std::string(text) == "Index revise!!") ++self.revised_;
    if (std::string(text) == "Index createdone!!") self.is_complete_ = true;
  }

  void* handle_ = nullptr;
  uint32_t result_ = 0;
  FILEANA_INFO info_{};
  std::atomic<bool> is_complete_ = false;
  std::atomic<int> revised_ = 0;
};

// A handle, and the merge callback that tells when it is done.
class Operator {
 public:
  Operator() {
    FILEOP_Create(&handle_);
    FILEOP_RegisterCallBack(handle_, 2, Note, this);
  }
  ~Operator() { FILEOP_Release(handle_); }
  Operator(const Operator&) = delete;
  Operator& operator=(const Operator&) = delete;
  // Lets an Operator stand where a handle is expected. A temporary one lives until the end of the
  // full expression, so Operator() as an argument keeps its handle through the call and releases
  // it afterwards.
  operator void*() const { return handle_; }

  // Whether the merge told that it is done. One that fails has no progress any more.
  bool Merge(const char* output) {
    // Cleared before the merge starts, since the callback may come before FILEOP_MergeFiles has
    // returned, and an earlier merge leaves it set.
    done_ = false;
    EXPECT_EQ(FILEOP_MergeFiles(handle_, output), 0u);
    while (!done_ && FILEOP_GetProgress(handle_, 2, nullptr) == 0) usleep(100);
    return done_;
  }

 private:
  static void Note(void* handle, const char* text, void* user) {
    auto& self = *static_cast<Operator*>(user);
    EXPECT_EQ(handle, self.handle_);
    EXPECT_STREQ(text, "Merge Files Done!!");
    self.done_ = true;
  }
  void* handle_ = nullptr;
  std::atomic<bool> done_ = false;
};
