/*
 * Reads size, frame type, interlacing and frame rate out of the headers of one compressed frame.
 * GetVideoCodecInfo picks a reader by codec, and the readers for codecs with start codes walk the
 * units up to the first picture or slice, taking in sequence headers on the way. Results go
 * straight into the caller's record, so fields found before a failure stay there. The record has
 * to be cleared beforehand, as zeros in it mean that nothing was found, and HevcInfo decides by
 * such a zero. ReadH264Counting and H264FieldNumberBits use the same H.264 reader on a single
 * sequence set.
 */
#include "demux/payload/VideoCodecInfo.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdio>
#include <span>

#include "common/BitReader.h"
#include "common/MediaTypes.h"
#include "common/StartCode.h"

namespace {

using zelvo::BitReader;
using zelvo::Unit;
using zelvo::Units;
using Bytes = std::span<const uint8_t>;

constexpr uint32_t kOk = 0;

bool StartsWithFourByteCode(Bytes data) {
  return data.size() >= 4 && data[0] == 0 && data[1] == 0 && data[2] == 0 && data[3] == 1;
}
bool StartsWithThreeByteCode(Bytes data) {
  return data.size() >= 3 && data[0] == 0 && data[1] == 0 && data[2] == 1;
}

// The head of a parameter set without its emulation prevention bytes. Some cameras write none, so a 3 counts
// as one only before a byte that it could protect.
class ParameterSet {
 public:
  // 00 00 03 01 becomes 00 00 01, while 00 00 03 80 stays as it is. Whatever goes beyond 1024
  // bytes is cut off, and a reader finds out through Ok().
  explicit ParameterSet(Bytes unit) {
    unsigned zeros = 0;
    for (size_t i = 0; i < unit.size() && size_ < bytes_.size(); ++i) {
      if (zeros >= 2 && unit[i] == 3 && (i + 1 == unit.size() || unit[i + 1] <= 3)) {
        zeros = 0;
        continue;
      }
      zeros = unit[i] == 0 ? zeros + 1 : 0;
      bytes_[size_++] = unit[i];
    }
  }
  BitReader Bits() const { return BitReader(bytes_.data(), size_); }

 private:
  std::array<uint8_t, 1024> bytes_;
  size_t size_ = 0;
};

// The record holds 16-bit sizes. A larger one is refused before either field is written, so width
// and height always change together.
bool SetSize(uint64_t width, uint64_t height, VIDEO_CODEC_INFO* info) {
  if (width > UINT16_MAX || height > UINT16_MAX) return false;
  info->width = static_cast<uint16_t>(width);
  info->height = static_cast<uint16_t>(height);
  return true;
}

// Type 0 stands for one that can't be told. It is reported as an error and leaves frame_type
// alone.
uint32_t SetFrameType(uint32_t type, VIDEO_CODEC_INFO* info) {
  if (type == 0) return MP_E_NOT_SUPPORTED;
  info->frame_type = static_cast<uint16_t>(type);
  return kOk;
}

// H.264

void SkipScalingLists(BitReader& bits, int count) {
  for (int list = 0; list < count; ++list) {
    if (!bits.Flag()) continue;
    int last = 8;
    int next = 8;
    for (int i = 0; i < (list < 6 ? 16 : 64); ++i) {
      // Once next is 0 the rest of the list repeats the last value and has no bits of its own. A
      // first difference of -8 gives (8 - 8 + 256) & 255 = 0, and nothing more is read for that
      // list.
      if (next != 0) next = (last + bits.ReadSe() + 256) & 255;
      if (next != 0) last = next;
    }
  }
}

float ReadH264FrameRate(BitReader& bits) {
  constexpr unsigned kExtendedAspectRatio = 255;
  if (bits.Flag() && bits.Read(8) == kExtendedAspectRatio) bits.Skip(32);
  if (bits.Flag()) bits.Skip(1);  // overscan
  if (bits.Flag()) {              // video signal
    bits.Skip(4);
    if (bits.Flag()) bits.Skip(24);
  }
  if (bits.Flag()) {  // chroma location
    bits.ReadUe();
    bits.ReadUe();
  }
  if (!bits.Flag()) return 0;
  uint32_t ticks = bits.Read(32);
  uint32_t scale = bits.Read(32);
  // A tick lasts one field, hence the 2: a scale of 50 with 1 tick gives 25 frames per second.
  // Timing with 0 ticks counts as 25, which also avoids a division by zero.
  return ticks == 0 ? 25.0f : static_cast<float>(scale / (2.0 * ticks));
}

void ReadH264Sps(Bytes unit, VIDEO_CODEC_INFO* info, H264_COUNTING* counting = nullptr) {
  // The unit starts behind its header byte. Fields are read strictly in order, because each one's
  // position depends on the lengths of those before it.
  ParameterSet set(unit);
  BitReader bits = set.Bits();
  uint32_t profile = bits.Read(8);
  bits.Skip(16);
  bits.ReadUe();
  constexpr uint32_t kWithChroma[] = {44, 83, 86, 100, 110, 118, 122, 128, 144, 244};
  // Only these profiles carry the chroma format, bit depths and scaling lists. Reading them for
  // another profile would shift everything that follows.
  if (std::find(std::begin(kWithChroma), std::end(kWithChroma), profile) != std::end(kWithChroma)) {
    uint32_t chroma = bits.ReadUe();
    if (chroma == 3) bits.Skip(1);
    bits.ReadUe();
    bits.ReadUe();
    bits.Skip(1);
    if (bits.Flag()) SkipScalingLists(bits, chroma == 3 ? 12 : 8);
  }
  // Added up in 64 bits, since a damaged value near the 32-bit limit would wrap to a small,
  // plausible length. As it is, anything above 16 ends up as 0 in frame_number_bits.
  const uint64_t number_bits = uint64_t{bits.ReadUe()} + 4;
  uint32_t order_type = bits.ReadUe();
  if (order_type > 2) return;
  const uint32_t order_bits = order_type == 0 ? bits.ReadUe() + 4 : 0;
  bool order_has_changes = false;
  if (order_type == 1) {
    order_has_changes = !bits.Flag();
    bits.ReadSe();
    bits.ReadSe();
    uint32_t cycle = bits.ReadUe();
    // A longer cycle ends the reading with both info and counting untouched.
    if (cycle > 16) return;
    for (uint32_t i = 0; i < cycle; ++i) bits.ReadSe();
  }
  uint32_t reference_frames = bits.ReadUe();
  bits.Skip(1);
  // Sizes are stored in macroblocks less one: 119 gives 120 * 16 = 1920. With fields the height
  // counts for one field, so 33 gives 34 * 16 = 544 and is doubled to 1088 below.
  uint64_t width = (uint64_t{bits.ReadUe()} + 1) * 16;
  uint64_t height = (uint64_t{bits.ReadUe()} + 1) * 16;
  bool frames_only = bits.Flag();
  if (counting)
    *counting = {static_cast<uint32_t>(number_bits), order_type, order_bits, order_has_changes, !frames_only};
  if (!frames_only) bits.Skip(1);
  bits.Skip(1);
  // Until here nothing has been written to info, though counting is already filled.
  // ReadH264Counting therefore takes a frame_number_bits of 0 as the sign of failure.
  if (!bits.Ok() || !SetSize(width, frames_only ? height : 2 * height, info)) return;
  info->interlaced = frames_only ? 0 : 1;
  info->frame_number_bits = number_bits <= 16 ? static_cast<uint8_t>(number_bits) : 0;
  info->reference_frames = static_cast<uint8_t>(reference_frames);
  if (bits.Flag()) {  // cropping, which decoders apply
    for (int i = 0; i < 4; ++i) bits.ReadUe();
  }
  if (bits.Flag()) info->frame_rate = ReadH264FrameRate(bits);
}

// Whether a unit of supplemental information says that all is right from its picture on.
bool HasRecoveryPoint(Bytes unit) {
  constexpr uint32_t kRecoveryPoint = 6;
  ParameterSet messages(unit);
  BitReader bits = messages.Bits();
  // Types and sizes are sums of bytes that go on as long as a byte is 255: the bytes 255 and 10
  // make 265.
  const auto read_number = [&bits] {
    uint32_t sum = 0;
    for (uint32_t byte = 255; byte == 255; sum += byte) byte = bits.Read(8);
    return sum;
  };
  while (bits.Ok()) {
    const uint32_t type = read_number();
    const uint32_t size = read_number();
    // The number of frames until recovery is an Exp-Golomb code, in which a single 1 bit stands
    // for 0. One flag is therefore enough to tell.
    if (type == kRecoveryPoint) return bits.Flag();  // after 0 frames
    bits.Skip(8 * size);
  }
  return false;
}

uint32_t H264Info(Bytes data, VIDEO_CODEC_INFO* info) {
  if (data.size() < 5) return MP_E_PARAMETER;
  bool recovers = false;
  for (const Unit unit : Units(data, 2)) {
    uint8_t type = unit[0] & 31;
    // Supplemental units come before their picture's slices, so the finding is kept until the
    // first slice is reached.
    if (type == 6) recovers |= HasRecoveryPoint(unit.Payload().subspan(1));
    if (type == 7) ReadH264Sps(unit.Payload().subspan(1), info);
    if (type != 5 && type != 1) continue;
    BitReader bits(unit.Rest().subspan(1));
    // The first number in a slice header is the address of its first macroblock, which is 0 only
    // where the picture begins.
    info->partial = bits.ReadUe() != 0;
    // Types 5 to 7 mean the same as 0 to 2, but for all slices of the picture. Types 3 and 4 give
    // 0 and so an error, as do those past the table's end.
    constexpr uint32_t kTypes[] = {kFrameP, kFrameB, kFrameI, 0, 0, kFrameP, kFrameB, kFrameI};
    uint32_t slice = bits.ReadUe();
    // An IDR picture has only I slices. Old MP4 writers left out the first byte of a unit of text, which then looks
    // like another one.
    if (type == 5 && slice % 5 != 2) continue;
    // Slice types 2 and 7 are both I, as both leave 2 when divided by 5. Outside an IDR picture
    // such a frame is in doubt unless a recovery point came before it.
    info->doubtful = slice % 5 == 2 && type != 5 && !recovers;
    return SetFrameType(slice < std::size(kTypes) ? kTypes[slice] : 0, info);
  }
  return MP_E_NOT_SUPPORTED;
}

// HEVC

void ReadHevcSps(Bytes unit, VIDEO_CODEC_INFO* info) {
  ParameterSet set(unit);
  BitReader bits = set.Bits();
  // Two header bytes and the 4-bit number of the video parameter set.
  bits.Skip(16 + 4);
  uint32_t sub_layers = bits.Read(3);
  // One flag, then 88 bits of general profile and 8 bits of general level.
  bits.Skip(1 + 96);
  uint32_t profiles = 0;
  uint32_t levels = 0;
  for (uint32_t i = 0; i < sub_layers; ++i) {
    profiles += bits.Read(1);
    levels += bits.Read(1);
  }
  // The pairs of flags are padded to eight. With 2 sub-layers, 4 bits are read above and 2 * 6 =
  // 12 are skipped here.
  if (sub_layers > 0) bits.Skip(2 * (8 - sub_layers));
  bits.Skip(88 * profiles + 8 * levels);
  bits.ReadUe();
  if (bits.ReadUe() == 3) bits.Skip(1);
  uint32_t width = bits.ReadUe();
  uint32_t height = bits.ReadUe();
  if (bits.Ok()) SetSize(width, height, info);
}

uint32_t HevcSliceType(Bytes unit, uint32_t type) {
  // The wanted fields lie at the very beginning, so 32 bytes spare a copy of the whole slice.
  ParameterSet head(unit.first(std::min<size_t>(unit.size(), 32)));
  BitReader bits = head.Bits();
  bits.Skip(7);
  bool base_layer = bits.Read(6) == 0;
  bits.Skip(3);
  bool first_slice = bits.Flag();
  // Slices of other layers, and those that continue a picture, give 0, which the caller turns into
  // an error.
  if (!base_layer || !first_slice) return 0;
  if (type >= 16) return kFrameI;
  bits.ReadUe();
  uint32_t slice = bits.ReadUe();
  constexpr uint32_t kTypes[] = {kFrameB, kFrameP, kFrameI};
  if (!bits.Ok()) return 0;
  // The picture parameter set may put further bits in front of the type.
  return slice < std::size(kTypes) ? kTypes[slice] : kFrameP;
}

// Data without any slice, such as parameter sets alone, gives kOk with frame_type untouched,
// unlike the other codecs.
uint32_t HevcInfo(Bytes data, VIDEO_CODEC_INFO* info) {
  if (data.size() < 5 || (!StartsWithThreeByteCode(data) && !StartsWithFourByteCode(data))) return MP_E_PARAMETER;
  for (const Unit unit : Units(data, 0)) {
    if (unit.Rest().size() < 3) return MP_E_NOT_SUPPORTED;
    uint32_t type = (unit[0] & 0x7E) >> 1;
    const bool base_layer = !(unit[0] & 1) && unit[1] < 8;  // others write theirs in another way
    if (type == 33 && base_layer) ReadHevcSps(unit.Payload(), info);
    // Only types 0 to 9 and 16 to 21 are taken as slices.
    if (type > 9 && (type < 16 || type > 21)) continue;
    const uint32_t frame_type = HevcSliceType(unit.Rest(), type);
    const bool trailing = frame_type == kFrameI && type < 16;
    if (trailing && info->width == 0) return SetFrameType(kFrameP, info);
    info->doubtful = trailing;
    return SetFrameType(frame_type, info);
  }
  return kOk;
}

// MPEG-4 Part 2

bool ReadMpeg4Layer(Bytes unit, VIDEO_CODEC_INFO* info) {
  BitReader bits(unit);
  bits.Skip(9);
  uint32_t version = 1;
  if (bits.Flag()) {
    version = bits.Read(4);
    bits.Skip(3);
  }
  if (bits.Read(4) == 15) bits.Skip(16);
  if (bits.Flag()) {
    bits.Skip(3);
    if (bits.Flag()) bits.Skip(79);
  }
  uint32_t shape = bits.Read(2);
  if (shape == 3 && version != 1) bits.Skip(4);
  bits.Skip(1);
  uint32_t resolution = bits.Read(16);
  bits.Skip(1);
  uint32_t increment = 0;
  if (bits.Flag()) {
    // The increment takes as many bits as the largest value below the resolution, and at least
    // one. A resolution of 25 gives bit_width(24) = 5 bits, and a resolution of 1 gives 1 bit.
    auto width = static_cast<unsigned>(std::bit_width(resolution > 0 ? resolution - 1 : 0));
    increment = bits.Read(std::max(width, 1u));
  }
  // Only rectangular layers have the size at this place.
  if (shape != 0) return false;
  bits.Skip(1);
  uint32_t width = bits.Read(13);
  bits.Skip(1);
  uint32_t height = bits.Read(13);
  // A width or height below 32 counts as damage, and Mpeg4Info then gives up on the whole frame.
  if (!bits.Ok() || width < 32 || height < 32) return false;
  SetSize(width, height, info);
  info->interlaced = 0;
  if (increment > 0 && resolution > 0)
    info->frame_rate = static_cast<float>(resolution) / static_cast<float>(increment);
  return true;
}

uint32_t Mpeg4Info(Bytes data, VIDEO_CODEC_INFO* info) {
  if (data.size() < 4) return MP_E_PARAMETER;
  for (const Unit unit : Units(data, 2)) {
    // Codes 0x20 to 0x2F begin a video object layer, and 0xB6 begins a picture, whose type is in
    // the top two bits of the next byte.
    if ((unit[0] & 0xF0) == 0x20 && !ReadMpeg4Layer(unit.Rest().subspan(1), info)) return MP_E_PARAMETER;
    if (unit[0] != 0xB6) continue;
    constexpr uint32_t kTypes[] = {kFrameI, kFrameP, kFrameB, 0};
    const uint32_t type = kTypes[unit[1] >> 6];
    // One that isn't coded only repeats the picture before.
    constexpr size_t kLongestNotCoded = 5;
    return SetFrameType(type == kFrameI && unit.Rest().size() <= kLongestNotCoded ? kFrameP : type, info);
  }
  return MP_E_NOT_SUPPORTED;
}

// MPEG-2

uint32_t Mpeg2Info(Bytes data, VIDEO_CODEC_INFO* info) {
  constexpr uint8_t kExtension = 0xB5, kOfSequence = 1, kProgressive = 8;
  for (const Unit unit : Units(data, 3)) {
    if (unit[0] == kExtension && unit[1] >> 4 == kOfSequence) info->interlaced = unit[2] & kProgressive ? 0 : 1;
    if (unit[0] != 0) continue;
    constexpr uint32_t kTypes[] = {0, kFrameI, kFrameP, kFrameB, 0, 0, 0, 0};
    // The type is three bits behind a 10-bit picture number, so it sits in bits 5 to 3 of the
    // second byte after the code.
    uint32_t result = SetFrameType(kTypes[(unit[2] & 0x38) >> 3], info);
    // Any other beginning would give a made-up size, and a decoder of that size.
    if (result == kOk && info->frame_type == kFrameI && data.size() >= 7 && StartsWithThreeByteCode(data) &&
        data[3] == 0xB3) {
      // Two 12-bit numbers share three bytes: 2D 02 40 gives 45 * 16 + 0 = 720 and 2 * 256 + 64 =
      // 576.
      SetSize(data[4] * 16u + (data[5] >> 4), ((data[5] & 15u) << 8) + data[6], info);
    }
    return result;
  }
  return MP_E_NOT_SUPPORTED;
}

// SVAC

void ReadSvacSequence(Bytes unit, VIDEO_CODEC_INFO* info) {
  BitReader bits(unit);
  // An odd first byte means that one more byte follows before the sequence fields.
  bits.Skip(bits.Read(8) & 1 ? 8 : 0);  // the length of a signature
  bits.Skip(16);
  bits.ReadUe();
  bits.Skip(2);
  bits.ReadUe();
  bits.ReadUe();
  uint64_t width = (uint64_t{bits.ReadUe()} + 1) * 16;
  uint64_t height = (uint64_t{bits.ReadUe()} + 1) * 16;
  bool interlaced = !bits.Flag();
  bits.Skip(1);  // regions of interest
  if (bits.Flag()) {
    width *= 2;
    height *= 2;
  }
  uint32_t rate = 0;
  if (bits.Flag()) {
    if (bits.Flag()) {
      uint32_t ticks = bits.Read(32);
      uint32_t scale = bits.Read(32);
      bits.Skip(1);
      // Divided as integers, so a fractional rate is cut down: 30000 / 1001 gives 29.
      rate = ticks == 0 ? 0 : scale / ticks;
    }
    if (bits.Flag()) {
      std::puts("Unsupported hrd_parameters_present_flag.");
      // Leaves before anything is written, so even the size read above is dropped.
      return;
    }
  }
  if (!bits.Ok() || !SetSize(width, height, info)) return;
  info->interlaced = interlaced ? 1 : 0;
  info->frame_rate = static_cast<float>(rate);
}

uint32_t SvacInfo(Bytes data, VIDEO_CODEC_INFO* info) {
  if (data.size() < 5 || (!StartsWithThreeByteCode(data) && !StartsWithFourByteCode(data))) return MP_E_PARAMETER;
  for (const Unit unit : Units(data)) {
    uint32_t type = (unit[0] & 0x3C) >> 2;
    // The offset is 0 behind a three-byte code and 1 behind a four-byte one. A sequence header
    // counts only as the very first unit.
    const bool is_first = unit.Offset() <= 1;
    if (is_first && type == 7) ReadSvacSequence(unit.Payload(), info);
    // A decoder can't start on a slice of type 1, whatever it holds, and never decodes B pictures.
    if (type >= 1 && type <= 4) return SetFrameType(type == 1 ? kFrameP : kFrameI, info);
  }
  return MP_E_NOT_SUPPORTED;
}

uint32_t PrivateH264Info(Bytes data, VIDEO_CODEC_INFO* info) {
  if (data.size() < 2) return MP_E_PARAMETER;
  switch (data[0] | data[1] << 8) {
    case 0x1003:
      return SetFrameType(kFrameI, info);
    case 0x1004:
      return SetFrameType(kFrameP, info);
    case 0x1005:
      return SetFrameType(kFrameB, info);
    default:
      return MP_E_NOT_SUPPORTED;
  }
}

}  // namespace

// An empty unit leaves counting as it was and gives false. So does a set whose reading stopped
// early, while one that fails later may have filled counting already.
bool ReadH264Counting(Bytes unit, H264_COUNTING* counting) {
  VIDEO_CODEC_INFO info = {};
  if (!unit.empty()) ReadH264Sps(unit.subspan(1), &info, counting);
  return info.frame_number_bits != 0 && counting->order_bits <= 16;
}

// A set that can't be read gives 0 too, as interlaced then stays 0.
uint32_t H264FieldNumberBits(Bytes unit) {
  VIDEO_CODEC_INFO info = {};
  if (!unit.empty()) ReadH264Sps(unit.subspan(1), &info);
  return info.interlaced ? info.frame_number_bits : 0;
}

// The null and length checks come first, so the readers can count on at least one byte. Motion
// JPEG needs no reading, as each of its pictures stands alone.
uint32_t _RAW_DATA_DEMUX_NAMESPACE_::GetVideoCodecInfo(uint32_t codec, const uint8_t* data, uint32_t length,
                                                       VIDEO_CODEC_INFO* info) {
  if (!data || length == 0 || !info) {
    if (codec == kCodecSvac && !data) std::puts("\nERROR! there is an error input memory!");
    if (codec == kCodecSvac && !info) std::puts("\nERROR! there is a null input param!");
    return MP_E_PARAMETER;
  }
  Bytes frame(data, length);
  switch (codec) {
    case kCodecPrivateH264:
      return PrivateH264Info(frame, info);
    case kCodecMpeg2:
      return Mpeg2Info(frame, info);
    case kCodecMpeg4:
      return Mpeg4Info(frame, info);
    case kCodecMjpeg:
      return SetFrameType(kFrameI, info);
    case kCodecHevc:
      return HevcInfo(frame, info);
    case kCodecSvac:
      return SvacInfo(frame, info);
    case kCodecH264:
      return H264Info(frame, info);
    default:
      return MP_E_NOT_SUPPORTED;
  }
}

VIDEO_CODEC_INFO ReadVideoInfo(uint32_t codec, Bytes frame) {
  // The error code is dropped on purpose of the zeroed record: frame_type is written only on
  // success, while a size found before a failure is kept.
  VIDEO_CODEC_INFO info = {};
  _RAW_DATA_DEMUX_NAMESPACE_::GetVideoCodecInfo(codec, frame.data(), static_cast<uint32_t>(frame.size()), &info);
  return info;
}
