// The functions that applications call.

#include <new>

#include "FileOperator/CFileManager.h"

namespace {

CFileManager* At(void* handle) {
  return static_cast<CFileManager*>(handle);
}

// What a file makes the library ask for may be more than there is.
template <typename Function>
uint32_t Call(void* handle, Function function) {
  // The handle is cast without a check of what it points to, so beyond null it must be one that
  // FILEOP_Create gave out and that hasn't been released.
  if (!handle) return kFileNoHandle;
  try {
    return function(*At(handle));
  } catch (const std::exception&) {
    // Stands for whatever derives from std::exception, not for a failed allocation alone, so that
    // none of these leaves through the public functions.
    return kFileNoMemory;
  }
}

void Split(uint64_t value, uint32_t* low, uint32_t* high) {
  *low = static_cast<uint32_t>(value);
  *high = static_cast<uint32_t>(value >> 32);
}

}  // namespace

unsigned int FILEOP_Create(void** handle) {
  if (!handle) return kFileArgument;
  *handle = nullptr;
  // The caller's handle is null by now and is set only when the constructor has finished, so a
  // failed creation leaves null behind.
  try {
    *handle = new CFileManager;
  } catch (const std::bad_alloc&) {
    return kFileNoMemory;
  }
  return kFileOk;
}

unsigned int FILEOP_Release(void* handle) {
  // Deleting null does nothing, so a null handle is answered with success here, unlike in the
  // functions that go through Call.
  delete At(handle);
  return kFileOk;
}

unsigned int FILEOP_AnalzyeFile(void* handle, const char* path, FILEANA_INFO* info) {
  return Call(handle, [&](CFileManager& manager) { return manager.OpenFile(path, info); });
}

unsigned int FILEOP_RegisterCallBack(void* handle, int type, FILEOP_CALLBACK callback, void* user) {
  return Call(handle, [&](CFileManager& manager) { return manager.RegisterCallBack(type, callback, user); });
}

unsigned int FILEOP_GetFileIndex(void* handle, FILEANA_KEYFRAME_NODE* first, uint32_t* count) {
  return Call(handle, [&](CFileManager& manager) {
    // Without a source there is no index to ask, and the manager's answer is "not ready" instead
    // of a call through null.
    return manager.Source() ? manager.Source()->GetFileIndex(first, count) : uint32_t{kFileNotReady};
  });
}

unsigned int FILEOP_GetFilePosBy(void* handle, int type, MEDIA_SYSTEM_TIME* time, uint32_t /*frame_high*/,
                                 uint32_t frame_low, uint32_t /*stamp_high*/, uint32_t stamp_low,
                                 FILEANA_KEYFRAME_NODE* found) {
  // The high words of frame number and time stamp are dropped here: only the low 32 bits reach the
  // search.
  return Call(handle,
              [&](CFileManager& manager) { return manager.GetFilePosBy(type, time, frame_low, stamp_low, found); });
}

unsigned int FILEOP_GetProgress(void* handle, int type, float* percent) {
  float progress = 0;
  const uint32_t result = Call(handle, [&](CFileManager& manager) { return manager.GetProgress(type, &progress); });
  // Written on failure too: a null handle gives 0 percent along with its error. A caller that
  // wants only the result may pass null.
  if (percent) *percent = progress;
  return result;
}

unsigned int FILEOP_GetFrameNum(void* handle, uint32_t* first_low, uint32_t* first_high, uint32_t* last_low,
                                uint32_t* last_high) {
  return Call(handle, [&](CFileManager& manager) {
    // The lambda's return type is deduced, so each return must have the same type; hence the enum
    // values are converted to uint32_t.
    if (!manager.Source()) return uint32_t{kFileNotReady};
    uint64_t first = 0, last = 0;
    const uint32_t result = manager.Source()->GetFrameNum(&first, &last);
    if (result != kFileOk) return result;
    // Tested after the source has answered, so its error comes before a wrong argument. The
    // outputs are written only when all four are there.
    if (!first_low || !first_high || !last_low || !last_high) return uint32_t{kFileArgument};
    // Each number goes out as two halves: 0x100000005 becomes low 5 and high 1.
    Split(first, first_low, first_high);
    Split(last, last_low, last_high);
    return result;
  });
}

unsigned int FILEOP_GetPacket(void* handle, PACKET_INFO_EX* packet) {
  return Call(handle, [&](CFileManager& manager) { return manager.GetPacket(packet); });
}

unsigned int FILEOP_GetClip(void* handle, const char* source, const CLIP_INFO* clip, const char* output) {
  return Call(handle, [&](CFileManager& manager) { return manager.GetClip(source, clip, output); });
}

unsigned int FILEOP_AddToFilePool(void* handle, const char* path, const CLIP_INFO* clip) {
  return Call(handle, [&](CFileManager& manager) { return manager.AddToFilePool(path, clip); });
}

unsigned int FILEOP_ClearFilePool(void* handle) {
  return Call(handle, [&](CFileManager& manager) { return manager.ClearFilePool(); });
}

unsigned int FILEOP_MergeFiles(void* handle, const char* output) {
  return Call(handle, [&](CFileManager& manager) { return manager.MergeFiles(output); });
}

unsigned int FILEOP_Stop(void* handle) {
  return Call(handle, [&](CFileManager& manager) { return manager.Stop(); });
}
