#include "FileOperator/WorkThread.h"

#include <memory>

bool WorkThread::Start(std::function<void()> work) {
  Join();
  auto job = std::make_unique<Job>(this, std::move(work));
  std::lock_guard lock(mutex_);
  thread_ = ZR_CreateThread(nullptr, Run, job.get());
  if (thread_) job.release();
  return thread_;
}

void* WorkThread::Run(void* job) {
  const std::unique_ptr<Job> own(static_cast<Job*>(job));
  own->thread->id_ = std::this_thread::get_id();
  own->work();
  return nullptr;
}

void WorkThread::Join() {
  ZR_THREAD thread;
  {
    std::lock_guard lock(mutex_);
    thread = std::exchange(thread_, nullptr);
  }
  if (!thread) return;
  if (id_ != std::this_thread::get_id()) ZR_WaitForThreadEnd(thread);
  ZR_DestroyThread(thread);
}
