/*
 * Binds each codec library's functions into a constant table that lives as long as the program, so
 * adapters can hold references to it.
 */
#include "ZR_ADecode/AudioLibraries.h"

#include "codecs/audio/audio_codecs.h"

const AudioLibrary& GetG711Library() {
  static constexpr AudioLibrary library{VEK_G711DEC_GetMemSize, VEK_G711DEC_Create, VEK_G711DEC_Decode};
  return library;
}

const AudioLibrary& GetG722Library() {
  static constexpr AudioLibrary library{VEK_G722DEC_GetMemSize, VEK_G722DEC_Create, VEK_G722DEC_Decode};
  return library;
}

const AudioLibrary& GetG726Library() {
  static constexpr AudioLibrary library{VEK_G726DEC_GetMemSize, VEK_G726DEC_Create, VEK_G726DEC_Decode};
  return library;
}

const AudioLibrary& GetMpegAudioLibrary() {
  // Alone in having a destroy function; for the others it stays null and freeing the memory block
  // is enough.
  static constexpr AudioLibrary library{VEK_MPAUDDEC_GetMemSize, VEK_MPAUDDEC_Create, VEK_MPAUDDEC_Decode,
                                        VEK_MPAUDDEC_Destroy};
  return library;
}

const AudioLibrary& GetAacLibrary() {
  static constexpr AudioLibrary library{VEK_AACDEC_GetMemSize, VEK_AACDEC_Create, VEK_AACDEC_Decode};
  return library;
}
