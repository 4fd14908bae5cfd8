/*
 * Runs numbered jobs on a fixed set of threads. Execute publishes a run under pool_mutex_, the
 * Work loops draw job numbers from it, and the last job to finish wakes Execute. Progress counters
 * have a mutex of their own, apart from the drawing of jobs.
 */
#include "codecs/hevc/hevc_job_pool.h"

#include <algorithm>
#include <exception>

HEVCDEC_JOB_POOL::~HEVCDEC_JOB_POOL() {
  {
    const std::lock_guard lock(pool_mutex_);
    stop_ = true;
  }
  work_cond_.notify_all();
  // After a failed Start some entries hold no thread.
  for (std::thread& thread : threads_)
    if (thread.joinable()) thread.join();
}

bool HEVCDEC_JOB_POOL::Start(int threads) {
  try {
    for (int i = 0; i < threads; ++i) threads_[i] = std::thread(&HEVCDEC_JOB_POOL::Work, this, i);
  } catch (const std::exception&) {
    return false;
  }
  return true;
}

void HEVCDEC_JOB_POOL::Execute(Job function, void* argument, int count) {
  std::unique_lock lock(pool_mutex_);
  std::fill_n(entries_, count, 0);
  function_ = function;
  argument_ = argument;
  job_count_ = count;
  next_job_ = jobs_done_ = 0;
  work_cond_.notify_all();
  done_cond_.wait(lock, [&] { return jobs_done_ == job_count_; });
}

void HEVCDEC_JOB_POOL::Work(int thread) {
  std::unique_lock lock(pool_mutex_);
  for (;;) {
    work_cond_.wait(lock, [&] { return stop_ || next_job_ < job_count_; });
    if (stop_) return;
    // Drawn under the lock, so no job runs twice; the job itself runs unlocked.
    const int job = next_job_++;
    lock.unlock();
    function_(argument_, job, thread);
    lock.lock();
    if (++jobs_done_ == job_count_) done_cond_.notify_one();
  }
}

void HEVCDEC_JOB_POOL::ReportProgress(int job, int32_t value) {
  {
    const std::lock_guard lock(row_mutex_);
    entries_[job] = value;
  }
  // Jobs 1 and 9 share a condition variable, so all waiters must wake and check their own counter.
  row_cond_[job % kHevcMaxThreads].notify_all();
}

void HEVCDEC_JOB_POOL::AwaitProgress(int job, int32_t value) {
  std::unique_lock lock(row_mutex_);
  row_cond_[job % kHevcMaxThreads].wait(lock, [&] { return entries_[job] >= value; });
}
