/*
 * Cuts a raw stream into its frames by the sizes in the text list beside it, once the whole stream
 * is in memory.
 */
#include "tests/writers/ElementaryStream.h"

#include <fstream>
#include <iterator>
#include <sstream>
#include <stdexcept>

namespace writers {

ByteString ReadFile(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  if (!file) throw std::runtime_error("no file " + path);
  return ByteString(std::istreambuf_iterator<char>(file), std::istreambuf_iterator<char>());
}

std::vector<ElementaryFrame> ReadElementaryStream(const std::string& path) {
  ByteString bytes = ReadFile(path);
  std::ifstream list(path + ".txt");
  std::vector<ElementaryFrame> frames;
  size_t at = 0;
  for (std::string line; std::getline(list, line);) {
    std::istringstream fields(line);
    size_t size = 0;
    char type = 0;
    uint32_t place = 0;
    fields >> size >> type;
    // A line without a third field means display in file order, so the index of the frame becomes
    // its place.
    if (!(fields >> place)) place = static_cast<uint32_t>(frames.size());
    // at stays within the file, so the subtraction cannot wrap below zero.
    if (size > bytes.size() - at) throw std::runtime_error("the list of " + path + " is of another file");
    frames.push_back(
        {ByteString(bytes.begin() + static_cast<ptrdiff_t>(at), bytes.begin() + static_cast<ptrdiff_t>(at + size)),
         type, place});
    at += size;
  }
  return frames;
}

}  // namespace writers
