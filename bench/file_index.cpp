// Writes recordings as cameras make them, and prints how fast they are described and indexed, beside plain reading.
//   bench_file_index [size in MB]
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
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
    // Appends a filler data unit of H.264: four bytes of start code, type 12, the 0xFF bytes and
    // the closing 0x80. A picture of type 'I' grows by 35006 bytes, another by 12006.
    picture.data.Big(1, 4).Big(12, 1).Fill(0xFF, picture.type == 'I' ? 35000 : 12000).Big(0x80, 1);
  }
  return pictures;
}

ByteString TransportStream(const std::vector<writers::ElementaryFrame>& pictures, uint32_t number) {
  writers::TransportStreamWriter writer({}, {{0x1B, 0xE0, 0x101, {}}});
  // The number arrives by value, so WriteRecording has to advance its own. Time stamps tick at 90
  // kHz: 3600 for each picture is 40 ms, or 25 pictures in a second.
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
  // Goes on in whole rounds of the pictures, so the file may end somewhat above the size. The
  // number runs on across rounds and keeps the time stamps rising.
  for (uint32_t number = 0; written < size;) {
    ByteString part;
    if (write) {
      for (const auto& picture : pictures) part.Add(write(picture, number++, {0, 0}));
    } else {
      part = TransportStream(pictures, number);
      number += uint32_t(pictures.size());
    }
    // A short write leaves written below size, which makes the result false.
    if (std::fwrite(part.data(), 1, part.size(), out) != part.size()) break;
    written += part.size();
  }
  // Closing comes first because it writes out what is still buffered, and that can fail as well.
  return std::fclose(out) == 0 && written >= size;
}

double ReadPlain(const char* path) {
  std::vector<uint8_t> buffer(2 << 20);
  const int file = open(path, O_RDONLY);
  // The buffer and the opening are left out of the time.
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
  // Notifying under the lock keeps Analyze from waking and ending the life of the Walk while it is
  // still in use here.
  std::lock_guard lock(walk.mutex);
  walk.complete = true;
  walk.ended.notify_one();
}

// The times start far above any real run, so that std::min takes the first one.
struct Times {
  double description = 1e9;
  double index = 1e9;
  uint32_t keys = 0;
};

// False for a file that is refused, as transport streams from 4 GiB on are.
bool Analyze(const char* path, Times& best) {
  void* handle = nullptr;
  FILEANA_INFO info{};
  FILEOP_Create(&handle);
  auto start = Clock::now();
  const bool opened = FILEOP_AnalzyeFile(handle, path, &info) == 0;
  best.description = std::min(best.description, Since(start));
  if (opened) {
    Walk walk;
    start = Clock::now();
    FILEOP_RegisterCallBack(handle, 1, Note, &walk);
    // Locked only after registering, so that Note can get the mutex even during that call. The
    // condition also covers a walk that ended before the wait began.
    std::unique_lock lock(walk.mutex);
    walk.ended.wait(lock, [&] { return walk.complete; });
    best.index = std::min(best.index, Since(start));
    FILEOP_GetFileIndex(handle, nullptr, &best.keys);
  }
  FILEOP_Release(handle);
  return opened;
}

// Other programs disturb, so the best of some runs counts.
void Measure(const char* name, const char* path, double megabytes) {
  constexpr int kRuns = 5;
  // This run warms the cache; being slower or equal, it hardly affects the minimum.
  double plain = ReadPlain(path);  // into the page cache
  Times best;
  for (int run = 0; run < kRuns; ++run) {
    plain = std::min(plain, ReadPlain(path));
    // One refusal settles the matter for this kind of file, and no speeds are printed.
    if (Analyze(path, best)) continue;
    std::printf("%-22s refused\n", name);
    return;
  }
  // The percentage compares indexing with plain reading: 0.2 s to read and 0.4 s to index give 50
  // %.
  std::printf("%-22s described in %5.1f ms, indexed at %6.0f MB/s, read at %6.0f MB/s (%3.0f %%), %u key frames\n",
              name, best.description * 1000, megabytes / best.index, megabytes / plain, 100 * plain / best.index,
              best.keys);
}

}  // namespace

int main(int argc, char** argv) {
  const size_t megabytes = argc > 1 ? std::strtoul(argv[1], nullptr, 10) : 1000;
  struct Kind {
    const char* name;
    ByteString header;
    WritePicture write;
  };
  // A null writer makes WriteRecording build a transport stream, a whole round of pictures at a
  // time.
  for (const Kind& kind : {Kind{"own format", OwnHeader(), OwnPicture}, Kind{"program stream", {}, RecorderPicture},
                           Kind{"other program stream", {}, OtherPicture}, Kind{"transport stream", {}, nullptr}}) {
    const writers::TemporaryFile file((ByteString()));
    // Decimal megabytes, to agree with the MB/s that Measure prints.
    if (!WriteRecording(file.Path(), megabytes * 1000000, kind.header, kind.write)) {
      std::fprintf(stderr, "no room for %zu MB\n", megabytes);
      return 1;
    }
    Measure(kind.name, file.Path(), double(megabytes));
  }
}
