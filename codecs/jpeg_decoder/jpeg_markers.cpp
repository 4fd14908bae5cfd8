/*
 * Walks the markers of one image and keeps the tables and headers they bring in the context.
 * JPGDEC_decode_frame searches for a marker, has decode_marker handle its segment and goes on from
 * where the reader stopped, until the data or the image ends. A frame header must come before the
 * scans, which are passed to JPGDEC_decode_sos. finish_image then checks that every component was
 * scanned and completes the planes.
 */
#include <algorithm>
#include <numeric>
#include <string_view>

#include "codecs/jpeg_decoder/jpeg_context.h"

namespace {

// Behind its length. A length below 2 gives nothing.
std::span<const uint8_t> take_segment(zelvo::ByteReader& in) {
  const uint32_t length = in.U16Be();
  return in.Take(length < 2 ? 0 : length - 2);
}

uint32_t JPGDEC_decode_dht(JPGDEC_CTX* ctx, zelvo::ByteReader& in) {
  for (zelvo::ByteReader tables(take_segment(in)); tables.Left() > 0;) {
    const uint8_t name = tables.U8();
    const auto counts = tables.Take(16);
    const auto symbols = tables.Take(std::accumulate(counts.begin(), counts.end(), 0u));
    const bool is_dc = name >> 4 == 0;
    // Tested before first<16>(), which needs all 16 counts to be there. A name of 0x11 means AC
    // slot 1.
    if (!tables.Ok() || name >> 4 > 1 || (name & 15) > 3) return kCodecDamagedData;
    JPGDEC_HUFF_TBL* const table = (is_dc ? ctx->dc_tbl : ctx->ac_tbl) + (name & 15);
    if (!JPGDEC_make_hufftbl(is_dc, counts.first<16>(), symbols, table)) return kCodecDamagedData;
  }
  return kCodecOk;
}

uint32_t JPGDEC_decode_dqt(JPGDEC_CTX* ctx, zelvo::ByteReader& in) {
  zelvo::ByteReader tables(take_segment(in));
  while (tables.Left() >= 65) {
    const uint8_t name = tables.U8();
    if (name > 3) return kCodecDamagedData;  // also those of 16 bits
    for (const uint8_t at : JPGDEC_ZIGZAG_TBL) ctx->quant_tbl[name][at] = tables.U8();
  }
  // What is left may be the next marker.
  in.Seek(in.Position() - tables.Left());
  return kCodecOk;
}

uint32_t JPGDEC_decode_sof(JPGDEC_CTX* ctx, zelvo::ByteReader& in, bool progressive) {
  JpegFrameHeader frame = {};
  if (const uint32_t result = JPGDEC_intepret_sof(in, &frame); result != kCodecOk) return result;
  for (const uint8_t table : frame.comp_qt) {
    if (table > 3) return kCodecDamagedData;
  }
  const JpegSampling sampling = frame.sampling, created = ctx->created_sampling;
  if (sampling.CodedWidth(frame.width) != created.CodedWidth(ctx->width) ||
      sampling.CodedHeight(frame.height) != created.CodedHeight(ctx->height)) {
    return kCodecBadParameter;
  }
  // The stores were sized for one sampling and component count, so a progressive image must match
  // them. A sequential one may change its sampling as long as the coded size stays.
  if (progressive && (frame.num_comps != ctx->stored_comps || sampling.code != created.code)) return kCodecBadParameter;

  // The context changes only once the header has passed.
  ctx->frame = frame;
  ctx->progressive = progressive;
  ctx->sof_seen = true;
  ctx->scanned = 0;
  for (int c = 1; c < sampling.Planes(); ++c) {
    // The picture is 4:2:0: a chroma block that covers 8 samples of the image is halved to 4, one
    // that covers 16 is kept whole.
    ctx->planes[c].h_shift = sampling.BlockWidth(c) == 8;
    ctx->planes[c].v_shift = sampling.BlockHeight(c) == 8;
  }
  return progressive && !JPGDEC_clear_stores(ctx) ? kCodecDamagedData : kCodecOk;
}

uint32_t decode_app(zelvo::ByteReader& in, bool tells_colours) {
  const uint32_t length = in.U16Be();
  if (length < 2) return kCodecDamagedData;
  const auto segment = in.Take(length - 2);
  constexpr std::string_view kName = "Adobe";
  constexpr size_t kTransform = 11;
  constexpr uint8_t kYCbCr = 1;
  // The transform byte at index 11 needs a segment of at least 12 bytes; shorter ones are accepted
  // without it.
  const bool is_told =
      tells_colours && segment.size() > kTransform && std::equal(kName.begin(), kName.end(), segment.begin());
  return is_told && segment[kTransform] != kYCbCr ? kCodecUnsupported : kCodecOk;
}

uint32_t decode_marker(JPGDEC_CTX* ctx, int marker, zelvo::ByteReader& in) {
  switch (marker) {
    case 0xC0:
    case 0xC1:
    case 0xC2:
      return JPGDEC_decode_sof(ctx, in, marker == 0xC2);
    case 0xC4:
      return JPGDEC_decode_dht(ctx, in);
    case 0xCC:  // conditions of arithmetic coding
      return kCodecOk;
    case 0xD8:
      // An interval doesn't carry over from the image before, while tables do.
      ctx->restart_interval = 0;
      return kCodecOk;
    case 0xDA:
      // A scan with no frame header ahead of it is passed over.
      return ctx->sof_seen ? JPGDEC_decode_sos(ctx, in) : kCodecOk;
    case 0xDB:
      return JPGDEC_decode_dqt(ctx, in);
    case 0xDD:
      if (in.U16Be() == 4) ctx->restart_interval = in.U16Be();
      return kCodecOk;
    case 0xFE:
      take_segment(in);
      return kCodecOk;
    default:
      if (marker >> 4 == 0xE) return decode_app(in, marker == 0xEE);
      // The frame headers of the other processes.
      return marker >> 4 == 0xC || marker == 0xF8 ? kCodecUnsupported : kCodecOk;
  }
}

uint32_t finish_image(JPGDEC_CTX* ctx) {
  // One bit for each component: three need 1 + 2 + 4 = 7.
  if (!ctx->sof_seen || ctx->scanned != (1u << ctx->frame.num_comps) - 1) return kCodecDamagedData;
  // Progressive scans build up the stored coefficients, so samples can be made only after the last
  // one.
  if (ctx->progressive) JPGDEC_write_stores(ctx);
  for (int c = ctx->frame.sampling.Planes(); c < kJpegPlanes; ++c) JPGDEC_fill_beyond(ctx, c, 0, 0);
  return kCodecOk;
}

// Factors that are all doubled mean the same.
uint32_t reduced(uint32_t code) {
  // 0x22222200 loses 0x10101000 and then 0x01010100, and ends as 0x11111100.
  for (const uint32_t direction : {0xF0F0F000u, 0x0F0F0F00u}) {
    const uint32_t factors = code & direction;
    if ((factors & ~0x22222222u) == 0) code -= factors / 2;
  }
  return code;
}

}  // namespace

bool JpegSampling::IsKnown() const {
  for (const uint32_t known :
       {kJpegSampling420, 0x21111100u, 0x12111100u, 0x11111100u, kJpegSamplingGrey, 0x22122100u, 0x22211200u}) {
    if (code == known) return true;
  }
  return false;
}

uint32_t JPGDEC_intepret_sof(zelvo::ByteReader& in, JpegFrameHeader* header) {
  const int length = in.U16Be();
  const uint8_t precision = in.U8();
  if (in.Ok() && precision != 8) return kCodecUnsupported;
  header->height = in.U16Be();
  header->width = in.U16Be();
  const int count = in.U8();
  if (count < 1 || length != 8 + 3 * count) return kCodecDamagedData;
  if (count > 4) return kCodecUnsupported;
  header->num_comps = count;
  uint32_t code = 0;
  for (int c = 0; c < count; ++c) {
    header->comp_id[c] = in.U8();
    const uint8_t factors = in.U8();
    header->comp_h[c] = factors >> 4;
    header->comp_v[c] = factors & 15;
    header->comp_qt[c] = in.U8();
    for (const uint8_t factor : {header->comp_h[c], header->comp_v[c]}) {
      if (factor < 1 || factor > 4) return kCodecDamagedData;
    }
    // 0x22, 0x11 and 0x11 give 0x22111100. A fourth component doesn't take part, so its factors
    // are checked only for their range.
    if (c < kJpegPlanes) code |= uint32_t{factors} << (24 - 8 * c);
  }
  if (!in.Ok()) return kCodecDamagedData;
  header->sampling = {reduced(code)};
  return header->sampling.IsKnown() ? kCodecOk : kCodecUnsupported;
}

uint32_t JPGDEC_decode_frame(JPGDEC_CTX* ctx, std::span<const uint8_t> data) {
  ctx->sof_seen = false;
  ctx->passes = 0;
  ctx->wm_overflow = false;
  ctx->wm_len = 0;
  const uint8_t* const end = data.data() + data.size();
  for (const uint8_t* at = data.data();;) {
    const int marker = JPGDEC_search_marker(&at, end);
    // Data that ends without 0xD9 still gives an image if every component was scanned; a 0xD9
    // ahead of the frame header is ignored.
    if (marker < 0 || (marker == 0xD9 && ctx->sof_seen)) return finish_image(ctx);
    zelvo::ByteReader in({at, end});
    if (const uint32_t result = decode_marker(ctx, marker, in); result != kCodecOk) return result;
    if (!in.Ok()) return kCodecDamagedData;
    at += in.Position();
  }
}
