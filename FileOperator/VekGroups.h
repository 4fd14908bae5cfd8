#pragma once

#include "FileOperator/ScanBuffer.h"
#include "demux/vek_demux/VekFormat.h"

// Finds the groups of an own-format recording. Damaged ones are passed over.
class VekGroups {
 public:
  // header: the media header, which decides how picture sizes are told. Groups with smaller pictures don't count.
  VekGroups(const zelvo::InputFile& file, std::span<const uint8_t> header, uint64_t start, VekSize smallest = {});

  struct Group {
    GROUP_HEADER header;
    uint64_t position;    // in the file
    uint32_t first_size;  // up to the end of the first block
    uint32_t pictures;    // more than one: B pictures follow the first
    bool is_video;
    bool has_analysis;
    std::span<const uint8_t> data;  // all of it, until the next call

    bool IsKey() const { return is_video && header.type == GROUP_HEADER::kKeyFrame; }
  };
  // False at the end of the file.
  bool Next(Group* group);
  void MoveTo(uint64_t position) { buffer_.MoveTo(position); }
  VekSize PictureSize() const { return picture_; }

 private:
  enum class Found { kGroup, kMore, kNothing };

  Found GetGroup(std::span<const uint8_t> data, Group* group, size_t* size);
  bool IsGroupHeader(const Group& group);
  bool IsBlockHeader(const BLOCK_HEADER& block) const;
  bool TakePictureSize(uint32_t code);
  void SearchSyncInfo();

  ScanBuffer buffer_;
  const VekSize smallest_;
  QUINTAVEL_MEDIA_FILE_HEADER file_header_ = {};
  VekSize picture_ = {};
};
