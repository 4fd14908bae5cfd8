/*
 * Copies frames into list_ while pre-recording is on and, once Register has named a start, lets a
 * thread drop them from the front until TakeStart finds it. Switch sets up the list and the thread
 * together and takes both down again. The callers of Add, Register and the thread meet under
 * mutex_, and changed_ wakes the thread for a new frame, a registration or the end.
 */
#include "src/WorkModule/Splitter/PreRecord.h"

#include <array>
#include <cstring>
#include <new>
#include <utility>

#include "demux/payload/SmartFrame.h"
#include "src/ToolModule/DataCtrl.h"

namespace {

constexpr uint32_t kFrames = 200;
constexpr uint32_t kUsualFrame = 0x8000;

}  // namespace

CPreRecord::CPreRecord() = default;

CPreRecord::~CPreRecord() {
  Switch(0, nullptr);
}

uint32_t CPreRecord::Switch(int on, const _MP_MEDIA_INFO_* info) {
  // Held to the very end, so that no other Switch can start a thread while this one waits for the
  // old without mutex_.
  std::lock_guard switching(switch_mutex_);
  std::unique_lock lock(mutex_);
  if (on == 1 && !on_) {
    if (!info) return MP_E_PARAMETER;
    list_.reset(new (std::nothrow) CDataCtrl(kFrames, kUsualFrame, 0, 0, 0));
    if (!list_ || list_->Init() != MP_OK) {
      list_.reset();
      return MP_E_NO_MEMORY;
    }
    on_ = true;
    started_ = false;
    // The new thread first has to get mutex_, so it looks at the state only after this call has
    // finished with it.
    thread_ = ZR_StartThread<&CPreRecord::MPreRecordThread>(this);
    if (thread_) return MP_OK;
    on_ = false;
    list_.reset();
    return MP_E_NO_MEMORY;
  }
  if (on == 0 && on_) {
    on_ = false;
    function_ = nullptr;
    user_ = nullptr;
    start_ = 0;
    list_.reset();
    const ZR_THREAD thread = std::exchange(thread_, nullptr);
    // The thread needs mutex_ to wake up and see that on_ is false; waiting for it with the lock
    // held would never end.
    lock.unlock();
    changed_.notify_all();
    ZR_WaitForThreadEnd(thread);
    ZR_DestroyThread(thread);
  }
  return MP_OK;
}

uint32_t CPreRecord::Register(MP_PreRecordCB function, void* user, uint32_t start, bool smart) {
  std::lock_guard lock(mutex_);
  if (!on_ || (start == kNoStart && !smart)) return MP_E_ORDER;
  // A start that has been reached stays. From then on a new registration replaces only the
  // function and its user.
  if (!function_ || !started_) start_ = start;
  function_ = function;
  user_ = user;
  changed_.notify_all();
  return MP_OK;
}

template <class Record>
void CPreRecord::Copy(uint32_t kind, uint32_t codec, uint8_t* data, uint32_t length, const Record& record) {
  std::lock_guard lock(mutex_);
  if (!on_) return;
  // The codec lies right behind the record, so TakeStart can read the record from the front of the
  // node's extra bytes.
  std::array<uint8_t, sizeof record + sizeof codec> extra;
  std::memcpy(extra.data(), &record, sizeof record);
  std::memcpy(extra.data() + sizeof record, &codec, sizeof codec);
  const RENDER_PARA description = {};
  const auto add = [&] {
    return list_->InputMainData(data, length, extra.data(), uint32_t{extra.size()}, kind, &description);
  };
  // A full list gives up its oldest frame for one more try. If that fails too, the new frame is
  // lost.
  if (add() == MP_E_NO_ROOM && list_->GetDataNode()) {
    list_->CommitRead();
    add();
  }
  changed_.notify_all();
}

void CPreRecord::Add(uint32_t codec, uint8_t* data, uint32_t length, const VIDEO_DEC_PARA& record) {
  Copy(kDataVideo, codec, data, length, record);
}

void CPreRecord::Add(uint32_t codec, uint8_t* data, uint32_t length, const AUDIO_DEC_PARA& record) {
  Copy(kDataAudio, codec, data, length, record);
}

void CPreRecord::Add(uint32_t codec, uint8_t* data, uint32_t length, const INTEL_DEC_PARA& record) {
  Copy(kDataPrivate, codec, data, length, record);
}

// Drops what lies before the start of the record, and ends there: a packer would go on.
void CPreRecord::MPreRecordThread() {
  std::unique_lock lock(mutex_);
  // Checked after every wake-up and before list_ is touched, since Switch resets list_ when it
  // turns on_ off.
  while (on_ && !started_) {
    if (!function_ || !list_->GetDataNode()) {
      changed_.wait(lock);
    } else {
      started_ = TakeStart();
    }
  }
}

bool CPreRecord::TakeStart() {
  const DATA_NODE* node = list_->GetDataNode();
  bool starts = false;
  if (node->kind == kDataVideo) {
    VIDEO_DEC_PARA record;
    std::memcpy(&record, node->extra, sizeof record);
    const bool key = record.frame_type == kFrameI || record.frame.smart_frame_type == kSmartRefersToKey;
    starts = record.frame.time_stamp == start_ || (record.frame.time_stamp > start_ && key);
  }
  list_->CommitRead();
  return starts;
}
