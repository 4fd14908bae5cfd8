/*
 * Spreads access units over worker threads in turn, one context to each, and keeps their effects
 * in stream order by ticket. submit waits until the chosen worker is idle, copies the state handed
 * over by the unit before, and wakes the worker. The worker decodes, hands over its own state,
 * then passes two gates in ticket order: released for the reference marking, called_back for the
 * output. The conditions that threads sleep on change under the mutex their waiters use, so no
 * wake-up is lost.
 */
#include <exception>

#include "codecs/avc/avc_decoder.h"
#include "codecs/avc/avc_progress.h"

// Each thread decodes a picture of its own. The next picture starts as soon as this one's first header is read, and
// follows it row by row; what leaves the decoder leaves it in the order of the stream.

void AVCDEC_wait_progress(AVCDEC_PICTURE* picture, int32_t row, int field) {
  std::unique_lock lock(picture->progress_lock);
  picture->progress_cond.wait(lock, [&] { return picture->progress[field].load(std::memory_order_acquire) >= row; });
}

void AVCDEC_frameworker_process_broadcast(AVCDEC_PICTURE* picture, int32_t value, int field) {
  {
    // The counter is atomic, but without the lock a waiter could test it, miss the notification
    // and then sleep on.
    const std::lock_guard lock(picture->progress_lock);
    picture->progress[field].store(value, std::memory_order_release);
  }
  picture->progress_cond.notify_all();
}

void AVCDEC_hand_over(AVCDEC_CONTEXT* ctx, bool valid) {
  AVCDEC_FRAME& frame = *ctx->frame;
  {
    const std::lock_guard lock(frame.handover_lock);
    // The first call wins until submit clears the flag. The call after decoding thus only matters
    // for a unit that ended without handing over, whose successor would otherwise wait forever.
    if (frame.handover_ready) return;
    // With a picture of its own the unit passes on the references as they are after its marking;
    // without one it passes on what it received.
    const bool marked = frame.picture >= 0;
    frame.handover.params = ctx->params;
    frame.handover.refs = marked ? frame.next_refs : frame.refs;
    frame.handover.poc = marked ? frame.next_poc : frame.poc;
    frame.handover_valid = valid;
    frame.handover_ready = true;
  }
  frame.handover_cond.notify_all();
}

void AVCDEC_wait_released(AVCDEC_CONTEXT* ctx) {
  AVCDEC_HANDLE* handle = ctx->handle;
  const uint64_t ticket = handle->workers[ctx->thread_index].ticket;
  std::unique_lock lock(handle->order_lock);
  // released equals the ticket once every earlier unit has been counted.
  handle->order_cond.wait(lock, [&] { return handle->released == ticket; });
}

namespace {

constexpr auto kFatal = static_cast<int32_t>(kCodecFatal);

// Counts an access unit of the stream and lets the next one pass.
void pass_on(AVCDEC_HANDLE* handle, uint64_t AVCDEC_HANDLE::*count) {
  {
    const std::lock_guard lock(handle->order_lock);
    ++(handle->*count);
  }
  // Waiters wait for different tickets, so waking just one could wake the wrong one.
  handle->order_cond.notify_all();
}

void AVCDEC_decode_one_frame_execute(AVCDEC_CONTEXT* ctx, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* record,
                                     uint64_t ticket) {
  AVCDEC_HANDLE* handle = ctx->handle;
  AVCDEC_begin_access_unit(ctx);
  const int32_t result = AVCDEC_decode_nalus(ctx, record);
  // Comes before the wait for earlier units, so that the next one can start meanwhile.
  AVCDEC_hand_over(ctx, result != kFatal);

  // Earlier pictures may still read what this one's marking removed.
  AVCDEC_wait_released(ctx);
  if (result != kFatal && ctx->frame->picture >= 0) {
    AVCDEC_commit_marking(ctx);
    AVCDEC_release_pictures(ctx);
  }
  if (result != kCodecOk && result != 0) handle->sticky_error.store(true);
  // Failed units pass both gates too; a skipped count would block all later tickets.
  pass_on(handle, &AVCDEC_HANDLE::released);

  {
    std::unique_lock lock(handle->order_lock);
    handle->order_cond.wait(lock, [&] { return handle->called_back == ticket; });
  }
  AVCDEC_call_back(ctx, result, record);
  // Counted only after the callback returns, so two callbacks never overlap.
  pass_on(handle, &AVCDEC_HANDLE::called_back);
}

void thread_loop(AVCDEC_WORKER* worker, AVCDEC_CONTEXT* ctx) {
  std::unique_lock lock(worker->lock);
  for (;;) {
    worker->cond.wait(lock, [&] { return worker->pending || worker->quit; });
    // pending is looked at before quit, so work already submitted is still done.
    if (!worker->pending) return;
    // record and ticket can be read unlocked, because submit doesn't touch them while pending is
    // set.
    lock.unlock();
    AVCDEC_decode_one_frame_execute(ctx, worker->record, worker->ticket);
    lock.lock();
    worker->pending = false;
    worker->cond.notify_all();
  }
}

void wait_idle(AVCDEC_WORKER* worker) {
  std::unique_lock lock(worker->lock);
  worker->cond.wait(lock, [&] { return !worker->pending; });
}

// Starts a context from where the access unit before it left the stream. False: that one failed.
bool take_over(AVCDEC_CONTEXT* ctx, AVCDEC_FRAME* before) {
  std::unique_lock lock(before->handover_lock);
  before->handover_cond.wait(lock, [&] { return before->handover_ready; });
  if (!before->handover_valid) return false;
  ctx->params = before->handover.params;
  ctx->frame->refs = before->handover.refs;
  ctx->frame->poc = before->handover.poc;
  // These may point to sets that the copy has just replaced.
  ctx->cur_sps = nullptr;
  ctx->cur_pps = nullptr;
  return true;
}

bool submit(AVCDEC_HANDLE* handle, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* record) {
  const uint64_t ticket = handle->submitted;
  const uint64_t count = static_cast<uint64_t>(handle->thread_count);
  // With 3 threads, ticket 7 goes to worker 1 and takes over from ticket 6 on worker 0.
  AVCDEC_WORKER* worker = &handle->workers[ticket % count];
  AVCDEC_CONTEXT* ctx = handle->ctxs[ticket % count];
  wait_idle(worker);
  // Tested after the wait, so that an error in this worker's last unit is noticed.
  if (handle->sticky_error.load()) return false;
  if (ticket > 0 && !take_over(ctx, handle->ctxs[(ticket - 1) % count]->frame)) return false;
  {
    const std::lock_guard lock(ctx->frame->handover_lock);
    // Must follow take_over: with a single thread both use the same frame, and clearing first
    // would wait forever. It must also precede the wake-up, or the next submit could take stale
    // state.
    ctx->frame->handover_ready = false;
  }
  {
    const std::lock_guard lock(worker->lock);
    worker->record = record;
    worker->ticket = ticket;
    worker->pending = true;
  }
  worker->cond.notify_all();
  // A refused unit uses up no ticket, so the gates still match.
  ++handle->submitted;
  return true;
}

}  // namespace

int32_t AVCDEC_decode_one_frame_mt(AVCDEC_HANDLE* handle, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* record) {
  const bool submitted = submit(handle, record);
  const std::lock_guard lock(handle->handle_lock);
  handle->busy = false;
  handle->handle_cond.notify_all();
  // Success only means that the unit was submitted; its decoding result goes to AVCDEC_call_back.
  return submitted ? int32_t{kCodecOk} : kFatal;
}

bool AVCDEC_DecoderInit_Mt(AVCDEC_HANDLE* handle) {
  try {
    for (int i = 0; i < handle->thread_count; ++i)
      handle->workers[i].thread = std::thread(thread_loop, &handle->workers[i], handle->ctxs[i]);
  } catch (const std::exception&) {
    // Also copes with a partial start, since threads that never started aren't joinable.
    AVCDEC_DecoderDestory_Mt(handle);
    return false;
  }
  return true;
}

void AVCDEC_WaitAllThreadsDone_Mt(AVCDEC_HANDLE* handle) {
  // An idle worker has also made its callback. The result holds only as long as nobody submits.
  for (int i = 0; i < handle->thread_count; ++i) wait_idle(&handle->workers[i]);
}

void AVCDEC_DecoderDestory_Mt(AVCDEC_HANDLE* handle) {
  for (int i = 0; i < handle->thread_count; ++i) {
    AVCDEC_WORKER& worker = handle->workers[i];
    {
      const std::lock_guard lock(worker.lock);
      worker.quit = true;
    }
    worker.cond.notify_all();
    if (worker.thread.joinable()) worker.thread.join();
  }
}
