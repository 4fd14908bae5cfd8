#include "ZR_ADecode/AudioLibraries.h"

const AudioLibrary* GetG711Library() {
  return nullptr;
}

const AudioLibrary* GetG722Library() {
  return nullptr;
}

const AudioLibrary* GetG726Library() {
  return nullptr;
}

const AudioLibrary* GetMpegAudioLibrary() {
  return nullptr;
}

const AudioLibrary* GetAacLibrary() {
  return nullptr;
}
