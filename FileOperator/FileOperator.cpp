// The functions that applications call.

#include <new>

#include "FileOperator/CFileManager.h"

namespace {

CFileManager* At(void* handle) {
  return static_cast<CFileManager*>(handle);
}

// For functions that need an analysed file.
template <typename Function>
uint32_t WithSource(void* handle, Function function) {
  if (!handle) return kFileNoHandle;
  IFileOpSource* source = At(handle)->Source();
  return source ? function(*source) : uint32_t{kFileNotReady};
}

void Split(uint64_t value, uint32_t* low, uint32_t* high) {
  if (low) *low = static_cast<uint32_t>(value);
  if (high) *high = static_cast<uint32_t>(value >> 32);
}

}  // namespace

unsigned int FILEOP_Create(void** handle) {
  if (!handle) return kFileArgument;
  *handle = new (std::nothrow) CFileManager;
  return *handle ? kFileOk : kFileNoMemory;
}

unsigned int FILEOP_Release(void* handle) {
  delete At(handle);
  return kFileOk;
}

unsigned int FILEOP_AnalzyeFile(void* handle, const char* path, FILEANA_INFO* info) {
  return handle ? At(handle)->OpenFile(path, info) : uint32_t{kFileNoHandle};
}

unsigned int FILEOP_RegisterCallBack(void* handle, int type, FILEOP_CALLBACK callback, void* user) {
  return handle ? At(handle)->RegisterCallBack(type, callback, user) : uint32_t{kFileNoHandle};
}

unsigned int FILEOP_GetFileIndex(void* handle, FILEANA_KEYFRAME_NODE* first, uint32_t* count) {
  return WithSource(handle, [&](IFileOpSource& source) { return source.GetFileIndex(first, count); });
}

unsigned int FILEOP_GetFilePosBy(void* handle, int type, MEDIA_SYSTEM_TIME* time, uint32_t /*frame_high*/,
                                 uint32_t frame_low, uint32_t /*stamp_high*/, uint32_t stamp_low,
                                 FILEANA_KEYFRAME_NODE* found) {
  return WithSource(
      handle, [&](IFileOpSource& source) { return source.GetFilePosBy(type, time, frame_low, stamp_low, found); });
}

unsigned int FILEOP_GetProgress(void* handle, int type, float* percent) {
  if (!handle) return kFileNoHandle;
  float progress = 0;
  const uint32_t result = At(handle)->GetProgress(type, &progress);
  if (percent) *percent = progress;
  return result;
}

unsigned int FILEOP_GetFrameNum(void* handle, uint32_t* first_low, uint32_t* first_high, uint32_t* last_low,
                                uint32_t* last_high) {
  return WithSource(handle, [&](IFileOpSource& source) {
    uint64_t first = 0, last = 0;
    const uint32_t result = source.GetFrameNum(&first, &last);
    if (result != kFileOk) return result;
    Split(first, first_low, first_high);
    Split(last, last_low, last_high);
    return result;
  });
}
