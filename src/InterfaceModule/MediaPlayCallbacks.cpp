/*
 * Hands the application's callbacks over to the player behind a handle. The functions share one
 * path: CallPlayer finds the player, takes its lock if it has one, calls the method of CMPManager
 * and returns its result. An unknown handle gives MP_E_HANDLE, a call that cannot enter
 * MP_E_ORDER, and a lack of memory MP_E_NO_MEMORY. Function pointers and user values are passed on
 * unchecked, so what a null function means is up to the player.
 */
#include "src/InterfaceModule/LockHandle.h"

// Uses CallPlayer rather than EndPlayer, as the other registrations do: it does not count as a
// call that ends the player's threads.
unsigned MP_RegisterFileIndexCB(void* handle, MP_FileIndexCB function, void* user) {
  return CallPlayer(handle, &CMPManager::RegisterFileIndexCB, function, user);
}

unsigned MP_RegisterPlayEndCB(void* handle, MP_PlayEndCB function, void* user) {
  return CallPlayer(handle, &CMPManager::RegisterPlayEndCB, function, user);
}

unsigned MP_RegisterDecodeCB(void* handle, MP_DecodeCB function, void* user, int channel) {
  return CallPlayer(handle, &CMPManager::RegisterDecodeCB, function, user, channel);
}

unsigned MP_RegisterDisplayCB(void* handle, MP_DisplayCB function, void* user, int region, int channel) {
  return CallPlayer(handle, &CMPManager::RegisterDisplayCB, function, user, region, channel);
}

// Here the threshold comes before the function, in the player's method as well; keep both orders
// alike.
unsigned MP_RegisterSourceBufCB(void* handle, int threshold, MP_SourceBufCB function, void* user, int reserved,
                                int channel) {
  return CallPlayer(handle, &CMPManager::RegisterSourceBufCB, threshold, function, user, reserved, channel);
}

unsigned MP_RegisterDisplayInnerCB(void* handle, MP_DisplayInnerCB function, void* user, int region, int channel) {
  return CallPlayer(handle, &CMPManager::RegisterDisplayInnerCB, function, user, region, channel);
}

unsigned MP_RegisterWatermarkCB(void* handle, MP_WatermarkCB function, void* user, int channel) {
  return CallPlayer(handle, &CMPManager::RegisterWatermarkCB, function, user, channel);
}

// The type goes first to the player, ahead of the function, as with MP_RegisterAdditionDataCB.
unsigned MP_RegisterEncryptTypeCB(void* handle, uint32_t type, MP_EncryptTypeCB function, void* user, int channel) {
  return CallPlayer(handle, &CMPManager::RegisterEncryptTypeCB, type, function, user, channel);
}

unsigned MP_RegisterDrawCB(void* handle, MP_DrawCB function, void* user, int region, int channel) {
  return CallPlayer(handle, &CMPManager::RegisterDrawCB, function, user, region, channel);
}

unsigned MP_RegisterIVSDrawFunCB(void* handle, MP_IVSDrawCB function, void* user, int region, int channel) {
  return CallPlayer(handle, &CMPManager::RegisterIVSDrawCB, function, user, region, channel);
}

unsigned MP_RegisterVideoDimensionCB(void* handle, MP_VideoDimensionCB function, void* user, int channel) {
  return CallPlayer(handle, &CMPManager::RegisterVideoDimensionCB, function, user, channel);
}

unsigned MP_RegisterPreRecordCB(void* handle, MP_PreRecordCB function, void* user, int channel) {
  return CallPlayer(handle, &CMPManager::RegisterPreRecordCB, function, user, channel);
}

unsigned MP_RegisterAdditionDataCB(void* handle, uint32_t type, MP_AdditionDataCB function, void* user, int channel) {
  return CallPlayer(handle, &CMPManager::RegisterAdditionDataCB, type, function, user, channel);
}

unsigned MP_RegisterRunTimeInfoCB(void* handle, MP_RunTimeInfoCB function, void* user, int channel) {
  return CallPlayer(handle, &CMPManager::RegisterRunTimeInfoCB, function, user, channel);
}

// Takes the same kind of callback as MP_RegisterRunTimeInfoCB, but goes to a method of its own,
// with the stage in front.
unsigned MP_RegisterRunTimeInfoCBEx(void* handle, int stage, MP_RunTimeInfoCB function, void* user, int channel) {
  return CallPlayer(handle, &CMPManager::RegisterRunTimeInfoCBEx, stage, function, user, channel);
}
