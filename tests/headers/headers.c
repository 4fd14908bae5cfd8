/* What a C application does: the public headers by themselves, the library by its exported names. */
#include <ZelvoAnalysis.h>
#include <ZelvoFile.h>
#include <ZelvoPlayer.h>
#include <Zelvoctl.h>
#include <stdio.h>

int main(void) {
  int port = -1;
  if (!Zelvo_GetPort(&port) || port != 0 || Zelvo_GetFileHeadLength() != 40) return 1;
  if (Zelvo_OpenFile(port, "/no/such/file") || Zelvo_GetLastError(port) == ZELVO_NOERROR) return 2;
  if (Zelvo_SetDeflash(port, 1, 2) || Zelvo_GetLastError(port) != ZELVO_NOT_SUPPORTED) return 3;
  if (!Zelvo_FreePort(port)) return 4;
  if (sizeof(_INTEL_INFO) != 95944) return 5;
  printf("version %08X %08X\n", Zelvo_GetSdkVersion(), MP_GetSdkVersion());
  return 0;
}
