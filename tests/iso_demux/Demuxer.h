#pragma once

#include <memory>
#include <string>
#include <vector>

#include "demux/iso_demux/IsoDemux.h"
#include "tests/writers/ByteString.h"

struct IsoFrame {
  _ISO_DEMUX_OUTPUT_ info;
  writers::ByteString data;
};

// A demultiplexer with the memory that it asks for and nothing behind it.
class IsoDemuxer {
 public:
  // Pushed data without a path.
  explicit IsoDemuxer(const char* path = nullptr);
  ~IsoDemuxer();
  IsoDemuxer(const IsoDemuxer&) = delete;
  IsoDemuxer& operator=(const IsoDemuxer&) = delete;

  uint32_t Result() const { return result_; }  // of the latest call
  // One call; the frame is in Frames() when it gave one. With pushed data it can only locate.
  bool Read(uint32_t locate = kIsoNextFrame, uint32_t target = 0, uint32_t buffer = 64 << 10);
  // All frames up to the end of the video, passing over those that fail.
  const std::vector<IsoFrame>& ReadAll();
  // Gives the bytes in pieces, and those that were left again.
  const std::vector<IsoFrame>& Push(std::span<const uint8_t> bytes, size_t piece = SIZE_MAX);
  // No more bytes follow. Gives what has come of a fragment.
  const std::vector<IsoFrame>& End();
  // Bytes from elsewhere follow.
  void Restart();

  const std::vector<IsoFrame>& Frames() const { return frames_; }

 private:
  bool Process(ISO_DEMUX_PROCESS_PARAM* call);

  std::shared_ptr<uint8_t[]> memory_;
  std::vector<uint8_t> buffer_;
  std::vector<uint8_t> left_;
  void* handle_ = nullptr;
  uint32_t result_ = 0;
  std::vector<IsoFrame> frames_;
};
