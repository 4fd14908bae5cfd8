/*
 * Runs the demultiplexer's C interface for tests and collects each frame it gives. Construction
 * asks for the memory size, provides the memory and creates the handle; after that Read, Push and
 * End all go through Process, which records the result and stores the frame.
 */
#include "tests/iso_demux/Demuxer.h"

#include <algorithm>

#include "tests/support/KeptMemory.h"

IsoDemuxer::IsoDemuxer(const char* path) {
  ISO_DEMUX_PARAM param{};
  param.mode = path ? kIsoFile : kIsoStream;
  param.path = path;
  result_ = ISODemux_GetMemSize(&param);
  if (result_ != kIsoOk) return;
  memory_ = KeptMemory(param.memory_size);
  param.memory = memory_.get();
  result_ = ISODemux_Create(&param, &handle_);
}

IsoDemuxer::~IsoDemuxer() {
  if (handle_) ISODemux_Destroy(handle_);
}

bool IsoDemuxer::Process(ISO_DEMUX_PROCESS_PARAM* call) {
  result_ = ISODemux_Process(call, handle_);
  if (result_ != kIsoOk) return false;
  const _ISO_DEMUX_OUTPUT_& output = *call->output;
  // The bytes are copied, so a frame's data outlasts the buffer; the pointer within info does not.
  frames_.push_back({output, writers::ByteString(output.data, output.data + output.length)});
  return true;
}

bool IsoDemuxer::Read(uint32_t locate, uint32_t target, uint32_t buffer) {
  buffer_.resize(buffer);
  left_.clear();
  ISO_DEMUX_PROCESS_PARAM call{};
  call.data = buffer_.data();
  call.length = buffer;
  call.locate = locate;
  call.frame_number = call.time = target;
  return Process(&call);
}

const std::vector<IsoFrame>& IsoDemuxer::ReadAll() {
  if (handle_) {
    // A failed read doesn't stop the loop, only the end of the video does.
    while (Read() || result_ != kIsoEndOfVideo) {
    }
  }
  return frames_;
}

const std::vector<IsoFrame>& IsoDemuxer::Push(std::span<const uint8_t> bytes, size_t piece) {
  while (!bytes.empty()) {
    const auto next = bytes.first(std::min(piece, bytes.size()));
    bytes = bytes.subspan(next.size());
    left_.insert(left_.end(), next.begin(), next.end());
    do {
      // A copy of its own size, so that the sanitizer sees every read past the end.
      std::vector<uint8_t> data = left_;
      data.reserve(1);  // never null
      ISO_DEMUX_PROCESS_PARAM call{};
      call.data = data.data();
      call.length = static_cast<uint32_t>(data.size());
      const bool frame = Process(&call);
      // Keeps the unread tail: with 100 bytes and 30 remaining, the last 30 come before the next
      // piece.
      left_.assign(data.end() - std::min<ptrdiff_t>(call.remaining, std::ssize(data)), data.end());
      // Without a frame or any bytes used, another call would repeat forever.
      if (!frame && result_ != kIsoEndOfFragment && left_.size() == data.size()) break;
    } while (result_ != kIsoMoreInput);
  }
  return frames_;
}

const std::vector<IsoFrame>& IsoDemuxer::End() {
  ISODemux_End(handle_);
  uint8_t nothing = 0;
  ISO_DEMUX_PROCESS_PARAM call{};
  call.data = &nothing;
  while (Process(&call)) {
  }
  return frames_;
}

void IsoDemuxer::Restart() {
  ISODemux_Restart(handle_);
  left_.clear();
}
