/*
 * Runs the source end of the player: opening puts a file or stream module into slot 0, and most
 * other calls check their arguments and pass them on to the module of a channel. The ring buffers
 * belong to the stage, not to the modules. Each is made when GetCycleBuf() first asks for it, with
 * the size kept in SourceSettings at that moment, so a size meant for a new buffer has to be set
 * before. buffers_mutex_ guards the buffers, and Close() takes down modules, pins and buffers in
 * that order.
 */
#include "src/ManageModule/Source.h"

#include <new>

#include "ZR_CrossPlatformLib/ZR_Timer.h"

namespace {

enum SourceCallback : uint32_t { kFileIndex, kSourceBuf, kRunTimeInfo };

constexpr uint32_t kDefaultBufferSize = 0x200000;
constexpr uint32_t kOwnFormatBufferSize = 0x100000;
constexpr uint32_t kMpegBufferSize = 144384;  // 768 transport packets
// Both limits apply to a size that is set while the channel has no module; the upper one also
// bounds the threshold of RegisterSourceBufCB().
constexpr uint32_t kMinBufferSize = 51200;
constexpr uint32_t kMaxBufferSize = 102400000;

}  // namespace

// Gives every channel a usable size, 2097152 bytes, for the case that none is set before its
// buffer is made.
SourceSettings::SourceSettings() {
  buffer_size.fill(kDefaultBufferSize);
}

CSource::CSource(IPlayerServices* player, int port) : player_(player), port_(port), outputs_(MakePins<CBaseOutput>()) {}

CSource::~CSource() {
  Close();
}

// Both openings use the module that is there, whatever it is: it refuses what it can't do.
template <class Create>
CSource::ModulePtr CSource::ObtainModule(Create create) {
  // The second function, which receives the kept settings, is empty because the buffer sizes in
  // them are used by GetCycleBuf() and not by the module.
  return Obtain(
      0, 0, [&] { return create(this, 0, port_); }, [](ISource&, const SourceSettings&) {});
}

uint32_t CSource::OpenFile(const char* path, int* channels) {
  if (!path) return MP_E_PARAMETER;
  // Remembered to tell a module made by this call from one that was there. If a stream is open and
  // its module refuses the file, the module must stay; only a new one is dropped on failure.
  const ModulePtr before = ModuleAt(0);
  const ModulePtr module = ObtainModule(CreateFileSource);
  if (!module) return MP_E_NO_MEMORY;
  const uint32_t result = module->OpenFile(path, channels);
  // Left there, the source of a file that doesn't open would refuse the stream that is opened next.
  if (result != MP_OK && module != before) Drop(0, module);
  return result;
}

uint32_t CSource::OpenStream(const _MP_STREAM_DATA_* header, int* channels) {
  if (!header) return MP_E_PARAMETER;
  // A registered file index callback rules out a stream. The check comes before ObtainModule(), so
  // a refusal leaves slot 0 as it was.
  if (Registered(0, kFileIndex)) return MP_E_FILE_INDEX_CB;
  const ModulePtr module = ObtainModule(CreateStreamSource);
  return module ? module->OpenStream(header, channels) : MP_E_NO_MEMORY;
}

uint32_t CSource::Close() {
  // The modules are closed after Clear() has handed their slots over, and before the buffers go,
  // because GetCycleBuf() gives out plain pointers that end with the buffers. What the modules
  // return is ignored.
  for (Slot& slot : Clear({})) {
    if (slot.module) slot.module->Close();
  }
  ResetPins(outputs_);
  // Declared before the lock, hence destroyed after it: the memory is freed when buffers_mutex_ is
  // already released.
  std::array<std::unique_ptr<CCycleBuf>, kStageChannels> buffers;
  std::lock_guard lock(buffers_mutex_);
  buffers.swap(buffers_);
  return MP_OK;
}

// Returns the ring buffer of a channel, making it on first use. The pointer stays the property of
// the stage and is valid until Close(). It is null for a channel out of range or when memory runs
// out.
CCycleBuf* CSource::GetCycleBuf(uint32_t channel) {
  if (channel >= kStageChannels) return nullptr;
  _MP_MEDIA_INFO_ info = {};
  const ModulePtr module = ModuleAt(channel);
  // For a file whose format is known, the size that fits the format replaces whatever was kept,
  // including a size set by SetBufferValue(). Other formats and streams use the kept size.
  if (module && module->IsFileSource() && module->GetMediaInfo(&info) == MP_OK) {
    if (info.system_format == kFormatOwn) {
      Keep(channel, [=](SourceSettings& kept) { kept.buffer_size[channel] = kOwnFormatBufferSize; });
    } else if (info.system_format == kFormatProgramStream || info.system_format == kFormatTransportStream) {
      Keep(channel, [=](SourceSettings& kept) { kept.buffer_size[channel] = kMpegBufferSize; });
    }
  }
  // The settings are read before buffers_mutex_ is taken; SetBufferValue() likewise leaves that
  // lock before it calls Keep().
  const uint32_t size = Kept([=](const SourceSettings& kept) { return kept.buffer_size[channel]; });
  std::lock_guard lock(buffers_mutex_);
  std::unique_ptr<CCycleBuf>& buffer = buffers_[channel];
  // An existing buffer is returned as it is, even if the kept size has changed since.
  if (!buffer) {
    try {
      // If this throws, the slot stays empty and the next call tries again.
      buffer = std::make_unique<CCycleBuf>(size);
    } catch (const std::bad_alloc&) {
    }
  }
  return buffer.get();
}

int64_t CSource::GetArrival() {
  std::lock_guard lock(buffers_mutex_);
  const int64_t arrival = buffers_[0] ? buffers_[0]->GetArrival() : 0;
  // An arrival of 0 means that none is known. The current tick takes its place, so that an age
  // reckoned from the result is near zero instead of huge.
  return arrival ? arrival : ZR_GetTickCount();
}

bool CSource::IsHalfFull() {
  std::lock_guard lock(buffers_mutex_);
  // Compares strictly: with a capacity of 2097152 the available size must be below 1048576.
  // Without a buffer the answer is false.
  return buffers_[0] && buffers_[0]->GetAvailableBufSize() < buffers_[0]->GetCapacity() / 2;
}

uint32_t CSource::SetBufferValue(_MP_BUFFER_ kind, uint32_t value, uint32_t channel) {
  if (channel >= kStageChannels) return MP_E_PARAMETER;
  if (const ModulePtr module = ModuleAt(channel)) {
    // With a module present the module judges the value, and the limits further down are not
    // applied.
    if (const uint32_t result = module->SetBufferValue(kind, value)) return result;
    std::lock_guard lock(buffers_mutex_);
    if (!buffers_[channel]) return MP_E_PARAMETER;
    // What is kept is the capacity the buffer really has, not the number asked for. A value of
    // another kind thus never ends up as a ring size.
    value = buffers_[channel]->GetCapacity();
  } else if (kind != MP_BUFFER_SOURCE) {
    // Before there is a module, only the ring size can be remembered.
    return MP_E_ORDER;
  } else if (value < kMinBufferSize || value > kMaxBufferSize) {
    return MP_E_PARAMETER;
  }
  // Without a module 51199 is refused and 51200 is kept for the buffer that GetCycleBuf() makes
  // later.
  Keep(channel, [=](SourceSettings& kept) { kept.buffer_size[channel] = value; });
  return MP_OK;
}

uint32_t CSource::GetBufferValue(_MP_BUFFER_ kind, uint32_t* value, uint32_t channel) {
  if (!value) return MP_E_PARAMETER;
  return Forward(channel, MP_E_ORDER, &ISource::GetBufferValue, kind, value);
}

uint32_t CSource::RegisterFileIndexCB(MP_FileIndexCB function, void* user) {
  return Register(0, kFileIndex, function, [=](ISource& module) { return module.RegisterFileIndexCB(function, user); });
}

uint32_t CSource::RegisterSourceBufCB(uint32_t threshold, MP_SourceBufCB function, void* user) {
  // With a module, a threshold of 102400001 is refused and nothing changes. Without one the
  // callback is registered all the same, yet the caller still gets MP_E_PARAMETER.
  const bool in_range = threshold <= kMaxBufferSize;
  // A stream that is opened later gets what is refused, too.
  if (!in_range && ModuleAt(0)) return MP_E_PARAMETER;
  const uint32_t result = Register(
      0, kSourceBuf, function, [=](ISource& module) { return module.RegisterSourceBufCB(threshold, function, user); });
  return in_range ? result : MP_E_PARAMETER;
}

uint32_t CSource::RegisterRunTimeInfoCB(MP_RunTimeInfoCB function, void* user, uint32_t channel) {
  if (channel >= kStageChannels) return MP_E_PARAMETER;
  // The channel is checked but not used further: opening fills slot 0, so the registration goes
  // there.
  return Register(0, kRunTimeInfo, function,
                  [=](ISource& module) { return module.RegisterRunTimeInfoCB(function, user); });
}

uint32_t CSource::OutputData(uint32_t channel) {
  // The channel serves twice, to choose the module and as an argument to it; the same holds for
  // the data calls below.
  return Forward(channel, MP_E_ORDER, &ISource::OutputData, static_cast<int>(channel));
}

uint32_t CSource::InputData(const _MP_STREAM_DATA_* data, uint32_t channel) {
  if (!data) return MP_E_PARAMETER;
  return Forward(channel, MP_E_ORDER, &ISource::InputData, data, static_cast<int>(channel));
}

uint32_t CSource::ReadData(_MP_DATA_* data, uint32_t channel) {
  if (!data) return MP_E_PARAMETER;
  return Forward(channel, MP_E_ORDER, &ISource::ReadData, data, static_cast<int>(channel));
}

uint32_t CSource::ClearBuffer(uint32_t channel) {
  return Forward(channel, MP_E_ORDER, &ISource::ClearBuffer, static_cast<int>(channel));
}

uint32_t CSource::ResetSourceBufFlag(uint32_t channel) {
  return Forward(channel, MP_E_ORDER, &ISource::ResetSourceBufFlag, static_cast<int>(channel));
}

uint32_t CSource::ResetModule(uint32_t channel) {
  return Forward(channel, MP_E_ORDER, &ISource::ResetModual);
}

uint32_t CSource::GetMediaInfo(_MP_MEDIA_INFO_* info) {
  if (!info) return MP_E_PARAMETER;
  return Forward(0, MP_E_ORDER, &ISource::GetMediaInfo, info);
}

uint32_t CSource::GetVideoResolution(uint32_t* width, uint32_t* height, uint32_t channel) {
  if (!width || !height) return MP_E_PARAMETER;
  return Forward(channel, MP_E_ORDER, &ISource::GetVideoResolution, width, height);
}

uint32_t CSource::SetPosition(_MP_POS_TYPE_ type, _MP_POS_INFO_ position) {
  return Forward(0, MP_E_ORDER, &ISource::SetPosition, type, position);
}

uint32_t CSource::GetPosition(_MP_POS_TYPE_ type, _MP_POS_INFO_& position) {
  return Forward(0, MP_E_ORDER, &ISource::GetPosition, type, position);
}

int CSource::HasFileIndex() {
  const ModulePtr module = ModuleAt(0);
  return module ? module->HasFileIndex() : 0;
}

bool CSource::IsClockSetBack() {
  const ModulePtr module = ModuleAt(0);
  return module && module->IsClockSetBack();
}

bool CSource::MayHaveAnalysis(uint64_t begin, uint64_t end) {
  const ModulePtr module = ModuleAt(0);
  return module && module->MayHaveAnalysis(begin, end);
}

bool CSource::HasNumbers() {
  const ModulePtr module = ModuleAt(0);
  // Without a module the answer is true, unlike the queries above, which then say no.
  return !module || module->HasNumbers();
}

uint32_t CSource::GetNumberAt(uint32_t time, uint32_t* number) {
  // From here on the index, reference and reverse play calls give Forward() MP_E_NOT_READY, where
  // the playback calls give it MP_E_ORDER.
  return Forward(0, MP_E_NOT_READY, &ISource::GetNumberAt, time, number);
}

uint32_t CSource::GetTimeOf(uint32_t number, uint32_t* time) {
  return Forward(0, MP_E_NOT_READY, &ISource::GetTimeOf, number, time);
}

uint32_t CSource::GetFileIndexInfo(_MP_POS_TYPE_ type, uint32_t value, FILEINDEX_INFO* info, uint32_t channel) {
  return Forward(channel, MP_E_NOT_READY, &ISource::GetFileIndexInfo, type, value, info);
}

uint32_t CSource::GetKeyFramePos(_MP_POS_TYPE_ type, uint32_t value, MP_FRAME_POS* position, uint32_t channel) {
  return Forward(channel, MP_E_NOT_READY, &ISource::GetKeyFramePos, type, value, position);
}

uint32_t CSource::GetNextKeyFramePos(_MP_POS_TYPE_ type, uint32_t value, MP_FRAME_POS* position, uint32_t channel) {
  return Forward(channel, MP_E_NOT_READY, &ISource::GetNextKeyFramePos, type, value, position);
}

uint32_t CSource::GetPreviousKeyFrameNum(uint32_t frame, uint32_t* key_frame, uint32_t channel) {
  return Forward(channel, MP_E_NOT_READY, &ISource::GetPreviousKeyFrameNum, frame, key_frame);
}

uint32_t CSource::GetRefValue(uint8_t* buffer, uint32_t* size, uint32_t channel) {
  return Forward(channel, MP_E_NOT_READY, &ISource::GetRefValue, buffer, size);
}

uint32_t CSource::GetRefValueEx(uint8_t* buffer, uint32_t* size, uint32_t channel) {
  return Forward(channel, MP_E_NOT_READY, &ISource::GetRefValueEx, buffer, size);
}

uint32_t CSource::SetRefValue(const uint8_t* data, int length, uint32_t channel) {
  if (!data) return MP_E_PARAMETER;
  return Forward(channel, MP_E_NOT_READY, &ISource::SetRefValue, data, length);
}

uint32_t CSource::SetBackPlayStartFrame(_MP_POS_TYPE_ type, uint32_t value, uint32_t channel) {
  return Forward(channel, MP_E_NOT_READY, &ISource::SetBackPlayStartFrame, type, value);
}

uint32_t CSource::BackPlayReadData(uint32_t channel) {
  return Forward(channel, MP_E_NOT_READY, &ISource::BackPlayReadData);
}

int CSource::GetSmartH264orH265Flag(uint32_t channel) {
  const ModulePtr module = ModuleAt(channel);
  return module ? module->GetSmartH264orH265Flag() : 0;
}

uint32_t CSource::SendBigIFrame() {
  return Forward(0, MP_E_ORDER, &ISource::SendBigIFrame);
}
