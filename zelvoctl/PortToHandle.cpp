/*
 * Makes players on demand and gives them back. A port counts as taken while its record has a
 * player, and g_csPortManager guards that change.
 */
#include "zelvoctl/PortToHandle.h"

#include "ZelvoPlayer.h"
#include "zelvoctl/PortPara.h"

CPortToHandle g_cPortToHandle;

namespace {

constinit std::recursive_mutex g_csPortManager;

constexpr _THREAD_STATUS_ kCallerSerialises = 1;

void* CreatePlayer(CPortPara& record) {
  void* player = nullptr;
  uint32_t result = MP_CreateHandle(&player, kCallerSerialises, record.Port());
  if (result != MP_OK) {
    record.SetErrorCode(result);
    return nullptr;
  }
  record.player = player;
  return player;
}

}  // namespace

void* CPortToHandle::PortToHandle(int port) {
  CPortPara& record = Record(port);
  // The usual case needs no lock, as the pointer is atomic. It is read again under the lock
  // because GetPort may have made a player meanwhile.
  if (void* player = record.player) return player;
  std::lock_guard lock(g_csPortManager);
  void* player = record.player;
  return player ? player : CreatePlayer(record);
}

bool CPortToHandle::GetPort(int* port) {
  std::lock_guard lock(g_csPortManager);
  for (CPortPara& record : g_cPortPara) {
    if (record.player) continue;
    if (!CreatePlayer(record)) return false;
    *port = record.Port();
    return true;
  }
  return false;
}

bool CPortToHandle::FreePort(int port) {
  CPortPara& record = Record(port);
  void* player = record.player;
  MP_Stop(player);
  if (MP_Close(player) == MP_OK) record.open_mode = kNothingOpen;
  uint32_t result = MP_DestroyHandle(player);
  if (result != MP_OK) {
    record.SetErrorCode(result);
    // The player stays in the record, so the port remains taken.
    return false;
  }
  std::lock_guard lock(g_csPortManager);
  // Both changes happen under one lock, so GetPort cannot hand out the port with old settings.
  record.Reset();
  record.player = nullptr;
  return true;
}
