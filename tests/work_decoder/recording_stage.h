#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <mutex>
#include <vector>

#include "common/Stages.h"

// Stands for the decoder stage and the renderer behind it: keeps what a decode module pushes.
class RecordingStage : public IDecoderStage {
 public:
  struct Output {
    RENDER_PARA description;
    _WAVE_INFO_TAG wave;
    std::vector<uint8_t> data;
    uint8_t* pointer;
  };

  // What the renderer answers; a picture that it has no room for isn't kept.
  std::function<uint32_t()> answer = [] { return uint32_t{MP_OK}; };
  std::function<uint32_t(uint32_t engine)> switch_engine = [](uint32_t) { return uint32_t{MP_OK}; };
  std::vector<uint32_t> pins;  // the types given to the output pin
  bool sound = false;          // it comes with a record of its own
  bool live = false;
  bool viewed = true;
  std::atomic<int> offered = 0;

  std::vector<Output> Outputs() {
    std::lock_guard lock(mutex_);
    return outputs_;
  }

  CBaseInput* GetInput(int) override { return nullptr; }
  CBaseOutput* GetOutput(int) override { return nullptr; }
  uint32_t RenderOutput(CBaseOutput*) override { return MP_OK; }
  uint32_t ConnectPin(int, const _PIN_PROP_* property) override {
    pins.push_back(property->type);
    return MP_OK;
  }
  uint32_t DoOutput(int, uint8_t* data, uint32_t length, void* info) override {
    ++offered;
    const uint32_t result = answer();
    if (result == MP_E_NO_ROOM) return result;
    std::lock_guard lock(mutex_);
    Output& output = outputs_.emplace_back(Output{{}, {}, {}, data});
    if (sound) {
      output.wave = *static_cast<const _WAVE_INFO_TAG*>(info);
    } else {
      output.description = *static_cast<const RENDER_PARA*>(info);
    }
    if (sound || output.description.type == kRenderYv12) output.data.assign(data, data + length);
    return result;
  }
  void SetNextModule(IModule*) override {}
  void* GetPlayHandle() override { return this; }
  bool IsLive() const override { return live; }
  bool HasViewer() const override { return viewed; }
  uint32_t SwitchDecodeEngine(uint32_t engine) override { return switch_engine(engine); }

 private:
  std::mutex mutex_;
  std::vector<Output> outputs_;
};
