#pragma once

#include <algorithm>
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>
#include <stdexcept>
#include <string>
#include <vector>

#include "common/ByteReader.h"
#include "tests/writers/ElementaryStream.h"

// The video of a recording of the private H.264 profile in the own format, as its decoder takes it.
struct PrivateRecording {
  static constexpr size_t kHeaderSize = 20;  // of a picture

  struct Group {
    uint32_t type;
    std::vector<writers::ByteString> pictures;  // each with its header

    writers::ByteString Chain() const {
      writers::ByteString chain;
      for (const writers::ByteString& picture : pictures) chain.Add(picture);
      return chain;
    }
  };

  uint32_t width = 0;
  uint32_t height = 0;
  bool interlaced = false;
  std::vector<Group> groups;

  explicit PrivateRecording(const std::string& path) {
    const writers::ByteString file = writers::ReadFile(path);
    zelvo::ByteReader in(file);
    for (in.Skip(40); in.Left() > 0;) {
      in.Skip(16);
      const uint32_t blocks = in.U32Le() - 0x1000;
      width = in.U16Le();
      height = in.U16Le();
      Group& group = groups.emplace_back(Group{in.U32Le(), {}});
      in.Skip(20);
      for (uint32_t i = 0; i < blocks && in.Ok(); ++i) {
        zelvo::ByteReader header = in;
        header.Skip(8);
        interlaced = header.U32Le() & 0x20;
        header.Skip(4);
        group.pictures.emplace_back().Add(in.Take(kHeaderSize + header.U32Le()));
      }
    }
    if (!in.Ok() || groups.empty()) throw std::runtime_error("no whole recording: " + path);
  }
};

// A recording in tests/data/h264_private/ and what lies beside it.
struct PrivateFixture {
  std::string name;  // below that folder, without a suffix

  static std::vector<PrivateFixture> All() {
    std::vector<PrivateFixture> all;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(kFolder)) {
      if (entry.path().extension() != ".rec") continue;
      all.push_back({entry.path().lexically_relative(kFolder).replace_extension()});
    }
    std::ranges::sort(all, {}, &PrivateFixture::name);
    return all;
  }

  std::string Path(const char* suffix = ".rec") const { return kFolder + name + suffix; }
  // None where there is no such file.
  std::vector<std::string> Hashes(const char* suffix = ".md5") const {
    std::ifstream list(Path(suffix));
    return {std::istream_iterator<std::string>(list), {}};
  }
  // By the number of the group's first picture.
  std::map<size_t, writers::ByteString> Watermarks() const {
    std::map<size_t, writers::ByteString> marks;
    std::ifstream list(Path(".watermarks"));
    std::string hex;
    for (size_t picture; list >> picture >> hex;) {
      for (size_t i = 0; i < hex.size(); i += 2) marks[picture].Big(std::stoul(hex.substr(i, 2), nullptr, 16), 1);
    }
    return marks;
  }

  // As the name of a test.
  friend std::ostream& operator<<(std::ostream& out, const PrivateFixture& fixture) {
    for (const char c : fixture.name) out << (std::isalnum(c) ? c : '_');
    return out;
  }

 private:
  static constexpr char kFolder[] = TEST_DATA_DIR "/h264_private/";
};
