/*
 * Maps a codec number from a media header to a constant description of how its sound is to be
 * decoded, by a linear search through a table built at compile time.
 */
#include "ZR_ADecode/SoundNature.h"

#include "ZR_ADecode/ADecoder.h"
#include "common/MediaTypes.h"

const SoundNature& SoundNatureOf(uint32_t codec) {
  // Static, since the function returns a reference that must stay valid after the call. With every
  // member at its default it says neither PCM nor decoder, which is how an unknown codec shows.
  static constexpr SoundNature kNone;
  // Members that a row leaves out keep their defaults.
  static constexpr struct {
    uint32_t codec;
    SoundNature nature;
  } kNatures[] = {
      {kCodecPcm, {.is_pcm = true, .is_interleaved = true}},
      {kCodecPcm7001, {.is_pcm = true, .is_interleaved = true}},
      {kCodecG711U, {.decoder = kAdecG711U, .is_interleaved = true, .usual_rate = 8000}},
      {kCodecG711A, {.decoder = kAdecG711A, .is_interleaved = true, .usual_rate = 8000}},
      {kCodecG722_1011, {.decoder = kAdecG722, .only_rate = 16000}},
      {kCodecG722_1012, {.decoder = kAdecG722, .only_rate = 16000}},
      {kCodecG722_1013, {.decoder = kAdecG722, .only_rate = 16000}},
      {kCodecG7221, {.decoder = kAdecG722, .only_rate = 16000}},
      {kCodecG726, {.decoder = kAdecG726, .usual_rate = 8000}},
      {kCodecG726_7261, {.decoder = kAdecG726, .usual_rate = 8000}},
      {kCodecG726_7262, {.decoder = kAdecG726_16, .usual_rate = 8000}},
      {kCodecMpegAudio, {.decoder = kAdecMpegAudio, .is_packed = true}},
      {kCodecAac, {.decoder = kAdecAac, .is_packed = true}},
  };
  for (const auto& entry : kNatures) {
    if (entry.codec == codec) return entry.nature;
  }
  return kNone;
}
