/*
 * Fits the SVAC library into the synchronous decoding flow. CheckSpecData reads the sequence
 * header of a key frame and leaves two things behind: the scalable word, which InitDecoder passes
 * on when the instance is made, and the coded height, by which GetGeometry later takes the padding
 * off. It therefore has to run before InitDecoder.
 */
#include "ZR_VDecode/SVACDecoder.h"

#include <span>

#include "common/StartCode.h"

int32_t CSVACDecoder::CheckSpecData(const uint8_t* data, uint32_t length, _ZR_VDEC_VIDEO_INFO_STR_* info) {
  if (!data || length < 5 || !info) return kVdecParameter;
  // Cleared before parsing, so that a frame without a usable header doesn't leave GetGeometry
  // cropping by an older one.
  coded_height_ = 0;
  const std::span<const uint8_t> all(data, length);
  const size_t header = zelvo::FindStartCode(all) + 3;
  const bool first = header == 3 || (header == 4 && data[0] == 0);
  // The start code may have three bytes or four, so header is 3 or 4 here and the five bytes asked
  // for above keep it in range. Both 0x1C and 0x1D pass the mask; the latter has the signature bit
  // set.
  if (!first || (data[header] & 0x3C) != 0x1C) return kVdecOk;  // no sequence header

  std::span<const uint8_t> sequence = all.subspan(header + 1, zelvo::FindStartCode(all, header) - header - 1);
  if (all[header] & 1 && !sequence.empty()) sequence = sequence.subspan(1);  // the length of a signature
  uint32_t word[3] = {};
  _VEK_VIDEO_INFORMATION_STRU format = {0, 0, word};
  if (!Succeeded(library_.interpret_sequence(sequence.data(), static_cast<uint32_t>(sequence.size()), &format))) {
    return kVdecOk;
  }
  info->width = format.width;
  info->height = coded_height_ = format.height;
  info->padded = true;
  // The codec gets this word only at creation, so a change is reported with 1.
  const bool changed = word[2] != scalable_;
  scalable_ = word[2];
  return changed ? 1 : 0;
}

int32_t CSVACDecoder::InitDecoder(const _ZR_VDEC_INIT_INFO_STR_* init, uint32_t, ZR_VDEC_CALLBACK, void*) {
  if (!init) return kVdecParameter;
  uint32_t extension[] = {scalable_};
  return Create(library_, *init, init->width, extension);
}

uint32_t CSVACDecoder::Decode(_VEK_VIDEO_DECODER_PROCESS_PARAM_STRU& record, const _ZR_VDEC_DECODE_PROC_INFO_STR_&) {
  SVAC_SURVEILLANCE_INFO surveillance = {};
  return Succeeded(library_.decode(decoder_, &record, &surveillance)) ? 1 : 0;
}

SynchronousDecoder::Geometry CSVACDecoder::GetGeometry(const _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU& record) const {
  Geometry as = {size_.width,          size_.height, size_.width, size_.height, record.frame_info[0] != 0,
                 FieldLayout::kStacked};
  // The base layer of a scalable stream, when it came alone, is smaller.
  if (record.width > 0 && record.width < as.row && record.height > 0 && record.height < as.rows) {
    as.row = as.width = record.width;
    as.rows = as.height = record.height;
    return as;
  }
  // These streams carry no crop: whole macroblocks tell which of the usual sizes is meant.
  const uint32_t surplus = coded_height_ == 736 ? 16 : coded_height_ == 1088 ? 8 : 0;
  // 736 becomes 720 and 1088 becomes 1080, but only if the decoder was set up with the coded
  // height. rows stays whole, because a stacked second field begins at half of it.
  if (size_.height == coded_height_) as.height -= surplus;
  return as;
}
