// What the file holds and what is on screen.

#include "ZelvoPlayer.h"
#include "Zelvoctl.h"
#include "zelvoctl/PortCall.h"
#include "zelvoctl/SystemTime.h"

namespace {

// Null, with the reason as the port's last error, for a file without video.
const _MP_VIDEO_DESC_* VideoOfFile(const PortCall& call) {
  _MP_MEDIA_INFO_ info{};
  if (!call.Do(MP_GetMediaInfo, &info)) return nullptr;
  if (!info.video[0]) call.Result(MP_E_NOT_READY);
  return info.video[0];
}

const _MP_VIDEO_DESC_* TimedVideoOfFile(const PortCall& call) {
  const _MP_VIDEO_DESC_* video = VideoOfFile(call);
  if (!video || (video->absolute_start && video->absolute_end)) return video;
  call.Result(MP_E_NOT_READY);
  return nullptr;
}

int CurrentFrame(const PortCall& call, _MP_FRAME_INFO_* info) {
  return call.Do(MP_GetCurrentFrameInfo, info, 0);
}

}  // namespace

int Zelvo_GetFileTime(int port) {
  PortCall call(port);
  const _MP_VIDEO_DESC_* video = VideoOfFile(call);
  if (!video) return -1;
  if (static_cast<int64_t>(video->start_time) <= static_cast<int64_t>(video->end_time)) {
    return static_cast<int>((video->end_time - video->start_time + 500) / 1000);
  }
  // The stream's own times start again in the middle of such a file; the calendar doesn't.
  video = TimedVideoOfFile(call);
  if (!video) return -1;
  _MP_SYSTEM_TIME_ start = *video->absolute_start;
  _MP_SYSTEM_TIME_ end = *video->absolute_end;
  return static_cast<int>(MP_CalculateFiletimeByGolbeTime(call.Player(), &start, &end) / 1000);
}

int Zelvo_GetFileTimeEx(int port, unsigned int* start, unsigned int* end) {
  PortCall call(port);
  if (!call) return -1;
  if (!start || !end) {
    call.Result(MP_E_PARAMETER);
    return -1;
  }
  const _MP_VIDEO_DESC_* video = TimedVideoOfFile(call);
  if (!video) return -1;
  *start = PackTime(*video->absolute_start);
  *end = PackTime(*video->absolute_end);
  return 1;
}

int Zelvo_GetFileTotalFrames(int port) {
  constexpr uint32_t kNotCounted = 0xFFFFFFFF;
  PortCall call(port);
  const _MP_VIDEO_DESC_* video = VideoOfFile(call);
  if (!video) return -1;
  auto first = static_cast<uint32_t>(video->first_frame);
  auto last = static_cast<uint32_t>(video->last_frame);
  if (first == kNotCounted || last == kNotCounted) {
    call.Result(MP_E_NOT_READY);
    return -1;
  }
  return static_cast<int>(last - first + 1);
}

int Zelvo_GetCurrentFrameRate(int port) {
  _MP_FRAME_INFO_ frame{};
  if (!CurrentFrame(PortCall(port), &frame)) return -1;
  return frame.time_per_frame ? static_cast<int>(1000 / frame.time_per_frame) : 25;
}

int Zelvo_GetCurrentFrameRateEx(int port, float* rate) {
  PortCall call(port);
  if (!call) return 0;
  if (!rate) return call.Result(MP_E_PARAMETER);
  _MP_FRAME_INFO_ frame{};
  *rate = 0.0f;
  if (!CurrentFrame(call, &frame)) return 0;
  *rate = frame.time_per_frame ? 1000.0f / static_cast<float>(frame.time_per_frame) : 25.0f;
  return 1;
}

int Zelvo_GetPictureSize(int port, int* width, int* height) {
  PortCall call(port);
  if (!call) return 0;
  if (!width || !height) return call.Result(MP_E_PARAMETER);
  _MP_FRAME_INFO_ frame{};
  if (MP_GetCurrentFrameInfo(call.Player(), &frame, 0) != MP_OK) {
    frame.width = call.Record().last_width;
    frame.height = call.Record().last_height;
  }
  bool known = frame.width && frame.height;
  *width = known ? static_cast<int>(frame.width) : 352;
  *height = known ? static_cast<int>(frame.height) : 288;
  return 1;
}

int Zelvo_GetSpecialData(int port) {
  _MP_FRAME_INFO_ frame{};
  return CurrentFrame(PortCall(port), &frame) ? static_cast<int>(PackTime(frame.system_time)) : -1;
}

int Zelvo_GetAbsFrameNum(int port) {
  _MP_FRAME_INFO_ frame{};
  return CurrentFrame(PortCall(port), &frame) ? static_cast<int>(frame.absolute_frame_number) : -1;
}

int Zelvo_GetSystemTime(int port, ZELVO_SYSTEM_TIME* time) {
  PortCall call(port);
  _MP_SYSTEM_TIME_ found{};
  if (!call.Do(MP_GetSystemTime, &found)) return 0;
  if (!time) return call.Result(MP_E_PARAMETER);
  *time = ToPublicTime(found);
  return 1;
}

int Zelvo_GetStreamAdditionalInfo(int port, unsigned int type, unsigned char* buffer, unsigned int* size) {
  return PortCall(port).Do(MP_GetStreamAdditionalInfo, type, buffer, size, 0);
}
