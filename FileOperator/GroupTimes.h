#pragma once

#include <optional>
#include <vector>

#include "common/InputFile.h"

// When the pictures are shown that follow a key frame of a program or transport stream. All times are in ms, as the
// stream's clock has them, without its turns.
struct GroupTimes {
  struct Key {
    uint64_t position = 0;  // as the index has it
    int64_t time = 0;
  };

  uint32_t leading = 0;        // that are shown before the key frame, though they come behind it
  std::vector<int64_t> shown;  // from the key frame up to the next one, in their order
};

// begin: where the stream begins with its tables. next: null for the last key frame. None when the key frame isn't
// where it should be.
std::optional<GroupTimes> ReadGroupTimes(const zelvo::InputFile& file, uint32_t system_format, uint64_t begin,
                                         const GroupTimes::Key& key, const GroupTimes::Key* next);
