#pragma once

// Which port has a player. Guarded by a lock of its own that is held only to look and to change the table:
// players are made under it, but stopped and closed outside.
class CPortToHandle {
 public:
  // The player of a port, made when it has none. Null when that fails; the port's last error tells why.
  void* PortToHandle(int port);
  // The lowest port without a player gets one.
  bool GetPort(int* port);
  // Stops, closes and destroys the player. The caller holds the port's mutex.
  bool FreePort(int port);
};

extern CPortToHandle g_cPortToHandle;
