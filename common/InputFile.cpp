/*
 * Opens regular files and reads them by absolute position, so that no file offset is shared
 * between calls.
 */
#include "common/InputFile.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

namespace zelvo {

bool InputFile::Open(const char* path) {
  Close();
  // Without O_NONBLOCK a pipe would block here already.
  descriptor_ = open(path, O_RDONLY | O_CLOEXEC | O_NONBLOCK);
  struct stat status;
  // Asks about the descriptor and not the path, so the answer is about the very file that was
  // opened.
  if (descriptor_ < 0 || fstat(descriptor_, &status) != 0 || !S_ISREG(status.st_mode)) {
    Close();
    return false;
  }
  size_ = static_cast<uint64_t>(status.st_size);
  return true;
}

void InputFile::Close() {
  if (descriptor_ >= 0) close(descriptor_);
  descriptor_ = -1;
  size_ = 0;
}

size_t InputFile::ReadAt(uint64_t position, std::span<uint8_t> out) const {
  size_t done = 0;
  // One pread may bring less than was asked for, hence the loop. Abandoning takes effect between
  // two calls, not within one.
  while (done < out.size() && position + done <= INT64_MAX && !is_abandoned_) {
    ssize_t read = pread(descriptor_, out.data() + done, out.size() - done, static_cast<off_t>(position + done));
    if (read < 0 && errno == EINTR) continue;
    if (read <= 0) break;
    done += static_cast<size_t>(read);
  }
  return done;
}

}  // namespace zelvo
