#include "ZelvoPlayer.h"
#include "Zelvoctl.h"
#include "common/Stages.h"
#include "zelvoctl/Sound.h"

constinit std::atomic<int> g_nSoundPlay = kNobody;
constinit std::array<std::atomic<bool>, kPortCount> g_bPlaySound;

namespace {

constexpr int kPlayed = 0;
constexpr int kSkipped = 1;

std::atomic<bool>& SoundOn(const PortCall& call) {
  return g_bPlaySound[static_cast<size_t>(call.Port())];
}

uint32_t SetSkipped(const PortCall& call, int skipped) {
  return MP_SetSkipType(call.Player(), MP_SKIP_AUDIO, skipped);
}

// The owner's call.
bool GiveUpSound(const PortCall& call) {
  bool accepted = SetSkipped(call, kSkipped) == MP_OK;
  SoundOn(call) = false;
  g_nSoundPlay = kNobody;
  return accepted;
}

int StopSharedSound(const PortCall& call) {
  if (!SoundOn(call)) return call.Result(MP_E_ORDER);
  if (!call.Do(MP_SetSkipType, MP_SKIP_AUDIO, kSkipped)) return 0;
  SoundOn(call) = false;
  return 1;
}

// False when another port keeps it.
bool ClaimSound(const PortCall& call) {
  for (;;) {
    int owner = kNobody;
    if (g_nSoundPlay.compare_exchange_strong(owner, call.Port()) || owner == call.Port()) return true;
    if (!Zelvo_StopSound() && g_nSoundPlay == owner) return false;
  }
}

}  // namespace

void EndSound(const PortCall& call) {
  if (g_nSoundPlay == call.Port()) {
    GiveUpSound(call);
  } else if (SoundOn(call)) {
    StopSharedSound(call);
  }
}

void SetSoundHeard(const PortCall& call, bool heard) {
  MP_SetDecodeType(call.Player(), heard ? kTypeHeard : kTypeUnheard, kChannelAudio);
}

int Zelvo_PlaySound(int port) {
  PortCall call(port);
  if (!call) return 0;
  bool had_it = g_nSoundPlay == port;
  if (!ClaimSound(call)) return call.Result(MP_E_ORDER);
  int played = call.Do(MP_SetSkipType, MP_SKIP_AUDIO, kPlayed);
  if (played) {
    SoundOn(call) = true;
  } else if (!had_it) {
    g_nSoundPlay = kNobody;
  }
  return played;
}

int Zelvo_StopSound(void) {
  for (int owner = g_nSoundPlay; owner != kNobody; owner = g_nSoundPlay) {
    PortCall call(owner);
    if (!call) return 0;
    // While this thread waited for the owner, the sound may have gone on to another port.
    if (g_nSoundPlay == owner) return GiveUpSound(call);
  }
  return 0;
}

int Zelvo_PlaySoundShare(int port) {
  PortCall call(port);
  if (!call.Do(MP_SetSkipType, MP_SKIP_AUDIO, kPlayed)) return 0;
  SoundOn(call) = true;
  return 1;
}

int Zelvo_StopSoundShare(int port) {
  PortCall call(port);
  return call ? StopSharedSound(call) : 0;
}

int Zelvo_SetVolume(int port, unsigned short volume) {
  return PortCall(port).Do(MP_SetVolume, volume);
}

unsigned short Zelvo_GetVolume(int port) {
  uint16_t volume = 0;
  return PortCall(port).Do(MP_GetVolume, &volume) ? volume : 0;
}
