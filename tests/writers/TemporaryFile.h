#pragma once

#include <string>

#include "tests/writers/ByteString.h"

namespace writers {

struct FileWithHole {
  ByteString bytes;
  size_t hole_at;
  uint64_t hole;  // bytes that take no room on the disk
};

// A file that is gone with the object.
class TemporaryFile {
 public:
  explicit TemporaryFile(const ByteString& bytes) : TemporaryFile({bytes, bytes.size(), 0}) {}
  explicit TemporaryFile(const FileWithHole& file);
  ~TemporaryFile();
  TemporaryFile(const TemporaryFile&) = delete;
  TemporaryFile& operator=(const TemporaryFile&) = delete;

  const char* Path() const { return path_.c_str(); }

 private:
  std::string path_;
};

}  // namespace writers
