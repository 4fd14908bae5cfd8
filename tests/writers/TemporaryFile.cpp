/*
 * Writes bytes to a new file with a unique name, with a hole if asked, and deletes it with the
 * object.
 */
#include "tests/writers/TemporaryFile.h"

#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <stdexcept>

namespace writers {

TemporaryFile::TemporaryFile(const FileWithHole& file) {
  path_ = std::filesystem::temp_directory_path() / "zelvo_XXXXXX";
  const int out = mkstemp(path_.data());
  const auto write_at = [&](size_t from, size_t size, uint64_t at) {
    return pwrite(out, file.bytes.data() + from, size, static_cast<off_t>(at)) == static_cast<ssize_t>(size);
  };
  // The rest moves back by the hole: of 10 bytes with hole_at 4 and hole 100, the last 6 land at
  // 104.
  const size_t rest = file.bytes.size() - file.hole_at;
  const bool written =
      out >= 0 && write_at(0, file.hole_at, 0) && (rest == 0 || write_at(file.hole_at, rest, file.hole_at + file.hole));
  if (out >= 0) close(out);
  if (!written) throw std::runtime_error("no room for " + path_);
}

TemporaryFile::~TemporaryFile() {
  unlink(path_.c_str());
}

}  // namespace writers
