#pragma once

#include <cstdint>

#include "ZR_CrossPlatformLib/ZR_Memory.h"
#include "image/deinterlace.h"

// How the two fields of a picture lie in its planes.
enum class FieldLayout { kStacked, kInterleaved };

// Makes progressive pictures of interlaced ones.
class Deinterlacer {
 public:
  // In place. What can't be deinterlaced keeps its lines, in the order in which they are seen.
  // False: memory is short, and the picture is as it was.
  bool DeinterlaceProcess(uint8_t* picture, uint32_t width, uint32_t height, FieldLayout layout);

 private:
  bool AllocTwoFieldBuf(size_t size);
  bool Prepare(uint32_t width, uint32_t height);
  bool Run(const uint8_t* picture, uint8_t* output, uint32_t width, uint32_t height, FieldLayout layout);

  ZR_AlignedPtr<uint8_t> field_buffer_;
  size_t field_buffer_size_ = 0;
  ZRDEI_PARAM param_ = {};
  ZR_AlignedPtr<uint8_t> memory_;
  void* handle_ = nullptr;
};
