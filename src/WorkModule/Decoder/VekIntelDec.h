#pragma once

#include "common/IntelInfo.h"
#include "common/IntelReader.h"
#include "common/Stages.h"

// Gathers the analysis data of one frame time and sends it to the renderer, on the output of the pictures.
//
// What belongs to a picture leaves together when the next frame time begins, at the latest after the picture;
// other kinds leave at once. Only the thread that pushes frames comes here.
class CVekIntelDec final : public IDecoder {
 public:
  explicit CVekIntelDec(IDecoderStage* stage) : stage_(stage) {}

  // Without data, what was gathered leaves once more and stays.
  uint32_t DecodeFrame(uint8_t* data, uint32_t length, void* record) override;
  uint32_t SendOut() override;
  // The pull form: one frame in, then its record out, which holds until the next call.
  uint32_t DecodeInputFrame(_MP_DATA_* in) override;
  uint32_t DecodeOutputFrame(_MP_DATA_* out) override;
  uint32_t ResetModual() override;

  uint32_t SetDecodeType(uint32_t) override { return MP_OK; }
  uint32_t ResetDecode() override { return MP_OK; }

 private:
  static constexpr uint32_t kNoTime = 0xFFFFFFFF;

  uint32_t Take(uint8_t* data, uint32_t length, const INTEL_DEC_PARA& frame);
  uint32_t TakeAnalysis(const INTEL_RECORD& record, const INTEL_DEC_PARA& frame);
  uint32_t TakeMotion(const INTEL_RECORD& record, uint32_t time_stamp);
  uint32_t Output(uint8_t* data, uint32_t length, uint32_t kind, uint32_t time_stamp);
  uint32_t Send(uint32_t kind, uint32_t time_stamp);
  uint32_t SendMotion();
  // For sections that leave at once; the pull form keeps them until they are fetched.
  uint32_t SendNow(uint32_t section, uint32_t kind, uint32_t time_stamp);
  void ForgetAll();
  void ForgetAnalysis();

  IDecoderStage* const stage_;
  _INTEL_INFO info_ = {};
  uint32_t analysis_time_ = kNoTime;
  uint32_t motion_time_ = kNoTime;
  uint32_t last_type_ = 0;
  bool is_pulled_ = false;
};
