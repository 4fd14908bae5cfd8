#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "ZelvoFile.h"
#include "ZelvoPlayer.h"

// The key frames of a file, in file order. A copy of what file analysis found, or an index that the application
// kept from an earlier time.
struct KeyFrame {
  uint64_t position = 0;
  uint32_t time_stamp = 0;  // ms
  uint32_t frame_number = 0;
  uint32_t length = 0;
  // Smart-coded video: low 8 bits, whether the frame needs an earlier one; upper 24, the length of that one.
  uint32_t reference = 0;
  uint32_t reference_distance = 0;  // bytes back to it
  _MP_SYSTEM_TIME_ time = {};
  uint64_t analysis_position = UINT64_MAX;  // of the last analysis data before it; a stored index doesn't tell

  uint32_t Value(_MP_POS_TYPE_ type) const { return type == MP_POS_TIME ? time_stamp : frame_number; }
};
using KeyFrames = std::vector<KeyFrame>;

KeyFrames CopyIndex(const FILEANA_KEYFRAME_NODE& first, uint32_t count);
// Of a file whose frames are all key frames. Their times are spread evenly over ms.
KeyFrames EveryFrame(uint32_t first, uint64_t last, uint64_t ms);

// The last key frame at or before a time or frame number, else the first.
size_t FindKeyFrame(const KeyFrames& keys, _MP_POS_TYPE_ type, uint32_t value);
// Bytes from key frame i to the next one, or to the end of the file. Key frames that share a place, as those do that
// are read from an earlier frame's time stamp on, are one group.
uint64_t GroupLength(const KeyFrames& keys, size_t i, uint64_t file_size);

// The index as applications store it, little-endian.
constexpr uint32_t kStoredKeyFrame = 44;
constexpr uint32_t kStoredKeyFrameEx = 60;  // with length and reference
void StoreIndex(const KeyFrames& keys, uint32_t record_size, std::span<uint8_t> to);
// False when its positions don't fit the file. What is stored may come from anywhere.
bool LoadIndex(std::span<const uint8_t> from, uint64_t file_size, KeyFrames* keys);
// Time goes on from key frame to key frame. Where an entry is shown a little before the last one, the recording was
// indexed as smart-coded without being so.
void DropReordered(KeyFrames* keys);
