#include <algorithm>
#include <chrono>
#include <exception>

#include "codecs/hevc/hevc_decoder.h"

// The caller's thread sets each access unit up, which takes microseconds and settles all that the next one needs. A
// frame thread then decodes it, following its references row by row, and calls back when those before it have. So
// threads share nothing but pictures, and only ever wait for earlier access units.

namespace {

constexpr auto kFatal = static_cast<int32_t>(kCodecFatal);

// A picture may have got all the rows that it wanted of a reference that failed further down. It fails all the same, so
// that the result doesn't depend on who was faster.
bool refers_to_failure(const HEVCDEC_CONTEXT& ctx) {
  const HevcCurrentSet& set = ctx.ref_pic_set;
  return ctx.predicted && std::any_of(set.refs, set.refs + set.count,
                                      [](const HevcReference& ref) { return ref.picture->failed.load(); });
}

int32_t HEVCDEC_DecodeOneFrame_MT(HEVCDEC_HANDLE* handle, uint64_t ticket) {
  const auto groups = static_cast<uint64_t>(handle->plan.group_count);
  HEVCDEC_THREAD_GROUP& group = handle->groups[ticket % groups];
  HEVCDEC_CONTEXT* ctx = group.ctx;
  auto result = static_cast<int32_t>(HEVCDEC_decode_nalus(ctx));
  {
    std::unique_lock lock(handle->order_mutex);
    group.cond.wait(lock, [&] { return handle->finished == ticket; });
  }
  if (result == int32_t{kCodecOk} && refers_to_failure(*ctx)) {
    HEVCDEC_thread_report_failure(ctx->current_picture);
    result = kFatal;
  }
  handle->called_back = ticket + 1;
  if (handle->callback && !handle->reset_flag) handle->callback(result, ctx->record, handle, 0, handle->callback_user);
  {
    const std::lock_guard lock(handle->order_mutex);
    ++handle->finished;
  }
  handle->groups[(ticket + 1) % groups].cond.notify_one();
  handle->finished_cond.notify_all();
  return result;
}

// A caller that was refused tries again when the callback wakes it, a moment before that thread is free; refused once
// more, it would sleep. The wait has an end because the callback may be waiting for the caller.
bool oldest_finishes(HEVCDEC_HANDLE* handle) {
  std::unique_lock lock(handle->order_mutex);
  const uint64_t oldest = handle->submitted - static_cast<uint64_t>(handle->plan.group_count);
  return handle->called_back > oldest &&
         handle->finished_cond.wait_for(lock, std::chrono::milliseconds(1), [&] { return handle->finished > oldest; });
}

void frame_worker_thread(HEVCDEC_HANDLE* handle, int index) {
  const auto groups = static_cast<uint64_t>(handle->plan.group_count);
  for (auto ticket = static_cast<uint64_t>(index);; ticket += groups) {
    {
      std::unique_lock lock(handle->order_mutex);
      handle->groups[index].cond.wait(lock, [&] { return handle->submitted > ticket || handle->stop_flag; });
      if (handle->submitted <= ticket) return;
    }
    HEVCDEC_DecodeOneFrame_MT(handle, ticket);
  }
}

}  // namespace

void HEVCDEC_thread_report_progress(HEVCDEC_PICTURE* picture, int32_t rows) {
  {
    const std::lock_guard lock(picture->progress_mutex);
    picture->progress.store(rows, std::memory_order_release);
  }
  picture->progress_cond.notify_all();
}

void HEVCDEC_thread_report_failure(HEVCDEC_PICTURE* picture) {
  {
    const std::lock_guard lock(picture->progress_mutex);
    picture->failed = true;
  }
  picture->progress_cond.notify_all();
}

bool HEVCDEC_thread_sleep_for_progress(HEVCDEC_PICTURE* picture, int32_t rows) {
  std::unique_lock lock(picture->progress_mutex);
  picture->progress_cond.wait(lock, [&] { return picture->progress >= rows || picture->failed; });
  return picture->progress >= rows;
}

bool HEVCDEC_submit(HEVCDEC_HANDLE* handle, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* record) {
  const uint64_t ticket = handle->submitted;
  const auto groups = static_cast<uint64_t>(handle->plan.group_count);
  if (ticket - handle->finished == groups && !oldest_finishes(handle)) return false;
  HEVCDEC_THREAD_GROUP& group = handle->groups[ticket % groups];
  HEVCDEC_set_up_access_unit(group.ctx, record);
  {
    const std::lock_guard lock(handle->order_mutex);
    ++handle->submitted;
  }
  if (!(handle->plan.thread_mode & kHevcFrameThreads)) return HEVCDEC_DecodeOneFrame_MT(handle, ticket) != kFatal;
  group.cond.notify_one();
  return true;
}

void park_frame_worker_threads(HEVCDEC_HANDLE* handle) {
  if (!(handle->plan.thread_mode & kHevcFrameThreads)) return;
  std::unique_lock lock(handle->order_mutex);
  handle->finished_cond.wait(lock, [&] { return handle->finished == handle->submitted; });
}

bool HEVCDEC_thread_init(HEVCDEC_HANDLE* handle) {
  for (int i = 0; i < handle->plan.group_count; ++i) {
    HEVCDEC_THREAD_GROUP& group = handle->groups[i];
    if (group.ctx->job_pool && !group.ctx->job_pool->Start(handle->plan.instance_count)) return false;
    try {
      if (handle->plan.thread_mode & kHevcFrameThreads)
        group.frame_thread = std::thread(frame_worker_thread, handle, i);
    } catch (const std::exception&) {
      return false;
    }
  }
  return true;
}

// The threads finish what was submitted before they end.
void HEVCDEC_thread_free(HEVCDEC_HANDLE* handle) {
  {
    const std::lock_guard lock(handle->order_mutex);
    handle->stop_flag = true;
  }
  for (HEVCDEC_THREAD_GROUP& group : handle->groups) {
    group.cond.notify_one();
    if (group.frame_thread.joinable()) group.frame_thread.join();
  }
}
