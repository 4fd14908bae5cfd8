// Functions that only refuse.

#include "ZelvoPlayer.h"
#include "Zelvoctl.h"
#include "zelvoctl/PortCall.h"

#define ZELVO_REFUSE(name, failure)            \
  int name(int port, ...) {                    \
    PortCall call(port);                       \
    if (call) call.Result(MP_E_NOT_SUPPORTED); \
    return failure;                            \
  }
ZELVO_UNSUPPORTED_FUNCTIONS(ZELVO_REFUSE)

int Zelvo_SetPreRecordFlag(int port, ...) {
  if (static_cast<unsigned>(port) < kPortCount) Record(port).SetErrorCode(MP_E_NOT_SUPPORTED);
  return 0;
}

int Zelvo_SetPreRecordCallBack(int port, ...) {
  return Zelvo_SetPreRecordFlag(port);
}

int Zelvo_SetColor(int port, unsigned int, int brightness, int contrast, int saturation, int hue) {
  constexpr int kMost = 128;
  PortCall call(port);
  bool good = brightness <= kMost && contrast <= kMost && saturation <= kMost && hue <= kMost;
  return call ? call.Result(good ? MP_E_NOT_SUPPORTED : MP_E_PARAMETER) : 0;
}

int Zelvo_FEC_Capture(int port, unsigned int, unsigned int, char* path) {
  PortCall call(port);
  return call ? call.Result(path ? MP_E_NOT_SUPPORTED : MP_E_PARAMETER) : 0;
}

int Zelvo_GetFileHeadLength(void) {
  return ZELVO_MEDIA_HEADER_SIZE;
}
int Zelvo_GetSparePortNum(void) {
  return -1;
}
int Zelvo_GetDDrawDeviceTotalNums(void) {
  return 1;
}
int Zelvo_InitDDraw(void*) {
  return 0;
}
int Zelvo_RealeseDDraw(void) {
  return 0;
}
int Zelvo_InitDDrawDevice(void) {
  return 0;
}
void Zelvo_ReleaseDDrawDevice(void) {}
int Zelvo_SetDDrawDevice(int, unsigned int) {
  return 0;
}
int Zelvo_SetDDrawDeviceEx(int, unsigned int, unsigned int) {
  return 0;
}
