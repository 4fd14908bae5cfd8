#pragma once

#include <atomic>
#include <cstdio>

#include "FileOperator/FrameRebase.h"
#include "FileOperator/IFileOpSource.h"

// Writes parts of analysed files one behind the other. Whatever goes wrong, a full disk above all, shows in Close at
// the latest.
class ClipWriter {
 public:
  ClipWriter() = default;
  ~ClipWriter() { Close(); }
  ClipWriter(const ClipWriter&) = delete;
  ClipWriter& operator=(const ClipWriter&) = delete;

  bool Open(const char* path);
  uint32_t Close();

  // From a key frame's position up to the picture that is shown behind the end, in ms since the first key frame.
  // rebase: for files that are joined, else null.
  uint32_t Copy(IFileOpSource& source, uint64_t position, uint64_t end, FrameRebase* rebase);
  uint64_t Written() const { return written_; }

 private:
  void Write(const PACKET_INFO_EX& packet);

  std::FILE* file_ = nullptr;
  bool has_failed_ = false;
  std::atomic<uint64_t> written_ = 0;
};
