#include "FileOperator/AnalyzeFile.h"

#include <algorithm>
#include <vector>

#include "common/MediaTypes.h"

namespace {

constexpr size_t kHeaderArea = 1024;  // where a media header may lie
constexpr uint32_t kInspectionBuffer = 1 << 20;

// The header of a file that has none.
void MakeFileHeader(const MULTIMEDIA_INFO& found, std::span<uint8_t, _VEK_MEDIAINFO_::kSize> bytes) {
  _VEK_MEDIAINFO_ header;
  MakeMediaInfo(found, &header);
  // Only pushed data leave it open.
  header.video_codec = found.video_codec;
  WriteMediaHeader(header, bytes);
}

uint32_t SerchTagHead(std::span<const uint8_t> data, IFileDemux::Header& its_header) {
  for (; data.size() >= its_header.size(); data = data.subspan(1)) {
    _VEK_MEDIAINFO_ header;
    ReadMediaHeader(data, &header);
    const bool current = header.Is("IMRZ");
    if (!current && !header.Is("4MSZ") && !header.Is("4HRZ") && !header.Is("4MRZ")) continue;
    std::copy_n(data.begin(), its_header.size(), its_header.begin());
    return current ? header.system_format : uint32_t{kFormatOwn};
  }
  return kFormatNone;
}

// By a media header in the first bytes, else by what the data look like. 0 for an unknown one.
uint32_t GetSystemFormat(const char* path, IFileDemux::Header& its_header) {
  zelvo::InputFile file;
  if (!file.Open(path)) return kFormatNone;
  uint8_t start[kHeaderArea];
  const std::span<const uint8_t> data(start, file.ReadAt(0, start));
  if (data.size() < its_header.size()) return kFormatNone;
  if (const uint32_t format = SerchTagHead(data, its_header)) return format;

  std::vector<uint8_t> work(kInspectionBuffer);
  MULTIMEDIA_INFO found = {};
  if (File_Inspect(path, &found, work.data(), kInspectionBuffer) != 0) return kFormatNone;
  MakeFileHeader(found, its_header);
  return found.system_format;
}

}  // namespace

std::shared_ptr<IFileOpSource> AnalyzeFile(const char* path) {
  IFileDemux::Header header;
  const uint32_t format = GetSystemFormat(path, header);
  auto source = CreateFileOpSource(format);
  return source && source->OpenFile(path, format, header) == kFileOk ? source : nullptr;
}
