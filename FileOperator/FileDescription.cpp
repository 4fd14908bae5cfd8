/*
 * Holds what analysis finds out about a file: the public record of its streams and the list of its
 * key frames. The record points into arrays of the same object, so a user of the public structure
 * needs nothing else. Key frames are appended in file order as linked nodes; once all are there,
 * doubtful ones can be dropped, which builds the list anew. The searches then walk the nodes from
 * the front.
 */
#include "FileOperator/FileDescription.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "common/StreamHeader.h"

FileDescription::FileDescription() {
  // Runs on through all three calls below, so that no two records share a pair of times: video
  // takes pairs 0 to 7, audio 8 to 11, private data 12 to 15.
  int time = 0;
  auto connect = [&](auto& records, auto& pointers) {
    for (size_t i = 0; i < std::size(records); ++i, ++time) {
      records[i].absolute_start = &times_[time][0];
      records[i].absolute_end = &times_[time][1];
      pointers[i] = &records[i];
    }
  };
  connect(video_, info_.video);
  connect(audio_, info_.audio);
  connect(private_, info_.private_data);
}

void FileDescription::TakeMediaHeader(std::span<const uint8_t> header, bool has_audio) {
  constexpr uint32_t kOlderBitRate = 16000;
  StreamHeader is;
  ReadStreamHeader(header, &is);
  info_.filled = info_.video_count = info_.audio_count = 1;
  info_.system_format = is.system_format;
  video_[0].codec = is.video_codec;
  if (!has_audio) return;
  FILEANA_AUDIO_INFO& audio = audio_[0];
  audio.codec = is.audio.format;
  audio.channels = is.audio.channels;
  audio.bits_per_sample = is.audio.bits_per_sample;
  audio.sample_rate = is.audio.sample_rate;
  audio.bit_rate = is.is_older ? kOlderBitRate : is.audio.bit_rate;
}

void CKeyFrameList::AddToList(const Entry& entry) {
  Append({{nullptr, nullptr, entry.file_position, entry.time_stamp, entry.frame_number, entry.length, nullptr,
           entry.reference, entry.reference_distance, entry.analysis_position},
          entry.time,
          entry.codec});
}

// The node passed in may be a copy whose pointers lead to another entry. So both links and the
// time pointer are set anew, to the added element itself; a deque doesn't move its elements when
// it grows at the end.
void CKeyFrameList::Append(const Node& node) {
  FILEANA_KEYFRAME_NODE* previous = nodes_.empty() ? nullptr : &nodes_.back().node;
  Node& added = nodes_.emplace_back(node);
  added.node.previous = previous;
  added.node.next = nullptr;
  added.node.time = &added.time;
  if (previous) previous->next = &added.node;
}

void CKeyFrameList::DropDoubtful() {
  constexpr uint64_t kLongestGroup = 300;  // frames
  const std::deque<Node> all = std::exchange(nodes_, {});
  const bool has_better = std::ranges::count(all, 0, [](const Node& node) { return node.codec.doubtful; }) > 1;
  uint32_t references = 0;
  uint64_t last_sure = 0;
  for (const Node& node : all) {
    const bool has_headers = node.codec.width != 0;
    if (has_headers) references = node.codec.reference_frames;
    // A single reference is replaced by the picture itself.
    const bool sure = !node.codec.doubtful || references == 1 || nodes_.empty();
    if (sure) last_sure = node.node.frame_number;
    // Sure frames stay, and so does the first entry. A doubtful one stays if it has headers and at
    // most one entry is free of doubt, or if the last sure one is too far back: after a sure frame
    // 100, frame 400 goes but 401 stays.
    if (sure || (has_headers && !has_better) || node.node.frame_number - last_sure > kLongestGroup) Append(node);
  }
}

template <typename IsBehind>
const FILEANA_KEYFRAME_NODE* CKeyFrameList::FindLast(IsBehind is_behind) const {
  // The first entry behind ends the search, even if a later one would fit again. With times 0, 40
  // and 80, asking for 50 gives 40 and asking for 90 gives the last; an empty list gives null.
  const auto behind = std::ranges::find_if(nodes_, [&](const Node& entry) { return is_behind(entry); });
  return behind == nodes_.begin() ? nullptr : &std::prev(behind)->node;
}

const FILEANA_KEYFRAME_NODE* CKeyFrameList::FindNodeByFrameNum(uint32_t number) const {
  // Above the last one there is nothing.
  if (nodes_.empty() || static_cast<uint32_t>(nodes_.back().node.frame_number) < number) return nullptr;
  return FindLast([&](const Node& entry) { return static_cast<uint32_t>(entry.node.frame_number) > number; });
}

const FILEANA_KEYFRAME_NODE* CKeyFrameList::FindNodeByTimeStamp(uint32_t time_stamp) const {
  const auto* found =
      FindLast([&](const Node& entry) { return static_cast<uint32_t>(entry.node.time_stamp) > time_stamp; });
  return found ? found : PointToHead();
}

const FILEANA_KEYFRAME_NODE* CKeyFrameList::FindNodeBySysTime(const MEDIA_SYSTEM_TIME& time) const {
  auto order = [](const MEDIA_SYSTEM_TIME& t) {
    return std::tuple(t.year, t.month, t.day, t.hour, t.minute, t.second);
  };
  return FindLast([&](const Node& entry) { return order(entry.time) > order(time); });
}
