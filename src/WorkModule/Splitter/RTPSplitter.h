#pragma once

#include <memory>

#include "src/WorkModule/Splitter/StandardSplitter.h"

// RTP. Cameras with two video streams in one session mark it, and their streams are told apart by SSRC.
class CRTPSplitter final : public CStandardSplitter {
 public:
  explicit CRTPSplitter(ISplitterStage* stage) : CStandardSplitter(stage, kFormatRtp) {}

  using CStandardSplitter::SplitData;
  uint32_t SplitData(_MP_DATA_*, _MP_DATA_*) override { return MP_E_NOT_SUPPORTED; }
  // Holds from the next data on, which begin with a front end of their own.
  uint32_t SetRTPSessionInfo(const _RTP_SESSION_IF_* session, int flag,
                             const _ZELVOSDK_VEK_MEDIAINFO_EX_* header) override;
  uint32_t ResetModual() override;

 private:
  struct Session {
    _RTP_SESSION_IF_ info;
    _ZELVOSDK_VEK_MEDIAINFO_EX_ header;
  };

  void TakeSettings() override;
  void* CreateFrontEnd() override;
  uint32_t StreamIndexOf(const _IDMX_FRMAE_INFO& frame) const override;
  bool HasMarkedSession() const;
  uint32_t StreamCount() const;

  std::mutex request_mutex_;
  bool requested_ = false;
  std::unique_ptr<Session> request_;

  std::unique_ptr<Session> session_;  // null without one
};
