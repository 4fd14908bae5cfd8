#pragma once

#include "codecs/mpeg4/mpeg4_decoder.h"

// Everything above the macroblock layer. The parsers begin behind the start code and answer a VideoCodecResult.

enum MP4DEC_START_CODE : uint8_t {
  kMpeg4FirstLayer = 0x20,
  kMpeg4LastLayer = 0x2F,
  kMpeg4Group = 0xB3,
  kMpeg4VisualObject = 0xB5,
  kMpeg4Vop = 0xB6,
};

struct MP4DEC_UNIT {
  uint8_t code;
  std::span<const uint8_t> body;

  bool is_layer() const { return code >= kMpeg4FirstLayer && code <= kMpeg4LastLayer; }
};

// Takes the first unit, and whatever lies before it, off the data. False: there is none.
bool MP42DEC_get_next_unit(std::span<const uint8_t>& data, MP4DEC_UNIT& unit);

uint32_t MP4DEC_visual_obj_hdr(MP4DEC_BITREADER& bs);
// A layer is taken over whole or not at all; after one that is refused, so is every VOP.
uint32_t MP4DEC_video_obj_layer_hdr(MP4DEC_DECODER& dec);
void MP4DEC_group_hdr(MP4DEC_DECODER& dec);
uint32_t MP4DEC_vop_hdr(MP4DEC_DECODER& dec);

// The macroblock with which a video packet begins here, at most the last one; nothing is consumed. -1: no packet.
int MP4DEC_peek_video_packet(const MP4DEC_DECODER& dec);
// Consumes the header of that packet. False: damaged.
bool MP4DEC_get_video_packet_header(MP4DEC_DECODER& dec);
