/*
 * Drives the demultiplexer through its C calls: ask for sizes, provide the memory, create the
 * handle, then take one chunk per call. param_ carries requests in and results out, so Info()
 * shows the state after the latest call.
 */
#include "tests/avi_demux/Demuxer.h"

#include <algorithm>
#include <cstring>

#include "tests/support/KeptMemory.h"

AviDemuxer::AviDemuxer(const char* path) {
  std::memcpy(param_.path, path, std::min(std::strlen(path) + 1, sizeof param_.path));
  result_ = AVIDEMUX_GetMemSize(&param_);
  if (result_ != kAviOk) return;
  index_ = KeptMemory(param_.index_memory_size);
  frame_ = KeptMemory(param_.frame_size);
  param_.index_memory = index_.get();
  param_.frame_buffer = frame_.get();
  result_ = AVIDEMUX_Create(&param_, &handle_);
}

AviDemuxer::~AviDemuxer() {
  if (handle_) AVIDEMUX_Detroy(handle_);
}

bool AviDemuxer::Read(uint32_t locate, uint32_t target) {
  param_.locate = locate;
  param_.frame_number = param_.locate_time = target;
  result_ = AVIDEMUX_Process(&param_, handle_);
  if (result_ != kAviOk) return false;
  // frame_size was the capacity when the buffer was allocated and is now the length of this chunk.
  // The bytes are copied because the next call gets the same buffer.
  chunks_.push_back({param_, writers::ByteString(frame_.get(), frame_.get() + param_.frame_size)});
  return true;
}

const std::vector<AviChunk>& AviDemuxer::ReadAll() {
  // Without a handle nothing is read, and Result() keeps the constructor's error.
  while (handle_ && Read()) {
  }
  return chunks_;
}
