#pragma once

#include <cstdint>

#include "common/InputFile.h"

namespace zelvo::iso {

// Where the "moov" box lies, its header included.
struct MoviePlace {
  uint64_t offset = 0;
  uint64_t size = 0;
};

// Finds it among the boxes at the top of the file. Answers an IsoResult.
uint32_t get_moov_size(const InputFile& file, MoviePlace* movie);

bool HasFragments(const InputFile& file);

}  // namespace zelvo::iso
