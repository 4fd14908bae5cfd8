/*
 * Reads an AVI file chunk by chunk through the AVIDEMUX functions and can put a block header in
 * front of a video frame. Open, ReadFrame and CloseFile share param_, which carries requests to
 * the demultiplexer and its answers back. Open has to succeed before ReadFrame, and WrapVideo
 * works on a payload that ReadFrame has filled.
 */
#include "src/WorkModule/Splitter/AVISplitter.h"

#include <algorithm>
#include <new>

#include "common/ByteReader.h"
#include "demux/vek_demux/VekFormat.h"

namespace {

uint32_t Codec(uint32_t codec) {
  switch (codec) {
    case kAviH264:
      return kCodecH264;
    case kAviMpeg4:
      return kCodecMpeg4;
    case kCodecAac:
      return kCodecAac;
    default:
      return kCodecNone;
  }
}

}  // namespace

uint32_t CAVISplitter::Open(const std::string& path) {
  // A path as long as the array is refused too, since the zero behind it needs a place. Clearing
  // param_ provides that zero.
  if (path.size() >= sizeof param_.path) return MP_E_NO_MEMORY;
  param_ = {};
  std::copy(path.begin(), path.end(), param_.path);
  if (const uint32_t result = AVIDEMUX_GetMemSize(&param_); result != kAviOk) {
    return result == kAviNoMemory ? MP_E_NO_MEMORY : MP_E_END_OF_DATA;
  }
  index_.reset(new (std::nothrow) uint8_t[param_.index_memory_size]);
  // Space for a block header lies in front of the frame, so that WrapVideo can add one without
  // moving the data.
  if (!buffer_) buffer_.reset(new (std::nothrow) uint8_t[BLOCK_HEADER::kSize + param_.frame_size]);
  const bool has_memory = index_ && buffer_;
  param_.index_memory = index_.get();
  // It lets go of the file when it has no memory.
  const bool created = AVIDEMUX_Create(&param_, &handle_) == kAviOk;
  if (!has_memory) return MP_E_NO_MEMORY;
  param_.frame_buffer = buffer_.get() + BLOCK_HEADER::kSize;
  return created ? uint32_t{MP_OK} : MP_E_END_OF_DATA;
}

void CAVISplitter::CloseFile() {
  // The demultiplexer goes first, as it was given the index memory that is freed below.
  if (handle_) AVIDEMUX_Detroy(handle_);
  handle_ = nullptr;
  index_.reset();
  buffer_.reset();
}

uint32_t CAVISplitter::ReadFrame(std::optional<uint32_t> video_frame, Payload* payload) {
  param_.locate = video_frame ? kAviByNumber : kAviNextChunk;
  param_.frame_number = video_frame.value_or(0);
  if (AVIDEMUX_Process(&param_, handle_) != kAviOk) return MP_E_END_OF_DATA;
  payload->codec = Codec(param_.codec);
  // Not a copy: the next ReadFrame reuses this memory, and CloseFile frees it.
  payload->data = param_.frame_buffer;
  payload->length = param_.frame_size;
  payload->time = param_.time;
  payload->number = param_.video_frame_number;
  payload->frame_rate = static_cast<float>(param_.frame_rate);
  payload->audio = {param_.channels, param_.bits_per_sample, param_.sample_rate, 0, 0, 0};
  payload->last = param_.end != 0;
  return MP_OK;
}

void CAVISplitter::WrapVideo(Payload* payload, uint32_t frame_type) {
  // Steps into the space that Open reserved. A second call on the same payload would write in
  // front of the buffer.
  uint8_t* const start = payload->data - BLOCK_HEADER::kSize;
  zelvo::ByteWriter out({start, BLOCK_HEADER::kSize});
  out.U16Le(frame_type == kFrameI ? kVekVideoI : frame_type == kFrameP ? kVekVideoP : kVekVideoB);
  out.U16Le(7);
  out.U32Le(0);
  out.U32Le(payload->codec == kCodecH264 ? 21 : 0);
  out.U32Le(0x20F);
  // The field holds the frame's length without the header, so it has to be written before length
  // grows: a frame of 5000 bytes stores 5000.
  out.U32Le(payload->length);
  payload->data = start;
  payload->length += BLOCK_HEADER::kSize;
}
