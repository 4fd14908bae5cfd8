/*
 * Replaces an open stream by one with a new header, on the same player. ReopenStream first reads
 * what must survive, then closes, resets the record, and sets everything up again through the
 * public functions. Those take the port's mutex once more, which works because it is recursive.
 */
#include "zelvoctl/Reopen.h"

#include <string.h>

#include <algorithm>

#include "ZelvoPlayer.h"
#include "common/MediaHeader.h"
#include "zelvoctl/Sound.h"

namespace {

// The application's key, for as long as the player that holds it is closed.
class KeptKey {
 public:
  // A plain memset before the end of an object's life may be optimised away; this one is not.
  ~KeptKey() { explicit_bzero(bytes_, sizeof(bytes_)); }

  uint32_t TakeFrom(void* player) {
    _MP_DECRYPT_KEY_ key{};
    uint32_t result = MP_GetDecryptKey(player, &key, 0);
    if (result == MP_OK && key.key && key.length > 0 && key.length <= sizeof(bytes_) * 8) {
      type_ = key.type;
      length_ = key.length;
      // The length counts bits and is rounded up to bytes: 128 gives 16, the whole array.
      std::copy_n(key.key, (length_ + 7) / 8, bytes_);
    }
    return result;
  }
  void GiveBack(int port) const {
    if (length_) Zelvo_SetSecretKey(port, type_, bytes_, length_);
  }

 private:
  uint8_t bytes_[16] = {};
  uint32_t type_ = 0;
  uint32_t length_ = 0;
};

void RestoreSpeed(int port, int speed) {
  // Each call is one place in the table of speeds: 4 takes two calls of Zelvo_Fast, -4 two of
  // Zelvo_Slow, and 1 none.
  for (int step = 1; step < speed; step *= 2) Zelvo_Fast(port);
  for (int step = -1; step > speed; step *= 2) Zelvo_Slow(port);
}

}  // namespace

bool IsMediaHeader(const uint8_t* buffer, uint32_t length) {
  _VEK_MEDIAINFO_ header;
  return buffer && length == _VEK_MEDIAINFO_::kSize && ReadMediaHeader({buffer, length}, &header) &&
         (header.Is("4HRZ") || header.Is("IMRZ") || header.Is("4MSZ"));
}

int ReopenStream(PortCall& call, const uint8_t* header) {
  constexpr uint32_t kDefaultBufferSize = 0x200000;
  constexpr int kDisplayFilter = 0x10;
  const int port = call.Port();
  CPortPara& record = call.Record();

  if (!call.Extend(Reach::kThreads)) return 0;

  uint32_t buffer_size = 0;
  _MP_STREAM_PARA_ para{};
  KeptKey key;
  int speed = 1;
  // All of this is read before the close, so a failure here leaves the stream open.
  if (!call.Do(MP_GetPreBufSize, &buffer_size) || !call.Do(MP_GetStreamMode, &para) ||
      !call.Result(key.TakeFrom(call.Player())) || !call.Do(MP_GetPlaySpeed, &speed)) {
    return 0;
  }
  // Copied now because ResetParas clears them.
  const auto draw = record.GetDraw(0);
  void* const window = record.window;
  const int display_type = record.display_type;

  if (MP_Close(call.Player()) == MP_OK) {
    if (record.open_mode != kStreamOpen) return call.Result(MP_E_ORDER);
    record.open_mode = kNothingOpen;
  }
  record.ResetParas();
  MP_SetStreamMode(call.Player(), &para);
  if (draw.function) Zelvo_RegisterDrawFun(port, draw.function, draw.user);
  key.GiveBack(port);

  if (!Zelvo_OpenStream(port, header, _VEK_MEDIAINFO_::kSize, buffer_size ? buffer_size : kDefaultBufferSize)) return 0;
  if ((display_type & kDisplayFilter) && MP_SetDisplayType(call.Player(), display_type) == MP_OK) {
    record.display_type = display_type;
  }
  // Zelvo_Play would answer for the sound too, which the new stream need not have. The wish for it stays.
  std::atomic<bool>& sound = g_bPlaySound[static_cast<size_t>(port)];
  // Switched off only while Zelvo_Play runs, and put back before its result is looked at.
  const bool sound_on = sound.exchange(false);
  const int plays = Zelvo_Play(port, window);
  sound = sound_on;
  if (!plays) return 0;
  if (sound_on) Zelvo_PlaySound(port);
  RestoreSpeed(port, speed);
  return 1;
}
