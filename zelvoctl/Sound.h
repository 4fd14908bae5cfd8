#pragma once

#include <array>
#include <atomic>

#include "zelvoctl/PortCall.h"

// One port at a time owns the sound; others may have theirs beside it. A port becomes or stops being the owner
// only under its own mutex. Whoever holds a port's mutex may wait for that of the owner, never the reverse.
constexpr int kNobody = -1;
extern constinit std::atomic<int> g_nSoundPlay;                           // the owner
extern constinit std::array<std::atomic<bool>, kPortCount> g_bPlaySound;  // whose sound is on

// Before a port is stopped, closed or freed.
void EndSound(const PortCall& call);

// Decoding without display gives its sound to the application only.
void SetSoundHeard(const PortCall& call, bool heard);
