#pragma once

#include <cstdint>

// Files with 64-bit positions. Null handles and buffers are answered, never touched.

using ZR_FILE = void*;

enum ZR_IO_OPEN_MODE : uint32_t {
  kOpenRead = 1,
  kOpenWrite = 2,  // empties the file
  kOpenUpdate = 3,
  kOpenWriteRead = 4,  // empties the file
  kOpenAppend = 5,
  kOpenAppendRead = 6,
};

enum ZR_IO_SEEK_MODE : uint32_t { kSeekStart = 0, kSeekCurrent = 1, kSeekEnd = 2 };

// Null when the file can't be opened.
ZR_FILE ZR_OpenFile(const char* path, ZR_IO_OPEN_MODE mode);
// 0, or not when the last bytes could not be written.
int ZR_CloseFile(ZR_FILE file);
// Bytes read or written.
uint32_t ZR_ReadFile(ZR_FILE file, uint32_t size, void* buffer);
uint32_t ZR_WriteFile(ZR_FILE file, uint32_t size, const void* buffer);
// The new position; -1 when there is no such place, 0xFFFFFFFF for a null handle or another mode.
int64_t ZR_Seek(ZR_FILE file, int64_t offset, ZR_IO_SEEK_MODE mode);
// Leaves the position where it was.
int64_t ZR_GetFileSize(ZR_FILE file);
