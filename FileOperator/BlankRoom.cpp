/*
 * Finds where a recording ends when reserved zeros follow it, and sets the file's size to that
 * point. A binary search over blocks finds a border between data and zeros without reading the
 * whole file, then a scan tells final room from a mere gap. Files that don't end in zeros keep
 * their size.
 */
#include "FileOperator/BlankRoom.h"

#include <algorithm>
#include <vector>

#include "common/MediaTypes.h"

namespace {

uint64_t EndOfData(const zelvo::InputFile& file) {
  constexpr uint64_t kBlock = 64 << 10;
  constexpr int kMostBlanks = 8;  // that lie in the midst of the data and mislead the search
  uint8_t tail[512];
  if (file.Size() < kBlock || !IsBlank(std::span(tail).first(file.ReadAt(file.Size() - sizeof tail, tail)))) {
    return file.Size();
  }
  std::vector<uint8_t> bytes(kBlock);
  const auto read = [&](uint64_t block) { return std::span(bytes).first(file.ReadAt(block * kBlock, bytes)); };
  const auto is_blank = [&](uint64_t block) { return IsBlank(read(block)); };
  const uint64_t blocks = (file.Size() + kBlock - 1) / kBlock;
  uint64_t data = 0;
  for (int i = 0; i < kMostBlanks; ++i) {
    // Halves the range between a block taken for data and one taken for blank: a file of 1 GiB has
    // 16384 blocks and needs 14 reads.
    uint64_t blank = blocks;
    while (blank - data > 1) {
      const uint64_t middle = data + (blank - data) / 2;
      (is_blank(middle) ? blank : data) = middle;
    }
    // 1024 blank blocks in a row, or blanks up to the file's end, count as room. After a shorter
    // gap the search goes on behind it.
    const uint64_t end = std::min(blank + kLongestBlank / kBlock, blocks);
    while (blank < end && is_blank(blank)) ++blank;
    if (blank == end) {
      const auto rest = read(data);
      const auto zeros = std::ranges::find_if(rest.rbegin(), rest.rend(), [](uint8_t byte) { return byte != 0; });
      // Cuts inside the last data block: if it ends in 100 zeros, 65436 of its 65536 bytes remain.
      return data * kBlock + static_cast<uint64_t>(rest.rend() - zeros);
    }
    data = blank;
  }
  return file.Size();
}

}  // namespace

bool OpenRecording(const char* path, uint32_t system_format, zelvo::InputFile* file) {
  if (!file->Open(path)) return false;
  if (!TraitsOfContainer(system_format).read_by_splitter) file->EndAt(EndOfData(*file));
  return true;
}
