#include "zelvoctl/PortCall.h"

#include <algorithm>

#include "ZelvoPlayer.h"
#include "common/PatientLock.h"
#include "zelvoctl/PortToHandle.h"

namespace {

constinit std::array<std::recursive_mutex, kPortCount> g_csPort;
// Held for both ports while the callback of one calls the other.
constinit std::array<std::recursive_mutex, kPortCount> g_visit;
// Calls that are ending the port's player.
constinit std::array<std::atomic<int>, kPortCount> g_ending;

}  // namespace

PortCall::PortCall(int port, Reach reach) : port_(port) {
  if (static_cast<unsigned>(port) >= kPortCount) return;
  const auto index = static_cast<size_t>(port);
  entered_ = EnterFromAnotherPort() && EnterPatiently(g_csPort[index], g_ending[index]);
  if (!entered_) {
    Record().SetErrorCode(MP_E_ORDER);
  } else if (Extend(reach)) {
    player_ = g_cPortToHandle.PortToHandle(port);
  }
}

// This call may wait for a callback of its port, and that one must not be waiting in a call for the port whose callback
// this is.
bool PortCall::EnterFromAnotherPort() {
  const int from = PortCallbackMark::Port();
  if (from < 0 || from == port_) return true;
  visit_[0] = {g_visit[static_cast<size_t>(std::min(from, port_))], std::defer_lock};
  visit_[1] = {g_visit[static_cast<size_t>(std::max(from, port_))], std::defer_lock};
  const std::atomic<int>& ending = g_ending[static_cast<size_t>(port_)];
  return EnterPatiently(visit_[0], ending) && EnterPatiently(visit_[1], ending);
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
