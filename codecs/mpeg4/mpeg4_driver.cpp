#include <algorithm>
#include <utility>

#include "codecs/mpeg4/mpeg4_decoder.h"
#include "codecs/mpeg4/mpeg4_headers.h"
#include "codecs/mpeg4/mpeg4_walk.h"

namespace {

// Where a VOP of a group goes, and how many pictures are then ready (0: as many as before).
struct Slot {
  int triplet;
  uint32_t ready;
};
constexpr Slot kSkipped = {-1, 0};

Slot MP4DEC_config_output(MP4DEC_CODING_TYPE coding_type, uint32_t mask, uint32_t b_count, int mode) {
  if (mode == 0 || coding_type == kMpeg4IVop) return {0, 1};
  const bool first = mask & 1, second = mode == 2 && mask & 2;
  if (coding_type == kMpeg4PVop) return first || second ? Slot{first + second, 0} : Slot{0, 1};
  const bool is_second = mode == 2 && b_count >= 3;
  if (!(is_second ? second : first)) return kSkipped;
  if (first && second) return is_second ? Slot{1, 3} : Slot{0, 0};
  return {0, 2};
}

void output_filtered(MP4DEC_DECODER& dec, const MP4DEC_PLANES& planes) {
  const bool reference = dec.coding_type != kMpeg4BVop;
  const MP4DEC_IMAGE& picture = reference ? dec.post : dec.cur;
  for (int row = 0; reference && row < dec.mb_height; ++row) {
    MP4DEC_copy_band(dec, MP4DEC_band_of(dec, picture, row), MP4DEC_band_of(dec, dec.cur, row));
  }
  MP4DEC_image_postproc(dec.kernels, picture, dec.edged_width, dec.mb_width, dec.mb_height, dec.postproc_flags,
                        dec.quant);
  for (int row = 0; row < dec.mb_height; ++row) {
    MP4DEC_image_output(dec, MP4DEC_band_of(dec, picture, row), row, planes);
  }
}

void keep_as_reference(MP4DEC_DECODER& dec) {
  std::swap(dec.prev_ref, dec.last_ref);
  std::swap(dec.last_ref, dec.cur);
  std::swap(dec.mvs, dec.prev_mvs);
  std::swap(dec.mb_info, dec.prev_mb_info);
  dec.written_refs = std::min(dec.written_refs + 1, 2);
  dec.has_colocated = true;
}

bool decode_vop(MP4DEC_DECODER& dec, const MP4DEC_PLANES& planes) {
  constexpr bool (*kDecode[])(MP4DEC_WALK&) = {MP4DEC_iframe, MP4DEC_pframe, MP4DEC_bframe};
  const bool filtered = dec.postproc_flags & (kMpeg4DeblockLuma | kMpeg4DeblockChroma);
  MP4DEC_WALK walk(dec, filtered ? nullptr : &planes);
  if (!dec.vop_coded) {
    while (!walk.done()) walk.pass_not_coded(dec.mb_width);
  } else if (!kDecode[dec.coding_type](walk) || !walk.bits.Ok()) {
    std::ranges::fill(dec.blocks, 0);
    return false;
  }
  walk.make_up_lost_rows();
  if (filtered) output_filtered(dec, planes);
  if (dec.coding_type != kMpeg4BVop) keep_as_reference(dec);
  return true;
}

// The units of one call.
class Driver {
 public:
  Driver(MP4DEC_DECODER& dec, int mode, uint8_t* const* planes) : dec_(dec), mode_(mode), planes_(planes) {}

  // The pictures that are ready, or the failure that ended the call.
  uint32_t result() const { return result_; }

  bool take_all(std::span<const uint8_t> data) {
    for (MP4DEC_UNIT unit; MP42DEC_get_next_unit(data, unit);) {
      if (!take(unit)) return false;
    }
    return true;
  }

  bool take(const MP4DEC_UNIT& unit) {
    dec_.unit = unit.body;
    dec_.bs = MP4DEC_BITREADER(unit.body);
    uint32_t answer = kCodecOk;
    if (unit.code == kMpeg4VisualObject) answer = MP4DEC_visual_obj_hdr(dec_.bs);
    if (unit.is_layer()) answer = MP4DEC_video_obj_layer_hdr(dec_);
    if (unit.code == kMpeg4Vop) answer = take_vop();
    if (answer != kCodecOk) result_ = answer;
    return answer == kCodecOk;
  }

 private:
  uint32_t take_vop() {
    if (const uint32_t answer = MP4DEC_vop_hdr(dec_); answer != kCodecOk) return answer;
    dec_.b_count = dec_.coding_type == kMpeg4BVop ? dec_.b_count + 2 : 0;
    const Slot slot = MP4DEC_config_output(dec_.coding_type, dec_.b_decode_mask, dec_.b_count, mode_);
    if (slot.triplet == kSkipped.triplet) return kCodecOk;
    uint8_t* const* const triplet = planes_ + 3 * slot.triplet;
    if (!decode_vop(dec_, {triplet[0], triplet[1], triplet[2]})) return kCodecDamagedData;
    if (slot.ready != 0) result_ = slot.ready;
    return kCodecOk;
  }

  MP4DEC_DECODER& dec_;
  const int mode_;
  uint8_t* const* const planes_;
  uint32_t result_ = 0;
};

std::span<const uint8_t> bytes_of(const MP4DEC_DATA& data) {
  return {data.bytes, data.bytes ? data.length : 0};
}

}  // namespace

uint32_t MP4DEC_decode_one_frame(MP4DEC_DECODER& dec, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU& frame) {
  frame.width = static_cast<uint32_t>(dec.aligned_width);
  frame.height = static_cast<uint32_t>(dec.aligned_height);
  uint8_t* const planes[] = {frame.picture[0].y, frame.picture[0].cb, frame.picture[0].cr};
  Driver driver(dec, 0, planes);
  driver.take_all({frame.stream, frame.stream_length});
  return driver.result() != 0 ? driver.result() : kCodecDamagedData;
}

uint32_t MP4DEC_decode_rawstream(MP4DEC_DECODER& dec, std::span<const MP4DEC_DATA> units, int mode,
                                 uint8_t* const planes[9]) {
  Driver driver(dec, mode, planes);
  for (const MP4DEC_DATA& data : units) {
    std::span<const uint8_t> bytes = bytes_of(data);
    MP4DEC_UNIT unit;
    if (!MP42DEC_get_next_unit(bytes, unit)) return kCodecDamagedData;
    if (!driver.take(unit)) break;
  }
  return driver.result();
}

uint32_t MP4DEC_execute_decode_frames(MP4DEC_DECODER& dec, const MP4DEC_DATA* buffers, int mode,
                                      uint8_t* const planes[9]) {
  Driver driver(dec, mode, planes);
  for (int i = 0; i <= mode; ++i) {
    if (i > 0 && !(dec.b_decode_mask >> (i - 1) & 1)) {
      dec.b_count += 2;  // or the second B-VOP would be taken for the first, which isn't wanted
    } else if (!driver.take_all(bytes_of(buffers[i]))) {
      break;
    }
  }
  return driver.result();
}
