#pragma once

#include <cstdint>
#include <span>

#include "demux/iso_demux/SampleEntry.h"

namespace zelvo::iso {

// Where the access unit delimiter of a key frame stands.
enum class Delimiter { kBeforeParameterSets, kBehindParameterSets };

// The bytes to leave free in front of a sample, for what restoring may put there.
uint32_t RestoreLead(const SampleEntry& entry, bool key);

// Turns a sample into what the decoders read. area: the free bytes, then the sample; the frame begins where the
// area does. Answers an IsoResult.
uint32_t restore_frame_data(SampleEntry& entry, bool key, Delimiter delimiter, std::span<uint8_t> area,
                            uint32_t* length);

}  // namespace zelvo::iso
