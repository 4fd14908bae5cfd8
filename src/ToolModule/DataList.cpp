/*
 * Keeps decoded frames in a ring between a writer and a reader, with an extra node for the last
 * shown picture. The writer fills what GetSpareNode returns and publishes it with CommitWrite; the
 * reader takes GetNodeData and gives it up with CommitRead. A frame that was read stays in the
 * slot before read_ until the next CommitRead, so GetHangDataNode can still move it to the held
 * node. Nodes are swapped whole, so buffers travel between slots without copying. When mode_ isn't
 * 0, frames from mark_ on are kept from the reader until SwitchHT reverses them.
 */
#include <algorithm>
#include <new>
#include <utility>

#include "src/ToolModule/DataCtrl.h"

namespace {

constexpr size_t kAlignment = 64;

// Allocates before it frees, so that a failure leaves the old buffer whole.
bool Reserve(uint8_t*& buffer, uint32_t& capacity, uint32_t size) {
  if (buffer && capacity >= size) return true;
  auto* grown = static_cast<uint8_t*>(ZR_Aligned_Calloc(size, kAlignment));
  if (!grown) return false;
  // A capacity of 0 marks memory the node doesn't own, such as a surface, so that is replaced
  // without being freed. The old contents are not carried over.
  if (capacity) ZR_Aligned_Free(buffer);
  buffer = grown;
  capacity = size;
  return true;
}

}  // namespace

bool DATA_NODE::ReserveData(uint32_t size) {
  return Reserve(data, data_capacity, size);
}
bool DATA_NODE::ReserveExtra(uint32_t size) {
  return Reserve(extra, extra_capacity, size);
}
bool DATA_NODE::ReserveWatermark(uint32_t size) {
  return Reserve(watermark, watermark_capacity, size);
}

void DATA_NODE::SetSurface(uint8_t* surface) {
  if (data_capacity) ZR_Aligned_Free(data);
  data = surface;
  data_capacity = 0;
}

bool DATA_NODE::SetFrame(const RENDER_PARA& description) {
  uint32_t length = description.watermark_present == 1 ? description.watermark_length : 0;
  // Reserved before frame changes, so a failure leaves the former description in place.
  if (length && !ReserveWatermark(length)) return false;
  if (description.watermark) {
    ZR_MemoryCopy(watermark, description.watermark, length);
  } else {
    ZR_ZeroMemory(watermark, length);
  }
  watermark_length = length;
  frame = description;
  // The stored description must not lean on the caller's memory: block is dropped, and watermark
  // points to the node's own copy.
  frame.block = nullptr;
  frame.watermark = length ? watermark : nullptr;
  return true;
}

void DATA_NODE::Clear() {
  // A borrowed surface is forgotten here, while owned buffers stay for the next frame.
  if (data_capacity == 0) data = nullptr;
  companion = nullptr;
  // The mask of valid sections is the first word of an analysis record.
  if (extra_capacity) ZR_ZeroMemory(extra, std::min<size_t>(extra_capacity, sizeof(uint32_t)));
  data_length = extra_length = watermark_length = 0;
  frame = {};
}

void DATA_NODE::Release() {
  if (data_capacity) ZR_Aligned_Free(data);
  ZR_Aligned_Free(extra);
  ZR_Aligned_Free(watermark);
  *this = {};
}

int DoExchangeNode(DATA_NODE* a, DATA_NODE* b) {
  // After the swap a lives on with b's memory, so b must bring some unless a holds a surface.
  if (!a || !b || !a->data || (a->frame.type != kRenderSurface && !b->data)) return 0;
  std::swap(*a, *b);
  return 1;
}

CDataList::CDataList(int mode, uint32_t engine, uint32_t type)
    : mode_(mode), hardware_(engine != 0 && (type == 0 || type == 4)) {
  mark_ = StartMark();
}

uint32_t CDataList::InitDataList(uint32_t count, uint32_t buffer_size, uint32_t extra_size) {
  constexpr uint32_t kMostFrames = 400;
  ReleaseDataList();
  if (buffer_size == 0) return MP_E_PARAMETER;
  // A count of 3 gives a ring of 4 and, with the held node, 5 nodes. A count outside 1 to 400
  // keeps the ring of 10, which takes 9 frames.
  if (count >= 1 && count <= kMostFrames) ring_size_ = static_cast<int>(count) + 1;
  size_t nodes = static_cast<size_t>(ring_size_) + 1;
  nodes_.reset(new (std::nothrow) DATA_NODE[nodes]());
  bool built = nodes_ != nullptr;
  for (size_t i = 0; built && i < nodes; ++i) {
    built =
        (hardware_ || nodes_[i].ReserveData(buffer_size)) && (extra_size == 0 || nodes_[i].ReserveExtra(extra_size));
  }
  if (built) {
    untouched_ = Held().data;
    return MP_OK;
  }
  ReleaseDataList();
  return MP_E_NO_MEMORY;
}

void CDataList::ReleaseDataList() {
  // Has to come before ring_size_ goes back to 10, as ring_size_ tells how many nodes there are.
  if (nodes_) std::for_each_n(nodes_.get(), ring_size_ + 1, [](DATA_NODE& node) { node.Release(); });
  nodes_.reset();
  untouched_ = nullptr;
  ring_size_ = 10;
  read_ = write_ = cursor_ = 0;
  mark_ = StartMark();
  hold_pending_ = true;
}

void CDataList::SetDecodeEngine(uint32_t engine) {
  bool hardware = engine != 0;
  if (hardware == hardware_) return;
  hardware_ = hardware;
  // ClearBufferList may move the last picture into the held node, so that node is cleared after
  // it.
  ClearBufferList();
  ClearHandNode();
}

int CDataList::AdjustIndex(int index) const {
  // The remainder keeps the sign of index: in a ring of 11, -1 gives -1 and becomes 10.
  int rest = index % ring_size_;
  return rest < 0 ? rest + ring_size_ : rest;
}

bool CDataList::IsCanWrite() const {
  // The writer must not reach the slot before read_, where the last frame read still lies. In a
  // ring of 4 with read_ at 0, write_ stops at 3.
  return nodes_ && Distance(write_, read_) != 1;
}

bool CDataList::IsCanRead(bool ignore_mark) const {
  return nodes_ && read_ != write_ && (ignore_mark || read_ != mark_) && Node(read_).HasFrame();
}

// There is one node more than there can be frames. Its buffer takes no memory as long as the writer gets that of the
// frame that has left the screen instead.
DATA_NODE* CDataList::ForWriting(DATA_NODE& node) {
  if (!untouched_ || node.data != untouched_) return &node;
  DATA_NODE& left = Node(read_ - 1);
  // While the hold is pending, that picture may still be asked for, so its buffer can't be taken.
  // The saving then ends until the next InitDataList.
  if (hold_pending_ || left.data_capacity == 0) {
    untouched_ = nullptr;
  } else {
    std::swap(node.data, left.data);
    std::swap(node.data_capacity, left.data_capacity);
  }
  return &node;
}

DATA_NODE* CDataList::GetSpareNode() {
  return IsCanWrite() ? ForWriting(Node(write_)) : nullptr;
}

DATA_NODE* CDataList::GetNextSpareNode() {
  return nodes_ && GetSpareNodeCount() >= 2 ? ForWriting(Node(write_ + 1)) : nullptr;
}

int CDataList::CommitWrite() {
  if (!IsCanWrite() || !Node(write_).HasFrame()) return 0;
  write_ = AdjustIndex(write_ + 1);
  return 1;
}

DATA_NODE* CDataList::GetNodeData() {
  return IsCanRead(false) ? &Node(read_) : nullptr;
}

int CDataList::CommitRead() {
  if (!nodes_ || read_ == write_ || read_ == mark_) return 0;
  // A node without a picture doesn't replace the one shown, which must move to the held node now
  // because the Clear below would wipe it.
  if (Node(read_).kind == kDataNoPicture) {
    GetHangDataNode();
  } else {
    hold_pending_ = true;
  }
  Node(read_ - 1).Clear();
  read_ = AdjustIndex(read_ + 1);
  return 1;
}

DATA_NODE* CDataList::GetHangDataNode() {
  if (!nodes_) return nullptr;
  if (hold_pending_) {
    DATA_NODE& last = Node(read_ - 1);
    if (!last.HasFrame() || last.kind == kDataNoPicture) return nullptr;
    // The former held node lands in the ring, where CommitRead clears it before the writer can get
    // to that slot.
    std::swap(last, Held());
    hold_pending_ = false;
  }
  return Held().HasFrame() ? &Held() : nullptr;
}

void CDataList::ClearBufferList() {
  if (!nodes_) return;
  // Saves the last picture first; the loop below stops short of the held node.
  GetHangDataNode();
  write_ = read_;
  mark_ = StartMark();
  std::for_each_n(nodes_.get(), ring_size_, [](DATA_NODE& node) { node.Clear(); });
}

void CDataList::ClearHandNode() {
  if (nodes_) Held().Clear();
}

int CDataList::SwitchHT() {
  if (mode_ == 0 || !nodes_) return 0;
  int first = std::max(mark_, 0);
  int count = Distance(first, write_);
  // Five frames 0 1 2 3 4 become 4 3 2 1 0, the middle one staying put. Moving mark_ to write_
  // then lets the reader have them.
  for (int i = 0; i < count / 2; ++i) std::swap(Node(first + i), Node(write_ - 1 - i));
  mark_ = write_;
  return 1;
}

void CDataList::ThrowHalfData() {
  if (mode_ == 0 || !nodes_) return;
  int first = std::max(mark_, 0);
  int count = Distance(first, write_);
  // Six frames 0 to 5 keep three: the swaps bring 2 and 4 forward behind 0, the others are
  // cleared, and write_ steps back to first + 3. Of one to three frames the first stays.
  int kept = count >= 4 ? count / 2 : std::min(count, 1);
  for (int k = 1; k < kept; ++k) std::swap(Node(first + k), Node(first + 2 * k));
  for (int k = kept; k < count; ++k) Node(first + k).Clear();
  write_ = AdjustIndex(first + kept);
}

uint32_t CDataList::GetSpareNodeCount() const {
  return static_cast<uint32_t>(Distance(write_, read_ - 1));
}
uint32_t CDataList::GetDataNodeCount() const {
  return static_cast<uint32_t>(Distance(read_, write_));
}

DATA_NODE* CDataList::GetHeadDataNode() {
  cursor_ = read_;
  return IsCanRead(true) ? &Node(cursor_) : nullptr;
}

DATA_NODE* CDataList::GetNextDataNode() {
  // Once the cursor is at write_ it stays there, and the answer is null until GetHeadDataNode sets
  // it back. The mark doesn't stop this walk.
  if (!nodes_ || cursor_ == write_) return nullptr;
  cursor_ = AdjustIndex(cursor_ + 1);
  return cursor_ != write_ && Node(cursor_).HasFrame() ? &Node(cursor_) : nullptr;
}

DATA_NODE* CDataList::GetTailDataNode() {
  return IsCanRead(false) ? &Node(write_) : nullptr;
}
