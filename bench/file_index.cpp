// Writes recordings as cameras make them, and prints how fast they are described and indexed, beside plain reading.
//   bench_file_index [size in MB]
#include <fcntl.h>
#include <unistd.h>

#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <mutex>

#include "ZelvoFile.h"
#include "tests/file_operator/Recordings.h"
#include "tests/writers/TemporaryFile.h"

namespace {

using Clock = std::chrono::steady_clock;

double Since(Clock::time_point start) {
  return std::chrono::duration<double>(Clock::now() - start).count();
}

// Pictures of the usual sizes: filler data make small ones larger.
std::vector<writers::ElementaryFrame> Pictures() {
  auto pictures = writers::ReadElementaryStream(kData + "demux/h264.264");
  for (auto& picture : pictures) {
    picture.data.Big(1, 4).Big(12, 1).Fill(0xFF, picture.type == 'I' ? 35000 : 12000).Big(0x80, 1);
  }
  return pictures;
}

ByteString TransportStream(const std::vector<writers::ElementaryFrame>& pictures, uint32_t number) {
  writers::TransportStreamWriter writer({}, {{0x1B, 0xE0, 0x101, {}}});
  for (const auto& picture : pictures) {
    writer.Pes(0x101, writers::WritePes(0xE0, picture.data, {.pts = 3600 * uint64_t{number++}}));
  }
  return writer.Bytes();
}

// False when the disk is full.
bool WriteRecording(const char* path, size_t size, const ByteString& header, WritePicture write) {
  std::FILE* out = std::fopen(path, "wb");
  if (!out) return false;
  const auto pictures = Pictures();
  size_t written = std::fwrite(header.data(), 1, header.size(), out);
  for (uint32_t number = 0; written < size;) {
    ByteString part;
    if (write) {
      for (const auto& picture : pictures) part.Add(write(picture, number++, {0, 0}));
    } else {
      part = TransportStream(pictures, number);
      number += uint32_t(pictures.size());
    }
    if (std::fwrite(part.data(), 1, part.size(), out) != part.size()) break;
    written += part.size();
  }
  return std::fclose(out) == 0 && written >= size;
}

double ReadPlain(const char* path) {
  std::vector<uint8_t> buffer(2 << 20);
  const int file = open(path, O_RDONLY);
  const auto start = Clock::now();
  while (read(file, buffer.data(), buffer.size()) > 0) {
  }
  close(file);
  return Since(start);
}

struct Walk {
  std::mutex mutex;
  std::condition_variable ended;
  bool complete = false;
};

void Note(void*, const char* text, void* user) {
  auto& walk = *static_cast<Walk*>(user);
  if (std::string(text) != "Index createdone!!") return;
  std::lock_guard lock(walk.mutex);
  walk.complete = true;
  walk.ended.notify_one();
}

void Measure(const char* name, const char* path, double megabytes) {
  ReadPlain(path);  // into the page cache
  const double plain = ReadPlain(path);
  void* handle = nullptr;
  FILEANA_INFO info{};
  FILEOP_Create(&handle);
  auto start = Clock::now();
  const unsigned result = FILEOP_AnalzyeFile(handle, path, &info);
  const double description = Since(start);
  Walk walk;
  start = Clock::now();
  if (result == 0 && FILEOP_RegisterCallBack(handle, 1, Note, &walk) == 0) {
    std::unique_lock lock(walk.mutex);
    walk.ended.wait(lock, [&] { return walk.complete; });
  }
  const double index = Since(start);
  uint32_t keys = 0;
  FILEOP_GetFileIndex(handle, nullptr, &keys);
  std::printf("%-22s described in %5.1f ms, indexed at %6.0f MB/s, read at %6.0f MB/s (%3.0f %%), %u key frames\n",
              name, description * 1000, megabytes / index, megabytes / plain, 100 * plain / index, keys);
  FILEOP_Release(handle);
}

}  // namespace

int main(int argc, char** argv) {
  const size_t megabytes = argc > 1 ? std::strtoul(argv[1], nullptr, 10) : 1000;
  struct Kind {
    const char* name;
    ByteString header;
    WritePicture write;
  };
  for (const Kind& kind : {Kind{"own format", OwnHeader(), OwnPicture}, Kind{"program stream", {}, RecorderPicture},
                           Kind{"other program stream", {}, OtherPicture}, Kind{"transport stream", {}, nullptr}}) {
    const writers::TemporaryFile file((ByteString()));
    if (!WriteRecording(file.Path(), megabytes * 1000000, kind.header, kind.write)) {
      std::fprintf(stderr, "no room for %zu MB\n", megabytes);
      return 1;
    }
    Measure(kind.name, file.Path(), double(megabytes));
  }
}
