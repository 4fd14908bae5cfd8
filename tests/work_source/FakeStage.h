#pragma once

#include <algorithm>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "common/Stages.h"
#include "src/ToolModule/CycleBuf.h"

// The stage around a source, with a splitter behind it that knows one format: units of '#', the length of their
// text as a digit string, ':' and the text. It skips what is no unit and takes one unit a call.
class FakeStage : public ISourceStage {
 public:
  explicit FakeStage(uint32_t buffer_size = 100000) : buffer_(buffer_size) {}

  CBaseInput* GetInput(int) override { return nullptr; }
  CBaseOutput* GetOutput(int) override { return nullptr; }
  uint32_t RenderOutput(CBaseOutput*) override { return MP_OK; }
  uint32_t ConnectPin(int, const _PIN_PROP_* property) override {
    format = property->type;
    return MP_OK;
  }
  void SetNextModule(IModule*) override {}
  void* GetPlayHandle() override { return this; }
  CCycleBuf* GetCycleBuf(uint32_t) override { return &buffer_; }

  uint32_t DoOutput(int, uint8_t* data, uint32_t length, void* info) override {
    auto* left = static_cast<uint32_t*>(info);
    const std::string_view text(reinterpret_cast<char*>(data), length);
    if (output) return output(text, left);
    if (first_data.empty()) first_data = text;
    const size_t start = std::min(text.find('#'), text.size());
    const size_t colon = text.find(':', start);
    if (colon != std::string::npos) {
      const size_t size = std::stoul(std::string(text.substr(start + 1, colon - start - 1)));
      if (text.size() - colon - 1 >= size) {
        units.emplace_back(text.substr(colon + 1, size));
        *left = static_cast<uint32_t>(text.size() - colon - 1 - size);
        return MP_OK;
      }
    }
    *left = static_cast<uint32_t>(text.size() - start);
    return MP_E_NEED_MORE_DATA;
  }

  static std::string Unit(const std::string& text) { return "#" + std::to_string(text.size()) + ":" + text; }

  uint32_t format = 0;
  std::vector<std::string> units;
  std::string first_data;
  std::function<uint32_t(std::string_view data, uint32_t* left)> output;  // in place of the splitter

 private:
  CCycleBuf buffer_;
};
