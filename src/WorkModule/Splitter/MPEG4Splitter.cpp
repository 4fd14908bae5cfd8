#include "src/WorkModule/Splitter/MPEG4Splitter.h"

#include <new>
#include <utility>

uint32_t CMPEG4Splitter::SetStreamMode(int mode) {
  stream_mode_ = mode;
  return MP_OK;
}

uint32_t CMPEG4Splitter::Create(uint32_t mode, const char* path) {
  ISO_DEMUX_PARAM param = {};
  param.mode = mode;
  param.path = path;
  if (ISODemux_GetMemSize(&param) != kIsoOk) return MP_E_END_OF_DATA;
  memory_.reset(static_cast<uint8_t*>(ZR_Aligned_Malloc(param.memory_size, 64)));
  if (!memory_) return MP_E_NO_MEMORY;
  param.memory = memory_.get();
  is_stream_ = mode == kIsoStream;
  if (ISODemux_Create(&param, &handle_) != kIsoOk) return MP_E_END_OF_DATA;
  buffer_size_ = param.frame_size;
  return MP_OK;
}

uint32_t CMPEG4Splitter::Open(const std::string& path) {
  if (const uint32_t result = Create(kIsoFile, path.c_str())) return result;
  buffer_.reset(new (std::nothrow) uint8_t[buffer_size_]);
  return buffer_ ? MP_OK : MP_E_NO_MEMORY;
}

void CMPEG4Splitter::CloseFile() {
  if (handle_) ISODemux_Destroy(handle_);
  handle_ = nullptr;
  memory_.reset();
  buffer_.reset();
}

uint32_t CMPEG4Splitter::ReadFrame(std::optional<uint32_t> video_frame, Payload* payload) {
  if (is_stream_) return MP_E_END_OF_DATA;  // the application pushes what it wants to see
  ISO_DEMUX_PROCESS_PARAM call = {};
  call.data = buffer_.get();
  call.length = buffer_size_;
  call.locate = video_frame ? kIsoByNumber : kIsoNextFrame;
  call.frame_number = video_frame.value_or(0);
  if (video_frame) call.sound_time = std::exchange(sound_time_, 0);
  const uint32_t result = ISODemux_Process(&call, handle_);
  if (result == kIsoEndOfVideo) return MP_E_END_OF_DATA;
  if (result == kIsoOk) *payload = Describe(*call.output);
  return MP_OK;
}

CMPEG4Splitter::Payload CMPEG4Splitter::Describe(const _ISO_DEMUX_OUTPUT_& frame) {
  Payload payload;
  payload.codec = IsoMediaCodec(frame.codec);
  payload.data = frame.data;
  payload.length = frame.length;
  payload.time = frame.time;
  payload.number = frame.frame_number;
  payload.frame_rate = frame.frame_rate;
  payload.audio = {frame.channels, frame.bits_per_sample, frame.sample_rate, 0, 0, 0};
  payload.last = frame.last_frame != 0;
  return payload;
}

uint32_t CMPEG4Splitter::SplitData(uint8_t* data, uint32_t length, uint32_t* word) {
  // A fragment that has been gathered gives frames without further data.
  const bool stream = IsOpen() ? is_stream_ : stream_mode_ != -1 && length > 0;
  if (!stream || !data) return CFileSplitter::SplitData(data, length, word);
  DropFrame();
  if (!IsOpen()) {
    if (const uint32_t result = Create(kIsoStream, nullptr)) {
      CloseFile();
      return result;
    }
  }
  ISO_DEMUX_PROCESS_PARAM call = {};
  uint32_t result;
  *word = length;
  do {
    call.data = data + length - *word;
    call.length = *word;
    result = ISODemux_Process(&call, handle_);
    *word = call.remaining;
  } while (result == kIsoEndOfFragment);
  if (result == kIsoMoreInput) return MP_E_NEED_MORE_DATA;
  // The end was told with the last picture. Any other answer would make the player leave it and tell it again.
  if (result == kIsoEndOfVideo) return MP_E_END_OF_DATA;
  if (result != kIsoOk) return MP_E_SPLIT;
  const Payload payload = Describe(*call.output);
  const uint32_t processed = ProcessPayload(payload);
  return payload.last ? uint32_t{MP_E_END_OF_DATA} : processed;
}
