#include "ZR_VDecode/SynchronousDecoder.h"

#include <algorithm>
#include <bit>
#include <span>
#include <utility>

#include "ZR_VDecode/PictureLayout.h"
#include "common/BitReader.h"
#include "common/MediaTypes.h"
#include "common/StartCode.h"

namespace {

constexpr uint32_t RoundUp16(uint32_t size) {
  return (size + 15) & ~15u;
}

bool Succeeded(int32_t result) {
  return result == int32_t{kCodecOk};
}

// The rest of the data from the start code of the first unit that fits; empty when there is none.
template <class Fits>
std::span<const uint8_t> FindUnit(std::span<const uint8_t> data, Fits fits) {
  for (size_t at = zelvo::FindStartCode(data); at + 4 < data.size(); at = zelvo::FindStartCode(data, at + 3)) {
    if (fits(data[at + 3], data[at + 4])) return data.subspan(at);
  }
  return {};
}

// A library that writes no more than the picture can do so where packing would move the planes.
void JoinPlanes(_VEK_VIDEO_DECODER_PICTURE_PLANES& planes, uint32_t width, uint32_t height) {
  planes.cr = planes.y + size_t{width} * height;
  planes.cb = planes.cr + size_t{width / 2} * (height / 2);
}

zelvo::BitReader BitsOf(std::span<const uint8_t> unit) {
  return zelvo::BitReader(unit.subspan(std::min<size_t>(unit.size(), 4)));
}

}  // namespace

int32_t SynchronousDecoder::Create(const CodecLibrary& library, const _ZR_VDEC_INIT_INFO_STR_& init, uint32_t width,
                                   uint32_t* extension) {
  decoder_ = nullptr;
  size_ = init;
  _VIDEO_DECODER_CREATE_PARAM_STRU create = {};
  create.width = width;
  create.height = init.height;
  create.extension = extension;
  if (!Succeeded(library.get_memory_size(&create))) return kVdecCodec;
  if (create.memory_size == 0) return kVdecParameter;
  memory_.reset();
  memory_.reset(ZR_Aligned_Calloc(create.memory_size, 64));
  if (!memory_) return kVdecMemory;
  ZR_PreferLargePages(memory_.get(), create.memory_size);
  create.memory = memory_.get();
  if (!Succeeded(library.create(&create, &decoder_))) decoder_ = nullptr;
  return decoder_ ? kVdecOk : kVdecCodec;
}

int32_t SynchronousDecoder::DecodeOneFrame(const _ZR_VDEC_DECODE_PROC_INFO_STR_* frame,
                                           _ZR_VDEC_DECODE_OUTPUT_INFO_STR_* output, uint32_t* pictures) {
  if (!frame || !output || !pictures) return kVdecParameter;
  *output = {};
  *pictures = 0;
  if (!frame->stream || !frame->output || frame->stream_length == 0 || frame->picture_size == 0) return kVdecParameter;
  if (!decoder_) return kVdecNoInstance;
  const uint32_t wanted = frame->frame_type == kFrameOneB || frame->frame_type == kFrameTwoB ? 3 : 1;
  const uint64_t room = ZR_VDEC_PictureRoom(size_.width, size_.height);
  if (frame->output_size < wanted * room) return kVdecParameter;

  output->order = Place(*frame);
  if (output->order.skipped) return kVdecOk;

  uint32_t frame_info[4] = {};
  _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU record = {};
  for (uint32_t i = 0; i < wanted; ++i) {
    record.picture[i] = PlanesInRoom(frame->output + i * room, size_.width, size_.height);
  }
  record.stream = frame->stream;
  record.stream_length = frame->stream_length;
  record.frame_info = frame_info;
  const uint32_t count = std::min(Decode(record, *frame), wanted);
  if (count == 0) return kVdecCodec;

  const Geometry as = GetGeometry(record);
  for (uint32_t i = 0; i < count; ++i) {
    uint8_t* const picture = frame->output + size_t{i} * frame->picture_size;
    const bool stacked = as.interlaced && as.fields == FieldLayout::kStacked;
    PackPicture({record.picture[i], as.row, as.rows, stacked ? 2u : 1u, 0, 0, as.width, as.height}, picture);
    if (as.interlaced && !deinterlacer_.DeinterlaceProcess(picture, as.width, as.height, as.fields)) return kVdecMemory;
  }
  output->width = as.width;
  output->height = as.height;
  output->size_changed = as.width != size_.width || as.height != size_.height;
  GetWatermark(output);
  output->sequel = Sequel();
  *pictures = count;
  return kVdecOk;
}

// --- The maker's own H.264 profile

// Containers mark recordings as interlaced by their size alone, and an instance refuses pictures of the other kind.
int32_t CVEK264Decoder::CheckSpecData(const uint8_t* data, uint32_t length, _ZR_VDEC_VIDEO_INFO_STR_*) {
  constexpr uint32_t kFlags = 8;
  constexpr uint8_t kTwoFields = 0x20;
  if (!data || length <= kFlags) return kVdecParameter;
  has_fields_ = (data[kFlags] & kTwoFields) != 0;
  return decoder_ && *has_fields_ != (size_.interlaced != 0) ? 1 : 0;
}

int32_t CVEK264Decoder::InitDecoder(const _ZR_VDEC_INIT_INFO_STR_* init, uint32_t, ZR_VDEC_CALLBACK, void*) {
  if (!init) return kVdecParameter;
  _ZR_VDEC_INIT_INFO_STR_ own = *init;
  own.interlaced = has_fields_.value_or(init->interlaced != 0);
  const int32_t result = Create(library_, own, own.width, &own.interlaced);
  if (result == kVdecOk) library_.set_watermark(decoder_, 1);
  return result;
}

uint32_t CVEK264Decoder::Decode(_VEK_VIDEO_DECODER_PROCESS_PARAM_STRU& record,
                                const _ZR_VDEC_DECODE_PROC_INFO_STR_& frame) {
  library_.set_b_pictures(decoder_, frame.b_pictures);
  record.frame_info[0] = frame.frame_type;
  return Succeeded(library_.decode(decoder_, &record)) ? record.frame_info[1] : 0;
}

SynchronousDecoder::Geometry CVEK264Decoder::GetGeometry(const _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU&) const {
  return {size_.width, size_.height, size_.width, size_.height, size_.interlaced != 0, FieldLayout::kStacked};
}

void CVEK264Decoder::GetWatermark(_ZR_VDEC_DECODE_OUTPUT_INFO_STR_* output) {
  output->watermark_length = static_cast<uint32_t>(std::max(library_.get_watermark(decoder_, &output->watermark), 0));
}

// --- MPEG-2

namespace mpeg2 {
namespace {

enum Code : uint8_t { kPicture = 0, kSequence = 0xB3, kExtension = 0xB5, kGroup = 0xB8 };

StreamHeaders::Role RoleOf(uint8_t code) {
  if (code == kPicture) return StreamHeaders::kPicture;
  if (code == kSequence) return StreamHeaders::kEssential;
  return code == kExtension ? StreamHeaders::kFurther : StreamHeaders::kOther;
}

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
}  // namespace mpeg2

CMPEG2Decoder::CMPEG2Decoder(const Mpeg2Library& library) : library_(library), headers_(mpeg2::RoleOf) {}

int32_t CMPEG2Decoder::CheckSpecData(const uint8_t* data, uint32_t length, _ZR_VDEC_VIDEO_INFO_STR_* info) {
  if (!data || !info) return kVdecParameter;
  const std::span<const uint8_t> all(data, length);
  const auto is_sequence_extension = [](uint8_t code, uint8_t next) {
    return code == mpeg2::kExtension && next >> 4 == 1;
  };
  if (const auto extension = FindUnit(all, is_sequence_extension); !extension.empty()) {
    zelvo::BitReader bits = BitsOf(extension);
    bits.Skip(12);
    tells_fields_ = !bits.Flag();
    bits.Skip(27);
    reordering_ = AnchorOrder::Announced(bits.Flag());
  }
  info->reordering = reordering_;
  info->headers = headers_.Follow(all);
  return kVdecOk;
}

_ZR_VDEC_FRAME_INFO_STR_ CMPEG2Decoder::InspectFrame(std::span<const uint8_t> frame) const {
  const bool is_b_picture = mpeg2::IsBPicture(headers_.FindPicture(frame));
  return {zelvo::Mpeg2Fields(frame), false, is_b_picture, is_b_picture};
}

PictureOrder CMPEG2Decoder::Place(const _ZR_VDEC_DECODE_PROC_INFO_STR_& frame) {
  const std::span<const uint8_t> all(frame.stream, frame.stream_length);
  if (frame.starts) {
    zelvo::BitReader group = BitsOf(FindUnit(all, [](uint8_t code, uint8_t) { return code == mpeg2::kGroup; }));
    group.Skip(25);  // time code
    order_.Begin(group.Flag());
  }
  is_film_ = tells_fields_ && mpeg2::IsProgressive(all);
  return mpeg2::IsBPicture(headers_.FindPicture(all)) ? order_.BPicture() : order_.Anchor();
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

// --- MPEG-4

namespace mpeg4 {
namespace {

enum Code : uint8_t { kLayer = 0x20, kUserData = 0xB2, kVisualObject = 0xB5, kPicture = 0xB6 };

bool IsLayer(uint8_t code, uint8_t = 0) {
  return (code & 0xF0) == kLayer;
}

StreamHeaders::Role RoleOf(uint8_t code) {
  if (code == kPicture) return StreamHeaders::kPicture;
  if (IsLayer(code)) return StreamHeaders::kEssential;
  return code == kVisualObject || code == kUserData ? StreamHeaders::kFurther : StreamHeaders::kOther;
}

// time_bits: of the ticks in a picture's header.
Reordering ReadLayer(zelvo::BitReader layer, uint32_t* time_bits) {
  constexpr uint32_t kOwnAspectRatio = 15;
  layer.Skip(9);
  if (layer.Flag()) layer.Skip(7);  // version
  if (layer.Read(4) == kOwnAspectRatio) layer.Skip(16);
  Reordering reordering = AnchorOrder::kUnstated;
  if (layer.Flag()) {
    layer.Skip(2);
    reordering = AnchorOrder::Announced(layer.Flag());
    if (layer.Flag()) layer.Skip(79);  // buffer model
  }
  layer.Skip(3);
  *time_bits = static_cast<uint32_t>(std::bit_width(std::max(layer.Read(16), 2u) - 1));
  return reordering;
}

struct PictureHeader {
  uint32_t ticks;  // within its second
  bool is_coded;   // else it repeats the one before
};

// picture: from the last byte of its start code on.
PictureHeader ReadPicture(std::span<const uint8_t> picture, uint32_t time_bits) {
  zelvo::BitReader bits(picture);
  bits.Skip(10);
  while (bits.Flag()) continue;
  bits.Skip(1);
  const uint32_t ticks = bits.Read(time_bits);
  bits.Skip(1);
  return {ticks, bits.Flag()};
}

std::span<const uint8_t> FindBPicture(std::span<const uint8_t> frame) {
  return FindUnit(frame, [](uint8_t code, uint8_t next) { return code == kPicture && next >> 6 == 2; });
}

}  // namespace
}  // namespace mpeg4

CMPEG4Decoder::CMPEG4Decoder(const Mpeg4Library& library) : library_(library), headers_(mpeg4::RoleOf) {}

int32_t CMPEG4Decoder::CheckSpecData(const uint8_t* data, uint32_t length, _ZR_VDEC_VIDEO_INFO_STR_* info) {
  if (!data || length == 0 || !info) return kVdecParameter;
  if (const std::span<const uint8_t> layer = FindUnit({data, length}, mpeg4::IsLayer); !layer.empty()) {
    uint32_t word[1] = {};
    _VEK_VIDEO_INFORMATION_STRU format = {0, 0, word};
    const auto layer_length = static_cast<uint32_t>(zelvo::FindStartCode(layer, 3));
    if (!Succeeded(library_.interpret_vol(layer.data(), layer_length, &format))) return kVdecCodec;
    layer_interlaced_ = word[0] != 0;
    reordering_ = mpeg4::ReadLayer(BitsOf(layer), &time_bits_);
  }
  info->reordering = reordering_;
  info->headers = headers_.Follow({data, length});
  return kVdecOk;
}

_ZR_VDEC_FRAME_INFO_STR_ CMPEG4Decoder::InspectFrame(std::span<const uint8_t> frame) const {
  // The picture that isn't coded, behind the B pictures that lead a key frame, goes with them: it counts among them.
  const bool is_coded = mpeg4::ReadPicture(headers_.FindPicture(frame), time_bits_).is_coded;
  return {{}, false, !is_coded || !mpeg4::FindBPicture(frame).empty()};
}

PictureOrder CMPEG4Decoder::Place(const _ZR_VDEC_DECODE_PROC_INFO_STR_& frame) {
  const std::span<const uint8_t> all(frame.stream, frame.stream_length);
  const std::span<const uint8_t> b_picture = mpeg4::FindBPicture(all);
  const std::span<const uint8_t> first = headers_.FindPicture(all);
  const bool has_anchor = b_picture.empty() || first.size() > b_picture.size();
  if (frame.starts) order_.Begin(false);
  const bool follows_b_picture = std::exchange(last_was_b_picture_, !has_anchor);
  if (!has_anchor) return packing_ == Packing::kRunning ? order_.Anchor() : order_.BPicture();

  const Packing before = std::exchange(packing_, Packing::kNone);
  if (!b_picture.empty()) packing_ = frame.starts ? Packing::kEntered : Packing::kRunning;
  const mpeg4::PictureHeader header = mpeg4::ReadPicture(first, time_bits_);
  const bool repeats_time = std::exchange(anchor_ticks_, header.ticks) == header.ticks;
  // The anchor has given its own picture already where decoding began with it, or a multiplexer has parted the two.
  const bool is_shown = before == Packing::kEntered || (before == Packing::kNone && follows_b_picture && repeats_time);
  if (is_shown && !frame.starts && !header.is_coded) return {.skipped = true};
  return order_.Anchor();
}

int32_t CMPEG4Decoder::InitDecoder(const _ZR_VDEC_INIT_INFO_STR_* init, uint32_t, ZR_VDEC_CALLBACK, void*) {
  if (!init) return kVdecParameter;
  const int32_t result = Create(library_, *init, init->width, nullptr);
  if (result == kVdecOk) library_.set_watermark(decoder_, 1);
  return result;
}

uint32_t CMPEG4Decoder::Decode(_VEK_VIDEO_DECODER_PROCESS_PARAM_STRU& record, const _ZR_VDEC_DECODE_PROC_INFO_STR_&) {
  JoinPlanes(record.picture[0], size_.width, size_.height);
  if (packing_ == Packing::kEntered) {
    record.stream_length -= static_cast<uint32_t>(mpeg4::FindBPicture({record.stream, record.stream_length}).size());
  }
  return Succeeded(library_.decode(decoder_, &record)) ? 1 : 0;
}

SynchronousDecoder::Geometry CMPEG4Decoder::GetGeometry(const _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU&) const {
  return {size_.width,
          size_.height,
          size_.width & ~1u,
          size_.height & ~1u,
          size_.interlaced != 0 || layer_interlaced_,
          layer_interlaced_ ? FieldLayout::kInterleaved : FieldLayout::kStacked};
}

std::span<uint8_t> CMPEG4Decoder::Sequel() {
  // A P picture that isn't coded, however many bits its time has: the library doesn't look at the markers.
  static uint8_t not_coded[] = {0, 0, 1, mpeg4::kPicture, 0x40, 0, 0, 0};
  return packing_ == Packing::kRunning ? std::span<uint8_t>(not_coded) : std::span<uint8_t>();
}

void CMPEG4Decoder::GetWatermark(_ZR_VDEC_DECODE_OUTPUT_INFO_STR_* output) {
  output->watermark_length = static_cast<uint32_t>(std::max(library_.get_watermark(decoder_, &output->watermark), 0));
}

// --- JPEG

int32_t CMJPEGDecoder::CheckSpecData(const uint8_t* data, uint32_t length, _ZR_VDEC_VIDEO_INFO_STR_* info) {
  if (!data || length == 0 || !info) return kVdecParameter;
  uint32_t word[3] = {};
  _VEK_VIDEO_INFORMATION_STRU format = {0, 0, word};
  if (!Succeeded(library_.get_image_info(data, length, &format))) return kVdecCodec;
  const bool same = std::equal(word, word + 3, format_);
  std::copy(word, word + 3, format_);
  info->width = format.width;
  info->height = format.height;
  // An instance decodes images of one kind only.
  return decoder_ && !same ? 1 : 0;
}

int32_t CMJPEGDecoder::InitDecoder(const _ZR_VDEC_INIT_INFO_STR_* init, uint32_t, ZR_VDEC_CALLBACK, void*) {
  if (!init) return kVdecParameter;
  const int32_t result = Create(library_, *init, init->width, format_);
  if (result == kVdecOk) library_.set_watermark(decoder_, 1);
  return result;
}

uint32_t CMJPEGDecoder::Decode(_VEK_VIDEO_DECODER_PROCESS_PARAM_STRU& record, const _ZR_VDEC_DECODE_PROC_INFO_STR_&) {
  return Succeeded(library_.decode(decoder_, &record)) ? 1 : 0;
}

SynchronousDecoder::Geometry CMJPEGDecoder::GetGeometry(const _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU&) const {
  // An odd last column or row is dropped.
  const uint32_t width = size_.width & ~1u;
  const uint32_t height = size_.height & ~1u;
  return {width, height, width, height};
}

void CMJPEGDecoder::GetWatermark(_ZR_VDEC_DECODE_OUTPUT_INFO_STR_* output) {
  uint8_t* record = nullptr;
  const int32_t length = library_.get_watermark(decoder_, &record);
  const WatermarkPayload watermark = ReadWatermark(record, length);
  output->watermark = watermark.data;
  output->watermark_length = watermark.length;
}

// --- SVAC

int32_t CSVACDecoder::CheckSpecData(const uint8_t* data, uint32_t length, _ZR_VDEC_VIDEO_INFO_STR_* info) {
  if (!data || length < 5 || !info) return kVdecParameter;
  coded_height_ = 0;
  const std::span<const uint8_t> all(data, length);
  const size_t header = zelvo::FindStartCode(all) + 3;
  const bool first = header == 3 || (header == 4 && data[0] == 0);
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
  if (size_.height == coded_height_) as.height -= surplus;
  return as;
}
