// Ports, opening and closing, pushed data and buffers.

#include <algorithm>

#include "ZelvoPlayer.h"
#include "Zelvoctl.h"
#include "common/SystemKeys.h"
#include "zelvoctl/PortToHandle.h"
#include "zelvoctl/Reopen.h"
#include "zelvoctl/Sound.h"

namespace {

int Close(const PortCall& call, OpenMode expected) {
  CPortPara& record = call.Record();
  EndSound(call);
  uint32_t result = MP_Close(call.Player());
  if (result == MP_OK) {
    if (record.open_mode != expected) return call.Result(MP_E_ORDER);
    record.open_mode = kNothingOpen;
  }
  record.ResetParas();
  return call.Result(result);
}

void CloseWhatIsOpen(const PortCall& call) {
  OpenMode mode = call.Record().open_mode;
  if (mode != kNothingOpen) Close(call, mode);
}

template <typename Open>
int OpenStreamBy(int port, unsigned int buffer_size, Open open) {
  PortCall call(port, Reach::kThreads);
  if (!call) return 0;
  CloseWhatIsOpen(call);
  _MP_STREAM_PARA_ para{};
  if (!call.Do(MP_GetStreamMode, &para)) return 0;
  para.threads = 1;
  if (!call.Do(MP_SetStreamMode, &para) || !call.Do(MP_SetBufferValue, MP_BUFFER_SOURCE, buffer_size, 0) ||
      !open(call)) {
    return 0;
  }
  call.Record().open_mode = kStreamOpen;
  return 1;
}

struct Buffer {
  _MP_BUFFER_ kind;
  int channel;
};

}  // namespace

int Zelvo_GetPort(int* port) {
  if (!port || !g_cPortToHandle.GetPort(port)) return 0;
  g_bPlaySound[static_cast<size_t>(*port)] = false;
  return 1;
}

int Zelvo_FreePort(int port) {
  PortCall call(port, Reach::kThreads);
  if (!call) return 0;
  EndSound(call);
  return g_cPortToHandle.FreePort(port);
}

// Without the port's mutex: whoever was refused because another call holds it wants to know why.
unsigned int Zelvo_GetLastError(int port) {
  if (static_cast<unsigned>(port) >= kPortCount || !g_cPortToHandle.PortToHandle(port)) return ZELVO_BAD_PORT;
  return Record(port).GetErrorCode();
}

unsigned int Zelvo_GetSdkVersion(void) {
  return MP_GetSdkVersion();
}
int Zelvo_GetCaps(void) {
  return 0x1FF;
}
int Zelvo_GetCapsEx(unsigned int) {
  return 0x1FF;
}

int Zelvo_OpenFile(int port, const char* path) {
  PortCall call(port, Reach::kThreads);
  if (!call) return 0;
  CloseWhatIsOpen(call);
  if (!call.Do(MP_OpenFile, path)) return 0;
  call.Record().open_mode = kFileOpen;
  return 1;
}

int Zelvo_CloseFile(int port) {
  PortCall call(port, Reach::kThreads);
  return call ? Close(call, kFileOpen) : 0;
}

int Zelvo_CloseStream(int port) {
  PortCall call(port, Reach::kThreads);
  return call ? Close(call, kStreamOpen) : 0;
}

int Zelvo_OpenStream(int port, const unsigned char* header, unsigned int length, unsigned int buffer_size) {
  return OpenStreamBy(port, buffer_size, [&](const PortCall& call) {
    _MP_STREAM_DATA_ data{0, length, const_cast<uint8_t*>(header)};
    return call.Do(MP_OpenStream, &data);
  });
}

int Zelvo_OpenStreamAdvanced(int port, int protocol, _ZELVO_SESSION_INFO_* session, unsigned int buffer_size) {
  return OpenStreamBy(port, buffer_size,
                      [&](const PortCall& call) { return call.Do(MP_OpenStreamAdvanced, protocol, session); });
}

int Zelvo_InputData(int port, const unsigned char* buffer, unsigned int length) {
  PortCall call(port);
  if (!call) return 0;
  _MP_STREAM_DATA_ data{1, length, const_cast<uint8_t*>(buffer)};
  // A stream that was opened without a header has none to compare: the first one tells its format.
  uint32_t same = 0;
  if (IsMediaHeader(buffer, length) && MP_CompareMediaHeader(call.Player(), data.data, length, &same) == MP_OK) {
    return same || ReopenStream(call, buffer);
  }
  return call.Do(MP_InputData, &data, 0);
}

int Zelvo_SetStreamOpenMode(int port, unsigned int mode) {
  PortCall call(port);
  _MP_STREAM_PARA_ para{};
  if (!call.Do(MP_GetStreamMode, &para)) return 0;
  para.open_mode = mode;
  return call.Do(MP_SetStreamMode, &para);
}

int Zelvo_GetStreamOpenMode(int port) {
  _MP_STREAM_PARA_ para{};
  return PortCall(port).Do(MP_GetStreamMode, &para) ? static_cast<int>(para.open_mode) : -1;
}

int Zelvo_SetSecretKey(int port, unsigned int type, const unsigned char* key, unsigned int length) {
  _MP_DECRYPT_KEY_ record{type, length, key};
  return PortCall(port).Do(MP_SetDecryptKey, &record, 0);
}

int Zelvo_SetSystemKeys(const unsigned char* text_key, const unsigned char* watermark_key) {
  PositionTextKey text;
  WatermarkKey watermark;
  if (text_key) std::copy_n(text_key, text.size(), text.begin());
  if (watermark_key) std::copy_n(watermark_key, watermark.size(), watermark.begin());
  SetSystemKeys(text_key ? &text : nullptr, watermark_key ? &watermark : nullptr);
  return 1;
}

int Zelvo_GetSourceBufferRemain(int port) {
  uint32_t waiting = 0;
  return PortCall(port).Do(MP_GetBufferValue, MP_BUFFER_SOURCE_WAITING, &waiting, 0) ? static_cast<int>(waiting) : -1;
}

int Zelvo_ResetSourceBuffer(int port) {
  return PortCall(port, Reach::kDecoder).Do(MP_ResetBuffer, MP_BUFFER_SOURCE, 0);
}

int Zelvo_ResetSourceBufFlag(int port) {
  return PortCall(port).Do(MP_ResetSourceBufFlag, 0);
}

int Zelvo_SetDisplayBuf(int port, unsigned int count) {
  PortCall call(port);
  if (!call) return 0;
  call.Record().display_buffers = count == 1 || count == 15 ? count : 6;
  return call.Do(MP_SetBufferValue, MP_BUFFER_VIDEO, count, 0);
}

int Zelvo_GetDisplayBuf(int port) {
  PortCall call(port);
  uint32_t count = 0;
  return call.Do(MP_GetBufferValue, MP_BUFFER_VIDEO, &count, 0) ? static_cast<int>(call.Record().display_buffers) : -1;
}

int Zelvo_ResetBuffer(int port, unsigned int type) {
  PortCall call(port, Reach::kDecoder);
  if (!call) return 0;
  switch (type) {
    case ZELVO_BUFFER_SOURCE:
      return call.Do(MP_ResetBuffer, MP_BUFFER_SOURCE, 0);
    case 2:
      return call.Result(MP_E_NOT_SUPPORTED);
    case ZELVO_BUFFER_PICTURES:
      return call.Do(MP_ResetBuffer, MP_BUFFER_VIDEO, 0);
    case ZELVO_BUFFER_SOUND:
      return call.Do(MP_ResetBuffer, MP_BUFFER_AUDIO, 1);
    default:
      return call.Result(MP_E_PARAMETER);
  }
}

int Zelvo_GetBufferValue(int port, unsigned int type) {
  constexpr Buffer kBuffers[] = {{MP_BUFFER_SOURCE, 0}, {MP_BUFFER_SOURCE, 0},        {MP_BUFFER_VIDEO, 0},
                                 {MP_BUFFER_AUDIO, 1},  {MP_BUFFER_VIDEO_WAITING, 0}, {MP_BUFFER_AUDIO_WAITING, 1}};
  PortCall call(port);
  if (!call) return -1;
  if (type < 1 || type > std::size(kBuffers)) {
    call.Result(MP_E_PARAMETER);
    return -1;
  }
  const Buffer& buffer = kBuffers[type - 1];
  uint32_t value = 0;
  return call.Do(MP_GetBufferValue, buffer.kind, &value, buffer.channel) ? static_cast<int>(value) : -1;
}
