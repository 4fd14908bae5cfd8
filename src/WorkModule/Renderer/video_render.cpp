// Which picture is shown when, and everything that happens when one is shown.
#include <algorithm>
#include <mutex>

#include "common/CallbackMark.h"
#include "common/PatientLock.h"
#include "common/PictureInfo.h"
#include "src/WorkModule/Renderer/VideoDisplay.h"

namespace {

_MP_FRAME_INFO_ Describe(const DATA_NODE& node) {
  _MP_FRAME_INFO_ info = DescribePicture(node.frame);
  info.data_length = node.data_length;
  info.data = node.data;
  return info;
}

}  // namespace

uint32_t CVideoDisplay::GetOneFrameNeedDisplay(long long* clock, uint32_t interval, int speed) {
  CMPLock lock(main_mutex_);
  const DATA_NODE* const next = queues_[kMain] && clock ? queues_[kMain]->GetDataNode() : nullptr;
  return next ? static_cast<uint32_t>(due_.Check(next->frame, reverse_.on, clock, interval, speed)) : 0;
}

uint32_t CVideoDisplay::GetOneFrameNeedDisplay() {
  CMPLock lock(main_mutex_);
  return queues_[kMain] && queues_[kMain]->GetDataNode() ? 1 : 0;
}

uint32_t CVideoDisplay::RenderData(int region) {
  if (static_cast<uint32_t>(region) >= kWindows) return MP_E_NOT_READY;
  CMPLock render(render_mutex_);
  if (drawing_) return MP_E_ORDER;
  drawing_ = true;
  const uint32_t result = Draw(static_cast<uint32_t>(region));
  drawing_ = false;
  return result;
}

// The first picture makes the display of its window, the first one from the hardware makes it anew.
void CVideoDisplay::MakeDisplay(uint32_t region) {
  std::shared_ptr<IDisplay> old_display;
  bool remake;
  {
    CMPLock lock(main_mutex_);
    const DATA_NODE* const next = queues_[kMain]->GetDataNode();
    remake = next && next->frame.type == kRenderSurface && remake_hardware_display_;
    if (remake) old_display.swap(windows_[region].display);
    if (!remake && (windows_[region].display || decode_engine_ == kHardware)) return;
  }
  if (old_display) old_display->ReleaseDisplay();
  const bool made = InitDisplay(region) == MP_OK;
  CMPLock lock(main_mutex_);
  if (remake && made) remake_hardware_display_ = false;
}

uint32_t CVideoDisplay::Draw(uint32_t region) {
  {
    CMPLock lock(main_mutex_);
    if (!queues_[kMain]) return MP_E_NOT_READY;
    const DATA_NODE* const shown = decode_engine_ == kHardware ? queues_[kMain]->GetHangDataNode() : nullptr;
    last_surface_ = shown ? shown->data : nullptr;
    last_sub_surface_ = shown ? shown->companion : nullptr;
    if (!queues_[kMain]->GetDataNode()) return MP_OK;
  }
  MakeDisplay(region);

  DATA_NODE* next;
  {
    CMPLock lock(main_mutex_);
    next = queues_[kMain]->GetDataNode();
    if (!next) return MP_OK;
    if (next->kind == kDataNoPicture) {
      DATA_NODE* const shown = queues_[kMain]->GetHangDataNode();
      queues_[kMain]->CommitRead();
      RefillMain();
      lock.Leave();
      if (shown) DrawInWindows(*shown, region, region, true);
      return MP_OK;
    }
  }
  const bool is_wanted = GetNeedDisplay() != 0;
  // Before anybody can take a snapshot of the picture.
  if (is_wanted && next->frame.type == kRenderYv12) {
    enhancer_.Process(next->data, next->data_length, next->frame.width, next->frame.height);
  }

  DATA_NODE* picture;
  {
    CMPLock lock(main_mutex_);
    queues_[kMain]->CommitRead();
    // From here on it is the picture on screen, which only this thread replaces.
    picture = queues_[kMain]->GetHangDataNode();
    RefillMain();
  }
  if (!picture) return MP_E_NO_PICTURE;
  RaiseAlarms(*picture);
  if (!is_wanted) return MP_OK;

  const RENDER_PARA frame = picture->frame;
  const bool is_resized = FollowSize(frame);
  FollowFrameRate(frame);
  RaiseDisplayCallbacks(*picture);
  RaiseWatermark(*picture);
  DrawInWindows(*picture, 0, kWindows - 1, false);
  ShowFisheye(*picture);
  {
    CMPLock lock(main_mutex_);
    due_.Shown(frame);
    if (frame.key_frame == 1) last_key_time_ = frame.time_stamp;
  }
  const auto dimension = Get(dimension_);
  if (is_resized && dimension.function) {
    CallbackMark mark(CallbackKind::kOther, Player());
    dimension.function(Player(), dimension.user, frame.width, frame.height, dimension.argument);
  }
  return MP_OK;
}

void CVideoDisplay::FollowFrameRate(const RENDER_PARA& frame) {
  constexpr uint32_t kNoticeable = 6;  // ms
  const uint32_t interval = MsPerFrame(frame.frame_rate);
  const uint32_t difference = interval > told_interval_ ? interval - told_interval_ : told_interval_ - interval;
  const auto callback = Get(frame_rate_);
  if (!callback.function || (told_interval_ > 0 && difference < kNoticeable)) return;
  told_interval_ = interval;
  callback.function(Player(), callback.user, 0, interval);
}

void CVideoDisplay::RaiseDisplayCallbacks(const DATA_NODE& node) {
  for (uint32_t i = 0; i < kWindows; ++i) {
    const int region = static_cast<int>(i);
    const auto display = Get(windows_[i].callback.display);
    if (display.function) {
      _MP_FRAME_INFO_ info = Describe(node);
      info.type = kRenderYv12;
      if (node.frame.type == kRenderSurface) info.data = nullptr;
      CallbackMark mark(CallbackKind::kOther, Player());
      display.function(Player(), &info, display.user, region, 0);
    }
    const auto inner = Get(windows_[i].callback.display_inner);
    if (inner.function) {
      _MP_FRAME_INFO_ info = Describe(node);
      CallbackMark mark(CallbackKind::kOther, Player());
      inner.function(Player(), &info, node.extra, node.extra_length, inner.user, region, 0);
    }
    const auto of_picture = Get(windows_[i].callback.addition_data);
    const auto* const record = node.extra_length > 0 ? reinterpret_cast<const _INTEL_INFO*>(node.extra) : nullptr;
    if (of_picture.function && record && record->sections & ZELVO_HAS_ADDITION) {
      const IntelAddition& addition = record->addition;
      const MP_ADDITION_DATA data = {kPictureData, 0, node.frame.time_stamp,
                                     std::min<uint32_t>(addition.length, sizeof(addition.data)), addition.data};
      CallbackMark mark(CallbackKind::kOther, Player());
      of_picture.function(nullptr, &data, of_picture.user, 0);
    }
  }
}

void CVideoDisplay::RaiseWatermark(const DATA_NODE& node) {
  const auto callback = Get(watermark_);
  if (!callback.function) return;
  _MP_FRAME_INFO_ info = {};
  info.watermark_present = node.frame.watermark_present;
  if (info.watermark_present == 1) {
    info.watermark = node.watermark;
    info.watermark_length = node.watermark_length;
    info.frame_number = node.frame.frame_number;
  }
  CallbackMark mark(CallbackKind::kOther, Player());
  callback.function(Player(), &info, callback.user, 0);
}

// again: the picture was on screen before.
void CVideoDisplay::DrawInWindows(DATA_NODE& node, uint32_t first, uint32_t last, bool again) {
  const CallbackMark mark(CallbackKind::kOther, Player());  // for the draw functions: a display knows no player
  const uint8_t* adjusted = nullptr;
  Look adjusted_look;
  for (uint32_t i = first; i <= last; ++i) {
    std::shared_ptr<IDisplay> display;
    _MP_RECT_ part;
    Look look;
    {
      CMPLock lock(main_mutex_);
      if (!windows_[i].need_display) continue;
      display = windows_[i].display;
      part = windows_[i].part;
      look = windows_[i].look;
    }
    if (!display) continue;
    const bool is_plain = look.IsPlain() || node.frame.type == kRenderSurface;
    if (!is_plain && (!adjusted || !(look == adjusted_look))) {
      adjusted = Adjust(node.data, node.frame.width, node.frame.height, look);
      adjusted_look = look;
    }
    if (again) display->ReviseIntelParam();
    const uint32_t result =
        is_plain || !adjusted ? display->DisplayFrame(&node, &part) : display->DisplayFrameEx(&node, adjusted, &part);
    if (result == MP_E_NO_MEMORY) ReportNoMemory();
  }
}

// Whether the picture has another size than the one before.
bool CVideoDisplay::FollowSize(const RENDER_PARA& frame) {
  CMPLock lock(main_mutex_);
  if (frame.width == last_width_ && frame.height == last_height_) return false;
  last_width_ = frame.width;
  last_height_ = frame.height;
  for (Window& window : windows_) {
    if (window.next_part) SetPart(window, *window.next_part);
    window.next_part.reset();
  }
  return true;
}

uint32_t CVideoDisplay::Refresh(int region) {
  if (static_cast<uint32_t>(region) >= kWindows) return MP_E_PARAMETER;
  // The draw functions of two players may ask for each other's pictures.
  if (!EnterPatiently(render_mutex_)) return MP_E_ORDER;
  const std::lock_guard render(render_mutex_, std::adopt_lock);
  if (drawing_) return MP_E_ORDER;
  DATA_NODE* shown;
  {
    CMPLock lock(main_mutex_);
    if (!queues_[kMain] || !windows_[static_cast<uint32_t>(region)].display) return MP_E_ORDER;
    shown = queues_[kMain]->GetHangDataNode();
    if (!shown) return MP_E_NOT_READY;
  }
  drawing_ = true;
  DrawInWindows(*shown, static_cast<uint32_t>(region), static_cast<uint32_t>(region), true);
  if (region == 0) ShowFisheye(*shown);  // with each of them it would be drawn as often
  drawing_ = false;
  return MP_OK;
}

uint32_t CVideoDisplay::ThrowOneFrameData() {
  CMPLock render(render_mutex_);
  if (drawing_) return MP_E_ORDER;
  CMPLock lock(main_mutex_);
  const DATA_NODE* const next = queues_[kMain] ? queues_[kMain]->GetDataNode() : nullptr;
  if (!next) return MP_OK;
  if (next->extra_length) TellDisplays(next->extra, next->extra_length, next->frame.time_stamp);
  queues_[kMain]->CommitRead();
  const DATA_NODE* const left_out = queues_[kMain]->GetHangDataNode();
  RefillMain();
  if (left_out && left_out->extra_length) PassOnAnalysis(left_out->extra);
  return MP_OK;
}

uint32_t CVideoDisplay::GetTimeStamp(uint32_t& time_stamp) {
  CMPLock lock(main_mutex_);
  if (!queues_[kMain]) return MP_E_NOT_READY;
  const DATA_NODE* const next = queues_[kMain]->GetDataNode();
  const DATA_NODE* const node = next ? next : queues_[kMain]->GetHangDataNode();
  if (node) {
    const bool by_smart_time = (node->frame.video_flags & kWithSmartTime) && stream_mode_ != 0;
    time_stamp = by_smart_time ? node->frame.smart_time : node->frame.time_stamp;
  }
  return next ? MP_OK : MP_E_NO_ROOM;
}

uint32_t CVideoDisplay::GetArrival(int64_t& time) {
  CMPLock lock(main_mutex_);
  const DATA_NODE* const next = queues_[kMain] ? queues_[kMain]->GetDataNode() : nullptr;
  if (!next) return MP_E_NO_ROOM;
  time = next->frame.arrived;
  return MP_OK;
}

uint32_t CVideoDisplay::GetCurrentPlaySpeed(float& speed) {
  CMPLock lock(main_mutex_);
  if (!queues_[kMain]) return MP_E_NOT_READY;
  const DATA_NODE* const next = queues_[kMain]->GetDataNode();
  const DATA_NODE* const node = next ? next : queues_[kMain]->GetHangDataNode();
  if (node) speed = node->frame.play_speed;
  return next ? MP_OK : MP_E_NO_ROOM;
}

uint32_t CVideoDisplay::GetSystemTime(_MP_SYSTEM_TIME_& time) {
  CMPLock lock(main_mutex_);
  if (!queues_[kMain]) return MP_E_NOT_READY;
  const DATA_NODE* const next = queues_[kMain]->GetDataNode();
  if (!next) return MP_E_NO_ROOM;
  time = next->frame.time;
  return MP_OK;
}

uint32_t CVideoDisplay::GetLastKeyTimeStamp(uint32_t* time_stamp) {
  if (!time_stamp) return MP_E_PARAMETER;
  CMPLock lock(main_mutex_);
  *time_stamp = last_key_time_;
  return MP_OK;
}

uint32_t CVideoDisplay::GetCurrentFrameInfo(_MP_FRAME_INFO_* info) {
  CMPLock lock(main_mutex_);
  const DATA_NODE* const shown = queues_[kMain] ? queues_[kMain]->GetHangDataNode() : nullptr;
  if (!shown) return MP_E_ORDER;
  if (!info) return MP_E_PARAMETER;
  *info = Describe(*shown);
  info->second_data = shown->companion;
  return MP_OK;
}

uint32_t CVideoDisplay::GetCurrentDataFrameInfo(_MP_FRAME_INFO_* info) {
  CMPLock lock(main_mutex_);
  const DATA_NODE* const next = queues_[kMain] ? queues_[kMain]->GetDataNode() : nullptr;
  if (!next) return MP_E_ORDER;
  if (!info) return MP_E_PARAMETER;
  *info = Describe(*next);
  if (next->frame.video_flags == kWithSmartTime && stream_mode_ != 0) info->time_stamp = next->frame.smart_time;
  return MP_OK;
}

uint32_t CVideoDisplay::GetStreamAdditionalInfo(uint32_t type, uint8_t* buffer, uint32_t* length) {
  if (type != 1) return MP_E_NOT_SUPPORTED;
  if (!length) return MP_E_PARAMETER;
  constexpr uint32_t kSize = sizeof(RENDER_PARA::additional);
  const bool fits = buffer && *length >= kSize;
  *length = kSize;
  CMPLock lock(main_mutex_);
  if (!fits || !queues_[kMain]) return MP_E_PARAMETER;
  const DATA_NODE* const shown = queues_[kMain]->GetHangDataNode();
  if (!shown) return MP_E_ORDER;
  ZR_MemoryCopy(buffer, shown->frame.additional, kSize);
  return MP_OK;
}

uint32_t CVideoDisplay::GetLastSurface(uint8_t** surface, uint8_t** sub_surface) {
  if (!surface || !sub_surface) return MP_E_PARAMETER;
  CMPLock lock(main_mutex_);
  *surface = last_surface_;
  *sub_surface = last_sub_surface_;
  return MP_OK;
}

// A surface of the second stream that goes back to its decoder: that of the picture on screen, or one still queued.
uint32_t CVideoDisplay::GetSubVSurface(uint8_t** sub_surface) {
  if (!sub_surface) return MP_E_PARAMETER;
  CMPLock lock(main_mutex_);
  if (!queues_[kSubStream]) return MP_E_ORDER;
  DATA_NODE* const shown = queues_[kMain] ? queues_[kMain]->GetHangDataNode() : nullptr;
  if (shown && shown->companion) {
    *sub_surface = std::exchange(shown->companion, nullptr);
    return MP_OK;
  }
  const DATA_NODE* const next = queues_[kSubStream]->GetDataNode();
  if (!next) return MP_E_ORDER;
  *sub_surface = next->data;
  queues_[kSubStream]->CommitRead();
  return MP_OK;
}
