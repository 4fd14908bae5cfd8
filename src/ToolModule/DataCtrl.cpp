/*
 * Puts a lock around a CDataList, which may be absent before the first use, after Release or after
 * a failed Init. Frames enter through InputMainData, which builds the list if needed and fills and
 * commits a node in one locked step, or through GetSpareNode and CommitWrite as two steps. Readers
 * take GetDataNode and then CommitRead, and the searches walk the queued frames from the oldest.
 * The lock covers each call but not the later use of a node it returned, so the writer and the
 * reader have to keep to the commit protocol.
 */
#include "src/ToolModule/DataCtrl.h"

#include <new>

namespace {

// Tells a list that is not built from a built one that is empty, which answers 0.
constexpr uint32_t kNoList = 0xFFFFFFFF;

// Subtracts the smaller from the larger, since an unsigned difference the other way round would
// wrap: 5 and 8 give 3 in either order.
uint32_t Apart(uint32_t a, uint32_t b) {
  return a > b ? a - b : b - a;
}

}  // namespace

// Only stores the settings. They are kept so that Init can build the list later, and again after
// Release.
CDataCtrl::CDataCtrl(uint32_t count, uint32_t buffer_size, int mode, uint32_t engine, uint32_t type)
    : count_(count), buffer_size_(buffer_size), mode_(mode), engine_(engine), type_(type) {}

uint32_t CDataCtrl::Init() {
  CMPLock lock(mutex_);
  // Replaces a list that already exists, and its nodes go with it, so no pointer from an earlier
  // call may still be in use.
  list_.reset(new (std::nothrow) CDataList(mode_, engine_, type_));
  uint32_t result = list_ ? list_->InitDataList(count_, buffer_size_, kIntelInfoSize) : MP_E_NO_MEMORY;
  // A half-built list is dropped, so that a null list_ is the one sign of not being ready.
  if (result != MP_OK) list_.reset();
  return result;
}

uint32_t CDataCtrl::Release() {
  CMPLock lock(mutex_);
  if (!list_) return MP_E_NOT_READY;
  list_.reset();
  return MP_OK;
}

uint32_t CDataCtrl::SetDecodeEngine(uint32_t engine) {
  CMPLock lock(mutex_);
  // Stored even without a list, so that a later Init builds it for this engine.
  engine_ = engine;
  if (list_) list_->SetDecodeEngine(engine);
  return MP_OK;
}

template <typename Describe>
uint32_t CDataCtrl::Queue(uint8_t* data, bool surface, uint32_t length, const uint8_t* extra, uint32_t extra_length,
                          uint32_t kind, Describe describe) {
  CMPLock lock(mutex_);
  if (length == 0) return MP_E_PARAMETER;
  if (!list_) {
    // The first frame sets the buffer size and overrides the constructor's value. Zero lengths
    // were refused above, since Init does not accept a buffer size of 0.
    buffer_size_ = length;
    if (Init() != MP_OK) return MP_E_NO_MEMORY;
  }
  DATA_NODE* node = list_->GetSpareNode();
  if (!node) return MP_E_NO_ROOM;
  if (surface) {
    node->SetSurface(data);
  } else {
    if (!node->ReserveData(length)) return MP_E_NO_MEMORY;
    // Without data the room is reserved and the length still recorded, but no bytes are copied.
    if (data) ZR_MemoryCopy(node->data, data, length);
  }
  // Each failure from here on returns before CommitWrite, so an incomplete frame never joins the
  // queue.
  if (!describe(*node)) return MP_E_NO_MEMORY;
  if (extra && !node->ReserveExtra(extra_length)) return MP_E_NO_MEMORY;
  if (extra) ZR_MemoryCopy(node->extra, extra, extra_length);
  // Nodes are used again, so a frame without extra data has to clear the length its predecessor
  // left.
  node->extra_length = extra ? extra_length : 0;
  node->kind = kind;
  node->data_length = length;
  list_->CommitWrite();
  return MP_OK;
}

uint32_t CDataCtrl::InputMainData(uint8_t* data, uint32_t length, const uint8_t* extra, uint32_t extra_length,
                                  uint32_t kind, const RENDER_PARA* description) {
  if (!description) return MP_E_PARAMETER;
  return Queue(data, description->type == kRenderSurface, length, extra, extra_length, kind,
               [&](DATA_NODE& node) { return node.SetFrame(*description); });
}

uint32_t CDataCtrl::InputMainData(uint8_t* data, uint32_t length, const uint8_t* extra, uint32_t extra_length,
                                  uint32_t kind, const _WAVE_INFO_TAG* description) {
  if (!description) return MP_E_PARAMETER;
  return Queue(data, false, length, extra, extra_length, kind, [&](DATA_NODE& node) {
    node.wave = *description;
    // The wave description shares its storage with the frame description, but the watermark length
    // lies outside that union and would survive from an earlier frame.
    node.watermark_length = 0;
    return true;
  });
}

DATA_NODE* CDataCtrl::GetSpareNode() {
  CMPLock lock(mutex_);
  return list_ ? list_->GetSpareNode() : nullptr;
}

DATA_NODE* CDataCtrl::GetNexSpareNode() {
  CMPLock lock(mutex_);
  return list_ ? list_->GetNextSpareNode() : nullptr;
}

int CDataCtrl::CommitWrite() {
  CMPLock lock(mutex_);
  return list_ ? list_->CommitWrite() : 0;
}

DATA_NODE* CDataCtrl::GetDataNode() {
  CMPLock lock(mutex_);
  return list_ ? list_->GetNodeData() : nullptr;
}

int CDataCtrl::CommitRead() {
  CMPLock lock(mutex_);
  return list_ ? list_->CommitRead() : 0;
}

DATA_NODE* CDataCtrl::GetHangDataNode() {
  CMPLock lock(mutex_);
  return list_ ? list_->GetHangDataNode() : nullptr;
}

// Without a list there is nothing to clear, and that counts as success, unlike in Release.
uint32_t CDataCtrl::ClearBufferList() {
  CMPLock lock(mutex_);
  if (list_) list_->ClearBufferList();
  return MP_OK;
}

uint32_t CDataCtrl::ClearHandNode() {
  CMPLock lock(mutex_);
  if (list_) list_->ClearHandNode();
  return MP_OK;
}

int CDataCtrl::SwitchHT() {
  CMPLock lock(mutex_);
  return list_ ? list_->SwitchHT() : 0;
}

void CDataCtrl::ThrowHalfData() {
  CMPLock lock(mutex_);
  if (list_) list_->ThrowHalfData();
}

// Gives the number of frames that fit, one less than the ring has slots: a ring of 10 holds 9.
uint32_t CDataCtrl::GetEleCount() {
  CMPLock lock(mutex_);
  return list_ ? list_->GetEleCount() : kNoList;
}

uint32_t CDataCtrl::GetSpareNodeCount() {
  CMPLock lock(mutex_);
  return list_ ? list_->GetSpareNodeCount() : kNoList;
}

uint32_t CDataCtrl::GetDataNodeCount() {
  CMPLock lock(mutex_);
  return list_ ? list_->GetDataNodeCount() : kNoList;
}

DATA_NODE* CDataCtrl::GetHeadDataNode() {
  CMPLock lock(mutex_);
  return list_ ? list_->GetHeadDataNode() : nullptr;
}

DATA_NODE* CDataCtrl::GetNextDataNode() {
  CMPLock lock(mutex_);
  return list_ ? list_->GetNextDataNode() : nullptr;
}

DATA_NODE* CDataCtrl::GetTailDataNode() {
  CMPLock lock(mutex_);
  return list_ ? list_->GetTailDataNode() : nullptr;
}

// The member pointer selects which time is compared, so one loop serves both exact searches. The
// oldest match wins when times repeat, and *found is left alone when there is none.
uint32_t CDataCtrl::FindSame(uint32_t RENDER_PARA::*field, uint32_t time, DATA_NODE** found) {
  CMPLock lock(mutex_);
  if (!found) return MP_E_PARAMETER;
  if (!list_) return MP_E_NOT_READY;
  for (uint32_t i = 0; i < list_->GetDataNodeCount(); ++i) {
    DATA_NODE* node = list_->At(i);
    if (node->frame.*field != time) continue;
    *found = node;
    return MP_OK;
  }
  return MP_E_NOT_FOUND;
}

uint32_t CDataCtrl::FindNearest(uint32_t RENDER_PARA::*field, uint32_t time, DATA_NODE** found, uint32_t tolerance) {
  constexpr uint64_t kBeyondLast = 1000;
  CMPLock lock(mutex_);
  if (!found) return MP_E_PARAMETER;
  if (!list_) return MP_E_NOT_READY;
  uint32_t count = list_->GetDataNodeCount();
  uint32_t previous = 0;  // the first frame is an answer only when its time is exactly that
  for (uint32_t i = 0; i < count; ++i) {
    DATA_NODE* node = list_->At(i);
    uint32_t distance = Apart(node->frame.*field, time);
    bool last = i + 1 == count;
    // Inner frames match when they are closer than the one before and no farther than the one
    // after. With 100, 140 and 180 queued, 150 finds 140, and so does 160, because a tie goes to
    // the older. The last frame also matches up to tolerance + 1000 away, added in 64 bits so a
    // large tolerance cannot wrap. The tolerance plays no part for the others.
    if (distance == 0 || (last && distance <= tolerance + kBeyondLast) ||
        (!last && distance < previous && distance <= Apart(list_->At(i + 1)->frame.*field, time))) {
      *found = node;
      return MP_OK;
    }
    previous = distance;
  }
  return MP_E_NOT_FOUND;
}

uint32_t CDataCtrl::FindDataNodeBySameTime(uint32_t time, DATA_NODE** found) {
  return FindSame(&RENDER_PARA::time_stamp, time, found);
}

uint32_t CDataCtrl::FindDataNodeBySameAbsTime(uint32_t time, DATA_NODE** found) {
  return FindSame(&RENDER_PARA::absolute_time_stamp, time, found);
}

uint32_t CDataCtrl::FindDataNodeByTime(uint32_t time, DATA_NODE** found, uint32_t tolerance) {
  return FindNearest(&RENDER_PARA::time_stamp, time, found, tolerance);
}

// Compares absolute_time_stamp, while FindDataNodeByTime compares time_stamp, so a time taken from
// one field must not be looked up through the other.
uint32_t CDataCtrl::FindDataNodeByAbsTime(uint32_t time, DATA_NODE** found, uint32_t tolerance) {
  return FindNearest(&RENDER_PARA::absolute_time_stamp, time, found, tolerance);
}
