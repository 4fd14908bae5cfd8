#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <thread>

constexpr int kHevcMaxThreads = 8;

// Threads that work off numbered jobs, begun in their order, and counters by which a job follows the one before.
class HEVCDEC_JOB_POOL {
 public:
  using Job = void (*)(void* argument, int job, int thread);

  // entries: a counter for every job of the largest run.
  explicit HEVCDEC_JOB_POOL(int32_t* entries) : entries_(entries) {}
  ~HEVCDEC_JOB_POOL();

  // False: not all could be started.
  bool Start(int threads);
  // Returns when all jobs have. Their counters begin at 0.
  void Execute(Job function, void* argument, int count);

  void ReportProgress(int job, int32_t value);
  void AwaitProgress(int job, int32_t value);

 private:
  void Work(int thread);

  std::thread threads_[kHevcMaxThreads];
  std::mutex pool_mutex_;
  std::condition_variable work_cond_;
  std::condition_variable done_cond_;
  Job function_ = nullptr;
  void* argument_ = nullptr;
  int job_count_ = 0;
  int next_job_ = 0;
  int jobs_done_ = 0;
  bool stop_ = false;

  std::mutex row_mutex_;
  std::condition_variable row_cond_[kHevcMaxThreads];  // by job, in turn
  int32_t* entries_;
};
