/*
 * Decodes MPEG-2 and works out from the stream's own headers in which order its pictures are shown
 * and whether they need deinterlacing. CheckSpecData reads the sequence extensions, and what it
 * finds stays until others come. Place then handles each frame: it numbers the picture through
 * order_ and notes in is_film_ whether it is progressive, which GetGeometry uses.
 */
#include "ZR_VDecode/MPEG2Decoder.h"

#include "ZR_VDecode/PictureLayout.h"
#include "common/BitReader.h"

namespace {

// A width of 350 becomes 365 & ~15 = 352, while 720 stays. InitDecoder and GetGeometry both need
// it, so that rows are read as they were laid out.
constexpr uint32_t RoundUp16(uint32_t size) {
  return (size + 15) & ~15u;
}

enum Code : uint8_t { kPicture = 0, kSequence = 0xB3, kExtension = 0xB5, kGroup = 0xB8 };

StreamHeaders::Role RoleOf(uint8_t code) {
  if (code == kPicture) return StreamHeaders::kPicture;
  if (code == kSequence) return StreamHeaders::kEssential;
  return code == kExtension ? StreamHeaders::kFurther : StreamHeaders::kOther;
}

// The span starts with the code byte. Ten bits of the picture's number follow, then three of its
// type, which thus lie in the middle of the third byte; 3 is a B picture.
bool IsBPicture(std::span<const uint8_t> picture) {
  return picture.size() > 2 && (picture[2] >> 3 & 7) == 3;
}

// Both fields of the picture are of one moment.
bool IsProgressive(std::span<const uint8_t> frame) {
  const auto is_picture = [](uint8_t code, uint8_t next) { return code == kExtension && next >> 4 == 8; };
  zelvo::BitReader bits = BitsOf(FindUnit(frame, is_picture));
  bits.Skip(32);
  return bits.Flag();
}

}  // namespace

CMPEG2Decoder::CMPEG2Decoder(const Mpeg2Library& library) : library_(library), headers_(RoleOf) {}

int32_t CMPEG2Decoder::CheckSpecData(const uint8_t* data, uint32_t length, _ZR_VDEC_VIDEO_INFO_STR_* info) {
  if (!data || !info) return kVdecParameter;
  const std::span<const uint8_t> all(data, length);
  const auto is_sequence_extension = [](uint8_t code, uint8_t next) { return code == kExtension && next >> 4 == 1; };
  if (const auto extension = FindUnit(all, is_sequence_extension); !extension.empty()) {
    zelvo::BitReader bits = BitsOf(extension);
    // Skips the extension's id, the profile and the level. The flag behind them says that the
    // whole sequence is progressive; only without it do the pictures' own flags count.
    bits.Skip(12);
    tells_fields_ = !bits.Flag();
    // The chroma format and the upper bits of size, bit rate and buffer size lie between the two
    // flags.
    bits.Skip(27);
    reordering_ = AnchorOrder::Announced(bits.Flag());
    const auto is_display_extension = [](uint8_t code, uint8_t next) { return code == kExtension && next >> 4 == 2; };
    bits = BitsOf(FindUnit(all, is_display_extension));
    bits.Skip(7);
    colours_.matrix = zelvo::ReadColourDescription(bits);
  }
  info->reordering = reordering_;
  info->headers = headers_.Follow(all);
  return kVdecOk;
}

_ZR_VDEC_FRAME_INFO_STR_ CMPEG2Decoder::InspectFrame(std::span<const uint8_t> frame) const {
  const bool is_b_picture = IsBPicture(headers_.FindPicture(frame));
  // No picture refers to a B picture here, so it can be left out as well as count among those that
  // lead a key frame.
  return {zelvo::Mpeg2Fields(frame), false, is_b_picture, is_b_picture};
}

PictureOrder CMPEG2Decoder::Place(const _ZR_VDEC_DECODE_PROC_INFO_STR_& frame) {
  const std::span<const uint8_t> all(frame.stream, frame.stream_length);
  // Begin has to come before the picture is numbered. In a closed group the counts run 2 for the
  // key frame, 4 for the next anchor and 3 for the B pictures behind it.
  if (frame.starts) {
    zelvo::BitReader group = BitsOf(FindUnit(all, [](uint8_t code, uint8_t) { return code == kGroup; }));
    group.Skip(25);  // time code
    order_.Begin(group.Flag());
  }
  is_film_ = tells_fields_ && IsProgressive(all);
  return IsBPicture(headers_.FindPicture(all)) ? order_.BPicture() : order_.Anchor();
}

int32_t CMPEG2Decoder::InitDecoder(const _ZR_VDEC_INIT_INFO_STR_* init, uint32_t, ZR_VDEC_CALLBACK, void*) {
  return init ? Create(library_, *init, RoundUp16(init->width), nullptr) : int32_t{kVdecParameter};
}

uint32_t CMPEG2Decoder::Decode(_VEK_VIDEO_DECODER_PROCESS_PARAM_STRU& record, const _ZR_VDEC_DECODE_PROC_INFO_STR_&) {
  // The library wants each plane on a 16-byte boundary.
  if (size_.width % 16 == 0 && size_.height % 4 == 0) JoinPlanes(record.picture[0], size_.width, size_.height);
  return Succeeded(library_.decode(decoder_, &record)) ? 1 : 0;
}

SynchronousDecoder::Geometry CMPEG2Decoder::GetGeometry(const _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU&) const {
  return {
      RoundUp16(size_.width),   size_.height, size_.width & ~1u, size_.height & ~1u, size_.interlaced != 0 && !is_film_,
      FieldLayout::kInterleaved};
}
