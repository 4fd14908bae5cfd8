#include "ZR_VDecode/AVC264Decoder.h"

#include <span>

#include "common/StartCode.h"

namespace {

constexpr uint32_t kSequenceParameterSet = 7;

// Without its start code; empty when there is none.
std::span<const uint8_t> FindParameterSet(std::span<const uint8_t> data) {
  for (size_t at = zelvo::FindStartCode(data); at + 3 < data.size(); at = zelvo::FindStartCode(data, at + 3)) {
    const std::span<const uint8_t> rest = data.subspan(at + 3);
    if ((rest[0] & 31) == kSequenceParameterSet) return rest.first(zelvo::FindStartCode(rest));
  }
  return {};
}

}  // namespace

int32_t CAVC264Decoder::CheckSpecData(const uint8_t* data, uint32_t length, _ZR_VDEC_VIDEO_INFO_STR_* info) {
  if (!data || length < 5 || !info) return kVdecParameter;
  const std::span<const uint8_t> set = FindParameterSet({data, length});
  if (!set.empty()) {
    uint32_t word[11] = {};
    _VEK_VIDEO_INFORMATION_STRU format = {0, 0, word};
    if (avc_.interpret_sps(set.data(), static_cast<uint32_t>(set.size()), &format) != int32_t{kCodecOk}) {
      return kVdecCodec;
    }
    known_ = {format.width, format.height, 0, word[10]};
    crop_ = {word[5], word[6], word[7], word[8]};
    if (word[4] > max_references_) {
      max_references_ = word[4];
      *info = known_;
      return 1;
    }
  }
  if (known_.width == 0) return kVdecCodec;
  *info = known_;
  return decoder_ && (known_.width != size_.width || known_.height != size_.height) ? 1 : 0;
}

int32_t CAVC264Decoder::InitDecoder(const _ZR_VDEC_INIT_INFO_STR_* init, uint32_t threads, ZR_VDEC_CALLBACK callback,
                                    void* user) {
  if (!init) return kVdecParameter;
  uint32_t extension[] = {max_references_};
  _VIDEO_DECODER_CREATE_PARAM_STRU create = {};
  create.width = (init->width + 15) & ~15u;
  create.height = init->height;
  create.extension = extension;
  create.option = init->option;
  const int32_t result = Create(create, *init, threads, callback, user);
  if (result == kVdecOk) avc_.set_watermark(decoder_, 1);
  return result;
}

VdecOutput CAVC264Decoder::WriteFrame(Submission& frame, int32_t slot, _ZR_VDEC_DECODE_OUTPUT_INFO_STR_* info) {
  const bool fields = frame.frame_info[0] != 0;
  // The codec has left the columns out that are cropped.
  frame.crop.left = frame.crop.right = 0;
  Pack(frame, frame.record.width, frame.record.height, fields ? 2 : 1, info);
  if (fields) deinterlacer_.DeinterlaceProcess(frame.picture, info->width, info->height, FieldLayout::kStacked);

  uint8_t* record = nullptr;
  const int32_t length = avc_.get_watermark(decoder_, slot, &record);
  const WatermarkPayload watermark = ReadWatermark(record, length);
  info->watermark = watermark.data;
  info->watermark_length = watermark.length;
  return kVdecPicture;
}
