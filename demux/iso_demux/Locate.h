#pragma once

#include "demux/iso_demux/Context.h"

namespace zelvo::iso {

// Each sets the next frame of every kind. Answer an IsoResult.
uint32_t proc_location_by_num(Context& context, uint32_t frame);
// To the key frame nearest to the time.
uint32_t proc_location_by_time(Context& context, uint32_t ms);

// Puts what the description of a frame tells into the output record.
uint32_t DescribeFrame(Context& context, Track& track, const FrameInfo& frame);

}  // namespace zelvo::iso
