/*
 * Cuts an MPEG-2 stream into units at its start codes and turns the header units into decoder
 * state. MP2DEC_next_start_code takes a unit off the stream, and MP2DEC_parse_header hands its
 * payload to the parser for its code, which writes into the context. The context's place moves
 * from the sequence headers through the picture header to the slices, and decides what an
 * extension may change. A refusal outlives its unit and turns picture headers away until a
 * sequence extension clears it. Two functions at the end answer questions about raw data without a
 * context.
 */
#include <algorithm>

#include "codecs/mpeg2/mpeg2_decoder.h"
#include "codecs/mpeg2/mpeg2_tables.h"
#include "common/BitReader.h"
#include "common/StartCode.h"

using namespace mpeg2;
using zelvo::BitReader;

namespace {

enum ExtensionId : uint32_t {
  kSequenceExtension = 1,
  kQuantMatrixExtension = 3,
  kSequenceScalableExtension = 5,
  kPictureCodingExtension = 8,
  kPictureSpatialScalableExtension = 9,
  kPictureTemporalScalableExtension = 10,
};

// The prefix 00 00 01 and the code byte behind it.
constexpr size_t kStartCodeBytes = 4;

void default_matrices(MP2DEC_CTX& ctx) {
  std::ranges::copy(MP2DEC_DEFAULT_INTRA_Q_M, ctx.intra_quantiser_matrix);
  std::ranges::fill(ctx.non_intra_quantiser_matrix, 16);
}

// The end of a sequence header has the same syntax. Chroma matrices, which may follow, are not for 4:2:0.
void MP2DEC_quant_matrix_extension(MP2DEC_CTX& ctx, BitReader& bits) {
  // A matrix whose flag is unset keeps its values. Entries arrive in zigzag order, whatever scan
  // the picture's coefficients use, and are stored by their place in the block.
  for (uint8_t* matrix : {ctx.intra_quantiser_matrix, ctx.non_intra_quantiser_matrix}) {
    if (!bits.Flag()) continue;
    for (const uint8_t place : MP2DEC_ZIGZAG) matrix[place] = static_cast<uint8_t>(bits.Read(8));
  }
}

int32_t MP2DEC_sequence_header(MP2DEC_CTX& ctx, BitReader& bits) {
  // Rounds up to whole macroblocks, so 1080 lines become 1095 & ~15 = 1088. The size is compared
  // in macroblocks because buffers were laid out for it at creation.
  const auto coded_size = [&] { return static_cast<int>(bits.Read(12) + 15) & ~15; };
  if (coded_size() != ctx.coded_width || coded_size() != ctx.coded_height) {
    // One flipped bit makes this start code out of a slice's, and a stream may never repeat its real header. That one
    // has an extension behind it.
    if (ctx.bitstream.next_code().value_or(kExtension) == kExtension) ctx.refusal = kCodecDamagedData;
    return kCodecDamagedData;
  }
  bits.Skip(4 + 4 + 18 + 1 + 10 + 1);  // aspect ratio, rates, buffer size
  // Must come before the flags are read: in a sequence header an unset flag means the default
  // matrix, not the one from the sequence before.
  default_matrices(ctx);
  MP2DEC_quant_matrix_extension(ctx, bits);
  ctx.place = Place::kInSequenceHeaders;
  return kCodecOk;
}

int32_t refuse_sequence(MP2DEC_CTX& ctx) {
  // Lasting only while the sequence headers are being read; elsewhere the unit alone is turned
  // down.
  if (ctx.place == Place::kInSequenceHeaders) ctx.refusal = kCodecUnsupported;
  return kCodecUnsupported;
}

int32_t MP2DEC_sequence_extension(MP2DEC_CTX& ctx, BitReader& bits) {
  constexpr uint32_t kChroma420 = 1;
  bits.Skip(8);  // profile and level
  const bool progressive_sequence = bits.Flag();
  if (bits.Read(2) != kChroma420) return refuse_sequence(ctx);
  if (ctx.place == Place::kInSequenceHeaders) {
    // An interlaced sequence needs an even number of rows, half for each field. With 720 lines, a
    // progressive one has 720 / 16 = 45 rows and an interlaced one 736 / 16 = 46.
    ctx.mb_height = (progressive_sequence ? ctx.coded_height : ctx.store_height) / 16;
    ctx.refusal = 0;
  }
  return kCodecOk;
}

// Temporal references start again, so no field that follows belongs to one before.
int32_t MP2DEC_group_header(MP2DEC_CTX& ctx) {
  ctx.second_field = false;
  return kCodecOk;
}

bool is_known_type(uint32_t picture_coding_type) {
  return picture_coding_type >= kIntraPicture && picture_coding_type <= kBidirectionalPicture;
}

int32_t MP2DEC_picture_header(MP2DEC_CTX& ctx, BitReader& bits) {
  if (ctx.refusal) return ctx.refusal;
  ctx.temporal_reference = bits.Read(10);
  ctx.picture_coding_type = bits.Read(3);
  // The place stays as it was, so this header doesn't open the way to slices.
  if (!is_known_type(ctx.picture_coding_type)) return kCodecDamagedData;
  ctx.place = Place::kAfterPictureHeader;
  return kCodecOk;
}

void MP2DEC_picture_coding_extension(MP2DEC_CTX& ctx, BitReader& bits) {
  for (auto& direction : ctx.f_code) {
    for (int& f_code : direction) f_code = static_cast<int>(bits.Read(4));
  }
  ctx.intra_dc_precision = static_cast<int>(bits.Read(2));
  ctx.picture_structure = bits.Read(2);
  ctx.top_field_first = bits.Flag();
  ctx.frame_pred_frame_dct = bits.Flag();
  ctx.concealment_motion_vectors = bits.Flag();
  ctx.q_scale_type = bits.Flag();
  ctx.intra_vlc_format = bits.Flag();
  ctx.scan = (bits.Flag() ? MP2DEC_ALTERNATE_SCAN : MP2DEC_ZIGZAG).data();
  // Slices are due only once both the picture header and this extension have been read.
  if (ctx.place == Place::kAfterPictureHeader) ctx.place = Place::kBeforeSlices;
}

int32_t MP2DEC_extension_data(MP2DEC_CTX& ctx, BitReader& bits) {
  switch (bits.Read(4)) {
    case kSequenceExtension:
      return MP2DEC_sequence_extension(ctx, bits);
    case kQuantMatrixExtension:
      MP2DEC_quant_matrix_extension(ctx, bits);
      return kCodecOk;
    case kPictureCodingExtension:
      MP2DEC_picture_coding_extension(ctx, bits);
      return kCodecOk;
    case kSequenceScalableExtension:
      // Scalability concerns the whole sequence, so this refusal can last, unlike that of the
      // picture extensions below.
      return refuse_sequence(ctx);
    case kPictureSpatialScalableExtension:
    case kPictureTemporalScalableExtension:
      return kCodecUnsupported;
    default:
      return kCodecOk;
  }
}

}  // namespace

MP2DEC_BITSTREAM::MP2DEC_BITSTREAM(const uint8_t* data, int64_t length) {
  // An empty rest makes next_code report nothing, so callers need no check of their own.
  if (!data || length <= 0) return;
  const std::span all(data, static_cast<size_t>(length));
  rest = all.subspan(zelvo::FindStartCode(all));
}

std::optional<uint8_t> MP2DEC_BITSTREAM::next_code() const {
  if (rest.size() < kStartCodeBytes) return std::nullopt;
  return rest[kStartCodeBytes - 1];
}

std::optional<Unit> MP2DEC_next_start_code(MP2DEC_BITSTREAM& stream) {
  const std::optional<uint8_t> code = stream.next_code();
  if (!code) return std::nullopt;
  const std::span behind = stream.rest.subspan(kStartCodeBytes);
  const size_t length = zelvo::FindStartCode(behind);
  // The rest now starts at the next code, which next_code can look at while this unit is being
  // parsed.
  stream.rest = behind.subspan(length);
  return Unit{*code, behind.first(length)};
}

void MP2DEC_default_sequence(MP2DEC_CTX& ctx) {
  default_matrices(ctx);
  // Until a sequence extension tells otherwise, the rows are counted as for an interlaced
  // sequence.
  ctx.mb_height = ctx.store_height / 16;
  ctx.scan = MP2DEC_ZIGZAG.data();
}

int32_t MP2DEC_parse_header(MP2DEC_CTX& ctx, const Unit& unit) {
  BitReader bits(unit.payload);
  switch (unit.code) {
    case kSequenceHeader:
      return MP2DEC_sequence_header(ctx, bits);
    case kGroupStart:
      return MP2DEC_group_header(ctx);
    case kPictureStart:
      return MP2DEC_picture_header(ctx, bits);
    case kExtension:
      return MP2DEC_extension_data(ctx, bits);
    case kUserData:
    case kSequenceEnd:
      return kCodecOk;
    default:
      return kCodecDamagedData;
  }
}

int32_t MP2DEC_InterpretSHDR(const uint8_t* data, int32_t length, _VEK_VIDEO_INFORMATION_STRU* info) {
  if (!data) return kCodecMemory;
  if (!info) return kCodecNullArgument;
  // Four bytes of start code and three that hold both sizes: 2D 02 40 gives 0x2D0 = 720 by 0x240 =
  // 576. The start code itself isn't compared, so data must begin at a sequence header.
  if (length < 7) return kCodecBadParameter;
  BitReader bits(data + kStartCodeBytes, 3);
  info->width = bits.Read(12);
  info->height = bits.Read(12);
  return kCodecOk;
}

int32_t MP2DEC_GetFrameType(const uint8_t* data, int32_t length, uint32_t* type) {
  if (!data) return kCodecMemory;
  if (!type) return kCodecNullArgument;
  MP2DEC_BITSTREAM stream(data, length);
  while (const std::optional<Unit> unit = MP2DEC_next_start_code(stream)) {
    if (unit->code != kPictureStart) continue;
    BitReader bits(unit->payload);
    // The temporal reference. The first picture header settles the answer; an unknown type there
    // ends the search.
    bits.Skip(10);
    const uint32_t picture_coding_type = bits.Read(3);
    if (!is_known_type(picture_coding_type)) break;
    *type = picture_coding_type - kIntraPicture;
    return kCodecOk;
  }
  return kCodecDamagedData;
}
