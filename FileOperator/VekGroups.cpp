#include "FileOperator/VekGroups.h"

namespace {

constexpr uint32_t kVideoGroup = 0x1000;
constexpr uint32_t kAudioGroup = 0x1001;
constexpr uint32_t kMostVideoBlocks = 3;
constexpr uint32_t kLongestAudio = 1024;
constexpr uint32_t kLongestPrivate = 5120;

}  // namespace

VekGroups::VekGroups(const zelvo::InputFile& file, std::span<const uint8_t> header, uint64_t start, VekSize smallest)
    : buffer_(file, start), smallest_(smallest) {
  ReadFileHeader(header, &file_header_);
}

bool VekGroups::Next(Group* group) {
  for (;;) {
    size_t size = 0;
    switch (GetGroup(buffer_.Data(), group, &size)) {
      case Found::kGroup:
        group->position = buffer_.Position();
        group->data = buffer_.Data().first(size);
        buffer_.Skip(size);
        buffer_.Found();
        return true;
      case Found::kMore:
        if (buffer_.Refill()) continue;
        if (!buffer_.IsFull()) return false;
        break;  // no group is that large
      case Found::kNothing:
        break;
    }
    buffer_.Skip(1);
    SearchSyncInfo();
  }
}

VekGroups::Found VekGroups::GetGroup(std::span<const uint8_t> data, Group* group, size_t* size) {
  if (data.size() < GROUP_HEADER::kSize || !ReadGroupHeader(data, &group->header)) return Found::kMore;
  if (!IsGroupHeader(*group)) return Found::kNothing;
  group->is_video = group->header.kind == kVideoGroup;
  group->first_size = GROUP_HEADER::kSize;
  group->pictures = 0;
  group->has_analysis = false;
  uint64_t end = GROUP_HEADER::kSize;
  for (uint32_t i = 0; i < group->header.block_count; ++i) {
    BLOCK_HEADER block;
    if (end + BLOCK_HEADER::kSize > data.size()) return Found::kMore;
    ReadBlockHeader(data.subspan(end), &block);
    if (!IsBlockHeader(block)) return Found::kNothing;
    if (block.type >= kVekVideoI && block.type <= kVekVideoB) ++group->pictures;
    group->has_analysis |= block.type >= kVekPrivate;
    end += uint64_t{BLOCK_HEADER::kSize} + block.length;
    if (end > ScanBuffer::kSize) return Found::kNothing;
    if (end > data.size()) return Found::kMore;
    if (i == 0) group->first_size = static_cast<uint32_t>(end);
  }
  *size = static_cast<size_t>(end);
  return Found::kGroup;
}

bool VekGroups::IsGroupHeader(const Group& group) {
  const GROUP_HEADER& header = group.header;
  if (header.sync != GROUP_HEADER::kSync) return false;
  if (!(header.type >= 0x1001 && header.type <= 0x1007) && !(header.type >= 0x2001 && header.type <= 0x3001)) {
    return false;
  }
  if (header.kind == kAudioGroup) return header.block_count <= GROUP_HEADER::kMaxBlocks;
  return header.kind == kVideoGroup && header.block_count <= kMostVideoBlocks && TakePictureSize(header.resolution);
}

bool VekGroups::IsBlockHeader(const BLOCK_HEADER& block) const {
  switch (block.type) {
    case kVekVideoI:
    case kVekVideoP:
    case kVekVideoB:
      return block.length <= uint64_t{picture_.width} * picture_.height * 3 / 2;
    case kVekAudio:
    case kVekAudio2:
      return block.length <= kLongestAudio;
    case kVekPrivate:
    case kVekMotionStatistics:
    case kVekPrivate3001:
    case kVekPrivate3001 + 1:
    case kVekPrivate3001 + 2:
      return block.length <= kLongestPrivate;
    default:
      return false;
  }
}

bool VekGroups::TakePictureSize(uint32_t code) {
  if (file_header_.version == QUINTAVEL_MEDIA_FILE_HEADER::kHeaderSized) code = file_header_.resolution;
  if (code >= 0x1001 && code <= 0x1008) {
    const bool pal = file_header_.video_standard == QUINTAVEL_MEDIA_FILE_HEADER::kPal;
    const bool is_ntsc_size = code == 0x1006 || code == 0x1007;
    if (pal ? is_ntsc_size : file_header_.video_standard != 0x1002) return false;
  }
  const VekSize size = vek_parse_video_resolution(code, file_header_.video_standard);
  if (size.width < smallest_.width || size.height < smallest_.height) return false;
  picture_ = size;
  return true;
}

// Moves to what may be the next group.
void VekGroups::SearchSyncInfo() {
  const auto data = buffer_.Data();
  const size_t found = VekFindSync(data);
  // The sync word may begin in the last bytes.
  buffer_.Skip(found < data.size() ? found : data.size() - std::min<size_t>(data.size(), 3));
}
