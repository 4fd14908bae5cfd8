#pragma once

#include <cstdint>
#include <mutex>

#include "ZR_CrossPlatformLib/ZR_Thread.h"
#include "common/Stages.h"
#include "src/ToolModule/CycleBuf.h"

// How both sources hand the bytes of their ring buffer on.

constexpr uint32_t kMinSourceBuffer = 51200;
constexpr uint32_t kMaxSourceBuffer = 102400000;

struct Delivery {
  uint32_t result = MP_OK;  // of the splitter
  uint32_t used = 0;
  uint32_t left = 0;
  bool emptied = false;  // the buffer, meanwhile

  // The splitter gets no further with these bytes alone.
  bool WantsMore() const { return result == MP_E_NEED_MORE_DATA || (result == MP_E_SPLIT && used == 0); }
};

// Offers the unread bytes to the splitter. The lock is let go while it works.
Delivery Deliver(std::unique_lock<CMPMutex>& lock, IModule& stage, int channel, CCycleBuf& buffer);

// The same when no more bytes will come: what stays incomplete, as behind a damaged length, is skipped, and the
// splitter looks for the next start in the rest. Wants more only when nothing is left.
Delivery DeliverLast(std::unique_lock<CMPMutex>& lock, IModule& stage, int channel, CCycleBuf& buffer);

// For a buffer that is full of data in which the splitter finds nothing whole: doubles it. One that can't grow
// gives up a byte instead, so that the splitter looks for the next start in what is there.
void MakeRoom(CCycleBuf& buffer);

// Answers a pull from the buffer, after fill() has read on. Its failure is returned.
template <class Fill>
uint32_t PullData(CCycleBuf* buffer, _MP_DATA_* data, int channel, Fill fill) {
  if (!buffer) return MP_E_ORDER;
  if (!data || !data->info || channel != 0) return MP_E_PARAMETER;
  const auto* request = static_cast<const PullRequest*>(data->info);
  if (request->action > PullRequest::kUse) return MP_E_PARAMETER;
  buffer->SetSplittedLen(request->used);
  if (request->action == PullRequest::kUse) return MP_OK;
  if (const uint32_t result = fill()) return result;
  buffer->GetData(&data->data, &data->length);
  return MP_OK;
}
