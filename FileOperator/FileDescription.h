#pragma once

#include <deque>
#include <span>

#include "ZelvoFile.h"
#include "common/MediaTypes.h"
#include "demux/payload/VideoCodecInfo.h"

// What the functions of this room answer.
enum FileResult : uint32_t {
  kFileOk = FILEOP_OK,
  kFileFailed = FILEOP_E_FAILED,
  kFileNotReady = FILEOP_E_NOT_READY,
  kFileArgument = FILEOP_E_ARGUMENT,
  kFileError = FILEOP_E_FILE,
  kFileNoMemory = FILEOP_E_NO_MEMORY,
  kFileNoRoom = FILEOP_E_NO_ROOM,
  kFileNotSupported = FILEOP_E_NOT_SUPPORTED,
  kFileNoHandle = FILEOP_E_HANDLE,
};

// A frame number that the stream doesn't carry.
constexpr uint64_t kNotNumbered = 0xFFFFFFFF;

// The public record with the stream records that it points to.
class FileDescription {
 public:
  FileDescription();
  FileDescription(const FileDescription&) = delete;
  FileDescription& operator=(const FileDescription&) = delete;

  // The format and the codecs as the media header tells them.
  void TakeMediaHeader(std::span<const uint8_t> header, bool has_audio);

  const FILEANA_INFO& Info() const { return info_; }
  FILEANA_INFO& Info() { return info_; }
  FILEANA_VIDEO_INFO& Video() { return video_[0]; }
  FILEANA_AUDIO_INFO& Audio() { return audio_[0]; }

 private:
  static constexpr int kVideo = 8, kAudio = 4, kPrivate = 4;
  FILEANA_INFO info_ = {};
  FILEANA_VIDEO_INFO video_[kVideo] = {};
  FILEANA_AUDIO_INFO audio_[kAudio] = {};
  FILEANA_PRIVATE_INFO private_[kPrivate] = {};
  MEDIA_SYSTEM_TIME times_[kVideo + kAudio + kPrivate][2] = {};
};

// The key frames of a file, in file order. Entries stay where they are.
class CKeyFrameList {
 public:
  struct Entry {
    uint64_t file_position = 0;
    uint64_t time_stamp = 0;
    uint64_t frame_number = 0;
    uint32_t length = 0;
    MEDIA_SYSTEM_TIME time = {};
    uint32_t reference = 0;
    uint32_t reference_distance = 0;
    uint64_t analysis_position = 0;
    VIDEO_CODEC_INFO codec = {};  // where the container doesn't mark key frames
  };
  void AddToList(const Entry& entry);
  // Once all are there: I pictures that later ones may refer past stay only where the recording has nothing better.
  void DropDoubtful();
  void RemoveAll() { nodes_.clear(); }
  uint32_t GetNodeCount() const { return static_cast<uint32_t>(nodes_.size()); }
  const FILEANA_KEYFRAME_NODE* PointToHead() const { return nodes_.empty() ? nullptr : &nodes_.front().node; }

  // The last entry at or before what is asked for; null before the first, but the first for a time stamp.
  const FILEANA_KEYFRAME_NODE* FindNodeByFrameNum(uint32_t number) const;
  const FILEANA_KEYFRAME_NODE* FindNodeByTimeStamp(uint32_t time_stamp) const;
  const FILEANA_KEYFRAME_NODE* FindNodeBySysTime(const MEDIA_SYSTEM_TIME& time) const;

 private:
  struct Node {
    FILEANA_KEYFRAME_NODE node = {};
    MEDIA_SYSTEM_TIME time = {};
    VIDEO_CODEC_INFO codec = {};
  };
  void Append(const Node& node);
  template <typename IsBehind>
  const FILEANA_KEYFRAME_NODE* FindLast(IsBehind is_behind) const;

  std::deque<Node> nodes_;
};

// The end of a recording, in ms, after one more frame. B pictures come behind the one that is shown last.
inline int64_t EndTime(int64_t end, int64_t frame_time) {
  return frame_time < end && end - frame_time < kMostReordered ? end : frame_time;
}
