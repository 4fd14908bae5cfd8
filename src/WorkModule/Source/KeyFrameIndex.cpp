/*
 * Builds lists of key frames from analysis nodes, from a plain frame count or from stored records,
 * and looks things up in them. FindKeyFrame and GroupLength rely on the order of the entries, and
 * LoadIndex refuses positions that go back. StoreIndex writes a short or a long record; LoadIndex
 * reads the short one, so length and reference keep their defaults there.
 */
#include "src/WorkModule/Source/KeyFrameIndex.h"

#include <algorithm>
#include <optional>

#include "common/ByteReader.h"
#include "common/MediaTypes.h"

KeyFrames CopyIndex(const FILEANA_KEYFRAME_NODE& first, uint32_t count) {
  KeyFrames keys;
  keys.reserve(count);
  // count is a limit as well as a size: the list may end sooner, and then fewer entries come out.
  for (const FILEANA_KEYFRAME_NODE* node = &first; node && keys.size() < count; node = node->next) {
    keys.push_back({node->file_position, static_cast<uint32_t>(node->time_stamp),
                    static_cast<uint32_t>(node->frame_number), node->length, node->reference, node->reference_distance,
                    node->time ? *node->time : _MP_SYSTEM_TIME_{}, node->analysis_position});
  }
  return keys;
}

KeyFrames EveryFrame(uint32_t first, uint64_t last, uint64_t ms) {
  constexpr uint64_t kMost = 1 << 22;
  // Frames 0 to 99 over 4000 ms make count 100, and entry 25 gets 25 * 4000 / 100 = 1000 ms. A
  // count of 0 still makes one entry, and the max below keeps the division valid.
  const uint64_t count = last + 1 - first;
  KeyFrames keys(static_cast<size_t>(std::clamp<uint64_t>(count, 1, kMost)));
  for (size_t i = 0; i < keys.size(); ++i) {
    keys[i].frame_number = first + static_cast<uint32_t>(i);
    keys[i].time_stamp = static_cast<uint32_t>(i * ms / std::max<uint64_t>(count, 1));
  }
  return keys;
}

size_t FindKeyFrame(const KeyFrames& keys, _MP_POS_TYPE_ type, uint32_t value) {
  // With times 0, 50 and 100, asking for 50 puts above at 100 and gives index 1. An empty list
  // gives 0 as well, which is no entry then.
  const auto above = std::upper_bound(keys.begin(), keys.end(), value,
                                      [=](uint32_t asked, const KeyFrame& key) { return asked < key.Value(type); });
  return above == keys.begin() ? 0 : static_cast<size_t>(above - keys.begin()) - 1;
}

uint64_t GroupLength(const KeyFrames& keys, size_t i, uint64_t file_size) {
  const uint64_t start = keys[i].position;
  const auto behind = std::find_if(keys.begin() + static_cast<ptrdiff_t>(i) + 1, keys.end(),
                                   [=](const KeyFrame& key) { return key.position > start; });
  const uint64_t end = behind != keys.end() ? behind->position : file_size;
  return end > start ? end - start : 0;
}

void StoreIndex(const KeyFrames& keys, uint32_t record_size, std::span<uint8_t> to) {
  zelvo::ByteWriter out(to);
  for (size_t i = 0; i < keys.size(); ++i) {
    const KeyFrame& key = keys[i];
    // The long record fills 54 of its 60 bytes; seeking by i steps over the other six.
    out.Seek(i * record_size);
    out.U64Le(key.position);
    out.U32Le(key.time_stamp);
    out.U32Le(key.frame_number);
    for (uint32_t field : {key.time.year, key.time.month, key.time.day, key.time.hour, key.time.minute, key.time.second,
                           key.time.millisecond}) {
      out.U32Le(field);
    }
    if (record_size == kStoredKeyFrame) continue;
    out.U32Le(key.length);
    out.U32Le(0);
    out.U8(static_cast<uint8_t>(key.reference));
    out.U8(1);
  }
}

bool LoadIndex(std::span<const uint8_t> from, uint64_t file_size, KeyFrames* keys) {
  zelvo::ByteReader in(from);
  uint64_t before = 0;
  while (in.Left() >= kStoredKeyFrame) {
    KeyFrame key;
    key.position = in.U64Le();
    key.time_stamp = in.U32Le();
    key.frame_number = in.U32Le();
    for (uint16_t* field : {&key.time.year, &key.time.month, &key.time.day, &key.time.hour, &key.time.minute,
                            &key.time.second, &key.time.millisecond}) {
      *field = static_cast<uint16_t>(in.U32Le());
    }
    // Equal positions pass, since key frames may share a place. Entries accepted before a bad one
    // stay in keys.
    if (key.position < before || key.position > file_size) return false;
    before = key.position;
    keys->push_back(key);
  }
  return true;
}

void DropReordered(KeyFrames* keys) {
  std::optional<uint32_t> latest;
  // A dropped entry doesn't become latest, so what follows is still measured against the last one
  // kept. A step back of kMostReordered or more is kept and becomes the new measure.
  std::erase_if(*keys, [&](const KeyFrame& key) {
    if (latest && IsEarlier(key.time_stamp, *latest) && *latest - key.time_stamp < kMostReordered) return true;
    latest = key.time_stamp;
    return false;
  });
}
