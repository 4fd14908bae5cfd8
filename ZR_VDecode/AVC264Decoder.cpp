/*
 * Adapts an H.264 codec library to the threaded decoder. CheckSpecData finds the sequence
 * parameter set that a frame uses and keeps its size, cropping, reordering and reference count;
 * InitDecoder then creates the codec from these. For each frame, KindOf and InspectFrame read just
 * the header bits of its first slice, Place may direct the codec's output straight into the
 * caller's picture, and WriteFrame completes the picture and its description.
 */
#include "ZR_VDecode/AVC264Decoder.h"

#include <algorithm>
#include <optional>
#include <span>

#include "common/BitReader.h"
#include "common/StartCode.h"

namespace {

enum NalType : uint32_t { kSlice = 1, kIdrSlice = 5, kSequenceParameterSet = 7, kPictureParameterSet = 8 };

StreamHeaders::Role RoleOf(uint8_t header) {
  // The low five bits of the header byte are the unit's type: 0x67 gives 7, a sequence parameter
  // set, and 0x65 gives 5, an IDR slice.
  const uint32_t type = header & 31;
  if (type == kSlice || type == kIdrSlice) return StreamHeaders::kPicture;
  if (type == kSequenceParameterSet) return StreamHeaders::kEssential;
  return type == kPictureParameterSet ? StreamHeaders::kFurther : StreamHeaders::kOther;
}

// stated: as the library tells it, plus 1. A picture that waits for earlier ones is mostly their reference.
Reordering ReorderingOf(uint32_t stated, uint32_t references) {
  // A stated 3 means a delay of 2. A stated 1 means reordering of unknown depth, bounded by the
  // references plus 2 and at most 16: with 4 references that is 6. A stated 0 yields the same
  // bound, but with the flag false.
  if (stated > 1) return {true, stated - 1, stated - 1};
  return {stated == 1, 0, std::min(references + 2, 16u)};
}

// The number that follows so many others. unit: from its header byte on.
uint32_t NumberIn(std::span<const uint8_t> unit, int behind) {
  zelvo::BitReader bits(unit);
  // A sequence parameter set has three fixed bytes for profile, constraints and level behind its
  // header byte; in slices and picture parameter sets the variable-length numbers begin right
  // after the header. The unit must not be empty.
  bits.Skip((unit[0] & 31) == kSequenceParameterSet ? 32 : 8);
  for (; behind > 0; --behind) bits.ReadUe();
  return bits.ReadUe();
}

// Those in front of the picture, without their start codes.
template <class Take>
void ForEachSet(std::span<const uint8_t> data, NalType type, Take take) {
  for (const zelvo::Unit unit : zelvo::Units(data)) {
    if (RoleOf(unit[0]) == StreamHeaders::kPicture) break;
    if ((unit[0] & 31) == type) take(unit.Payload());
  }
}

// The latest with that id, or with any; empty when there is none.
std::span<const uint8_t> FindSet(std::span<const uint8_t> data, NalType type, std::optional<uint32_t> id) {
  std::span<const uint8_t> found;
  ForEachSet(data, type, [&](std::span<const uint8_t> set) {
    // No early exit: a later set with the same id replaces an earlier one.
    if (!id || NumberIn(set, 0) == id) found = set;
  });
  return found;
}

// The one that a frame's picture uses: a stream may bring several at once, long before it turns to the second.
std::span<const uint8_t> FindSequenceSet(std::span<const uint8_t> frame, const StreamHeaders& headers) {
  // Sets within the frame win over those kept from before, as they are newer.
  const auto find = [&](NalType type, uint32_t id) {
    const std::span<const uint8_t> own = FindSet(frame, type, id);
    return own.empty() ? FindSet(headers.Kept(), type, id) : own;
  };
  std::span<const uint8_t> unit = headers.FindPicture(frame);
  // A slice starts with its first macroblock, its type and then the id of its picture parameter
  // set, so two numbers are skipped. That set has its own id first and the sequence set's id
  // second, so one is skipped.
  if (!unit.empty()) unit = find(kPictureParameterSet, NumberIn(unit, 2));
  if (!unit.empty()) unit = find(kSequenceParameterSet, NumberIn(unit, 1));
  // If a link of the chain is absent, the last sequence set in the frame serves, whatever its id.
  return unit.empty() ? FindSet(frame, kSequenceParameterSet, std::nullopt) : unit;
}

}  // namespace

CAVC264Decoder::CAVC264Decoder(const AvcLibrary& library)
    : ThreadedDecoder(library, 1), avc_(library), headers_(RoleOf) {}

int32_t CAVC264Decoder::CheckSpecData(const uint8_t* data, uint32_t length, _ZR_VDEC_VIDEO_INFO_STR_* info) {
  if (!data || length < 5 || !info) return kVdecParameter;
  const uint32_t references_before = max_references_;
  // The library writes its findings here through format.
  uint32_t word[11] = {};
  _VEK_VIDEO_INFORMATION_STRU format = {0, 0, word};
  const auto interpret = [&](std::span<const uint8_t> set) {
    if (avc_.interpret_sps(set.data(), static_cast<uint32_t>(set.size()), &format) != int32_t{kCodecOk}) return false;
    max_references_ = std::max(max_references_, word[4]);
    return true;
  };
  // A set may come into use later without being sent again: the codec needs room for its references by then.
  ForEachSet({data, length}, kSequenceParameterSet, interpret);
  if (const std::span<const uint8_t> set = FindSequenceSet({data, length}, headers_); !set.empty()) {
    // The pass above left values of other sets in the array, which must not leak into this one.
    std::ranges::fill(word, 0);
    if (!interpret(set)) return kVdecCodec;
    known_ = {format.width, format.height, 0, false, ReorderingOf(word[10], word[4]), {}};
    crop_ = {word[5], word[6], word[7], word[8]};
    colours_ = format.colours;
    frame_num_bits_ = word[0] ? word[3] : 0;
  }
  // The result is 1 when a decoder made earlier would no longer do: its size differs, or some set
  // asks for more references than before. Going from 2 to 4 counts even if that set isn't in use
  // yet. The first set that asks for references also gives 1, with no decoder made.
  const bool outgrown = max_references_ > references_before;
  // Without a set in this data the values of an earlier one stand; this fails only if there has
  // been none.
  if (known_.width == 0) return kVdecCodec;
  *info = known_;
  info->headers = headers_.Follow({data, length});
  return outgrown || (decoder_ && (known_.width != size_.width || known_.height != size_.height)) ? 1 : 0;
}

_ZR_VDEC_FRAME_INFO_STR_ CAVC264Decoder::InspectFrame(std::span<const uint8_t> frame) const {
  constexpr uint32_t kBSlice = 1;
  constexpr uint8_t kReferenceBits = 0x60;
  const std::span<const uint8_t> slice = headers_.FindPicture(frame);
  if (slice.empty()) return {};
  zelvo::BitReader bits(slice.subspan(1));
  bits.ReadUe();
  // Slice types 5 to 9 repeat 0 to 4 with the promise that the whole picture is of that type,
  // hence the remainder: 6 is a B slice like 1. Both reference bits at zero mean that no other
  // picture is predicted from this one.
  return {frame_num_bits_ ? zelvo::H264Fields(frame, frame_num_bits_) : zelvo::Fields{}, (slice[0] & 31) != kIdrSlice,
          bits.ReadUe() % 5 == kBSlice, (slice[0] & kReferenceBits) == 0};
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
  // Rounded up to whole macroblocks of 16: 1366 becomes 1376.
  create.width = (init->width + 15) & ~15u;
  create.height = init->height;
  create.extension = extension;
  create.option = init->option;
  const int32_t result = Create(create, *init, threads, callback, user);
  if (result == kVdecOk) avc_.set_watermark(decoder_, 1);
  return result;
}

void CAVC264Decoder::Place(Submission& frame) const {
  const Crop& crop = frame.crop;
  // These may wrap around; the tests of right and bottom below reject such values before they are
  // used.
  const uint32_t width = size_.width - crop.right, rows = size_.height - crop.bottom;
  constexpr uint32_t kAligned = 64;  // so that a quarter is a multiple of 16
  // Rows can be left out at the bottom only, so cropping at the top rules this way out. Returning
  // early leaves the submission as it was.
  if (crop.top != 0 || crop.right >= size_.width || crop.bottom >= size_.height || width * rows % kAligned != 0) return;
  // Cr lies directly behind luma and Cb behind Cr. With 1920 by 1080 visible, Cr starts at 2073600
  // and Cb at 2592000.
  uint8_t* const cr = frame.picture + size_t{width} * rows;
  frame.record.picture[0] = {frame.picture, cr + size_t{width} * rows / 4, cr};
  frame.record.rows = rows;
  // The row count already leaves these rows out; they must not be cropped a second time.
  frame.crop.bottom = 0;
}

VdecOutput CAVC264Decoder::WriteFrame(Submission& frame, int32_t slot, _ZR_VDEC_DECODE_OUTPUT_INFO_STR_* info) {
  const bool fields = frame.frame_info[0] != 0;
  if (frame.record.order_reset) info->order = {0, true};
  // The codec has left the columns out that are cropped.
  frame.crop.left = frame.crop.right = 0;
  Pack(frame, frame.record.width, frame.record.height, fields ? 2 : 1, info);
  // Works in place on the packed picture, so it has to follow Pack. Progressive frames skip it.
  if (fields && !deinterlacer_.DeinterlaceProcess(frame.picture, info->width, info->height, FieldLayout::kStacked)) {
    return kVdecNoMemory;
  }

  uint8_t* record = nullptr;
  const int32_t length = avc_.get_watermark(decoder_, slot, &record);
  const WatermarkPayload watermark = ReadWatermark(record, length);
  info->watermark = watermark.data;
  info->watermark_length = watermark.length;
  return kVdecPicture;
}
