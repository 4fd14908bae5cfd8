/*
 * Keeps one table of opened OpenAL devices for the whole process, with a context for each that is
 * made on first use. Players hold the lock use shared through SoundUse; Close takes it alone at
 * exit, so it waits for calls under way and later ones find ended set. The second lock, mutex,
 * keeps players from opening devices or creating contexts at the same time. InitOpenAl and
 * InitContext rely on their caller to hold a SoundUse.
 */
#include "AudioRender/SoundDevices.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <utility>

namespace {

struct Devices {
  std::shared_mutex use;
  bool ended = false;
  std::mutex mutex;
  uint32_t count = 0;
  std::chrono::steady_clock::time_point next_try = {};
  _SOUNDCARDINFO_ device[CInitAl::kMost] = {};
  ALCcontext* context[CInitAl::kMost] = {};

  void Open();
  void Close();
};

Devices& Get() {
  // Never deleted, so that a player destroyed very late can still take the lock and read ended.
  static Devices* const devices = [] {
    std::atexit([] { Get().Close(); });
    return new Devices;
  }();
  return *devices;
}

// On a machine without sound every frame asks, and every attempt costs time and a complaint of the sound system.
constexpr std::chrono::seconds kRetryInterval{5};

void Devices::Open() {
  const auto now = std::chrono::steady_clock::now();
  if (now < next_try) return;
  // Set before the search, so a failed one counts too: a query 3 seconds later returns at once and
  // finds no device.
  next_try = now + kRetryInterval;
  const char* name = alcGetString(nullptr, ALC_DEVICE_SPECIFIER);
  // The names follow one another, each closed by a zero, and an empty name ends the list. A device
  // that won't open uses up no index.
  for (; name && *name && count < CInitAl::kMost; name += std::strlen(name) + 1) {
    ALCdevice* opened = alcOpenDevice(name);
    if (!opened) continue;
    _SOUNDCARDINFO_& record = device[count];
    record.index = count++;
    record.device = opened;
    std::strncpy(record.name, name, sizeof(record.name) - 1);
  }
}

// At the end of the process. The sound system complains of devices that are left open.
void Devices::Close() {
  std::lock_guard lock(use);
  ended = true;
  // OpenAL wants this order: no context current, then the contexts destroyed, then their devices
  // closed.
  alcMakeContextCurrent(nullptr);
  for (uint32_t i = 0; i < count; ++i) {
    if (context[i]) alcDestroyContext(std::exchange(context[i], nullptr));
    alcCloseDevice(static_cast<ALCdevice*>(device[i].device));
  }
  count = 0;
}

}  // namespace

// lock_ is declared first and therefore taken before ended is read, which Close writes only under
// the exclusive lock.
SoundUse::SoundUse() : lock_(Get().use), is_there_(!Get().ended) {}

uint32_t CInitAl::InitOpenAl(_SOUNDCARDINFO_ (&devices)[kMost], uint32_t* count) {
  if (!alcIsExtensionPresent(nullptr, "ALC_ENUMERATION_EXT")) return kSoundNoEnumeration;
  Devices& all = Get();
  std::lock_guard lock(all.mutex);
  if (all.count == 0) all.Open();
  std::copy_n(all.device, kMost, devices);
  *count = all.count;
  return all.count ? kSoundOk : kSoundNoDevice;
}

uint32_t CInitAl::InitContext(uint32_t device) {
  Devices& all = Get();
  std::lock_guard lock(all.mutex);
  // count is 0 until InitOpenAl has found a device, so some query in the process has to come
  // before the first AR_SetParam.
  if (device >= all.count) return kSoundNoDevice;
  ALCcontext*& context = all.context[device];
  if (!context) context = alcCreateContext(static_cast<ALCdevice*>(all.device[device].device), nullptr);
  if (!context) return kSoundNoDevice;
  return alcMakeContextCurrent(context) ? kSoundOk : kSoundNoEnumeration;
}
