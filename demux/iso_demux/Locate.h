#pragma once

#include "demux/iso_demux/Context.h"

namespace zelvo::iso {

inline bool IsLocating(const ISO_DEMUX_PROCESS_PARAM& param) {
  return param.locate == kIsoByNumber || param.locate == kIsoByTime;
}
// Sets the next frame of every kind: the video frame asked for, or the key frame nearest to the time, and what
// plays with it. Answers an IsoResult.
uint32_t LocateFrame(Context& context, const ISO_DEMUX_PROCESS_PARAM& param);

// Puts what the description of a frame tells into the output record.
uint32_t DescribeFrame(Context& context, Track& track, const FrameInfo& frame);

}  // namespace zelvo::iso
