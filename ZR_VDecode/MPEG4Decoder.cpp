/*
 * Decodes MPEG-4 and sorts out streams that pack an anchor and a B picture into one frame and
 * later send a picture that isn't coded in its place. CheckSpecData reads the layer's headers,
 * above all time_bits_, without which picture headers can't be read. Place numbers each frame and
 * keeps the state of the packing in packing_. Decode and Sequel act on that state, so Place has to
 * run before them for the same frame.
 */
#include "ZR_VDecode/MPEG4Decoder.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "ZR_VDecode/PictureLayout.h"
#include "common/BitReader.h"
#include "common/StartCode.h"

namespace {

enum Code : uint8_t { kLayer = 0x20, kUserData = 0xB2, kVisualObject = 0xB5, kPicture = 0xB6 };

// Layers have the codes 0x20 to 0x2F. The second parameter, unused, lets FindUnit call it; its
// default serves RoleOf.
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
  // Behind three more bits stand the ticks of a second. A picture's header has as many bits as the
  // highest tick needs: 25 ticks run to 24, which takes 5 bits, and 30000 take 15. At least 2
  // ticks are assumed, so that the width is never 0.
  layer.Skip(3);
  *time_bits = static_cast<uint32_t>(std::bit_width(std::max(layer.Read(16), 2u) - 1));
  return reordering;
}

Colours ReadVisualObject(zelvo::BitReader object) {
  if (object.Flag()) object.Skip(7);  // version
  object.Skip(4);
  return zelvo::ReadSignalType(object);
}

struct PictureHeader {
  uint32_t ticks;  // within its second
  bool is_coded;   // else it repeats the one before
};

// picture: from the last byte of its start code on.
PictureHeader ReadPicture(std::span<const uint8_t> picture, uint32_t time_bits) {
  zelvo::BitReader bits(picture);
  // The code byte and two bits of type. Then comes a 1 for each full second that has passed, ended
  // by a 0.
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

CMPEG4Decoder::CMPEG4Decoder(const Mpeg4Library& library) : library_(library), headers_(RoleOf) {}

int32_t CMPEG4Decoder::CheckSpecData(const uint8_t* data, uint32_t length, _ZR_VDEC_VIDEO_INFO_STR_* info) {
  if (!data || length == 0 || !info) return kVdecParameter;
  if (const std::span<const uint8_t> layer = FindUnit({data, length}, IsLayer); !layer.empty()) {
    uint32_t word[1] = {};
    _VEK_VIDEO_INFORMATION_STRU format = {0, 0, word};
    // The library gets the layer's header alone, up to the next start code.
    const auto layer_length = static_cast<uint32_t>(zelvo::FindStartCode(layer, 3));
    if (!Succeeded(library_.interpret_vol(layer.data(), layer_length, &format))) return kVdecCodec;
    layer_interlaced_ = word[0] != 0;
    // Reached only if the library could read the layer; until then the values of the last one
    // stay.
    reordering_ = ReadLayer(BitsOf(layer), &time_bits_);
  }
  const auto is_visual_object = [](uint8_t code, uint8_t) { return code == kVisualObject; };
  if (const std::span<const uint8_t> object = FindUnit({data, length}, is_visual_object); !object.empty()) {
    colours_ = ReadVisualObject(BitsOf(object));
  }
  info->reordering = reordering_;
  info->headers = headers_.Follow({data, length});
  return kVdecOk;
}

_ZR_VDEC_FRAME_INFO_STR_ CMPEG4Decoder::InspectFrame(std::span<const uint8_t> frame) const {
  // The picture that isn't coded, behind the B pictures that lead a key frame, goes with them: it counts among them.
  const bool is_coded = ReadPicture(headers_.FindPicture(frame), time_bits_).is_coded;
  return {{}, false, !is_coded || !FindBPicture(frame).empty()};
}

PictureOrder CMPEG4Decoder::Place(const _ZR_VDEC_DECODE_PROC_INFO_STR_& frame) {
  const std::span<const uint8_t> all(frame.stream, frame.stream_length);
  const std::span<const uint8_t> b_picture = FindBPicture(all);
  const std::span<const uint8_t> first = headers_.FindPicture(all);
  // Both spans run to the end of the frame, so the longer one starts first: with an anchor in
  // front, first is longer than b_picture.
  const bool has_anchor = b_picture.empty() || first.size() > b_picture.size();
  if (frame.starts) order_.Begin(false);
  const bool follows_b_picture = std::exchange(last_was_b_picture_, !has_anchor);
  // While packed frames run on, pictures are numbered as they come: a key frame gets 2, the packed
  // frame 4, a lone B picture behind it 6 and the picture that isn't coded 8. Otherwise a B
  // picture goes one before the last anchor.
  if (!has_anchor) return packing_ == Packing::kRunning ? order_.Anchor() : order_.BPicture();

  // A frame with an anchor settles the state anew, while lone B pictures leave it as it is. What
  // it was before is still needed below.
  const Packing before = std::exchange(packing_, Packing::kNone);
  if (!b_picture.empty()) packing_ = frame.starts ? Packing::kEntered : Packing::kRunning;
  const PictureHeader header = ReadPicture(first, time_bits_);
  // An anchor at tick 12, a B picture, then a picture at tick 12 that isn't coded: the last one
  // repeats the anchor and is skipped, without taking a count.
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
    // Where decoding begins with a packed frame, the B picture is cut off, as it refers to an
    // anchor that was not decoded. Of 1000 bytes with a B picture of 300, 700 go to the library.
    record.stream_length -= static_cast<uint32_t>(FindBPicture({record.stream, record.stream_length}).size());
  }
  return Succeeded(library_.decode(decoder_, &record)) ? 1 : 0;
}

// Fields lie interleaved if the layer itself is interlaced. If just the caller's size says so,
// each field was coded as one half of the picture.
SynchronousDecoder::Geometry CMPEG4Decoder::GetGeometry(const _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU&) const {
  return {size_.width,
          size_.height,
          size_.width & ~1u,
          size_.height & ~1u,
          size_.interlaced != 0 || layer_interlaced_,
          layer_interlaced_ ? FieldLayout::kInterleaved : FieldLayout::kStacked};
}

// What the library is to get after a packed frame or a B picture that follows one; empty in other
// states. The bytes are static, so the span stays valid after the call, and all instances share
// them.
std::span<uint8_t> CMPEG4Decoder::Sequel() {
  // A P picture that isn't coded, however many bits its time has: the library doesn't look at the markers.
  static uint8_t not_coded[] = {0, 0, 1, kPicture, 0x40, 0, 0, 0};
  return packing_ == Packing::kRunning ? std::span<uint8_t>(not_coded) : std::span<uint8_t>();
}

void CMPEG4Decoder::GetWatermark(_ZR_VDEC_DECODE_OUTPUT_INFO_STR_* output) {
  // A negative answer, an error, becomes a length of 0.
  output->watermark_length = static_cast<uint32_t>(std::max(library_.get_watermark(decoder_, &output->watermark), 0));
}
