/*
 * Splits a stream into units and parses the headers of MPEG-4 visual streams into the decoder's
 * state. A layer header has to be accepted before VOPs are, since it fixes the widths of their
 * fields and the kernels for their coefficients. VOP and packet headers then set the quantiser,
 * vector ranges and DC threshold, and VOP headers also move the clock. The fields are read in bit
 * order, so an early return or a short-circuited read decides which bits are consumed.
 * MP4DEC_InterpretVOL reads picture properties without a decoder.
 */
#include "codecs/mpeg4/mpeg4_headers.h"

#include <algorithm>
#include <bit>

#include "codecs/mpeg4/mpeg4_coefficients.h"
#include "codecs/mpeg4/mpeg4_tables.h"
#include "common/StartCode.h"

namespace {

// Indexed by a three-bit code. As quant is kept within 1 to 31, 32 is above every quant and 1 is
// above none.
constexpr int MP4DEC_DC_THRESH[8] = {32, 13, 15, 17, 19, 21, 23, 1};

// The head of a video object layer: what can be known without a decoder.
struct LayerFormat {
  // Stays true if the layer carries no version. It decides how wide the sprite field is and
  // whether later flags exist at all.
  bool version_1 = true;
  bool rectangular = false;  // nothing that follows was read otherwise
  uint32_t time_inc_resolution = 0;
  uint32_t time_inc_bits = 0;
  uint32_t width = 0;
  uint32_t height = 0;
  bool interlaced = false;
  bool sprites = false;
};

uint32_t read_behind_marker(MP4DEC_BITREADER& bs, unsigned count) {
  // The marker's value isn't checked.
  bs.Skip(1);
  return bs.Read(count);
}

LayerFormat read_layer_format(MP4DEC_BITREADER& bs) {
  constexpr uint32_t kExtendedAspectRatio = 15;
  LayerFormat format;
  bs.Skip(1 + 8);  // random_accessible_vol, video_object_type_indication
  if (bs.Flag()) {
    format.version_1 = bs.Read(4) == 1;
    bs.Skip(3);  // priority
  }
  if (bs.Read(4) == kExtendedAspectRatio) bs.Skip(16);
  if (bs.Flag()) {               // vol_control_parameters
    bs.Skip(2 + 1);              // chroma_format, low_delay
    if (bs.Flag()) bs.Skip(79);  // vbv_parameters
  }
  format.rectangular = bs.Read(2) == 0;
  if (!format.rectangular) return format;
  format.time_inc_resolution = read_behind_marker(bs, 16);
  // Enough bits for the largest increment, and at least one: a resolution of 25 gives the width of
  // 24, which is 5, and a resolution of 1 gives 1.
  format.time_inc_bits = static_cast<uint32_t>(std::bit_width(std::max(format.time_inc_resolution, 2u) - 1));
  if (read_behind_marker(bs, 1)) bs.Skip(format.time_inc_bits);  // fixed_vop_rate
  format.width = read_behind_marker(bs, 13);
  format.height = read_behind_marker(bs, 13);
  format.interlaced = read_behind_marker(bs, 1);
  bs.Skip(1);  // obmc_disable
  // Read with the wrong width, this would shift every field behind it.
  const uint32_t sprite_enable = bs.Read(format.version_1 ? 1 : 2);
  format.sprites = sprite_enable == 1 || sprite_enable == 2;
  return format;
}

// A zero ends the list; its last value then stands for the rest.
void read_matrix(MP4DEC_BITREADER& bs, uint16_t matrix[64], const uint8_t preset[64]) {
  if (!bs.Flag()) {
    std::copy_n(preset, 64, matrix);
    return;
  }
  uint16_t weight = 0;
  bool ended = false;
  // The list comes in zigzag order and is stored in raster order. From 8, 16, 0 the first place
  // gets 8 and all others 16, and no bits are read after the zero.
  for (const uint8_t position : MP4DEC_SCAN[kMpeg4Zigzag]) {
    const uint32_t value = ended ? 0 : bs.Read(8);
    ended = value == 0;
    if (!ended) weight = static_cast<uint16_t>(value);
    matrix[position] = weight;
  }
}

uint32_t read_modulo_time_base(MP4DEC_BITREADER& bs) {
  // A run of ones closed by a zero: 110 means two seconds.
  uint32_t seconds = 0;
  while (bs.Flag()) ++seconds;
  return seconds;
}

void advance_time(MP4DEC_DECODER& dec, uint32_t seconds, uint32_t increment) {
  MP4DEC_TIMES& t = dec.times;
  if (dec.coding_type != kMpeg4BVop) {
    // The old base is kept because B-VOPs that follow this reference in the stream are shown
    // before it and count from there.
    t.prev_time_base = t.time_base;
    t.time_base += seconds;
    t.time = t.time_base * t.time_inc_resolution + increment;
    t.time_pp = static_cast<int32_t>(t.time - t.last_ip_time);
    t.last_ip_time = t.time;
    return;
  }
  t.time = (t.prev_time_base + seconds) * t.time_inc_resolution + increment;
  // With references at ticks 0 and 3, time_pp is 3; a B-VOP at tick 1 gives 3 - (3 - 1) = 1.
  t.time_bp = static_cast<int32_t>(static_cast<uint64_t>(t.time_pp) - (t.last_ip_time - t.time));
  // Not simply the first: where decoding begins at a later key frame, that B-VOP lacks its older reference.
  if (t.time_bp > 0 && (dec.frame_ticks == 0 || t.time_bp < dec.frame_ticks)) dec.frame_ticks = t.time_bp;
}

void read_quant(MP4DEC_DECODER& dec) {
  // The precision comes from the layer and may exceed five bits, so the upper bound is needed too.
  dec.quant = std::clamp(static_cast<int>(dec.bs.Read(dec.quant_precision)), 1, 31);
}

bool read_fcodes(MP4DEC_DECODER& dec, uint32_t coding_type) {
  // Zero is no valid code. The type is a parameter because a packet header brings its own.
  const auto read = [&](int& fcode) { return (fcode = static_cast<int>(dec.bs.Read(3))) != 0; };
  return coding_type == kMpeg4IVop ||
         (read(dec.fcode_forward) && (coding_type != kMpeg4BVop || read(dec.fcode_backward)));
}

bool MP4DEC_check_resync_marker(MP4DEC_BITREADER& bs, unsigned extra) {
  // One to eight bits, a zero and then ones up to the byte boundary. At bit 5 of a byte that is
  // 011, or 3; on a boundary it is a whole byte, 127.
  const auto stuffing = static_cast<unsigned>(8 - bs.Position() % 8);
  return bs.Read(stuffing) == (1u << (stuffing - 1)) - 1 && bs.Read(17 + extra) == 1;
}

// Consumes stuffing, resync marker and macroblock number if they are there; else -1, with the reader anywhere.
int read_packet_start(const MP4DEC_DECODER& dec, MP4DEC_BITREADER& bs) {
  // The marker grows with the vector range: 17 bits in an I-VOP, 16 + fcode in a P-VOP and at
  // least 18 in a B-VOP.
  const int fcode = dec.coding_type == kMpeg4IVop   ? 1
                    : dec.coding_type == kMpeg4PVop ? dec.fcode_forward
                                                    : std::max({dec.fcode_forward, dec.fcode_backward, 2});
  if (!MP4DEC_check_resync_marker(bs, static_cast<unsigned>(fcode - 1))) return -1;
  const auto last = static_cast<uint32_t>(dec.macroblocks() - 1);
  // With 1620 macroblocks the last is 1619, so the number takes 11 bits. Larger values are cut to
  // the last macroblock, which keeps the result a valid index.
  return static_cast<int>(std::min(bs.Read(static_cast<unsigned>(std::bit_width(last))), last));
}

}  // namespace

bool MP42DEC_get_next_unit(std::span<const uint8_t>& data, MP4DEC_UNIT& unit) {
  // A prefix at the very end, without its code, is no start code.
  const auto find = [&](size_t from) {
    const size_t at = zelvo::FindStartCode(data, from);
    return at + 4 <= data.size() ? at : data.size();
  };
  const size_t start = find(0);
  if (start == data.size()) return false;
  // The next prefix can begin at this unit's code byte: in 00 00 01 00 00 01 B6 it starts at 3,
  // before start + 4. The minimum then leaves an empty body instead of a negative length.
  const size_t end = find(start + 1), body = std::min(start + 4, end);
  unit = {data[start + 3], data.subspan(body, end - body)};
  // What is left begins with the next start code, or is empty.
  data = data.subspan(end);
  return true;
}

uint32_t MP4DEC_visual_obj_hdr(MP4DEC_BITREADER& bs) {
  constexpr uint32_t kVideo = 1;
  if (bs.Flag()) bs.Skip(4 + 3);  // version, priority
  return bs.Read(4) == kVideo ? kCodecOk : kCodecDamagedData;
}

uint32_t MP4DEC_video_obj_layer_hdr(MP4DEC_DECODER& dec) {
  MP4DEC_BITREADER& bs = dec.bs;
  // Cleared first, so that after a refused layer VOPs are refused too until a good one arrives.
  // The other fields change only once all checks have passed.
  dec.has_layer = false;
  const LayerFormat format = read_layer_format(bs);
  if (!format.rectangular || format.sprites) return kCodecUnsupported;
  // The buffers were laid out for a fixed number of macroblocks, so a layer of another size can't
  // be decoded into them.
  if (static_cast<int>(format.width + 15) / 16 != dec.mb_width) return kCodecUnsupported;
  if (static_cast<int>(format.height + 15) / 16 != dec.mb_height) return kCodecUnsupported;
  uint32_t quant_precision = 5;
  if (bs.Flag()) {  // not_8_bit
    quant_precision = bs.Read(4);
    if (bs.Read(4) != 8) return kCodecUnsupported;
  }
  const bool mpeg_quant = bs.Flag();
  MP4DEC_MATRICES matrices = {};
  if (mpeg_quant) {
    read_matrix(bs, matrices.intra, MP4DEC_DEFAULT_INTRA_MATRIX);
    read_matrix(bs, matrices.inter, MP4DEC_DEFAULT_INTER_MATRIX);
  }
  // Version 1 has no such flag, and the short circuit leaves the bit unread.
  const bool quarter_sample = !format.version_1 && bs.Flag();
  if (!bs.Flag()) return kCodecUnsupported;                            // complexity_estimation_disable
  bs.Skip(1);                                                          // resync_marker_disable
  if (bs.Flag()) return kCodecUnsupported;                             // data_partitioned
  if (!format.version_1 && bs.Read(2) != 0) return kCodecUnsupported;  // newpred_enable, reduced_resolution_vop_enable
  if (bs.Flag()) return kCodecUnsupported;                             // scalability

  dec.has_layer = true;
  dec.times.time_inc_resolution = format.time_inc_resolution;
  dec.times.time_inc_bits = format.time_inc_bits;
  dec.interlaced = format.interlaced;
  dec.quarter_sample = quarter_sample;
  dec.quant_precision = quant_precision;
  dec.quant_matrices = matrices;
  // Both functions have to follow the same quantisation type, so they are always set together.
  dec.dequant_intra = mpeg_quant ? dec.kernels.dequant_mpeg_intra_MB : dec.kernels.dequant_h263_intra_MB;
  dec.inter_block_vld = mpeg_quant ? MP4DEC_inter_block_mpeg_vld : MP4DEC_inter_block_h263_vld;
  return kCodecOk;
}

// The I-VOP and the B-VOPs in front of it count their seconds from this time code. Without it, an I-VOP one second
// after the reference before it could seem to have the same time, which direct mode refuses.
void MP4DEC_group_hdr(MP4DEC_DECODER& dec) {
  const uint32_t hours = dec.bs.Read(5), minutes = dec.bs.Read(6), seconds = read_behind_marker(dec.bs, 6);
  // A time code of 1:02:03 gives 3723. A truncated header leaves the base alone.
  if (dec.bs.Ok()) dec.times.time_base = (hours * 60 + minutes) * 60 + seconds;
}

uint32_t MP4DEC_vop_hdr(MP4DEC_DECODER& dec) {
  MP4DEC_BITREADER& bs = dec.bs;
  if (!dec.has_layer) return kCodecDamagedData;
  dec.coding_type = static_cast<MP4DEC_CODING_TYPE>(bs.Read(2));
  // MP4DEC_decode_vop has no entry for this type.
  if (dec.coding_type == kMpeg4SVop) return kCodecDamagedData;
  const uint32_t seconds = read_modulo_time_base(bs);
  const uint32_t increment = read_behind_marker(bs, dec.times.time_inc_bits);
  dec.vop_coded = read_behind_marker(bs, 1);
  // Checked before the clock moves, so a truncated header doesn't shift the times.
  if (!bs.Ok()) return kCodecDamagedData;
  advance_time(dec, seconds, increment);
  // The rest of the header is absent here, but the time has already advanced and counts for later
  // VOPs.
  if (!dec.vop_coded) return kCodecOk;

  dec.rounding_type = dec.coding_type == kMpeg4PVop && bs.Flag();
  dec.intra_dc_threshold = MP4DEC_DC_THRESH[bs.Read(3)];
  dec.top_field_first = dec.interlaced && bs.Flag();
  dec.alternate_scan = dec.interlaced && bs.Flag();
  read_quant(dec);
  return read_fcodes(dec, dec.coding_type) && bs.Ok() ? kCodecOk : kCodecDamagedData;
}

int MP4DEC_peek_video_packet(const MP4DEC_DECODER& dec) {
  // Works on a copy of the reader, so the position in dec stays whether a packet starts here or
  // not.
  MP4DEC_BITREADER ahead = dec.bs;
  return read_packet_start(dec, ahead);
}

bool MP4DEC_get_video_packet_header(MP4DEC_DECODER& dec) {
  MP4DEC_BITREADER& bs = dec.bs;
  // The result is dropped, so the caller must have found the packet with MP4DEC_peek_video_packet.
  read_packet_start(dec, bs);
  read_quant(dec);
  if (!bs.Flag()) return bs.Ok();  // header_extension_code
  // The time and type are repeated from the VOP header. The time is passed over, and the type only
  // tells which fcodes follow.
  read_modulo_time_base(bs);
  bs.Skip(1 + dec.times.time_inc_bits + 1);
  const uint32_t coding_type = bs.Read(2);
  dec.intra_dc_threshold = MP4DEC_DC_THRESH[bs.Read(3)];
  return read_fcodes(dec, coding_type) && bs.Ok();
}

int32_t MP4DEC_InterpretVOL(const uint8_t* data, uint32_t length, _VEK_VIDEO_INFORMATION_STRU* info) {
  if (!data) return static_cast<int32_t>(kCodecMemory);
  if (!info || !info->extension) return static_cast<int32_t>(kCodecNullArgument);
  // The signed comparison also refuses lengths of 2^31 and more.
  if (static_cast<int32_t>(length) < 4) return static_cast<int32_t>(kCodecBadParameter);
  std::span<const uint8_t> rest(data, length);
  for (MP4DEC_UNIT unit; MP42DEC_get_next_unit(rest, unit);) {
    if (!unit.is_layer()) continue;
    MP4DEC_BITREADER bs(unit.body);
    const LayerFormat format = read_layer_format(bs);
    if (!format.rectangular) break;
    // Filled in before the sprite check, so the size is known even for a layer that is then
    // reported as unsupported.
    info->width = format.width;
    info->height = format.height;
    info->extension[0] = format.interlaced;
    if (format.sprites) break;
    return kCodecOk;
  }
  return static_cast<int32_t>(kCodecUnsupported);
}
