#pragma once

#include <memory>
#include <vector>

#include "demux/avi_demux/AviDemux.h"
#include "tests/writers/ByteString.h"

struct AviChunk {
  _AVIDEMUX_PARAM_ info;
  writers::ByteString data;
};

// A demultiplexer with the blocks that it asks for and nothing behind them.
class AviDemuxer {
 public:
  explicit AviDemuxer(const char* path);
  ~AviDemuxer();
  AviDemuxer(const AviDemuxer&) = delete;
  AviDemuxer& operator=(const AviDemuxer&) = delete;

  uint32_t Result() const { return result_; }  // of the latest call
  const _AVIDEMUX_PARAM_& Info() const { return param_; }
  bool Read(uint32_t locate = kAviNextChunk, uint32_t target = 0);
  const std::vector<AviChunk>& ReadAll();
  const std::vector<AviChunk>& Chunks() const { return chunks_; }

 private:
  _AVIDEMUX_PARAM_ param_ = {};
  std::shared_ptr<uint8_t[]> index_;
  std::shared_ptr<uint8_t[]> frame_;
  void* handle_ = nullptr;
  uint32_t result_ = 0;
  std::vector<AviChunk> chunks_;
};
