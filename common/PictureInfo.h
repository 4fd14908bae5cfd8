#pragma once

#include "common/MediaTypes.h"

// A picture as callbacks get it, but for its samples and what comes with them.
inline _MP_FRAME_INFO_ DescribePicture(const RENDER_PARA& frame) {
  _MP_FRAME_INFO_ info = {};
  info.type = frame.type;
  info.key_frame = frame.key_frame;
  info.frame_number = frame.frame_number;
  info.absolute_frame_number = frame.container_frame_number;
  info.b_picture_count = frame.b_picture_count;
  info.time_stamp = frame.time_stamp;
  info.absolute_time_stamp = frame.absolute_time_stamp;
  info.time_per_frame = MsPerFrame(frame.frame_rate);
  info.container_time_stamp = frame.container_time_stamp;
  info.width = frame.width;
  info.height = frame.height;
  info.system_time = frame.time;
  info.play_speed = frame.play_speed;
  return info;
}
