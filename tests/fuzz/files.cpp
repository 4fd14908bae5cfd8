// A file is inspected, indexed, read by packets or by the splitters of MP4 and AVI, cut, and merged with itself.

#include <sys/mman.h>
#include <unistd.h>

#include <atomic>
#include <string>

#include "FileOperator/AnalyzeFile.h"
#include "ZelvoFile.h"
#include "tests/fuzz/Options.h"
#include "tests/fuzz/Stage.h"

namespace fuzz {
namespace {

constexpr int kMostFrames = 200;

Reached g_recognised{"files recognised"};
Reached g_keys{"key frames indexed"};
Reached g_packets{"packets"};
Reached g_mp4_frames{"video frames of MP4"};
Reached g_avi_frames{"video frames of AVI"};
Reached g_clips{"clips"};
Reached g_merges{"merges"};

// A file in memory that has a path, for interfaces that open files by name. Each Fill replaces the
// whole content.
class MemoryFile {
 public:
  void Fill(Bytes bytes) const {
    // Cutting to 0 first keeps the tail of a longer earlier input from staying behind a shorter
    // one.
    Require(ftruncate(file_, 0) == 0 && pwrite(file_, bytes.data(), bytes.size(), 0) == std::ssize(bytes),
            "the file can be written");
  }
  const char* Path() const { return path_.c_str(); }

 private:
  const int file_ = memfd_create("fuzz", 0);
  // Built from file_, which must stay declared before it because members are initialised in that
  // order.
  const std::string path_ = "/proc/self/fd/" + std::to_string(file_);
};
const MemoryFile g_file, g_output;

void Inspect(Bytes input) {
  static std::vector<uint8_t> work(1 << 20);
  const std::vector<uint8_t> sample = Copy(input);
  MULTIMEDIA_INFO info;
  MULTIMEDIA_INFO_V10 more;
  Stream_Inspect(sample.data(), static_cast<uint32_t>(sample.size()), &info);
  Stream_Inspect_v10(sample.data(), static_cast<uint32_t>(sample.size()), &more);
  // Unlike the two calls above, this one takes its bytes from g_file, so Fill must have run with
  // the same input.
  g_recognised.count += File_Inspect_v10(g_file.Path(), &more, work.data(), static_cast<uint32_t>(work.size())) == 0;
}

void Index(uint32_t frame) {
  const auto source = AnalyzeFile(g_file.Path());
  if (!source) return;
  if (source->Info().system_format != kFormatMp4) source->WaitForIndex();
  FILEANA_KEYFRAME_NODE first = {}, found;
  uint32_t count = 0;
  source->GetFileIndex(&first, &count);
  const FILEANA_KEYFRAME_NODE* key = &first;
  // The caller's own node is the first of the list and is included in count. The pointer is
  // checked before each use, and a null next after the last node does no harm.
  for (uint32_t i = 0; i < count; ++i, key = key->next) {
    Require(key, "the list is as long as it says");
    if (key->time) Read(key->time, sizeof *key->time);
  }
  g_keys.count += count;
  // With no key frames, first is still all zero and a zero time is used instead.
  const MEDIA_SYSTEM_TIME time = first.time ? *first.time : MEDIA_SYSTEM_TIME{};
  for (const int by : {0, 1, 2}) source->GetFilePosBy(by, &time, frame, 40 * frame, &found);
  source->Close();
}

void Split(uint32_t format, uint32_t frame) {
  FrameCheck stage;
  const auto splitter = CreateSplitter(&stage, format, 0, 0);
  splitter->SetStreamMode(-1);
  std::string path = g_file.Path();
  const auto play = [&](uint32_t from) {
    // Only the first call gets the starting value; from is set back to 0 for the rest.
    for (int i = 0; i < kMostFrames; ++i, from = 0) {
      const uint32_t result =
          splitter->SplitData(reinterpret_cast<uint8_t*>(path.data()), static_cast<uint32_t>(path.size()), &from);
      // Other results do not end the loop, so damaged data is split further until the end or
      // kMostFrames rounds.
      if (result == MP_E_END_OF_DATA) break;
      splitter->OutputFrameData();
    }
    splitter->OutPutLastFrame();
  };
  play(0);
  splitter->ResetSplit();
  _MP_DATA_ in = {reinterpret_cast<uint8_t*>(&frame), sizeof frame, nullptr}, out = {nullptr, 1, nullptr};
  if (splitter->SplitData(&in, &out) == MP_OK && out.data) Read(out.data, out.length);
  splitter->SetAimFrameTime(2, 40 * frame, 40);
  // A frame of 0 would only repeat the play from the beginning.
  if (frame != 0) play(frame);
  (format == kFormatMp4 ? g_mp4_frames : g_avi_frames).count += stage.frames[kChannelVideo];
}

void ReadFrames(void* handle, uint32_t frame) {
  FILEANA_INFO info;
  if (FILEOP_AnalzyeFile(handle, g_file.Path(), &info) != 0) return;
  if (info.system_format == kFormatMp4 || info.system_format == kFormatAvi) return Split(info.system_format, frame);
  // A packet is counted after it has been read, and the first result other than 0 ends the loop.
  for (PACKET_INFO_EX packet = {}; FILEOP_GetPacket(handle, &packet) == 0; ++g_packets.count) {
    Read(packet.data, packet.length);
  }
}

void Merge(void* handle, const CLIP_INFO& clip) {
  if (FILEOP_AddToFilePool(handle, g_file.Path(), nullptr) != 0) return;
  // The second entry is the cut one: frame 9 gives 360 to 860. A start of 0 passes no clip.
  FILEOP_AddToFilePool(handle, g_file.Path(), clip.start ? &clip : nullptr);
  // Static, because the callback captures nothing and can only reach it that way, and atomic,
  // because the callback may run on another thread. It is cleared for each merge before the
  // callback is registered.
  static std::atomic<bool> done;
  done = false;
  FILEOP_RegisterCallBack(
      handle, 2, [](void*, const char*, void*) { done = true; }, nullptr);
  if (FILEOP_MergeFiles(handle, g_output.Path()) != 0) return;
  // One that fails has no progress any more.
  while (!done && FILEOP_GetProgress(handle, 2, nullptr) == 0) usleep(50);
  g_merges.count += done;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  Bytes input(data, size);
  const auto options = TakeOptions<FileOptions>(input);
  // The options are already taken off the end here, so the file holds just the bytes in front of
  // them.
  g_file.Fill(input);
  const CLIP_INFO clip = {40u * options.frame, 40u * options.frame + 500};
  void* handle = nullptr;
  Require(FILEOP_Create(&handle) == 0, "there is a handle");
  // Any byte picks a use: 5 wraps to kInspect, and the remainder 4, kMerge, falls to the default.
  // The helpers return here even when they fail, so the handle is released on each path.
  switch (options.use % FileOptions::kUses) {
    case FileOptions::kInspect:
      Inspect(input);
      break;
    case FileOptions::kIndex:
      Index(options.frame);
      break;
    case FileOptions::kRead:
      ReadFrames(handle, options.frame);
      break;
    case FileOptions::kClip:
      g_clips.count += FILEOP_GetClip(handle, g_file.Path(), &clip, g_output.Path()) == 0;
      break;
    default:
      Merge(handle, clip);
  }
  FILEOP_Release(handle);
  return 0;
}

}  // namespace fuzz
