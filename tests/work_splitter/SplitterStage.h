/*
 * Plays the part of the player around a splitter, so that a test can feed bytes and look at what
 * comes out. Push runs the splitter over the bytes it holds; the splitter calls back through
 * ConnectPin, which notes the codec of a pin, and DoOutput, which keeps a copy of each frame
 * together with that codec. Tests may also drive splitter directly.
 */
#pragma once

#include <cstring>
#include <map>
#include <memory>
#include <vector>

#include "common/Stages.h"
#include "tests/writers/ByteString.h"

// The stage around a splitter: writes down what is pushed through its pins.
class SplitterStage : public ISplitterStage {
 public:
  struct Pushed {
    int pin;
    uint32_t codec;
    writers::ByteString data;
    VIDEO_DEC_PARA video = {};
    AUDIO_DEC_PARA audio = {};
    INTEL_DEC_PARA analysis = {};
  };

  // splitter is declared first and so is made before frames and codecs_: creating it must not call
  // back into the stage.
  explicit SplitterStage(uint32_t system_format) : splitter(CreateSplitter(this, system_format, 0, 0)) {}

  CBaseInput* GetInput(int) override { return nullptr; }
  CBaseOutput* GetOutput(int) override { return nullptr; }
  uint32_t RenderOutput(CBaseOutput*) override { return MP_OK; }
  void SetNextModule(IModule*) override {}
  void* GetPlayHandle() override { return this; }
  uint32_t ConnectPin(int pin, const _PIN_PROP_* property) override {
    codecs_[pin] = property->type;
    return MP_OK;
  }
  uint32_t DoOutput(int pin, uint8_t* data, uint32_t length, void* record) override {
    if (!record) {
      ++flushes;
      return MP_OK;
    }
    Pushed frame = {pin, codecs_[pin], writers::ByteString(data, data + length)};
    // Only the record that fits the pin is filled, the others stay zero. Data and record are
    // copied, so they outlast the call.
    if (pin == kChannelVideo || pin == kChannelSubVideo) std::memcpy(&frame.video, record, sizeof frame.video);
    if (pin == kChannelAudio) std::memcpy(&frame.audio, record, sizeof frame.audio);
    if (pin == kChannelPrivate) std::memcpy(&frame.analysis, record, sizeof frame.analysis);
    frames.push_back(frame);
    return MP_OK;
  }

  // As the reading thread of a player does it.
  void Push(const writers::ByteString& bytes) {
    waiting_.Add(bytes);
    for (;;) {
      uint32_t left = 0;
      const auto length = static_cast<uint32_t>(waiting_.size());
      const uint32_t result = splitter->SplitData(waiting_.data(), length, &left);
      // left counts the unused bytes at the end: of 100 waiting with 30 left, the first 70 go, and
      // the 30 stay in front of what the next Push adds.
      waiting_.erase(waiting_.begin(), waiting_.end() - static_cast<ptrdiff_t>(left));
      if (result == MP_OK) splitter->InputDataToList();
      if (result == MP_OK || result == MP_E_SPLIT) splitter->OutputFrameData();
      // A frame that only the next packet finishes takes no byte.
      if (result == MP_E_NEED_MORE_DATA || (result != MP_OK && left == length)) return;
    }
  }

  size_t Count(int pin) const {
    size_t count = 0;
    for (const Pushed& frame : frames) count += frame.pin == pin;
    return count;
  }

  std::shared_ptr<ISplitter> splitter;
  std::vector<Pushed> frames;
  size_t flushes = 0;

 private:
  std::map<int, uint32_t> codecs_;
  writers::ByteString waiting_;
};
