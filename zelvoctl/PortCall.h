#pragma once

#include <cstdint>

#include "common/Visit.h"
#include "zelvoctl/PortPara.h"

// What a call does to the player decides from where it may come.
enum class Reach {
  kPlayer,   // asks or sets something
  kDecoder,  // resets the decoder, so it waits for a decode callback to return
  kThreads,  // ends the player's threads, so it waits for every callback
};

// One call of an exported function for a port: every one of them begins with it. It holds the port's mutex and
// has the port's player, which is made when there is none.
//
// Whoever holds the mutex may be waiting for a callback. So a thread that is inside one waits for the mutex a
// short time only, and not at all while the player is being ended; then the call is refused with MP_E_ORDER,
// as is one that would wait for the very callback it comes from.
class PortCall {
 public:
  explicit PortCall(int port, Reach reach = Reach::kPlayer);
  ~PortCall();
  PortCall(const PortCall&) = delete;
  PortCall& operator=(const PortCall&) = delete;

  // False: no such port, refused, or no player. There is nothing to do but to return.
  explicit operator bool() const { return player_ != nullptr; }
  void* Player() const { return player_; }
  CPortPara& Record() const { return ::Record(port_); }
  int Port() const { return port_; }

  // Goes further than the call began. False when that is refused from here.
  bool Extend(Reach reach);

  // 1 for success; a failure is kept as the port's last error and gives 0.
  int Result(uint32_t code) const;
  // Calls one of the player's functions.
  template <typename Function, typename... Arguments>
  int Do(Function function, Arguments... arguments) const {
    return player_ ? Result(function(player_, arguments...)) : 0;
  }

 private:
  const int port_;
  Visit visit_;  // for the whole call: none of its steps is refused alone
  bool entered_ = false;
  bool ending_ = false;
  void* player_ = nullptr;
};
