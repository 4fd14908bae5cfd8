/*
 * Leads through a VOP band by band: begin_band sets up a row's state and memory, the macroblock
 * decoders fill it, and enter_row finishes it before the next one begins. Macroblocks are read
 * from bits but packet headers through dec.bs, so each is brought to the other's position at a
 * packet. Macroblocks that a packet jumps over are made up by lose, whole rows of them only later
 * by make_up_lost_rows.
 */
#include "codecs/mpeg4/mpeg4_walk.h"

#include <algorithm>
#include <utility>

#include "codecs/mpeg4/mpeg4_prediction.h"

MP4DEC_WALK::MP4DEC_WALK(MP4DEC_DECODER& decoder, const MP4DEC_PLANES* planes)
    : dec(decoder),
      bits(dec.unit, dec.bs.Position()),
      quant(dec.quant),
      planes_(planes),
      reference_(dec.coding_type != kMpeg4BVop),
      predicted_(dec.coding_type != kMpeg4IVop || !dec.vop_coded) {
  if (predicted_) MP4DEC_need_references(dec, reference_ ? 1 : 2);
  begin_band();
}

int MP4DEC_WALK::peek_packet() {
  dec.bs.Skip(bits.Position() - dec.bs.Position());
  return MP4DEC_peek_video_packet(dec);
}

bool MP4DEC_WALK::enter_packet(int first) {
  if (!MP4DEC_get_video_packet_header(dec)) return false;
  bits = BitWindow(dec.unit, dec.bs.Position());
  if (first == 0) return true;
  if (first < number) return false;

  if (first > number) dec.wm.broken = true;
  // At number 23, with 10 to a row, a packet from 57 loses 23 to 29, marks rows 3 and 4, enters
  // row 5 and loses 50 to 56.
  if (const int row = first / dec.mb_width; row > y) {
    lose(left_in_row());
    for (int lost = y + 1; lost < row; ++lost) lost_rows_.set(static_cast<size_t>(lost));
    enter_row(row);
  }
  lose(first - number);
  packet_start = first;
  quant = dec.quant;
  packet_has_coded = false;
  return true;
}

// The macroblocks of a lost packet show the past reference. To B-VOPs they are coded ones without motion.
void MP4DEC_WALK::lose(int count) {
  for (; count > 0; --count, ++x, ++number) {
    if (!predicted_) {
      // An I-VOP may come before there is a reference to show.
      MP4DEC_need_references(dec, 1);
      MP4DEC_inter_mc(*this, {}, dec.last_ref, dec.kernels.put);
    }
    if (reference_) dec.mb_info[number] = {};
  }
}

void MP4DEC_WALK::make_up_lost_rows() {
  if (lost_rows_.none()) return;
  for (y = 0; y < dec.mb_height; ++y) {
    if (!lost_rows_[static_cast<size_t>(y)]) continue;
    begin_band();
    lose(dec.mb_width);
    finish_band();
  }
}

void MP4DEC_WALK::enter_row(int row) {
  // This must come before y changes, since the band's borders and its place in the output depend
  // on the old row.
  finish_band();
  std::swap(dec.acdc_row, dec.acdc_prev_row);
  y = row;
  if (!done()) begin_band();
}

void MP4DEC_WALK::begin_band() {
  x = 0;
  number = y * dec.mb_width;
  // B-VOPs leave both arrays as the last reference filled them.
  if (reference_) {
    std::fill_n(dec.mb_info + number, dec.mb_width, MP4DEC_MB_INFO{kMpeg4NotCoded, 0, 0, false, false, {}, 0});
    std::fill_n(dec.mvs + number, dec.mb_width, MP4DEC_VECTORS{});
  }
  // Nothing comes back to a B-picture, so all its bands can use the same memory.
  band_ = reference_ || !planes_ ? MP4DEC_band_of(dec, dec.cur, y) : dec.post;
  if (predicted_) MP4DEC_copy_band(dec, band_, MP4DEC_band_of(dec, reference_ ? dec.last_ref : dec.prev_ref, y));
}

void MP4DEC_WALK::finish_band() {
  if (reference_) MP4DEC_image_setedges(dec, band_, y);
  if (planes_) MP4DEC_image_output(dec, band_, y, *planes_);
}
