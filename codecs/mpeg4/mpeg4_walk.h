#pragma once

#include <bitset>

#include "codecs/mpeg4/mpeg4_decoder.h"
#include "codecs/mpeg4/mpeg4_headers.h"

// The way through the macroblocks of a VOP, with its video packets, a band (a row of macroblocks) at a time.
//
// A band begins as if none of its macroblocks were coded, in P- and B-VOPs as a copy of the past reference. One long
// copy is much cheaper than many short ones, and it brings into the cache what prediction is about to read; a
// macroblock that hasn't moved then needs no prediction. A finished band gets its borders and is written out while it
// is still in the cache.
class MP4DEC_WALK {
 public:
  // Without planes nothing is written out, and the whole picture is left in cur.
  MP4DEC_WALK(MP4DEC_DECODER& decoder, const MP4DEC_PLANES* planes);

  bool done() const { return y == dec.mb_height; }
  int left_in_row() const { return dec.mb_width - x; }
  // At most to the end of the row.
  void advance(int count = 1) {
    number += count;
    x += count;
    if (x == dec.mb_width) enter_row(y + 1);
  }

  // The macroblock with which a video packet begins at these bits; -1: none does. Refills the bits.
  int packet_ahead() {
    bits.Refill();
    // Every resync marker begins with 16 zeros at the next byte.
    return bits.Window() << (8 - bits.Position() % 8) >> 48 == 0 ? peek_packet() : -1;
  }
  // False: damaged.
  bool enter_packet(int first);
  bool look_for_packet() {
    const int first = packet_ahead();
    return first < 0 || enter_packet(first);
  }
  // For a VOP that has ended well; a damaged one shall not cost more than its data.
  void make_up_lost_rows();

  // The first samples of the macroblock.
  MP4DEC_IMAGE target() const { return {band_.y + 16 * x, band_.u + 8 * x, band_.v + 8 * x}; }
  void locate_blocks(bool field_dct, uint8_t* dst[6], uint32_t stride[6]) const {
    const MP4DEC_IMAGE at = target();
    const ptrdiff_t lower = field_dct ? dec.edged_width : 8 * dec.edged_width;
    for (int i = 0; i < 4; ++i) {
      dst[i] = at.y + 8 * (i % 2) + lower * (i / 2);
      stride[i] = static_cast<uint32_t>(dec.edged_width) << field_dct;
    }
    dst[4] = at.u;
    dst[5] = at.v;
    stride[4] = stride[5] = static_cast<uint32_t>(dec.edged_width) / 2;
  }

  MP4DEC_DECODER& dec;
  BitWindow bits;
  int x = 0, y = 0, number = 0;
  int packet_start = 0;
  int quant;
  bool packet_has_coded = false;  // a macroblock that isn't skipped

 private:
  int peek_packet();
  void enter_row(int row);
  void begin_band();
  void finish_band();
  void lose(int count);

  const MP4DEC_PLANES* const planes_;
  const bool reference_;
  const bool predicted_;
  MP4DEC_IMAGE band_ = {};
  std::bitset<512> lost_rows_;
};

// False: damaged.
bool MP4DEC_iframe(MP4DEC_WALK& walk);
bool MP4DEC_pframe(MP4DEC_WALK& walk);
bool MP4DEC_bframe(MP4DEC_WALK& walk);
