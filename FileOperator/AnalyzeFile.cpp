#include "FileOperator/AnalyzeFile.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "common/MediaTypes.h"

namespace {

constexpr size_t kHeaderArea = 1024;  // where a media header may lie
constexpr uint32_t kInspectionBuffer = 1 << 20;

template <size_t N>
uint16_t Among(const uint32_t (&values)[N], uint32_t value) {
  return std::ranges::find(values, value) == std::end(values) ? uint16_t{0} : static_cast<uint16_t>(value);
}

// The header of a file that has none.
void MakeFileHeader(const MULTIMEDIA_INFO& found, std::span<uint8_t, _VEK_MEDIAINFO_::kSize> bytes) {
  _VEK_MEDIAINFO_ header = {};
  std::memcpy(header.magic, "IMRZ", sizeof(header.magic));
  header.system_format = found.system_format;
  header.video_codec = Among({kCodecPrivateH264, kCodecMpeg4, kCodecHevc, kCodecSvac, kCodecH264}, found.video_codec);
  header.audio_codec =
      Among({kCodecMpegAudio, kCodecAac, kCodecG711U, kCodecG711A, kCodecG7221, kCodecG726}, found.audio_codec);
  header.audio_channels = found.channels;
  header.bits_per_sample = found.bits_per_sample;
  header.sample_rate = found.sample_rate;
  header.audio_bit_rate = found.bit_rate;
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
  auto source = CreateFileOpSource(GetSystemFormat(path, header));
  return source && source->OpenFile(path, header) == kFileOk ? source : nullptr;
}
