/*
 * Takes the units of a call one by one, lets headers update the decoder and decodes the VOPs that
 * are to be delivered. Driver keeps the result and the work allowance of one call, while times,
 * references and the B-VOP count live on in the decoder. After a VOP is decoded its picture goes
 * out, and an I- or P-picture then becomes the newest reference. The first failure ends the call.
 */
#include <algorithm>
#include <utility>

#include "codecs/mpeg4/mpeg4_decoder.h"
#include "codecs/mpeg4/mpeg4_headers.h"
#include "codecs/mpeg4/mpeg4_walk.h"
#include "codecs/support/delivery.h"

namespace {

// A VOP of a few bytes can stand for a whole picture, and a call gives one picture however many VOPs it has. So a call
// decodes only so many macroblocks more than it has bits: those of four of the largest pictures.
constexpr int64_t kMacroblocksWithoutBits = 4 * 512 * 512;

GroupDelivery MP4DEC_config_output(MP4DEC_DECODER& dec, int mode) {
  const bool is_b = dec.coding_type == kMpeg4BVop;
  // Counted before the delivery is worked out, and also for VOPs that are then skipped.
  dec.b_count = is_b ? dec.b_count + 2 : 0;
  return GroupDelivery::Of(dec.coding_type == kMpeg4PVop, is_b, dec.b_decode_mask, dec.b_count, mode);
}

void output_filtered(MP4DEC_DECODER& dec, const MP4DEC_PLANES& planes) {
  const bool reference = dec.coding_type != kMpeg4BVop;
  const MP4DEC_IMAGE& picture = reference ? dec.post : dec.cur;
  // Later VOPs predict from a reference, so its unfiltered samples must survive and a copy is
  // filtered. A B-picture is filtered where it lies.
  for (int row = 0; reference && row < dec.mb_height; ++row) {
    MP4DEC_copy_band(dec, MP4DEC_band_of(dec, picture, row), MP4DEC_band_of(dec, dec.cur, row));
  }
  MP4DEC_image_postproc(dec.kernels, picture, dec.edged_width, dec.mb_width, dec.mb_height, dec.postproc_flags,
                        dec.quant);
  for (int row = 0; row < dec.mb_height; ++row) {
    MP4DEC_image_output(dec, MP4DEC_band_of(dec, picture, row), row, planes);
  }
}

// The order of the first two swaps matters: with A, B and C as prev_ref, last_ref and cur, they
// end as B, C and A, and the next VOP overwrites A.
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
    while (!walk.done()) walk.advance(dec.mb_width);
  } else if (!kDecode[dec.coding_type](walk) || !walk.bits.Ok()) {
    // The failure may have left coefficients behind, and the next macroblock needs blocks that are
    // zero.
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
    // The unit and its reader are set together, before a header parser runs. Units with other
    // codes are passed over without an error.
    dec_.unit = unit.body;
    dec_.bs = MP4DEC_BITREADER(unit.body);
    uint32_t answer = kCodecOk;
    if (unit.code == kMpeg4VisualObject) answer = MP4DEC_visual_obj_hdr(dec_.bs);
    if (unit.is_layer()) answer = MP4DEC_video_obj_layer_hdr(dec_);
    if (unit.code == kMpeg4Group) MP4DEC_group_hdr(dec_);
    if (unit.code == kMpeg4Vop) answer = take_vop();
    // Only a failure is written here, so a later header doesn't erase the pictures already
    // reported.
    if (answer != kCodecOk) result_ = answer;
    return answer == kCodecOk;
  }

 private:
  uint32_t take_vop() {
    // The header is parsed even if the VOP is then skipped, because it moves the times that later
    // VOPs count from.
    if (const uint32_t answer = MP4DEC_vop_hdr(dec_); answer != kCodecOk) return answer;
    const GroupDelivery delivery = MP4DEC_config_output(dec_, mode_);
    if (delivery.triplet == GroupDelivery::kSkip) return kCodecOk;
    // A VOP of 10 bytes for 1620 macroblocks costs 1620 - 80 = 1540. The sum runs over the whole
    // call and is checked before any decoding.
    allowance_ += 8 * std::ssize(dec_.unit) - dec_.macroblocks();
    if (allowance_ < 0) return kCodecDamagedData;
    uint8_t* const* const triplet = planes_ + 3 * delivery.triplet;
    if (!decode_vop(dec_, {triplet[0], triplet[1], triplet[2]})) return kCodecDamagedData;
    if (delivery.ready != 0) result_ = static_cast<uint32_t>(delivery.ready);
    return kCodecOk;
  }

  MP4DEC_DECODER& dec_;
  const int mode_;
  uint8_t* const* const planes_;
  uint32_t result_ = 0;
  int64_t allowance_ = kMacroblocksWithoutBits;
};

std::span<const uint8_t> bytes_of(const MP4DEC_DATA& data) {
  // A null pointer gives an empty span, whatever the length says.
  return {data.bytes, data.bytes ? data.length : 0};
}

}  // namespace

uint32_t MP4DEC_decode_one_frame(MP4DEC_DECODER& dec, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU& frame) {
  frame.width = static_cast<uint32_t>(dec.aligned_width);
  frame.height = static_cast<uint32_t>(dec.aligned_height);
  uint8_t* const planes[] = {frame.picture[0].y, frame.picture[0].cb, frame.picture[0].cr};
  Driver driver(dec, 0, planes);
  driver.take_all({frame.stream, frame.stream_length});
  // A call that yields no picture counts as damaged, even if no unit failed.
  return driver.result() != 0 ? driver.result() : kCodecDamagedData;
}

uint32_t MP4DEC_decode_rawstream(MP4DEC_DECODER& dec, std::span<const MP4DEC_DATA> units, int mode,
                                 uint8_t* const planes[9]) {
  Driver driver(dec, mode, planes);
  for (const MP4DEC_DATA& data : units) {
    std::span<const uint8_t> bytes = bytes_of(data);
    MP4DEC_UNIT unit;
    // Only the first unit of each entry is taken, and an entry without one ends the call.
    if (!MP42DEC_get_next_unit(bytes, unit)) return kCodecDamagedData;
    if (!driver.take(unit)) break;
  }
  return driver.result();
}

uint32_t MP4DEC_execute_decode_frames(MP4DEC_DECODER& dec, const MP4DEC_DATA* buffers, int mode,
                                      uint8_t* const planes[9]) {
  Driver driver(dec, mode, planes);
  // Expects mode + 1 buffers. The first is always taken; buffer i after it only if bit i - 1 of
  // the mask is set.
  for (int i = 0; i <= mode; ++i) {
    if (i > 0 && !(dec.b_decode_mask >> (i - 1) & 1)) {
      dec.b_count += 2;  // or the second B-VOP would be taken for the first, which isn't wanted
    } else if (!driver.take_all(bytes_of(buffers[i]))) {
      break;
    }
  }
  return driver.result();
}
