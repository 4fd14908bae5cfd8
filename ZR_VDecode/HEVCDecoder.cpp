/*
 * Reads HEVC parameter sets, makes a decoder instance to fit them and turns what the codec
 * delivers into pictures of 8 bits. CheckSpecData keeps the last format in known_; InitDecoder
 * builds an instance from it and notes it in made_, so that a later CheckSpecData can tell when
 * the two differ. CheckSpecData therefore has to come before InitDecoder. InspectFrame and KindOf
 * judge a frame by the type of the picture that headers_ finds in it.
 */
#include "ZR_VDecode/HEVCDecoder.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <span>

#include "common/BitReader.h"
#include "common/StartCode.h"

namespace {

enum NalType : uint32_t {
  kFirstLeading = 6,
  kLastLeading = 9,
  kFirstBrokenLink = 16,
  kFirstIdr = 19,
  kLastIdr = 20,
  kVideoSet = 32,
  kSequenceSet = 33,
  kPictureSet = 34,
};

uint32_t TypeOf(uint8_t header) {
  return header >> 1 & 63;
}

StreamHeaders::Role RoleOf(uint8_t header) {
  const uint32_t type = TypeOf(header);
  if (type < kVideoSet) return StreamHeaders::kPicture;
  if (type == kVideoSet) return StreamHeaders::kLeading;
  if (type == kSequenceSet) return StreamHeaders::kEssential;
  return type == kPictureSet ? StreamHeaders::kFurther : StreamHeaders::kOther;
}

constexpr size_t kHeader = 2;

// Sets of other layers are no concern of the codec, and may have the same ids.
bool IsSet(std::span<const uint8_t> unit, uint32_t type) {
  // The layer id has six bits, the lowest of the first byte and the top five of the second. For
  // the base layer all are 0, so the second byte is below 8.
  return unit.size() > kHeader && TypeOf(unit[0]) == type && (unit[0] & 1) == 0 && unit[1] < 8;
}

// The id of the sequence parameter set that a picture refers to, if it came with its picture parameter set.
std::optional<uint32_t> SequenceOf(std::span<const uint8_t> slice, std::span<const uint8_t> headers) {
  if (slice.size() <= kHeader) return std::nullopt;
  zelvo::BitReader start(slice.subspan(kHeader));
  // One flag stands before the id of the picture parameter set, and from type 16 on a second one.
  start.Skip(TypeOf(slice[0]) >= kFirstBrokenLink ? 2 : 1);
  const uint32_t wanted = start.ReadUe();
  std::optional<uint32_t> found;
  for (const zelvo::Unit unit : zelvo::Units(headers)) {
    if (!IsSet(unit.Rest(), kPictureSet)) continue;
    zelvo::BitReader set(unit.Rest().subspan(kHeader));
    // The last set with the wanted id wins, as a later set replaces an earlier one.
    if (set.ReadUe() == wanted) found = set.ReadUe();
  }
  return found;
}

// Samples of 16 bits become samples of 8, in the same place. In batches that can't overlap, which the compiler turns
// into vector code.
void Narrow(uint8_t* plane, size_t samples, uint32_t excess_bits) {
  constexpr size_t kBatch = 256;
  // Half a step, for rounding. With 10 bits excess_bits is 2 and half is 2: 513 becomes 515 >> 2 =
  // 128, and 1023 becomes 256, which is cut to 255.
  const auto half = static_cast<int16_t>((1 << excess_bits) >> 1);
  int16_t wide[kBatch] = {};
  uint8_t narrow[kBatch];
  for (size_t at = 0; at < samples; at += kBatch) {
    const size_t count = std::min(kBatch, samples - at);
    std::memcpy(wide, plane + 2 * at, 2 * count);
    // Runs over a whole batch even at the end, which keeps its length fixed; just count results
    // are copied out. The output ends at or before at + 256, and the next input starts at 2 * (at
    // + 256), so no unread sample is overwritten.
    for (size_t i = 0; i < kBatch; ++i) {
      const auto rounded = static_cast<int16_t>(static_cast<int16_t>(wide[i] + half) >> (excess_bits & 15));
      narrow[i] = static_cast<uint8_t>(std::min<int16_t>(rounded, 255));
    }
    std::memcpy(plane + at, narrow, count);
  }
}

}  // namespace

ROZAR265Udiruvu::ROZAR265Udiruvu(const HevcLibrary& library)
    : ThreadedDecoder(library, 1), hevc_(library), headers_(RoleOf) {}

int32_t ROZAR265Udiruvu::CheckSpecData(const uint8_t* data, uint32_t length, _ZR_VDEC_VIDEO_INFO_STR_* info) {
  if (!data || length < 5 || !info) return kVdecParameter;
  const std::span<const uint8_t> all(data, length);
  const std::span<const uint8_t> slice = headers_.FindPicture(all);
  // The headers end before the three bytes of the picture's start code. Without a picture all the
  // data is searched.
  const auto headers = slice.empty() ? all : all.first(static_cast<size_t>(slice.data() - all.data()) - 3);
  const std::optional<uint32_t> wanted = SequenceOf(slice, headers);
  bool sequence = false;
  bool picture = false;
  for (const zelvo::Unit unit : zelvo::Units(headers)) {
    const std::span<const uint8_t> set = unit.Payload();
    const bool is_sequence = IsSet(set, kSequenceSet);
    // The first picture set is enough, but sequence sets are looked at to the end, since the
    // picture may refer to a later one.
    if (!is_sequence && (picture || !IsSet(set, kPictureSet))) continue;
    uint32_t word[11] = {};
    _VEK_VIDEO_INFORMATION_STRU format = {0, 0, word};
    const auto interpret = is_sequence ? hevc_.interpret_sps : hevc_.interpret_pps;
    const bool is_readable = interpret(set.data(), static_cast<uint32_t>(set.size()), &format) == int32_t{kCodecOk};
    // The first sequence set is taken whatever its id, a later one only if the picture refers to
    // it. If the picture's id is unknown, wanted is empty and equals no word[10], so the first set
    // stays. An unreadable later set is passed over, while an unreadable first one fails the call.
    if (is_sequence && sequence && (!is_readable || word[10] != wanted)) continue;
    if (!is_readable) return kVdecCodec;
    if (is_sequence) {
      sequence = true;
      // The set holds the number of temporal layers less 1, a picture's header its own layer plus
      // 1. With three layers the set has 2, and pictures of the highest layer have 3.
      highest_layer_ = (set[kHeader] >> 1 & 7) + 1u;
      const uint32_t bit_depth = word[0] > 8 ? word[0] : word[3] ? 10 : 8;
      // Encoders use more pictures than they announce. Memory that none needs stays untouched.
      constexpr uint32_t kMostReferences = 16;
      const uint32_t pictures = std::max(word[2], kMostReferences);
      known_ = {format.width, format.height, pictures, bit_depth, word[4], known_.thread_type};
      crop_ = {word[5], word[6], word[7], word[8]};
      colours_ = format.colours;
      // Word 9 is one more than the distance: 3 gives 2. The lower bound keeps a 0 from wrapping
      // around, the upper one limits the depth to 16.
      const uint32_t depth = std::clamp(word[9], 1u, 17u) - 1;
      reordering_ = {true, depth, depth};
    } else {
      picture = true;
      known_.thread_type = word[1];
    }
  }
  *info = {known_.width, known_.height, known_.bit_depth > 8, false, reordering_, headers_.Follow(all)};
  return decoder_ && known_ != made_ ? 1 : 0;
}

_ZR_VDEC_FRAME_INFO_STR_ ROZAR265Udiruvu::InspectFrame(std::span<const uint8_t> frame) const {
  const std::span<const uint8_t> slice = headers_.FindPicture(frame);
  if (slice.size() < kHeader) return {};
  // In the highest layer type 0 can be left out, but type 1 can't: below 16 the odd types are
  // those that others may refer to.
  const uint32_t type = TypeOf(slice[0]);
  // Pictures of the same temporal layer don't refer to it; those of a higher one may.
  const bool is_disposable = type < kFirstBrokenLink && type % 2 == 0 && (slice[1] & 7) == highest_layer_;
  return {{}, type < kFirstIdr || type > kLastIdr, type >= kFirstLeading && type <= kLastLeading, is_disposable};
}

ThreadedDecoder::Kind ROZAR265Udiruvu::KindOf(std::span<const uint8_t> frame) const {
  const std::span<const uint8_t> slice = headers_.FindPicture(frame);
  if (slice.empty()) return Kind::kNoPicture;
  const uint32_t type = TypeOf(slice[0]);
  // Type 21, a clean random access picture, isn't among these: leading pictures behind it may
  // still refer to what came before.
  return type >= kFirstBrokenLink && type <= kLastIdr ? Kind::kRestart : Kind::kPicture;
}

int32_t ROZAR265Udiruvu::InitDecoder(const _ZR_VDEC_INIT_INFO_STR_* init, uint32_t threads, ZR_VDEC_CALLBACK callback,
                                     void* user) {
  if (!init) return kVdecParameter;
  uint32_t extension[] = {known_.pictures, known_.bit_depth > 8, known_.log2_block};
  _VIDEO_DECODER_CREATE_PARAM_STRU create = {};
  create.width = init->width;
  create.height = init->height;
  create.extension = extension;
  create.thread_type = known_.thread_type;
  const int32_t result = Create(create, *init, threads, callback, user);
  bytes_per_sample_ = known_.bit_depth > 8 ? 2 : 1;
  // Kept apart from known_, because pictures of this instance may still come out when new
  // parameter sets have changed known_ already.
  made_ = known_;
  return result;
}

VdecOutput ROZAR265Udiruvu::WriteFrame(Submission& frame, int32_t, _ZR_VDEC_DECODE_OUTPUT_INFO_STR_* info) {
  uint32_t width = frame.record.width;
  const uint32_t height = frame.record.height;
  if (made_.bit_depth > 8) {
    width /= 2;  // the codec counts bytes
    const _VEK_VIDEO_DECODER_PICTURE_PLANES& planes = frame.record.picture[0];
    // A row of 1920 wide samples is told as 3840 and was halved above. Each plane is packed
    // towards its own start, so Pack finds rows of width bytes.
    Narrow(planes.y, size_t{width} * height, made_.bit_depth - 8);
    for (uint8_t* plane : {planes.cb, planes.cr}) {
      Narrow(plane, size_t{width / 2} * (height / 2), made_.bit_depth - 8);
    }
  }
  Pack(frame, width, height, 1, info);
  if (made_.bit_depth > 8) info->size_changed = 1;  // the caller's picture size is that of the wide samples
  return kVdecPicture;
}

// Resets the codec for kCodecFatal alone; other results leave it as it is.
void ROZAR265Udiruvu::Failed(uint32_t result) {
  // The frames behind it refer to it: they need not be finished.
  if (result == kCodecFatal) hevc_.reset(decoder_);
}
