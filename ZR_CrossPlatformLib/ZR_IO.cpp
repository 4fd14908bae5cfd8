/*
 * Wraps the C library's streams behind an opaque handle, with arguments checked before they reach
 * it. A handle comes from ZR_OpenFile and is dead after ZR_CloseFile.
 */
#include "ZR_CrossPlatformLib/ZR_IO.h"

#include <cstdio>

namespace {
FILE* Stream(ZR_FILE file) {
  return static_cast<FILE*>(file);
}
}  // namespace

ZR_FILE ZR_OpenFile(const char* path, ZR_IO_OPEN_MODE mode) {
  // Indexed by mode minus 1: kOpenAppend is 5 and so takes entry 4, "abe". The e closes the file
  // in a process started by exec.
  constexpr const char* kModes[] = {"rbe", "wbe", "rb+e", "wb+e", "abe", "ab+e"};
  if (!path || mode < kOpenRead || mode > kOpenAppendRead) return nullptr;
  return std::fopen(path, kModes[mode - kOpenRead]);
}

int ZR_CloseFile(ZR_FILE file) {
  return file ? std::fclose(Stream(file)) : 0;
}

uint32_t ZR_ReadFile(ZR_FILE file, uint32_t size, void* buffer) {
  return file && buffer ? static_cast<uint32_t>(std::fread(buffer, 1, size, Stream(file))) : 0;
}

uint32_t ZR_WriteFile(ZR_FILE file, uint32_t size, const void* buffer) {
  return file && buffer ? static_cast<uint32_t>(std::fwrite(buffer, 1, size, Stream(file))) : 0;
}

int64_t ZR_Seek(ZR_FILE file, int64_t offset, ZR_IO_SEEK_MODE mode) {
  constexpr int kOrigins[] = {SEEK_SET, SEEK_CUR, SEEK_END};
  // The mode is unsigned, so the upper bound alone keeps the index within kOrigins.
  if (!file || mode > kSeekEnd) return 0xFFFFFFFF;
  if (fseeko(Stream(file), offset, kOrigins[mode]) != 0) return -1;
  return ftello(Stream(file));
}

int64_t ZR_GetFileSize(ZR_FILE file) {
  if (!file) return 0;
  int64_t position = ftello(Stream(file));
  int64_t size = ZR_Seek(file, 0, kSeekEnd);
  // Measuring moves the stream to its end, so the saved position has to be restored.
  ZR_Seek(file, position, kSeekStart);
  return size;
}
