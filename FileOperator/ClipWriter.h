#pragma once

#include <atomic>
#include <cstdio>

#include "FileOperator/FrameRebase.h"
#include "FileOperator/IFileOpSource.h"

// A file that is to be copied, whole or in part.
struct FILE_NODE {
  std::string path;
  uint64_t end = UINT64_MAX;  // as all times here, in ms since the first key frame
  uint64_t position = 0;      // in the file, of the key frame to begin with
  uint64_t time = 0;          // of that one
};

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

  // Up to the picture that is shown behind the part's end. rebase: for files that are joined, else null.
  uint32_t Copy(IFileOpSource& source, const FILE_NODE& part, FrameRebase* rebase);
  uint64_t Written() const { return written_; }

 private:
  void Write(std::span<const uint8_t> data);

  std::FILE* file_ = nullptr;
  bool has_failed_ = false;
  std::atomic<uint64_t> written_ = 0;
};
