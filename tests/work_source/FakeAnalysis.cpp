/*
 * Answers the file analysis calls from the one FakeAnalysis that g_analysis points at, which has
 * to be set before a handle is created. The callback kept at registration is what Notify calls
 * later, and a release forgets it, so no Notify may follow.
 */
#include "tests/work_source/FakeAnalysis.h"

FakeAnalysis* g_analysis = nullptr;

void FakeAnalysis::AddKey(uint64_t position, uint32_t time, uint32_t frame, uint32_t reference, uint32_t distance) {
  FILEANA_KEYFRAME_NODE key = {};
  key.file_position = position;
  key.time_stamp = time;
  key.frame_number = frame;
  key.length = 10;
  key.reference = reference;
  key.reference_distance = distance;
  keys.push_back(key);
  // A deque leaves its elements in place when it grows at the end, so the links between earlier
  // nodes stay valid.
  if (keys.size() > 1) keys[keys.size() - 2].next = &keys.back();
}

unsigned FILEOP_Create(void** handle) {
  *handle = g_analysis;
  ++g_analysis->open_handles;
  return 0;
}

unsigned FILEOP_Release(void*) {
  // Runs while the callback is still set, so a test can let a notice finish here.
  if (g_analysis->on_release) g_analysis->on_release();
  g_analysis->callback = nullptr;
  --g_analysis->open_handles;
  return 0;
}

unsigned FILEOP_AnalzyeFile(void*, const char*, FILEANA_INFO* info) {
  *info = g_analysis->info;
  return g_analysis->info.system_format ? 0 : 0x80000006;
}

unsigned FILEOP_RegisterCallBack(void*, int type, FILEOP_CALLBACK callback, void* user) {
  if (type != 1) return 0x80000002;
  g_analysis->callback = callback;
  g_analysis->user = user;
  return 0;
}

unsigned FILEOP_GetFileIndex(void*, FILEANA_KEYFRAME_NODE* first, uint32_t* count) {
  if (g_analysis->keys.empty()) return 0x80000000;
  *first = g_analysis->keys.front();
  *count = static_cast<uint32_t>(g_analysis->keys.size());
  return 0;
}

unsigned FILEOP_GetFrameNum(void*, uint32_t* first_low, uint32_t* first_high, uint32_t* last_low, uint32_t* last_high) {
  *first_low = 1;
  *last_low = 500;
  *first_high = *last_high = 0;
  return 0;
}
