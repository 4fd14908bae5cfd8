#pragma once

#include "common/Stages.h"
#include "tests/fuzz/Input.h"

namespace fuzz {

// The stage around a work module, but for what is done with its output.
template <class Interface>
struct Stage : Interface {
  CBaseInput* GetInput(int) override { return nullptr; }
  CBaseOutput* GetOutput(int) override { return nullptr; }
  uint32_t RenderOutput(CBaseOutput*) override { return MP_OK; }
  uint32_t ConnectPin(int, const _PIN_PROP_*) override { return MP_OK; }
  void SetNextModule(IModule*) override {}
  void* GetPlayHandle() override { return nullptr; }
};

// Only checks that the frames of a splitter are there.
struct FrameCheck final : Stage<ISplitterStage> {
  uint32_t DoOutput(int pin, uint8_t* data, uint32_t length, void* record) override {
    Require(pin >= 0 && pin <= static_cast<int>(kChannelSubVideo), "a splitter has four pins");
    Read(data, length);
    if (record) ++frames[pin];
    return MP_OK;
  }
  uint32_t frames[kChannelSubVideo + 1] = {};
};

}  // namespace fuzz
