#pragma once

#include "src/WorkModule/Splitter/FrontEndSplitter.h"

// The own stream format.
class CVekSplitter final : public CFrontEndSplitter {
 public:
  explicit CVekSplitter(ISplitterStage* stage) : CFrontEndSplitter(stage, kFormatOwn) {}

  uint32_t SetSkipType(_MP_SKIP_TYPE_ type, int on) override;
  // This format carries no watermark frames, and tells nobody how it is encrypted.
  uint32_t RegisterDecryptCallBack(MP_WatermarkCB, void*) override { return MP_E_NOT_SUPPORTED; }
  uint32_t RegisterEncryptTypeCallBack(uint32_t, MP_EncryptTypeCB, void*) override { return MP_E_NOT_SUPPORTED; }

 private:
  void Report() override;
};
