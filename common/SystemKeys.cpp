/*
 * Keeps two optional keys for the whole process behind one mutex; the getters return copies, so
 * none sees a key half replaced by a setter on another thread.
 */
#include "common/SystemKeys.h"

#include <mutex>

namespace {

std::mutex g_mutex;
std::optional<PositionTextKey> g_text;
std::optional<WatermarkKey> g_watermark;

}  // namespace

void SetSystemKeys(const PositionTextKey* text, const WatermarkKey* watermark) {
  std::lock_guard lock(g_mutex);
  if (text) g_text = *text;
  if (watermark) g_watermark = *watermark;
}

std::optional<PositionTextKey> GetPositionTextKey() {
  std::lock_guard lock(g_mutex);
  return g_text;
}

std::optional<WatermarkKey> GetWatermarkKey() {
  std::lock_guard lock(g_mutex);
  return g_watermark;
}
