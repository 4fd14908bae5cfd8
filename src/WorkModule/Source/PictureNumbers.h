#pragma once

#include <mutex>
#include <optional>

#include "common/InputFile.h"
#include "src/WorkModule/Source/KeyFrameIndex.h"

// Numbers the pictures of streams that don't, in the order in which they are shown. The index says how many come before
// each key frame; where between two of them a picture stands is read from the file when it is asked for, and kept for
// the next question.
class PictureNumbers {
 public:
  struct Extent {
    uint32_t pictures = 0;
    uint32_t time = 0;  // of the last one, in ms since the first, as all times here
  };

  // start: the first key frame's time by the stream's clock. known: what was found without the index, pictures being 0
  // when nobody has counted them.
  PictureNumbers(std::shared_ptr<const KeyFrames> keys, const std::string& path, uint32_t system_format, int64_t start,
                 Extent known);

  // The picture that is on screen at that time.
  uint32_t NumberAt(uint32_t time);
  uint32_t TimeOf(uint32_t number);
  Extent Whole();

 private:
  // From one key frame up to the next.
  struct Group {
    size_t key = SIZE_MAX;
    uint32_t first = 0;  // number of the key frame
    uint32_t pictures = 0;
    std::vector<uint32_t> times = {};  // none where the pictures are taken to come evenly
    uint32_t begin = 0;
    uint32_t end = 0;
  };
  void Load(size_t key);
  bool Read(size_t key, Group* group);
  void Spread(size_t key, Group* group);

  const std::shared_ptr<const KeyFrames> keys_;
  const uint32_t system_format_;
  const int64_t start_;
  const Extent known_;
  zelvo::InputFile file_;
  std::mutex mutex_;
  Group group_;
};
