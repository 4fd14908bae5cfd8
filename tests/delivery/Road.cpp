/*
 * Feeds the source and splitter stages and collects the frames that come out at the decoder stage.
 * Pass moves data one step: the source hands it on, and the splitter cuts it into frames. Instead
 * of decoding, a Keeper copies each frame into the Road's frames, from which Rest and Reverse take
 * them. Files are opened by name, or data is pushed piece by piece with Play.
 */
#include "tests/delivery/Road.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <thread>
#include <utility>

#include "tests/manage_module/FakeModules.h"

namespace {

struct Keeper : FakeDecoder {
  Keeper(std::vector<Frame>& its_frames, uint32_t its_codec, uint32_t its_channel)
      : frames(its_frames), codec(its_codec), channel(its_channel) {}
  uint32_t DecodeFrame(uint8_t* data, uint32_t length, void* record) override {
    Frame frame = {channel, codec, 0, 0, 0, {data, data + length}};
    if (channel == kChannelVideo) {
      // The channel decides what type record points to, so the cast must stay behind this test. On
      // other channels it isn't touched, and the time stays 0.
      const auto& video = *static_cast<VIDEO_DEC_PARA*>(record);
      frame.type = video.frame_type;
      frame.number = video.frame.frame_number;
      frame.time = video.frame.time_stamp;
    } else if (channel == kChannelAudio) {
      frame.time = static_cast<AUDIO_DEC_PARA*>(record)->time_stamp;
    }
    frames.push_back(std::move(frame));
    return MP_OK;
  }
  std::vector<Frame>& frames;
  const uint32_t codec;
  const uint32_t channel;
};

}  // namespace

std::shared_ptr<IDecoder> CreateDecoder(IDecoderStage* stage, uint32_t codec, uint32_t channel, int) {
  // GetPlayHandle returns the Road's this as a void pointer, so it must be cast back to exactly
  // Road. The Keeper holds a reference to frames, which is declared before the stages and so
  // outlives them.
  return std::make_shared<Keeper>(static_cast<Road*>(stage->GetPlayHandle())->frames, codec, channel);
}

std::shared_ptr<IRenderer> CreateRenderer(IRendererStage*, uint32_t, uint32_t, void*, int) {
  return nullptr;
}

Road::Road() {
  source.SetNextModule(&splitter);
  splitter.SetNextModule(&decoder);
}

Road::~Road() {
  source.Close();
  splitter.Close();
}

bool Road::OpenFile(const std::string& path) {
  std::atomic<bool> indexed = false;
  // Registered before opening, so that an index that is finished at once isn't missed. A result of
  // 0 sets the flag, which the loop below waits for.
  source.RegisterFileIndexCB([](void*, int result, void* user) { *static_cast<std::atomic<bool>*>(user) = !result; },
                             &indexed);
  int channels = 0;
  if (source.OpenFile(path.c_str(), &channels) != MP_OK) return false;
  while (!indexed) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  return true;
}

bool Road::Pass(bool reverse) {
  const uint32_t result = reverse ? source.BackPlayReadData(0) : source.OutputData(0);
  if (result == MP_OK) splitter.OutputFrameData();
  // Other failures count as a pause and not as the end, so the caller tries again. At the end the
  // splitter is told to give out the frame it still holds.
  if (result != MP_E_END_OF_DATA && result != MP_E_DATA_USED_UP) return true;
  splitter.OutPutLastFrame();
  return false;
}

// The chunk size must be above 0, or the loop would not move on. 100 bytes in chunks of 40 go in
// as 40, 40 and 20. When the source refuses a piece, Pass makes room and the same piece is offered
// again.
void Road::Play(const writers::ByteString& header, const writers::ByteString& data, size_t chunk) {
  const auto record = [](uint32_t kind, std::span<const uint8_t> bytes) {
    return _MP_STREAM_DATA_{kind, static_cast<uint32_t>(bytes.size()), const_cast<uint8_t*>(bytes.data())};
  };
  int channels = 0;
  const _MP_STREAM_DATA_ opening = record(0, header);
  source.OpenStream(&opening, &channels);
  for (size_t at = 0; at < data.size(); at += chunk) {
    const _MP_STREAM_DATA_ next = record(1, std::span(data).subspan(at, std::min(chunk, data.size() - at)));
    while (source.InputData(&next, 0) != MP_OK) Pass(false);
    Pass(false);
  }
  // No pointer and a length of 0xFFFFFFFF mark the end of the data.
  const _MP_STREAM_DATA_ end = {1, 0xFFFFFFFF, nullptr};
  source.InputData(&end, 0);
}

std::vector<Frame> Road::Rest() {
  while (Pass(false)) {
  }
  return std::exchange(frames, {});
}

std::vector<Frame> Road::Reverse(_MP_POS_TYPE_ type, uint32_t from) {
  source.SetBackPlayStartFrame(type, from, 0);
  // What is left from playing forwards, in the source, in the splitter and in frames, has to go
  // before the first pass backwards, or it would mix with the new frames.
  source.ClearBuffer(0);
  splitter.ResetSplit();
  frames.clear();
  while (Pass(true)) {
  }
  return std::exchange(frames, {});
}
