#include "FileOperator/CFileManager.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "common/ByteReader.h"
#include "common/MediaTypes.h"

namespace {

constexpr size_t kLongestPath = 256;
constexpr size_t kHeaderArea = 1024;  // where a media header may lie
constexpr uint32_t kInspectionBuffer = 1 << 20;

template <size_t N>
uint16_t Among(const uint32_t (&values)[N], uint32_t value) {
  return std::ranges::find(values, value) == std::end(values) ? uint16_t{0} : static_cast<uint16_t>(value);
}

// The header of a file that has none. What inspection doesn't tell stays as it is in the file.
void MakeFileHeader(const MULTIMEDIA_INFO& found, std::span<uint8_t, _VEK_MEDIAINFO_::kSize> bytes) {
  _VEK_MEDIAINFO_ header;
  ReadMediaHeader(bytes, &header);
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

}  // namespace

uint32_t CFileManager::OpenFile(const char* path, FILEANA_INFO* info) {
  if (!path || !info) return kFileArgument;
  if (strnlen(path, kLongestPath + 1) > kLongestPath) return kFileError;
  Close();
  if (Analyze(path) != kFileOk) {
    Close();
    return kFileFailed;
  }
  *info = source_->Info();
  return kFileOk;
}

void CFileManager::Close() {
  if (source_) source_->Close();
  source_.reset();
}

uint32_t CFileManager::Analyze(const char* path) {
  if (const uint32_t result = GetSystemFormat(path)) return result;
  source_ = CreateFileOpSource(system_format_);
  return source_ ? source_->OpenFile(path, header_) : uint32_t{kFileNotSupported};
}

// By a media header in the first bytes, else by what the data look like.
uint32_t CFileManager::GetSystemFormat(const char* path) {
  zelvo::InputFile file;
  if (!file.Open(path)) return kFileError;
  uint8_t start[kHeaderArea];
  const std::span<const uint8_t> data(start, file.ReadAt(0, start));
  if (data.size() < header_.size()) return kFileError;
  if (SerchTagHead(data)) return kFileOk;

  std::vector<uint8_t> work(kInspectionBuffer);
  MULTIMEDIA_INFO found = {};
  if (File_Inspect(path, &found, work.data(), kInspectionBuffer) != 0) return kFileError;
  std::copy_n(data.begin(), header_.size(), header_.begin());
  MakeFileHeader(found, header_);
  system_format_ = found.system_format;
  return kFileOk;
}

bool CFileManager::SerchTagHead(std::span<const uint8_t> data) {
  for (; data.size() >= header_.size(); data = data.subspan(1)) {
    _VEK_MEDIAINFO_ header;
    ReadMediaHeader(data, &header);
    const bool current = header.Is("IMRZ");
    if (!current && !header.Is("4MSZ") && !header.Is("4HRZ") && !header.Is("4MRZ")) continue;
    system_format_ = current ? header.system_format : uint32_t{kFormatOwn};
    std::copy_n(data.begin(), header_.size(), header_.begin());
    return true;
  }
  return false;
}

uint32_t CFileManager::RegisterCallBack(int type, FILEOP_CALLBACK callback, void* user) {
  if (type == 2) return kFileOk;
  if (type != 1 && type != 3) return kFileFailed;
  if (!source_) return kFileNotReady;
  // Steps backwards come through the index callback.
  return type == 3 ? uint32_t{kFileOk} : source_->RegisterIndexCallBack({callback, this, user});
}

uint32_t CFileManager::GetProgress(int type, float* percent) const {
  if (type < 1 || type > 3) return kFileFailed;
  return source_ ? source_->GetFileIndexProgress(percent) : uint32_t{kFileNotReady};
}
