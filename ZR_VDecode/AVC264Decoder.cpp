#include "ZR_VDecode/AVC264Decoder.h"

#include <algorithm>
#include <span>

#include "common/BitReader.h"
#include "common/StartCode.h"

namespace {

enum NalType : uint32_t { kSlice = 1, kIdrSlice = 5, kSequenceParameterSet = 7, kPictureParameterSet = 8 };

StreamHeaders::Role RoleOf(uint8_t header) {
  const uint32_t type = header & 31;
  if (type == kSlice || type == kIdrSlice) return StreamHeaders::kPicture;
  if (type == kSequenceParameterSet) return StreamHeaders::kEssential;
  return type == kPictureParameterSet ? StreamHeaders::kFurther : StreamHeaders::kOther;
}

// stated: as the library tells it, plus 1. A picture that waits for earlier ones is mostly their reference.
Reordering ReorderingOf(uint32_t stated, uint32_t references) {
  if (stated > 1) return {true, stated - 1, stated - 1};
  return {stated == 1, 0, std::min(references + 2, 16u)};
}

// Without its start code; empty when there is none.
std::span<const uint8_t> FindParameterSet(std::span<const uint8_t> data) {
  for (size_t at = zelvo::FindStartCode(data); at + 3 < data.size(); at = zelvo::FindStartCode(data, at + 3)) {
    const std::span<const uint8_t> rest = data.subspan(at + 3);
    if ((rest[0] & 31) == kSequenceParameterSet) return rest.first(zelvo::FindStartCode(rest));
  }
  return {};
}

}  // namespace

CAVC264Decoder::CAVC264Decoder(const AvcLibrary& library)
    : ThreadedDecoder(library, 1), avc_(library), headers_(RoleOf) {}

int32_t CAVC264Decoder::CheckSpecData(const uint8_t* data, uint32_t length, _ZR_VDEC_VIDEO_INFO_STR_* info) {
  if (!data || length < 5 || !info) return kVdecParameter;
  const std::span<const uint8_t> set = FindParameterSet({data, length});
  bool outgrown = false;
  if (!set.empty()) {
    uint32_t word[11] = {};
    _VEK_VIDEO_INFORMATION_STRU format = {0, 0, word};
    if (avc_.interpret_sps(set.data(), static_cast<uint32_t>(set.size()), &format) != int32_t{kCodecOk}) {
      return kVdecCodec;
    }
    known_ = {format.width, format.height, 0, false, ReorderingOf(word[10], word[4]), {}};
    crop_ = {word[5], word[6], word[7], word[8]};
    frame_num_bits_ = word[0] ? word[3] : 0;
    outgrown = word[4] > max_references_;
    max_references_ = std::max(max_references_, word[4]);
  }
  if (known_.width == 0) return kVdecCodec;
  *info = known_;
  info->headers = headers_.Follow({data, length});
  return outgrown || (decoder_ && (known_.width != size_.width || known_.height != size_.height)) ? 1 : 0;
}

_ZR_VDEC_FRAME_INFO_STR_ CAVC264Decoder::InspectFrame(std::span<const uint8_t> frame) const {
  constexpr uint32_t kBSlice = 1;
  const std::span<const uint8_t> slice = headers_.FindPicture(frame);
  if (slice.empty()) return {};
  zelvo::BitReader bits(slice.subspan(1));
  bits.ReadUe();
  return {frame_num_bits_ ? zelvo::H264Fields(frame, frame_num_bits_) : zelvo::Fields{}, (slice[0] & 31) != kIdrSlice,
          bits.ReadUe() % 5 == kBSlice};
}

ThreadedDecoder::Kind CAVC264Decoder::KindOf(std::span<const uint8_t> frame) const {
  const std::span<const uint8_t> slice = headers_.FindPicture(frame);
  return slice.empty() ? Kind::kNoPicture : (slice[0] & 31) == kIdrSlice ? Kind::kRestart : Kind::kPicture;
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
  if (frame.record.order_reset) info->order = {0, true};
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
