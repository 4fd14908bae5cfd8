// How decoded pictures get into the queues of the video renderer.
#include <algorithm>
#include <utility>

#include "ZR_CrossPlatformLib/GrowingBuffer.h"
#include "src/WorkModule/Renderer/VideoDisplay.h"

namespace {

constexpr uint32_t kLatestAnalysis = 1000;  // ms that analysis data may lag behind the pictures and still be shown

// Whoever reads a picture reads all of its samples.
bool IsWhole(const RENDER_PARA& frame, uint32_t length) {
  return length >= uint64_t{frame.width} * frame.height * 3 / 2;
}

}  // namespace

uint32_t CVideoDisplay::InputData(uint8_t* data, uint32_t length, void* description) {
  if (!description) return MP_E_PARAMETER;
  uint32_t result;
  std::optional<uint32_t> answer;
  {
    CMPLock lock(main_mutex_);
    result = QueuePicture(data, length, *static_cast<const RENDER_PARA*>(description));
    answer = std::exchange(sub_surface_answer_, {});
  }
  if (answer && stage_) stage_->ReturnVsubSurfaceFlag(*answer);
  if (result == MP_E_NO_MEMORY) ReportNoMemory();
  return result;
}

uint32_t CVideoDisplay::QueuePicture(uint8_t* data, uint32_t length, RENDER_PARA frame) {
  if (!data && length == 0 && decode_engine_ == kHardware) return MP_OK;
  // The second video stream is drawn together with the first, which only surfaces can be.
  if (frame.type == kRenderYv12 && frame.stream_index == 1) return MP_OK;
  if (frame.sent_again) return MP_OK;
  if (frame.type != kRenderSurface && frame.type != kRenderYv12) return MP_E_PARAMETER;
  if (frame.type == kRenderYv12 && (length == 0 || (data && !IsWhole(frame, length)))) return MP_E_PARAMETER;
  decode_engine_ = frame.type == kRenderSurface ? kHardware : kSoftware;
  frame_interval_ = MsPerFrame(frame.frame_rate);
  if (decode_engine_ == kHardware && frame.stream_index == 1) return QueueSubStream(data, length, frame);

  uint32_t result = InitProcessList(length);
  if (result == MP_OK) result = DrainBackUp();
  if (result != MP_OK) return result;
  CDataCtrl* queue = nullptr;
  DATA_NODE* const node = GetSpareNode(frame, &queue);
  if (!node) {
    // A live picture without a place is late already.
    return buffer_value_ == 1 && stream_mode_ == 0 && decode_engine_ != kHardware ? MP_OK : MP_E_NO_ROOM;
  }
  if (reverse_.LeavesOut()) return MP_OK;
  result = FillupDataNode(*node, data, length, frame);
  if (result == MP_OK) result = AttachPrivateData(*node, kLatestAnalysis);
  if (result == MP_OK && !AttachWatermark(*node)) result = MP_E_NO_MEMORY;
  if (result != MP_OK) return result;
  AttachSubStream(*node);
  queue->CommitWrite();
  reverse_.gathered_to = frame.time_stamp;
  return MP_OK;
}

// Pictures that were waiting for the frame doubler when it was switched off go to the screen first, as it
// makes room: they may be the last of their file.
uint32_t CVideoDisplay::DrainBackUp() {
  const std::shared_ptr<CDataCtrl>& back_up = queues_[kBackUp];
  if (!back_up || reverse_.on || motion_flow_ != 0) return MP_OK;
  while (DATA_NODE* const node = back_up->GetDataNode()) {
    const uint32_t result =
        queues_[kMain]->InputMainData(node->data, node->data_length, node->extra_length ? node->extra : nullptr,
                                      node->extra_length, node->kind, &node->frame);
    if (result != MP_OK) return result;
    back_up->CommitRead();
  }
  queues_[kBackUp].reset();
  return MP_OK;
}

DATA_NODE* CVideoDisplay::GetSpareNode(const RENDER_PARA& frame, CDataCtrl** queue) {
  if (reverse_.on && !PrepareReverse(frame)) return nullptr;
  *queue = queues_[reverse_.on ? kReverse : motion_flow_ != 0 ? kBackUp : kMain].get();
  return (*queue)->GetSpareNode();
}

// Turns the group round that ends where this picture begins the next one, and thins out one that fills its queue.
// False: pictures of another size have to leave first.
bool CVideoDisplay::PrepareReverse(const RENDER_PARA& frame) {
  CDataCtrl& reverse = *queues_[kReverse];
  // A group may have key frames in its midst, and pictures that are shown before its own: it begins where time goes
  // back.
  const bool goes_on = IsEarlier(reverse_.gathered_to, frame.time_stamp);
  if (!goes_on && (frame.key_frame == 1 || frame.time_stamp != reverse_.gathered_to)) {
    reverse.SwitchHT();
    reverse_.skip_shift = reverse_.offered = 0;
  }
  if (reverse_.width == 0) {
    reverse_.width = frame.width;
    reverse_.height = frame.height;
  }
  const bool resized = reverse_.width != frame.width || reverse_.height != frame.height;
  if (resized && reverse.GetDataNodeCount() == 0) {
    // The queue's length follows from the size: the next call builds a new one.
    queues_[kReverse].reset();
    reverse_.width = frame.width;
    reverse_.height = frame.height;
    return false;
  }
  MoveReversed();
  if (queues_[kMain]->GetSpareNode() && !reverse.GetSpareNode()) {
    // One group fills the whole queue: fewer of its pictures have to do.
    constexpr uint32_t kMostShift = 31;
    reverse.ThrowHalfData();
    reverse_.skip_shift = std::min(reverse_.skip_shift + 1, kMostShift);
  }
  return !resized;
}

// Lets pictures that were turned round follow each other to the screen.
void CVideoDisplay::MoveReversed() {
  if (!reverse_.on || !queues_[kReverse]) return;
  CDataCtrl& reverse = *queues_[kReverse];
  CDataCtrl& screen = *queues_[kMain];
  while (DATA_NODE* const to = screen.GetSpareNode()) {
    DATA_NODE* const from = reverse.GetDataNode();
    if (!from) return;
    reverse.ExchangeNode(from, to);
    screen.CommitWrite();
    reverse.CommitRead();
  }
}

// A picture has left the main queue. What waits for its place can't count on a further one to push it there.
void CVideoDisplay::RefillMain() {
  DrainBackUp();
  MoveReversed();
}

uint32_t CVideoDisplay::FillupDataNode(DATA_NODE& node, uint8_t* data, uint32_t length, const RENDER_PARA& frame) {
  const bool is_surface = decode_engine_ == kHardware;
  if (is_surface) {
    node.SetSurface(data);
  } else if (!node.ReserveData(length)) {
    return MP_E_NO_MEMORY;
  }
  if (!node.SetFrame(frame)) return MP_E_NO_MEMORY;
  if (frame.block) {
    frame.block->Exchange(node.data, node.data_capacity);
  } else if (!is_surface && data) {
    ZR_MemoryCopy(node.data, data, length);
  }
  node.data_length = is_surface ? 0 : length;
  node.extra_length = 0;
  node.kind = data ? kDataVideo : kDataNoPicture;
  return MP_OK;
}

// Both surfaces of a picture in two streams are drawn together.
void CVideoDisplay::AttachSubStream(DATA_NODE& node) {
  if (!queues_[kSubStream]) return;
  CDataCtrl& queue = *queues_[kSubStream];
  DATA_NODE* surface = nullptr;
  queue.FindDataNodeByAbsTime(node.frame.absolute_time_stamp, &surface, frame_interval_);
  if (!surface) return;
  if (decode_engine_ == kHardware) node.companion = surface->data;
  queue.CommitRead();
}

uint32_t CVideoDisplay::QueueSubStream(uint8_t* data, uint32_t length, const RENDER_PARA& frame) {
  const uint32_t result = CreateQueue(kSubStream, length);
  if (result != MP_OK) return result;
  CDataCtrl& queue = *queues_[kSubStream];
  DATA_NODE* same = nullptr;
  if (queue.FindDataNodeBySameTime(frame.absolute_time_stamp, &same) == MP_OK) return MP_OK;
  DATA_NODE* const node = queue.GetSpareNode();
  if (node) {
    const uint32_t filled = FillupDataNode(*node, data, length, frame);
    if (filled != MP_OK) return filled;
  }
  sub_surface_answer_ = node ? 0 : 1;
  if (!node) return MP_E_NO_ROOM;
  queue.CommitWrite();
  return MP_OK;
}

uint32_t CVideoDisplay::DirectPlay(uint8_t* data, uint32_t length, RENDER_PARA* description) {
  if (!data || length == 0 || !description) return MP_E_PARAMETER;
  if (description->type == kRenderYv12 && !IsWhole(*description, length)) return MP_E_PARAMETER;
  CMPLock lock(main_mutex_);
  // A seek may come before the first picture.
  if (const uint32_t result = CreateQueue(kMain, length); result != MP_OK) return result;
  DATA_NODE* const node = queues_[kMain]->GetSpareNode();
  const uint32_t result = queues_[kMain]->InputMainData(data, length, nullptr, 0, kDataVideo, description);
  if (result != MP_OK || !node) return result;
  sought_ = description->time_stamp;
  for (const Window& window : windows_) {
    if (window.display) window.display->GoTo(*sought_);
  }
  if (!AttachWatermark(*node)) return MP_E_NO_MEMORY;
  return AttachPrivateData(*node, 0);
}

uint32_t CVideoDisplay::ClearHandNode() {
  CMPLock render(render_mutex_);
  CMPLock lock(main_mutex_);
  for (const VIDEO_DATA_TYPE kind : {kMain, kSubStream, kPrivate, kReverse}) {
    if (queues_[kind]) queues_[kind]->ClearHandNode();
  }
  return MP_OK;
}

uint32_t CVideoDisplay::NotifyUseBacSample(int on) {
  CMPLock lock(main_mutex_);
  reverse_.on = on != 0;
  // A stream comes from the key frame before the picture on screen. Alarms in front of that are past.
  const DATA_NODE* const shown = queues_[kMain] ? queues_[kMain]->GetHangDataNode() : nullptr;
  if (!reverse_.on && shown) sought_ = shown->frame.time_stamp;
  if (!reverse_.on && queues_[kReverse]) {
    queues_[kReverse]->ClearBufferList();
    queues_[kReverse]->ClearHandNode();
  }
  return 1;
}

uint32_t CVideoDisplay::PushRemainData() {
  CMPLock lock(main_mutex_);
  if (!queues_[kMain] || !queues_[kReverse]) return MP_E_ORDER;
  if (queues_[kMain]->GetDataNodeCount() != 0) return MP_OK;
  if (!reverse_.on) return MP_E_ORDER;
  queues_[kReverse]->SwitchHT();
  reverse_.skip_shift = 0;
  MoveReversed();
  return MP_OK;
}

uint32_t CVideoDisplay::SetMotionFlowType(uint32_t mode) {
  if (mode > 2) return MP_E_PARAMETER;
  CMPLock lock(main_mutex_);
  motion_flow_ = mode;
  DrainBackUp();
  return MP_OK;
}
