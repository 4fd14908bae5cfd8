/*
 * Builds, opens, clears and closes the player's pipeline, in which frames go from the source
 * through splitter and decoder to the renderer. Init creates and links the stages once, and they
 * outlast a Close; Release takes them apart. Stream headers of either form end in the same
 * TryOpenStream, and one that doesn't tell the format leaves it to the data pushed later. What
 * belongs to a single recording or stream lies in state_, which DoClose resets as a whole, with
 * the key and the play end callback beside it.
 */
#include "src/ManageModule/MPManager.h"

#include <array>
#include <new>

#include "common/CallbackMark.h"
#include "src/ManageModule/Decoder.h"
#include "src/ManageModule/FrameDoubler.h"
#include "src/ManageModule/Renderer.h"
#include "src/ManageModule/SdpParser.h"
#include "src/ManageModule/Source.h"
#include "src/ManageModule/Splitter.h"

// The way back from the stages to their player. HasViewer uses renderer_ unchecked, so it may be
// asked only once Init has built all stages.
class CMPManager::Services final : public IPlayerServices {
 public:
  explicit Services(CMPManager& player) : player_(player) {}
  void* GetPlayHandle() override { return &player_; }
  bool IsLive() const override { return player_.IsLive(); }
  bool IsFlooded() const override { return player_.IsFlooded(); }
  bool HasViewer() const override { return player_.renderer_->GetNeedDisplay(kChannelVideo) != 0; }
  uint32_t SetTimePerFrame(uint32_t ms) override { return player_.SetTimePerFrame(ms); }
  uint32_t SwitchDecodeEngine(uint32_t engine) override { return player_.SwitchDecodeEngine(engine); }
  uint32_t ReturnVsubSurfaceFlag(uint32_t flag) override { return player_.ReturnVsubSurfaceFlag(flag); }

 private:
  CMPManager& player_;
};

CMPManager::CMPManager(CHandleMutex* mutex, int port)
    : mutex_(mutex), port_(port), services_(std::make_unique<Services>(*this)) {}

CMPManager::~CMPManager() {
  // Closing comes first, since it still calls the stages that Release destroys.
  DoClose();
  Release();
}

uint32_t CMPManager::Init() {
  try {
    source_ = std::make_unique<CSource>(services_.get(), port_);
    splitter_ = std::make_unique<CSplitter>(services_.get(), port_);
    decoder_ = std::make_unique<CDecoder>(services_.get(), port_);
    renderer_ = std::make_unique<CRenderer>(services_.get(), port_);
  } catch (const std::bad_alloc&) {
    // The stages built so far go again. renderer_ is then null, which the opening methods answer
    // with MP_E_NOT_READY.
    Release();
    return MP_E_NO_MEMORY;
  }
  source_->SetNextModule(splitter_.get());
  splitter_->SetNextModule(decoder_.get());
  decoder_->SetNextModule(renderer_.get());
  return MP_OK;
}

void CMPManager::Release() {
  // From the screen back to the source, each stage is unlinked before its successor is destroyed,
  // so that none keeps a pointer to a dead one. After a failed Init some are null, hence the
  // tests.
  if (decoder_) decoder_->SetNextModule(nullptr);
  renderer_.reset();
  if (splitter_) splitter_->SetNextModule(nullptr);
  decoder_.reset();
  if (source_) source_->SetNextModule(nullptr);
  splitter_.reset();
  source_.reset();
}

CHandleMutex* CMPManager::GetMutex() const {
  return mutex_;
}

// What is open is closed first. A stopped player opens again on the modules that it has.
void CMPManager::CloseForOpening() {
  FinishStop();
  const bool is_closed = state_.status == MP_STATUS_CLOSED && state_.is_file;  // else a stream without a format
  if (is_closed || state_.status == MP_STATUS_STOP) return;
  // DoClose resets state_, but the open mode in here is meant for the stream that comes next.
  const _MP_STREAM_PARA_ para = state_.stream_para;
  DoClose();
  state_.stream_para = para;
}

uint32_t CMPManager::OpenFile(const char* path) {
  if (!renderer_) return MP_E_NOT_READY;
  if (InCallback()) return MP_E_ORDER;
  CloseForOpening();
  int channels = 0;
  // A refused file leaves the player as CloseForOpening left it, closed or stopped.
  if (const uint32_t result = source_->OpenFile(path, &channels)) return result;
  if (state_.status == MP_STATUS_STOP) {
    // The splitter would read the new file by the tables of the old one.
    splitter_->Renew(kChannelVideo);
    splitter_->SetDecryptKey(key_, kChannelVideo);
  }
  state_.channel_count = channels;
  state_.is_file = true;
  // The stages may still have the open mode of a stream that was refused.
  renderer_->SetStreamMode(-1);
  splitter_->SetStreamMode(-1);
  state_.stream_mode = -1;
  state_.status = MP_STATUS_OPENED;
  return MP_OK;
}

// The stages get the open mode before the source makes the splitter, which may need it.
uint32_t CMPManager::TryOpenStream(const _MP_STREAM_DATA_* header) {
  const int mode = static_cast<int>(state_.stream_para.open_mode);
  renderer_->SetStreamMode(mode);
  splitter_->SetStreamMode(mode);
  int channels = 0;
  if (const uint32_t result = source_->OpenStream(header, &channels)) return result;
  if (state_.status == MP_STATUS_STOP) {
    // The splitter would read the new stream by the tables and the header of the old one.
    splitter_->ResetModule(kChannelVideo);
    if (key_.key) splitter_->SetDecryptKey(key_, kChannelVideo);
    state_.reserve.Restart();
  }
  state_.channel_count = channels;
  state_.is_file = false;
  // Set only on success: IsLive goes by it, and a refused header mustn't make the player live.
  state_.stream_mode = mode;
  state_.status = MP_STATUS_OPENED;
  state_.header_known = true;
  state_.session_pending = true;
  state_.video_payload_type = kFirstDynamicPayload;
  // No step is known yet, and the first one measured will be less than this.
  state_.least_step = UINT32_MAX;
  SetDecodeType(kTypeKeyAfterFailure, kChannelVideo);
  return MP_OK;
}

uint32_t CMPManager::TryOpenStream(const _VEK_MEDIAINFO_& header) {
  std::array<uint8_t, _VEK_MEDIAINFO_::kSize> bytes;
  WriteMediaHeader(header, bytes);
  // The record points to bytes on this stack, so it is valid only during the call below.
  const _MP_STREAM_DATA_ record = {0, _VEK_MEDIAINFO_::kSize, bytes.data()};
  state_.media_header = header;
  return TryOpenStream(&record);
}

uint32_t CMPManager::OpenStream(const _MP_STREAM_DATA_* header) {
  if (!renderer_) return MP_E_NOT_READY;
  if (!header) return MP_E_PARAMETER;
  if (InCallback()) return MP_E_ORDER;
  CloseForOpening();
  // A stopped file keeps its source, which opens no streams.
  if (state_.status == MP_STATUS_STOP && state_.is_file) return MP_E_NOT_SUPPORTED;
  // Two refusals are passed on: MP_E_FILE_INDEX_CB as MP_E_NOT_READY, and lack of memory as it is.
  // After any other the format is sought in the data.
  const uint32_t result = TryOpenStream(header);
  if (result == MP_E_FILE_INDEX_CB) return MP_E_NOT_READY;
  if (result == MP_E_NO_MEMORY) return result;
  if (header->data && header->length == _VEK_MEDIAINFO_::kSize) {
    ReadMediaHeader({header->data, header->length}, &state_.media_header);
  }
  if (result == MP_OK) return MP_OK;

  // No header that says what follows: the pushed data will tell.
  if (!sniffed_) sniffed_.reset(new (std::nothrow) uint8_t[kSniffedSize]);
  if (!sniffed_) return MP_E_NO_MEMORY;
  // The buffer of 1 MiB stays for later streams, so only the counts start again.
  sniffed_length_ = inspected_length_ = 0;
  // If the player was closed, its status remains so, and is_file alone tells CloseForOpening that
  // there is a stream to close.
  state_.is_file = false;
  state_.header_known = false;
  return MP_OK;
}

uint32_t CMPManager::OpenStreamAdvanced(int mode, const _ZELVO_SESSION_INFO_* session) {
  if (!renderer_) return MP_E_NOT_READY;
  if (InCallback()) return MP_E_ORDER;
  CloseForOpening();
  if (!session || !session->sdp || mode != 1 || session->protocol != 1) return MP_E_PARAMETER;
  const auto streams = std::make_unique<_RTP_SESSION_IF_>();
  if (!ParseSessionText(session->sdp, session->length, streams.get())) return MP_E_PARAMETER;
  if (state_.status == MP_STATUS_STOP && state_.is_file) return MP_E_NOT_SUPPORTED;

  _VEK_MEDIAINFO_ header;
  SessionInfoConvert(*streams, &header);
  const uint32_t result = TryOpenStream(header);
  // After the opening, which sets session_pending and video_payload_type back to their defaults.
  SetSession(*streams);
  return result;
}

uint32_t CMPManager::Close() {
  if (InCallback()) return MP_E_ORDER;
  DoClose();
  return MP_OK;
}

// Has no callback check, unlike Close: the opening methods, which come here too, make their own.
// After a failed Init the stages are skipped and the rest is still reset.
void CMPManager::DoClose() {
  if (renderer_) {
    FinishStop();
    Stop();
    DisableDoubleFrame();  // it can be switched on after the stop
    // All channels of one stage are reset before the next stage has its turn, against the
    // direction in which the frames flow.
    for (uint32_t channel = 0; channel < kStageChannels; ++channel) renderer_->ResetModule(channel);
    for (uint32_t channel = 0; channel < kStageChannels; ++channel) decoder_->ResetModule(channel);
    for (uint32_t channel = 0; channel < kStageChannels; ++channel) splitter_->ResetModule(channel);
    for (uint32_t channel = 0; channel < kStageChannels; ++channel) source_->ResetModule(channel);
    source_->Close();
    splitter_->Close();
    decoder_->Close();
    renderer_->Close();
  }
  LeaveGroup();
  // LeaveGroup has to come before this, since the number of the group lies in state_.
  state_ = {};
  ForgetKey();
  RegisterPlayEndCB(nullptr, nullptr);
  LeaveEnd();
}

// Empties every queue between the source and the screen.
void CMPManager::ClearBuffer() {
  // The interleaver may be cleared only under this lock. It is held to the end, so that no frame
  // read under it slips into a queue that is already empty.
  CMPLock lock(source_lock_);
  for (uint32_t channel = 0; channel < kStageChannels; ++channel) source_->ClearBuffer(channel);
  state_.end_of_input = false;
  state_.reserve.Restart();
  splitter_->ResetSplit();
  decoder_->GetInterleaver().Clear();
  for (uint32_t channel = 0; channel < kStageChannels; ++channel) decoder_->ResetDecode(channel);
  if (!state_.is_file) {
    // What is pushed next may begin in the midst of a group.
    decoder_->WaitForKeyFrame(kChannelVideo);
    decoder_->WaitForKeyFrame(kChannelSubVideo);
  }
  // The doubler holds pictures from before the clearing, and must not queue them behind it.
  const auto hold = doubler_ ? doubler_->Forget() : FrameDoubler::Hold();
  // hold lives until the method ends. An unnamed temporary would be gone before this loop empties
  // the renderer.
  for (uint32_t channel = 0; channel < kStageChannels; ++channel) {
    renderer_->ClearBuffer(MP_BUFFER_VIDEO, channel);
    renderer_->ClearBuffer(MP_BUFFER_AUDIO, channel);
  }
}

uint32_t CMPManager::GetMediaInfo(_MP_MEDIA_INFO_* info) {
  if (!source_) return MP_E_NOT_READY;
  // For files only: a stream gets MP_E_ORDER even while it plays.
  if (state_.status == MP_STATUS_CLOSED || !state_.is_file) return MP_E_ORDER;
  return source_->GetMediaInfo(info);
}

uint32_t CMPManager::SystemFormat() {
  _MP_MEDIA_INFO_ info = {};
  return source_->GetMediaInfo(&info) == MP_OK ? info.system_format : uint32_t{kFormatNone};
}

bool CMPManager::IsReadBySplitter() {
  // is_file is tested first, so that the source isn't asked about a stream.
  return state_.is_file && TraitsOfContainer(SystemFormat()).read_by_splitter;
}
