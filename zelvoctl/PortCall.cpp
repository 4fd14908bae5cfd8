/*
 * Takes the port's mutex, finds or makes its player and begins a visit to it; the destructor
 * releases the mutex. A refused step leaves player_ null and an error in the port's record, but a
 * port out of range has no record to keep one.
 */
#include "zelvoctl/PortCall.h"

#include <array>
#include <mutex>

#include "ZelvoPlayer.h"
#include "common/PatientLock.h"
#include "zelvoctl/PortToHandle.h"

namespace {

constinit std::array<std::recursive_mutex, kPortCount> g_csPort;
// Calls that are ending the port's player.
constinit std::array<std::atomic<int>, kPortCount> g_ending;

}  // namespace

PortCall::PortCall(int port, Reach reach) : port_(port) {
  // The cast turns a negative port into a huge number, so one comparison covers both ends.
  if (static_cast<unsigned>(port) >= kPortCount) return;
  const auto index = static_cast<size_t>(port);
  entered_ = EnterPatiently(g_csPort[index], g_ending[index]);
  if (!entered_) {
    Record().SetErrorCode(MP_E_ORDER);
  } else if (Extend(reach)) {
    void* const player = g_cPortToHandle.PortToHandle(port);
    if (!player || visit_.Begin(player)) {
      player_ = player;
    } else {
      Record().SetErrorCode(MP_E_ORDER);
    }
  }
}

PortCall::~PortCall() {
  const auto index = static_cast<size_t>(port_);
  if (ending_) --g_ending[index];
  if (entered_) g_csPort[index].unlock();
}

bool PortCall::Extend(Reach reach) {
  if ((reach == Reach::kThreads && InCallback()) || (reach == Reach::kDecoder && InDecodeCallback())) {
    Record().SetErrorCode(MP_E_ORDER);
    return false;
  }
  // Counted once however often the call is extended, since the destructor subtracts one only.
  if (reach == Reach::kThreads && !ending_) {
    ++g_ending[static_cast<size_t>(port_)];
    ending_ = true;
  }
  return true;
}

int PortCall::Result(uint32_t code) const {
  if (code == MP_OK) return 1;
  Record().SetErrorCode(code);
  return 0;
}
