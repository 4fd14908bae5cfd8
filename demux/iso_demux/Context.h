#pragma once

#include <array>
#include <cstdint>

#include "common/InputFile.h"
#include "demux/iso_demux/Boxes.h"
#include "demux/iso_demux/IsoDemux.h"
#include "demux/iso_demux/Stream.h"

namespace zelvo::iso {

struct Context {
  uint32_t mode = kIsoFile;
  InputFile file;
  uint64_t read = 0;  // bytes of the file since a search or a run began
  Movie movie;
  std::array<uint32_t, kKinds> next = {};  // frame of each kind
  _ISO_DEMUX_OUTPUT_ output;
  Stream stream;
};

uint32_t get_frame_from_file(Context& context, const ISO_DEMUX_PROCESS_PARAM& param);
uint32_t get_frame_from_stream(Context& context, ISO_DEMUX_PROCESS_PARAM* param);

}  // namespace zelvo::iso
