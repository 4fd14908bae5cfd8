/*
 * Declares the stage that reads files or takes pushed stream data, along with the settings it
 * keeps. The class combines the module slots of CModuleStage with the ISourceStage interface,
 * through which others reach its play handle and ring buffers. One of the two open calls has to
 * come first, as it fills slot 0. Buffers are made on demand and last until Close(), which the
 * destructor calls too.
 */
#pragma once

#include "src/ManageModule/BaseModule.h"
#include "src/ToolModule/CycleBuf.h"

// Sizes are held apart from the buffers so that they can be set before anything is opened.
struct SourceSettings {
  std::array<uint32_t, kStageChannels> buffer_size;  // of ring buffers not made yet

  SourceSettings();
};

// The first stage. Opening makes the module of channel 0: a file source or a stream source.
class CSource final : public CModuleStage<ISource, SourceSettings>, public ISourceStage {
 public:
  CSource(IPlayerServices* player, int port);
  ~CSource() override;

  uint32_t OpenFile(const char* path, int* channels);
  uint32_t OpenStream(const _MP_STREAM_DATA_* header, int* channels);
  uint32_t Close();

  uint32_t OutputData(uint32_t channel);
  uint32_t InputData(const _MP_STREAM_DATA_* data, uint32_t channel);
  uint32_t ReadData(_MP_DATA_* data, uint32_t channel);
  uint32_t ClearBuffer(uint32_t channel);
  uint32_t ResetSourceBufFlag(uint32_t channel);
  uint32_t ResetModule(uint32_t channel);
  uint32_t SetBufferValue(_MP_BUFFER_ kind, uint32_t value, uint32_t channel);
  uint32_t GetBufferValue(_MP_BUFFER_ kind, uint32_t* value, uint32_t channel);

  uint32_t GetMediaInfo(_MP_MEDIA_INFO_* info);
  uint32_t GetVideoResolution(uint32_t* width, uint32_t* height, uint32_t channel);
  bool IsHalfFull();
  uint32_t SetPosition(_MP_POS_TYPE_ type, _MP_POS_INFO_ position);
  uint32_t GetPosition(_MP_POS_TYPE_ type, _MP_POS_INFO_& position);

  int HasFileIndex();
  bool IsClockSetBack();
  bool MayHaveAnalysis(uint64_t begin, uint64_t end);
  bool HasNumbers();
  uint32_t GetNumberAt(uint32_t time, uint32_t* number);
  uint32_t GetTimeOf(uint32_t number, uint32_t* time);
  // 1 when found; anything else: not.
  uint32_t GetFileIndexInfo(_MP_POS_TYPE_ type, uint32_t value, FILEINDEX_INFO* info, uint32_t channel);
  uint32_t GetKeyFramePos(_MP_POS_TYPE_ type, uint32_t value, MP_FRAME_POS* position, uint32_t channel);
  uint32_t GetNextKeyFramePos(_MP_POS_TYPE_ type, uint32_t value, MP_FRAME_POS* position, uint32_t channel);
  uint32_t GetPreviousKeyFrameNum(uint32_t frame, uint32_t* key_frame, uint32_t channel);
  uint32_t GetRefValue(uint8_t* buffer, uint32_t* size, uint32_t channel);
  uint32_t GetRefValueEx(uint8_t* buffer, uint32_t* size, uint32_t channel);
  uint32_t SetRefValue(const uint8_t* data, int length, uint32_t channel);

  // Reverse play
  uint32_t SetBackPlayStartFrame(_MP_POS_TYPE_ type, uint32_t value, uint32_t channel);
  uint32_t BackPlayReadData(uint32_t channel);

  // Smart-coded files, whose key frames may need an earlier reference frame
  int GetSmartH264orH265Flag(uint32_t channel);
  uint32_t SendBigIFrame();

  uint32_t RegisterFileIndexCB(MP_FileIndexCB function, void* user);
  uint32_t RegisterSourceBufCB(uint32_t threshold, MP_SourceBufCB function, void* user);
  uint32_t RegisterRunTimeInfoCB(MP_RunTimeInfoCB function, void* user, uint32_t channel);

  // Nothing stands before this stage, so it has no input pin to offer.
  CBaseInput* GetInput(int) override { return nullptr; }
  CBaseOutput* GetOutput(int index) override { return PinAt(outputs_, index); }
  // The stage can be built without a player; the handle is then null.
  void* GetPlayHandle() override { return player_ ? player_->GetPlayHandle() : nullptr; }
  CCycleBuf* GetCycleBuf(uint32_t channel) override;
  // When the application pushed what was read last, by ZR_GetTickCount.
  int64_t GetArrival();

 private:
  // Shared by both open calls, which differ in the factory function they pass.
  template <class Create>
  ModulePtr ObtainModule(Create create);

  // Not owned: the destructor leaves it alone, so the player has to outlive the stage.
  IPlayerServices* const player_;
  const int port_;
  Pins<CBaseOutput> outputs_;
  // Guards buffers_ alone; the kept settings are read and changed outside it.
  std::mutex buffers_mutex_;
  // An empty entry means not made yet, or that memory ran out at the last attempt.
  std::array<std::unique_ptr<CCycleBuf>, kStageChannels> buffers_;
};
